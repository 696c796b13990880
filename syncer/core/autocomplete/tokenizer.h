// Turns names, titles and queries into words that compare byte by byte:
//
//   "Crème-Brûlée (hot!)"  ->  "creme", "brulee", "hot!)"
//
// Lower case, no accents; '/', '-' and the no-break space separate words like
// the space, a tab or another kind of space does not. Punctuation goes from the
// front of a word only. A text that is not valid UTF-8 has no words.

#ifndef SYNCER_CORE_AUTOCOMPLETE_TOKENIZER_H_
#define SYNCER_CORE_AUTOCOMPLETE_TOKENIZER_H_

#include <functional>
#include <string>
#include <string_view>

namespace syncer::autocomplete {

using WordCallback = std::function<void(std::string_view word)>;

// The text in the form in which words compare, spaces and punctuation included.
// Logs an error and answers nothing when it is not valid UTF-8.
std::string Normalize(const std::string& text);

// Calls back for every word of a normalised text, in order, repeats included.
void SplitWords(std::string_view normalized, const WordCallback& callback);

// The words of any text.
void Tokenize(const std::string& text, const WordCallback& callback);

}  // namespace syncer::autocomplete

#endif  // SYNCER_CORE_AUTOCOMPLETE_TOKENIZER_H_
