/*
 * Tests Order in two ways: against a table of neighbours with their exact results, and by growing
 * a list at random spots until it holds 3001 keys.
 */
#include "syncer/core/base/order.h"

#include <gtest/gtest.h>

#include <vector>

#include "syncer/core/base/random.h"

namespace syncer {
namespace {

TEST(Order, Generate) {
  const struct {
    const char *before, *after, *result;
  } cases[] = {
      {"", "", "aaa"},
      {"aaa", "", "aab"},
      {"", "aaa", "aaZ"},
      {"aZ", "b", "aa"},
      {"az", "", "bB"},
      {"aaz", "", "abB"},
      {"zz", "", "zzaaaa"},
      {"", "aaB", "aZz"},
      {"aaa", "aab", "aaaaaaa"},
      {"B", "C", "Baaaa"},
      {"", "B", "Aaaaaaa"},
      {"a", "aB", "aAaaaaaa"},
      {"aab", "aaa", "aaa"},
      {"aab", "aab", "aaa"},
      // Keys that were made elsewhere, between which there may be no room.
      {"", "A", "aaa"},
      {"", "BA", "B"},
      {"a", "aA", "aaa"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Order::Generate(c.before, c.after), c.result)
        << "between '" << c.before << "' and '" << c.after << "'";
  }
}

TEST(Order, EveryGapTakesAnotherKey) {
  std::vector<std::string> keys = {Order::Generate("", "")};
  for (int i = 0; i < 3000; ++i) {
    // Prefers the ends and the middle, where users drop things again and again.
    const uint32_t size = static_cast<uint32_t>(keys.size());
    // Positions run from 0 to `size`, both included, since a list has one more gap than it has
    // keys. At 0 there is no key before, at `size` none after.
    const uint32_t spots[] = {0, size, size / 2, RandomUint32(0, size)};
    const uint32_t at = spots[RandomUint32(0, 3)];
    const std::string before = at == 0 ? "" : keys[at - 1];
    const std::string after = at == size ? "" : keys[at];
    const std::string key = Order::Generate(before, after);
    ASSERT_TRUE(Order::IsBetween(before, key, after))
        << key << " between '" << before << "' and '" << after << "'";
    // IsBetween turns down `before` and an "A", but lets other keys with that ending pass.
    ASSERT_NE(key.back(), 'A');
    keys.insert(keys.begin() + at, key);
  }
  // The keys ascend by now, so their reversed forms must fall strictly.
  for (size_t i = 1; i < keys.size(); ++i) {
    ASSERT_GT(Order::Reverse(keys[i - 1]), Order::Reverse(keys[i]));
  }
}

TEST(Order, Reverse) {
  EXPECT_EQ(Order::Reverse("aaa"), "ZZZ~");
  // 'A' + 'z' - 'a' is 65 + 122 - 97 = 90, which is 'Z'.
  EXPECT_EQ(Order::Reverse("Aa"), "zZ~");
  EXPECT_EQ(Order::Reverse("a1"), "Za~");
}

}  // namespace
}  // namespace syncer
