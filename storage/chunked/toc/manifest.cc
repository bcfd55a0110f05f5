// Finding the table of contents in a blob, and parsing it.
#include <charconv>
#include <limits>

#include "base/tar.h"
#include "base/text.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked::toc {

// ---- The text ----

namespace {

// Walks the top level of the JSON text and hands each entry to the sink as soon as it is decoded,
// so the entries need not be in memory together. A fault in the text stays recorded in in_ and
// ends the loops.
class TocParser {
 public:
  TocParser(std::string_view text, Charge& count, const EntrySink& take)
      : in_(text), count_(count), take_(take) {}

  Result<format::TOC> Run() {
    for (bool more = in_.Open('{'); more; more = in_.Next('{')) {
      std::string key;
      // Member names match in any case, which is why readMember compares with "tarsplitdigest".
      if (in_.Name(key)) TRY(readMember(ToLower(key)));
    }
    // The loop ends alike at the closing brace and at a fault, so this has to be asked before the
    // text counts as complete.
    if (in_.Failed()) return in_.Failure();
    if (!in_.End()) return Errorf("unexpected data after manifest");
    return toc_;
  }

 private:
  // These two leave a fault of the JSON text to Run.

  Status readMember(const std::string& key) {
    // A null goes past this to the last branch and is skipped like an unknown member.
    if (key == "entries" && in_.Peek() != 'n') return readEntries();
    if (key == "version") {
      in_.Read(toc_.Version);
    } else if (std::string text; key == "tarsplitdigest" && in_.Read(text)) {
      toc_.TarSplitDigest = TRY(digest::Parse(text), "invalid tarSplitDigest {}", Quote(text));
    } else if (std::string_view ignored; !in_.Failed()) {
      in_.ReadText(ignored);
    }
    return {};
  }

  Status readEntries() {
    static const std::string empty_digest = digest::FromBytes("").String();
    std::string_view text;
    // Each entry is first taken as raw text, so that its length is known before anything is built
    // from it.
    for (bool more = in_.Open('['); more && in_.ReadText(text); more = in_.Next('[')) {
      // One entry may have millions of attributes, which could be counted only when they are there.
      if (std::ssize(text) > limits::kTocEntryText) {
        return Errorf("an entry of the TOC has more than {} bytes", limits::kTocEntryText);
      }
      auto entry = TRY(json::Decode<format::FileMetadata>(text));
      // An entry costs one and each attribute one more: with three attributes it takes 4. The
      // charge precedes the handover to the sink.
      TRY(count_.Take(1 + std::ssize(entry.Xattrs)));
      // Writers may leave out the digest of an empty file, but chunksOf and FlatName demand one.
      if (entry.Type == "reg" && entry.Size == 0 && entry.Digest.empty()) entry.Digest = empty_digest;
      take_(std::move(entry));
    }
    return {};
  }

  json::Input in_;
  Charge& count_;
  const EntrySink& take_;
  // Not the default of 1, so that a text without a version can be told from one that says 1.
  format::TOC toc_{.Version = 0};
};

}  // namespace

// The entries go only to `take`; the TOC returned has none. When it fails, the sink may already
// have received those before the fault.
Result<format::TOC> unmarshalToc(std::string_view text, Charge& count, const EntrySink& take) {
  return TocParser(text, count, take).Run();
}

Result<format::TOC> unmarshalToc(std::string_view text, Charge& count) {
  // Real entries are longer. Room that stays unused costs no memory, while growing needs all of it twice.
  constexpr size_t kShortEntry = 128;
  std::vector<format::FileMetadata> entries;
  // A text of 1280 bytes gets room for 10 entries.
  entries.reserve(text.size() / kShortEntry);
  const EntrySink keep = [&](format::FileMetadata&& entry) { entries.push_back(std::move(entry)); };
  format::TOC toc = TRY(unmarshalToc(text, count, keep));
  // Set even if the text had no entries or null, so callers of this form may dereference Entries.
  toc.Entries = std::move(entries);
  return toc;
}

// ---- Ranges ----

Result<Reader*> NextRange(RangeStreams& streams) {
  // The streams may end without an error, with a null pointer; turned into an error here, it need
  // not be checked by callers.
  Reader* const stream = TRY(streams.Next());
  if (!stream) return Errorf("not enough data returned from the server");
  return stream;
}

