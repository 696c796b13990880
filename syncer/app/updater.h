#ifndef SYNCER_APP_UPDATER_H_
#define SYNCER_APP_UPDATER_H_

#include <cstdint>
#include <memory>

#include "syncer/core/base/mutex.h"

namespace syncer {

class Application;
class Metrics;

// Updates the inbox from the checkpoint of the last update. Callers who ask
// while an update is about to begin share it; the next one begins a second
// after it at the earliest, or when it ends. The application owns the object.
// Any thread may call.
class Updater {
 public:
  // Borrows both.
  Updater(Application* application, Metrics* metrics);

  // Ends the updates and waits for whoever is still in a call.
  ~Updater();

  Updater(const Updater&) = delete;
  Updater& operator=(const Updater&) = delete;

  // Updates are refused between the two. Pause waits for those that run; a call
  // to the server holds it up.
  void Pause();
  void Resume();

  // Answers whether an update succeeded within that time. One that takes longer
  // goes on.
  bool Update(double timeout_seconds);

 private:
  struct Batch;  // an update and those who wait for it

  // The thread of a batch.
  void Run(Batch* batch);
  bool Exchange();
  bool Pausing();

  Application* const application_;
  Metrics* const metrics_;

  Mutex mutex_;  // guards the rest
  CondVar changed_{&mutex_};
  std::shared_ptr<Batch> next_batch_;  // has not begun; null: none
  int threads_ = 0;
  int running_ = 0;  // those of them that have begun
  int64_t last_begin_usec_ = 0;
  int callers_ = 0;
  int pausers_ = 0;
  bool paused_ = false;
  bool destroying_ = false;
};

}  // namespace syncer

#endif  // SYNCER_APP_UPDATER_H_
