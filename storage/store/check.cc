// Check goes from the bottom up, so that what is wrong with a layer is also reported of the images on it, and
// what is wrong with an image of its containers. It holds the graph lock and the layer stores to its end: a
// layer that somebody made between two passes would look like a stray one, and Repair would delete it.
#include "storage/store/check.h"

#include <map>
#include <set>

#include "base/log.h"
#include "base/tar.h"
#include "base/text.h"
#include "storage/check/tree.h"
#include "storage/store/state.h"
#include "storage/unshare/unshare.h"

namespace storage {

namespace {

using Faults = std::vector<Error>;

// What the store was told to do otherwise than a stream says, or cannot do.
check::Ignore excusedDifferences(const StoreOptions& options) {
  // Without root no device nodes can be made, so their absence from a mounted layer is no fault.
  check::Ignore ignore{.missing_devices = unshare::IsRootless()};
  bool mount_program = false;
  for (const std::string& option : options.GraphDriverOptions) {
    // Options may carry a driver prefix: "overlay.force_mask=700" gives the key
    // "overlay.force_mask", which the suffix test accepts just like a bare "force_mask".
    const std::string_view key = Cut(option, "=").before;
    ignore.ownership |= option.find("ignore_chown_errors=true") != option.npos;
    ignore.permissions |= key == "force_mask" || key.ends_with(".force_mask");
    mount_program |= key == "mount_program" || key.ends_with(".mount_program");
  }
  // Under a mask the owners stand in an attribute, which the kernel's mounts do not heed.
  ignore.ownership |= ignore.permissions && !mount_program;
  // Hard-linked files share one inode and so one modification time, which cannot agree with each
  // stream that mentions the file.
  for (const auto& [name, value] : options.PullOptions) {
    ignore.timestamps |= name.find("use_hard_links") != name.npos && value == "true";
  }
  return ignore;
}

// "layer 1a2b", or "read-only layer 1a2b".
std::string subject(const records::SharedState& store, std::string_view kind, const std::string& id) {
  return fmt::format("{}{} {}", store.IsReadWrite() ? "" : "read-only ", kind, id);
}

Error fault(const std::string& subject, const Error& cause) { return Errorf("{}: {}", subject, Wrap(cause)); }

Error itemFault(const std::string& subject, const std::string& key, const Error& cause) {
  return Errorf("{}: data item {}: {}", subject, Quote(key), Wrap(cause));
}

// `more` must be another vector than `faults`, since a vector cannot insert a range of its own
// elements.
void add(Faults& faults, const Faults& more) { faults.insert(faults.end(), more.begin(), more.end()); }

// The test comes before operator[], which would create an empty entry. An ID in the findings
// therefore has at least one fault.
void add(CheckReport::Findings& findings, const std::string& id, const Faults& faults) {
  if (!faults.empty()) add(findings[id], faults);
}

// Copies what was found earlier for something lower down; an ID without findings adds nothing. It
// relies on the lower pass having finished.
void inherit(Faults& faults, const CheckReport::Findings& findings, const std::string& id) {
  if (const auto found = findings.find(id); found != findings.end()) add(faults, found->second);
}

Faults checkLayerItems(const layers::LayerStore& store, const Layer& layer, const std::string& subject) {
  Faults faults;
  for (const std::string& key : layer.BigDataNames) {
    const auto item = store.BigData(layer.ID, key);
    // Reads the item to its end and throws the bytes away, so one that opens but breaks off
    // halfway is a fault too.
    const Result<int64_t> read = item ? Drain(**item) : item.error();
    if (read) continue;
    faults.push_back(
        itemFault(subject, key, IsNotExist(read.error()) ? ErrLayerBigDataMissing : read.error()));
  }
  return faults;
}

// Of an image or a container.
template <class Record>
Faults checkItems(const records::ItemStore<Record>& store, const Record& record, const std::string& subject,
                  const Sentinel& missing, const Sentinel& wrong_size) {
  Faults faults;
  for (const std::string& key : record.BigDataNames) {
    const Result<std::string> item = store.BigData(record.ID, key);
    const auto size = record.BigDataSizes.find(key);
    if (!item) {
      // Only absence is turned into the caller's sentinel; another failure, such as a read error,
      // keeps its own cause.
      faults.push_back(itemFault(subject, key, IsNotExist(item.error()) ? missing : item.error()));
    } else if (size != record.BigDataSizes.end() && size->second != std::ssize(*item)) {
      faults.push_back(itemFault(subject, key, wrong_size));
    }
  }
  return faults;
}

struct StreamFacts {
  digest::Digest digest;
  int64_t size = 0;
  std::vector<check::Entry> entries;
  Status trailer;  // of reading what follows the end of the archive
};

// Gets digest, size and headers in one pass: the archive reader pulls the stream through
// ReadAhead, which shows each piece to `measure`. A broken archive fails the whole call, while
// trouble after its end is kept in `trailer` so that the other facts can still be compared.
Result<StreamFacts> readLayer(layers::LayerStore& store, const Layer& layer, bool with_entries) {
  // The hasher takes its algorithm from this digest, so the digest has to be well-formed first.
  TRY(layer.UncompressedDigest.Validate());
  StreamFacts facts;
  digest::Hasher hasher(layer.UncompressedDigest.Algorithm());
  const auto measure = [&](std::string_view piece) -> Status {
    hasher.Update(piece);
    facts.size += std::ssize(piece);
    return {};
  };
  {
    // Asks for the stream uncompressed, because the recorded digest and size are those of the
    // uncompressed form.
    const auto stream = ReadAhead(TRY(store.Diff("", layer.ID, {codec::Format::kNone})), measure);
    tar::ArchiveReader archive(*stream);
    while (const tar::Header* header = TRY(archive.Next())) {
      if (with_entries) facts.entries.emplace_back(*header);
    }
    // What follows the last entry belongs to the digest and the size as well, so it must pass
    // through `measure` before the sum is taken.
    if (const Result<int64_t> rest = Drain(archive); !rest) facts.trailer = rest.error();
  }
  // Taken after the block has destroyed the stream, so no further piece can reach the hasher.
  facts.digest = hasher.Sum();
  return facts;
}

// One call of Check. The passes feed each other: checkLayers records the parents and the headers,
// checkContents compares against those headers, and the images and containers fill `used_` for
// checkUsers. Reordering them changes what is reported.
class Inspection {
 public:
  Inspection(StoreState& state, const LayerStores& layers, const CheckOptions& options)
      : state_(state), layers_(layers), options_(options) {}

