// A code point's upper bits choose a block, its lower 6 bits the offset in it:
//
//   U+00C9 'É'  ->  kLowercaseBlocks[0x00C9 / 64]  ->  kOffsets[64 * block + 9]
//                                                      = +32: U+00E9 'é'

#include "syncer/core/autocomplete/fold.h"

namespace syncer::autocomplete {
namespace {

#include "syncer/core/autocomplete/fold_tables.inc"

template <uint32_t kSize>
uint32_t Map(uint32_t c, const uint8_t (&blocks)[kSize]) {
  const uint32_t index = c / 64;
  return index < kSize ? c + kOffsets[64 * blocks[index] + c % 64] : c;
}

}  // namespace

uint32_t SimpleLowercase(uint32_t c) { return Map(c, kLowercaseBlocks); }

uint32_t BaseCharacter(uint32_t c) { return Map(c, kBaseBlocks); }

}  // namespace syncer::autocomplete
