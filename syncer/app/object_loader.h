#ifndef SYNCER_APP_OBJECT_LOADER_H_
#define SYNCER_APP_OBJECT_LOADER_H_

#include <string>

#include "syncer/app/shared_loads.h"

namespace proto::handlers {
class LoadObject_Response;
enum LoadObject_Stage : int;
}  // namespace proto::handlers

namespace syncer {

class Application;
class Changes;
class Metrics;

// Fetches single objects from the server when the editor asks for one that is
// not here. Callers who ask for the same object share one load. The editor's
// handlers own the object. Any thread may call.
class ObjectLoader {
 public:
  // Borrows both.
  ObjectLoader(Application* application, Metrics* metrics)
      : application_(application), metrics_(metrics) {}

  // Notes that updating starts. Loads are refused between Stop, which ends
  // those that run, and this.
  void RecordStartup() { loads_.Start(); }
  void Stop() { loads_.Stop(); }

  // Starts the load of an object, or joins the one that runs, and answers
  // whether it reached the stage in time. The object is named by its id or, if
  // that is empty, by its secret path.
  //
  // `response` and `changes` are replaced by what the load has to show so far,
  // also when it failed: the change set is that of the last answer applied.
  // They are left alone when loads are refused, and when either is null.
  bool Await(const std::string& user_action_id, const std::string& id,
             const std::string& secret_path,
             proto::handlers::LoadObject_Stage stage,
             proto::handlers::LoadObject_Response* response, Changes* changes,
             double timeout_seconds);

 private:
  Application* const application_;
  Metrics* const metrics_;
  SharedLoads loads_;
};

}  // namespace syncer

#endif  // SYNCER_APP_OBJECT_LOADER_H_
