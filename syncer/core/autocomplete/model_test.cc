// The index against a model that keeps whole texts and looks through all of
// them for every query. Both take the same random records; after each of them
// they must agree on what is found, why, and in which order. The model makes
// its people anew of all records, as a start does.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>

#include "autocomplete.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/autocomplete/tokenizer.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"

namespace syncer {
namespace {

using namespace proto::autocomplete;  // the type bits
using proto::threads::ThreadEnum;
using Words = std::vector<std::string>;
using Entry = Results::Result::Entry;

// The test's clock stands at this time, in microseconds, and ThreadScore measures the age of the
// user's last edit from it.
constexpr int64_t kNow = 1'700'000'000'000'000;
constexpr char kSelf[] = "uuuAE000000";

// Uses the tokenizer that the matcher splits queries with, so the test compares what is done with
// words, not how text is cut into them.
Words WordsOf(const std::string& text) {
  Words words;
  autocomplete::Tokenize(
      text, [&](std::string_view word) { words.emplace_back(word); });
  return words;
}

// Entries, meaning people and folders, are kept apart from threads. Each Add method mirrors the
// one of Autocomplete that World calls beside it. People are derived data: their records are
// stored first, and IndexPeople then builds the entries from them.
class Model {
 public:
  void AddUser(const User& user) {
    users_[user.id()] = user;
    // The id stays here for good, like the index's is_user flag: once someone was a user, their
    // memberships get no entry of their own.
    if (!user.deleted()) former_users_.insert(user.id());
    IndexPeople();
  }

  void AddContact(const Contact& contact) {
    contacts_[contact.id()] = contact;
    IndexPeople();
  }

  void AddCompanyMember(const CompanyMember& member) {
    members_[member.id()] = member;
    IndexPeople();
  }

  void AddFolder(const Folder& folder) {
    Update(FOLDER, folder.id(), folder.title(), folder.deleted(), 0);
  }

  // The thread's own record is one source among the collections that hold it as a fragment. If it
  // is deleted while a collection still holds it, the indexed state stays. With no source left,
  // Index still runs and notes the time, so that older records are refused later.
  void AddThread(const Thread& thread) {
    Source(thread.id(), "Thread", thread.deleted());
    if (thread.deleted() && !sources_[thread.id()].empty()) return;
    Index(thread, 0);
  }

  // Puts the fragment's fields into a Thread so that both kinds go through Index. There are no
  // phrases, editors or affinity in it. A deleted fragment only withdraws its collection.
  void AddFragment(const proto::fragments::Fragment& fragment,
                   const std::string& collection_id) {
    Source(fragment.id(), collection_id, fragment.deleted());
    if (fragment.deleted()) return;
    Thread thread;
    thread.set_id(fragment.id());
    thread.set_thread_class(fragment.thread().thread_class());
    thread.set_author_id(fragment.thread().author_id());
    thread.set_updated_usec(fragment.updated_usec());
    thread.mutable_inbox_record()->set_effective_title(
        fragment.thread().title());
    Index(thread, THREAD_FRAGMENT);
  }

  // Only the temporary ids are looked up; the ids that replaced them play no part here.
  void RemoveObjects(const std::map<std::string, std::string>& temp_ids) {
    for (const auto& [temp_id, id] : temp_ids) {
      if (threads_.contains(temp_id)) Hide(&threads_[temp_id]);
      if (!entries_.contains(temp_id)) continue;
      entries_[temp_id].hidden = true;
      entries_[temp_id].words.clear();
    }
  }

  // All results, in no order.
  std::vector<Entry> Search(const std::string& query, uint32_t mask,
                            int level) const {
    const Words words = WordsOf(query);
    std::vector<Entry> found;
    for (const auto& [id, entry] : entries_) {
      // An empty query goes by the hidden flag and leaves out company members, but does not ask
      // for SELF. Any other query goes by the words alone: a member without a name is hidden, yet
      // is still found by e-mail address.
      const bool is_found = query.empty()
                                ? !entry.hidden && entry.type != COMPANY_MEMBER
                                : (id != kSelf || (mask & SELF) != 0) &&
                                      HasAll(entry.words, words);
      if (!is_found || (entry.type & mask) == 0) continue;
      Entry& result = found.emplace_back();
      result.set_id(id);
      result.set_type(static_cast<Type>(entry.type));
      result.set_score(NameScore(query, entry.name) + EntryScore(id, entry));
    }
    for (const auto& [id, thread] : threads_) {
      if ((thread.type & mask) == 0) continue;
      Entry result;
      result.set_score(NameScore(query, thread.name) + ThreadScore(thread));
      // The flag is needed only for an empty query. A hidden thread has no texts, so no word can
      // lead to it.
      if (query.empty() ? thread.hidden
                        : !FollowWords(thread, words, level, &result)) {
        continue;
      }
      result.set_id(id);
      // A fragment also carries the bit of its class, so a mask of DOCUMENT finds it, but it is
      // reported as THREAD_FRAGMENT.
      result.set_type((thread.type & THREAD_FRAGMENT) != 0
                          ? THREAD_FRAGMENT
                          : static_cast<Type>(thread.type));
      found.push_back(result);
    }
    return found;
  }

