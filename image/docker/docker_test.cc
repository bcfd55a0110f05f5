// The transport against a real registry.
#include "image/docker/docker.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/docker/registry_testing.h"
#include "image/manifest/manifest.h"
#include "image/testing/images.h"

namespace docker {
namespace {

using image_testing::MakeImage;
using image_testing::Read;
using image_testing::TestImage;
using image_testing::Write;

std::string messageOf(const Status& status) { return status ? "" : status.error().Message(); }

TEST(Registry, KeepsImages) {
  const struct {
    TestRegistry::Access access;
    bool tls;
  } kinds[] = {{TestRegistry::kOpen, false}, {TestRegistry::kPassword, true}, {TestRegistry::kTokens, true}};
  for (const auto& kind : kinds) {
    SCOPED_TRACE(kind.access);
    TestRegistry registry({.access = kind.access, .tls = kind.tls});
    const SystemContext sys = registry.System();
    for (const char* type : {manifest::kOciManifestType, manifest::kSchema2Type}) {
      const TestImage image = MakeImage(type, {"layer one", std::string(3 << 20, 'x')});
      const auto reference = registry.Reference("team/app:v1");
      ASSERT_EQ(messageOf(Write(*reference, image, sys)), "");
      const auto back = Read(*reference, sys);
      ASSERT_TRUE(back) << back.error().Message();
      EXPECT_EQ(back->manifest, image.manifest);
      ASSERT_EQ(back->blobs.size(), image.blobs.size());
      for (size_t i = 0; i < image.blobs.size(); ++i)
        EXPECT_TRUE(back->blobs[i].second == image.blobs[i].second);
    }
    ASSERT_EQ(messageOf(Write(*registry.Reference("team/app:v2"),
                              MakeImage(manifest::kOciManifestType, {"b"}), sys)),
              "");
    EXPECT_EQ(*GetRepositoryTags({}, sys, *registry.Reference("team/app:v1")),
              (std::vector<std::string>{"v1", "v2"}));

    const auto reference = registry.Reference("team/app:v1");
    ASSERT_EQ(messageOf(reference->DeleteImage({}, sys)), "");
    const auto gone = Read(*reference, sys);
    ASSERT_FALSE(gone);
    EXPECT_EQ(gone.error().Message(),
              fmt::format("reading manifest v1 in {}/team/app: manifest unknown", registry.Host()));
  }
}

}  // namespace
}  // namespace docker
