/*
 * Wraps the two fs-verity requests of system::Kernel and turns their failures into messages that
 * name the file. Sealing comes first: a file without verity has no digest to measure.
 */
#include "storage/fsverity/fsverity.h"

#include <linux/fsverity.h>

#include <new>

#include "base/text.h"
#include "storage/system/kernel.h"

namespace storage::fsverity {

Status EnableVerity(const std::string& description, int fd) {
  const Status enabled = system::Kernel::Current().EnableVerity(
      fd, {.version = 1, .hash_algorithm = FS_VERITY_HASH_ALG_SHA256, .block_size = 4096});
  // EEXIST means that the file has verity already, so repeating the call succeeds.
  if (enabled || enabled.error().Errno() == EEXIST) return {};
  return Errorf("failed to enable verity for {}: {}", Quote(description), Wrap(enabled.error()));
}

Result<std::string> MeasureVerity(const std::string& description, int fd) {
  constexpr uint16_t kLongest = 64;
  // The kernel writes the digest right behind the header. digest_size goes in as the room, 64
  // bytes, and comes back as the length used: 32 for SHA-256, hence 64 hexadecimal digits.
  alignas(fsverity_digest) char buffer[sizeof(fsverity_digest) + kLongest] = {};
  fsverity_digest& header = *new (buffer) fsverity_digest{.digest_size = kLongest};
  TRY(system::Kernel::Current().MeasureVerity(fd, header), "failed to measure verity for {}",
      Quote(description));
  return Hex({buffer + sizeof(fsverity_digest), header.digest_size});
}

}  // namespace storage::fsverity
