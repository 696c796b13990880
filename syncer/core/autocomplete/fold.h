// Letters without case and accents, so that "creme" finds "Crème".
//
// Both functions go by Unicode 8.0.0, look at one code point at a time and
// return every other 32-bit value unchanged.

#ifndef SYNCER_CORE_AUTOCOMPLETE_FOLD_H_
#define SYNCER_CORE_AUTOCOMPLETE_FOLD_H_

#include <cstdint>

namespace syncer::autocomplete {

// The lower-case form of an upper-case letter.
uint32_t SimpleLowercase(uint32_t c);

// The first code point of the full canonical decomposition, case preserved.
// Hangul syllables stay whole.
uint32_t BaseCharacter(uint32_t c);

}  // namespace syncer::autocomplete

#endif  // SYNCER_CORE_AUTOCOMPLETE_FOLD_H_
