// Signing and checking, beside GnuPG.
#include <gmock/gmock.h>

#include "base/text.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/registry.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Drives the ferrik program through shell scripts and compares its exit status, messages and files
// with what is expected. A scratch home holds the keys, manifests and signatures, and each step of
// a test builds on files that earlier steps left there, so the order of calls matters. The first
// two tests make a GnuPG key, pass its fingerprint to ferrik for signing, then check the result
// with gpg, with ferrik itself or by a policy at copy time. The last two cover the generation of
// key pairs and the errors for bad arguments.
TEST(Signing, AgreesWithGnuPG) {
  const Ferrik ferrik;
  // Only the fingerprint may reach stdout, since all of it becomes an argument later. awk
  // therefore stops at the first fpr record, the primary key's, and prints no newline. The
  // passphrase file does end in one, from echo, which is not part of the key's passphrase.
  const std::string fingerprint = ferrik.home.Run(
      "export GNUPGHOME=$PWD/.gnupg; mkdir -m 700 .gnupg; gpg -q --batch --passphrase secret --quick-gen-key "
      "me; "
      "gpg --export me > keys; gpg --with-colons -k me | awk -F: '/^fpr/ {printf \"%s\", $10; exit}'; "
      "cp " SOURCE "/examples/hello/manifest.json .; echo secret > passphrase");
  ferrik.Output({"standalone-sign", "manifest.json", "reg.test/a:v1", fingerprint, "-o", "signature",
                 "--passphrase-file=passphrase"});
  EXPECT_THAT(ferrik.home.Run("GNUPGHOME=$PWD/.gnupg gpg --decrypt signature 2> /dev/null"),
              HasSubstr("\"docker-manifest-digest\":\"" + kHelloDigest + "\""));
  // Also expected when the caller says "any": the message names the key that signed, not the
  // argument.
  const std::string verified =
      fmt::format("Signature verified using fingerprint {}, digest {}\n", fingerprint, kHelloDigest);
  // Joins both streams, so that success and failure can be checked alike.
  const auto verify = [&](const std::string& reference, const std::string& keys,
                          std::vector<std::string> more) {
    more.insert(more.begin(), {"standalone-verify", "manifest.json", reference, keys, "signature"});
    const auto outcome = ferrik.Run(more);
    return outcome.out + outcome.err;
  };
  EXPECT_EQ(verify("reg.test/a:v1", fingerprint, {}), verified);
  EXPECT_EQ(verify("reg.test/a:v1", "any", {"--public-key-file=keys"}), verified);
  EXPECT_THAT(verify("reg.test/a:v1", "any", {}),
              HasSubstr("Cannot use any fingerprint without a public key file"));
  // "any" is a wildcard only when it stands alone; in this list it does not match, though the key
  // file is the one that sufficed above.
  EXPECT_THAT(verify("reg.test/a:v1", "any,x", {"--public-key-file=keys"}),
              HasSubstr("Error verifying signature: "));
  // The manifest is unchanged, but the signature covers the reference too, so another tag fails.
  EXPECT_THAT(verify("reg.test/a:v2", fingerprint, {}), HasSubstr("Error verifying signature: "));
  EXPECT_THAT(ferrik.Output({"untrusted-signature-dump-without-verification", "signature"}),
              StartsWith("{\n    \"UntrustedDockerManifestDigest\": \"" + kHelloDigest + "\",\n"));
  // gpg leaves an agent running in the background for this home directory.
  ferrik.home.Run("GNUPGHOME=$PWD/.gnupg gpgconf --kill all");
}

// One image under several names, also of registries that share a lookaside.
TEST(Signing, KeepsASignatureForEachName) {
  const docker::TestRegistry registry, other;
  const Ferrik ferrik;
  // The key has an empty passphrase because sign() below passes none.
  const std::string key = ferrik.home.Run(
      "export GNUPGHOME=$PWD/.gnupg; mkdir -m 700 .gnupg registries.d; "
      "gpg -q --batch --passphrase '' --quick-gen-key me; gpg --export me > keys; "
      "gpg --with-colons -k me | awk -F: '/^fpr/ {printf \"%s\", $10; exit}'");
  ferrik.home.Write("registries.d/all.yaml",
                    "default-docker: {lookaside: 'file://" + ferrik.home.Path("signatures") + "'}");
  // With matchExact a signature counts only for the very name and tag it was made for, so one for
  // app:1.0 does not admit app:latest.
  ferrik.home.Write("signed.json", R"({"default": [{"type": "reject"}], "transports": {"docker": {"": [
    {"type": "signedBy", "keyType": "GPGKeys", "keyPath": "keys", "signedIdentity": {"type": "matchExact"}}]}}})");
  // The path and the content are the same throughout; the tag or the host differs. The lookaside
  // path has no host in it, so all signatures land in one directory.
  const std::vector<std::string> images = {"docker://" + registry.Host() + "/app:1.0",
                                           "docker://" + registry.Host() + "/app:latest",
                                           "docker://" + other.Host() + "/app:1.0"};
  const auto sign = [&](const std::string& source, const std::string& image) {
    ferrik.Output({"--registries.d=registries.d", "copy", "-q", "--src-tls-verify=false",
                   "--dest-tls-verify=false", "--sign-by=" + key, source, image});
  };
  // Gives "0 " on success: the exit status, then an empty message.
  const auto fetch = [&](const std::string& image) {
    return ferrik.Failure({"--registries.d=registries.d", "--policy=signed.json", "copy", "-q",
                           "--src-tls-verify=false", image, "dir:out"});
  };
  for (const std::string& image : images) sign(kHello, image);
  // Signing the same name again must not add a fourth signature.
  sign(images[0], images[0]);
  // Fetching starts after all the signing, so a signature that displaced an earlier one would show
  // here.
  for (const std::string& image : images) EXPECT_EQ(fetch(image), "0 ");
  EXPECT_EQ(ferrik.home.Run("ls signatures/app@*"), "signature-1\nsignature-2\nsignature-3\n");

  // Both tags in this registry name one digest, so their two signatures go with it. Of three files
  // one is left, numbered from 1 again, and it must be the other registry's.
  ferrik.Output({"--registries.d=registries.d", "delete", "--tls-verify=false", images[0]});
  EXPECT_EQ(fetch(images[2]), "0 ");
  EXPECT_EQ(ferrik.home.Run("ls signatures/app@*"), "signature-1\n");
  ferrik.home.Run("GNUPGHOME=$PWD/.gnupg gpgconf --kill all");
}

