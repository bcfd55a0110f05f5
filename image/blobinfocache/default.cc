/*
 * Chooses where the blob info cache lives and opens it there. A directory from the settings wins,
 * then the user ID and the environment decide. Each failure on the way, be it no location, no
 * directory or no usable database, is logged at debug level and answered with a memory cache, so
 * callers get no error to handle.
 */
#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "image/blobinfocache/cache.h"
#include "storage/unshare/unshare.h"

namespace blobinfocache {

namespace {

constexpr char kFileName[] = "blob-info-cache-v1.sqlite";
constexpr char kSystemDirectory[] = "/var/lib/vantor/cache";

Result<std::string> blobInfoCacheDir(const SystemContext& sys, uid_t user) {
  if (!sys.BlobInfoCacheDir.empty()) return sys.BlobInfoCacheDir;
  // Only this default is placed below RootForImplicitAbsolutePaths; a directory named in the
  // settings is taken as it is.
  if (user == 0) return path::Join(sys.RootForImplicitAbsolutePaths, kSystemDirectory);
  std::string data = Getenv("XDG_DATA_HOME");
  if (data.empty()) {
    const std::string home = Getenv("HOME");
    if (home.empty()) return Errorf("neither XDG_DATA_HOME nor HOME was set non-empty");
    data = path::Join(home, ".local", "share");
  }
  return path::Join(data, "vantor", "cache");
}

}  // namespace

std::unique_ptr<BlobInfoCache> DefaultCache(const SystemContext& sys) {
  const auto directory = blobInfoCacheDir(sys, storage::unshare::getRootlessUID());
  if (!directory) {
    LogDebug("Error determining a location for {}, using a memory-only cache", kFileName);
    return NewMemoryCache();
  }
  const std::string path = path::Join(*directory, kFileName);
  // Creates missing parents too, since NewSqliteCache needs an existing directory.
  if (const Status made = MkdirAll(*directory, 0700); !made) {
    LogDebug("Error creating parent directories for {}, using a memory-only cache: {}", path, made.error());
    return NewMemoryCache();
  }
  auto cache = NewSqliteCache(path);
  if (!cache) {
    LogDebug("Error creating a SQLite blob info cache at {}, using a memory-only cache: {}", path,
             cache.error());
    return NewMemoryCache();
  }
  LogDebug("Using SQLite blob info cache at {}", path);
  return std::move(*cache);
}

}  // namespace blobinfocache
