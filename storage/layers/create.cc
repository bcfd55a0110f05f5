// A new layer is recorded as incomplete, made by the driver, filled, and recorded as complete. A failure on
// the way deletes it; so does the next start, when the process was killed.
#include "base/limits.h"
#include "base/log.h"
#include "storage/layers/layers.h"

namespace storage::layers {

namespace {

// What a copy has of its template.
void copyContentFields(const Layer& from, Layer& to) {
  // Big data names, flags and ID maps are not among these fields. The new layer keeps its own, so
  // its maps can differ from the template's, and shiftOwners then brings the files in line.
  to.Metadata = from.Metadata;
  to.CompressedDigest = from.CompressedDigest;
  to.CompressedSize = from.CompressedSize;
  to.UncompressedDigest = from.UncompressedDigest;
  to.UncompressedSize = from.UncompressedSize;
  to.TOCDigest = from.TOCDigest;
  to.CompressionType = from.CompressionType;
  to.UIDs = from.UIDs;
  to.GIDs = from.GIDs;
}

Layer newRecord(const std::string& id, const CreateRequest& request) {
  Layer layer;
  layer.ID = id;
  layer.Names = records::dedupeStrings(request.Names);
  // Without a parent the field stays empty, which findParentAndLayer takes as a layer that stands
  // on nothing.
  if (request.Parent) layer.Parent = request.Parent->ID;
  layer.MountLabel = request.MountLabel;
  layer.Created = Time::Now().Utc();
  layer.UIDMap = request.Options.UIDMap;
  layer.GIDMap = request.Options.GIDMap;
  layer.volatileStore = request.Options.Volatile;
  layer.Flags = request.Options.Flags;
  // The mark is set after the flags of the request are copied in, since the assignment would
  // otherwise overwrite it.
  layer.Flags[kIncompleteFlag] = true;
  return layer;
}

}  // namespace

// The steps from the first save to the last.
class LayerStore::Creation {
 public:
  // The store, the request and the layer are held by reference and the template by pointer, so all
  // of them must outlive this object. The layer has to be the record that the store holds, because
  // Run saves and changes it in place.
  Creation(LayerStore& store, const CreateRequest& request, Layer& layer, const Layer* template_layer)
      : store_(store), request_(request), layer_(layer), template_(template_layer) {}

  // The size of the applied stream, or -1.
  Result<int64_t> Run() {
    step_ = "saving incomplete layer metadata";
    // The marked record reaches the disk before the driver makes anything. If the process is
    // killed from here on, finishLoad finds the mark and removes whatever was made.
    TRY(store_.saveFor(layer_));
    for (const LayerBigDataOption& item : request_.Options.BigData) {
      step_ = "saving big data item " + Quote(item.Key);
      // While the mark is set, setBigData adds the name to the record in memory without saving it.
      // The last save below writes the names of all items at once.
      TRY(store_.setBigData(layer_, item.Key, *item.Data));
    }
    TRY(createTree());
    TRY(shiftOwners());
    TRY(copyTarSplit());
    const int64_t size = TRY(fill());
    step_ = "saving finished layer metadata";
    // The mark goes from memory first and from the disk with the save. If that save fails, the
    // record in memory looks complete, which is why abandon checks for the mark and puts it back.
    layer_.Flags.erase(kIncompleteFlag);
    TRY(store_.saveFor(layer_));
    return size;
  }

  const std::string& Step() const { return step_; }  // the one that failed

 private:
  Status createTree() {
    drivers::Driver& driver = *store_.driver_;
    const drivers::CreateOpts options{layer_.MountLabel, request_.StorageOpt, MappingsOf(layer_)};
    const std::string id = Quote(layer_.ID);
    if (template_) {
      const std::string name = Quote(request_.Options.TemplateLayer);
      // A missing parent is passed as an empty ID with default mappings.
      const auto parent_mappings = request_.Parent ? MappingsOf(*request_.Parent) : idtools::IDMappings();
      step_ = "creating a layer from template layer " + name;
      TRY(driver.CreateFromTemplate(layer_.ID, template_->ID, MappingsOf(*template_), layer_.Parent,
                                    parent_mappings, options, request_.Writeable),
          "creating copy of template layer {} with ID {}", name, id);
    } else if (request_.Writeable) {
      step_ = "creating a read-write layer";
      TRY(driver.CreateReadWrite(layer_.ID, layer_.Parent, options), "creating read-write layer with ID {}",
          id);
    } else {
      step_ = "creating a read-only layer";
      TRY(driver.Create(layer_.ID, layer_.Parent, options), "creating read-only layer with ID {}", id);
    }
    return {};
  }

  // The tree begins with the owners of the layer that it was made from.
  Status shiftOwners() {
    // A template wins over the parent here, as it does in createTree: the files then came from the
    // template and carry its owners.
    const Layer* origin = template_ ? template_ : request_.Parent;
    // Nothing is shifted when the layer was made from nothing or when both maps agree. A
    // difference in the GID map alone is enough to go on.
    if (!origin || (origin->UIDMap == layer_.UIDMap && origin->GIDMap == layer_.GIDMap)) return {};
    step_ = "in UpdateLayerIDMap";
    return store_.driver_->UpdateLayerIDMap(layer_.ID, MappingsOf(*origin), MappingsOf(layer_),
                                            layer_.MountLabel);
  }

