// A real registry server on loopback, for as long as the object lives, in three kinds: open to all, with a
// password, and with tokens from a token server of our own.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/process.h"
#include "image/types/types.h"
#include "tests/support/http_server.h"
#include "tests/support/scratch.h"

namespace docker {

class TestRegistry {
 public:
  enum Access { kOpen, kPassword, kTokens };
  struct Options {
    Access access = kOpen;  // the user is "user", the password "pass:word"
    bool tls = false;
  };
  TestRegistry() : TestRegistry(Options()) {}
  explicit TestRegistry(Options options);

  const std::string& Host() const { return host_; }  // "127.0.0.1:12345"
  // Settings that reach it, with credentials where it wants them, and that read none of this machine's own
  // files.
  SystemContext System() const;
  ImageReferencePtr Reference(const std::string& name) const;  // "repository:tag"

  // What the token server was asked for: the query or form of each request.
  std::vector<std::string> TokenRequests() const;

 private:
  http::TestAnswer giveToken(const http::TestRequest& request) const;

  Scratch directory_;
  const Options options_;
  std::string host_;
  http::TestCertificate certificate_ = http::MakeTestCertificate({"127.0.0.1", "localhost"});
  std::unique_ptr<http::TestServer> tokens_;
  std::unique_ptr<Process> process_;
};

// Settings for tests: nothing is read but what is written below the directory.
SystemContext IsolatedSystem(const std::string& directory);

}  // namespace docker
