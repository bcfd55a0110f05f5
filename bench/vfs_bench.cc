// What a layer costs on the vfs driver: the copy of its parent beside `cp -a`, and the diff of one file in a
// hundred beside `tar -c` of all. Each is the best of three.
#include <algorithm>
#include <vector>

#include "bench/bench.h"
#include "storage/drivers/vfs/vfs.h"

namespace {

using bench::Check;

// `ours` and `theirs` get the number of the round.
void compare(std::string_view what, const std::function<void(int)>& ours, std::string_view against,
             const std::function<void(int)>& theirs) {
  std::vector<bench::Measured> owns, others;
  for (int round = 0; round < 3; ++round) {
    others.push_back(bench::Measure([&] { theirs(round); }));
    owns.push_back(bench::Measure([&] { ours(round); }));
  }
  const bench::Measured own = std::ranges::min(owns, {}, &bench::Measured::seconds);
  const bench::Measured other = std::ranges::min(others, {}, &bench::Measured::seconds);
  fmt::print("{:<32} {:5.2f} s {:4.1f} cores   ratio {:4.2f}   {:5.2f} s {:4.1f} cores  {}\n", what,
             own.seconds, own.processor / own.seconds, own.seconds / other.seconds, other.seconds,
             other.processor / other.seconds, against);
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  const auto driver = Check(storage::drivers::vfs::Init(work.Path() + "/vfs", {}));
  const std::string enter = "cd '" + work.Path() + "/vfs/dir'; ";
  // Small files, as most of an image's are: it is their number that costs.
  bench::Shell(enter +
               "mkdir base; (cd /usr; find include share lib -type f -readable -size -512k | head -40000 | "
               "tar -c --verbatim-files-from -T -) | tar -x -C base; "
               "echo $(find base | wc -l) entries, $(du -sm --apparent-size base | cut -f 1) MB");

  compare(
      "create on a parent",
      [&](int round) { Check(driver->Create(fmt::format("layer{}", round), "base", {})); }, "cp -a",
      [&](int round) { bench::Shell(enter + fmt::format("cp -a base copy{}", round)); });

  bench::Shell(enter + "find layer0 -type f | awk 'NR % 100 == 0' | xargs -d '\\n' truncate -s +1");
  const auto diff = [&](int) {
    // Never destroyed: that would wait for the next second.
    Reader* stream = Check(driver->Diff({.ID = "layer0", .Parent = "base"})).release();
    Check(Drain(*stream));
  };
  compare("diff, 1 % changed", diff, "tar -c | wc",
          [&](int) { bench::Shell(enter + "tar -c layer0 | wc -c > /dev/null"); });
}
