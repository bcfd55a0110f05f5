// Pulling and pushing an image of six layers (1 GB) from and to a registry on loopback, beside what one would
// type instead: six curl processes at once, with sha256sum. Both sides check every digest.
//   registry_bench
#include <sys/resource.h>

#include <csignal>
#include <cstdio>
#include <functional>

#include "base/file.h"
#include "base/task.h"
#include "bench/bench.h"
#include "image/docker/docker.h"
#include "image/types/blobinfocache.h"

namespace {

// Times the docker transport against curl, pushing and pulling the same layers with one task or
// one background process per layer. main writes and hashes the layer files, pushes them to the
// repository `bench`, and has curl push them to `curl`. Both pulls then read from `bench`, so the
// first push has to come before them. The digests in `layers` tie the steps together: they name
// the blobs in both directions.
constexpr int kLayers = 6;
// The manifest in main repeats this size as text, so the two must change together.
constexpr int64_t kLayerSize = 170'000'000;

using bench::Check;
using bench::Seconds;
using bench::Shell;

// The tasks share `work` by reference, which holds because all are joined before this returns; `i`
// is copied, as the loop changes it.
void eachLayer(const std::function<Status(int)>& work) {
  std::vector<Task> tasks;
  for (int i = 0; i < kLayers; ++i) tasks.emplace_back([&work, i] { return work(i); });
  for (Task& task : tasks) Check(task.Join());
}

}  // namespace

int main() {
  signal(SIGPIPE, SIG_IGN);
  const auto directory = TemporaryDirectory::New("/dev/shm", "registry-bench-").value();
  const std::string& root = directory.Path();
  const bench::Registry registry(root);
  const std::string& host = registry.Host();

  std::vector<BlobInfo> layers;
  for (int i = 0; i < kLayers; ++i) {
    const std::string file = fmt::format("{}/layer{}", root, i);
    // Encrypting zeros gives data that does not compress and is the same on each run. The key is i
    // + 1 in 32 hex digits, so no two layers are alike.
    Shell(fmt::format(
        "openssl enc -aes-128-ctr -K {:032x} -iv 0 -nopad -in /dev/zero 2> /dev/null | head -c {} > {}",
        i + 1, kLayerSize, file));
    digest::Hasher hasher;
    // TRY returns a Status on failure, which main cannot do, so the hashing sits in a lambda that
    // is called at once.
    Check([&]() -> Status {
      auto reader = TRY(OpenFile(file));
      std::string buffer(1 << 20, '\0');
      while (const size_t n = TRY(reader->Read(buffer))) hasher.Update({buffer.data(), n});
      return {};
    }());
    layers.push_back({.Digest = hasher.Sum(), .Size = kLayerSize});
  }

  SystemContext sys;
  sys.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
  sys.DockerAuthConfig.emplace();
  const auto reference = docker::Transport().ParseReference("//" + host + "/bench:v").value();

  // The registry writes each upload to /dev/shm; the second time it has everything already, so each run has
  // its own repository.
  const double push = Seconds([&] {
    // One destination serves all the tasks at once.
    const auto destination = reference->NewImageDestination({}, sys).value();
    eachLayer([&](int i) -> Status {
      auto stream = TRY(OpenFile(fmt::format("{}/layer{}", root, i)));
      TRY(destination->PutBlobWithOptions({}, *stream, layers[i], {.Cache = &SharedNoCache()}));
      return {};
    });
    // Layer 0 serves as the config and no layers are listed; the pulls take their digests from
    // `layers`, not from this manifest.
    Check(destination->PutManifest(
        {},
        R"({"schemaVersion":2,"mediaType":"application/vnd.oci.image.manifest.v1+json","config":{"mediaType":"application/vnd.oci.image.config.v1+json","digest":")" +
            layers[0].Digest.String() + R"(","size":170000000},"layers":[]})",
        {}));
  });
  const double curl_push = Seconds([&] {
    std::string all;
    for (int i = 0; i < kLayers; ++i) {
      // The POST opens an upload, and its Location header, freed of the carriage return, is where
      // the file goes. The digest is added with &, so that address must already have a query. The
      // empty Expect header keeps curl from waiting for a 100 Continue.
      all += fmt::format(
          "( l=$(curl -s -i -X POST http://{0}/v2/curl/blobs/uploads/ | tr -d \"\\r\" | sed -n "
          "\"s/^Location: //p\");"
          " curl -s -H Expect: -T {1}/layer{2} \"$l&digest={3}\" ) & ",
          host, root, i, layers[i].Digest);
    }
    // Without the wait the shell would return, and the clock stop, while uploads still run.
    Shell(all + "wait");
  });

  const double pull = Seconds([&] {
    const auto source = reference->NewImageSource({}, sys).value();
    eachLayer([&](int i) -> Status {
      BlobStream blob = TRY(source->GetBlob({}, layers[i], SharedNoCache()));
      // The digest is checked as Copy reads through this stream, so one pass both writes and
      // verifies.
      const auto verified = digest::Verify(std::move(blob.Stream), layers[i].Digest);
      const auto file = TRY(CreateFile(fmt::format("{}/pulled{}", root, i)));
      TRY(Copy(*file, *verified));
      return file->Close();
    });
  });
  // ru_maxrss is a peak in KiB, so it covers the push and the pull above; RUSAGE_SELF leaves the
  // curl processes out.
  struct rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const double curl_pull = Seconds([&] {
    std::string all;
    for (int i = 0; i < kLayers; ++i)
      all += fmt::format("curl -s http://{}/v2/bench/blobs/{} | tee {}/curled{} | sha256sum & ", host,
                         layers[i].Digest, root, i);
    Shell("( " + all + "wait ) > /dev/null");
  });
  printf("%-6s %8s %8s   seconds\n", "", "ferrik", "curl");
  printf("%-6s %8.2f %8.2f\n%-6s %8.2f %8.2f\n", "push", push, curl_push, "pull", pull, curl_pull);
  printf("memory %8ld MB\n", usage.ru_maxrss / 1024);
}
