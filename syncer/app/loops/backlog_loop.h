#ifndef SYNCER_APP_LOOPS_BACKLOG_LOOP_H_
#define SYNCER_APP_LOOPS_BACKLOG_LOOP_H_

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;

// Fetches what has changed while the client is in the background, at the pace
// that the server sets.
class BacklogLoop : public Loop {
 public:
  BacklogLoop(API* api, Database* database, Delegate* delegate)
      : api_(api), database_(database), delegate_(delegate) {}
  ~BacklogLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "BacklogLoop"; }

 private:
  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_BACKLOG_LOOP_H_
