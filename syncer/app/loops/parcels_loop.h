#ifndef SYNCER_APP_LOOPS_PARCELS_LOOP_H_
#define SYNCER_APP_LOOPS_PARCELS_LOOP_H_

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;

// Downloads the parcels that the database has queued, until none is left.
class ParcelsLoop : public Loop {
 public:
  ParcelsLoop(API* api, Database* database, Delegate* delegate)
      : api_(api), database_(database), delegate_(delegate) {}
  ~ParcelsLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "ParcelsLoop"; }

 private:
  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_PARCELS_LOOP_H_
