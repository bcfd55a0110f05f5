/*
 * Checks how option texts become an overlayOptions, which error text a bad one yields, and how ID
 * mappings are added to a mount program's options. The cases call the parsers directly and open no
 * driver, but the paths in them are real ones such as /usr and /dev/null, because parsing looks
 * paths up.
 */
#include "storage/drivers/overlay/options.h"

#include <gmock/gmock.h>

#include "storage/drivers/overlay/mounter.h"

namespace storage::drivers::overlay {
namespace {

TEST(OverlayOptions, Values) {
  // "size=1" comes first in the list, so 10 GiB also shows that the later value won. The prefix
  // before the dot, the case of the key and blanks around the "=" make no difference.
  for (const char* size : {"overlay.size=10G", "overlay2.size = 10g", ".size=10G", "Size=10GiB"}) {
    EXPECT_EQ(parseOptions({"size=1", size})->quota.Size, 10ull << 30) << size;
  }
  // The digits are octal: "644" gives 0644, which is 420 in decimal.
  for (const auto& [text, mask] : {std::pair("shared", 0755u), {"private", 0700u}, {"644", 0644u}}) {
    EXPECT_EQ(parseOptions({std::string("force_mask=") + text})->forceMask, mask);
  }
  const overlayOptions options =
      parseOptions({"imagestore=/usr//,/etc", "imagestore=", "additionalimagestore=/", "mountopt=a=B,c",
                    "additionallayerstore=/usr:ref,/etc", "mount_program=/bin/sh",
                    "mount_program=", "override_kernel_check=x"})
          .value();
  // The empty imagestore in the middle neither adds a store nor drops the earlier ones, while the
  // empty mount_program does reset /bin/sh.
  EXPECT_THAT(options.imageStores, testing::ElementsAre("/usr", "/etc", "/"));
  EXPECT_EQ(options.layerStores, (std::vector<additionalLayerStore>{{"/usr", true}, {"/etc", false}}));
  EXPECT_EQ(options.mountOptions, "a=B,c");
  EXPECT_EQ(options.mountProgram, "");
  EXPECT_EQ(parseStorageOpt({{"SIZE", "1k"}}, {.Size = 5, .Inodes = 7}).value(), (quota::Quota{1024, 7}));
}

TEST(OverlayOptions, Refusals) {
  const std::pair<const char*, const char*> cases[] = {
      {"Overlay.FOO=1", "overlay: Unknown option Overlay.FOO"},
      {"=1", "overlay: Unknown option "},
      {"size", "unable to parse key/value option: size"},
      {"size=10kk", "invalid suffix: 'kk'"},
      {"inodes=-1", "-1"},
      {"force_mask=Shared", "Shared"},
      {"use_plyfs=yes", "\"yes\""},
      {"imagestore=/usr,b", "image path \"b\" is not absolute"},
      {"imagestore=/no/where", "overlay: can't stat imageStore dir /no/where: "},
      {"imagestore=/dev/null", "must be a directory"},
      {"mount_program=/no/where", "overlay: can't stat program \"/no/where\": "},
      {"additionallayerstore=/usr:ref:ref", "config of \"/usr\" contains \"ref\" option twice"},
      {"additionallayerstore=/usr:other", "config \"/usr\" contains unknown option \"other\""},
  };
  for (const auto& [option, message] : cases) {
    const auto parsed = parseOptions({option});
    ASSERT_FALSE(parsed) << option;
    EXPECT_THAT(parsed.error().Message(), testing::HasSubstr(message));
  }
}

TEST(OverlayOptions, MappingsForAMountProgram) {
  EXPECT_EQ(optsAppendMappings("a", {}, {{0, 1, 2}}), "a");
  // A sole mapping of size 1 becomes squash_to_uid with its host ID, and a longer list is written
  // as triples. With one of the two lists empty, as above, nothing is appended.
  EXPECT_EQ(optsAppendMappings("a", {{0, 1000, 1}}, {{0, 1000, 1}, {1, 100000, 65536}}),
            "a,squash_to_uid=1000,gidmapping=:0:1000:1:1:100000:65536");
}

}  // namespace
}  // namespace storage::drivers::overlay
