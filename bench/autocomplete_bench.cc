// What a keystroke costs when the user may see 300,000 objects: 100,000 people,
// 40,000 folders, 120,000 documents with 8 phrases each, 40,000 chats. The floor
// is one walk over the words that begin with those of the query, counting the
// objects that they lead to.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "autocomplete.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/clock.h"

namespace syncer {
namespace {

constexpr int kPeople = 100'000;
constexpr int kFolders = 40'000;
constexpr int kDocuments = 120'000;
constexpr int kChats = 40'000;
constexpr int kPhrases = 8;
constexpr int kWords = 90'000;

double AllocatedMegabytes() {
  const struct mallinfo2 info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

std::string Id(char type, int number) {
  std::string digits = std::to_string(number);
  return "wxy" + std::string("A") + type + std::string(6 - digits.size(), '0') +
         digits;
}

// Names and phrases out of 90,000 words, of which few are frequent.
class Texts {
 public:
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
    std::shuffle(words_.begin(), words_.end(), random_);
  }

  std::string Make(int count) {
    std::string text;
    while (count-- > 0) {
      const double rank = std::pow(kWords, uniform_(random_));
      text += words_[static_cast<int>(rank) - 1];
      if (count > 0) text += ' ';
    }
    return text;
  }

  int Number(int limit) { return static_cast<int>(uniform_(random_) * limit); }

 private:
  std::vector<std::string> words_;
  std::mt19937 random_{1};
  std::uniform_real_distribution<double> uniform_;
};

struct World {
  World() {
    const double before = AllocatedMegabytes();
    const int64_t start = steady_timestamp();
    proto::rollouts::RolloutState rollout_state;
    index = std::make_unique<Autocomplete>(rollout_state, Id('E', 0));
    for (int i = 0; i < kPeople; ++i) {
      User user;
      user.set_id(Id('E', i));
      user.set_name(texts.Make(2));
      index->AddUser(user, proto::autocomplete::PERSON, i % 7);
    }
    for (int i = 0; i < kFolders; ++i) {
      Folder folder;
      folder.set_id(Id('O', i));
      folder.set_title(texts.Make(2));
      index->AddFolder(folder);
    }
    for (int i = 0; i < kDocuments; ++i) index->AddThread(MakeDocument(i));
    for (int i = 0; i < kChats; ++i) {
      Thread thread;
      thread.set_id(Id('A', kDocuments + i));
      thread.set_thread_class(proto::threads::ThreadEnum::GROUP_CHAT);
      thread.mutable_inbox_record()->set_effective_title(texts.Make(3));
      index->AddThread(thread);
    }
    seconds = static_cast<double>(steady_timestamp() - start) / 1e6;
    megabytes = AllocatedMegabytes() - before;
  }

  Thread MakeDocument(int number) {
    Thread thread;
    thread.set_id(Id('A', number));
    thread.set_affinity(number % 11 / 10.0);
    thread.mutable_inbox_record()->set_effective_title(texts.Make(4));
    thread.set_author_id(Id('E', texts.Number(kPeople)));
    auto* data = thread.mutable_search_data();
    data->mutable_self_interaction()->set_last_opened_usec(timestamp() -
                                                           number * 1'000'000);
    for (int i = 0; i < 3; ++i) {
      data->add_top_document_editors()->set_user_id(
          Id('E', texts.Number(kPeople)));
    }
    for (int i = 0; i < kPhrases; ++i) {
      auto* phrase = data->add_phrases();
      phrase->set_phrase(texts.Make(2));
      phrase->set_score(0.5f);
      phrase->add_weights(0.5f);
      phrase->add_weights(0.25f);
    }
    return thread;
  }

  Texts texts;
  std::unique_ptr<Autocomplete> index;
  double seconds;
  double megabytes;
};

World& world() {
  static World& world = *new World;
  return world;
}

constexpr const char* kQueries[] = {"b", "ba", "bab", "ba c", "b c"};

void Search(benchmark::State& state) {
  World& it = world();
  const std::string query = kQueries[state.range(0)];
  const std::vector<int> match_types = {static_cast<int>(state.range(1))};
  for (auto _ : state) {
    proto::autocomplete::Results results;
    it.index->Search(query, &results, 0x1FFFFF & ~1, 20, nullptr, &match_types);
    benchmark::DoNotOptimize(results);
  }
  state.SetLabel(query);
  state.counters["found"] = it.index->CountMatches(query, 0x1FFFFF & ~1);
  state.counters["index_MB"] = it.megabytes;
  state.counters["build_s"] = it.seconds;
}
BENCHMARK(Search)
    ->ArgsProduct({{0, 1, 2, 3, 4}, {1, 4}})
    ->Unit(benchmark::kMicrosecond);

// Every time with another title and other phrases.
void IndexDocument(benchmark::State& state) {
  World& it = world();
  std::vector<Thread> documents;
  for (int i = 0; i < 2000; ++i) documents.push_back(it.MakeDocument(i / 2));
  size_t next = 0;
  for (auto _ : state) it.index->AddThread(documents[next++ % 2000]);
}
BENCHMARK(IndexDocument)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace syncer
