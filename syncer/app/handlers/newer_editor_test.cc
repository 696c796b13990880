// What a newer editor asks for in values that this engine does not know.

#include <google/protobuf/unknown_field_set.h>

#include "handlers_enum.pb.h"
#include "syncer/app/handlers/handler_fixture.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the calls and their requests

// Calls that act, and a field whose default would be acted on in place of the
// newer value.
const struct {
  Handler handler;
  const char* request;
  // The number under which Acts sends a value that the field's enum lacks.
  int field;
} kCalls[] = {
    {UPDATE_THREAD,
     "thread_id: 'tttAA000001' link_mode: EDIT allow_guests: true",
     UpdateThread_Request::kLinkTypeFieldNumber},
    {UPDATE_THREAD, "thread_id: 'tttAA000001'",
     UpdateThread_Request::kLinkModeFieldNumber},
    {UPDATE_FOLDER, "folder_id: 'fffAO000001'",
     UpdateFolder_Request::kLinkSharingModeFieldNumber},
    {UPDATE_FOLDER, "folder_id: 'fffAO000001'",
     UpdateFolder_Request::kInheritModeFieldNumber},
    {START_THREAD, "user_ids: 'uuuAE000002' message { text: 'hi' }",
     StartThread_Request::kThreadClassFieldNumber},
    {PERFORM_ZOOM_ACTION, "thread_id: 't'",
     PerformZoomAction_Request::kActionTypeFieldNumber},
    {SUBMIT_TAVREL_ACTION, "action_name: 'a'",
     SubmitTavrelAction_Request::kActionTypeFieldNumber},
    {SAVE_TAVREL_REPORT_SUBSCRIPTION, "thread_id: 't'",
     SaveTavrelReportSubscription_Request::kTypeFieldNumber},
    {IMPORT_SERVICE_ADDRESS_BOOK, "",
     ImportServiceAddressBook_Request::kServiceFieldNumber},
};

class NewerEditorTest : public HandlerTest {
 protected:
  // Whether a call with such a value in a field succeeds or does anything.
  bool Acts(Handler handler, const std::string& request, int field) {
    // An enum travels as a varint, so 99 under the field's number looks like a value from a newer
    // editor. The parser sets it aside as unknown, and the field itself reads as unset.
    google::protobuf::UnknownFieldSet newer;
    newer.AddVarint(field, 99);
    std::string bytes;
    newer.SerializeToString(&bytes);
    std::string response;
    Changes changes(Changes::EDITOR);
    // Earlier calls stay in the list, so only growth beyond this count is due to the handler.
    const size_t asked = engine_.api.calls().size();
    // Serialized messages can be joined end to end and parse as one, which is how the extra field
    // gets into the request.
    const bool result = engine_.application->handlers()->Call(
        handler, HandlerBytes(RequestName(handler), request) + bytes, &response,
        &changes);
    const bool counted = !engine_.Metrics().empty();
    // Failing isn't enough: a metric, a change or a call to the API also counts as having acted.
    return result || counted || !changes.empty(/*ignore_presence=*/false) ||
           engine_.api.calls().size() > asked;
  }

 private:
  // SYNCER_HANDLERS applies the macro to its handlers, making a case for each that answers the
  // full type name of its request. Other values get an empty name.
  static std::string RequestName(Handler handler) {
    switch (handler) {
#define SYNCER_REQUEST_NAME(value, method) \
  case value:                              \
    return method##_Request::default_instance().GetTypeName();
      SYNCER_HANDLERS(SYNCER_REQUEST_NAME)
#undef SYNCER_REQUEST_NAME
      default:
        return "";
    }
  }
};

TEST_F(NewerEditorTest, GetsNoDefaultInPlaceOfWhatItAskedFor) {
  Store<Thread>({"id: 'tttAA000001' personal: true",
                 "id: 'tttAA000002' thread_class: TWO_PERSON_CHAT"});
  Store<Folder>({"id: 'fffAO000001'"});
  Store<User>({"id: 'uuuAE000002'"});
  // Gives START_THREAD an existing chat, where the message would land if the unknown class were
  // read as none.
  Store<Contact>(
      {"id: 'kkkAJ000001' user_id: 'uuuAE000002' thread_id: 'tttAA000002'"});
  constexpr int kNewField = 1000;  // which does no harm
  for (const auto& call : kCalls) {
    SCOPED_TRACE(Handler_Name(call.handler) + " " + std::to_string(call.field));
    EXPECT_FALSE(Acts(call.handler, call.request, call.field));
    // The counterpart: the same request with a harmless extra field must act. Otherwise the
    // refusal above could come from a bad request and prove nothing.
    EXPECT_TRUE(Acts(call.handler, call.request, kNewField));
  }
}

}  // namespace
}  // namespace syncer
