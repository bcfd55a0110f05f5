// The layer store on the real drivers, with the helper processes that they start.
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/syscall.h>

#include <atomic>
#include <csignal>
#include <random>

#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/driver_testing.h"
#include "storage/drivers/overlay/overlay.h"
#include "storage/drivers/vfs/vfs.h"
#include "storage/isolation_testing.h"
#include "storage/layers/layers_testing.h"
#include "storage/mount/mount.h"
#include "storage/reexec_testing.h"
#include "tests/support/scratch.h"

namespace storage::layers {
namespace {

using archive::Archive;
using drivers::Must;

std::shared_ptr<LayerStore> OpenOnVfs(const std::string& root) {
  return OpenLayers(root, Must(drivers::vfs::Init(root + "/vfs", {})));
}

std::shared_ptr<LayerStore> OpenOnOverlay(const std::string& root) {
  Must(MkdirAll(root, 0755));
  return OpenLayers(root, Must(drivers::overlay::Init(root + "/overlay", {.RunRoot = root + "/run"})));
}

// In memory, where the kernel's overlay works whatever the machine's disk is.
struct Disk : Scratch {
  Disk() { Must(mount::mount("tmpfs", Path(), "tmpfs", 0, "mode=755")); }
  // The shell stands in the very directory that it unmounts, so a plain umount would find it busy.
  // The lazy one detaches the tree at once, together with mounts that are still below it.
  ~Disk() { Run("umount -l \"$PWD\""); }
};

std::map<std::string, std::string> Archives(const Scratch& scratch) {
  // The tree has a hard link, a symlink to nowhere, a fifo, an empty file, a name of 150
  // characters, which is longer than the 100 bytes of a tar header's name field, and a name with a
  // byte that is not UTF-8. The split makes 700 small files, as 70000 lines go into pieces of 100.
  scratch.Run(
      R"(mkdir -p t/d t/many; cd t; seq 200000 >d/large; ln d/large d/hard; ln -s /nowhere d/soft; mkfifo d/fifo
                 : >d/empty; echo long >d/$(printf 'n%.0s' {1..150}); echo latin >$'d/\344<&'
                 seq 70000 | split -l 100 -a 3 - many/)");
  // The last archive is cut to 1024 bytes: 512 for the header and 512 for the block that its
  // single byte of content is padded to. What would mark the end of the archive is gone. The one
  // with trailing bytes has output of seq after its end, which has to come back as well.
  return {
      {"pax", scratch.Run("tar -c --format=pax -C t .")},
      {"gnu", scratch.Run("tar -c --format=gnu -C t d many")},
      {"whiteouts", Archive({{".wh.file"}, {"dir/"}, {"dir/.wh..wh..opq"}, {"dir/new", "new"}})},
      {"whiteouts with content", Archive({{".wh.file", "why"},
                                          {".wh..wh.plnk/"},
                                          {".wh..wh.plnk/1.2", std::string(1100'000, 'p')},
                                          {"behind", "x"}})},
      {"unclean names", Archive({{"nowhere/../f", "x"}})},
      {"trailing bytes", Archive({{"/absolute", "x"}}) + scratch.Run("seq 200000")},
      {"no end blocks", Archive({{"f", "x"}}).substr(0, 1024)},
  };
}

struct Stream {
  // The tar holds the plain bytes that must come back, and the blob is the same tar as it is put
  // into the store.
  std::string name, tar, blob;
  codec::Format format;
};

std::vector<Stream> Streams(const Scratch& scratch) {
  // With cat the blob equals the tar. Seven archives and five compressors make 35 streams for each
  // store.
  const std::pair<const char*, codec::Format> compressors[] = {{"cat", codec::Format::kNone},
                                                               {"gzip -1", codec::Format::kGzip},
                                                               {"zstd", codec::Format::kZstd},
                                                               {"xz -0", codec::Format::kXz},
                                                               {"bzip2 -1", codec::Format::kBzip2}};
  std::vector<Stream> streams;
  for (const auto& [name, tar] : Archives(scratch)) {
    for (const auto& [compressor, format] : compressors) {
      streams.push_back({name + " | " + compressor, tar, scratch.Run(compressor, tar), format});
    }
  }
  return streams;
}

TEST(LayersOnDrivers, AStreamComesBackByteForByte) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const std::vector<Stream> streams = Streams(disk);
  for (const auto& store : {OpenOnVfs(disk.Path("v")), OpenOnOverlay(disk.Path("o"))}) {
    const records::Guard writing = Must(store->startWriting());
    // The whiteouts need something to act on: ".wh.file" deletes this "file", and the opaque mark
    // in "dir" hides "dir/old".
    const Layer base = Must(Put(*store, {}, Archive({{"file", "old"}, {"dir/"}, {"dir/old", "old"}})));
    for (const auto& [name, tar, blob, format] : streams) {
      SCOPED_TRACE(name);
      const Layer layer = Must(Put(*store, {.Parent = &base}, blob));
      // Put is not told the format, so the store must have found it from the bytes of the blob.
      EXPECT_EQ(layer.CompressionType, format);
      EXPECT_EQ(layer.CompressedDigest, digest::FromBytes(blob));
      EXPECT_EQ(layer.CompressedSize, std::ssize(blob));
      EXPECT_EQ(layer.UncompressedDigest, digest::FromBytes(tar));
      EXPECT_EQ(layer.UncompressedSize, std::ssize(tar));
      // The comparison is made outside the macro, so a failure does not print both archives.
      EXPECT_TRUE(Must(DiffOf(*store, layer.ID)) == tar);
      // Each stream is put on the base alone, and the ID, the files and the record of the one
      // before are gone by then.
      Must(store->Delete(layer.ID));
    }
  }
}

TEST(LayersOnDrivers, ALayerThatCouldNotComeBackIsRefused) {
  ISOLATE(Isolation::kRoot);
  // One character is put in front at a time, and "d/" whenever the length is a multiple of 100.
  // Every part of the path so stays at 100 characters or fewer, and the whole ends at exactly
  // PATH_MAX - 1, which leaves room for the closing null. One more character makes the next case.
  std::string longest = "f";  // that can be opened
  while (longest.size() < PATH_MAX - 1) longest.insert(0, longest.size() % 100 ? "d" : "d/");
  // The last field names the drivers that must refuse the archive. It is empty when both must take
  // it.
  const struct {
    const char* what;
    std::vector<archive::Member> members;
    const char* refused_on;
  } cases[] = {
      {"a long path", {{longest, "1"}}, ""},
      {"one that is too long", {{longest + "f", "1"}}, "vfs overlay"},
      {"two spellings", {{"f", "1"}, {"/f", "2"}}, "vfs overlay"},
      {"with one content", {{"f", "1"}, {"/f", "1"}}, ""},
      {"a file over its directory", {{"d/"}, {"d/f", "1"}, {"/d"}}, "vfs overlay"},
      {"over one that is not listed", {{"d/f", "1"}, {"d"}}, "vfs overlay"},
      {"content for the root", {{".", "1"}}, "vfs overlay"},
      {"through a link", {{"d/"}, {"l -> d"}, {"d/f", "1"}, {"l/g", "2"}}, ""},
      {"onto its own file", {{"d/"}, {"l -> d"}, {"d/f", "1"}, {"l/f", "2"}}, "vfs overlay"},
      {"through a lower link", {{"usr/"}, {"usr/f", "1"}, {"lib/g", "2"}}, ""},
      {"onto its own file", {{"usr/"}, {"usr/f", "1"}, {"lib/f", "2"}}, "vfs"},
      {"that is then replaced", {{"lib/f", "1"}, {"lib/"}}, "vfs"},
      {"or deleted", {{"lib/f", "1"}, {".wh.lib"}}, "vfs"},
      // "app" leads to "s/e" until "var" is a directory, then to "e". Both contents have one checksum.
      {"to a forgery", {{"app/run", "honest run"}, {"var/"}}, "vfs"},
  };
  const Disk disk;
  for (const auto& [driver, store] :
       {std::pair("vfs", OpenOnVfs(disk.Path("v"))), {"overlay", OpenOnOverlay(disk.Path("o"))}}) {
    const records::Guard writing = Must(store->startWriting());
    // These links serve the cases from "through a lower link" on. As "lib" leads to "usr", "lib/f"
    // and "usr/f" are one file on vfs. "var" leads to "s/t", so "var/.." is "s" and "app" means
    // "s/e". Once "var" is a directory at the root, "var/.." is the root and "app" means "e",
    // where another "run" is waiting.
    const Layer base = Must(Put(*store, {},
                                Archive({{"usr/"},
                                         {"lib -> usr"},
                                         {"s/t/"},
                                         {"s/e/"},
                                         {"var -> s/t"},
                                         {"app -> var/../e"},
                                         {"e/run", "ionest \xc2tn"}})));
    for (const auto& [what, members, refused_on] : cases) {
      SCOPED_TRACE(fmt::format("{}: {}", driver, what));
      const Result<Layer> layer = Put(*store, {.Parent = &base}, Archive(members));
      // Both sides are truth values: refused, and expected to be refused. The empty string
      // contains neither driver name, so there the layer must be accepted.
      EXPECT_EQ(!layer, std::string_view(refused_on).find(driver) != std::string_view::npos);
      if (layer) {
        // A failed Diff becomes an empty string, which equals none of the archives, so it fails
        // the check instead of ending the test.
        EXPECT_TRUE(DiffOf(*store, layer->ID).value_or("") == Archive(members));
        Must(store->Delete(layer->ID));
      }
      // The base is the one layer left after every case, so a refused layer must have left no
      // record behind.
      EXPECT_EQ(store->Layers().size(), 1u);
    }
  }
}

TEST(LayersOnDrivers, MountsAreSharedAndEndWithTheLayer) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto store = OpenOnOverlay(disk.Path("o"));
  const records::Guard writing = Must(store->startWriting());
  const Layer base = Must(Put(*store, {}, Archive({{"f", "below"}})));
  Must(store->create({.Parent = &base, .Names = {"top"}, .Writeable = true}));

  const std::string merged = Must(store->Mount("top", {}));
  // The second mount gives the same path and raises the count to two. The first unmount answers
  // true, for still mounted, and the file can be read. The second answers false, and the file is
  // gone. It also shows that a mount point is accepted in place of a name.
  EXPECT_EQ(Must(store->Mount("top", {})), merged);
  EXPECT_TRUE(Must(store->unmount("top", false, false)));
  EXPECT_EQ(Must(ReadFile(merged + "/f", 100)), "below");
  EXPECT_FALSE(Must(store->unmount(merged, false, false)));
  EXPECT_FALSE(Exists(merged + "/f"));

  // A mount that is counted and gone is made again.
  Must(store->Mount("top", {}));
  // The mount is taken away without the store, whose count still says that it is there.
  Must(mount::Unmount(merged));
  Must(store->Mount("top", {}));
  EXPECT_EQ(Must(ReadFile(merged + "/f", 100)), "below");
  // The layer is still mounted and counted here, so Delete has to undo the mounts by itself.
  Must(store->Delete("top"));
  // With no match grep prints 0 but exits with 1, which "|| true" hides from Run.
  EXPECT_EQ(disk.Run("grep -c merged /proc/self/mountinfo || true"), "0\n");
}

// ---- Killed processes ----

std::string ManyFiles() {
  std::vector<archive::Member> members;
  // The content adds up to 2'000'000 bytes. It must be the same on each call, as the writer and
  // the test build it in separate processes and ReadAll compares the results.
  for (int i = 0; i < 200; ++i) members.push_back({std::to_string(i), std::string(10000, 'x')});
  return Archive(members);
}

// Says that it runs, then creates and deletes for ever.
const bool churning = AddTestEntry("test-layer-churn", [](int, char** argv) {
  const auto store = OpenOnVfs(argv[1]);
  const std::string tar = ManyFiles();
  // The byte goes out once the store is open, so the test does not kill the writer before its loop
  // can begin.
  Must(WriteAll(STDOUT_FILENO, "!"));
  while (true) {
    // The guard lasts for one round. Between rounds the lock is free and a reader can get in.
    const records::Guard writing = Must(store->startWriting());
    Must(Put(*store, {}, tar));
    // One layer is left at the end of a round, so after the first a reader has something to check.
    if (store->Layers().size() > 1) Must(store->Delete(store->Layers().front().ID));
  }
});

// Every layer that a reader is shown is whole.
Status ReadAll(LayerStore& store, const std::string& tar) {
  const auto reading = store.startReading();
  // The helper of a killed process ends a moment after the lock is free, and may have written one more file.
  if (!reading) return reading.error().Errno() == ENOTEMPTY ? Status() : reading.error();
  for (const Layer& layer : store.Layers()) {
    // A layer passes if it has no incomplete mark and its stream equals the archive byte for byte.
    if (IsIncomplete(layer) || TRY(DiffOf(store, layer.ID)) != tar)
      return Errorf("{} is not whole", layer.ID);
  }
  return {};
}

TEST(LayersOnDrivers, AWriterIsKilledAtRandomBesideAReader) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto store = OpenOnVfs(disk.Path());
  const std::string tar = ManyFiles();
  std::random_device random;
  for (int run = 0; run < 25; ++run) {
    DescriptorPipe running = Must(MakeDescriptorPipe());
    ProcessCommand command = reexec::Command({"test-layer-churn", disk.Path()});
    command.out = running.write.Get();
    Process writer = Must(Process::Start(command));
    // The test gives up its own writing end. If the writer dies early, the read below then returns
    // 0 instead of waiting for ever.
    running.write = Fd();
    char word;
    ASSERT_EQ(read(running.read.Get(), &word, 1), 1);

    std::atomic<bool> killed = false;
    // The reader shares the store object with this thread, which leaves the store alone until
    // Join.
    Task reader([&]() -> Status {
      while (!killed) TRY(ReadAll(*store, tar));
      return {};
    });
    // The wait is between 0 and 79'999 microseconds, so that the kill falls on different steps of
    // creating and deleting.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 80'000));
    // The writer loops without end, so if it has ended, one of its calls failed.
    EXPECT_FALSE(writer.Ended());
    writer.Kill();
    // The flag is set after the kill, so the reader can still be at work when the writer dies.
    killed = true;
    Must(reader.Join());
    // This reading begins after the writer's death, so at least one check meets what it left
    // behind.
    Must(ReadAll(*store, tar));
  }