 private:
  // `words` holds each word once and includes those of e-mail addresses. `token_count` covers the
  // name alone and counts repeats: "Ann Ann" has one word here but a count of 2.
  struct Named {
    uint32_t type = 0;
    std::string name;
    bool hidden = false;
    double affinity = 0;
    std::set<std::string> words;
    size_t token_count = 0;
  };

  // A title, a phrase, or a person by id.
  struct ThreadText {
    // For an author or editor, `text` is the user's id. The person's words are looked up at each
    // search, so a new name takes effect without touching the thread.
    int type;
    std::string text;
    double score;
    std::vector<float> weights;
  };

  struct ModelThread : Named {
    // Lets the first record in, whatever its time.
    int64_t updated_usec = INT64_MIN;
    int64_t last_modify_usec = 0;
    std::vector<ThreadText> texts;
  };

  // A word of the index that a word of the query begins, and where it leads.
  struct Hit {
    // `text` points into the thread's own texts, which stay as they are during a search.
    std::string token;
    std::string person_id;
    const ThreadText* text;
  };

  struct Matched {
    Words terms;
    // By index word, so that a word reached by several words of the query counts its weight once.
    std::map<std::string, float> weights;
    double score;
    size_t token_count;
  };

  // The order matters: contacts and addresses are laid on entries that the users made. Contacts
  // come in the order of their ids, so the highest id is written last and wins, as in SetContact.
  void IndexPeople() {
    std::erase_if(entries_, [](const auto& entry) {
      return (entry.second.type & (PERSON | COMPANY_MEMBER)) != 0;
    });
    for (const auto& [id, user] : users_) {
      if (!user.deleted()) Update(PERSON, id, user.name(), user.disabled(), 0);
    }
    for (const auto& [id, contact] : contacts_) {
      const auto user = entries_.find(contact.user_id());
      if (contact.deleted() || user == entries_.end()) continue;
      user->second.affinity = contact.affinity();
    }
    for (const auto& [id, member] : members_) {
      const std::string& user_id = member.user_id();
      if (member.deleted()) continue;
      // A membership of someone who was never a user gets its own entry. Otherwise the address
      // goes to the user's entry, provided there is one and it is visible.
      if (!former_users_.contains(user_id)) {
        Update(COMPANY_MEMBER, id, member.name(), false, 0);
        AddWords(id, member.email_address());
      } else if (entries_.contains(user_id) && !entries_[user_id].hidden) {
        AddWords(user_id, member.email_address());
      }
    }
  }

  void AddWords(const std::string& id, const std::string& text) {
    const Words words = WordsOf(text);
    entries_[id].words.insert(words.begin(), words.end());
  }

  // Follows UpdateEntry, with `is_new` in the place of type 0. Words survive only if neither name
  // nor visibility changed and the record is not deleted; this is what keeps the rules for folders
  // and people the same on both sides.
  void Update(uint32_t type, const std::string& id, const std::string& name,
              bool deleted, double affinity) {
    const bool is_new = !entries_.contains(id);
    Named& entry = entries_[id];
    const bool hidden = deleted || name.empty();
    const bool is_changed =
        is_new || entry.hidden != hidden || entry.name != name;
    if (is_changed || deleted) entry.words.clear();
    entry.type = type;
    entry.name = name;
    entry.hidden = hidden;
    entry.affinity = affinity;
    if (!is_changed || hidden) return;
    const Words words = WordsOf(name);
    entry.words.insert(words.begin(), words.end());
    entry.token_count = words.size();
  }

