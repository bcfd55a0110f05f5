// Packing and unpacking a layer beside GNU tar and pigz, on the same tree in the same run.
//   layer_bench [TREE] [WORK]      without them: /usr/lib, in a directory below /var/tmp
#include <csignal>
#include <cstdio>
#include <functional>
#include <string>

#include "base/file.h"
#include "base/reexec.h"
#include "bench/bench.h"
#include "storage/archive/archive.h"
#include "storage/archive/changes.h"
#include "storage/chrootarchive/chrootarchive.h"

namespace {

using namespace storage;

using bench::Check;
using bench::Seconds;
using bench::Shell;

// Times packing, unpacking and comparing a layer with the in-process archive code and with the
// usual shell tools. The sync before each measurement keeps writes left by the previous one from
// slowing the next. Discard, Extract and Apply each turn one operation into a Status that main
// checks. The order in main matters: the compressed layer comes first, the extractions read it,
// and the comparisons at the end read the extracted trees.
void Measure(const char* what, const std::function<void()>& work) {
  Shell("sync");
  printf("%-28s %7.2f s\n", what, Seconds(work));
  fflush(stdout);
}

Status Discard(const std::string& tree) {
  // Reading the stream to its end makes the whole tree get packed, while no time goes into storing
  // the result.
  TRY(Drain(*TRY(archive::TarWithOptions(tree, {}))));
  return {};
}

Status Extract(const std::string& layer, const std::string& destination) {
  // The decompressed stream reads from this file, so the file is declared first and outlives it.
  const auto file = TRY(OpenFile(layer));
  const auto plain = TRY(archive::DecompressStream({}, *file));
  return chrootarchive::UntarUncompressed({}, *plain, destination);
}

Status Apply(const std::string& layer, const std::string& destination) {
  const auto file = TRY(OpenFile(layer));
  const auto plain = TRY(archive::DecompressStream({}, *file));
  TRY(chrootarchive::ApplyUncompressedLayer({}, destination, *plain));
  return {};
}

}  // namespace

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  // The entries have to be registered before Init, which looks for them when this program is
  // started again as a helper. In such a process Init returns true, and main must stop there
  // instead of running the benchmarks.
  chrootarchive::RegisterEntries();
  if (reexec::Init(argc, argv)) return 0;
  const std::string tree = argc > 1 ? argv[1] : "/usr/lib";
  const auto work = Check(TemporaryDirectory::New(argc > 2 ? argv[2] : "/var/tmp", "layer-bench-"));
  const std::string layer = work.Path() + "/layer.tar.gz", theirs = work.Path() + "/theirs",
                    ours = work.Path() + "/ours", applied = work.Path() + "/applied";
  Shell("mkdir " + theirs + " " + ours + " " + applied);
  Shell("tar -C " + tree + " -cf - . | pigz -1 > " + layer);  // reads the tree into memory, too

  Measure("tar -c | wc", [&] { Shell("tar -C " + tree + " -cf - . | wc -c > /dev/null"); });
  Measure("TarWithOptions", [&] { Check(Discard(tree)); });
  Measure("tar -x -I pigz", [&] { Shell("tar -C " + theirs + " -I pigz -xpf " + layer); });
  Measure("UntarUncompressed", [&] { Check(Extract(layer, ours)); });
  Measure("ApplyUncompressedLayer", [&] { Check(Apply(layer, applied)); });
  Measure("diff -rq", [&] { Shell("diff -rq --no-dereference " + theirs + " " + ours); });
  Measure("ChangesDirs", [&] {
    // This also checks the results against each other: the tree that tar extracted and the applied
    // layer should not differ, and one example is printed if they do.
    const auto changes = Check(archive::ChangesDirs(applied, {}, theirs, {}));
    if (!changes.empty()) {
      printf("%zu differences, such as %s\n", changes.size(), changes.front().String().c_str());
    }
  });
}
