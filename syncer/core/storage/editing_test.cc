// A new document is edited while the server saves it, gives ids to what is new
// in it, and sends parts of it back. Now and then the disk fails or the process
// starts anew. In the end client and server must hold the same, and of every
// paragraph and cell what was typed last.

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "syncer/core/id.h"
#include "testing/faulty_env.h"
#include "testing/local_data.h"
#include "testing/record.h"

namespace syncer {
namespace {

constexpr char kThread[] = "tttAA000001";
constexpr char kDocument[] = "dddAB000001";

// Gives ids to what is new, and keeps what it gets.
class Server {
 public:
  std::string RealId(const std::string& id) {
    if (!ID::IsTempId(id)) return id;
    if (ID::IsCellSectionId(id)) {
      return "s:" + RealId(ID::GetRowId(id)) + ";" + RealId(ID::GetColId(id));
    }
    std::string& real_id = real_ids_[id];
    if (real_id.empty()) {
      real_id = "sssAC" + std::to_string(100000 + real_ids_.size());
    }
    return real_id;
  }

  Payload Receive(const Payload& sent) {
    Payload answer;
    for (const Thread& thread : sent.threads()) {
      Thread* saved = answer.add_threads();
      *saved = thread;
      Save(kThread, saved);
      saved->set_document_id(kDocument);
    }
    for (const Document& document : sent.documents()) {
      Document* saved = answer.add_documents();
      *saved = document;
      Save(kDocument, saved);
    }
    for (const Section& section : sent.sections()) {
      Section* saved = answer.add_sections();
      *saved = section;
      SaveSection(saved);
      sections[saved->id()] = *saved;
    }
    for (const auto& entry : sent.document_cell_sections()) {
      auto* saved_entry = AddCells(&answer);
      for (const Section& cell : entry.cell_sections()) {
        Section* saved = saved_entry->add_cell_sections();
        *saved = cell;
        SaveSection(saved);
        cells[saved->id()] = *saved;
      }
    }
    return answer;
  }

  static Payload::DocumentCellSections* AddCells(Payload* payload) {
    auto* entry = payload->add_document_cell_sections();
    entry->set_thread_id(kThread);
    entry->set_document_id(kDocument);
    return entry;
  }

  // By their real ids.
  std::map<std::string, Section> sections;
  std::map<std::string, Section> cells;

 private:
  template <typename T>
  void Save(const std::string& id, T* record) {
    if (record->id() != id) record->set_temp_id(record->id());
    record->set_id(id);
    record->set_root_id(kThread);
    record->set_sequence(++sequence_);
    record->set_part_checksum(1);
    record->clear_dirty();
    record->clear_pending();
    if constexpr (!std::is_same_v<T, Thread>) record->set_thread_id(kThread);
  }

  void SaveSection(Section* section) {
    Save(RealId(section->id()), section);
    section->set_document_id(kDocument);
    if (!section->has_parents()) return;
    for (std::string& id : *section->mutable_parents()->mutable_ids()) {
      id = RealId(id);
    }
  }

  std::map<std::string, std::string> real_ids_;
  int64_t sequence_ = 0;
};

class Editing {
 public:
  explicit Editing(uint32_t seed) : random_(seed) {
    Thread thread = Record<Thread>("id: 'temp:A1' dirty: 1");
    Document document =
        Record<Document>("id: 'temp:B1' thread_id: 'temp:A1' dirty: 1");
    Changes changes(Changes::EDITOR);
    CHECK(data_.storage->Write({&thread, &document}, &changes));
    rollout_state_.set_syncer_position_path_update(true);
  }

  void Run() {
    for (int i = 0; i < 25; ++i) {
      if (Random(10) == 0) data_.Reopen();
      switch (Random(6)) {
        case 0:
          Save();
          break;
        case 1:
          Push();
          break;
        default:
          Edit();
      }
    }
    data_.Reopen();
    for (int i = 0; i < 2; ++i) {
      Payload sent;
      if (!Claim(&sent)) break;
      EXPECT_TRUE(Answer(sent, server_.Receive(sent)));
    }
    Payload sent;
    EXPECT_FALSE(Claim(&sent)) << sent.ShortDebugString();
    CheckSections();
    CheckCells();
  }

 private:
  int Random(int limit) { return static_cast<int>(random_() % limit); }

  // Has some of the next writes fail.
  void BreakDisk() {
    if (Random(5) != 0) return;
    env_.fails = [writes = Random(6)](const leveldb::Slice&) mutable {
      return writes-- <= 0;
    };
  }

  // An id as the editor may name it: by the old one for a while after it was
  // told of the new one.
  std::string Name(const std::string& id) {
    const auto told = told_ids_.find(id);
    return told == told_ids_.end() || Random(3) == 0 ? id : told->second;
  }

  std::string AnySection() {
    return section_ids_[Random(static_cast<int>(section_ids_.size()))];
  }

