// The entries of the re-execution table that the tests of this folder start.
#include "storage/reexec_testing.h"

#include "base/reexec.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/register/register.h"

namespace storage {
std::vector<std::pair<std::string, reexec::Entry>>& TestEntries() {
  static std::vector<std::pair<std::string, reexec::Entry>> entries;
  return entries;
}
}  // namespace storage

extern "C" void RegisterTestEntries() {
  storage::chrootarchive::RegisterEntries();
  storage::drivers::RegisterAll();
  for (const auto& [name, entry] : storage::TestEntries()) reexec::Register(name, entry);
}
