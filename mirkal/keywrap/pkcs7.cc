// The libraries that write enveloped data put AES-GCM into another structure, so this one is put together and
// taken apart here:
//
//   ContentInfo     SEQUENCE { envelopedData, [0] EnvelopedData }
//   EnvelopedData   SEQUENCE { 0, SET OF Recipient, Content }
//   Recipient       SEQUENCE { 0, SEQUENCE { issuer, serial number }, algorithm, OCTET STRING wrapped key }
//   Content         SEQUENCE { data, SEQUENCE { aes128-GCM, SEQUENCE { nonce, 16 } },
//                              [0] ciphertext and tag }
#include "mirkal/keywrap/pkcs7.h"

#include <optional>

#include "base/crypto.h"
#include "base/text.h"
#include "mirkal/keywrap/keys.h"

namespace mirkal::keywrap {

namespace {

using std::string_view_literals::operator""sv;  // some hold a zero

// ---- DER ----

enum DerTag : uint8_t {
  kInteger = 0x02,
  kOctets = 0x04,
  kObject = 0x06,
  kSequence = 0x30,
  kSet = 0x31,
  kFirst = 0x80,       // [0], a plain value
  kFirstGroup = 0xa0,  // [0], made of others
};

// Writes tag, length and content. Below 128 the length is one byte; from there on a first byte
// tells how many length bytes follow, highest first. For 300 bytes of content (0x12c) the loop
// yields 01 2c, and the header after the tag is 82 01 2c.
std::string der(DerTag tag, std::string_view content) {
  std::string result(1, static_cast<char>(tag));
  if (content.size() < 128) {
    result += static_cast<char>(content.size());
  } else {
    std::string size;
    for (size_t left = content.size(); left; left >>= 8) size.insert(size.begin(), static_cast<char>(left));
    result += static_cast<char>(0x80 | size.size());
    result += size;
  }
  return result.append(content);
}

// The object identifiers are bare contents without tag and length. So der(kObject, …) can write
// them, and what Take(kObject) returns can be compared with them directly.
constexpr std::string_view kEnvelopedData = "\x2a\x86\x48\x86\xf7\x0d\x01\x07\x03"sv;
constexpr std::string_view kData = "\x2a\x86\x48\x86\xf7\x0d\x01\x07\x01"sv;
constexpr std::string_view kRsaEncryption = "\x2a\x86\x48\x86\xf7\x0d\x01\x01\x01"sv;
constexpr std::string_view kAes128Gcm = "\x60\x86\x48\x01\x65\x03\x04\x01\x06"sv;
// Unlike the constants above, this is a finished value with its tag and length, and is appended
// without der().
constexpr std::string_view kNull = "\x05\x00"sv;

// Takes values off a text. After the first that isn't as expected it gives empty ones, and Ok tells so.
class DerReader {
 public:
  // The reader copies nothing: what it returns points into the given text, which must live longer.
  explicit DerReader(std::string_view text) : rest_(text) {}

  // The content of the next value, which must have this tag.
  std::string_view Take(DerTag tag) {
    // At the end of the text Next gives -1, which equals no tag, so a missing value fails just as
    // a wrong one does.
    if (Next() != tag) return fail();
    return takeAny(nullptr);
  }
  // The next value with its tag and length.
  std::string_view Whole() {
    // Stays empty if takeAny fails, as that sets it only once the value is known to be there in
    // full.
    std::string_view whole;
    takeAny(&whole);
    return whole;
  }
  int Next() const { return rest_.empty() ? -1 : static_cast<uint8_t>(rest_[0]); }
  bool Ok() const { return ok_; }

 private:
  std::string_view fail() {
    ok_ = false;
    // Dropping the rest makes each later Take fail and Next return -1, so that loops over a reader
    // end, and callers may check Ok once after several steps.
    rest_ = {};
    return {};
  }
  std::string_view takeAny(std::string_view* whole) {
    if (rest_.size() < 2) return fail();
    size_t size = static_cast<uint8_t>(rest_[1]), head = 2;
    if (size >= 0x80) {
      const size_t bytes = size & 0x7f;
      // Refuses a length left open (0x80) and one of more than four bytes, and makes sure that the
      // length bytes are there before they are read.
      if (bytes == 0 || bytes > 4 || rest_.size() < 2 + bytes) return fail();
      // For 82 01 2c, `bytes` is 2 and `head` runs from 2 to 4, while `size` becomes 1 and then
      // 0x12c, which is 300.
      for (size = 0; head < 2 + bytes; ++head) size = size << 8 | static_cast<uint8_t>(rest_[head]);
    }
    // `head` is at most the size of the rest by now, so the subtraction can't wrap around. Adding
    // `size` to `head` instead isn't needed.
    if (size > rest_.size() - head) return fail();
    const std::string_view content = rest_.substr(head, size);
    if (whole) *whole = rest_.substr(0, head + size);
    rest_.remove_prefix(head + size);
    return content;
  }

