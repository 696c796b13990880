/*
 * Checks the conversions and the hexadecimal output at their edges: where the encoded length
 * changes, at embedded zeros, in broken sequences and at lone surrogates.
 */
#include "desktop/win/application/utf16.h"

#include <gtest/gtest.h>

namespace {

TEST(Utf16, BothWays) {
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"", u""},
      {std::string("a\0b", 3), std::u16string(u"a\0b", 3)},
      {"\u00e9\u07ff\u0800\uffff", u"\u00e9\u07ff\u0800\uffff"},
      {"\U00010000\U0010ffff", u"\U00010000\U0010ffff"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FromUtf8(c.utf8), c.utf16);
    EXPECT_EQ(ToUtf8(c.utf16), c.utf8);
  }
}

TEST(Utf16, ReplacesWhatIsNoText) {
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"a\xFF"
       "b",
       u"a\ufffdb"},
      {"\xC0\xAF", u"\ufffd\ufffd"},  // a longer form than needed
      {"\xE2\x82", u"\ufffd"},        // cut off
      {"\xF0\x9F\x98z", u"\ufffdz"},
      {"\xED\xA0\x80", u"\ufffd\ufffd\ufffd"},            // a surrogate
      {"\xF4\x90\x80\x80", u"\ufffd\ufffd\ufffd\ufffd"},  // beyond the last
  };
  // One way only, as U+FFFD does not turn back into the broken bytes.
  for (const auto& c : cases) EXPECT_EQ(FromUtf8(c.utf8), c.utf16);

  // A high half before a letter, a low half without a high one, and a high half at the end.
  const std::u16string lone = {0xD83D, u'a', 0xDE00, 0xD83D};
  EXPECT_EQ(ToUtf8(lone), "\ufffda\ufffd\ufffd");
}

TEST(Utf16, Hex) {
  EXPECT_EQ(ToHex(std::string("abc\xFF")), "616263ff");
  EXPECT_EQ(ToHex(std::u16string(u"A\u20ac")), u"004120ac");
}

}  // namespace
