// The first synchronisation of 100,000 records with a server on this machine.
//
// The floor is what parsing and applying the same payloads takes without a
// network.

#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "api.pb.h"
#include "bench/world.h"
#include "desktop/win/application/windowsapi.h"
#include "syncer/app/application.h"
#include "syncer/app/delegate.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "testing/sample_server.h"
#include "testing/test_database.h"
#include "wexa/device_version.h"

namespace syncer {
namespace {

class SilentHost : public Delegate {
  void ApplyChanges(const Changes&) override {}
  void ClientShouldSignOut(proto::api::SignOutReason_Code,
                           const std::string&) override {}
};

std::vector<std::string> MakePayloads() {
  World world;
  std::vector<std::string> payloads;
  // The inner loop moves the number on, so this makes 100 payloads of 1,000 records each. One
  // World serves them all, and no number is used twice.
  for (int number = 0; number < 100'000;) {
    Payload payload;
    for (int i = 0; i < 1000; ++i) world.Add(number++, &payload);
    payloads.push_back(ToBytes(payload));
  }
  return payloads;
}

// Both answer how many seconds they took.

double Apply(const std::vector<std::string>& payloads) {
  TestDatabase database;
  // Creating the database is not timed, but parsing is, since a client has to parse what it
  // downloads too.
  const int64_t begin_usec = steady_timestamp();
  for (const std::string& payload : payloads) {
    proto::api::SyncerResponse response;
    CHECK(response.mutable_payloads()->ParseFromString(payload));
    Changes changes(Changes::SERVER);
    CHECK(database->ApplySyncerResponse(response, &changes,
                                        Source::BULK_PAYLOAD));
  }
  return (steady_timestamp() - begin_usec) / 1e6;
}

double Synchronise(const std::vector<std::string>& payloads) {
  SampleServer server;
  proto::api::SyncerResponse response;
  response.mutable_payloads()->set_min_updated_usec(1);
  // Each payload gets a path of its own on the server. The first answer carries only the addresses
  // of these resources, so the client has to fetch them one by one or side by side.
  for (size_t i = 0; i < payloads.size(); ++i) {
    const std::string path = "/payload/" + std::to_string(i);
    server.Answer(path, {.body = payloads[i]});
    response.add_resources()->set_url(server.url() + path);
  }
  server.Answer("zero-partial", {.body = ToBytes(response)});

  TemporaryFolder folder;
  TestDatabase database;
  // The application gets pointers to the database, the host and the API, so it is declared last
  // and destroyed first. The API in turn points to the host.
  SilentHost host;
  WindowsAPI api(&host, server.url(), "token", server.url(), "agent",
                 TestDatabase::kUserId);
  Application application(&api, database.get(), &host, folder.path(), false);
  // The answers are in place and the objects are built before the clock starts.
  const int64_t begin_usec = steady_timestamp();
  application.StartUpdating(true);
  // Checksums begin when everything is here.
  while (!server.WaitForRequests("checksum-filter", 1)) {
  }
  // The time ends with the first request for checksums, and the shutdown that follows is not part
  // of it.
  return (steady_timestamp() - begin_usec) / 1e6;
}

void FirstSynchronisation(benchmark::State& state) {
  // The instance belongs to the whole process, so it is set up only if there is none yet.
  if (!DeviceVersion::Instance()) DeviceVersion::Init("1", 1, "Debian", "");
  const std::vector<std::string> payloads = MakePayloads();
  double seconds = 0;
  double floor_seconds = 0;
  for (auto _ : state) {
    floor_seconds += Apply(payloads);
    const double last = Synchronise(payloads);
    state.SetIterationTime(last);
    seconds += last;
  }
  // Both sums cover the same rounds and payloads: 2 means that synchronising took twice as long as
  // the floor.
  state.counters["of_floor"] = seconds / floor_seconds;
}
BENCHMARK(FirstSynchronisation)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(5)
    ->UseManualTime();

}  // namespace
}  // namespace syncer
