#include "storage/records/names.h"

#include <set>

#include "base/path.h"
#include "base/text.h"

namespace storage::records {

NameList dedupeStrings(const NameList& list) {
  NameList unique;
  std::set<std::string_view> seen;
  for (const std::string& name : list) {
    if (seen.insert(name).second) unique.push_back(name);
  }
  return unique;
}

Result<NameList> applyNameOperation(const NameList& old_names, const NameList& given,
                                    updateNameOperation op) {
  NameList names;
  switch (op) {
    case nameOpSet:
      names = given;
      break;
    case nameOpAdd:
      names = given;
      names.insert(names.end(), old_names.begin(), old_names.end());
      break;
    case nameOpRemove:
      names = old_names;
      for (const std::string& name : given) std::erase(names, name);
      break;
    default:
      return Errorf("invalid update name operation");
  }
  return dedupeStrings(names);
}

std::string makeBigDataBaseName(std::string_view key) {
  const bool plain = key.find_first_not_of(".0123456789abcdefghijklmnopqrstuvwxyz") == std::string_view::npos;
  // Base64 has slashes, also at its end, where a file's name cannot have one.
  return plain ? std::string(key) : path::Clean("=" + Base64(key));
}

Status CheckID(const std::string& id) {
  // The kernel would read a path only up to a NUL, so that "..", NUL, "x" is "..".
  bool valid = id.find('\0') == std::string::npos;
  for (const std::string& element : Split(id, "/")) {
    if (element.empty() || element == "." || element == "..") valid = false;
  }
  if (!valid) return Errorf("invalid ID {}", Quote(id));
  return {};
}

}  // namespace storage::records
