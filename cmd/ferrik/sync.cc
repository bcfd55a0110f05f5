/*
 * Copies the images found at a source to names below one destination that are derived from their
 * own. run loads the trust policy and calls sync, which checks the transports, lists the sources,
 * prepares the signing and hands over to copyAll. There each image gets a destination name and
 * reference, passes the checks for clashing and redirected tags, and is copied with retries. One
 * set of copy options serves the whole loop: the source context changes with each descriptor, and
 * signing may be dropped for a single image.
 */
#include <map>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "cmd/ferrik/signing_options.h"
#include "cmd/ferrik/sync_sources.h"
#include "image/copy/copy.h"
#include "image/directory/directory.h"
#include "image/docker/docker.h"
#include "image/signature/common/errors.h"
#include "image/sysregistries/sysregistries.h"
#include "image/transports/transports.h"

namespace ferrik {

namespace {

struct syncOptions : twoImageOptions {
  using twoImageOptions::twoImageOptions;
  bool removeSignatures = false;
  signingOptions signing;
  // Stays unset without --format, and then no manifest type is forced.
  std::optional<std::string> format;
  std::string source, destination;
  bool scoped = false, all = false, dryRun = false, preserveDigests = false, keepGoing = false;
  std::string appendSuffix;

  Status run(const commandline::Arguments& arguments, Writer& out) const;

 private:
  Status checkKinds() const;
  Status sync(signature::PolicyContext& policy, const commandline::Arguments& arguments, Writer& out) const;
  Status copyAll(const Context& ctx, signature::PolicyContext& policy,
                 const std::vector<repoDescriptor>& descriptors, const std::string& target,
                 copy::Options options) const;
  Result<std::string> destinationName(const std::string& argument, const ImageReference& reference,
                                      const std::string& base) const;
};

Status syncOptions::run(const commandline::Arguments& arguments, Writer& out) const {
  if (arguments.size() != 2) return commandline::ShowUsage(Errorf("Exactly two arguments expected"));
  deprecatedTLSVerify.warnIfUsed({"--src-tls-verify", "--dest-tls-verify"});
  const auto policy = TRY(global.getPolicyContext(), "Error loading trust policy");
  const Status result = sync(*policy, arguments, out);
  // The policy context is destroyed whether or not the sync worked, and the outcome of both goes
  // into the returned status.
  return noteCloseFailure(result, "tearing down policy context", policy->Destroy());
}

Status syncOptions::checkKinds() const {
  if (source.empty()) return Errorf("A source transport must be specified");
  if (source != "docker" && source != "dir" && source != "yaml") {
    return Errorf("{} is not a valid source transport", Quote(source));
  }
  if (destination.empty()) return Errorf("A destination transport must be specified");
  if (destination != "docker" && destination != "dir") {
    return Errorf("{} is not a valid destination transport", Quote(destination));
  }
  // Each kind is valid by itself here; only the pair is refused.
  if (source == "dir" && destination == "dir") {
    return Errorf("sync from 'dir' to 'dir' not implemented, consider using rsync instead");
  }
  return {};
}

// Appends a made-up repository and looks at which part is parsed as the domain. "registry.example"
// becomes "registry.example/image", whose domain is the whole name, so it is a registry.
// "registry.example/team" is not one, as its domain is only the first element.
bool isRegistry(const std::string& name) {
  const auto image = reference::ParseNormalizedNamed(path::Join(name, "image"));
  return image && image->Domain() == path::Clean(name);
}

// The name below the destination for one image: all of its source's name, or its last element.
Result<std::string> syncOptions::destinationName(const std::string& argument, const ImageReference& reference,
                                                 const std::string& base) const {
  std::string suffix;
  if (const auto name = reference.DockerReference()) {
    suffix = name->String();
  } else {
    suffix = reference.StringWithinTransport();
    // Cuts the walked directory off the image's path: with the base /srv/images,
    // /srv/images/team/app leaves /team/app. If the image is the base directory itself, nothing is
    // left and the directory's last element names it.
    if (suffix.starts_with(base)) suffix.erase(0, base.size());
    if (suffix.empty()) suffix = path::Base(base);
  }
  // The leading slash makes Clean drop each ".." that would climb above the root: "../../etc"
  // becomes "/etc" and then "etc".
  suffix = path::Clean("/" + suffix).substr(1);  // ".." must not lead out of the destination
  // The image in "." takes the destination's own name. That of a registry alone would be read as the name of
  // an image in the default registry.
  if (suffix.empty() && isRegistry(argument)) {
    return Errorf("{} is a registry: the image in {} needs the name of a repository, too", Quote(argument),
                  Quote(base));
  }
  // For registry.example/team/app:1.0 and the argument /media/usb, scoped gives
  // /media/usb/registry.example/team/app:1.0, and otherwise /media/usb/app:1.0. The suffix goes to
  // the very end, behind the tag: "-old" makes it app:1.0-old.
  return path::Join(argument, scoped ? suffix : path::Base(suffix)) + appendSuffix;
}

// For "dir" this creates the directory, which must not be there yet.
Result<ImageReferencePtr> destinationReference(const std::string& name, const std::string& kind) {
  const bool registry = kind == "docker";
  const std::string text = registry ? "//" + name : name;
  if (!registry) {
    const Status there = Exists(name);
    if (there) return Errorf("Refusing to overwrite destination directory {}", Quote(name));
    // Only a clear not-found lets the directory be created. Any other error leaves open whether
    // something is there already.
    if (!IsNotExist(there.error())) {
      return Errorf("Destination directory could not be used: {}", Wrap(there.error()));
    }
    TRY(MkdirAll(name, 0755), "Error creating directory for image {}", name);
  }
  LogDebug("Destination for transport {}: {}", Quote(kind), text);
  const ImageTransport& transport = registry ? docker::Transport() : directory::Transport();
  return TRY(transport.ParseReference(text),
             "Cannot obtain a valid image reference for transport {} and reference {}", Quote(kind),
             Quote(text));
}

// Which source each tag at the destination was given to. Sources of different names can have the same last
// element, and the second would replace the first.
class tagOwners {
 public:
  // The first source to claim a tag stays its owner, because emplace does not replace an entry.
  // With registry.example/a/app:1.0 and registry.example/b/app:1.0 both going to app:1.0, the
  // second claim fails. The same source may claim its tag again. Destinations without a Docker
  // name or a tag are not tracked.
  Status Claim(const ImageReference& to, const ImageReference& from) {
    const auto name = to.DockerReference();
    if (!name || !name->Tag()) return {};
    const std::string source = transports::ImageName(from);
    const std::string& owner = owners_.emplace(name->String(), source).first->second;
    if (owner == source) return {};
    return Errorf("{} is already the destination of {}; --scoped keeps their names apart",
                  Quote(name->String()), Quote(owner));
  }

