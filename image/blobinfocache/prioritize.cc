/*
 * Turns cache records into a short, ordered list of replacement candidates. For each digest a
 * cache first asks for a template, which is refused when the recorded compression does not satisfy
 * the caller's options, and then has it copied once for each location with the time the blob was
 * last seen there. When the digests are gathered, the list is sorted, cut to size and stripped of
 * the times. No state is kept between the calls.
 */
#include "image/blobinfocache/prioritize.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "image/manifest/manifest.h"

namespace blobinfocache {

namespace {

constexpr size_t kMaxCandidates = 5;
constexpr size_t kMaxWithoutLocation = 2;

}  // namespace

std::optional<BICReplacementCandidate2> CandidateTemplateWithCompression(
    const CandidateLocations2Options* options, const digest::Digest& digest,
    const DigestCompressorData& data) {
  // Null options skip the compression check altogether, so even a digest with no compressor on
  // record gets through here.
  if (!options) return BICReplacementCandidate2{.Digest = digest};
  const std::string quoted = Quote(digest.String());
  const std::string required(options->RequiredCompression ? options->RequiredCompression->Name() : "nil");
  const std::string formats =
      options->PossibleManifestFormats ? Literal(*options->PossibleManifestFormats) : "[]string(nil)";
  const auto matches = [&](const compression::Algorithm* algorithm) {
    return manifest::CandidateCompressionMatchesReuseConditions(options->PossibleManifestFormats,
                                                                options->RequiredCompression, algorithm);
  };

  if (data.BaseVariantCompressor == kUnknownCompression) {
    LogDebug("Ignoring BlobInfoCache record of digest {} with unknown compression", quoted);
    return {};
  }
  if (data.BaseVariantCompressor == kUncompressed) {
    // A null algorithm stands for uncompressed data in this check.
    if (matches(nullptr)) {
      return BICReplacementCandidate2{.Digest = digest,
                                      .CompressionOperation = LayerCompression::kDecompress};
    }
    LogDebug(
        "Ignoring BlobInfoCache record of digest {}, uncompressed format does not match required {} or MIME "
        "types {}",
        quoted, required, formats);
    return {};
  }

  // The specific variant is tried first. If it is unrecognized or does not match, control falls
  // through to the base compressor instead of giving up, so the blob can still be offered in its
  // base format.
  if (data.SpecificVariantCompressor != kUnknownCompression) {
    const std::string variant = Quote(data.SpecificVariantCompressor);
    const auto algorithm = compression::AlgorithmByName(data.SpecificVariantCompressor);
    if (!algorithm) {
      LogDebug(
          "Not considering unrecognized specific compression variant {} for BlobInfoCache record of digest "
          "{}: {}",
          variant, quoted, algorithm.error());
    } else if (matches(*algorithm)) {
      return BICReplacementCandidate2{.Digest = digest,
                                      .CompressionOperation = LayerCompression::kCompress,
                                      .CompressionAlgorithm = *algorithm,
                                      .CompressionAnnotations = data.SpecificVariantAnnotations};
    } else {
      LogDebug(
          "Ignoring specific compression variant {} for BlobInfoCache record of digest {}, it does not match "
          "required {} or MIME types {}",
          variant, quoted, required, formats);
    }
  }

  const std::string base = Quote(data.BaseVariantCompressor);
  const auto algorithm = compression::AlgorithmByName(data.BaseVariantCompressor);
  if (!algorithm) {
    LogDebug("Ignoring BlobInfoCache record of digest {} with unrecognized compression {}: {}", quoted, base,
             algorithm.error());
    return {};
  }
  if (!matches(*algorithm)) {
    LogDebug(
        "Ignoring BlobInfoCache record of digest {}, compression {} does not match required {} or MIME types "
        "{}",
        quoted, base, required, formats);
    return {};
  }
  // The recorded annotations belong to the specific variant, so a candidate offered under the base
  // carries none.
  return BICReplacementCandidate2{.Digest = digest,
                                  .CompressionOperation = LayerCompression::kCompress,
                                  .CompressionAlgorithm = *algorithm};
}

void AppendCandidates(std::vector<CandidateWithTime>& candidates, const BICReplacementCandidate2& candidate,
                      const std::vector<std::pair<BICLocationReference, Time>>& locations) {
  for (const auto& [location, last_seen] : locations) {
    candidates.push_back({candidate, last_seen});
    candidates.back().candidate.Location = location;
  }
  // A digest with no known location still yields one entry, flagged so that
  // PrioritizeReplacementCandidates can limit it and CandidateLocationsFromV2 can drop it. Its
  // zero time is only a filler.
  if (locations.empty()) {
    candidates.push_back({candidate, Time()});
    candidates.back().candidate.UnknownLocation = true;
  }
}

std::vector<BICReplacementCandidate2> PrioritizeReplacementCandidates(
    std::vector<CandidateWithTime> candidates, const digest::Digest& primary,
    const digest::Digest& uncompressed) {
  const auto rank = [&](const digest::Digest& digest) {
    // The primary is tested first, so it keeps rank 0 even when it is itself the uncompressed
    // digest.
    return digest == primary ? 0 : digest == uncompressed ? 2 : 1;
  };
  std::sort(candidates.begin(), candidates.end(),
            [&](const CandidateWithTime& a, const CandidateWithTime& b) {
              const digest::Digest &left = a.candidate.Digest, &right = b.candidate.Digest;
              if (rank(left) != rank(right)) return rank(left) < rank(right);
              // Most recently seen first. The digest then settles ties between different blobs;
              // entries that agree in digest and time as well come in no fixed order, since
              // std::sort is not stable.
              if (a.last_seen != b.last_seen) return a.last_seen > b.last_seen;
              return left < right;
            });

  std::vector<BICReplacementCandidate2> best, without_location;
  for (auto& [candidate, last_seen] : candidates) {
    (candidate.UnknownLocation ? without_location : best).push_back(std::move(candidate));
  }
  // This cut must come before the next one: with more than five located entries, the unsigned
  // kMaxCandidates - best.size() would wrap around.
  best.resize(std::min(best.size(), kMaxCandidates));
  // With four located candidates and three without, min(3, 2, 5 - 4) keeps one, five in all. With
  // one located, min(3, 2, 5 - 1) keeps two, three in all.
  without_location.resize(
      std::min({without_location.size(), kMaxWithoutLocation, kMaxCandidates - best.size()}));
  std::move(without_location.begin(), without_location.end(), std::back_inserter(best));
  return best;
}

std::vector<BICReplacementCandidate> CandidateLocationsFromV2(
    const std::vector<BICReplacementCandidate2>& candidates) {
  std::vector<BICReplacementCandidate> located;
  located.reserve(candidates.size());
  for (const auto& candidate : candidates) {
    if (!candidate.UnknownLocation) located.push_back({candidate.Digest, candidate.Location});
  }
  return located;
}

bool VariantFitsBase(std::string_view variant, std::string_view base) {
  const auto algorithm = compression::AlgorithmByName(variant);
  // An unknown name has no algorithm to ask, so that test must come first. The base is only
  // compared by name and need not be a known one.
  return !algorithm || (*algorithm)->BaseVariantName() == base;
}

}  // namespace blobinfocache
