/*
 * Tests the lookup file's bytes and the cache that Load makes of them. One small TOC supplies the
 * table, which is compared with a fixed digest, damaged at each byte, and stored in several states
 * in a test store. For each state the last test checks the log, the answers and the file that is
 * left in the store.
 */
#include "storage/chunked/cache/cache.h"

#include "base/log.h"
#include "base/text.h"
#include "storage/chunked/cache/lookup.h"
#include "storage/chunked/differ/blob_testing.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked::cache {
namespace {

const std::string kFile = digest::FromBytes("file").String(), kChunk = digest::FromBytes("chunk").String();
// Has to stay below the two digests, since variables of one file are initialized from top to
// bottom. Both chunks have the same digest, and the searches below expect the one at offset 200.
const std::string kToc = json::Encode(format::TOC{
    .Entries = Entries{
        {.Type = "reg",
         .Name = "a",
         .Mode = 0644,
         .Size = 300,
         .UID = 1,
         .Xattrs = {{"b", "Mg=="}, {"a", "MQ=="}},
         .Digest = kFile},
        {.Type = "chunk", .Name = "a", .ChunkSize = 100, .ChunkOffset = 200, .ChunkDigest = kChunk},
        {.Type = "chunk", .Name = "a", .ChunkSize = 100, .ChunkOffset = 300, .ChunkDigest = kChunk}}});

// Other programs read these files: the digest is of one that a separate script made of the same table.
TEST(LookupFile, HasTheStoredForm) {
  EXPECT_EQ(digest::FromBytes(buildCacheFile(kToc, 0).value()).Encoded(),
            "54b64e4bf6cda0fa41d94c493990ebcf9e11cb06a597c9211db31a1a06c76fe6");
}

TEST(LookupFile, SurvivesAnyDamage) {
  const std::string file = buildCacheFile(kToc, 0).value(), chunk = makeBinaryDigest(kChunk).value();
  int corrupted = 0;
  // Damage may make the file unreadable, lose the digest or give an error, but a name that is
  // found must end within the bytes. `damaged` has to outlive the search, as the name points into
  // it.
  const auto search = [&](const std::string& damaged) {
    const auto read = readCacheFileFromMemory(damaged);
    if (!read || !*read) return;
    const auto found = (*read)->Find(chunk);
    if (!found) ++corrupted;
    if (found && *found) {
      EXPECT_LE((*found)->name.end(), damaged.data() + damaged.size());
    }
  };
  // Tries every shorter length, and each byte set to 0 and to 255.
  for (size_t i = 0; i < file.size(); ++i) {
    search(file.substr(0, i));
    for (const char byte : {'\0', '\xff'}) search(std::string(file).replace(i, 1, 1, byte));
  }
  EXPECT_GT(corrupted, 16);  // every byte of the tag's two numbers, and the name
}

TEST(LayersCache, BuildsWhatItCannotRead) {
  const std::string good = buildCacheFile(kToc, 0).value();
  // A TOC with only a directory gives a table without tags. Its length also tells where the tags
  // begin in `good`, which two of the cases below use.
  const std::string folders = json::Encode(format::TOC{.Entries = Entries{{.Type = "dir", .Name = "a"}}});
  const std::string no_tags = buildCacheFile(folders, 0).value();
  const struct {
    const char* name;
    std::optional<std::string> stored;
    // Whether Load must log something. Another version or a table without tags is rebuilt
    // silently, while an empty or damaged file is reported.
    bool reported = false;
    bool read_only = false;
  } cases[] = {
      {"none", std::nullopt},
      {"good", good},
      {"empty", "", true},
      {"version 2", "\2" + good.substr(1)},
      {"65 hashes", std::string(good).replace(32, 1, "\x41"), true},
      {"cut off before its tags", good.substr(0, no_tags.size()), true},
      {"says that it has no tags", no_tags + good.substr(no_tags.size())},
      {"read-only", std::nullopt, false, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    TestStore store;
    // `layer` must stay last, since `back()` below is meant to be it. The other three must add
    // neither an answer nor a log line, not even `unparsable` with its broken JSON.
    for (const char* id : {"plain", "unparsable", "folders", "layer"}) store.layers.emplace_back().ID = id;
    store.layers.back().ReadOnly = c.read_only;
    store.scratch.Write(std::string("unparsable.") + toc::kManifestKey, "{");
    store.scratch.Write(std::string("folders.") + toc::kManifestKey, folders);
    store.scratch.Write(std::string("folders.") + kCacheKey, no_tags);
    // With a good stored file the TOC is useless text, so right answers can only come from the
    // stored table.
    store.scratch.Write(std::string("layer.") + toc::kManifestKey, c.stored == good ? "not needed" : kToc);
    const std::string key = std::string("layer.") + kCacheKey;
    if (c.stored) store.scratch.Write(key, *c.stored);

    std::string log;
    logging::Capture(&log);
    const auto cache = layersCache::Load(store).value();
    // Capturing ends before the checks, as `log` is gone after this round.
    logging::Capture(nullptr);
    EXPECT_EQ(!log.empty(), c.reported) << log;
    const std::optional<originFile> chunk = cache->findDigestInternal(kChunk).value();
    ASSERT_EQ(chunk.has_value(), !c.read_only);
    if (c.read_only) continue;
    // One path call covers all three parts: the root is the scratch directory's `layer`, the path
    // `a` and the offset 200.
    EXPECT_EQ(fmt::format("{} {} {}", chunk->Root, chunk->Path, chunk->Offset),
              store.scratch.Path("layer a 200"));
    // Whatever was stored before, the store now holds the good table, rebuilt where necessary.
    EXPECT_TRUE(store.scratch.Read(key) == good);
    EXPECT_TRUE(cache->findFileInOtherLayers({.Digest = kFile}, false).value());
    // The entry has the right digest but not the owner, mode and attributes in the TOC, so its
    // fingerprint differs.
    EXPECT_FALSE(cache->findFileInOtherLayers({.Digest = kFile}, true).value());
    EXPECT_FALSE(cache->findFileInOtherLayers({.Digest = kChunk}, false).value());
    // Without `value()` this checks for an error, not for an empty answer: the digest is
    // malformed.
    EXPECT_FALSE(cache->findDigestInternal("sha256:x"));
  }
}

}  // namespace
}  // namespace storage::chunked::cache
