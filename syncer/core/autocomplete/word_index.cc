#include "syncer/core/autocomplete/word_index.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/tokenizer.h"

namespace syncer::autocomplete {
namespace {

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
  std::stable_sort(values.begin(), values.end(), SortsBefore);
  values.erase(std::unique(values.begin(), values.end(), IsSame), values.end());
  std::vector<ThreadValue>& held_values = details_[thread].thread->values;
  auto held = held_values.begin();
  for (ThreadValue& value : values) {
    while (held != held_values.end() && SortsBefore(*held, value)) {
      RemoveValue((held++)->value);
    }
    if (held != held_values.end() && IsSame(*held, value)) {
      if (held->weights == value.weights) {
        value.value = held->value;
        values_[value.value].score = value.score;
      } else {
        RemoveValue(held->value);
      }
      ++held;
    }
    if (value.value == kNone) AddValue(thread, &value);
  }
  while (held != held_values.end()) RemoveValue((held++)->value);
  held_values = std::move(values);
}

void WordIndex::AddValue(uint32_t thread, ThreadValue* value) {
  using proto::autocomplete::Match;
  Value added{
      .object = thread, .score = value->score, .match_type = value->match_type};
  if (value->match_type == Match::AUTHOR ||
      value->match_type == Match::EDITOR) {
    added.person = GetEntry(value->text);
    value->value = NewValue(added);
    details_[added.person].links.push_back(value->value);
    return;
  }
  std::vector<Word::Phrase> words;  // `value` holds the word's number
  Tokenize(value->text, [&](std::string_view word) {
    const size_t position = words.size();
    const std::vector<float>& weights = value->weights;
    words.push_back(
        {GetWord(word), position < weights.size() ? weights[position] : 0});
  });
  added.token_count = words.size();
  value->value = NewValue(added);
  std::stable_sort(
      words.begin(), words.end(),
      [](const auto& a, const auto& b) { return a.value < b.value; });
  for (size_t i = 0; i < words.size();) {
    Word& word = words_[words[i].value];
    float weight = 0;
    for (const uint32_t number = words[i].value;
         i < words.size() && words[i].value == number; ++i) {
      weight += words[i].weight;
    }
    if (value->match_type == Match::TITLE) {
      word.names.push_back(value->value);
    } else {
      word.phrases.push_back({value->value, weight});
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
  const uint32_t person = values_[value].person;
  if (person != kNone) return details_[person].name;
  const std::vector<ThreadValue>& values =
      details_[values_[value].object].thread->values;
  return std::find_if(values.begin(), values.end(),
                      [&](const auto& it) { return it.value == value; })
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
