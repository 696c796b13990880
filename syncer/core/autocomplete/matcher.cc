/*
 * Runs one search over the word index. The query is split into distinct terms, and each term is
 * followed through the index words it leads to; an object stays found only if each term so far
 * reached it. Ways to a thread are kept as hits, chained from the thread's last_hit, which
 * MatchesOf later sorts and groups by title or value. Terms and hits are not cleared, so a Matcher
 * serves a single call of Find, and the other methods come after it.
 */
#include "syncer/core/autocomplete/matcher.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <unordered_map>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/tokenizer.h"

namespace syncer::autocomplete {

using MatchType = proto::autocomplete::Match;

// threads_with_tables is read only under WITH_TABLE and must be set then. WORKGROUP_FILTER narrows
// workgroups alone; other types pass it.
bool Filter::Admits(WordIndex* index, uint32_t object) const {
  const Object& it = index->objects()[object];
  if ((it.word_type & mask) == 0) return false;
  if (object == self && (mask & proto::autocomplete::SELF) == 0) return false;
  if ((mask & proto::autocomplete::WITH_TABLE) != 0 &&
      !threads_with_tables->contains(*index->details(object).id)) {
    return false;
  }
  return (mask & proto::autocomplete::WORKGROUP_FILTER) == 0 ||
         (it.word_type & proto::autocomplete::WORKGROUP) == 0 ||
         it.is_foreign_workgroup;
}

// A query that is not empty but has no words finds nothing, as the loop doesn't run.
void Matcher::Find(const std::string& query, int level) {
  if (query.empty()) {
    FindAll();
    return;
  }
  SplitQuery(query);
  for (term_ = 0; term_ < terms_.size(); ++term_) {
    FollowTerm(level);
    if (found_.empty()) return;
  }
}

void Matcher::FindAll() {
  const uint32_t mask = filter_.mask & ~proto::autocomplete::COMPANY_MEMBER;
  std::vector<Object>& objects = index_->objects();
  for (uint32_t i = 0; i < objects.size(); ++i) {
    if (objects[i].hidden || (objects[i].type & mask) == 0) continue;
    // A number left from an earlier search would point into this one's hits_.
    objects[i].last_hit = kNone;
    found_.push_back(i);
  }
}

// "an ann an" gives the terms "an" with count 2 and "ann" with count 1, and query_ becomes 0, 1,
// 0.
void Matcher::SplitQuery(const std::string& query) {
  std::unordered_map<std::string, uint32_t> numbers;
  Tokenize(query, [&](std::string_view word) {
    const auto [it, is_new] = numbers.emplace(word, terms_.size());
    if (is_new) terms_.push_back({it->first});
    ++terms_[it->second].count;
    query_.push_back(it->second);
  });
}

void Matcher::FollowTerm(int level) {
  mark_ = index_->NextMark();
  found_.clear();
  index_->ForEachWord(terms_[term_].text, [&](const Word& word) {
    // A step is one index word met by one term. It is pushed before any hit, because HitThread
    // takes the last step as its own.
    step_terms_.push_back(term_);
    for (const Word::Name& name : word.names) {
      if (!index_->IsCurrent(name)) continue;
      if (index_->objects()[name.object].is_thread) {
        HitThread(name.object, kNone, 0);
        continue;
      }
      // The answer is ignored on purpose: a person whom the filter turns away still leads to the
      // threads they wrote or edited.
      Reach(name.object);
      if (level == MatchType::TITLE) continue;
      for (const uint32_t link : index_->details(name.object).links) {
        const Value& value = index_->value(link);
        if (value.match_type <= level) HitThread(value.thread, link, 0);
      }
    }
    if (level < MatchType::PHRASE) return;
    // A phrase's word adds its weight once. For "an ann" and the word "anna", "an" brings the
    // weight and "ann" a hit of weight 0.
    const bool is_counted = std::any_of(
        terms_.begin(), terms_.begin() + term_,
        [&](const Term& older) { return word.text->starts_with(older.text); });
    for (const Word::Phrase& phrase : word.phrases) {
      HitThread(index_->value(phrase.value).thread, phrase.value,
                is_counted ? 0 : phrase.weight);
    }
  });
}

// Each term has its own mark, one above the last. If "a" has mark 7 and "b" 8, then "b" keeps only
// objects marked 7 or already 8. No other search may draw marks in between. The filter is asked at
// the first term only.
bool Matcher::Reach(uint32_t object) {
  Object& it = index_->objects()[object];
  if (it.reached == mark_) return true;
  if (term_ == 0) {
    if (!filter_.Admits(index_, object)) return false;
    it.last_hit = kNone;
  } else if (it.reached != mark_ - 1) {
    return false;
  }
  it.reached = mark_;
  found_.push_back(object);
  return true;
}

// A value that was removed leads to no thread.
void Matcher::HitThread(uint32_t thread, uint32_t value, float weight) {
  if (thread == kNone || !Reach(thread)) return;
  uint32_t& last_hit = index_->objects()[thread].last_hit;
  const uint32_t step = step_terms_.size() - 1;
  // The new hit points to the older one and becomes the head of the thread's chain.
  hits_.push_back({value, step, weight, last_hit});
  last_hit = hits_.size() - 1;
}

// Sorting puts hits of equal values side by side, so each run becomes one match. The matches hold
// spans into thread_hits_, which therefore must not change while they are in use.
const std::vector<Matcher::Match>& Matcher::MatchesOf(uint32_t thread) {
  thread_hits_.clear();
  matches_.clear();
  for (uint32_t hit = index_->objects()[thread].last_hit; hit != kNone;
       hit = hits_[hit].next) {
    thread_hits_.push_back(hits_[hit]);
  }
  std::sort(thread_hits_.begin(), thread_hits_.end(),
            [this](const Hit& a, const Hit& b) { return SortsBefore(a, b); });
  for (auto begin = thread_hits_.begin(); begin != thread_hits_.end();) {
    const auto end =
        std::find_if(begin, thread_hits_.end(), [&](const Hit& hit) {
          return CompareValues(begin->value, hit.value) != 0;
        });
    matches_.push_back(MakeMatch(thread, {begin, end}));
    begin = end;
  }
  return matches_;
}

// Editors of the same name are one value: the one that was reached first.
int Matcher::CompareValues(uint32_t a, uint32_t b) const {
  if (a == b) return 0;
  if (a == kNone || b == kNone) return a == kNone ? -1 : 1;
  const Value& x = index_->value(a);
  const Value& y = index_->value(b);
  if (x.match_type != y.match_type) return x.match_type - y.match_type;
  if (x.person == kNone) return a < b ? -1 : 1;
  const Object& p = index_->objects()[x.person];
  const Object& q = index_->objects()[y.person];
  // Size and first bytes settle most comparisons without the details. The order need not be
  // alphabetical; it only has to bring equal names together.
  if (p.name_size != q.name_size) return p.name_size < q.name_size ? -1 : 1;
  const int order = std::memcmp(p.name_head, q.name_head, sizeof(p.name_head));
  if (order != 0) return order;
  return index_->details(x.person).name.compare(index_->details(y.person).name);
}

bool Matcher::SortsBefore(const Hit& a, const Hit& b) const {
  const int order = CompareValues(a.value, b.value);
  if (order != 0) return order < 0;
  // Different values that compare equal are people of the same name, so both have a person. The id
  // decides between them when one index word reached both.
  if (a.step != b.step || a.value == b.value) return a.step < b.step;
  return *index_->details(index_->value(a.value).person).id <
         *index_->details(index_->value(b.value).person).id;
}

// Coverage can exceed 1: "an" meeting both "ann" and "anna" in a title counts 2 of 1. Without
// weights the score is the count by the number of words: one hit in a name of two words gives 0.5,
// times the value's own score, where 0 counts as 1.
Matcher::Match Matcher::MakeMatch(uint32_t thread,
                                  std::span<const Hit> hits) const {
  int count = 0;
  float weight = 0;
  for (const Hit& hit : hits) {
    count += terms_[step_terms_[hit.step]].count;
    weight += hit.weight;
  }
  const uint32_t number = hits.front().value;
  const Value value = number == kNone ? Value{.match_type = MatchType::TITLE}
                                      : index_->value(number);
  uint32_t token_count = value.token_count;
  if (value.match_type != MatchType::PHRASE) {
    const uint32_t named = number == kNone ? thread : value.person;
    token_count = index_->objects()[named].token_count;
  }
  const float matched = count;
  // A person may be known by e-mail address alone, without a word of a name.
  const double base = weight > 0 ? weight : matched / std::max(token_count, 1u);
  return {value.match_type, matched / query_.size(),
          static_cast<float>(base * (value.score == 0 ? 1 : value.score)),
          hits};
}

const std::string& Matcher::TextOf(uint32_t thread, const Match& match) const {
  return match.type == MatchType::TITLE
             ? index_->details(thread).name
             : index_->TextOf(match.hits.front().value);
}

// For "an an" and a single index word, "an" is listed twice, once for each place in the query.
std::vector<std::string> Matcher::WordsOf(const Match& match) const {
  std::vector<std::string> words;
  for (const uint32_t term : query_) {
    for (const Hit& hit : match.hits) {
      if (step_terms_[hit.step] == term) words.push_back(terms_[term].text);
    }
  }
  return words;
}

}  // namespace syncer::autocomplete