namespace {

// Allocates the full length before the first byte arrives, so callers must have bounded it. A
// stream that ends early is an error.
Result<std::string> readBytes(Reader& stream, uint64_t length) {
  std::string bytes(length, '\0');
  TRY(ReadFull(stream, bytes));
  return bytes;
}

}  // namespace

// ---- zstd:chunked ----

namespace {

// Where a compressed table stands in the blob.
struct Position {
  ByteRange range;
  uint64_t plain_size = 0;

  bool Within(uint64_t compressed, uint64_t plain) const {
    return range.Length <= compressed && plain_size <= plain;
  }
};

// The tar-split is absent when its annotation is missing or gives an offset of 0.
struct Positions {
  Position toc;
  std::optional<Position> tar_split;
};

// The first `count` numbers of "1:2:3"; what follows them is ignored.
Result<std::vector<uint64_t>> scanNumbers(std::string_view text, size_t count) {
  std::vector<uint64_t> numbers(count);
  const char *at = text.data(), *const end = at + text.size();
  for (size_t i = 0; i < count; ++i) {
    // Each number but the first needs a colon, which is stepped over here; "1:2" fails when three
    // are wanted. from_chars accepts neither a sign nor a space for unsigned numbers, and reports
    // those that do not fit.
    const bool separated = i == 0 || (at != end && *at++ == ':');
    const auto [next, error] = std::from_chars(at, end, numbers[i]);
    if (!separated || error != std::errc()) return Errorf("expected {} numbers in {}", count, Quote(text));
    at = next;
  }
  return numbers;
}

Result<Positions> readPositions(const std::map<std::string, std::string>& annotations) {
  const auto toc_text = annotations.find(std::string(format::kManifestPositionKey));
  if (toc_text == annotations.end() || toc_text->second.empty()) {
    return Errorf("{} annotation missing", Quote(format::kManifestPositionKey));
  }
  // Offset, compressed size, plain size and type, in the order WriteZstdChunkedManifest writes
  // them.
  const std::vector<uint64_t> toc = TRY(scanNumbers(toc_text->second, 4));
  Positions positions{.toc = {{toc[0], toc[1]}, toc[2]}};

  const auto split_text = annotations.find(std::string(format::kTarSplitPositionKey));
  if (split_text != annotations.end()) {
    const std::vector<uint64_t> split = TRY(scanNumbers(split_text->second, 3));
    if (split[0] != 0) positions.tar_split = Position{{split[0], split[1]}, split[2]};
  }

  if (toc[3] != format::kManifestType) return Errorf("invalid manifest type");
  // These sizes later decide how much is allocated and fetched, so they are limited before any
  // request.
  if (!positions.toc.Within(limits::kToc, limits::kToc)) return Errorf("manifest too big");
  // The offset is kept as a signed number in the manifest. With the length limited above, it also
  // keeps the sum below from wrapping.
  if (toc[0] > uint64_t{std::numeric_limits<int64_t>::max()}) return Errorf("invalid TOC offset {}", toc[0]);
  if (const auto& split = positions.tar_split) {
    if (!split->Within(limits::kToc, limits::kPlainTarSplit)) return Errorf("tar-split too big");
    const uint64_t toc_end = toc[0] + toc[1];
    // The first test keeps the subtraction from wrapping. The second limits the gap, which is
    // fetched and read into memory as well: a table at 1008 of 200 bytes and a tar-split at 1216
    // leave 8.
    if (split->range.Offset < toc_end || split->range.Offset - toc_end > limits::kToc) {
      return Errorf("the tar-split does not follow the TOC");
    }
  }
  return positions;
}

struct Tables {
  std::string toc, tar_split;  // compressed
};

// As one range, since only the header of a frame stands between them. Asked for two, many servers send the
// whole blob.
Result<Tables> fetchTables(const Context& ctx, RangeReader& source, const Positions& at) {
  const ByteRange toc = at.toc.range;
  // Without a tar-split, an empty range at the end of the table makes the gap and the last read
  // zero bytes long.
  const ByteRange split = at.tar_split ? at.tar_split->range : ByteRange{toc.Offset + toc.Length, 0};
  const uint64_t gap = split.Offset - toc.Offset - toc.Length;
  const auto streams = TRY(source.Get(ctx, {{toc.Offset, toc.Length + gap + split.Length}}));
  Reader& stream = *TRY(NextRange(*streams));
  Tables tables;
  // The three reads share one stream, so they must follow the order of the blob, and the gap has
  // to be consumed although it is not used.
  tables.toc = TRY(readBytes(stream, toc.Length));
  TRY(readBytes(stream, gap));
  tables.tar_split = TRY(readBytes(stream, split.Length));
  return tables;
}

// The plain form of a table, which fails where it goes beyond its declared size.
Result<std::unique_ptr<Reader>> decodeAndValidateBlob(const Context& ctx, std::string blob,
                                                      uint64_t plain_size, const digest::Digest& expected) {
  // Before the hashing, which uses the algorithm that the digest names.
  TRY(expected.Validate(), "invalid digest {}", Quote(expected.String()));
  // Taken of the compressed bytes, so the decoder sees only data that matches the digest.
  const digest::Digest found = digest::FromBytes(blob, expected.Algorithm());
  if (found != expected) {
    return Errorf("invalid blob checksum, expected checksum {}, got {}", expected, found);
  }
  auto plain =
      TRY(codec::Decompress(ctx, codec::Format::kZstd, std::make_unique<StringReader>(std::move(blob))));
  // Counts while the data passes and fails at the piece that goes beyond the limit, not at the
  // end. A shorter text is no error.
  auto count = [plain_size, seen = uint64_t{0}](std::string_view data) mutable -> Status {
    seen += data.size();
    if (seen > plain_size) return Errorf("more than the declared {} bytes", plain_size);
    return {};
  };
  return std::make_unique<TeeReader>(std::move(plain), count);
}

Result<std::string> decodeToc(const Context& ctx, std::string blob, uint64_t plain_size,
                              const digest::Digest& expected) {
  const auto plain = TRY(decodeAndValidateBlob(ctx, std::move(blob), plain_size, expected));
  std::string text(plain_size, '\0');
  // The text may be shorter than declared; the zeros behind it would otherwise be taken for JSON.
  text.resize(TRY(ReadUpTo(*plain, text)));
  // The read above stops when the buffer is full. Only reading on reveals that there is more than
  // declared, or that the end of the stream is damaged.
  TRY(Drain(*plain));
  return text;
}

// The plain form is ten times as big as the compressed ones, and only passes by: from the decoder to the
// check and, beside that, into the compression that the store keeps it in.
Result<TarSplit> checkTarSplit(const format::TOC& toc, std::unique_ptr<Reader> plain, Charge& bytes) {
  TarSplit result;
  FunctionWriter keep([&](std::string_view data) -> Status {
    // Charged by the compressed size, since that is what stays in memory.
    TRY(bytes.Take(std::ssize(data)));
    result.gzip += data;
    return {};
  });
  const auto gzip = TRY(codec::GzipWriter(keep, 1));
  // Each piece that the check reads is also written to the compressor, so the stored copy holds
  // exactly what was checked.
  TeeReader records(std::move(plain), [&](std::string_view data) { return gzip->Write(data); });
  result.stream_size = TRY(ensureTOCMatchesTarSplit(toc, records), "tar-split and TOC data is inconsistent");
  // Hands over what the compressor still holds; before this result.gzip is incomplete.
  TRY(gzip->Close());
  return result;
}

}  // namespace

