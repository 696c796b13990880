// Opening a thread: a document with its conversation, or a chat.

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/app/loader/js_syncer_loader.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {

using ProtoSection = proto::section::Section;

namespace {

constexpr size_t kMaxRows = 100;
// How far back the newest message that the user has seen is looked for.
constexpr int kMaxUnseen = 76;

}  // namespace

void JsSyncerLoader::LoadThread(const LoadData_Request_BulkLoad& load) {
  const int64_t start_usec = steady_timestamp();
  const Thread* thread = Load<Thread>(load.arg0());
  const std::string id = database_->storage()->PresentId(load.arg0());
  if (id != load.arg0()) {
    // The server has just named it. Its answer names the thread first, then the
    // document, and cells last: wait until all of it is stored.
    const Lock lock(database_->storage()->mutex());
  }
  if (thread && thread->has_document_id()) LoadDocument(*thread);

  const auto* messages = LoadIndex("Message/" + id);
  if (!load.mobile()) {
    LoadMessages(load, thread, *messages);
    LoadMessageAnnotations();
  }
  LoadIndex("ThreadMember/" + id);
  for (const auto& entry : LoadIndex("FolderObject/object/" + id)->entries()) {
    const FolderObject* folder_object = Load<FolderObject>(entry.object_id());
    if (folder_object && folder_object->has_folder_id()) {
      LoadObject(folder_object->folder_id());
    }
  }
  LoadIndex("Signal/thread/" + id);
  LOG(INFO) << "LoadThread: " << id << " completed in "
            << MillisecondsSince(start_usec) << "ms.";
}

void JsSyncerLoader::LoadDocument(const Thread& thread) {
  const Document* document = Load<Document>(thread.document_id());
  const auto* index = LoadIndex("Section/" + thread.document_id());
  // Whoever only views records of another company gets those that the document
  // shows.
  const bool has_record_views =
      !thread.has_authoring_company_stub() ||
      thread.authoring_company_stub().tavrel_visibility_config() !=
          proto::teams::TavrelVisibilityConfigEnum::VIEWER;
  if (document && document->has_user_document_overlay_id()) {
    LoadObject(document->user_document_overlay_id());
  }
  if (has_record_views) {
    LoadIndex("ThreadRecordView/" + thread.id());
  }
  if (!index) return;

  std::set<std::string> element_config_ids;
  std::map<std::string, std::string> tab_positions;  // by table
  std::vector<const Section*> rows;
  for (const auto& entry : index->entries()) {
    const Section* section = Load<Section>(entry.object_id(), true);
    if (!section) continue;
    const auto& content = section->content();
    switch (section->type()) {
      case ProtoSection::ELEMENT_BODY_TYPE:
        if (content.element_body().has_element_config_id()) {
          element_config_ids.insert(content.element_body().element_config_id());
        }
        break;
      case ProtoSection::CONTROL_TAVREL_TYPE:
        if (!has_record_views && !section->deleted() &&
            section->section_class() == ProtoSection::CONTROL_CLASS) {
          const auto& control = content.tavrel();
          LoadObject("tr-v:" + control.org_id() + "/" + control.record_id() +
                     "/" + control.user_id());
        }
        break;
      case ProtoSection::TABLE_BODY_TYPE:
        if (content.table_body().has_tab_position()) {
          tab_positions[section->id()] = content.table_body().tab_position();
        }
        break;
      case ProtoSection::TABLE_ROW_TYPE:
        rows.push_back(section);
        break;
      default:
        break;
    }
  }
  if (document && document->has_10x_format()) {
    LoadRows(thread, *document, tab_positions, std::move(rows));
  }
  for (const std::string& id : element_config_ids) LoadElementConfig(id);
}

// The cells of the first rows; in a spreadsheet those of the first tabs.
void JsSyncerLoader::LoadRows(
    const Thread& thread, const Document& document,
    const std::map<std::string, std::string>& tab_positions,
    std::vector<const Section*> rows) {
  if (document.miniapp_mode().type() ==
      proto::threads::MiniAppMode::SPREADSHEET) {
    const auto tab_position = [&](const Section* row) {
      const auto found = tab_positions.find(row->parents().container_id());
      return found == tab_positions.end() ? "" : found->second;
    };
    std::stable_sort(rows.begin(), rows.end(),
                     [&](const Section* a, const Section* b) {
                       return tab_position(a) < tab_position(b);
                     });
  }
  if (rows.size() > kMaxRows) rows.resize(kMaxRows);
  std::map<std::string, std::vector<std::string>> row_ids;  // by table
  for (const Section* row : rows) {
    row_ids[row->parents().container_id()].push_back(row->id());
  }
  for (const auto& [table_id, ids] : row_ids) {
    LoadCellSections(thread.document_id(), thread.id(), table_id, ids, {});
  }
}

// The messages around the one that is to be shown, else the newest ones. The
// newest comes first.
void JsSyncerLoader::LoadMessages(const LoadData_Request_BulkLoad& load,
                                  const Thread* thread,
                                  const LoadData_Response_Index& index) {
  constexpr int kSize = LoadData::MESSAGE_LIST_INITIAL_CHUNK_SIZE;
  const int count = index.entries_size();
  int anchor = -1;
  if (!load.arg1().empty()) {
    // The message may have got another id since the editor learned of it, or
    // since the index was read.
    const std::string id = database_->storage()->PresentId(load.arg1());
    for (int i = 0; i < count && anchor < 0; ++i) {
      const std::string& entry_id = index.entries(i).object_id();
      if (entry_id == load.arg1() || entry_id == id) anchor = i;
    }
  } else if (thread &&
             thread->thread_class() == proto::threads::ThreadEnum::CHANNEL) {
    // A channel opens where the user has stopped reading.
    for (int i = count - 1; i >= std::max(count - kMaxUnseen, 0); --i) {
      const auto message =
          database_->LoadObject<syncer::Message>(index.entries(i).object_id());
      if (message &&
          message->sent_sequence() <= thread->seen_message_sequence()) {
        anchor = i;
        break;
      }
    }
  }
  const int first = std::max((anchor < 0 ? count : anchor) - kSize, 0);
  const int last = anchor < 0 ? count - 1 : std::min(anchor + kSize, count - 1);
  for (int i = last; i >= first; --i) {
    LoadObject(index.entries(i).object_id());
  }
}

// What belongs to the messages loaded since the last time: the comments of an
// annotation, the newest replies to a message.
void JsSyncerLoader::LoadMessageAnnotations() {
  constexpr int kReplies = 5;
  std::set<std::string> replied_ids;
  std::set<std::string> annotation_ids;
  const auto& messages = response_->objects().messages();
  for (; annotated_messages_ < messages.size(); ++annotated_messages_) {
    const syncer::Message& message = messages[annotated_messages_];
    if (message.has_replies()) {
      replied_ids.insert(message.id());
    } else if (message.annotation().has_id() &&
               message.annotation().is_last_for_annotation()) {
      annotation_ids.insert(message.annotation().id());
    }
  }
  for (const std::string& id : annotation_ids) {
    LoadIndex("Message/annotation/" + id);
  }
  for (const std::string& id : replied_ids) {
    const auto* replies = LoadIndex("Message/annotation/" + id);
    const int count = replies->entries_size();
    for (int i = count - 1; i >= std::max(count - kReplies, 0); --i) {
      LoadObject(replies->entries(i).object_id());
    }
  }
}

void JsSyncerLoader::LoadCellSections(const std::string& document_id,
                                      const std::string& thread_id,
                                      const std::string& spreadsheet_id,
                                      const std::vector<std::string>& row_ids,
                                      const std::set<std::string>& col_ids) {
  const int64_t start_usec = steady_timestamp();
  auto* group = response_->mutable_objects()->add_document_cell_sections();
  group->set_document_id(document_id);
  group->set_thread_id(thread_id);
  group->set_spreadsheet_id(spreadsheet_id);
  const Storage& storage = *database_->storage();
  // After a save the row and its columns may be asked for by their old ids.
  std::set<std::string> new_col_ids;
  std::set<std::string> unreplaced_ids = col_ids;
  for (const std::string& row_id : row_ids) {
    CellChunk chunk;
    if (!storage.ReadCellChunk(thread_id, row_id, &chunk, true)) continue;
    // A save may have replaced more of them since the last row.
    std::erase_if(unreplaced_ids, [&](const std::string& id) {
      const auto new_id = storage.ReplacementOf(id);
      if (new_id) new_col_ids.insert(*new_id);
      return new_id.has_value();
    });
    for (const auto& row : chunk.rows()) {
      if (row.row_id() != row_id && row.row_id() != storage.PresentId(row_id)) {
        continue;
      }
      for (const auto& cell : row.cells()) {
        if (!cell.cell_section().deleted() &&
            (col_ids.empty() || col_ids.contains(cell.col_id()) ||
             new_col_ids.contains(cell.col_id()))) {
          *group->add_cell_sections() = cell.cell_section();
        }
      }
    }
  }
  LOG(INFO) << "LoadCellSections: " << thread_id << " for " << row_ids.size()
            << " rows completed in " << MillisecondsSince(start_usec) << "ms.";
}

}  // namespace syncer
