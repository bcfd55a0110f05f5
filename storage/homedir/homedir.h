// The directories of the user who runs the tool.
#pragma once

#include <string>

#include "base/error.h"

namespace storage::homedir {

// The home directory, or "" when there is none.
std::string Get();
// XDG_DATA_HOME, else .local/share in the home directory.
Result<std::string> GetDataHome();
// For what lasts until the user logs out: XDG_RUNTIME_DIR with its links resolved, else a directory that only
// this user can write, /run/user/<uid> or storage-run-<uid> in TMPDIR. Found once.
Result<std::string> GetRuntimeDir();

}  // namespace storage::homedir
