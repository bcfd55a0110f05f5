// Asking for a password on a terminal.
#pragma once

#include <functional>

#include "base/context.h"
#include "base/error.h"
#include "base/secret.h"

namespace password {

// Reads one line with echo switched off. `prompt` asks for it, and runs when echo is off already: a script
// answers at once, and what it types must not be shown. The terminal gets its settings back on every way out,
// also when the context ends, or SIGINT or SIGTERM arrives, which fails the call with "interrupted". Echo
// stays off when the program is stopped and continued. One call at a time.
Result<Secret> Read(const Context& ctx, int terminal, const std::function<Status()>& prompt);

}  // namespace password
