// The "tarball" transport: an image made from plain layer archives, in the order in which they are named; "-"
// stands for standard input. It can only be read. Manifest and configuration are generated when a source is
// opened, which reads every layer once for its digests; the layers themselves are then served from their
// files.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "image/manifest/config.h"
#include "image/types/types.h"

namespace tarball {

const ImageTransport& Transport();

class tarballReference : public ImageReference {
 public:
  // Without `stdin_content` the first source that needs it reads standard input, while its context lasts.
  tarballReference(std::vector<std::string> filenames, std::shared_ptr<const std::string> stdin_content)
      : filenames_(std::move(filenames)), stdin_(std::move(stdin_content)) {}

  // What sources opened from now on build their image on: the configuration is replaced, annotations are
  // added. Not while another thread uses the reference.
  void ConfigUpdate(const manifest::ImageConfig& config,
                    const std::map<std::string, std::string>& annotations);

  // Reads standard input now, if it is one of the layers, instead of when a source is opened.
  Status AwaitStandardInput(const Context& ctx) const;

  const ImageTransport& Transport() const override { return tarball::Transport(); }
  std::string StringWithinTransport() const override;
  std::optional<reference::Named> DockerReference() const override { return {}; }
  std::string PolicyConfigurationIdentity() const override { return ""; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override { return {}; }
  std::vector<std::string> LocalPaths() const override;
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  // Removes the files.
  Status DeleteImage(const Context& ctx, const SystemContext& sys) const override;

 private:
  Result<std::shared_ptr<const std::string>> standardInput(const Context& ctx) const;

  const std::vector<std::string> filenames_;
  mutable std::mutex mutex_;                          // for the next two
  mutable std::shared_ptr<const std::string> stdin_;  // what standard input held, for every "-"
  mutable StringWriter stdin_so_far_;                 // after a failure the next source goes on from here
  manifest::ImageConfig config_;
  std::map<std::string, std::string> annotations_;
};

Result<std::shared_ptr<tarballReference>> NewReference(std::vector<std::string> filenames,
                                                       std::string stdin_content);

}  // namespace tarball
