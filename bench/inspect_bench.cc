// Inspecting a small image in a registry on loopback over TLS, beside the same requests made by one curl
// process. Most of it is start-up, handshakes and round trips.
//   ninja ferrik inspect_bench && bench/inspect_bench
#include <algorithm>
#include <csignal>
#include <cstdio>

#include "base/file.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "bench/bench.h"
#include "tests/support/http_server.h"

namespace {

// Measures the mean time of a complete inspect process beside one curl process that makes several
// requests to the same registry. Setup writes a certificate and a configuration, starts the
// registry, pushes a small image and reads the config's digest from its manifest, which curl needs
// for one of its URLs. Both commands then run many times in sequence, and the best of three rounds
// is printed for each.
constexpr int kRuns = 100;

std::string run(const std::vector<std::string>& arguments) {
  const ProcessOutput output =
      RunProcess(Context(), {.program = arguments[0], .arguments = arguments}).value();
  // A failed command ends the benchmark with its error output, so that a quick failure cannot pass
  // for a quick run.
  if (!output.status) Panic(Join(arguments, " ") + ": " + output.err);
  return output.out;
}

double milliseconds(const std::vector<std::string>& arguments) {
  const double seconds = bench::Seconds([&] {
    for (int i = 0; i < kRuns; ++i) run(arguments);
  });
  // If 100 runs take 2.5 s, the result is 25 ms each, with the start of the process included.
  return seconds * 1000 / kRuns;
}

void write(const std::string& path, const std::string& text) {
  bench::Check(AtomicWriteFile(path, text, 0600));
}

}  // namespace

int main(int, char** argv) {
  signal(SIGPIPE, SIG_IGN);
  unsetenv("SSL_CERT_FILE");  // that all of its certificates are read is not measured here
  // Started as build/bench/inspect_bench, this leads to build. The program has to be started by
  // its path, as a bare name found through PATH would give the wrong directory.
  const std::string build = path::Join(path::Dir(argv[0]), "..");
  const std::string ferrik = path::Join(build, "ferrik"), hello = path::Join(build, "../examples/hello");
  const auto directory = TemporaryDirectory::New("/dev/shm", "inspect-bench-").value();
  const std::string& root = directory.Path();
  const std::string host = http::TestServer().Host();
  const http::TestCertificate own = http::MakeTestCertificate({"localhost", "127.0.0.1"});
  // One certificate plays both parts: the registry presents it, and both clients get it as the
  // root to trust.
  write(root + "/ca.crt", own.certificate);
  write(root + "/key.pem", own.key);
  write(root + "/config.yml",
        fmt::format("version: 0.1\nlog: {{level: error, accesslog: {{disabled: true}}}}\n"
                    "storage: {{filesystem: {{rootdirectory: {0}/data}}}}\n"
                    "http: {{addr: {1}, secret: x, tls: {{certificate: {0}/ca.crt, key: {0}/key.pem}}}}\n",
                    root, host));
  Process server = Process::Start({.program = "docker-registry",
                                   .arguments = {"docker-registry", "serve", root + "/config.yml"},
                                   .death_signal = SIGKILL})
                       .value();
  const std::string image = "docker://" + host + "/a:v1", certificates = "--dest-cert-dir=" + root;
  // The registry was started just before and may not be listening yet; the retries give it time.
  run({ferrik, "--insecure-policy", "copy", "-q", "--retry-times=5", certificates, "dir:" + hello, image});

  const std::vector<std::string> inspect = {ferrik, "inspect", "--cert-dir=" + root, image};
  // Takes the first digest in the manifest, which is the config's as long as the config precedes
  // the layers. Piece 1 after the first split begins with the digest, and cutting at the next
  // quote leaves it bare. The manifest must have no space after the colon.
  const std::string config = Split(
      Split(run({ferrik, "inspect", "--raw", "--cert-dir=" + root, image}), "\"digest\":\"")[1], "\"")[0];
  const std::string api = "https://" + host + "/v2/";
  // Passing all URLs to one process lets curl reuse its connection, so it need not repeat the
  // handshake.
  const std::vector<std::string> curl = {"curl",
                                         "-sf",
                                         "--cacert",
                                         root + "/ca.crt",
                                         "-HAccept: application/vnd.oci.image.manifest.v1+json",
                                         api,
                                         api + "a/manifests/v1",
                                         api + "a/blobs/" + config,
                                         api + "a/tags/list"};
  double ours = 1e9, theirs = 1e9;
  // Alternating the two spreads a slow spell of the machine over both, and the minimum drops it.
  for (int i = 0; i < 3; ++i) {
    ours = std::min(ours, milliseconds(inspect));
    theirs = std::min(theirs, milliseconds(curl));
  }
  printf("ferrik inspect %5.1f ms\ncurl           %5.1f ms\n", ours, theirs);
}
