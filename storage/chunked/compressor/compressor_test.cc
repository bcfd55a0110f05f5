/*
 * Checks the writer from outside: Archive makes a tar stream, Compress sends it through
 * ZstdCompressor, and the tests take the blob apart again through the positions in its
 * annotations. Chunk borders are compared with those of ChunksOf, a slow second implementation, so
 * the 16 split bits and the 1024 zeros of a hole stand here as well as in the writer and must
 * agree with it. Other tests cover the exact text of the table, the limit on its size, failures
 * that must persist and two functions of the format.
 */
#include "storage/chunked/compressor/compressor.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <random>

#include "base/codec.h"
#include "base/text.h"
#include "storage/chunked/compressor/rollsum.h"
#include "storage/chunked/format/format.h"
#include "storage/tarsplit/tarsplit.h"
#include "tests/support/scratch.h"

namespace storage::chunked::compressor {
namespace {

using format::FileMetadata;
using format::TOC;

struct Blob {
  std::string bytes;
  std::map<std::string, std::string> annotations;
};

// `step` is the size of the pieces handed to Write; the default passes these archives whole. An
// empty archive means no Write at all, just Close.
Result<Blob> Compress(std::string_view archive, std::optional<int> level, size_t step = 1 << 30) {
  Blob blob;
  StringWriter out;
  auto writer = TRY(ZstdCompressor(out, blob.annotations, level));
  for (size_t i = 0; i < archive.size(); i += step) TRY(writer->Write(archive.substr(i, step)));
  TRY(writer->Close());
  blob.bytes = out.text;
  return blob;
}

std::string Unzstd(std::string_view compressed) {
  // Decodes all frames in a row and passes over skippable ones, so a whole blob gives back the tar
  // stream.
  auto plain =
      *codec::Decompress({}, codec::Format::kZstd, std::make_unique<StringReader>(std::string(compressed)));
  return *ReadAtMost(*plain, 1 << 30);
}

// The range that an annotation names by its first two numbers.
std::string_view Range(const Blob& blob, std::string_view key) {
  const auto numbers = Split(blob.annotations.at(std::string(key)), ":");
  return std::string_view(blob.bytes).substr(std::stoul(numbers[0]), std::stoul(numbers[1]));
}

TOC TocOf(const Blob& blob) { return *json::Decode<TOC>(Unzstd(Range(blob, format::kManifestPositionKey))); }

std::string Archive(const std::vector<std::pair<tar::Header, std::string>>& members) {
  StringWriter archive;
  tar::ArchiveWriter writer(archive);
  for (auto [header, content] : members) {
    header.Size = static_cast<int64_t>(content.size());
    EXPECT_TRUE(writer.WriteHeader(header));
    EXPECT_TRUE(writer.Write(content));
  }
  EXPECT_TRUE(writer.Close());
  return archive.text;
}

// Where chunks end, worked out byte by byte: behind a byte that the checksum chooses, and around holes.
std::vector<std::pair<size_t, bool>> ChunksOf(std::string_view content) {
  std::vector<std::pair<size_t, bool>> chunks;  // size and whether it is a hole
  RollSum sum;
  size_t size = 0;
  const auto end_chunk = [&](bool hole) {
    if (size > 0) chunks.emplace_back(std::exchange(size, 0), hole);
  };
  for (size_t i = 0; i < content.size();) {
    const size_t zeros = std::min(content.find_first_not_of('\0', i), content.size()) - i;
    if (zeros >= 1024) {
      end_chunk(false);
      // The writer starts a new RollSum for a hole instead; 1024 or more zeros bring the checksum
      // to the same state.
      for (size_t n = 0; n < zeros; ++n) sum.Roll('\0');
      size = zeros;
      end_chunk(true);
      i += zeros;
      continue;
    }
    // A shorter run of zeros is ordinary data. At another byte the run has length 0, and the
    // minimum of 1 keeps the loop moving.
    for (const size_t end = i + std::max<size_t>(zeros, 1); i < end; ++i) {
      sum.Roll(content[i]);
      ++size;
      if (sum.OnSplitWithBits(16)) end_chunk(false);
    }
  }
  end_chunk(false);
  return chunks;
}

std::string FewValues(size_t size, int seed) {
  std::mt19937 random(seed);
  std::string noise(size, '\0');
  // About one byte in 40 is zero, so short runs occur, but hardly ever one of 1024. The fixed seed
  // repeats the same bytes from run to run.
  for (char& c : noise) c = static_cast<char>(random() % 40);  // with zeros in it
  return noise;
}

TEST(ZstdChunked, EveryChunkIsAFrameOfItsOwn) {
  const auto zeros = [](size_t n) { return std::string(n, '\0'); };
  const std::string noise = FewValues(3 << 20, 1);
  // A content of first_cut bytes ends exactly where the checksum cuts and must give one chunk,
  // without an empty one behind it; one byte more makes a second chunk.
  const size_t first_cut = ChunksOf(noise)[0].first;
  // Lengths on both sides of the limit: 1023 zeros between x and y stay in one chunk, while 1024,
  // 13 and 1024 bytes become hole, data, hole. The x and y around the 2048 zeros keep the random
  // bytes from lengthening that hole.
  const std::vector<std::string> contents = {
      "",
      "small",
      zeros(5000),
      FewValues(100, 2) + "x" + zeros(2048) + "y" + FewValues(100, 3),
      "x" + zeros(1023) + "y",
      zeros(1024) + "behind a hole" + zeros(1024),
      zeros(1023),
      noise,
      noise.substr(0, first_cut),
      noise.substr(0, first_cut + 1),
      "moved" + noise,
      std::string(9 << 20, 'a'),  // the checksum never cuts it
      "x" + zeros(9 << 20) + "x",
  };
  // The directory takes index 0, so the number in a file's name is its index here; the reassembly
  // below looks contents up by it, d/7 at members[7].
  std::vector<std::pair<tar::Header, std::string>> members = {
      {{.Typeflag = tar::kDirectory, .Name = "d/"}, ""}};
  for (const std::string& content : contents) {
    members.push_back({{.Name = fmt::format("d/{}", members.size()), .Mode = 0644}, content});
  }
  const std::string archive = Archive(members) + "bytes behind the archive";

  const Blob blob = *Compress(archive, 1);
  // Pieces of 977 bytes fall across headers and runs of zeros, which tests what the writer carries
  // from one Write to the next.
  for (const size_t step : {977, 65536}) EXPECT_TRUE(Compress(archive, 1, step)->bytes == blob.bytes) << step;
  EXPECT_TRUE(Scratch().Run("zstd -dc", blob.bytes) == archive);

  const TOC toc = TocOf(blob);
  size_t at = 0;
  for (const auto& [header, content] : members) {
    const FileMetadata& main = toc.Entries->at(at);
    EXPECT_EQ(main.Name, header.Name);
    EXPECT_EQ(main.Digest, content.empty() ? "" : digest::FromBytes(content).String());
    EXPECT_EQ(main.Offset == 0, content.empty());
    const auto chunks = ChunksOf(content);
    int64_t position = 0;
    for (size_t i = 0; i < chunks.size(); ++i) {
      const FileMetadata& chunk = toc.Entries->at(at + i);
      const auto [size, hole] = chunks[i];
      const std::string data = content.substr(position, size);
      EXPECT_EQ(chunk.Type, i == 0 ? "reg" : "chunk");
      EXPECT_EQ(chunk.Name, header.Name);
      // A file of one chunk has no chunk fields, even where that chunk is a hole, as with the 5000
      // zeros.
      const bool several = chunks.size() > 1;
      EXPECT_EQ(chunk.ChunkOffset, position);
      EXPECT_EQ(chunk.ChunkSize, several ? static_cast<int64_t>(size) : 0) << header.Name;
      EXPECT_EQ(chunk.ChunkDigest, several ? digest::FromBytes(data).String() : "");
      EXPECT_EQ(chunk.ChunkType, several && hole ? "zeros" : "");
      // A chunk ends where the next entry of its file begins, the last one at EndOffset of the
      // file's first entry. Decompressing that range alone shows that the chunk needs no other.
      const int64_t end = i + 1 < chunks.size() ? toc.Entries->at(at + i + 1).Offset : main.EndOffset;
      EXPECT_TRUE(Unzstd(std::string_view(blob.bytes).substr(chunk.Offset, end - chunk.Offset)) == data)
          << header.Name << " " << i;
      position += static_cast<int64_t>(size);
    }
    at += std::max<size_t>(chunks.size(), 1);
  }
  EXPECT_EQ(at, toc.Entries->size());

  // The closing frames, found both ways.
  const std::string_view footer = std::string_view(blob.bytes).substr(blob.bytes.size() - 72);
  // The 72 bytes are 8 of skippable frame header, whose size field 0x40 says 64, then seven
  // numbers of 8 bytes and 8 closing characters.
  EXPECT_EQ(footer.substr(0, 8), std::string_view("\x50\x2a\x4d\x18\x40\0\0\0", 8));
  EXPECT_EQ(footer.substr(64), "GNUlInUx");
  std::vector<std::string> numbers;
  for (size_t i = 8; i < 64; i += 8) {
    uint64_t number = 0;
    for (size_t byte = 8; byte-- > 0;) number = number << 8 | static_cast<uint8_t>(footer[i + byte]);
    numbers.push_back(std::to_string(number));
  }
  EXPECT_EQ(Join(numbers, ":"), blob.annotations.at(std::string(format::kManifestPositionKey)) + ":" +
                                    blob.annotations.at(std::string(format::kTarSplitPositionKey)));
  EXPECT_EQ(*format::GetTOCDigest(blob.annotations),
            digest::FromBytes(Range(blob, format::kManifestPositionKey)));
  const std::string_view tar_split = Range(blob, format::kTarSplitPositionKey);
  EXPECT_EQ(toc.TarSplitDigest, digest::FromBytes(tar_split));
  // The last of the seven numbers is the uncompressed size of the tar-split record.
  EXPECT_EQ(std::to_string(Unzstd(tar_split).size()), numbers.back());
  auto assembled =
      tarsplit::Assemble(std::make_unique<StringReader>(Unzstd(tar_split)),
                         [&](const std::string& name) -> Result<std::unique_ptr<Reader>> {
                           return std::make_unique<StringReader>(members[std::stoul(name.substr(2))].second);
                         });
  EXPECT_TRUE(*ReadAtMost(*assembled, 1 << 30) == archive);
}

// Whoever has a hole in each KiB of a file, or a name of a megabyte, would else get a table without end.
TEST(ZstdChunked, StopsCuttingWhereTheTableIsTooLargeToBeRead) {
  std::string content;
  for (int i = 0; i < 40; ++i) content += "x" + std::string(1024, '\0');
  const std::vector<std::pair<tar::Header, std::string>> members = {
      {{.Name = std::string(1'000'000, 'n'), .Format = tar::Format::kPax}, content},
      {{.Name = "f"}, content}};
  const std::string archive = Archive(members);
  const Blob blob = *Compress(archive, 1);
  EXPECT_TRUE(Compress(archive, 1, 977)->bytes == blob.bytes);
  EXPECT_TRUE(Unzstd(blob.bytes) == archive);

  const TOC toc = TocOf(blob);
  // The name in the first and 53 further entries has more than 50 MiB.
  ASSERT_EQ(toc.Entries->size(), 56u);
  // The writer counts a further chunk as 150 plus its encoded name, here 1,000,152. After 52 of
  // them the sum is 52,007,904, still below 50 MiB (52,428,800); the 53rd brings it to 53,008,056,
  // and cutting stops. Data and holes alternate up to there.
  for (size_t i = 0; i < 54; ++i) EXPECT_EQ(toc.Entries->at(i).ChunkType, i % 2 == 0 ? "" : "zeros");
  // The entry at 54 takes all that was left of the first file, holes included, so it is not marked
  // as zeros. The sum runs across the whole archive, so `f` is not cut at all, and its single
  // chunk has no ChunkSize.
  const FileMetadata &rest = toc.Entries->at(54), &whole = toc.Entries->at(55);
  EXPECT_EQ(rest.ChunkOffset + rest.ChunkSize, std::ssize(content));
  EXPECT_EQ(rest.ChunkType, "");
  EXPECT_EQ(whole.Name + std::to_string(whole.ChunkSize), "f0");
  EXPECT_TRUE(Unzstd(std::string_view(blob.bytes).substr(whole.Offset, whole.EndOffset - whole.Offset)) ==
              content);
}

// The table's text is what its digest is taken over.
TEST(ZstdChunked, TableOfContents) {
  // Values that take a special form in the text: the angle brackets are escaped, 0777 becomes 511,
  // the attribute's value x becomes eA== in base64, and half a second stays as .5.
  tar::Header link{.Typeflag = tar::kSymlink, .Name = "l", .Linkname = "<d>", .Mode = 0777, .Uid = 7};
  link.PaxRecords["SCHILY.xattr.user.a"] = "x";
  link.ModTime = Time::FromUnix(1, 500000000);
  link.AccessTime = Time::FromUnix(2);
  link.Format = tar::Format::kPax;
  const Blob blob = *Compress(Archive({{{.Typeflag = tar::kDirectory, .Name = "d/"}, ""}, {link, ""}}), {});
  const std::string split = digest::FromBytes(Range(blob, format::kTarSplitPositionKey)).String();
  EXPECT_EQ(
      Unzstd(Range(blob, format::kManifestPositionKey)),
      R"({"version":1,"entries":[{"type":"dir","name":"d/","modtime":"1970-01-01T00:00:00Z"},)"
      R"({"type":"symlink","name":"l","linkName":"\u003cd\u003e","mode":511,"uid":7,)"
      R"("modtime":"1970-01-01T00:00:01.5Z","accesstime":"1970-01-01T00:00:02Z","xattrs":{"user.a":"eA=="}}],)"
      R"("tarSplitDigest":")" +
          split + "\"}");

