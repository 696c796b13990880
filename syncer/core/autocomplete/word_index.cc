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

bool SortsBefore(const ThreadValue& a, const ThreadValue& b) {
  return std::tie(a.match_type, a.text) < std::tie(b.match_type, b.text);
}

bool IsSame(const ThreadValue& a, const ThreadValue& b) {
  return a.match_type == b.match_type && a.text == b.text;
}

}  // namespace

uint32_t WordIndex::Find(const Numbers& numbers, const std::string& id) const {
  const auto found = numbers.find(id);
  const bool is_known =
      found != numbers.end() && objects_[found->second].type != 0;
  return is_known ? found->second : kNone;
}

uint32_t WordIndex::Get(Numbers* numbers, const std::string& id) {
  const auto [it, is_new] = numbers->emplace(id, objects_.size());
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
  return thread;
}

void WordIndex::Rename(uint32_t object, const std::string& name) {
  Details& details = details_[object];
  if (details.name == name) return;
  details.name = name;
  const std::string normalized = Normalize(name);
  Object& it = objects_[object];
  it.name_size = normalized.size();
  std::fill(std::begin(it.name_head), std::end(it.name_head), '\0');
  normalized.copy(it.name_head, sizeof(it.name_head));
}

uint32_t WordIndex::AddWords(uint32_t entry, const std::string& text) {
  std::vector<uint32_t> words;
  Tokenize(text,
           [&](std::string_view word) { words.push_back(GetWord(word)); });
  const uint32_t count = words.size();
  AddWords(entry, std::move(words));
  return count;
}

void WordIndex::CopyWords(uint32_t from_entry, uint32_t to_entry) {
  AddWords(to_entry, details_[from_entry].words);
}

void WordIndex::AddWords(uint32_t entry, std::vector<uint32_t> words) {
  Details& details = details_[entry];
  if (words.empty()) return;
  if (details.words.empty()) {
    details.value = NewValue({.object = entry});
    objects_[entry].word_type = objects_[entry].type;
  }
  std::sort(words.begin(), words.end());
  words.erase(std::unique(words.begin(), words.end()), words.end());
  std::vector<uint32_t> all;
  std::set_union(words.begin(), words.end(), details.words.begin(),
                 details.words.end(), std::back_inserter(all));
  for (const uint32_t word : words) {
    if (!std::binary_search(details.words.begin(), details.words.end(), word)) {
      words_[word].names.push_back(details.value);
    }
  }
  details.words = std::move(all);
}

void WordIndex::RemoveWords(uint32_t entry) {
  Details& details = details_[entry];
  if (details.words.empty()) return;
  details.words.clear();
  RemoveValue(std::exchange(details.value, kNone));
}

void WordIndex::SetValues(uint32_t thread, std::vector<ThreadValue> values) {
  ThreadDetails& details = *details_[thread].thread;
  for (const uint32_t value : details.values) RemoveValue(value);
  details.values.clear();
  details.phrases.clear();

  std::stable_sort(values.begin(), values.end(), SortsBefore);
  values.erase(std::unique(values.begin(), values.end(), IsSame), values.end());
  for (const ThreadValue& value : values) {
    if (value.match_type == Match::AUTHOR ||
        value.match_type == Match::EDITOR) {
      AddLink(thread, value);
    } else {
      AddText(thread, value);
    }
  }
}

void WordIndex::AddLink(uint32_t thread, const ThreadValue& link) {
  const uint32_t person = GetEntry(link.text);
  const uint32_t value = NewValue({.object = thread,
                                   .person = person,
                                   .score = link.score,
                                   .match_type = link.match_type});
  details_[person].links.push_back(value);
  details_[thread].thread->values.push_back(value);
}

void WordIndex::AddText(uint32_t thread, const ThreadValue& text) {
  // By position: the word's number and its weight.
  std::vector<std::pair<uint32_t, float>> words;
  Tokenize(text.text, [&](std::string_view word) {
    const size_t i = words.size();
    words.emplace_back(GetWord(word),
                       i < text.weights.size() ? text.weights[i] : 0);
  });
  const uint32_t value =
      NewValue({.object = thread,
                .token_count = static_cast<uint32_t>(words.size()),
                .score = text.score,
                .match_type = text.match_type});
  ThreadDetails& details = *details_[thread].thread;
  details.values.push_back(value);
  const bool is_phrase = text.match_type == Match::PHRASE;
  if (is_phrase) details.phrases.push_back({value, text.text});

  // A repeated word leads to the value once, with the sum of its weights.
  std::stable_sort(
      words.begin(), words.end(),
      [](const auto& a, const auto& b) { return a.first < b.first; });
  for (size_t i = 0; i < words.size();) {
    const uint32_t number = words[i].first;
    float weight = 0;
    while (i < words.size() && words[i].first == number) {
      weight += words[i++].second;
    }
    if (is_phrase) {
      words_[number].phrases.push_back({value, weight});
    } else {
      words_[number].names.push_back(value);
    }
  }
}

uint32_t WordIndex::NewValue(const Value& value) {
  if (free_values_.empty()) {
    values_.push_back(value);
    return values_.size() - 1;
  }
  const uint32_t number = free_values_.back();
  free_values_.pop_back();
  values_[number] = value;
  return number;
}

void WordIndex::RemoveValue(uint32_t value) {
  values_[value].object = kNone;
  if (++dead_values_ > values_.size() / 4) Sweep();
}

void WordIndex::Sweep() {
  const auto is_dead = [this](uint32_t value) {
    return values_[value].object == kNone;
  };
  for (Word& word : words_) {
    std::erase_if(word.names, is_dead);
    std::erase_if(word.phrases,
                  [&](const auto& phrase) { return is_dead(phrase.value); });
  }
  for (Details& details : details_) std::erase_if(details.links, is_dead);
  free_values_.clear();
  for (uint32_t value = 0; value < values_.size(); ++value) {
    if (is_dead(value)) free_values_.push_back(value);
  }
  dead_values_ = 0;
}

const std::string& WordIndex::TextOf(uint32_t value) const {
  const Value& it = values_[value];
  if (it.person != kNone) return details_[it.person].name;
  const Details& details = details_[it.object];
  if (it.match_type != Match::PHRASE) return details.name;
  const auto& phrases = details.thread->phrases;
  return std::find_if(phrases.begin(), phrases.end(),
                      [&](const auto& phrase) { return phrase.value == value; })
      ->text;
}

uint32_t WordIndex::GetWord(std::string_view text) {
  const auto found = word_numbers_.find(text);
  if (found != word_numbers_.end()) return found->second;
  const uint32_t number = words_.size();
  const std::string& held = word_numbers_.emplace(text, number).first->first;
  words_.push_back({.text = &held});
  sorted_words_.emplace(held, number);
  return number;
}

const Word* WordIndex::FindWord(std::string_view text) const {
  const auto found = word_numbers_.find(text);
  return found == word_numbers_.end() ? nullptr : &words_[found->second];
}

}  // namespace syncer::autocomplete
