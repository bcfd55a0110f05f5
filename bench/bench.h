// What all benchmarks share. A benchmark sets our way beside what a user would type instead, in the same run:
// on a machine that does other things, too, only such a ratio means anything.
//
//   const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
//   bench::MakeTree(work.Path() + "/tree", 500 << 20);
//   bench::Compare("pack", bench::Command("ferrik ..."), "tar -c", bench::Command("tar -c ..."));
//
// Whatever fails ends the program with its message.
#pragma once

#include <fmt/format.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <string_view>

#include "base/file.h"
#include "base/path.h"
#include "base/process.h"
#include "tests/support/http_server.h"

namespace bench {

using Work = std::function<void()>;

[[noreturn]] inline void Fail(std::string_view message) {
  fmt::print(stderr, "{}\n", message);
  std::exit(1);
}

inline void Check(const Status& status) {
  if (!status) Fail(status.error().Message());
}
template <class T>
T Check(Result<T> result) {
  if (!result) Fail(result.error().Message());
  return std::move(result).Take();
}

// Runs a line of bash, which ends at the first command that fails.
inline void Shell(const std::string& command) {
  const ProcessCommand bash{.program = "bash", .arguments = {"bash", "-ec", command}, .out = 1, .err = 2};
  if (!Check(Process::Start(bash)).Wait()) Fail("failed: " + command);
}
inline Work Command(std::string command) {
  return [command = std::move(command)] { Shell(command); };
}

// ---- Places ----

// A new directory in the one that the first argument names, else in /var/tmp.
inline TemporaryDirectory WorkDirectory(int argc, char** argv) {
  return Check(TemporaryDirectory::New(argc > 1 ? Check(path::Absolute(argv[1])) : "/var/tmp", "bench-"));
}

// The program of the build that this benchmark belongs to.
inline std::string Ferrik() {
  char self[4096] = {};
  if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) Fail("/proc/self/exe cannot be read");
  return path::Join(path::Dir(self), "../ferrik");
}

// Fills a new directory with about `bytes` of this system's programs, libraries and documents, as images hold
// them. Trees of different `part`s (from 0 to `parts` - 1) have no file in common. No file is larger than
// `largest`, or a quarter of the whole.
inline void MakeTree(const std::string& directory, int64_t bytes, int part = 0, int parts = 1,
                     int64_t largest = INT64_MAX) {
  Shell(
      fmt::format("mkdir -p '{0}'; cd /usr; find bin sbin lib share include -type f -readable ! -name '*.a' "
                  "-printf '%p\\t%s\\n' | LC_ALL=C sort | "
                  "awk -F '\\t' 'NR % {3} == {2} && $2 < {4} && sum + $2 <= {1} {{ sum += $2; print $1 }}' | "
                  "tar -c --verbatim-files-from -T - | tar -x -C '{0}'",
                  Check(path::Absolute(directory)), bytes, part, parts, std::min(largest, bytes / 4)));
}

// A registry on loopback without TLS, which answers from its construction to its destruction.
class Registry {
 public:
  explicit Registry(const std::string& directory)
      : host_(http::TestServer().Host()), server_(start(directory)) {
    Shell("curl -s --retry 50 --retry-connrefused --retry-delay 1 -o /dev/null http://" + host_ + "/v2/");
  }
  const std::string& Host() const { return host_; }

 private:
  Process start(const std::string& directory) const {
    const std::string settings = directory + "/registry.yml";
    Check(AtomicWriteFile(settings,
                          fmt::format("version: 0.1\nlog: {{level: error, accesslog: {{disabled: true}}}}\n"
                                      "storage: {{filesystem: {{rootdirectory: {}/registry}}}}\n"
                                      "http: {{addr: {}, secret: x}}\n",
                                      directory, host_),
                          0600));
    return Check(Process::Start({.program = "docker-registry",
                                 .arguments = {"docker-registry", "serve", settings},
                                 .death_signal = SIGKILL}));
  }

  std::string host_;
  Process server_;
};

// ---- Measuring ----

// By the clock, in this process.
inline double Seconds(const Work& work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

struct Measured {
  double seconds;
  double processor;  // seconds of all threads and of the programs that were waited for
  long peak;         // MB of the largest process, which is at least what this one holds
};

// Runs the work in a child, since only a process has a peak of its own: what it changes in memory is lost,
// and no thread may have been started before, also none of the pool. What others wrote is on the disk by
// then.
inline Measured Measure(const Work& work) {
  sync();
  std::fflush(nullptr);
  int status = -1;
  rusage usage{};
  const double seconds = Seconds([&] {
    const pid_t child = fork();
    if (child == 0) {
      work();
      std::fflush(nullptr);
      _exit(0);
    }
    if (child > 0) wait4(child, &status, 0, &usage);
  });
  if (status != 0) Fail("the measured work failed");
  const auto of = [](const timeval& t) {
    return static_cast<double>(t.tv_sec * 1'000'000 + t.tv_usec) / 1e6;
  };
  return {seconds, of(usage.ru_utime) + of(usage.ru_stime), usage.ru_maxrss * 1024 / 1'000'000};
}

// Measures both and prints one row; a ratio below 1 says that we are faster. Returns the ratio.
inline double Compare(std::string_view what, const Work& ours, std::string_view against, const Work& theirs) {
  const Measured other = Measure(theirs), own = Measure(ours);
  const double ratio = own.seconds / other.seconds;
  fmt::print("{:<32} {:5.2f} s {:4.1f} cores {:4} MB   ratio {:4.2f}   {:5.2f} s {:4.1f} cores  {}\n", what,
             own.seconds, own.processor / own.seconds, own.peak, ratio, other.seconds,
             other.processor / other.seconds, against);
  std::fflush(stdout);
  return ratio;
}

}  // namespace bench
