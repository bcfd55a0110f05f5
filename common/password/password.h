// Asking for a password on a terminal.
#pragma once

#include <functional>

#include "base/error.h"
#include "base/secret.h"

namespace password {

// Reads one line with echo switched off. `prompt` asks for it, and runs when echo is off already: a script
// answers at once, and what it types must not be shown. The terminal gets its settings back on every way out,
// also when SIGINT or SIGTERM arrives, which fails the call with "interrupted". One call at a time.
Result<Secret> Read(int terminal, const std::function<Status()>& prompt);

}  // namespace password
