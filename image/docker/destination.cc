/*
 * Puts blobs and manifests into one repository of a registry through its /v2/ HTTP API. A blob is
 * looked for with HEAD requests first, under its own digest or at places the blob info cache
 * suggests, and is mounted if another repository of the same registry has it. Otherwise a POST, a
 * PATCH and a PUT upload it, and the answers to the first two say where the next one goes. Blobs
 * found, mounted or uploaded are recorded in the cache, which feeds later searches. Manifests come
 * after the blobs they name; PutManifest chooses the tag or digest, and uploadManifest judges the
 * answer.
 */
#include "image/docker/destination.h"

#include "base/log.h"
#include "base/text.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/manifest/manifest.h"
#include "image/transports/blobs.h"

namespace docker {

Result<std::unique_ptr<ImageDestination>> dockerReference::NewImageDestination(
    const Context& ctx, const SystemContext& sys) const {
  // shared_from_this needs a reference that a shared_ptr already owns. The cast is unchecked, but
  // this object is a dockerReference by definition.
  auto self = std::static_pointer_cast<const dockerReference>(shared_from_this());
  return TRY(dockerImageDestination::newImageDestination(ctx, sys, self));
}

Result<std::unique_ptr<dockerImageDestination>> dockerImageDestination::newImageDestination(
    const Context& ctx, const SystemContext& sys, const dockerReferencePtr& ref) {
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  // The destination reads as well as writes: blobExists sends HEAD requests and uploadManifest may
  // fetch a manifest back, so the scope needs "pull" beside "push".
  auto client = TRY(dockerClient::newDockerClientFromRef(ctx, sys, *ref, configuration, true, "pull,push"));
  // HasThreadSafePutBlob promises that blobs may be put from several threads at once.
  // PutBlobWithOptions and its helpers keep their own state in locals for that; a new member
  // written on that path would need a lock.
  Properties properties{
      .SupportedManifestMIMETypes = {manifest::kOciManifestType, manifest::kSchema2Type,
                                     manifest::kOciIndexType, manifest::kSchema2ListType},
      .DesiredLayerCompression = LayerCompression::kCompress,
      .AcceptsForeignLayerURLs = true,
      .HasThreadSafePutBlob = true,
  };
  // The two schema 1 types come last in the list, and a setting can leave them out.
  if (!sys.DockerDisableDestSchema1MIMETypes) {
    properties.SupportedManifestMIMETypes.push_back(manifest::kSignedSchema1Type);
    properties.SupportedManifestMIMETypes.push_back(manifest::kSchema1Type);
  }
  // Reference() returns this new object and not the one the caller passed in, so the two can't be
  // matched by pointer.
  auto own = std::make_shared<const dockerReference>(ref->ref(), ref->isUnknownDigest(), true);
  // The constructor is private, which rules out std::make_unique.
  return std::unique_ptr<dockerImageDestination>(
      new dockerImageDestination(std::move(properties), std::move(own), std::move(client)));
}

// Records that this repository has the blob. The domain is the scope and the full name the
// location: for "host/team/app" these are "host" and "host/team/app". tryReusingCandidate parses
// that location back, so the two must keep the same form.
void dockerImageDestination::recordHere(BlobInfoCache& cache, const digest::Digest& digest) {
  cache.RecordKnownLocation(Transport(), {ref_->ref().Domain()}, digest, {ref_->ref().Name()});
}

// ---- Blobs ----

namespace {

http::Headers binaryContent() { return {{"Content-Type", "application/octet-stream"}}; }

// Where an upload goes on.
Result<Url> uploadLocation(const http::Response& response) {
  const std::string location = response.headers.Get("Location");
  if (location.empty()) return Errorf("http: no Location header in response");
  // The header may hold a relative address, which counts from the URL that answered.
  return response.url.Resolve(location);
}

}  // namespace

// Looks for the exact digest in this repository if one is known, and uploads otherwise. When the
// blob is found, the stream is not sent. options.Cache must not be null, as it is dereferenced on
// both paths.
Result<UploadedBlob> dockerImageDestination::PutBlobWithOptions(const Context& ctx, Reader& given_stream,
                                                                const BlobInfo& given_info,
                                                                const PutBlobOptions& options) {
  BlobInfo info = given_info;
  std::unique_ptr<Reader> spooled;
  // Computing the digest up front means reading the whole blob before the first request, but gives
  // the check below something to look for. Afterwards the content has to come from the spooled
  // copy, because the given stream has been read.
  if (info.Digest.Empty() && client_->sys().DockerRegistryPushPrecomputeDigests) {
    LogDebug("Precomputing digest layer for {}", ref_->ref().Path());
    spooled = TRY(transports::ComputeBlobInfo(client_->sys(), given_stream, info));
  }
  Reader& stream = spooled ? *spooled : given_stream;

  if (!info.Digest.Empty()) {
    if (const auto reused = TRY(tryReusingExactBlob(ctx, info, *options.Cache)))
      return UploadedBlob{reused->Digest, reused->Size};
  }

  Url location = TRY(startUpload(ctx));
  // The upload is stored under the digester's digest, which may differ from the one passed in: a
  // blob announced by its sha512 comes back with its sha256.
  transports::Digester digester = transports::DigestIfCanonicalUnknown(stream, info);
  int64_t size = 0;
  // The bytes are counted as they pass through on their way to the registry, since info.Size may
  // be unknown.
  TeeReader counted(Borrow(digester), [&size](std::string_view data) -> Status {
    size += static_cast<int64_t>(data.size());
    return {};
  });
  location = TRY(sendUpload(ctx, location, counted, info.Size, options));
  // The digest is complete only when the stream has been read to its end, which sendUpload checks
  // before it succeeds.
  const digest::Digest digest = digester.Digest();
  TRY(finishUpload(ctx, location, digest));
  LogDebug("Upload of layer {} complete", digest);
  // Recorded after the closing request, because until then the repository does not have the blob
  // under this digest.
  recordHere(*options.Cache, digest);
  return UploadedBlob{digest, size};
}

Result<Url> dockerImageDestination::startUpload(const Context& ctx) {
  const std::string path = fmt::format("/v2/{}/blobs/uploads/", ref_->ref().Path());
  LogDebug("Uploading {}", path);
  auto started = TRY(client_->makeRequest(ctx, path, {.method = "POST"}));
  // Only 202 means that an upload was opened. Another 2xx status is an error here too.
  if (started.status != 202) {
    LogDebug("Error initiating layer upload, response {}", Describe(started));
    return Errorf("initiating layer upload to {} in {}: {}", path, client_->registry(),
                  Wrap(registryHTTPResponseToError(started)));
  }
  return TRY(uploadLocation(started), "determining upload URL");
}

// Sends the whole blob in a single PATCH request. The address returned replaces the one passed in
// and is where the closing PUT must go.
Result<Url> dockerImageDestination::sendUpload(const Context& ctx, const Url& location, Reader& stream,
                                               int64_t size, const PutBlobOptions& options) {
  auto sent = client_->makeRequestToResolvedURL(ctx, location,
                                                {.method = "PATCH",
                                                 .headers = binaryContent(),
                                                 .stream = &stream,
                                                 .stream_size = size,
                                                 .interrupt_stream = options.InterruptStream});
  if (!sent) {
    LogDebug("Error uploading layer chunked {}", sent.error());
    return sent.error();
  }
  if (sent->status < 200 || sent->status >= 400)  // after a redirect the closing request tells
    return Errorf("uploading layer chunked: {}", Wrap(registryHTTPResponseToError(*sent)));
  // A server that answers and leaves early has a part only, whose digest would be as good as any other.
  char more;
  // Read returns 0 at the end of the stream, so a single further byte proves that something was
  // left unsent.
  if (TRY(stream.Read({&more, 1})) > 0)
    return Errorf("uploading layer chunked: {} answered before it had all of the layer", client_->registry());
  return TRY(uploadLocation(*sent), "determining upload URL");
}

Status dockerImageDestination::finishUpload(const Context& ctx, Url location, const digest::Digest& digest) {
  // The registry may have put parameters of its own into the address, and they must survive. A
  // query of "a=1" becomes "a=1&digest=sha256%3A...", while a digest already there is replaced.
  UrlValues query = UrlValues::Parse(location.query);
  query.Set("digest", digest.String());
  location.query = query.Encode();
  auto finished =
      TRY(client_->makeRequestToResolvedURL(ctx, location, {.method = "PUT", .headers = binaryContent()}));
  if (finished.status != 201) {
    LogDebug("Error uploading layer, response {}", Describe(finished));
    return Errorf("uploading layer to {}: {}", location.Redacted(),
                  Wrap(registryHTTPResponseToError(finished)));
  }
  return {};
}

// Has three outcomes: a size or -1 for status 200, nullopt for 404, and an error for anything
// else, so that a refused login is not taken for a missing blob. The extra scope is needed when
// the repository is not the destination's own.
Result<std::optional<int64_t>> dockerImageDestination::blobExists(
    const Context& ctx, const reference::Named& repository, const digest::Digest& digest,
    const std::optional<authScope>& extra_scope) {
  // The digest becomes part of the request's path, so a malformed one is refused before anything
  // is sent.
  TRY(digest.Validate());
  const std::string path = fmt::format("/v2/{}/blobs/{}", repository.Path(), digest);
  LogDebug("Checking {}", path);
  auto response = TRY(client_->makeRequest(ctx, path, {.method = "HEAD", .extra_scope = extra_scope}));
  if (response.status == 200) {
    LogDebug("... already exists");
    const int64_t size = getBlobSize(response);
    // A blob that really is empty therefore also counts as one of unknown size, and the caller's
    // own number decides.
    return size > 0 ? size : -1;  // some servers announce 0 bytes for every HEAD
  }
  if (response.status == 404) {
    LogDebug("... not present");
    return std::nullopt;
  }
  if (response.status == 401) LogDebug("... not authorized");
  return Errorf("checking whether a blob {} exists in {}: {}", digest, repository.Name(),
                Wrap(registryHTTPResponseToError(response)));
}

Result<std::optional<ReusedBlob>> dockerImageDestination::tryReusingExactBlob(const Context& ctx,
                                                                              const BlobInfo& info,
                                                                              BlobInfoCache& cache) {
  const auto size = TRY(blobExists(ctx, ref_->ref(), info.Digest, {}));
  if (!size) return std::nullopt;
  // The location is worth recording even if the size turns out to be unknown below.
  recordHere(cache, info.Digest);
  // The size will stand in the manifest. Where neither the registry nor the caller knows it, an upload counts
  // it.
  const int64_t known = *size >= 0 ? *size : info.Size;
  // If the registry gives -1 and the caller 120, the result is 120. If both are -1,
  // PutBlobWithOptions goes on to upload the blob.
  if (known < 0) return std::nullopt;
  return ReusedBlob{.Digest = info.Digest, .Size = known};
}

// ---- Blobs that are elsewhere in the registry ----

Result<std::optional<ReusedBlob>> dockerImageDestination::TryReusingBlobWithOptions(
    const Context& ctx, const BlobInfo& info, const TryReusingBlobOptions& options) {
  if (info.Digest.Empty()) return Errorf("Can not check for a blob with unknown digest");
  // If the original compression does not suit the request, the exact blob is not looked for first,
  // and the cache's candidates are the remaining way.
  const bool exact_fits = OriginalCandidateMatchesTryReusingBlobOptions(options);
  if (exact_fits) {
    if (auto reused = TRY(tryReusingExactBlob(ctx, info, *options.Cache))) return reused;
  } else {
    const auto name = [](const compression::Algorithm* a) { return a ? std::string(a->Name()) : "nil"; };
    LogDebug("Ignoring exact blob match, compression {} does not match required {} or MIME types {}",
             name(options.OriginalCompression), name(options.RequiredCompression),
             Literal(options.PossibleManifestFormats.value_or(std::vector<std::string>())));
  }
  const CandidateLocations2Options wanted{options.CanSubstitute, options.PossibleManifestFormats,
                                          options.RequiredCompression};
  for (const auto& candidate :
       options.Cache->CandidateLocations2(Transport(), {ref_->ref().Domain()}, info.Digest, wanted)) {
    // The error is not passed on with TRY: one candidate that fails must not keep the next from
    // being tried.
    auto reused = tryReusingCandidate(ctx, candidate, info.Digest, exact_fits, *options.Cache);
    if (!reused) {
      // A cancelled context would make the remaining candidates fail as well, so it ends the
      // search with an error.
      TRY(ctx.Check());
      LogDebug("... Failed: {}", reused.error());
    } else if (*reused) {
      // The caller's size belongs to the digest it asked for. A substitute, such as the same layer
      // compressed differently, has another size, so without an answer from the registry it is
      // passed over.
      if ((*reused)->Size < 0 && candidate.Digest == info.Digest) (*reused)->Size = info.Size;
      if ((*reused)->Size >= 0) return reused;
    }
  }
  return std::nullopt;
}

// Checks one suggestion of the cache and mounts the blob if it is in another repository. A
// candidate that can't be used gives nullopt; the size returned may still be -1, which the caller
// sorts out.
Result<std::optional<ReusedBlob>> dockerImageDestination::tryReusingCandidate(
    const Context& ctx, const BICReplacementCandidate2& candidate, const digest::Digest& wanted,
    bool primary_tried, BlobInfoCache& cache) {
  const reference::Named& here = ref_->ref();
  const std::string compressed =
      candidate.CompressionAlgorithm
          ? fmt::format(" compressed with {}", candidate.CompressionAlgorithm->Name())
          : "";
  // Without its tag or digest, the destination's own repository is the place to look when the
  // cache knows no location.
  reference::Named repository = reference::TrimNamed(here);
  if (candidate.UnknownLocation) {
    LogDebug("Trying to reuse blob with cached digest {}{} with no location match, checking current repo",
             candidate.Digest, compressed.empty() ? " in destination repo" : compressed);
  } else {
    auto parsed = reference::ParseNormalizedNamed(candidate.Location.Opaque);
    if (!parsed) {
      LogDebug("Error parsing BlobInfoCache location reference: {}", parsed.error());
      return std::nullopt;
    }
    repository = std::move(*parsed);
    LogDebug("Trying to reuse blob with cached digest {}{} in destination repo {}", candidate.Digest,
             compressed, repository.Name());
    // The requests below carry just the repository's path and go to the destination's registry, so
    // a name from another domain would be looked up in the wrong place.
    if (repository.Domain() != here.Domain()) {
      LogDebug("... Internal error: domain {} does not match destination {}", repository.Domain(),
               here.Domain());
      return std::nullopt;
    }
  }
  const bool is_here = repository.Name() == here.Name();
  // tryReusingExactBlob has already asked this very question. When it was skipped over
  // compression, primary_tried is false and the candidate is still checked.
  if (primary_tried && is_here && candidate.Digest == wanted) {
    LogDebug("... Already tried the primary destination");
    return std::nullopt;
  }

  // Mounting reads from the other repository, so the token must allow pulling there in addition to
  // the access to this one.
  const authScope extra_scope{"repository", repository.Path(), "pull"};
  const auto size = TRY(blobExists(ctx, repository, candidate.Digest, extra_scope));
  if (!size) return std::nullopt;
  if (!is_here) {
    if (const Status mounted = mountBlob(ctx, repository, candidate.Digest, extra_scope); !mounted) {
      LogDebug("... Mount failed: {}", mounted.error());
      return std::nullopt;
    }
  }
  // The blob is now in this repository, whether found or mounted, so a later search can find it
  // without a mount.
  recordHere(cache, candidate.Digest);
  return ReusedBlob{.Digest = candidate.Digest,
                    .Size = *size,
                    .CompressionOperation = candidate.CompressionOperation,
                    .CompressionAlgorithm = candidate.CompressionAlgorithm,
                    .CompressionAnnotations = candidate.CompressionAnnotations};
}

// Succeeds only with status 201. A registry that can't or won't mount may answer 202 and open an
// ordinary upload, which is an error here because the blob is still missing.
Status dockerImageDestination::mountBlob(const Context& ctx, const reference::Named& from,
                                         const digest::Digest& digest, const authScope& extra_scope) {
  UrlValues query;
  query.Add("mount", digest.String());
  query.Add("from", from.Path());
  const std::string path = fmt::format("/v2/{}/blobs/uploads/?{}", ref_->ref().Path(), query.Encode());
  LogDebug("Trying to mount {}", path);
  auto response = TRY(client_->makeRequest(ctx, path, {.method = "POST", .extra_scope = extra_scope}));
  if (response.status == 201) {
    LogDebug("... mount OK");
    return {};
  }
  if (response.status != 202) {
    LogDebug("Error mounting, response {}", Describe(response));
    return Errorf("mounting {} from {} to {}: {}", digest, from.Name(), ref_->ref().Name(),
                  Wrap(registryHTTPResponseToError(response)));
  }
  const Url started = TRY(uploadLocation(response), "determining upload URL after a mount attempt");
  LogDebug("... started an upload instead of mounting, trying to cancel at {}", started.Redacted());
  // The opened upload will get no data, so the registry is asked to drop it. A failure to do so is
  // only logged, as the mount has failed either way.
  const auto cancelled =
      client_->makeRequestToResolvedURL(ctx, started, {.method = "DELETE", .extra_scope = extra_scope});
  if (!cancelled)
    LogDebug("Error trying to cancel an inadvertent upload: {}", cancelled.error());
  else if (cancelled->status != 204)
    LogDebug("Error trying to cancel an inadvertent upload, status {}", cancelled->status_text);
  return Errorf("Mounting {} from {} to {} started an upload instead", digest, from.Name(),
                ref_->ref().Name());
}

// ---- Manifests ----

Status dockerImageDestination::PutManifest(const Context& ctx, std::string_view manifest,
                                           const InstanceDigest& instance) {
  // Such a reference has no tag to upload to, so the manifest goes under its own digest.
  if (ref_->isUnknownDigest()) return uploadManifest(ctx, manifest, TRY(manifest::Digest(manifest)).String());
  if (!instance) {
    // Only a top-level manifest sets this; the manifest of an instance leaves it as it was.
    manifest_digest_ = TRY(manifest::Digest(manifest));
    const std::string name = TRY(ref_->tagOrDigest());
    // An ordinary upload to such a tag would replace the signatures already kept there, so they
    // are handled separately.
    if (client_->useSigstoreAttachments() && imageOfSigstoreAttachment(name))
      return putSigstoreAttachment(ctx, manifest, name);
    return uploadManifest(ctx, manifest, name);
  }
  if (!TRY(manifest::MatchesDigest(manifest, *instance), "digesting manifest in PutManifest")) {
    const std::string start = fmt::format(
        "Attempted to PutManifest using an explicitly specified digest ({}) that didn't match the manifest's "
        "digest",
        Quote(instance->String()));
    // Computed again merely to name the actual digest in the message.
    const auto own = manifest::Digest(manifest);
    if (!own) return Errorf("{}: {}", start, Wrap(own.error()));
    return Errorf("{} ({})", start, Quote(own->String()));
  }
  return uploadManifest(ctx, manifest, instance->String());
}

Status dockerImageDestination::uploadManifest(const Context& ctx, std::string_view manifest,
                                              const std::string& tag_or_digest) {
  registryRequest request{.method = "PUT", .text = std::string(manifest)};
  // If the type can't be guessed, the header is left out.
  if (const std::string type = manifest::GuessMIMEType(manifest); !type.empty())
    request.headers.Add("Content-Type", type);
  auto response = TRY(client_->makeRequest(
      ctx, fmt::format("/v2/{}/manifests/{}", ref_->ref().Path(), tag_or_digest), request));
  if (response.status < 200 || response.status >= 300) {
    const Error refusal = registryHTTPResponseToError(response);
    const Error error =
        Errorf("uploading manifest {} to {}: {}", tag_or_digest, ref_->ref().Name(), Wrap(refusal));
    // The test looks at the registry's own refusal, while the error passed on has the context
    // added. The type of a rejected manifest tells the caller that another format may work.
    return isManifestInvalidError(refusal) ? RejectManifestType(error) : error;
  }
  if (response.headers.Has("Docker-Content-Digest")) return {};
  LogDebug(
      "Manifest upload response didn’t contain a Docker-Content-Digest header, it might not be a container "
      "registry");
  // Without the header, 201 is still taken as proof. Any other 2xx status has to be confirmed by
  // reading the manifest back.
  if (response.status == 201) return {};
  // A login page answers everything with 200. Only a registry gives the manifest back.
  const std::string unsure = fmt::format("uploading manifest {} to {}: the server answered {}", tag_or_digest,
                                         ref_->ref().Name(), Quote(response.status_text));
  const auto kept = client_->fetchManifest(ctx, *ref_, tag_or_digest);
  // A manifest the server does not know is an answer, and is reported below. Other failures leave
  // the question open and are passed on with their cause.
  if (!kept && !isManifestUnknownError(kept.error())) return Errorf("{}: {}", unsure, Wrap(kept.error()));
  // The comparison is byte for byte, since a manifest that was merely reformatted would have
  // another digest.
  if (!kept || kept->Manifest != manifest) return Errorf("{}, but does not have it", unsure);
  return {};
}

bool isManifestInvalidError(const Error& error) {
  const auto code = RegistryErrorCodeOf(error);
  if (!code) return false;
  if (code->wire == "MANIFEST_INVALID" || code->wire == "TAG_INVALID") return true;
  // UNSUPPORTED can stand for many refusals, so it counts only together with this text in the
  // message.
  return code->wire == "UNSUPPORTED" && error.Message().find("Invalid JSON syntax") != std::string::npos;
}

}  // namespace docker
