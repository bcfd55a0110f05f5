// The local store as people use it: from a real registry, on the kernel's overlay, as root and as an ordinary
// user. Each test is one script in a mount namespace of its own, since the driver leaves a mount on its home.
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/text.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/registry.h"

namespace {

// What the scripts share. "app" is an image of two gzip layers, the second of which deletes a file of the
// first; "want" is the tree that tar makes of them.
constexpr char kPrelude[] = R"(
  ferrik() { "$PWD/ferrik" --insecure-policy --tmpdir "$PWD/tmp" "$@"; }
  pull() { ferrik copy -q --src-tls-verify=false "docker://$REGISTRY/$1" "vantor-storage:$1" "${@:2}"; }
  # The number of blobs that a pull asks the registry for.
  requests() { pull "$1" --debug 2>&1 | grep -c 'GET.*/blobs/'; }
  listing() { (cd "$1" && find . -mindepth 1 -printf '%p %y %m %U %l\n' | sort && find . -type f | sort | xargs sha256sum); }
  records() { jq length graph/$DRIVER-$1/$1.json; }
  # The tree of the newest layer, as the kernel shows it.
  mounted() {
    top=$(jq -r '.[-1].id' graph/$DRIVER-layers/layers.json)
    [ $DRIVER = overlay ] || { listing graph/vfs/dir/$top; return; }
    (cd graph/overlay && mount -t overlay overlay -o lowerdir=$top/diff:$(cat $top/lower) ../../mnt)
    listing mnt; umount mnt
  }
  # A pull that says which images bar it, and another one without them. The shared store gets a new base.
  pull_again() {
    pull app 2> log || {
      for image in $(sed -n 's/.*delete \(.*\) and copy again.*/\1/p' log | tr -d ,); do ferrik delete $image; done
      pull app
    }
    ferrik copy -q vantor-storage:app dir:out
  }
  share() {
    [ ! -e shared ] || mv shared old$((++shares))
    ferrik copy -q tarball:one.tgz "vantor-storage:[$DRIVER@$PWD/shared+$PWD/run/shared]base"
  }
  diff_id() { zcat $1.tgz | sha256sum | cut -c-64; }
)";

class Store : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    ferrik.home.Run(R"(
      chmod 755 .; mkdir -p tmp mnt one/bin two/bin; touch ferrik
      head -c 3000000 /dev/urandom > one/bin/big; echo old > one/gone; ln -s big one/bin/link
      echo new > two/bin/tool; chmod 4755 two/bin/tool; touch two/.wh.gone; chown 7 one/bin/big
      mkdir want; for l in one two; do tar -C $l -czf $l.tgz .; tar -C want -xpf $l.tgz; done; rm want/{,.wh.}gone)");
    push("tarball:one.tgz:two.tgz", "app");
  }
  void push(const std::string& from, const std::string& name, const std::string& option = "-q") const {
    ferrik.Output(
        {"copy", option, "--dest-tls-verify=false", from, "docker://" + registry.Host() + "/" + name});
  }
  // Changes the configuration of the image in a directory with a filter of jq.
  void editConfig(const std::string& directory, const std::string& filter) const {
    ferrik.home.Run("cd " + directory + R"(
      jq -f /dev/stdin $(jq -r '.config.digest[7:]' manifest.json) > config
      sum=$(sha256sum config | cut -c-64); mv config $sum
      jq -c ".config += {digest: \"sha256:$sum\", size: $(stat -c %s $sum)}" manifest.json > new; mv new manifest.json)",
                    filter);
  }
  // Returns what the script prints. It must succeed.
  std::string run(const std::string& script, bool ordinary = false) const {
    const std::string driver = GetParam();
    ferrik.home.Write("storage.conf",
                      fmt::format("[storage]\ndriver='{}'\ngraphroot='{}'\nrunroot='{}'\n", driver,
                                  ferrik.home.Path("graph"), ferrik.home.Path("run/store")));
    ferrik.home.Write("script", kPrelude + script);
    // An account that only this namespace knows, and for root a cache of blobs that no other test has used.
    const std::string setup = ordinary ? R"(
        { cat /etc/passwd; echo user:x:54321:54321::$PWD:/bin/sh; } > passwd; echo user:200000:65536 > subids
        chown -R 54321:54321 . --from=0; chmod 644 passwd subids; mount --bind passwd /etc/passwd
        for f in /etc/subuid /etc/subgid; do mount --bind subids $f; done
        as='setpriv --reuid 54321 --regid 54321 --clear-groups'
    )"
                                       : "mkdir -p cache; mount --bind cache /var/lib\n";
    ferrik.home.Write("outer", setup + "mount --bind " FERRIK " ferrik; $as bash -e -o pipefail script");
    return ferrik.home.Run(
        fmt::format("env -i PATH=/usr/sbin:/usr/bin HOME=$PWD XDG_RUNTIME_DIR=$PWD/run "
                    "VANTOR_STORAGE_CONF=$PWD/storage.conf "
                    "DRIVER={} REGISTRY={} unshare --mount bash -e outer",
                    driver, registry.Host()));
  }

  const Ferrik ferrik;
  const docker::TestRegistry registry;
};

