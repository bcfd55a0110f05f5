// A simple-signing signature is stored as its raw bytes, as it was before there were other formats, and is
// recognised by its first byte. Any other one is a zero byte, the name of the format, a newline and the
// format's own bytes.
#include "image/types/signature.h"

#include "base/json.h"
#include "base/text.h"

namespace signature {

namespace {

// What begins an OpenPGP message that is signed: the packet headers of signatures, one-pass signatures and
// compressed data, in the old and the new form.
constexpr std::string_view kOpenPGPStarts = "\x3d\x88\x89\x8a\x8b\x90\x91\x92\xa0\xa1\xa2\xa3\xc2\xc4\xc8";

struct SigstoreRecord {
  std::string mime_type;
  std::optional<json::Bytes> payload;
  std::optional<std::map<std::string, std::string>> annotations;
  static constexpr auto JsonFields() {
    return std::tuple(json::Field("mimeType", &SigstoreRecord::mime_type),
                      json::Field("payload", &SigstoreRecord::payload),
                      json::Field("annotations", &SigstoreRecord::annotations));
  }
};

}  // namespace

std::string_view FormatID(const Signature& signature) {
  return std::holds_alternative<SimpleSigning>(signature) ? kSimpleSigningFormat : kSigstoreFormat;
}

std::string Blob(const Signature& signature) {
  if (const auto* simple = std::get_if<SimpleSigning>(&signature)) return simple->untrusted_signature;
  const auto& sigstore = std::get<Sigstore>(signature);
  const SigstoreRecord record{sigstore.untrusted_mime_type, sigstore.untrusted_payload,
                              sigstore.untrusted_annotations};
  return fmt::format("{}{}\n{}", '\0', kSigstoreFormat, json::Encode(record));
}

Result<Signature> FromBlob(std::string_view blob) {
  if (blob.empty()) return Errorf("empty signature blob");
  if (blob[0] != '\0') {
    if (kOpenPGPStarts.find(blob[0]) != kOpenPGPStarts.npos) return SimpleSigning{std::string(blob)};
    return Errorf("unrecognized signature format, starting with binary {:#x}",
                  static_cast<unsigned char>(blob[0]));
  }

  const auto [format, chunk, found] = Cut(blob.substr(1), "\n");
  if (!found) return Errorf("invalid signature format, missing newline");
  for (const char c : format) {
    if (c < 0x20 || c > 0x7e) {
      return Errorf("invalid signature format, non-ASCII byte {:#x}", static_cast<unsigned char>(c));
    }
  }
  if (format == kSimpleSigningFormat) return SimpleSigning{std::string(chunk)};
  if (format == kSigstoreFormat) {
    SigstoreRecord record = TRY(json::Decode<SigstoreRecord>(chunk));
    return Sigstore{std::move(record.mime_type), std::move(record.payload), std::move(record.annotations)};
  }
  return Errorf("unrecognized signature format {}", Quote(format));
}

Error UnsupportedFormatError(const Signature& signature) {
  return Errorf("unsupported signature format {}", FormatID(signature));
}

}  // namespace signature
