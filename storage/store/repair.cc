// A report is a picture of the past: what it names may be gone by now, which is no failure, or may have come
// into use. So Repair has no lock of its own, and every deletion makes its usual tests.
#include <algorithm>
#include <set>
#include <tuple>

#include "base/log.h"
#include "storage/store/check.h"
#include "storage/store/state.h"

namespace storage {

namespace {

bool isDriverOnly(const std::vector<Error>& faults) {
  return std::ranges::any_of(faults, [](const Error& fault) { return fault.Is(ErrDriverLayerUnaccounted); });
}

// Those with a record, children first; then the others, as the driver lists them.
std::vector<std::string> inOrderOfDeletion(const CheckReport& report) {
  std::set<std::tuple<bool, int64_t, std::string>> ranked;
  for (const auto& [id, faults] : report.Layers) {
    const bool driver_only = isDriverOnly(faults);
    const bool listed = driver_only && report.layerOrder.contains(id);
    ranked.emplace(driver_only, listed ? report.layerOrder.at(id) : -std::ssize(layerChain(report, id)), id);
  }
  std::vector<std::string> ids;
  for (const auto& [driver_only, rank, id] : ranked) ids.push_back(id);
  return ids;
}

Status removeDriverLayer(StoreState& state, const std::string& id) {
  const LayerStores layers = TRY(state.allLayerStores());
  const records::Guard guard = TRY(layers.primary().startWriting());
  // It may have been created since, by somebody who found the files in the way and replaced them.
  if (const Result<Layer> layer = layers.primary().Get(id); layer && layer->ID == id) return {};
  TRY(layers.driver->Remove(id));
  LogDebug("deleted storage layer {}", id);
  return {};
}

Status deleteLayer(Store& store, const std::string& id) {
  if (const Result<bool> mounted = store.Unmount(id, /*force=*/true); !mounted) {
    LogDebug("unmounting layer {}: {}", id, mounted.error());
  } else if (*mounted) {
    LogDebug("layer {} still mounted", id);
  } else {
    LogDebug("unmounted layer {}", id);
  }
  TRY(store.DeleteLayer(id));
  LogDebug("deleted layer {}", id);
  return {};
}

bool isGone(const Error& error) {
  return error.Is(ErrContainerNotKnown) || error.Is(ErrIDNotAContainer) || error.Is(ErrImageNotKnown) ||
         error.Is(ErrIDNotAnImage) || error.Is(ErrLayerNotKnown) || error.Is(ErrIDNotALayer);
}

}  // namespace

std::vector<Error> Store::Repair(const CheckReport& report, const RepairOptions& options) {
  std::vector<Error> failures;
  for (const auto& [id, faults] : report.Containers) {
    const ::Status deleted = options.RemoveContainers ? DeleteContainer(id) : ::Status();
    if (deleted || isGone(deleted.error())) continue;
    failures.push_back(Errorf("deleting container {}: {}", id, Wrap(deleted.error())));
  }

  std::set<std::string> deleted_layers;
  for (const auto& [id, faults] : report.Images) {
    const Result<std::vector<std::string>> layers = DeleteImage(id, /*commit=*/true);
    if (!layers) {
      if (!isGone(layers.error()))
        failures.push_back(Errorf("deleting image {}: {}", id, Wrap(layers.error())));
      continue;
    }
    for (const std::string& layer : *layers) LogDebug("deleted layer {}", layer);
    deleted_layers.insert(layers->begin(), layers->end());
    LogDebug("deleted image {}", id);
  }

  for (const std::string& id : inOrderOfDeletion(report)) {
    if (deleted_layers.contains(id)) continue;
    const bool driver_only = isDriverOnly(report.Layers.at(id));
    const ::Status deleted = driver_only ? removeDriverLayer(*state_, id) : deleteLayer(*this, id);
    if (deleted || isGone(deleted.error()) || IsNotExist(deleted.error())) continue;
    failures.push_back(
        Errorf("deleting {}layer {}: {}", driver_only ? "storage " : "", id, Wrap(deleted.error())));
  }
  return failures;
}

}  // namespace storage
