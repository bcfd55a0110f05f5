// openssl makes the keys, the certificates, the signatures and what the log signs. The forms of the log are
// written out here, as the log publishes them.
#include <gtest/gtest.h>

#include "base/json.h"
#include "base/text.h"
#include "image/signature/image_testing.h"
#include "image/signature/policy_context.h"
#include "image/signature/sigstore/canonical_json.h"
#include "image/signature/sigstore/verify.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace signature::sigstore {
namespace {

const std::string kManifest = R"({"schemaVersion":2})";
const std::string kDigest = digest::FromBytes(kManifest).String();
const std::string kName = "registry.example/ns/repo:1";
constexpr int64_t kLogged = 1704067500;  // 2024-01-01, five minutes past midnight

std::string Payload(const std::string& digest = kDigest, const std::string& name = kName,
                    const std::string& optional = "null") {
  return R"({"critical":{"identity":{"docker-reference":")" + name +
         R"("},"image":{"docker-manifest-digest":")" + digest +
         R"("},"type":"cosign container image signature"},"optional":)" + optional + "}";
}

TEST(CanonicalJson, EqualDocumentsHaveOneForm) {
  const struct {
    std::string document, canonical;
  } cases[] = {
      // From the examples of RFC 8785.
      {R"({"numbers":[333333333.33333329,1E30,4.50,2e-3,0.000000000000000000000000001],)"
       R"("string":"\u20ac$\u000F\u000aA'\u0042\u0022\u005c\\\"\/","literals":[null,true,false]})",
       "{\"literals\":[null,true,false],\"numbers\":[333333333.3333333,1e+30,4.5,0.002,1e-27],"
       "\"string\":\"€$\\u000f\\nA'B\\\"\\\\\\\\\\\"/\"}"},
      {"{\"\\u20ac\":1,\"\\r\":2,\"\\ufb33\":3,\"1\":4,\"\\ud83d\\ude00\":5,\"\\u0080\":6,\"\\u00f6\":7}",
       "{\"\\r\":2,\"1\":4,\"\xc2\x80\":6,\"ö\":7,\"€\":1,\"😀\":5,\"\xef\xac\xb3\":3}"},
      {"[-0, 0.0, 1704067500, 9007199254740992, 1e21, 123456789012345680000, 1.5e-7, 0.000001, -1.25e2]",
       "[0,0,1704067500,9007199254740992,1e+21,123456789012345680000,1.5e-7,0.000001,-125]"},
      {"[ ]", "[]"},
  };
  for (const auto& c : cases) EXPECT_EQ(CanonicalJson(c.document).value_or("failed"), c.canonical);
  EXPECT_FALSE(CanonicalJson("[1e999]"));
  EXPECT_FALSE(CanonicalJson(std::string(100'000, '[')));
}

class SigstoreSignatures : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    work_ = new Scratch;
    work_->Write("ca.cnf", R"(
[ca]
default_ca = authority
[authority]
new_certs_dir = .
database = index
rand_serial = yes
default_md = sha256
policy = names
unique_subject = no
[names]
commonName = optional
emailAddress = optional
)");
    // certificate NAME ISSUER EXTENSIONS [END]: valid from 2024-01-01 on
    work_->Write("make.sh", R"(
exec 2>>log
certificate() {
  openssl ecparam -name prime256v1 -genkey -noout -out $1.key
  openssl req -new -key $1.key -subj "/CN=$1/emailAddress=subject@example.org" -out $1.csr
  printf "$3" >$1.ext
  signer="-cert $2.pem -keyfile $2.key"
  [ $1 != $2 ] || signer="-selfsign -keyfile $1.key"
  openssl ca -batch -config ca.cnf -notext -startdate 20240101000000Z -enddate ${4:-20440101000000Z} \
    -preserveDN -extfile $1.ext $signer -in $1.csr -out $1.pem
}
touch index
authority='basicConstraints=critical,CA:true\nkeyUsage=keyCertSign\n'
certificate root root "$authority"
certificate other-root other-root "$authority"
certificate middle root "$authority"
certificate other-middle other-root "$authority"
certificate web-middle root "${authority}extendedKeyUsage=serverAuth\n"
certificate no-authority root 'basicConstraints=critical,CA:false\n'

code='extendedKeyUsage=codeSigning\n'
mail='subjectAltName=critical,email:me@example.org\n'
v1='1.3.6.1.4.1.57264.1.1=DER:'$(printf https://login.example | od -An -tx1 | tr -d ' \n')'\n'
v2='1.3.6.1.4.1.57264.1.8=ASN1:UTF8String:https://login.example\n'
leaf() { certificate $1 $2 "$3" 20240101001000Z; }
leaf good root "$code$mail$v2"
leaf v1 root "$code$mail$v1"
leaf both root "$code$mail$v1$v2"
leaf differ root "$code$mail$v1"'1.3.6.1.4.1.57264.1.8=ASN1:UTF8String:https://other.example\n'
leaf no-issuer root "$code$mail"
leaf other-issuer root "$code$mail"'1.3.6.1.4.1.57264.1.8=ASN1:UTF8String:https://login.example/\n'
leaf no-text root "$code$mail"'1.3.6.1.4.1.57264.1.8=ASN1:INTEGER:1\n'
leaf two-names root "$code$v2"'subjectAltName=critical,email:you@example.org,otherName:1.2.3;UTF8:x,email:me@example.org\n'
leaf letter-case root "$code$v2"'subjectAltName=email:Me@example.org\n'
leaf subject-only root "$code$v2"
leaf web root "extendedKeyUsage=serverAuth\n$mail$v2"
leaf unlimited root "$mail$v2"
leaf critical root "$code$mail$v2"'1.2.3.4=critical,DER:0500\n'
leaf foreign other-root "$code$mail$v2"
leaf by-middle middle "$code$mail$v2"
leaf by-other-middle other-middle "$code$mail$v2"
leaf by-web-middle web-middle "$code$mail$v2"
leaf by-no-authority no-authority "$code$mail$v2"

for name in log other-log signer signer2 stranger; do
  openssl ecparam -name prime256v1 -genkey -noout -out $name.key
done
openssl genrsa -out rsa.key 2048
openssl genpkey -algorithm ed25519 -out ed.key
openssl genpkey -algorithm x25519 -out x.key
for key in *.key; do openssl pkey -in $key -pubout -out ${key%.key}.pub; done
openssl rsa -in rsa.key -RSAPublicKey_out -out rsa1.pub
cat middle.pem root.pem >middle.chain
cat other-middle.pem other-root.pem >other-middle.chain
cat web-middle.pem root.pem >web-middle.chain
cat no-authority.pem root.pem >no-authority.chain
)");
    work_->Run("bash -e make.sh");
  }
  static void TearDownTestSuite() { delete work_; }

  static std::string File(const std::string& name) { return work_->Read(name); }
  static std::string Sign(const std::string& key, const std::string& data) {
    work_->Write("data", data);
    return work_->Run(key == "ed" ? "openssl pkeyutl -sign -rawin -inkey ed.key -in data"
                                  : "openssl dgst -sha256 -sign " + key + ".key data");
  }

  // A log entry, as the log stores it.
  static std::string Entry(const std::string& payload, const std::string& signature, const std::string& key) {
    return R"({"apiVersion":"0.0.1","kind":"hashedrekord","spec":{"data":{"hash":{"algorithm":"sha256","value":")" +
           std::string(digest::FromBytes(payload).Encoded()) + R"("}},"signature":{"content":")" +
           Base64(signature) + R"(","publicKey":{"content":")" + Base64(key) + R"("}}}})";
  }
  // What the log answers. It signs the members in their order, whatever the order of the answer.
  static std::string Set(const std::string& entry, const std::string& log = "log") {
    const std::string body = Base64(entry), time = std::to_string(kLogged);
    const std::string signed_form =
        R"({"body":")" + body + R"(","integratedTime":)" + time + R"(,"logID":"c0ffee","logIndex":7})";
    return R"({"SignedEntryTimestamp":")" + Base64(Sign(log, signed_form)) +
           R"(", "Payload":{"logIndex":7, "logID":"c0ffee", "integratedTime":)" + time + R"(,"body":")" +
           body + "\"}}";
  }

  static ::Sigstore Make(const std::string& key, const std::string& payload = Payload()) {
    return {std::string(kSignatureMIMEType), payload,
            std::map<std::string, std::string>{{kSignatureAnnotation, Base64(Sign(key, payload))}}};
  }
  // With a log entry for the key or certificate in this file.
  static ::Sigstore MakeLogged(const std::string& key, const std::string& shown,
                               const std::string& log = "log") {
    ::Sigstore signature = Make(key);
    auto& annotations = *signature.untrusted_annotations;
    annotations[kSETAnnotation] =
        Set(Entry(*signature.untrusted_payload, *FromBase64(annotations[kSignatureAnnotation]), File(shown)),
            log);
    return signature;
  }
  static ::Sigstore MakeCertified(const std::string& name, const std::string& chain = "") {
    ::Sigstore signature = MakeLogged(name, name + ".pem");
    auto& annotations = *signature.untrusted_annotations;
    annotations[kCertificateAnnotation] = File(name + ".pem");
    if (!chain.empty()) annotations[kChainAnnotation] = File(chain);
    return signature;
  }

  // `sources` as policy.json has them, with names of our files after a '@'.
  static Status Ask(const std::string& sources, const std::vector<::Signature>& signatures,
                    const Context& ctx = {}) {
    const auto policy = NewPolicyFromBytes(R"({"default":[{"type":"sigstoreSigned",)" +
                                           ReplaceAll(sources, "\"@", "\"" + work_->Path()) + "}]}");
    if (!policy) return policy.error();
    TestImage image(kName, kManifest, signatures);
    return NewPolicyContext(*policy)->IsRunningImageAllowed(ctx, image);
  }

  static Scratch* work_;
};
Scratch* SigstoreSignatures::work_;

