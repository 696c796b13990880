// The words of everything that the local search finds, and what they lead to:
//
//   "budget" ─► names      the folder "Budget", the document "Budget 2024"
//            └► phrases    "budget report" of a document, the word's weight 0.5
//   "ann" ────► names      the person "Ann Lee" ─► links   author of a document
//
// Objects, values and words are numbered. An object is an entry (person,
// folder, emoji...) or a thread; it stays for as long as the index. A value is
// what leads to a document besides its title: a phrase, or a person.
//
// Nothing is looked for in the lists when words are removed: what the object or
// the value says now tells which of their postings still count. The others go
// when their list is swept.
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
  uint32_t word_version = 0;
  uint32_t token_count = 0;  // in the name, repeats included
  double affinity = 0;
  int64_t last_modify_usec = 0;
  int64_t last_opened_usec = 0;
  char name_head[8] = {};  // of the normalised name
  uint32_t name_size = 0;  // likewise, in bytes
  bool is_thread = false;
  bool hidden = false;
  bool is_foreign_workgroup = false;  // the user is no member
  bool is_user = false;               // or was one, deleted since

  // Belong to the search that is running.
  uint32_t reached = 0;
  uint32_t last_hit = kNone;
};
static_assert(sizeof(Object) == 64);

// Leads to a document besides its title.
struct Value {
  uint32_t thread = kNone;   // none: removed
  uint32_t person = kNone;   // whose words lead there, for AUTHOR and EDITOR
  uint32_t token_count = 0;  // of a PHRASE
  float score = 0;
  int match_type = 0;  // a proto::autocomplete::Match::Type
};

// A value as a thread's record gives it.
struct ThreadValue {
  int match_type;
  float score;
  std::string text;                 // or the person's id
  std::vector<float> weights = {};  // of the words, by position
};

struct ThreadDetails {
  struct Phrase {
    uint32_t value;
    std::string text;
  };

  std::string secret_path;  // only set from a fragment
  int64_t updated_usec = INT64_MIN;
  bool is_stored = false;
  std::set<std::string> collections;  // that hold a fragment of it
  std::vector<uint32_t> values;
  std::vector<Phrase> phrases;  // the texts of some of the values
};

// What only few objects are asked for.
struct Details {
  const std::string* id;
  std::string name;
  std::vector<uint32_t> words;  // ascending
  std::vector<uint32_t> links;  // values of threads, removed ones among them
  std::unique_ptr<ThreadDetails> thread;
};

struct Word {
  struct Name {
    uint32_t object;
    uint32_t word_version;
  };
  struct Phrase {
    uint32_t value;
    float weight;
  };

  const std::string* text;
  std::vector<Name> names = {};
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

  // The words of the name, unless the object is hidden, replace all that it
  // has.
  void SetName(uint32_t object, const std::string& name);

  void AddWords(uint32_t object, const std::string& text);
  void RemoveWords(uint32_t object);

  // Makes these the values of a thread. Of equal ones the first counts.
  void SetValues(uint32_t thread, std::vector<ThreadValue> values);

  bool IsCurrent(const Word::Name& name) const {
    return objects_[name.object].word_version == name.word_version;
  }
  const Value& value(uint32_t value) const { return values_[value]; }

  // The phrase or the person's name.
  const std::string& TextOf(uint32_t value) const;

  // A new mark for the objects that a word of a query reaches: one more than
  // the last.
  uint32_t NextMark() { return ++last_mark_; }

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

  std::vector<uint32_t> GetWords(std::string_view normalized);
  void AddWords(uint32_t object, std::vector<uint32_t> words);
  void AddLink(uint32_t thread, const ThreadValue& link);
  void AddPhrase(uint32_t thread, const ThreadValue& phrase);
  uint32_t AddValue(const Value& value);

  // Each removal pays for clearing two of the lists, so that no search ever
  // waits for all of them.
  void Sweep(size_t removals);

  Numbers entry_numbers_;
  Numbers thread_numbers_;
  std::vector<Object> objects_;
  std::deque<Details> details_;
  uint32_t last_mark_ = 0;

  std::vector<Value> values_;
  std::vector<uint32_t> free_values_;
  std::vector<uint32_t> sweeping_;  // removed before the present round
  std::vector<uint32_t> removed_;   // and since it began
  size_t swept_lists_ = 0;

  Numbers word_numbers_;
  std::map<std::string_view, uint32_t> sorted_words_;
  std::vector<Word> words_;
};

}  // namespace syncer::autocomplete

#endif  // SYNCER_CORE_AUTOCOMPLETE_WORD_INDEX_H_
