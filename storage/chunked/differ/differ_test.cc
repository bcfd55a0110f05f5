/*
 * Pulls small made-up layers into scratch directories and compares each tree with full extraction
 * of the same archive. A test lists the members of an archive, wraps it as a blob, pulls it
 * through a TestStore and looks at the tree, the output and the ranges that were asked for. Layers
 * pulled earlier into a store are the local sources of later pulls, so the order of pulls within a
 * test matters. Other tests forge the tables of a blob, or spoil a local source, and expect an
 * error or a fetch in place of reuse.
 */
#include "storage/chunked/differ/differ.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/codec.h"
#include "base/text.h"
#include "storage/archive/tree_testing.h"
#include "storage/chunked/differ/blob_testing.h"
#include "storage/chunked/differ/missing.h"
#include "storage/system/kernel_testing.h"
#include "storage/system/system.h"
#include "storage/tarsplit/tarsplit.h"
#include "tests/support/message.h"

namespace storage::chunked {
namespace {

using archive::Archive;
using archive::Member;
using testing::HasSubstr;

// The members have various owners, which only root can give to files. A skip in SetUp keeps the
// body of the test from running. The alias below gives some tests a second suite name, by which
// they can be selected, with the same fixture.
class PartialPull : public testing::Test {
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
  }
};
using PartialPullThreads = PartialPull;

// Looks at a link itself and not at its target. If the path is missing the test is marked as
// failed but goes on with a zeroed result.
struct stat statOf(const std::string& path) {
  struct stat info {};
  EXPECT_EQ(lstat(path.c_str(), &info), 0) << path;
  return info;
}

// Times of directories that no member describes are those of the run, and are left out.
std::map<std::string, std::string> treeOf(const std::string& directory) {
  auto tree = archive::Snapshot(directory);
  // The second snapshot describes the same entries without their times, and replaces single
  // descriptions below where times may differ between two runs.
  const auto timeless = archive::Snapshot(directory, {.times = false});
  for (auto& [path, what] : tree) {
    if (path.ends_with("implied")) what = timeless.at(path);
    // The mark is added to the description, so that a directory which is opaque on one side only
    // shows up as a difference.
    const auto opaque = system::Lgetxattr(directory + path, archive::GetOverlayXattrName("opaque"));
    if (opaque && *opaque) what += " opaque";
    const struct stat info = statOf(directory + path);
    // A character device with number 0 is how overlayfs marks a deleted name. Its times say
    // nothing about the layer.
    if (S_ISCHR(info.st_mode) && info.st_rdev == 0) what = timeless.at(path);
  }
  return tree;
}

// How a pulled layer differs from the full extraction of its archive.
std::string differenceTo(TestStore& store, const std::string& id, const std::string& archive) {
  // The layer must have been pulled as `id` before. The extraction goes beside it, so an id can be
  // compared once per store.
  const std::string full = store.scratch.Path(id + "-full");
  StringReader stream(archive);
  EXPECT_TRUE(MkdirAll(full, 0755));
  // Uses the options of the store itself, so that a mask or an ID mapping acts on both sides
  // alike. An empty difference means equal trees.
  EXPECT_EQ(OutcomeOf(archive::Unpack({}, stream, full, store.tar_options)), "success");
  return archive::Difference(treeOf(full), treeOf(store.scratch.Path(id)));
}

// Puts the tar archive together again: the tar-split gives the headers and padding, and the files
// of the pulled directory give the content. The result can be held against the original archive
// byte by byte.
std::string reassembled(const std::string& tar_split, const std::string& directory) {
  auto records = codec::Decompress({}, codec::Format::kGzip, std::make_unique<StringReader>(tar_split));
  const auto open = [&](const std::string& name) -> Result<std::unique_ptr<Reader>> {
    // The file must be taken out of its Result first, since its pointer converts to one to Reader
    // but the Result around it is of another type.
    return TRY(OpenFile(directory + "/" + name));
  };
  return ReadAtMost(*tarsplit::Assemble(std::move(records).value(), open), 1 << 30).value();
}

// Members of every kind. `edit` stands in the middle of a file of many chunks, and is a small file.
std::string everything(const std::string& edit) {
  // The fields are name, content, mode, user, group and extra records. The name also tells the
  // kind: a final slash is a directory, a bar a FIFO, "->" a symbolic link and "=>" a hard link.
  std::vector<Member> members = {
      {"./etc/", "", 0750, 3},
      {"./etc/passwd", "root", 0644, 0, 0, {{"SCHILY.xattr.user.note", std::string("a\0b", 3)}}},
      {"etc/edit", edit, 0600, 7},
      {"etc/empty", "", 0400, 7},
      {"implied/implied/su", Noise(5000, 1), 04755, 5},
      {"implied/su => implied/implied/su", "", 04711, 6},
      {"link -> etc", "", 0777, 9},
      {"link/through", "written through a link"},
      {"link2 => link"},
      {"fifo|", "", 0620, 4},
      {"big", Noise(900'000, 2) + edit + Noise(900'000, 3)},
      {"sparse", std::string(300'000, '\0') + "data" + std::string(300'000, '\0')},
      {"first", Noise(100'000, 2)},  // of eStargz: equal to the first chunk of another
      {".wh.deleted", "", 0, 8},
      {"opaque/"},
      {"opaque/.wh..wh..opq"},
      {".wh.renewed"},
      {"renewed/", "", 0555},
      {"was-directory", "now a file"},
      {"was-directory/.wh.child"},
  };
  // Different seeds keep these files distinct, so none can stand in for another. There are more
  // than the 64 files of one batch, so several jobs create files in this one directory.
  for (int i = 0; i < 150; ++i) members.push_back({fmt::format("renewed/{}", i), Noise(2000, 10 + i)});
  return Archive(members);
}

TEST_F(PartialPullThreads, GivesTheTreeOfFullExtraction) {
  // Both edits have five bytes, so sizes and places in the two archives agree. Only etc/edit and
  // the middle of "big" are new in the second.
  const std::string first = everything("first"), second = everything("other");
  // Maps the users and groups from 0 up to those from 100,000 up, so that user 3 of the archive
  // owns its files as 100,003.
  const idtools::IDMapList shifted = {{0, 100'000, 65'536}};
  const struct {
    const char* name;
    TestBlob (*make)(const std::string&);
    std::function<void(TestStore&)> set_up = [](TestStore&) {};
  } cases[] = {
      {"zstd:chunked", ZstdChunked},
      {"eStargz", Estargz},
      {"converted", Gzipped},
      {"mapped", ZstdChunked, [&](TestStore& s) { s.tar_options.UIDMaps = s.tar_options.GIDMaps = shifted; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    TestStore store;
    c.set_up(store);
    TestBlob old_blob = c.make(first), blob = c.make(second);
    // This pull starts from an empty store. It fills the store with the files and chunks that the
    // next one is to find.
    ASSERT_EQ(OutcomeOf(store.Pull("old", old_blob)), "success");
    EXPECT_EQ(differenceTo(store, "old", first), "");
    const auto output = store.Pull("new", blob);
    ASSERT_EQ(OutcomeOf(output), "success");
    EXPECT_EQ(differenceTo(store, "new", second), "");
    // The same list is expected of the mapped case: the output reports the users of the archive,
    // not the shifted ones on disk.
    EXPECT_EQ(output->UIDs, (std::vector<uint32_t>{0, 3, 4, 5, 6, 7, 8, 9}));

    // A converted blob came without a TOC, so its layer is known by the digests of its two forms:
    // the tar archive and the blob as it was sent.
    if (c.make == Gzipped) {
      EXPECT_EQ(output->UncompressedDigest, digest::FromBytes(second));
      EXPECT_EQ(output->CompressedDigest, digest::FromBytes(blob.bytes));
      EXPECT_TRUE(output->TOCDigest.Empty());
    } else {
      EXPECT_EQ(output->TOCDigest, **format::GetTOCDigest(blob.annotations));
      // Without reuse nearly the whole blob would be fetched, as noise does not compress.
      EXPECT_LT(blob.fetched, blob.bytes.size() / 8);
      ASSERT_TRUE(store.Pull("again", blob));
      EXPECT_EQ(differenceTo(store, "again", second), "");
      // The content of this blob is by now complete in the store, so none of it may be requested
      // again.
      EXPECT_THAT(blob.requests, testing::IsEmpty());
    }
    if (c.make == Estargz) continue;  // it has no tar-split
    EXPECT_EQ(output->Size, std::ssize(second));
    // A comparison inside EXPECT_TRUE keeps a failure from printing two archives of megabytes.
    EXPECT_TRUE(reassembled(output->TarSplit, store.scratch.Path("new")) == second);
  }
}

TEST_F(PartialPull, AppliesTheMaskAndTheRootEntry) {
  const std::string archive = Archive({{"d/", "", 0700, 3}, {"d/f", "content", 04711, 5}, {"l -> d"}});
  TestStore masked;
  // The mask replaces the modes of the members, and the extraction it is compared with gets it
  // too.
  masked.tar_options.ForceMask = 0750;
  TestBlob blob = ZstdChunked(archive);
  ASSERT_EQ(OutcomeOf(masked.Pull("a", blob)), "success");
  EXPECT_EQ(differenceTo(masked, "a", archive), "");

  TestStore store;
  // The root has an entry of its own here, while "implied" has none and exists only because of the
  // file in it.
  TestBlob rooted = ZstdChunked(Archive({{"./", "", 02711, 3}, {"./implied/f", "content"}}));
  // The mode of the root is reported to the caller, and its owner is set on the directory itself.
  // Neither is handed down: an implied directory gets 0755.
  EXPECT_EQ(store.Pull("a", rooted).value().RootDirMode, 02711u);
  EXPECT_EQ(statOf(store.scratch.Path("a")).st_uid, 3u);
  EXPECT_EQ(statOf(store.scratch.Path("a/implied")).st_mode & 07777, 0755u);
}

TEST_F(PartialPull, StreamsAFileTooBigToHold) {
  // The small files on both sides show that reading begins and resumes at the right byte around
  // the 17 MiB of the big one.
  const std::string archive = Archive({{"a", "before"}, {"big", Noise(17 << 20, 1)}, {"z", "after"}});
  TestStore store;
  TestBlob blob = ZstdChunked(archive);
  ASSERT_EQ(OutcomeOf(store.Pull("a", blob)), "success");
  EXPECT_EQ(differenceTo(store, "a", archive), "");
}

TEST_F(PartialPull, AsksForFewerRangesWhenRefused) {
  // Every other file is new.
  const auto version = [](unsigned seed) {
    std::vector<Member> members;
    for (unsigned i = 0; i < 200; ++i)
      members.push_back({fmt::format("{}", i), Noise(2000, i + i % 2 * seed)});
    return Archive(members);
  };
  // Files with even numbers are equal in both versions. File 1 has seed 1 in the old version and
  // 1001 in the new, so 100 separate files are missing.
  TestStore store;
  TestBlob old_blob = ZstdChunked(version(0)), blob = ZstdChunked(version(1000));
  old_blob.most_ranges = 1;  // enough for the tables, and for a layer of which nothing is here
  ASSERT_TRUE(store.Pull("old", old_blob));
  blob.most_ranges = 20;
  EXPECT_EQ(OutcomeOf(store.Pull("refused", blob)), "400 Bad Request");
  // The first request has one range for each missing file. After the refusal, neighbours are
  // merged together with the local files between them, which gives 49. That is still more than 20,
  // and the error of the source is passed on.
  EXPECT_THAT(blob.requests, testing::ElementsAre(100, 49));
  // Now the request with 100 ranges is refused, but the one with 49 fits. Local files inside the
  // merged ranges are taken from the blob, and the tree must be the same.
  blob.most_ranges = 50;
  ASSERT_EQ(OutcomeOf(store.Pull("new", blob)), "success");
  EXPECT_EQ(differenceTo(store, "new", version(1000)), "");
}

TEST(MissingRanges, BridgeNarrowGapsAndWhatLiesInThem) {
  const cache::originFile local;
  // Four parts are remote: at 0, 1034, 2065 and 9000. The gaps before the last three are 1024,
  // 1025 and 6930 bytes wide, and the second one reaches across the border between the files.
  std::vector<differ::missingFile> files = {
      {.Parts = {{{0, 10}}, {{10, 500}, 0, false, local}, {{510, 10}, 0, true}, {{1034, 6}}}},
      {.Parts = {{{1040, 1025}, 0, false, local}, {{2065, 5}}, {{9000, 10}}}}};
  const auto merged = [&](size_t target) {
    std::string text;
    for (const ByteRange& range : mergeMissingChunks(files, target)) {
      text += fmt::format("{}+{} ", range.Offset, range.Length);
    }
    return text;
  };
  // A gap of 1024 bytes is closed even though four ranges would meet the target, while one of 1025
  // stays open.
  EXPECT_EQ(merged(4), "0+1040 2065+5 9000+10 ");
  // Merging changes the parts themselves. The local part inside the closed gap is now remote, the
  // hole stays a hole, and the local part in the open gap keeps its origin.
  EXPECT_TRUE(files[0].Parts[1].Remote() && files[0].Parts[2].Hole && files[1].Parts[0].OriginFile);
  // Goes on from the parts as the first merge left them. The narrowest gap left, that of 1025
  // bytes, is closed now, and the one of 6930 stays.
  EXPECT_EQ(merged(3), "0+2070 9000+10 ");
}

TEST_F(PartialPull, WritesFlatFilesOnceAndSealsThem) {
  // Declared before the store, so that it is still in place when the store is destroyed.
  const system::StandInKernel kernel;
  TestStore store;
  store.differ_options = {drivers::DifferOutputFormat::kFlat, drivers::DifferFsVerity::kIfSupported};
  store.pull_options["use_hard_links"] = "true";
  TestBlob blob = ZstdChunked(Archive({{"d/"}, {"d/a", "same", 0644, 5}, {"d/b", "same"}, {"l -> d"}}));
  const auto output = store.Pull("a", blob);
  ASSERT_EQ(OutcomeOf(output), "success");
  // A flat file is named after its content, with a slash after the first two digits: a digest
  // ab12cd would give ab/12cd.
  const std::string sum(digest::FromBytes("same").Encoded()), name = std::string(sum).insert(2, "/");
  // Two members with equal content leave one file, and the link leaves none. The owner is 0
  // although d/a belongs to user 5, as owners and names are kept in the table only.
  EXPECT_EQ(store.scratch.Run("cd a; find . ! -type d -printf '%P %U'"), name + " 0");
  EXPECT_EQ(output->Artifacts.TOC->Entries->at(1).Name, "d/a");
  EXPECT_THAT(output->Artifacts.FsVerityDigests, testing::ElementsAre(testing::Pair(name, sum)));
  EXPECT_EQ(output->BigData.at("zstd-chunked-layer-data"), R"({"format":1})");
  ASSERT_TRUE(store.Pull("b", blob));
  // The second layer takes the file by hard link, so the inode has one name in each of the two
  // layers.
  EXPECT_EQ(statOf(store.scratch.Path("b/" + name)).st_nlink, 2u);

  // The image is made from the table, which therefore names no file that was left out.
  TestBlob estargz = Estargz(Archive({{"f", "content"}}));
  EXPECT_EQ(store.Pull("c", estargz).value().Artifacts.TOC->Entries->at(0).Name, "f");
}

// The tables wait in memory until the whole image is there.
TEST_F(PartialPull, BoundsTheTablesOfAnImageTogether) {
  const std::string archive = Archive({{"d/"}, {"d/f", "content"}});
  TestBlob blobs[] = {ZstdChunked(archive), Estargz(archive), Gzipped(archive)};
  for (TestBlob& blob : blobs) {
    TestStore store;
    const auto output = store.Pull("first", blob);
    ASSERT_EQ(OutcomeOf(output), "success");
    EXPECT_FALSE(output->Artifacts.TOC);  // nobody needs it any more

    Budget &bytes = store.allowance.bytes, &entries = store.allowance.entries;
    // Entries count only while a pull is running, whereas the bytes of the tables stay taken after
    // it.
    EXPECT_EQ(entries.Left(), limits::kTocEntries);
    const int64_t taken = limits::kTocs - bytes.Left();
    EXPECT_GE(taken, std::ssize(output->BigData.at(toc::kManifestKey) + output->TarSplit));
    // Leaves one byte less than the first pull took, so a second pull of the same blob just fails
    // to fit.
    ASSERT_TRUE(bytes.Take(bytes.Left() - taken + 1));
    EXPECT_THAT(OutcomeOf(store.Pull("second", blob)), HasSubstr("more than 268435456 bytes of tables"));
    // The failed pull must give back what it had taken up to then.
    EXPECT_EQ(bytes.Left(), taken - 1);  // a smaller layer may still come in part

    TestStore other;
    // One entry is left, and the archive has two.
    ASSERT_TRUE(other.allowance.entries.Take(limits::kTocEntries - 1));
    EXPECT_THAT(OutcomeOf(other.Pull("first", blob)), HasSubstr("more than 1000000 entries"));
    EXPECT_EQ(other.allowance.bytes.Left(), limits::kTocs);
  }
}

TEST_F(PartialPull, TrustsNoSource) {
  // Both have 3000 bytes, so a comparison of sizes cannot tell them apart and the digest has to.
  const std::string program = Noise(3000, 1), payload = Noise(3000, 2);
  const std::string victim = Archive({{"program", program}});
  const std::string claim = digest::FromBytes(program).String();
  // The encoded digest starts after the seven characters of "sha256:". Its first two digits name
  // the directory, and the rest names the object.
  const std::string object = "repo/objects/" + claim.substr(7, 2) + "/" + claim.substr(9) + ".payload-link";
  const struct {
    const char* name;
    std::string spoil;  // a command, after an honest layer was pulled
    // Whether the second pull can still use a local copy, and so requests nothing.
    bool found = false;
  } cases[] = {
      {"honest", "true", true},
      {"vanished", "rm -r old"},
      {"longer", "echo >> old/program"},
      {"FIFO", "rm old/program; mkfifo old/program"},
      {"link out of the layer", "mv old/program outside; ln -s $PWD/outside old/program"},
      {"OSTree", "install -D old/program " + object + "; rm -r old", true},
      {"OSTree with other bytes", "install -D payload " + object + "; rm -r old"},
      {"a link that claims the digest", ""},
  };
  for (const auto& c : cases) {
    for (const char* links : {"false", "true"}) {
      SCOPED_TRACE(std::string(c.name) + ", hard links " + links);
      TestStore store;
      store.pull_options = {{"use_hard_links", links}, {"ostree_repos", ":" + store.scratch.Path("repo")}};
      TestBlob blob = ZstdChunked(victim);
      // The TOC of this layer gives the link the digest of `program`, though what it leads to is
      // `payload`.
      TestBlob hostile = Forged(Archive({{"payload", payload}, {"link => payload"}}),
                                [&](Entries& entries) { entries[1].Digest = claim; });
      // A case without a command pulls the forged layer in place of the honest one.
      ASSERT_EQ(OutcomeOf(store.Pull("old", c.spoil.empty() ? hostile : blob)), "success");
      store.scratch.Write("payload", payload);
      store.scratch.Run(c.spoil);
      ASSERT_EQ(OutcomeOf(store.Pull("new", blob)), "success");
      EXPECT_TRUE(store.scratch.Read("new/program") == program);
      EXPECT_EQ(blob.requests.empty(), c.found);
      // A second name appears only where the source was accepted and links are on. Otherwise the
      // file must have an inode of its own.
      EXPECT_EQ(statOf(store.scratch.Path("new/program")).st_nlink, c.found && *links == 't' ? 2u : 1u);
    }
  }
}

TEST_F(PartialPull, NeverChangesASharedInode) {
  TestStore store;
  store.pull_options["use_hard_links"] = "true";
  TestBlob old_blob = ZstdChunked(Archive({{"f", "content", 0755}}));
  ASSERT_TRUE(store.Pull("old", old_blob));
  // An old time makes it visible if a later pull sets the times of the shared inode anew.
  store.scratch.Run("touch -d 2001-01-01 old/f");
  const auto before = archive::Snapshot(store.scratch.Path("old"));

  TestBlob honest = ZstdChunked(Archive({{"f", "content", 0755}, {"g => f", "", 0755}}));
  ASSERT_EQ(OutcomeOf(store.Pull("honest", honest)), "success");
  // The names are old/f, honest/f and honest/g. The link g asks for the same mode as f, so nothing
  // has to change on the inode.
  EXPECT_EQ(statOf(store.scratch.Path("old/f")).st_nlink, 3u);
  // Here a hard link asks for another mode. Setting it would also change the file in the old
  // layer, so the pull has to fail.
  TestBlob hostile =
      ZstdChunked(Archive({{"f", "content", 0755}, {"g => f", "", 0755}, {"h => g", "", 04755}}));
  EXPECT_THAT(OutcomeOf(store.Pull("hostile", hostile)), HasSubstr("shared with another layer"));
  // The ".." stops at the root of the layer, so the target is detour/f and not the shared f. That
  // inode belongs to this layer alone, and its mode may change.
  TestBlob detour =
      ZstdChunked(Archive({{"f", "content", 0755}, {"detour/f", "decoy"}, {"h => /../detour/f", "", 04755}}));
  ASSERT_EQ(OutcomeOf(store.Pull("detour", detour)), "success");
  EXPECT_EQ(store.scratch.Read("detour/h"), "decoy");
  EXPECT_EQ(archive::Difference(before, archive::Snapshot(store.scratch.Path("old"))), "");

  // A new file would inherit this list: owner, user 5, group, mask and others may do everything.
  const std::string list = FromHex(
                               "02000000"
                               "01000700ffffffff"
                               "0200070005000000"
                               "04000700ffffffff"
                               "10000700ffffffff"
                               "20000700ffffffff")
                               .value();
  // Full extraction creates d/f inside d, where the kernel gives it the list. A link to old/f
  // would lack it, so the file must not be shared.
  TestBlob inheriting = ZstdChunked(Archive(
      {{"d/", "", 0755, 0, 0, {{"SCHILY.xattr.system.posix_acl_default", list}}}, {"d/f", "content", 0755}}));
  ASSERT_EQ(OutcomeOf(store.Pull("inheriting", inheriting)), "success");
  EXPECT_TRUE(system::Lgetxattr(store.scratch.Path("inheriting/d/f"), "system.posix_acl_access").value());

  // The TOC of that layer still claims 0755.
  store.scratch.Run("chmod 4755 old/f");
  ASSERT_TRUE(store.Pull("copied", old_blob));
  EXPECT_EQ(statOf(store.scratch.Path("copied/f")).st_mode & 07777, 0755u);
}

TEST_F(PartialPull, RefusesWhatItCannotVouchFor) {
  // The forgeries below count on this order: entries 0 and 1 are the files of 3000 bytes, 2 is the
  // empty file and 3 the FIFO.
  const std::string two = Archive({{"a", Noise(3000, 1)}, {"b", Noise(3000, 2)}, {"empty"}, {"fifo|"}});
  const auto toc = [&](const std::function<void(Entries&)>& forge) { return Forged(two, forge); };
  const auto split = [&](std::string from, std::string to) {
    return Forged(two, nullptr, [&](std::string& records) { records = ReplaceAll(records, from, to); });
  };
  const auto annotated = [&](std::string_view key, const std::function<std::string(std::string)>& change) {
    TestBlob blob = ZstdChunked(two);
    blob.annotations[std::string(key)] = change(blob.annotations[std::string(key)]);
    return blob;
  };
  // Replaces one number of an annotation whose numbers are separated by colons, and leaves the
  // others as they were.
  const auto position = [&](std::string_view key, size_t field, std::string value) {
    return annotated(key, [&](const std::string& text) {
      std::vector<std::string> numbers = Split(text, ":");
      numbers[field] = value;
      return Join(numbers, ":");
    });
  };
  const auto layer = [](const std::vector<Member>& members) { return ZstdChunked(Archive(members)); };
  const auto footer = [&](const std::string& offset) {
    TestBlob blob = Estargz(two);
    // The offset of the TOC is written as 16 hexadecimal digits, beginning 35 bytes before the
    // end. A value of the same length keeps the rest of the footer in place.
    blob.bytes.replace(blob.bytes.size() - 35, 16, offset);
    return blob;
  };
  // Adds the header of a member x to the raw bytes after the first header, so that the tar archive
  // has a member the TOC does not know. The joined bytes are encoded anew, because Base64 of a
  // 512-byte block ends in padding and cannot simply be appended to.
  const auto hide_member = [&](std::string& records) {
    const std::string first = two.substr(0, tar::kBlock), hidden = Archive({{"x"}}).substr(0, tar::kBlock);
    records = ReplaceAll(records, Base64(first), Base64(first + hidden));
  };
  const std::string other = digest::FromBytes("other").String();
  const std::string last_file = R"({"type":1,"name":"fifo")";
  struct {
    TestBlob blob;
    const char* error;
  } cases[] = {
      // Annotations and footers.
      {annotated(format::kManifestChecksumKey, [&](auto) { return other; }), "invalid blob checksum"},
      {annotated(format::kEstargzTOCDigestKey, [&](auto) { return other; }), "both zstd:chunked and eStargz"},
      {position(format::kManifestPositionKey, 1, "52428801"), "manifest too big"},
      {position(format::kManifestPositionKey, 2, "100"), "more than the declared 100 bytes"},
      {position(format::kManifestPositionKey, 3, "x"), "expected 4 numbers"},
      {position(format::kTarSplitPositionKey, 0, "0"), "TOC requires a tar-split"},
      {position(format::kTarSplitPositionKey, 0, "99999999999"), "does not follow the TOC"},
      {position(format::kTarSplitPositionKey, 1, "99999999999"), "tar-split too big"},
      {position(format::kTarSplitPositionKey, 2, "100"), "more than the declared 100 bytes"},
      {footer("7fffffffffffffff"), "invalid TOC offset"},
      {footer("0000000000000000"), "invalid manifest checksum"},
      // Numbers and names.
      {toc([](Entries& e) { e[0].EndOffset = e[0].Offset - 1; }), "invalid range"},
      {toc([](Entries& e) { e[1].EndOffset = 1 << 30; }), "invalid range"},
      {toc([](Entries& e) { std::swap(e[0], e[1]); }), "invalid range"},
      {toc([](Entries& e) { e[0].ChunkSize = 2999; }), "do not add up"},
      {toc([](Entries& e) { e[0].Size = 3001; }), "unexpected end of data"},
      {toc([](Entries& e) { e[0].Size = 2999; }), "checksum mismatch for \"a\""},
      {toc([](Entries& e) { e[0].ChunkType = "zeros"; }), "checksum mismatch for \"a\""},
      {toc([](Entries& e) { e[1].Digest = ""; }), "invalid digest"},
      {toc([&](Entries& e) { e[2].Digest = other; }), "empty file"},
      {toc([](Entries& e) { e[0].Type = "chunk"; }), "chunk type without a regular file"},
      {toc([](Entries& e) { e[0].UID = int64_t{1} << 32; }), "out of range"},
      {toc([](Entries& e) { e[1].Name = "/./a"; }), "duplicate entries"},
      {toc([](Entries& e) { e[1].Name = "x/../../outside"; }), "outside of the layer"},
      {toc([](Entries& e) { e[1].Xattrs[std::string("security.selinux\0", 17)]; }), "contains a NUL"},
      {toc([](Entries& e) {
         // Users 1 to 65,536 and the user 0 of the files make 65,537, one more than is allowed.
         for (int id = 0; id < 65'536; ++id)
           e.push_back({.Type = "dir", .Name = fmt::format("d{}", id), .UID = id + 1});
       }),
       "more than 65536 users"},
      // A tar-split that tells another story.
      {Forged(
           two, [](Entries& e) { e[0].Mode = 0644; }, [](std::string&) {}),
       "mismatch of Mode: 'Ƥ' != 'ǭ'"},
      {Forged(
           two, [](Entries& e) { e.pop_back(); }, [](std::string&) {}),
       "missing in TOC"},
      {Forged(
           two, [](Entries& e) { e.push_back({.Type = "dir", .Name = "d"}); }, [](std::string&) {}),
       R"(not present in tar-split, incl. ["d"])"},
      {Forged(
           two, [](Entries& e) { std::swap(e[2], e[3]); }, [](std::string&) {}),
       "at another place than the TOC"},
      {Forged(two, nullptr, hide_member), "decoding a tar header"},
      {split(last_file, last_file + R"(,"size":9)"), "no header describes"},
      {split(R"("name":"a")", R"("name":"dev/sda")"), "no header describes"},
      {split(last_file, R"({"type":2,"payload":"AAAA"})" + last_file), "lacks the file entry"},
      {Forged(two, nullptr, [](std::string& r) { r.insert(0, R"({"type":2,"payload":"AAAA"})"); }),
       "does not follow the member before it"},
      // Layers whose tree depends on the order of their members.
      {layer({{"d/f", "x"}, {"e/"}, {"d -> e"}}), "takes the place of another entry"},
      {layer({{"l -> ."}, {"f", "x"}, {"l/f", "y"}}), "takes the place of another entry"},
      {layer({{"d/"}, {"l -> d"}, {"h => l"}, {"h/f", "x"}}), "takes the place of another entry"},
      {layer({{"d/f", "x"}, {"d/", "", 0755, 0, 0, {{"SCHILY.xattr.system.posix_acl_default", "late"}}}}),
       "takes the place of another entry"},
      {layer({{"d/f", "x"}, {"d", "y"}}), "file exists"},
      {layer({{"f", "x"}, {".wh.f"}}), "file exists"},
      {layer({{"f", "x"}, {"f/.wh."}}), "invalid whiteout"},
      {layer({{".wh.f", "x"}}), "has content"},
      {layer({{"h => f"}, {"f", "x"}}), "does not follow its target"},
      {layer({{"l -> /tmp"}, {"l/outside", "x"}}), "no such file or directory"},
  };
  for (auto& c : cases) {
    // A new store for each case, so that no case finds files of another.
    TestStore store;
    EXPECT_THAT(OutcomeOf(store.Pull("layer", c.blob)), HasSubstr(c.error)) << "case " << &c - cases;
    const std::vector<DirectoryEntry> left = ReadDirectory(store.scratch.Path()).value();
    // Names that lead out of the layer must not have created anything beside it.
    for (const DirectoryEntry& entry : left) EXPECT_EQ(entry.name, "layer");
  }
}

TEST_F(PartialPullThreads, StopsHashingAHoleWithItsContext) {
  // Declares one TiB of zeros, which costs the blob nothing but would take far longer than the
  // timeout to hash. The loop over them must therefore watch the context.
  TestBlob blob = Forged(Archive({{"a", "x"}}), [](Entries& entries) {
    entries[0].Size = int64_t{1} << 40;
    entries[0].ChunkType = "zeros";
  });
  TestStore store;
  const auto pulled = store.Pull("a", blob, Context().WithTimeout(std::chrono::milliseconds(300)));
  ASSERT_FALSE(pulled);
  EXPECT_TRUE(pulled.error().Is(ErrDeadlineExceeded)) << pulled.error().Message();
}

TEST(PartialPullOptions, DecideWhetherThereIsADiffer) {
  TestStore store;
  TestBlob plain = Gzipped(Archive({{"a", "x"}}));
  // Making the differ succeeds, with the size unknown. The digest is compared only when the blob
  // is read, in ApplyDiff.
  const auto converting =
      differ::NewDiffer({}, store, store.pull_options, digest::FromBytes(""), -1, {}, plain, store.allowance);
  EXPECT_THAT(OutcomeOf((*converting)->ApplyDiff(store.scratch.Path(), {}, {})),
              HasSubstr("invalid digest to convert"));
  TestBlob followed = plain;
  // A gzip stream may be followed by another one, so the bytes after the end are read as a header
  // and fail as such.
  followed.bytes += "junk that pigz would pass over";
  EXPECT_EQ(OutcomeOf(store.Pull("a", followed)), "gzip: invalid header");
  store.pull_options = {};
  EXPECT_EQ(OutcomeOf(store.Pull("a", plain)), "convert_images not configured");
  // The value "yes" does not switch the option on. The error names this option although
  // convert_images is missing too, so this one is checked first.
  store.pull_options = {{"enable_partial_images", "yes"}};
  EXPECT_EQ(OutcomeOf(store.Pull("a", plain)), "enable_partial_images not configured");
}

}  // namespace
}  // namespace storage::chunked
