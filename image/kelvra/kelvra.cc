/*
 * Connects image streams of a cluster to the ordinary registry code. To read, a source asks the
 * cluster's API once which image the stream's tag means, opens that image through the docker
 * transport under the hostname the user gave, and passes manifests and blobs through. To write, a
 * destination sends everything but signatures to a docker destination of the same name. Signatures
 * don't travel through the registry: both sides read them from the API, and the destination posts
 * new ones there. For a top-level image that needs the manifest to be put first, because its
 * digest names the image that is signed.
 */
#include "image/kelvra/kelvra.h"

#include <algorithm>

#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/regexp.h"
#include "base/text.h"
#include "image/docker/docker.h"
#include "image/kelvra/kubeconfig.h"
#include "image/manifest/manifest.h"
#include "image/types/version.h"

namespace kelvra {

namespace {

constexpr std::string_view kExpected = "expected format: 'hostname/namespace/stream:tag'";
// Reading skips signatures of other types, and writing compares with and creates only this one.
constexpr char kSignatureType[] = "pellam";

// Immutable, and made by NewReference, which lets through only names with a tag, no digest and
// exactly two path components. Code below dereferences the tag without a check on the strength of
// that.
class kelvraReference : public ImageReference {
 public:
  kelvraReference(reference::Named name, std::string name_space, std::string stream)
      : name_(std::move(name)), namespace_(std::move(name_space)), stream_(std::move(stream)) {}

  const ImageTransport& Transport() const override { return kelvra::Transport(); }
  std::string StringWithinTransport() const override { return reference::FamiliarString(name_); }
  std::optional<reference::Named> DockerReference() const override { return name_; }
  // As for the same name in any registry.
  std::string PolicyConfigurationIdentity() const override {
    return (*docker::NewReference(name_))->PolicyConfigurationIdentity();
  }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return (*docker::NewReference(name_))->PolicyConfigurationNamespaces();
  }
  // Nothing of such an image is kept in local files.
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for pellam: images");
  }

  const reference::Named& Name() const { return name_; }
  const std::string& Namespace() const { return namespace_; }
  const std::string& Stream() const { return stream_; }

 private:
  const reference::Named name_;
  const std::string namespace_, stream_;
};
using kelvraReferencePtr = std::shared_ptr<const kelvraReference>;

class kelvraTransport : public ImageTransport {
 public:
  std::string Name() const override { return "pellam"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    const reference::Named name =
        TRY(reference::ParseNormalizedNamed(text), "failed to parse image reference {}", Quote(text));
    // NewReference would refuse this too, but would print the normalized name; here the message
    // can show the text as it was typed.
    if (!name.Tag()) return Errorf("invalid image reference {}, {}", text, kExpected);
    return NewReference(name);
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    // Each further part is allowed only after the one before it: "host", "host/ns", "host/ns/app"
    // and "host/ns/app:v1" match, while "host/ns:v1" doesn't, as a colon is accepted only in the
    // host part and before the tag. The host may therefore carry a port.
    static const regexp::Regexp form = regexp::Delayed("^[^/]*(/[^:/]*(/[^:/]*(:[^:/]*)?)?)?$");
    if (!form.MatchString(scope)) return Errorf("Invalid scope name {}", scope);
    return {};
  }
};

// ---- The cluster's API ----

struct apiStatus {
  // What the API answers when it refuses something. doRequest treats a body as such only if
  // `status` is not empty.
  std::string status, message;
  static constexpr auto JsonFields() {
    return std::tuple(Field("status", &apiStatus::status), Field("message", &apiStatus::message));
  }
};

// One entry in the history of a tag: where the image can be pulled from, and the digest that names
// it in the API.
struct tagEvent {
  std::string DockerImageReference, Image;
  static constexpr auto JsonFields() {
    return std::tuple(Field("dockerImageReference", &tagEvent::DockerImageReference),
                      Field("image", &tagEvent::Image));
  }
};
// `Items` may be empty for a tag that has no image yet; the lookup passes over such a tag.
struct namedTagEventList {
  std::string Tag;
  std::vector<tagEvent> Items;
  static constexpr auto JsonFields() {
    return std::tuple(Field("tag", &namedTagEventList::Tag), Field("items", &namedTagEventList::Items));
  }
};
// Only the members needed to get from a tag to its image are declared, here and in the types
// around it.
struct imageStreamStatus {
  std::vector<namedTagEventList> Tags;
  static constexpr auto JsonFields() { return std::tuple(Field("tags", &imageStreamStatus::Tags)); }
};
struct imageStream {
  imageStreamStatus Status;
  static constexpr auto JsonFields() { return std::tuple(Field("status", &imageStream::Status)); }
};