  void Edit() {
    const std::string text = std::to_string(++last_text_);
    DocumentData data;
    Section* edit = data.add_sections();
    edit->set_alt_rtml(text);
    const int kind = section_ids_.size() < 2 ? 0 : Random(4);
    if (kind == 0) {  // a new paragraph, often in another one
      const std::string id = (Random(2) == 0 ? "temp:C" : "temp:C:ttt") +
                             std::to_string(1000000) + text;
      edit->set_id(id);
      edit->set_position("p" + text);
      if (!section_ids_.empty() && Random(2) == 0) {
        edit->mutable_parents()->add_ids(Name(AnySection()));
      }
      if (!Update(data)) return;
      section_ids_.push_back(id);
      texts_[id] = text;
    } else if (kind == 1) {
      const std::string id = AnySection();
      edit->set_id(Name(id));
      if (Update(data)) texts_[id] = text;
    } else {  // a cell, with any two sections as its row and column
      const std::string row = AnySection();
      const std::string column = AnySection();
      if (row == column) return;
      const std::string id = "s:" + Name(row) + ";" + Name(column);
      edit->set_id(ID::IsTempId("temp:" + id) ? "temp:" + id : id);
      if (Update(data)) cell_texts_[{row, column}] = text;
    }
  }

  bool Update(const DocumentData& data) {
    Changes changes(Changes::EDITOR);
    BreakDisk();
    const bool updated = data_.storage->UpdateFromEditor(
        Name("temp:A1"), Name("temp:B1"), data, &changes,
        [this] {
          const auto document = data_.storage->Read<Document>("temp:B1");
          return data_.Ids("Section/" + document->id());
        },
        rollout_state_);
    env_.fails = nullptr;
    return updated;
  }

  bool Claim(Payload* sent) {
    std::string client_id;
    int64_t sequence = 0;
    Changes changes(Changes::SERVER);
    data_.storage->UnclaimDirtyObjects();
    return data_.storage->ClaimDirtyObjects(sent, &client_id, &sequence,
                                            &changes);
  }

  bool Answer(const Payload& sent, const Payload& answer) {
    Changes changes(Changes::SERVER);
    const bool saved = data_.storage->SavePayloads(sent, answer, &changes);
    for (const auto& [id, new_id] : changes.temp_ids()) told_ids_[id] = new_id;
    return saved;
  }

  void Save() {
    Payload sent;
    if (!Claim(&sent)) return;
    for (int i = Random(3); i > 0; --i) Edit();
    const Payload answer = server_.Receive(sent);
    if (Random(3) == 0) Push();
    for (int i = Random(3); i > 0; --i) Edit();
    if (Random(6) == 0) return;  // the answer did not get through
    BreakDisk();
    Answer(sent, answer);
    env_.fails = nullptr;
  }

  // The server sends some of what it has.
  void Push() {
    Payload payload;
    for (const auto& [id, section] : server_.sections) {
      if (Random(2) == 0) *payload.add_sections() = section;
    }
    auto* entry = Server::AddCells(&payload);
    for (const auto& [id, cell] : server_.cells) {
      if (Random(2) == 0) *entry->add_cell_sections() = cell;
    }
    Changes changes(Changes::SERVER);
    BreakDisk();
    data_.storage->ApplyPayload(payload, &changes, Source::LISTEN);
    env_.fails = nullptr;
  }

  void CheckSections() {
    for (const std::string& id : section_ids_) {
      SCOPED_TRACE(id);
      const auto section = data_.storage->Read<Section>(id);
      ASSERT_TRUE(section);
      EXPECT_EQ(section->alt_rtml(), texts_[id]);
      EXPECT_EQ(server_.sections[server_.RealId(id)].alt_rtml(), texts_[id]);
      std::string path = section->position();
      if (section->has_parents()) {
        const auto parent =
            data_.storage->Read<Section>(section->parents().ids(0));
        path = parent->position_path() + "-" + path;
      }
      EXPECT_EQ(section->position_path(), path);
    }
    const auto listed = data_.Ids(std::string("Section/") + kDocument);
    EXPECT_EQ(listed.size(), section_ids_.size());
  }

  void CheckCells() {
    for (const auto& [place, text] : cell_texts_) {
      const std::string row = server_.RealId(place.first);
      const std::string column = server_.RealId(place.second);
      SCOPED_TRACE(place.first + " " + place.second);
      EXPECT_EQ(server_.cells["s:" + row + ";" + column].alt_rtml(), text);
      CellChunk chunk;
      ASSERT_TRUE(data_.storage->ReadCellChunk(kThread, row, &chunk, false));
      std::vector<std::string> texts;
      for (const auto& cell : chunk.rows(0).cells()) {
        if (cell.col_id() == column) {
          texts.push_back(cell.cell_section().alt_rtml());
        }
      }
      EXPECT_EQ(texts, std::vector<std::string>{text});
    }
  }

  std::minstd_rand random_;
  FaultyEnv env_;
  LocalData data_{&env_};
  Server server_;
  proto::rollouts::RolloutState rollout_state_;
  int last_text_ = 0;
  // By the ids that they had first.
  std::vector<std::string> section_ids_;
  std::map<std::string, std::string> texts_;
  std::map<std::pair<std::string, std::string>, std::string> cell_texts_;
  std::map<std::string, std::string> told_ids_;
};

TEST(Editing, ClientAndServerAgreeInTheEnd) {
  for (uint32_t seed = 1; seed <= 100 && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Editing(seed).Run();
  }
}

}  // namespace
}  // namespace syncer
