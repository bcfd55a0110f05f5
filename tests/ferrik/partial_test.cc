// Partial pulls into the local store, from a real registry behind a real web server.
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/codec.h"
#include "storage/chunked/format/format.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/front.h"
#include "tests/support/plyfs.h"
#include "tests/support/registry.h"

namespace {

namespace format = storage::chunked::format;

// Images are pushed straight to the registry but pulled through the front, which measures what
// travels. The name of a store decides how it is configured.
class PartialPull : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
  }

  // Makes an image of one zstd:chunked layer out of the directory "tree".
  void Publish(const std::string& tag) {
    // The fixed order and time stamp make the archives of two versions differ only where the test
    // changed the tree.
    ferrik.home.Run("tar -c -f " + tag + ".tar -C tree --sort=name --mtime=@1000000000 usr");
    ferrik.Output({"copy", "--dest-tls-verify=false", "--dest-compress-format=zstd:chunked",
                   "--dest-compress-level=1", "tarball:" + tag + ".tar", Remote(tag)});
  }
  std::string Remote(const std::string& tag) const { return "docker://" + registry.Host() + "/app:" + tag; }

  // A copy with the store of this name, in a mount namespace and with a cache of blobs of its own.
  void Copy(const std::string& store, const std::string& arguments) const {
    // The file is written anew for each copy. "full" turns partial pulls off, "partial" turns them
    // on without plyfs, and "plyfs" turns on both.
    ferrik.home.Write("storage.conf",
                      fmt::format("[storage]\ndriver = 'overlay'\ngraphroot = '{0}'\nrunroot = '{0}.run'\n"
                                  "[storage.options.pull_options]\nenable_partial_images = '{1}'\n"
                                  "[storage.options.overlay]\nuse_plyfs = '{2}'\n",
                                  ferrik.home.Path(store), store != "full", store == "plyfs"));
    // The mount hides the machine's own /var/lib behind the folder "cache", which the stores of
    // one test share. The arguments stand inside single quotes and must contain none themselves.
    ferrik.home.Run(
        "mkdir -p cache; HOME=$PWD PATH=$PWD:$PATH VANTOR_STORAGE_CONF=$PWD/storage.conf unshare -m "
        "sh -ec 'mount --bind cache /var/lib; " FERRIK " copy " +
        arguments + "'");
  }
  Front::Traffic Pull(const std::string& store, const std::string& tag) {
    Copy(store, fmt::format("--src-tls-verify=false docker://{0}/app:{1} vantor-storage:app:{1}",
                            front.Host(), tag));
    return front.TakeTraffic();
  }

  // Needs the archive that Publish left in the home. A dir: image names a blob by the hex part of
  // its digest, so the file is there under this name only if the store rebuilt the original tar
  // byte for byte.
  bool GivesTheArchiveBack(const std::string& store, const std::string& tag) const {
    Copy(store, "vantor-storage:app:" + tag + " dir:out");
    const std::string archive = ferrik.home.Read(tag + ".tar");
    return ferrik.home.Read("out/" + std::string(digest::FromBytes(archive).Encoded())) == archive;
  }

  // Of the layer that has the file "usr/new".
  std::string Tree(const std::string& store) const {
    // The pattern is to match in a single layer. From its usr folder the list takes type, mode,
    // owner, time and link target of each entry, then the checksums of the regular files, so two
    // stores can be compared as text.
    return ferrik.home.Run("cd " + store + R"(/overlay/*/diff/usr/new/..
        find . -printf '%p %y %m %U:%G %T@ %l\n' | sort; find . -type f | sort | xargs sha256sum)");
  }

  // An image whose hard link to a payload claims the digest of `victim`.
  void PublishHostile(const std::string& victim) {
    // As long as the victim but with other content, so only a check of the content can tell them
    // apart.
    const std::string payload(victim.size(), '!');
    StringWriter blob;
    codec::ZstdWriter zstd(blob);
    ASSERT_TRUE(zstd.Write(payload) && zstd.Close());
    format::TocWriter toc(1);
    // The end offset is the size of the blob so far, so the frame has to be closed before it is
    // taken.
    ASSERT_TRUE(toc.Add({.Type = "reg",
                         .Name = "payload",
                         .Size = std::ssize(payload),
                         .Digest = digest::FromBytes(payload).String(),
                         .EndOffset = std::ssize(blob.text)}));
    // The false claim: the link leads to the payload, yet its digest is the victim's. A store that
    // believed it would later use the payload wherever the victim's content is wanted.
    ASSERT_TRUE(toc.Add({.Type = "hardlink",
                         .Name = "link",
                         .Linkname = "payload",
                         .Digest = digest::FromBytes(victim).String()}));
    std::map<std::string, std::string> annotations;
    ASSERT_TRUE(format::WriteZstdChunkedManifest(blob, annotations, std::ssize(blob.text), {}, toc));
    annotations.erase(std::string(format::kTarSplitPositionKey));

    ferrik.home.Run("mkdir hostile; printf 'Directory Transport Version: 1.1\\n' > hostile/version");
    // Stores a blob under its hex name and returns the members of its descriptor without the
    // braces, so that the layer's annotations can be added to the same object.
    const auto put = [&](const char* type, const std::string& content) {
      const digest::Digest name = digest::FromBytes(content);
      ferrik.home.Write("hostile/" + std::string(name.Encoded()), content);
      return fmt::format(R"("mediaType":"application/vnd.oci.image.{}","digest":"{}","size":{})", type, name,
                         content.size());
    };
    const std::string config =
        R"({"architecture":"amd64","os":"linux","rootfs":{"type":"layers","diff_ids":[")" +
        digest::FromBytes(payload).String() + R"("]}})";
    ferrik.home.Write(
        "hostile/manifest.json",
        fmt::format(R"({{"schemaVersion":2,"config":{{{}}},"layers":[{{{},"annotations":{}}}]}})",
                    put("config.v1+json", config), put("layer.v1.tar+zstd", blob.text),
                    json::Encode(annotations)));
    // The digests must survive the push, or the registry would not hold the image as it was made
    // here.
    ferrik.Output(
        {"copy", "--dest-tls-verify=false", "--preserve-digests", "dir:hostile", Remote("hostile")});
  }

  Ferrik ferrik;
  // Members are initialised in the order of their declaration, and the front needs the home and
  // the registry's address. It has to stay last.
  docker::TestRegistry registry;
  // A header of 1 KiB has room for some 60 ranges.
  Front front{ferrik.home.Path("front"), registry.Host(), "large_client_header_buffers 4 1k;"};
};

