// What the user changes in a document.

#include <algorithm>

#include "handlers.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Every burst of typing arrives here.
bool Handlers::UpdateFromEditor(const UpdateFromEditor_Request& request,
                                UpdateFromEditor_Response*, Changes* changes) {
  proto::rollouts::RolloutState rollout_state;
  database_->preferences()->GetRolloutState(&rollout_state);
  // Handed over as a function, so the index is read only when the storage calls it.
  const auto section_ids = [&] {
    const Storage& storage = *database_->storage();
    // The editor may know the document by its temporary id yet.
    return IndexIds(storage,
                    "Section/" + storage.PresentId(request.document_id()));
  };
  return database_->storage()->UpdateFromEditor(
      request.thread_id(), request.document_id(), request.document_data(),
      changes, section_ids, rollout_state);
}

bool Handlers::ToggleSectionCheckedState(
    const ToggleSectionCheckedState_Request& request,
    ToggleSectionCheckedState_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Section* section = edit.Read<Section>(request.section_id());
  if (!section) return false;
  // A section without attributes gets empty ones here, and their checked is false. Its first
  // toggle therefore checks it.
  auto* attributes = section->mutable_attributes();
  // A request with a value sets it whatever was stored; one without turns the box over, so sending
  // it twice restores the old state.
  attributes->set_checked(request.has_checked() ? request.checked()
                                                : !attributes->checked());
  section->set_updated_usec(timestamp());
  edit.Changed(section, {Section::kAttributesFieldNumber});
  return edit.Commit();
}

bool Handlers::UpdateDocument(const UpdateDocument_Request& request,
                              UpdateDocument_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Document* document = edit.Read<Document>(request.document_id());
  if (!document) return false;
  // Both records are read before anything is changed, so a document whose thread is missing is
  // refused whole.
  Thread* thread = edit.Read<Thread>(document->thread_id());
  if (!thread) return false;
  // Names no field: the document is written even if nothing below marks it.
  edit.Changed(document);

  // The thread shows these two in the inbox. The server finds out by itself.
  MERGE(&edit, document, request, miniapp_mode, kMiniappModeFieldNumber);
  // The thread goes along without a marked field, so that the inbox here is up to date at once.
  if (request.has_miniapp_mode()) {
    thread->mutable_inbox_record()->set_miniapp_mode_type(
        request.miniapp_mode().type());
    edit.Changed(thread);
  }
  MERGE(&edit, document, request, theme, kThemeFieldNumber);
  TAKE(&edit, document, request, title, kTitleFieldNumber);
  // A title that is given but empty counts too and empties the one in the inbox.
  if (request.has_title()) {
    thread->mutable_inbox_record()->set_effective_title(request.title());
    edit.Changed(thread);
  }

  TAKE(&edit, document, request, local_time_offset,
       kLocalTimeOffsetFieldNumber);
  TAKE(&edit, document, request, saving_enabled, kSavingEnabledFieldNumber);
  TAKE(&edit, document, request, show_outline, kShowOutlineFieldNumber);
  TAKE(&edit, document, request, show_page_dividers,
       kShowPageDividersFieldNumber);
  // Replaces the stored options as a whole: what the request leaves out is lost, unlike with
  // MERGE.
  TAKE_MESSAGE(&edit, document, request, print_options,
               kPrintOptionsFieldNumber);
  if (request.has_import_range_metadata()) {
    // What was updated last stands first.
    const auto& metadata = request.import_range_metadata();
    auto* metadatas = document->mutable_import_range_metadatas();
    // Only an entry that the document has already is updated. With a, b and c stored, an update of
    // d changes nothing.
    const auto found = std::find_if(
        metadatas->begin(), metadatas->end(),
        [&metadata](const auto& entry) { return entry.id() == metadata.id(); });
    if (found != metadatas->end()) {
      found->MergeFrom(metadata);
      // The two entries trade places and the others stay: after an update of c, the order a, b, c
      // becomes c, b, a. Merging comes first, as found points to another entry after the swap.
      metadatas->SwapElements(0, static_cast<int>(found - metadatas->begin()));
      edit.Changed(document, {Document::kImportRangeMetadatasFieldNumber});
    }
  }
  TAKE(&edit, document, request, local_time_offset_updated_sec,
       kLocalTimeOffsetUpdatedSecFieldNumber);
  MERGE(&edit, document, request, disable_edits_state,
        kDisableEditsStateFieldNumber);
  // These three are marked only if the value differs from the stored one: "be" over "be" leaves no
  // mark.
  TAKE_NEW(&edit, document, request, country_code, kCountryCodeFieldNumber);
  TAKE_NEW(&edit, document, request, country_code_ever_changed,
           kCountryCodeEverChangedFieldNumber);
  TAKE_NEW(&edit, document, request, copy_cells_status,
           kCopyCellsStatusFieldNumber);
  // Merged, so styles that the request does not name keep their values.
  MERGE(&edit, document, request, document_style_options,
        kDocumentStyleOptionsFieldNumber);
  // Every change above waits in the edit until here.
  return edit.Commit();
}

}  // namespace syncer
