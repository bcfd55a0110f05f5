// Part of a file as a stream of its own. Any number of them read from one open file side by side.
#pragma once

#include <algorithm>
#include <memory>

#include "base/file.h"

class SectionReader : public Reader {
 public:
  SectionReader(std::shared_ptr<FileReader> file, int64_t offset, int64_t size)
      : file_(std::move(file)), offset_(offset), left_(size) {}

  // A file that ends before the section does is an error.
  Result<size_t> Read(std::span<char> buffer) override {
    if (left_ == 0) return 0;
    const auto wanted = std::min<int64_t>(left_, static_cast<int64_t>(buffer.size()));
    const size_t got = TRY(file_->ReadAt(buffer.first(static_cast<size_t>(wanted)), offset_));
    if (got == 0) return ErrUnexpectedEnd;
    offset_ += static_cast<int64_t>(got);
    left_ -= static_cast<int64_t>(got);
    return got;
  }

 private:
  const std::shared_ptr<FileReader> file_;
  int64_t offset_, left_;
};
