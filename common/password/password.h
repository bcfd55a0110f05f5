// Asking for a password on a terminal.
#pragma once

#include "base/error.h"
#include "base/secret.h"

namespace password {

// Reads one line with echo switched off. The terminal gets its settings back on every way out, also when
// SIGINT or SIGTERM arrives, which fails the call with "interrupted". One call at a time.
Result<Secret> Read(int terminal);

}  // namespace password
