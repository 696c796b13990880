/*
 * Stores threads, documents and sections, sends edits through the handlers and compares the
 * records written, including the numbers of the fields marked dirty. Settings, the checkbox and
 * typing are each covered. One test lets two threads write different fields of one section, to
 * show that neither loses the other's work. The last joins a temporary document id with sections
 * stored under the saved id.
 */
#include <thread>

#include "rollouts.pb.h"
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class DocumentsTest : public HandlerTest {};

TEST_F(DocumentsTest, SettingsAreTakenOverAndMarked) {
  Store<Thread>({"id: 'tttAA000001'"});
  Store<Document>(
      {"id: 'dddAB000001' thread_id: 'tttAA000001' country_code: 'be' "
       "print_options { print_background: false } "
       "document_style_options { bold_checklist_parents: false } "
       "disable_edits_state { disabler_id: 'u' } "
       "import_range_metadatas { id: 'a' } "
       "import_range_metadatas { id: 'b' url: 'u' } "
       "import_range_metadatas { id: 'c' }"});
  UpdateDocument_Request request;
  request.set_document_id("dddAB000001");
  // What is as it was needs no mark.
  request.set_country_code("be");
  // The document has no value for this or for the next field, and the defaults sent here count as
  // equal.
  request.set_country_code_ever_changed(false);
  request.set_copy_cells_status(proto::threads::CopyCellsStatus::NONE);
  // No stored entry has the id "d", so this one is passed over and not added.
  request.mutable_import_range_metadata()->set_id("d");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateDocument, request));
  // The document is written all the same, just without marks. The thread is left alone, as neither
  // title nor miniapp mode was sent.
  EXPECT_EQ(engine_.Written().documents(0).dirty_size(), 0);
  EXPECT_EQ(engine_.Written().threads_size(), 0);

  // The request is used again, so fields set for the first call are sent once more unless replaced
  // here.
  request.set_country_code("fr");
  request.set_title("a");
  request.set_saving_enabled(true);
  request.mutable_miniapp_mode()->set_type(
      proto::threads::MiniAppMode::SPREADSHEET);
  // disabler_id is not sent. It must still be 'u' afterwards, since this state is merged.
  request.mutable_disable_edits_state()->set_edits_disabled(true);
  *request.mutable_import_range_metadata() =
      Record<proto::threads::ImportRangeMetadata>("id: 'c' num_rows: 1");
  // Print options come whole; of the styles only what changes.
  request.MergeFrom(HandlerMessage<UpdateDocument_Request>(
      "theme { type: BYLINE_THEME } local_time_offset: 60 "
      "local_time_offset_updated_sec: 7 show_outline: true "
      "show_page_dividers: false country_code_ever_changed: true "
      "copy_cells_status: COMPLETE print_options { landscape: true } "
      "document_style_options { capitalize_h3: false }"));
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateDocument, request));
  // The dirty numbers stand in the order in which the handler marks the fields, from 20 for the
  // miniapp mode to 50 for the styles, so moving a step there changes this text. print_background
  // is gone with the old print options, while bold_checklist_parents has stayed. The thread
  // carries no dirty number.
  EXPECT_EQ(
      Written(),
      (Texts{"threads id: 'tttAA000001' sequence: 1 inbox_record { "
             "effective_title: 'a' miniapp_mode_type: SPREADSHEET }",
             "documents id: 'dddAB000001' sequence: 1 dirty: 20 "
             "dirty: 17 dirty: 7 dirty: 18 dirty: 12 dirty: 23 dirty: 35 "
             "dirty: 36 dirty: 27 dirty: 25 dirty: 26 dirty: 30 dirty: 31 "
             "dirty: 49 dirty: 50 thread_id: 'tttAA000001' title: 'a' "
             "saving_enabled: true theme { type: BYLINE_THEME } "
             "local_time_offset: 60 miniapp_mode { type: SPREADSHEET } "
             "show_outline: true local_time_offset_updated_sec: 7 "
             "disable_edits_state { edits_disabled: true disabler_id: 'u' } "
             "import_range_metadatas { id: 'c' num_rows: 1 } "
             "import_range_metadatas { id: 'b' url: 'u' } "
             "import_range_metadatas { id: 'a' } country_code: 'fr' "
             "country_code_ever_changed: true show_page_dividers: false "
             "print_options { landscape: true } copy_cells_status: COMPLETE "
             "document_style_options { capitalize_h3: false "
             "bold_checklist_parents: false }"}));

  // An empty id, a malformed one, that of a thread and that of no stored document.
  for (const char* id : {"", "x", "tttAA000001", "dddAB000002"}) {
    request.set_document_id(id);
    EXPECT_FALSE(engine_.Call(&Handlers::UpdateDocument, request)) << id;
    // A refused call leaves no half-made edit behind, though the request is full of settings.
    EXPECT_TRUE(engine_.changes.empty(false));
  }
}

