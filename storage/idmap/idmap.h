// ID-mapped mounts: a directory seen with the owners of a user namespace.
#pragma once

#include <sys/types.h>

#include <string>

#include "base/error.h"
#include "storage/idtools/idtools.h"

namespace storage::idmap {

// A process that does nothing but keep a user namespace with these maps. It ends with this object, and with
// this process.
class UsernsProcess {
 public:
  UsernsProcess(UsernsProcess&& other) noexcept : id_(std::exchange(other.id_, -1)) {}
  UsernsProcess& operator=(UsernsProcess&& other) noexcept {
    std::swap(id_, other.id_);
    return *this;
  }
  ~UsernsProcess();
  pid_t Id() const { return id_; }

 private:
  friend Result<UsernsProcess> CreateUsernsProcess(const idtools::IDMapList&, const idtools::IDMapList&);
  explicit UsernsProcess(pid_t id) : id_(id) {}
  pid_t id_;
};
// Needs the privilege to write a GID map.
Result<UsernsProcess> CreateUsernsProcess(const idtools::IDMapList& uids, const idtools::IDMapList& gids);

// Shows `source` at `target` (absolute paths, perhaps the same) with the owners of the process's namespace.
// Creates the target if it is missing.
Status CreateIDMappedMount(const std::string& source, const std::string& target, pid_t process);

}  // namespace storage::idmap
