// A digest names content: the algorithm, a colon and lower-case hexadecimal, as in "sha256:e3b0c442…". The
// empty digest means "none" or "not known". Values read from documents are not checked until Validate or
// Parse; check before one becomes part of a path or a URL.
#pragma once

#include <compare>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/io.h"

namespace digest {

inline constexpr std::string_view kSha256 = "sha256";
inline constexpr std::string_view kSha384 = "sha384";
inline constexpr std::string_view kSha512 = "sha512";

inline constexpr Sentinel ErrInvalidFormat{"invalid digest format"};
inline constexpr Sentinel ErrInvalidLength{"invalid digest length"};
inline constexpr Sentinel ErrUnsupportedAlgorithm{"unsupported digest algorithm"};

class Digest {
 public:
  Digest() = default;
  explicit Digest(std::string text) : text_(std::move(text)) {}  // taken as it is

  const std::string& String() const { return text_; }
  bool Empty() const { return text_.empty(); }
  std::string_view Algorithm() const;  // before the first colon; empty without one
  std::string_view Encoded() const;    // behind it
  // Success for a sha256, sha384 or sha512 digest of the right length in lower-case hexadecimal.
  Status Validate() const;

  friend auto operator<=>(const Digest&, const Digest&) = default;

 private:
  std::string text_;
};

Result<Digest> Parse(std::string_view text);
Digest FromBytes(std::string_view data, std::string_view algorithm = kSha256);
Digest FromEncoded(std::string_view algorithm, std::string_view hex);

// A running digest.
class Hasher {
 public:
  explicit Hasher(std::string_view algorithm = kSha256);  // one of the three above
  Hasher(Hasher&&) noexcept;
  Hasher& operator=(Hasher&&) noexcept;
  ~Hasher();
  void Update(std::string_view data);
  Digest Sum() const;         // of everything so far; Update may go on
  std::string Bytes() const;  // the same as raw bytes

 private:
  void* context_;
  std::string algorithm_;
};

// Passes a blob on and compares it with its digest where it ends: the last Read, which would return 0, fails
// instead with "Digest did not match, expected sha256:..., got sha256:...". The digest must be valid.
std::unique_ptr<Reader> Verify(std::unique_ptr<Reader> reader, const Digest& expected);

}  // namespace digest

template <>
struct std::hash<digest::Digest> {
  size_t operator()(const digest::Digest& d) const { return std::hash<std::string>()(d.String()); }
};
template <>
struct fmt::formatter<digest::Digest> : fmt::formatter<std::string_view> {
  auto format(const digest::Digest& d, fmt::format_context& ctx) const {
    return fmt::formatter<std::string_view>::format(d.String(), ctx);
  }
};
