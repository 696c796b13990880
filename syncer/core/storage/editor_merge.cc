// Merging the sections that the editor changed. The editor sends of each
// section its id, the sequence that it had when the edit began, and the changed
// fields:
//
//   stored   {id, sequence: 7, content: "a", style: 2}
//   edit     {id, sequence: 7, content: "b"}
//   merged   {id, sequence: 7, content: "b", style: 2, dirty: [content]}

#include <google/protobuf/message.h>

#include <deque>

#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/section_types.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/position_path.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/predicates.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

constexpr int64_t kUsecPerDay = 86'400'000'000;
constexpr size_t kLeastIdSize = 11;  // of sections that can be edited

// The fields that an edit changes.
std::vector<const FieldDescriptor*> FieldsOfEdit(const Section& edit) {
  std::vector<const FieldDescriptor*> fields;
  edit.GetReflection()->ListFields(edit, &fields);
  std::erase_if(fields, [](const FieldDescriptor* field) {
    switch (field->number()) {
      case Section::kIdFieldNumber:
      case Section::kSequenceFieldNumber:
      case Section::kLocalSequenceFieldNumber:
      case Section::kDirtyFieldNumber:
      case Section::kPendingFieldNumber:
        return true;
      default:
        return false;
    }
  });
  return fields;
}

// The server merges an edit with what others did since the sequence that the
// edit began with, so that one is kept, even when it is lower than the stored
// one. After an earlier edit the stored one has it already.
void ReconcileSequence(const Section& local, Section* edit) {
  if (local.sequence() <= 0) return;
  if (edit->sequence() == local.sequence()) {
    edit->clear_sequence();
  } else if (edit->sequence() > local.sequence()) {
    LOG(ERROR) << "SERIOUS ERROR: Input section has a _greater_ sequence "
                  "number than the local DB. This should not be possible. id="
               << edit->id() << " local=" << local.sequence()
               << " input=" << edit->sequence();
  } else if (!local.has_merged_state()) {
    LOG(ERROR) << "BUG: Sequence number skip-ahead race condition when saving "
                  "section, but local section has source "
               << Source::Type_Name(local.source())
               << " and is missing merged_state(). This will result in "
                  "duplicated data.";
  } else if (local.merged_state() == MergedState::NETWORK) {
    LOG(INFO) << "Three-way merge failed, and client is editing an earlier "
                 "version of the section. Data will be duplicated in some "
                 "cases. id="
              << edit->id() << " local=" << local.sequence()
              << " input=" << edit->sequence();
  } else {
    edit->clear_sequence();
  }
}

// Merges an edit into the local copy, which is empty for a new section. Answers
// whether there was something to merge.
bool MergeEditorSections(Section edit, Section* stored) {
  Section& local = *stored;
  const bool exists = local.has_id();
  const auto fields = FieldsOfEdit(edit);
  if (fields.empty()) return false;
  // It goes on with this edit.
  if (IsLeftOut(Type::Get(local), local)) local.clear_deleted();
  ReconcileSequence(local, &edit);
  edit.clear_dirty();
  edit.clear_pending();
  for (const FieldDescriptor* field : fields) {
    MarkDirty(&local, field->number());
    // A message is replaced, not merged.
    if (field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE) {
      local.GetReflection()->ClearField(&local, field);
    }
  }
  if (exists) edit.clear_id();
  local.MergeFrom(edit);
  local.set_merged_state(MergedState::LOCAL);
  const int64_t now = timestamp();
  if (!exists) {
    local.clear_sequence();
    local.set_created_usec(now);
  }
  local.set_updated_usec(now);
  CHECK(local.dirty_size() > 0);
  CHECK(local.id().size() >= 11);
  return true;
}

// What the editor may send for a new section or cell, and for a stored one.
bool CanMerge(const Section& edit, const Section& stored) {
  const std::string& id = stored.has_id() ? stored.id() : edit.id();
  const bool can_merge = id.size() >= kLeastIdSize &&
                         (stored.has_id() || !FieldsOfEdit(edit).empty());
  if (!can_merge) {
    LOG(ERROR) << "The editor sent the section '" << id
               << "' without anything in it or with a malformed ID";
  }
  return can_merge;
}

