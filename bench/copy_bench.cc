// Copying an image of 1 GB beside what a user would type for the same, in the same run; with the peak memory
// of each of our copies.
//   copy_bench [DIRECTORY]      where to work; default /var/tmp
#include <dirent.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "base/file.h"
#include "base/process.h"
#include "image/copy/copy.h"
#include "image/directory/directory.h"
#include "image/docker/docker.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci.h"
#include "image/oci/layout/layout.h"
#include "tests/support/http_server.h"

namespace {

template <class T>
T check(Result<T> result) {
  if (result) return std::move(result).Take();
  fprintf(stderr, "%s\n", result.error().Message().c_str());
  exit(1);
}

void check(const Status& status) {
  if (status) return;
  fprintf(stderr, "%s\n", status.error().Message().c_str());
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

void copyImage(const ImageReference& to, const ImageReference& from, const std::string& work,
               copy::Options options = {}) {
  AcceptAnything policy;
  SystemContext sys;  // reads none of this machine's own settings
  sys.BlobInfoCacheDir = sys.RegistriesDirPath = sys.SystemRegistriesConfDirPath = work + "/none";
  sys.SystemRegistriesConfPath = work + "/registries.conf";
  sys.AuthFilePath = work + "/auth.json";
  sys.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
  options.SourceCtx = options.DestinationCtx = sys;
  check(copy::Image({}, policy, to, from, options));
}

// A registry on loopback. Returns its address once it answers.
std::string startRegistry(std::unique_ptr<Process>& process, const std::string& work) {
  const std::string host = http::TestServer().Host();
  check(AtomicWriteFile(work + "/registries.conf", "", 0600));
  check(AtomicWriteFile(work + "/registry.yml",
                        fmt::format("version: 0.1\nlog: {{level: error, accesslog: {{disabled: true}}}}\n"
                                    "storage: {{filesystem: {{rootdirectory: {}/registry}}}}\n"
                                    "http: {{addr: {}, secret: x}}\n",
                                    work, host),
                        0600));
  process = std::make_unique<Process>(
      check(Process::Start({.program = "docker-registry",
                            .arguments = {"docker-registry", "serve", work + "/registry.yml"},
                            .death_signal = SIGKILL})));
  shell("curl -s --retry 50 --retry-connrefused --retry-delay 1 http://" + host + "/v2/ >/dev/null");
  return host;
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

  std::unique_ptr<Process> registry;
  const std::string host = startRegistry(registry, work);
  const auto remote = check(docker::NewReference(check(reference::ParseNormalizedNamed(host + "/x:v1"))));
  measure([&] { copyImage(*remote, *image, work, {.PreserveDigests = true}); });
  report("curl, with sha256sum", measure([&] {
           shell("mkdir " + work + "/curl; cd " + work +
                 "/image; for l in $(find . -size +1M -printf '%f '); do (curl -s http://" + host +
                 "/v2/x/blobs/sha256:$l | tee " + work + "/curl/$l | sha256sum >/dev/null; sync " + work +
                 "/curl/$l) & done; wait");
         }),
         work + "/curl");
  report("ferrik, registry to directory",
         measure([&] { copyImage(*check(directory::NewReference(work + "/pulled")), *remote, work); }),
         work + "/pulled");
}
