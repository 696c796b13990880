// The process is killed at random points of a user's work. Nothing that was
// acknowledged may be lost: it is on the server or still goes there.

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "syncer/core/base/id.h"
#include "syncer/core/storage/edit.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/types/type.h"
#include "testing/faulty_env.h"
#include "testing/local_data.h"

namespace syncer {
namespace {

// Every edit writes a number, greater than all before it, into one object. The
// objects go by the ids that they had first.
using Numbers = std::map<std::string, int>;

// A thread carries its number in the title, a section in alt_rtml and other records in text. A
// text that was never set gives 0, as for the row and column sections that are created without
// one.
int NumberOf(const AnyRecord& record) {
  const char* name = record.GetDescriptor() == Section::descriptor()
                         ? "alt_rtml"
                     : record.GetDescriptor() == Thread::descriptor() ? "title"
                                                                      : "text";
  const auto* field = record.GetDescriptor()->FindFieldByName(name);
  return std::atoi(record.GetReflection()->GetString(record, field).c_str());
}

// The server, as far as it answers to edits.
class Server {
 public:
  // Takes in what was sent, except for what `ignores` picks.
  Payload Receive(const Payload& sent, const std::function<bool()>& ignores) {
    Payload answer;
    ForEachPayloadObject(
        sent, [&](const std::string& id, const Type&, const AnyRecord& record) {
          if (ignores() || !KnowsThreadOf(record)) {
            ignored[FirstId(id)] = NumberOf(record);
            return true;
          }
          numbers[FirstId(id)] = NumberOf(record);
          AnyRecord* saved = AddPayloadObject(&answer, RealId(id));
          saved->CopyFrom(record);
          Save(id, saved);
          return true;
        });
    for (const auto& entry : sent.document_cell_sections()) {
      auto* saved_entry = answer.add_document_cell_sections();
      // This must be asked before RealId, which gives a real id to any temporary id it is handed
      // and so makes it known.
      const bool knows_thread = Knows(entry.thread_id());
      if (knows_thread) saved_entry->set_thread_id(RealId(entry.thread_id()));
      for (const Section& cell : entry.cell_sections()) {
        // A cell needs its thread, its row and its column. The records of the same payload were
        // taken in above, so a new table and its cell can arrive together, unless one of the three
        // was ignored.
        if (!knows_thread || !Knows(cell.id())) {
          ignored[FirstId(cell.id())] = NumberOf(cell);
          continue;
        }
        numbers[FirstId(cell.id())] = NumberOf(cell);
        Section* saved = saved_entry->add_cell_sections();
        *saved = cell;
        Save(cell.id(), saved);
      }
    }
    return answer;
  }

  Numbers numbers;
  // What was turned away did reach the server, so the test does not count it as lost by the
  // client.
  Numbers ignored;

 private:
  // Makes the copy the server's own: no edits, a higher sequence than any before it, and real ids.
  // Where the id changed, temp_id carries the one that was sent, so that the client can tell which
  // record is meant.
  void Save(const std::string& id, AnyRecord* record) {
    ClearEdits(record);
    const auto* reflection = record->GetReflection();
    const auto field = [record](const char* name) {
      return record->GetDescriptor()->FindFieldByName(name);
    };
    reflection->SetInt64(record, field("sequence"), ++sequence_);
    reflection->SetUInt64(record, field("part_checksum"), 1);
    if (RealId(id) != id) {
      reflection->SetString(record, field("id"), RealId(id));
      reflection->SetString(record, field("temp_id"), id);
    }
    if (const auto* thread_id = field("thread_id")) {
      reflection->SetString(record, thread_id,
                            RealId(reflection->GetString(*record, thread_id)));
    }
  }

  // Whether an object, if the user made it, was taken in.
  bool Knows(const std::string& id) const {
    if (ID::IsCellSectionId(id)) {
      return Knows(ID::GetRowId(id)) && Knows(ID::GetColId(id));
    }
    return !ID::IsTempId(id) || real_ids_.contains(id);
  }

  bool KnowsThreadOf(const AnyRecord& record) const {
    const auto* field = record.GetDescriptor()->FindFieldByName("thread_id");
    return field == nullptr ||
           Knows(record.GetReflection()->GetString(record, field));
  }