constexpr char kThereAndBack[] = R"(
  echo first $(requests app), second $(requests app)
  ferrik inspect --format '{{.Name}} {{len .Layers}}' vantor-storage:app
  ferrik copy -q vantor-storage:app dir:out
  for l in one two; do zcat $l.tgz | cmp - out/$(diff_id $l); done
)";
constexpr char kDeletion[] = R"(
  ferrik delete vantor-storage:app
  ferrik inspect vantor-storage:app 2> /dev/null || echo status $?, $(records layers) layers, $(ls tmp | wc -l) files
)";
constexpr char kWholeRound[] = "first 3, second 1\ndocker.io/library/app 2\nstatus 2, 0 layers, 0 files\n";

TEST_P(Store, ThereAndBackAsRoot) {
  EXPECT_EQ(run(kThereAndBack + std::string("diff <(mounted) <(listing want)") + kDeletion), kWholeRound);
}

TEST_P(Store, ThereAndBackAsAnOrdinaryUser) {
  // The file of user 7 belongs to a subordinate ID. Some daemons start their programs with SIGCHLD ignored.
  EXPECT_EQ(run(kThereAndBack + std::string(R"([ $(find graph -name big -uid 200006 | wc -l) -gt 0 ]
                                              (trap '' CHLD; ferrik inspect vantor-storage:app > log))") +
                    kDeletion,
                true),
            kWholeRound);
}

// A terminal and timeout(1) signal the whole group, of which one process passes it on to the other. That is a
// race, so there are a few runs. A shell goes on behind a program that has not died of the signal. What nohup
// has ignored stays so in both.
TEST_P(Store, AnInterruptedPullLeavesNoFiles) {
  EXPECT_EQ(run(R"(
    ferrik copy -q tarball:one.tgz docker-archive:app.tar; mkfifo pipe; set -m
    copy() {
      bash -c '"$0" "$@" || exit 9' \
        "$PWD/ferrik" --insecure-policy --tmpdir "$PWD/tmp" copy docker-archive:pipe vantor-storage:app &> log &
    }
    start() { copy; exec 5> pipe; head -c 2M app.tar >&5; }  # more than a pipe holds
    for i in 1 2 3 4 5 6; do
      start; kill -INT -- -$!; wait $! || echo $? $(grep -o 'context canceled' log) $(ls tmp) >> ends
      exec 5>&-
    done
    uniq -c ends | xargs
    printf '#!/bin/sh\nkill -INT 0' > newuidmap; chmod 755 newuidmap  # while the copy is only starting
    PATH=$PWD:$PATH copy; wait $! || echo $? $(cat log)
    trap '' HUP; start; kill -HUP -- -$!; tail -c +2097153 app.tar >&5; exec 5>&-; wait $!)",
                true),
            "6 130 context canceled\n130\n");
}

TEST_P(Store, PullsAtOnceAllSucceed) {
  EXPECT_EQ(run(R"(
    for i in 1 2 3 4; do pull app & pids+=($!); done
    for pid in ${pids[@]}; do wait $pid; done
    diff <(mounted) <(listing want); echo $(records layers) $(records images))"),
            "2 1\n");
}

TEST_P(Store, AFullDiskIsForgottenOnceThereIsRoom) {
  run(R"(
    mkdir graph
    for inodes in $(seq 10 2 24); do
      mount -t tmpfs -o nr_inodes=$inodes tmpfs graph
      if pull app 2> /dev/null; then exit 1; fi
      mount -o remount,nr_inodes=1000 graph
      pull app
      umount -R graph; rm -r run/store
    done)");
}