  // A thread is hidden when its last source goes. If "Thread" and "collection0" both hold it,
  // removing either leaves it visible. Being a set, it counts a source once however often it is
  // announced.
  void Source(const std::string& id, const std::string& source, bool removed) {
    if (removed) {
      sources_[id].erase(source);
    } else {
      sources_[id].insert(source);
    }
    if (sources_[id].empty() && threads_.contains(id)) Hide(&threads_[id]);
  }

  // The time of the last record is kept, so a hidden thread still refuses older ones.
  static void Hide(ModelThread* thread) {
    thread->hidden = true;
    thread->texts.clear();
  }

  void Index(const Thread& thread, uint32_t fragment_bit) {
    ModelThread& held = threads_[thread.id()];
    // Records may come late. An older one is dropped whole; one of the same time replaces what is
    // held.
    if (thread.updated_usec() < held.updated_usec) return;
    // The thread has got its lasting id, so its temporary twin disappears. `held` stays valid,
    // since a std::map doesn't move its elements.
    if (threads_.contains(thread.temp_id())) Hide(&threads_[thread.temp_id()]);
    const bool is_document = thread.thread_class() == ThreadEnum::DOCUMENT;
    held.type = fragment_bit | (is_document ? DOCUMENT : GROUP_CHAT);
    held.name = thread.inbox_record().effective_title();
    held.hidden = sources_[thread.id()].empty();
    held.updated_usec = thread.updated_usec();
    // The time adds a small amount that favours the newer of two threads: at kNow it would be
    // 0.17, while the test's times, a few thousand at most, give less than 1e-12.
    held.affinity = thread.affinity() + thread.updated_usec() / 1e16;
    held.texts.clear();
    const auto& data = thread.search_data();
    // A record that says nothing of the user's own edits leaves the known time in place.
    if (data.has_self_interaction()) {
      held.last_modify_usec = data.self_interaction().last_modify_usec();
    }
    if (held.hidden) return;
    // Of equal texts of one type the first is kept. A repeated editor is thus dropped, but still
    // counts for the positions below.
    const auto add = [&](int type, const std::string& text, double score,
                         std::vector<float> weights = {}) {
      for (const ThreadText& other : held.texts) {
        if (other.type == type && other.text == text) return;
      }
      held.texts.push_back({type, text, score, weights});
    };
    // A score of 0 means none of its own; FollowWords takes it as 1.
    add(Match::TITLE, held.name, 0);
    if (!is_document) return;
    add(Match::AUTHOR, thread.author_id(), 0);
    Words editors;
    if (data.self_interaction().last_modify_usec() > 0) {
      editors.push_back(kSelf);
    }
    for (const auto& editor : data.top_document_editors()) {
      editors.push_back(editor.user_id());
    }
    // Falls evenly with the position. For the editors A, B, A the scores are 1 and 2/3, and the
    // third is dropped by `add`, not moved up.
    for (size_t i = 0; i < editors.size(); ++i) {
      add(Match::EDITOR, editors[i],
          static_cast<float>(editors.size() - i) / editors.size());
    }
    for (const auto& phrase : data.phrases()) {
      add(Match::PHRASE, phrase.phrase(), phrase.score(),
          {phrase.weights().begin(), phrase.weights().end()});
    }
  }

  static bool HasAll(const std::set<std::string>& tokens, const Words& words) {
    for (const std::string& word : words) {
      // If any token starts with the word, the first one not less than the word does: for "bud",
      // the set {"a", "budget"} yields "budget".
      const auto token = tokens.lower_bound(word);
      if (token == tokens.end() || !token->starts_with(word)) return false;
    }
    return !words.empty();
  }

  // In the order of words, then of people.
  std::vector<Hit> HitsOf(const ModelThread& thread, const std::string& word,
                          int level) const {
    std::vector<Hit> hits;
    for (const ThreadText& text : thread.texts) {
      // The types are ordered, and the level is the highest that may lead to a thread.
      if (text.type > level) continue;
      std::set<std::string> tokens;
      std::string person_id;
      if (text.type != Match::AUTHOR && text.type != Match::EDITOR) {
        const Words all = WordsOf(text.text);
        tokens.insert(all.begin(), all.end());
      } else if (entries_.contains(text.text)) {
        person_id = text.text;
        tokens = entries_.at(text.text).words;
      }
      for (const std::string& token : tokens) {
        if (token.starts_with(word)) hits.push_back({token, person_id, &text});
      }
    }
    // Matched terms must come out as the matcher reports them, and among people of the same name
    // the first hit supplies score and token count. Hence the order by index word, then by id.
    std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) {
      return std::tie(a.token, a.person_id) < std::tie(b.token, b.person_id);
    });
    return hits;
  }