  // Callable on a temporary only, since it moves the report out and leaves nothing for a second
  // run.
  Result<CheckReport> Run() && {
    TRY(locks_.Write(layers_.primary()));
    TRY(locks_.ReadAll(layers_.all));
    for (const auto& store : layers_.all) checkLayers(*store);
    // Must come before checkMounts, which would otherwise compare containers' layers with streams
    // they may have moved away from.
    TRY(forgetEntriesOfContainers());
    checkMounts();
    checkParents();
    // Replaces the parents that checkLayers recorded for these layers, so the chains followed for
    // images and by users of the report are those of layersBelow.
    for (const auto& [id, lower] : layersBelow(layers_.primary())) {
      report_.layerParentsByLayerID[std::string(id)] = lower;
    }
    for (const auto& store : state_.imageStores) {
      TRY(locks_.Read(*store));
      checkImages(*store);
    }
    TRY(locks_.Read(*state_.containerStore));
    checkContainers();
    // Needs `used_` complete; before the images and containers were visited, layers in use would
    // be reported as having no users.
    checkUsers();
    TRY(checkDriver());
    return std::move(report_);
  }

 private:
  // ---- Layers ----

  void checkLayers(layers::LayerStore& store) {
    CheckReport::Findings& findings = store.IsReadWrite() ? report_.Layers : report_.ROLayers;
    for (const Layer* layer : store.View()) {
      // The first store to name an ID wins. The same ID in a later store is skipped altogether,
      // its data and its stream included.
      if (!report_.layerParentsByLayerID.emplace(layer->ID, layer->Parent).second) continue;
      const std::string name = subject(store, "layer", layer->ID);
      LogDebug("checking {}", name);
      if (options_.LayerData) add(findings, layer->ID, checkLayerItems(store, *layer, name));
      if (options_.LayerDigests && !layer->UncompressedDigest.Empty()) {
        add(findings, layer->ID, checkStream(store, *layer, name));
      }
    }
  }

