/*
 * Carries out two depth-first walks that open each directory from its parent's descriptor, with
 * one shared function to list it and settle the types. The plain walk calls the visitor as it
 * goes. The parallel one plans a directory, goes through those below it, and then hands the
 * listing with its descriptor to a pool job whose future waits in a queue. Both keep a descriptor
 * open for each level they are below.
 */
#include <dirent.h>

#include <cerrno>
#include <deque>

#include "base/limits.h"
#include "base/task.h"
#include "storage/directory/directory.h"

namespace storage::directory {

namespace {

Result<struct stat> lstatAt(int parent, const std::string& name, const std::string& path) {
  struct stat info;
  if (fstatat(parent, name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0)
    return MakeSystemError(errno, "lstat", path);
  return info;
}

Result<Listing> list(const Entry& directory) {
  if (directory.depth > limits::kTreeDepth) return MakeSystemError(ENAMETOOLONG, "open", directory.path);
  // O_NOFOLLOW makes this fail if a link has taken the directory's place since its type was read.
  Result<Fd> fd = OpenAt(directory.parent, directory.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  auto entries = fd ? ReadDirectory(fd->Get()) : fd.error();
  if (!entries) return MakeSystemError(entries.error().Errno(), "open", directory.path);

  Listing listing{std::move(*fd), directory.path, {}};
  for (DirectoryEntry& entry : *entries) {
    // Some file systems leave the type out. An lstat settles it, and a name that is gone by then
    // is dropped.
    if (entry.type == DT_UNKNOWN) {
      const auto info = listing.Lstat(entry.name);
      if (!info && IsNotExist(info.error())) continue;
      if (!info) return info.error();
      entry.type = IFTODT(info->st_mode);
    }
    listing.entries.push_back(std::move(entry));
  }
  return listing;
}

Status walk(const Entry& entry, const Visitor& visit) {
  const Status visited = visit(entry);
  if (!visited) return visited.error().Is(SkipDir) ? Status() : visited;
  if (entry.type != DT_DIR) return {};
  const Result<Listing> listing = list(entry);
  if (!listing) return entry.depth > 0 && IsNotExist(listing.error()) ? Status() : listing.error();
  for (const DirectoryEntry& child : listing->entries) {
    // The path is a temporary that lives until the recursive call returns. `listing` must stay
    // untouched as long, since the child refers to its name and descriptor.
    TRY(walk({listing->fd.Get(), child.name, listing->Path(child.name), child.type, entry.depth + 1}, visit));
  }
  return {};
}

class ParallelWalk {
 public:
  ParallelWalk(const std::function<Result<Job>(const Entry&)>& plan, Tolerance tolerated)
      : plan_(plan), tolerated_(tolerated) {}

  // Waits for the queued jobs even after an error, since they may refer to variables of the
  // caller. The walk's own error is the one returned, or else that of the oldest failed job.
  Status Run(const std::string& root) {
    Status first = walk({AT_FDCWD, root, root, DT_DIR, 0});
    while (!running_.empty()) {
      const Status ended = awaitOldest();
      if (first) first = ended;
    }
    return first;
  }

 private:
  // Each job keeps a descriptor or two open.
  static constexpr size_t kMostJobs = 128;

  Status walk(const Entry& directory) {
    Job job = TRY(plan_(directory));
    Result<Listing> listing = list(directory);
    if (!listing)
      return directory.depth > 0 && tolerated_ && tolerated_(listing.error()) ? Status() : listing.error();
    for (const DirectoryEntry& child : listing->entries) {
      if (child.type != DT_DIR) continue;
      TRY(walk({listing->fd.Get(), child.name, listing->Path(child.name), DT_DIR, directory.depth + 1}));
    }
    // Comes after the loop because the children are opened through the descriptor that the job
    // takes away. With 128 futures queued, the oldest must end before another is added.
    if (running_.size() == kMostJobs) TRY(awaitOldest());
    running_.push_back(Pool::Shared().Submit([job = std::move(job), listing = std::move(*listing)]() mutable {
      // Closed before the result is known: an open directory would keep its mount busy.
      const Listing own = std::move(listing);
      return std::exchange(job, nullptr)(own);
    }));
    return {};
  }

  Status awaitOldest() {
    const Status ended = running_.front().get();
    running_.pop_front();
    return ended;
  }

  const std::function<Result<Job>(const Entry&)>& plan_;
  const Tolerance tolerated_;
  std::deque<std::future<Status>> running_;
};

}  // namespace

Result<struct stat> Entry::Lstat() const { return lstatAt(parent, name, path); }

Result<struct stat> Listing::Lstat(const std::string& name) const {
  return lstatAt(fd.Get(), name, Path(name));
}

Status Walk(const std::string& root, const Visitor& visit) {
  const unsigned char type = IFTODT(TRY(lstatAt(AT_FDCWD, root, root)).st_mode);
  return walk({AT_FDCWD, root, root, type, 0}, visit);
}

Status WalkInParallel(const std::string& root, const std::function<Result<Job>(const Entry&)>& plan,
                      Tolerance tolerated) {
  return ParallelWalk(plan, tolerated).Run(root);
}

}  // namespace storage::directory
