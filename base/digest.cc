/*
 * Parses, checks and computes digests written as "algorithm:hex". One table, method(), decides
 * which algorithms exist, and both validation and hashing go through it. A Hasher takes data piece
 * by piece and can be asked for its sum at any point, which Verify uses to check a stream while
 * somebody else reads it.
 */
#include "base/digest.h"

#include <openssl/evp.h>

#include <algorithm>

#include "base/text.h"

namespace digest {

namespace {

const EVP_MD* method(std::string_view algorithm) {
  if (algorithm == kSha256) return EVP_sha256();
  if (algorithm == kSha384) return EVP_sha384();
  if (algorithm == kSha512) return EVP_sha512();
  return nullptr;
}

EVP_MD_CTX* context(void* c) { return static_cast<EVP_MD_CTX*>(c); }

}  // namespace

std::string_view Digest::Algorithm() const {
  const size_t colon = text_.find(':');
  return colon == text_.npos ? std::string_view() : std::string_view(text_).substr(0, colon);
}

std::string_view Digest::Encoded() const {
  const size_t colon = text_.find(':');
  return colon == text_.npos ? std::string_view() : std::string_view(text_).substr(colon + 1);
}

Status Digest::Validate() const {
  const std::string_view algorithm = Algorithm(), hex = Encoded();
  if (algorithm.empty() || hex.empty()) return ErrInvalidFormat;
  const EVP_MD* md = method(algorithm);
  if (!md) return ErrUnsupportedAlgorithm;
  // Two hex digits stand for each byte, so SHA-256 with its 32 bytes needs exactly 64.
  if (hex.size() != 2 * static_cast<size_t>(EVP_MD_get_size(md))) return ErrInvalidLength;
  // Capitals are refused, which leaves each sum a single valid spelling.
  if (hex.find_first_not_of("0123456789abcdef") != hex.npos) return ErrInvalidFormat;
  return {};
}

Result<Digest> Parse(std::string_view text) {
  Digest digest{std::string(text)};
  TRY(digest.Validate());
  return digest;
}

Digest FromBytes(std::string_view data, std::string_view algorithm) {
  Hasher hasher(algorithm);
  hasher.Update(data);
  return hasher.Sum();
}

Digest FromEncoded(std::string_view algorithm, std::string_view hex) {
  return Digest(fmt::format("{}:{}", algorithm, hex));
}

Hasher::Hasher(std::string_view algorithm) : context_(EVP_MD_CTX_new()), algorithm_(algorithm) {
  // An unknown algorithm panics instead of returning an error, so names from outside must pass
  // Digest::Validate first.
  const EVP_MD* md = method(algorithm);
  if (!md || EVP_DigestInit_ex(context(context_), md, nullptr) != 1) {
    Panic(fmt::format("digest::Hasher for the algorithm {}", Quote(algorithm)));
  }
}

// The source is left with a null context, which its destructor may free but which can no longer
// hash.
Hasher::Hasher(Hasher&& other) noexcept
    : context_(std::exchange(other.context_, nullptr)), algorithm_(std::move(other.algorithm_)) {}

Hasher& Hasher::operator=(Hasher&& other) noexcept {
  std::swap(context_, other.context_);
  std::swap(algorithm_, other.algorithm_);
  return *this;
}

Hasher::~Hasher() { EVP_MD_CTX_free(context(context_)); }

void Hasher::Update(std::string_view data) { EVP_DigestUpdate(context(context_), data.data(), data.size()); }

std::string Hasher::Bytes() const {
  EVP_MD_CTX* copy = EVP_MD_CTX_new();
  unsigned char sum[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  // Finalizing ends a context, so it is done on a copy; the original can take more data
  // afterwards.
  EVP_MD_CTX_copy_ex(copy, context(context_));
  EVP_DigestFinal_ex(copy, sum, &size);
  EVP_MD_CTX_free(copy);
  return {reinterpret_cast<char*>(sum), size};
}

Digest Hasher::Sum() const { return FromEncoded(algorithm_, Hex(Bytes())); }

std::unique_ptr<Reader> Verify(std::unique_ptr<Reader> reader, const Digest& expected) {
  // Both callbacks share this hasher, one feeding it and the other reading the sum, and it lives
  // as long as they do. `expected` must name a supported algorithm, or the constructor panics.
  auto hasher = std::make_shared<Hasher>(expected.Algorithm());
  return std::make_unique<TeeReader>(
      std::move(reader),
      [hasher](std::string_view data) -> Status {
        hasher->Update(data);
        return {};
      },
      [hasher, expected]() -> Status {
        const Digest actual = hasher->Sum();
        if (actual != expected) return Errorf("Digest did not match, expected {}, got {}", expected, actual);
        return {};
      });
}

}  // namespace digest
