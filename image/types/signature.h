// Signatures as they are stored, in one of two formats. Nothing here is verified: every accessor says so.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/error.h"

// A binary OpenPGP message.
struct SimpleSigning {
  std::string untrusted_signature;
  friend bool operator==(const SimpleSigning&, const SimpleSigning&) = default;
};

// A payload with a MIME type and annotations.
struct Sigstore {
  std::string untrusted_mime_type;
  std::optional<std::string> untrusted_payload;
  std::optional<std::map<std::string, std::string>> untrusted_annotations;
  friend bool operator==(const Sigstore&, const Sigstore&) = default;
};

using Signature = std::variant<SimpleSigning, Sigstore>;

namespace signature {

inline constexpr std::string_view kSimpleSigningFormat = "simple-signing";
inline constexpr std::string_view kSigstoreFormat = "sigstore-json";
std::string_view FormatID(const Signature& signature);

// The one byte form in which the tool stores a signature of any format.
std::string Blob(const Signature& signature);
Result<Signature> FromBlob(std::string_view blob);

// About what it takes in memory, to be charged where one image can bring many.
int64_t MemorySize(const Signature& signature);

// What a destination reports when it cannot store a signature of that format.
Error UnsupportedFormatError(const Signature& signature);

}  // namespace signature
