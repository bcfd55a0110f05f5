/*
 * Decides whether a certificate entitles its key to vouch for a signature, and hands out that key.
 * verifyRekorFulcio takes the time from the log entry and passes it to
 * verifyFulcioCertificateAtTime. There the PEM texts are parsed and the chain is built to the
 * configured roots as of that time; only then are the issuer and the e-mail address read from the
 * leaf and compared with what the trust root demands. The key is taken out last, so a caller gets
 * one only when these checks have passed. CertificatesFromPem stands apart as the lenient reader
 * of PEM texts.
 */
#include "image/signature/sigstore/fulcio.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "image/signature/common/errors.h"
#include "image/signature/sigstore/keys.h"
#include "image/signature/sigstore/rekor.h"

namespace signature::sigstore {

namespace {

using GeneralNames = crypto::Owner<GENERAL_NAMES, GENERAL_NAMES_free>;
using StoreContext = crypto::Owner<X509_STORE_CTX, X509_STORE_CTX_free>;

template <class... Args>
Error refuse(fmt::format_string<Args...> format, Args&&... args) {
  return Refuse<InvalidSignatureError>(format, std::forward<Args>(args)...);
}

// Frees the certificates along with the stack, which has taken them over; sk_X509_free alone would
// leave them behind.
void freeCertificates(STACK_OF(X509) * certificates) { sk_X509_pop_free(certificates, X509_free); }
using CertificateStack = crypto::Owner<STACK_OF(X509), freeCertificates>;

// Copies by length and not up to a zero byte, so a value with a zero byte inside stays whole and
// does not equal its own beginning when compared.
std::string text(const ASN1_STRING* value) {
  return std::string(reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                     static_cast<size_t>(ASN1_STRING_length(value)));
}

Result<crypto::Certificate> fromDer(std::string_view der) {
  return crypto::ParseDer<crypto::Certificate>(der, "certificate", d2i_X509);
}

// A text that consists of certificates.
Result<std::vector<crypto::Certificate>> readCertificates(std::string_view pem) {
  std::vector<crypto::Certificate> certificates;
  // An empty text gives an empty list and no error, so callers judge the count themselves. A rest
  // that yields no block, or a block of another type, fails the whole list, unlike in
  // CertificatesFromPem.
  for (pem = TrimSpace(pem); !pem.empty(); pem = TrimSpace(pem)) {
    const auto block = crypto::TakePem(pem);
    if (!block) return Errorf("error during PEM decoding");
    if (block->type != "CERTIFICATE") return Errorf("unexpected PEM block {}", Quote(block->type));
    certificates.push_back(TRY(fromDer(block->der.Reveal())));
  }
  return certificates;
}

// ---- The issuer of the login ----

Result<std::string> characterString(const std::string& der) {
  // d2i_ASN1_TYPE moves `at` past what it has read, and the check for trailing data relies on
  // that. The bytes 0c 03 61 62 63 give the text abc and leave `at` at the end; with one more byte
  // behind them `at` stops short of it and the value is refused.
  const unsigned char* at = crypto::Bytes(der);
  const crypto::Owner<ASN1_TYPE, ASN1_TYPE_free> value(
      d2i_ASN1_TYPE(nullptr, &at, static_cast<long>(der.size())));
  if (!value) {
    return refuse("invalid ASN.1 in OIDC issuer v2 extension: {}", crypto::LastError());
  }
  const int type = ASN1_TYPE_get(value.get());
  // ASN1_TYPE is a union that holds a string only for certain types, so this has to come before
  // asn1_string is read.
  if (type != V_ASN1_UTF8STRING && type != V_ASN1_PRINTABLESTRING && type != V_ASN1_IA5STRING) {
    return refuse("invalid ASN.1 in OIDC issuer v2 extension: it holds no text");
  }
  if (at != crypto::Bytes(der) + der.size()) {
    return refuse("invalid ASN.1 in OIDC issuer v2 extension, trailing data");
  }
  return text(value->value.asn1_string);
}

std::string identifier(const ASN1_OBJECT* object) {
  char name[80] = "";
  // The 1 asks for the dotted number even where OpenSSL knows a name. A number too long for the
  // buffer is cut at 79 characters, which is still longer than the identifiers it is compared
  // with, so it matches neither.
  OBJ_obj2txt(name, sizeof name, object, 1);
  return name;
}

// ---- The chain ----

// Whether the certificate allows signatures of code, as far as it limits its use at all. OpenSSL knows no
// such purpose before 3.2.
bool allowsCodeSigning(X509* certificate) {
  // UINT32_MAX is OpenSSL's answer for a certificate without the extension. One that lists server
  // authentication alone has neither of the two bits and is turned down.
  const uint32_t usage = X509_get_extended_key_usage(certificate);
  return usage == UINT32_MAX || (usage & (XKU_CODE_SIGN | XKU_ANYEKU)) != 0;
}

Status verifyChain(X509_STORE* roots, X509* leaf, STACK_OF(X509) * intermediates, int64_t time) {
  const StoreContext context(X509_STORE_CTX_new());
  if (!context || X509_STORE_CTX_init(context.get(), roots, leaf, intermediates) != 1) {
    return crypto::LastError();
  }
  X509_VERIFY_PARAM* const parameters = X509_STORE_CTX_get0_param(context.get());
  // Validity periods are judged at this moment instead of the present one. Like the flags and the
  // level, it must be set before X509_verify_cert runs.
  X509_VERIFY_PARAM_set_time(parameters, time);
  X509_VERIFY_PARAM_set_flags(parameters,
                              X509_V_FLAG_PARTIAL_CHAIN);  // a root may be an intermediate of others
  X509_VERIFY_PARAM_set_auth_level(parameters, 1);         // neither MD5 nor SHA-1
  // The reason for a failure is kept in the context, not in the error queue, so it can still be
  // read after the queue is cleared. Clearing keeps leftovers out of a later LastError().
  if (X509_verify_cert(context.get()) != 1) {
    ERR_clear_error();
    return Errorf("{}", X509_verify_cert_error_string(X509_STORE_CTX_get_error(context.get())));
  }
  // The chain runs from the leaf to the trusted end, so the limit on use is checked for the
  // issuers too; certificate 1 in the message is the leaf. The context owns this stack, which is
  // why it is not freed here.
  STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context.get());
  for (int i = 0; i < sk_X509_num(chain); ++i) {
    if (!allowsCodeSigning(sk_X509_value(chain, i))) {
      return Errorf("certificate {} of the chain does not allow code signing", i + 1);
    }
  }
  return {};
}

// Only what stands in the alternative name counts: the subject is free text.
std::vector<std::string> emailAddresses(const X509* certificate) {
  std::vector<std::string> addresses;
  // Without the extension this is null, for which sk_GENERAL_NAME_num gives -1: the loop does not
  // run and the list stays empty.
  const GeneralNames names(
      static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
  for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
    const GENERAL_NAME* const name = sk_GENERAL_NAME_value(names.get(), i);
    if (name->type == GEN_EMAIL) addresses.push_back(text(name->d.rfc822Name));
  }
  return addresses;
}

}  // namespace

