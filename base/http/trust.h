// What TLS connections are made with. For the files of this folder.
#pragma once

#include <openssl/ssl.h>

#include <memory>
#include <mutex>
#include <string>

#include "base/http/curl.h"
#include "base/http/http.h"

namespace http {

// A TlsConfig in the form that connections use, with the TLS sessions made under it. There is one for all
// equal configurations of the process. A session must not outlive its trust: resuming one checks no
// certificate.
class Trust {
 public:
  static std::shared_ptr<Trust> For(const TlsConfig& config);
  ~Trust() {
    curl().share_cleanup(share_);
    X509_STORE_free(store_);
  }
  void Apply(CURL* easy);
  void Prepare(SSL_CTX* connection);

 private:
  explicit Trust(const TlsConfig& config);
  static std::string fingerprint(const TlsConfig& config);
  static int chooseCertificate(SSL* ssl, void* self);

  const TlsConfig config_;
  std::string ciphers_;
  std::once_flag store_made_;
  X509_STORE* store_ = nullptr;
  CURLSH* share_;
  std::mutex locks_[CURL_LOCK_DATA_LAST];
};

}  // namespace http
