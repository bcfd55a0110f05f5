// From what a user writes on the command line to a CryptoConfig.
//
// Recipients:  jwe:FILE  pkcs7:FILE  pkcs11:FILE  pgp:NAME-OR-ADDRESS  provider:NAME[:VALUE]
// Keys:        FILE[:PASSWORD]  provider:NAME[:VALUE]
//              where PASSWORD is file=PATH, pass=TEXT, fd=NUMBER or the password itself
#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "mirkal/config/config.h"

namespace mirkal {

// What encrypts for the recipients and decrypts with the keys; without any of either both records are absent.
Result<CryptoConfig> CreateCryptoConfig(const Context& ctx, const std::vector<std::string>& recipients,
                                        const std::vector<std::string>& keys);
// What decrypts with the keys; of the recipients only the certificates count.
Result<CryptoConfig> CreateDecryptCryptoConfig(const std::vector<std::string>& keys,
                                               const std::vector<std::string>& recipients);

}  // namespace mirkal