  const records::Guard reading = Must(store->startReading());
  // The output ends in a line break, so Split gives an empty last piece, which the set has to
  // contain.
  std::set<std::string> expected{""};
  for (const Layer& layer : store->Layers()) expected.insert({layer.ID, layer.ID + ".tar-split.gz"});
  // The driver's directories and the tar-split files must match the records exactly. The grep also
  // catches the unfinished files of a killed writer, whose names are not expected. The mkdir
  // serves the case where no layer directory was ever made.
  const auto found =
      Split(disk.Run("mkdir -p vfs/dir; ls -A vfs/dir; ls -A layers | grep tar-split || true"), "\n");
  EXPECT_THAT(found, testing::UnorderedElementsAreArray(expected));
}

// When the helper wants its input: stops it, so that it cannot end by itself, names it, and is killed.
const bool orphaning = AddTestEntry("test-orphan-helper", [](int, char** argv) {
  struct : Reader {
    Result<size_t> Read(std::span<char>) override {
      // The kernel lists here the children of one thread. With the process ID as thread ID that is
      // the main thread, so the helper must have been started from it.
      const std::string child = Must(ReadFile(fmt::format("/proc/self/task/{}/children", getpid()), 100));
      kill(std::stoi(child), SIGSTOP);
      Must(WriteAll(STDOUT_FILENO, child));
      // The signal ends the process inside this call. The return satisfies the type.
      return raise(SIGKILL);
    }
  } stream;
  (void)chrootarchive::ApplyUncompressedLayer({}, argv[1], stream, {});
});

TEST(LayersOnDrivers, AHelperEndsWithItsParent) {
  if (geteuid() != 0) GTEST_SKIP() << "changing the root needs root";
  const Scratch scratch;
  const pid_t id =
      std::stoi(Must(RunProcess({}, reexec::Command({"test-orphan-helper", scratch.Path()}))).out);
  // The descriptor stands for this very process, even if its number is given to another one later.
  const Fd helper(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
  // ESRCH means that the helper has already ended and been collected, which is what the test
  // wants.
  if (!helper && errno == ESRCH) return;
  pollfd ended{helper.Get(), POLLIN, 0};
  // A process descriptor becomes readable when its process ends. The helper is stopped and cannot
  // end by itself, but SIGKILL also works on a stopped process. The wait is at most 60 seconds.
  EXPECT_EQ(poll(&ended, 1, 60'000), 1);
  // A helper that outlived the wait is removed here. If it has ended, the call fails and nothing
  // depends on that.
  syscall(SYS_pidfd_send_signal, helper.Get(), SIGKILL, nullptr, 0);
}

}  // namespace
}  // namespace storage::layers
