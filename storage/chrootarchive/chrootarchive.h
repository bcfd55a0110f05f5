// Extracting layers inside a changed root. A copy of this program is started, makes the destination its root
// directory, and extracts there: whatever the archive holds, there is nothing outside that it could reach.
// The copy gets the stream on its standard input and the options as JSON. It ends with the context.
#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "base/io.h"
#include "storage/archive/archive.h"

namespace storage::chrootarchive {

// Adds "storage-applyLayer", "storage-untar" and "storage-tar" to the re-execution table. Called by main.
void RegisterEntries();

// The options that stand for none: devices are left out when the process is rootless.
archive::TarOptions DefaultOptions();

// Extracts an uncompressed tar stream into a directory, which is created if it is missing. After a failure
// the stream has been read to its end.
Status UntarUncompressed(const Context& ctx, Reader& stream, const std::string& destination,
                         const archive::TarOptions& options = DefaultOptions());
// The same with the root at a directory above the destination, and of any stream if `decompress`.
Status untarHandler(const Context& ctx, Reader& stream, const std::string& destination,
                    const archive::TarOptions& options, bool decompress, const std::string& root);

// Applies an uncompressed layer to a directory with its parents' content, and returns the layer's size.
Result<int64_t> ApplyUncompressedLayer(const Context& ctx, const std::string& destination, Reader& layer,
                                       const archive::TarOptions& options = DefaultOptions());

// For a helper that is about to make a layer its root: has the libraries read now what they would otherwise
// read from the layer, where it may be anything.
void LoadEverything();

}  // namespace storage::chrootarchive
