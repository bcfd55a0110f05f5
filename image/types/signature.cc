// A simple-signing signature is stored as its raw bytes, as it was before there were other formats, and is
// recognised by its first byte. Any other one, and whatever a registry gives out as a simple-signing
// signature without that byte, is a zero byte, the name of the format, a newline and the format's own bytes.
#include "image/types/signature.h"

#include "base/json.h"
#include "base/text.h"

namespace signature {

namespace {

// What begins an OpenPGP message that is signed: the packet headers of signatures, one-pass signatures and
// compressed data, in the old and the new form.
constexpr std::string_view kOpenPGPStarts = "\x3d\x88\x89\x8a\x8b\x90\x91\x92\xa0\xa1\xa2\xa3\xc2\xc4\xc8";
bool beginsOpenPGP(std::string_view blob) {
  return !blob.empty() && kOpenPGPStarts.find(blob[0]) != kOpenPGPStarts.npos;
}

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
  const auto tagged = [&](std::string_view chunk) {
    return fmt::format("{}{}\n{}", '\0', FormatID(signature), chunk);
  };
  if (const auto* simple = std::get_if<SimpleSigning>(&signature)) {
    const std::string& bytes = simple->untrusted_signature;
    return beginsOpenPGP(bytes) ? bytes : tagged(bytes);
  }
  const auto& sigstore = std::get<Sigstore>(signature);
  return tagged(json::Encode(SigstoreRecord{sigstore.untrusted_mime_type, sigstore.untrusted_payload,
                                            sigstore.untrusted_annotations}));
}

Result<Signature> FromBlob(std::string_view blob) {
  if (blob.empty()) return Errorf("empty signature blob");
  if (blob[0] != '\0') {
    if (beginsOpenPGP(blob)) return SimpleSigning{std::string(blob)};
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

int64_t MemorySize(const Signature& signature) {
  constexpr int64_t kAnnotation = 112;  // a node of the map; its text may be two letters
  if (const auto* simple = std::get_if<SimpleSigning>(&signature))
    return std::ssize(simple->untrusted_signature);
  const auto& sigstore = std::get<Sigstore>(signature);
  int64_t size = std::ssize(sigstore.untrusted_mime_type);
  if (sigstore.untrusted_payload) size += std::ssize(*sigstore.untrusted_payload);
  if (sigstore.untrusted_annotations) {
    for (const auto& [name, value] : *sigstore.untrusted_annotations)
      size += kAnnotation + std::ssize(name) + std::ssize(value);
  }
  return size;
}

Error UnsupportedFormatError(const Signature& signature) {
  return Errorf("unsupported signature format {}", FormatID(signature));
}

}  // namespace signature
