/*
 * Keeps one process-wide map from transport name to a borrowed pointer, which Register fills and
 * Get and ListNames read under the same mutex. Stubs from NewStubTransport are registered like
 * other transports, and their owner must keep them alive.
 */
#include "image/transports/transports.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/file.h"

namespace transports {

namespace {

constexpr std::string_view kDeprecated = "pellam";  // works, but is not listed

struct KnownTransports {
  std::mutex mutex;
  // The transparent comparison lets Get search with a string_view without building a string; the
  // map's order makes ListNames sorted.
  std::map<std::string, const ImageTransport*, std::less<>> transports;
};

KnownTransports& known() {
  // Built on first use, so it exists however early Register is called.
  static KnownTransports registry;
  return registry;
}

class StubTransport : public ImageTransport {
 public:
  explicit StubTransport(std::string name) : name_(std::move(name)) {}
  std::string Name() const override { return name_; }
  Result<ImageReferencePtr> ParseReference(std::string_view) const override {
    return Errorf("The transport \"{}:\" is not supported in this build", name_);
  }
  Status ValidatePolicyConfigurationScope(std::string_view) const override { return {}; }

 private:
  std::string name_;
};

}  // namespace

void Register(const ImageTransport& transport) {
  // The mutex is not recursive and is held while Name() runs, so Name() must not call back into
  // this registry.
  std::lock_guard lock(known().mutex);
  const std::string name = transport.Name();
  if (!known().transports.emplace(name, &transport).second) Panic("Duplicate image transport name " + name);
}

const ImageTransport* Get(std::string_view name) {
  std::lock_guard lock(known().mutex);
  const auto found = known().transports.find(name);
  // The pointer stays usable after the lock is released, because entries are never removed.
  return found == known().transports.end() ? nullptr : found->second;
}

std::string ImageName(const ImageReference& reference) {
  return reference.Transport().Name() + ":" + reference.StringWithinTransport();
}

bool IsStoredIn(const ImageReference& reference, const std::string& file) {
  // A reference without local paths yields false.
  return std::ranges::any_of(reference.LocalPaths(),
                             [&](const std::string& path) { return IsSameFile(path, file); });
}

std::vector<std::string> ListNames() {
  std::lock_guard lock(known().mutex);
  std::vector<std::string> names;
  for (const auto& [name, transport] : known().transports) {
    if (name != kDeprecated) names.push_back(name);
  }
  return names;
}

std::unique_ptr<ImageTransport> NewStubTransport(std::string name) {
  return std::make_unique<StubTransport>(std::move(name));
}

}  // namespace transports
