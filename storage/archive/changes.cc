/*
 * Works out how one file tree differs from another, or what an upper directory changes over its
 * lower layers, as a list of added, modified and deleted paths. For two trees, jobs on the pool
 * hang their findings in a shared tree of nodes, which is flattened into the list once the count
 * of running jobs is back at zero. An upper directory is walked on the calling thread instead, and
 * its entries are looked up in the lower layers; the two entry points for this differ in how a
 * deletion is marked. A list made either way can then be turned into the size of the files it
 * names.
 */
#include "storage/archive/changes.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <unordered_set>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/task.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/archive/lower.h"
#include "storage/system/system.h"

namespace storage::archive {

// The value of the type is the index into the texts, so their order must follow the enumerators. A
// value beyond the table gives an empty text.
std::string_view String(ChangeType type) {
  constexpr std::string_view kTexts[] = {"C", "A", "D"};
  const auto index = static_cast<size_t>(type);
  return index < std::size(kTexts) ? kTexts[index] : "";
}

std::string Change::String() const { return fmt::format("{} {}", archive::String(Kind), Path); }

namespace {

// Copies through tar lose the fraction of a second, so a time without one equals any in its second.
bool sameFsTime(const timespec& a, const timespec& b) {
  // For example, 5.0 s equals both 5.2 s and 5.7 s, while those two differ from each other.
  // Equality here is therefore not transitive.
  return a.tv_sec == b.tv_sec && (a.tv_nsec == b.tv_nsec || a.tv_nsec == 0 || b.tv_nsec == 0);
}

// ---- Two trees ----

// Comparing is a matter of many small system calls, so each pair of directories is a job of its own on the
// pool. The results hang in a tree until all are there, since a directory counts as modified when anything in
// it is.
class TreeComparison {
 public:
  TreeComparison(Fd new_top, const idtools::IDMappings& new_mappings, Fd old_top,
                 const idtools::IDMappings& old_mappings)
      : new_top_(std::move(new_top)),
        old_top_(std::move(old_top)),
        new_mappings_(new_mappings),
        old_mappings_(old_mappings) {}

  Result<std::vector<Change>> Run() {
    // The jobs hold references to this node and to the object, so Run() has to wait for all of
    // them even after a failure. Once running_ is zero nothing else touches the nodes or failed_,
    // and both are read without the mutex.
    Node top;
    submit(top, static_cast<bool>(old_top_));
    {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [this] { return running_ == 0; });
    }
    if (failed_) return *failed_;
    std::vector<Change> changes;
    for (const Node& child : top.children) collect(child, changes);
    return changes;
  }

 private:
  // An entry of the comparison. Without a change it was found equal, or is a new entry that
  // vanished. Its children are appended by the one job that compares this directory, so they need
  // no lock.
  struct Node {
    std::string path;  // "" at the top
    std::optional<ChangeType> change;
    std::list<Node> children;  // does not move them
  };

  // Puts a directory before its contents. An unchanged node is entered as modified on trial and
  // taken out again if nothing followed it: an unchanged /a with a new /a/b gives "C /a" and "A
  // /a/b", while an unchanged /a with nothing new in it gives no line.
  static void collect(const Node& node, std::vector<Change>& changes) {
    const size_t place = changes.size();
    changes.push_back({node.path, node.change.value_or(ChangeType::kModify)});
    for (const Node& child : node.children) collect(child, changes);
    if (!node.change && changes.size() == place + 1) changes.pop_back();
  }

  void submit(Node& node, bool in_old) {
    {
      // Counted before the job is handed over. A job submits its subdirectories while it is itself
      // still counted, so the count goes, say, 1, 2, 1, 0 and cannot touch zero while work is left
      // to submit.
      const std::lock_guard lock(mutex_);
      ++running_;
    }
    Pool::Shared().Submit([this, &node, in_old] {
      const Status compared = compare(node, in_old);
      const std::lock_guard lock(mutex_);
      if (!compared && !failed_) failed_ = compared.error();
      // Notifying with the mutex held keeps Run() from returning, and the condition variable from
      // being destroyed, before this call is done.
      if (--running_ == 0) changed_.notify_all();
    });
  }

