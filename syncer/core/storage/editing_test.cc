// A new document is edited and commented on while the server saves it and gives
// ids to what is new in it. The server is no kinder than it must be: others
// type in the same rows, its updates overtake its answers, and only the answer
// that names a record tells which one that was. Now and then an answer is lost,
// the disk fails or the process starts anew. In the end client and server must
// hold the same, and of every paragraph and cell what was typed last.
//
// Or its answers leave out some new records, but its updates name them. And it
// may take of a record that it knows only the fields that are marked as edited.

#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "syncer/core/base/id.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/edit.h"
#include "testing/faulty_env.h"
#include "testing/local_data.h"
#include "testing/record.h"

namespace syncer {
namespace {

constexpr char kThread[] = "tttAA000001";
constexpr char kDocument[] = "dddAB000001";

using Place = std::pair<std::string, std::string>;  // a cell's row and column

std::string CellId(const Place& place) {
  return "s:" + place.first + ";" + place.second;
}

// Gives ids to what is new, and keeps what it gets.
class Server {
 public:
  explicit Server(bool takes_marked_fields)
      : takes_marked_fields_(takes_marked_fields) {}

  std::string RealId(const std::string& id) {
    if (!ID::IsTempId(id)) return id;
    if (ID::IsCellSectionId(id)) {
      return CellId(RealPlace({ID::GetRowId(id), ID::GetColId(id)}));
    }
    std::string& real_id = real_ids_[id];
    if (real_id.empty()) {
      // Some sort before temporary ids, some after them.
      real_id = std::string(real_ids_.size() % 2 == 0 ? "sssA" : "uuuA") +
                id[5] + std::to_string(100000 + real_ids_.size());
    }
    return real_id;
  }

  // The id that an object had first, if that was another.
  std::string FormerId(const std::string& real_id) const {
    for (const auto& [id, other] : real_ids_) {
      if (other == real_id) return id;
    }
    return "";
  }

  Place RealPlace(const Place& place) {
    return {RealId(place.first), RealId(place.second)};
  }

  Payload Receive(Payload payload) {
    for (Thread& thread : *payload.mutable_threads()) {
      thread.set_document_id(kDocument);
      Save(&thread, &threads);
    }
    for (Document& document : *payload.mutable_documents()) {
      Save(&document, &documents);
    }
    // After a lost answer a section may come twice: as it was made, and as a
    // copy from an update that moved with its list. The former has the text.
    std::ranges::stable_partition(
        *payload.mutable_sections(),
        [](const Section& section) { return !ID::IsTempId(section.id()); });
    for (Section& section : *payload.mutable_sections()) {
      SaveSection(&section, &sections);
    }
    for (Message& message : *payload.mutable_messages()) {
      if (message.has_annotation()) {
        message.mutable_annotation()->set_id(RealId(message.annotation().id()));
      }
      Save(&message, &messages);
    }
    for (auto& entry : *payload.mutable_document_cell_sections()) {
      entry.set_thread_id(RealId(entry.thread_id()));
      entry.set_document_id(RealId(entry.document_id()));
      for (Section& cell : *entry.mutable_cell_sections()) {
        SaveSection(&cell, &cells);
      }
    }
    return payload;
  }

  // Somebody else does.
  void Type(const Place& place, const std::string& text) {
    Section cell;
    cell.set_id(CellId(place));
    cell.set_alt_rtml(text);
    cell.add_dirty(Section::kAltRtmlFieldNumber);
    SaveSection(&cell, &cells);
  }

  // By their real ids.
  std::map<std::string, Thread> threads;
  std::map<std::string, Document> documents;
  std::map<std::string, Section> sections;
  std::map<std::string, Message> messages;
  std::map<std::string, Section> cells;

 private:
  // Makes the record the answer to itself.
  template <typename T>
  void Save(T* record, std::map<std::string, T>* saved) {
    const std::string sent_id = record->id();
    const auto known = saved->find(RealId(sent_id));
    if (takes_marked_fields_ && known != saved->end()) {
      *record = WithMarkedFields(known->second, *record);
    }
    record->set_id(RealId(sent_id));
    record->set_root_id(kThread);
    record->set_sequence(++sequence_);
    record->set_part_checksum(1);
    record->clear_dirty();
    record->clear_pending();
    record->clear_temp_id();
    if constexpr (!std::is_same_v<T, Thread>) record->set_thread_id(kThread);
    (*saved)[record->id()] = *record;
    if (record->id() != sent_id) record->set_temp_id(sent_id);
  }

  template <typename T>
  static T WithMarkedFields(T known, T sent) {
    std::set<int> marked(sent.dirty().begin(), sent.dirty().end());
    marked.insert(sent.pending().begin(), sent.pending().end());
    for (int i = 0; i < T::descriptor()->field_count(); ++i) {
      const auto* field = T::descriptor()->field(i);
      T* const other = marked.contains(field->number()) ? &known : &sent;
      T::GetReflection()->ClearField(other, field);
    }
    known.MergeFrom(sent);
    return known;
  }

