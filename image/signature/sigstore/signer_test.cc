// openssl and NaCl check what the signers make. Fulcio, Rekor and the OpenID provider are played from their
// published forms; whether the result is worth anything is for the policy to say.
#include "image/signature/sigstore/signer.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "image/signature/common/passphrase.h"
#include "image/signature/image_testing.h"
#include "image/signature/policy_context.h"
#include "image/signature/signer.h"
#include "image/signature/sigstore/key_file.h"
#include "image/signature/sigstore/parameters.h"
#include "image/signature/sigstore/rekor_client.h"
#include "image/signature/sigstore/verify.h"
#include "tests/support/http_server.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace signature::sigstore {
namespace {

const std::string kManifest = R"({"schemaVersion":2})";
const std::string kName = "registry.example/ns/repo:1";

reference::Named Name(const std::string& text = kName) { return *reference::ParseNormalizedNamed(text); }

std::map<std::string, std::string> Annotations(const ::Signature& signature) {
  return *std::get<::Sigstore>(signature).untrusted_annotations;
}

Status AskPolicy(const std::string& requirement, const ::Signature& signature) {
  const auto policy = NewPolicyFromBytes(R"({"default":[{"type":"sigstoreSigned",)" + requirement + "}]}");
  if (!policy) return policy.error();
  TestImage image(kName, kManifest, {signature});
  return NewPolicyContext(*policy)->IsRunningImageAllowed({}, image);
}

// ---- Key files ----

// Opens and makes key files with NaCl's own functions.
constexpr const char* kPython = R"(
import base64, hashlib, json, sys, textwrap
import nacl.secret, nacl.utils
def key(passphrase, salt, n):
    return hashlib.scrypt(passphrase.encode(), salt=salt, n=n, r=8, p=1, dklen=32, maxmem=1 << 28)
def pem(kind, data):
    return f'-----BEGIN {kind}-----\n' + '\n'.join(textwrap.wrap(base64.b64encode(data).decode(), 64)) + f'\n-----END {kind}-----\n'
def read(path):
    return base64.b64decode(''.join(open(path).read().split('\n')[1:-2]))
)";

TEST(KeyFile, IsWhatOtherToolsRead) {
  const Scratch scratch;
  for (const std::string passphrase : {"secret", ""}) {
    const auto pair = GenerateKeyPair(Secret(passphrase));
    ASSERT_TRUE(pair) << MessageOf(pair);
    scratch.Write("key", pair->PrivateKey);
    scratch.Write("open.py", std::string(kPython) + R"(
e = json.loads(read('key'))
assert list(e) == ['kdf', 'cipher', 'ciphertext'] and e['kdf']['params'] == {'N': 65536, 'r': 8, 'p': 1}
salt = base64.b64decode(e['kdf']['salt'])
assert len(salt) == 32
box = nacl.secret.SecretBox(key(sys.argv[1], salt, 65536))
open('der', 'wb').write(box.decrypt(base64.b64decode(e['ciphertext']), base64.b64decode(e['cipher']['nonce'])))
)");
    EXPECT_EQ(scratch.Run("head -1 key; /usr/bin/python3 open.py '" + passphrase +
                          "'; openssl pkey -inform der -in der -pubout"),
              "-----BEGIN ENCRYPTED COSIGN PRIVATE KEY-----\n" + pair->PublicKey);
  }
}