const std::string kKey = R"("keyPath":"@signer.pub")";
const std::string kLoggedKey = kKey + R"(,"rekorPublicKeyPath":"@log.pub")";
const std::string kFulcio =
    R"("fulcio":{"caPath":"@root.pem","oidcIssuer":"https://login.example","subjectEmail":"me@example.org"},)"
    R"("rekorPublicKeyPath":"@log.pub")";

// An image may come with thousands, and nobody has refused it yet.
TEST_F(SigstoreSignatures, AreNotAllTriedInVain) {
  Cancelable cancelled;
  cancelled.Cancel();
  const Status ended = Ask(kKey, {Make("stranger"), Make("signer")}, cancelled.Get());
  ASSERT_FALSE(ended);
  EXPECT_TRUE(ended.error().Is(ErrCanceled)) << MessageOf(ended);
}

TEST_F(SigstoreSignatures, SignaturesByKeys) {
  ::Sigstore no_signature = Make("signer"), damaged = no_signature, changed = no_signature,
             no_base64 = no_signature;
  no_signature.untrusted_annotations->clear();
  char& inside = (*damaged.untrusted_annotations)[kSignatureAnnotation][20];
  inside = inside == 'A' ? 'B' : 'A';
  (*no_base64.untrusted_annotations)[kSignatureAnnotation] = "?";
  changed.untrusted_payload = Payload(kDigest, kName, "{}");
  const std::string failed = "cryptographic signature verification failed: *";
  const struct {
    std::string what, sources;
    ::Sigstore signature;
    std::string error;
  } cases[] = {
      {"ECDSA", kKey, Make("signer"), ""},
      {"RSA", R"("keyPath":"@rsa.pub")", Make("rsa"), ""},
      {"RSA, PKCS #1", R"("keyPath":"@rsa1.pub")", Make("rsa"), ""},
      {"Ed25519", R"("keyPath":"@ed.pub")", Make("ed"), ""},
      {"the last of three", R"("keyPaths":["@rsa.pub","@ed.pub","@signer.pub"])", Make("signer"), ""},
      {"inline", R"("keyData":")" + Base64(File("signer.pub")) + "\"", Make("signer"), ""},
      {"a stranger", kKey, Make("stranger"), failed},
      {"damaged", kKey, damaged, failed},
      {"another payload", kKey, changed, failed},
      {"no signature", kKey, no_signature, "missing dev.cosignproject.cosign/signature annotation"},
      {"no base64", kKey, no_base64, "base64 decoding: *"},
      {"a key for something else", R"("keyPaths":["@signer.pub","@x.pub"])", Make("signer"),
       "unsupported public key type"},
      {"no key", R"("keyPath":"@root.pem")", Make("signer"), "parsing public key 1: *"},
      {"no file", R"("keyPath":"@missing")", Make("signer"), "*"},

      {"optional claims", kKey, Make("signer", Payload(kDigest, kName, R"({"timestamp":1.0,"x":{}})")), ""},
      {"fraction", kKey, Make("signer", Payload(kDigest, kName, R"({"timestamp":1.5})")),
       "Field optional.timestamp is not is not an integer"},
      {"repeated", kKey, Make("signer", Payload(kDigest, kName, R"({"creator":"a","creator":"b"})")),
       "Duplicate key \"creator\""},
      {"the other format", kKey, Make("signer", ReplaceAll(Payload(), "cosign", "pellam")),
       "Unrecognized signature type pellam container image signature"},
      {"another manifest", kKey, Make("signer", Payload(digest::FromBytes("x").String(), "x:1")),
       "Signature for digest " + digest::FromBytes("x").String() + " does not match"},
      {"another name", kKey, Make("signer", Payload(kDigest, "registry.example/ns/repo:2")),
       "Signature for identity \"registry.example/ns/repo:2\" is not accepted"},

      {"logged", kLoggedKey, MakeLogged("signer", "signer.pub"), ""},
      {"logged, second key",
       R"("keyPaths":["@rsa.pub","@signer.pub"],"rekorPublicKeyPaths":["@other-log.pub","@log.pub"])",
       MakeLogged("signer", "signer.pub"), ""},
      {"not logged", kLoggedKey, Make("signer"), "missing dev.sigstore.cosign/bundle annotation"},
      {"another log", kLoggedKey, MakeLogged("signer", "signer.pub", "other-log"),
       "No public key verified against the RekorSET: cryptographic signature verification of Rekor SET "
       "failed"},
      {"logged for another key", kLoggedKey, MakeLogged("signer", "signer2.pub"),
       "No public key verified against the RekorSET: publicKey in Rekor SET does not match"},
      {"a log with RSA", kKey + R"(,"rekorPublicKeyPath":"@rsa.pub")", MakeLogged("signer", "signer.pub"),
       "Rekor public key 1 is not using ECDSA"},
  };
  for (const auto& c : cases) {
    const std::string why = MessageOf(Ask(c.sources, {c.signature}));
    if (c.error.ends_with('*')) {
      EXPECT_NE(why, "") << c.what;
      EXPECT_TRUE(why.starts_with(c.error.substr(0, c.error.size() - 1))) << c.what << ": " << why;
    } else {
      EXPECT_EQ(why, c.error) << c.what;
    }
  }
}

