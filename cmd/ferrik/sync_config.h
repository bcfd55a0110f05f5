// The file that sync reads its sources from:
//
//   registry.example:
//     images:
//       busybox: []                # every tag
//       team/app: ["1.0", "sha256:..."]
//     images-by-tag-regex:
//       team/tool: ^1\.2\.[0-9]+$
//     images-by-semver:
//       team/base: ">= 3.12, < 4"
//     credentials: {username: me, password: secret}
//     tls-verify: false
//     cert-dir: /etc/certs
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "image/types/types.h"

namespace ferrik {

// A mapping in the order of the file.
template <class T>
using Entries = std::vector<std::pair<std::string, T>>;

struct registrySyncConfig {
  Entries<std::vector<std::string>> Images;  // tags and digests by repository; none: every tag
  Entries<std::string> ImagesByTagRegex;
  Entries<std::string> ImagesBySemver;
  DockerAuthConfig Credentials;
  OptionalBool SkipTLSVerify = OptionalBool::kUnset;
  std::string CertDir;
};
using sourceConfig = Entries<registrySyncConfig>;

Result<sourceConfig> newSourceConfig(const std::string& path);

}  // namespace ferrik