TEST(KeyFile, ReadsWhatOtherToolsWrite) {
  const Scratch scratch;
  scratch.Write("seal.py", std::string(kPython) + R"(
path, kind, n, source = sys.argv[1:]
salt, nonce = nacl.utils.random(32), nacl.utils.random(24)
sealed = nacl.secret.SecretBox(key('secret', salt, int(n))).encrypt(open(source, 'rb').read(), nonce).ciphertext
b64 = lambda b: base64.b64encode(b).decode()
open(path, 'w').write(pem(f'ENCRYPTED {kind} PRIVATE KEY', json.dumps({
    'kdf': {'name': 'scrypt', 'params': {'N': int(n), 'r': 8, 'p': 1}, 'salt': b64(salt)},
    'cipher': {'name': 'nacl/secretbox', 'nonce': b64(nonce)}, 'ciphertext': b64(sealed)}).encode()))
)");
  scratch.Run(R"(
    openssl ecparam -name secp384r1 -genkey -noout -out ec
    openssl genrsa -out rsa 2048
    for type in ed25519 x25519; do openssl genpkey -algorithm $type -out $type; done
    for key in ec rsa ed25519 x25519; do
      openssl pkcs8 -topk8 -nocrypt -in $key -outform der -out $key.der
      openssl pkey -in $key -pubout -out $key.pub
      /usr/bin/python3 seal.py $key.sealed SIGSTORE 131072 $key.der
    done
    /usr/bin/python3 seal.py small COSIGN 32768 ec.der
    /usr/bin/python3 seal.py weak COSIGN 16384 ec.der
    /usr/bin/python3 seal.py garbage COSIGN 32768 seal.py
  )");
  const auto load = [&](const std::string& name, const std::string& passphrase = "secret") {
    return NewSigstoreSigner(scratch.Path(name), Secret(passphrase));
  };
  for (const std::string name : {"ec", "rsa", "ed25519"}) {
    auto signer = load(name + ".sealed");
    ASSERT_TRUE(signer) << MessageOf(signer);
    const auto signature = (*signer)->SignImageManifest({}, kManifest, Name());
    ASSERT_TRUE(signature) << MessageOf(signature);
    const auto& stored = std::get<::Sigstore>(*signature);
    EXPECT_EQ(stored.untrusted_annotations->size(), 1u);
    scratch.Write("payload", *stored.untrusted_payload);
    scratch.Write("signature", *FromBase64(stored.untrusted_annotations->at(kSignatureAnnotation)));
    scratch.Run(
        name == "ed25519"
            ? "openssl pkeyutl -verify -rawin -pubin -inkey ed25519.pub -sigfile signature -in payload"
            : "openssl dgst -sha256 -verify " + name + ".pub -signature signature payload");
    EXPECT_EQ(MessageOf(AskPolicy(R"("keyPath":")" + scratch.Path(name + ".pub") + "\"", *signature)), "");
  }
  EXPECT_TRUE(load("small"));
  const std::string initializing = "initializing private key: ";
  EXPECT_EQ(MessageOf(load("weak")), initializing + "decrypt: unsupported scrypt parameters");
  EXPECT_EQ(MessageOf(load("small", "wrong")), initializing + "decrypt: encrypted: decryption failed");
  EXPECT_TRUE(MessageOf(load("garbage")).starts_with(initializing + "parsing private key: "));
  EXPECT_EQ(MessageOf(load("x25519.sealed")), initializing + "unsupported key type");
  EXPECT_TRUE(MessageOf(load("ed25519")).starts_with(initializing + "unsupported pem type: PRIVATE KEY"));
  EXPECT_EQ(MessageOf(load("seal.py")), initializing + "invalid pem block");
  scratch.Write("bare",
                "-----BEGIN ENCRYPTED COSIGN PRIVATE KEY-----\ne30=\n"
                "-----END ENCRYPTED COSIGN PRIVATE KEY-----\n");
  EXPECT_EQ(MessageOf(load("bare")), initializing + "decrypt: encrypted: unknown kdf name \"\"");
  EXPECT_TRUE(
      MessageOf(load("missing")).starts_with("reading private key from " + scratch.Path("missing") + ": "));
  EXPECT_EQ(MessageOf(NewSigstoreSigner(scratch.Path("small"), std::nullopt)),
            "private key passphrase not provided");
}

// ---- The services ----

struct FulcioRequest {
  struct Key {
    json::Bytes content;
    static constexpr auto JsonFields() { return std::tuple(Field("content", &Key::content)); }
  } publicKey;
  json::Bytes signedEmailAddress;
  static constexpr auto JsonFields() {
    return std::tuple(Field("publicKey", &FulcioRequest::publicKey),
                      Field("signedEmailAddress", &FulcioRequest::signedEmailAddress));
  }
};

