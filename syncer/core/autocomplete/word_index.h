// The words of everything that the local search finds, and what they lead to:
//
//   "budget" ─► names      the folder "Budget", the title "Budget 2024"
//            └► phrases    "budget report" of a document, the word's weight 0.5
//   "ann" ────► names      the person "Ann Lee" ─► links   author of a document
//
// Objects, values, and words are numbered. An object is an entry (person,
// folder, emoji...) or a thread; it stays for as long as the index. A value is
// one way to an object: the words of an entry, a thread's title, a phrase, or a
// person whose words lead to the thread as well. Removing one only marks it
// dead and costs nothing; the lists are swept when a quarter of all values is
// dead.
//
// Its owner locks it.

#ifndef SYNCER_CORE_AUTOCOMPLETE_WORD_INDEX_H_
#define SYNCER_CORE_AUTOCOMPLETE_WORD_INDEX_H_

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace syncer::autocomplete {

inline constexpr uint32_t kNone = UINT32_MAX;

// What a search reads of every object that it meets: one line of the cache.
struct alignas(64) Object {
  uint32_t type = 0;       // type bits; 0 while the object itself is not known
  uint32_t word_type = 0;  // type bits when its first word was added
  double affinity = 0;
  int64_t last_modify_usec = 0;
  int64_t last_opened_usec = 0;
  char name_head[8] = {};  // of the normalised name
  uint32_t name_size = 0;  // likewise, in bytes
  uint32_t token_count = 0;
  bool hidden = false;
  bool is_foreign_workgroup = false;  // the user is no member

  // Belong to the search that is running.
  uint32_t last_hit = kNone;
  uint64_t reached = 0;
};
static_assert(sizeof(Object) == 64);

// One way to an object.
struct Value {
  uint32_t object = kNone;  // none: dead
  uint32_t person = kNone;  // whose name counts, for AUTHOR and EDITOR
  uint32_t token_count = 0;
  float score = 0;
  int match_type = 0;  // a proto::autocomplete::Match::Type, 0 for entries
};

// A value as its thread gave it.
struct ThreadValue {
  int match_type;
  float score;
  std::string text;            // or the person's id
  std::vector<float> weights = {};  // of its words, by position
  uint32_t value = kNone;
};

struct ThreadDetails {
  std::string secret_path;  // only set from a fragment
  int64_t updated_usec = INT64_MIN;
  bool is_stored = false;
  std::set<std::string> collections;  // that hold a fragment of it
  std::vector<ThreadValue> values;    // in the order of match type and text
};

// What only few objects are asked for.
struct Details {
  const std::string* id;
  std::string name;
  std::vector<uint32_t> words;  // of an entry, ascending
  uint32_t value = kNone;       // of an entry that has words
  std::vector<uint32_t> links;  // values of threads, dead ones among them
  std::unique_ptr<ThreadDetails> thread;
};

struct Word {
  struct Phrase {
    uint32_t value;
    float weight;
  };

  const std::string* text;
  std::vector<uint32_t> names = {};  // values of entries and titles
  std::vector<Phrase> phrases = {};
};

class WordIndex {
 public:
  // None when the object is not known.
  uint32_t FindEntry(const std::string& id) const;
  uint32_t FindThread(const std::string& id) const;

  // The object's number; a new one of type 0 when it has none yet.
  uint32_t GetEntry(const std::string& id);
  uint32_t GetThread(const std::string& id);

  // Getting a new object moves all objects, their details stay in place.
  std::vector<Object>& objects() { return objects_; }
  Details& details(uint32_t object) { return details_[object]; }

  void Rename(uint32_t object, const std::string& name);

  // Adds the words of a text to an entry and answers how many there are,
  // repeats included.
  uint32_t AddWords(uint32_t entry, const std::string& text);
  void CopyWords(uint32_t from_entry, uint32_t to_entry);
  void RemoveWords(uint32_t entry);

  // Makes these the values of a thread. They may come in any order; of equal
  // ones the first counts.
  void SetValues(uint32_t thread, std::vector<ThreadValue> values);

  // A new mark for the objects that a word of a query reaches: the last one
  // + 1.
  uint64_t NextMark() { return ++last_mark_; }

  const Value& value(uint32_t value) const { return values_[value]; }

  // The text of a thread's value, or the person's name.
  const std::string& TextOf(uint32_t value) const;

  // Null when no text ever had the word.
  const Word* FindWord(std::string_view text) const;

  // Calls back for every word that begins with `prefix`, in their order.
  template <typename Callback>
  void ForEachWord(std::string_view prefix, Callback callback) const {
    for (auto it = sorted_words_.lower_bound(prefix);
         it != sorted_words_.end() && it->first.starts_with(prefix); ++it) {
      callback(words_[it->second]);
    }
  }

 private:
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const {
      return std::hash<std::string_view>()(text);
    }
  };
  using Numbers =
      std::unordered_map<std::string, uint32_t, Hash, std::equal_to<>>;

  uint32_t Find(const Numbers& numbers, const std::string& id) const;
  uint32_t Get(Numbers* numbers, const std::string& id);
  uint32_t GetWord(std::string_view text);

  void AddWords(uint32_t entry, std::vector<uint32_t> words);
  void AddValue(uint32_t thread, ThreadValue* value);
  uint32_t NewValue(const Value& value);
  void RemoveValue(uint32_t value);
  void Sweep();

  Numbers entry_numbers_;
  Numbers thread_numbers_;
  std::vector<Object> objects_;
  std::deque<Details> details_;
  uint64_t last_mark_ = 0;

  std::vector<Value> values_;
  std::vector<uint32_t> free_values_;  // dead, and on no list any more
  size_t dead_values_ = 0;             // still on lists

  Numbers word_numbers_;
  std::map<std::string_view, uint32_t> sorted_words_;
  std::vector<Word> words_;
};

}  // namespace syncer::autocomplete

#endif  // SYNCER_CORE_AUTOCOMPLETE_WORD_INDEX_H_
