// GnuPG itself makes the keys and the messages, and checks ours.
#include "image/signature/simple_signing.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text.h"
#include "base/time.h"
#include "image/signature/image_testing.h"
#include "image/signature/policy_context.h"
#include "image/signature/policy_types.h"
#include "image/signature/signer.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace signature {
namespace {

const std::string kManifest = R"({"schemaVersion":2})";
// Computed from the manifest above, so the two cannot drift apart. It has to stay below kManifest,
// as globals of one file are initialized in the order of their definitions.
const std::string kDigest = digest::FromBytes(kManifest).String();
const std::string kName = "registry.example/ns/repo:1";

// Glues the JSON together without escaping or checking anything, so that a case can pass a
// malformed digest or name. The optional part is raw JSON and may be "null" or hold repeated keys.
std::string Payload(const std::string& digest = kDigest, const std::string& name = kName,
                    const std::string& optional = "{}") {
  return R"({"critical":{"type":"pellam container signature","image":{"docker-manifest-digest":")" + digest +
         R"("},"identity":{"docker-reference":")" + name + R"("}},"optional":)" + optional + "}";
}

// A keyring with several owners: "plain" signs with its primary key, "sub" with a subkey, "locked" has a
// passphrase, "revoked" and "expired" were good once, "other" is in nobody's policy.
class Gpg {
 public:
  // Signatures are made before the revocation is imported, as GnuPG does not sign with a revoked
  // key. "expired" signs on the second day of its ten, by a faked clock; "old" never expires, but
  // its signature in short.sig lasted one day. The primary key of "sub" can only certify, which
  // leaves signing to the subkey. GnuPG puts a colon before the first line of a stored revocation
  // certificate against accidental use, and sed removes it. trusted.gpg has every key except
  // "other".
  Gpg() {
    // Set before the script runs, and kept for the tests: each gpg started later, by them or by
    // the code under test, inherits it unless told otherwise.
    setenv("GNUPGHOME", home.Path("home").c_str(), 1);
    home.Run(R"(
      mkdir -m 700 home
      gpg() { command gpg --batch --quiet --no-tty --pinentry-mode loopback "$@" 2>>log; }
      for name in plain revoked other; do gpg --passphrase '' --quick-gen-key $name ed25519 sign never; done
      gpg --passphrase secret --quick-gen-key locked ed25519 sign never
      gpg --passphrase '' --quick-gen-key sub ed25519 cert never
      fingerprint() { gpg --with-colons --list-keys $1 | awk -F: '$1 == "fpr" { print $10 }' | head -$2 | tail -1; }
      gpg --passphrase '' --quick-add-key $(fingerprint sub 1) ed25519 sign never
      gpg --faked-system-time 20200101T000000 --passphrase '' --quick-gen-key expired ed25519 sign 10d
      printf '%s' "$PAYLOAD" >payload
      for name in plain sub revoked expired other locked; do
        time=; [ $name != expired ] || time='--faked-system-time 20200102T000000'
        gpg $time --passphrase secret -u $name --sign -o $name.sig payload
        fingerprint $name 1 >$name.fpr
      done
      gpg --faked-system-time 20200101T000000 --passphrase '' --quick-gen-key old ed25519 sign never
      gpg --faked-system-time 20200102T000000 --default-sig-expire 1d -u old --sign -o short.sig payload
      fingerprint sub 2 >subkey.fpr
      sed 's/^:---/---/' home/openpgp-revocs.d/$(cat revoked.fpr).rev | gpg --import
      gpg --export plain sub revoked expired locked old >trusted.gpg
      gpg --export --armor plain >plain.asc
    )");
  }
  // The body of a destructor runs before the members are destroyed, so the agent is stopped while
  // its home directory still exists.
  ~Gpg() { home.Run("gpgconf --kill gpg-agent"); }

  // The fingerprint of the primary key, even for "sub", whose signatures come from the subkey.
  // That one is stored under the name "subkey".
  std::string Fingerprint(const std::string& name) const {
    return std::string(TrimSpace(home.Read(name + ".fpr")));
  }
  // What gpg makes of the text.
  std::string Make(const std::string& text, const std::string& options = "-u plain --sign") const {
    // With no file name among the options, gpg reads the text from standard input and writes a
    // binary message to standard output. Its diagnostics go to the log and cannot mix with the
    // message.
    return home.Run("gpg --batch --quiet --no-tty " + options + " 2>>log", text);
  }

