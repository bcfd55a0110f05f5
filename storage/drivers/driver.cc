// The table of drivers, and the choice of one for a graph root.
#include "storage/drivers/driver.h"

#include <algorithm>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/mount/mount.h"

namespace storage::drivers {

namespace {

using Names = std::vector<std::string>;

// Built on first use, so registration does not depend on the order in which static objects are set
// up. It has no lock: all entries must be in before threads start. Iteration goes by name.
std::map<std::string, InitFunc>& registry() {
  static std::map<std::string, InitFunc> drivers;
  return drivers;
}

bool contains(const Names& names, const std::string& name) { return std::ranges::count(names, name) > 0; }

// `caller` is for messages.
Result<std::shared_ptr<Driver>> start(std::string_view caller, const std::string& name,
                                      const Options& options) {
  // The driver gets its home as a path only, such as <root>/vfs for "vfs"; nothing is created
  // here.
  const auto found = registry().find(name);
  if (found != registry().end()) return found->second(path::Join(options.Root, name), options);
  LogError("Failed to {} graph {} {}", caller, name, options.Root);
  // Wrapping the sentinel lets attempt pass over a candidate that is not registered, as it does
  // one that the host cannot run.
  return Errorf("failed to {} graph {} {}: {}", caller, name, options.Root, Wrap(ErrDriverNotSupported));
}

Result<std::shared_ptr<Driver>> getBuiltinDriver(const std::string& name, const Options& options) {
  return start("built-in GetDriver", name, options);
}

// Any other error ends the search in New instead of moving it on to the next candidate.
bool isDriverNotSupported(const Error& error) {
  return error.Is(ErrDriverNotSupported) || error.Is(ErrPrerequisitesNotSatisfied) ||
         error.Is(ErrBackingFSUnsupported);
}

// The drivers that have a home in the graph root.
Names ScanPriorDrivers(const std::string& root) {
  // Only registered names are looked for, and the mere presence of the home counts, even if it is
  // empty.
  Names prior;
  for (const auto& [name, init] : registry()) {
    if (Exists(path::Join(root, name))) prior.push_back(name);
  }
  return prior;
}

// There is no falling back from a driver that holds layers: they would seem to be gone.
Result<std::shared_ptr<Driver>> startPrior(const std::string& name, const Names& prior,
                                           const Options& options) {
  // Started before the homes are counted, so a failure of the driver itself is reported ahead of
  // the ambiguity.
  auto driver = getBuiltinDriver(name, options);
  if (!driver) {
    LogError("[graphdriver] prior storage driver {} failed: {}", name, driver.error());
    return driver;
  }
  if (prior.size() > 1) {
    return Errorf(
        "{} contains several valid graphdrivers: {}; Please cleanup or explicitly choose storage driver (-s "
        "<DRIVER>)",
        options.Root, Join(prior, ", "));
  }
  LogInfo("[graphdriver] using prior storage driver: {}", name);
  return driver;
}

// Null when the driver cannot work here. A home that it has made before it found out is removed: the next
// opening would take it for a prior driver's.
Result<std::shared_ptr<Driver>> attempt(const std::string& name, const Options& options) {
  const std::string home = path::Join(options.Root, name);
  // Must be asked before the driver starts, since starting may create the home.
  const Status existed = Lexists(home);
  auto driver = getBuiltinDriver(name, options);
  if (driver || !isDriverNotSupported(driver.error())) return driver;
  // Removes only a home that was surely absent before: if the lookup failed for another reason, it
  // stays. A failed removal is returned as an error, which ends the search.
  if (!existed && IsNotExist(existed.error()) && registry().contains(name)) TRY(mount::EnsureRemoveAll(home));
  return std::shared_ptr<Driver>();
}

}  // namespace

Status Register(const std::string& name, InitFunc init) {
  // An existing entry is kept, not replaced, when the name is taken.
  if (!registry().try_emplace(name, std::move(init)).second)
    return Errorf("name already registered {}", name);
  return {};
}

void MustRegister(const std::string& name, InitFunc init) {
  if (const Status registered = Register(name, std::move(init)); !registered) {
    Panic(fmt::format("failed to register vantor/storage graph driver {}: {}", Quote(name),
                      registered.error()));
  }
}

Result<std::shared_ptr<Driver>> GetDriver(const std::string& name, const Options& options) {
  return start("GetDriver", name, options);
}

Result<std::shared_ptr<Driver>> New(const std::string& name, const Options& options) {
  // A given name skips the search for prior homes and has no fallback: its error goes straight to
  // the caller.
  if (!name.empty()) {
    LogDebug("[graphdriver] trying provided driver {}", Quote(name));
    return GetDriver(name, options);
  }

  Names candidates = options.DriverPriority;
  // A configured priority replaces this order entirely. The registered drivers it lacks follow by
  // name: with "vfs" configured and aufs, overlay and vfs registered, the order is vfs, aufs,
  // overlay. So every registered driver is a candidate, and no prior home is missed below.
  if (candidates.empty()) candidates = {"overlay", "aufs", "btrfs", "zfs", "vfs"};
  for (const auto& [registered, init] : registry()) {
    if (!contains(candidates, registered)) candidates.push_back(registered);
  }
  const Names prior = ScanPriorDrivers(options.Root);
  // A full pass of its own, so that even the last candidate wins over the first if only it has a
  // home.
  for (const std::string& candidate : candidates) {
    if (contains(prior, candidate)) return startPrior(candidate, prior, options);
  }

  for (const std::string& candidate : candidates) {
    // A null pointer here means to go on with the next one; a real error has already returned
    // through TRY.
    if (auto driver = TRY(attempt(candidate, options))) return driver;
  }
  return Errorf("no supported storage backend found");
}

}  // namespace storage::drivers
