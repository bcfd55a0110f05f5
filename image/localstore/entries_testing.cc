// The drivers, and the helpers that the store starts this program again as.
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/register/register.h"

extern "C" void RegisterTestEntries() {
  storage::chrootarchive::RegisterEntries();
  storage::drivers::RegisterAll();
}