  // Whether every word leads to the thread. Adds what matched, and its part of
  // the score.
  bool FollowWords(const ModelThread& thread, const Words& words, int level,
                   Entry* result) const {
    // The key is the type with the title, phrase or person's name, not the id, so two editors
    // called "Ann" fall together while an author "Ann" stays separate.
    std::map<std::pair<int, std::string>, Matched> matched;
    for (const std::string& word : words) {
      const std::vector<Hit> hits = HitsOf(thread, word, level);
      if (hits.empty()) return false;
      for (const Hit& hit : hits) {
        // People of the same name count as one, the first.
        const bool is_person = !hit.person_id.empty();
        const std::string& text =
            is_person ? entries_.at(hit.person_id).name : hit.text->text;
        Matched& it = matched[{hit.text->type, text}];
        if (it.terms.empty()) {
          it.score = hit.text->score == 0 ? 1 : hit.text->score;
          it.token_count = is_person ? entries_.at(hit.person_id).token_count
                                     : WordsOf(text).size();
        }
        it.terms.push_back(word);
        // Assigned, not added: if "an" and "ann" both reach "ann", its weight counts once.
        it.weights[hit.token] = WeightOf(*hit.text, hit.token);
      }
    }
    std::vector<Match> matches;
    for (const auto& [key, it] : matched) {
      Match& match = matches.emplace_back();
      match.set_type(static_cast<Match::Type>(key.first));
      match.set_text(key.second);
      for (const std::string& term : it.terms) match.add_query_terms(term);
      const float count = it.terms.size();
      match.set_query_coverage(count / words.size());
      float weight = 0;
      for (const auto& [token, token_weight] : it.weights) {
        weight += token_weight;
      }
      // Without weights the share of matched words takes their place. One hit in a title of two
      // words gives 0.5; for an editor with a score of 2/3 it becomes 1/3. The lower bound of 1
      // covers people known by address alone, whose name has no words.
      if (weight <= 0) weight = count / std::max<size_t>(it.token_count, 1);
      match.set_score(weight * it.score);
    }
    result->set_score(result->score() + MatchScore(matches));
    AddInformative(matches, result);
    // A query without words has passed the loop without a miss, and must still find nothing.
    return !words.empty();
  }

  // A word that occurs twice in the phrase gets both weights: 0.25 and 0.5 make 0.75. Words beyond
  // the end of the weights add nothing, and surplus weights are ignored.
  static float WeightOf(const ThreadText& text, const std::string& token) {
    const Words words = WordsOf(text.text);
    float weight = 0;
    for (size_t i = 0; i < std::min(words.size(), text.weights.size()); ++i) {
      if (words[i] == token) weight += text.weights[i];
    }
    return weight;
  }

  // Picks the matches worth showing, title first and the best score first within a type. A match
  // is kept if it explains a word of the query that none before it did, or repeats a longer one in
  // a text not yet listed.
  static void AddInformative(std::vector<Match> matches, Entry* result) {
    std::sort(matches.begin(), matches.end(),
              [](const Match& a, const Match& b) {
                return std::make_tuple(a.type(), -a.score(), a.text()) <
                       std::make_tuple(b.type(), -b.score(), b.text());
              });
    std::set<std::string> terms, texts;
    for (const Match& match : matches) {
      const std::string text = autocomplete::Normalize(match.text());
      bool is_new = false, is_repeat = false;
      for (const std::string& term : match.query_terms()) {
        const bool is_new_term = terms.insert(term).second;
        // Repeats count only outside phrases and from three bytes on. Each term that counts
        // overwrites both flags, so the last of them decides.
        const bool counts = match.type() != Match::PHRASE && term.size() >= 3;
        if (!is_new_term && !counts) continue;
        is_new = is_new_term;
        is_repeat = !is_new_term;
      }
      if (!is_new && (!is_repeat || texts.contains(text))) continue;
      texts.insert(text);
      *result->add_matches() = match;
    }
  }

