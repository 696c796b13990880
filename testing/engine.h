#ifndef TESTING_ENGINE_H_
#define TESTING_ENGINE_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "api.pb.h"
#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/temporary_folder.h"

namespace syncer {

// A whole engine on a temporary store, with a server that the test plays. It is
// idle until application->StartUpdating.
//
//   Engine engine;
//   engine.Store(Record<Thread>("id: 'tttAA000001' title: 'a'"));
//   proto::handlers::DeleteThread_Request request;
//   request.set_thread_id("tttAA000001");
//   EXPECT_TRUE(engine.Call(&Handlers::DeleteThread, request));
//   EXPECT_TRUE(engine.Read<Thread>("tttAA000001")->deleted());
class Engine {
 public:
  static constexpr char kUserId[] = "uuuAE000001";

  Engine() { Open(); }
  ~Engine() { Close(); }

  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  // What is in memory goes, as when the process ends.
  void Close() {
    application.reset();
    database.reset();
  }

  void Open() {
    database = std::make_unique<Database>();
    CHECK(database->Open(kUserId, folder_.path(), "https://api.example", false,
                         true, true, nullptr, nullptr));
    database->EnableThumbnailParcels();
    CHECK(database->Initialize());
    application = std::make_unique<Application>(
        &api, database.get(), &delegate, folder_.path() + "/resources", false);
  }

  // Stores a record as the server's: without edits, with a sequence.
  template <typename T>
  void Store(T record) {
    if (record.sequence() == 0) record.set_sequence(1);
    Changes changes(Changes::SERVER);
    CHECK(database->storage()->Write(&record, &changes));
  }

  // What is stored under the id itself.
  template <typename T>
  std::optional<T> Read(const std::string& id) {
    return database->storage()->Read<T>(id, false);
  }

  std::vector<std::string> Ids(const std::string& index) {
    std::vector<std::string> ids;
    database->ReadIndex(index, &ids);
    return ids;
  }

  // Runs one of the editor's calls. `changes` then has what it changed.
  template <typename Request, typename Response>
  bool Call(bool (Handlers::*method)(const Request&, Response*, Changes*),
            const Request& request, Response* response = nullptr) {
    Response unused;
    changes = Changes(Changes::EDITOR);
    changes.set_cache_policy(Changes::ALL_OBJECTS);
    return (application->handlers()->*method)(
        request, response ? response : &unused, &changes);
  }

  // The records of the last call in the order of writing.
  Payload Written() {
    ChangesData data;
    changes.Serialize(&data);
    return data.data();
  }

  // The metrics since the last time: a name and its arguments each.
  using Metric = std::pair<std::string, std::map<std::string, std::string>>;
  std::vector<Metric> Metrics() {
    proto::api::RecordMetricsRequest request;
    application->metrics()->Flush(&request);
    std::vector<Metric> metrics;
    for (const auto& metric : request.metrics()) {
      metrics.push_back({metric.name(), {}});
      for (const auto& argument : metric.arguments()) {
        metrics.back().second[argument.name()] = argument.value();
      }
    }
    return metrics;
  }

  ScriptedApi api;
  RecordingDelegate delegate;
  std::unique_ptr<Database> database;
  std::unique_ptr<Application> application;
  Changes changes{Changes::EDITOR};

 private:
  TemporaryFolder folder_;
};

}  // namespace syncer

#endif  // TESTING_ENGINE_H_
