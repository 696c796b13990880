/*
 * Takes one address from the queue for each run and downloads it outside queue_mutex_, so that
 * Enqueue, Hold and Release need not wait for the network. The address stays in front until it is
 * applied or given up, which also keeps Enqueue from adding it again. An empty queue hands over to
 * the checksum loop.
 */
#include "syncer/app/loops/bulk_download_loop.h"

#include <algorithm>

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/loops/apply_response.h"
#include "syncer/core/base/log.h"

namespace syncer {

BulkDownloadLoop::BulkDownloadLoop(API* api, Database* database,
                                   Delegate* delegate, Loop* checksum_loop)
    : api_(api),
      database_(database),
      delegate_(delegate),
      checksum_loop_(checksum_loop) {}

BulkDownloadLoop::~BulkDownloadLoop() { Stop(); }

void BulkDownloadLoop::Enqueue(const std::vector<std::string>& urls) {
  Lock lock(&queue_mutex_);
  for (const std::string& url : urls) {
    if (std::find(queue_.begin(), queue_.end(), url) != queue_.end()) continue;
    queue_.push_back(url);
    ScheduleAgain(0);
  }
}

void BulkDownloadLoop::Hold() {
  Lock lock(&queue_mutex_);
  ++begun_holds_;
}

void BulkDownloadLoop::Release() {
  Lock lock(&queue_mutex_);
  ++ended_holds_;
}

bool BulkDownloadLoop::HeldSince(int ended_holds) {
  Lock lock(&queue_mutex_);
  // True for a hold still open and for one that came and went meanwhile: with 3 begun and 3 ended
  // at the start, Hold and Release make it 4 against 3.
  return begun_holds_ != ended_holds;
}

void BulkDownloadLoop::AllowChecksums(bool allow) {
  Lock lock(&queue_mutex_);
  checksums_allowed_ = allow;
}

void BulkDownloadLoop::ExecuteUpdate() {
  std::string url;
  int ended_holds;
  {
    Lock lock(&queue_mutex_);
    if (queue_.empty()) {
      // Under the lock, so that whoever forbids it can stop that loop for good.
      if (checksums_allowed_) {
        checksum_loop_->Start();
        checksum_loop_->WakeNow();
      }
      return;
    }
    url = queue_.front();
    ended_holds = ended_holds_;
  }
  checksum_loop_->Stop();

  proto::api::SyncerResponse response;
  bool downloaded = false;
  for (int attempt = 0; attempt < 2 && !downloaded; ++attempt) {
    downloaded = api_->DownloadBulkPayload(url, response.mutable_payloads());
    if (!downloaded && (Stopping() || HeldSince(ended_holds))) {
      return ScheduleAgain(10);
    }
  }
  if (downloaded) {
    ApplyResponse(response, Source::BULK_PAYLOAD, database_, delegate_);
  } else {
    // Without the query, which may hold the signature that opens the address.
    LOG(WARN) << "BULK Skipping after two attempts: "
              << url.substr(0, url.find('?'));
  }
  Lock lock(&queue_mutex_);
  // Still the same address: Enqueue adds at the back, and entries are removed only here.
  queue_.pop_front();
  ScheduleAgain(0);
}

}  // namespace syncer