  const Scratch home;
};

// All tests share one keyring, because making the keys takes many runs of gpg. A test that changes
// the keyring's configuration or the environment has to put it back.
class SimpleSignatures : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The script of Gpg writes this variable to the file it signs, so it must be set before the
    // object is made.
    setenv("PAYLOAD", Payload().c_str(), 1);
    gpg_ = new Gpg;
  }
  static void TearDownTestSuite() {
    // The destructor calls gpgconf, which finds the right agent through GNUPGHOME, so the variable
    // is removed afterwards.
    delete gpg_;
    unsetenv("GNUPGHOME");
  }

  // Asks a policy that trusts the keys of a file.
  static Status Ask(const std::vector<std::string>& signatures, const std::string& keys = "trusted.gpg",
                    const std::string& key_type = "GPGKeys", const Context& ctx = {}) {
    // The policy has a single requirement, and the image always has the same name and manifest, so
    // the verdict depends on the signatures, the keys and the context. The policy is dereferenced
    // unchecked: the key type must be one that the parser lets through.
    auto policy = NewPolicyFromBytes(R"({"default":[{"type":"signedBy","keyType":")" + key_type +
                                     R"(","keyPath":")" + gpg_->home.Path(keys) + "\"}]}");
    TestImage image(kName, kManifest);
    for (const std::string& signature : signatures) image.signatures.push_back(::SimpleSigning{signature});
    return NewPolicyContext(*policy)->IsRunningImageAllowed(ctx, image);
  }

  static Gpg* gpg_;
};
Gpg* SimpleSignatures::gpg_;