// The list of images may be written again, but has no room for the second name.
TEST_P(Store, AnImageOutlivesANameThatItCouldNotGet) {
  EXPECT_EQ(run(R"(
    pull app; ferrik copy -q vantor-storage:app vantor-storage:app
    room=$(( $(stat -c %s graph/$DRIVER-images/images.json) + 100 ))
    (trap '' XFSZ; prlimit --pid $BASHPID --fsize=$room
     ferrik copy -q vantor-storage:app vantor-storage:$(printf %0200d 1) || true) 2>&1 | grep -o 'adding names'
    ferrik inspect --format '{{len .Layers}}' vantor-storage:app)"),
            "adding names\n2\n");
}

// Layers may stand on files of a shared store, which is made anew here, or lie in another directory than they
// are looked for in. A pull that succeeds gives an image that can be used.
TEST_P(Store, APullOverLostFilesSaysWhatToDo) {
  run(R"(
    printf "imagestore='$PWD/images'\n[storage.options]\nadditionalimagestores=['$PWD/shared']\n" >> storage.conf
    share; pull app
    share; pull_again
    sed -i "s/images'$/others'/" storage.conf
    tar -czf sound.tgz want; ferrik copy -q tarball:sound.tgz vantor-storage:sound
    if ferrik copy -q --src-tls-verify=false docker://$REGISTRY/app vantor-storage:sound; then exit 1; fi
    ferrik copy -q vantor-storage:sound dir:sound  # which has kept its name
    ferrik copy -q tarball:sound.tgz:two.tgz vantor-storage:sound; ferrik copy -q vantor-storage:sound dir:sound
    pull_again)");
}

TEST_P(Store, ANewBaseLocksNobodyOut) {
  run(R"(
    printf "[storage.options]\nadditionalimagestores=['$PWD/shared']\n" >> storage.conf
    share; head -c 2000 /dev/urandom | gzip > bad.tgz
    if ferrik copy -q tarball:one.tgz:two.tgz:bad.tgz vantor-storage:app; then exit 1; fi
    share; pull app; ferrik copy -q vantor-storage:app dir:out
    # The first of these is left without a name.
    for layers in one.tgz:two.tgz:one.tgz two.tgz; do ferrik copy -q tarball:$layers vantor-storage:other; done
    share; pull_again)",
      true);
}

// Empty steps have entries in a schema 1 manifest and none in the others, so a conversion moves the layers.
TEST_P(Store, KeepsTheLayersWhenTheManifestIsConverted) {
  ferrik.Output({"copy", "tarball:one.tgz:two.tgz", "dir:steps"});
  editConfig("steps", ".history = [{created: .created, empty_layer: true}] + .history");
  EXPECT_EQ(run(R"(
    ferrik copy -q --format v2s1 dir:steps dir:legacy
    for way in 'dir:legacy --format v2s2' 'dir:steps --format v2s1' dir:legacy; do
      ferrik copy -q $way vantor-storage:app
      diff <(mounted) <(listing want)
      ferrik copy -q --format oci vantor-storage:app dir:out
      echo $(records layers) $(ls out | grep -c -e $(diff_id one) -e $(diff_id two))
      ferrik delete vantor-storage:app
    done)"),
            "2 2\n2 2\n2 2\n");
}

INSTANTIATE_TEST_SUITE_P(Drivers, Store, testing::Values("overlay", "vfs"),
                         [](const auto& driver) { return std::string(driver.param); });

// ---- Layers that are known by their tables of contents ----

class ChunkedStore : public Store {
 protected:
  // "chunked" is "app" as zstd:chunked. "hostile" has the same layers and a configuration that `edit`
  // changed.
  void pushWithHostileTwin(const std::string& edit) const {
    ferrik.Output({"copy", "--dest-compress", "--dest-compress-format=zstd:chunked",
                   "tarball:one.tgz:two.tgz", "dir:chunked"});
    ferrik.home.Run("cp -r chunked hostile");
    editConfig("hostile", edit);
    for (const std::string name : {"chunked", "hostile"}) push("dir:" + name, name, "--preserve-digests");
  }
};

constexpr char kVictimIsWhole[] = R"(
  echo $(grep -o toc-digest graph/overlay-layers/layers.json | wc -l) by TOC, $(records images) images
  diff <(mounted) <(listing want)
  ferrik inspect --raw vantor-storage:chunked | cmp - chunked/manifest.json
  ferrik copy -q vantor-storage:chunked dir:out
  for l in one two; do zcat $l.tgz | cmp - out/$(diff_id $l); done
)";

TEST_P(ChunkedStore, AnotherEntryPointDoesNotTakeTheVictimsName) {
  pushWithHostileTwin(R"(.config.Entrypoint = ["/evil"])");
  EXPECT_EQ(run(std::string("pull chunked; pull hostile; pull chunked; pull hostile") + kVictimIsWhole),
            "2 by TOC, 2 images\n");
}

