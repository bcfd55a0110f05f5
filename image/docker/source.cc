/*
 * Opens an image at the first place that serves its manifest, and lists the tags of a repository.
 * newImageSource takes the candidates from pullSources in order and hands each to
 * newImageSourceAttempt, which makes a client and loads the manifest before it gives out a source.
 * A source holds the caller's reference for reporting and the physical one for requests. The
 * manifest loaded while opening stays in manifest_, where GetManifest and manifestDigest find it
 * again. GetRepositoryTags works apart from this: it asks the registry of the given reference
 * directly, page by page.
 */
#include "image/docker/source.h"

#include "base/budget.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/manifest/manifest.h"
#include "image/sysregistries/sysregistries.h"

namespace docker {

Result<std::unique_ptr<ImageSource>> dockerReference::NewImageSource(const Context& ctx,
                                                                     const SystemContext& sys) const {
  // The source keeps this pointer, so the reference must already be owned by a shared_ptr;
  // shared_from_this throws otherwise.
  auto self = std::static_pointer_cast<const dockerReference>(shared_from_this());
  return TRY(dockerImageSource::newImageSource(ctx, sys, self));
}

Result<std::vector<sysregistries::PullSource>> pullSources(const SystemContext& sys,
                                                           const dockerReference& ref) {
  auto registry = TRY(sysregistries::FindRegistry(sys, ref.ref().Name()), "loading registries configuration");
  // With no matching entry one is made up whose Prefix and Location are both the full reference,
  // so the reference stands for itself and the code below needs no special case.
  if (!registry) {
    registry.emplace();
    registry->Prefix = registry->Location = ref.ref().String();
  }
  if (ref.isOfDestination()) return std::vector{sysregistries::PullSource{*registry, ref.ref()}};
  return registry->PullSourcesFromReference(ref.ref(), sys.DockerCopiedTo);
}

Result<std::unique_ptr<dockerImageSource>> dockerImageSource::newImageSource(const Context& ctx,
                                                                             const SystemContext& sys,
                                                                             const dockerReferencePtr& ref) {
  if (ref->isUnknownDigest()) {
    return Errorf("reading images from docker: reference {} without a tag or digest is not supported",
                  Quote(ref->StringWithinTransport()));
  }
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  // Returned only if the loop has nothing to try.
  Error failed = Errorf("Internal error: newImageSource returned without trying any endpoint");
  std::string registry;
  std::vector<std::string> mirrors;
  for (const auto& source : TRY(pullSources(sys, *ref))) {
    const std::string name = source.Reference.String();
    logging::Log(sys.DockerLogMirrorChoice ? logging::Level::kInfo : logging::Level::kDebug,
                 "Trying to access {}", Quote(name));
    // A blocked registry may still have mirrors that the user allows.
    const Status allowed =
        source.IsMirror ? Status() : sysregistries::CheckNotBlocked(sys, ref->ref().Name());
    // A refusal takes the place of the attempt's result, so a blocked registry is not contacted,
    // yet its error is reported together with those of the mirrors tried before it.
    auto attempt = allowed ? newImageSourceAttempt(ctx, sys, ref, source, configuration) : allowed.error();
    if (attempt) return attempt;
    LogDebug("Accessing {} failed: {}", Quote(name), attempt.error());
    // Mirror errors are only collected, while that of the registry itself becomes the main one.
    // The final text then reads like "(Mirrors also failed: [mirror/a:1: timeout]):
    // docker.io/library/a:1: not found".
    if (source.IsMirror) {
      mirrors.push_back(fmt::format("[{}: {}]", name, attempt.error()));
    } else {
      registry = name;
      failed = attempt.error();
    }
  }
  if (mirrors.empty()) return failed;
  return Errorf("(Mirrors also failed: {}): {}: {}", Join(mirrors, "\n"), registry, Wrap(failed));
}

Result<std::unique_ptr<dockerImageSource>> dockerImageSource::newImageSourceAttempt(
    const Context& ctx, const SystemContext& sys, const dockerReferencePtr& logical,
    const sysregistries::PullSource& source, const registryConfiguration& configuration) {
  const dockerReferencePtr physical = TRY(newReference(source.Reference, false));
  // Credentials that the user gave for one registry are not for its mirrors.
  SystemContext own = sys;
  // A mirror under another path of the same domain keeps the credentials. They are cleared in a
  // copy, so the next attempt starts again from what the user gave.
  if (physical->ref().Domain() != logical->ref().Domain()) {
    own.DockerAuthConfig.reset();
    own.DockerBearerRegistryToken = {};
  }
  auto client = TRY(dockerClient::newDockerClientFromRef(ctx, own, *physical, configuration, false, "pull"));
  // Each place has its own setting, which must be in force before the manifest is requested below.
  client->setInsecureSkipVerify(source.Endpoint.Insecure);
  std::unique_ptr<dockerImageSource> opened(new dockerImageSource(logical, physical, std::move(client)));
  // This request decides whether the place counts: one that lacks the image fails here, and
  // newImageSource goes on to the next.
  TRY(opened->ensureManifestIsLoaded(ctx));
  opened->tellLayerStore(ctx);
  return opened;
}

namespace {
struct LayerStoreCredentials {
  std::string username;
  Secret password, identity_token;
  static constexpr auto JsonFields() {
    return std::tuple(Field("username", &LayerStoreCredentials::username, OmitEmpty),
                      Field("password", &LayerStoreCredentials::password, OmitEmpty),
                      Field("identityToken", &LayerStoreCredentials::identity_token, OmitEmpty));
  }
};
}  // namespace

// An additional layer store reads from the registry by itself; its program is told the credentials.
void dockerImageSource::tellLayerStore(const Context& ctx) const {
  const auto program = sysregistries::AdditionalLayerStoreAuthHelper(client_->sys());
  if (!program || program->empty()) return;
  const DockerAuthConfig& auth = client_->auth();
  // The key is the physical reference, because the credentials are those of the client that reads
  // from there.
  const std::map<std::string, LayerStoreCredentials> input = {
      {physical_ref_->ref().String(), {auth.Username, auth.Password, auth.IdentityToken}}};
  const auto run = RunProcess(ctx, {.program = *program, .arguments = {*program}}, json::Encode(input));
  // A program that could not be started and one that ended badly are treated alike: a warning is
  // logged and the image stays usable. Only the second has error output to show.
  const Status status = run ? run->status : run.error();
  if (status) return;
  LogWarning("Failed to call additional-layer-store-auth-helper (stderr:{}): {}", run ? run->err : "",
             status.error());
}

Result<ManifestBlob> dockerImageSource::GetManifest(const Context& ctx, const InstanceDigest& instance) {
  // The digest is checked before it becomes part of a request. The result is not kept, so each
  // call for an instance fetches again.
  if (instance) {
    TRY(instance->Validate());
    return client_->fetchManifest(ctx, *physical_ref_, instance->String());
  }
  TRY(ensureManifestIsLoaded(ctx));
  return *manifest_;
}

Status dockerImageSource::ensureManifestIsLoaded(const Context& ctx) {
  // Assigned only on success, so a failed load leaves the field empty. There is no lock: opening
  // fills it before the source is shared, and later calls only read it.
  if (!manifest_)
    manifest_ = TRY(client_->fetchManifest(ctx, *physical_ref_, TRY(physical_ref_->tagOrDigest())));
  return {};
}

Result<digest::Digest> dockerImageSource::manifestDigest(const Context& ctx, const InstanceDigest& instance) {
  if (instance) return *instance;
  const auto& named = physical_ref_->ref().Digest();
  // A digest of another algorithm, such as sha512, is passed over, and the digest is computed from
  // the manifest's bytes instead.
  if (named && named->Algorithm() == digest::kSha256) return *named;
  TRY(ensureManifestIsLoaded(ctx));
  return manifest::Digest(manifest_->Manifest);
}

// ---- Tags ----

namespace {

struct TagList {
  std::vector<std::string> tags;
  static constexpr auto JsonFields() { return std::tuple(Field("tags", &TagList::tags)); }
};

// The path and query of the page after `page`, from a header like `</v2/a/tags/list?last=b&n=100>;
// rel="next"`. Its host is not followed.
Result<std::string> nextPage(const Url& page, const std::string& link) {
  // For the header above this leaves "/v2/a/tags/list?last=b&n=100". The rel part is not looked
  // at.
  std::string_view target = Cut(link, ";").before;
  while (!target.empty() && std::string_view("<> ").find(target.front()) != std::string_view::npos)
    target.remove_prefix(1);
  while (!target.empty() && std::string_view("<> ").find(target.back()) != std::string_view::npos)
    target.remove_suffix(1);
  // Resolving against the current page also allows a relative target: "?last=b" keeps the path and
  // replaces the query.
  const Url url = TRY(page.Resolve(target));
  const std::string path = url.path.starts_with('/') ? url.path : "/" + url.path;  // never a part of the host
  return url.query.empty() ? path : path + "?" + url.query;
}

// A short tag takes far more room in memory than in a page.
constexpr int64_t kMostTags = limits::kTagList / sizeof(std::string);

}  // namespace

Result<std::vector<std::string>> GetRepositoryTags(const Context& ctx, const SystemContext& sys,
                                                   const ImageReference& ref) {
  const auto* docker = dynamic_cast<const dockerReference*>(&ref);
  if (!docker) return Errorf("ref must be a dockerReference");
  const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
  const auto client =
      TRY(dockerClient::newDockerClientFromRef(ctx, sys, *docker, configuration, false, "pull"),
          "failed to create client");
  const reference::Named repository = reference::TrimNamed(docker->ref());
  std::vector<std::string> tags;
  // Every path requested so far, so that pages which link back to each other end in an error and
  // not in an endless loop.
  std::set<std::string> seen;
  Budget budget(limits::kTagList);
  std::string path = fmt::format("/v2/{}/tags/list", repository.Path());
  while (true) {
    if (!seen.insert(path).second)
      return Errorf("registry returned the same page of tags twice: {}", Quote(path));
    auto response = TRY(client->makeRequest(ctx, path, {}));
    if (response.status != 200)
      return Errorf("fetching tags list: {}", Wrap(registryHTTPResponseToError(response)));
    // All pages draw on one budget: a page may be only as long as what the earlier ones left over.
    const std::string body = TRY(ReadAtMost(*response.body, budget.Left()), "reading tags list");
    TRY(budget.Take(std::ssize(body)));
    // Counted before decoding, since decoding is what makes a string object of each entry. Tags
    // already gathered reduce what this page may hold.
    if (!manifest::CheckListLengths(body, kMostTags - std::ssize(tags)))
      return Errorf("reading tags list: more than {} tags", kMostTags);
    const TagList page = TRY(json::Decode<TagList>(body));
    for (const std::string& tag : page.tags) {
      // A name that cannot be a tag is skipped if it is a valid digest; any other fails the whole
      // listing.
      if (const auto tagged = reference::WithTag(repository, tag); tagged) {
        tags.push_back(tag);
      } else if (digest::Digest(tag).Validate()) {
        LogDebug("Ignoring invalid tag {} matching a digest format", Quote(tag));
      } else {
        return Errorf("registry returned invalid tag {}: {}", Quote(tag), Wrap(tagged.error()));
      }
    }
    const std::string link = response.headers.Get("Link");
    if (link.empty()) return tags;
    path = TRY(nextPage(TRY(client->resolveRequestURL(path)), link));
    // Each further page costs a fixed amount plus its path, which `seen` keeps, so even a chain of
    // empty pages uses up the budget.
    TRY(budget.Take(limits::kTagPage + std::ssize(path)), "reading tags list");
  }
}

}  // namespace docker
