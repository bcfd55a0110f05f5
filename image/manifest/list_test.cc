/*
 * Checks how image lists of both formats are parsed, written, searched for a platform, edited and
 * converted. index() builds an OCI index from short words, and order() turns a list back into the
 * first digits of its digests, so a test can state an expected order as a word such as "1243". The
 * Docker lists that are edited or searched come from such an index through ToSchema2List, which
 * lets both formats share cases. Where a test makes several edits in a row, the list carries over,
 * so the order of the steps matters.
 */
#include "image/manifest/list.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci_index.h"
#include "image/manifest/schema2_list.h"
#include "tests/support/message.h"

namespace manifest {
namespace {

// The two names of kChunked differ on purpose: an instance added with it must be recorded under
// the second, "zstd".
constexpr compression::Algorithm kGzip("gzip", "gzip", "", nullptr, nullptr),
    kChunked("zstd:chunked", "zstd", "", nullptr, nullptr);

// The character has to be a hexadecimal digit for a valid digest; sha('x') serves below as an
// invalid one.
digest::Digest sha(char c) { return digest::Digest("sha256:" + std::string(64, c)); }

// The first hexadecimal digit of each instance.
std::string order(const List& list) {
  std::string text;
  // sha() repeats one character, so the first digit stands for the whole digest.
  for (const auto& digest : list.Instances()) text += digest.Encoded()[0];
  return text;
}

// Instances as "<digest character><z for zstd><variant>"; no variant digit: any platform is left out.
OCI1Index index(const std::vector<std::string>& instances) {
  std::vector<Descriptor> descriptors;
  for (const std::string& text : instances) {
    Descriptor d{.MediaType = kOciManifestType, .Digest = sha(text[0]), .Size = 1};
    // Zstd is marked by an annotation alone. "az-" gives digest a, this mark and no platform.
    if (text.find('z') != text.npos) d.Annotations[kZstdAnnotation] = "true";
    if (text.find('-') == text.npos) {
      // The variant runs from the 'v' to the end of the word: "av8" gives "v8", while "bz" has no
      // 'v' and gets an empty variant.
      const size_t v = text.find('v');
      d.Platform =
          Platform{.Architecture = "arm64", .OS = "linux", .Variant = v == text.npos ? "" : text.substr(v)};
    }
    descriptors.push_back(std::move(d));
  }
  return OCI1IndexFromComponents(std::move(descriptors), {});
}

TEST(List, ParsesAndSerializes) {
  // A row with an empty error must parse and be written as given; for the others the written text
  // is not looked at. The first two rows keep apart a null list, which stays null, and an absent
  // one, which becomes [].
  const struct {
    const char* type;
    std::string document, written, error;
  } cases[] = {
      {kSchema2ListType, R"({"manifests":null})", R"({"schemaVersion":0,"mediaType":"","manifests":null})",
       ""},
      {kSchema2ListType, "{}", R"({"schemaVersion":0,"mediaType":"","manifests":[]})", ""},
      {kSchema2ListType, R"({"manifests":[{"platform":{"os":"linux","features":["sse"],"os.features":[]}}]})",
       R"({"schemaVersion":0,"mediaType":"","manifests":[{"mediaType":"","size":0,"digest":"","platform":)"
       R"({"architecture":"","os":"linux","features":["sse"]}}]})",
       ""},
      {kSchema2ListType, R"({"layers":[],"config":{}})", "",
       R"(rejecting ambiguous manifest, unexpected fields []string{"config", "layers"} in supposedly )" +
           std::string(kSchema2ListType)},
      {kOciIndexType, "{}",
       R"({"schemaVersion":2,"mediaType":"application/vnd.oci.image.index.v1+json","manifests":[]})", ""},
      {kOciIndexType,
       R"({"mediaType":"x","manifests":[{"digest":"d"}],"subject":{"size":1},"annotations":{"a":"b"}})",
       R"({"schemaVersion":2,"mediaType":"x","manifests":[{"mediaType":"","digest":"d","size":0}],)"
       R"("subject":{"mediaType":"","digest":"","size":1},"annotations":{"a":"b"}})",
       ""},
      {kOciManifestType, "{}", "", "Treating single images as manifest lists is not implemented"},
      {"", "{}", "", "Treating single images as manifest lists is not implemented"},
  };
  for (const auto& c : cases) {
    const auto list = ListFromBlob(c.document, c.type);
    EXPECT_EQ(MessageOf(list), c.error);
    if (list) {
      EXPECT_EQ((*list)->Serialize(), c.written);
    }
  }
  // A server's document does not flood the log.
  const auto broken = ListFromBlob("\x1b" + std::string(1 << 20, '\x01'), kOciIndexType);
  // The document is over a million control characters, and each takes four characters when quoted.
  // The limit below therefore holds only if the quotation is cut short.
  EXPECT_TRUE(broken.error().Message().starts_with(R"(unmarshaling OCI1Index "\x1b\x01)"));
  EXPECT_LT(broken.error().Message().size(), 5000u);
}

TEST(List, ChoosesTheInstance) {
  // With equal platforms zstd wins unless gzip is preferred, and among equals the first instance
  // wins. An instance without a platform is taken when nothing else fits: "a-" alone is chosen,
  // but "az-" loses to "b" in spite of its zstd mark.
  const struct {
    std::vector<std::string> instances;
    const char* variant;
    OptionalBool prefer_gzip;
    char chosen;  // 0: none
  } cases[] = {
      {{"a", "bz"}, "", OptionalBool::kNo, 'b'},     {{"a", "bz"}, "", OptionalBool::kUnset, 'b'},
      {{"a", "bz"}, "", OptionalBool::kYes, 'a'},    {{"a", "b"}, "", OptionalBool::kNo, 'a'},
      {{"a-"}, "", OptionalBool::kNo, 'a'},          {{"az-", "b"}, "", OptionalBool::kNo, 'b'},
      {{"av8", "bz"}, "", OptionalBool::kYes, 'b'},  // the platform decides before the compression
      {{"av8", "b"}, "v8", OptionalBool::kYes, 'a'}, {{"av7"}, "v8", OptionalBool::kNo, 0},
  };
  for (const auto& c : cases) {
    SystemContext sys;
    sys.ArchitectureChoice = "arm64";
    sys.OSChoice = "linux";
    sys.VariantChoice = c.variant;
    const OCI1Index list = index(c.instances);
    const auto chosen = list.ChooseInstanceByCompression(sys, c.prefer_gzip);
    if (c.chosen) {
      ASSERT_TRUE(chosen) << chosen.error().Message();
      EXPECT_EQ(*chosen, sha(c.chosen)) << Join(c.instances, " ");
    } else {
      // The one row without a choice asks for v8, hence the fixed variant in the message. The
      // Docker list must refuse the same request, in its own words.
      EXPECT_EQ(MessageOf(chosen),
                R"(no image found in image index for architecture "arm64", variant "v8", OS "linux")");
      EXPECT_EQ(MessageOf(list.ToSchema2List().ChooseInstance(sys)),
                R"(no image found in manifest list for architecture "arm64", variant "v8", OS "linux")");
    }
  }
  // No variant is asked for, so the instance without one is chosen although "av8" stands first.
  SystemContext arm{.ArchitectureChoice = "arm64", .OSChoice = "linux"};
  EXPECT_EQ(*index({"av8", "b"}).ToSchema2List().ChooseInstance(arm), sha('b'));
}

ListEdit change(char from, char to) {
  return {.ListOperation = ListOp::kUpdateInstance,
          .UpdateOldDigest = sha(from),
          .UpdateDigest = sha(to),
          .UpdateSize = 5,
          .UpdateMediaType = "t"};
}

TEST(List, EditsMeanTheInstancesAsTheyWere) {
  // Applied one after the other to the changed list, a to b and then b to c could hit the instance
  // just renamed; the result must be "bc". Two instances with the same digest take one edit each,
  // while a single instance takes both and keeps the last.
  const struct {
    std::vector<std::string> before;
    std::vector<ListEdit> edits;
    const char* after;
  } cases[] = {
      {{"a", "b"}, {change('a', 'b'), change('b', 'c')}, "bc"},
      {{"a", "b"}, {change('a', 'b'), change('b', 'a')}, "ba"},
      {{"a", "a"}, {change('a', 'b'), change('a', 'c')}, "bc"},
      {{"a"}, {change('a', 'b'), change('a', 'c')}, "c"},
  };
  for (const auto& c : cases) {
    OCI1Index oci = index(c.before);
    // Converted before any edit, so that both formats start from the same instances.
    Schema2List schema2 = oci.ToSchema2List();
    ASSERT_TRUE(oci.EditInstances(c.edits));
    ASSERT_TRUE(schema2.EditInstances(c.edits));
    EXPECT_EQ(order(oci), c.after);
    EXPECT_EQ(order(schema2), c.after);
  }
  OCI1Index embedding = index({"a", "b"});  // copies of the manifests
  for (Descriptor& instance : *embedding.Manifests) instance.Data = std::string("{}");
  // The first edit keeps the digest and with it the embedded copy. The second changes the digest,
  // so the old copy would no longer belong to it and has to go.
  ASSERT_TRUE(embedding.EditInstances({change('a', 'a'), change('b', 'c')}));
  EXPECT_EQ(embedding.Manifests->front().Data, "{}");
  EXPECT_EQ(embedding.Manifests->back().Data, "");

  OCI1Index list = index({"a", "b"});
  // These updates go by position: the first entry replaces a with b, the second b with c. The
  // number of entries must equal the number of instances, which is why three are refused below.
  EXPECT_TRUE(list.UpdateInstances({{sha('b'), 1, "t", {}}, {sha('c'), 1, "t", {}}}));
  EXPECT_EQ(order(list), "bc");
  EXPECT_FALSE(list.UpdateInstances({{}, {}, {}}));

  // The "t" in the expected message is the type that UpdateInstances gave to b above.
  ListEdit untyped = change('b', 'd');
  untyped.UpdateMediaType = "";
  EXPECT_EQ(MessageOf(list.EditInstances({untyped})),
            R"(update 1 of 1 passed to OCI1Index.UpdateInstances had no media type (was "t"))");
  // 'x' is no hexadecimal digit, so the old digest is refused as malformed. The next case uses
  // 'e', which is well formed but not in the list.
  EXPECT_EQ(MessageOf(list.EditInstances({change('x', 'a')})),
            "OCI1Index.EditInstances: Attempting to update " + sha('x').String() +
                " which is an invalid digest: invalid digest format");
  EXPECT_EQ(MessageOf(list.EditInstances({change('e', 'a')})),
            "OCI1Index.EditInstances: digest " + sha('e').String() + " not found");
  // An edit left at its defaults has operation 0, which stands for no operation.
  EXPECT_EQ(MessageOf(list.EditInstances({{}})), "internal error: invalid operation: 0");
}

TEST(List, ZstdInstancesStandLast) {
  // The platform is present but empty. That is enough for the Docker format, which refuses an
  // instance only where the platform is missing altogether.
  auto add = [](char digest, const compression::Algorithm* algorithm) {
    return ListEdit{.ListOperation = ListOp::kAddInstance,
                    .AddDigest = sha(digest),
                    .AddPlatform = Platform{},
                    .AddCompressionAlgorithms = {algorithm}};
  };
  OCI1Index list = index({"1", "2"});
  ASSERT_TRUE(list.EditInstances({add('3', &kChunked)}));
  EXPECT_EQ(order(list), "123");
  // 4 is not zstd and goes in front of the zstd instance 3, behind 1 and 2.
  ASSERT_TRUE(list.EditInstances({add('4', &kGzip)}));
  EXPECT_EQ(order(list), "1243");
  EXPECT_EQ(list.Instance(sha('3'))->ReadOnly.CompressionAlgorithmNames[0], "zstd");

  // A new compression alone does not move an instance; new annotations do, even empty ones.
  ListEdit compress = change('1', '1');
  compress.UpdateCompressionAlgorithms = {&kChunked};
  ASSERT_TRUE(list.EditInstances({compress}));
  EXPECT_EQ(order(list), "1243");
  // Instance 1 has counted as zstd since the edit before, but the list is sorted only now. 2 and 4
  // come first, then 1 and 3, each pair in its former order: "1243" becomes "2413".
  ListEdit annotate = change('2', '2');
  annotate.UpdateAnnotations.emplace();
  ASSERT_TRUE(list.EditInstances({annotate}));
  EXPECT_EQ(order(list), "2413");
  annotate = change('1', '1');
  // With this flag the new map replaces the old annotations, the zstd mark included. Instance 1
  // now belongs to the front group, behind 2 and 4, which is where it already stands.
  annotate.UpdateAffectAnnotations = true;
  annotate.UpdateAnnotations = std::map<std::string, std::string>{{"k", "v"}};
  ASSERT_TRUE(list.EditInstances({annotate}));
  EXPECT_EQ(order(list), "2413");
  EXPECT_EQ(list.Instance(sha('1'))->ReadOnly.Annotations, (std::map<std::string, std::string>{{"k", "v"}}));

  Schema2List schema2 = list.ToSchema2List();
  // The Docker list is not sorted by compression: 5 stays in front of 6 although it is the zstd
  // one.
  ASSERT_TRUE(schema2.EditInstances({add('5', &kChunked), add('6', &kGzip)}));
  EXPECT_EQ(order(schema2), "241356");
  ListEdit nowhere = add('7', &kGzip);
  nowhere.AddPlatform.reset();
  EXPECT_EQ(MessageOf(schema2.EditInstances({nowhere})),
            "adding a schema2 list instance with no platform specified is not supported");
}

TEST(List, Converts) {
  // a has no platform, and the Docker form is expected to name amd64 and linux for it. The
  // instances keep their OCI media type inside the Docker list.
  const OCI1Index oci = index({"a-", "bv8"});
  const auto docker = oci.ConvertToMIMEType(kSchema2ListType);
  ASSERT_TRUE(docker);
  EXPECT_EQ(
      (*docker)->Serialize(),
      R"({"schemaVersion":2,"mediaType":"application/vnd.docker.distribution.manifest.list.v2+json","manifests":[)"
      R"({"mediaType":"application/vnd.oci.image.manifest.v1+json","size":1,"digest":")" +
          sha('a').String() + R"(","platform":{"architecture":"amd64","os":"linux"}},)" +
          R"({"mediaType":"application/vnd.oci.image.manifest.v1+json","size":1,"digest":")" +
          sha('b').String() + R"(","platform":{"architecture":"arm64","os":"linux","variant":"v8"}}]})");
  const auto back = (*docker)->ConvertToMIMEType(kOciIndexType);
  ASSERT_TRUE(back);
  // Converting back does not undo the platform that was filled in.
  EXPECT_EQ((*back)->Instance(sha('a'))->ReadOnly.Platform->Architecture, "amd64");
  EXPECT_EQ(MessageOf(oci.ConvertToMIMEType("text/plain")),
            R"(Can not convert image index to MIME type "text/plain", which is not a list type)");
}

}  // namespace
}  // namespace manifest
