// Sigstore signatures are kept in the repository itself, as the layers of an image of their own: the
// attachment, whose tag is made of the signed manifest's digest. Each layer is one payload; its type and
// annotations are the rest of the signature.
#include <algorithm>

#include "base/budget.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/destination.h"
#include "image/docker/errors.h"
#include "image/docker/source.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci.h"

namespace docker {

using manifest::Descriptor;

namespace {

Result<std::string> sigstoreAttachmentTag(const digest::Digest& digest) {
  TRY(digest.Validate());
  return fmt::format("{}-{}.sig", digest.Algorithm(), digest.Encoded());
}

// Absent when the registry has none.
Result<std::optional<manifest::OCI1>> getSigstoreAttachmentManifest(const Context& ctx, dockerClient& client,
                                                                    const dockerReference& ref,
                                                                    const digest::Digest& digest) {
  const std::string tag = TRY(sigstoreAttachmentTag(digest));
  const std::string name = TRY(reference::WithTag(reference::TrimNamed(ref.ref()), tag)).String();
  LogDebug("Looking for sigstore attachments in {}", name);
  const auto found = client.fetchManifest(ctx, ref, tag);
  if (!found) {
    const bool absent = isManifestUnknownError(found.error());
    LogDebug("Fetching sigstore attachment manifest failed{}: {}",
             absent ? ", assuming it does not exist" : "", found.error());
    if (absent) return std::nullopt;
    return found.error();
  }
  if (found->MIMEType != manifest::kOciManifestType) {
    return Errorf("unexpected MIME type for sigstore attachment manifest {}: {}", name,
                  Quote(found->MIMEType));
  }
  return TRY(manifest::OCI1FromManifest(found->Manifest), "parsing manifest {}", name);
}

// The digest decides, not who answers: a descriptor may send us to any server that we can reach.
Result<std::string> getOCIDescriptorContents(const Context& ctx, dockerClient& client,
                                             const dockerReference& ref, const Descriptor& descriptor) {
  TRY(descriptor.Digest.Validate(), "reading blob {} in {}", descriptor.Digest, ref.ref().Name());
  BlobStream blob =
      TRY(client.getBlob(ctx, ref, manifest::BlobInfoFromOCI1Descriptor(descriptor), SharedNoCache()));
  const auto verified = digest::Verify(std::move(blob.Stream), descriptor.Digest);
  return TRY(ReadAtMost(*verified, limits::kManifest), "reading blob {} in {}", descriptor.Digest,
             ref.ref().Name());
}

bool layerMatchesSigstoreSignature(const Descriptor& layer, const Sigstore& signature) {
  const std::string& payload = signature.untrusted_payload ? *signature.untrusted_payload : std::string();
  return layer.MediaType == signature.untrusted_mime_type &&
         layer.Size == static_cast<int64_t>(payload.size()) && layer.Digest == digest::FromBytes(payload) &&
         layer.Annotations == signature.untrusted_annotations.value_or(std::map<std::string, std::string>());
}

Result<Descriptor> putBlobBytesAsOCI(const Context& ctx, ImageDestination& destination,
                                     const std::string& bytes, const std::string& type, bool is_config) {
  const BlobInfo info{
      .Digest = digest::FromBytes(bytes), .Size = static_cast<int64_t>(bytes.size()), .MediaType = type};
  StringReader stream(bytes);
  const PutBlobOptions options{.Cache = &SharedNoCache(), .IsConfig = is_config};
  const UploadedBlob uploaded =
      TRY(destination.PutBlobWithOptions(ctx, stream, info, options), "writing blob {}", info.Digest);
  return Descriptor{.MediaType = type, .Digest = uploaded.Digest, .Size = uploaded.Size};
}

}  // namespace

Status dockerImageDestination::putSignaturesToSigstoreAttachments(const Context& ctx,
                                                                  const std::vector<Sigstore>& signatures,
                                                                  const digest::Digest& digest) {
  if (!client_->useSigstoreAttachments())
    return Errorf("writing sigstore attachments is disabled by configuration");
  auto attachment = TRY(getSigstoreAttachmentManifest(ctx, *client_, *ref_, digest));
  manifest::ImageConfig config;
  if (attachment) {
    LogDebug("Fetching sigstore attachment config {}", attachment->Config.Digest);
    const std::string text = TRY(getOCIDescriptorContents(ctx, *client_, *ref_, attachment->Config));
    config = TRY(json::Decode<manifest::ImageConfig>(text), "parsing sigstore attachment config {} in {}",
                 attachment->Config.Digest, ref_->ref().Name());
  } else {
    attachment =
        manifest::OCI1FromComponents({.MediaType = manifest::kOciConfigType}, std::vector<Descriptor>());
    config.RootFS.Type = "layers";
  }

  if (!attachment->Layers) attachment->Layers.emplace();
  std::vector<Descriptor>& layers = *attachment->Layers;
  for (const Sigstore& signature : signatures) {
    const auto same = std::find_if(layers.begin(), layers.end(), [&](const Descriptor& layer) {
      return layerMatchesSigstoreSignature(layer, signature);
    });
    if (same != layers.end()) {
      LogDebug("Signature with digest {} already exists on the registry", same->Digest);
      continue;
    }
    Descriptor layer = TRY(putBlobBytesAsOCI(ctx, *this, signature.untrusted_payload.value_or(""),
                                             signature.untrusted_mime_type, false));
    if (signature.untrusted_annotations) layer.Annotations = *signature.untrusted_annotations;
    config.RootFS.DiffIDs.push_back(layer.Digest);
    LogDebug("Adding new signature, digest {}", layer.Digest);
    layers.push_back(std::move(layer));
  }

  LogDebug("Uploading updated sigstore attachment config");
  attachment->Config =
      TRY(putBlobBytesAsOCI(ctx, *this, json::Encode(config), manifest::kOciConfigType, true));
  const std::string text = TRY(attachment->Serialize());
  // Under the attachment's own tag: the image's must not move.
  const std::string tag = TRY(sigstoreAttachmentTag(digest));
  LogDebug("Uploading sigstore attachment manifest");
  return uploadManifest(ctx, text, tag);
}

Result<std::vector<Signature>> dockerImageSource::getSignaturesFromSigstoreAttachments(
    const Context& ctx, const digest::Digest& digest) {
  std::vector<Signature> signatures;
  if (!client_->useSigstoreAttachments()) {
    LogDebug("Not looking for sigstore attachments: disabled by configuration");
    return signatures;
  }
  const auto attachment = TRY(getSigstoreAttachmentManifest(ctx, *client_, *physical_ref_, digest));
  if (!attachment) return signatures;
  const std::vector<Descriptor> layers = attachment->Layers.value_or(std::vector<Descriptor>());
  LogDebug("Found a sigstore attachment manifest with {} layers", layers.size());
  Budget budget(limits::kSignatures);
  for (const Descriptor& layer : layers) {
    LogDebug("Fetching sigstore attachment {}/{}: {}", signatures.size() + 1, layers.size(), layer.Digest);
    std::string payload = TRY(getOCIDescriptorContents(ctx, *client_, *physical_ref_, layer));
    signatures.push_back(Sigstore{layer.MediaType, std::move(payload), layer.Annotations});
    TRY(budget.Take(signature::MemorySize(signatures.back())));
  }
  return signatures;
}

}  // namespace docker
