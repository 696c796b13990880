// Keys are numbers written with 51 digits, "B" to "Z" and "a" to "z", of which
// any number may follow a key to make room:
//
//   aaa  aab  aac ... aaz  abB         counting up, "z" carries
//   aaa  aaZ  aaY ... aaB  aZz         counting down, "B" borrows
//   aaa  aaaaaaa  aab                  nothing between: make the key longer
//   a    aAaaaaaa aB                   "A" is lower than every digit
//
// A key never ends in "A": nothing would fit between it and the key without
// that "A".

#include "syncer/core/base/order.h"

namespace syncer {
namespace {

constexpr char kDefaultKey[] = "aaa";

bool IsLetter(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

// The next key of the same length, or an empty one after "zzz".
std::string CountUp(std::string key) {
  for (size_t i = key.size(); i-- > 0;) {
    if (key[i] != 'z') {
      key[i] = key[i] == 'Z' ? 'a' : key[i] + 1;
      return key;
    }
    key[i] = 'B';
  }
  return "";
}

// The previous key of the same length, or an empty one before "BBB".
std::string CountDown(std::string key) {
  for (size_t i = key.size(); i-- > 0;) {
    if (key[i] != 'A' && key[i] != 'B') {
      key[i] = key[i] == 'a' ? 'Z' : key[i] - 1;
      return key;
    }
    key[i] = 'z';
  }
  return "";
}

}  // namespace

std::string Order::Generate(const std::string& before,
                            const std::string& after) {
  if (before.empty() && after.empty()) return kDefaultKey;
  if (!before.empty() && !after.empty() && before >= after) return kDefaultKey;

  if (!before.empty()) {
    const std::string next = CountUp(before);
    if (IsBetween(before, next, after)) return next;
  }
  if (!after.empty()) {
    const std::string previous = CountDown(after);
    if (IsBetween(before, previous, after)) return previous;
  }
  if (!before.empty()) {
    const std::string longer = before + "aaaa";
    if (IsBetween(before, longer, after)) return longer;
  }
  if (after.empty()) return kDefaultKey;

  // `after` is `before` and a "B", or only "B"s. Keys made elsewhere may also
  // end in "A"; what fits below them is what fits below the rest.
  std::string lower = after;
  if (lower.back() == 'B') {
    lower.back() = 'A';
    lower += "aaaaaa";
  } else if (lower.back() == 'A') {
    lower.pop_back();
  }
  return IsBetween(before, lower, after) ? lower : kDefaultKey;
}

std::string Order::Reverse(const std::string& key) {
  std::string reversed;
  reversed.reserve(key.size() + 1);
  for (char c : key) reversed += IsLetter(c) ? 'A' + 'z' - c : 'a';
  // Sorts after every letter: a key that begins another one now comes last.
  return reversed + '~';
}

bool Order::IsBetween(const std::string& before, const std::string& candidate,
                      const std::string& after) {
  if (candidate.empty()) return false;
  if (!before.empty() && (before >= candidate || candidate == before + 'A')) {
    return false;
  }
  return after.empty() || candidate < after;
}

}  // namespace syncer
