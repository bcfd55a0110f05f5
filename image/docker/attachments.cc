// Sigstore signatures are kept in the repository itself, as the layers of an image of their own: the
// attachment, whose tag is made of the signed manifest's digest. Each layer is one payload; its type and
// annotations are the rest of the signature.
//
// Signatures are added to those that are there, both when an image is signed and when an attachment is copied
// like any other image. A registry has no lock and keeps what was written last, so whoever adds some looks
// again just before writing and shortly after it.
#include <algorithm>
#include <set>

#include "base/budget.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/destination.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/docker/source.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci.h"

namespace docker {

using manifest::Descriptor;
using manifest::OCI1;

namespace {

Result<std::string> sigstoreAttachmentTag(const digest::Digest& digest) {
  TRY(digest.Validate());
  return fmt::format("{}-{}.sig", digest.Algorithm(), digest.Encoded());
}

// ---- Reading ----

// Absent when the registry has none.
Result<std::optional<ManifestBlob>> fetchAttachment(const Context& ctx, dockerClient& client,
                                                    const dockerReference& ref, const std::string& tag) {
  LogDebug("Looking for sigstore attachments in {}",
           TRY(reference::WithTag(reference::TrimNamed(ref.ref()), tag)).String());
  auto found = client.fetchManifest(ctx, ref, tag);
  if (found) return std::optional(std::move(*found));
  // Some registries know a repository only when it has a manifest.
  const bool absent =
      isManifestUnknownError(found.error()) || RegistryErrorCodeOf(found.error()) == CodeFor("NAME_UNKNOWN");
  LogDebug("Fetching sigstore attachment manifest failed{}: {}", absent ? ", assuming it does not exist" : "",
           found.error());
  if (absent) return std::nullopt;
  return found.error();
}

// One that is absent has no layers, and no configuration yet. `Layers` is always set.
Result<OCI1> parseAttachment(const std::optional<ManifestBlob>& blob, const std::string& name) {
  if (!blob)
    return manifest::OCI1FromComponents({.MediaType = manifest::kOciConfigType}, std::vector<Descriptor>());
  if (blob->MIMEType != manifest::kOciManifestType) {
    return Errorf("unexpected MIME type for sigstore attachment manifest {}: {}", name,
                  Quote(blob->MIMEType));
  }
  OCI1 attachment = TRY(manifest::OCI1FromManifest(blob->Manifest), "parsing manifest {}", name);
  if (!attachment.Layers) attachment.Layers.emplace();
  return attachment;
}

Result<OCI1> getSigstoreAttachmentManifest(const Context& ctx, dockerClient& client,
                                           const dockerReference& ref, const std::string& tag) {
  return parseAttachment(TRY(fetchAttachment(ctx, client, ref, tag)), ref.ref().Name() + ":" + tag);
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

// A new attachment has none yet.
Result<manifest::ImageConfig> getAttachmentConfig(const Context& ctx, dockerClient& client,
                                                  const dockerReference& ref, const Descriptor& descriptor) {
  if (descriptor.Digest.Empty()) return manifest::ImageConfig{.RootFS = {.Type = "layers"}};
  LogDebug("Fetching sigstore attachment config {}", descriptor.Digest);
  const std::string text = TRY(getOCIDescriptorContents(ctx, client, ref, descriptor));
  return TRY(json::Decode<manifest::ImageConfig>(text), "parsing sigstore attachment config {} in {}",
             descriptor.Digest, ref.ref().Name());
}

// ---- Adding ----

// Layers by what makes two of them the same signature.
struct bySignature {
  bool operator()(const Descriptor& a, const Descriptor& b) const {
    const auto key = [](const Descriptor& d) {
      return std::tie(d.Digest, d.MediaType, d.Size, d.Annotations);
    };
    return key(a) < key(b);
  }
};

using signatureSet = std::set<Descriptor, bySignature>;

signatureSet signaturesIn(const OCI1& attachment) {
  return {attachment.Layers->begin(), attachment.Layers->end()};
}

// The layers of `other` that the attachment lacks.
std::vector<Descriptor> missingIn(const OCI1& attachment, const OCI1& other) {
  signatureSet known = signaturesIn(attachment);
  std::vector<Descriptor> layers;
  for (const Descriptor& layer : *other.Layers) {
    if (known.insert(layer).second) layers.push_back(layer);
  }
  return layers;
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

std::optional<digest::Digest> imageOfSigstoreAttachment(std::string_view tag) {
  const auto [algorithm, rest, found] = Cut(tag, "-");
  if (!found || !rest.ends_with(".sig")) return std::nullopt;
  const digest::Digest image(fmt::format("{}:{}", algorithm, rest.substr(0, rest.size() - 4)));
  if (!image.Validate()) return std::nullopt;
  return image;
}

Result<bool> HoldsSignatures(const SystemContext& sys, const ImageReference& ref) {
  const auto* docker = dynamic_cast<const dockerReference*>(&ref);
  if (!docker || !imageOfSigstoreAttachment(docker->ref().Tag().value_or(""))) return false;
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  if (configuration.useSigstoreAttachments(*docker)) return true;
  for (const auto& place : TRY(pullSources(sys, *docker))) {
    if (configuration.useSigstoreAttachments(*TRY(newReference(place.Reference, false)))) return true;
  }
  return false;
}

Result<bool> SignaturesGoWithImage(const Context& ctx, const SystemContext& sys, const ImageReference& ref) {
  if (!TRY(HoldsSignatures(sys, ref))) return false;
  const auto docker = std::static_pointer_cast<const dockerReference>(ref.shared_from_this());
  const digest::Digest image = *imageOfSigstoreAttachment(*docker->ref().Tag());
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  std::vector<sysregistries::PullSource> places = TRY(pullSources(sys, *docker));
  // The first place that has the image counts. Going from the last one to the first, only those are asked for
  // it that would change the answer.
  bool read = false;
  for (auto place = places.rbegin(); place != places.rend(); ++place) {
    const bool here = configuration.useSigstoreAttachments(*TRY(newReference(place->Reference, false)));
    if (here == read) continue;
    place->Reference = TRY(reference::WithDigest(reference::TrimNamed(place->Reference), image));
    if (!place->IsMirror || dockerImageSource::newImageSourceAttempt(ctx, sys, docker, *place, configuration))
      read = here;
  }
  return read;
}

Status dockerImageDestination::putSignaturesToSigstoreAttachments(const Context& ctx,
                                                                  const std::vector<Sigstore>& signatures,
                                                                  const digest::Digest& digest) {
  if (!client_->useSigstoreAttachments())
    return Errorf("writing sigstore attachments is disabled by configuration");
  const std::string tag = TRY(sigstoreAttachmentTag(digest));
  const OCI1 attachment = TRY(getSigstoreAttachmentManifest(ctx, *client_, *ref_, tag));
  signatureSet known = signaturesIn(attachment);
  std::vector<Descriptor> layers;
  for (const Sigstore& signature : signatures) {
    const std::string payload = signature.untrusted_payload.value_or("");
    Descriptor layer{.MediaType = signature.untrusted_mime_type,
                     .Digest = digest::FromBytes(payload),
                     .Size = static_cast<int64_t>(payload.size())};
    if (signature.untrusted_annotations) layer.Annotations = *signature.untrusted_annotations;
    if (!known.insert(layer).second) {
      LogDebug("Signature with digest {} already exists on the registry", layer.Digest);
      continue;
    }
    TRY(putBlobBytesAsOCI(ctx, *this, payload, layer.MediaType, false));
    LogDebug("Adding new signature, digest {}", layer.Digest);
    layers.push_back(std::move(layer));
  }
  return addToAttachment(ctx, tag, attachment, std::move(layers));
}

// An attachment that comes as an image, its blobs before it. It is written as it is, unless that would remove
// signatures that only this repository has, such as a mirror's own.
Status dockerImageDestination::putSigstoreAttachment(const Context& ctx, std::string_view manifest,
                                                     const std::string& tag) {
  const auto brought =
      parseAttachment(ManifestBlob{std::string(manifest), manifest::GuessMIMEType(manifest)}, tag);
  const auto found = TRY(fetchAttachment(ctx, *client_, *ref_, tag));
  if (found && found->Manifest == manifest) return {};
  const auto here = parseAttachment(found, tag);
  if (!brought || !here || missingIn(*brought, *here).empty()) return uploadManifest(ctx, manifest, tag);
  return addToAttachment(ctx, tag, *here, missingIn(*here, *brought));
}

// Adds layers, whose payloads the repository has, to the attachment as it was found there.
Status dockerImageDestination::addToAttachment(const Context& ctx, const std::string& tag, OCI1 attachment,
                                               std::vector<Descriptor> layers) {
  if (layers.empty()) return {};
  manifest::ImageConfig config = TRY(getAttachmentConfig(ctx, *client_, *ref_, attachment.Config));
  // Another one follows only when somebody else has written at the same time.
  constexpr int kMostAttempts = 20;
  for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
    for (const Descriptor& layer : layers) {
      attachment.Layers->push_back(layer);
      config.RootFS.DiffIDs.push_back(layer.Digest);  // payloads are not compressed
    }
    LogDebug("Uploading updated sigstore attachment config");
    attachment.Config =
        TRY(putBlobBytesAsOCI(ctx, *this, json::Encode(config), manifest::kOciConfigType, true));
    layers = missingIn(attachment, TRY(getSigstoreAttachmentManifest(ctx, *client_, *ref_, tag)));
    if (layers.empty()) layers = TRY(writeAttachment(ctx, tag, attachment));
    if (layers.empty()) return {};
  }
  return Errorf("others keep replacing the signatures in {}:{}", ref_->ref().Name(), tag);
}

// Returns the layers of whoever has replaced the attachment at the same time. They have to be added to it.
Result<std::vector<Descriptor>> dockerImageDestination::writeAttachment(const Context& ctx,
                                                                        const std::string& tag,
                                                                        const OCI1& attachment) {
  LogDebug("Uploading sigstore attachment manifest");
  using Clock = Context::Clock;
  const auto start = Clock::now();
  TRY(uploadManifest(ctx, TRY(attachment.Serialize()), tag));

  // Whoever looked before that has written, too, after a moment. What is written does not fail any more: not
  // when the time is up, nor when the registry does not answer.
  static_cast<void>(
      ctx.Sleep(std::min<Clock::duration>(2 * (Clock::now() - start), std::chrono::seconds(1))));
  const auto now = getSigstoreAttachmentManifest(ctx, *client_, *ref_, tag);
  // An answer that lacks ours and has nothing new is an old one. Some registries give it for a while.
  const bool replaced = now && !missingIn(*now, attachment).empty();
  return replaced ? missingIn(attachment, *now) : std::vector<Descriptor>();
}

Result<std::vector<Signature>> dockerImageSource::getSignaturesFromSigstoreAttachments(
    const Context& ctx, const digest::Digest& digest) {
  std::vector<Signature> signatures;
  if (!client_->useSigstoreAttachments()) {
    LogDebug("Not looking for sigstore attachments: disabled by configuration");
    return signatures;
  }
  const std::string tag = TRY(sigstoreAttachmentTag(digest));
  const std::vector<Descriptor> layers =
      *TRY(getSigstoreAttachmentManifest(ctx, *client_, *physical_ref_, tag)).Layers;
  if (layers.empty()) return signatures;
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
