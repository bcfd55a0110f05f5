/*
 * Turns the source argument of sync into descriptors, each a list of image references with the
 * context to read them in. imagesToCopy chooses by kind: a directory tree is walked for images, a
 * docker name gives one image or the tags of its repository, and a yaml file is worked through
 * registry by registry with registrySource. The first two fail on an error or an empty result. A
 * yaml source logs what it cannot use and carries on with the rest.
 */
#include "cmd/ferrik/sync_sources.h"

#include <re2/re2.h>
#include <sys/stat.h>

#include <cerrno>
#include <functional>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "cmd/ferrik/sync_config.h"
#include "common/semver/semver.h"
#include "image/directory/directory.h"
#include "image/docker/docker.h"

namespace ferrik {

namespace {

using logging::Level;
using References = std::vector<ImageReferencePtr>;

Error invalidReference(std::string_view transport, std::string_view text, const Error& cause) {
  return Errorf("Cannot obtain a valid image reference for transport {} and reference {}: {}",
                Quote(transport), text, Wrap(cause));
}

// ---- Repositories ----

// Every tag of a repository.
Result<References> imagesToCopyFromRepo(const Context& ctx, const SystemContext& sys,
                                        const reference::Named& repository) {
  logging::Write(Level::kInfo, "Getting tags", {{"image", repository.String()}});
  // The tag query takes an image reference, so the bare repository gets the default tag. That tag
  // need not exist; only the repository matters.
  const auto any = TRY(docker::NewReference(reference::TagNameOnly(repository)));
  const auto tags = TRY(docker::GetRepositoryTags(ctx, sys, *any),
                        "Error determining repository tags for repo {}", repository.String());
  References references;
  for (const std::string& tag : tags) {
    const auto tagged = reference::WithTag(repository, tag);
    // One tag that does not form a valid reference is logged and left out, and the others are
    // still copied.
    if (!tagged) {
      logging::Write(
          Level::kError,
          fmt::format("Error creating a tagged reference from registry tag list: {}", tagged.error()),
          {{"repo", repository.String()}, {"tag", tag}});
      continue;
    }
    auto reference = docker::NewReference(*tagged);
    if (!reference) return invalidReference("docker", tagged->String(), reference.error());
    references.push_back(std::move(*reference));
  }
  return references;
}

Result<reference::Named> parseRepositoryReference(const std::string& text) {
  auto name = TRY(reference::ParseNormalizedNamed(text));
  // Refuses a tag or digest in the repository's name, as in "app:1.0". The callers add tags and
  // digests to this name themselves.
  if (!reference::IsNameOnly(name)) return Errorf("input names a reference, not a repository");
  return name;
}

Result<References> imagesNamed(const Context& ctx, const std::string& source, const SystemContext& sys) {
  const auto name = reference::ParseNormalizedNamed(source);
  if (!name) return invalidReference("docker", Quote(source), name.error());
  // The bare name decides between two meanings: "registry.example/app" stands for its tags as
  // listed by the registry, "registry.example/app:1.0" for that one image without a listing.
  const bool whole_repository = reference::IsNameOnly(*name);
  logging::Write(Level::kInfo, "Tag presence check",
                 {{"imagename", source}, {"tagged", whole_repository ? "false" : "true"}});
  if (whole_repository) return imagesToCopyFromRepo(ctx, sys, *name);
  auto reference = docker::NewReference(*name);
  if (!reference) return invalidReference("docker", Quote(name->String()), reference.error());
  return References{std::move(*reference)};
}

// ---- Directories ----

// A directory with a "manifest.json" is an image; what sorts behind that name is not looked at.
Status findImages(const std::string& directory, References& references) {
  for (const DirectoryEntry& entry : TRY(ReadDirectory(directory))) {
    const std::string child = path::Join(directory, entry.name);
    struct stat status;
    // lstat does not follow links, so a link that points back up the tree cannot make the walk
    // endless.
    if (lstat(child.c_str(), &status) != 0) return MakeSystemError(errno, "lstat", child);
    if (S_ISDIR(status.st_mode)) {
      TRY(findImages(child, references));
    } else if (entry.name == "manifest.json") {
      const std::string image = path::Dir(child);
      auto reference = directory::NewReference(image);
      if (!reference) return invalidReference("dir", Quote(image), reference.error());
      references.push_back(std::move(*reference));
      // Ends only the walk of this directory; the caller goes on with its siblings. With the
      // entries "a", "manifest.json" and "z" in app, the images in a are found first, then app
      // itself, and z is not entered.
      return {};
    }
  }
  return {};
}

Result<References> imagesToCopyFromDir(const std::string& source) {
  References references;
  struct stat status;
  if (lstat(source.c_str(), &status) != 0) return MakeSystemError(errno, "lstat", source);
  // An empty list is no error at this point; imagesToCopy reports it as a source without images.
  if (!S_ISDIR(status.st_mode)) return references;  // also a link to a directory: links are not followed
  TRY(findImages(source, references), "Error walking the path {}", Quote(source));
  return references;
}

// ---- Files ----

// One registry of a file. Whatever cannot be done is logged, and the rest goes on, until the context ends.
class registrySource {
 public:
  // ctx and config are kept as references and have to outlive this object. sys is a copy, so the
  // settings of one registry do not reach the next.
  registrySource(const Context& ctx, std::string registry, const registrySyncConfig& config,
                 SystemContext sys)
      : ctx_(ctx), registry_(std::move(registry)), config_(config), sys_(std::move(sys)) {
    // The certificate directory and the TLS setting of the file replace those in sys even where
    // the file leaves them out. Credentials replace them only if the file gives some.
    sys_.DockerCertPath = sys_.DockerDaemonCertPath = config.CertDir;
    sys_.DockerInsecureSkipTLSVerify = config.SkipTLSVerify;
    sys_.DockerDaemonInsecureSkipTLSVerify = config.SkipTLSVerify == OptionalBool::kYes;
    if (!config.Credentials.Empty()) sys_.DockerAuthConfig = config.Credentials;
  }

