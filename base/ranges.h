// Ranged reads of a stored blob: the reader names the ranges it lacks and pulls one stream after the other.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/io.h"

struct ByteRange {
  static constexpr uint64_t kToEnd = UINT64_MAX;  // as a Length, of the last range only
  uint64_t Offset = 0;
  uint64_t Length = 0;
};

// The streams of the requested ranges, in their order. Destroying it cancels the transfer and joins its
// producer; there is nothing to drain.
class RangeStreams {
 public:
  virtual ~RangeStreams() = default;
  // The stream of the next range, with exactly its bytes; null after the last. It stays valid until the next
  // call or the end of this object, and what was not read of it is skipped. After an error the same error
  // again.
  virtual Result<Reader*> Next() = 0;
};

class RangeReader {
 public:
  virtual ~RangeReader() = default;
  // The ranges are in ascending order and do not overlap. A refusal is an error at once; a source that
  // answers a range request as a bad request gives a BadPartialRequestError.
  virtual Result<std::unique_ptr<RangeStreams>> Get(const Context& ctx,
                                                    const std::vector<ByteRange>& ranges) = 0;
};

// The source refused a ranged read as a bad request; fewer ranges, or the whole blob, may succeed.
struct BadPartialRequestError {
  std::string Status;
  std::string Message() const { return Status; }
};
