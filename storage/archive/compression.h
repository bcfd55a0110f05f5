// The compression of layer streams: recognised by their first bytes, undone and done.
#pragma once

#include <memory>
#include <string_view>

#include "base/codec.h"
#include "base/error.h"
#include "base/io.h"

namespace storage::archive {

// Its numbers stand in the store's records.
using Compression = codec::Format;
// By the first bytes of a stream, of which there may be any number.
Compression DetectCompression(std::string_view start);

// "tar.gz" and so on; "" for an unknown value.
std::string_view Extension(Compression compression);

// The plain bytes of a stream of any of these formats, or of none, to the true end of the stream. gzip and
// zstd are left to pigz and zstd where these are installed. The stream is borrowed; nobody reads it once the
// result is destroyed. Its reads end with the context.
Result<std::unique_ptr<Reader>> DecompressStream(const Context& ctx, Reader& stream);
// The same for a stream that will be taken for a twin of its plain bytes. pigz is not asked: it passes over
// junk behind the data, which other decoders refuse.
Result<std::unique_ptr<Reader>> DecompressTwin(const Context& ctx, Reader& stream);

// Writes to a borrowed writer, which is not closed: none, gzip and zstd, else
// "unsupported compression format" and its name.
Result<std::unique_ptr<Writer>> CompressStream(Writer& to, Compression compression);

}  // namespace storage::archive
