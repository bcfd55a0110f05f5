// Copying an image of 1 GB beside what a user would type for the same, in the same run; with the peak memory
// of each of our copies.
//   copy_bench [DIRECTORY]      where to work; default /var/tmp
#include <dirent.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "base/file.h"
#include "base/process.h"
#include "image/copy/copy.h"
#include "image/directory/directory.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci.h"
#include "image/oci/layout/layout.h"

namespace {

template <class T>
T check(Result<T> result) {
  if (result) return std::move(result).Take();
  fprintf(stderr, "%s\n", result.error().Message().c_str());
  exit(1);
}

void shell(const std::string& command) {
  if (system(command.c_str()) != 0) exit(1);
}

class AcceptAnything : public signature::PolicyContext {
 public:
  Status IsRunningImageAllowed(const Context&, UnparsedImage&) override { return {}; }
};

struct Measured {
  double seconds;
  long peak;  // KiB
};
// In a process of its own, because only that has a peak of its own.
Measured measure(const std::function<void()>& work) {
  shell("sync");
  const auto begin = std::chrono::steady_clock::now();
  const pid_t child = fork();
  if (child == 0) {
    work();
    _exit(0);
  }
  int status;
  rusage usage;
  wait4(child, &status, 0, &usage);
  if (status != 0) exit(1);
  return {std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count(), usage.ru_maxrss};
}

void copyImage(const ImageReference& to, const ImageReference& from, const std::string& work) {
  AcceptAnything policy;
  copy::Options options;
  options.DestinationCtx.BlobInfoCacheDir = work;
  check(copy::Image({}, policy, to, from, options));
}

int64_t sizeOf(const std::string& directory) {
  int64_t size = 0;
  for (const DirectoryEntry& entry : check(ReadDirectory(directory))) {
    if (entry.type == DT_REG) size += check(check(OpenFile(directory + "/" + entry.name))->Size());
  }
  return size;
}

// Four layers of programs and libraries, as they are in images, uncompressed.
int64_t makeImage(const ImageReference& reference, const std::string& work) {
  shell("mkdir " + work +
        "/layers; cd /usr; find lib bin share -type f | grep -v '\\.a$' | tar cf - -T - 2>/dev/null | "
        "head -c 1000000000 | split -b 250000000 - " +
        work + "/layers/");
  const auto destination = check(reference.NewImageDestination({}, {}));
  const auto put = [&](Reader& stream, const char* type) {
    const auto blob = check(destination->PutBlobWithOptions({}, stream, {}, {.Cache = &SharedNoCache()}));
    return manifest::Descriptor{.MediaType = type, .Digest = blob.Digest, .Size = blob.Size};
  };
  std::vector<manifest::Descriptor> layers;
  for (const DirectoryEntry& entry : check(ReadDirectory(work + "/layers"))) {
    layers.push_back(put(*check(OpenFile(work + "/layers/" + entry.name)), manifest::kOciLayerType));
  }
  StringReader config(R"({"architecture":"amd64","os":"linux"})");
  const auto manifest = manifest::OCI1FromComponents(put(config, manifest::kOciConfigType), layers);
  check(destination->PutManifest({}, check(manifest.Serialize()), {}));
  check(destination->Close());
  return sizeOf(work + "/layers");
}

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory directory =
      check(TemporaryDirectory::New(argc > 1 ? argv[1] : "/var/tmp", "copy-bench"));
  const std::string& work = directory.Path();
  const auto image = check(directory::NewReference(work + "/image"));
  const auto size = static_cast<double>(makeImage(*image, work));
  const auto report = [&](const char* what, const Measured& m, const std::string& result) {
    const auto stored = static_cast<double>(sizeOf(result));
    printf("%-44s %6.2f s %6.0f MB/s  ratio %.3f  peak %4ld MB\n", what, m.seconds, size / 1e6 / m.seconds,
           size / stored, m.peak / 1000);
    fflush(stdout);
  };
  printf("%.0f MB in 4 layers\n", size / 1e6);

  const std::string packed = work + "/packed";
  report("pigz, one layer after the other", measure([&] {
           shell("mkdir " + packed + "; cd " + work + "/layers; for l in *; do pigz <$l >" + packed +
                 "/$l; sync " + packed + "/$l; done");
         }),
         packed);
  report("ferrik, uncompressed directory to OCI layout",
         measure([&] { copyImage(*check(oci::layout::NewReference(work + "/layout", "x")), *image, work); }),
         work + "/layout/blobs/sha256");
  report("cp, with sha256sum", measure([&] {
           shell("mkdir " + work + "/cp; cd " + work + "/layers; for l in *; do (tee " + work +
                 "/cp/$l <$l | sha256sum >/dev/null; sync " + work + "/cp/$l) & done; wait");
         }),
         work + "/cp");
  report("ferrik, directory to directory",
         measure([&] { copyImage(*check(directory::NewReference(work + "/copy")), *image, work); }),
         work + "/copy");
}
