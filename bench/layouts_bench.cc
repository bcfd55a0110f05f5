// Copying an image of 1 GB from a directory into an OCI layout, every digest checked and every blob safe on
// the disk, beside what a user would type for the same.
//   layouts_bench [DIRECTORY]      where to work; default /var/tmp
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/file.h"
#include "base/task.h"
#include "bench/bench.h"
#include "image/directory/directory.h"
#include "image/oci/layout/layout.h"

namespace {

// Fills an image directory with pseudo-random blobs and times copying them into a new OCI layout,
// one at a time and four at a time, beside cp with checksums. The digests and sizes returned while
// filling the directory form the list by which copy fetches, verifies and stores. Each timed copy
// is deleted before the next, so both rounds write everything anew.
constexpr int kLayers = 8;
constexpr size_t kLayerSize = 128 << 20;

using bench::Check;
using bench::Seconds;
using bench::Shell;

void report(const char* what, const std::function<void()>& work) {
  // Writes still pending from the step before would otherwise compete with the timed work.
  Shell("sync");
  const double seconds = Seconds(work);
  // Eight layers of 134,217,728 bytes are 1,073.7 MB, so a copy that takes 2 s shows 537 MB/s.
  printf("%-32s %6.2f s %7.0f MB/s\n", what, seconds, kLayers * kLayerSize / 1e6 / seconds);
  fflush(stdout);
}

// As the copy engine moves blobs: `parallel` at a time.
void copy(const ImageReference& from, const ImageReference& to, const std::vector<BlobInfo>& blobs,
          size_t parallel) {
  const auto source = Check(from.NewImageSource({}, {}));
  const auto destination = Check(to.NewImageDestination({}, {}));
  std::vector<Task> tasks;
  for (size_t first = 0; first < parallel; ++first) {
    // first is captured by value because the loop goes on changing it. The rest is captured by
    // reference, so every task must be joined before copy returns.
    tasks.emplace_back([&, first]() -> Status {
      // Each task takes every parallel-th blob: with eight blobs and four tasks, task 1 copies
      // blobs 1 and 5. No blob is copied twice, but the source and the destination are shared and
      // must bear concurrent calls.
      for (size_t i = first; i < blobs.size(); i += parallel) {
        auto blob = Check(source->GetBlob({}, blobs[i], SharedNoCache()));
        const auto verified = digest::Verify(std::move(blob.Stream), blobs[i].Digest);
        Check(destination->PutBlobWithOptions({}, *verified, blobs[i], {.Cache = &SharedNoCache()}));
      }
      return {};
    });
  }
  for (Task& task : tasks) Check(task.Join());
}

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  const std::string image = work.Path() + "/image", plain = work.Path() + "/copy";
  const auto from = Check(directory::NewReference(image));
  std::vector<BlobInfo> blobs;
  {
    // The block ends the destination's life and frees the 128 MiB buffer before any timing starts.
    const auto destination = Check(from->NewImageDestination({}, {}));
    std::string data(kLayerSize, '\0');
    for (int layer = 0; layer < kLayers; ++layer) {
      // The state must not be zero, as the shifts and XORs below would keep it zero for good. A
      // different start for each layer also gives each blob a digest of its own.
      uint64_t state = static_cast<uint64_t>(layer) + 1;
      for (size_t i = 0; i < data.size(); i += 8) {
        state ^= state << 13, state ^= state >> 7, state ^= state << 17;
        // Eight bytes replace eight, so the size stays fixed; it is a multiple of eight, so the
        // last write ends exactly at the end.
        data.replace(i, 8, reinterpret_cast<const char*>(&state), 8);
      }
      StringReader stream(data);
      const auto put = Check(destination->PutBlobWithOptions({}, stream, {}, {.Cache = &SharedNoCache()}));
      blobs.push_back({.Digest = put.Digest, .Size = put.Size});
    }
  }
  for (int round = 0; round < 2; ++round) {
    report("cp -r; sha256sum",
           [&] { Shell("cp -r " + image + " " + plain + "; sha256sum " + plain + "/* >/dev/null"); });
    Shell("rm -r " + plain);
    report("cp -r; sync; sha256sum",
           [&] { Shell("cp -r " + image + " " + plain + "; sync; sha256sum " + plain + "/* >/dev/null"); });
    Shell("rm -r " + plain);
    for (const size_t parallel : {1, 4}) {
      const std::string layout = work.Path() + "/layout";
      const auto to = Check(oci::layout::NewReference(layout, ""));
      report(parallel == 1 ? "dir to oci, one blob at a time" : "dir to oci, four at a time",
             [&] { copy(*from, *to, blobs, parallel); });
      Shell("rm -r " + layout);
    }
  }
}
