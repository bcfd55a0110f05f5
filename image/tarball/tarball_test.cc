/*
 * Drives the transport through whole images: small archives are written to scratch directories or
 * given as standard input, a source is opened, and what it yields is compared with expected text.
 * The first test pins the generated JSON byte for byte, the others cover cancellation, the values
 * that ConfigUpdate brings in, and the refusals.
 */
#include "image/tarball/tarball.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "base/json.h"
#include "image/manifest/manifest.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace tarball {
namespace {

TEST(Tarball, MakesAnImage) {
  Scratch files;
  const std::string plain = files.Write("plain", "layer"), zipped = files.Path("zipped"),
                    empty = files.Write("empty", "");
  // Of several gzip members all belong to the layer.
  Scratch().Run("cd " + files.Path() +
                "; printf one | gzip > zipped; printf two | gzip >> zipped; "
                "touch -d '2024-05-06T07:08:09.5Z' plain zipped; touch -d 2020-01-01T00:00:00Z empty");
  // Parsing opens each file, so it has to come after the shell has made them.
  const auto reference = Transport().ParseReference(plain + ":" + zipped + ":" + empty);
  ASSERT_TRUE(reference) << reference.error().Message();
  EXPECT_EQ((*reference)->StringWithinTransport(), plain + ":" + zipped + ":" + empty);

  // POSIX zone strings count westward, so UTC-2 lies two hours ahead of UTC: 07:08:09.5Z has to
  // appear as 09:08:09.5+02:00. tzset makes the C library take up the change.
  std::optional<ScopedVariable> zone(std::in_place, "TZ", "UTC-2");
  tzset();
  const auto image = image_testing::Read(**reference);
  // Undone before the next assertion can leave the test, so that the zone does not reach other
  // tests.
  zone.reset();
  tzset();
  ASSERT_TRUE(image) << image.error().Message();

  const auto digest = [](const std::string& text) { return digest::FromBytes(text).String(); };
  // substr(7) drops "sha256:", as the history names a layer by its bare hex digits.
  const auto history = [&](const std::string& text, const std::string& time) {
    return R"({"created":")" + time + R"(","created_by":"/bin/sh -c #(nop) ADD file:)" +
           digest(text).substr(7) + R"( in /","comment":"imported from tarball"})";
  };
  const std::string time = "2024-05-06T09:08:09.5+02:00";
  // The image's own time is the newest of its layers', from 2024 and not the 2020 of the empty
  // one. The second diff ID covers the inflated "onetwo", not the zipped file.
  const std::string config =
      R"({"created":")" + time +
      R"(","architecture":"amd64","os":"linux","config":{},"rootfs":{"type":"layers","diff_ids":[")" +
      digest("layer") + "\",\"" + digest("onetwo") + "\",\"" + digest("") + R"("]},"history":[)" +
      history("layer", time) + "," + history("onetwo", time) + "," +
      history("", "2020-01-01T02:00:00+02:00") + "]}";
  EXPECT_EQ(image->blobs.back().second, config);
  const auto descriptor = [&](const char* type, const std::string& content) {
    return fmt::format(R"({{"mediaType":"{}","digest":"{}","size":{}}})", type, digest(content),
                       content.size());
  };
  // In contrast to the diff IDs, the gzip layer's descriptor gives digest and size of the file as
  // stored.
  EXPECT_EQ(image->manifest, R"({"schemaVersion":2,"config":)" +
                                 descriptor(manifest::kOciConfigType, config) + R"(,"layers":[)" +
                                 descriptor(manifest::kOciLayerType, "layer") + "," +
                                 descriptor(manifest::kOciLayerGzipType, ReadFile(zipped, 1 << 30).value()) +
                                 "," + descriptor(manifest::kOciLayerType, "") + "]}");
}

TEST(Tarball, StopsReadingWithItsContext) {
  Scratch files;
  const auto reference = Transport().ParseReference(files.Write("plain", "layer")).value();
  Cancelable stopped;
  stopped.Cancel();
  EXPECT_THAT(MessageOf(reference->NewImageSource(stopped.Get(), {})),
              testing::HasSubstr("context canceled"));
}

TEST(Tarball, StandardInputAndGivenConfiguration) {
  // The content is given, so the process's real standard input stays untouched, and both "-" stand
  // for the same text.
  auto reference = *NewReference({"-", "-"}, "input");
  manifest::ImageConfig config;
  config.Created = Time::FromUnix(0);
  config.OS = "plan9";
  config.History = {{.Author = "somebody", .Comment = "by hand"}};
  reference->ConfigUpdate(config, {{"key", "old"}, {"other", "1"}});
  reference->ConfigUpdate(config, {{"key", "new"}});
  const auto image = image_testing::Read(*reference);
  ASSERT_TRUE(image) << image.error().Message();
  EXPECT_EQ(image->blobs[1].second, "input");
  EXPECT_TRUE(image->manifest.ends_with(R"("annotations":{"key":"new","other":"1"}})"));
  const auto written = json::Decode<manifest::ImageConfig>(image->blobs.back().second);
  EXPECT_EQ(written->Created->Text(), "1970-01-01T00:00:00Z");
  EXPECT_EQ(written->OS + written->Architecture, "plan9amd64");
  EXPECT_EQ(written->History.size(), 2u);
  // Each layer's entry takes over the given comment, while the author is dropped with the old
  // history, so the joined text is just "by hand".
  EXPECT_EQ(written->History[1].Comment + written->History[1].Author, "by hand");
}

TEST(Tarball, RefusesAndDeletes) {
  Scratch files;
  const std::string broken = files.Path("broken"), gone = files.Path("gone");
  // Random data hardly shrinks, so 50000 bytes cut the archive off in the middle. Its header is
  // intact, and the failure shows only while inflating.
  Scratch().Run("head -c 100000 /dev/urandom | gzip > whole; head -c 50000 whole > " + broken);
  const auto reference = Transport().ParseReference(broken);
  const auto source = (*reference)->NewImageSource({}, {});
  ASSERT_FALSE(source);
  EXPECT_TRUE(source.error().Message().starts_with("error reading \"" + broken + "\": "))
      << source.error().Message();
  const std::pair<std::string, std::string> compressors[] = {
      {"xz", "xz"}, {"bzip2", "bzip2"}, {"zstd", "zstd"}, {"pzstd", "zstd"}};  // with a skippable frame first
  for (const auto& [program, name] : compressors) {
    files.Run("echo layer | " + program + " > other");
    const auto refused = (*Transport().ParseReference(files.Path("other")))->NewImageSource({}, {});
    ASSERT_FALSE(refused) << program;
    EXPECT_NE(refused.error().Message().find("compressed with " + name), std::string::npos);
  }
  EXPECT_FALSE(Transport().ParseReference(broken + ":" + gone));
  EXPECT_FALSE(NewReference({"a:b"}, ""));
  EXPECT_FALSE((*reference)->NewImageDestination({}, {}));
  // NewReference does not open its files, so a missing one can be listed. The existing file comes
  // last to show that deletion goes on past the missing one and "-".
  ASSERT_TRUE((*NewReference({gone, "-", broken}, ""))->DeleteImage({}, {}));
  EXPECT_FALSE(std::filesystem::exists(broken));
}

}  // namespace
}  // namespace tarball