TEST(Signing, NeverOverwritesKeys) {
  const Ferrik ferrik;
  // linked.private is a dangling link: a check that follows links would find nothing there, and
  // writing would then create "nowhere".
  ferrik.home.Run("touch empty; ln -s nowhere linked.private; touch there.pub");
  const auto generate = [&](const std::string& prefix) {
    return ferrik.Failure({"generate-sigstore-key", "--output-prefix=" + prefix, "--passphrase-file=empty"});
  };
  EXPECT_EQ(ferrik.Failure({"generate-sigstore-key", "--output-prefix=k"}),
            "1 \"Cannot prompt for a passphrase for key k.private, standard input is not a TTY\"");
  // No room for the file, as on a full disk.
  EXPECT_THAT(
      ferrik.home.Run("(trap '' XFSZ; ulimit -f 0; " FERRIK
                      " generate-sigstore-key --output-prefix=k --passphrase-file=empty || true) 2>&1 | cat"),
      HasSubstr("file too large"));
  // Works only if neither failed attempt above left a k.private or k.pub behind.
  EXPECT_EQ(generate("k"), "0 ");
  EXPECT_EQ(ferrik.home.Run("stat -c '%a %n' k.*"), "600 k.private\n644 k.pub\n");
  // Both files exist now, and the public one is reported.
  EXPECT_EQ(generate("k"), R"(1 "Refusing to overwrite existing \"k.pub\"")");
  EXPECT_EQ(generate("there"), R"(1 "Refusing to overwrite existing \"there.pub\"")");
  EXPECT_THAT(generate("linked"), HasSubstr(R"(Refusing to overwrite existing \"linked.private\")"));
  // A refusal must leave nothing behind: no target made through the link and no lone half of a
  // pair. ls fails when names are missing, hence the "|| true".
  EXPECT_EQ(ferrik.home.Run("ls nowhere linked.pub there.private 2> /dev/null || true"), "");
}

TEST(Signing, SaysWhatIsWrong) {
  const Ferrik ferrik;
  // A readable file, so that the case with an unknown key gets as far as looking for the key.
  ferrik.home.Write("manifest", "{}");
  const struct {
    std::vector<std::string> arguments;
    // The message without the status and the outer quotes, which the loop adds. Quotes inside it
    // are written escaped, as ferrik prints them. Where a case has two faults, the text also fixes
    // which is found first: "any" without a key file is reported before the missing manifest.
    std::string want;
  } cases[] = {
      {{"standalone-sign", "manifest", "a:1", "-o", "signature"},
       "Usage: ferrik standalone-sign manifest docker-reference key-fingerprint -o signature"},
      {{"standalone-sign", "manifest", "a:1", "ABCD"},
       "Usage: ferrik standalone-sign manifest docker-reference key-fingerprint -o signature"},
      {{"standalone-sign", "missing", "a:1", "ABCD", "-o", "signature"},
       "Error reading missing: open missing: no such file or directory"},
      {{"standalone-sign", "manifest", "a:1", "0123456789ABCDEF", "-o", "signature"},
       R"(Error creating signature: key \"0123456789ABCDEF\" not found)"},
      {{"standalone-verify", "manifest", "a:1", "ABCD"},
       "Usage: ferrik standalone-verify manifest docker-reference key-fingerprint signature"},
      {{"standalone-verify", "missing", "a:1", "any", "missing"},
       "Cannot use any fingerprint without a public key file"},
      {{"untrusted-signature-dump-without-verification"},
       "Usage: ferrik untrusted-signature-dump-without-verification signature"},
      {{"generate-sigstore-key", "more", "--output-prefix=k"},
       "Usage: generate-sigstore-key --output-prefix PREFIX"},
  };
  for (const auto& c : cases) EXPECT_EQ(ferrik.Failure(c.arguments), "1 \"" + c.want + "\"");
}

}  // namespace
