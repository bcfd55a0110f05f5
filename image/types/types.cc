/*
 * Holds the default answers for optional operations of sources and destinations, used where a
 * transport does not override them. Partial reads and writes fail with an error naming the
 * transport, while missing signatures or replacement layers are a normal, successful result.
 */
#include "image/types/types.h"

#include "base/text.h"

Result<std::unique_ptr<RangeStreams>> ImageSource::GetBlobAt(const Context&, const BlobInfo&,
                                                             const std::vector<ImageSourceChunk>&) {
  return Errorf("internal error: GetBlobAt is not supported by the {} transport",
                Quote(Reference()->Transport().Name()));
}

Result<std::vector<Signature>> ImageSource::GetSignaturesWithFormat(const Context&, const InstanceDigest&) {
  return std::vector<Signature>();
}

Result<std::optional<std::vector<BlobInfo>>> ImageSource::LayerInfosForCopy(const Context&,
                                                                            const InstanceDigest&) {
  // Success holding an absent list, which means the manifest's layers; an empty vector would
  // instead be a list of no layers.
  return std::optional<std::vector<BlobInfo>>();
}

Result<UploadedBlob> ImageDestination::PutBlobPartial(const Context&, BlobChunkAccessor&, const BlobInfo&,
                                                      const PutBlobPartialOptions&) {
  return Errorf("internal error: PutBlobPartial is not supported by the {} transport",
                Quote(Reference()->Transport().Name()));
}

Status ImageDestination::SupportsSignatures(const Context&) {
  if (properties_.NoSignatures) return Error(*properties_.NoSignatures);
  return {};
}

Status ImageDestination::PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                                 const InstanceDigest&) {
  // Comes before the support check, so an empty list succeeds even where NoSignatures is set.
  if (signatures.empty()) return {};
  TRY(SupportsSignatures(ctx));
  // Reached when signatures are supported in principle; the error names the first one's format.
  return signature::UnsupportedFormatError(signatures[0]);
}
