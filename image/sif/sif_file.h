// Reads SIF files (Singularity Image Format): a header, a table of descriptors, and the data objects that
// they describe. All numbers are little-endian. Counts, offsets and sizes come from the file and are checked
// against it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/file.h"
#include "base/time.h"

namespace sif {

inline constexpr int32_t kDefinitionFile = 0x4001;
inline constexpr int32_t kPartition = 0x4004;
inline constexpr int32_t kPrimarySystemPartition = 2;

struct DataObject {
  int32_t type = 0;
  int32_t partition_type = 0;    // of partitions
  int64_t offset = 0, size = 0;  // within the file
};

class SifFile {
 public:
  static Result<SifFile> Open(const std::string& path);

  int64_t Modified() const { return modified_; }  // seconds since 1970
  std::string Id() const;                         // as a UUID
  std::string Architecture() const;               // "amd64"; "unknown" for a code that is not known

  // The one object of that type, or of that partition type: an error when there are none or several.
  Result<DataObject> Get(int32_t type, int32_t partition_type = 0) const;
  // Exactly the bytes of an object.
  std::unique_ptr<Reader> Read(const DataObject& object) const;

 private:
  SifFile() = default;
  std::shared_ptr<FileReader> file_;
  std::string architecture_, id_;
  int64_t modified_ = 0;
  std::vector<DataObject> objects_;
};

}  // namespace sif
