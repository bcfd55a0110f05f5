/*
 * Checks the scopes of a tagged image at a registry with a port, and which references have no
 * identity.
 */
#include "image/docker/policyconfiguration/policyconfiguration.h"

#include <gtest/gtest.h>

namespace docker::policyconfiguration {
namespace {

TEST(PolicyConfiguration, Scopes) {
  const auto name = *reference::ParseNormalizedNamed("a.b.c:5000/ns/repo:t");
  EXPECT_EQ(*DockerReferenceIdentity(name), "a.b.c:5000/ns/repo:t");
  EXPECT_EQ(DockerReferenceNamespaces(name),
            (std::vector<std::string>{"a.b.c:5000/ns/repo", "a.b.c:5000/ns", "a.b.c:5000", "*.b.c", "*.c"}));
  EXPECT_FALSE(DockerReferenceIdentity(reference::TrimNamed(name)));
  // The name still has its tag, so with the digest it has both and is refused.
  EXPECT_FALSE(DockerReferenceIdentity(*reference::WithDigest(name, digest::FromBytes(""))));
}

}  // namespace
}  // namespace docker::policyconfiguration