  Faults checkStream(layers::LayerStore& store, const Layer& layer, const std::string& name) {
    // Headers cost memory and serve only the comparison with a mount, and checkMounts goes through
    // the primary store alone.
    const bool with_entries = options_.LayerMountable && options_.LayerContents && store.IsReadWrite();
    Result<StreamFacts> facts = readLayer(store, layer, with_entries);
    // Without facts there is nothing to compare, so this is the only fault from the stream.
    if (!facts) return {fault(name, facts.error())};
    Faults faults;
    if (!facts->trailer) {
      faults.push_back(Errorf("layer {}: consume any trailer after the EOF marker: {}", layer.ID,
                              Wrap(facts->trailer.error())));
    }
    if (facts->digest != layer.UncompressedDigest) faults.push_back(fault(name, ErrLayerDigestMismatch));
    // A recorded size of -1 is not compared. With 1024 recorded and 1000 read, the fault says
    // "read 1000 bytes instead of 1024 bytes".
    if (layer.UncompressedSize != -1 && facts->size != layer.UncompressedSize) {
      faults.push_back(Errorf("{}: read {} bytes instead of {} bytes: {}", name, facts->size,
                              layer.UncompressedSize, Wrap(ErrLayerSizeMismatch)));
    }
    // Headers of a faulty stream are not kept, which also stops the comparison for every layer
    // above this one.
    if (with_entries && faults.empty()) entries_[layer.ID] = std::move(facts->entries);
    return faults;
  }

  // Their layers are there to be changed, and may be mounted with other owners.
  Status forgetEntriesOfContainers() {
    // Held for this function only; Run locks the container store again once the images are done.
    const records::Guard guard = TRY(state_.containerStore->startReading());
    for (const Container* container : state_.containerStore->View()) entries_.erase(container->LayerID);
    return {};
  }

  // Through the driver alone: these mounts are not counted.
  void checkMounts() {
    if (!options_.LayerMountable) return;
    for (const Layer* layer : layers_.primary().View()) {
      const std::string name = "layer " + layer->ID;
      const auto mount_point =
          layers_.driver->Get(layer->ID, {.MountLabel = layer->MountLabel, .Options = {"ro"}});
      // A failed Get has no Put to match it, so the loop moves on at once.
      if (!mount_point) {
        add(report_.Layers, layer->ID, {fault(name, mount_point.error())});
        continue;
      }
      Faults faults = checkContents(*layer, *mount_point, name);
      // Put follows each successful Get, whatever checkContents found, or the layer would stay
      // mounted.
      if (const Status put = layers_.driver->Put(layer->ID); !put) faults.push_back(fault(name, put.error()));
      add(report_.Layers, layer->ID, faults);
    }
  }

