/*
 * Builds the `inspect` command, which prints an image's manifest, its configuration or a summary
 * of it. The command's `run` opens the image source and always closes it after `print`, which
 * fetches the top-level manifest first and then branches on the flags. Raw modes write the bytes
 * they received, while the other two go through writeOutput as JSON or a template. For a registry,
 * the summary also lists the tags of the repository, and a registry that refuses the list does not
 * make the command fail.
 */
#include "base/json.h"
#include "base/log.h"
#include "base/regexp.h"
#include "cmd/ferrik/app.h"
#include "common/report/report.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "image/transports/transports.h"
#include "image/view/view.h"

// The names under which a template sees the configuration, where they differ from those in JSON.
namespace report {
// Only its position ties a name to a field, so a change to the fields of the type needs the same
// change here, in the same place.
template <>
inline constexpr std::string_view kFieldNames<manifest::ImageConfig>[] = {
    "Created",    "Author",  "Architecture", "OS",     "OSVersion",
    "OSFeatures", "Variant", "Config",       "RootFS", "History"};
template <>
inline constexpr std::string_view kFieldNames<manifest::RootFS>[] = {"Type", "DiffIDs"};
template <>
inline constexpr std::string_view kFieldNames<manifest::History>[] = {"Created", "CreatedBy", "Author",
                                                                      "Comment", "EmptyLayer"};
}  // namespace report

namespace ferrik {

namespace {

using Strings = std::vector<std::string>;
using StringMap = std::map<std::string, std::string>;

struct LayerOutput {
  std::string MIMEType;
  digest::Digest Digest;
  int64_t Size = 0;
  std::optional<StringMap> Annotations;

  static constexpr auto JsonFields() {
    using T = LayerOutput;
    return std::tuple(Field("MIMEType", &T::MIMEType), Field("Digest", &T::Digest), Field("Size", &T::Size),
                      Field("Annotations", &T::Annotations));
  }
};

// What is printed: a summary of the image, and the tags beside it in its repository.
struct Output {
  std::string Name, Tag;
  digest::Digest Digest;
  std::optional<Strings> RepoTags;
  std::optional<Time> Created;
  std::string DockerVersion;
  std::optional<StringMap> Labels;
  std::string Architecture, Os;
  std::optional<Strings> Layers;
  std::optional<std::vector<LayerOutput>> LayersData;
  std::optional<Strings> Env;

  // Name and Tag vanish from the JSON when empty; the other fields are printed even without a
  // value, so readers can count on finding them.
  static constexpr auto JsonFields() {
    using T = Output;
    return std::tuple(Field("Name", &T::Name, OmitEmpty), Field("Tag", &T::Tag, OmitEmpty),
                      Field("Digest", &T::Digest), Field("RepoTags", &T::RepoTags),
                      Field("Created", &T::Created), Field("DockerVersion", &T::DockerVersion),
                      Field("Labels", &T::Labels), Field("Architecture", &T::Architecture),
                      Field("Os", &T::Os), Field("Layers", &T::Layers), Field("LayersData", &T::LayersData),
                      Field("Env", &T::Env));
  }
};

// A collection without elements is null in the output.
template <class T>
std::optional<T> orNull(T collection) {
  if (collection.empty()) return {};
  return collection;
}

// Fills in what the image itself tells. Name and Digest are left for `print`, which has the
// reference and the manifest.
Output summary(ImageInspectInfo info) {
  Output output{.Tag = info.Tag,
                .RepoTags = Strings(),
                .Created = info.Created,
                .DockerVersion = info.DockerVersion,
                .Labels = std::move(info.Labels),
                .Architecture = info.Architecture,
                .Os = info.Os,
                .Layers = orNull(std::move(info.Layers)),
                .Env = std::move(info.Env)};
  for (ImageInspectLayer& layer : info.LayersData) {
    // Created with the first layer, so an image without layer data shows null and not an empty
    // list.
    if (!output.LayersData) output.LayersData.emplace();
    output.LayersData->push_back(
        {layer.MIMEType, layer.Digest, layer.Size, orNull(std::move(layer.Annotations))});
  }
  return output;
}

struct inspectOptions : oneImageOptions {
  using oneImageOptions::oneImageOptions;
  std::string format;
  bool raw = false, config = false, doNotListTags = false;

