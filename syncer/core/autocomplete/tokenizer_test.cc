/*
 * Runs the tokenizer on texts with known words and compares the whole list, so that order, repeats
 * and missing words all count. Further tests look at the normalised text itself and at the error
 * logged for bytes that are not UTF-8.
 */
#include "syncer/core/autocomplete/tokenizer.h"

#include <gtest/gtest.h>

#include <vector>

#include "testing/log_lines.h"

namespace syncer::autocomplete {
namespace {

using Words = std::vector<std::string>;

Words WordsOf(const std::string& text) {
  Words words;
  // A view lasts only as long as the call, so each word is copied.
  Tokenize(text, [&](std::string_view word) { words.emplace_back(word); });
  return words;
}

// The bytes F4 90 80 80 decode to 0x110000, one past the last code point, and are refused for
// their value, not for their form.
TEST(Tokenizer, SplitsTextsIntoComparableWords) {
  const struct {
    std::string text;
    Words words;
  } cases[] = {
      {"", {}},
      {"   ", {}},
      {"Hello-World/Foo", {"hello", "world", "foo"}},
      {"a  b a", {"a", "b", "a"}},
      {"Crème Brûlée", {"creme", "brulee"}},
      {"ÄRGER É/è", {"arger", "e", "e"}},
      {"Йод 한글 豈", {"иод", "한글", "豈"}},
      // Only the space separates, and what becomes one.
      {"a\u00A0b", {"a", "b"}},
      {"a\tb\u2003c\u3000d\u2013e", {"a\tb\u2003c\u3000d\u2013e"}},
      // Punctuation goes from the front of a word alone.
      {"(hello) #tag $100 x! --x", {"hello)", "tag", "100", "x!", "x"}},
      {"... --- (!) «»", {}},
      {"«Été» ¿qué? €5", {"ete»", "que?", "€5"}},
      // Overlong forms and surrogates are read as they stand.
      {"a\xC0\xAF"
       "b",
       {"a", "b"}},
      {"\xED\xA0\x80", {"\xED\xA0\x80"}},
      {std::string("a\0b", 3), {std::string("a\0b", 3)}},
      // What is no UTF-8 has no words.
      {"a\xC3", {}},
      {"a \x80", {}},
      {"a \xC3(", {}},
      {"\xF4\x90\x80\x80", {}},
      {"\xFF\xBF\xBF\xBF\xBF\xBF", {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(WordsOf(c.text), c.words);
  }
}

TEST(Tokenizer, KeepsSpacesAndPunctuationWhenNormalising) {
  EXPECT_EQ(Normalize("#Ann-Lee "), "#ann lee ");
  // 'Ä' sends this text down the path for code points, which must answer the same as the ASCII
  // one.
  EXPECT_EQ(Normalize("#Änn-Lee "), "#ann lee ");
}

TEST(Tokenizer, LogsHowLongATextIsThatIsNoUtf8) {
  const LogLines log;
  EXPECT_EQ(Normalize("hi\xC3"), "");
  EXPECT_EQ(log.errors(), std::vector<std::string>{
                              "Error converting UTF-8 to UTF-32: 3 bytes"});
}

}  // namespace
}  // namespace syncer::autocomplete
