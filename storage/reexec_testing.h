// A test that starts its own program again defines an entry beside itself:
//   const bool registered = AddTestEntry("test-print", [](int, char**) { ... });
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/reexec.h"

namespace storage {

std::vector<std::pair<std::string, reexec::Entry>>& TestEntries();
inline bool AddTestEntry(const std::string& name, reexec::Entry entry) {
  TestEntries().emplace_back(name, entry);
  return true;
}

}  // namespace storage