struct objectMeta {
  std::string Name;
  static constexpr auto JsonFields() { return std::tuple(Field("name", &objectMeta::Name, OmitEmpty)); }
};
// Used in both directions, decoded from an image and encoded for a new signature. Kind, version
// and name are left out when empty, while type and content are written in any case.
struct imageSignature {
  std::string Kind, APIVersion;
  objectMeta Metadata;
  std::string Type;
  json::Bytes Content;
  static constexpr auto JsonFields() {
    using T = imageSignature;
    return std::tuple(Field("kind", &T::Kind, OmitEmpty), Field("apiVersion", &T::APIVersion, OmitEmpty),
                      Field("metadata", &T::Metadata), Field("type", &T::Type),
                      Field("content", &T::Content));
  }
};
struct image {
  std::vector<imageSignature> Signatures;
  static constexpr auto JsonFields() { return std::tuple(Field("signatures", &image::Signatures)); }
};
struct imageStreamImage {
  image Image;
  static constexpr auto JsonFields() { return std::tuple(Field("image", &imageStreamImage::Image)); }
};

// Speaks to the API on behalf of one reference. Each source or destination owns a client of its
// own, with the credentials and connection options from the user's configuration.
class kelvraClient {
 public:
  // Goes from the configuration's paths to the merged settings and from those to an address with
  // HTTP options; the first step that fails ends it.
  static Result<std::unique_ptr<kelvraClient>> New(kelvraReferencePtr ref) {
    const auto paths = kubeconfigPaths();
    LogDebug("cmdConfig: {}", Literal(paths));
    restConfig config = TRY(loadClientConfig(paths));
    LogDebug("restConfig: {}", config.Describe());
    restClient client = TRY(restClientFor(config));
    LogDebug("URL: {}", Quote(client.base.Redacted()));
    return std::make_unique<kelvraClient>(std::move(ref), std::move(config), std::move(client));
  }
  kelvraClient(kelvraReferencePtr ref, restConfig config, restClient client)
      : ref_(std::move(ref)),
        config_(std::move(config)),
        base_(std::move(client.base)),
        http_(client.options) {}

  const kelvraReferencePtr& Reference() const { return ref_; }
  void CloseIdle() { http_.CloseIdle(); }

  // The answer's body; a refusal is an error with the server's own words.
  Result<std::string> doRequest(const Context& ctx, const std::string& method, const std::string& path,
                                std::optional<std::string> body = {});

  // `image_name` is a digest, so the path ends in "stream@sha256:...". The signatures come back
  // whatever their type, because a caller looking for a free name needs to see all of them.
  Result<std::vector<imageSignature>> getSignatures(const Context& ctx, const std::string& image_name) {
    const std::string answer = TRY(doRequest(ctx, "GET",
                                             fmt::format("/kapi/v1/namespaces/{}/imagestreamimages/{}@{}",
                                                         ref_->Namespace(), ref_->Stream(), image_name)));
    return std::move(TRY(json::Decode<imageStreamImage>(answer)).Image.Signatures);
  }

 private:
  const kelvraReferencePtr ref_;
  const restConfig config_;
  const Url base_;
  http::Client http_;
};