  std::string_view rest_;
  bool ok_ = true;
};

// ---- Enveloped data ----

// What a recipient is found by: the issuer's name and the serial number, as the certificate has them.
std::string issuerAndSerial(const X509* certificate) {
  // With a null pointer to start from, OpenSSL allocates the buffer itself, and it has to be freed
  // here after the copy. A negative size means failure and gives an empty text.
  const auto encoded = [](auto write) {
    unsigned char* bytes = nullptr;
    const int size = write(&bytes);
    std::string text(reinterpret_cast<char*>(bytes), static_cast<size_t>(std::max(size, 0)));
    OPENSSL_free(bytes);
    return text;
  };
  // Both parts keep their own tag and length. The result must match, byte for byte, what parse
  // takes with Whole(), since open looks recipients up by it.
  return der(kSequence, encoded([&](unsigned char** out) {
                          return i2d_X509_NAME(X509_get_issuer_name(certificate), out);
                        }) + encoded([&](unsigned char** out) {
                          return i2d_ASN1_INTEGER(X509_get0_serialNumber(certificate), out);
                        }));
}

// Encrypts the data once under a fresh key, then wraps that key separately for each certificate.
// One certificate that can't be used fails the whole call.
Result<std::string> seal(const std::vector<crypto::Certificate>& certificates, const Secret& data) {
  const Secret key(TRY(crypto::RandomBytes(16)));
  const std::string nonce = TRY(crypto::RandomBytes(12));
  // Without the sv suffix the literal would end at its zero, and the integer would have no
  // content.
  const std::string version = der(kInteger, "\0"sv);
  std::string recipients;
  for (const crypto::Certificate& certificate : certificates) {
    const std::string wrapped =
        TRY(crypto::RsaEncrypt(X509_get0_pubkey(certificate.get()), crypto::RsaPadding::kPkcs1, key.Reveal()),
            "PKCS7: cannot encrypt for a certificate");
    recipients += der(kSequence, version + issuerAndSerial(certificate.get()) +
                                     der(kSequence, der(kObject, kRsaEncryption).append(kNull)) +
                                     der(kOctets, wrapped));
  }
  // The nonce has to travel with the message, as it is random for each call. The integer is 16,
  // the length of the tag.
  const std::string parameters = der(kSequence, der(kOctets, nonce) + der(kInteger, "\x10"));
  const std::string sealed = TRY(crypto::SealGcm(key.Reveal(), nonce, "", data.Reveal()));
  const std::string content =
      der(kSequence,
          der(kObject, kData) + der(kSequence, der(kObject, kAes128Gcm) + parameters) + der(kFirst, sealed));
  const std::string enveloped = der(kSequence, version + der(kSet, recipients) + content);
  return der(kSequence, der(kObject, kEnvelopedData) + der(kFirstGroup, enveloped));
}

struct Envelope {
  // Copies rather than views, so an Envelope doesn't depend on the blob it was read from.
  std::map<std::string, std::string> keys;  // wrapped, by issuer and serial number
  std::string nonce, sealed;
};

// Goes down through the nested values with one reader for each level. A reader that fails hands an
// empty text to the next level, which then fails too, so only some places need a check of their
// own.
Result<Envelope> parse(std::string_view text) {
  Envelope envelope;
  DerReader outer(DerReader(text).Take(kSequence));
  if (outer.Take(kObject) != kEnvelopedData) return Errorf("not enveloped data");
  DerReader enveloped(DerReader(outer.Take(kFirstGroup)).Take(kSequence));
  enveloped.Take(kInteger);
  DerReader recipients(enveloped.Take(kSet));
  // A value that isn't a sequence leaves `recipient` empty, and the check of Ok below then leaves
  // the loop.
  while (recipients.Next() != -1) {
    DerReader recipient(recipients.Take(kSequence));
    recipient.Take(kInteger);
    const std::string_view name = recipient.Whole();
    recipient.Take(kSequence);
    const std::string_view key = recipient.Take(kOctets);
    if (!recipient.Ok()) return Errorf("invalid recipient");
    // If two recipients have the same issuer and serial number, emplace keeps the first.
    envelope.keys.emplace(name, key);
  }

  // Whatever went wrong in `enveloped` shows here: its content comes out empty, and then the
  // comparison of the algorithm fails.
  DerReader content(enveloped.Take(kSequence));
  content.Take(kObject);
  DerReader algorithm(content.Take(kSequence));
  if (algorithm.Take(kObject) != kAes128Gcm) return Errorf("unsupported content encryption");
  envelope.nonce = DerReader(algorithm.Take(kSequence)).Take(kOctets);
  // seal writes the plain form. The other one holds octet strings, whose contents are joined in
  // order: pieces of 1000 and 24 bytes give 1024.
  if (content.Next() == kFirst) {
    envelope.sealed = content.Take(kFirst);
  } else {  // in pieces, or inside a value of its own: the same to a reader
    DerReader pieces(content.Take(kFirstGroup));
    while (pieces.Next() != -1) envelope.sealed += pieces.Take(kOctets);
    if (!pieces.Ok()) return Errorf("invalid content");
  }
  // The reader that took the nonce was a temporary and its Ok is lost, so an empty nonce stands
  // for its failure.
  if (!content.Ok() || !algorithm.Ok() || envelope.nonce.empty()) return Errorf("invalid content");
  return envelope;
}

// Gives nothing, rather than an error, when the certificate is no recipient or a step fails, so
// that UnwrapKey can go on to the next pair. `key` may be null, as PlatformKey gives null for some
// kinds.
std::optional<Secret> open(const Envelope& envelope, const X509* certificate, EVP_PKEY* key) {
  const auto wrapped = envelope.keys.find(issuerAndSerial(certificate));
  if (wrapped == envelope.keys.end() || !key) return std::nullopt;
  const auto content_key = crypto::RsaDecrypt(key, crypto::RsaPadding::kPkcs1, wrapped->second);
  if (!content_key) return std::nullopt;
  // GCM checks its tag, so a content key that came out wrong is noticed here and doesn't yield
  // garbage.
  auto data = crypto::OpenGcm(*content_key, envelope.nonce, "", envelope.sealed);
  if (!data) return std::nullopt;
  return Secret(std::move(*data));
}

// ---- The wrapper ----

Result<std::vector<crypto::Certificate>> certificatesOf(const Parameters& parameters) {
  std::vector<crypto::Certificate> certificates;
  // One certificate that can't be parsed fails the call, even if others would do.
  for (const Secret& text : Values(parameters, "x509s")) {
    certificates.push_back(TRY(ParseCertificate(text.Reveal(), "PKCS7")));
  }
  return certificates;
}

class pkcs7KeyWrapper : public KeyWrapper {
 public:
  std::string GetAnnotationID() const override { return "org.opencontainers.image.enc.keys.pkcs7"; }

