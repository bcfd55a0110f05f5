// The pipe between two threads, beside the kernel's own; and how long the program takes to start, beside
// /bin/true.
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>

#include "base/io.h"
#include "base/task.h"
#include "bench/bench.h"

namespace {

// Sends 8 GiB from one thread to another in pieces of three sizes, once through Produce and Drain
// and once through pipe(2), and times both. main divides kTotal by the seconds from ours and
// kernels to get GB/s, then has run time the start of two commands.
constexpr int64_t kTotal = int64_t{8} << 30;

double ours(size_t piece) {
  const std::string data(piece, 'x');
  return bench::Seconds([&] {
    auto reader = Produce({}, [&](const Context&, Writer& writer) -> Status {
      for (int64_t n = 0; n < kTotal; n += static_cast<int64_t>(piece)) TRY(writer.Write(data));
      return {};
    });
    if (!Drain(*reader)) std::abort();
  });
}

double kernels(size_t piece) {
  int ends[2];
  if (pipe(ends) != 0) std::abort();
  const std::string data(piece, 'x');
  return bench::Seconds([&] {
    Task writer([&]() -> Status {
      for (int64_t n = 0; n < kTotal; n += static_cast<int64_t>(piece)) {
        // write may take only part of a piece, so the loop goes on from `done`.
        for (size_t done = 0; done < piece;) {
          const ssize_t w = write(ends[1], data.data() + done, piece - done);
          if (w <= 0) std::abort();
          done += static_cast<size_t>(w);
        }
      }
      // Closing the write end is what lets the read below return 0; without it the reading loop
      // would wait forever.
      close(ends[1]);
      return {};
    });
    std::string buffer(kBufferSize, '\0');
    while (read(ends[0], buffer.data(), buffer.size()) > 0) {
    }
    close(ends[0]);
  });
}

// The mean of all runs in milliseconds: 50 runs in 0.1 s give 2 ms.
double run(const char* command, int times) {
  return bench::Seconds([&] {
           for (int i = 0; i < times; ++i) {
             if (std::system(command) != 0) std::abort();
           }
         }) /
         times * 1000;
}

}  // namespace

int main(int, char** argv) {
  for (const size_t piece : {size_t{4} << 10, size_t{32} << 10, kBufferSize}) {
    fmt::print("pieces of {:>3} KiB: ours {:.1f} GB/s, the kernel's pipe {:.1f} GB/s\n", piece >> 10,
               static_cast<double>(kTotal) / 1e9 / ours(piece),
               static_cast<double>(kTotal) / 1e9 / kernels(piece));
  }
  // Keeps the path up to its last slash: build/pipe_bench gives build/. Without a slash rfind
  // gives npos, which wraps to 0 when 1 is added, so the prefix is empty.
  const std::string here = std::string(argv[0]).substr(0, std::string(argv[0]).rfind('/') + 1);
  fmt::print("start: ferrik --version {:.1f} ms, /bin/true {:.1f} ms\n",
             run((here + "../ferrik --version > /dev/null").c_str(), 50), run("/bin/true", 50));
}