// Every call to the API goes through here. The body is read in full before the status is looked
// at, since a refusal explains itself there as well.
Result<std::string> kelvraClient::doRequest(const Context& ctx, const std::string& method,
                                            const std::string& path, std::optional<std::string> body) {
  http::Request request{.method = method, .url = base_};
  // Replaces any path the base had. The listed characters stay as they are, because paths here
  // contain slashes and "stream@sha256:...".
  request.url.path = UrlEscape(path, "/@:");
  request.headers = {{"Accept", "application/json, */*"},
                     {"User-Agent", fmt::format("ferrik/{}", kLibraryVersion)}};
  // A bearer token takes precedence over a user name with password; with neither, the request goes
  // out without authorization.
  if (!config_.BearerToken.Empty())
    request.headers.Add("Authorization", "Bearer " + config_.BearerToken.Reveal());
  else if (!config_.Username.empty())
    request.headers.Add("Authorization",
                        "Basic " + Base64(config_.Username + ":" + config_.Password.Reveal()));
  // Requests without a body, such as GET, get no Content-Type.
  if (body) {
    LogDebug("Will send body: {}", *body);
    request.headers.Add("Content-Type", "application/json");
    request.text = std::move(body);
  }
  LogDebug("{} {}", method, request.url.Redacted());
  const http::Response response = TRY(http_.Send(ctx, std::move(request)));
  std::string answer = TRY(ReadAtMost(*response.body, limits::kManifest));
  LogDebug("Got body: {}", answer);
  LogDebug("Got content-type: {}", response.headers.Get("Content-Type"));

  if (response.status >= 200 && response.status <= 206) return answer;
  // A failure to decode is no error of its own: the answer then just counts as unexplained and is
  // quoted in the general message at the end.
  const auto decoded = json::Decode<apiStatus>(answer);
  const bool explained = decoded && !decoded->status.empty();
  // 101 passes for a GET unless the body is a status other than "Success".
  if (response.status == 101 && method == "GET" && (!explained || decoded->status == "Success"))
    return answer;
  // A 404 with status "Failure" and message "x" becomes the error "x"; a 404 with plain text
  // becomes "HTTP error: status code: 404" with that text attached.
  if (explained) return Error(decoded->message);
  return Errorf("HTTP error: status code: {} ({}), body: {}", response.status,
                http::StatusPhrase(response.status), answer);
}

// ---- Reading ----

class kelvraImageSource : public ImageSource {
 public:
  // Asks the cluster nothing yet; the tag is looked up when a manifest, a blob or the top-level
  // signatures are first wanted.
  kelvraImageSource(std::unique_ptr<kelvraClient> client, const SystemContext& sys)
      : client_(std::move(client)), sys_(sys) {}

  ImageReferencePtr Reference() const override { return client_->Reference(); }
  Status Close() override {
    Status status;
    // The registry source exists only if something was resolved. Idle connections to the API are
    // dropped even if closing it failed, and its status is still what the caller gets.
    if (docker_) status = docker_->Close();
    docker_.reset();
    client_->CloseIdle();
    return status;
  }
  Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) override {
    TRY(ensureImageIsResolved(ctx));
    ManifestBlob blob = TRY(docker_->GetManifest(ctx, instance));
    // The caller named a tag; only the cluster knows the digest.
    const auto named = docker_->Reference()->DockerReference()->Digest();
    // Applies to the top-level manifest, and only if the cluster's reference carried a digest. For
    // an instance the caller has named the digest itself.
    if (!instance && named && !TRY(manifest::IsNamedBy(blob.Manifest, *named)))
      return Errorf("Manifest does not match the digest {} that the cluster has for it", *named);
    return blob;
  }
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache& cache) override {
    // Blobs may be asked for without a manifest having been read, so this can be the call that
    // resolves the tag.
    TRY(ensureImageIsResolved(ctx));
    return docker_->GetBlob(ctx, info, cache);
  }
  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context& ctx,
                                                         const InstanceDigest& instance) override {
    // An instance is already named by its digest, so the tag need not be resolved. The digest is
    // validated because it becomes part of the request's path; without an instance, resolving is
    // what sets `image_name_`.
    if (instance)
      TRY(instance->Validate());
    else
      TRY(ensureImageIsResolved(ctx));
    std::vector<Signature> signatures;
    for (auto& signature : TRY(client_->getSignatures(ctx, instance ? instance->String() : image_name_))) {
      // Signatures of other types are passed over silently, so the result may be empty although
      // the cluster has some.
      if (signature.Type == kSignatureType) signatures.push_back(SimpleSigning{std::move(signature.Content)});
    }
    return signatures;
  }

 private:
  // Finds out which image the stream's tag means, and opens it in the registry.
  Status ensureImageIsResolved(const Context& ctx);

  const std::unique_ptr<kelvraClient> client_;
  // A copy, because it is needed again when the tag is resolved, possibly long after the
  // constructor's caller has returned.
  const SystemContext sys_;
  // Null until the tag is resolved; once it is set, `image_name_` is set too.
  std::unique_ptr<ImageSource> docker_;
  std::string image_name_;  // the digest that the tag means
};

