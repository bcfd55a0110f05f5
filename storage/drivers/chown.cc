#include "storage/drivers/chown.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <map>
#include <mutex>

#include "base/json.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/process.h"
#include "base/reexec.h"
#include "base/text.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/directory/directory.h"
#include "storage/system/system.h"

namespace storage::drivers {

namespace {

constexpr char kEntry[] = "storage-chown-by-maps";
constexpr char kCapability[] = "security.capability";

// What the helper reads: the users and the groups of the current mapping, then those of the new one.
using Configuration = std::vector<idtools::IDMapList>;

// Any thread may call it.
class platformChowner {
 public:
  platformChowner(idtools::IDMappings to_container, idtools::IDMappings to_host)
      : to_container_(std::move(to_container)), to_host_(std::move(to_host)) {}

  // On a union file system a new owner makes a copy of the file, which its other names do not share. So only
  // the first name gets the owner, and the others are linked to it anew.
  Status LChown(const std::string& path, const struct stat& info) {
    if (S_ISDIR(info.st_mode) || info.st_nlink <= 1) return changeOwner(path, info);
    const std::lock_guard lock(mutex_);
    const auto [first, is_first] = inodes_.try_emplace({info.st_dev, info.st_ino}, path);
    if (is_first) return changeOwner(path, info);
    if (unlink(path.c_str()) != 0) return MakeSystemError(errno, "remove", path);
    if (link(first->second.c_str(), path.c_str()) != 0) return MakeSystemError(errno, "link", path);
    return {};
  }

 private:
  Result<idtools::IDPair> newOwner(const std::string& path, const idtools::IDPair& owner) const {
    const Result<idtools::IDPair> inside = to_container_.ToContainer(owner);
    // The host's root may own files that were put there from outside the container.
    if (!inside && owner != idtools::IDPair{0, 0}) {
      return Errorf("mapping host ID pair idtools.IDPair{{UID:{}, GID:{}}} for {} to container: {}",
                    owner.UID, owner.GID, Quote(path), Wrap(inside.error()));
    }
    return to_host_.ToHostOverflow(inside.value_or(owner));
  }

  Status changeOwner(const std::string& path, const struct stat& info) const {
    const idtools::IDPair before{info.st_uid, info.st_gid};
    const idtools::IDPair owner = TRY(newOwner(path, before));
    if (owner != before) TRY(chownKeepingPrivileges(path, info, owner), "{}", kEntry);
    return {};
  }

  // The kernel takes set-ID bits and capabilities from a file that changes hands.
  static Status chownKeepingPrivileges(const std::string& path, const struct stat& info,
                                       const idtools::IDPair& owner) {
    const auto capability = system::Lgetxattr(path, kCapability);
    if (!capability && capability.error().Errno() != EOPNOTSUPP && capability.error().Errno() != EOVERFLOW) {
      return capability.error();
    }
    TRY(idtools::SafeLchown(path, owner.UID, owner.GID));
    if (!S_ISLNK(info.st_mode) && (info.st_mode & (S_ISUID | S_ISGID)))
      TRY(system::Chmod(path, info.st_mode));
    if (capability && *capability) TRY(system::Lsetxattr(path, kCapability, **capability));
    return {};
  }

  const idtools::IDMappings to_container_, to_host_;
  std::mutex mutex_;
  std::map<std::pair<dev_t, ino_t>, std::string> inodes_;  // a file with several names -> the first
};

// The modification times of all directories. A new link moves that of its directory, and so does every copy
// that a union file system makes there, whichever thread works in or below it. So they are put back at the
// end.
class directoryTimes {
 public:
  void Note(const directory::Entry& directory) {
    const auto info = directory.Lstat();
    noted_.push_back({directory.depth, directory.name, info ? info->st_mtim : kOmitted});
  }

  Status PutBack() const {
    std::vector<std::string> ancestors;
    for (const auto& [depth, name, modified] : noted_) {
      ancestors.resize(depth);
      ancestors.push_back(depth == 0 ? name : path::Join(ancestors.back(), name));
      const std::string& path = ancestors.back();
      const auto now = system::Lstat(path);
      if (!now || (now->mtim.tv_sec == modified.tv_sec && now->mtim.tv_nsec == modified.tv_nsec)) continue;
      TRY(system::LUtimesNano(path, {kOmitted, modified}), "restoring the time of {}", Quote(path));
    }
    return {};
  }

 private:
  static constexpr timespec kOmitted{.tv_sec = 0, .tv_nsec = UTIME_OMIT};
  struct Noted {
    int depth;
    std::string name;  // whole paths would take far more memory
    timespec modified;
  };
  std::vector<Noted> noted_;  // each directory before those in it
};

Status chrootOrChdir(const std::string& path) {
  if (chroot(path.c_str()) != 0)
    return Errorf("chrooting to {}: {}", Quote(path), Wrap(MakeSystemError(errno)));
  if (chdir("/") != 0) return Errorf("changing to {}: {}", Quote(path), Wrap(MakeSystemError(errno)));
  return {};
}

Status chownByMaps(int argc, char** argv) {
  if (argc < 2) return Errorf("requires mapping configuration on stdin and directory path");
  FileReader input{Fd(STDIN_FILENO)};
  const std::string text = TRY(ReadAtMost(input, limits::kConfigurationFile), "error reading configuration");
  Configuration maps = TRY(json::Decode<Configuration>(text), "error decoding configuration");
  maps.resize(4);

  // Nothing may be loaded or looked up once the root is the layer's: it would come from there. A layer with
  // its own /proc/sys would choose the overflow IDs, hence the mapping whose result nobody uses.
  chrootarchive::LoadEverything();
  idtools::IDMappings({{0, 0, 1}}, {{0, 0, 1}}).ToHostOverflow({1, 1});
  TRY(chrootOrChdir(argv[1]), "error chrooting to {}", Quote(argv[1]));

  platformChowner chowner({maps[0], maps[1]}, {maps[2], maps[3]});
  const directory::Job job = [&](const directory::Listing& listing) -> Status {
    for (const DirectoryEntry& entry : listing.entries) {
      const auto info = listing.Lstat(entry.name);
      if (info) TRY(chowner.LChown(listing.Path(entry.name).substr(std::size("./") - 1), *info));
    }
    return {};
  };
  directoryTimes times;
  const auto plan = [&](const directory::Entry& directory) {
    times.Note(directory);
    return job;
  };
  TRY(directory::WalkInParallel(".", plan, [](const Error&) { return true; }), "error during chown");
  TRY(times.PutBack(), "error during chown");
  return {};
}

// Ends without exit handlers, which may want something of the old root.
void chownByMapsMain(int argc, char** argv) {
  const Status done = chownByMaps(argc, argv);
  if (!done) static_cast<void>(WriteAll(STDERR_FILENO, done.error().Message()));
  _exit(done ? 0 : 1);
}

}  // namespace

Status ChownPathByMaps(const std::string& directory, const idtools::IDMappings& to_container,
                       const idtools::IDMappings& to_host) {
  const Configuration maps = {to_container.UIDs(), to_container.GIDs(), to_host.UIDs(), to_host.GIDs()};
  ProcessCommand helper = reexec::Command({kEntry, directory});
  helper.death_signal = SIGKILL;  // the locks that protect the layer end with this process
  const ProcessOutput ended = TRY(RunProcess({}, helper, json::Encode(maps)));
  const std::string output = ended.out + ended.err;
  if (output.empty()) return ended.status;
  TRY(Status(ended.status), "{}", output);
  return Error(output);
}

void RegisterChownEntry() { reexec::Register(kEntry, chownByMapsMain); }

}  // namespace storage::drivers
