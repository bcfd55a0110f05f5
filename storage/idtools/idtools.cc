/*
 * Translates owners between container and host, reads the subordinate ranges that such maps are
 * built from, and creates or changes files with the resulting owners. The Raw functions do the
 * lookup for one ID; IDMappings applies them to user and group, passing an empty list as null so
 * that it means "unchanged". NewIDMappings goes from parseSubidFile through createIDMap to such an
 * object. The chown and mkdir functions take IDs of the host, so callers translate first.
 */
#include "storage/idtools/idtools.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <optional>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/system/system.h"

namespace storage::idtools {

// ---- Translation ----

Result<int64_t> RawToHost(int64_t id, const IDMapList* map) {
  if (!map) return id;
  // With container 0, host 100000 and size 65536, ID 1000 becomes 101000, while 65536 is one past
  // the end and fails.
  for (const IDMap& m : *map) {
    // A difference, since the end of a hostile range may lie beyond the numbers.
    if (id >= m.ContainerID && id - m.ContainerID < m.Size) return m.HostID + (id - m.ContainerID);
  }
  return Errorf("container ID {} cannot be mapped to a host ID", id);
}

Result<int64_t> RawToContainer(int64_t id, const IDMapList* map) {
  if (!map) return id;
  // The same search from the host's side: 101000 - 100000 = 1000 is below 65536, so the container
  // ID is 1000.
  for (const IDMap& m : *map) {
    if (id >= m.HostID && id - m.HostID < m.Size) return m.ContainerID + (id - m.HostID);
  }
  return Errorf("host ID {} cannot be mapped to a container ID", id);
}

namespace {

// The Raw functions map nothing through an empty list but everything to itself through null. The
// pointer is to the argument, so it must not outlive it.
const IDMapList* orAbsent(const IDMapList& map) { return map.empty() ? nullptr : &map; }

Result<int64_t> rootOf(const IDMapList& map) {
  // With the single entry 1000:1000:1 a lookup of 0 would fail; the root is host ID 1000 instead.
  if (map.size() == 1 && map[0].Size == 1) return map[0].HostID;
  return RawToHost(0, orAbsent(map));
}

int64_t readOverflow(const char* path) {
  const auto text = ReadFile(path, 100);
  // 65534, the kernel's default, stands in when the file cannot be read or holds no number.
  return text ? ParseInteger<int64_t>(TrimSpace(*text)).value_or(65534) : 65534;
}
int64_t overflowUID() {
  // Read once per process; a later change of the setting goes unnoticed.
  static const int64_t id = readOverflow("/proc/sys/kernel/overflowuid");
  return id;
}
int64_t overflowGID() {
  static const int64_t id = readOverflow("/proc/sys/kernel/overflowgid");
  return id;
}

}  // namespace

Result<IDPair> GetRootUIDGID(const IDMapList& uids, const IDMapList& gids) {
  const int64_t uid = TRY(rootOf(uids));
  return IDPair{uid, TRY(rootOf(gids))};
}

IDPair IDMappings::RootPair() const { return GetRootUIDGID(uids_, gids_).value_or(IDPair{-1, -1}); }

Result<IDPair> IDMappings::ToHost(const IDPair& container) const {
  const int64_t uid = TRY(RawToHost(container.UID, orAbsent(uids_)));
  return IDPair{uid, TRY(RawToHost(container.GID, orAbsent(gids_)))};
}

IDPair IDMappings::ToHostOverflow(const IDPair& container) const {
  // An ID equal to the root's host ID is kept without a lookup. With 0:100000:65536, 0 becomes
  // 100000, 100000 stays although it lies outside the map, and 70000 becomes the overflow ID. If
  // the root has no mapping the target is -1, so ordinary IDs all go through the lookup.
  IDPair target = RootPair();
  if (container.UID != target.UID) {
    const auto mapped = RawToHost(container.UID, orAbsent(uids_));
    if (!mapped) {
      LogDebug("Failed to map UID {} to the target mapping, using the overflow ID {}", container.UID,
               overflowUID());
    }
    target.UID = mapped ? *mapped : overflowUID();
  }
  // Decided apart from the user, so one ID may be mapped while the other overflows.
  if (container.GID != target.GID) {
    const auto mapped = RawToHost(container.GID, orAbsent(gids_));
    if (!mapped) {
      LogDebug("Failed to map GID {} to the target mapping, using the overflow ID {}", container.GID,
               overflowGID());
    }
    target.GID = mapped ? *mapped : overflowGID();
  }
  return target;
}

// Unlike ToHostOverflow, this fails as soon as either ID lies outside its map.
Result<IDPair> IDMappings::ToContainer(const IDPair& host) const {
  const int64_t uid = TRY(RawToContainer(host.UID, orAbsent(uids_)));
  return IDPair{uid, TRY(RawToContainer(host.GID, orAbsent(gids_)))};
}

// ---- Subordinate IDs ----

Result<std::vector<subIDRange>> parseSubidFile(const std::string& path, const std::string& name) {
  // The file may name an account by number, so its uid is looked up too. It stays empty when the
  // account is unknown.
  std::string uid;
  std::string buffer(16 << 10, '\0');
  passwd account, *found = nullptr;
  if (getpwnam_r(name.c_str(), &account, buffer.data(), buffer.size(), &found) == 0 && found) {
    uid = std::to_string(found->pw_uid);
  }
  const auto file = TRY(OpenFile(path));
  BufferedReader reader(*file);
  std::vector<subIDRange> ranges;
  while (true) {
    const auto whole = reader.ReadLine(64 << 10);
    if (!whole || whole->empty()) return ranges;
    const std::string_view line = TrimSpace(*whole);
    if (line.empty() || line[0] == '#') continue;
    const std::vector<std::string> fields = Split(line, ":");
    // Checked before the name, so a malformed line fails the whole file even if it belongs to
    // another account. Bad numbers matter only on lines that match.
    if (fields.size() != 3) {
      return Errorf("cannot parse subuid/gid information: Format not correct for {} file", path);
    }
    // A line counts if it starts with the name or its uid, or if the name is "ALL". An empty field
    // is ruled out because it would equal the empty uid of an unknown account.
    if (fields[0] != name && name != "ALL" && (fields[0].empty() || fields[0] != uid)) continue;
    const auto start = ParseInteger<int64_t>(fields[1]), length = ParseInteger<int64_t>(fields[2]);
    if (!start || !length) {
      // If both numbers are bad, the error of the start is reported.
      return Errorf("string to int conversion failed during subuid/gid parsing of {}: {}", path,
                    Wrap((start ? length : start).error()));
    }
    ranges.push_back({*start, *length});
  }
}

IDMapList createIDMap(std::vector<subIDRange> ranges) {
  std::stable_sort(ranges.begin(), ranges.end(),
                   [](const subIDRange& a, const subIDRange& b) { return a.Start < b.Start; });
  IDMapList map;
  int64_t next = 0;
  for (const subIDRange& range : ranges) {
    // Ranges 200000 with length 10 and 100000 with length 5 become 0:100000:5 and 5:200000:10.
    map.push_back({next, range.Start, range.Length});
    next += range.Length;
  }
  return map;
}

Result<IDMappings> NewIDMappings(const std::string& user, const std::string& group) {
  const char *subuid = "/etc/subuid", *subgid = "/etc/subgid";
  const auto uids = TRY(parseSubidFile(subuid, user));
  const auto gids = TRY(parseSubidFile(subgid, group));
  // Must be an error: an empty list would make IDMappings leave IDs as they are, giving container
  // root the host's ID 0.
  if (uids.empty()) return Errorf("no subuid ranges found for user {} in {}", Quote(user), subuid);
  if (gids.empty()) return Errorf("no subgid ranges found for group {} in {}", Quote(group), subgid);
  return IDMappings(createIDMap(uids), createIDMap(gids));
}

bool IsContiguous(IDMapList map) {
  for (const auto side : {&IDMap::HostID, &IDMap::ContainerID}) {
    // Sorted anew for each side, as the two orders may differ; the map is a copy for that reason.
    std::sort(map.begin(), map.end(), [&](const IDMap& a, const IDMap& b) { return a.*side < b.*side; });
    for (size_t i = 1; i < map.size(); ++i) {
      // Equality rules out overlaps as well as gaps: after 0:100:10 only 10:110 fits. A map with
      // one entry or none passes.
      if (map[i].*side != map[i - 1].*side + map[i - 1].Size) return false;
    }
  }
  return true;
}

// ---- Files ----

Error checkChownErr(const Error& error, const std::string& path, int64_t uid, int64_t gid) {
  // chown reports EINVAL for an ID without a mapping in the user namespace; other errors pass
  // through unchanged.
  if (error.Errno() != EINVAL) return error;
  return Errorf(
      "potentially insufficient UIDs or GIDs available in user namespace (requested {}:{} for {}): Check "
      "/etc/subuid and /etc/subgid if configured locally and run \"gandro system migrate\": {}",
      uid, gid, path, Wrap(error));
}

namespace {

// IDs that do not fit would be cut to others: 2^32 is root. -1 means "unchanged", as for the kernel, but what
// would only be cut to it does not.
Status checkRange(const std::string& path, int64_t uid, int64_t gid) {
  // The bound itself is excluded, so the largest ID accepted is 4294967294.
  constexpr int64_t kEnd = std::numeric_limits<uint32_t>::max();
  if (uid >= -1 && uid < kEnd && gid >= -1 && gid < kEnd) return {};
  return Errorf("the owner {}:{} of {} is out of range", uid, gid, path);
}

Status changeOwner(const std::string& path, int64_t uid, int64_t gid, bool follow) {
  const auto info = follow ? system::Stat(path) : system::Lstat(path);
  // Skips a needless chown, which could fail for lack of privilege or clear set-user-ID bits. A
  // failed stat is not reported here; the chown below meets the path again and returns its own
  // error.
  if (info && info->uid == uid && info->gid == gid) return {};
  // Has to come before the casts, which would silently cut the value to 32 bits.
  TRY(checkRange(path, uid, gid));
  const auto user = static_cast<uid_t>(uid), group = static_cast<gid_t>(gid);
  const Status changed = follow ? (TEMP_FAILURE_RETRY(chown(path.c_str(), user, group)) == 0
                                       ? Status()
                                       : MakeSystemError(errno, "chown", path))
                                : system::Lchown(path, user, group);
  if (!changed) return checkChownErr(changed.error(), path, uid, gid);
  return {};
}

}  // namespace

Status SafeChown(const std::string& path, int64_t uid, int64_t gid) {
  return changeOwner(path, uid, gid, true);
}
Status SafeLchown(const std::string& path, int64_t uid, int64_t gid) {
  return changeOwner(path, uid, gid, false);
}

Status MkdirAs(const std::string& path, mode_t mode, const IDPair& owner) {
  return mkdirAs(path, mode, owner, false, true);
}
Status MkdirAllAs(const std::string& path, mode_t mode, const IDPair& owner) {
  return mkdirAs(path, mode, owner, true, true);
}
Status MkdirAllAndChownNew(const std::string& path, mode_t mode, const IDPair& owner) {
  return mkdirAs(path, mode, owner, true, false);
}

Status mkdirAs(const std::string& path, mode_t mode, const IDPair& owner, bool make_parents,
               bool change_existing) {
  // Missing directories are noted before anything is created, since afterwards new ones could not
  // be told from old ones.
  std::vector<std::string> created;
  const auto info = system::Stat(path);
  if (info) {
    if (!S_ISDIR(info->mode)) return MakeSystemError(ENOTDIR, "mkdir", path);
    if (change_existing) return SafeChown(path, owner.UID, owner.GID);
    return {};
  }
  if (IsNotExist(info.error())) created.push_back(path);
  if (make_parents) {
    // The loop below climbs until it reaches "/", which a relative path never does.
    if (!path::IsAbsolute(path)) return Errorf("path: {} should be absolute", path);
    // For /a/b/c where only /a exists, the list becomes /a/b/c and /a/b.
    for (std::string parent = path::Dir(path::Clean(path)); parent != "/"; parent = path::Dir(parent)) {
      const Status exists = Exists(parent);
      if (!exists && IsNotExist(exists.error())) created.push_back(parent);
    }
    TRY(MkdirAll(path, mode));
  } else if (mkdir(path.c_str(), mode) != 0 && errno != EEXIST) {
    return MakeSystemError(errno, "mkdir", path);
  }
  // Parents that existed keep their owner. If another process creates a noted directory in the
  // meantime, it is treated as new and changes owner too.
  for (const std::string& directory : created) TRY(SafeChown(directory, owner.UID, owner.GID));
  return {};
}

std::string FormatVantorOverrideXattr(int64_t uid, int64_t gid, mode_t mode) {
  // The mask drops the file type and keeps the set-ID and sticky bits: mode 0100755 for 0:0 gives
  // "0:0:0755".
  return fmt::format("{}:{}:0{:o}", uid, gid, mode & 07777);
}

Status SetVantorOverrideXattr(const std::string& path, const IDPair& owner, mode_t mode) {
  return system::Lsetxattr(path, kOverrideXattr, FormatVantorOverrideXattr(owner.UID, owner.GID, mode));
}

Result<std::pair<IDPair, mode_t>> GetVantorOverrideXattr(const std::string& path) {
  // A missing attribute becomes an empty text, which lacks the three fields, so it ends in an
  // error and not as owner 0:0.
  const std::string value = TRY(system::Lgetxattr(path, kOverrideXattr)).value_or("");
  const std::vector<std::string> fields = Split(value, ":");
  if (fields.size() != 3) return Errorf("The number of clons in {} does not equal to 3", kOverrideXattr);
  const uint32_t uid = TRY(ParseInteger<uint32_t>(fields[0]), "Failed to parse UID");
  const uint32_t gid = TRY(ParseInteger<uint32_t>(fields[1]), "Failed to parse GID");
  // Read in base 8 to match the format written above: "0755" is 493 in decimal.
  const uint32_t mode = TRY(ParseInteger<uint32_t>(fields[2], 8), "Failed to parse mode");
  return std::pair(IDPair{uid, gid}, static_cast<mode_t>(mode));
}

}  // namespace storage::idtools
