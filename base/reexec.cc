/*
 * Maps names to functions and lets Init run the one that argv[0] names. The table has no lock, so
 * it must be filled before there are threads.
 */
#include "base/reexec.h"

#include <map>

#include "base/error.h"
#include "base/text.h"

namespace reexec {

namespace {
std::map<std::string, Entry>& table() {
  static std::map<std::string, Entry> entries;
  return entries;
}
bool initialised = false;
}  // namespace

void Register(const std::string& name, Entry entry) {
  if (!table().emplace(name, entry).second) {
    Panic(fmt::format("reexec func already registered under name {}", Quote(name)));
  }
}

bool Init(int argc, char** argv) {
  // Set before the lookup, so it holds without a matching entry, too.
  initialised = true;
  const auto found = argc > 0 ? table().find(argv[0]) : table().end();
  if (found == table().end()) return false;
  found->second(argc, argv);
  return true;
}

bool Initialised() { return initialised; }

}  // namespace reexec
