// The results of a search: what was found, scored, the best first.

#include <algorithm>
#include <cmath>
#include <set>

#include "autocomplete.pb.h"
#include "handlers.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/autocomplete/matcher.h"
#include "syncer/core/autocomplete/tokenizer.h"
#include "syncer/core/autocomplete/word_index.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/score.h"
#include "threads_common.pb.h"

namespace syncer {
namespace {

using autocomplete::Filter;
using autocomplete::kNone;
using autocomplete::Matcher;
using autocomplete::Normalize;
using autocomplete::Object;
using autocomplete::WordIndex;
using proto::autocomplete::Match;
using proto::autocomplete::MatchFeatureVector;
using Entry = proto::autocomplete::Results::Result::Entry;

// One week in microseconds, the decay scale of the recency features: a time one week back gives
// exp(-1), about 0.37, two weeks back exp(-2), about 0.14.
constexpr double kWeekUsec = 604800e6;

// Small enough to sort in bulk: Rank makes one per object found, and AddEntry builds the full
// entry just for those that are kept. `object` is an index into WordIndex::objects().
struct Candidate {
  uint32_t object;
  int type;
  float score;
};

// Each term is rounded to a float before the next one is added, so the order
// counts. The factors without an f make their term a double.
float Score(const MatchFeatureVector& f) {
  // An unset feature adds nothing. A known person with an affinity of 1 gets 5 + 15.8 + 7 *
  // log1p(1), about 25.7, before the name counts; the user's own entry gets 50 + 5 = 55.
  float score = 10 * f.title_coverage();
  score += 5 * f.thread_affinity();
  score += 5 * f.modified_recency();
  score += 5 * f.opened_recency();
  score += 3 * f.author_score();
  score += f.editor_score() + f.editor_score();
  score += f.phrase_score();
  score += 5 * f.opened_recency();  // counts twice
  score += 50 * f.is_self();
  score += 5 * f.is_person();
  score += 25 * f.is_folder();
  score += 15 * f.is_thread();
  score += 15.8 * f.knows_person();
  score += 45 * f.name_prefix_ratio();
  score += 45 * f.is_workgroup();
  score += f.is_document();
  score += 0.7 * f.is_channel();
  score += 0.5 * f.is_group_chat();
  score += 0.1 * f.address_book_affinity();
  score += 7 * f.person_affinity();
  score += 5 * f.folder_affinity();
  score += 0.7 * f.is_company_member();
  score += 0.7 * f.is_invited_company_member();
  score += 5 * f.is_element();
  return score;
}

// A lower type goes before a higher one whatever the scores; the text decides last, so that equal
// scores still give a fixed order.
bool ComesFirst(const Match& a, const Match& b) {
  if (a.type() != b.type()) return a.type() < b.type();
  const int order = CompareScores(a.score(), b.score());
  return order != 0 ? order < 0 : a.text() < b.text();
}

// Appends the matches, the best first, without those that bring no new word of
// the query. A title or a person may repeat one of some length, though not with
// a text that is there already.
void AddMatches(std::vector<Match> matches, Entry* entry) {
  constexpr size_t kLeastRepeated = 3;
  // Sorting has to come first: a match claims its words for itself, and later ones are judged by
  // what is left.
  std::sort(matches.begin(), matches.end(), ComesFirst);
  std::set<std::string> words, texts;
  for (Match& match : matches) {
    enum { NOTHING, REPEATS, IS_NEW } state = NOTHING;
    for (const std::string& word : match.query_terms()) {
      if (words.insert(word).second) {
        state = IS_NEW;
      } else if (match.type() != Match::PHRASE &&
                 word.size() >= kLeastRepeated) {
        // The size is in bytes. A title match that merely repeats "an" stays at NOTHING and is
        // dropped; one that repeats "ann" gets here and then needs a text of its own.
        state = REPEATS;
      }
    }
    if (state == NOTHING) continue;
    // Kept apart from the test below, where || would skip the insertion for a match with a new
    // word, and its text would not be remembered. Matches dropped above do not reserve their text.
    const bool is_new_text = texts.insert(Normalize(match.text())).second;
    if (state == IS_NEW || is_new_text) {
      // The swap empties the local match, so its text must have been read before this.
      entry->add_matches()->Swap(&match);
    }
  }
}

// Lives for one search. It keeps references to the index and the matcher, so both must outlive it,
// and Matcher::Find must have run before Rank. The query is normalized once here, for the name
// comparisons.
class Ranking {
 public:
  Ranking(WordIndex* index, Matcher* matcher, uint32_t self,
          const std::string& query)
      : index_(*index),
        matcher_(*matcher),
        self_(self),
        query_(Normalize(query)) {}

