/*
 * Three tests run against a real store in a scratch directory, each with its own. They turn text
 * into references and check the text that comes back, list the policy scopes of a reference from
 * narrow to wide, and check which kind of error a missing image and a broken store give. The parse
 * table uses "$" for the specifier of the scratch store, whose paths are known only at run time.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "image/localstore/localstore.h"
#include "tests/support/store.h"

namespace localstore {
namespace {

// Both hex parts are 64 characters long. The ID starts with "cafe", so that short prefixes of it
// can also be read as names.
const std::string kID = "cafe" + std::string(60, '0'), kDigest = "sha256:" + std::string(64, 'd');

TEST(StorageReference, Parses) {
  const ScratchStore store;
  ASSERT_TRUE(store->CreateImage(kID, {"docker.io/library/caf:latest"}, "", ""));
  const std::string own = "[vfs@" + store->GraphRoot() + "+" + store->RunRoot() + "]";
  // "cafe" becomes the whole ID, while "caf" stays a name because an image of that name is stored.
  // After an "@" no name is possible, so there "caf" does give the ID, but "ca" is refused.
  const std::pair<std::string, std::string> cases[] = {
      {"$app", "$docker.io/library/app:latest"},
      {"$r.example/a@" + kDigest, "$r.example/a@" + kDigest},
      {"$r.example/a:1@" + kDigest + "@" + kID, "$r.example/a:1@" + kDigest + "@" + kID},
      {"$@" + kID, "$@" + kID},
      {"$app@caf", "$docker.io/library/app:latest@" + kID},
      {"$cafe", "$@" + kID},
      {"$caf", "$docker.io/library/caf:latest"},  // a stored name
      {"$ca", "$docker.io/library/ca:latest"},
      {"$cafe:1", "$docker.io/library/cafe:1"},
      {"$[ignored]app", "$docker.io/library/app:latest"},
      {"[" + store->GraphRoot() + "+" + store->RunRoot() + "]app", "$docker.io/library/app:latest"},
      {"$app@ca", R"("ca" does not look like an image ID or digest: invalid reference)"},
      {"$app@", R"(empty trailing digest or ID in "app@": invalid reference)"},
      {"$", R"("" is an empty reference: invalid reference)"},
      {"$[open", R"(store specifier in "[open" did not end: invalid reference)"},
      {"[vfs@/open", "invalid reference"},
      {"[]app", "invalid reference"},
      {"[@/root]app", "invalid reference"},
      {"[vfs@]app", "invalid reference"},
      {"[vfs@root]app", "path name is not absolute"},
      {"[vfs@/root+run]app", "path name is not absolute"},
  };
  for (const auto& [text, want] : cases) {
    // A failed parse is compared by its message, so one table serves both outcomes.
    const auto parsed = Transport().ParseReference(ReplaceAll(text, "$", own));
    EXPECT_EQ(parsed ? (*parsed)->StringWithinTransport() : parsed.error().Message(),
              ReplaceAll(want, "$", own));
  }
}

TEST(StorageReference, ScopesGoFromTheImageToTheStore) {
  const ScratchStore store;
  const auto reference =
      Transport().ParseStoreReference(store.Shared(), "r.example/a/b:1@" + kDigest + "@" + kID).value();
  // Scopes leave out the run root, unlike the text of a reference.
  const std::string in = "[vfs@" + store->GraphRoot() + "]";
  EXPECT_EQ(reference->PolicyConfigurationIdentity(), in + "r.example/a/b:1@" + kDigest + "@" + kID);
  const std::vector<std::string> scopes = reference->PolicyConfigurationNamespaces();
  EXPECT_THAT(scopes, testing::ElementsAre(in + "r.example/a/b:1@" + kDigest, in + "r.example/a/b:1",
                                           in + "r.example/a/b", in + "r.example/a", in + "r.example", in,
                                           "[" + store->GraphRoot() + "]"));
  // Whatever is offered as a scope must also be accepted as one.
  for (const std::string& scope : scopes)
    EXPECT_TRUE(Transport().ValidatePolicyConfigurationScope(scope)) << scope;
  EXPECT_TRUE(Transport().ValidatePolicyConfigurationScope(reference->PolicyConfigurationIdentity()));
  // These lack a bracket or a root, have a relative root, or carry a suffix that is no full ID or
  // digest, or one too many.
  for (const std::string& bad :
       std::vector<std::string>{"", "/root", "[/root", "[]", "[vfs@]", "[vfs@root]", "[/root]a@1",
                                "[/root]a@" + kID + "@" + kID, "[/root]a@" + kDigest + "@1"}) {
    EXPECT_FALSE(Transport().ValidatePolicyConfigurationScope(bad)) << bad;
  }
}

TEST(StorageReference, ADamagedStoreDoesNotSayThatTheImageIsMissing) {
  const ScratchStore store;
  const auto reference = Transport().ParseStoreReference(store.Shared(), "app").value();
  EXPECT_TRUE(reference->NewImageSource({}, {}).error().Is(ErrImageNotInStore));
  // The list of images is now cut-off JSON. Opening still has to fail, but with another error, so
  // that a caller doesn't take the image for absent.
  store.scratch.Run("cd graph/vfs-images; echo '[{' > images.json; head -c 64 /dev/urandom > images.lock");
  EXPECT_FALSE(reference->NewImageSource({}, {}).error().Is(ErrImageNotInStore));
}

}  // namespace
}  // namespace localstore
