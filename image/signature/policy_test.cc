/*
 * Feeds policy texts to the parser and compares the exact error message, or the verdict that
 * follows from the parsed policy. Small helpers wrap a fragment of JSON into a whole document, so
 * that a row of a table shows just the part it is about. Parsing and the search for the policy
 * file come first, then how a context picks the scope that applies and when it refuses. The
 * identity rules come last and are asked directly, without a signature or key.
 */
#include "image/signature/policy.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/signature/image_testing.h"
#include "image/signature/policy_context.h"
#include "image/signature/policy_types.h"
#include "image/transports/transports.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace signature {
namespace {

// Accepts the scope "good" only.
class ScopedTransport : public ImageTransport {
 public:
  std::string Name() const override { return "scoped"; }
  Result<ImageReferencePtr> ParseReference(std::string_view) const override { return Errorf("no parser"); }
  // The parser is expected to put its own message, Unknown key "bad", in place of the one given
  // here. The empty scope would be refused too, yet a row below has it accepted, so this answer
  // must not decide about it.
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    if (scope == "good") return {};
    return Errorf("not shown");
  }
};

std::string Default(const std::string& requirement) { return R"({"default":[)" + requirement + "]}"; }
// A requirement with a rule for identities.
std::string Identity(const std::string& match) {
  // The other members are valid, so an error comes from match, which may be any JSON value, even
  // null. These tests create no file /k: parsing must succeed without it.
  return Default(R"({"type":"signedBy","keyType":"GPGKeys","keyPath":"/k","signedIdentity":)" + match + "}");
}
// The text continues an object that is already open, so it has to be empty or begin with a comma.
std::string SignedBy(const std::string& more) { return Default(R"({"type":"signedBy")" + more + "}"); }
std::string Sigstore(const std::string& more) { return Default(R"({"type":"sigstoreSigned")" + more + "}"); }

