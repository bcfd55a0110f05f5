/*
 * Keeps the registered wrappers in one registry for the whole process, with two indexes: the one
 * by name owns them, the one by annotation only points at them. Registering changes both together;
 * the lookups take no lock and hand out plain pointers that stay owned here.
 */
#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

namespace {

struct Registry {
  std::map<std::string, std::unique_ptr<KeyWrapper>> by_name;
  std::map<std::string, const KeyWrapper*> by_annotation;
};
Registry& registry() {
  static Registry registry;
  return registry;
}

}  // namespace

void RegisterKeyWrapper(const std::string& name, std::unique_ptr<KeyWrapper> wrapper) {
  auto& place = registry().by_name[name];
  // For a new name `place` is still null and nothing matches. For a known one the entry must go
  // before the old wrapper is destroyed below, or a pointer to it could be left behind.
  std::erase_if(registry().by_annotation, [&](const auto& entry) { return entry.second == place.get(); });
  registry().by_annotation[wrapper->GetAnnotationID()] = wrapper.get();
  place = std::move(wrapper);
}

const KeyWrapper* GetKeyWrapper(const std::string& name) {
  const auto found = registry().by_name.find(name);
  return found == registry().by_name.end() ? nullptr : found->second.get();
}

const std::map<std::string, const KeyWrapper*>& ByAnnotation() { return registry().by_annotation; }

Result<std::vector<uint64_t>> KeyWrapper::GetKeyIdsFromPacket(std::string_view) const {
  return std::vector<uint64_t>();
}

const std::vector<Secret>& Values(const Parameters& parameters, const std::string& key) {
  static const std::vector<Secret> none;
  const auto found = parameters.find(key);
  return found == parameters.end() ? none : found->second;
}

}  // namespace mirkal::keywrap
