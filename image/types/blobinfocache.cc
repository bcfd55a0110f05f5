/*
 * Supplies a cache that drops what is recorded and answers every lookup with nothing, so callers
 * need no special case for working without one.
 */
#include "image/types/blobinfocache.h"

namespace {

class NoCache : public BlobInfoCache {
 public:
  // An empty digest means "not known", which differs from returning the argument: that would claim
  // the blob is uncompressed.
  digest::Digest UncompressedDigest(const digest::Digest&) override { return {}; }
  void RecordDigestUncompressedPair(const digest::Digest&, const digest::Digest&) override {}
  digest::Digest UncompressedDigestForTOC(const digest::Digest&) override { return {}; }
  void RecordTOCUncompressedPair(const digest::Digest&, const digest::Digest&) override {}
  void RecordKnownLocation(const ImageTransport&, const BICTransportScope&, const digest::Digest&,
                           const BICLocationReference&) override {}
  void RecordDigestCompressorData(const digest::Digest&, const DigestCompressorData&) override {}
  std::vector<BICReplacementCandidate2> CandidateLocations2(const ImageTransport&, const BICTransportScope&,
                                                            const digest::Digest&,
                                                            const CandidateLocations2Options&) override {
    return {};
  }
  std::vector<BICReplacementCandidate> CandidateLocations(const ImageTransport&, const BICTransportScope&,
                                                          const digest::Digest&, bool) override {
    return {};
  }
};

}  // namespace

BlobInfoCache& SharedNoCache() {
  // One instance can serve all callers and threads, since the class has no fields to protect; Open
  // and Close stay the inherited no-ops.
  static NoCache cache;
  return cache;
}
