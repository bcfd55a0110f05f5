// Downloads that go on where a connection broke off.
#pragma once

#include <memory>
#include <string>

#include "base/http/http.h"
#include "base/io.h"

namespace docker {

class dockerClient;

// A blob's stream that survives broken connections: where the first answer's body breaks off, the rest is
// asked for. `path` is what was requested. The client must outlive the reader.
Result<std::unique_ptr<Reader>> newBodyReader(const Context& ctx, dockerClient& client,
                                              const std::string& path, std::unique_ptr<http::Body> body);

struct contentRange {
  int64_t first = 0, last = 0;
  int64_t complete = -1;  // -1: "*"
};
Result<contentRange> parseContentRange(const http::Headers& headers);

}  // namespace docker
