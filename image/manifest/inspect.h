// What the formats' summaries have in common.
#pragma once

#include "image/manifest/config.h"
#include "image/manifest/manifest.h"

namespace manifest {

// The layers of a summary; everything else is empty.
ImageInspectInfo inspectLayers(const std::vector<LayerInfo>& layers);
// The summary of an image with a Docker configuration.
ImageInspectInfo inspectV1Image(const Schema2V1Image& image, const std::vector<LayerInfo>& layers);

}  // namespace manifest
