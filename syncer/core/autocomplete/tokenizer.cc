/*
 * Brings text into one comparable form and cuts it into words at the spaces. Pure ASCII is changed
 * byte by byte; other text is decoded, changed and encoded again one code point at a time.
 * Separators become spaces in that step, so the splitting looks for the space alone. Words reach
 * the callback as views into the normalised text.
 */
#include "syncer/core/autocomplete/tokenizer.h"

#include <re2/re2.h>

#include <algorithm>
#include <bit>
#include <cstdint>

#include "syncer/core/autocomplete/fold.h"
#include "syncer/core/base/log.h"

namespace syncer::autocomplete {
namespace {

constexpr uint32_t kNoBreakSpace = 0xA0;
constexpr uint32_t kLastCodePoint = 0x10FFFF;

bool IsAscii(const std::string& text) {
  return std::all_of(text.begin(), text.end(),
                     [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

char NormalizeAsciiChar(char c) {
  if (c == '/' || c == '-') return ' ';
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

uint32_t NormalizeCodePoint(uint32_t c) {
  if (c == '/' || c == '-' || c == kNoBreakSpace) return ' ';
  return BaseCharacter(SimpleLowercase(c));
}

// Reads the code point at `*pos` and moves on. Takes overlong forms and
// surrogates as they are; false when there is no code point.
bool DecodeUtf8(const std::string& text, size_t* pos, uint32_t* c) {
  const uint8_t lead = text[(*pos)++];
  *c = lead;
  if (lead < 0x80) return true;
  if (lead < 0xC0) return false;
  // The ones at the top of the lead byte count the bytes of the form: 0xE3 has three, so two more
  // follow and the mask 0x0F keeps its low four bits. At most two bits and five times six are
  // read, which just fits `*c`.
  const int more = std::min(std::countl_one(lead) - 1, 5);
  *c = lead & (more < 4 ? 0x3F >> more : 3);
  for (int i = 0; i < more; ++i) {
    if (*pos == text.size()) return false;
    const uint8_t next = text[(*pos)++];
    if (next >> 6 != 2) return false;
    *c = *c << 6 | (next & 0x3F);
  }
  return *c <= kLastCodePoint;
}

void AppendUtf8(uint32_t c, std::string* out) {
  if (c < 0x80) {
    *out += static_cast<char>(c);
    return;
  }
  // U+00E9 takes one more byte: the lead is 0xC0 | 3, or 0xC3, and the rest 0x80 | 0x29, or 0xA9.
  const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
  *out += static_cast<char>(0xFF00 >> (more + 1) | c >> 6 * more);
  for (int shift = 6 * (more - 1); shift >= 0; shift -= 6) {
    *out += static_cast<char>(0x80 | (c >> shift & 0x3F));
  }
}

std::string NormalizeUtf8(const std::string& text) {
  std::string normalized;
  normalized.reserve(text.size());
  for (size_t pos = 0; pos < text.size();) {
    uint32_t c;
    if (!DecodeUtf8(text, &pos, &c)) {
      LOG(ERROR) << "Error converting UTF-8 to UTF-32: " << text.size()
                 << " bytes";
      return "";
    }
    AppendUtf8(NormalizeCodePoint(c), &normalized);
  }
  return normalized;
}

std::string_view WithoutLeadingPunctuation(std::string_view word) {
  const auto is_in = [&word](char first, char last) {
    return word[0] >= first && word[0] <= last;
  };
  // Case is already folded here, so a plain letter or digit in front needs no regular expression.
  if (word.empty() || is_in('a', 'z') || is_in('0', '9')) return word;
  // `[:punct:]` adds the ASCII symbols that `\p{P}` leaves out, such as '$'; '€' is in neither and
  // stays.
  static const RE2& punctuation = *new RE2("^[\\p{P}[:punct:]]+");
  re2::StringPiece rest(word.data(), word.size());
  RE2::Consume(&rest, punctuation);
  return {rest.data(), rest.size()};
}

}  // namespace

std::string Normalize(const std::string& text) {
  if (!IsAscii(text)) return NormalizeUtf8(text);
  std::string normalized = text;
  for (char& c : normalized) c = NormalizeAsciiChar(c);
  return normalized;
}

void SplitWords(std::string_view normalized, const WordCallback& callback) {
  while (!normalized.empty()) {
    const size_t size = std::min(normalized.find(' '), normalized.size());
    const std::string_view word =
        WithoutLeadingPunctuation(normalized.substr(0, size));
    if (!word.empty()) callback(word);
    // The last word may have no space after it, so the step over one stops at the end.
    normalized.remove_prefix(std::min(size + 1, normalized.size()));
  }
}

void Tokenize(const std::string& text, const WordCallback& callback) {
  // The normalised text is a temporary: a callback that keeps a word must copy it.
  SplitWords(Normalize(text), callback);
}

}  // namespace syncer::autocomplete