  // Gives an object its id when it is sent for the first time.
  std::string RealId(const std::string& id) {
    if (ID::IsCellSectionId(id)) {
      return "s:" + RealId(ID::GetRowId(id)) + ";" + RealId(ID::GetColId(id));
    }
    if (!ID::IsTempId(id)) return id;
    // The entry is added before size() is read, so if temp:A100001 comes first it becomes
    // newAA100001, with the letter from position 5. Entries are never removed, so no number
    // repeats, and an object that is sent again after a lost answer keeps its id.
    std::string& real_id = real_ids_[id];
    if (real_id.empty()) {
      real_id =
          "newA" + id.substr(5, 1) + std::to_string(100000 + real_ids_.size());
      first_ids_[real_id] = id;
    }
    return real_id;
  }

  // Keeps the numbers of one object under one key, whichever id the client sends. Once
  // temp:C100001 has become newAC100002, the cell temp:s:newAC100002;temp:Cc100001 still counts as
  // s:temp:C100001;temp:Cc100001, the key that Typist uses.
  std::string FirstId(const std::string& id) const {
    if (ID::IsCellSectionId(id)) {
      return "s:" + FirstId(ID::GetRowId(id)) + ";" + FirstId(ID::GetColId(id));
    }
    const auto found = first_ids_.find(id);
    return found == first_ids_.end() ? id : found->second;
  }

  std::map<std::string, std::string> real_ids_;
  std::map<std::string, std::string> first_ids_;
  int64_t sequence_ = 0;
};

// A user at work until the process is killed.
class Typist {
 public:
  Typist(uint32_t seed, LocalData* data, const FaultyEnv* env, Server* server)
      : random_(seed), data_(data), env_(env), server_(server) {}

  void Work() {
    while (!env_->killed()) {
      if (Random(4) == 0) {
        Save();
      } else {
        MakeEdit();
      }
    }
  }

  // What the user was told is saved.
  Numbers acknowledged;

 private:
  int Random(int limit) { return static_cast<int>(random_() % limit); }

  void MakeEdit() {
    const std::string number = std::to_string(++last_number_);
    Changes changes(Changes::EDITOR);
    std::string id;
    switch (Random(5)) {
      case 0: {  // a new document, with a message and a table of one cell
        Edit edit(data_->storage.get(), &changes);
        id = "temp:A" + number;
        edit.Create<Thread>(id)->set_title(number);
        Message* message = edit.Create<Message>("temp:D" + number);
        message->set_thread_id(id);
        message->set_text(number);
        edit.Create<Section>("temp:C" + number)->set_thread_id(id);
        edit.Create<Section>("temp:Cc" + number)->set_thread_id(id);
        if (edit.Commit() && !env_->killed()) {
          threads_.push_back(id);
          acknowledged["temp:D" + number] = last_number_;
        }
        break;
      }
      case 1: {  // a new name for one
        id = AnyThread();
        if (id.empty()) return;
        Edit edit(data_->storage.get(), &changes);
        Thread* thread = edit.Read<Thread>(AnyId(id));
        thread->set_title(number);
        edit.Changed(thread, {Thread::kTitleFieldNumber});
        EXPECT_TRUE(edit.Commit());
        break;
      }
      case 2: {  // its cell
        const std::string thread_id = AnyThread();
        if (thread_id.empty()) return;
        // The digits tie a table to its thread: temp:A100001 has the row temp:C100001 and the
        // column temp:Cc100001. This relies on threads_ holding first ids, never real ones.
        const std::string row_id = "temp:C" + thread_id.substr(6);
        const std::string col_id = "temp:Cc" + thread_id.substr(6);
        // The key for acknowledged is built from first ids, as Server::FirstId builds it, while
        // the edit below may name row and column by either id.
        id = "s:" + row_id + ";" + col_id;
        EditSection(AnyId(thread_id),
                    "temp:s:" + AnyId(row_id) + ";" + AnyId(col_id), &changes);
        break;
      }
      default:  // a paragraph or a cell
        id = Random(2) == 0
                 ? "temp:C:section" + std::to_string(Random(5))
                 : "s:rrrAC000001;cccAC00000" + std::to_string(Random(5));
        EditSection("tttAA000001", id, &changes);
    }
    // Edits are expected to report success even when the kill falls into them, so a result of true
    // proves nothing by itself. Only an edit after which the process still runs counts as
    // acknowledged.
    if (!env_->killed()) acknowledged[id] = last_number_;
  }

