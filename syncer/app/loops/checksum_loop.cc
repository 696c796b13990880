#include "syncer/app/loops/checksum_loop.h"

#include <cstdint>
#include <set>
#include <utility>

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/delegate.h"
#include "syncer/app/loops/apply_response.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

constexpr double kRetrySeconds = 20;

// How long a load is reported after the server last spoke of it.
constexpr int64_t kTrackedUsec = 600 * int64_t{1000000};

}  // namespace

struct ChecksumLoop::TrackedLoad {
  int64_t seen_usec;
  proto::api::LoadObjectState state;
};

ChecksumLoop::ChecksumLoop(API* api, Database* database, Delegate* delegate)
    : api_(api), database_(database), delegate_(delegate) {}

ChecksumLoop::~ChecksumLoop() { Stop(); }

void ChecksumLoop::ExecuteUpdate() {
  Response response;
  if (!SendRoots(&response)) return ScheduleAgain(kRetrySeconds);

  // Not logged: most of the time it changes nothing but receipts.
  Changes changes(Changes::SERVER);
  bool applied =
      database_->ApplySyncerResponse(response, &changes, Source::CHECKSUM);
  delegate_->ApplyChanges(changes);

  if (response.root_ids_to_sync().empty()) {
    if (applied) database_->NoteChecksumsInSync();
  } else {
    Response elements;
    if (!SendElements(response, &elements)) return ScheduleAgain(kRetrySeconds);
    applied &= ApplyResponse(elements, Source::CHECKSUM, database_, delegate_);
    TrackLoads(elements);
  }
  const bool has_delay = response.has_checksum_loop_schedule_seconds() &&
                         response.checksum_loop_schedule_seconds() >= 0;
  ScheduleAgain(applied && has_delay ? response.checksum_loop_schedule_seconds()
                                     : kRetrySeconds);
}

bool ChecksumLoop::SendRoots(Response* response) {
  Request request;
  database_->FillReceiptChecksumRequest(&request);
  const bool sent =
      filter_base_
          ? Send(&API::ChecksumFilter, DifferencesFromBase(request), response)
          : Send(&API::ChecksumFilter, request, response);
  if (!sent) return false;
  if (!response->filter_base_checksum_found()) {
    filter_base_.reset();
    response->Clear();
    if (!Send(&API::ChecksumFilter, request, response)) return false;
  }
  if (response->next_filter_base_checksum() != 0) {
    request.set_filter_base_checksum(response->next_filter_base_checksum());
    filter_base_ = std::make_unique<Request>(std::move(request));
  }
  if (!response->root_ids_to_destroy().empty()) filter_base_.reset();
  return true;
}

bool ChecksumLoop::SendElements(const Response& roots_response,
                                Response* response) {
  const int64_t oldest_usec = steady_timestamp() - kTrackedUsec;
  std::erase_if(tracked_loads_, [oldest_usec](const TrackedLoad& load) {
    return load.seen_usec < oldest_usec;
  });
  google::protobuf::RepeatedPtrField<proto::api::LoadObjectState> states;
  for (const TrackedLoad& load : tracked_loads_) *states.Add() = load.state;
  Request request;
  database_->FillChecksumRequest(&request, roots_response.root_ids_to_sync(),
                                 states);
  return Send(&API::Checksum, request, response);
}

bool ChecksumLoop::Send(bool (API::*operation)(const Request&, Response*),
                        const Request& request, Response* response) {
  return !Stopping() && (api_->*operation)(request, response) &&
         !response->has_error() && !Stopping();
}

ChecksumLoop::Request ChecksumLoop::DifferencesFromBase(
    const Request& request) const {
  Request differences;
  differences.set_use_receipt(true);
  differences.set_eliminate_checksums(true);
  differences.set_filter_base_checksum(filter_base_->filter_base_checksum());

  // Both lists are in the order of their ids.
  auto base = filter_base_->root_data().begin();
  const auto base_end = filter_base_->root_data().end();
  for (const proto::api::RootData& root : request.root_data()) {
    for (; base != base_end && base->root_id() < root.root_id(); ++base) {
      differences.add_remove_roots_from_filter_base(base->root_id());
    }
    if (base != base_end && base->root_id() == root.root_id()) {
      const bool same =
          base->receipt().signature() == root.receipt().signature();
      ++base;
      if (same) continue;
    }
    *differences.add_root_data() = root;
  }
  for (; base != base_end; ++base) {
    differences.add_remove_roots_from_filter_base(base->root_id());
  }
  return differences;
}

void ChecksumLoop::TrackLoads(const Response& response) {
  std::set<std::string> settled(response.load_object_ids_to_delete().begin(),
                                response.load_object_ids_to_delete().end());
  for (const proto::api::RootData& root : response.group_marker_updates()) {
    settled.insert(root.root_id());
  }
  std::vector<TrackedLoad> loads;
  for (const proto::api::LoadObjectState& state :
       response.load_object_states()) {
    settled.insert(state.id());
    loads.push_back({steady_timestamp(), state});
  }
  for (TrackedLoad& load : tracked_loads_) {
    if (!settled.contains(load.state.id())) loads.push_back(std::move(load));
  }
  tracked_loads_ = std::move(loads);
}

}  // namespace syncer
