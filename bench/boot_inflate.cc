// Unpacking the kernel that the boot image carries: our inflate beside zlib's, on the same data in the same
// run.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <fstream>
#include <iterator>
#include <memory>
#include <vector>

#include "boot/inflate.h"

namespace {

// Both benchmarks decompress the same in-memory deflate data into one shared output buffer, so
// reading files and allocating stay outside the timed loops. The inputs load during static
// initialization, before the benchmarks start, and a decoder that does not report completion marks
// its run as an error. Ten bytes is a gzip header without optional fields, so the payload must not
// store a file name in it.
constexpr size_t kGzipHeader = 10;

std::vector<uint8_t> Read(const char* path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
const std::vector<uint8_t> packed = Read(PAYLOAD ".gz");
std::vector<uint8_t> plain(Read(PAYLOAD ".bin").size());

void Ours(benchmark::State& state) {
  auto workspace = std::make_unique<boot::inflate_workspace>();
  for (auto _ : state) {
    boot::inflate_stream stream{packed.data() + kGzipHeader, packed.data() + packed.size(), plain.data(),
                                plain.data() + plain.size()};
    if (boot::inflate(&stream, workspace.get()) != boot::kInflateDone) state.SkipWithError("failed");
  }
  state.SetBytesProcessed(state.iterations() * plain.size());
}

void Zlib(benchmark::State& state) {
  for (auto _ : state) {
    z_stream stream{};
    // Negative window bits make zlib expect raw deflate, so it neither looks for the gzip header
    // skipped below nor checks the trailer.
    inflateInit2(&stream, -15);
    stream.next_in = const_cast<uint8_t*>(packed.data()) + kGzipHeader;
    stream.avail_in = packed.size() - kGzipHeader;
    stream.next_out = plain.data();
    stream.avail_out = plain.size();
    // Z_FINISH asks for everything in one call, which ends in Z_STREAM_END only if plain has room
    // for the whole output.
    if (inflate(&stream, Z_FINISH) != Z_STREAM_END) state.SkipWithError("failed");
    inflateEnd(&stream);
  }
  state.SetBytesProcessed(state.iterations() * plain.size());
}

BENCHMARK(Ours)->Unit(benchmark::kMillisecond);
BENCHMARK(Zlib)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