// A document's sections while one update of the editor is merged into them.
class EditedDocument {
 public:
  EditedDocument(const Storage* storage, std::string thread_id,
                 std::string document_id)
      : storage_(storage),
        thread_id_(std::move(thread_id)),
        document_id_(std::move(document_id)) {}

  void Merge(const Section& edit);

  // Brings the paths of the merged sections up to date, and those of all others
  // in the containers that an edit touched. Only these need the ids of all
  // sections.
  void UpdatePositionPaths(
      const std::function<std::vector<std::string>()>& section_ids);

  // The sections to write.
  const std::vector<AnyRecord*>& changed() const { return changed_; }

 private:
  // The stored or already merged section, or null.
  Section* Find(const std::string& id);
  Section* AddStored(Section stored);
  Section* Add(const std::string& id, Section section);
  void AddChanged(Section* section);

  void LoadParents(const Section* section);

  const Storage* const storage_;
  const std::string thread_id_;
  const std::string document_id_;
  std::deque<Section> loaded_;
  // By their ids, and by the former ones that others name them by.
  std::map<std::string, Section*> sections_;
  std::vector<AnyRecord*> changed_;
  std::set<const Section*> changed_set_;
  std::set<const Section*> with_parents_;  // whose own were looked for
  std::set<std::string> touched_container_ids_;
};

void EditedDocument::Merge(const Section& edit) {
  if (ID::Type(edit.id()) != proto::id::SECTION) {
    LOG(ERROR) << "The editor sent a section with the ID '" << edit.id() << "'";
    return;
  }
  Section* section = Find(edit.id());
  if (!CanMerge(edit, section ? *section : Section::default_instance())) return;
  const bool exists = section != nullptr;
  if (!exists) section = Add(edit.id(), Section());
  const bool is_container = CONTAINER_SECTION_TYPES_.contains(section->type());
  if (!MergeEditorSections(edit, section)) return;
  if (!exists) {
    section->set_thread_id(thread_id_);
    section->set_document_id(document_id_);
  } else if (is_container) {
    touched_container_ids_.insert(edit.parents().ids().empty()
                                      ? section->id()
                                      : edit.parents().container_id());
  }
  AddChanged(section);
}

void EditedDocument::UpdatePositionPaths(
    const std::function<std::vector<std::string>()>& section_ids) {
  std::vector<std::string> all_ids;
  if (!touched_container_ids_.empty()) all_ids = section_ids();
  for (const std::string& id : all_ids) {
    if (Find(id) == nullptr) LOG(ERROR) << "Cannot read section " << id;
  }
  for (auto* message : changed_) {
    auto* section = static_cast<Section*>(message);
    LoadParents(section);
    section->set_position_path(ComputePositionPath(section, sections_));
    MarkDirty(section, Section::kPositionPathFieldNumber);
  }
  for (const std::string& id : all_ids) {
    Section* section = Find(id);
    if (section == nullptr || section->id().size() < kLeastIdSize ||
        IsLeftOut(Type::Get(*section), *section) ||
        changed_set_.contains(section) || section->parents().ids().empty() ||
        !touched_container_ids_.contains(
            storage_->PresentId(section->parents().container_id()))) {
      continue;
    }
    LoadParents(section);
    Section edit;
    edit.set_sequence(section->sequence());
    edit.set_position_path(ComputePositionPath(section, sections_));
    MergeEditorSections(edit, section);
    AddChanged(section);
  }
}

Section* EditedDocument::Find(const std::string& id) {
  const auto found = sections_.find(id);
  if (found != sections_.end()) return found->second;
  auto stored = storage_->Read<Section>(id);
  return stored ? AddStored(std::move(*stored)) : nullptr;
}

