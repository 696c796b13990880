#ifndef SYNCER_APP_LOOPS_PENDING_PARCELS_LOOP_H_
#define SYNCER_APP_LOOPS_PENDING_PARCELS_LOOP_H_

#include <set>
#include <string>
#include <utility>

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;
class ElementResourceStore;
class Parcel;

// Takes newly arrived manifests of elements into use once all files that they
// name are here, and fetches those that are missing.
class PendingParcelsLoop : public Loop {
 public:
  // Everything is borrowed.
  PendingParcelsLoop(API* api, Database* database, Delegate* delegate,
                     ElementResourceStore* element_resource_store)
      : api_(api),
        database_(database),
        delegate_(delegate),
        element_resource_store_(element_resource_store) {}
  ~PendingParcelsLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "PendingParcelsLoop"; }

 private:
  // Fetches the files of a manifest that are missing. Answers whether all are
  // here now.
  bool ProcessManifest(const Parcel& manifest);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  ElementResourceStore* const element_resource_store_;

  // What storage refused to finalize in the last pass, by key and version.
  std::set<std::pair<std::string, std::string>> refused_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_PENDING_PARCELS_LOOP_H_