  // Moves the collected descriptors out, so it is meant to be called once per object. They come in
  // a fixed order: listed images, then the regex matches, then the semver matches.
  std::vector<repoDescriptor> imagesToCopyFromRegistry() {
    if (config_.Images.empty() && config_.ImagesByTagRegex.empty() && config_.ImagesBySemver.empty()) {
      logging::Write(Level::kWarning, "No images specified for registry", {{"registry", registry_}});
      return {};
    }
    for (const auto& [repository, names] : config_.Images) {
      addRepository(repository, [&](const reference::Named& name, const Fields& entry) -> Result<References> {
        // An empty list in the file, as in "busybox: []", asks for every tag and not for none.
        return names.empty() ? everyTag(name, entry) : listed(name, names);
      });
    }
    addFiltered(config_.ImagesByTagRegex, tagRegexFilter);
    addFiltered(config_.ImagesBySemver, semverFilter);
    return std::move(descriptors_);
  }

 private:
  using Fields = std::vector<logging::Field>;
  // Whether a tag is wanted. The fields are those of its repository's log lines.
  using filterFunc = std::function<bool(const std::string& tag, const Fields& entry)>;

  static void skip(std::string_view what, const Error& cause, const Fields& fields) {
    logging::Write(Level::kError, what, fields);
    logging::Write(Level::kError, cause.Message(), fields);
  }

  // Common path of the three ways to choose images: checks the name, lets the callback collect
  // references, and adds a descriptor only if there are any. Problems are logged and end this
  // repository alone.
  void addRepository(
      const std::string& repository,
      const std::function<Result<References>(const reference::Named&, const Fields&)>& images) {
    if (ctx_.Ended()) return;
    const Fields entry = {{"repo", repository}, {"registry", registry_}};
    const auto name = parseRepositoryReference(registry_ + "/" + repository);
    if (!name) return skip("Error parsing repository name, skipping", name.error(), entry);
    logging::Write(Level::kInfo, "Processing repo", entry);
    auto references = images(*name, entry);
    // Checked before the result, because an ended context can make the callback fail, and that
    // would be logged as a fault of the repository. imagesToCopy reports the end of the context
    // instead.
    if (ctx_.Ended()) return;
    if (!references) return skip("Error processing repo, skipping", references.error(), entry);
    if (references->empty()) return logging::Write(Level::kWarning, "No refs to sync found", entry);
    // The base directory stays empty, since docker images take their destination name from their
    // reference. Each descriptor gets its own copy of the registry's context.
    descriptors_.push_back({"", std::move(*references), sys_});
  }

  Result<References> everyTag(const reference::Named& name, const Fields& entry) const {
    logging::Write(Level::kInfo, "Querying registry for image tags", entry);
    return imagesToCopyFromRepo(ctx_, sys_, name);
  }

