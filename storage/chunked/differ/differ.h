// Partial retrieval: builds a layer from the files and chunks that this machine has already, and fetches only
// the rest of its blob. The storage transport makes a differ for one blob and hands it to the store, whose
// driver lets it fill a staging directory.
//
// The table of contents (TOC) is a stranger's, and the layer is reused under its digest by later images. So
// one rule holds throughout: the tree depends on the TOC alone, and equals what full extraction gives. Where
// that cannot be promised the differ fails, which costs little: the caller then pulls the whole blob.
//
// The digest of a layer's TOC is format::GetTOCDigest of its annotations.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/context.h"
#include "base/digest.h"
#include "base/ranges.h"
#include "storage/chunked/cache/cache.h"
#include "storage/chunked/toc/toc.h"
#include "storage/drivers/driver.h"

namespace storage {
class Store;
}

namespace storage::chunked::differ {

// The differ for a zstd:chunked or eStargz blob, whose TOC it fetches and checks; for any other blob, if the
// pull option "convert_images" asks for it, one that converts it. Takes the store's locks: hold none.
//
// The differ keeps the context and borrows `source` and `allowance`, which must outlive it. A
// BadPartialRequestError of the source makes it ask for fewer ranges. The size is -1 where it is not known.
Result<std::unique_ptr<drivers::Differ>> GetDiffer(const Context& ctx, Store& store,
                                                   const digest::Digest& blob_digest, int64_t blob_size,
                                                   const std::map<std::string, std::string>& annotations,
                                                   RangeReader& source, toc::Allowance& allowance);

// The same, given only what it needs of a store. `layers` is not used after the call.
Result<std::unique_ptr<drivers::Differ>> NewDiffer(const Context& ctx, cache::LayerStore& layers,
                                                   const std::map<std::string, std::string>& pull_options,
                                                   const digest::Digest& blob_digest, int64_t blob_size,
                                                   const std::map<std::string, std::string>& annotations,
                                                   RangeReader& source, toc::Allowance& allowance);

}  // namespace storage::chunked::differ