Result<Manifest> readZstdChunkedManifest(const Context& ctx, RangeReader& source,
                                         const digest::Digest& toc_digest,
                                         const std::map<std::string, std::string>& annotations,
                                         Share& share) {
  const Positions at = TRY(readPositions(annotations));
  // Charged before the request, so that a table beyond the share is not even fetched.
  TRY(share.bytes.Take(static_cast<int64_t>(at.toc.plain_size)));
  Tables tables = TRY(fetchTables(ctx, source, at));

  Manifest manifest{.encoding = codec::Format::kZstd, .offset = static_cast<int64_t>(at.toc.range.Offset)};
  manifest.text = TRY(decodeToc(ctx, std::move(tables.toc), at.toc.plain_size, toc_digest),
                      "validating and decompressing TOC");
  manifest.toc =
      std::make_shared<format::TOC>(TRY(unmarshalToc(manifest.text, share.entries), "unmarshaling TOC"));

  // This digest comes from the table, which itself was verified against toc_digest. The table must
  // therefore be decoded before the tar-split can be checked, though both were fetched together.
  const digest::Digest& split_digest = manifest.toc->TarSplitDigest;
  if (split_digest.Empty()) return manifest;  // nothing vouches for it
  if (!at.tar_split) {
    return Errorf("TOC requires a tar-split, but the {} annotation does not describe a position",
                  format::kTarSplitPositionKey);
  }
  auto plain =
      TRY(decodeAndValidateBlob(ctx, std::move(tables.tar_split), at.tar_split->plain_size, split_digest),
          "validating and decompressing tar-split");
  manifest.tar_split = TRY(checkTarSplit(*manifest.toc, std::move(plain), share.bytes));
  return manifest;
}