  Status run(const commandline::Arguments& arguments, Writer& out) const;

 private:
  Status print(const Context& ctx, const SystemContext& sys, ImageSource& source, Writer& out) const;
  Result<std::optional<Strings>> repositoryTags(const Context& ctx, const SystemContext& sys,
                                                const ImageReference& reference) const;
  template <class T>
  Status writeOutput(Writer& out, const T& value) const;
};

Status inspectOptions::run(const commandline::Arguments& arguments, Writer& out) const {
  if (arguments.size() != 1) return Errorf("Exactly one argument expected");
  // Raw output never reaches writeOutput, so a format would be ignored without this check.
  if (raw && !format.empty()) return Errorf("raw output does not support format option");
  TRY(reexecIfNecessaryForImages(arguments));
  const Context ctx = global.commandTimeoutContext();
  const SystemContext sys = TRY(image.newSystemContext());
  // Only opening the source is retried here. Each later fetch in `print` has a retry of its own,
  // so a failure there does not open the image again.
  const auto source = TRY(retry::Fetch(
                              ctx, [&] { return parseImageSource(ctx, image, arguments[0]); }, retryOpts),
                          "Error parsing image name {}", Quote(arguments[0]));
  // The status is kept instead of returned at once, so that the source is closed after a failure,
  // too.
  const Status result = print(ctx, sys, *source, out);
  return noteCloseFailure(result, "closing image", source->Close());
}

Status inspectOptions::print(const Context& ctx, const SystemContext& sys, ImageSource& source,
                             Writer& out) const {
  const ImageReferencePtr reference = source.Reference();
  const bool registry = reference->Transport().Name() == docker::Transport().Name();
  // With --raw and --config together, the raw thing is the configuration blob, not the manifest.
  const bool raw_manifest = raw && !config;
  // What a registry sends for a digest is compared with it, also where nothing is going to parse it.
  const auto fetch = [&] {
    return raw_manifest && registry ? view::UnparsedInstance(source).Manifest(ctx)
                                    : source.GetManifest(ctx, {});
  };
  const ManifestBlob top_level =
      TRY(retry::Fetch(ctx, fetch, retryOpts), "Error retrieving manifest for image");
  if (raw_manifest) {
    // Written byte for byte with no newline added, so that a digest taken of the output is that of
    // the manifest.
    TRY(out.Write(top_level.Manifest), "Error writing manifest to standard output");
    return {};
  }

  const auto view = TRY(view::FromUnparsedImage(ctx, sys, std::make_shared<view::UnparsedInstance>(source)),
                        "Error parsing manifest for image");
  if (config && raw) {
    const std::string blob = TRY(retry::Fetch(
                                     ctx, [&] { return view->ConfigBlob(ctx); }, retryOpts),
                                 "Error reading configuration blob");
    TRY(out.Write(blob), "Error writing configuration blob to standard output");
    return {};
  }
  if (config) {
    // Unlike the raw blob above, this is the configuration converted to the OCI form, and it can
    // be formatted with a template.
    const manifest::ImageConfig converted = TRY(retry::Fetch(
                                                    ctx, [&] { return view->OCIConfig(ctx); }, retryOpts),
                                                "Error reading OCI-formatted configuration data");
    TRY(writeOutput(out, converted), "Error writing OCI-formatted configuration data to standard output");
    return {};
  }

  Output output = summary(TRY(retry::Fetch(
      ctx, [&] { return view->Inspect(ctx); }, retryOpts)));
  // Taken from the manifest fetched first. If the name leads to a list of images, this is the
  // digest of the list, while the rest of the summary describes one image from it.
  output.Digest = TRY(manifest::Digest(top_level.Manifest), "Error computing manifest digest");
  // Not all transports have such a reference; without one Name stays empty and is left out of the
  // JSON.
  if (const auto name = reference->DockerReference()) output.Name = name->Name();
  // When this is skipped, RepoTags keeps the empty list from summary(). Null appears there only if
  // a registry refused to list the tags.
  if (!doNotListTags && registry) {
    output.RepoTags = TRY(repositoryTags(ctx, sys, *reference), "Error determining repository tags");
  }
  return writeOutput(out, output);
}

// Nothing when the registry does not tell.
Result<std::optional<Strings>> inspectOptions::repositoryTags(const Context& ctx, const SystemContext& sys,
                                                              const ImageReference& reference) const {
  auto tags = docker::GetRepositoryTags(ctx, sys, reference);
  if (tags) return std::optional(std::move(*tags));
  // A refusal that says no more than its code has no message.
  const auto code = docker::RegistryErrorCodeOf(tags.error());
  const auto* refusal = tags.error().As<docker::RegistryError>();
  // A plain 404 page, not an error in the registry's own terms, is taken to mean that it offers no
  // tag list.
  const bool unavailable = refusal && code->wire == "UNKNOWN" && refusal->message == "404 page not found";
  // DENIED is accepted whatever its message. Other errors, such as a failed connection, are
  // returned and end the command.
  if (!unavailable && !(code && code->wire == "DENIED")) return tags.error();
  LogWarning("Registry disallows tag list retrieval; skipping");
  return std::optional<Strings>();
}

// Matches `json`, `{{json}}` and `{{ json. }}`, with blanks around them. `{{json .Name}}` does not
// match and is run as a template.
constexpr regexp::Regexp kJsonFormat = regexp::Delayed(R"(^\s*(json|\{\{\s*json\.?\s*\}\})\s*$)");

template <class T>
Status inspectOptions::writeOutput(Writer& out, const T& value) const {
  if (format.empty() || kJsonFormat.MatchString(format)) {
    return out.Write(json::EncodeIndented(value, "    ") + "\n");
  }
  report::Formatter formatter(out, "ferrik inspect");
  TRY(formatter.Parse(format));
  // The formatter is given a list, so the single value is wrapped in a list of one.
  const Status result = formatter.Execute(report::Value(report::List{report::From(value)}));
  // Flushes even when the template failed, so that output produced up to then is not lost. The
  // template's error takes precedence, and the flush's own status counts only if the template
  // succeeded.
  const Status flushed = formatter.Flush();
  return result ? flushed : result;
}

}  // namespace

CommandPtr inspectCmd(const globalOptions& global) {
  // Owned jointly with the action below: the flags hold pointers to its fields, which have to stay
  // valid after this function returns.
  auto opts = std::make_shared<inspectOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "inspect [command options] IMAGE-NAME";
  command->short_text = "Inspect image IMAGE-NAME";
  command->long_text = fmt::format(
      "Return low-level information about \"IMAGE-NAME\" in a registry/transport\nSupported "
      "transports:\n{}\n\n"
      "See ferrik(1) section \"IMAGE NAMES\" for the expected format\n",
      Join(transports::ListNames(), ", "));
  command->example =
      "ferrik inspect docker://registry.example/example/pause:latest\n"
      "ferrik inspect --config docker://registry.example/example/pause:latest\n"
      "ferrik inspect --format \"Name: {{.Name}} Digest: {{.Digest}}\" "
      "docker://registry.example/example/pause:latest";
  command->complete = autocompleteSupportedTransports;
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };
  command->flags.Merge(opts->Flags());
  command->flags.Add("raw", &opts->raw, "output raw manifest or configuration");
  command->flags.Add("config", &opts->config, "output configuration");
  command->flags.Add("format", &opts->format, "Format the output with the given `TEMPLATE`").Short('f');
  command->flags
      .Add("no-tags", &opts->doNotListTags,
           "Do not list the available tags from the repository in the output")
      .Short('n');
  return command;
}

}  // namespace ferrik
