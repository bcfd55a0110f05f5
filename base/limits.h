// Every byte from outside has a limit before it is stored. They stand here together, each with its reason.
#pragma once

#include <cstdint>

namespace limits {

// Manifests, configurations, signatures and lists of them: the largest that registries are known to accept.
inline constexpr int64_t kManifest = 4 << 20;
// The layers or instances of a manifest: more than fit into it with their digests. One without a digest takes
// three bytes there, and some hundred in memory.
inline constexpr int64_t kDescriptors = 50'000;
// An answer of a token server: a token is a few KiB, with every claim of a large company perhaps a few
// hundred.
inline constexpr int64_t kAuthToken = 1 << 20;
// Errors that servers explain in a body: more than this is a file that was not meant to be read by people.
inline constexpr int64_t kErrorBody = 1 << 20;
// The header of an HTTP answer, trailers included: a few KiB in practice.
inline constexpr int64_t kHttpHeader = 1 << 20;
// All signatures of an image together: a hostile manifest can name thousands of large ones.
inline constexpr int64_t kSignatures = 64 << 20;
// The tags of a repository, over all pages. Some registries send hundreds of thousands at once.
inline constexpr int64_t kTagList = 64 << 20;
// What a page counts against that beside its text, so that empty ones come to an end too.
inline constexpr int64_t kTagPage = 512;
// A configuration file that people write.
inline constexpr int64_t kConfigurationFile = 16 << 20;
// A file of certificates or keys: the roots of a whole system are a few hundred KiB.
inline constexpr int64_t kCertificates = 16 << 20;
// JSON nesting: far beyond any real document, far below what a thread's stack bears.
inline constexpr int kJsonDepth = 1000;
// The addresses that are tried for a layer which lives elsewhere: real ones name one or two.
inline constexpr int kLayerURLs = 32;
// "manifest.json" of a Docker archive: a few hundred bytes for an image.
inline constexpr int64_t kDockerArchiveManifest = 1 << 20;
// What is kept of a Docker archive's members to find them: room for some 200,000, twice as many as belong to
// the longest "manifest.json".
inline constexpr int64_t kDockerArchiveMembers = 64 << 20;
// "index.json" of an OCI layout, which may hold a whole mirror: some hundred thousand images.
inline constexpr int64_t kOCILayoutIndex = 64 << 20;
inline constexpr int64_t kOCILayoutEntries = 500'000;
// Its strings and numbers: an entry with a name and a platform has six or seven. An empty string takes three
// bytes there and thirty in memory, an annotation a hundred.
inline constexpr int64_t kOCILayoutValues = 8 * kOCILayoutEntries;
// An extension header of a tar member (long names, attributes).
inline constexpr int64_t kTarExtension = 1 << 20;
// Levels of directories in a layer: as many as the longest path can name. Only links lead deeper, and every
// walk of a tree pays for a level with a descriptor and a piece of its stack.
inline constexpr int kTreeDepth = 2048;
// The names of an archive's directories, which get their times when all is unpacked: those of a million are
// some 100 MB.
inline constexpr int64_t kDirectoryNames = 256 << 20;
// The headers of the files that a layer of aufs has kept for its hard links: room for a quarter of a million.
inline constexpr int64_t kLinkTargets = 128 << 20;
// Configuration and key files that the user names: a keyring with all developers of a distribution is some 30
// MiB.
inline constexpr int64_t kConfiguration = 128 << 20;
// The paths of all directories that a table of contents implies without listing them, together: one name of a
// million "a/" would imply a terabyte.
inline constexpr int64_t kImpliedDirectories = 64 << 20;
// The passphrase packets that are tried in an OpenPGP message, which has one in practice. The sender says
// what a try costs: up to a tenth of a second.
inline constexpr int kPassphraseTries = 4;
// The recipients of a JWE: each costs an operation with every private key.
inline constexpr int64_t kJweRecipients = 1000;
// A YAML document with its aliases and merge keys written out, in bytes of memory: ten lines can name a
// billion values. And its nesting, which is endless where an alias stands inside its own anchor.
inline constexpr int64_t kYamlExpansion = 128 << 20;
inline constexpr int kYamlDepth = 100;
// Memory for reading xz: "xz -9" asks for 65 MiB; a header may ask for 4 GiB.
inline constexpr uint64_t kXzMemory = 256 << 20;
// A record file of the local store, or an item of big data that is read whole: 10,000 layers take 5 MiB.
inline constexpr int64_t kStoreFile = 256 << 20;
// The table of contents of a chunked layer, compressed or not, and its compressed tar-split: a layer of
// 50,000 members has 17 MB of text. Beyond this limit and the next four a layer is pulled whole.
inline constexpr int64_t kToc = 50 << 20;
// What the layers of an image keep of these tables together until it is committed: those of 600,000 members.
inline constexpr int64_t kTocs = 256 << 20;
// Their entries and attributes, again of all layers: three bytes of text can make a record of 400.
inline constexpr int64_t kTocEntries = 1'000'000;
// The text of an entry: a tar extension in base64, and room to spare.
inline constexpr int64_t kTocEntryText = 2 * kTarExtension;
// The plain tar-split, about 1 KiB a member. It only passes by, so this bounds the time.
inline constexpr int64_t kPlainTarSplit = 1 << 30;
// The distinct users of a layer, and likewise its groups, which its record lists for good; and those of all
// layers of an image together. Real layers have a few dozen.
inline constexpr int64_t kLayerOwners = 65'536;
inline constexpr int64_t kImageOwners = 4 * kLayerOwners;
// The bytes of the tags in a layer's lookup file, and the words of its filter: fixed by the format.
inline constexpr uint64_t kLookupTable = 100'000'000;

}  // namespace limits
