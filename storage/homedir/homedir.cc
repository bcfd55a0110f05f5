/*
 * Works out the user's home, data and runtime directories. Environment variables win; the data
 * directory falls back on Get, the runtime directory on two candidates that must pass a check of
 * owner and mode.
 */
#include "storage/homedir/homedir.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/unshare/unshare.h"

namespace storage::homedir {

namespace {

// Creates the directory if it can, and says whether it is this user's alone.
bool usable(const std::string& path) {
  // A failure here is not final, since the check below decides.
  if (const Status made = MkdirAll(path, 0700); !made) LogDebug("{}", made.error());
  struct stat info;
  // The mask wants every owner bit and no write bit for others: 0755 gives 0700 and passes, 0775
  // gives 0720 and fails. lstat sees a link itself, whose mode 0777 fails too.
  return lstat(path.c_str(), &info) == 0 && info.st_uid == geteuid() && (info.st_mode & 0722) == 0700;
}

Result<std::string> findRuntimeDir() {
  if (const std::string given = Getenv("XDG_RUNTIME_DIR"); !given.empty()) return RealPath(given);
  const std::string uid = std::to_string(unshare::GetRootlessUID());
  const std::string run = path::Join("/run/user", uid);
  if (usable(run)) return run;
  const std::string base = Getenv("TMPDIR");
  const std::string temporary = path::Join(base.empty() ? "/tmp" : base, "storage-run-" + uid);
  if (usable(temporary)) return temporary;
  return Errorf("path {} exists and it is not writeable only by the current user", Quote(temporary));
}

}  // namespace

std::string Get() { return unshare::HomeDir().value_or(""); }

Result<std::string> GetDataHome() {
  if (const std::string given = Getenv("XDG_DATA_HOME"); !given.empty()) return given;
  if (const std::string home = Get(); !home.empty()) return path::Join(home, ".local/share");
  return Errorf("could not get either XDG_DATA_HOME or HOME");
}

Result<std::string> GetRuntimeDir() {
  // An error is kept as well, and later changes of the environment have no effect.
  static const Result<std::string> directory = findRuntimeDir();
  return directory;
}

}  // namespace storage::homedir