  Faults checkContents(const Layer& layer, const std::string& mount_point, const std::string& name) const {
    if (!entries_.contains(layer.ID)) return {};
    const std::vector<std::string> chain = layerChain(report_, layer.ID);
    check::Tree expected;
    // The chain runs from the top down, so it is walked backwards: for {C, B, A} the headers of A
    // go in first and C's last, letting upper layers replace or remove what lies below.
    for (auto id = chain.rbegin(); id != chain.rend(); ++id) {
      // One layer without headers leaves the expected tree incomplete, and comparing it would
      // report differences that are none.
      if (!entries_.contains(*id)) return {};
      expected.headers(entries_.at(*id));
    }
    if (!expected.IsCertain()) {
      LogDebug("not comparing the contents of {}: its headers do not tell them", name);
      return {};
    }
    const Result<check::Tree> actual = check::Tree::FromDirectory(mount_point);
    if (!actual) return {fault("scanning contents of " + name, actual.error())};

    // Get was given no ID maps, so where the driver shifts owners at mount time the files show
    // unshifted ones and the mappings are left empty. Otherwise the layer's own maps apply.
    const bool shifted = canUseShifting(*layers_.driver, layer.UIDMap, layer.GIDMap);
    const idtools::IDMappings mappings = shifted ? idtools::IDMappings() : layers::MappingsOf(layer);
    Faults faults;
    for (const std::string& line : expected.Compare(*actual, mappings, excusedDifferences(state_.options))) {
      faults.push_back(Errorf("{}: {}, {}", name, line, Wrap(ErrLayerContentChanged)));
    }
    return faults;
  }

  void checkParents() {
    for (const Layer* layer : layers_.primary().View()) {
      if (layer->Parent.empty() || isKnown(layer->Parent)) continue;
      // Filed under the child but worded about the parent: if c lacks its parent p, the entry of c
      // says "layer p". A parent in a read-only store counts as known.
      add(report_.Layers, layer->ID, {fault("layer " + layer->Parent, ErrLayerAbsent)});
    }
  }

  bool isKnown(const std::string& layer) const { return report_.layerParentsByLayerID.contains(layer); }

  // ---- What uses them ----

  void checkImages(const images::ImageStore& store) {
    for (const Image* image : store.View()) {
      // As with layers, the first store wins. The set also tells checkContainers which images
      // exist.
      if (!images_.insert(image->ID).second) continue;
      const std::string name = subject(store, "image", image->ID);
      LogDebug("checking {}", name);
      Faults faults;
      if (options_.ImageData) {
        faults = checkItems(store, *image, name, ErrImageBigDataMissing, ErrImageBigDataSizeMismatch);
      }
      for (const std::string& layer : layersOf(*image)) {
        used_.insert(layer);
        if (!isKnown(layer)) faults.push_back(fault(name, fault("layer " + layer, ErrImageLayerAbsent)));
        // A layer's faults stand under either heading, depending on the store it was checked in,
        // so both are searched.
        inherit(faults, report_.Layers, layer);
        inherit(faults, report_.ROLayers, layer);
      }
      add(store.IsReadWrite() ? report_.Images : report_.ROImages, image->ID, faults);
    }
  }

  std::vector<std::string> layersOf(const Image& image) const {
    std::vector<std::string> all = layerChain(report_, image.TopLayer);
    for (const std::string& copy : image.MappedTopLayers) {
      for (std::string& layer : layerChain(report_, copy)) all.push_back(std::move(layer));
    }
    // Mapped copies often share their lower layers with the top layer; without this the image
    // would inherit the same faults several times.
    return records::dedupeStrings(all);
  }

  void checkContainers() {
    for (const Container* container : state_.containerStore->View()) {
      const std::string name = "container " + container->ID;
      LogDebug("checking {}", name);
      Faults faults;
      if (options_.ContainerData) {
        faults = checkItems(*state_.containerStore, *container, name, ErrContainerBigDataMissing,
                            ErrContainerBigDataSizeMismatch);
      }
      if (const std::string& image = container->ImageID; !image.empty()) {
        if (!images_.contains(image)) faults.push_back(fault("image " + image, ErrImageAbsent));
        // These already include the faults of the image's layers, so the container need not walk
        // the chain itself.
        inherit(faults, report_.Images, image);
        inherit(faults, report_.ROImages, image);
      }
      used_.insert(container->LayerID);
      add(report_.Containers, container->ID, faults);
    }
  }

