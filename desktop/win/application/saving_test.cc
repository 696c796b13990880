/*
 * Follows one edited message from the database through WindowsAPI to a sample server and back. The
 * database fills the request, the API sends it, and the database then takes in the answer, with
 * one Changes object passed to both database steps. The checks look first at what the server
 * received, then at what the database holds afterwards.
 */
#include <gtest/gtest.h>

#include "api.pb.h"
#include "desktop/win/application/windowsapi.h"
#include "syncer.pb.h"
#include "syncer/core/changes.h"
#include "testing/recording_delegate.h"
#include "testing/sample_server.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

// An edit on its way from the database to the server and back.
TEST(Saving, TakesAnEditToTheServerAndItsAnswerBack) {
  SampleServer server;
  RecordingDelegate delegate;
  WindowsAPI api(&delegate, server.url(), "token", "", "agent", "user");
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      "payloads { threads { id: 'tttAA000001' sequence: 1 part_checksum: 5"
      "  secret_path: 'secret' } }",
      Source::PARTIAL));
  // The temp: id stands in until the server gives one, and dirty marks the row as still to be
  // saved.
  database.Write<Message>(
      "id: 'temp:D01' thread_id: 'tttAA000001' root_id: 'tttAA000001'"
      "  text: 'hello' rtml: 'kept here' dirty: 1");

  proto::api::SavePayloadsRequest request;
  proto::api::SyncerResponse response;
  Changes changes(Changes::SERVER);
  int status = 0;
  ASSERT_TRUE(database->FillSavePayloadsRequest(&request, &changes));
  ASSERT_TRUE(api.SavePayloads(request, &response, &status));
  ASSERT_TRUE(database->SavePayloads(request, response, &changes));

  auto received = server.Requests("save-payloads");
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].method + " " + received[0].path,
            "PUT /2/save-payloads");
  EXPECT_EQ(received[0].headers["authorization"], "Bearer token");
  EXPECT_EQ(received[0].headers["accept-encoding"], "gzip");
  EXPECT_EQ(received[0].headers.count("content-type"), 0u);
  proto::api::SavePayloadsRequest sent;
  ASSERT_TRUE(sent.ParseFromString(received[0].body));
  EXPECT_EQ(sent.device_version().device_type(), proto::http::Device::WINDOWS);
  EXPECT_TRUE(sent.compress_request());
  ASSERT_EQ(sent.secret_paths_size(), 1);
  // The message row has no secret path, so this one comes from its thread.
  EXPECT_EQ(sent.secret_paths(0).secret_path(), "secret");
  ASSERT_EQ(sent.payloads().messages_size(), 1);
  EXPECT_EQ(sent.payloads().messages(0).text(), "hello");
  // The row was written with rtml, so its absence here shows that the request leaves it out.
  EXPECT_FALSE(sent.payloads().messages(0).has_rtml());

  // The message now has the server's id, and is found under the old one too.
  EXPECT_FALSE(database->IsDirty());
  const auto message = database->LoadObject<Message>("temp:D01");
  ASSERT_TRUE(message);
  // Looked up by temp:D01, the message must carry the id that temp_ids maps it to.
  EXPECT_EQ(message->id(), changes.temp_ids().at("temp:D01"));
  EXPECT_EQ(message->text(), "hello");
}

}  // namespace
}  // namespace syncer
