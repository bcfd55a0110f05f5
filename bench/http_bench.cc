// Reading and sending a body with our HTTP client beside curl, in the clear and under TLS, in the same run.
// The server is nginx on loopback, with 2 GB in memory; everything goes to nowhere.
//   http_bench
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>

#include "base/http/http.h"
#include "bench/bench.h"
#include "tests/support/http_server.h"

namespace {

// Compares GET and PUT throughput of the in-process client with that of curl, against one local
// nginx. Setup puts a blob, a certificate and the server's configuration in shared memory, starts
// nginx and polls until it answers; each transfer then runs through gigabytesPerSecond. The blob,
// the generated upload and the rate all use kSize, so they change together. At the end nginx is
// stopped through its pid file before its directory is removed.
constexpr int64_t kSize = 2'000'000'000;

// Takes the best of three runs: 2 s, 1 s and 1.25 s are 1.0, 2.0 and 1.6 GB/s, so 2.0 is returned.
// One failed run makes the whole result 0.
double gigabytesPerSecond(const std::function<bool()>& work) {
  double best = 0;
  for (int i = 0; i < 3; ++i) {
    bool worked = false;
    const double seconds = bench::Seconds([&] { worked = work(); });
    if (!worked) return 0;
    best = std::max(best, static_cast<double>(kSize) / 1e9 / seconds);
  }
  return best;
}

// Counts left_ down from kSize and then returns 0 as the end of the body. It leaves the buffer's
// content as it finds it, so producing the body costs next to nothing beside sending it.
class Zeros : public Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override {
    const size_t n = std::min<size_t>(buffer.size(), static_cast<size_t>(left_));
    left_ -= static_cast<int64_t>(n);
    return n;
  }

 private:
  int64_t left_ = kSize;
};

}  // namespace

int main() {
  const std::string root = "/dev/shm/http-bench";
  std::filesystem::create_directory(root);
  std::ofstream(root + "/blob").close();
  // Resizing needs an existing file, hence the empty one above. The extended part reads as zeros
  // without 2 GB being written.
  std::filesystem::resize_file(root + "/blob", kSize);
  const http::TestCertificate own = http::MakeTestCertificate({"localhost", "127.0.0.1"});
  std::ofstream(root + "/cert.pem") << own.certificate;
  std::ofstream(root + "/key.pem") << own.key;
  const std::string clear = http::FreePort(), tls = http::FreePort();
  // A client_max_body_size of 0 lifts nginx's limit, which would otherwise reject the 2 GB upload.
  std::ofstream(root + "/nginx.conf") << fmt::format(
      "daemon off; pid {0}/pid; error_log stderr crit; worker_processes 2; events {{}}\n"
      "http {{ access_log off; sendfile on; client_max_body_size 0; client_body_temp_path {0}/temp;\n"
      "server {{ listen 127.0.0.1:{1}; listen 127.0.0.1:{2} ssl; ssl_certificate {0}/cert.pem;\n"
      "ssl_certificate_key {0}/key.pem; root {0};\n"
      "location /sink {{ proxy_request_buffering off; proxy_pass http://127.0.0.1:{1}/drop; }}\n"
      "location /drop {{ return 204; }} }} }}\n",
      root, clear, tls);
  // With exec and "daemon off", nginx itself is the child process that pclose waits for.
  FILE* nginx = popen(("exec nginx -c " + root + "/nginx.conf 2>&1").c_str(), "r");

  http::Options options;
  options.tls.AddRoots(own.certificate);
  http::Client client(options);
  const Context patience = Context().WithTimeout(std::chrono::seconds(10));
  const Url clear_url = *Url::Parse("http://127.0.0.1:" + clear + "/blob");
  while (!client.Send(patience, {.method = "HEAD", .url = clear_url}) && !patience.Ended()) {
  }

  printf("%-10s %10s %10s   GB/s\n", "", "ferrik", "curl");
  for (const bool secure : {false, true}) {
    const std::string host = secure ? "https://127.0.0.1:" + tls : "http://127.0.0.1:" + clear;
    const auto get = [&]() -> bool {
      const auto response = client.Send({}, {.url = *Url::Parse(host + "/blob")});
      // A read error becomes 0, which cannot equal kSize, so it counts as a failure just as a
      // short body does.
      return response && Drain(*response->body).value_or(0) == kSize;
    };
    const auto put = [&]() -> bool {
      Zeros zeros;
      const auto response = client.Send(
          {}, {.method = "PUT", .url = *Url::Parse(host + "/drop"), .stream = &zeros, .stream_size = kSize});
      return response && response->status == 204;
    };
    const auto curl = [&](const std::string& arguments) {
      // The closure owns the finished command, since the arguments string may be gone by the time
      // it is called.
      return [command = "curl -s --cacert " + root + "/cert.pem -o /dev/null " + arguments] {
        return system(command.c_str()) == 0;
      };
    };
    printf("%-10s %10.2f %10.2f\n", secure ? "get, TLS" : "get", gigabytesPerSecond(get),
           gigabytesPerSecond(curl(host + "/blob")));
    // The empty Expect header keeps curl from waiting for a 100 Continue before it sends the body.
    printf("%-10s %10.2f %10.2f\n", secure ? "put, TLS" : "put", gigabytesPerSecond(put),
           gigabytesPerSecond(curl("-H Expect: -T " + root + "/blob " + host + "/drop")));
    fflush(stdout);
  }
  std::ifstream pid(root + "/pid");
  pid_t server = 0;
  // The signal has to come before pclose, which would otherwise wait for a server that keeps
  // running.
  if (pid >> server) kill(server, SIGTERM);
  pclose(nginx);
  std::filesystem::remove_all(root);
}
