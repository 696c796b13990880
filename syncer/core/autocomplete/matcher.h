// Finds the objects to which every word of a query leads.
//
// An object stays in the running for as long as each word of the query reaches
// it: its mark then always names the word before. So words cost no sets, and
// the first one that leaves nothing ends the search.

#ifndef SYNCER_CORE_AUTOCOMPLETE_MATCHER_H_
#define SYNCER_CORE_AUTOCOMPLETE_MATCHER_H_

#include <cstdint>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "syncer/core/autocomplete/word_index.h"

namespace syncer::autocomplete {

// Which objects may be found.
struct Filter {
  uint32_t mask;  // of proto::autocomplete::Type
  uint32_t self;  // the signed-in user's entry
  const std::unordered_set<std::string>* threads_with_tables;

  bool Admits(WordIndex* index, uint32_t object) const;
};

// One search; it uses the marks that objects have for it, so only one may live
// at a time.
class Matcher {
 public:
  // A word that led to a thread.
  struct Hit {
    uint32_t value;  // none: the title
    uint32_t step;   // which word of the index, in the order of the search
    float weight;    // of a phrase's word, when no earlier hit counted it
    uint32_t next;   // older hit of the thread
  };

  // The title or a value of a thread, with all that the query matched in it.
  struct Match {
    int type;        // a proto::autocomplete::Match::Type
    float coverage;  // hits by words of the query
    float score;
    std::span<const Hit> hits;
  };

  Matcher(WordIndex* index, const Filter& filter)
      : index_(index), filter_(filter) {}

  // `level` is the highest type of match that leads to a thread. An empty query
  // finds everything that is not hidden, whatever the filter's options say.
  void Find(const std::string& query, int level);

  const std::vector<uint32_t>& found() const { return found_; }

  // What matched in a thread that was found, until the next call.
  const std::vector<Match>& MatchesOf(uint32_t thread);

  const std::string& TextOf(uint32_t thread, const Match& match) const;

  // The query's words that matched, in their order and as often as they did.
  std::vector<std::string> WordsOf(const Match& match) const;

 private:
  struct Term {
    std::string text;
    int count = 0;  // in the query
  };

  void FindAll();
  void SplitQuery(const std::string& query);
  void FollowTerm(int level);
  bool Reach(uint32_t object);
  void HitThread(uint32_t thread, uint32_t value, float weight);
  int CompareValues(uint32_t a, uint32_t b) const;
  bool SortsBefore(const Hit& a, const Hit& b) const;
  Match MakeMatch(uint32_t thread, std::span<const Hit> hits) const;

  WordIndex* const index_;
  const Filter filter_;

  std::vector<Term> terms_;      // the query's words, each once
  std::vector<uint32_t> query_;  // the term of each word
  uint32_t term_ = 0;            // the one that is being followed
  uint32_t mark_ = 0;            // what it leaves on the objects it reaches
  std::vector<uint32_t> found_;  // by the terms so far
  std::vector<uint32_t> step_terms_;
  std::vector<Hit> hits_;

  // For MatchesOf.
  std::vector<Hit> thread_hits_;
  std::vector<Match> matches_;
};

}  // namespace syncer::autocomplete

#endif  // SYNCER_CORE_AUTOCOMPLETE_MATCHER_H_
