/*
 * Encrypts and decrypts a layer as a stream while a second thread computes the authentication code
 * of the ciphertext. Encrypt puts a tee around the encrypting reader; it feeds the Authenticator
 * and, at the end, stores the code where the finalizer finds it. Decrypt checks the options and
 * returns a DecryptingReader, which passes each piece of ciphertext to its own Authenticator
 * before decrypting it and compares the codes when the source ends.
 */
#include "mirkal/cipher.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>

#include <cstring>

#include "base/crypto.h"
#include "base/text.h"

namespace mirkal {

namespace {

constexpr size_t kKeySize = 32;
constexpr size_t kNonceSize = 16;
// The tests have this number written out, so they must change with it.
constexpr size_t kHeldBack = 10240;

// AES-CTR: encrypting and decrypting are the same.
class Stream {
 public:
  static Result<Stream> New(const std::string& key, const std::string& nonce) {
    // Checked here because OpenSSL gets bare pointers and would read 32 and 16 bytes whatever the
    // strings hold.
    if (key.size() != kKeySize) {
      return Errorf("invalid key length of {} bytes; need {} bytes", key.size(), kKeySize);
    }
    if (nonce.size() != kNonceSize) {
      return Errorf("invalid nonce length of {} bytes; need {} bytes", nonce.size(), kNonceSize);
    }
    Stream stream;
    if (EVP_EncryptInit_ex2(stream.context_.get(), EVP_aes_256_ctr(), crypto::Bytes(key),
                            crypto::Bytes(nonce), nullptr) != 1) {
      return Errorf("could not create the AES cipher: {}", Wrap(crypto::LastError()));
    }
    return stream;
  }

  // `to` may be `from`.
  Status Apply(char* to, const char* from, size_t size) {
    // Counter mode gives as many bytes as it takes, so `done` isn't needed and no final call
    // follows. The context continues where the last call stopped: data must come in order, with no
    // byte skipped or repeated.
    int done = 0;
    if (EVP_EncryptUpdate(context_.get(), reinterpret_cast<unsigned char*>(to), &done,
                          reinterpret_cast<const unsigned char*>(from), static_cast<int>(size)) != 1) {
      return crypto::LastError();
    }
    return {};
  }

 private:
  crypto::CipherContext context_{EVP_CIPHER_CTX_new()};
};

// The authentication code of what is written to it, computed in a thread of its own.
class Authenticator {
 public:
  // The thread keeps `this`, so the object must not be moved: Encrypt holds it by shared_ptr, and
  // DecryptingReader builds it in place. As writer_ is initialized last, code_ exists before the
  // thread starts.
  Authenticator(const Context& ctx, std::string key)
      : writer_(Consume(ctx, [this, key = std::move(key)](const Context&, Reader& reader) {
          return compute(key, reader);
        })) {}

  Status Write(std::string_view data) { return writer_->Write(data); }
  // Waits for the code of everything that was written.
  Result<std::string> Sum() {
    // Must come before code_ is read, as compute() sets it in the other thread.
    TRY(writer_->Close());
    return code_;
  }

 private:
  Status compute(const std::string& key, Reader& reader) {
    using Mac = crypto::Owner<EVP_MAC, EVP_MAC_free>;
    using MacContext = crypto::Owner<EVP_MAC_CTX, EVP_MAC_CTX_free>;
    const Mac mac(EVP_MAC_fetch(nullptr, "HMAC", nullptr));
    const MacContext context(EVP_MAC_CTX_new(mac.get()));
    // An array, since OpenSSL wants a pointer to writable characters; the length 0 makes it count
    // them itself.
    char method[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, method, 0),
                                     OSSL_PARAM_construct_end()};
    bool good = EVP_MAC_init(context.get(), crypto::Bytes(key), key.size(), parameters) == 1;
    std::string buffer(kBufferSize, '\0');
    // A failed call ends the loop just as the end of the input does; `good` tells the two apart
    // afterwards.
    while (const size_t n = good ? TRY(reader.Read(buffer)) : 0) {
      good = EVP_MAC_update(context.get(), crypto::Bytes(buffer), n) == 1;
    }
    std::string code(EVP_MAX_MD_SIZE, '\0');
    size_t size = 0;
    if (!good || EVP_MAC_final(context.get(), crypto::Bytes(code), &size, code.size()) != 1) {
      return Errorf("could not write to hmac: {}", Wrap(crypto::LastError()));
    }
    code.resize(size);
    code_ = std::move(code);
    return {};
  }

  std::string code_;
  std::unique_ptr<Writer> writer_;  // last: its destructor joins the thread that writes `code_`
};

class EncryptingReader : public Reader {
 public:
  EncryptingReader(std::unique_ptr<Reader> source, Stream stream)
      : source_(std::move(source)), stream_(std::move(stream)) {}
  Result<size_t> Read(std::span<char> buffer) override {
    const size_t n = TRY(source_->Read(buffer));
    TRY(stream_.Apply(buffer.data(), buffer.data(), n));
    return n;
  }

 private:
  std::unique_ptr<Reader> source_;
  Stream stream_;
};

class DecryptingReader : public Reader {
 public:
  DecryptingReader(const Context& ctx, std::unique_ptr<Reader> source, Stream stream, const std::string& key,
                   std::string expected)
      : source_(std::move(source)),
        stream_(std::move(stream)),
        authenticator_(ctx, key),
        expected_(std::move(expected)) {}

