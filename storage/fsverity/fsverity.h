// fs-verity: the kernel seals a file with a tree of hashes and checks every later read against it. Partial
// retrieval seals and measures the content files of a flat layer, the overlay driver the image that names
// them. Any thread may call these.
#pragma once

#include <string>

#include "base/error.h"

namespace storage::fsverity {

// Seals the file for good, with SHA-256 over blocks of 4 KiB; one that is sealed already is a success. The
// descriptor is read-only, and nobody has the file open for writing. `description` is for messages.
Status EnableVerity(const std::string& description, int fd);

// The digest of a sealed file, in lower-case hexadecimal.
Result<std::string> MeasureVerity(const std::string& description, int fd);

// Whether a failure only says that the file system, or the kernel, has no fs-verity.
inline bool IsNotSupported(const Error& error) {
  return error.Errno() == EOPNOTSUPP || error.Errno() == ENOTTY;
}

}  // namespace storage::fsverity