TEST_F(SimpleSignatures, VerdictsOfAPolicy) {
  std::string damaged = gpg_->home.Read("plain.sig");
  // Flips one bit near the end and keeps the length. Where the damage is noticed depends on the
  // packet it hits, so the case does not ask for a certain message.
  damaged[damaged.size() - 5] ^= 1;
  // A star at the end of an expected error means that only the text before it must match. The star
  // alone takes any refusal, for errors whose wording comes from GnuPG or varies.
  const std::string invalid = "Invalid GPG signature: *", unknown = "*";
  // Edits the finished text, which gives payloads that the parameters of Payload cannot express,
  // such as one without the "optional" key or with another type.
  const auto critical = [](const std::string& replaced, const std::string& by) {
    return ReplaceAll(Payload(), replaced, by);
  };
  // An empty error means that the image is allowed. The first group varies the OpenPGP message,
  // the second the JSON inside a properly signed one, the last what the policy compares. The bomb
  // unpacks to 50 MiB, or 52428800 bytes, against a limit of 4194304. Among the timestamps, 1e3
  // counts as the integer 1000, while 1.5 and 1e300 are refused.
  const struct {
    std::string what, signature, error;
  } cases[] = {
      {"plain", gpg_->home.Read("plain.sig"), ""},
      {"subkey", gpg_->home.Read("sub.sig"), ""},
      {"uncompressed", gpg_->Make(Payload(), "-u plain -z0 --sign"), ""},
      {"with bzip2", gpg_->Make(Payload(), "-u plain --compress-algo bzip2 --sign"), ""},
      {"not in the policy", gpg_->home.Read("other.sig"), invalid},
      {"revoked", gpg_->home.Read("revoked.sig"), invalid},
      {"expired", gpg_->home.Read("expired.sig"), invalid},
      {"expired signature", gpg_->home.Read("short.sig"), invalid},
      {"damaged", damaged, unknown},
      {"empty", "", unknown},
      {"no message", "hello", unknown},
      {"two signers", gpg_->Make(Payload(), "-u plain -u sub --sign"), "Unexpected GPG signature count 2"},
      {"no signature", gpg_->Make(Payload(), "--store"), "Unexpected GPG signature count 0"},
      {"detached", gpg_->Make(Payload(), "-u plain --detach-sign"), unknown},
      {"encrypted",
       gpg_->Make(Payload(), "--pinentry-mode loopback --passphrase x -u plain --sign --symmetric"), unknown},
      {"bomb", gpg_->home.Run("head -c 50M /dev/zero | gpg --batch --quiet --no-tty -u plain -z9 --sign"),
       "the signed text exceeds the maximum allowed size of 4194304 bytes"},

      {"more in the optional part",
       gpg_->Make(Payload(kDigest, kName, R"({"x":[1],"creator":"c","timestamp":1e3})")), ""},
      {"optional is null", gpg_->Make(Payload(kDigest, kName, "null")), "JSON object expected, got <nil>"},
      {"no optional", gpg_->Make(critical(R"(,"optional":{})", "")),
       "Key \"optional\" missing in a JSON object"},
      {"repeated", gpg_->Make(Payload(kDigest, kName, R"({"x":1,"x":2})")), "Duplicate key \"x\""},
      {"fraction", gpg_->Make(Payload(kDigest, kName, R"({"timestamp":1.5})")),
       "Field optional.timestamp is not is not an integer"},
      {"beyond any time", gpg_->Make(Payload(kDigest, kName, R"({"timestamp":1e300})")),
       "Field optional.timestamp is not is not an integer"},
      {"type", gpg_->Make(critical("pellam", "other")),
       "Unrecognized signature type other container signature"},
      {"no type", gpg_->Make(critical("\"pellam container signature\"", "null")),
       "Unrecognized signature type "},
      {"more in the critical part", gpg_->Make(critical(R"({"type")", R"({"x":1,"type")")),
       "Unknown key \"x\""},
      {"no JSON", gpg_->Make("hello"), unknown},
      {"digest", gpg_->Make(Payload("sha256:123")),
       "invalid docker-manifest-digest value \"sha256:123\": invalid digest length"},

      // The digest is looked at first.
      {"other manifest", gpg_->Make(Payload(digest::FromBytes("other").String(), "other:1")),
       "Signature for digest " + digest::FromBytes("other").String() + " does not match"},
      {"other name", gpg_->Make(Payload(kDigest, "registry.example/ns/repo:2")),
       "Signature for identity \"registry.example/ns/repo:2\" is not accepted"},
      {"no name", gpg_->Make(Payload(kDigest, "NO NAME")),
       "Signature for identity \"NO NAME\" is not accepted"},
  };
  for (const auto& c : cases) {
    const Status answer = Ask({c.signature});
    const std::string why = MessageOf(answer);
    // For "Invalid GPG signature: *" the prefix is all but the last character. For "*" it is empty
    // and fits every message, so the check that the answer is a refusal carries the case.
    if (c.error.ends_with('*')) {
      EXPECT_FALSE(answer) << c.what;
      EXPECT_TRUE(why.starts_with(c.error.substr(0, c.error.size() - 1))) << c.what << ": " << why;
    } else {
      EXPECT_EQ(why, c.error) << c.what;
    }
  }
}

// A good signature of one text never vouches for another one in the same message.
TEST_F(SimpleSignatures, TextBesideTheSignedOne) {
  // The signed text names a foreign digest, and the text with the right digest is only stored. A
  // verifier that took the signer from one part and the contents from the other would allow the
  // image.
  const std::string other = Payload(digest::FromBytes("other").String());
  // Without compression the packets of both messages lie side by side; with it, each message is
  // wrapped in a packet of its own.
  for (const std::string compression : {"-z0", "-z6"}) {
    const std::string good = gpg_->Make(other, "-u plain --sign " + compression),
                      evil = gpg_->Make(Payload(), "--store " + compression);
    // Both orders are tried, since a reader might keep the first text or the last one.
    EXPECT_FALSE(Ask({good + evil})) << compression;
    EXPECT_FALSE(Ask({evil + good})) << compression;
  }
}

