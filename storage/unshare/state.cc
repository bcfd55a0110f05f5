// The state of the process: what the launcher left in the environment, capabilities, the home directory.
#include <linux/capability.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/unshare/unshare.h"

namespace storage::unshare {

namespace {

// The number in a variable, 0 if it is none; absent when the variable is unset or empty.
std::optional<int64_t> numberFrom(const char* variable) {
  const std::string value = Getenv(variable);
  if (value.empty()) return std::nullopt;
  return ParseInteger<int64_t>(value).value_or(0);
}

// The number may stand anywhere in the text, so the map is not parsed. The host's line reads "0 0
// 4294967295".
bool hasFullUsersMappings(const std::string& map) {
  return map.find("4294967295") != map.npos;  // the host's own namespace maps that many IDs
}

}  // namespace

// Falls back to the real user ID, where the lower-case function below takes the effective one. The
// two differ in a set-user-ID program.
int64_t GetRootlessUID() { return numberFrom("_VANTOR_ROOTLESS_UID").value_or(getuid()); }
int64_t getRootlessUID() { return numberFrom("_VANTOR_ROOTLESS_UID").value_or(geteuid()); }
int64_t getRootlessGID() {
  if (const auto gid = numberFrom("_VANTOR_ROOTLESS_GID")) return *gid;
  return numberFrom("_VANTOR_ROOTLESS_UID").value_or(getegid());
}

// Decided at the first call and kept, so later changes to the environment have no effect. Root in
// a container whose map covers 65536 IDs counts as rootless even with CAP_SYS_ADMIN; if the map
// cannot be read, the answer is false.
bool IsRootless() {
  static const bool rootless = [] {
    if (getRootlessUID() != 0 || !Getenv("_VANTOR_USERNS_CONFIGURED").empty()) return true;
    const Result<bool> admin = HasCapSysAdmin();
    if (!admin) LogWarning("Failed to read CAP_SYS_ADMIN presence for the current process");
    if (admin && !*admin) return true;
    const auto map = ReadFile("/proc/self/uid_map", 1 << 20);
    if (!map) LogWarning("Failed to read current user namespace mappings");
    return map && !hasFullUsersMappings(*map);
  }();
  return rootless;
}

// Version 3 of the call fills two words of 32 bits, so the number must lie between 0 and 63.
// CAP_SYS_ADMIN is 21: word 0, bit 21. Process ID 0 means the caller.
Result<bool> HasCapability(int capability) {
  __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  __user_cap_data_struct sets[2] = {};
  if (syscall(SYS_capget, &header, sets) != 0) return MakeSystemError(errno, "capget");
  return (sets[capability / 32].effective >> (capability % 32) & 1) != 0;
}

// Keeps the first answer, a failure included; HasCapability asks the kernel each time.
Result<bool> HasCapSysAdmin() {
  static const Result<bool> has = HasCapability(CAP_SYS_ADMIN);
  return has;
}

Result<bool> IsSetID(const std::string& path, mode_t mask, int capability) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return MakeSystemError(errno, "stat", path);
  if ((info.st_mode & mask) == mask) return true;
  vfs_ns_cap_data data{};
  const ssize_t size = getxattr(path.c_str(), "security.capability", &data, sizeof data);
  // No such attribute means no file capabilities, which is an answer and not a failure.
  if (size < 0 && errno == ENODATA) return false;
  if (size < 0) return MakeSystemError(errno, "getxattr", path);
  // Little-endian, as this machine is.
  if (!(data.magic_etc & VFS_CAP_FLAGS_EFFECTIVE)) return false;
  return (data.data[capability / 32].permitted >> (capability % 32) & 1) != 0;
}

// An unknown user is an empty optional, and an error means that the lookup itself failed. An entry
// that needs more than 16 KiB is such an error.
Result<std::optional<Account>> LookupAccount(uid_t uid) {
  std::string buffer(16 << 10, '\0');
  passwd entry, *found = nullptr;
  // This function returns its error number instead of setting errno.
  const int number = getpwuid_r(uid, &entry, buffer.data(), buffer.size(), &found);
  if (found) return Account{entry.pw_name, entry.pw_dir, entry.pw_uid, entry.pw_gid};
  if (number == 0 || number == ENOENT || number == ESRCH) return std::nullopt;
  return MakeSystemError(number, "getpwuid_r");
}

Result<std::string> HomeDir() {
  static const Result<std::string> home = []() -> Result<std::string> {
    if (std::string given = Getenv("HOME"); !given.empty()) return given;
    // Inside the namespace the process is root, so the ID of the user who started it is looked up.
    const auto uid = static_cast<uid_t>(GetRootlessUID());
    const Result<std::optional<Account>> account = LookupAccount(uid);
    if (account && *account && !(*account)->home.empty()) return (*account)->home;
    if (account && *account) return Errorf("unable to resolve HOME directory: user {} has none", uid);
    const Error cause = account ? Errorf("user: unknown userid {}", uid) : account.error();
    return Errorf("unable to resolve HOME directory: {}", Wrap(cause));
  }();
  return home;
}

}  // namespace storage::unshare
