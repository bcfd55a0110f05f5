// Copying an image of 1 GB from a directory into an OCI layout, every digest checked and every blob safe on
// the disk, beside what a user would type for the same.
//   layouts_bench [DIRECTORY]      where to work; default /var/tmp
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/file.h"
#include "base/task.h"
#include "image/directory/directory.h"
#include "image/oci/layout/layout.h"

namespace {

constexpr int kLayers = 8;
constexpr size_t kLayerSize = 128 << 20;

template <class T>
T check(Result<T> result) {
  if (result) return std::move(result).Take();
  fprintf(stderr, "%s\n", result.error().Message().c_str());
  exit(1);
}

void shell(const std::string& command) {
  if (system(command.c_str()) != 0) exit(1);
}

void report(const char* what, const std::function<void()>& work) {
  shell("sync");
  const auto begin = std::chrono::steady_clock::now();
  work();
  const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
  printf("%-32s %6.2f s %7.0f MB/s\n", what, seconds, kLayers * kLayerSize / 1e6 / seconds);
  fflush(stdout);
}

// As the copy engine moves blobs: `parallel` at a time.
void copy(const ImageReference& from, const ImageReference& to, const std::vector<BlobInfo>& blobs,
          size_t parallel) {
  const auto source = check(from.NewImageSource({}, {}));
  const auto destination = check(to.NewImageDestination({}, {}));
  std::vector<Task> tasks;
  for (size_t first = 0; first < parallel; ++first) {
    tasks.emplace_back([&, first]() -> Status {
      for (size_t i = first; i < blobs.size(); i += parallel) {
        auto blob = check(source->GetBlob({}, blobs[i], SharedNoCache()));
        const auto verified = digest::Verify(std::move(blob.Stream), blobs[i].Digest);
        check(destination->PutBlobWithOptions({}, *verified, blobs[i], {.Cache = &SharedNoCache()}));
      }
      return {};
    });
  }
}

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work =
      check(TemporaryDirectory::New(argc > 1 ? argv[1] : "/var/tmp", "layouts-bench"));
  const std::string image = work.Path() + "/image", plain = work.Path() + "/copy";
  const auto from = check(directory::NewReference(image));
  std::vector<BlobInfo> blobs;
  {
    const auto destination = check(from->NewImageDestination({}, {}));
    std::string data(kLayerSize, '\0');
    for (int layer = 0; layer < kLayers; ++layer) {
      uint64_t state = static_cast<uint64_t>(layer) + 1;
      for (size_t i = 0; i < data.size(); i += 8) {
        state ^= state << 13, state ^= state >> 7, state ^= state << 17;
        data.replace(i, 8, reinterpret_cast<const char*>(&state), 8);
      }
      StringReader stream(data);
      const auto put = check(destination->PutBlobWithOptions({}, stream, {}, {.Cache = &SharedNoCache()}));
      blobs.push_back({.Digest = put.Digest, .Size = put.Size});
    }
  }
  for (int round = 0; round < 2; ++round) {
    report("cp -r; sha256sum",
           [&] { shell("cp -r " + image + " " + plain + "; sha256sum " + plain + "/* >/dev/null"); });
    shell("rm -r " + plain);
    report("cp -r; sync; sha256sum",
           [&] { shell("cp -r " + image + " " + plain + "; sync; sha256sum " + plain + "/* >/dev/null"); });
    shell("rm -r " + plain);
    for (const size_t parallel : {1, 4}) {
      const std::string layout = work.Path() + "/layout";
      const auto to = check(oci::layout::NewReference(layout, ""));
      report(parallel == 1 ? "dir to oci, one blob at a time" : "dir to oci, four at a time",
             [&] { copy(*from, *to, blobs, parallel); });
      shell("rm -r " + layout);
    }
  }
}