TEST_F(SimpleSignatures, OneGoodSignatureIsEnough) {
  // The trusted key has signed all three, so the last two are refused for their contents alone.
  const std::string good = gpg_->home.Read("plain.sig"), bad = gpg_->Make(Payload("x")),
                    worse = gpg_->Make("{}");
  // The good signature comes last, which shows that a refusal does not end the search.
  EXPECT_EQ(MessageOf(Ask({bad, good})), "");
  EXPECT_EQ(MessageOf(Ask({})), "A signature was required, but no signature exists");
  const Status none = Ask({bad, worse});
  EXPECT_EQ(
      MessageOf(none),
      "None of the signatures were accepted, reasons: invalid docker-manifest-digest value \"x\": invalid "
      "digest format; Key \"critical\" missing in a JSON object");
  // The type tells a verdict on the signatures from a failure to reach one.
  EXPECT_TRUE(none.error().As<PolicyRequirementError>());
  // Those whose name may fit are asked first.
  const std::string other = digest::FromBytes("other").String();
  // The signature for "other:1" is passed first, yet its reason comes last: the other one carries
  // the image's name and is asked before it.
  EXPECT_EQ(MessageOf(Ask({gpg_->Make(Payload(kDigest, "other:1")), gpg_->Make(Payload(other))})),
            "None of the signatures were accepted, reasons: Signature for digest " + other +
                " does not match; Signature for identity \"other:1\" is not accepted");
}

TEST_F(SimpleSignatures, KeysOfAPolicy) {
  const std::string good = gpg_->home.Read("plain.sig");
  // The armored form of a key file is read as well as the binary one used by the other tests.
  EXPECT_EQ(MessageOf(Ask({good}, "plain.asc")), "");
  // This file exists but holds the JSON payload, so no key is found in it.
  EXPECT_EQ(MessageOf(Ask({good}, "payload")), "No public keys imported");
  // A missing key file keeps its own kind of error and is not turned into a verdict on the
  // signature.
  EXPECT_TRUE(IsNotExist(Ask({good}, "missing").error()));
  // The parser knows this key type, so the policy can be made; the refusal comes when an image is
  // asked about.
  EXPECT_EQ(MessageOf(Ask({good}, "plain.asc", "signedByGPGKeys")),
            "Unimplemented \"keyType\" value \"signedByGPGKeys\"");
  const auto policy =
      NewPolicyFromBytes(R"({"default":[{"type":"signedBy","keyType":"GPGKeys","keyPaths":[]}]})");
  TestImage image(kName, kManifest, {::SimpleSigning{good}});
  EXPECT_EQ(MessageOf(NewPolicyContext(*policy)->IsRunningImageAllowed({}, image)),
            "No public keys imported");
  const auto inline_key =
      NewPolicyFromBytes(R"({"default":[{"type":"signedBy","keyType":"GPGKeys","keyData":")" +
                         Base64(gpg_->home.Read("plain.asc")) + "\"}]}");
  EXPECT_EQ(MessageOf(NewPolicyContext(*inline_key)->IsRunningImageAllowed({}, image)), "");
}

