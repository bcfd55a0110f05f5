// The small steps on files and mounts that the parts of the overlay driver share.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace storage::drivers::overlay {

// The driver's own files: a few names or a sentence. They are written in place.
Result<std::string> readText(const std::string& path);
Status writeText(const std::string& path, std::string_view text, mode_t mode);

Result<std::string> readLink(const std::string& path);
Status makeLink(const std::string& target, const std::string& path);
Status renamePath(const std::string& from, const std::string& to, unsigned flags = 0);

// Whether the path exists, following links; a failure where that cannot be told.
Result<bool> isThere(const std::string& path);

// Mounts that are needed only for a moment: whatever was built on them keeps them alive without a name. They
// are detached on destruction, the last one first.
class temporaryMounts {
 public:
  temporaryMounts() = default;
  temporaryMounts(const temporaryMounts&) = delete;
  ~temporaryMounts();
  void Add(std::string target) { targets_.push_back(std::move(target)); }

 private:
  std::vector<std::string> targets_;
};

// Mount data of this length or more is cut by the kernel, not refused.
size_t pageSize();

}  // namespace storage::drivers::overlay