std::vector<crypto::Certificate> CertificatesFromPem(std::string_view pem) {
  std::vector<crypto::Certificate> certificates;
  while (const auto block = crypto::TakePem(pem)) {
    if (block->type != "CERTIFICATE") continue;
    // A certificate that does not parse is dropped without an error, so the list can be shorter
    // than the text suggests, or empty.
    if (auto certificate = fromDer(block->der.Reveal())) certificates.push_back(std::move(*certificate));
  }
  return certificates;
}

Result<std::string> fulcioIssuerInCertificate(const X509* certificate) {
  std::optional<std::string> v1, v2;
  // Goes through all extensions instead of stopping at the first match, so that a second one of
  // the same kind is noticed.
  for (int i = 0; i < X509_get_ext_count(certificate); ++i) {
    X509_EXTENSION* const extension = X509_get_ext(certificate, i);
    const std::string id = identifier(X509_EXTENSION_get_object(extension));
    const std::string value = text(X509_EXTENSION_get_data(extension));
    if (id == "1.3.6.1.4.1.57264.1.1") {
      if (v1) return refuse("Fulcio certificate has a duplicate OIDC issuer v1 extension");
      // The v1 extension holds the bare characters, while v2 wraps them in an ASN.1 string; hence
      // characterString() there and not here.
      v1 = value;
    } else if (id == "1.3.6.1.4.1.57264.1.8") {
      const std::string issuer = TRY(characterString(value));
      if (v2) return refuse("Fulcio certificate has a duplicate OIDC issuer v2 extension");
      v2 = issuer;
    }
  }
  if (!v1 && !v2) return refuse("Fulcio certificate is missing the issuer extension");
  if (v1 && v2 && *v1 != *v2) {
    return refuse("inconsistent OIDC issuer extension values: v1 {}, v2 {}", Quote(*v1), Quote(*v2));
  }
  // If both are there they are equal by now, so the choice matters only when one is missing.
  return v2 ? *v2 : *v1;
}

