// A layer's table of contents as the text from which "mkplyfs" builds an image: a line for each file,
//
//   path size mode links uid gid rdev mtime payload content digest [attribute=value ...]
//   /etc/passwd 922 100644 1 0 0 0 1700000000.0 6b/86b273ff... - -
//
// every directory before what lies in it. The payload of a regular file names its content in a flat layer.
// Names that begin with ".wh." are passed on as they are; the builder makes whiteouts of them.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "base/io.h"
#include "storage/chunked/format/format.h"

namespace storage::chunked::dump {

// Payload -> the fs-verity digest of that file, in hexadecimal.
using VerityDigests = std::map<std::string, std::string>;

// The text, made while it is read; both arguments must outlive the stream. It fails at an entry of an unknown
// type, an attribute that is not base64, and a path that comes again with other data.
std::unique_ptr<Reader> GenerateDump(const format::TOC& toc, const VerityDigests& verity);

}  // namespace storage::chunked::dump