// All of them on one port, below paths of their own.
class Services {
 public:
  Services() {
    work.Run(R"(
      for name in ca log; do openssl ecparam -name prime256v1 -genkey -noout -out $name.key; done
      openssl ec -in log.key -pubout -out log.pub
      openssl req -x509 -new -key ca.key -subj /CN=authority -days 30 -out ca.pem 2>>log \
        -addext basicConstraints=critical,CA:true -addext keyUsage=keyCertSign
      printf '%s\n' 'extendedKeyUsage=codeSigning' 'subjectAltName=critical,email:me@example.org' \
        '1.3.6.1.4.1.57264.1.8=ASN1:UTF8String:https://login.example' >leaf.ext
    )");
    server.On("POST /fulcio/api/v1/signingCert", [this](const http::TestRequest& r) { return Certify(r); });
    server.On("POST /rekor/api/v1/log/entries", [this](const http::TestRequest& r) -> http::TestAnswer {
      return {.status = 201, .body = Log(r.body)};
    });
  }

  http::TestAnswer Certify(const http::TestRequest& request) {
    if (request.headers.Get("Authorization") != "Bearer " + token) {
      return {.status = 401,
              .body = R"({"code":16,"message":"There was an error processing the identity token"})"};
    }
    const auto asked = json::Decode<FulcioRequest>(request.body);
    EXPECT_TRUE(asked) << request.body;
    work.Write("pub.der", asked->publicKey.content);
    work.Write("proof", asked->signedEmailAddress);
    // The proof is a signature of the user's address.
    work.Run(R"(
      openssl pkey -pubin -inform der -in pub.der -out pub.pem
      printf me@example.org | openssl dgst -sha256 -verify pub.pem -signature proof
      openssl req -new -key ca.key -subj / -out any.csr
      openssl x509 -req -in any.csr -force_pubkey pub.pem -CA ca.pem -CAkey ca.key -CAcreateserial -days )" +
             std::to_string(days) + " -extfile leaf.ext -out leaf.pem 2>>log");
    return {.status = 201, .headers = {{"SCT", "e30="}}, .body = work.Read("leaf.pem") + work.Read("ca.pem")};
  }

  // The answer to an entry: what is stored, and the log's signature of it.
  std::string Log(const std::string& entry) {
    const std::string body = Base64(entry), time = std::to_string(Time::Now().Unix());
    work.Write("signed", R"({"body":")" + body + R"(","integratedTime":)" + time +
                             R"(,"logID":"c0ffee","logIndex":42})");
    const std::string signature = work.Run("openssl dgst -sha256 -sign log.key signed");
    return R"({"24296fb2":{"body":")" + body + R"(","integratedTime":)" + time +
           R"(,"logID":"c0ffee","logIndex":42,"verification":{"inclusionProof":{"treeSize":43},)"
           R"("signedEntryTimestamp":")" +
           Base64(signature) + "\"}}}";
  }

  std::string Requirement() const {
    return R"("fulcio":{"caPath":")" + work.Path("ca.pem") +
           R"(","oidcIssuer":"https://login.example","subjectEmail":"me@example.org"},"rekorPublicKeyPath":")" +
           work.Path("log.pub") + "\"";
  }

  const Scratch work;
  std::string token;
  int days = 1;
  http::TestServer server;
};

std::string Token(const std::string& claims) {
  const auto part = [](const std::string& text) { return Base64(text, Base64Form::kUrlRaw); };
  return part(R"({"alg":"ES256"})") + "." + part(claims) + "." + part("signature");
}
const std::string kVerified = R"("email":"me@example.org","email_verified":true)";