  // Titles count by coverage, authors and editors by score, and of the phrases only the best. A
  // fully covered title with phrases of 0.5 and 1.5 gives 10 + 1.5 = 11.5.
  static double MatchScore(const std::vector<Match>& matches) {
    double score = 0, phrase = 0;
    for (const Match& match : matches) {
      if (match.type() == Match::TITLE) score += 10 * match.query_coverage();
      if (match.type() == Match::AUTHOR) score += 3 * match.score();
      if (match.type() == Match::EDITOR) score += 2 * match.score();
      if (match.type() == Match::PHRASE) {
        phrase = std::max<double>(phrase, match.score());
      }
    }
    return score + phrase;
  }

  // Rewards a name that begins with the whole query, by the part of it that the query makes up,
  // measured in bytes: 45 for the full name, 22.5 for half of it. An empty query gets nothing.
  static double NameScore(const std::string& query, const std::string& name) {
    const std::string start = autocomplete::Normalize(query);
    const std::string whole = autocomplete::Normalize(name);
    if (start.empty() || !whole.starts_with(start)) return 0;
    return 45.0 * start.size() / whole.size();
  }

  // The order of the tests matters, as the signed-in user gets 55 whatever the affinity. Others
  // with an affinity of 1 get 20.8 + 7 * ln 2, about 25.65; without one they get 5.
  static double EntryScore(const std::string& id, const Named& entry) {
    if (entry.type == FOLDER) return 25;
    if (entry.type == COMPANY_MEMBER) return 0.7;
    if (id == kSelf) return 55;
    return entry.affinity > 0 ? 20.8 + 7 * std::log1p(entry.affinity) : 5;
  }

  static double ThreadScore(const ModelThread& thread) {
    double score = 5 * std::log1p(thread.affinity);
    // Compared as a whole, not by bits: a fragment's type has THREAD_FRAGMENT set as well, so it
    // gets neither bonus.
    if (thread.type == DOCUMENT) score += 16;
    if (thread.type == GROUP_CHAT) score += 15.5;
    // An edit at kNow adds 5. The divisor is a week in microseconds, so an edit a week old adds 5
    // / e, about 1.84. Zero means no known edit.
    if (thread.last_modify_usec != 0) {
      score += 5 * std::exp((thread.last_modify_usec - kNow) / 604800e6);
    }
    return score;
  }

  std::map<std::string, Named> entries_;
  std::map<std::string, ModelThread> threads_;
  // By thread id: the collections that hold the thread, and "Thread" for its own record.
  std::map<std::string, std::set<std::string>> sources_;
  std::map<std::string, User> users_;
  std::map<std::string, Contact> contacts_;
  std::map<std::string, CompanyMember> members_;
  // Deleted ones too. Until the next start these don't count as members again.
  std::set<std::string> former_users_;
};

// The index and the model, fed with the same random records. There are few ids
// and few words, so that records change, replace and resemble each other.
class World {
 public:
  // The seed fixes the whole sequence of records and queries, so a failure can be repeated from
  // the seed in the trace.
  explicit World(int seed) : random_(seed) {}

  // Feeds one random record to both sides. Threads come most often: kinds 6 to 8 and two thirds of
  // kind 5 make 11 of 27 changes.
  void Change() {
    ++now_;
    const int kind = Number(9);
    if (kind == 0) {
      AddUser();
    } else if (kind == 1) {
      AddCompanyMember();
    } else if (kind == 2) {
      AddFolder();
    } else if (kind == 3) {
      AddFragment();
    } else if (kind == 4) {
      AddContact();
    } else if (kind == 5 && Number(3) == 0) {
      // The names must fit those that AddFolder and AddThread draw, or nothing would ever be
      // removed.
      const std::map<std::string, std::string> temp_ids = {
          {AnyId("temp:O", 2), "f0"}, {AnyId("temp:A", 2), "tttAA000000"}};
      index_.RemoveObjects(temp_ids);
      model_.RemoveObjects(temp_ids);
    } else {
      AddThread();
    }
  }

