/*
 * Answers questions about layers, configuration and summary from a parsed manifest in each of the
 * three formats. The schema 2 and OCI views get their configuration through Configuration::Get,
 * which checks a download against its digest and keeps it, so that later calls on the same view
 * need no second one. The schema 1 view converts itself to schema 2 and asks the result.
 */
#include "image/view/format_view.h"

#include "base/json.h"
#include "base/limits.h"

namespace view {

namespace {

std::vector<BlobInfo> manifestLayerInfosToBlobInfos(const std::vector<manifest::LayerInfo>& layers) {
  return {layers.begin(), layers.end()};
}

// The summary asks for the configuration; nothing else can be fetched this way.
manifest::ConfigGetter configGetter(genericManifest& view, const Context& ctx) {
  // Holds references only, so it must not outlive the view or the context.
  return [&view, &ctx](const BlobInfo& info) -> Result<std::string> {
    if (info.Digest != view.ConfigInfo().Digest) return Errorf("asked for a different config blob");
    return view.ConfigBlob(ctx);
  };
}

}  // namespace

Result<std::string> Configuration::Get(const Context& ctx, const BlobInfo& info, std::string_view view) {
  // A blob from a conversion or an earlier call comes before the source.
  if (blob) return *blob;
  if (!source) return Errorf("Internal error: neither src nor configBlob set in {}", view);
  const auto stream = TRY(source->GetBlob(ctx, info, SharedNoCache()));
  std::string fetched = TRY(ReadAtMost(*stream.Stream, limits::kManifest));
  const digest::Digest actual = digest::FromBytes(fetched);
  // Compared before storing, so a mismatch is not kept and the next call fetches again.
  if (actual != info.Digest) {
    return Errorf("Download config.json digest {} does not match expected {}", actual, info.Digest);
  }
  blob = std::move(fetched);
  return *blob;
}

// ---- Docker schema 1 ----

std::vector<BlobInfo> manifestSchema1::LayerInfos() const {
  return manifestLayerInfosToBlobInfos(m.LayerInfos());
}

bool manifestSchema1::EmbeddedDockerReferenceConflicts(const reference::Named& name) const {
  // No tag equals an empty one: a name without a tag conflicts with an embedded "latest".
  return name.Path() != m.Name || name.Tag().value_or("") != m.Tag;
}

bool manifestSchema1::UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions& options) const {
  // The configuration built for these formats lists the DiffIDs; plain schema 1 edits do without.
  return options.ManifestMIMEType == manifest::kSchema2Type ||
         options.ManifestMIMEType == manifest::kOciManifestType;
}

Result<manifest::ImageConfig> manifestSchema1::OCIConfig(const Context& ctx) {
  // Leaves sizes and DiffIDs unfilled; only the configuration is used here.
  ManifestUpdateOptions none;
  return TRY(convertToManifestSchema2(none))->OCIConfig(ctx);
}

// ---- Docker schema 2 ----

Result<std::string> manifestSchema2::ConfigBlob(const Context& ctx) {
  return configuration_.Get(ctx, ConfigInfo(), "manifestSchema2");
}

std::vector<BlobInfo> manifestSchema2::LayerInfos() const {
  return manifestLayerInfosToBlobInfos(m.LayerInfos());
}

Result<manifest::ImageConfig> manifestSchema2::OCIConfig(const Context& ctx) {
  return json::Decode<manifest::ImageConfig>(TRY(ConfigBlob(ctx)));
}

Result<ImageInspectInfo> manifestSchema2::Inspect(const Context& ctx) {
  return m.Inspect(configGetter(*this, ctx));
}

// ---- OCI ----

Result<std::string> manifestOCI1::ConfigBlob(const Context& ctx) {
  return configuration_.Get(ctx, ConfigInfo(), "manifestOCI1");
}

std::vector<BlobInfo> manifestOCI1::LayerInfos() const {
  return manifestLayerInfosToBlobInfos(m.LayerInfos());
}

Result<manifest::ImageConfig> manifestOCI1::OCIConfig(const Context& ctx) {
  // Comes first, so a manifest that fails the check causes no download.
  TRY(m.CheckIsImage());
  return json::Decode<manifest::ImageConfig>(TRY(ConfigBlob(ctx)));
}

Result<ImageInspectInfo> manifestOCI1::Inspect(const Context& ctx) {
  return m.Inspect(configGetter(*this, ctx));
}

}  // namespace view