TEST(FulcioAndRekor, MakeSignaturesThatAPolicyAccepts) {
  Services services;
  services.token = Token("{" + kVerified + "}");
  const Url fulcio = services.server.At("/fulcio/"), rekor = services.server.At("/rekor");
  auto signer =
      NewSigner({}, {WithFulcioAndPreexistingOIDCIDToken(fulcio, Secret(services.token)), WithRekor(rekor)});
  ASSERT_TRUE(signer) << MessageOf(signer);
  const auto signature = (*signer)->SignImageManifest({}, kManifest, Name());
  ASSERT_TRUE(signature) << MessageOf(signature);
  EXPECT_EQ(Annotations(*signature).size(), 4u);
  EXPECT_EQ(MessageOf(AskPolicy(services.Requirement(), *signature)), "");

  // Without the log nobody can tell when it was made.
  signer = NewSigner({}, {WithFulcioAndPreexistingOIDCIDToken(fulcio, Secret(services.token))});
  const auto unlogged = (*signer)->SignImageManifest({}, kManifest, Name());
  EXPECT_EQ(MessageOf(AskPolicy(services.Requirement(), *unlogged)),
            "missing dev.sigstore.cosign/bundle annotation");

  // A copy may take longer than the certificate lives.
  services.days = -1;
  signer =
      NewSigner({}, {WithFulcioAndPreexistingOIDCIDToken(fulcio, Secret(services.token)), WithRekor(rekor)});
  ASSERT_TRUE(signer) << MessageOf(signer);
  std::string lines;
  std::string* const before = logging::Capture(&lines);
  const auto late = (*signer)->SignImageManifest({}, kManifest, Name());
  logging::Capture(before);
  EXPECT_TRUE(late) << MessageOf(late);
  EXPECT_NE(lines.find("The certificate from Fulcio expired at "), std::string::npos) << lines;
}

TEST(FulcioAndRekor, TokensAndAnswersOfFulcio) {
  Services services;
  const auto sign = [&](const std::string& token) {
    return MessageOf(
        NewSigner({}, {WithFulcioAndPreexistingOIDCIDToken(services.server.At("/fulcio"), Secret(token))}));
  };
  EXPECT_EQ(sign("x"), "parsing OIDC token: the token is no signed JSON web token");
  EXPECT_EQ(sign(Token("{}")), "parsing OIDC token: the token names no subject");
  EXPECT_EQ(sign(Token(R"({"sub":"1","email":"a@b"})")),
            "parsing OIDC token: the identity provider has not verified the e-mail address \"a@b\"");
  EXPECT_EQ(sign(Token(R"({"sub":"1"})")),
            "obtaining certificate from Fulcio: 401 Unauthorized: There was an error processing the identity "
            "token");
  const std::string good = Token("{" + kVerified + "}");
  const struct {
    http::TestAnswer answer;
    std::string error;
  } cases[] = {
      {{.status = 200, .body = services.work.Read("ca.pem")}, "200 OK"},
      {{.status = 201, .body = "hello"}, "the answer holds no certificate"},
      {{.status = 201, .body = services.work.Read("ca.pem")},
       "the certificate is not for the key that was sent"},
      {{.status = 201, .headers = {{"SCT", "?"}}, .body = services.work.Read("ca.pem")},
       "decoding the SCT header: *"},
      {{.status = 201, .body = std::string(5 << 20, 'x')}, "reading the answer of *"},
  };
  for (const auto& c : cases) {
    services.server.On("POST /fulcio/api/v1/signingCert", {c.answer});
    const std::string why = sign(good), expected = "obtaining certificate from Fulcio: " + c.error;
    EXPECT_TRUE(expected.ends_with('*') ? why.starts_with(expected.substr(0, expected.size() - 1))
                                        : why == expected)
        << why;
  }
}