Result<crypto::Key> fulcioTrustRoot::verifyFulcioCertificateAtTime(int64_t time, std::string_view certificate,
                                                                   std::string_view chain) const {
  auto chained = readCertificates(chain);
  if (!chained) return refuse("loading certificate chain: {}", chained.error());
  const CertificateStack intermediates(sk_X509_new_null());
  // The last one claims to be the root. Which roots count is not for a signature to say.
  for (size_t i = 0; i + 1 < chained->size(); ++i) {
    // Of three certificates the first two are pushed; of one, none. The condition adds to i
    // because size() - 1 would wrap around for an empty chain. release() hands the certificate to
    // the stack, which frees it.
    sk_X509_push(intermediates.get(), (*chained)[i].release());
  }

  const auto leaves = readCertificates(certificate);
  if (!leaves) return refuse("parsing leaf certificate: {}", leaves.error());
  if (leaves->empty()) return refuse("no certificate found in signature certificate data");
  if (leaves->size() > 1)
    return refuse("unexpected multiple certificates present in signature certificate data");
  // Borrowed from `leaves`, which has to live until the key has been taken.
  X509* const leaf = (*leaves)[0].get();

  // Comes before the extensions are read: until the chain holds, the issuer and the addresses in
  // the leaf are mere claims.
  if (const Status good = verifyChain(caCertificates.get(), leaf, intermediates.get(), time); !good) {
    return refuse("veryfing leaf certificate failed: {}", good.error());
  }
  const std::string issuer = TRY(fulcioIssuerInCertificate(leaf));
  if (issuer != oidcIssuer) return refuse("Unexpected Fulcio OIDC issuer {}", Quote(issuer));
  const std::vector<std::string> addresses = emailAddresses(leaf);
  // One match among several addresses is enough, but it must be exact, including upper and lower
  // case.
  if (std::find(addresses.begin(), addresses.end(), subjectEmail) == addresses.end()) {
    std::vector<std::string> quoted;
    for (const std::string& address : addresses) quoted.push_back(Quote(address));
    return refuse("Required email {} not found (got {})", Quote(subjectEmail), Plain(quoted));
  }
  // X509_get_pubkey takes a reference of its own, so the key outlives the leaf it came from.
  crypto::Key key(X509_get_pubkey(leaf));
  if (!key) return refuse("reading the public key of the certificate: {}", crypto::LastError());
  return key;
}

Result<crypto::Key> verifyRekorFulcio(const std::vector<crypto::Key>& log_keys, const fulcioTrustRoot& root,
                                      std::string_view set, std::string_view base64_signature,
                                      std::string_view certificate, std::string_view chain,
                                      std::string_view payload) {
  // The log's time counts and not the clock, since the certificate has usually expired by the time
  // somebody checks the signature. If the log entry does not hold, its error is returned and the
  // chain is not looked at.
  const int64_t time = TRY(VerifyRekorSET(log_keys, set, certificate, base64_signature, payload));
  return root.verifyFulcioCertificateAtTime(time, certificate, chain);
}

}  // namespace signature::sigstore
