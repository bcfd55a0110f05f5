/*
 * Chooses the parser by the normalized MIME type alone, without looking into the document; parse
 * errors are passed on, and the caller owns the resulting list.
 */
#include "image/manifest/list.h"

#include "image/manifest/oci_index.h"
#include "image/manifest/schema2_list.h"

namespace manifest {

Result<std::unique_ptr<List>> ListFromBlob(std::string_view manifest, std::string_view type) {
  const std::string normalized = NormalizedMIMEType(type);
  if (normalized == kOciIndexType) return std::make_unique<OCI1Index>(TRY(OCI1IndexFromManifest(manifest)));
  if (normalized == kSchema2ListType)
    return std::make_unique<Schema2List>(TRY(Schema2ListFromManifest(manifest)));
  return Errorf("Treating single images as manifest lists is not implemented");
}

}  // namespace manifest
