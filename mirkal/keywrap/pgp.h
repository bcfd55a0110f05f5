// Wraps keys as OpenPGP messages.
#pragma once

#include <memory>

#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

std::unique_ptr<KeyWrapper> NewGpgKeyWrapper();

}  // namespace mirkal::keywrap
