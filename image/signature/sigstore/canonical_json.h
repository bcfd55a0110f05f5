// JSON in the form over which a transparency log signs.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace signature::sigstore {

// The one form that all equal documents have (RFC 8785), so that a signature outlives a reordering of
// members: no white space, members in the order of their UTF-16 names, numbers as a double prints shortest.
Result<std::string> CanonicalJson(std::string_view document);

}  // namespace signature::sigstore