TEST(FulcioAndRekor, AnswersOfTheLog) {
  Services services;
  const std::string entry = services.Log("{}");
  const http::TestAnswer busy{.status = 503, .body = "x"},
      reset{.body = "xyz", .cut = 1, .then = http::Then::kReset},
      conflict{.status = 409, .headers = {{"Location", "/api/v1/log/entries/24296%2Fb2"}}},
      bare_conflict{.status = 409, .headers = {{"Location", "24296/../b2"}}},
      created{.status = 201, .body = entry};
  const std::string upload = "Error uploading a log entry: ";
  const struct {
    std::string what;
    std::vector<http::TestAnswer> answers;
    std::string error;
  } cases[] = {
      {"created", {created}, ""},
      {"after failures", {busy, reset, busy, created}, ""},
      {"too many failures", {busy, busy, busy, busy, created}, upload + "503 Service Unavailable"},
      {"refused",
       {{.status = 400, .body = R"({"code":400,"message":"bad entry"})"}, created},
       upload + "400 Bad Request: bad entry"},
      {"known", {conflict}, ""},
      {"known, with no more than its name", {{.status = 409, .headers = {{"Location", "24296 b2"}}}}, ""},
      {"known, without an address", {{.status = 409}}, upload + "409 Conflict"},
      {"known, and gone",
       {bare_conflict},
       "Error re-loading previously-created log entry with UUID b2: 404 Not Found"},
      {"two", {{.status = 201, .body = R"({"a":{},"b":{}})"}}, "expected 1 Rekor entry, got 2"},
      {"incomplete",
       {{.status = 201, .body = R"({"a":{"body":"e30="}})"}},
       R"(invalid Rekor entry (missing data): {"body":"e30="})"},
      {"no text",
       {{.status = 201, .body = ReplaceAll(entry, "\"body\":\"e30=\"", "\"body\":{}")}},
       "unexpected Rekor entry body type: {}"},
      {"no base64",
       {{.status = 201, .body = ReplaceAll(entry, "\"e30=\"", "\"?\"")}},
       "error parsing Rekor entry body: *"},
  };
  services.server.On("GET /rekor/api/v1/log/entries/24296%2Fb2", {{.body = entry}});
  services.server.On("GET /rekor/api/v1/log/entries/24296%20b2", {{.body = entry}});
  const RekorClient client(services.server.At("/rekor"), std::chrono::milliseconds(1));
  for (const auto& c : cases) {
    services.server.On("POST /rekor/api/v1/log/entries", c.answers);
    const std::string why = MessageOf(client.Upload({}, "key", "signature", "payload"));
    EXPECT_TRUE(c.error.ends_with('*') ? why.starts_with(c.error.substr(0, c.error.size() - 1))
                                       : why == c.error)
        << c.what << ": " << why;
  }
}

TEST(FulcioAndRekor, NobodyWaitsLongerThanTheCaller) {
  Services services;
  const http::TestAnswer stalled{.body = "xyz", .cut = 1, .then = http::Then::kStall};
  services.server.On("POST /rekor/api/v1/log/entries", {stalled});
  services.server.On("POST /fulcio/api/v1/signingCert", {stalled});
  const Context ctx = Context().WithTimeout(std::chrono::milliseconds(100));
  const auto logged = RekorClient(services.server.At("/rekor")).Upload(ctx, "key", "signature", "payload");
  EXPECT_TRUE(logged.error().Is(ErrDeadlineExceeded)) << MessageOf(logged);
  const auto signer = NewSigner(Context().WithTimeout(std::chrono::milliseconds(100)),
                                {WithFulcioAndPreexistingOIDCIDToken(services.server.At("/fulcio"),
                                                                     Secret(Token("{" + kVerified + "}")))});
  EXPECT_TRUE(signer.error().Is(ErrDeadlineExceeded)) << MessageOf(signer);
}

// ---- Parameter files and passphrases ----

