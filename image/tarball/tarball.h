// The "tarball" transport: an image made from plain layer archives, in the order in which they are named; "-"
// stands for standard input. It can only be read. Manifest and configuration are generated when a source is
// opened, which reads every layer once for its digests; the layers themselves are then served from their
// files.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "image/manifest/config.h"
#include "image/types/types.h"

namespace tarball {

const ImageTransport& Transport();

class tarballReference : public ImageReference {
 public:
  tarballReference(std::vector<std::string> filenames, std::string stdin_content)
      : filenames_(std::move(filenames)),
        stdin_(std::make_shared<const std::string>(std::move(stdin_content))) {}

  // What sources opened from now on build their image on: the configuration is replaced, annotations are
  // added. Not while another thread uses the reference.
  void ConfigUpdate(const manifest::ImageConfig& config,
                    const std::map<std::string, std::string>& annotations);

  const ImageTransport& Transport() const override { return tarball::Transport(); }
  std::string StringWithinTransport() const override;
  std::optional<reference::Named> DockerReference() const override { return {}; }
  std::string PolicyConfigurationIdentity() const override { return ""; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  // Removes the files.
  Status DeleteImage(const Context& ctx, const SystemContext& sys) const override;

 private:
  const std::vector<std::string> filenames_;
  const std::shared_ptr<const std::string> stdin_;  // what standard input held, for every "-"
  manifest::ImageConfig config_;
  std::map<std::string, std::string> annotations_;
};

Result<std::shared_ptr<tarballReference>> NewReference(std::vector<std::string> filenames,
                                                       std::string stdin_content);

}  // namespace tarball
