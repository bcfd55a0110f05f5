// The functions that templates call.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "common/report/value.h"

namespace report {

using Arguments = std::span<const Value>;
using Function = Result<Value> (*)(Arguments arguments);

// Null when there is none. "and" and "or" are here for their names: the template evaluates them itself, since
// they leave out arguments that no longer matter.
Function FindFunction(std::string_view name);

}  // namespace report
