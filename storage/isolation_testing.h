// Tests that mount, start daemons or depend on what a process decides once run in a process of their own:
//
//   TEST(Overlay, Mounts) {
//     ISOLATE(Isolation::kRoot);
//     ...  // nothing that is mounted or started here outlives the test
//   }
#pragma once

#include <gtest/gtest.h>

namespace storage {

enum class Isolation {
  kRoot,          // the host's root, with private mounts and processes; skipped for an ordinary user
  kUserNamespace  // an ordinary user who is root of a user namespace with this one ID, with private mounts
};

// False in the test's own process. Elsewhere it starts that process, takes over its result and returns true.
bool RanIsolated(Isolation isolation);

#define ISOLATE(isolation) \
  if (::storage::RanIsolated(isolation)) return

}  // namespace storage
