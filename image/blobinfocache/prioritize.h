// What the caches share: which record may be offered as a replacement, and in which order.
#pragma once

#include <optional>
#include <vector>

#include "base/time.h"
#include "image/types/blobinfocache.h"

namespace blobinfocache {

struct CandidateWithTime {
  BICReplacementCandidate2 candidate;
  Time last_seen;
};

// The candidate for a digest with that compression, as yet without a location; absent when the options
// exclude it. Without options (null) every record will do, and the candidate says nothing of compression.
std::optional<BICReplacementCandidate2> CandidateTemplateWithCompression(
    const CandidateLocations2Options* options, const digest::Digest& digest,
    const DigestCompressorData& data);

// Adds the template once for each known location, or once without any.
void AppendCandidates(std::vector<CandidateWithTime>& candidates, const BICReplacementCandidate2& candidate,
                      const std::vector<std::pair<BICLocationReference, Time>>& locations);

// The best five, at most two of them without a known location, and those last. First come those of the digest
// that was asked for, last those of its uncompressed form (which may be empty: not known), which would have
// to be compressed again.
std::vector<BICReplacementCandidate2> PrioritizeReplacementCandidates(
    std::vector<CandidateWithTime> candidates, const digest::Digest& primary,
    const digest::Digest& uncompressed);

// The digest and the location of each, in the same order. Those without a location are left out.
std::vector<BICReplacementCandidate> CandidateLocationsFromV2(
    const std::vector<BICReplacementCandidate2>& candidates);

// A cache that answers both forms of the question for candidates with one search.
class candidateCache : public BlobInfoCache {
 public:
  std::vector<BICReplacementCandidate2> CandidateLocations2(const ImageTransport& transport,
                                                            const BICTransportScope& scope,
                                                            const digest::Digest& primary,
                                                            const CandidateLocations2Options& options) final {
    return candidateLocations(transport, scope, primary, options.CanSubstitute, &options);
  }
  std::vector<BICReplacementCandidate> CandidateLocations(const ImageTransport& transport,
                                                          const BICTransportScope& scope,
                                                          const digest::Digest& primary,
                                                          bool can_substitute) final {
    return CandidateLocationsFromV2(candidateLocations(transport, scope, primary, can_substitute, nullptr));
  }

 private:
  // Best first; `options` as for CandidateTemplateWithCompression.
  virtual std::vector<BICReplacementCandidate2> candidateLocations(
      const ImageTransport& transport, const BICTransportScope& scope, const digest::Digest& primary,
      bool can_substitute, const CandidateLocations2Options* options) = 0;
};

// Whether a specific variant recorded earlier still fits a blob whose base compressor is now this one.
// Variants that this tool does not know are kept.
bool VariantFitsBase(std::string_view variant, std::string_view base);

}  // namespace blobinfocache
