// One request over one connection, and the connections that wait for the next. For client.cc.
#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/http/curl.h"
#include "base/http/http.h"
#include "base/http/trust.h"

namespace http {

using Clock = std::chrono::steady_clock;

// A connection, idle or in use by one transfer.
struct Lane {
  Lane() : multi(curl().multi_init()), easy(curl().easy_init()) {
    curl().multi_setopt(multi, CURLMOPT_MAXCONNECTS, 1L);
  }
  ~Lane() {
    curl().easy_cleanup(easy);
    curl().multi_cleanup(multi);
  }
  Lane(const Lane&) = delete;

  CURLM* multi;
  CURL* easy;
  std::vector<int> sockets;  // normally one; two while IPv4 and IPv6 are tried beside each other
  std::string route;
  Clock::time_point idle_since;
};

class Connections {
 public:
  explicit Connections(const Options& options)
      : tls_(options.tls), idle_timeout_(options.idle_timeout), max_idle_(options.max_idle) {}

  std::unique_ptr<Lane> Take(const std::string& route) {
    std::vector<std::unique_ptr<Lane>> old;  // closed after the lock is released
    std::lock_guard lock(mutex_);
    dropOld(old);
    for (auto lane = idle_.rbegin(); lane != idle_.rend(); ++lane) {
      if ((*lane)->route != route) continue;
      auto taken = std::move(*lane);
      idle_.erase(std::next(lane).base());
      return taken;
    }
    auto fresh = std::make_unique<Lane>();
    fresh->route = route;
    return fresh;
  }

  void Return(std::unique_ptr<Lane> lane) {
    std::vector<std::unique_ptr<Lane>> old;
    std::lock_guard lock(mutex_);
    lane->idle_since = Clock::now();
    idle_.push_back(std::move(lane));
    dropOld(old);
  }

  void Clear() {
    std::deque<std::unique_ptr<Lane>> all;
    std::lock_guard lock(mutex_);
    all.swap(idle_);
  }

  // Made for the first request: a client that sends none needs no library.
  Trust& GetTrust() {
    std::call_once(trust_made_, [this] { trust_ = Trust::For(tls_); });
    return *trust_;
  }

 private:
  void dropOld(std::vector<std::unique_ptr<Lane>>& old) {
    while (!idle_.empty() &&
           (idle_.size() > max_idle_ || Clock::now() - idle_.front()->idle_since > idle_timeout_)) {
      old.push_back(std::move(idle_.front()));
      idle_.pop_front();
    }
  }

  const TlsConfig tls_;
  std::once_flag trust_made_;
  std::shared_ptr<Trust> trust_;
  const std::chrono::seconds idle_timeout_;
  const size_t max_idle_;
  std::mutex mutex_;
  std::deque<std::unique_ptr<Lane>> idle_;  // longest idle first
};

// Sends the request as it is and returns when the header of its answer is complete; follows no redirect.
// The library is loaded.
Result<Response> Exchange(const Context& ctx, std::shared_ptr<Connections> connections,
                          const Options& options, const Request& request);

}  // namespace http
