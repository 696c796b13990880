#ifndef SYNCER_APP_SHARED_LOADS_H_
#define SYNCER_APP_SHARED_LOADS_H_

#include <map>
#include <memory>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

class SharedLoads;

// One load from the server, on a thread of its own. It takes several exchanges,
// and whoever waits may need no more than the first. So a load goes through
// stages, from 1 upwards, and each caller waits for the one that it needs.
class SharedLoad {
 public:
  virtual ~SharedLoad() = default;

 protected:
  // The whole load. Answers the stage that it ended at, or that it failed, also
  // for those who ask for a stage that it did reach.
  static constexpr int kFailed = 0;
  virtual int Run() = 0;

  // A caller's wait ended below its stage.
  virtual void RecordTimeout() = 0;

  // For Run: tells of a stage before the last one.
  void Reach(int stage);
  bool Stopping() const;

 private:
  friend class SharedLoads;

  SharedLoads* loads_ = nullptr;

  // Guarded by the lock of loads_.
  int stage_ = 1;
  bool failed_ = false;
  bool done_ = false;
};

// The loads of one kind that run, and who waits for them. Any thread may call.
class SharedLoads {
 public:
  SharedLoads() = default;
  ~SharedLoads() { Stop(); }

  SharedLoads(const SharedLoads&) = delete;
  SharedLoads& operator=(const SharedLoads&) = delete;

  // Ends all loads and waits, and refuses new ones until Start. It returns when
  // the last thread is done: a call to the server that still runs holds it up.
  void Stop();
  void Start();

  // Starts the load, or joins the one that is already known under the key and
  // puts that one into `load`. Answers whether it reached the stage in time and
  // has not failed. `load` becomes null when no loads are taken.
  //
  // A load whose thread has ended is known until any caller's wait ends. Once a
  // wait has failed, so has the load for all who join it.
  bool Await(const std::string& key, int stage, double timeout_seconds,
             std::shared_ptr<SharedLoad>* load);

 private:
  friend class SharedLoad;

  void StartThread(const std::shared_ptr<SharedLoad>& load);
  void RemoveDone();

  Mutex mutex_;  // guards the rest
  CondVar changed_{&mutex_};
  std::map<std::string, std::shared_ptr<SharedLoad>> loads_;
  int waiting_ = 0;
  bool stopped_ = false;
};

}  // namespace syncer

#endif  // SYNCER_APP_SHARED_LOADS_H_
