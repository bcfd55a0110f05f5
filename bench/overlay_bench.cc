// Filling a layer of the overlay driver and reading it back, beside GNU tar. As root.
//   overlay_bench [WORK]
#include "base/reexec.h"
#include "bench/bench.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/overlay/overlay.h"

using bench::Check;

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  storage::chrootarchive::RegisterEntries();
  if (reexec::Init(argc, argv)) return 0;
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  if (chdir(work.Path().c_str()) != 0) bench::Fail("cannot enter " + work.Path());

  // As a distribution's image is: 40,000 small files, and large ones up to 500 MB.
  bench::Shell(R"sh(mkdir tree; find /usr -type f -readable -printf '%P\t%s\n' | LC_ALL=C sort |
      awk -F '\t' '$2 < 16384 ? ++small <= 40000 : (large += $2) < 380e6 { print $1 }' |
      tar -c -C /usr --verbatim-files-from -T - | tar -x -C tree
      tar -cf layer.tar -C tree .; echo "$(find tree | wc -l) entries, MB: $(du -sm layer.tar)")sh");
  const auto driver = Check(storage::drivers::overlay::Init(
      work.Path() + "/overlay",
      {.RunRoot = work.Path() + "/run", .DriverOptions = {"skip_mount_home=true"}}));

  for (const std::string id : {"1", "2", "3"}) {
    Check(driver->Create(id, "", {}));
    bench::Compare(
        "overlay ApplyDiff",
        [&] { Check(driver->ApplyDiff(id, "", {.Diff = Check(OpenFile("layer.tar")).get()})); },
        "tar -x; du -s",
        bench::Command(fmt::format("mkdir {0}; tar -xf layer.tar -C {0}; du -s {0} > /dev/null", id)));
    bench::Compare(
        "overlay Diff", [&] { Check(Drain(*Check(driver->Diff({.ID = id})))); }, "tar -c | wc",
        bench::Command("tar -c -C " + id + " . | wc -c > /dev/null"));
  }
}
