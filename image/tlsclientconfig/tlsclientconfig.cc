/*
 * Fills a TLS configuration from one directory, in a single pass over its listing that tells files
 * apart by suffix. Roots and key pairs go into the configuration as they are met, so an error
 * midway leaves the earlier ones added.
 */
#include "image/tlsclientconfig/tlsclientconfig.h"

#include <algorithm>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"

namespace tlsclientconfig {

Status SetupCertificates(const std::string& directory, http::TlsConfig& config) {
  LogDebug("Looking for TLS certificates and private keys in {}", directory);
  const auto entries = ReadDirectory(directory);
  if (!entries) {
    if (IsNotExist(entries.error())) return {};
    if (entries.error().Errno() != EACCES && entries.error().Errno() != EPERM) return entries.error();
    LogDebug("Skipping scan of {} due to permission error: {}", directory, entries.error());
    return {};
  }
  const auto listed = [&](const std::string& name) {
    return std::any_of(entries->begin(), entries->end(),
                       [&](const auto& entry) { return entry.name == name; });
  };
  for (const auto& entry : *entries) {
    const std::string& name = entry.name;
    const std::string full = path::Join(directory, name);
    if (name.ends_with(".crt")) {
      LogDebug(" crt: {}", full);
      const auto roots = ReadFile(full, limits::kCertificates);
      if (roots) {
        config.AddRoots(*roots);
      } else if (IsNotExist(roots.error())) {
        // The name was in the listing but the file cannot be found, as with a dangling link or a
        // file removed meanwhile. That costs only a warning; other read errors end the setup.
        LogWarning("error reading certificate {}: {}", Quote(full), roots.error());
      } else {
        return roots.error();
      }
    } else if (name.ends_with(".cert")) {
      // The five characters cut off are ".cert", so "client.cert" looks for "client.key".
      const std::string key = name.substr(0, name.size() - 5) + ".key";
      LogDebug(" cert: {}", full);
      if (!listed(key)) {
        return Errorf(
            "missing key {} for client certificate {}. Note that CA certificates should use the extension "
            ".crt",
            key, name);
      }
      TRY(config.AddKeyPair(TRY(ReadFile(full, limits::kCertificates)),
                            Secret(TRY(ReadFile(path::Join(directory, key), limits::kCertificates)))));
    } else if (name.ends_with(".key")) {
      const std::string certificate = name.substr(0, name.size() - 4) + ".cert";
      LogDebug(" key: {}", full);
      // The pair is loaded when its .cert comes up, so here a key only has to have its partner in
      // the listing: "client.key" needs "client.cert".
      if (!listed(certificate)) return Errorf("missing client certificate {} for key {}", certificate, name);
    }
  }
  return {};
}

}  // namespace tlsclientconfig
