// Manifest lists: one image for several platforms, and in the OCI form also in several compressions. The two
// formats (schema2_list.h, oci_index.h) stand behind one interface; the copy engine edits a list after it has
// copied the images in it.
//
// A List is a value of its owner: edits must not run beside other calls.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "base/error.h"
#include "image/manifest/oci_types.h"
#include "image/types/types.h"

namespace manifest {

// One image of a list.
struct ListUpdate {
  digest::Digest Digest;  // of its manifest
  int64_t Size = 0;
  std::string MediaType;
  struct {
    std::optional<manifest::Platform> Platform;
    std::map<std::string, std::string> Annotations;
    std::vector<std::string> CompressionAlgorithmNames;
    std::string ArtifactType;
  } ReadOnly;  // told by Instance, ignored by UpdateInstances
};

enum class ListOp { kInvalid = 0, kAddInstance = 1, kUpdateInstance = 2 };

struct ListEdit {
  ListOp ListOperation = ListOp::kInvalid;

  digest::Digest UpdateOldDigest;  // names the instance, as the list was before the first of the edits
  digest::Digest UpdateDigest;
  int64_t UpdateSize = 0;
  std::string UpdateMediaType;
  bool UpdateAffectAnnotations = false;  // replace the annotations instead of adding to them
  std::optional<std::map<std::string, std::string>> UpdateAnnotations;  // absent: left alone
  std::vector<const compression::Algorithm*> UpdateCompressionAlgorithms;

  digest::Digest AddDigest;
  int64_t AddSize = 0;
  std::string AddMediaType;
  std::string AddArtifactType;
  std::optional<Platform> AddPlatform;
  std::map<std::string, std::string> AddAnnotations;
  std::vector<const compression::Algorithm*> AddCompressionAlgorithms;
};

class List {
 public:
  virtual ~List() = default;
  virtual std::string MIMEType() const = 0;
  virtual std::vector<digest::Digest> Instances() const = 0;  // in the order of the list
  virtual Result<ListUpdate> Instance(const digest::Digest& digest) const = 0;

  // Update number i changes digest, size and type of instance number i.
  virtual Status UpdateInstances(const std::vector<ListUpdate>& updates) = 0;
  // One after the other; stops at the first that fails, and then adds none.
  virtual Status EditInstances(const std::vector<ListEdit>& edits) = 0;

  // The instance for the platform that `sys` asks for. Where a list has several compressions for it, gzip is
  // taken if `prefer_gzip` is yes, else zstd.
  virtual Result<digest::Digest> ChooseInstanceByCompression(const SystemContext& sys,
                                                             OptionalBool prefer_gzip) const = 0;
  Result<digest::Digest> ChooseInstance(const SystemContext& sys) const {
    return ChooseInstanceByCompression(sys, OptionalBool::kNo);
  }

  virtual std::unique_ptr<List> Clone() const = 0;
  // A copy in the list format of that type.
  virtual Result<std::unique_ptr<List>> ConvertToMIMEType(std::string_view type) const = 0;
  virtual std::string Serialize() const = 0;
};

// Parses a list under the type that a server gave it.
Result<std::unique_ptr<List>> ListFromBlob(std::string_view manifest, std::string_view type);

}  // namespace manifest