  static Result<References> listed(const reference::Named& name, const std::vector<std::string>& names) {
    References references;
    for (const std::string& text : names) {
      const Fields entry = {{"ref", text}};
      // The digest is tried first, and what does not parse as one is taken for a tag: "1.0" ends
      // up as name:1.0. A "sha256:..." text could not be a tag, as tags contain no colon.
      const auto digest = digest::Parse(text);
      if (!digest) LogDebug("Ref was not a digest, trying as a tag: {}", digest.error());
      const auto full = digest ? reference::WithDigest(name, *digest) : reference::WithTag(name, text);
      if (!full) {
        skip(digest ? "Error processing ref, skipping" : "Error parsing ref, skipping", full.error(), entry);
        continue;
      }
      auto reference = docker::NewReference(*full);
      if (!reference) {
        skip("Error processing ref, skipping", Errorf("Error getting image reference: {}", reference.error()),
             entry);
        continue;
      }
      references.push_back(std::move(*reference));
    }
    return references;
  }

  // One expression that is wrong leaves out all of its kind.
  void addFiltered(const Entries<std::string>& expressions,
                   Result<filterFunc> (*make)(const std::string& expression)) {
    // Works in two passes: all expressions are compiled before the first repository is queried. A
    // bad one at the end therefore stops the group before any of its tags are fetched.
    Entries<filterFunc> filters;
    for (const auto& [repository, expression] : expressions) {
      auto filter = make(expression);
      if (!filter) return logging::Write(Level::kError, filter.error().Message());
      filters.emplace_back(repository, std::move(*filter));
    }
    for (const auto& [repository, filter] : filters) {
      addRepository(repository, [&](const reference::Named& name, const Fields& entry) -> Result<References> {
        References references = TRY(everyTag(name, entry));
        // Dereferencing the tag needs no check here, because everyTag builds its references from
        // tags only.
        std::erase_if(references,
                      [&](const auto& r) { return !filter(*r->DockerReference()->Tag(), entry); });
        return references;
      });
    }
  }

  static Result<filterFunc> tagRegexFilter(const std::string& expression) {
    // Held by a shared_ptr because std::function needs a callable that can be copied, which an RE2
    // object cannot be. Quiet keeps RE2 from logging a bad expression itself; the error is
    // returned below.
    const auto compiled = std::make_shared<re2::RE2>(expression, re2::RE2::Quiet);
    if (!compiled->ok()) return Errorf("error parsing regexp: {}: {}", compiled->error(), Quote(expression));
    return filterFunc(
        [compiled](const std::string& tag, const Fields&) { return re2::RE2::PartialMatch(tag, *compiled); });
  }

  static Result<filterFunc> semverFilter(const std::string& expression) {
    const auto constraint = TRY(semver::Constraint::Parse(expression));
    return filterFunc([constraint](const std::string& tag, const Fields& entry) {
      const auto version = semver::Parse(tag);
      // A tag such as "latest" is no version and is dropped with a trace message only, since
      // repositories commonly mix both. With ">= 3.12, < 4" the tag "3.13.1" is kept and "4.0.0"
      // is not.
      if (!version) {
        logging::Write(Level::kTrace, fmt::format("Tag {} cannot be parsed as semver, skipping", Quote(tag)),
                       entry);
      }
      return version && constraint.Check(*version);
    });
  }

  const Context& ctx_;
  const std::string registry_;
  const registrySyncConfig& config_;
  SystemContext sys_;
  std::vector<repoDescriptor> descriptors_;
};

}  // namespace

Result<std::vector<repoDescriptor>> imagesToCopy(const Context& ctx, const std::string& source,
                                                 const std::string& kind, const SystemContext& sys) {
  std::vector<repoDescriptor> descriptors;
  if (kind == "yaml") {
    for (const auto& [registry, config] : TRY(newSourceConfig(source))) {
      // The descriptors are returned by value and hold copies of the context, so they do not
      // depend on the temporary registrySource.
      for (repoDescriptor& descriptor :
           registrySource(ctx, registry, config, sys).imagesToCopyFromRegistry()) {
        descriptors.push_back(std::move(descriptor));
      }
      // registrySource stops without an error when the context ends. Without this check a listing
      // cut short would pass for a complete one.
      TRY(ctx.Check(), "Error listing the images of {}", registry);
    }
    // An empty result is accepted for a yaml file, where the reasons have been logged, while the
    // other kinds fail on it below.
    return descriptors;
  }
  if (kind == "dir") TRY(Exists(source), "Invalid source directory specified");
  References references =
      kind == "dir" ? TRY(imagesToCopyFromDir(source)) : TRY(imagesNamed(ctx, source, sys));
  if (references.empty()) return Errorf("No images to sync found in {}", Quote(source));
  // For "dir" the source goes along as the base path, which sync cuts off each image's path to
  // name it at the destination.
  descriptors.push_back({kind == "dir" ? source : "", std::move(references), sys});
  return descriptors;
}

}  // namespace ferrik
