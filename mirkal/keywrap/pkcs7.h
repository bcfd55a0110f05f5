// Wraps keys as PKCS#7 enveloped data (RFC 5652, with AES-GCM by RFC 5084) for certificates with RSA keys.
#pragma once

#include <memory>

#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

std::unique_ptr<KeyWrapper> NewPkcs7KeyWrapper();

}  // namespace mirkal::keywrap