TEST_F(SimpleSignatures, WhatWeSignIsWhatIsVerified) {
  // Uses the keyring that GNUPGHOME points to, where the secret keys of the fixture are.
  SigningMechanism mechanism = *NewGPGSigningMechanism();
  const auto verify = [&](const std::string& signature, const std::string& name,
                          const std::vector<std::string>& keys, const std::string& manifest = kManifest) {
    return VerifyImageManifestSignatureUsingKeyIdentityList({}, signature, manifest, name, mechanism, keys);
  };
  // One round each for a primary key, a signing subkey and a key with a passphrase.
  for (const std::string name : {"plain", "sub", "locked"}) {
    const std::string key = gpg_->Fingerprint(name);
    const Secret passphrase(name == "locked" ? "secret" : "");
    // Taken before signing, as the lower bound for the timestamp in the payload.
    const Time before = Time::Now();
    const auto signature = SignDockerManifest({}, kManifest, "busybox:1", mechanism, key, passphrase);
    ASSERT_TRUE(signature) << MessageOf(signature);
    // GnuPG agrees, and says what stands there.
    const std::string text = gpg_->home.Run("gpg --batch --quiet --no-tty --decrypt 2>>log", *signature);
    // The time differs from run to run, so the text is cut there: what stands before must match to
    // the letter, creator included.
    const CutResult parts = Cut(text, R"(,"timestamp":)");
    EXPECT_EQ(parts.before, R"({"critical":{"identity":{"docker-reference":"busybox:1"},"image":{)"
                            R"("docker-manifest-digest":")" +
                                kDigest +
                                R"("},"type":"pellam container signature"},"optional":{"creator":)"
                                R"("pellam 5.32.2")");
    // The rest looks like "1700000000}}", and cutting at the first brace leaves the digits.
    EXPECT_GE(ParseInteger<int64_t>(Cut(parts.after, "}").before).value(), before.Unix()) << text;
    // Signed under the short name and asked for by the full one, which are equal once normalized.
    // The entry "x" fits no key and must not spoil the list.
    const auto verified = verify(*signature, "docker.io/library/busybox:1", {"x", key});
    ASSERT_TRUE(verified) << MessageOf(verified);
    // For "sub" this is the primary fingerprint from the list, though the subkey made the
    // signature.
    EXPECT_EQ(verified->key_identity, key);
    EXPECT_EQ(verified->signature.DockerManifestDigest.String(), kDigest);
    // The name comes back as it was signed, not in the normalized form that was asked for.
    EXPECT_EQ(verified->signature.DockerReference, "busybox:1");

    const std::string other = gpg_->Fingerprint("other");
    // The message begins with the signer as the mechanism reports it, so only its end is compared.
    EXPECT_TRUE(MessageOf(verify(*signature, "busybox:1", {other}))
                    .ends_with("does not match expected fingerprints [" + other + "]"));
    EXPECT_EQ(MessageOf(verify(*signature, "busybox:2", {key})),
              "Docker reference \"busybox:1\" does not match \"busybox:2\"");
    // The key and the name are right here, which leaves the digest of the other manifest as the
    // only reason.
    EXPECT_EQ(MessageOf(verify(*signature, "busybox:1", {key}, "{}")),
              "Signature for docker digest \"" + kDigest + "\" does not match");
  }
  // A subkey may be named as such, too.
  EXPECT_EQ(MessageOf(verify(gpg_->home.Read("sub.sig"), kName, {gpg_->Fingerprint("subkey")})), "");

  const auto sign = [&](const std::string& key, const std::string& passphrase) {
    return MessageOf(SignDockerManifest({}, kManifest, "busybox:1", mechanism, key, Secret(passphrase)));
  };
  // Has the form of a fingerprint, 40 hexadecimal digits, but belongs to no key.
  EXPECT_EQ(sign(std::string(40, 'A'), ""), "key \"" + std::string(40, 'A') + "\" not found");
  // The name of an existing key, but 5 characters are under the minimum of 8.
  EXPECT_EQ(sign("plain", ""),
            "key \"plain\" is too short: give its fingerprint, or at least 8 characters of its name");
  EXPECT_EQ(sign(gpg_->Fingerprint("locked"), "secret\n"),
            "invalid passphrase: must not contain a line break");
  // The loop above has signed with "locked", so a running agent could still sign without asking
  // and the wrong passphrase would go unnoticed.
  gpg_->home.Run("gpgconf --kill gpg-agent");  // it remembers passphrases
  EXPECT_NE(sign(gpg_->Fingerprint("locked"), "wrong"), "");
  EXPECT_EQ(sign(gpg_->Fingerprint("locked"), "secret"), "");
}

TEST_F(SimpleSignatures, ByTheSignerOfACopy) {
  const std::string key = gpg_->Fingerprint("plain");
  // Both errors appear when the signer is made, before there is any manifest to sign.
  EXPECT_EQ(MessageOf(NewSimpleSigner("", Secret())), "no key identity provided for simple signing");
  EXPECT_EQ(MessageOf(NewSimpleSigner(key, Secret("a\n"))),
            "invalid passphrase: must not contain a line break");
  const auto signer = NewSimpleSigner(key, Secret());
  ASSERT_TRUE(signer) << MessageOf(signer);
  const auto sign = [&](const std::string& name) {
    return (*signer)->SignImageManifest({}, kManifest, *reference::ParseNormalizedNamed(name));
  };
  const auto signature = sign(kName);
  ASSERT_TRUE(signature) << MessageOf(signature);
  // The policy check accepts what the signer made, so the two sides agree on the format.
  EXPECT_EQ(MessageOf(Ask({std::get<SimpleSigning>(*signature).untrusted_signature})), "");
  // Normalizing adds the registry and "library" but no tag, and the signer refuses such a name.
  EXPECT_EQ(MessageOf(sign("busybox")),
            "reference docker.io/library/busybox can’t be signed, it has neither a tag nor a digest");
}

