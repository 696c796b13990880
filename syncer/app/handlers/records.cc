// Tavrel records, as far as they are kept here.

#include <algorithm>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/server_message.h"
#include "syncer/core/database/database.h"
#include "syncer/core/storage/edit.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

// Reads what a parcel holds, from here or else from the server.
template <typename T>
bool ReadParcelContent(Database* database, Application* application,
                       Parcel::Type type, const std::string& key, T* content) {
  Parcel parcel;
  // A parcel kept here ends the search, so the server is asked at most once for a key whose parcel
  // has been stored. Nothing checks here whether the stored data can be read.
  if (!database->storage()->ReadParcel(type, key, &parcel)) {
    const bool received = Forward(
        application, &API::GetParcels,
        [&](auto* request) {
          Parcel* wanted = request->add_parcels();
          wanted->set_type(type);
          wanted->set_key(key);
        },
        [&](const proto::api::SyncerResponse& answer) {
          // An answer without parcels is refused before UpdateFromNetwork, so threads or other
          // records that came along with it are not stored either.
          if (answer.payloads().parcels().empty()) return false;
          parcel = answer.payloads().parcels(0);
          // Storing the answer is what lets the next call for this parcel find it in ReadParcel.
          // The whole answer goes in, not just the parcel that is used now.
          application->UpdateFromNetwork(answer, Source::GET_PARCELS);
          return true;
        });
    if (!received) return false;
  }
  // Data that can't be parsed fails the call, but the parcel stays stored, so a repeated call
  // fails here again without asking the server.
  return ParseServerMessage(parcel.data(), content);
}

}  // namespace

bool Handlers::GetTavrelRecordDescribe(
    const GetTavrelRecordDescribe_Request& request,
    GetTavrelRecordDescribe_Response* response, Changes*) {
  return ReadParcelContent(database_, application_,
                           Parcel::TAVREL_RECORD_DESCRIBE, request.parcel_key(),
                           response->mutable_record_describe());
}

bool Handlers::GetRedactedTavrelData(
    const GetRedactedTavrelData_Request& request,
    GetRedactedTavrelData_Response* response, Changes*) {
  return ReadParcelContent(database_, application_, Parcel::TAVREL_MESSAGE_DATA,
                           request.parcel_key(),
                           response->mutable_redacted_data());
}

bool Handlers::UpdateTavrelRecord(const UpdateTavrelRecord_Request& request,
                                  UpdateTavrelRecord_Response*,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  TavrelRecord* record = edit.Read<TavrelRecord>(request.record_id(), false);
  if (!record) return false;
  *record->mutable_edits() = request.edits();
  // The assignment above replaces the edits as a whole instead of merging them: stored id 'a' and
  // name 'a' are gone once type 'b' is sent, and a request without edits empties them.
  edit.Changed(record, {TavrelRecord::kEditsFieldNumber});
  return edit.Commit();
}

bool Handlers::DeleteTavrelRecordSubscription(
    const DeleteTavrelRecordSubscription_Request& request,
    DeleteTavrelRecordSubscription_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread) return false;
  auto* subscriptions = thread->mutable_tavrel_record_subscriptions();
  const auto found = std::find_if(subscriptions->begin(), subscriptions->end(),
                                  [&request](const auto& subscription) {
                                    return subscription.subscription_id() ==
                                           request.subscription_id();
                                  });
  // Marking the thread without a field has it written even if the subscription is not found, and
  // then without a dirty mark.
  edit.Changed(thread);
  if (found != subscriptions->end()) {
    // Only the first match goes, so of two subscriptions with the same id the later one stays. The
    // iterator is invalid after this.
    subscriptions->erase(found);
    edit.Changed(thread, {Thread::kTavrelRecordSubscriptionsFieldNumber});
  }
  return edit.Commit();
}

}  // namespace syncer