// It may have been read by the id that it had before, and be here already.
Section* EditedDocument::AddStored(Section stored) {
  const std::string id = stored.id();
  const auto known = sections_.find(id);
  return known != sections_.end() ? known->second : Add(id, std::move(stored));
}

Section* EditedDocument::Add(const std::string& id, Section section) {
  return sections_[id] = &loaded_.emplace_back(std::move(section));
}

void EditedDocument::AddChanged(Section* section) {
  if (changed_set_.insert(section).second) changed_.push_back(section);
}

// Reads the sections that a path is made of, as far as the document lists them.
void EditedDocument::LoadParents(const Section* section) {
  while (section != nullptr && with_parents_.insert(section).second) {
    for (const std::string& id : section->parents().ids()) {
      if (sections_.contains(id)) continue;
      auto parent = storage_->Read<Section>(id);
      if (parent &&
          storage_->PresentId(parent->document_id()) == document_id_ &&
          IsListed(*parent)) {
        sections_[id] = AddStored(std::move(*parent));
      }
    }
    const auto& parent_ids = section->parents().ids();
    const auto first =
        parent_ids.empty() ? sections_.end() : sections_.find(parent_ids[0]);
    section = first == sections_.end() ? nullptr : first->second;
  }
}

// Replaces the ids by which a section names what it belongs to.
void ReplaceReferences(const Storage& storage, Section* section) {
  if (section->has_thread_id()) {
    section->set_thread_id(storage.PresentId(section->thread_id()));
  }
  if (section->has_document_id()) {
    section->set_document_id(storage.PresentId(section->document_id()));
  }
  if (!section->has_parents()) return;
  auto* parents = section->mutable_parents();
  for (std::string& id : *parents->mutable_ids()) id = storage.PresentId(id);
  if (parents->has_container_id()) {
    parents->set_container_id(storage.PresentId(parents->container_id()));
  }
}

}  // namespace

bool Storage::UpdateFromEditor(
    const std::string& thread_id, const std::string& document_id,
    const DocumentData& data, Changes* changes,
    const std::function<std::vector<std::string>()>& section_ids,
    const proto::rollouts::RolloutState& rollout_state) {
  WriteState write(this, changes);
  // The editor may still know what was saved meanwhile by its temporary ids.
  EditedDocument document(this, PresentId(thread_id), PresentId(document_id));
  CellRows rows(this, thread_id, document_id, /*container_id=*/"");
  auto edits = data.sections();
  for (Section& edit : edits) {
    ReplaceReferences(*this, &edit);
    if (ID::Type(edit.id()) != proto::id::CELL_SECTION) {
      document.Merge(edit);
    } else if (ID::Type(thread_id) != proto::id::THREAD) {
      LOG(ERROR) << "The editor sent the cell '" << edit.id() << "' of '"
                 << thread_id << "'";
    } else if (!rows.Add(&edit)) {
      LOG(ERROR) << "The editor sent the cell '" << edit.id()
                 << "' without a row or a column";
    }
  }
  if (rollout_state.syncer_position_path_update()) {
    document.UpdatePositionPaths(section_ids);
  }

  std::vector<CellChunk> chunks;
  for (const auto& [row_id, row] : rows) {
    auto chunk =
        UpdateCellChunk(*this, row, [](const Section& edit, Section* stored) {
          return CanMerge(edit, *stored) && MergeEditorSections(edit, stored);
        });
    if (chunk) chunks.push_back(std::move(*chunk));
  }

  std::vector<AnyRecord*> records = document.changed();
  if (records.empty() && chunks.empty()) return write.Commit();
  // An edited personal document comes up in the inbox, once a day.
  auto thread = Read<Thread>(thread_id);
  if (thread && thread->personal() &&
      thread->inbox_position() < timestamp() - kUsecPerDay) {
    thread->set_inbox_position(timestamp());
    thread->add_dirty(Thread::kInboxPositionFieldNumber);
    records.push_back(&*thread);
  }
  return WriteLocalObjects(records, chunks, &write);
}

}  // namespace syncer
