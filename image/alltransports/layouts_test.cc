// One image through every pair of the layouts that can be written: nothing of it may change on the way.
#include <gtest/gtest.h>

#include "image/directory/directory.h"
#include "image/docker/archive/archive.h"
#include "image/manifest/manifest.h"
#include "image/oci/archive/archive.h"
#include "image/oci/layout/layout.h"
#include "tests/support/images.h"
#include "tests/support/scratch.h"

namespace image_testing {
namespace {

TEST(Layouts, EveryPairKeepsTheImage) {
  const TestImage image = MakeImage(manifest::kSchema2Type, {std::string(3 << 20, 'x'), "", "layer"});
  const ImageTransport* transports[] = {&directory::Transport(), &oci::layout::Transport(),
                                        &oci::archive::Transport(), &docker::archive::Transport()};
  const ImageTransport* docker = &docker::archive::Transport();  // generates its manifests
  for (const ImageTransport* from : transports) {
    for (const ImageTransport* to : transports) {
      SCOPED_TRACE(from->Name() + " to " + to->Name());
      Scratch files;
      const auto first = *from->ParseReference(files.Path("first")),
                 second = *to->ParseReference(files.Path("second"));
      ASSERT_TRUE(Write(*first, image));
      const auto between = Read(*first);
      ASSERT_TRUE(between) << between.error().Message();
      ASSERT_TRUE(Write(*second, *between));
      const auto end = Read(*second);
      ASSERT_TRUE(end) << end.error().Message();
      EXPECT_TRUE(from == docker || to == docker || end->manifest == image.manifest);
      ASSERT_EQ(end->blobs.size(), image.blobs.size());
      for (size_t i = 0; i < image.blobs.size(); ++i) {
        EXPECT_EQ(end->blobs[i].first.Digest, image.blobs[i].first.Digest);
      }
    }
  }
}

}  // namespace
}  // namespace image_testing