  Result<std::string> WrapKeys(const Context&, const EncryptConfig& config,
                               const Secret& options) const override {
    const auto certificates = TRY(certificatesOf(config.Parameters));
    // Must come before seal, which would otherwise make an envelope that nobody can open, and the
    // caller would take it for a wrapped key.
    if (certificates.empty()) return std::string();
    return seal(certificates, options);
  }

  Result<Secret> UnwrapKey(const Context&, const DecryptConfig& config,
                           std::string_view blob) const override {
    const auto& keys = Values(config.Parameters, "privkeys");
    const auto& passwords = Values(config.Parameters, "privkeys-passwords");
    if (keys.empty()) return Errorf("no private keys found for PKCS7 decryption");
    // Unlike the OpenPGP wrapper, this one wants a password for each key, an empty one if need be.
    // The loop below relies on it when it reads passwords[i].
    if (keys.size() != passwords.size()) {
      return Errorf("private key password array length must be same as that of private keys");
    }
    const auto certificates = TRY(certificatesOf(config.Parameters));
    if (certificates.empty()) return Errorf("no x509 certificates found needed for PKCS7 decryption");
    const Envelope envelope = TRY(parse(blob), "could not parse PKCS7 packet");

    for (size_t i = 0; i < keys.size(); ++i) {
      // A key that can't be parsed ends the search, even if a later one would fit.
      const AnyKey key = TRY(ParsePrivateKey(keys[i].Reveal(), passwords[i], "PKCS7"));
      // Nothing says which certificate belongs to which key, so every pair is tried: two keys and
      // three certificates make up to six attempts. Those whose certificate isn't in the envelope
      // end before any decryption.
      for (const crypto::Certificate& certificate : certificates) {
        if (auto options = open(envelope, certificate.get(), PlatformKey(key))) return std::move(*options);
      }
    }
    return Errorf("PKCS7: No suitable private key found for decryption");
  }

  // Certificates are needed too, but their absence is left for UnwrapKey to report.
  bool NoPossibleKeys(const Parameters& parameters) const override {
    return !parameters.contains("privkeys");
  }
  std::vector<Secret> GetPrivateKeys(const Parameters& parameters) const override {
    return Values(parameters, "privkeys");
  }
  Result<std::vector<std::string>> GetRecipients(std::string_view) const override {
    return std::vector<std::string>{"[pkcs7]"};
  }
};

}  // namespace

std::unique_ptr<KeyWrapper> NewPkcs7KeyWrapper() { return std::make_unique<pkcs7KeyWrapper>(); }

}  // namespace mirkal::keywrap
