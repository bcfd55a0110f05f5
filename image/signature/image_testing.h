// An image in a registry, as far as the trust policy looks at one.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "image/docker/policyconfiguration/policyconfiguration.h"
#include "image/types/types.h"

namespace signature {

// Goes by the name "docker", takes every scope as valid and parses no references, so tests have to
// make a TestReference themselves.
class TestTransport : public ImageTransport {
 public:
  std::string Name() const override { return "docker"; }
  Result<ImageReferencePtr> ParseReference(std::string_view) const override { return Errorf("no parser"); }
  Status ValidatePolicyConfigurationScope(std::string_view) const override { return {}; }
};

// The scopes under which the policy may list this image come from the same functions that serve
// docker references, so a test sees the real identity and namespaces of the name. Sources and
// destinations fail on request.
class TestReference : public ImageReference {
 public:
  // The name must be one that ParseNormalizedNamed accepts, as its result is used directly.
  explicit TestReference(const std::string& name) : name_(*reference::ParseNormalizedNamed(name)) {}
  const ImageTransport& Transport() const override {
    // One instance serves all references and lives until the program ends, so the returned
    // reference stays valid after the TestReference is gone.
    static const TestTransport transport;
    return transport;
  }
  std::string StringWithinTransport() const override { return "//" + reference::FamiliarString(name_); }
  std::optional<reference::Named> DockerReference() const override { return name_; }
  std::string PolicyConfigurationIdentity() const override {
    // A name without an identity yields the empty string here, since the interface has no way to
    // return an error.
    return docker::policyconfiguration::DockerReferenceIdentity(name_).value_or("");
  }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return docker::policyconfiguration::DockerReferenceNamespaces(name_);
  }
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&, const SystemContext&) const override {
    return Errorf("no source");
  }
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext&) const override {
    return Errorf("no destination");
  }
  Status DeleteImage(const Context&, const SystemContext&) const override { return {}; }

 private:
  const reference::Named name_;
};

// By default the manifest is an empty JSON object and there are no signatures. The members are
// public and are not moved from when asked for, so a test can change them between calls and ask
// repeatedly.
struct TestImage : UnparsedImage {
  TestImage(const std::string& name, std::string manifest = "{}", std::vector<::Signature> signatures = {})
      : reference(std::make_shared<TestReference>(name)),
        manifest(std::move(manifest)),
        signatures(std::move(signatures)) {}
  ImageReferencePtr Reference() const override { return reference; }
  Result<ManifestBlob> Manifest(const Context&) override { return ManifestBlob{manifest, ""}; }
  Result<std::vector<::Signature>> UntrustedSignatures(const Context&) override { return signatures; }

  ImageReferencePtr reference;
  std::string manifest;
  std::vector<::Signature> signatures;
};

}  // namespace signature