// The cluster knows its registry by an internal name; the user's name for it is the one that works here.
Result<std::string> convertDockerImageReference(const kelvraReference& ref, const std::string& text) {
  // Only what precedes the first slash is exchanged: for a user's "host/ns/app:v1", the cluster's
  // "internal:5000/ns/app@sha256:ab..." becomes "host/ns/app@sha256:ab...". Without a slash there
  // is no registry name to replace.
  const CutResult cut = Cut(text, "/");
  if (!cut.found) return Errorf("Invalid format of docker reference {}: missing '/'", Quote(text));
  return ref.Name().Domain() + "/" + std::string(cut.after);
}

Status kelvraImageSource::ensureImageIsResolved(const Context& ctx) {
  // Resolved once per source, so manifest, blobs and signatures belong to the same image even if
  // the tag moves meanwhile.
  if (docker_) return {};
  const kelvraReference& ref = *client_->Reference();
  const std::string answer = TRY(client_->doRequest(
      ctx, "GET", fmt::format("/kapi/v1/namespaces/{}/imagestreams/{}", ref.Namespace(), ref.Stream())));
  const imageStream stream = TRY(json::Decode<imageStream>(answer));
  const auto& tags = stream.Status.Tags;
  // A tag without items is treated as missing, which is also what makes `Items[0]` below valid.
  // The reference has a tag by construction.
  const auto tag = std::find_if(tags.begin(), tags.end(), [&ref](const namedTagEventList& t) {
    return t.Tag == *ref.Name().Tag() && !t.Items.empty();
  });
  if (tag == tags.end()) return Errorf("No matching tag found");
  // The first item is taken as the tag's current image; later ones are ignored.
  const tagEvent& event = tag->Items[0];
  LogDebug("tag event {} {}", Quote(event.DockerImageReference), Quote(event.Image));
  const std::string name = TRY(convertDockerImageReference(ref, event.DockerImageReference));
  LogDebug("Resolved reference {}", Quote(name));
  // The docker transport expects its references to begin with "//". `docker_` is assigned only
  // when the source could be opened, so after a failure the next call resolves the tag again.
  docker_ = TRY(TRY(docker::Transport().ParseReference("//" + name))->NewImageSource(ctx, sys_));
  image_name_ = event.Image;
  return {};
}

// ---- Writing ----

class kelvraImageDestination : public ImageDestination {
 public:
  // The base class is initialized before the members, so `docker` can still be asked for its
  // properties here; it is moved from only afterwards.
  kelvraImageDestination(std::unique_ptr<kelvraClient> client, std::unique_ptr<ImageDestination> docker)
      : ImageDestination({.SupportedManifestMIMETypes = docker->SupportedManifestMIMETypes(),
                          .DesiredLayerCompression = LayerCompression::kCompress,
                          .AcceptsForeignLayerURLs = true,
                          .IgnoresEmbeddedDockerReference = docker->IgnoresEmbeddedDockerReference()}),
        client_(std::move(client)),
        docker_(std::move(docker)) {}

  ImageReferencePtr Reference() const override { return client_->Reference(); }
  Status Close() override {
    // The API's idle connections are closed whatever the outcome, and the registry's status is
    // returned.
    const Status status = docker_->Close();
    client_->CloseIdle();
    return status;
  }
  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override {
    return docker_->PutBlobWithOptions(ctx, stream, info, options);
  }
  bool SupportsPutBlobPartial() const override { return docker_->SupportsPutBlobPartial(); }
  Result<UploadedBlob> PutBlobPartial(const Context& ctx, BlobChunkAccessor& accessor, const BlobInfo& info,
                                      const PutBlobPartialOptions& options) override {
    return docker_->PutBlobPartial(ctx, accessor, info, options);
  }
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context& ctx, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override {
    return docker_->TryReusingBlobWithOptions(ctx, info, options);
  }
  Status PutManifest(const Context& ctx, std::string_view manifest, const InstanceDigest& instance) override {
    // Remembered for PutSignaturesWithFormat, and computed from the very bytes that are sent.
    // Manifests of instances leave it alone, as their signatures come with the instance's digest.
    if (!instance) image_name_ = TRY(manifest::Digest(manifest)).String();
    return docker_->PutManifest(ctx, manifest, instance);
  }
  Status PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                 const InstanceDigest& instance) override;
  // Only the registry has something to commit; signatures were posted to the API as they came.
  Status Commit(const Context& ctx, UnparsedImage& top_level) override {
    return docker_->Commit(ctx, top_level);
  }

 private:
  const std::unique_ptr<kelvraClient> client_;
  const std::unique_ptr<ImageDestination> docker_;
  std::string image_name_;  // the digest of the last top-level manifest
};

