// One image through every pair of the layouts that can be written: nothing of it may change on the way.
#include <gtest/gtest.h>

#include "image/directory/directory.h"
#include "image/docker/archive/archive.h"
#include "image/docker/daemon/daemon.h"
#include "image/kelvra/kelvra.h"
#include "image/manifest/manifest.h"
#include "image/oci/archive/archive.h"
#include "image/oci/layout/layout.h"
#include "image/sif/sif.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace image_testing {
namespace {

// Covers all 16 ordered pairs of the four layouts, each layout with itself included. The image is
// written to the first, read back, written to the second and read again, so a loss in any of the
// four steps shows up at the end.
TEST(Layouts, EveryPairKeepsTheImage) {
  // The contents are 3 MiB, nothing at all and a few bytes, so the empty blob and one of some size
  // both make the trip.
  const TestImage image = MakeImage(manifest::kSchema2Type, {std::string(3 << 20, 'x'), "", "layer"});
  const ImageTransport* transports[] = {&directory::Transport(), &oci::layout::Transport(),
                                        &oci::archive::Transport(), &docker::archive::Transport()};
  const ImageTransport* docker = &docker::archive::Transport();  // generates its manifests
  for (const ImageTransport* from : transports) {
    for (const ImageTransport* to : transports) {
      SCOPED_TRACE(from->Name() + " to " + to->Name());
      // New for each pair, so "first" and "second" do not meet the files of the pair before.
      Scratch files;
      const auto first = *from->ParseReference(files.Path("first")),
                 second = *to->ParseReference(files.Path("second"));
      ASSERT_TRUE(Write(*first, image));
      const auto between = Read(*first);
      ASSERT_TRUE(between) << between.error().Message();
      ASSERT_TRUE(Write(*second, *between));
      const auto end = Read(*second);
      ASSERT_TRUE(end) << end.error().Message();
      // Manifest bytes are compared only where no docker archive is involved; the blob digests
      // below must match for every pair.
      EXPECT_TRUE(from == docker || to == docker || end->manifest == image.manifest);
      // Stops the test on a mismatch, because the loop indexes `end->blobs` by the count of the
      // original.
      ASSERT_EQ(end->blobs.size(), image.blobs.size());
      for (size_t i = 0; i < image.blobs.size(); ++i) {
        EXPECT_EQ(end->blobs[i].first.Digest, image.blobs[i].first.Digest);
      }
    }
  }
}

// Whom a trust policy lets in depends on what it is told about an image, and on which scopes it may name.
TEST(Layouts, ScopesOfAPolicy) {
  const std::string id = "sha256:" + std::string(64, 'a');
  // Paths are cleaned before they become an identity: /usr/lib/../share/x.sif turns into
  // /usr/share/x.sif, and its namespaces climb to /usr but leave out "/". The OCI archive drops
  // app:v1 from the identity and lists the file itself as the first namespace. An empty identity
  // means that the reference offers none, as with a docker archive or a daemon image named by its
  // ID.
  const struct {
    const ImageTransport& transport;
    std::string name, identity;
    std::vector<std::string> namespaces;
    std::vector<std::string> good, bad;
  } cases[] = {
      {sif::Transport(),
       "/usr/lib/../share/x.sif",
       "/usr/share/x.sif",
       {"/usr/share", "/usr"},
       {"/usr/share/x.sif", "/usr"},
       {"", "/", "/usr/", "usr"}},
      {oci::archive::Transport(),
       "/usr/lib/../share/x.tar:app:v1",
       "/usr/share/x.tar",
       {"/usr/share/x.tar", "/usr/share", "/usr"},
       {"/usr/share/x.tar", "/usr"},
       {"", "/", "/usr/", "usr"}},
      {docker::archive::Transport(), "/usr/share/x.tar:app:v1", "", {}, {}, {"", "/usr/share/x.tar"}},
      {docker::daemon::Transport(),
       "app:v1",
       "docker.io/library/app:v1",
       {"docker.io/library/app", "docker.io/library", "docker.io", "*.io"},
       {"docker.io/library"},
       {id}},
      {docker::daemon::Transport(), id, "", {}, {}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.transport.Name() + ":" + c.name);
    const auto reference = c.transport.ParseReference(c.name);
    // Has to stop the test on failure, since the next lines dereference the result.
    ASSERT_EQ(MessageOf(reference), "");
    EXPECT_EQ((*reference)->PolicyConfigurationIdentity(), c.identity);
    EXPECT_EQ((*reference)->PolicyConfigurationNamespaces(), c.namespaces);
    for (const std::string& scope : c.good)
      EXPECT_EQ(MessageOf(c.transport.ValidatePolicyConfigurationScope(scope)), "");
    for (const std::string& scope : c.bad)
      EXPECT_FALSE(c.transport.ValidatePolicyConfigurationScope(scope)) << scope;
  }
}

// A transport that wraps another gives that one's refusal.
TEST(Layouts, RefuseAPartialPut) {
  // Answers any request with an error whose text differs from the expected refusal, so a
  // destination that asks for a range and passes the error on fails the comparison.
  struct : BlobChunkAccessor {
    Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context&, const BlobInfo&,
                                                    const std::vector<ImageSourceChunk>&) override {
      return Errorf("a range was asked for");
    }
  } accessor;
  const Scratch files;
  files.Write("cluster", "");
  // The 1 replaces a value inherited from the surrounding shell. The variable belongs to the whole
  // process, so it is removed again at the end.
  setenv("KUBECONFIG", files.Path("cluster").c_str(), 1);
  // `refuser` is the name in the message, which need not be that of the transport: the OCI archive
  // answers as "oci" and kelvra as "docker".
  const struct {
    const ImageTransport& transport;
    std::string name, refuser;
  } cases[] = {
      {directory::Transport(), files.Path("dir"), "dir"},
      {oci::archive::Transport(), files.Path("oci.tar"), "oci"},
      {docker::archive::Transport(), files.Path("docker.tar"), "docker-archive"},
      {kelvra::Transport(), "registry.test/ns/app:v1", "docker"},
  };
  for (const auto& c : cases) {
    const auto destination = c.transport.ParseReference(c.name).value()->NewImageDestination({}, {}).value();
    EXPECT_FALSE(destination->SupportsPutBlobPartial());
    EXPECT_EQ(MessageOf(destination->PutBlobPartial({}, accessor, {}, {})),
              "internal error: PutBlobPartial is not supported by the \"" + c.refuser + "\" transport");
  }
  unsetenv("KUBECONFIG");
}

}  // namespace
}  // namespace image_testing