  Status copyTarSplit() {
    if (!template_) return {};
    step_ = "creating a tar-split copy from template";
    const auto original = OpenFile(store_.tspath(template_->ID));
    // A template without a tar-split file is no failure. The copy then has none either, and
    // plainDiff lets the driver pack its tree.
    if (!original) return IsNotExist(original.error()) ? Status() : original.error();
    const auto copy = TRY(store_.newTarSplit(layer_.ID));
    const int64_t size = TRY(Copy(*copy, **original));
    // An original of zero bytes ends in success without a commit.
    return size > 0 ? copy->Commit() : Status();
  }

  // A diff wins over a staged directory when the request has both. The result is -1 when no stream
  // was applied here, which covers the staged case as well as a layer that is left as the driver
  // made it.
  Result<int64_t> fill() {
    if (request_.Diff) {
      step_ = "applying layer diff";
      return store_.applyDiffWithOptions(layer_, request_.Options, *request_.Diff);
    }
    if (const stagedLayerOptions* staged = request_.Staged) {
      step_ = "applying staged directory diff";
      TRY(store_.applyDiffFromStagingDirectory(layer_.ID, staged->DiffOutput, staged->DiffOptions));
    }
    return -1;
  }

  LayerStore& store_;
  const CreateRequest& request_;
  Layer& layer_;
  const Layer* const template_;
  std::string step_;
};

Status LayerStore::checkUnused(const std::string& id, const records::NameList& names) const {
  // The error for a used ID carries the existing layer, so that the caller can get at it. The
  // error for a used name does not. The ID is checked first, so it decides when both are taken.
  if (const Layer* existing = byid(id)) return WithValue(*existing, ErrIDInUse);
  for (const std::string& name : names) {
    if (byname(name)) return ErrNameInUse;
  }
  return {};
}

// Deletes a layer whose creation failed.
Status LayerStore::abandon(Layer& layer) {
  markStale();
  // The mark is missing when creation failed at its last save, or when the record came from
  // PutAdditionalLayer. Setting it in memory matters even if the save fails: deleteInternal then
  // skips its own save of the mark, whose failure would end the deletion before any file is
  // removed.
  if (!IsIncomplete(layer)) {
    layer.Flags[kIncompleteFlag] = true;
    (void)saveFor(layer);  // a full disk has no room for this before the layer is gone
  }
  return Delete(layer.ID);
}

Result<Created> LayerStore::create(const CreateRequest& request) {
  TRY(requireWritable("create new {}s"));
  TRY(MkdirAll(rundir_, 0700));
  TRY(MkdirAll(layout_.dir, 0700));
  const std::string id = TRY(newID(request.ID));
  // The checks and the template lookup come before the record is added, so a failure up to there
  // leaves no layer to abandon.
  TRY(checkUnused(id, request.Names));
  const std::string& template_name = request.Options.TemplateLayer;
  // An empty name means that there is no template. A name that is given but not known fails the
  // whole call.
  const Layer* template_layer = template_name.empty() ? nullptr : TRY(find(template_name));

  Layer record = newRecord(id, request);
  if (template_layer) copyContentFields(*template_layer, record);
  Layer& layer = add(std::move(record));

  Creation creation(*this, request, layer, template_layer);
  const auto size = creation.Run();
  // This tests whether Run succeeded, not the number in it, so a size of -1 or 0 is a success too.
  if (size) return Created{layer, *size};
  if (const Status deleted = abandon(layer); !deleted) {
    LogError("While recovering from a failure ({}), error deleting layer {}: {}", creation.Step(), Quote(id),
             deleted.error());
  }
  // The caller gets the error that stopped the creation. One from the clean-up is only logged,
  // together with the step that had failed.
  return size.error();
}

Result<Layer> LayerStore::PutAdditionalLayer(const std::string& id, const Layer* parent,
                                             const records::NameList& names,
                                             drivers::AdditionalLayer& additional) {
  TRY(requireWritable("create new {}s"));
  TRY(checkNewID(id));
  TRY(checkUnused(id, names));
  Layer record = TRY(ReadLayerInfo(additional));
  // The info supplies the digests, sizes and other content fields. The ID, names, parent and time
  // are overwritten, as they belong to this store.
  record.ID = id;
  record.Names = records::dedupeStrings(names);
  record.Parent = parent ? parent->ID : "";
  record.Created = Time::Now().Utc();
  // This runs before the record is added. If it fails, the store has no record to take back.
  TRY(additional.CreateAs(id, record.Parent));

  Layer& layer = add(std::move(record));
  const Status saved = saveFor(layer);
  if (saved) return layer;
  if (const Status deleted = abandon(layer); !deleted) {
    LogError("While recovering from a failure to save layers, error deleting layer {}: {}", Quote(id),
             deleted.error());
  }
  return saved.error();
}

Result<Layer> ReadLayerInfo(drivers::AdditionalLayer& additional) {
  const auto info = TRY(additional.Info());
  return json::DecodeFirst<Layer>(TRY(ReadAtMost(*info, limits::kStoreFile)));
}

}  // namespace storage::layers