  Result<size_t> Read(std::span<char> buffer) override {
    // A failure is final: no later Read may reach the held bytes or call fill() again.
    if (failed_) return *failed_;
    if (!ended_ && end_ - begin_ <= kHeldBack) {
      if (const Status filled = fill(); !filled) {
        failed_ = filled.error();
        return *failed_;
      }
    }
    // With 12000 bytes in the buffer and the source not ended, 1760 are ready. This can't wrap,
    // because fill() leaves more than kHeldBack or sets ended_.
    const size_t ready = end_ - begin_ - (ended_ ? 0 : kHeldBack);
    const size_t n = std::min(buffer.size(), ready);
    TRY(stream_.Apply(buffer.data(), ciphertext_.data() + begin_, n));
    begin_ += n;
    return n;
  }

 private:
  // Moves what is held back to the front and fills the rest. Afterwards there is more than that, or the
  // source has ended and was found genuine.
  Status fill() {
    std::memmove(ciphertext_.data(), ciphertext_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    const std::span<char> room = std::span(ciphertext_).subspan(end_);
    const size_t n = TRY(ReadUpTo(*source_, room));
    // Only the new bytes: those moved to the front were written by an earlier call.
    TRY(authenticator_.Write({room.data(), n}));
    end_ += n;
    // Less than the room means that the source has ended. If the end falls exactly on a full
    // buffer, the next call reads 0 bytes and checks the code then.
    if (n == room.size()) return {};

    const std::string actual = TRY(authenticator_.Sum());
    // The sizes are compared first because CRYPTO_memcmp reads actual.size() bytes from both
    // sides.
    if (actual.size() != expected_.size() ||
        CRYPTO_memcmp(actual.data(), expected_.data(), actual.size()) != 0) {
      // The right code stays secret: with it the public options could be made to fit the changed data.
      return Errorf("could not properly decrypt byte stream; exp hmac: '{}'", Hex(expected_));
    }
    ended_ = true;
    return {};
  }

  std::unique_ptr<Reader> source_;
  Stream stream_;
  Authenticator authenticator_;
  std::string expected_;
  std::string ciphertext_ = std::string(kBufferSize + kHeldBack, '\0');
  size_t begin_ = 0, end_ = 0;  // of what was read and not yet delivered
  bool ended_ = false;
  std::optional<Error> failed_;
};

}  // namespace

// The pointer leads into this object and lasts no longer than the option. A private option that is
// present but empty still wins.
const json::Bytes* LayerBlockCipherOptions::GetOpt(const std::string& name) const {
  for (const CipherOptions* options : {&Private.CipherOptions, &Public.CipherOptions}) {
    if (const auto found = options->find(name); found != options->end()) return &found->second;
  }
  return nullptr;
}

Result<Encryption> Encrypt(const Context& ctx, std::unique_ptr<Reader> source) {
  LayerBlockCipherOptions options;
  const std::string key = options.Private.SymmetricKey = TRY(crypto::RandomBytes(kKeySize));
  const std::string nonce = options.Private.CipherOptions["nonce"] =
      TRY(crypto::RandomBytes(kNonceSize), "unable to generate random nonce");
  options.Public.CipherType = kAes256CtrHmacSha256;

  Stream stream = TRY(Stream::New(key, nonce));
  const auto authenticator = std::make_shared<Authenticator>(ctx, key);
  // Empty until the stream's end was read, which is how the finalizer can tell. Shared, so that it
  // outlives the stream.
  const auto code = std::make_shared<std::string>();
  // The tee is outside the encryption, so the code covers the ciphertext, as Decrypt expects.
  auto reader = std::make_unique<TeeReader>(
      std::make_unique<EncryptingReader>(std::move(source), std::move(stream)),
      [authenticator](std::string_view ciphertext) { return authenticator->Write(ciphertext); },
      [authenticator, code]() -> Status {
        *code = TRY(authenticator->Sum());
        return {};
      });
  return Encryption{std::move(reader), [options, code]() -> Result<LayerBlockCipherOptions> {
                      if (code->empty()) return Errorf("Read()ing not complete, unable to finalize");
                      LayerBlockCipherOptions final = options;
                      final.Public.Hmac = *code;
                      return final;
                    }};
}

Result<std::unique_ptr<Reader>> Decrypt(const Context& ctx, std::unique_ptr<Reader> source,
                                        const LayerBlockCipherOptions& options) {
  if (options.Public.CipherType.empty()) return Errorf("no cipher type provided");
  if (options.Public.CipherType != kAes256CtrHmacSha256) {
    return Errorf("unsupported cipher type: {}", options.Public.CipherType);
  }
  const std::string& key = options.Private.SymmetricKey;
  // A missing nonce becomes an empty one, which Stream::New refuses as 0 bytes long.
  const json::Bytes* nonce = options.GetOpt("nonce");
  Stream stream = TRY(Stream::New(key, nonce ? *nonce : json::Bytes()));
  // Without this, the mismatch would show only after the whole source had been read.
  if (options.Public.Hmac.empty()) return Errorf("HMAC is not provided for decryption process");
  return std::make_unique<DecryptingReader>(ctx, std::move(source), std::move(stream), key,
                                            options.Public.Hmac);
}

}  // namespace mirkal
