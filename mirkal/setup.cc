/*
 * Puts each way of wrapping layer keys under the name it is registered by: four fixed ones first,
 * then those that the configuration adds.
 */
#include "mirkal/setup.h"

#include "base/log.h"
#include "mirkal/keywrap/jwe.h"
#include "mirkal/keywrap/keyprovider.h"
#include "mirkal/keywrap/pgp.h"
#include "mirkal/keywrap/pkcs11.h"
#include "mirkal/keywrap/pkcs7.h"
#include "mirkal/pkcs11/token.h"

namespace mirkal {

void RegisterEntries() { pkcs11::RegisterEntry(); }

void RegisterKeyWrappers() {
  keywrap::RegisterKeyWrapper("pgp", keywrap::NewGpgKeyWrapper());
  keywrap::RegisterKeyWrapper("jwe", keywrap::NewJweKeyWrapper());
  keywrap::RegisterKeyWrapper("pkcs7", keywrap::NewPkcs7KeyWrapper());
  keywrap::RegisterKeyWrapper("pkcs11", keywrap::NewPkcs11KeyWrapper());
  const auto providers = keywrap::GetKeyProviders();
  if (!providers) {
    LogError("{}", providers.error());
    return;
  }
  // The prefix keeps the names apart: a provider called "pgp" becomes "provider.pgp" and can't
  // collide with the wrapper above.
  for (const auto& [name, attrs] : *providers) {
    keywrap::RegisterKeyWrapper("provider." + name, keywrap::NewKeyProviderKeyWrapper(name, attrs));
  }
}

}  // namespace mirkal