TEST_F(PartialPull, FetchesWhatHasChangedAndGivesTheSameLayer) {
  // 400 files of 40 KB that do not compress. The second version has a small new one behind every fourth.
  ferrik.home.Run(R"(mkdir -p tree/usr/{bin,lib}; cd tree/usr
      head -c 16000000 /dev/urandom | split -d -a 3 -b 40000 - lib/
      seq 1000 > bin/program; chown 5:6 bin/program; chmod 4755 bin/program
      ln bin/program bin/same; ln -s bin/program link; mkfifo fifo)");
  Publish("1");
  // This adds 100 small files among the 400 old ones, so what is missing lies in about a hundred
  // separate places, more than one request header can name.
  ferrik.home.Run("cd tree/usr; mkdir new; for i in $(seq -w 0 4 399); do echo $i > lib/$i.new; done");
  Publish("2");
  PublishHostile(ferrik.home.Read("tree/usr/bin/program"));

  const int64_t whole = Pull("full", "2").bytes;
  EXPECT_GT(whole, 16'000'000);
  // The hostile layer goes in first, so its claim is already in the store when version 1 brings
  // the real program.
  Pull("partial", "hostile");
  // Without the link in place, the comparison of the trees below would prove nothing about the
  // claim.
  ferrik.home.Run("test -f partial/overlay/*/diff/link");
  Pull("partial", "1");
  const Front::Traffic second = Pull("partial", "2");
  // Shows that the front did turn requests down, and that the pull got through all the same.
  EXPECT_GT(second.refused, 0);
  EXPECT_LT(second.bytes, whole * 6 / 10);
  EXPECT_EQ(Tree("partial"), Tree("full"));

  EXPECT_TRUE(GivesTheArchiveBack("partial", "2"));

  // With few changes, hardly more than the tables travels.
  ferrik.home.Run("echo changed >> tree/usr/lib/200");
  Publish("3");
  // One file of 40 KB has changed, a quarter of a percent of the whole. The bound of two percent
  // leaves some 320 KB for it and the tables.
  EXPECT_LT(Pull("partial", "3").bytes, whole * 2 / 100);
}

TEST_F(PartialPull, KeepsLayersAsPlyfsImages) {
  InstallPlyfsBuilder(ferrik.home);
  // Besides links and a fifo, the tree has a name with a blank, an empty file, a whiteout and the
  // marker of an opaque folder.
  ferrik.home.Run(R"(mkdir -p tree/usr/d; cd tree/usr
      head -c 1000000 /dev/urandom > big; cp big 'the same'; ln big hard; ln -s big link; mkfifo fifo
      touch empty .wh.gone d/.wh..wh..opq)");
  Publish("1");
  // The content stays and only its name changes, so it has to be found in the first layer by
  // content and not by path.
  ferrik.home.Run("cd tree/usr; mv big moved; echo new > new");
  Publish("2");

  Pull("plyfs", "1");
  // The big file is a million random bytes, which no compression shrinks. Staying under 100'000
  // means that it was not fetched again.
  EXPECT_LT(Pull("plyfs", "2").bytes, 100'000);
  EXPECT_EQ(ferrik.home.Run("ls plyfs/overlay/*/plyfs-data/plyfs.blob | wc -l"), "2\n");
  EXPECT_TRUE(GivesTheArchiveBack("plyfs", "2"));
}

}  // namespace