TEST_F(DocumentsTest, ACheckboxTurnsOver) {
  Store<Section>({"id: 'sssAC000001'"});
  ToggleSectionCheckedState_Request request;
  // Refused, as the request names no section yet.
  EXPECT_FALSE(engine_.Call(&Handlers::ToggleSectionCheckedState, request));
  request.set_section_id("sssAC000001");
  // The section starts without attributes, which counts as unchecked: the first call gives true,
  // the second false.
  for (const char* checked : {"true", "false"}) {
    EXPECT_TRUE(engine_.Call(&Handlers::ToggleSectionCheckedState, request));
    EXPECT_EQ(Written(),
              Texts{std::string("sections id: 'sssAC000001' sequence: 1 "
                                "dirty: 16 attributes { checked: ") +
                    checked + " } updated_usec: 5"});
  }
  // The box is unchecked by now. Turning it over would check it, so this shows that a given value
  // is set as it is.
  request.set_checked(false);
  EXPECT_TRUE(engine_.Call(&Handlers::ToggleSectionCheckedState, request));
  EXPECT_FALSE(engine_.Written().sections(0).attributes().checked());
}

// Both threads write the same record, one its alt_rtml and the other its checkbox. If a handler
// read the section, and the other thread wrote before it stored its copy, that write would vanish.
// Each side therefore reads its own field back after every call.
TEST_F(DocumentsTest, TypingAndTickingDoNotUndoEachOther) {
  Store<Section>(
      {"id: 'sssAC000001' thread_id: 'tttAA000001' "
       "document_id: 'dddAB000001'"});
  constexpr int kTimes = 300;
  std::thread typing([this] {
    for (int i = 1; i <= kTimes; ++i) {
      UpdateFromEditor_Request request;
      UpdateFromEditor_Response response;
      // This thread brings its own change set and calls the handler directly, because the main
      // thread uses the engine's through engine_.Call meanwhile.
      Changes changes(Changes::EDITOR);
      request.set_thread_id("tttAA000001");
      request.set_document_id("dddAB000001");
      auto* section = request.mutable_document_data()->add_sections();
      section->set_id("sssAC000001");
      section->set_alt_rtml(std::to_string(i));
      EXPECT_TRUE(engine_.application->handlers()->UpdateFromEditor(
          request, &response, &changes));
      // Only this thread writes alt_rtml, so any other value here comes from a stale copy written
      // over it.
      EXPECT_EQ(engine_.Read<Section>("sssAC000001")->alt_rtml(),
                section->alt_rtml());
    }
  });
  for (int i = 1; i <= kTimes; ++i) {
    ToggleSectionCheckedState_Request request;
    request.set_section_id("sssAC000001");
    // Given outright and changing each time: false for 1, true for 2. A lost write thus shows in
    // the next read.
    request.set_checked(i % 2 == 0);
    EXPECT_TRUE(engine_.Call(&Handlers::ToggleSectionCheckedState, request));
    EXPECT_EQ(engine_.Read<Section>("sssAC000001")->attributes().checked(),
              request.checked());
  }
  // A std::thread that is destroyed unjoined ends the process, and this one uses the fixture.
  typing.join();
}

// The editor may know a document that was saved by its temporary ids.
TEST_F(DocumentsTest, AMovedListTakesItsItemsAlong) {
  proto::rollouts::RolloutState rollout_state;
  // The position path checked at the end is updated under this switch.
  rollout_state.set_syncer_position_path_update(true);
  Changes changes(Changes::SERVER);
  engine_.database->preferences()->SetRolloutState(rollout_state, &changes);
  Store<Folder>({"id: 'perAO000001'"});
  CreateDocument_Response created;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, CreateDocument_Request(),
                           &created));
  // The temporary id is read from what the call wrote. Save then gives the id that replaces it.
  const std::string temp_id = engine_.Written().documents(0).id();
  const std::string id = Save()[temp_id];
  // The item names the list as parent and container, and both name the document by its saved id.
  Store<Section>(
      {"type: LIST_TYPE position: 'a' id: 'lllAC000001' "
       "document_id: '" +
           id + "'",
       "position: 'b' id: 'iiiAC000001' parents { "
       "  ids: 'lllAC000001' container_id: 'lllAC000001' } "
       "document_id: '" +
           id + "'"});
  UpdateFromEditor_Request request;
  request.set_thread_id(created.thread_id());
  // The sections are indexed under the saved id, so the handler has to translate this one to find
  // the item.
  request.set_document_id(temp_id);
  auto* list = request.mutable_document_data()->add_sections();
  list->set_id("lllAC000001");
  list->set_position("x");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFromEditor, request));
  // The item was not part of the request. Its path is the position of its list and its own, joined
  // by a dash, so moving the list from a to x makes it "x-b".
  EXPECT_EQ(engine_.Read<Section>("iiiAC000001")->position_path(), "x-b");
}

}  // namespace
}  // namespace syncer
