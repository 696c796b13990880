/*
 * Keeps, for each word, the names and phrases that contain it, and keeps those lists right as
 * objects change. SetName, AddWords and SetValues turn text into word numbers and append postings
 * to the words' lists. Removing only raises an object's version or clears a value's thread, which
 * outdates the postings at once; Sweep drops them later, a few lists at a time, and then lets
 * value numbers be used again. All numbers are indexes, and `objects_` and `details_` must grow
 * together.
 */
#include "syncer/core/autocomplete/word_index.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/tokenizer.h"

namespace syncer::autocomplete {
namespace {

using proto::autocomplete::Match;

// The score is left out, so values that differ only there count as equal, and a stable sort keeps
// the first given in front.
bool SortsBefore(const ThreadValue& a, const ThreadValue& b) {
  return std::tie(a.match_type, a.text) < std::tie(b.match_type, b.text);
}

bool IsSame(const ThreadValue& a, const ThreadValue& b) {
  return a.match_type == b.match_type && a.text == b.text;
}

}  // namespace

// An id can have a number before its object is known: AddLink makes one of type 0 for a person
// that a thread names, and that reads as none here.
uint32_t WordIndex::Find(const Numbers& numbers, const std::string& id) const {
  const auto found = numbers.find(id);
  const bool is_known =
      found != numbers.end() && objects_[found->second].type != 0;
  return is_known ? found->second : kNone;
}

uint32_t WordIndex::Get(Numbers* numbers, const std::string& id) {
  const auto [it, is_new] = numbers->try_emplace(id, objects_.size());
  if (is_new) {
    objects_.emplace_back();
    details_.emplace_back().id = &it->first;
  }
  return it->second;
}

uint32_t WordIndex::FindEntry(const std::string& id) const {
  return Find(entry_numbers_, id);
}

uint32_t WordIndex::FindThread(const std::string& id) const {
  return Find(thread_numbers_, id);
}

uint32_t WordIndex::GetEntry(const std::string& id) {
  return Get(&entry_numbers_, id);
}

uint32_t WordIndex::GetThread(const std::string& id) {
  const uint32_t thread = Get(&thread_numbers_, id);
  std::unique_ptr<ThreadDetails>& details = details_[thread].thread;
  if (!details) details = std::make_unique<ThreadDetails>();
  objects_[thread].is_thread = true;
  return thread;
}

void WordIndex::SetName(uint32_t object, const std::string& name) {
  const std::string normalized = Normalize(name);
  Object& it = objects_[object];
  details_[object].name = name;
  it.name_size = normalized.size();
  // The copy writes only the bytes there are: without this, "ann" after "budget" would read
  // "annget".
  std::fill(std::begin(it.name_head), std::end(it.name_head), '\0');
  normalized.copy(it.name_head, sizeof(it.name_head));
  RemoveWords(object);
  if (it.hidden) return;
  std::vector<uint32_t> words = GetWords(normalized);
  // Counted now, as AddWords drops the repeats.
  it.token_count = words.size();
  AddWords(object, std::move(words));
}

void WordIndex::AddWords(uint32_t object, const std::string& text) {
  AddWords(object, GetWords(Normalize(text)));
}

void WordIndex::AddWords(uint32_t object, std::vector<uint32_t> words) {
  std::vector<uint32_t>& held = details_[object].words;
  Object& it = objects_[object];
  if (held.empty()) it.word_type = it.type;
  std::sort(words.begin(), words.end());
  words.erase(std::unique(words.begin(), words.end()), words.end());
  // An object has at most one current posting in a word's list: with {2, 5} held, adding {5, 3, 3}
  // posts only 3 and leaves {2, 3, 5}.
  std::erase_if(words, [&held](uint32_t word) {
    return std::binary_search(held.begin(), held.end(), word);
  });
  for (const uint32_t word : words) {
    words_[word].names.push_back({object, it.word_version});
  }
  if (held.empty()) {
    held = std::move(words);
    return;
  }
  const size_t old_size = held.size();
  held.insert(held.end(), words.begin(), words.end());
  std::inplace_merge(held.begin(), held.begin() + old_size, held.end());
}

void WordIndex::RemoveWords(uint32_t object) {
  if (details_[object].words.empty()) return;
  details_[object].words.clear();
  // Postings carry the version they were made with, so this one step outdates all of the object's.
  ++objects_[object].word_version;
  Sweep(1);
}

void WordIndex::SetValues(uint32_t thread, std::vector<ThreadValue> values) {
  ThreadDetails& details = *details_[thread].thread;
  for (const uint32_t value : details.values) values_[value].thread = kNone;
  // The numbers are not free yet, as words and persons may still list them.
  removed_.insert(removed_.end(), details.values.begin(), details.values.end());
  Sweep(details.values.size());
  details.values.clear();
  details.phrases.clear();

  std::stable_sort(values.begin(), values.end(), SortsBefore);
  values.erase(std::unique(values.begin(), values.end(), IsSame), values.end());
  details.values.reserve(values.size());
  details.phrases.reserve(
      std::count_if(values.begin(), values.end(), [](const ThreadValue& value) {
        return value.match_type == Match::PHRASE;
      }));
  for (const ThreadValue& value : values) {
    if (value.match_type == Match::PHRASE) {
      AddPhrase(thread, value);
    } else {
      AddLink(thread, value);
    }
  }
}

void WordIndex::AddLink(uint32_t thread, const ThreadValue& link) {
  const uint32_t person = GetEntry(link.text);
  const uint32_t value = AddValue({.thread = thread,
                                   .person = person,
                                   .score = link.score,
                                   .match_type = link.match_type});
  details_[person].links.push_back(value);
}

void WordIndex::AddPhrase(uint32_t thread, const ThreadValue& phrase) {
  const std::vector<uint32_t> words = GetWords(Normalize(phrase.text));
  const uint32_t value =
      AddValue({.thread = thread,
                .token_count = static_cast<uint32_t>(words.size()),
                .score = phrase.score,
                .match_type = phrase.match_type});
  details_[thread].thread->phrases.push_back({value, phrase.text});

  // A repeated word leads to the phrase once, with the sum of its weights.
  for (size_t i = 0; i < words.size(); ++i) {
    // Words past the end of the weights still lead to the phrase, with 0.
    const float weight = i < phrase.weights.size() ? phrase.weights[i] : 0;
    std::vector<Word::Phrase>& phrases = words_[words[i]].phrases;
    // Only this loop adds postings for the value, so an earlier one is the last in its list. "new
    // york new" with weights 0.5, 0.25 and 0.25 gives "new" 0.75 and "york" 0.25.
    if (!phrases.empty() && phrases.back().value == value) {
      phrases.back().weight += weight;
    } else {
      phrases.push_back({value, weight});
    }
  }
}

uint32_t WordIndex::AddValue(const Value& value) {
  uint32_t number = values_.size();
  if (free_values_.empty()) {
    values_.push_back(value);
  } else {
    number = free_values_.back();
    free_values_.pop_back();
    values_[number] = value;
  }
  details_[value.thread].thread->values.push_back(number);
  return number;
}

// `swept_lists_` counts through the words' lists, then the objects' links, then one step that ends
// the round: with 3 words and 2 objects, 0 to 2, 3 to 4, and 5. A word added midway moves the
// count back over links already swept, so none is missed.
void WordIndex::Sweep(size_t removals) {
  const auto is_removed = [this](uint32_t value) {
    return values_[value].thread == kNone;
  };
  for (size_t i = 0; i < 2 * removals; ++i) {
    const size_t list = swept_lists_++;
    if (list < words_.size()) {
      Word& word = words_[list];
      std::erase_if(word.names,
                    [&](const Word::Name& name) { return !IsCurrent(name); });
      std::erase_if(word.phrases, [&](const Word::Phrase& phrase) {
        return is_removed(phrase.value);
      });
    } else if (list < words_.size() + details_.size()) {
      std::erase_if(details_[list - words_.size()].links, is_removed);
    } else {
      // What was removed before this round began is on no list any more.
      free_values_.insert(free_values_.end(), sweeping_.begin(),
                          sweeping_.end());
      // A number removed midway may still be on lists already passed, so it waits for the whole
      // next round. Reused sooner, it would make those old postings count for the new value.
      sweeping_ = std::exchange(removed_, {});
      swept_lists_ = 0;
    }
  }
}

// A person's name is read afresh, so a rename shows. A phrase's value must still have its thread.
const std::string& WordIndex::TextOf(uint32_t value) const {
  const Value& it = values_[value];
  if (it.person != kNone) return details_[it.person].name;
  const auto& phrases = details_[it.thread].thread->phrases;
  return std::find_if(phrases.begin(), phrases.end(),
                      [&](const auto& phrase) { return phrase.value == value; })
      ->text;
}

std::vector<uint32_t> WordIndex::GetWords(std::string_view normalized) {
  std::vector<uint32_t> words;
  words.reserve(4);  // as most names have
  SplitWords(normalized,
             [&](std::string_view word) { words.push_back(GetWord(word)); });
  return words;
}

uint32_t WordIndex::GetWord(std::string_view text) {
  const auto found = word_numbers_.find(text);
  if (found != word_numbers_.end()) return found->second;
  const uint32_t number = words_.size();
  // `text` and the keys of `sorted_words_` point to the map's own key, which stays in place as the
  // map grows; the caller's text may be gone after the call.
  const std::string& held = word_numbers_.emplace(text, number).first->first;
  words_.push_back({.text = &held});
  sorted_words_.emplace(held, number);
  return number;
}

// The pointer holds only until a new word is added, which may move `words_`.
const Word* WordIndex::FindWord(std::string_view text) const {
  const auto found = word_numbers_.find(text);
  return found == word_numbers_.end() ? nullptr : &words_[found->second];
}

}  // namespace syncer::autocomplete
