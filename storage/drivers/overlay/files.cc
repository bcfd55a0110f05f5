/*
 * Thin wrappers around file and mount calls that turn errno into errors naming the operation and
 * its paths. They keep no state, apart from the list of mount points that a temporaryMounts object
 * detaches when it goes out of scope.
 */
#include "storage/drivers/overlay/files.h"

#include <sys/mount.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/system/kernel.h"

namespace storage::drivers::overlay {

Result<std::string> readText(const std::string& path) {
  std::string text = TRY(ReadFile(path, limits::kStoreFile));
  if (text.starts_with('\0')) text.clear();  // its size came back after a loss of power, its content did not
  return text;
}

Status writeText(const std::string& path, std::string_view text, mode_t mode) {
  const auto file = TRY(CreateFile(path, mode));
  // Write and close are both checked, since some file systems report a failed write only at close.
  TRY(file->Write(text));
  return file->Close();
}

Result<std::string> readLink(const std::string& path) {
  char target[PATH_MAX];
  const ssize_t size = readlink(path.c_str(), target, sizeof target);
  if (size < 0) return MakeSystemError(errno, "readlink", path);
  return std::string(target, static_cast<size_t>(size));
}

Status makeLink(const std::string& target, const std::string& path) {
  if (symlink(target.c_str(), path.c_str()) == 0) return {};
  // errno is saved first, as building the message allocates memory and may change it.
  const int number = errno;
  return MakeSystemError(number, "symlink", target + " " + path);
}

Status renamePath(const std::string& from, const std::string& to, unsigned flags) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0) return {};
  const int number = errno;
  return MakeSystemError(number, "rename", from + " " + to);
}

Result<bool> isThere(const std::string& path) {
  const Status exists = Exists(path);
  // Only "does not exist" becomes false; a refused access, for one, is returned as an error.
  if (!exists && !IsNotExist(exists.error())) return exists.error();
  return exists.has_value();
}

temporaryMounts::~temporaryMounts() {
  // Goes backwards because a later mount may lie on an earlier one. A failure is logged and the
  // loop goes on, as a destructor has no way to return it.
  for (auto target = targets_.rbegin(); target != targets_.rend(); ++target) {
    const Status detached = system::Kernel::Current().Unmount(*target, MNT_DETACH);
    if (!detached) LogWarning("Unmount {}: {}", Quote(*target), detached.error());
  }
}

size_t pageSize() { return static_cast<size_t>(getpagesize()); }

}  // namespace storage::drivers::overlay
