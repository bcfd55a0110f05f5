// A signing key's passphrase, from a file.
#pragma once

#include <string>

#include "base/error.h"
#include "base/secret.h"

namespace signature {

// The first line of the file, without its line break; a carriage return in front of that belongs to the
// passphrase. An empty path is an empty passphrase.
Result<Secret> ReadPassphraseFile(const std::string& path);

}  // namespace signature
