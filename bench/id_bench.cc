// What it costs to tell an object's type from its id: it happens several times
// for every record. The floor is one look at each byte of the id.

#include <benchmark/benchmark.h>

#include "bench/allocations.h"
#include "syncer/core/base/id.h"

namespace syncer {
namespace {

const std::string& IdOf(int form) {
  static const std::string kIds[] = {
      "uuuAE000001", "temp:D0123456789abcdef0123456789abcde",
      "s:rrrAC000001;cccAC000001",
      "tr-v:ooooooooooooooo/rrrrrrrrrrrrrrrrrr/uuuAE000001"};
  return kIds[form];
}

void SetNames(benchmark::internal::Benchmark* b) {
  b->ArgName("server0_temp1_cell2_view3")->DenseRange(0, 3);
}

void IdType(benchmark::State& state) {
  const std::string& id = IdOf(static_cast<int>(state.range(0)));
  const int64_t before = Allocations();
  for (auto _ : state) {
    leveldb::Slice slice(id);
    benchmark::DoNotOptimize(slice);
    benchmark::DoNotOptimize(ID::Type(slice));
  }
  state.counters["allocations"] = static_cast<double>(Allocations() - before);
}
BENCHMARK(IdType)->Apply(SetNames);

void IdTypeFloor(benchmark::State& state) {
  const std::string& id = IdOf(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    leveldb::Slice slice(id);
    benchmark::DoNotOptimize(slice);
    unsigned sum = 0;
    for (size_t i = 0; i < slice.size(); ++i) sum = sum * 31 + slice[i];
    benchmark::DoNotOptimize(sum);
  }
}
BENCHMARK(IdTypeFloor)->Apply(SetNames);

}  // namespace
}  // namespace syncer
