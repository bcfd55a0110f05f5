// OCI image indexes. An instance whose layers are compressed with zstd carries an annotation that says so,
// and stands behind all others: old tools take the first one that fits.
#pragma once

#include "image/manifest/list.h"
#include "image/manifest/oci_types.h"

namespace manifest {

struct Schema2List;

inline constexpr char kZstdAnnotation[] = "io.vantor.compression.zstd";  // "true" on a zstd instance

struct OCI1Index : ImageIndex, List {
  std::string MIMEType() const override;  // always the index type
  std::vector<digest::Digest> Instances() const override;
  Result<ListUpdate> Instance(const digest::Digest& digest) const override;
  Status UpdateInstances(const std::vector<ListUpdate>& updates) override;
  Status EditInstances(const std::vector<ListEdit>& edits) override;
  Result<digest::Digest> ChooseInstanceByCompression(const SystemContext& sys,
                                                     OptionalBool prefer_gzip) const override;
  std::unique_ptr<List> Clone() const override;
  Result<std::unique_ptr<List>> ConvertToMIMEType(std::string_view type) const override;
  std::string Serialize() const override;
  Schema2List ToSchema2List() const;
};

Result<OCI1Index> OCI1IndexFromManifest(std::string_view manifest);
OCI1Index OCI1IndexFromComponents(std::vector<Descriptor> instances,
                                  std::map<std::string, std::string> annotations);

}  // namespace manifest
