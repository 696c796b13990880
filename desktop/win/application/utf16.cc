/*
 * Converts text between UTF-8 and UTF-16 and writes hexadecimal digits. Both conversions go
 * through single code points: FromUtf8 gets them from ReadUtf8 and splits the large ones into
 * surrogate pairs, ToUtf8 joins pairs and passes the result to AppendUtf8. Broken input does not
 * fail but yields U+FFFD, so it is not restored on the way back.
 */
#include "desktop/win/application/utf16.h"

#include <cstdint>

namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr char kDigits[] = "0123456789abcdef";

// Reads the character at `position` and moves on. Of a broken sequence it takes
// the bytes that could have begun a character.
char32_t ReadUtf8(const std::string& utf8, size_t* position) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(utf8[i]); };
  const uint8_t lead = byte((*position)++);
  if (lead < 0x80) return lead;
  // Continuation bytes, leads of needlessly long forms and leads beyond U+10FFFF: one byte is
  // consumed.
  if (lead < 0xC2 || lead > 0xF4) return kReplacement;

  const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  // What may follow these: no character has two forms, none is a surrogate, and
  // U+10FFFF is the last.
  uint8_t low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  // For E2 82 AC, 0x3F >> 2 keeps the lead's low four bits, 2. The loop makes that 0x82, then
  // 0x20AC.
  char32_t character = lead & (0x3F >> following);
  for (int i = 0; i < following; ++i) {
    if (*position == utf8.size() || byte(*position) < low ||
        byte(*position) > high) {
      // The offending byte is not consumed: the next call starts with it.
      return kReplacement;
    }
    character = character << 6 | (byte((*position)++) & 0x3F);
    // The narrower bounds hold only for the first byte after the lead.
    low = 0x80;
    high = 0xBF;
  }
  return character;
}

void AppendUtf8(char32_t character, std::string* utf8) {
  if (character < 0x80) {
    *utf8 += static_cast<char>(character);
    return;
  }
  const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  // One bit for each byte, then the highest bits of the character.
  *utf8 +=
      static_cast<char>(0xFF00 >> (following + 1) | character >> 6 * following);
  for (int i = following - 1; i >= 0; --i) {
    *utf8 += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
  }
}

bool IsHighSurrogate(char16_t unit) { return unit >> 10 == 0xD800 >> 10; }
bool IsLowSurrogate(char16_t unit) { return unit >> 10 == 0xDC00 >> 10; }

}  // namespace

std::u16string FromUtf8(const std::string& utf8) {
  std::u16string string;
  string.reserve(utf8.size());
  for (size_t position = 0; position < utf8.size();) {
    const char32_t character = ReadUtf8(utf8, &position);
    if (character < 0x10000) {
      string += static_cast<char16_t>(character);
    } else {
      // 0xD7C0 is 0xD800 less 0x10000 >> 10. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDE00.
      string += static_cast<char16_t>(0xD7C0 + (character >> 10));
      string += static_cast<char16_t>(0xDC00 | (character & 0x3FF));
    }
  }
  return string;
}

std::string ToUtf8(const std::u16string& string) {
  std::string utf8;
  utf8.reserve(string.size());
  for (size_t i = 0; i < string.size(); ++i) {
    char32_t character = string[i];
    if (IsHighSurrogate(string[i]) && i + 1 < string.size() &&
        IsLowSurrogate(string[i + 1])) {
      // The increment consumes the low half as well.
      character = ((character - 0xD7C0) << 10) + (string[++i] - 0xDC00);
    } else if (IsHighSurrogate(string[i]) || IsLowSurrogate(string[i])) {
      character = kReplacement;
    }
    AppendUtf8(character, &utf8);
  }
  return utf8;
}

std::string ToHex(const std::string& bytes) {
  std::string hex;
  // Unsigned, as a negative byte would index before kDigits.
  for (const uint8_t byte : bytes) {
    hex += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return hex;
}

std::u16string ToHex(const std::u16string& string) {
  std::u16string hex;
  for (const char16_t unit : string) {
    for (int shift = 12; shift >= 0; shift -= 4) {
      hex += kDigits[unit >> shift & 15];
    }
  }
  return hex;
}
