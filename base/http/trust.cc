/*
 * Turns PEM text into certificates and keys, and turns a TlsConfig into the TLS setup that
 * connections share. Trust::For hashes the configuration and hands equal ones the same Trust, so
 * they also share its certificate store, TLS sessions and DNS results. Apply sets the options of
 * an easy handle, while Prepare gives an SSL_CTX the store and, if there are key pairs, the
 * callback that picks a client certificate during the handshake. The slow work, loading roots,
 * waits for the first Prepare.
 */
#include "base/http/trust.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <filesystem>
#include <map>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/environment.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"

namespace http {

namespace {
// The BIO reads the caller's memory without copying it, so the text must outlive it.
crypto::Bio textBio(std::string_view text) {
  return crypto::Bio(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

// A block that fails to parse is skipped and reading goes on behind it; only the end of the input
// stops the loop. Input without certificates gives an empty vector.
std::vector<crypto::Certificate> readCertificates(std::string_view pem) {
  std::vector<crypto::Certificate> found;
  const crypto::Bio bio = textBio(pem);
  while (true) {
    crypto::Certificate next(PEM_read_bio_X509(bio.get(), nullptr, nullptr, nullptr));
    if (next) {
      found.push_back(std::move(next));
    } else if (BIO_eof(bio.get())) {
      break;
    }
  }
  // The last read fails at the end of the input and leaves an error in the thread's queue, where a
  // later TLS call could mistake it for its own.
  ERR_clear_error();
  return found;
}

// Given a null pointer, i2d_X509 allocates the buffer itself, hence the OPENSSL_free. A failed
// encoding gives an empty string.
std::string der(X509* certificate) {
  unsigned char* bytes = nullptr;
  const int size = i2d_X509(certificate, &bytes);
  std::string text(reinterpret_cast<char*>(bytes), size > 0 ? static_cast<size_t>(size) : 0);
  OPENSSL_free(bytes);
  return text;
}
}  // namespace

struct TlsConfig::Certificate {
  crypto::Certificate x509;
};
struct TlsConfig::KeyPair {
  std::vector<crypto::Certificate> chain;  // the client's own first
  crypto::Key key;
};

// Returns how many certificates were added, so zero tells the caller that the text held none.
// Duplicates are kept and counted.
size_t TlsConfig::AddRoots(std::string_view pem) {
  auto found = readCertificates(pem);
  for (auto& x509 : found)
    roots_.push_back(std::make_shared<const Certificate>(Certificate{std::move(x509)}));
  return found.size();
}

// The key must belong to the first certificate, so a chain that starts with its issuer is refused.
// The pair is stored only after all checks, and a failure leaves the configuration as it was.
Status TlsConfig::AddKeyPair(std::string_view certificates, const Secret& key) {
  KeyPair pair;
  pair.chain = readCertificates(certificates);
  if (pair.chain.empty()) return Errorf("failed to find any PEM data in certificate input");
  // An encrypted key must fail rather than ask on the terminal.
  const auto refuse = [](char*, int, int, void*) { return -1; };
  pair.key.reset(PEM_read_bio_PrivateKey(textBio(key.Reveal()).get(), nullptr, refuse, nullptr));
  if (!pair.key) return Errorf("failed to read a private key from the key input: {}", crypto::LastError());
  if (X509_check_private_key(pair.chain[0].get(), pair.key.get()) != 1) {
    ERR_clear_error();
    return Errorf("private key does not match public key");
  }
  key_pairs_.push_back(std::make_shared<const KeyPair>(std::move(pair)));
  return {};
}

std::vector<std::string> RegistryCipherSuites() {
  return {"ECDHE-ECDSA-AES256-GCM-SHA384", "ECDHE-RSA-AES256-GCM-SHA384", "ECDHE-ECDSA-AES128-GCM-SHA256",
          "ECDHE-RSA-AES128-GCM-SHA256",   "ECDHE-ECDSA-AES256-SHA",      "ECDHE-ECDSA-AES128-SHA",
          "ECDHE-RSA-AES256-SHA",          "ECDHE-RSA-AES128-SHA"};
}

// Each part is preceded by its length, so "ab", "c" hashes as "2 ab1 c" and "a", "bc" as "1 a2
// bc". Private keys need no hashing: AddKeyPair has matched each to the first certificate of its
// chain. The order of roots and pairs counts.
std::string Trust::fingerprint(const TlsConfig& config) {
  digest::Hasher all;
  const auto add = [&all](std::string_view part) {
    all.Update(fmt::format("{} ", part.size()));
    all.Update(part);
  };
  add(fmt::format("{} {} {} {}", config.skip_verify, config.system_roots, config.roots_.size(),
                  config.key_pairs_.size()));
  add(Join(config.cipher_suites, ":"));
  for (const auto& root : config.roots_) add(der(root->x509.get()));
  for (const auto& pair : config.key_pairs_) {
    for (const auto& certificate : pair->chain) add(der(certificate.get()));
  }
  return all.Bytes();
}

std::shared_ptr<Trust> Trust::For(const TlsConfig& config) {
  static std::mutex mutex;
  // Never freed, so each Trust lives as long as the process and the raw pointers to it held by
  // callbacks stay valid.
  static auto* known = new std::map<std::string, std::shared_ptr<Trust>>;
  const std::string key = fingerprint(config);
  std::lock_guard lock(mutex);
  std::shared_ptr<Trust>& trust = (*known)[key];
  if (!trust) trust.reset(new Trust(config));
  return trust;
}

namespace {

// The roots of the system are those in one big file and those in a directory, named by their hash. Each of
// the two variables replaces its own default and leaves the other.
//
// The library reads a file of the directory when it is first needed, while parsing the big file takes tens of
// milliseconds. The system's own two hold the same, so its file is read only when its directory is not in
// use.
struct SystemRoots {
  std::string directory;
  std::vector<crypto::Certificate> bundle;

  SystemRoots() {
    const std::string own_file = Getenv(X509_get_default_cert_file_env());
    const std::string own_directory = Getenv(X509_get_default_cert_dir_env());
    const bool system_directory = own_directory.empty();
    directory = system_directory ? X509_get_default_cert_dir() : own_directory;
    if (!own_file.empty()) {
      // A file named by the variable is read even if the directory has hashed names.
      readBundle(own_file.c_str());
    } else if (!system_directory || !hasHashedNames(directory)) {
      for (const char* known : {X509_get_default_cert_file(), "/etc/ssl/certs/ca-certificates.crt"}) {
        if (bundle.empty()) readBundle(known);
      }
    }
  }
  // OpenSSL looks for names such as 5ad8a5d6.0, counting up from .0 when hashes collide. A
  // directory that can't be opened yields no entries, so the answer is false and the big file is
  // read instead.
  static bool hasHashedNames(const std::string& path) {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(path, ignored)) {
      if (entry.path().extension() == ".0") return true;
    }
    return false;
  }
  void readBundle(const char* path) {
    if (const auto text = ReadFile(path, limits::kCertificates)) bundle = readCertificates(*text);
  }
};

X509_STORE* newStore(bool system_roots) {
  X509_STORE* store = X509_STORE_new();
  if (!system_roots) return store;
  // Read once per process and shared by all stores; later changes to the environment have no
  // effect.
  static const auto* const roots = new SystemRoots;
  X509_STORE_load_path(store, roots->directory.c_str());
  for (const auto& root : roots->bundle) X509_STORE_add_cert(store, root.get());
  ERR_clear_error();
  return store;
}

}  // namespace

Trust::Trust(const TlsConfig& config)
    : config_(config), ciphers_(Join(config.cipher_suites, ":")), share_(curl().share_init()) {
  curl().share_setopt(share_, CURLSHOPT_USERDATA, this);
  // The plus makes the lambda a plain function pointer, which curl's variadic setopt needs. There
  // is one lock per kind of data, so a DNS lookup doesn't wait for the session cache.
  curl().share_setopt(
      share_, CURLSHOPT_LOCKFUNC, +[](CURL*, curl_lock_data what, curl_lock_access, void* self) {
        static_cast<Trust*>(self)->locks_[what].lock();
      });
  curl().share_setopt(
      share_, CURLSHOPT_UNLOCKFUNC,
      +[](CURL*, curl_lock_data what, void* self) { static_cast<Trust*>(self)->locks_[what].unlock(); });
  // A resumed session skips the certificate check. Since the fingerprint covers skip_verify, a
  // session made without verification stays out of the cache of a configuration that verifies.
  curl().share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
  curl().share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_DNS);
}

void Trust::Apply(CURL* easy) {
  curl().easy_setopt(easy, CURLOPT_SHARE, share_);
  // This is the minimum; TLS 1.3 remains possible.
  curl().easy_setopt(easy, CURLOPT_SSLVERSION, CURL_SSLVERSION_TLSv1_2);
  curl().easy_setopt(easy, CURLOPT_SSL_VERIFYPEER, config_.skip_verify ? 0L : 1L);
  curl().easy_setopt(easy, CURLOPT_SSL_VERIFYHOST, config_.skip_verify ? 0L : 2L);
  if (!ciphers_.empty()) curl().easy_setopt(easy, CURLOPT_SSL_CIPHER_LIST, ciphers_.c_str());
  // Without this curl would load its default CA files as well. The roots come from the store set
  // in Prepare.
  for (const CURLoption none : {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH})
    curl().easy_setopt(easy, none, nullptr);
}

void Trust::Prepare(SSL_CTX* connection) {
  std::call_once(store_made_, [this] {  // by the first connection that needs it: it can take a while
    store_ = newStore(config_.system_roots);
    for (const auto& root : config_.roots_) X509_STORE_add_cert(store_, root->x509.get());
    // A certificate that is trusted itself needs no issuer.
    X509_STORE_set_flags(store_, X509_V_FLAG_PARTIAL_CHAIN);
  });
  // The context takes its own reference, so one store serves many connections.
  SSL_CTX_set1_cert_store(connection, store_);
  if (!config_.key_pairs_.empty()) SSL_CTX_set_cert_cb(connection, chooseCertificate, this);
}

// A pair fits if any certificate in its chain was issued by an authority the server names: with a
// leaf issued by B and B issued by A, a server naming only A still matches. The first fitting pair
// wins. Returning 1 without a match continues the handshake with no client certificate.
int Trust::chooseCertificate(SSL* ssl, void* self) {
  const STACK_OF(X509_NAME)* authorities = SSL_get0_peer_CA_list(ssl);
  const auto accepted = [authorities](const crypto::Certificate& certificate) {
    if (!authorities || sk_X509_NAME_num(authorities) == 0) return true;
    for (int i = 0; i < sk_X509_NAME_num(authorities); ++i) {
      if (X509_NAME_cmp(sk_X509_NAME_value(authorities, i), X509_get_issuer_name(certificate.get())) == 0)
        return true;
    }
    return false;
  };
  for (const auto& pair : static_cast<Trust*>(self)->config_.key_pairs_) {
    if (std::none_of(pair->chain.begin(), pair->chain.end(), accepted)) continue;
    SSL_use_certificate(ssl, pair->chain[0].get());
    SSL_use_PrivateKey(ssl, pair->key.get());
    // Chain certificates belong to the certificate currently selected, so this must follow
    // SSL_use_certificate.
    SSL_clear_chain_certs(ssl);
    for (size_t i = 1; i < pair->chain.size(); ++i) SSL_add1_chain_cert(ssl, pair->chain[i].get());
    break;
  }
  return 1;
}

}  // namespace http
