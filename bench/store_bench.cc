// The local store through its entry, beside what a user would type instead. Run it as root for the overlay
// driver, which mounts in a namespace of this program's own; an ordinary user gets vfs.
//
//   store_bench [DIRECTORY]
#include <sched.h>
#include <sys/mount.h>

#include "base/reexec.h"
#include "bench/bench.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/register/register.h"
#include "storage/store/store.h"

namespace {

using bench::Check;
using bench::Command;
using bench::Compare;

// Times the store against shell tools: finding one image among many records, then the life of one
// large layer. writeRecords fills the record files with ids from idOf, which hashes a kind and a
// number so that the same pair gives the same id, and manyRecords opens what it wrote. In
// oneLargeLayer the order is fixed: Diff, Check and DeleteImage work on what PutLayer stored, and
// the tar and rm beside them on the `copy` that the first tar filled. main tries for a private
// mount namespace first, as that decides the driver.
std::string idOf(std::string_view kind, int number) {
  return std::string(digest::FromBytes(fmt::format("{} {}", kind, number)).Encoded());
}

// Every measurement is a process of its own, and so opens the store itself.
std::shared_ptr<storage::Store> open(const std::string& root, const std::string& driver) {
  return Check(storage::GetStore({.RunRoot = root + "-run", .GraphRoot = root, .GraphDriverName = driver}));
}

void oneLargeLayer(const std::string& driver) {
  // find rounds sizes up to whole KiB, so -40k lets through files of up to 39 KiB. Sorting in the
  // C locale makes the cut at 60,000 independent of the user's language. --verbatim-files-from
  // keeps a name that starts with a dash from being read as an option.
  bench::Shell(
      "mkdir tree copy; find /usr -type f -readable -size -40k -printf '%P\\n' | LC_ALL=C sort | sed -n "
      "1,60000p | tar -c -C /usr --verbatim-files-from -T - | tar -x -C tree; tar -c -C tree . > layer.tar; "
      "echo $(find tree -type f | wc -l) files, $(du -h layer.tar); sha256sum layer.tar > sum");
  storage::LayerOptions known;  // as after a download
  // sha256sum prints 64 hex digits, two spaces and the file name; only the digits are kept.
  known.OriginalDigest = digest::FromEncoded(digest::kSha256, Check(ReadFile("sum", 100)).substr(0, 64));
  // layer.tar is not compressed, so both digests are the same.
  known.UncompressedDigest = known.OriginalDigest;

  const auto put = [&] {
    const auto store = open("large", driver);
    const auto stream = Check(OpenFile("layer.tar"));
    Check(store->PutLayer("layer", "", {}, "", false, known, stream.get()));
    // The image is there for the DeleteImage step, which names it and not the layer.
    Check(store->CreateImage("image", {}, "layer", ""));
  };
  Compare("PutLayer", put, "tar -xpf", Command("tar -C copy -xpf layer.tar"));

  const auto diff = [&] {
    // The pointer to the store is dropped at the end of this statement, so the stream has to work
    // without the caller holding it.
    const auto stream = Check(open("large", driver)->Diff("", "layer"));
    Check(Copy(*Check(CreateFile("ours.tar")), *stream));
  };
  Compare("Diff", diff, "tar -cf", Command("tar -C copy -cf theirs.tar ."));

  const auto check = [&] {
    // The inner Check is the store's and the outer one unwraps its result. A damaged layer ends
    // the run, as its time would mean nothing.
    if (!Check(open("large", driver)->Check()).Layers.empty())
      bench::Fail("the layer is reported as damaged");
  };
  Compare("Check", check, "tar -c | sha256sum", Command("tar -c -C copy . | sha256sum > /dev/null"));

  const auto remove = [&] { Check(open("large", driver)->DeleteImage("image", true)); };
  Compare("DeleteImage", remove, "rm -rf", Command("rm -rf copy"));
  // Outside the timing, and while the work directory still exists.
  Check(open("large", driver)->Shutdown(false));
}

// 2,000 images of five layers each, as records only.
void writeRecords() {
  std::vector<storage::Layer> layers;
  std::vector<storage::Image> images;
  // Every fifth layer starts a new chain without a parent, and the last of each five becomes the
  // top of an image. Layers 5 to 9 thus make image 1, which is named before it joins the list.
  for (int i = 0; i < 10'000; ++i) {
    layers.push_back({.ID = idOf("layer", i),
                      .Parent = i % 5 ? layers.back().ID : "",
                      .Created = Time::Now(),
                      .CompressedDigest = digest::FromBytes(idOf("blob", i)),
                      .CompressedSize = 1 << 20,
                      .UncompressedDigest = digest::FromBytes(idOf("tar", i)),
                      .UncompressedSize = 3 << 20,
                      .UIDs = {0},
                      .GIDs = {0, 42}});
    if (i % 5 != 4) continue;
    storage::Image image{.ID = idOf("image", i),
                         .Names = {fmt::format("example.com/image:{}", images.size())},
                         .TopLayer = layers.back().ID,
                         .Created = Time::Now()};
    const digest::Digest manifest = digest::FromBytes(image.ID);
    // Only the records of these three items are made, with one size and digest for all; no data is
    // written for them.
    for (const std::string& key :
         {"sha256:" + image.ID, "manifest-" + manifest.String(), std::string("manifest")}) {
      image.BigDataNames.push_back(key);
      image.BigDataSizes[key] = 1000;
      image.BigDataDigests[key] = manifest;
    }
    images.push_back(std::move(image));
  }
  // The directories must exist before the files are written, and their vfs- prefix goes with the
  // driver that manyRecords names.
  bench::Shell("mkdir -p many/vfs-layers many/vfs-images");
  Check(AtomicWriteFile("many/vfs-layers/layers.json", json::Encode(layers), 0600));
  Check(AtomicWriteFile("many/vfs-images/images.json", json::Encode(images), 0600));
}

void manyRecords() {
  bench::Measure(writeRecords);  // in a child, so that its memory is not counted later
  const auto find = [] {
    const auto store = open("many", "vfs");
    // Goes through both files: the image by its name, then its top layer by id. Image 1234 ends at
    // layer 1234 * 5 + 4 = 6174.
    Check(store->Layer(Check(store->Image("example.com/image:1234")).TopLayer));
  };
  Compare("open, find among 12,000 records", find, "jq length",
          Command("jq length many/vfs-layers/layers.json many/vfs-images/images.json > /dev/null"));
}

}  // namespace

int main(int argc, char** argv) {
  storage::chrootarchive::RegisterEntries();
  storage::drivers::RegisterAll();
  if (reexec::Init(argc, argv)) return 0;
  std::signal(SIGPIPE, SIG_IGN);

  // Making every mount private keeps the overlay mounts from spreading to the rest of the system.
  // If either call fails, vfs is used, which needs no mounts.
  const bool may_mount = unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_PRIVATE | MS_REC, nullptr) == 0;
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  if (chdir(work.Path().c_str()) != 0) bench::Fail("cannot enter " + work.Path());
  manyRecords();
  oneLargeLayer(may_mount ? "overlay" : "vfs");
}
