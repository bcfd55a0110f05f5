// nginx in front of a registry on loopback, for as long as the object lives. It counts the bytes of blobs
// that it passes on, and has the limits of a real server: it refuses a header of more than 8 KiB.
#pragma once

#include <csignal>
#include <string>
#include <string_view>

#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "tests/support/http_server.h"

class Front {
 public:
  // Its files go into a new directory. `directives` are for its server block.
  Front(std::string directory, const std::string& registry, std::string_view directives = "")
      : directory_(std::move(directory)),
        host_(http::TestServer().Host()),
        process_(start(registry, directives)) {
    settle();
  }
  const std::string& Host() const { return host_; }

  struct Traffic {
    int64_t bytes = 0;  // of blobs
    int refused = 0;    // bad requests
  };
  // Since the last call.
  Traffic TakeTraffic() {
    settle();
    const std::string log = ReadFile(directory_ + "/access.log", 1 << 30).value();
    Traffic traffic;
    for (const std::string& line : Split(log.substr(std::exchange(seen_, log.size())), "\n")) {
      const std::vector<std::string> fields = Split(line, " ");
      if (line.find("/blobs/") == line.npos) continue;
      traffic.bytes += std::stoll(fields[1]);
      traffic.refused += fields[0] == "400";
    }
    return traffic;
  }

 private:
  Process start(const std::string& registry, std::string_view directives) const {
    constexpr std::string_view kSettings = R"(
      daemon off; master_process off; pid pid; events {{}}
      http {{
        client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t;
        log_format short '$status $body_bytes_sent $request_uri';
        access_log access.log short;
        server {{ listen {}; {} location / {{ proxy_pass http://{}; proxy_buffering off; }} }}
      }})";
    const std::string file = directory_ + "/nginx.conf";
    if (!MkdirAll(directory_, 0755) ||
        !AtomicWriteFile(file, fmt::format(kSettings, host_, directives, registry), 0600)) {
      Panic("cannot write " + file);
    }
    return Process::Start({.program = "/usr/sbin/nginx",
                           .arguments = {"nginx", "-p", directory_, "-c", file, "-e", "error.log"},
                           .death_signal = SIGKILL})
        .value();
  }

  // It has one thread: once it answers, it has logged the requests that ended before.
  void settle() const {
    const Context patience = Context().WithTimeout(std::chrono::seconds(20));
    http::Client client{http::Options()};
    while (!client.Send(patience, {.url = *Url::Parse("http://" + host_ + "/v2/")})) {
      if (!patience.Sleep(std::chrono::milliseconds(10))) Panic("nginx does not answer");
    }
  }

  const std::string directory_, host_;
  Process process_;
  size_t seen_ = 0;
};
