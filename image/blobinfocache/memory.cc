/*
 * Keeps in process memory what has been learnt about blobs: the uncompressed digest behind a blob
 * or a TOC, where a blob was seen and when, and how it is compressed. Where a new digest or
 * compressor contradicts the recorded one, the new one wins and a warning is logged. A search
 * takes the digest asked for and, if substitution is allowed, others recorded with the same
 * uncompressed form, drops those whose compression does not suit, and passes the rest with their
 * locations to the shared ranking code. One mutex covers all the maps, so a search sees them in
 * one consistent state.
 */
#include <map>
#include <mutex>
#include <set>
#include <tuple>

#include "base/log.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/blobinfocache/prioritize.h"

namespace blobinfocache {

namespace {

class MemoryCache : public candidateCache {
 public:
  digest::Digest UncompressedDigest(const digest::Digest& any) override {
    std::lock_guard lock(mutex_);
    return uncompressedDigestLocked(any);
  }

  void RecordDigestUncompressedPair(const digest::Digest& any, const digest::Digest& uncompressed) override {
    std::lock_guard lock(mutex_);
    // emplace leaves an existing entry alone and returns it, so the old value is still there for
    // the warning before it is overwritten.
    const auto [entry, added] = uncompressed_digests_.emplace(any, uncompressed);
    if (!added && entry->second != uncompressed) {
      LogWarning("Uncompressed digest for blob {} previously recorded as {}, now {}", any, entry->second,
                 uncompressed);
      entry->second = uncompressed;
    }
    digests_by_uncompressed_[uncompressed].insert(any);
  }

  digest::Digest UncompressedDigestForTOC(const digest::Digest& toc) override {
    std::lock_guard lock(mutex_);
    const auto found = uncompressed_digests_by_toc_.find(toc);
    return found == uncompressed_digests_by_toc_.end() ? digest::Digest() : found->second;
  }

  void RecordTOCUncompressedPair(const digest::Digest& toc, const digest::Digest& uncompressed) override {
    std::lock_guard lock(mutex_);
    const auto [entry, added] = uncompressed_digests_by_toc_.emplace(toc, uncompressed);
    if (!added && entry->second != uncompressed) {
      LogWarning("Uncompressed digest for blob with TOC {} previously recorded as {}, now {}",
                 Quote(toc.String()), Quote(entry->second.String()), Quote(uncompressed.String()));
      entry->second = uncompressed;
    }
  }

  void RecordKnownLocation(const ImageTransport& transport, const BICTransportScope& scope,
                           const digest::Digest& digest, const BICLocationReference& location) override {
    std::lock_guard lock(mutex_);
    // Seeing the same location again only refreshes its time; the inner map keeps one entry for
    // each location.
    known_locations_[{transport.Name(), scope.Opaque, digest}][location.Opaque] = Time::Now();
  }

  void RecordDigestCompressorData(const digest::Digest& any, const DigestCompressorData& data) override {
    std::lock_guard lock(mutex_);
    const auto previous = compressors_.find(any);
    DigestCompressorData updated = data;
    if (previous != compressors_.end()) {
      const DigestCompressorData& old = previous->second;
      const bool had_variant = old.SpecificVariantCompressor != kUnknownCompression;
      const bool has_variant = data.SpecificVariantCompressor != kUnknownCompression;
      // A change of base is reported alone; variants are compared only under an unchanged base.
      if (old.BaseVariantCompressor != data.BaseVariantCompressor) {
        LogWarning("Base compressor for blob with digest {} previously recorded as {}, now {}", any,
                   old.BaseVariantCompressor, data.BaseVariantCompressor);
      } else if (had_variant && has_variant &&
                 old.SpecificVariantCompressor != data.SpecificVariantCompressor) {
        LogWarning("Specific compressor for blob with digest {} previously recorded as {}, now {}", any,
                   old.SpecificVariantCompressor, data.SpecificVariantCompressor);
      }
      // A record that does not know the variant leaves the one learnt earlier.
      if (had_variant && !has_variant &&
          VariantFitsBase(old.SpecificVariantCompressor, data.BaseVariantCompressor)) {
        // Annotations describe the variant they were recorded with, so the two are carried over
        // together.
        updated.SpecificVariantCompressor = old.SpecificVariantCompressor;
        updated.SpecificVariantAnnotations = old.SpecificVariantAnnotations;
      }
    }
    // An unknown base forgets the whole record, including a variant carried over above.
    if (data.BaseVariantCompressor == kUnknownCompression) {
      compressors_.erase(any);
    } else {
      compressors_.insert_or_assign(any, std::move(updated));
    }
  }

