// The record of facts about blobs that were learnt while copying: which uncompressed content a blob has, how
// it is compressed, and where it was seen. From them comes the one answer that saves transfers: which blobs,
// already present in a place, may stand in for this one.
//
// Any thread may call it at any time. No operation fails: what cannot be read is not known, what cannot be
// written is dropped.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "image/compression/algorithm.h"

class ImageTransport;

enum class LayerCompression {
  kKeep = 0,        // unchanged
  kDecompress = 1,  // is, or is to be, stored uncompressed
  kCompress = 2     // is, or is to be, stored compressed
};

// Defined by each transport: where locations mean something, and one place there.
struct BICTransportScope {
  std::string Opaque;
  friend bool operator==(const BICTransportScope&, const BICTransportScope&) = default;
};
struct BICLocationReference {
  std::string Opaque;
  friend bool operator==(const BICLocationReference&, const BICLocationReference&) = default;
};

struct BICReplacementCandidate {
  digest::Digest Digest;
  BICLocationReference Location;
};

struct BICReplacementCandidate2 {
  digest::Digest Digest;
  LayerCompression CompressionOperation = LayerCompression::kKeep;
  const compression::Algorithm* CompressionAlgorithm = nullptr;  // null: uncompressed
  std::map<std::string, std::string> CompressionAnnotations;     // of the specific compressed variant
  bool UnknownLocation = false;                                  // known, but not where in this scope
  BICLocationReference Location;
};

struct CandidateLocations2Options {
  bool CanSubstitute = false;  // other blobs with the same uncompressed content may be offered
  std::optional<std::vector<std::string>> PossibleManifestFormats;  // absent: any
  const compression::Algorithm* RequiredCompression = nullptr;      // null: any
};

inline constexpr char kUncompressed[] = "uncompressed";
inline constexpr char kUnknownCompression[] = "unknown";
struct DigestCompressorData {
  std::string BaseVariantCompressor;      // a base algorithm's name, or one of the two above
  std::string SpecificVariantCompressor;  // the exact variant's name, or "unknown"
  std::map<std::string, std::string> SpecificVariantAnnotations;
};

class BlobInfoCache {
 public:
  virtual ~BlobInfoCache() = default;

  // Bracket a series of uses, for speed; pairs may nest and overlap. Everything works without them.
  virtual void Open() {}
  virtual void Close() {}

  // The digest of the blob's uncompressed form (itself for a blob known as uncompressed), or empty.
  virtual digest::Digest UncompressedDigest(const digest::Digest& any) = 0;
  virtual void RecordDigestUncompressedPair(const digest::Digest& any,
                                            const digest::Digest& uncompressed) = 0;
  // The same for the digest of a layer's table of contents.
  virtual digest::Digest UncompressedDigestForTOC(const digest::Digest& toc) = 0;
  virtual void RecordTOCUncompressedPair(const digest::Digest& toc, const digest::Digest& uncompressed) = 0;

  // The blob was seen there now.
  virtual void RecordKnownLocation(const ImageTransport& transport, const BICTransportScope& scope,
                                   const digest::Digest& digest, const BICLocationReference& location) = 0;
  // Only for data that this tool verified itself.
  virtual void RecordDigestCompressorData(const digest::Digest& any, const DigestCompressorData& data) = 0;

  // What may stand in for the blob in this scope, best first.
  virtual std::vector<BICReplacementCandidate2> CandidateLocations2(
      const ImageTransport& transport, const BICTransportScope& scope, const digest::Digest& digest,
      const CandidateLocations2Options& options) = 0;
  // The same whatever their compression is, known or not, and only those with a location.
  virtual std::vector<BICReplacementCandidate> CandidateLocations(const ImageTransport& transport,
                                                                  const BICTransportScope& scope,
                                                                  const digest::Digest& digest,
                                                                  bool can_substitute) = 0;
};

// Knows nothing and keeps nothing: for a blob that is fetched once.
BlobInfoCache& SharedNoCache();