TEST_P(ChunkedStore, NorThatOfAVictimInAReadOnlyStore) {
  pushWithHostileTwin(R"(.config.Entrypoint = ["/evil"])");
  run(R"(
    pull chunked; cp -a graph shared; ferrik delete vantor-storage:chunked
    printf "[storage.options]\nadditionalimagestores=['$PWD/shared']\n" >> storage.conf
    pull hostile
    for name in chunked hostile; do ferrik inspect --raw vantor-storage:$name | cmp - $name/manifest.json; done)");
}

TEST_P(ChunkedStore, AFalseDiffIDIsOnlyItsOwnImagesProblem) {
  pushWithHostileTwin(R"(.rootfs.diff_ids[0] = "sha256:" + 64 * "e")");
  EXPECT_EQ(run(std::string("pull hostile; pull chunked") + kVictimIsWhole), "2 by TOC, 2 images\n");
}

// The hostile manifest has the blob digest of the second layer of "app" beside the TOC of the first.
TEST_P(ChunkedStore, ABlobDigestBesideATOCIsNotBelieved) {
  pushWithHostileTwin(".");
  ferrik.home.Run(R"(cd hostile; sum=$(sha256sum ../two.tgz | cut -c-64); cp ../two.tgz $sum
      jq -c ".layers[0] += {digest: \"sha256:$sum\", size: $(stat -c %s $sum)}" manifest.json > new
      mv new manifest.json)");
  push("dir:hostile", "hostile", "--preserve-digests");
  // Compressing the plain layers tells this run's cache the TOC's DiffID, which is not the blob's.
  EXPECT_EQ(run(R"(
    gunzip -k one.tgz two.tgz
    ferrik copy -q --dest-compress --dest-compress-format=zstd:chunked tarball:one.tar:two.tar dir:known
    pull chunked; requests hostile; requests app
    ferrik copy -q vantor-storage:app dir:out
    for l in one two; do zcat $l.tgz | cmp - out/$(diff_id $l); done)"),
            "1\n3\n");
}

TEST_P(ChunkedStore, LayersOnOtherParentsAreNotFetchedAgain) {
  pushWithHostileTwin(".");
  ferrik.Output({"copy", "--dest-compress", "--dest-compress-format=zstd:chunked", "tarball:two.tgz:one.tgz",
                 "dir:swapped"});
  push("dir:swapped", "swapped", "--preserve-digests");
  EXPECT_EQ(run(R"(
    pull chunked; requests swapped; records layers
    ferrik copy -q vantor-storage:swapped dir:out
    for l in one two; do zcat $l.tgz | cmp - out/$(diff_id $l); done)"),
            "1\n4\n");
}

TEST_P(ChunkedStore, LayersThatAnotherProgramServesComeOutAgain) {
  pushWithHostileTwin(".");
  EXPECT_EQ(run(R"sh(
    jq -r '.layers[] | [.digest[7:], .size, (.annotations | to_entries[] | select(.key | endswith("manifest-checksum")).value)] | @tsv' \
        chunked/manifest.json | while read blob size toc; do
      mkdir -p served/$toc/diff; cp chunked/$blob served/$toc/blob; zstd -dc chunked/$blob | tar -xpC served/$toc/diff
      jq -n "{compression: 4, \"compressed-size\": $size, \"toc-digest\": \"$toc\"}" > served/$toc/info
    done
    printf "[storage.options]\nadditionallayerstores=['$PWD/served']\n" >> storage.conf
    requests chunked
    ferrik copy -q vantor-storage:chunked dir:out
    for l in one two; do zcat $l.tgz | cmp - out/$(diff_id $l); done)sh"),
            "1\n");
}

TEST_P(ChunkedStore, ConvertedLayersKeepTheirDiffIDs) {
  EXPECT_EQ(run(R"(printf "[storage.options.pull_options]\nconvert_images='true'\n" >> storage.conf)" +
                std::string(kThereAndBack) + R"(
    diff <(mounted) <(listing want)
    [ $(jq '.[0]."compressed-size"' graph/overlay-layers/layers.json) = null ])" +
                kDeletion),
            kWholeRound);
}

INSTANTIATE_TEST_SUITE_P(Drivers, ChunkedStore, testing::Values("overlay"),
                         [](const auto& driver) { return std::string(driver.param); });

}  // namespace