Status kelvraImageDestination::PutSignaturesWithFormat(const Context& ctx,
                                                       const std::vector<Signature>& signatures,
                                                       const InstanceDigest& instance) {
  // Empty only if there is no instance and no top-level manifest has been put yet. That is an
  // error even with no signatures to add.
  const std::string image_name = instance ? instance->String() : image_name_;
  if (image_name.empty()) return Errorf("Internal error: Unknown manifest digest, can't add signatures");
  // Saves the request for the existing signatures when there is nothing to compare them with.
  if (signatures.empty()) return {};
  const auto existing = TRY(client_->getSignatures(ctx, image_name));
  const auto exists = [&existing](auto test) { return std::any_of(existing.begin(), existing.end(), test); };
  for (const Signature& signature : signatures) {
    const auto* simple = std::get_if<SimpleSigning>(&signature);
    // Stops at the first signature of another format; those before it in the list have already
    // been posted.
    if (!simple) return signature::UnsupportedFormatError(signature);
    const std::string& content = simple->untrusted_signature;
    // A signature with the same content is already on the image, so copying an image again doesn't
    // pile up duplicates.
    if (exists([&](const auto& e) { return e.Type == kSignatureType && e.Content == content; })) continue;

    imageSignature fresh{
        .Kind = "ImageSignature", .APIVersion = "v1", .Type = kSignatureType, .Content = content};
    // Names are random, so another is drawn as long as the image already has a signature of that
    // name, whatever its type.
    do {
      fresh.Metadata.Name = TRY(docker::RandomSignatureName(image_name));
    } while (exists([&](const auto& e) { return e.Metadata.Name == fresh.Metadata.Name; }));
    // One request for each signature. If one fails, the earlier ones stay in the cluster, and a
    // repeated call skips them by their content.
    TRY(client_->doRequest(ctx, "POST", "/kapi/v1/imagesignatures", json::Encode(fresh)));
  }
  return {};
}

Result<std::unique_ptr<ImageSource>> kelvraReference::NewImageSource(const Context&,
                                                                     const SystemContext& sys) const {
  // The client keeps a shared pointer to the reference, so source and destination may outlive the
  // caller's own. This works because NewReference creates references only through make_shared.
  auto self = std::static_pointer_cast<const kelvraReference>(shared_from_this());
  return std::make_unique<kelvraImageSource>(TRY(kelvraClient::New(self)), sys);
}

Result<std::unique_ptr<ImageDestination>> kelvraReference::NewImageDestination(
    const Context& ctx, const SystemContext& sys) const {
  auto self = std::static_pointer_cast<const kelvraReference>(shared_from_this());
  // The client comes first, so a missing or unusable cluster configuration is reported before a
  // destination in the registry is opened.
  auto client = TRY(kelvraClient::New(self));
  const auto registry = TRY(docker::NewReference(name_));
  auto destination = TRY(registry->NewImageDestination(ctx, sys));
  return std::make_unique<kelvraImageDestination>(std::move(client), std::move(destination));
}

}  // namespace

const ImageTransport& Transport() {
  // One instance for the life of the program, initialized on first use; references can therefore
  // return it by reference.
  static const kelvraTransport transport;
  return transport;
}

Result<ImageReferencePtr> NewReference(const reference::Named& name) {
  // The path excludes the host: "host/ns/app:v1" gives "ns" and "app", the namespace and the
  // stream. "host/app:v1" has one part and "host/a/b/c:v1" three, so both are refused, as is a
  // name without a tag.
  const auto parts = Split(name.Path(), "/");
  if (!name.Tag() || parts.size() != 2)
    return Errorf("invalid image reference: {}, {}", reference::FamiliarString(name), kExpected);
  // The tag selects the image through the cluster, so a digest beside it would be a second,
  // possibly contradicting choice.
  if (name.Digest()) {
    return Errorf("invalid image reference: {}, a tag and a digest can't be used together",
                  reference::FamiliarString(name));
  }
  return std::make_shared<const kelvraReference>(name, parts[0], parts[1]);
}

}  // namespace kelvra
