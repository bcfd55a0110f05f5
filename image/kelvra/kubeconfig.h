// Where a kelvra cluster's API server is and how to authenticate to it: the user's kubeconfig files, merged,
// and of them the current context with its cluster and user. Everything is read afresh for each client.
#pragma once

#include <string>
#include <vector>

#include "base/error.h"
#include "base/http/http.h"
#include "base/secret.h"
#include "base/url.h"

namespace kelvra {

struct restConfig {
  std::string Host;
  std::string Username;
  Secret Password, BearerToken;
  std::string CAFile, CertFile, KeyFile;
  std::string CAData, CertData;
  Secret KeyData;
  bool Insecure = false;

  bool HasCA() const { return !CAFile.empty() || !CAData.empty(); }
  bool HasCertAuth() const { return !CertFile.empty() || !CertData.empty(); }
  // For the log, without secrets.
  std::string Describe() const;
};

// The files that apply, in order: those of KUBECONFIG, else ~/.kube/config.
std::vector<std::string> kubeconfigPaths();
// Fails for a file that cannot be read or understood (one that is not there is no error), and for a context
// whose cluster or user makes no sense: "invalid configuration: …".
Result<restConfig> loadClientConfig(const std::vector<std::string>& paths);

struct restClient {
  Url base;
  http::Options options;
};
Result<restClient> restClientFor(const restConfig& config);

}  // namespace kelvra
