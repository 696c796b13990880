/*
 * Fetches pages of inbox changes on a thread per batch and lets callers wait for the result.
 * Update joins the batch that has not begun or starts one; Run waits for its turn, closes the
 * batch to newcomers and calls Exchange, which asks for pages until none is left or one fails. All
 * counters and flags share one mutex, which is not held during calls to the server.
 */
#include "syncer/app/updater.h"

#include "api.pb.h"
#include "platform/thread.h"
#include "syncer/app/api.h"
#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {

struct Updater::Batch {
  bool done = false;
  bool updated = false;
};

Updater::Updater(Application* application, Metrics* metrics)
    : application_(application), metrics_(metrics) {}

Updater::~Updater() {
  {
    Lock lock(&mutex_);
    // Set before Pause, so that a Resume that waits for the pause to end no longer lifts it.
    destroying_ = true;
  }
  Pause();
  Lock lock(&mutex_);
  while (callers_ > 0) changed_.Wait();
}

void Updater::Pause() {
  Lock lock(&mutex_);
  paused_ = true;
  // Holds up Resume until the threads are gone; otherwise new updates could begin and this wait
  // might not end.
  ++pausers_;
  changed_.Broadcast();
  while (threads_ > 0) changed_.Wait();
  --pausers_;
  changed_.Broadcast();
}

void Updater::Resume() {
  Lock lock(&mutex_);
  ++callers_;
  while (pausers_ > 0) changed_.Wait();
  if (!destroying_) paused_ = false;
  --callers_;
  changed_.Broadcast();
}

bool Updater::Update(double timeout_seconds) {
  const int64_t deadline_usec = DeadlineIn(timeout_seconds);
  Lock lock(&mutex_);
  if (paused_) return false;
  if (!next_batch_) {
    const auto batch = std::make_shared<Batch>();
    if (!platform::StartThread([this, batch] { Run(batch.get()); })) {
      LOG(ERROR) << "No thread for an update";
      return false;
    }
    // The new thread needs the lock before it can clear next_batch_, so it can't do so before this
    // line.
    next_batch_ = batch;
    ++threads_;
  }
  // Run clears next_batch_ when the batch begins, so the caller keeps its own reference to read
  // the result.
  const std::shared_ptr<Batch> batch = next_batch_;
  ++callers_;
  while (!batch->done && changed_.WaitUntil(deadline_usec)) continue;
  --callers_;
  changed_.Broadcast();
  return batch->updated;
}

void Updater::Run(Batch* batch) {
  {
    Lock lock(&mutex_);
    // If the last update began at 5 s and still runs, this one begins at 6 s. It begins sooner if
    // nothing runs any more, or if a pause is to end it.
    const int64_t begin_usec = last_begin_usec_ + 1000000;
    while (running_ > 0 && !paused_ && changed_.WaitUntil(begin_usec)) continue;
    next_batch_.reset();  // who comes now wants an update that begins later
    ++running_;
    last_begin_usec_ = steady_timestamp();
  }
  const bool updated = Exchange();
  Lock lock(&mutex_);
  batch->updated = updated;
  batch->done = true;
  --running_;
  --threads_;
  changed_.Broadcast();
}

bool Updater::Exchange() {
  while (true) {
    if (Pausing()) return false;
    // The checkpoint in it has moved with the page before.
    proto::api::UpdateRequest request;
    application_->database()->FillUpdateRequest(&request);
    API* const api = application_->api();
    proto::api::SyncerResponse response;
    const bool answered = request.checkpoint_usec() > 0
                              ? api->Update(request, &response)
                              : api->ZeroUpdate(request, &response);
    if (!answered) {
      metrics_->Record("update_failure");
      return false;
    }
    // The pause may have come during the call; its answer is then dropped unapplied.
    if (Pausing()) return false;
    const bool applied =
        application_->UpdateFromNetwork(response, Source::PARTIAL) &&
        !response.has_error();
    // A page that was not stored would come again and again.
    if (applied && response.more_data()) continue;
    metrics_->Record("update_complete");
    return applied;
  }
}

bool Updater::Pausing() {
  Lock lock(&mutex_);
  return paused_;
}

}  // namespace syncer
