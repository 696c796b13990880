/*
 * Checks SaveEcho by giving it payloads in text form and comparing the whole printed answer, so a
 * mark left behind or a field too many fails the test as well. Each test has an echo of its own,
 * since ids and sequences depend on what an echo has answered before.
 */
#include "testing/save_echo.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "api.pb.h"

namespace syncer {
namespace {

std::string Answer(SaveEcho* echo, const std::string& payload) {
  proto::api::SavePayloadsRequest request;
  proto::api::SyncerResponse response;
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(
      payload, request.mutable_payloads()));
  echo->Answer(request, &response);
  return response.payloads().DebugString();
}

// Ids share one count whatever their type, hence those of A, B and C end in 1, 2 and 3. The text
// "temp: 7" sits in a string field as ids do, yet must not change. In the second answer the first
// message is mapped to the same id again, while sequences run on to 4 and 5.
TEST(SaveEcho, AnswersAsTheServerDoes) {
  SaveEcho echo;
  // A new thread with a message, and a cell in a row that is new too.
  EXPECT_EQ(Answer(&echo, R"(
                threads { id: "temp:A01" root_id: "temp:A01" dirty: 7 }
                messages { id: "temp:B01" thread_id: "temp:A01" text: "temp: 7" }
                document_cell_sections {
                  thread_id: "temp:A01"
                  cell_sections {
                    id: "temp:s:temp:C01;colAC000001"
                    parents { ids: "temp:C01" ids: "colAC000001" }
                  }
                })"),
            R"(threads {
  id: "srvAA000001"
  sequence: 1
  temp_id: "temp:A01"
  root_id: "srvAA000001"
  part_checksum: 1001
}
messages {
  id: "srvAB000002"
  sequence: 2
  thread_id: "srvAA000001"
  text: "temp: 7"
  temp_id: "temp:B01"
  part_checksum: 1002
}
document_cell_sections {
  thread_id: "srvAA000001"
  cell_sections {
    id: "s:srvAC000003;colAC000001"
    sequence: 3
    parents {
      ids: "srvAC000003"
      ids: "colAC000001"
    }
    temp_id: "temp:s:temp:C01;colAC000001"
    part_checksum: 1003
  }
}
)");
  // The new message once more, then after the client has learnt its id.
  EXPECT_EQ(Answer(&echo, R"(
                messages { id: "temp:B01" }
                messages {
                  id: "srvAB000002"
                  temp_id: "temp:B01"
                  merged_state: LOCAL
                  pending: 13
                })"),
            R"(messages {
  id: "srvAB000002"
  sequence: 4
  temp_id: "temp:B01"
  part_checksum: 1004
}
messages {
  id: "srvAB000002"
  sequence: 5
  temp_id: "temp:B01"
  part_checksum: 1005
}
)");
}

// Without a ";" the id comes back whole, but the record still gets its temp_id, sequence and
// checksum.
TEST(SaveEcho, LeavesAnIdOfACellWithoutAColumnAsItIs) {
  SaveEcho echo;
  EXPECT_EQ(Answer(&echo, R"(sections { id: "temp:s:temp:C01" })"),
            R"(sections {
  id: "temp:s:temp:C01"
  sequence: 1
  temp_id: "temp:s:temp:C01"
  part_checksum: 1001
}
)");
}

}  // namespace
}  // namespace syncer
