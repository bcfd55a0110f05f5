// Wraps keys with RSA keys that live in tokens.
#pragma once

#include <memory>

#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

std::unique_ptr<KeyWrapper> NewPkcs11KeyWrapper();

}  // namespace mirkal::keywrap