  struct Listing {
    Fd directory;
    dev_t device = 0;
    std::vector<DirectoryEntry> entries;
  };
  static Result<Listing> list(const Fd& top, const std::string& path) {
    Listing listing;
    listing.directory =
        TRY(OpenInRoot(top.Get(), path.empty() ? "." : path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    struct stat info;
    if (fstat(listing.directory.Get(), &info) != 0) return MakeSystemError(errno, "fstat", path);
    listing.device = info.st_dev;
    auto entries = ReadDirectory(listing.directory.Get());
    if (!entries) return MakeSystemError(entries.error().Errno(), "readdirent", path);
    listing.entries = std::move(*entries);
    return listing;
  }

  Status compare(Node& node, bool in_old) {
    const Listing now = TRY(list(new_top_, node.path));
    // Without an old counterpart the listing is empty, so whatever is in the directory comes out
    // as added.
    const Listing before = in_old ? TRY(list(old_top_, node.path)) : Listing();
    auto add = [&](const std::string& name, std::optional<ChangeType> change) -> Node& {
      return node.children.emplace_back(Node{node.path + "/" + name, change, {}});
    };
    auto old_entry = before.entries.begin();
    const auto old_end = before.entries.end();
    // Merges the two listings, which must both be sorted by name. With a and b in the old tree and
    // b and c in the new one, a is passed over as deleted, b is compared, and c is added.
    for (const DirectoryEntry& entry : now.entries) {
      for (; old_entry != old_end && old_entry->name < entry.name; ++old_entry) {
        add(old_entry->name, ChangeType::kDelete);
      }
      const bool both = old_entry != old_end && old_entry->name == entry.name;
      // One file under two names is the same in both trees, with all that is in it.
      const bool shared = both && before.device == now.device && old_entry->inode == entry.inode;
      if (both) ++old_entry;
      if (shared) continue;

      Node& child = add(entry.name, std::nullopt);
      const auto new_info = TRY(look(now.directory, entry.name, child.path));
      const auto old_info = both ? TRY(look(before.directory, entry.name, child.path)) : std::nullopt;
      // Gone since the listing: deleted if the old tree had it. Otherwise the node keeps no change
      // and no children, and collect() drops it.
      if (!new_info) {
        if (old_info) child.change = ChangeType::kDelete;
        continue;
      }
      if (!old_info) {
        child.change = ChangeType::kAdd;
      } else if (statDifferent(*old_info, *new_info) ||
                 TRY(attributes(before.directory, entry.name, child.path)) !=
                     TRY(attributes(now.directory, entry.name, child.path))) {
        child.change = ChangeType::kModify;
      }
      // A new directory is entered too, so its contents are listed one by one. Where a directory
      // took the place of a file, the contents count as added. A directory that became a file is
      // just modified, and what it held is not listed.
      if (S_ISDIR(new_info->st_mode)) submit(child, old_info && S_ISDIR(old_info->st_mode));
    }
    for (; old_entry != old_end; ++old_entry) add(old_entry->name, ChangeType::kDelete);
    return {};
  }

  // Absent when the entry has gone since it was listed.
  static Result<std::optional<struct stat>> look(const Fd& parent, const std::string& name,
                                                 const std::string& path) {
    struct stat info;
    if (fstatat(parent.Get(), name.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0) return std::optional(info);
    if (errno == ENOENT) return std::optional<struct stat>();
    return MakeSystemError(errno, "lstat", path);
  }

  bool statDifferent(const struct stat& before, const struct stat& now) const {
    idtools::IDPair old_owner{before.st_uid, before.st_gid}, new_owner{now.st_uid, now.st_gid};
    // Owners are compared as the containers see them, since the trees may be mapped differently: a
    // new owner 100005 that maps to 5 equals an old owner 200005 that maps to 5. If the new owner
    // has no mapping, both are compared as stored.
    if (const auto mapped = new_mappings_.ToContainer(new_owner)) {
      new_owner = *mapped;
      old_owner = old_mappings_.ToContainer(old_owner).value_or(old_owner);
    }
    // The size of a directory is left out, as it depends on how the file system stores entries.
    return before.st_mode != now.st_mode || old_owner != new_owner || before.st_rdev != now.st_rdev ||
           !sameFsTime(before.st_mtim, now.st_mtim) ||
           (!S_ISDIR(before.st_mode) && before.st_size != now.st_size);
  }

  // The attributes that a layer carries.
  static Result<std::map<std::string, std::string>> attributes(const Fd& parent, const std::string& name,
                                                               const std::string& path) {
    const std::string entry = system::EntryPath(parent.Get(), name);
    std::map<std::string, std::string> found;
    const auto names = system::Llistxattr(entry);
    // A file system without extended attributes counts as one where the entry has none.
    if (!names && names.error().Errno() == EOPNOTSUPP) return found;
    if (!names) return names.error();
    for (const std::string& attribute : *names) {
      if (attribute != "security.capability" && !attribute.starts_with("user.")) continue;
      const auto value = system::Lgetxattr(entry, attribute);
      if (value) {
        if (*value) found[attribute] = **value;
      } else if (value.error().Errno() == E2BIG) {
        LogError("archive: Skipping xattr for file {} since value is too big: {}", path, attribute);
      } else {
        return value.error();
      }
    }
    return found;
  }

  const Fd new_top_, old_top_;
  const idtools::IDMappings& new_mappings_;
  const idtools::IDMappings& old_mappings_;

  std::mutex mutex_;
  std::condition_variable changed_;
  size_t running_ = 0;
  std::optional<Error> failed_;
};

}  // namespace

Result<std::vector<Change>> ChangesDirs(const std::string& new_directory,
                                        const idtools::IDMappings& new_mappings,
                                        const std::string& old_directory,
                                        const idtools::IDMappings& old_mappings) {
  // O_PATH is enough, because the tops serve merely as starting points for opening what is below.
  // An empty old path leaves the descriptor unset, and the whole new tree is reported as added.
  Fd now = TRY(Open(new_directory, O_PATH | O_DIRECTORY));
  Fd before = old_directory.empty() ? Fd() : TRY(Open(old_directory, O_PATH | O_DIRECTORY));
  return TreeComparison(std::move(now), new_mappings, std::move(before), old_mappings).Run();
}

// ---- The upper directory of a union ----

namespace {

class UpperWalk {
 public:
  UpperWalk(const std::vector<std::string>& layers, WhiteoutKind whiteouts)
      : whiteouts_(whiteouts), lower_(layers, whiteouts) {}

  // Everything below an open directory of this path ("" at the top).
  Status Walk(const Fd& directory, const std::string& path, int depth = 0) {
    // Each level of the recursion keeps a directory open and takes stack, so the depth must have a
    // bound.
    if (depth > limits::kTreeDepth) return ErrTooDeep;
    for (const DirectoryEntry& entry : TRY(ReadDirectory(directory.Get()))) {
      const Status walked = walkEntry(directory, entry, path, depth);
      if (!walked && !IsNotExist(walked.error())) return walked;  // what vanishes takes nothing else with it
    }
    return {};
  }

  std::vector<Change> changes;

 private:
  Status walkEntry(const Fd& directory, const DirectoryEntry& entry, const std::string& path, int depth) {
    const std::string child = path + "/" + entry.name;
    struct stat info;
    if (fstatat(directory.Get(), entry.name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) {
      return MakeSystemError(errno, "lstat", child);
    }
    Fd below;
    if (S_ISDIR(info.st_mode)) {
      // If the entry was replaced by a symbolic link since the fstatat, O_NOFOLLOW makes this fail
      // instead of leading the walk out of the tree.
      below = TRY(OpenAt(directory.Get(), entry.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    }
    // At its top, aufs keeps data of its own.
    const bool skipped =
        whiteouts_ == WhiteoutKind::kMarker && path.empty() && entry.name.starts_with(kWhiteoutMetaPrefix);
    if (!skipped) TRY(visit(child, entry.name, info, below));
    return below ? Walk(below, child, depth + 1) : Status();
  }

  Status visit(const std::string& path, const std::string& name, const struct stat& info,
               const Fd& directory) {
    if (const auto deleted = TRY(deletedPath(path, name, info, directory))) {
      // Marks the directory as listed, so that add() does not record it again as the parent of
      // something in it.
      if (directory) changed_directories_.insert(path);
      return add({*deleted, ChangeType::kDelete}, path);
    }
    const auto before = TRY(lower_.Find(path));
    if (before && directory && S_ISDIR(before->st_mode) && before->st_size == info.st_size &&
        before->st_mode == info.st_mode && sameFsTime(before->st_mtim, info.st_mtim)) {
      // It is not put into changed_directories_, so add() can still record it as a modified parent
      // when an addition or deletion turns up below.
      return {};  // it is only there because of what lies in it
    }
    if (directory) changed_directories_.insert(path);
    if (before) {
      changes.push_back({path, ChangeType::kModify});
      return {};
    }
    return add({path, ChangeType::kAdd}, path);
  }

  // What the entry deletes from the lower layers, if anything.
  Result<std::optional<std::string>> deletedPath(const std::string& path, const std::string& name,
                                                 const struct stat& info, const Fd& directory) {
    std::optional<std::string> deleted;
    if (whiteouts_ == WhiteoutKind::kMarker) {
      // The marker names its victim: /a/.wh.b deletes /a/b.
      if (name.starts_with(kWhiteoutPrefix))
        deleted = path::Join(path::Dir(path), name.substr(kWhiteoutPrefix.size()));
      return deleted;
    }
    if (S_ISCHR(info.st_mode) && isWhiteOut(info)) return deleted = path;
    if (!directory) return deleted;
    static const std::string opaque = GetOverlayXattrName("opaque");
    const auto value = system::Fgetxattr(directory.Get(), opaque);
    // Without support for attributes the directory cannot be opaque, so that error is no failure.
    // An opaque directory with nothing at its path in the lower layers hides nothing and is
    // reported as added.
    if (!value && value.error().Errno() != EOPNOTSUPP) {
      return Errorf("overlay deleted file query: failed querying overlay opaque xattr: {}",
                    Wrap(value.error()));
    }
    // An opaque directory deletes what it hides.
    if (value && *value == "y" && TRY(lower_.Find(path), "overlay deleted file query")) deleted = path;
    return deleted;
  }

  // Records the change behind its parents, which must exist where it is applied even if nothing about them
  // changed.
  Status add(Change change, const std::string& path) {
    // Collected from the inside out and inserted in reverse. The first addition, /a/b/c, records
    // /a, /a/b and then itself, if neither parent was listed yet; a following /a/b/d stops at /a/b
    // and records just itself.
    std::vector<Change> parents;
    for (std::string parent = path::Dir(path); parent != "/"; parent = path::Dir(parent)) {
      if (!parents_seen_.insert(parent).second) break;  // and so were those above it
      // A listed directory does not end the climb, since a modified one is recorded without its
      // parents. If /a/b is listed but the unchanged /a is not, adding /a/b/c still records /a.
      // Only parents_seen_ tells that everything above was dealt with.
      if (changed_directories_.insert(parent).second) parents.push_back({parent, ChangeType::kModify});
    }
    changes.insert(changes.end(), parents.rbegin(), parents.rend());
    changes.push_back(std::move(change));
    return {};
  }

  const WhiteoutKind whiteouts_;
  LowerLayers lower_;
  std::unordered_set<std::string> changed_directories_, parents_seen_;
};

Result<std::vector<Change>> changesOf(const std::vector<std::string>& layers, const std::string& upper,
                                      WhiteoutKind whiteouts) {
  UpperWalk walk(layers, whiteouts);
  const Result<Fd> directory = Open(upper, O_RDONLY | O_DIRECTORY);
  const Status walked = directory ? walk.Walk(*directory, "") : Status(directory.error());
  // A directory that is gone has no changes.
  if (!walked && !IsNotExist(walked.error())) return walked.error();
  return std::move(walk.changes);
}

}  // namespace

// Deletions are told by character devices and by the opaque attribute of directories.
Result<std::vector<Change>> OverlayChanges(const std::vector<std::string>& layers, const std::string& upper) {
  return changesOf(layers, upper, WhiteoutKind::kDevice);
}

// Deletions are told by the names of marker files.
Result<std::vector<Change>> Changes(const std::vector<std::string>& layers, const std::string& upper) {
  return changesOf(layers, upper, WhiteoutKind::kMarker);
}

int64_t ChangesSize(const std::string& new_directory, const std::vector<Change>& changes) {
  std::set<std::pair<uint64_t, uint64_t>> seen;
  int64_t size = 0;
  for (const Change& change : changes) {
    if (change.Kind == ChangeType::kDelete) continue;
    const std::string path = path::Join(new_directory, change.Path);
    struct stat info;
    if (lstat(path.c_str(), &info) != 0) {
      LogError("Can not stat {}: {}", Quote(path), MakeSystemError(errno, "lstat", path));
      continue;
    }
    if (S_ISDIR(info.st_mode)) continue;
    // Hard links share their data, so a file of 10 bytes listed under two names adds 10, not 20. A
    // file with a single link has no other name and need not be remembered.
    if (info.st_nlink <= 1 || seen.emplace(info.st_dev, info.st_ino).second) size += info.st_size;
  }
  return size;
}

}  // namespace storage::archive