TEST_F(SimpleSignatures, WhatAnUnknownMessageClaims) {
  // Yields either the JSON or the error message, so that both kinds of case compare plain strings.
  const auto dump = [](const std::string& signature) {
    const auto information = GetUntrustedSignatureInformationWithoutVerifying(signature);
    return information ? json::Encode(*information) : information.error().Message();
  };
  // A fingerprint has 40 digits, and the key ID of such a key is its last 16; hence substr(24)
  // below. No policy trusts this key, and its claims are shown all the same.
  const std::string key = gpg_->Fingerprint("other");
  EXPECT_EQ(dump(gpg_->home.Read("other.sig")),
            R"({"UntrustedDockerManifestDigest":")" + kDigest + R"(","UntrustedDockerReference":")" + kName +
                R"(","UntrustedCreatorID":null,"UntrustedTimestamp":null,"UntrustedShortKeyIdentifier":")" +
                key.substr(24) + "\"}");
  EXPECT_EQ(dump(gpg_->Make(Payload(), "--store")), "The input is not a signature");
  // The largest int64_t passes as an integer, so it is the check of the years that stops it.
  EXPECT_EQ(dump(gpg_->Make(Payload(kDigest, kName, R"({"timestamp":9223372036854775807})"))),
            "the timestamp 9223372036854775807 is outside of the years 0 to 9999");
  // The same kind of bomb as in the policy test, but unpacked by the reader in base/openpgp, hence
  // another message.
  EXPECT_EQ(dump(gpg_->home.Run("head -c 50M /dev/zero | gpg --batch --quiet --no-tty -u plain -z9 --sign")),
            "openpgp: invalid data: compressed data are broken or too large");
}

TEST_F(SimpleSignatures, PrivateKeyringsLeaveNothingBehind) {
  const Scratch temporary;
  // Temporary directories made from here on land in an empty one that can be inspected.
  setenv("TMPDIR", temporary.Path().c_str(), 1);
  // What is left behind only now and then gets ten chances to show.
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Ask({gpg_->home.Read("sub.sig")}));
  // GnuPG starts another program to ask for the passphrase.
  const std::string encrypted =
      gpg_->Make(Payload(), "--pinentry-mode loopback --passphrase x -u plain --sign --symmetric");
  EXPECT_FALSE(Ask({encrypted}));
  unsetenv("TMPDIR");
  // With -A the listing includes hidden entries, so an empty output means an empty directory.
  EXPECT_EQ(temporary.Run("ls -A"), "");
}

TEST_F(SimpleSignatures, EndsWithItsContext) {
  SigningMechanism mechanism = *NewGPGSigningMechanism();
  Cancelable cancelled;
  cancelled.Cancel();
  const auto signature =
      SignDockerManifest(cancelled.Get(), kManifest, kName, mechanism, gpg_->Fingerprint("plain"), Secret());
  EXPECT_TRUE(signature.error().Is(ErrCanceled));
  // Neither text is a signature, so a check that ignored the context would end in a
  // PolicyRequirementError. Cancelling must not look like a verdict on the image.
  const Status asked = Ask({"{}", "{}"}, "trusted.gpg", "GPGKeys", cancelled.Get());
  EXPECT_TRUE(asked.error().Is(ErrCanceled) && !asked.error().As<PolicyRequirementError>())
      << "no refusal: " << MessageOf(asked);

  // Nobody answers the question for the passphrase.
  gpg_->home.Run(R"(
    printf '#!/bin/bash\necho OK\nwhile read; do :; done\n' >pinentry
    chmod +x pinentry
    echo "pinentry-program $PWD/pinentry" >home/gpg-agent.conf
    gpgconf --kill gpg-agent)");
  const Context soon = Context().WithTimeout(std::chrono::milliseconds(500));
  const auto start = Context::Clock::now();
  const auto unanswered =
      SignDockerManifest(soon, kManifest, kName, mechanism, gpg_->Fingerprint("locked"), Secret());
  EXPECT_TRUE(unanswered.error().Is(ErrDeadlineExceeded)) << MessageOf(unanswered);
  // Far more than the 500 milliseconds, for slow machines, but enough to notice a call that waits
  // long for its child process.
  EXPECT_LT(Context::Clock::now() - start, std::chrono::seconds(20));
  // The running agent still uses the silent pinentry, so removing the configuration alone would
  // not restore the shared keyring.
  gpg_->home.Run("rm home/gpg-agent.conf; gpgconf --kill gpg-agent");
}

}  // namespace
}  // namespace signature
