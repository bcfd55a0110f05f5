/*
 * Opens images of "docker" references as objects that can also tell their repository's full name
 * and list its tags.
 */
#include "image/docker/image.h"

#include "image/docker/docker.h"
#include "image/docker/docker_transport.h"

namespace docker {

Result<std::unique_ptr<::Image>> dockerReference::NewImage(const Context& ctx,
                                                           const SystemContext& sys) const {
  // The qualified name selects the base class's version; without it this override would call
  // itself.
  return std::make_unique<Image>(TRY(ImageReference::NewImage(ctx, sys)), sys);
}

std::string Image::SourceRefFullName() const { return Reference()->DockerReference()->Name(); }

Result<std::vector<std::string>> Image::GetRepositoryTags(const Context& ctx) const {
  return docker::GetRepositoryTags(ctx, sys_, *Reference());
}

}  // namespace docker
