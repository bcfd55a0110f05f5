/*
 * Builds image summaries in two stages: the layers first, in the order given, and then, for images
 * with a Docker configuration, the facts from that record.
 */
#include "image/manifest/inspect.h"

namespace manifest {

ImageInspectInfo inspectLayers(const std::vector<LayerInfo>& layers) {
  ImageInspectInfo info;
  for (const LayerInfo& layer : layers) {
    info.Layers.push_back(layer.Digest.String());
    info.LayersData.push_back({layer.MediaType, layer.Digest, layer.Size, layer.Annotations});
  }
  return info;
}

ImageInspectInfo inspectV1Image(const Schema2V1Image& image, const std::vector<LayerInfo>& layers) {
  ImageInspectInfo info = inspectLayers(layers);
  info.Created = image.Created;
  info.DockerVersion = image.DockerVersion;
  info.Architecture = image.Architecture;
  info.Variant = image.Variant;
  info.Os = image.OS;
  info.Author = image.Author;
  // A record without a config is no error; Labels and Env just stay empty.
  if (image.Config) {
    info.Labels = image.Config->Labels;
    info.Env = image.Config->Env;
  }
  return info;
}

}  // namespace manifest