 private:
  std::map<std::string, std::string> owners_;
};

// A registries.conf that leads everybody from an old registry to the new one also holds for whoever fills the
// new one. A tag would then be copied onto itself, and what the old registry has would never arrive.
Status checkReadElsewhere(const SystemContext& sys, const ImageReference& from, const ImageReference& to) {
  const auto source = from.DockerReference(), target = to.DockerReference();
  // Both names go through the same normalisation, so two spellings of one image compare as equal.
  const auto is_target = [&](const reference::Named& image) {
    return reference::UsualSpelling(image.String()) == reference::UsualSpelling(target->String());
  };
  // Only a tagged source can be led astray like this. A source that is plainly the same as its
  // destination passes, since no redirection is involved.
  if (!source || !source->Tag() || !target || is_target(*source)) return {};
  const auto registry = TRY(sysregistries::FindRegistry(sys, source->Name()));
  if (!registry) return {};
  const auto places = TRY(registry->PullSourcesFromReference(*source, target));
  // Only the first place is compared. If registries.conf leads old.example to new.example, then
  // old.example/app:1.0 copied to new.example/app:1.0 has its own destination as first place and
  // is refused.
  if (!is_target(places.front().Reference)) return {};
  return Errorf("registries.conf has it read from {}, which is its destination", Quote(target->String()));
}

// Whether a tag holds signatures that were also copied with their image.
Result<bool> wentWithTheirImage(const Context& ctx, SystemContext sys, const ImageReference& from,
                                const ImageReference& to) {
  // sys is a copy of the caller's context, so the destination noted here does not stay behind for
  // later images.
  sys.DockerCopiedTo = to.DockerReference();
  return TRY(docker::SignaturesGoWithImage(ctx, sys, from));
}

// Sigstore signatures of signatures would get a tag of their own, which the next run would sign, and so on.
Status leaveSignaturesUnsigned(copy::Options& options, const ImageReference& from, const ImageReference& to) {
  // Without sigstore signing there is nothing to drop, and the lookups below are spared.
  if (options.Signers.empty() && options.SignBySigstorePrivateKeyFile.empty()) return {};
  // Either end is enough: signing is left alone only if neither the source nor the destination
  // holds signatures. A GPG fingerprint in the options is kept in any case.
  if (!TRY(docker::HoldsSignatures(options.SourceCtx, from)) &&
      !TRY(docker::HoldsSignatures(options.DestinationCtx, to)))
    return {};
  options.Signers.clear();  // only --sign-by-sigstore gives any
  options.SignBySigstorePrivateKeyFile.clear();
  return {};
}

Status syncOptions::sync(signature::PolicyContext& policy, const commandline::Arguments& arguments,
                         Writer& out) const {
  // Wrong transports are refused before any registry is contacted or a passphrase asked for.
  TRY(checkKinds());
  const SystemContext source_sys = TRY(srcImage.newSystemContext());
  copy::Options options;
  if (format) options.ForceManifestMIMEType = TRY(parseManifestFormat(*format));
  const Context ctx = global.commandTimeoutContext();
  const auto list = [&] { return imagesToCopy(ctx, arguments[0], source, source_sys); };
  // A retry repeats the whole listing. For a yaml source, the failure of a single repository is
  // logged during the listing and does not come back as an error here.
  const std::vector<repoDescriptor> descriptors = TRY(retry::Fetch(ctx, list, retryOpts));

  options.DestinationCtx = TRY(destImage.newSystemContext());
  options.ReportWriter = &out;
  // The signer has to stay in this scope until copyAll returns, because the options only point to
  // it. Applying it after the listing means that a source that cannot be listed costs the user no
  // passphrase, and after ReportWriter is set, that the signer gets that writer.
  const auto signer = TRY(signing.apply(ctx, options, out));
  options.RemoveSignatures = removeSignatures;
  options.PreserveDigests = preserveDigests;
  if (all) options.ImageListSelection = copy::ImageListSelection::kAllImages;
  options.OptimizeDestinationImageAlreadyExists = true;
  return copyAll(ctx, policy, descriptors, arguments[1], std::move(options));
}

Status syncOptions::copyAll(const Context& ctx, signature::PolicyContext& policy,
                            const std::vector<repoDescriptor>& descriptors, const std::string& target,
                            copy::Options options) const {
  tagOwners owners;
  // Captures options by reference, so it sees the source context that the loop below sets for each
  // descriptor. The claim and the registries.conf check come before the dry-run exit, so a dry run
  // reports those conflicts as well.
  const auto copyOne = [&](const ImageReference& from, const ImageReference& to) -> Status {
    TRY(ctx.Check());
    TRY(owners.Claim(to, from));
    TRY(checkReadElsewhere(options.SourceCtx, from, to));
    if (dryRun) return {};
    // leaveSignaturesUnsigned may clear the signers. Working on a copy keeps them for the images
    // that follow.
    copy::Options used = options;
    TRY(leaveSignaturesUnsigned(used, from, to));
    const auto attempt = [&] { return copy::Image(ctx, policy, to, from, used); };
    TRY(retry::Fetch(ctx, attempt, retryOpts));
    return {};
  };

  if (dryRun) LogWarning("Running in dry-run mode");
  size_t synced = 0;
  bool failed = false;
  for (const repoDescriptor& descriptor : descriptors) {
    // Has to be set before copyOne runs: registries of a yaml file differ in credentials and TLS
    // settings.
    options.SourceCtx = descriptor.Context;
    const size_t count = descriptor.ImageRefs.size();
    for (size_t i = 1; i <= count; ++i) {
      const ImageReference& from = *descriptor.ImageRefs[i - 1];
      // With --remove-signatures, a tag that holds signatures is passed over, as copying it would
      // bring them along after all. It still counts in the "i/count" of the log, but not as
      // synced.
      if (removeSignatures && TRY(docker::HoldsSignatures(descriptor.Context, from))) continue;
      // Errors in making the name or the reference end the run even with --keep-going, which
      // covers only what copyOne returns.
      const std::string name = TRY(destinationName(target, from, descriptor.DirBasePath));
      const ImageReferencePtr to = TRY(destinationReference(name, destination));
      const std::vector<logging::Field> entry = {{"from", transports::ImageName(from)},
                                                 {"to", transports::ImageName(*to)}};
      logging::Write(logging::Level::kInfo,
                     fmt::format("{} image ref {}/{}", dryRun ? "Would have copied" : "Copying", i, count),
                     entry);
      const Status copied = copyOne(from, *to);
      if (copied) {
        ++synced;
        continue;
      }
      // A policy that demands signatures rejects the tags that hold them, as these are not signed
      // themselves. If the signatures already went along with their image, nothing is lost and the
      // tag is skipped without counting as a failure. Otherwise the rejection is treated like any
      // other error.
      if (copied.error().As<signature::PolicyRequirementError>() &&
          TRY(wentWithTheirImage(ctx, descriptor.Context, from, *to))) {
        logging::Write(logging::Level::kInfo, "Skipping signatures, which are not signed themselves", entry);
        // name is a path only for "dir"; for a registry it is an image name and must not be
        // removed as a file. destinationReference refuses directories that exist, so this one was
        // created in the current round.
        if (destination == "dir") TRY(RemoveAll(name));  // it was made for them
        continue;
      }
      const std::string what = "Error copying ref " + Quote(transports::ImageName(from));
      // An ended context stops the run despite --keep-going, since each further copy would fail at
      // its first check.
      if (!keepGoing || ctx.Ended()) return Errorf("{}: {}", what, Wrap(copied.error()));
      logging::Write(logging::Level::kError, what, {{"error", copied.error().Message()}});
      failed = true;
    }
  }
  LogInfo("{} {} images from {} sources", dryRun ? "Would have synced" : "Synced", synced,
          descriptors.size());
  // Failures that --keep-going passed over still make the command fail at the end.
  if (failed) return Errorf("Sync failed due to previous reported error(s) for one or more images");
  return {};
}

}  // namespace

CommandPtr syncCmd(const globalOptions& global) {
  auto opts = std::make_shared<syncOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "sync [command options] --src TRANSPORT --dest TRANSPORT SOURCE DESTINATION";
  command->short_text = "Synchronize one or more images from one location to another";
  command->long_text =
      "Copy all the images from a SOURCE to a DESTINATION.\n\n"
      "Allowed SOURCE transports (specified with --src): docker, dir, yaml.\n"
      "Allowed DESTINATION transports (specified with --dest): docker, dir.\n\n"
      "See ferrik-sync(1) for details.\n";
  command->example = "ferrik sync --src docker --dest dir --scoped registry.example/busybox /media/usb";
  // Sharing opts keeps the fields alive that the flags below point to, for as long as the command
  // can be run.
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };

