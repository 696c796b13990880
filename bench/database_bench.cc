// What a user waits for at the start, with a database of 200,000 records that
// are all held in memory; and what one message of the server costs in a small
// and in a large database.
//
// The floor of the start is a plain walk over the store that parses the same
// records.

#include <benchmark/benchmark.h>

#include <map>
#include <memory>
#include <string>

#include "api.pb.h"
#include "bench/ids.h"
#include "bench/world.h"
#include "syncer.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/types/type.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using google::protobuf::Arena;

// A database that was filled and started once before.
class FilledDatabase {
 public:
  explicit FilledDatabase(int count) {
    // This database is closed when the constructor ends, so a later Open starts from what is in
    // the folder, as after a restart of the program.
    const auto database = Open();
    World world;
    proto::api::SyncerResponse response;
    response.mutable_payloads()->set_min_updated_usec(1);
    world.AddSignedInUser(response.mutable_payloads());
    for (int i = 0; i < count; ++i) {
      world.Add(i, response.mutable_payloads());
    }
    Changes changes(Changes::SERVER);
    CHECK(database->ApplySyncerResponse(response, &changes, Source::PARTIAL));
    CHECK(database->Initialize());
  }

  std::unique_ptr<Database> Open() const {
    auto database = std::make_unique<Database>();
    CHECK(database->Open(World::kUser, folder_.path(), TestDatabase::kServer,
                         false, true, true, nullptr, nullptr));
    return database;
  }

 private:
  TemporaryFolder folder_;
};

const FilledDatabase& Filled(int count) {
  static std::map<int, std::unique_ptr<FilledDatabase>> databases;
  // operator[] leaves a null pointer for a new count, so the costly filling happens once for each
  // size and the benchmarks share the result.
  auto& database = databases[count];
  if (!database) database = std::make_unique<FilledDatabase>(count);
  return *database;
}

// Writes as much as the store's log may hold.
void FillLog(db::DB* db) {
  // The keys are the same each time, so filling again overwrites these 3,500 records instead of
  // adding more.
  for (int i = 0; i < 3'500; ++i) {
    CHECK(db->Put("bench/" + std::to_string(i), std::string(1'000, 'x')).ok());
  }
}

void DatabaseStart(benchmark::State& state) {
  const FilledDatabase& filled = Filled(state.range(0));
  const bool has_full_log = state.range(1) != 0;
  // The temporary database lives until the end of this statement: long enough for FillLog, and
  // closed again before the loop opens the same folder.
  if (has_full_log) FillLog(filled.Open()->storage()->db());
  for (auto _ : state) {
    auto database = filled.Open();
    database->EnableThumbnailParcels();
    auto arena = std::make_unique<Arena>();
    auto* primed = Arena::CreateMessage<Payload>(arena.get());
    Changes changes(Changes::EDITOR);
    CHECK(database->InitializeObjects(primed));
    CHECK(database->InitializeIndexes(*primed, &changes));
    state.PauseTiming();
    // The clock stands still from here on. The arena can go now that InitializeIndexes has read
    // the primed payload in it. The log must be filled while the database is still open, so that
    // the next iteration starts with a full one, and the database must be closed before that
    // iteration opens the folder again.
    arena.reset();
    if (has_full_log) FillLog(database->storage()->db());
    database.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(DatabaseStart)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"records", "full_log"})
    ->ArgsProduct({{2'000, 200'000}, {false, true}});

void DatabaseStartFloor(benchmark::State& state) {
  const FilledDatabase& filled = Filled(200'000);
  for (auto _ : state) {
    // Opening the database is part of the time here as in DatabaseStart, so the two differ only in
    // what they do with it afterwards.
    auto database = filled.Open();
    auto payload = std::make_unique<Payload>();
    for (const proto::id::Type type : PRIMED_TYPES_) {
      for (db::Scan scan(database->storage()->db(), ObjectKey(type, ""));
           scan.Valid(); scan.Next()) {
        AddPayloadObject(payload.get(), scan.rest())
            ->ParsePartialFromArray(scan.value().data(), scan.value().size());
      }
    }
    // Freeing the parsed records and closing the database stay off the clock, as in DatabaseStart.
    state.PauseTiming();
    payload.reset();
    database.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(DatabaseStartFloor)->Unit(benchmark::kMillisecond);

// One changed record.
template <typename Record>
void ApplyMessage(benchmark::State& state, char type, int number,
                  Record* (Payload::*add)()) {
  const auto database = Filled(state.range(0)).Open();
  CHECK(database->Initialize());
  proto::api::SyncerResponse response;
  // `add` picks the payload's list for this type of record, such as add_threads. The record is
  // then filled with a full copy from the database, so one with this number must exist even in the
  // database of 2,000 records.
  Record* record = (response.mutable_payloads()->*add)();
  *record = *database->LoadObject<Record>(Id(type, number));
  for (auto _ : state) {
    // Each message carries a higher sequence than the one before. Without this the loop would
    // apply the very same message again and again.
    record->set_sequence(record->sequence() + 1);
    Changes changes(Changes::SERVER);
    CHECK(database->ApplySyncerResponse(response, &changes, Source::LISTEN));
  }
}

void DatabaseApplyThread(benchmark::State& state) {
  ApplyMessage<Thread>(state, 'A', 0, &Payload::add_threads);
}
BENCHMARK(DatabaseApplyThread)->ArgName("records")->Arg(2'000)->Arg(200'000);

void DatabaseApplyContact(benchmark::State& state) {
  ApplyMessage<Contact>(state, 'J', 17, &Payload::add_contacts);
}
BENCHMARK(DatabaseApplyContact)->ArgName("records")->Arg(2'000)->Arg(200'000);

}  // namespace
}  // namespace syncer
