/*
 * Runs the record handlers against a test engine whose server answers are set by each test. The
 * first two tests store records as text, call a handler and compare what was written, including
 * the dirty marks. The last one builds up a single server answer step by step, and its later
 * checks depend on the parcels that earlier calls have stored.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/bytes.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class RecordsTest : public HandlerTest {};

TEST_F(RecordsTest, EditsAreReplaced) {
  Store<TavrelRecord>({"id: 'tr:1' edits { id: 'a' name: 'a' }"});
  // The stored edits have an id and a name, the new ones just a type. A merge would leave all
  // three in the written text.
  Call(&Handlers::UpdateTavrelRecord, "record_id: 'tr:1' edits { type: 'b' }");
  EXPECT_EQ(Written(), Texts{"tavrel_records id: 'tr:1' sequence: 1 "
                             "dirty: 7 edits { type: 'b' }"});
  // A request without edits is no refusal: it clears what the call before had set.
  Call(&Handlers::UpdateTavrelRecord, "record_id: 'tr:1'");
  EXPECT_EQ(engine_.Read<TavrelRecord>("tr:1")->edits().ByteSizeLong(), 0);
  EXPECT_FALSE(Succeeds(&Handlers::UpdateTavrelRecord, "record_id: 'tr:2'"));
  // The failed call wrote nothing. The write of the successful call before it does not show up
  // here either.
  EXPECT_EQ(Written(), Texts());
}

TEST_F(RecordsTest, SubscriptionsAreRemovedOneByOne) {
  Store<Thread>(
      {"id: 'tttAA000001' "
       "tavrel_record_subscriptions { subscription_id: 'a' } "
       "tavrel_record_subscriptions { subscription_id: 'b' "
       "name: '1' } "
       "tavrel_record_subscriptions { subscription_id: 'b' "
       "name: '2' }"});
  // No subscription has the id 'c', yet the call succeeds and the thread is written again,
  // unchanged and without a dirty mark.
  Call(&Handlers::DeleteTavrelRecordSubscription,
       "thread_id: 'tttAA000001' subscription_id: 'c'");
  const std::string head = "threads id: 'tttAA000001' sequence: 1 ";
  const std::string first =
      "tavrel_record_subscriptions { subscription_id: 'a' } ";
  const std::string last =
      "tavrel_record_subscriptions { subscription_id: 'b' name: '2' }";
  EXPECT_EQ(Written(),
            Texts{head + first +
                  "tavrel_record_subscriptions { subscription_id: 'b' "
                  "name: '1' } " +
                  last});
  Call(&Handlers::DeleteTavrelRecordSubscription,
       "thread_id: 'tttAA000001' subscription_id: 'b'");
  // Two subscriptions share the id 'b'. The one named '1' comes first and is removed, while '2'
  // stays, and this time the thread is marked dirty.
  EXPECT_EQ(Written(), Texts{head + "dirty: 87 " + first + last});
  EXPECT_FALSE(Succeeds(&Handlers::DeleteTavrelRecordSubscription,
                        "thread_id: 'tttAA000002' subscription_id: 'b'"));
}

TEST_F(RecordsTest, ParcelsComeFromTheServerOnce) {
  Payload answer;
  // The answer is captured by reference, so what is added to it further down reaches later calls
  // without setting this function again.
  engine_.api.on().GetParcels = [&answer](const auto&, auto* response) {
    *response->mutable_payloads() = answer;
    return true;
  };
  GetTavrelRecordDescribe_Request request;
  request.set_parcel_key("k");
  // No parcel: nothing of the answer counts.
  *answer.add_threads() = Record<Thread>("id: 'tttAA000001' sequence: 1");
  EXPECT_FALSE(engine_.Call(&Handlers::GetTavrelRecordDescribe, request));
  EXPECT_FALSE(engine_.Read<Thread>("tttAA000001"));

  Parcel* parcel = answer.add_parcels();
  parcel->set_type(Parcel::TAVREL_RECORD_DESCRIBE);
  parcel->set_key("k");
  parcel->set_data(ToBytes(Record<proto::tavrel::RecordDescribe>("name: 'n'")));
  *answer.add_parcels() =
      Record<Parcel>("type: TAVREL_MESSAGE_DATA key: 'k' data: 'damaged'");
  // The first round asks the server and stores both parcels of the answer. The second finds the
  // parcel here and must give the same content.
  for (int i = 0; i < 2; ++i) {
    GetTavrelRecordDescribe_Response response;
    EXPECT_TRUE(
        engine_.Call(&Handlers::GetTavrelRecordDescribe, request, &response));
    EXPECT_EQ(response.record_describe().name(), "n");
  }
  // The thread that was dropped with the answer lacking parcels is stored now, since the same
  // answer has a parcel.
  EXPECT_TRUE(engine_.Read<Thread>("tttAA000001"));
  EXPECT_EQ(SourceOf("tttAA000001"), Source::GET_PARCELS);

  // What is here is not asked for again, readable or not.
  GetRedactedTavrelData_Request redacted;
  redacted.set_parcel_key("k");
  // The damaged parcel came along with the describe parcel, so it is found in storage and fails
  // only when parsed.
  EXPECT_FALSE(engine_.Call(&Handlers::GetRedactedTavrelData, redacted));

  const auto calls = engine_.api.calls();
  // One call got the answer without parcels and one the full answer. The second round and the
  // request for redacted data added none.
  ASSERT_EQ(calls.size(), 2);
  EXPECT_EQ(calls[1].request,
            ToBytes(Record<proto::api::GetParcelsRequest>(
                "parcels { type: TAVREL_RECORD_DESCRIBE key: 'k' }")));

  // The first parcel counts, whatever its key.
  redacted.set_parcel_key("other");
  answer.mutable_parcels()->DeleteSubrange(0, 1);
  answer.mutable_parcels(0)->clear_data();
  // What is left in the answer is the parcel with key 'k', now without data. It is taken for
  // 'other', and no data parses as an empty message, so the call succeeds.
  EXPECT_TRUE(engine_.Call(&Handlers::GetRedactedTavrelData, redacted));
}

}  // namespace
}  // namespace syncer
