// The transmit path on one to eight processors. It shares no writes, so the time for a packet stays the same
// while there are cores left.
#include <benchmark/benchmark.h>

#include <fstream>

#include "modules/dummy/host/host.h"
#include "modules/dummy/host/module.h"

using namespace host;

static int index_of_device;

static void BM_Transmit(benchmark::State& state) {
  Processor processor;
  alignas(64) struct {
    Packet packet;
    char rest[64];
  } own = {};
  own.packet.len = 1514;
  own.packet.shared_info = &own.packet.info;
  own.packet.references = 1 << 30;  // never the last one
  for (auto _ : state) {
    Transmit(index_of_device, &own.packet);
    own.packet.references = 1 << 30;
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_Transmit)->ThreadRange(1, 8)->UseRealTime();

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  std::unique_ptr<Module> module;
  {
    Processor processor;
    std::ifstream file(MODULE_FILE, std::ios::binary);
    int error;
    module = Module::Load(std::string(std::istreambuf_iterator<char>(file), {}), "", &error);
    Require(module != nullptr, "the module doesn't load");
    WithLink("dummy0",
             [](net_device* device) { return index_of_device = Index(device), SwitchLink(device, true); });
  }
  benchmark::RunSpecifiedBenchmarks();
  Processor processor;
  module.reset();
}
