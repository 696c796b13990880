// What a keystroke costs when the user may see 300,000 objects: 100,000 people,
// 40,000 folders, 120,000 documents with 8 phrases each, 40,000 chats. By
// default only titles and names count (matches 1), else phrases and people do
// as well (matches 4).
//
// The floor is one walk over the postings that the query's words select: an
// array of object numbers for each word, and a count for each object.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "autocomplete.pb.h"
#include "bench/ids.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/clock.h"

namespace syncer {
namespace {

// Postings number the objects of all kinds in one row: people from 0, folders from 100,000,
// documents from 140,000, chats from 260,000. The offsets in World and the number of counts in
// Walk are sums of these constants and must change together.
constexpr int kPeople = 100'000;
constexpr int kFolders = 40'000;
constexpr int kDocuments = 120'000;
constexpr int kChats = 40'000;
constexpr int kPhrases = 8;
constexpr int kWords = 90'000;

double AllocatedMegabytes() {
  // The first term counts the bytes in use within the heap, the second those of blocks that malloc
  // maps on their own. Large arrays are often among the latter, so both are needed.
  const struct mallinfo2 info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// An object and a word that leads to it; the word's number is its place in the
// alphabet.
struct Posting {
  uint32_t word;
  uint32_t object;
};

// Names and phrases out of 90,000 words, of which few are frequent.
class Texts {
 public:
  // The set drops repeated words and keeps the rest in alphabetical order, so a word's index in
  // words_ can serve as its number. A word has 2 to 4 syllables out of 102, which gives over a
  // million to draw from.
  Texts() {
    std::set<std::string> words;
    while (words.size() < kWords) {
      std::string word;
      for (int i = 2 + Number(3); i > 0; --i) {
        word += "bcdfghjklmnprstvw"[Number(17)];
        word += "aeiouy"[Number(6)];
      }
      words.insert(word);
    }
    words_.assign(words.begin(), words.end());
    by_frequency_.resize(kWords);
    std::iota(by_frequency_.begin(), by_frequency_.end(), 0);
    // Without the shuffle the most frequent words would be the first ones in the alphabet, and the
    // query "b" would select far more objects.
    std::shuffle(by_frequency_.begin(), by_frequency_.end(), random_);
  }

  // Adds one posting for each word drawn. A word drawn twice for one object gives two postings,
  // which Walk counts twice.
  std::string Make(int count, uint32_t object, std::vector<Posting>* postings) {
    std::string text;
    while (count-- > 0) {
      // The logarithm of the rank is uniform, so low ranks are frequent: a draw of 0.5 gives the
      // square root of 90,000, which is 300, and thus index 299. Half of the draws fall below
      // that, and rank 1 alone takes about 6% of them.
      const double rank = std::pow(kWords, uniform_(random_));
      const uint32_t word = by_frequency_[static_cast<int>(rank) - 1];
      postings->push_back({word, object});
      text += words_[word];
      if (count > 0) text += ' ';
    }
    return text;
  }

  int Number(int limit) { return static_cast<int>(uniform_(random_) * limit); }

  // The number of the first word that is not less.
  uint32_t LowerBound(const std::string& text) const {
    return std::lower_bound(words_.begin(), words_.end(), text) -
           words_.begin();
  }

 private:
  std::vector<std::string> words_;  // sorted
  std::vector<uint32_t> by_frequency_;
  // The fixed seed gives the same words and texts in each run. Names, phrases, authors and editors
  // draw from this one sequence, so a further draw anywhere changes what comes after it.
  std::mt19937 random_{1};
  std::uniform_real_distribution<double> uniform_;
};

class World {
 public:
  World() {
    const double before = AllocatedMegabytes();
    for (uint32_t i = 0; i < kPeople; ++i) {
      User user;
      user.set_id(Id('E', i));
      user.set_name(texts_.Make(2, i, &names_));
      index.AddUser(user, proto::autocomplete::PERSON, i % 7);
    }
    for (uint32_t i = 0; i < kFolders; ++i) {
      Folder folder;
      folder.set_id(Id('O', i));
      folder.set_title(texts_.Make(2, kPeople + i, &names_));
      index.AddFolder(folder);
    }
    for (uint32_t i = 0; i < kDocuments; ++i) index.AddThread(MakeDocument(i));
    for (uint32_t i = 0; i < kChats; ++i) {
      Thread thread;
      // Documents and chats share the letter 'A', so the numbers of chats go on after those of the
      // documents. With i alone, chats would take the ids of documents.
      thread.set_id(Id('A', kDocuments + i));
      thread.set_thread_class(proto::threads::ThreadEnum::GROUP_CHAT);
      thread.mutable_inbox_record()->set_effective_title(
          texts_.Make(3, kPeople + kFolders + kDocuments + i, &names_));
      index.AddThread(thread);
    }
    // The postings grow in the same span but do not belong to the index. Their capacity is
    // subtracted, not their size, because a vector may reserve more than it uses.
    megabytes =
        AllocatedMegabytes() - before -
        (names_.capacity() + phrases_.capacity()) * sizeof(Posting) / 1e6;
    // Walk finds its first posting by binary search and reads on from there, which needs the
    // postings in the order of their words.
    Sort(&names_);
    Sort(&phrases_);
  }

  Thread MakeDocument(uint32_t number) {
    const uint32_t object = kPeople + kFolders + number;
    Thread thread;
    thread.set_id(Id('A', number));
    thread.set_affinity(number % 11 / 10.0);
    thread.mutable_inbox_record()->set_effective_title(
        texts_.Make(4, object, &names_));
    thread.set_author_id(Id('E', texts_.Number(kPeople)));
    auto* data = thread.mutable_search_data();
    // Document 0 was opened just now and each further one a second earlier. The product needs 64
    // bits: in 32 bits it would overflow from number 4,295 on.
    data->mutable_self_interaction()->set_last_opened_usec(
        timestamp() - int64_t{number} * 1'000'000);
    for (int i = 0; i < 3; ++i) {
      data->add_top_document_editors()->set_user_id(
          Id('E', texts_.Number(kPeople)));
    }
    for (int i = 0; i < kPhrases; ++i) {
      auto* phrase = data->add_phrases();
      phrase->set_phrase(texts_.Make(2, object, &phrases_));
      phrase->set_score(0.5f);
      phrase->add_weights(0.5f);
      phrase->add_weights(0.25f);
    }
    return thread;
  }

  // Counts the objects that the words of a query select.
  std::vector<uint32_t> Walk(const std::string& query,
                             bool with_phrases) const {
    std::vector<uint32_t> counts(kPeople + kFolders + kDocuments + kChats);
    std::istringstream words(query);
    for (std::string word; words >> word;) {
      Walk(word, names_, &counts);
      if (with_phrases) Walk(word, phrases_, &counts);
    }
    return counts;
  }

  Autocomplete index{proto::rollouts::RolloutState(), Id('E', 0)};
  double megabytes;

 private:
  static void Sort(std::vector<Posting>* postings) {
    std::sort(postings->begin(), postings->end(),
              [](const Posting& a, const Posting& b) {
                return std::tie(a.word, a.object) < std::tie(b.word, b.object);
              });
  }

  void Walk(const std::string& word, const std::vector<Posting>& postings,
            std::vector<uint32_t>* counts) const {
    // '~' comes after the letters in ASCII, so the words that begin with "ba" have the numbers
    // from LowerBound("ba") up to, but not including, LowerBound("ba~"). In sorted postings they
    // form one unbroken run.
    const uint32_t end = texts_.LowerBound(word + '~');
    auto it = std::lower_bound(postings.begin(), postings.end(),
                               texts_.LowerBound(word),
                               [](const Posting& posting, uint32_t word) {
                                 return posting.word < word;
                               });
    for (; it != postings.end() && it->word < end; ++it) {
      ++(*counts)[it->object];
    }
  }

  Texts texts_;
  std::vector<Posting> names_;
  std::vector<Posting> phrases_;
};

World& GetWorld() {
  // Built on the first call and kept until the process ends. The benchmarks call this before their
  // loops, so the building is not timed.
  static World& world = *new World;
  return world;
}

constexpr const char* kQueries[] = {"b", "ba", "bab", "baba c", "b c"};

void SetArguments(benchmark::internal::Benchmark* b) {
  b->ArgNames({"query", "matches"})
      ->ArgsProduct({{0, 1, 2, 3, 4}, {1, 4}})
      ->Unit(benchmark::kMicrosecond);
}

void AutocompleteSearch(benchmark::State& state) {
  World& world = GetWorld();
  const std::string query = kQueries[state.range(0)];
  const std::vector<int> match_types = {static_cast<int>(state.range(1))};
  const uint32_t mask =
      proto::autocomplete::PERSON | proto::autocomplete::FOLDER |
      proto::autocomplete::DOCUMENT | proto::autocomplete::GROUP_CHAT;
  for (auto _ : state) {
    proto::autocomplete::Results results;
    world.index.Search(query, &results, mask, 20, nullptr, &match_types);
    benchmark::DoNotOptimize(results);
  }
  state.SetLabel(query);
}
BENCHMARK(AutocompleteSearch)->Apply(SetArguments);

void AutocompleteSearchFloor(benchmark::State& state) {
  const World& world = GetWorld();
  const std::string query = kQueries[state.range(0)];
  for (auto _ : state) {
    benchmark::DoNotOptimize(world.Walk(query, state.range(1) == 4));
  }
  state.SetLabel(query);
}
BENCHMARK(AutocompleteSearchFloor)->Apply(SetArguments);

// A document that comes with another title and other phrases every time.
void AutocompleteAddDocument(benchmark::State& state) {
  World& world = GetWorld();
  std::vector<Thread> documents;
  // i / 2 gives 1,000 ids with two versions each, side by side: entries 0 and 1 are both document
  // 0. World has added these ids before, so each timed call brings a document that the index has
  // already been given.
  for (int i = 0; i < 2000; ++i) documents.push_back(world.MakeDocument(i / 2));
  size_t next = 0;
  for (auto _ : state) world.index.AddThread(documents[next++ % 2000]);
  state.counters["index_MB"] = world.megabytes;
}
BENCHMARK(AutocompleteAddDocument)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace syncer