// ---- eStargz ----

namespace {

// An empty gzip member, whose header has the offset of the TOC in 16 hexadecimal digits.
constexpr int64_t kEstargzFooterSize = 51;

Result<int64_t> readTocOffset(const Context& ctx, RangeReader& source, int64_t footer_offset) {
  const ByteRange range{static_cast<uint64_t>(footer_offset), kEstargzFooterSize};
  const auto streams = TRY(source.Get(ctx, {range}));
  Reader* const stream = TRY(NextRange(*streams));
  const std::string footer = TRY(readBytes(*stream, range.Length));
  // The digits start at byte 16 of the footer; "00000000000003e8" is an offset of 1000.
  const int64_t offset = TRY(ParseInteger<int64_t>(footer.substr(16, 16), 16), "parse ToC offset");
  // The TOC has to begin before the footer, which also makes the length computed by the caller
  // positive.
  if (offset < 0 || offset >= footer_offset) return Errorf("invalid TOC offset {}", offset);
  return offset;
}

// The TOC is the last member of the archive.
Result<std::string> readTocMember(const Context& ctx, Reader& compressed, Charge& bytes) {
  const auto plain = TRY(codec::Decompress(ctx, codec::Format::kGzip, Borrow(compressed)));
  tar::ArchiveReader archive(*plain);
  const tar::Header* const header = TRY(archive.Next());
  // An archive without a member has no TOC to offer.
  if (!header) return ErrUnexpectedEnd;
  // The header is input too: its size is limited and charged before readBytes allocates that much.
  if (header->Size < 0 || header->Size > limits::kToc) return Errorf("manifest too big");
  TRY(bytes.Take(header->Size));
  return readBytes(archive, static_cast<uint64_t>(header->Size));
}

// Members that the eStargz format adds to the layer for its own use, which are not files of the
// image.
bool isEstargzOwn(const format::FileMetadata& entry) {
  return entry.Name == "stargz.index.json" || entry.Name == ".prefetch.landmark" ||
         entry.Name == ".no.prefetch.landmark";
}

}  // namespace

Result<Manifest> readEstargzChunkedManifest(const Context& ctx, RangeReader& source, int64_t blob_size,
                                            const digest::Digest& toc_digest, Share& share) {
  // Keeps the footer's offset above zero, so that something can stand before it.
  if (blob_size <= kEstargzFooterSize) return Errorf("blob too small");
  const int64_t footer_offset = blob_size - kEstargzFooterSize;
  Manifest manifest{.encoding = codec::Format::kGzip};
  manifest.offset = TRY(readTocOffset(ctx, source, footer_offset));
  const int64_t length = footer_offset - manifest.offset;
  if (length > limits::kToc) return Errorf("manifest too big");

  const ByteRange range{static_cast<uint64_t>(manifest.offset), static_cast<uint64_t>(length)};
  const auto streams = TRY(source.Get(ctx, {range}));
  Reader* const compressed = TRY(NextRange(*streams));
  manifest.text = TRY(readTocMember(ctx, *compressed, share.bytes));
  // Here the digest is of the plain JSON text, while that of zstd:chunked is of the compressed
  // table. So it can be checked only after decompression, but still before parsing.
  if (digest::FromBytes(manifest.text) != toc_digest) return Errorf("invalid manifest checksum");
  format::TOC toc = TRY(unmarshalToc(manifest.text, share.entries));
  // Removes them from the parsed table only; manifest.text keeps the text as it was verified.
  std::erase_if(*toc.Entries, isEstargzOwn);
  manifest.toc = std::make_shared<format::TOC>(std::move(toc));
  return manifest;
}

}  // namespace storage::chunked::toc
