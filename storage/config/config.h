// Where the local store lies and which driver serves it: storage.conf and the environment, turned into the
// options that GetStore takes. Root reads the administrator's file, or else the distribution's; an ordinary
// user gets roots of their own and inherits little from those files. A file always replaces the whole record:
// files are never merged.
//
// The defaults are found once a process, and so is their failure. Any thread may ask.
#pragma once

#include <string>

#include "base/error.h"
#include "storage/types/options.h"

namespace storage::config {

// The options of the user who runs the tool, with variables and links in their paths resolved.
Result<StoreOptions> DefaultStoreOptions();

// The options of the whole system, whoever asks: what GetStore falls back on.
Result<StoreOptions> BaseStoreOptions();

// The storage.conf that applies to this user. It need not exist.
Result<std::string> DefaultConfigFile();

// Replaces all of `options` by what the file and the environment say; a missing file says nothing. A failure
// is logged as a warning too, and leaves `options` as they were.
Status ReloadConfigurationFile(const std::string& path, StoreOptions& options);
// The same, unless this file was the last one read and has not been modified since. Here it must exist.
Status ReloadConfigurationFileIfNeeded(const std::string& path, StoreOptions& options);

}  // namespace storage::config