TEST_F(SigstoreSignatures, EntriesOfTheLog) {
  const ::Sigstore plain = Make("signer");
  const std::string signature = *FromBase64(plain.untrusted_annotations->at(kSignatureAnnotation));
  const std::string entry = Entry(Payload(), signature, File("signer.pub"));
  const auto ask = [&](const std::string& set) {
    ::Sigstore logged = plain;
    (*logged.untrusted_annotations)[kSETAnnotation] = set;
    const std::string why = MessageOf(Ask(kLoggedKey, {logged})),
                      prefix = "No public key verified against the RekorSET: ";
    return why.starts_with(prefix) ? why.substr(prefix.size()) : why;
  };
  const struct {
    std::string from, to, error;
  } cases[] = {
      {"", "", ""},
      {"\"kind\":\"hashedrekord\"", "\"kind\":\"intoto\"",
       "decoding the body of a Rekor SET payload: unexpected kind \"intoto\""},
      {"\"apiVersion\":\"0.0.1\",", "", "missing Rekor SET Payload API version"},
      {"0.0.1", "0.0.2", "unsupported Rekor SET Payload hashedrekord version \"0.0.2\""},
      {"\"signature\"", "\"x\"", "Missing \"signature\" field in hashedrekord"},
      {"\"publicKey\"", "\"x\"", "Missing \"signature.publicKey\" field in hashedrekord"},
      {Base64(File("signer.pub")), "aGk=", "publicKey in Rekor SET is not in PEM format"},
      {Base64(File("signer.pub")), Base64(File("signer.pub") + "\n"),
       "publicKey in Rekor SET has trailing data"},
      {Base64(signature), "aGk=", "signature in Rekor SET does not match: \"hi\" vs. " + Quote(signature)},
      {"\"data\"", "\"x\"", "Missing \"data\" field in hashedrekord"},
      {"\"hash\"", "\"x\"", "Missing \"data.hash\" field in hashedrekord"},
      {"\"algorithm\":\"sha256\",", "", "Missing \"data.hash.algorithm\" field in hashedrekord"},
      {"\"sha256\"", "\"sha1\"", "Unexpected \"data.hash.algorithm\" value \"sha1\""},
      {"\"value\"", "\"x\"", "Missing \"data.hash.value\" field in hashedrekord"},
      {"\"value\":\"", "\"value\":\"00", "payload in Rekor SET does not match"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ask(Set(c.from.empty() ? entry : ReplaceAll(entry, c.from, c.to))), c.error) << c.from;
  }
  const std::string good = Set(entry);
  EXPECT_EQ(ask(ReplaceAll(good, "\"logIndex\":7", "\"logIndex\":8")),
            "cryptographic signature verification of Rekor SET failed");
  EXPECT_EQ(ask(ReplaceAll(good, "{\"SignedEntry", "{\"x\":1,\"SignedEntry")), "Unknown key \"x\"");
  EXPECT_NE(ask(std::string(100'000, '[')), "");
  EXPECT_NE(ask("{\"Payload\":" + std::string(100'000, '[')), "");
}

TEST_F(SigstoreSignatures, Certificates) {
  const std::string chain_failed = "veryfing leaf certificate failed: *";
  const struct {
    std::string name, chain, error;
  } cases[] = {
      {"good", "", ""},  // it expired years ago
      {"good", "root.pem", ""},
      {"v1", "", ""},
      {"both", "", ""},
      {"two-names", "", ""},
      {"unlimited", "", ""},
      {"by-middle", "middle.chain", ""},
      {"differ", "",
       "inconsistent OIDC issuer extension values: v1 \"https://login.example\", v2 "
       "\"https://other.example\""},
      {"no-issuer", "", "Fulcio certificate is missing the issuer extension"},
      {"no-text", "", "invalid ASN.1 in OIDC issuer v2 extension: it holds no text"},
      {"other-issuer", "", "Unexpected Fulcio OIDC issuer \"https://login.example/\""},
      {"letter-case", "", "Required email \"me@example.org\" not found (got [\"Me@example.org\"])"},
      {"subject-only", "", "Required email \"me@example.org\" not found (got [])"},
      {"web", "", chain_failed},
      {"critical", "", chain_failed},
      {"by-middle", "", chain_failed},
      {"by-middle", "middle.pem", chain_failed},  // the last one is never used
      {"foreign", "", chain_failed},
      {"foreign", "other-root.pem", chain_failed},
      {"by-other-middle", "other-middle.chain", chain_failed},
      {"by-web-middle", "web-middle.chain", chain_failed},
      {"by-no-authority", "no-authority.chain", chain_failed},
      {"good", "log.pub", "loading certificate chain: *"},
  };
  for (const auto& c : cases) {
    const std::string why = MessageOf(Ask(kFulcio, {MakeCertified(c.name, c.chain)}));
    if (c.error.ends_with('*')) {
      EXPECT_TRUE(why.starts_with(c.error.substr(0, c.error.size() - 1))) << c.name << ": " << why;
    } else {
      EXPECT_EQ(why, c.error) << c.name;
    }
  }

  // An intermediate may be all that is trusted.
  const std::string middle = ReplaceAll(kFulcio, "@root.pem", "@middle.pem");
  EXPECT_EQ(MessageOf(Ask(middle, {MakeCertified("by-middle")})), "");
  EXPECT_NE(MessageOf(Ask(middle, {MakeCertified("good")})), "");
  EXPECT_EQ(MessageOf(Ask(ReplaceAll(kFulcio, "@root.pem", "@log.pub"), {MakeCertified("good")})),
            "error loading Fulcio CA certificates");

  // Signed with another key than the certified one.
  ::Sigstore borrowed = MakeLogged("stranger", "good.pem");
  (*borrowed.untrusted_annotations)[kCertificateAnnotation] = File("good.pem");
  EXPECT_TRUE(
      MessageOf(Ask(kFulcio, {borrowed})).starts_with("cryptographic signature verification failed: "));
  borrowed.untrusted_annotations->erase(kCertificateAnnotation);
  EXPECT_EQ(MessageOf(Ask(kFulcio, {borrowed})), "missing dev.sigstore.cosign/certificate annotation");
}

TEST_F(SigstoreSignatures, AmongOtherAttachments) {
  ::Sigstore attachment = Make("signer");
  attachment.untrusted_mime_type = "text/plain";
  EXPECT_EQ(MessageOf(Ask(kKey, {})), "A signature was required, but no signature exists");
  EXPECT_EQ(MessageOf(Ask(kKey, {attachment})),
            "A signature was required, but no signature exists (0 non-sigstore signatures, 1 sigstore "
            "non-signature attachments)");
  const ::Sigstore bad = Make("signer", Payload("x"));
  const Status none = Ask(kKey, {attachment, bad, SimpleSigning{"x"}, Make("signer", "{}")});
  EXPECT_EQ(
      MessageOf(none),
      "None of the signatures were accepted, reasons: invalid docker-manifest-digest value \"x\": invalid "
      "digest format; Key \"critical\" missing in a JSON object");
  EXPECT_TRUE(none.error().As<PolicyRequirementError>());
  EXPECT_EQ(MessageOf(Ask(kKey, {SimpleSigning{"x"}, bad, Make("signer")})), "");
}

}  // namespace
}  // namespace signature::sigstore
