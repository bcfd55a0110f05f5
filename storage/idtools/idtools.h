// A layer is stored with the owners that it has inside a container; on disk it may be owned by other IDs of
// the host. Here are the maps between the two, in both directions, and what creates files with mapped owners.
// Maps are built once and then only read, so any thread may use them.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/json.h"

namespace storage::idtools {

// One contiguous range of IDs.
struct IDMap {
  int64_t ContainerID = 0;
  int64_t HostID = 0;
  int64_t Size = 0;
  static constexpr auto JsonFields() {
    return std::tuple(Field("container_id", &IDMap::ContainerID), Field("host_id", &IDMap::HostID),
                      Field("size", &IDMap::Size));
  }
  friend bool operator==(const IDMap&, const IDMap&) = default;
};
using IDMapList = std::vector<IDMap>;

struct IDPair {
  int64_t UID = 0;
  int64_t GID = 0;
  static constexpr auto JsonFields() {
    return std::tuple(Field("UID", &IDPair::UID), Field("GID", &IDPair::GID));
  }
  friend bool operator==(const IDPair&, const IDPair&) = default;
};

// A null map leaves every ID as it is; an empty one maps none. Else the first range that holds the ID
// decides: "container ID 70000 cannot be mapped to a host ID".
Result<int64_t> RawToHost(int64_t container_id, const IDMapList* map);
Result<int64_t> RawToContainer(int64_t host_id, const IDMapList* map);

// The host owner of the container's root. An empty map leaves IDs as they are; a single ID is the root's,
// whatever it is in the container.
Result<IDPair> GetRootUIDGID(const IDMapList& uids, const IDMapList& gids);

class IDMappings {
 public:
  IDMappings() = default;  // leaves IDs as they are, as every empty list does
  IDMappings(IDMapList uids, IDMapList gids) : uids_(std::move(uids)), gids_(std::move(gids)) {}

  // -1 and -1 when the root cannot be mapped.
  IDPair RootPair() const;
  Result<IDPair> ToHost(const IDPair& container) const;
  // Never fails: IDs outside the maps become the kernel's overflow IDs, and those of the root's own host
  // owner stay.
  IDPair ToHostOverflow(const IDPair& container) const;
  Result<IDPair> ToContainer(const IDPair& host) const;
  bool Empty() const { return uids_.empty() && gids_.empty(); }
  const IDMapList& UIDs() const { return uids_; }
  const IDMapList& GIDs() const { return gids_; }

 private:
  IDMapList uids_, gids_;
};

// The subordinate ranges that /etc/subuid and /etc/subgid grant to a user and a group.
Result<IDMappings> NewIDMappings(const std::string& user, const std::string& group);
// One range of such a file.
struct subIDRange {
  int64_t Start = 0;
  int64_t Length = 0;
  friend bool operator==(const subIDRange&, const subIDRange&) = default;
};
Result<std::vector<subIDRange>> parseSubidFile(const std::string& path, const std::string& name);
// Container IDs follow each other without gaps, in the order of the host's.
IDMapList createIDMap(std::vector<subIDRange> ranges);

// Whether the ranges leave no gap on either side.
bool IsContiguous(IDMapList map);

// ---- Files ----

// Change the owner where it differs, following links or not. An ID that the user namespace lacks is explained
// in the error.
Status SafeChown(const std::string& path, int64_t uid, int64_t gid);
Status SafeLchown(const std::string& path, int64_t uid, int64_t gid);
// For callers that change owners in other ways: `error` with the explanation where it fits.
Error checkChownErr(const Error& error, const std::string& path, int64_t uid, int64_t gid);

// Create a directory with this owner, MkdirAll... with its missing parents. MkdirAllAndChownNew leaves the
// owner of a directory that exists; the others change it.
Status MkdirAs(const std::string& path, mode_t mode, const IDPair& owner);
Status MkdirAllAs(const std::string& path, mode_t mode, const IDPair& owner);
Status MkdirAllAndChownNew(const std::string& path, mode_t mode, const IDPair& owner);
Status mkdirAs(const std::string& path, mode_t mode, const IDPair& owner, bool make_parents,
               bool change_existing);

// The attribute that keeps a file's real owner and mode where the file system holds others.
inline constexpr char kOverrideXattr[] = "user.vantor.override_stat";
std::string FormatVantorOverrideXattr(int64_t uid, int64_t gid, mode_t mode);
Status SetVantorOverrideXattr(const std::string& path, const IDPair& owner, mode_t mode);
Result<std::pair<IDPair, mode_t>> GetVantorOverrideXattr(const std::string& path);

}  // namespace storage::idtools