  void Compare() {
    static constexpr const char* kQueries[] = {
        "", "a", "an ann", "b", "bud", "an an", "#ann ", "re b", "z", "ann a"};
    const std::string query = kQueries[Number(10)];
    // Half of the searches ask for documents alone. People are then no results themselves but must
    // still lead to the documents they wrote or edited.
    const uint32_t mask = Number(2) == 0
                              ? DOCUMENT
                              : PERSON | (Number(2) * SELF) | COMPANY_MEMBER |
                                    FOLDER | DOCUMENT | GROUP_CHAT;
    const int level = 1 + Number(4);
    SCOPED_TRACE("'" + query + "' at level " + std::to_string(level));
    std::map<std::string, Entry> expected;
    for (const Entry& entry : model_.Search(query, mask, level)) {
      expected[entry.id()] = entry;
    }
    // With a limit of 0 the index has to return everything, as the sizes are compared next.
    const std::vector<Entry> found = Search(query, mask, level, 0);
    ASSERT_EQ(found.size(), expected.size());
    for (const Entry& entry : found) {
      SCOPED_TRACE(entry.id());
      ASSERT_TRUE(expected.contains(entry.id()));
      ExpectSame(entry, expected[entry.id()]);
    }
    // The order is checked on the index's own scores, since the model's agree only within a
    // tolerance and could order near ties differently. Equal scores go by type, then by id.
    ASSERT_TRUE(std::is_sorted(
        found.begin(), found.end(), [](const Entry& a, const Entry& b) {
          return std::make_tuple(-a.score(), a.type(), a.id()) <
                 std::make_tuple(-b.score(), b.type(), b.id());
        }));
    // A limited search must give the head of the full list, byte for byte.
    const std::vector<Entry> best = Search(query, mask, level, 2);
    ASSERT_EQ(best.size(), std::min<size_t>(found.size(), 2));
    for (size_t i = 0; i < best.size(); ++i) {
      ASSERT_EQ(ToBytes(best[i]), ToBytes(found[i]));
    }
  }

 private:
  // Scores may differ by rounding, as the parts are summed in different ways. Matches are compared
  // as bytes, so the model has to compute their coverage and score in float, as the matcher does.
  static void ExpectSame(const Entry& a, const Entry& b) {
    EXPECT_EQ(a.type(), b.type());
    EXPECT_NEAR(a.score(), b.score(), 1e-4);
    ASSERT_EQ(a.matches_size(), b.matches_size());
    for (int i = 0; i < a.matches_size(); ++i) {
      EXPECT_EQ(ToBytes(a.matches(i)), ToBytes(b.matches(i)));
    }
  }

  std::vector<Entry> Search(const std::string& query, uint32_t mask, int level,
                            int limit) {
    Results results;
    const std::vector<int> match_types = {level};
    index_.Search(query, &results, mask, limit, nullptr, &match_types);
    std::vector<Entry> entries;
    for (const auto& result : results.results()) {
      entries.assign(result.entries().begin(), result.entries().end());
    }
    return entries;
  }

  void AddUser() {
    User user;
    // Number 0 gives kSelf, so the signed-in user changes like the others.
    user.set_id(AnyId("uuuAE00000", 4));
    user.set_name(AnyText());
    user.set_deleted(Number(4) == 0);
    user.set_disabled(Number(4) == 0);
    index_.UpdateUser(user);
    model_.AddUser(user);
    // Deleted users are kept too, because AddContact hands the last known record to the index.
    users_[user.id()] = user;
  }

  // Of two contacts of a user, and likewise of two memberships, the one with
  // the higher id counts.
  void AddContact() {
    Contact contact;
    const int number = Number(8);
    contact.set_id("contact" + std::to_string(number));
    // Contacts 2n and 2n + 1 always belong to user n, so a contact never changes its user: 6 and 7
    // go to user 3.
    contact.set_user_id("uuuAE00000" + std::to_string(number / 2));
    contact.set_affinity(Number(3));
    contact.set_deleted(Number(4) == 0);
    const auto user = users_.find(contact.user_id());
    // Both ways into the index are tried: contacts that come before their user and contacts that
    // come after.
    if (user == users_.end()) {
      index_.AddContactWithoutUser(contact);
    } else {
      index_.AddContact(user->second, contact);
    }
    model_.AddContact(contact);
  }

  void AddCompanyMember() {
    CompanyMember member;
    const int number = Number(8);
    member.set_id("member" + std::to_string(number));
    member.set_user_id("uuuAE00000" + std::to_string(number / 2));
    member.set_name(AnyText());
    // Addresses are drawn from the same words as names, so a query can reach a person by either.
    member.set_email_address(AnyText());
    member.set_deleted(Number(4) == 0);
    index_.AddCompanyMember(member);
    model_.AddCompanyMember(member);
  }

