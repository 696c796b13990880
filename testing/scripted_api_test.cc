/*
 * Follows an API and its copy through answered, unscripted, cancelled and refused calls, to show
 * what they share and what each keeps to itself.
 */
#include "testing/scripted_api.h"

#include <gtest/gtest.h>

#include <thread>

#include "api.pb.h"

namespace syncer {
namespace {

TEST(ScriptedApi, AnswersAndHangs) {
  ScriptedApi api;
  const auto copy = api.Copy();
  api.on().Update = [](const proto::api::UpdateRequest& request,
                       proto::api::SyncerResponse* response) {
    response->set_more_data(request.has_checkpoint_usec());
    return true;
  };
  proto::api::UpdateRequest request;
  request.set_checkpoint_usec(3);
  proto::api::SyncerResponse response;
  EXPECT_TRUE(copy->Update(request, &response));
  EXPECT_TRUE(response.more_data());
  EXPECT_FALSE(copy->ZeroUpdate(request, &response));

  api.Hang("Update");
  std::thread call([&] { EXPECT_FALSE(copy->Update(request, &response)); });
  // The third call is the one that hangs, after Update and ZeroUpdate. A stop before it is noted
  // would refuse it, not cancel it.
  EXPECT_TRUE(api.WaitForCalls(3));
  copy->StopAcceptingRequests();
  copy->ResumeAcceptingRequests();
  call.join();

  api.StopAcceptingRequests();
  // A refused call isn't noted, so the count stays at 3.
  EXPECT_FALSE(api.Update(request, &response));
  ASSERT_EQ(api.calls().size(), 3u);
  EXPECT_EQ(api.calls()[1].operation, "ZeroUpdate");
  EXPECT_EQ(api.calls()[1].request, request.SerializeAsString());
}

}  // namespace
}  // namespace syncer
