// What `main` calls to make layer encryption work.
#pragma once

namespace mirkal {

// Before reexec::Init: the entry in which PKCS#11 modules are run.
void RegisterEntries();
// After it, before any thread: the wrappers for OpenPGP, JWE, PKCS#7 and PKCS#11, and one for each key
// provider that MIRKAL_KEYPROVIDER_CONFIG names. A configuration that can't be read is logged and leaves only
// the four.
void RegisterKeyWrappers();

}  // namespace mirkal