  // All that was found, the best `limit` first and in order.
  std::vector<Candidate> Rank(int limit);

  void AddEntry(const Candidate& candidate,
                proto::autocomplete::Results::Result* result);

 private:
  void SetFeatures(uint32_t object, MatchFeatureVector* features);
  void SetNameFeatures(uint32_t object, MatchFeatureVector* features);
  void SetThreadFeatures(uint32_t thread, MatchFeatureVector* features);
  std::vector<Match> MatchesOf(uint32_t thread);

  WordIndex& index_;
  Matcher& matcher_;
  const uint32_t self_;
  const std::string query_;
  // Read once, so that the objects are measured against the same moment and the features that
  // AddEntry computes again agree with those that Rank scored.
  const double now_usec_ = timestamp();
};

// Scores everything the matcher found, but puts in order just the part that is returned. A limit
// of 0 or less means no limit.
std::vector<Candidate> Ranking::Rank(int limit) {
  std::vector<Candidate> candidates;
  candidates.reserve(matcher_.found().size());
  // One message serves the whole loop. It must be cleared for each object, since features that do
  // not apply are left untouched and the editor score is added to what is there.
  MatchFeatureVector features;
  for (const uint32_t object : matcher_.found()) {
    features.Clear();
    SetFeatures(object, &features);
    const int type = index_.objects()[object].type;
    // The type is a set of bits: a fragment of a document has both DOCUMENT and THREAD_FRAGMENT.
    // The candidate keeps the fragment bit alone, so fragments of different kinds tie on type.
    const bool is_fragment = type & proto::autocomplete::THREAD_FRAGMENT;
    candidates.push_back(
        {object, is_fragment ? proto::autocomplete::THREAD_FRAGMENT : type,
         Score(features)});
  }
  // The count must not pass the end of the vector: with 3 candidates, a limit of 10 gives 3, a
  // limit of 2 gives 2 and a limit of 0 gives 3.
  const size_t count = limit > 0 ? std::min<size_t>(limit, candidates.size())
                                 : candidates.size();
  std::partial_sort(
      candidates.begin(), candidates.begin() + count, candidates.end(),
      [this](const Candidate& a, const Candidate& b) {
        const int order = CompareScores(a.score, b.score);
        if (order != 0) return order < 0;
        if (a.type != b.type) return a.type < b.type;
        // std::partial_sort is not stable, so without the ids candidates of equal score and type
        // could come in a different order from one search to the next.
        return *index_.details(a.object).id < *index_.details(b.object).id;
      });
  candidates.resize(count);
  return candidates;
}

// Runs twice for an object that is returned: in Rank for the score, and in AddEntry to report the
// features in the entry.
void Ranking::SetFeatures(uint32_t object, MatchFeatureVector* features) {
  constexpr uint32_t kThreads =
      proto::autocomplete::DOCUMENT | proto::autocomplete::GROUP_CHAT |
      proto::autocomplete::CHANNEL | proto::autocomplete::TWO_PERSON_CHAT;
  SetNameFeatures(object, features);
  const Object& it = index_.objects()[object];
  // A test of bits, not of equality, so that fragments, which have THREAD_FRAGMENT added to their
  // type, get the thread features as well.
  if ((it.type & kThreads) != 0) SetThreadFeatures(object, features);
  // This compares the whole type, so a fragment matches none of the thread cases and gets no flag
  // here.
  switch (it.type) {
    case proto::autocomplete::PERSON:
      features->set_is_person(1);
      if (object == self_) {
        features->set_is_self(1);
      } else if (it.affinity > 0) {
        features->set_knows_person(1);
        // The logarithm damps large affinities: 1 gives 0.69 and 100 gives 4.6, so a hundredfold
        // affinity counts less than seven times as much.
        features->set_person_affinity(std::log1p(it.affinity));
      }
      break;
    case proto::autocomplete::FOLDER:
      features->set_is_folder(1);
      features->set_folder_affinity(std::log1p(it.affinity));
      break;
    case proto::autocomplete::COMPANY_MEMBER:
      features->set_is_company_member(1);
      break;
    case proto::autocomplete::ADDRESS_BOOK_CONTACT:
      if (it.affinity > 0) {
        features->set_address_book_affinity(std::log1p(it.affinity));
      }
      break;
    case proto::autocomplete::WORKGROUP:
      features->set_is_workgroup(1);
      break;
    case proto::autocomplete::INVITED_COMPANY_MEMBER:
      features->set_is_invited_company_member(1);
      break;
    case proto::autocomplete::ELEMENT:
      features->set_is_element(1);
      break;
    case proto::autocomplete::DOCUMENT:
      features->set_is_thread(1);
      features->set_is_document(1);
      break;
    case proto::autocomplete::CHANNEL:
      features->set_is_thread(1);
      features->set_is_channel(1);
      break;
    case proto::autocomplete::GROUP_CHAT:
      features->set_is_thread(1);
      features->set_is_group_chat(1);
      break;
    case proto::autocomplete::TWO_PERSON_CHAT:
      features->set_is_thread(1);
      // Score has no term for this flag. It reaches the caller in the entry's features, while the
      // points come from is_thread.
      features->set_is_two_person_chat(1);
      break;
    default:
      break;
  }
}

// Checks whether the normalized query starts the name, in two steps: first against the few bytes
// kept in the object itself, then, for a longer query, against the full name.
void Ranking::SetNameFeatures(uint32_t object, MatchFeatureVector* features) {
  const Object& it = index_.objects()[object];
  const size_t head_size = std::min(query_.size(), sizeof(it.name_head));
  if (query_.empty() || it.name_size < query_.size() ||
      query_.compare(0, head_size, it.name_head, head_size) != 0) {
    return;
  }
  // Reached when the stored head agrees but is shorter than the query. Normalizing the full name
  // is the costly part, so it is left until here.
  if (head_size < query_.size() &&
      !Normalize(index_.details(object).name).starts_with(query_)) {
    return;
  }
  features->set_name_prefix_match(1);
  // The size test above keeps this between 0 and 1 and rules out a division by zero. A query of 3
  // bytes against a name size of 12 gives 0.25, or 11.25 points in Score.
  features->set_name_prefix_ratio(static_cast<float>(query_.size()) /
                                  static_cast<float>(it.name_size));
}

void Ranking::SetThreadFeatures(uint32_t thread, MatchFeatureVector* features) {
  const Object& it = index_.objects()[thread];
  features->set_thread_affinity(std::log1p(it.affinity));
  // A time of 0 means that none is known, and the feature stays at 0.
  if (it.last_modify_usec != 0) {
    features->set_modified_recency(
        std::exp((it.last_modify_usec - now_usec_) / kWeekUsec));
  }
  if (it.last_opened_usec != 0) {
    // A thread opened just now gets 1, which is 10 points, as Score adds this feature twice; one
    // opened a week ago gets about 3.7.
    features->set_opened_recency(
        std::exp((it.last_opened_usec - now_usec_) / kWeekUsec));
  }
  for (const Matcher::Match& match : matcher_.MatchesOf(thread)) {
    switch (match.type) {
      case Match::TITLE:
        features->set_title_coverage(match.coverage);
        break;
      case Match::AUTHOR:
        features->set_author_score(match.score);
        break;
      case Match::EDITOR:
        // Editors add up while phrases take the maximum: scores of 0.5 and 0.25 give 0.75 for two
        // editors but 0.5 for two phrases.
        features->set_editor_score(features->editor_score() + match.score);
        break;
      case Match::PHRASE:
        features->set_phrase_score(
            std::max(features->phrase_score(), match.score));
        break;
    }
  }
}

// Appends one entry, so the order of the calls is the order of the results. The type is read from
// the index again because the candidate of a fragment has lost the kind of thread.
void Ranking::AddEntry(const Candidate& candidate,
                       proto::autocomplete::Results::Result* result) {
  const auto& details = index_.details(candidate.object);
  const int type = index_.objects()[candidate.object].type;
  Entry* entry = result->add_entries();
  entry->set_id(*details.id);
  entry->set_score(candidate.score);
  entry->set_type(static_cast<proto::autocomplete::Type>(candidate.type));
  SetFeatures(candidate.object, entry->mutable_features());
  // The thread details are null for objects that are not threads, which therefore list no matches.
  if (details.thread) AddMatches(MatchesOf(candidate.object), entry);
  if (candidate.type == proto::autocomplete::THREAD_FRAGMENT ||
      candidate.type == proto::autocomplete::TAVREL_RECORD) {
    entry->set_title(details.name);
    // For a fragment of a document the entry's type is THREAD_FRAGMENT and its object type
    // DOCUMENT. A record's type has no such bit to lose.
    entry->set_object_type(static_cast<proto::autocomplete::Type>(
        type & ~proto::autocomplete::THREAD_FRAGMENT));
  }
  if (candidate.type == proto::autocomplete::THREAD_FRAGMENT) {
    entry->set_secret_path(details.thread->secret_path);
  }
}

std::vector<Match> Ranking::MatchesOf(uint32_t thread) {
  std::vector<Match> matches;
  for (const Matcher::Match& found : matcher_.MatchesOf(thread)) {
    Match& match = matches.emplace_back();
    match.set_type(static_cast<Match::Type>(found.type));
    match.set_text(matcher_.TextOf(thread, found));
    for (std::string& word : matcher_.WordsOf(found)) {
      match.add_query_terms(std::move(word));
    }
    match.set_score(found.score);
    match.set_query_coverage(found.coverage);
  }
  return matches;
}

// The highest type of match that a search looks at.
int LevelOf(const proto::threads::ThreadQuery* thread_query,
            const std::vector<int>* match_types) {
  // An explicit list overrides the thread query. Just its maximum is passed on, not the gaps in
  // it; an empty list counts as none, since it has no maximum to read.
  if (match_types != nullptr && !match_types->empty()) {
    return *std::max_element(match_types->begin(), match_types->end());
  }
  return thread_query != nullptr && thread_query->has_child_contents_size() > 0
             ? Match::PHRASE
             : Match::TITLE;
}

}  // namespace

// The filter points at threads_with_tables_ instead of copying it, so callers take the mutex first
// and hold it for as long as they use the filter.
Filter Autocomplete::MakeFilter(uint32_t mask) const {
  return {mask, index_->FindEntry(user_id_), &threads_with_tables_};
}

void Autocomplete::Search(const std::string& query,
                          proto::autocomplete::Results* results, uint32_t mask,
                          int limit,
                          const proto::threads::ThreadQuery* thread_query,
                          const std::vector<int>* match_types) {
  // Held to the end, because the matcher, the filter and the ranking all refer to the live index.
  Lock lock(&mutex_);
  const Filter filter = MakeFilter(mask);
  Matcher matcher(index_.get(), filter);
  matcher.Find(query, LevelOf(thread_query, match_types));
  // Without a find, no Result is added, so `results` stays as the caller passed it.
  if (matcher.found().empty()) return;
  Ranking ranking(index_.get(), &matcher, filter.self, query);
  proto::autocomplete::Results::Result* result = results->add_results();
  for (const Candidate& candidate : ranking.Rank(limit)) {
    ranking.AddEntry(candidate, result);
  }
}

int Autocomplete::CountMatches(const std::string& query, uint32_t mask) {
  Lock lock(&mutex_);
  Matcher matcher(index_.get(), MakeFilter(mask));
  // Goes no further than titles, so the count can be lower than what Search finds with a higher
  // level.
  matcher.Find(query, Match::TITLE);
  return matcher.found().size();
}

// Reports the words of the query that occur in the name of at least one admitted object that is
// not a thread.
void Autocomplete::FindMatches(
    const std::string& query,
    proto::handlers::AutocompleteFindMatches_Response* response,
    uint32_t mask) {
  Lock lock(&mutex_);
  const Filter filter = MakeFilter(mask);
  autocomplete::Tokenize(query, [&](std::string_view text) {
    const autocomplete::Word* word = index_->FindWord(text);
    if (word == nullptr) return;
    for (const autocomplete::Word::Name& name : word->names) {
      if (index_->IsCurrent(name) &&
          !index_->objects()[name.object].is_thread &&
          filter.Admits(index_.get(), name.object)) {
        response->add_matched_tokens(std::string(text));
        // Leaves the callback, not the method: one fitting name is enough for this word, and the
        // next word follows.
        return;
      }
    }
  });
}

}  // namespace syncer
