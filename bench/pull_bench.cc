// An image of four gzip layers and 1 GB from a registry on loopback into an empty store on overlay, and from
// there into a directory. Needs root.
#include <sched.h>
#include <sys/mount.h>

#include "bench/bench.h"

int main(int argc, char** argv) {
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
      chdir(work.Path().c_str()) != 0) {
    bench::Fail("this benchmark needs root");
  }
  constexpr int kLayers = 4;
  for (int i = 0; i < kLayers; ++i) bench::MakeTree(fmt::format("tree{}", i), 250'000'000, i, kLayers);
  const bench::Registry registry(work.Path());
  const std::string ferrik = bench::Ferrik() + " --insecure-policy copy -q ";
  const std::string remote = "docker://" + registry.Host() + "/app";
  bench::Shell(
      "for i in 0 1 2 3; do tar -C tree$i -c . | pigz > $i.tgz; done; sha256sum ?.tgz | cut -c-64 > blobs; " +
      ferrik + "--dest-tls-verify=false tarball:0.tgz:1.tgz:2.tgz:3.tgz " + remote);

  // Each run has a place of its own: a file system is slow to reuse what was just deleted.
  const auto store = [&](const std::string& name) {
    return fmt::format(" 'vantor-storage:[overlay@{0}/{1}+{0}/{1}-run:overlay.skip_mount_home=true]app' ",
                       work.Path(), name);
  };
  const auto byHand = [&](const std::string& name) {
    return bench::Command(
        fmt::format("set -o pipefail; for blob in $(cat blobs); do mkdir -p {0}/$blob; "
                    "curl -sf http://{1}/v2/app/blobs/sha256:$blob | pigz -d | tar -C {0}/$blob -xp; done",
                    name, registry.Host()));
  };
  const std::string pull = ferrik + "--src-tls-verify=false " + remote;
  bench::Compare("pull, no pigz on the path", bench::Command("PATH=/nowhere " + pull + store("own")),
                 "curl | pigz -d | tar -x", byHand("first"));
  bench::Compare("pull, with pigz", bench::Command(pull + store("pigz")), "curl | pigz -d | tar -x",
                 byHand("second"));
  bench::Compare("store to dir", bench::Command(ferrik + store("own") + "dir:out"), "tar -cf, sync",
                 bench::Command("for i in 0 1 2 3; do tar -C tree$i -cf $i.tar .; sync $i.tar; done"));
}
