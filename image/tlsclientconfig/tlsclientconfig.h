// The certificates that a user keeps for one server, in a directory of its own: *.crt are roots to trust
// beside the system's, NAME.cert with NAME.key is a client certificate. Everything else there is ignored.
#pragma once

#include <string>

#include "base/error.h"
#include "base/http/http.h"

namespace tlsclientconfig {

// Adds them to `config`. A directory that is not there or may not be read adds nothing; a certificate without
// its key is an error.
Status SetupCertificates(const std::string& directory, http::TlsConfig& config);

}  // namespace tlsclientconfig
