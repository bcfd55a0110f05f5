/*
 * Finds what the layers hold at a path, keeping one open directory per layer for the parent asked
 * about last. Find has enter rebuild these views when the parent changes, then goes through them
 * from the nearest layer down. A deletion in one layer ends the search, so nothing from below it
 * shows through.
 */
#include "storage/archive/lower.h"

#include <fcntl.h>

#include <cerrno>

#include "base/path.h"
#include "base/text.h"
#include "storage/archive/archive.h"

namespace storage::archive {

namespace {

// Absent when there is no such entry.
Result<std::optional<struct stat>> statIn(int directory, const std::string& name) {
  struct stat info;
  if (fstatat(directory, name.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0) return std::optional(info);
  if (errno == ENOENT || errno == ENOTDIR) return std::optional<struct stat>();
  return MakeSystemError(errno, "lstat", name);
}

}  // namespace

Result<bool> LowerLayers::deletes(int directory, const std::string& name) const {
  if (whiteouts_ == WhiteoutKind::kMarker) {
    return TRY(statIn(directory, std::string(kWhiteoutPrefix) + name)).has_value();
  }
  const auto info = TRY(statIn(directory, name));
  return info && S_ISCHR(info->st_mode) && isWhiteOut(*info);
}

// Goes one element at a time, since each may be deleted in this layer: for "a/b" with a whiteout
// for "a", the view is marked deleted and "b" is not tried.
Result<LowerLayers::View> LowerLayers::look(const std::string& layer, const std::string& parent) const {
  constexpr int kFlags = O_PATH | O_DIRECTORY;
  Result<Fd> directory = Open(layer, kFlags);
  for (const std::string& element : Split(parent, "/")) {
    if (!directory) break;
    if (element.empty() || element == ".") continue;
    if (TRY(deletes(directory->Get(), element))) return View{Fd(), true};
    directory = OpenAt(directory->Get(), element, kFlags | O_NOFOLLOW);
  }
  if (directory) return View{std::move(*directory), false};
  const int number = directory.error().Errno();
  if (number == ENOENT || number == ENOTDIR || number == ELOOP) return View{};
  return directory.error();
}

Status LowerLayers::enter(const std::string& parent) {
  if (parent_ == parent) return {};
  // If look fails halfway, views_ is incomplete, and the next call must rebuild it even for the
  // same parent.
  parent_.reset();
  views_.clear();
  for (const std::string& layer : directories_) views_.push_back(TRY(look(layer, parent)));
  parent_ = parent;
  return {};
}

Result<std::optional<struct stat>> LowerLayers::Find(const std::string& path) {
  const std::string name = path::Base(path);
  TRY(enter(path::Dir(path)));
  for (const View& view : views_) {
    if (view.deleted) break;
    if (!view.directory) continue;
    // Comes before statIn, as a device whiteout has the name itself and would pass for a file.
    if (TRY(deletes(view.directory.Get(), name))) break;
    if (const auto info = TRY(statIn(view.directory.Get(), name))) return info;
  }
  return std::optional<struct stat>();
}

}  // namespace storage::archive