  void SaveSection(Section* section, std::map<std::string, Section>* saved) {
    section->set_document_id(kDocument);
    if (section->has_parents()) {
      auto* parents = section->mutable_parents();
      for (std::string& id : *parents->mutable_ids()) id = RealId(id);
      parents->set_container_id(RealId(parents->container_id()));
    }
    Save(section, saved);
  }

  const bool takes_marked_fields_;
  std::map<std::string, std::string> real_ids_ = {{"temp:A1", kThread},
                                                  {"temp:B1", kDocument}};
  int64_t sequence_ = 0;
};

// The keys that a batch leaves in an empty store.
struct BatchKeys : leveldb::WriteBatch::Handler {
  void Put(const leveldb::Slice& key, const leveldb::Slice&) override {
    keys.insert(key.ToString());
  }
  void Delete(const leveldb::Slice& key) override {
    keys.erase(key.ToString());
  }

  std::set<std::string> keys;
};

class Editing {
 public:
  explicit Editing(uint32_t seed)
      : random_(seed), leaves_out_(seed % 4 == 0), server_(seed % 8 < 4) {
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
          OthersType();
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
    CheckNothingIsMarkedAsSent();
    CheckIndexes();
    if (left_out_.empty()) {
      CheckSections();
      CheckMessages();
    }
    CheckCellsAreKept();
    // What came while a cell had edits was not applied, and comes again.
    EXPECT_TRUE(Apply(Update([] { return true; })));
    CheckCells();
    CheckIndexes();
    CheckMessages();
    CheckNothingIsDeleted();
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

  const std::string& Any(const std::vector<std::string>& ids) {
    return ids[Random(static_cast<int>(ids.size()))];
  }

  std::string NewText() { return std::to_string(++last_text_); }

  void Edit() {
    switch (section_ids_.size() < 2 ? 0 : Random(8)) {
      case 0:
        return AddSection();
      case 1:
        return TypeInSection();
      case 2:
        return MoveSection();
      case 3:
        return SendMessage();
      case 4:
        return EditMessage();
      default:
        return TypeInCell();
    }
  }

  // A list, or an item at any depth of one.
  void AddSection() {
    const std::string text = NewText();
    const std::string id =
        (Random(2) == 0 ? "temp:C1000000" : "temp:C:ttt1000000") + text;
    Section edit;
    edit.set_id(id);
    edit.set_alt_rtml(text);
    edit.set_position("p" + text);
    const std::string parent_id =
        section_ids_.empty() || Random(2) == 0 ? "" : Any(section_ids_);
    if (parent_id.empty()) {
      edit.set_type(proto::section::Section::LIST_TYPE);
    } else {
      SetParent(parent_id, &edit);
    }
    if (!UpdateFromEditor(edit)) return;
    section_ids_.push_back(id);
    texts_[id] = text;
    parent_ids_[id] = parent_id;
  }

  void SetParent(std::string parent_id, Section* edit) {
    edit->mutable_parents()->add_ids(Name(parent_id));
    while (!parent_ids_[parent_id].empty()) parent_id = parent_ids_[parent_id];
    edit->mutable_parents()->set_container_id(Name(parent_id));
  }

  void TypeInSection() {
    const std::string id = Any(section_ids_);
    Section edit;
    edit.set_id(Name(id));
    edit.set_alt_rtml(NewText());
    if (UpdateFromEditor(edit)) texts_[id] = edit.alt_rtml();
  }

  // A list with all its items, or an item without any to another parent.
  void MoveSection() {
    const std::string id = Any(section_ids_);
    Section edit;
    edit.set_id(Name(id));
    edit.set_position("p" + NewText());
    std::string parent_id;
    if (!parent_ids_[id].empty()) {
      parent_id = Any(section_ids_);
      const auto is_child = [&](const auto& item) { return item.second == id; };
      if (parent_id == id || std::ranges::any_of(parent_ids_, is_child)) return;
      SetParent(parent_id, &edit);
    }
    if (UpdateFromEditor(edit)) parent_ids_[id] = parent_id;
  }

  // Any two sections serve as its row and column.
  void TypeInCell() {
    const Place place = {Any(section_ids_), Any(section_ids_)};
    if (place.first == place.second) return;
    const std::string id = CellId({Name(place.first), Name(place.second)});
    Section edit;
    edit.set_id(ID::IsTempId("temp:" + id) ? "temp:" + id : id);
    edit.set_alt_rtml(NewText());
    if (UpdateFromEditor(edit)) {
      cell_texts_[server_.RealPlace(place)] = {edit.alt_rtml()};
    }
  }

  // Often a reply, or a comment on a section.
  void SendMessage() {
    Message message;
    message.set_id("temp:D" + std::to_string(Random(10)) + "-" + NewText());
    message.set_thread_id(Name("temp:A1"));
    message.set_text(std::to_string(last_text_));
    message.set_created_usec(last_text_);
    message.set_sent_sequence(last_text_);
    message.add_dirty(Message::kIdFieldNumber);
    if (Random(4) != 0) {
      const bool is_reply = !message_ids_.empty() && Random(4) != 0;
      auto* annotation = message.mutable_annotation();
      annotation->set_id(Name(Any(is_reply ? message_ids_ : section_ids_)));
      annotation->set_is_last_for_annotation(true);
    }
    Changes changes(Changes::EDITOR);
    if (data_.storage->Write(&message, &changes)) {
      message_ids_.push_back(message.id());
      texts_[message.id()] = message.text();
    }
  }

  void EditMessage() {
    if (message_ids_.empty()) return;
    const std::string id = Any(message_ids_);
    Changes changes(Changes::EDITOR);
    syncer::Edit edit(data_.storage.get(), &changes);
    Message* message = edit.Read<Message>(Name(id));
    message->set_text(NewText());
    edit.Changed(message, {Message::kTextFieldNumber});
    if (edit.Commit()) texts_[id] = std::to_string(last_text_);
  }

  void OthersType() {
    std::vector<std::string> ids;
    for (const auto& [id, section] : server_.sections) ids.push_back(id);
    for (int i = ids.empty() ? 0 : Random(3); i > 0; --i) {
      const Place place = {Any(ids), Any(ids)};
      const std::string text = NewText();
      server_.Type(place, text);
      cell_texts_[place].insert(text);
    }
  }

  bool UpdateFromEditor(const Section& edit) {
    DocumentData data;
    *data.add_sections() = edit;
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
    if (saved) CheckNothingIsMarkedAsSent();
    CheckIndexes();
    return saved;
  }

  void Save() {
    Payload sent;
    if (!Claim(&sent)) return;
    for (int i = Random(3); i > 0; --i) Edit();
    Payload answer = server_.Receive(sent);
    if (leaves_out_) {
      LeaveOut(answer.mutable_threads());
      LeaveOut(answer.mutable_documents());
      LeaveOut(answer.mutable_sections());
      LeaveOut(answer.mutable_messages());
    }
    OthersType();
    if (Random(2) == 0) Push();
    for (int i = Random(3); i > 0; --i) Edit();
    if (Random(6) == 0) return;  // the answer did not get through
    BreakDisk();
    Answer(sent, answer);
    env_.fails = nullptr;
  }

  template <typename Records>
  void LeaveOut(Records* answered) {
    for (auto record = answered->begin(); record != answered->end();) {
      const std::string& id = record->temp_id();
      if (ID::IsTempId(id) && Random(4) == 0) {
        left_out_.insert(id);
        record = answered->erase(record);
      } else {
        ++record;
      }
    }
  }

  // What the server has, as far as it is `chosen`.
  Payload Update(const std::function<bool()>& chosen) {
    Payload payload;
    const auto add = [&](const auto& records, auto* list) {
      for (const auto& [id, record] : records) {
        if (!chosen()) continue;
        auto* added = list->Add();
        *added = record;
        if (leaves_out_) added->set_temp_id(server_.FormerId(id));
      }
    };
    add(server_.threads, payload.mutable_threads());
    add(server_.documents, payload.mutable_documents());
    add(server_.sections, payload.mutable_sections());
    add(server_.messages, payload.mutable_messages());
    auto* entry = payload.add_document_cell_sections();
    entry->set_thread_id(kThread);
    entry->set_document_id(kDocument);
    add(server_.cells, entry->mutable_cell_sections());
    return payload;
  }

  bool Apply(const Payload& update) {
    Changes changes(Changes::SERVER);
    return data_.storage->ApplyPayload(update, &changes, Source::LISTEN);
  }

  void Push() {
    const Payload update = Update([this] { return Random(3) != 0; });
    BreakDisk();
    Apply(update);
    env_.fails = nullptr;
    for (const auto& [place, text] : StoredCells()) {
      seen_cells_.insert(server_.RealPlace(place));
    }
  }

  // Their texts, by where they stand on the disk.
  std::multimap<Place, std::string> StoredCells() {
    std::multimap<Place, std::string> cells;
    for (const std::string& key : data_.Keys("chunk/")) {
      CellChunk chunk;
      EXPECT_TRUE(chunk.ParseFromString(data_.Value(key)));
      if (leaves_out_) ReplaceColumnIds(*data_.storage, &chunk);
      const CellChunk::Row& row = chunk.rows(0);
      EXPECT_EQ(key, "chunk/" + chunk.thread_id() + "/" + row.row_id());
      for (const auto& cell : row.cells()) {
        if (cell.cell_section().deleted()) continue;
        cells.emplace(Place(row.row_id(), cell.col_id()),
                      cell.cell_section().alt_rtml());
      }
    }
    return cells;
  }

  void CheckNothingIsMarkedAsSent() {
    data_.storage->ForEachObject(
        [](const Type& type, const leveldb::Slice& id, const auto& record) {
          EXPECT_FALSE(type.pending(record)) << id.ToString();
        },
        "");
  }

  // They are those that the stored records give, and know no replaced id.
  void CheckIndexes() {
    leveldb::WriteBatch batch;
    Changes changes(Changes::SERVER);
    data_.storage->ForEachObject(
        [&](const Type& type, const leveldb::Slice&, const auto& record) {
          type.UpdateIndexes(&batch, data_.storage.get(), LocalData::kUserId,
                             record, /*remove=*/false, &changes);
        },
        "");
    BatchKeys given;
    EXPECT_TRUE(batch.Iterate(&given).ok());
    const std::vector<std::string> keys = data_.Keys("index/");
    EXPECT_EQ(std::set(keys.begin(), keys.end()), given.keys);
    for (const std::string& key : keys) {
      for (const auto& [id, new_id] : told_ids_) {
        EXPECT_FALSE(key.ends_with("#" + id) ||
                     key.find("/" + id + "/") != std::string::npos)
            << key;
      }
    }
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

  void CheckMessages() {
    EXPECT_EQ(data_.Keys("object/D/").size(), message_ids_.size());
    for (const std::string& id : message_ids_) {
      const Message& saved = server_.messages[server_.RealId(id)];
      EXPECT_EQ(saved.text(), texts_[id]) << id;
      EXPECT_FALSE(saved.deleted()) << id;
    }
    EXPECT_EQ(server_.messages.size(), message_ids_.size());
  }

  // Also what was left out.
  void CheckNothingIsDeleted() {
    const auto check = [](const Type& type, const leveldb::Slice& id,
                          const AnyRecord& record) {
      // A cell's copy under a former id goes when its row is read.
      if (type.type() == proto::id::CELL_SECTION) return true;
      EXPECT_FALSE(ID::IsTempId(id) || type.deleted(record)) << id.ToString();
      return true;
    };
    data_.storage->ForEachObject(check, "");
    ForEachPayloadObject(
        Update([] { return true; }),
        [&](const std::string& id, const Type& type, const AnyRecord& record) {
          return check(type, id, record);
        });
    for (const std::string& id : left_out_) {
      if (ID::Type(id) != proto::id::SECTION) continue;
      EXPECT_EQ(data_.storage->Read<Section>(id)->alt_rtml(), texts_[id]) << id;
    }
  }

  void CheckCellsAreKept() {
    const auto stored = StoredCells();
    for (const Place& place : seen_cells_) {
      EXPECT_TRUE(stored.contains(place)) << CellId(place);
    }
  }

  // Each stands once, as the server has it.
  void CheckCells() {
    std::multimap<Place, std::string> saved;
    for (const auto& [place, texts] : cell_texts_) {
      const std::string text = server_.cells[CellId(place)].alt_rtml();
      EXPECT_TRUE(texts.contains(text)) << CellId(place) << " " << text;
      saved.emplace(place, text);
    }
    EXPECT_EQ(StoredCells(), saved);
    EXPECT_EQ(data_.Keys("dchunk/"), std::vector<std::string>());
  }

  std::minstd_rand random_;
  const bool leaves_out_;
  std::set<std::string> left_out_;  // by the ids that they had first
  FaultyEnv env_;
  LocalData data_{&env_};
  Server server_;
  proto::rollouts::RolloutState rollout_state_;
  int last_text_ = 0;
  // By the ids that they had first.
  std::vector<std::string> section_ids_;
  std::vector<std::string> message_ids_;
  std::map<std::string, std::string> texts_;
  std::map<std::string, std::string> parent_ids_;  // empty for a list
  std::map<std::string, std::string> told_ids_;
  // By their real ids. What was typed last here and what others typed since:
  // any of it may reach the server last.
  std::map<Place, std::set<std::string>> cell_texts_;
  std::set<Place> seen_cells_;  // that were stored at some time
};

TEST(Editing, ClientAndServerAgreeInTheEnd) {
  constexpr uint32_t kSeeds = 100;
  // Each --gtest_random_seed brings other ones.
  const uint32_t first = GTEST_FLAG_GET(random_seed) * kSeeds + 1;
  for (uint32_t seed = first; seed < first + kSeeds && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Editing(seed).Run();
  }
}

}  // namespace
}  // namespace syncer
