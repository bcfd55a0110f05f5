// Signatures of registry images are kept in up to three places: lookaside storage, the registry's own
// signature API where it has one, and attachments in the repository. Here the right ones are chosen; and here
// images are deleted, with their lookaside signatures.
#include <sys/random.h>

#include <algorithm>

#include "base/budget.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/destination.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/docker/lookaside.h"
#include "image/docker/source.h"
#include "image/manifest/manifest.h"

namespace docker {

namespace {

// ---- The registry's signature API ----

struct extensionSignature {
  // Starts at a value that IsOurs refuses, so a signature counts as ours only once a version has
  // been set.
  int64_t Version = 0;
  std::string Name, Type;
  json::Bytes Content;
  // Pairs the JSON names with the members for both directions: decoding the registry's list and
  // encoding a signature for upload.
  static constexpr auto JsonFields() {
    using T = extensionSignature;
    return std::tuple(Field("schemaVersion", &T::Version), Field("name", &T::Name), Field("type", &T::Type),
                      Field("content", &T::Content));
  }
  // Picks the entries that are returned when reading and compared by content when writing. The
  // registry may list others; they are skipped, but their names still count as taken.
  bool IsOurs() const { return Version == 2 && Type == "pellam"; }
};
struct extensionSignatureList {
  std::vector<extensionSignature> Signatures;
  static constexpr auto JsonFields() {
    return std::tuple(Field("signatures", &extensionSignatureList::Signatures));
  }
};

// Uses the repository's path without the domain, since the request already goes to that registry.
std::string extensionPath(const dockerReference& ref, const digest::Digest& digest) {
  return fmt::format("/extensions/v2/{}/signatures/{}", ref.ref().Path(), digest);
}

// Serves the reader, and also the writer, which needs the list to avoid duplicates and names in
// use.
Result<std::vector<extensionSignature>> getExtensionsSignatures(const Context& ctx, dockerClient& client,
                                                                const dockerReference& ref,
                                                                const digest::Digest& digest) {
  // The digest becomes part of the request's path, so it is checked before the path is built.
  TRY(digest.Validate());
  auto response = TRY(client.makeRequest(ctx, extensionPath(ref, digest), {}));
  if (response.status != 200) {
    return Errorf("downloading signatures for {} in {}: {}", digest, ref.ref().Name(),
                  Wrap(registryHTTPResponseToError(response)));
  }
  // The registry decides how long its answer is, so reading stops at a limit before anything is
  // decoded.
  const std::string text = TRY(ReadAtMost(*response.body, limits::kManifest));
  return TRY(json::Decode<extensionSignatureList>(text), "decoding signature list").Signatures;
}

}  // namespace

Result<std::string> RandomSignatureName(std::string_view image) {
  // 16 random bytes give 32 hexadecimal digits after the "@".
  char bytes[16];
  const ssize_t got = getrandom(bytes, sizeof(bytes), 0);
  // Fewer bytes than asked for count as failure too, since the rest of the buffer would be
  // uninitialised. A result of -1 is shown as length 0.
  if (got != sizeof(bytes)) {
    return Errorf("generating random signature len {}: {}", std::max<ssize_t>(got, 0),
                  Wrap(MakeSystemError(errno)));
  }
  return fmt::format("{}@{}", image, Hex({bytes, sizeof(bytes)}));
}

// ---- Reading ----

Result<std::vector<Signature>> dockerImageSource::GetSignaturesWithFormat(const Context& ctx,
                                                                          const InstanceDigest& instance) {
  // Has to come before supportsSignatures(), whose answer depends on what is found out about the
  // registry.
  TRY(client_->detectProperties(ctx));
  const digest::Digest digest = TRY(manifestDigest(ctx, instance));
  std::vector<Signature> signatures;
  // The registry's API takes precedence and lookaside storage is then not read at all. With
  // neither, the result holds just the attachments, which are looked up in every case.
  if (client_->supportsSignatures())
    signatures = TRY(getSignaturesFromAPIExtension(ctx, digest));
  else if (!client_->signatureBase().path.empty())
    signatures = TRY(getSignaturesFromLookaside(ctx, digest));
  for (Signature& attached : TRY(getSignaturesFromSigstoreAttachments(ctx, digest)))
    signatures.push_back(std::move(attached));
  return signatures;
}

// Lookaside signatures are numbered from 0 and there is no list of them, so they are fetched one
// by one until one is missing. Any after a gap are therefore not found.
Result<std::vector<Signature>> dockerImageSource::getSignaturesFromLookaside(const Context& ctx,
                                                                             const digest::Digest& digest) {
  std::vector<Signature> signatures;
  // Shared by all the signatures of the image, so it limits their total size, while the loop
  // limits their number.
  Budget budget(limits::kSignatures);
  for (int index = 0; index < kMostSignatures; ++index) {
    const Url url = TRY(lookasideStorageURL(client_->signatureBase(), digest, index));
    auto signature = TRY(getOneSignature(ctx, *client_, url));
    if (!signature) return signatures;
    TRY(budget.Take(signature::MemorySize(*signature)), "reading signature {}", url.Redacted());
    signatures.push_back(std::move(*signature));
  }
  // Reached when every index up to the limit had a signature, so the most that can be returned is
  // one less than kMostSignatures. Without a limit, a server that answers every request would keep
  // the loop going.
  return Errorf("server provided {} signatures, assuming that's unreasonable and a server error",
                kMostSignatures);
}

Result<std::vector<Signature>> dockerImageSource::getSignaturesFromAPIExtension(
    const Context& ctx, const digest::Digest& digest) {
  std::vector<Signature> signatures;
  for (const auto& signature : TRY(getExtensionsSignatures(ctx, *client_, *physical_ref_, digest))) {
    if (signature.IsOurs()) signatures.push_back(SimpleSigning{signature.Content});
  }
  return signatures;
}

// ---- Writing ----

Status dockerImageDestination::SupportsSignatures(const Context& ctx) {
  TRY(client_->detectProperties(ctx));
  if (client_->supportsSignatures() || !client_->signatureBase().path.empty()) return {};
  return Errorf(
      "there is no place for signatures: the registry keeps none, no lookaside storage is configured, and "
      "there is no home directory");
}

// Sorts the signatures by kind: Sigstore ones become attachments in the repository, the rest go to
// the API or to lookaside storage, with the same precedence as in reading.
Status dockerImageDestination::PutSignaturesWithFormat(const Context& ctx,
                                                       const std::vector<Signature>& signatures,
                                                       const InstanceDigest& instance) {
  // An instance is given for one image of a list. Otherwise the digest is that of this
  // destination's own manifest, which must be known by now.
  const digest::Digest digest = instance.value_or(manifest_digest_);
  if (digest.Empty()) return Errorf("Unknown manifest digest, can't add signatures");
  std::vector<Sigstore> attached;
  std::vector<Signature> others;
  for (const Signature& signature : signatures) {
    if (const auto* sigstore = std::get_if<Sigstore>(&signature))
      attached.push_back(*sigstore);
    else
      others.push_back(signature);
  }
  // Attachments are stored first, so they remain in the repository if storing the others fails
  // afterwards.
  if (!attached.empty()) TRY(putSignaturesToSigstoreAttachments(ctx, attached, digest));
  // Comes before the check for a place, so that Sigstore signatures alone can be stored where
  // neither the API nor lookaside storage is available.
  if (others.empty()) return {};
  // Detects the registry's properties, on which the next line depends, and explains the failure
  // where there is no place.
  TRY(SupportsSignatures(ctx));
  if (client_->supportsSignatures()) return putSignaturesToAPIExtension(ctx, others, digest);
  return putSignaturesToLookaside(ctx, client_->signatureBase(), digest, others, start_);
}

Status dockerImageDestination::putSignaturesToAPIExtension(const Context& ctx,
                                                           const std::vector<Signature>& signatures,
                                                           const digest::Digest& digest) {
  // Fetched once, before the first upload; the tests for known contents and for used names both
  // work on this list.
  const auto existing = TRY(getExtensionsSignatures(ctx, *client_, *ref_, digest));
  const auto exists = [&existing](auto test) { return std::any_of(existing.begin(), existing.end(), test); };
  for (const Signature& signature : signatures) {
    const auto* simple = std::get_if<SimpleSigning>(&signature);
    // Signatures uploaded in earlier rounds stay in the registry when a later one has an
    // unsupported format.
    if (!simple) return signature::UnsupportedFormatError(signature);
    // Skipping what is there already makes it possible to repeat a copy without piling up the same
    // signature under new names.
    if (exists([&](const auto& e) { return e.IsOurs() && e.Content == simple->untrusted_signature; }))
      continue;
    extensionSignature fresh{.Version = 2, .Type = "pellam", .Content = simple->untrusted_signature};
    do {
      // Compared with the names of all entries, not just ours. A clash is very unlikely with 16
      // random bytes, but costs no more than another round.
      fresh.Name = TRY(RandomSignatureName(digest.String()));
    } while (exists([&](const auto& e) { return e.Name == fresh.Name; }));

    const std::string path = extensionPath(*ref_, digest);
    auto response = TRY(client_->makeRequest(ctx, path, {.method = "PUT", .text = json::Encode(fresh)}));
    // Only 201 (Created) counts as success; another status, even 200, ends the upload with an
    // error.
    if (response.status == 201) continue;
    LogDebug("Error uploading signature, status {}, {}", response.status, Describe(response));
    return Errorf("uploading signature to {} in {}: {}", path, client_->registry(),
                  Wrap(registryHTTPResponseToError(response)));
  }
  return {};
}

// ---- Deleting an image ----

Status dockerReference::DeleteImage(const Context& ctx, const SystemContext& sys) const {
  // Deletes in two steps: fetches the manifest to learn its digest, then deletes by that digest. A
  // tag is thus resolved once, and if it moves in between, the manifest that was fetched is still
  // the one deleted.
  if (unknown_digest_) return Errorf("Docker reference without a tag or digest cannot be deleted");
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  const auto client = TRY(dockerClient::newDockerClientFromRef(ctx, sys, *this, configuration, true, "*"));
  registryRequest request;
  // A registry may choose the form of its answer by these types. The digest is computed from that
  // answer, so it has to be the manifest as stored and not a converted one.
  for (const char* type : {manifest::kOciManifestType, manifest::kSchema2Type, manifest::kSignedSchema1Type,
                           manifest::kSchema1Type, manifest::kSchema2ListType, manifest::kOciIndexType})
    request.headers.Add("Accept", type);
  const std::string manifests = fmt::format("/v2/{}/manifests/", ref_.Path());
  // Shared by both requests, so that their refusals read alike.
  const auto refused = [this](http::Response& response) {
    return Errorf("deleting {}: {}", ref_.String(), Wrap(registryHTTPResponseToError(response)));
  };

  auto found = TRY(client->makeRequest(ctx, manifests + TRY(tagOrDigest()), request));
  if (found.status == 404) {
    return Errorf(
        "Unable to delete {}. Image may not exist or is not stored with a v2 Schema in a v2 registry",
        ref_.String());
  }
  if (found.status != 200) return refused(found);
  const std::string text = TRY(ReadAtMost(*found.body, limits::kManifest));
  // Computed from the bytes received, not taken from what the registry says about them.
  const digest::Digest digest = TRY(manifest::Digest(text), "computing manifest digest");
  // When the reference names a digest, the manifest must match it. Otherwise a wrong answer from
  // the registry would get a different image deleted.
  if (const auto named = ref_.Digest(); named && !TRY(manifest::IsNamedBy(text, *named))) {
    return Errorf("deleting {}: the registry gave a manifest with the digest {}", ref_.String(), digest);
  }

  // The same request is used again with its Accept headers; only the method changes.
  request.method = "DELETE";
  auto deleted = TRY(client->makeRequest(ctx, manifests + digest.String(), request));
  // The registry answers a deletion with 202 (Accepted), not with the 200 expected of the fetch
  // above.
  if (deleted.status != 202) return refused(deleted);
  if (client->signatureBase().path.empty()) return {};
  // Comes last, so that an image whose deletion is refused keeps its signatures. If this step
  // fails, the error is returned although the image itself is already deleted.
  return deleteSignaturesFromLookaside(ctx, client->signatureBase(), digest, ref_.Name());
}

}  // namespace docker