  commandline::FlagSet& flags = command->flags;
  flags.Merge(opts->RegistryFlags());
  flags.Add("remove-signatures", &opts->removeSignatures, "Do not copy signatures from SOURCE images");
  flags.Merge(opts->signing.Flags("File that contains a passphrase for the --sign-by key"));
  flags
      .Add("format", &opts->format,
           "MANIFEST TYPE (oci, v2s1, or v2s2) to use when syncing image(s) to a destination (default is "
           "manifest type of source, with fallbacks)")
      .Short('f');
  flags.Add("src", &opts->source, "SOURCE transport type").Short('s');
  flags.Add("dest", &opts->destination, "DESTINATION transport type").Short('d');
  flags.Add("scoped", &opts->scoped,
            "Images at DESTINATION are prefix using the full source image path as scope");
  flags.Add("append-suffix", &opts->appendSuffix, "String to append to DESTINATION tags");
  flags.Add("all", &opts->all, "Copy all images if SOURCE-IMAGE is a list").Short('a');
  flags.Add("dry-run", &opts->dryRun, "Run without actually copying data");
  flags.Add("preserve-digests", &opts->preserveDigests, "Preserve digests of images and lists");
  flags.Add("keep-going", &opts->keepGoing, "Do not abort the sync if any image copy fails");
  return command;
}

}  // namespace ferrik