TEST(ParameterFile, WhatItMaySay) {
  const Scratch scratch;
  scratch.Write("key", GenerateKeyPair(Secret("secret"))->PrivateKey);
  scratch.Write("passphrase", "secret\nmore");
  const std::string
      key = "privateKeyFile: " + scratch.Path("key") + "\n",
      passphrase = "privateKeyPassphraseFile: " + scratch.Path("passphrase") + "\n",
      multiple = "multiple private key sources specified when preparing to create sigstore signatures",
      none =
          "no private key source provided (neither a private key nor Fulcio) when preparing to create "
          "sigstore signatures",
      parsing = "setting up signing using parameter file *";
  const auto fulcio = [](const std::string& more) {
    return "fulcio: {fulcioURL: 'http://127.0.0.1:1'" + more + "}\n";
  };
  const struct {
    std::string file, error;
  } cases[] = {
      {key + passphrase, ""},
      {key, "asked for " + scratch.Path("key")},
      {passphrase, none},
      {"rekorURL: http://127.0.0.1:1", none},
      {key + passphrase + "rekorURL: 'http://a b'", "parsing rekorURL \"http://a b\": *"},
      {key + passphrase + fulcio(", oidcMode: staticToken, oidcIDToken: x"), multiple},
      {"fulcio: {}", "missing fulcioURL"},
      {fulcio(""), "missing oidcIssuerURL"},
      {fulcio(", oidcMode: staticToken"), "missing oidcToken"},
      {fulcio(", oidcIssuerURL: http://127.0.0.1:1"), "missing oidcMode"},
      {fulcio(", oidcIssuerURL: http://127.0.0.1:1, oidcMode: Interactive"),
       "unknown oidcMode value \"Interactive\""},
      {fulcio(", oidcIssuerURL: http://127.0.0.1:1, oidcMode: interactive"),
       "Error authenticating with OIDC: *"},
      {"", parsing},
      {"# nothing\n", parsing},
      {key + "rekorUrl: x", parsing},
      {key + key, parsing},
      {"fulcio: {fulcioUrl: x}", parsing},
      {"fulcio: {oidcClientSecret:s3cret}",
       fmt::format(
           "setting up signing using parameter file {0}: parsing {0}: line 1: \"oidcClientSecret\" is "
           "unknown or repeated",
           Quote(scratch.Path("parameters")))},
      {"fulcio: [x]", parsing},
      {"a: [", parsing},
      {std::string(100'000, '['), parsing},
  };
  const ParameterFileSignerOptions options{.PassphrasePrompt = [](const std::string& path) -> Result<Secret> {
    return Errorf("asked for {}", path);
  }};
  for (const auto& c : cases) {
    scratch.Write("parameters", c.file);
    const std::string why = MessageOf(NewSignerFromParameterFile({}, scratch.Path("parameters"), options));
    EXPECT_TRUE(c.error.ends_with('*') ? why.starts_with(c.error.substr(0, c.error.size() - 1))
                                       : why == c.error)
        << c.file.substr(0, 300) << "\n"
        << why;
  }
  scratch.Write("parameters", key);
  EXPECT_EQ(MessageOf(NewSignerFromParameterFile({}, scratch.Path("parameters"), {})),
            "private key " + scratch.Path("key") + " specified, but no way to get a passphrase");
}

TEST(PassphraseFile, IsItsFirstLine) {
  const Scratch scratch;
  const struct {
    std::string content, passphrase;
  } cases[] = {{"secret\n", "secret"}, {"secret", "secret"}, {"a\r\nb\n", "a\r"}, {"", ""}, {"\n\n", ""}};
  for (const auto& c : cases) {
    scratch.Write("file", c.content);
    EXPECT_EQ(ReadPassphraseFile(scratch.Path("file"))->Reveal(), c.passphrase);
  }
  EXPECT_EQ(ReadPassphraseFile("")->Reveal(), "");
  EXPECT_TRUE(IsNotExist(ReadPassphraseFile(scratch.Path("missing")).error()));
}

TEST(Signers, RefuseNamesThatMeanNoImage) {
  const Scratch scratch;
  scratch.Write("key", GenerateKeyPair(Secret())->PrivateKey);
  const auto signer = NewSigstoreSigner(scratch.Path("key"), Secret());
  ASSERT_TRUE(signer) << MessageOf(signer);
  EXPECT_EQ(MessageOf((*signer)->SignImageManifest({}, kManifest, Name("busybox"))),
            "reference docker.io/library/busybox can’t be signed, it has neither a tag nor a digest");
  const std::string both = "busybox:1@sha256:" + std::string(64, 'a');
  const auto signature = (*signer)->SignImageManifest({}, kManifest, Name(both));
  EXPECT_NE(std::get<::Sigstore>(*signature).untrusted_payload->find("docker.io/library/" + both),
            std::string::npos);
}

}  // namespace
}  // namespace signature::sigstore
