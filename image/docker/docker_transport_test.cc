/*
 * Runs a table of texts through the transport and compares the printed form, the policy identity
 * and the policy scopes with literal strings. It also checks that the two functions that build
 * references refuse names that do not fit their form.
 */
#include "image/docker/docker_transport.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/docker/docker.h"

namespace docker {
namespace {

TEST(DockerReference, Parses) {
  const std::string digest = "@sha256:" + std::string(64, 'a');
  const struct {
    // An empty identity marks a text that must be refused. The scopes are joined with spaces, so
    // their order is checked too.
    std::string text, printed, identity, scopes;  // or the error in place of `printed`
  } cases[] = {
      {"//busybox", "//busybox:latest", "docker.io/library/busybox:latest",
       "docker.io/library/busybox docker.io/library docker.io *.io"},
      {"//h:5000/x" + digest, "//h:5000/x" + digest, "h:5000/x" + digest, "h:5000/x h:5000"},
      {"//a.b/x@@unknown-digest@@", "//a.b/x@@unknown-digest@@", "a.b/x", "a.b *.b"},
      {"//A.b:443/x@@unknown-digest@@", "//A.b:443/x@@unknown-digest@@", "A.b:443/x",
       "A.b:443 a.b/x a.b *.b"},
      {"busybox", "docker: image reference busybox does not start with //", "", ""},
      {"//busybox:1@@unknown-digest@@",
       "docker: image reference \"docker.io/library/busybox:1@@unknown-digest@@\" has unknown digest set but "
       "it contains either a tag or digest",
       "", ""},
      {"//busybox:1" + digest, "Docker references with both a tag and digest are currently not supported", "",
       ""},
  };
  for (const auto& c : cases) {
    const auto reference = Transport().ParseReference(c.text);
    EXPECT_EQ(reference ? (*reference)->StringWithinTransport() : reference.error().Message(), c.printed);
    ASSERT_EQ(bool(reference), !c.identity.empty()) << c.text;
    if (!reference) continue;
    EXPECT_EQ((*reference)->PolicyConfigurationIdentity(), c.identity);
    EXPECT_EQ(Join((*reference)->PolicyConfigurationNamespaces(), " "), c.scopes);
  }
  // Each call breaks the rule of newReference from one side: a bare name without the
  // unknown-digest form, then a tag with it.
  EXPECT_FALSE(NewReference(*reference::ParseNamed("a.b/x")));
  EXPECT_FALSE(NewReferenceUnknownDigest(*reference::ParseNamed("a.b/x:1")));
}

}  // namespace
}  // namespace docker