  // No bytes at all, and the two zero blocks of 512 that end an archive.
  for (const std::string& empty : {std::string(), std::string(1024, '\0')}) {
    const Blob none = *Compress(empty, {});
    EXPECT_EQ(Unzstd(none.bytes), empty);
    EXPECT_TRUE(
        Unzstd(Range(none, format::kManifestPositionKey)).starts_with(R"({"version":1,"entries":null,)"));
  }
}

TEST(ZstdChunked, TheFirstFailureStays) {
  const tar::Header file{.Name = "a"};
  const std::string good = Archive({{file, FewValues(100, 1)}});
  std::string sparse = Archive({{{.Typeflag = 'S', .Name = "a"}, "x"}});
  // In the cut archive the header takes 512 of 530 bytes, which leaves 18 of the 100 bytes of
  // content; that failure can show no earlier than Close, as more might still come. The type '7'
  // is 55 as a character code.
  const struct {
    std::string what, archive, message;
  } cases[] = {
      {"repeated path", Archive({{file, "x"}, {{.Name = "./a"}, "y"}}),
       "duplicates of file paths not supported: \"./a\""},
      {"a time in milliseconds",
       Archive({{{.Name = "a", .ModTime = Time::FromUnix(1'700'000'000'000)}, "x"}}),
       "a time of \"a\" is outside of the years 0 to 9999"},
      {"a time before the year 0",
       Archive({{{.Name = "a", .ModTime = Time::FromUnix(-70'000'000'000)}, "x"}}),
       "a time of \"a\" is outside of the years 0 to 9999"},
      {"contiguous file", Archive({{{.Typeflag = '7', .Name = "a"}, "x"}}), "unknown tarball type: 55"},
      {"sparse file", sparse, "sparse tar members are not supported: \"a\""},
      {"cut content", good.substr(0, 530), "unexpected end of data"},
  };
  for (const auto& c : cases) {
    StringWriter out;
    std::map<std::string, std::string> annotations;
    auto writer = *ZstdCompressor(out, annotations);
    static_cast<void>(writer->Write(c.archive));
    // Where the first Write has failed, this one must neither replace its error nor let Close
    // finish the blob.
    static_cast<void>(writer->Write("x"));
    const Status closed = writer->Close();
    ASSERT_FALSE(closed) << c.what;
    EXPECT_EQ(closed.error().Message(), c.message);
    EXPECT_TRUE(annotations.empty());
    EXPECT_EQ(out.text.find("GNUlInUx"), out.text.npos);
  }
  constexpr static Sentinel kFull{"disk full"};
  FunctionWriter full([](std::string_view) -> Status { return kFull; });
  std::map<std::string, std::string> annotations;
  auto writer = *ZstdCompressor(full, annotations);
  ASSERT_TRUE(writer->Write(good));
  EXPECT_TRUE(writer->Close().error().Is(kFull));
}

TEST(ZstdChunked, SkippableFramesHoldLessThan4GiB) {
  // One byte more than the 32-bit size field of a skippable frame can state; without its first
  // byte the data just fits.
  const size_t size = size_t{1} << 32;
  // Untouched anonymous pages read as zeros, so the test needs no 4 GiB of real memory.
  void* const memory = mmap(nullptr, size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  int64_t written = 0;
  FunctionWriter counter([&](std::string_view data) -> Status {
    written += static_cast<int64_t>(data.size());
    return {};
  });
  const std::string_view data(static_cast<const char*>(memory), size);
  EXPECT_FALSE(format::AppendZstdSkippableFrame(counter, data));
  EXPECT_EQ(written, 0);
  EXPECT_TRUE(format::AppendZstdSkippableFrame(counter, data.substr(1)));
  munmap(memory, size);
}

TEST(ZstdChunked, FindsTheDigestOfEitherTable) {
  const std::string chunked(format::kManifestChecksumKey), estargz(format::kEstargzTOCDigestKey);
  const std::string digest = digest::FromBytes("").String();
  // No annotation is an answer without a value, not an error; a malformed digest or both keys at
  // once are errors.
  EXPECT_FALSE(format::GetTOCDigest({})->has_value());
  for (const std::string& key : {chunked, estargz}) {
    EXPECT_EQ((*format::GetTOCDigest({{key, digest}}))->String(), digest);
    EXPECT_FALSE(format::GetTOCDigest({{key, "sha256:12"}}));
  }
  EXPECT_EQ(format::GetTOCDigest({{chunked, digest}, {estargz, digest}}).error().Message(),
            "both zstd:chunked and eStargz TOC found");
}

}  // namespace
}  // namespace storage::chunked::compressor
