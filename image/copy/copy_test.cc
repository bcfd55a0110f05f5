#include "image/copy/copy.h"

#include <gtest/gtest.h>

#include "image/directory/directory.h"
#include "image/manifest/manifest.h"
#include "image/oci/layout/layout.h"
#include "image/testing/images.h"
#include "tests/scratch.h"

namespace copy {
namespace {

using image_testing::MakeImage;
using image_testing::Read;
using image_testing::Write;

class AcceptAnything : public signature::PolicyContext {
 public:
  Status IsRunningImageAllowed(const Context&, UnparsedImage&) override { return {}; }
};

TEST(Copy, BetweenDirectories) {
  Scratch scratch;
  AcceptAnything policy;
  const auto source = directory::NewReference(scratch.Path("source")).value();
  const auto image = MakeImage(manifest::kOciManifestType, {"one", "two"});
  ASSERT_TRUE(Write(*source, image));
  StringWriter report;
  Options options;
  options.ReportWriter = &report;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path("cache");
  for (const auto& dest : {directory::NewReference(scratch.Path("dest")).value(),
                           oci::layout::NewReference(scratch.Path("layout"), "x").value()}) {
    const auto copied = Image({}, policy, *dest, *source, options);
    ASSERT_TRUE(copied) << copied.error().Message();
    EXPECT_EQ(Read(*dest)->manifest, *copied);
  }
}

}  // namespace
}  // namespace copy