  void EditSection(const std::string& thread_id, const std::string& id,
                   Changes* changes) {
    DocumentData edits;
    Section* section = edits.add_sections();
    section->set_id(id);
    section->set_alt_rtml(std::to_string(last_number_));
    EXPECT_TRUE(data_->storage->UpdateFromEditor(thread_id, "dddAB000001",
                                                 edits, changes, nullptr, {}));
  }

  // One of the user's documents; empty when there is none.
  std::string AnyThread() {
    if (threads_.empty()) return "";
    const auto& id = threads_[Random(static_cast<int>(threads_.size()))];
    return data_->storage->Read<Thread>(id)->deleted() ? "" : id;
  }

  // The id that an object had first, or the one that it got.
  std::string AnyId(const std::string& id) {
    const auto found = real_ids_.find(id);
    return found == real_ids_.end() || Random(2) == 0 ? id : found->second;
  }

  void Save() {
    Changes changes(Changes::SERVER);
    Payload sent;
    std::string client_id;
    int64_t sequence = 0;
    if (!data_->storage->ClaimDirtyObjects(&sent, &client_id, &sequence,
                                           &changes) ||
        env_->killed()) {
      return;
    }
    if (Random(5) == 0) {  // the request did not get through
      EXPECT_TRUE(data_->storage->UnclaimDirtyObjects());
      return;
    }
    const Payload answer =
        server_->Receive(sent, [this] { return Random(20) == 0; });
    // Up to two edits fall between sending and saving the answer. They may touch the very objects
    // that were sent, and the answer must not make the client forget them. If the kill comes here,
    // the server has already taken in what the client still holds as unanswered.
    for (int i = Random(3); i > 0; --i) MakeEdit();
    EXPECT_TRUE(data_->storage->SavePayloads(sent, answer, &changes));
    for (const auto& [id, real_id] : changes.temp_ids()) {
      real_ids_[id] = real_id;
    }
  }

  std::minstd_rand random_;
  LocalData* const data_;
  const FaultyEnv* const env_;
  Server* const server_;
  std::vector<std::string> threads_;
  std::map<std::string, std::string> real_ids_;  // as the editor learns them
  int last_number_ = 100'000;
};

TEST(Crash, NothingAcknowledgedIsLost) {
  for (uint32_t seed = 1; seed <= 100; ++seed) {
    SCOPED_TRACE(seed);
    FaultyEnv env;
    // No kill is ever set for this one, so it serves as the next start of the process. Both
    // environments are declared before data, which is given their addresses, and so they outlive
    // it.
    FaultyEnv next_env;
    LocalData data(&env);
    Server server;
    Typist typist(seed, &data, &env, &server);
    // Higher seeds run longer before the kill: the argument goes from 7 for seed 1 to 700 for seed
    // 100.
    env.KillAfter(static_cast<int>(seed * 7));
    typist.Work();

    data.Close();
    data.set_env(&next_env);
    data.Open();
    Changes changes(Changes::SERVER);
    Payload sent;
    std::string client_id;
    int64_t sequence = 0;
    // The process may have died between a claim and its answer. Those objects must be released
    // first, so that the claim below can send them again.
    EXPECT_TRUE(data.storage->UnclaimDirtyObjects());
    // The result is not checked, since there may be nothing left to send. The payload is then
    // empty, and the checks below still apply.
    data.storage->ClaimDirtyObjects(&sent, &client_id, &sequence, &changes);
    const Payload answer = server.Receive(sent, [] { return false; });
    for (const auto& [id, number] : typist.acknowledged) {
      // A greater number is fine too: an edit that the kill cut off may have reached the disk
      // without being acknowledged. An object that the server never saw gives 0 from both maps and
      // fails, because the lowest number in use is 100001.
      EXPECT_GE(std::max(server.numbers[id], server.ignored[id]), number) << id;
    }

    EXPECT_TRUE(data.storage->SavePayloads(sent, answer, &changes));
    EXPECT_EQ(data.Keys("dirty/"), std::vector<std::string>());
    EXPECT_EQ(data.Keys("dchunk/"), std::vector<std::string>());
    data.storage->ForEachObject(
        [&](const syncer::Type& type, const leveldb::Slice&,
            const AnyRecord& record) {
          // An object that never got a real id may remain only if it is marked as deleted.
          EXPECT_TRUE(type.deleted(record) || !ID::IsTempId(type.id(record)))
              << record.ShortDebugString();
        },
        "");
  }
}

}  // namespace
}  // namespace syncer