 private:
  std::vector<BICReplacementCandidate2> candidateLocations(
      const ImageTransport& transport, const BICTransportScope& scope, const digest::Digest& primary,
      bool can_substitute, const CandidateLocations2Options* options) override {
    // Both private helpers rely on this lock. Calling the public UncompressedDigest from here
    // would lock the mutex a second time, which std::mutex does not allow.
    std::lock_guard lock(mutex_);
    std::vector<CandidateWithTime> candidates;
    const auto append = [&](const digest::Digest& digest) {
      appendReplacementCandidates(candidates, transport, scope, digest, options);
    };
    append(primary);
    digest::Digest uncompressed;
    if (can_substitute) uncompressed = uncompressedDigestLocked(primary);
    // Empty when substitution is not allowed or nothing is known; then the primary digest is the
    // only one considered.
    if (!uncompressed.Empty()) {
      const auto others = digests_by_uncompressed_.find(uncompressed);
      if (others != digests_by_uncompressed_.end()) {
        for (const digest::Digest& other : others->second) {
          // The primary is in already and the uncompressed digest follows below; a second copy of
          // either would take up places in the short final list.
          if (other != primary && other != uncompressed) append(other);
        }
      }
      if (uncompressed != primary) append(uncompressed);
    }
    return PrioritizeReplacementCandidates(std::move(candidates), primary, uncompressed);
  }

  digest::Digest uncompressedDigestLocked(const digest::Digest& any) {
    const auto found = uncompressed_digests_.find(any);
    if (found != uncompressed_digests_.end()) return found->second;
    // A digest that others were recorded as unpacking to is uncompressed itself. After the pair
    // (A, U) is recorded, asking for A gives U, and asking for U gives U too.
    return digests_by_uncompressed_.contains(any) ? any : digest::Digest();
  }

  void appendReplacementCandidates(std::vector<CandidateWithTime>& candidates,
                                   const ImageTransport& transport, const BICTransportScope& scope,
                                   const digest::Digest& digest, const CandidateLocations2Options* options) {
    // Without a record both stay unknown, which excludes the digest when options are given but not
    // when they are null.
    DigestCompressorData data{kUnknownCompression, kUnknownCompression, {}};
    if (const auto found = compressors_.find(digest); found != compressors_.end()) data = found->second;
    const auto candidate = CandidateTemplateWithCompression(options, digest, data);
    if (!candidate) return;
    std::vector<std::pair<BICLocationReference, Time>> locations;
    const auto found = known_locations_.find({transport.Name(), scope.Opaque, digest});
    if (found != known_locations_.end()) {
      for (const auto& [location, last_seen] : found->second) locations.push_back({{location}, last_seen});
    }
    AppendCandidates(candidates, *candidate, locations);
  }

  using LocationKey = std::tuple<std::string, std::string, digest::Digest>;  // transport, scope, blob

  std::mutex mutex_;
  std::map<digest::Digest, digest::Digest> uncompressed_digests_;
  std::map<digest::Digest, digest::Digest> uncompressed_digests_by_toc_;
  // Serves two questions: which other digests may stand in for a blob, and, by its keys, whether a
  // digest is itself an uncompressed one.
  std::map<digest::Digest, std::set<digest::Digest>> digests_by_uncompressed_;
  std::map<LocationKey, std::map<std::string, Time>> known_locations_;
  std::map<digest::Digest, DigestCompressorData> compressors_;  // none with an unknown base
};

}  // namespace

// Each call gives a separate, empty cache that lasts as long as the returned object.
std::unique_ptr<BlobInfoCache> NewMemoryCache() { return std::make_unique<MemoryCache>(); }

}  // namespace blobinfocache
