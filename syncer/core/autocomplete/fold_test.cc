/*
 * Checks the folding of case and accents by hashing the answers for the whole code point range
 * into one number and comparing it with a stored one. Larger values must come back unchanged.
 */
#include "syncer/core/autocomplete/fold.h"

#include <gtest/gtest.h>

namespace syncer::autocomplete {
namespace {

// FNV-1a over what a function answers for every code point.
template <typename Function>
uint64_t Fingerprint(Function function) {
  uint64_t hash = 0xcbf29ce484222325;
  for (uint32_t c = 0; c <= 0x10FFFF; ++c) {
    uint32_t result = function(c);
    // Four bytes an answer, lowest first, so the machine's byte order doesn't matter.
    for (int i = 0; i < 4; ++i, result >>= 8) {
      hash = (hash ^ (result & 0xFF)) * 0x100000001b3;
    }
  }
  return hash;
}

TEST(Fold, AnswersAsUnicode8ForEveryCodePoint) {
  EXPECT_EQ(Fingerprint(SimpleLowercase), 0xab4d48e63326cdb5);
  EXPECT_EQ(Fingerprint(BaseCharacter), 0x2d3d16fe177376ca);
  EXPECT_EQ(
      Fingerprint([](uint32_t c) { return BaseCharacter(SimpleLowercase(c)); }),
      0xe28cfff81e050b7b);
}

TEST(Fold, KeepsWhatIsNoCodePoint) {
  for (const uint32_t c : {0x110000u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
    EXPECT_EQ(SimpleLowercase(c), c);
    EXPECT_EQ(BaseCharacter(c), c);
  }
}

}  // namespace
}  // namespace syncer::autocomplete
