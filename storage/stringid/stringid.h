// The IDs that the store gives to its records: 64 lower-case hexadecimal digits. Any thread may call.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace storage::stringid {

// One whose short form does not read as a number.
std::string GenerateRandomID();
// The short form: at most 12 characters, and of a digest those behind the colon.
std::string TruncateID(std::string_view id);
// `image ID "xyz" is invalid` unless it has the form of a generated one.
Status ValidateID(std::string_view id);

}  // namespace storage::stringid