  // A young layer without users may be part of an image that is still being written.
  void checkUsers() {
    using std::chrono::seconds;
    const std::chrono::nanoseconds age =
        options_.LayerUnreferencedMaximumAge.value_or(std::chrono::hours(24));
    const Time now = Time::Now();
    const auto since_1970 = seconds(now.Unix()) + std::chrono::nanoseconds(now.Nanoseconds()) - age;
    // Rounding down keeps the nanoseconds from 0 to 999,999,999, before 1970 too: 99.7 s becomes
    // 99 and 700,000,000, and -0.3 s becomes -1 and 700,000,000.
    const seconds whole = std::chrono::floor<seconds>(since_1970);
    const Time limit = Time::FromUnix(whole.count(), static_cast<int32_t>((since_1970 - whole).count()));
    for (const Layer* layer : layers_.primary().View()) {
      // A layer made exactly at the limit still counts as young. With the default age, one made 25
      // hours ago without users is reported and one made 23 hours ago is not.
      if (used_.contains(layer->ID) || layer->Created >= limit) continue;
      add(report_.Layers, layer->ID, {fault("layer " + layer->ID, ErrLayerWithoutUsers)});
    }
  }

  Status checkDriver() {
    Result<std::vector<std::string>> listed = layers_.driver->ListLayers();
    // A driver that cannot list its layers merely skips this pass; any other failure comes out at
    // the TRY below and ends Check.
    if (!listed && listed.error().Is(drivers::ErrDriverNotSupported)) return {};
    // Views into the records, valid because the stores stay locked and their records are not
    // replaced while this runs.
    std::set<std::string_view> accounted;
    for (const Layer* layer : layers_.primary().View()) accounted.insert(layer->ID);
    for (const Container* container : state_.containerStore->View()) accounted.insert(container->LayerID);
    int64_t position = 0;
    for (const std::string& id : TRY(std::move(listed))) {
      // Positions start at 1 and follow the driver's order, including layers that have no record.
      report_.layerOrder[id] = ++position;
      if (!accounted.contains(id)) add(report_.Layers, id, {fault("layer " + id, ErrDriverLayerUnaccounted)});
    }
    return {};
  }

  // The three references must outlive the inspection, which Check ensures by using it as a
  // temporary inside one statement.
  StoreState& state_;
  const LayerStores& layers_;
  const CheckOptions& options_;
  // A member, so the locks collected by the passes are held until the inspection is destroyed,
  // after the report has been moved out.
  Locks locks_;
  CheckReport report_;
  std::map<std::string, std::vector<check::Entry>> entries_;  // of the layers whose streams are sound
  std::set<std::string> images_, used_;                       // the images so far, and the layers in use
};

}  // namespace

// An ID whose parent is unknown still enters the chain and ends it, which is how checkImages gets
// to see an absent layer. With a on b and b on a, the chain from a is {a, b}; an empty top gives
// an empty chain.
std::vector<std::string> layerChain(const CheckReport& report, const std::string& top) {
  std::vector<std::string> chain;
  std::set<std::string> seen;
  for (std::string id = top; !id.empty() && seen.insert(id).second;) {
    chain.push_back(id);
    const auto known = report.layerParentsByLayerID.find(id);
    id = known == report.layerParentsByLayerID.end() ? "" : known->second;
  }
  return chain;
}

Result<CheckReport> Store::Check(const CheckOptions& options) {
  // Declared first and so released last, after the layer stores and the inspection's locks are
  // gone.
  const lockfile::Held graph_lock = TRY(state_->startUsingGraphDriver());
  const LayerStores layers = TRY(state_->allLayerStores(graph_lock));
  return Inspection(*state_, layers, options).Run();
}

}  // namespace storage
