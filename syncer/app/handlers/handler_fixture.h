#ifndef SYNCER_APP_HANDLERS_HANDLER_FIXTURE_H_
#define SYNCER_APP_HANDLERS_HANDLER_FIXTURE_H_

#include <gtest/gtest.h>
#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "syncer/core/base/clock.h"
#include "testing/engine.h"
#include "testing/handler_text.h"
#include "testing/save_echo.h"

namespace syncer {

using Texts = std::vector<std::string>;

// For tests of the editor's calls. The time stands at 5; the user has the
// folders that every user has, without records of their own. A new document
// needs that of the folder in which it is made: the personal folder, where the
// request names none.
class HandlerTest : public testing::Test {
 protected:
  HandlerTest() {
    engine_.Store(Record<User>(
        "id: 'uuuAE000001' company_id: 'cccAc000001' "
        "archive_folder_id: 'arcAO000001' desktop_folder_id: 'desAO000001' "
        "personal_folder_id: 'perAO000001' starred_folder_id: 'staAO000001'"));
  }

  // Stores records of one type, each written as text.
  template <typename T>
  void Store(const Texts& records) {
    for (const std::string& record : records) engine_.Store(Record<T>(record));
  }

  // Runs a call whose request is written as text, and which must succeed.
  template <typename Request, typename Response>
  Response Call(bool (Handlers::*method)(const Request&, Response*, Changes*),
                const std::string& request) {
    Response response;
    EXPECT_TRUE(
        engine_.Call(method, HandlerMessage<Request>(request), &response))
        << request;
    return response;
  }

  // Runs one that may fail.
  template <typename Request, typename Response>
  bool Succeeds(bool (Handlers::*method)(const Request&, Response*, Changes*),
                const std::string& request) {
    return engine_.Call(method, HandlerMessage<Request>(request));
  }

  // The records that the last call wrote, by type and then in the order of
  // writing. Of a new record's id only the beginning shows.
  Texts Written() {
    const Payload payload = engine_.Written();
    std::vector<const google::protobuf::FieldDescriptor*> fields;
    payload.GetReflection()->ListFields(payload, &fields);
    Texts texts;
    for (const auto* field : fields) {
      const int size = payload.GetReflection()->FieldSize(payload, field);
      for (int i = 0; i < size; ++i) {
        std::string text = payload.GetReflection()
                               ->GetRepeatedMessage(payload, field, i)
                               .ShortDebugString();
        RE2::GlobalReplace(&text, "(temp:.)[0-9a-f]{31}", "\\1");
        std::replace(text.begin(), text.end(), '"', '\'');
        texts.push_back(field->name() + " " + text);
      }
    }
    return texts;
  }

  // The source under which the server's copy of a record was applied.
  Source::Type SourceOf(const std::string& id) {
    ChecksumValue value;
    engine_.database->checksum()->ReadObjectChecksum(id, &value);
    return value.source();
  }

  // Has the server take all edits. Answers the ids that it gave.
  std::map<std::string, std::string> Save() { return FinishSave(BeginSave()); }

  // The two halves of that, for what happens in between.
  proto::api::SavePayloadsRequest BeginSave() {
    proto::api::SavePayloadsRequest request;
    Changes changes(Changes::SERVER);
    EXPECT_TRUE(engine_.database->FillSavePayloadsRequest(&request, &changes));
    return request;
  }

  std::map<std::string, std::string> FinishSave(
      const proto::api::SavePayloadsRequest& request) {
    proto::api::SyncerResponse response;
    Changes changes(Changes::SERVER);
    server_.Answer(request, &response);
    EXPECT_TRUE(engine_.database->SavePayloads(request, response, &changes));
    return changes.temp_ids();
  }

  SettableClock clock_{5};
  Engine engine_;
  SaveEcho server_;
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_HANDLER_FIXTURE_H_
