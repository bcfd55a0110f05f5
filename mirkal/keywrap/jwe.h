// Wraps keys as a JWE (RFC 7516) for RSA and EC public keys.
#pragma once

#include <memory>

#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

std::unique_ptr<KeyWrapper> NewJweKeyWrapper();

}  // namespace mirkal::keywrap
