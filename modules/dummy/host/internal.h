// What the host's own files need of each other.
#pragma once

#include <vector>

#include "modules/dummy/host/host.h"

namespace host {

bool FailsNow(Fault fault);
bool InReadSection();
void RequireLinkLock();
size_t ProcessorMemoryInUse();
size_t PacketsInUse();
// Frees what was unregistered under the routing-netlink lock; called when that is released.
void FreeUnregistered(std::vector<net_device*> devices);
extern std::vector<net_device*> unregistered;  // guarded by the lock

}  // namespace host
