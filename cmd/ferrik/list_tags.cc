#include <map>

#include "base/json.h"
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "image/alltransports/alltransports.h"
#include "image/docker/archive/archive.h"
#include "image/docker/docker.h"

namespace ferrik {

namespace {

using Strings = std::vector<std::string>;

struct tagListOutput {
  std::string Repository;
  Strings Tags;

  static constexpr auto JsonFields() {
    return std::tuple(Field("Repository", &tagListOutput::Repository, OmitEmpty),
                      Field("Tags", &tagListOutput::Tags));
  }
};

struct tagsOptions : oneImageOptions {
  using oneImageOptions::oneImageOptions;
  Status run(const commandline::Arguments& arguments, Writer& out) const;
};

Result<ImageReferencePtr> parseDockerRepositoryReference(std::string_view text) {
  constexpr std::string_view kPrefix = "docker://";
  if (!text.starts_with(kPrefix)) {
    return Errorf("docker: image reference {} does not start with {}", text, kPrefix);
  }
  const reference::Named name = TRY(reference::ParseNormalizedNamed(text.substr(kPrefix.size())));
  if (!reference::IsNameOnly(name)) return Errorf("No tag or digest allowed in reference");
  return docker::NewReference(reference::TagNameOnly(name));
}

Result<tagListOutput> listDockerRepoTags(const Context& ctx, const SystemContext& sys,
                                         const tagsOptions& options, const std::string& argument) {
  const ImageReferencePtr reference = TRY(parseDockerRepositoryReference(argument));
  const auto list = [&] { return docker::GetRepositoryTags(ctx, sys, *reference); };
  Strings tags = TRY(retry::Fetch(ctx, list, options.retryOpts), "Error listing repository tags");
  return tagListOutput{reference->DockerReference()->Name(), std::move(tags)};
}

Result<tagListOutput> listDockerArchiveTags(const Context& ctx, const SystemContext& sys, const tagsOptions&,
                                            const std::string& argument) {
  const ImageReferencePtr reference = TRY(alltransports::ParseImageName(argument));
  const auto archive = TRY(docker::archive::Reader::ForReference(ctx, sys, *reference));
  Strings tags;
  const auto images = TRY(archive.reader->List());
  for (size_t i = 0; i < images.size(); ++i) {
    for (const ImageReferencePtr& image : images[i]) {
      const Strings names = TRY(archive.reader->ManifestTagsForReference(*image));
      tags.insert(tags.end(), names.begin(), names.end());
      if (names.empty()) tags.push_back(fmt::format("@{}", i));
    }
  }
  return tagListOutput{"", std::move(tags)};
}

using Lister = Result<tagListOutput> (*)(const Context&, const SystemContext&, const tagsOptions&,
                                         const std::string&);
const std::map<std::string, Lister>& listers() {
  static const std::map<std::string, Lister> table = {{"docker", listDockerRepoTags},
                                                      {"docker-archive", listDockerArchiveTags}};
  return table;
}

std::string supportedTransports(std::string_view separator) {
  Strings names;
  for (const auto& [name, lister] : listers()) names.push_back(name);
  return Join(names, separator);
}

Status tagsOptions::run(const commandline::Arguments& arguments, Writer& out) const {
  const Context ctx = global.commandTimeoutContext();
  if (arguments.size() != 1)
    return commandline::ShowUsage(Errorf("Exactly one non-option argument expected"));
  const SystemContext sys = TRY(image.newSystemContext());
  const ImageTransport* transport = alltransports::TransportFromImageName(arguments[0]);
  if (!transport) return Errorf("Invalid {}: does not specify a transport", Quote(arguments[0]));
  const auto lister = listers().find(transport->Name());
  if (lister == listers().end()) {
    return Errorf("Unsupported transport '{}' for tag listing. Only supported: {}", transport->Name(),
                  supportedTransports(", "));
  }
  const tagListOutput output = TRY(lister->second(ctx, sys, *this, arguments[0]));
  return out.Write(json::EncodeIndented(output, "    ") + "\n");
}

}  // namespace

CommandPtr tagsCmd(const globalOptions& global) {
  auto opts = std::make_shared<tagsOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "list-tags [command options] SOURCE-IMAGE";
  command->short_text = "List tags in the transport/repository specified by the SOURCE-IMAGE";
  command->long_text = fmt::format(
      "Return the list of tags from the transport/repository \"SOURCE-IMAGE\"\n\nSupported "
      "transports:\n{}\n\n"
      "See ferrik-list-tags(1) section \"REPOSITORY NAMES\" for the expected format\n",
      supportedTransports(" "));
  command->example = "ferrik list-tags docker://registry.example/example/pause";
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };
  command->flags.Merge(opts->shared.Flags());
  command->flags.Merge(opts->image.dockerImageFlags("", ""));
  command->flags.Merge(retryFlags(opts->retryOpts));
  return command;
}

}  // namespace ferrik
