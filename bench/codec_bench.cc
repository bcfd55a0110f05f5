// Our codecs beside the tools that a user would type, on the same file in the same run.
//   codec_bench [FILE]      without one: a tar of this system's libraries

#include <cstdio>
#include <functional>
#include <string>

#include "base/codec.h"
#include "bench/bench.h"
#include "storage/chunked/compressor/compressor.h"

namespace {

using bench::Check;
using bench::Seconds;
using bench::Shell;

// Times several compressors and then several decompressors on one input, printing throughput and,
// for compressors, the ratio. Each table row is either a shell command or an in-process codec, and
// the loops choose by whether the command is null. All rows share one packed file: a compressor's
// result is measured before the next one replaces it, and the decompressors read what is laid down
// for them. Rates count uncompressed bytes in both directions.
int64_t SizeOf(const std::string& path) { return Check(Check(OpenFile(path))->Size()); }

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work = Check(TemporaryDirectory::New("", "codec-bench-"));
  const std::string dir = work.Path(), packed = dir + "/packed";
  const std::string plain = argc > 1 ? argv[1] : dir + "/plain";
  if (argc == 1) {
    Shell("tar -C /usr/lib/x86_64-linux-gnu --exclude='*.a' --exclude='libLLVM*' -cf " + plain + " .");
  }
  const double size = static_cast<double>(SizeOf(plain)) / 1e6;
  printf("%.0f MB\n%-30s %8s %8s\n", size, "", "MB/s", "ratio");
  const auto report = [&](const char* what, double seconds, bool with_ratio) {
    printf("%-30s %8.0f", what, size / seconds);
    // The factor 1e6 turns megabytes back into bytes: 250 MB packed into 100,000,000 bytes gives
    // 2.500.
    if (with_ratio) printf(" %8.3f", size * 1e6 / static_cast<double>(SizeOf(packed)));
    printf("\n");
    fflush(stdout);
  };

  const auto chunked = storage::chunked::compressor::ZstdCompressor;
  // The chunked rows hold this by reference, so it has to live as long as the table.
  std::map<std::string, std::string> annotations;
  const struct {
    const char* what;
    const char* command;                                     // a tool, or
    std::function<std::unique_ptr<Writer>(Writer&)> writer;  // ours
  } compressors[] = {
      {"gzip -6", "gzip -6", {}},
      {"pigz -6", "pigz -6", {}},
      {"ferrik gzip", nullptr, [](Writer& to) { return *codec::GzipWriter(to); }},
      {"zstd -3 -T0", "zstd -q -3 -T0", {}},
      {"ferrik zstd", nullptr,
       [](Writer& to) { return std::make_unique<codec::ZstdWriter>(to, codec::ZstdPreset::kDefault); }},
      {"zstd -11 -T0", "zstd -q -11 -T0", {}},
      {"ferrik zstd, best", nullptr,
       [](Writer& to) { return std::make_unique<codec::ZstdWriter>(to, codec::ZstdPreset::kBest); }},
      {"ferrik zstd:chunked, fastest", nullptr, [&](Writer& to) { return *chunked(to, annotations, 1); }},
      {"ferrik zstd:chunked", nullptr, [&](Writer& to) { return *chunked(to, annotations, {}); }},
  };
  const struct {
    const char* what;
    const char* command;
    codec::Format format;
  } decompressors[] = {{"gzip -dc", "gzip -dc", {}},
                       {"pigz -dc", "pigz -dc", {}},
                       {"ferrik inflate", nullptr, codec::Format::kGzip},
                       {"zstd -dc", "zstd -dcq", {}},
                       {"ferrik zstd, reading", nullptr, codec::Format::kZstd}};

  for (const auto& c : compressors) {
    const double seconds = Seconds([&] {
      if (c.command) return Shell(std::string(c.command) + " <" + plain + " >" + packed);
      // The writer refers to out, so out is declared first and destroyed last. Closing is part of
      // the timed work, so output that the writer still holds back is counted.
      const auto out = Check(CreateFile(packed));
      const auto writer = c.writer(*out);
      Check(Copy(*writer, *Check(OpenFile(plain))));
      Check(writer->Close());
    });
    report(c.what, seconds, true);
  }
  // The last compressor left zstd data in the packed file, and the first three decompressors need
  // gzip.
  Shell("gzip -6 <" + plain + " >" + packed);
  for (const auto& d : decompressors) {
    // The switch to zstd data hangs on this row's name and position: the rows before it read gzip,
    // while it and the row after it read zstd. Renaming or moving it feeds a decoder the wrong
    // format.
    if (std::string(d.what) == "zstd -dc") Shell("zstd -q -3 -T0 <" + plain + " >" + packed);
    report(d.what, Seconds([&] {
             if (d.command) return Shell(std::string(d.command) + " <" + packed + " >/dev/null");
             Check(Drain(*Check(codec::Decompress({}, d.format, Check(OpenFile(packed))))));
           }),
           false);
  }
}
