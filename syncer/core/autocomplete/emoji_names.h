// The short names of all emoji, as the editor knows them.

#ifndef SYNCER_CORE_AUTOCOMPLETE_EMOJI_NAMES_H_
#define SYNCER_CORE_AUTOCOMPLETE_EMOJI_NAMES_H_

namespace syncer {

extern const char* const EMOJI_SHORT_NAMES_[1726];

}  // namespace syncer

#endif  // SYNCER_CORE_AUTOCOMPLETE_EMOJI_NAMES_H_