TEST(Policy, WhatPolicyFilesMaySay) {
  static const ScopedTransport transport;
  // Static, so that a repeated run in one process registers just once; the comma operator makes
  // the value true whatever Register returns. It has to come before the loop, because scopes of an
  // unregistered transport are not checked, as the row with "nobody" shows.
  static const bool registered = (transports::Register(transport), true);
  ASSERT_TRUE(registered);
  const std::string gpg = R"(,"keyType":"GPGKeys")";
  const std::string fulcio = R"("oidcIssuer":"i","subjectEmail":"e")";
  const struct {
    // An empty error stands for an accepted policy and "*" for a refusal with any message; other
    // texts have to match to the letter.
    std::string policy, error;
  } cases[] = {
      {Default(R"({"type":"insecureAcceptAnything"})"), ""},
      {R"({"default":[{"type":"reject"}],"transports":{}})", ""},
      {"{}", "Default policy is missing"},
      {R"({"default":null})", "List of verification policy requirements must not be empty"},
      {R"({"default":[]})", "List of verification policy requirements must not be empty"},
      {"[]", "JSON object expected, got 91"},
      {R"({"default":[{"type":"reject"}],"default":[{"type":"reject"}]})", "Duplicate key \"default\""},
      {R"({"Default":[{"type":"reject"}]})", "Unknown key \"Default\""},
      {Default(R"({"type":"reject","x":1})"), "Unknown key \"x\""},
      {Default("{}"), "Unknown policy requirement type \"\""},
      {Default(R"({"type":"Reject"})"), "Unknown policy requirement type \"Reject\""},
      {Default(R"({"type":"signedBaseLayer","baseLayerIdentity":{"type":"matchExact"}})"), ""},
      {Default(R"({"type":"signedBaseLayer"})"), "Key \"baseLayerIdentity\" missing in a JSON object"},
      {Default(R"({"type":"signedBaseLayer","baseLayerIdentity":null})"),
       "Unknown policy reference match type \"\""},

      // Scopes.
      {R"({"default":[{"type":"reject"}],"transports":{"nobody":{"any thing":[{"type":"reject"}]}}})", ""},
      {R"({"default":[{"type":"reject"}],"transports":{"scoped":{"":[{"type":"reject"}],"good":[{"type":"reject"}]}}})",
       ""},
      {R"({"default":[{"type":"reject"}],"transports":{"scoped":{"bad":[{"type":"reject"}]}}})",
       "Unknown key \"bad\""},
      {R"({"default":[{"type":"reject"}],"transports":{"scoped":null}})", "JSON object expected, got <nil>"},
      {R"({"default":[{"type":"reject"}],"transports":{"scoped":{"good":[]}}})",
       "List of verification policy requirements must not be empty"},

      // OpenPGP keys.
      {SignedBy(gpg + R"(,"keyPath":"/k")"), ""},
      {SignedBy(gpg + R"(,"keyPaths":[])"), ""},
      {SignedBy(gpg + R"(,"keyData":"aGk=")"), ""},
      {SignedBy(gpg + R"(,"keyData":"?")"), "*"},
      {SignedBy(R"(,"keyType":"X509Certificates","keyPath":"/k")"), ""},
      {SignedBy(R"(,"keyType":"other","keyPath":"/k")"), "Unrecognized keyType value \"other\""},
      {SignedBy(R"(,"keyPath":"/k")"), "invalid keyType \"\""},
      {SignedBy(gpg), "Exactly one of keyPath, keyPaths and keyData must be specified, none of them present"},
      {SignedBy(gpg + R"(,"keyPath":"/k","keyData":"aGk=")"),
       "Exactly one of keyPath, keyPaths and keyData must be specified, more than one present"},
      {SignedBy(gpg + R"(,"keyPath":"")"), "exactly one of keyPath, keyPaths and keyData must be specified"},

      // sigstore.
      {Sigstore(R"(,"keyPath":"/k")"), ""},
      {Sigstore(R"(,"keyDatas":["aGk="],"rekorPublicKeyPath":"/r")"), ""},
      {Sigstore(R"(,"fulcio":{"caPath":"/c",)" + fulcio + R"(},"rekorPublicKeyDatas":["aGk="])"), ""},
      {Sigstore(""), "exactly one of keyPath, keyPaths, keyData, keyDatas and fulcio must be specified"},
      {Sigstore(R"(,"keyPaths":[])"), "\"keyPaths\" contains no entries"},
      {Sigstore(R"(,"keyPath":"/k","rekorPublicKeyPaths":[])"),
       "\"rekorPublickeyPaths\" contains no entries"},
      {Sigstore(R"(,"keyPath":"/k","fulcio":{"caPath":"/c",)" + fulcio + "}"),
       "exactly one of keyPath, keyPaths, keyData, keyDatas and fulcio must be specified"},
      {Sigstore(R"(,"keyPath":"/k","rekorPublicKeyPath":"/r","rekorPublicKeyData":"aGk=")"),
       "at most one of rekorPublickeyPath, rekorPublicKeyPaths, rekorPublickeyData and rekorPublicKeyDatas "
       "can be used simultaneously"},
      {Sigstore(R"(,"fulcio":{"caPath":"/c",)" + fulcio + "}"),
       "At least one of rekorPublickeyPath, rekorPublicKeyPaths, rekorPublickeyData and rekorPublicKeyDatas "
       "must be specified if fulcio is used"},
      {Sigstore(R"(,"fulcio":{"caPath":"/c","caData":"aGk=",)" + fulcio + "}"),
       "caPath and caData cannot be used simultaneously"},
      {Sigstore(R"(,"fulcio":{)" + fulcio + "}"), "At least one of caPath and caData must be specified"},
      {Sigstore(R"(,"fulcio":{"caPath":"/c","subjectEmail":"e"})"), "oidcIssuer not specified"},
      {Sigstore(R"(,"fulcio":{"caPath":"/c","oidcIssuer":"i"})"), "subjectEmail not specified"},
      {Sigstore(R"(,"fulcio":null)"), "JSON object expected, got <nil>"},

      // Identities.
      {Identity(R"({"type":"matchExact"})"), ""},
      {Identity(R"({"type":"matchRepository","x":1})"), "Unknown key \"x\""},
      {Identity("null"), "Unknown policy reference match type \"\""},
      {Identity(R"({"type":"exactReference","dockerReference":"busybox:latest"})"), ""},
      {Identity(R"({"type":"exactReference","dockerReference":"busybox"})"),
       "dockerReference \"busybox\" contains neither a tag nor digest"},
      {Identity(R"({"type":"exactReference","dockerReference":"UPPER"})"), "*"},
      {Identity(R"({"type":"exactRepository","dockerRepository":"busybox"})"), ""},
      {Identity(R"({"type":"remapIdentity","prefix":"host:5000","signedPrefix":"host/ns/repo"})"), ""},
      {Identity(R"({"type":"remapIdentity","prefix":"host/ns:tag","signedPrefix":"host"})"),
       "prefix \"host/ns:tag\" is not valid"},
      {Identity(R"({"type":"remapIdentity","prefix":"host","signedPrefix":""})"), "prefix \"\" is not valid"},
      {Identity(R"({"type":"remapIdentity","prefix":"host/NS","signedPrefix":"host"})"),
       "prefix \"host/NS\" is not valid"},

      // No JSON at all.
      {Default(R"({"type":"reject"})") + "x", "*"},
      {std::string(100'000, '['), "*"},
      {Default(std::string(100'000, '[')), "*"},
  };
  for (const auto& c : cases) {
    const auto policy = NewPolicyFromBytes(c.policy);
    // Two rows hold 100000 opening brackets, which would flood the output of a failure. Nesting
    // that deep has to end in an error, not in an exhausted stack.
    const std::string shown = c.policy.substr(0, 300);
    if (c.error == "*") {
      EXPECT_FALSE(policy) << shown;
    } else {
      EXPECT_EQ(MessageOf(policy), c.error) << shown;
    }
    // Malformed JSON has to carry this type too, so that a caller can tell a bad policy from one
    // that could not be read; the missing file in the next test is the counterpart.
    EXPECT_TRUE(policy || policy.error().As<InvalidPolicyFormatError>()) << shown;
  }
}

TEST(Policy, FilesAndWhereTheyAre) {
  const Scratch scratch;
  scratch.Write("list", "[]");
  const std::string list = scratch.Path("list");
  EXPECT_EQ(MessageOf(NewPolicyFromFile(list)),
            "invalid policy in \"" + list + "\": JSON object expected, got 91");
  const auto missing = NewPolicyFromFile(scratch.Path("missing"));
  // A file that does not exist must remain recognizable as such and not pass for a malformed
  // policy.
  EXPECT_TRUE(IsNotExist(missing.error()));
  EXPECT_FALSE(missing.error().As<InvalidPolicyFormatError>());

  const std::string home = scratch.Path("home");
  // The path under home is only a name so far, so the lookup falls back to the system's file. This
  // check and the next have to stay ahead of the command that creates the user's file.
  EXPECT_EQ(defaultPolicyPathWithHomeDir({}, home), "/etc/vantor/policy.json");
  EXPECT_EQ(defaultPolicyPathWithHomeDir({.RootForImplicitAbsolutePaths = "/r"}, home),
            "/r/etc/vantor/policy.json");
  scratch.Run("mkdir -p home/.config/vantor && touch home/.config/vantor/policy.json");
  // Once the user's file exists it wins over the system's, and the root is not put in front of it.
  EXPECT_EQ(defaultPolicyPathWithHomeDir({.RootForImplicitAbsolutePaths = "/r"}, home),
            home + "/.config/vantor/policy.json");
  // An explicit path wins even over the user's file, and comes back as it is although no such file
  // was made.
  EXPECT_EQ(defaultPolicyPathWithHomeDir({.SignaturePolicyPath = "named"}, home), "named");
  EXPECT_EQ(defaultPolicyPathWithHomeDir({}, ""), "/etc/vantor/policy.json");
}

// The search goes from the full name to the repository, its namespaces and the host, then to
// wildcards, the empty scope and at last the default. The first scope found decides alone: in the
// first row the tagged name accepts, so the host's reject does not count. Scopes match whole
// components, so host.example/n does not cover host.example/ns.
TEST(PolicyContext, TheMostSpecificScopeCounts) {
  const std::string reject = R"([{"type":"reject"}])", accept = R"([{"type":"insecureAcceptAnything"}])";
  const struct {
    // The scopes are the inside of the docker object, the fallback is the default list. The
    // fallback is the opposite of the expected verdict except in the two rows where no scope
    // applies, those with other.example and port 5000, so a lookup that misses its scope is
    // noticed.
    std::string name, scopes, fallback;
    bool allowed;
  } cases[] = {
      {"host.example/ns/repo:tag", "\"host.example/ns/repo:tag\":" + accept + ",\"host.example\":" + reject,
       reject, true},
      {"host.example/ns/repo:tag", "\"host.example/ns/repo\":" + accept + ",\"host.example/ns\":" + reject,
       reject, true},
      {"host.example/ns/repo:tag", "\"host.example\":" + accept + ",\"\":" + reject, reject, true},
      {"host.example/ns/repo:tag", "\"*.example\":" + reject + ",\"\":" + accept, accept, false},
      {"host.example/ns/repo:tag", "\"host.example/n\":" + accept + ",\"\":" + reject, accept, false},
      {"host.example/ns/repo:tag", "\"other.example\":" + reject, accept, true},
      {"host.example/ns/repo:tag", "\"host.example\":" + reject, accept, false},
      // However the registry is written; first as it is, and wildcards last.
      {"HOST.example/ns/repo:Tag", "\"host.example/ns/repo:Tag\":" + reject, accept, false},
      {"host.example:443/ns/repo:tag", "\"host.example/ns\":" + reject + ",\"*.example\":" + accept, accept,
       false},
      {"Host.example:443/ns/repo:tag", "\"Host.example:443\":" + accept + ",\"host.example\":" + reject,
       reject, true},
      {"host.example:443/ns/repo:tag",
       "\"host.example:443\":" + reject + ",\"host.example/ns/repo:tag\":" + accept, accept, false},
      {"host.EXAMPLE/ns/repo:tag", "\"*.example\":" + reject, accept, false},
      {"host.example:5000/ns/repo:tag", "\"host.example\":" + reject, accept, true},
      // All requirements count.
      {"host.example/ns/repo:tag", R"("":[{"type":"insecureAcceptAnything"},{"type":"reject"}])", accept,
       false},
  };
  // The spelling as given is tried up to its host before the usual one. So
  // host.example:443/ns/repo:tag is rejected by the scope host.example:443, although the longer
  // host.example/ns/repo:tag would accept it. Port 5000 is not dropped in the usual spelling, so
  // host.example does not cover it.
  for (const auto& c : cases) {
    const auto policy =
        NewPolicyFromBytes("{\"default\":" + c.fallback + ",\"transports\":{\"docker\":{" + c.scopes + "}}}");
    ASSERT_TRUE(policy) << MessageOf(policy);
    TestImage image(c.name);
    const Status answer = NewPolicyContext(*policy)->IsRunningImageAllowed({}, image);
    // The message repeats the name as the row writes it: HOST.example stays in capitals, and the
    // usual spelling serves the lookup alone.
    EXPECT_EQ(MessageOf(answer),
              c.allowed ? "" : "Running image docker://" + c.name + " is rejected by policy.")
        << c.scopes;
    EXPECT_TRUE(answer || answer.error().As<PolicyRequirementError>());
  }
}

TEST(PolicyContext, RefusesWithoutRequirementsAndAfterItsEnd) {
  TestImage image("busybox:latest");
  // The parser refuses an empty list, but code can still build such a policy. It must not pass as
  // one whose requirements are all met.
  const auto empty = NewPolicyContext({});
  EXPECT_EQ(MessageOf(empty->IsRunningImageAllowed({}, image)),
            "List of verification policy requirements must not be empty");
  // This requirement parses, so the refusal has to come from the evaluation.
  const auto base_layer =
      NewPolicyFromBytes(Default(R"({"type":"signedBaseLayer","baseLayerIdentity":{"type":"matchExact"}})"));
  EXPECT_EQ(MessageOf(NewPolicyContext(*base_layer)->IsRunningImageAllowed({}, image)),
            "signedBaseLayer not implemented yet!");
  // Asking twice shows that an answer leaves the context ready for another question. Destroy ends
  // it for good: after that, a question and a second Destroy give the same state error.
  const auto context = NewPolicyContext(InsecureAcceptAnythingPolicy());
  EXPECT_EQ(MessageOf(context->IsRunningImageAllowed({}, image)), "");
  EXPECT_EQ(MessageOf(context->IsRunningImageAllowed({}, image)), "");
  EXPECT_EQ(MessageOf(context->Destroy()), "");
  const std::string ended = "Invalid PolicyContext state, expected \"Ready\", found \"Destroyed\"";
  EXPECT_EQ(MessageOf(context->IsRunningImageAllowed({}, image)), ended);
  EXPECT_EQ(MessageOf(context->Destroy()), ended);
}

// The two names in a row are not interchangeable: under matchRepoDigestOrExact an image named by
// its digest accepts a signed tag, yet an image named by a tag does not accept a signed digest.
TEST(PolicyReferenceMatch, WhichSignedNamesSpeakOfTheImage) {
  // A SHA-256 digest has 64 hex digits. A shorter one would not parse, and the rows that expect a
  // mismatch would pass without testing the rule.
  const std::string digest = "@sha256:" + std::string(64, 'a'), other = "@sha256:" + std::string(64, 'b');
  const auto match = [](const std::string& json) {
    const auto policy = NewPolicyFromBytes(Identity(json));
    EXPECT_TRUE(policy) << MessageOf(policy);
    // Returns a copy of the shared pointer, so the rule outlives the policy it was parsed into.
    return dynamic_cast<const prSignedBy&>(*policy->Default[0]).SignedIdentity;
  };
  // With remap, mirror.example/ns/repo:1 has its first 17 characters replaced and becomes
  // a.example/ns/repo:1. With short_remap it becomes ns/repo:1, which must match nothing, because
  // the result is not completed with a default registry as signed names are. The prefix of
  // host_remap has a port, so mirror.example/repo:1 keeps its name, while
  // mirror.example:443/repo:V1 becomes a.example/repo:V1.
  const std::string
      exact = R"({"type":"matchExact"})",
      standard = R"({"type":"matchRepoDigestOrExact"})", repository = R"({"type":"matchRepository"})",
      one = R"({"type":"exactReference","dockerReference":"a.example/x:1"})",
      one_repository = R"({"type":"exactRepository","dockerRepository":"a.example/x"})",
      remap = R"({"type":"remapIdentity","prefix":"mirror.example/ns","signedPrefix":"a.example/ns"})",
      short_remap = R"({"type":"remapIdentity","prefix":"mirror.example/ns","signedPrefix":"ns"})",
      host_remap = R"({"type":"remapIdentity","prefix":"Mirror.example:443","signedPrefix":"a.example"})";
  const struct {
    // For an image named by its digest, matchRepoDigestOrExact compares just the repositories, so
    // even another signed digest matches. A signed name with neither tag nor digest can match
    // under the two repository rules alone.
    std::string match, image, signed_name;
    bool answer;
  } cases[] = {
      {exact, "busybox:1", "docker.io/library/busybox:1", true},
      {exact, "busybox:1", "busybox:2", false},
      {exact, "busybox", "busybox", false},
      {exact, "busybox" + digest, "busybox:1", false},
      {exact, "busybox" + digest, "busybox" + digest, true},
      {standard, "busybox:1", "busybox:1", true},
      {standard, "busybox:1", "busybox:2", false},
      {standard, "busybox:1", "busybox", false},
      {standard, "busybox:1", "busybox" + digest, false},
      {standard, "busybox" + digest, "busybox:any", true},
      {standard, "busybox" + digest, "busybox" + other, true},
      {standard, "busybox" + digest, "busybox", false},
      {standard, "busybox" + digest, "other:any", false},
      {standard, "busybox", "busybox:1", false},
      {standard, "busybox:1", "NOT A NAME", false},
      {repository, "busybox:1", "busybox:2", true},
      {repository, "busybox:1", "busybox", true},
      {repository, "busybox:1", "evil/busybox:1", false},
      {one, "anything:9", "a.example/x:1", true},
      {one, "a.example/x:2", "a.example/x:2", false},
      {one, "a.example/x:1", "a.example/x", false},
      {one_repository, "anything:9", "a.example/x:7", true},
      {one_repository, "anything:9", "a.example/x/y:7", false},
      {remap, "mirror.example/ns/repo:1", "a.example/ns/repo:1", true},
      {remap, "mirror.example/ns/repo:1", "a.example/ns/repo:2", false},
      {remap, "mirror.example/ns/repo:1", "mirror.example/ns/repo:1", false},
      {remap, "mirror.example/ns2/repo:1", "a.example/ns2/repo:1", false},
      {remap, "mirror.example/ns2/repo:1", "mirror.example/ns2/repo:1", true},
      {remap, "mirror.example/ns" + digest, "a.example/ns:1", true},
      {short_remap, "mirror.example/ns/repo:1", "ns/repo:1", false},
      // However the registry is written, but not in what was signed.
      {remap, "MIRROR.example/ns/repo:1", "a.example/ns/repo:1", true},
      {remap, "MIRROR.example/ns/repo:1", "MIRROR.example/ns/repo:1", false},
      {remap, "mirror.example:443/ns" + digest, "a.example/ns:1", true},
      {remap, "mirror.example/ns/repo:1", "A.example:443/ns/repo:1", false},
      {host_remap, "mirror.example:443/repo:V1", "a.example/repo:V1", true},
      {host_remap, "mirror.example/repo:1", "a.example/repo:1", false},
      {host_remap, "mirror.example/repo:1", "mirror.example/repo:1", true},
      {host_remap, "mirror.example:5000/repo:1", "a.example/repo:1", false},
      {host_remap, "mirror.example:5000/repo:1", "mirror.example:5000/repo:1", true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(match(c.match)->matchesDockerReference(TestImage(c.image), c.signed_name), c.answer)
        << c.match << " " << c.image << " " << c.signed_name;
  }
}

}  // namespace
}  // namespace signature
