#ifndef TESTING_RECORDING_DELEGATE_H_
#define TESTING_RECORDING_DELEGATE_H_

#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/app/delegate.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/changes.h"
#include "testing/wait.h"

namespace syncer {

// A host that keeps what it is told of changes. Any thread may call.
class RecordingDelegate : public Delegate {
 public:
  void ApplyChanges(const Changes& changes) override {
    Lock lock(&mutex_);
    changes.Serialize(&changes_.emplace_back());
    changed_.Broadcast();
  }
  void ClientShouldSignOut(proto::api::SignOutReason_Code,
                           const std::string&) override {}

  std::vector<ChangesData> changes() {
    Lock lock(&mutex_);
    return changes_;
  }

  // Waits until so many change sets came. False if ten seconds were not enough.
  bool WaitForChanges(size_t count) {
    Lock lock(&mutex_);
    return WaitUntil(&changed_, [&] { return changes_.size() >= count; });
  }

 private:
  Mutex mutex_;
  CondVar changed_{&mutex_};
  std::vector<ChangesData> changes_;
};

}  // namespace syncer

#endif  // TESTING_RECORDING_DELEGATE_H_
