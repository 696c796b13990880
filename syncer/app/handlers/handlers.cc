/*
 * Sets up the object behind the editor's calls and passes start and stop on to its object loader.
 */
#include "syncer/app/handlers/handlers.h"

#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/app/object_loader.h"
#include "syncer/core/database/database.h"

namespace syncer {

// Members are initialised in the order the header declares them, so owned_metrics_ must stay ahead
// of metrics_, and metrics_ ahead of object_loader_.
Handlers::Handlers(Database* database, Application* application)
    : database_(database),
      application_(application),
      user_id_(database->user_id()),
      owned_metrics_(application ? nullptr : std::make_unique<Metrics>()),
      metrics_(application ? application->metrics() : owned_metrics_.get()),
      object_loader_(std::make_unique<ObjectLoader>(application, metrics_)) {}

Handlers::~Handlers() = default;

void Handlers::Start() { object_loader_->RecordStartup(); }

void Handlers::Stop() { object_loader_->Stop(); }

}  // namespace syncer