  void AddFolder() {
    Folder folder;
    folder.set_id(AnyId(Number(2) == 0 ? "temp:O" : "f", 2));
    folder.set_title(AnyText());
    folder.set_deleted(Number(4) == 0);
    index_.AddFolder(folder);
    model_.AddFolder(folder);
  }

  void AddThread() {
    Thread thread;
    thread.set_id(AnyId(Number(4) == 0 ? "temp:A" : "tttAA00000", 4));
    if (Number(4) == 0) thread.set_temp_id(AnyId("temp:A", 4));
    thread.set_thread_class(Number(4) == 0 ? ThreadEnum::GROUP_CHAT
                                           : ThreadEnum::DOCUMENT);
    thread.set_deleted(Number(6) == 0);
    // Times lie up to 19 behind the counter, which grows by one with each change. So some records
    // arrive older than what is held and must be refused.
    thread.set_updated_usec(now_ - Number(20));
    thread.set_affinity(Number(3));
    thread.set_author_id(AnyId("uuuAE00000", 4));
    thread.mutable_inbox_record()->set_effective_title(AnyText());
    auto* data = thread.mutable_search_data();
    if (Number(2) == 0) {
      // The last edit was now, one week or two weeks ago.
      data->mutable_self_interaction()->set_last_modify_usec(
          kNow - Number(3) * 604'800'000'000);
    }
    for (int i = Number(4); i > 0; --i) {
      // Six ids for four possible users: numbers 4 and 5 never get a record, so some editors have
      // no name to be found by.
      data->add_top_document_editors()->set_user_id(AnyId("uuuAE00000", 6));
    }
    for (int i = Number(5); i > 0; --i) {
      auto* phrase = data->add_phrases();
      phrase->set_phrase(AnyText());
      phrase->set_score(Number(3) / 2.0f);
      // The number of weights is drawn apart from the number of words, so phrases with too few and
      // too many occur.
      for (int j = Number(4); j > 0; --j) {
        // Quarters are exact in binary, so their sums come out the same in whatever order the two
        // sides add them.
        phrase->add_weights(Number(3) / 4.0f);
      }
    }
    index_.AddThread(thread);
    model_.AddThread(thread);
  }

  void AddFragment() {
    proto::fragments::Fragment fragment;
    // The ids are those of AddThread, so that one thread can have its own record and be held by
    // collections at once.
    fragment.set_id(AnyId("tttAA00000", 4));
    fragment.set_deleted(Number(3) == 0);
    fragment.set_updated_usec(now_ - Number(20));
    fragment.mutable_thread()->set_thread_class(ThreadEnum::DOCUMENT);
    fragment.mutable_thread()->set_title(AnyText());
    fragment.mutable_thread()->set_author_id(AnyId("uuuAE00000", 4));
    const std::string collection_id = AnyId("collection", 2);
    index_.AddFragment(fragment, collection_id);
    model_.AddFragment(fragment, collection_id);
  }

  // From 0 to limit - 1, both included; the limit must be at least 1.
  int Number(int limit) {
    return std::uniform_int_distribution<int>(0, limit - 1)(random_);
  }

  std::string AnyId(const std::string& start, int count) {
    return start + std::to_string(Number(count));
  }

  // None to three words, so one text in four is empty and hides a person or folder. The words
  // begin one another, repeat in other case, or carry accents and hyphens.
  std::string AnyText() {
    static constexpr const char* kWords[] = {"Ann",    "anna", "Lee-ann", "Béa",
                                             "Budget", "bud",  "report",  "!!!",
                                             "an",     "a",    "BUDGET"};
    std::string text;
    for (int i = Number(4); i > 0; --i) {
      text += kWords[Number(11)];
      if (i > 1) text += ' ';
    }
    return text;
  }

  std::mt19937 random_;
  int64_t now_ = 1000;
  std::map<std::string, User> users_;
  Autocomplete index_{proto::rollouts::RolloutState(), kSelf};
  Model model_;
};

TEST(AutocompleteModel, AgreesAfterAnySequenceOfRecords) {
  // Made before the first World, so the time already stands at kNow when an index is built and
  // searched.
  SettableClock clock(kNow);
  for (int seed = 0; seed < 8; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    World world(seed);
    for (int i = 0; i < 3000; ++i) {
      world.Change();
      world.Compare();
      // An ASSERT only leaves the function it stands in. Without this the loop would go on and
      // bury the first difference under later ones.
      if (testing::Test::HasFailure()) return;
    }
  }
}

}  // namespace
}  // namespace syncer
