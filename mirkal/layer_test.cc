// Layers from end to end, for recipients of every kind, with the counterparts that others would use.
#include "mirkal/layer.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/json.h"
#include "base/openpgp/key.h"
#include "base/text.h"
#include "mirkal/keys.h"
#include "mirkal/keywrap/gpg_client.h"
#include "mirkal/keywrap/keywrap.h"
#include "mirkal/setup.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace mirkal {
namespace {

// A key provider, as a program and as a gRPC service: it "wraps" by turning the text around, and notes what
// it was asked.
constexpr std::string_view kProvider = R"(
import base64, json, sys, time
def answer(request):
    if base64.b64encode(b'hang') in request: time.sleep(1000)
    open(sys.argv[1], 'ab').write(request + b'\n')
    r = json.loads(request)
    if base64.b64encode(b'mute') in request: return b'{}'
    if r['op'] == 'keywrap':
        return json.dumps({'keywrapresults': {'annotation': base64.b64encode(
            base64.b64decode(r['keywrapparams']['optsdata'])[::-1]).decode()}}).encode()
    return json.dumps({'keyunwrapresults': {'optsdata': base64.b64encode(
        base64.b64decode(r['keyunwrapparams']['annotation'])[::-1]).decode()}}).encode()
if sys.argv[2] == 'once':
    sys.stdout.buffer.write(answer(sys.stdin.buffer.read()))
else:
    import grpc
    from concurrent.futures import ThreadPoolExecutor
    def varint(n):
        return bytes([n]) if n < 128 else bytes([n & 127 | 128]) + varint(n >> 7)
    def call(message, context):
        at = 1
        while message[at] > 127: at += 1
        if base64.b64encode(b'refuse') in message:
            context.abort(grpc.StatusCode.PERMISSION_DENIED, 'not for you: 100%')
        reply = answer(message[at + 1:])
        return b'\x0a' + varint(len(reply)) + reply
    handler = grpc.unary_unary_rpc_method_handler(call)
    server = grpc.server(ThreadPoolExecutor(2))
    server.add_generic_rpc_handlers((grpc.method_handlers_generic_handler(
        'keyprovider.KeyProviderService', {'WrapKey': handler, 'UnWrapKey': handler}),))
    print(server.add_insecure_port('127.0.0.1:0'), flush=True)
    server.start()
    sys.stdin.read()
)";

// The keys of all kinds, made by the programs that users make them with.
class LayerTest : public testing::Test {
 protected:
  // Runs once for the whole suite, so the tests share these keys, the token and the running
  // provider. A test that adds files must not overwrite these names. The environment variables are
  // set before RegisterKeyWrappers is called at the end.
  static void SetUpTestSuite() {
    scratch_ = new Scratch;
    const Scratch& s = *scratch_;
    // The pairs matter to the cases below: rsa.pem belongs to one.crt and rsa.pub, other.pem to
    // two.crt, and locked.pem is rsa.pem again under a password. The EC key is kept as DER, so
    // that a form other than PEM is read, too.
    s.Run(
        "openssl genrsa -traditional -out rsa.pem 2048; openssl rsa -in rsa.pem -pubout -out rsa.pub;"
        "openssl rsa -in rsa.pem -traditional -aes128 -passout pass:word -out locked.pem;"
        "openssl genrsa -out other.pem 2048;"
        "openssl ecparam -name secp384r1 -genkey -noout -outform DER -out ec.der;"
        "openssl ec -inform DER -in ec.der -pubout -out ec.pub;"
        "openssl req -x509 -key rsa.pem -subj /CN=one -days 2 -out one.crt;"
        "openssl req -x509 -key other.pem -subj /CN=two -days 2 -out two.crt");

    // This must be in place before the first gpg command starts the agent. It lets the passphrase
    // come from the command line instead of a prompt, and the low count keeps the derivation of
    // keys from it short.
    s.Write("gpg-agent.conf", "allow-loopback-pinentry\ns2k-count 65536\n");
    setenv("GNUPGHOME", s.Path().c_str(), 1);
    // The export comes before the other keys are made, so rita.gpg holds Rita's encryption-capable
    // key alone. Later tests take the first entry of that file for hers.
    s.Run(
        "gpg --batch --passphrase word --pinentry-mode loopback --quick-gen-key 'Rita (work) "
        "<rita@example.org>' "
        "default default never; gpg --batch --passphrase word --pinentry-mode loopback --export-secret-keys "
        "> rita.gpg;"
        // Keys that nobody can encrypt for, one of them under an address that another key has, too.
        "for name in 'Rita (old) <rita@example.org>' 'Signer <signer@example.org>'; do "
        "gpg --batch --passphrase '' --quick-gen-key \"$name\" ed25519 sign never; done;"
        // Strangers: one whose user ID is no mailbox, and one without a name.
        "for name in 'Release Key' '<nameless@example.org>'; do "
        "gpg --batch --passphrase '' --quick-gen-key \"$name\" future-default default never; done");

    // The directory and the configuration must exist before softhsm2-util runs, because the token
    // is created inside them.
    s.Run("mkdir tokens");
    s.Write("softhsm.conf", "directories.tokendir = " + s.Path("tokens") + "\n");
    // The variable is exported in this shell alone, never set in the test process.
    // OpensForItsRecipients relies on that when it checks that SOFTHSM2_CONF is still unset after
    // the module was used.
    s.Run(
        "export SOFTHSM2_CONF=$PWD/softhsm.conf; softhsm2-util --init-token --free --label 'my token' --pin "
        "1234 --so-pin 5678; pkcs11-tool --module /usr/lib/softhsm/libsofthsm2.so --token-label 'my token' "
        "-l -p 1234 -k --key-type rsa:2048 --label layers --id 01");
    // The URI repeats the labels given above; the space in the token's label has to be written as
    // %20.
    const std::string uri = "pkcs11:token=my%20token;object=layers?module-name=softhsm2";
    // The text continues the YAML files below, so its indentation counts: both variables must
    // stand under "env", which itself stands under "module".
    const std::string env =
        "module:\n  env:\n    SOFTHSM2_CONF: " + s.Path("softhsm.conf") + "\n    MIRKAL_OAEP_HASHALG: SHA1\n";
    // The three files differ in the PIN alone: this one has none, the next the right one, the last
    // a wrong one. Without a PIN the key can still encrypt, and as a decryption key it provokes
    // the "Missing PIN" error.
    s.Write("token.pub.yaml", "pkcs11:\n  uri: " + uri + "\n" + env);
    s.Write("token.yaml", "pkcs11:\n  uri: " + uri + "&pin-value=1234\n" + env);
    s.Write("wrong-pin.yaml", "pkcs11:\n  uri: " + uri + "&pin-value=1111\n" + env);
    // The first directory does not exist, so the module is found only if the search goes on to the
    // second.
    s.Write("mirkal.conf",
            "pkcs11:\n  module-directories: [/nowhere, /usr/lib/softhsm]\n  allowed-module-paths: "
            "[/usr/lib/softhsm/]\n");
    setenv("MIRKAL_CONFIG", s.Path("mirkal.conf").c_str(), 1);

    s.Write("provider.py", kProvider);
    const std::string script = s.Path("provider.py"), asked = s.Path("asked");
    // The service gets one pipe as its standard input and another as its output. It listens on a
    // port that the system picks and prints the number, which is the first line read below.
    DescriptorPipe in = MakeDescriptorPipe().value(), out = MakeDescriptorPipe().value();
    server_ = new Process(Process::Start({.program = "/usr/bin/python3",
                                          .arguments = {"/usr/bin/python3", script, asked, "serve"},
                                          .in = in.read.Get(),
                                          .out = out.write.Get(),
                                          .err = 2})
                              .value());
    // Release keeps the descriptor open beyond this function, where `in` is destroyed. From here
    // on TearDownTestSuite has to close it.
    server_input_ = in.write.Release();  // it ends when this is closed
    // Gives up our own copy of the writing end. If it stayed open and the service died before it
    // printed the port, ReadLine would never see the end of the pipe and would wait forever.
    out.write = Fd();
    FileReader port(std::move(out.read));
    BufferedReader lines(port);
    const std::string address = "127.0.0.1:" + std::string(TrimSpace(lines.ReadLine().value()));
    // Four providers: "program" starts the script anew for each request, "service" calls the
    // running one, "dead" names an address where nobody should listen, and "none" has no way of
    // being called. The first two append their requests to the same file, `asked`.
    s.Write("providers.json", R"({"key-providers":{"program":{"cmd":{"path":"/usr/bin/python3","args":[")" +
                                  script + R"(",")" + asked + R"(","once"]}},"service":{"grpc":")" + address +
                                  R"("},"dead":{"grpc":"127.0.0.1:1"},"none":{}}})");
    setenv("MIRKAL_KEYPROVIDER_CONFIG", s.Path("providers.json").c_str(), 1);
    RegisterKeyWrappers();
  }
  // The service waits in sys.stdin.read(), so its input is closed before the Process is deleted.
  // scratch_ goes last, because the command that stops the agent still runs through it.
  static void TearDownTestSuite() {
    close(server_input_);
    delete server_;
    scratch_->Run("gpgconf --kill gpg-agent");
    delete scratch_;
  }

  // Recipients and keys as on the command line, where % stands for the directory.
  static std::vector<std::string> paths(const std::string& list) {
    // Nothing is put between the directory and the name, so Path() has to end with a slash for
    // "%rsa.pem" to work. The list is split after the replacement; a space in the directory's name
    // would tear a path apart. An empty list gives no entries rather than one empty name.
    return list.empty() ? std::vector<std::string>() : Split(ReplaceAll(list, "%", scratch_->Path()), " ");
  }
  // Tests pass an empty list for the side they don't need. When both are given, the keys must also
  // reach the EncryptConfig, which WrapsTheSameKeyForMore depends on.
  static Result<CryptoConfig> config(const std::string& recipients, const std::string& keys) {
    return CreateCryptoConfig(Context(), paths(recipients), paths(keys));
  }
  // What a store would keep of an encrypted layer. The digest stays empty, since decryption looks
  // at the annotations alone.
  struct Encrypted {
    std::string data;
    Layer layer;
  };
  // The stream is read to its end before finalize is called, as the authentication code covers the
  // whole ciphertext. `crypto` lives until the return because the finalizer still reads its
  // EncryptConfig.
  static Result<Encrypted> encrypt(const std::string& recipients, const std::string& text) {
    const CryptoConfig crypto = TRY(config(recipients, ""));
    // The annotation "kept" must not come back from the finalizer, which returns just the new
    // ones; the count of two in OpensForItsRecipients would become three.
    const Layer layer{digest::FromBytes(text), {{"kept", "x"}}};
    EncryptedLayer made =
        TRY(EncryptLayer(Context(), &*crypto.EncryptConfig, std::make_unique<StringReader>(text), layer));
    Encrypted result;
    result.data = TRY(ReadAtMost(*made.stream, 1 << 30));
    result.layer.Annotations = TRY(made.finalize(Context()));
    return result;
  }
  // Reads to the end, so a ciphertext that was changed yields the authentication error here and
  // never the text decrypted before it.
  static Result<std::string> decrypt(const Encrypted& encrypted, const std::string& keys) {
    const CryptoConfig crypto = TRY(config("", keys));
    auto reader = TRY(DecryptLayer(Context(), &*crypto.DecryptConfig,
                                   std::make_unique<StringReader>(encrypted.data), encrypted.layer));
    return ReadAtMost(*reader, 1 << 30);
  }
  // Folds success and failure into one string, so that a single comparison covers both and a
  // failed test prints the error it got.
  static std::string said(const Result<std::string>& result) {
    return result ? *result : result.error().Message();
  }

  // Static, because SetUpTestSuite runs before any test object exists and every test uses the same
  // ones.
  static Scratch* scratch_;
  static Process* server_;
  // The writing end of the service's standard input; an open descriptor here is what keeps the
  // service running.
  static int server_input_;
};
Scratch* LayerTest::scratch_;
Process* LayerTest::server_;
int LayerTest::server_input_;

// Each case goes through four steps: open with the right keys, fail with the wrong ones, fail with
// a damaged annotation, fail with a damaged ciphertext. Several cases put a useless key in front
// of the fitting one, as in "%other.pem %rsa.pem": one key's failure must not end the search.
TEST_F(LayerTest, OpensForItsRecipients) {
  const struct {
    // `wrapper` is the last part of the annotation's name. It differs from the recipient's prefix
    // for providers, where "provider:service:a:b" ends up under "provider.service". Empty
    // `wrong_keys` skip that step.
    std::string recipients, wrapper, keys, wrong_keys,
        error;  // what the wrong keys give, somewhere in the message
  } cases[] = {
      {"jwe:%rsa.pub", "jwe", "%rsa.pem", "%other.pem", "JWE: No suitable private key found for decryption"},
      {"jwe:%rsa.pub", "jwe", "%locked.pem:word", "%ec.der", "none of the private keys could be used"},
      {"jwe:%ec.pub jwe:%rsa.pub", "jwe", "%ec.der", "", ""},
      {"jwe:%ec.pub jwe:%rsa.pub", "jwe", "%other.pem %rsa.pem", "", ""},
      {"pkcs7:%one.crt", "pkcs7", "%rsa.pem %one.crt", "%other.pem %one.crt",
       "PKCS7: No suitable private key found for decryption"},
      {"pkcs7:%one.crt pkcs7:%two.crt", "pkcs7", "%one.crt %two.crt %other.pem", "%rsa.pem",
       "no x509 certificates found needed for PKCS7 decryption"},
      {"pgp:rita@example.org", "pgp", "%rita.gpg:pass=word", "%rita.gpg",
       "PGP: No suitable key found to unwrap key"},
      {"pgp:Rita", "pgp", "%rita.gpg:word", "%rita.gpg:wrong", "PGP: No suitable key found to unwrap key"},
      {"pkcs11:%token.pub.yaml", "pkcs11", "%token.yaml", "%token.pub.yaml",
       "pkcs11:token=my%20token;object=layers?module-name=softhsm2 : Missing PIN for private key "
       "operation\n"},
      {"pkcs11:%token.pub.yaml", "pkcs11", "%wrong-pin.yaml %token.yaml", "%wrong-pin.yaml",
       "?module-name=softhsm2 : Could not create session to any slot and/or log in\n"},
      {"provider:program", "provider.program", "provider:program", "", ""},
      {"provider:service:a:b", "provider.service", "provider:service", "", ""},
  };
  const std::string text(20'000, 'x');
  for (const auto& c : cases) {
    SCOPED_TRACE(c.recipients);
    const auto encrypted = encrypt(c.recipients, text);
    ASSERT_TRUE(encrypted) << encrypted.error().Message();
    const std::string key = "org.opencontainers.image.enc.keys." + c.wrapper;
    // One annotation holds the wrapped keys and one the public options. Two recipients of the same
    // kind share the first, so the number stays at two.
    EXPECT_EQ(encrypted->layer.Annotations.size(), 2u);
    ASSERT_TRUE(encrypted->layer.Annotations.contains(key));
    EXPECT_EQ(said(decrypt(*encrypted, c.keys)), text);
    if (!c.wrong_keys.empty()) {
      const std::string message = said(decrypt(*encrypted, c.wrong_keys));
      EXPECT_NE(message.find(c.error), message.npos) << message;
    }

    // Flips one bit twelve characters from the end, ahead of any base64 padding. The result may be
    // another valid character ('A' becomes 'E') or an invalid one ('8' becomes '<'); decryption
    // has to fail in both cases.
    Encrypted changed = *encrypted;
    std::string& annotation = changed.layer.Annotations[key];
    annotation[annotation.size() - 12] ^= 4;
    EXPECT_FALSE(decrypt(changed, c.keys));
    // Starts again from the intact copy, so that the ciphertext alone is at fault and the message
    // must come from the authentication code. The assignment replaces the map's contents:
    // `annotation` must not be used after it.
    changed = *encrypted;
    // The byte lies near the beginning of 20,000, yet the error appears only where the stream
    // ends, after the damaged text has already been handed out.
    changed.data[10] ^= 1;
    EXPECT_TRUE(
        said(decrypt(changed, c.keys)).starts_with("could not properly decrypt byte stream; exp hmac: "));
  }
  EXPECT_EQ(getenv("SOFTHSM2_CONF"), nullptr);  // the key file's variables are for the module alone

  // The other wrappers' keys and passwords are nobody else's business.
  scratch_->Write("asked", "");
  // The parameter "mine" is what the provider should be told; it appears as "bWluZQ==" in the
  // requests, which carry parameters in base64.
  const Encrypted both = encrypt("jwe:%rsa.pub provider:program:mine", text).value();
  // The keys include a file with a password and a second provider, so there is something that
  // could leak into the request for "program".
  EXPECT_EQ(said(decrypt(both, "%ec.der:word provider:program:mine provider:service")), text);
  const auto asked = Split(TrimSpace(scratch_->Read("asked")), "\n");
  // One request to wrap and one to unwrap. "service" writes to the same file, so a third line
  // would show that it was asked about a layer that has no annotation for it.
  ASSERT_EQ(asked.size(), 2u);
  // The braces that close right after "program" are the point of the search: a parameter of any
  // other wrapper beside it would make the match fail.
  EXPECT_NE(
      asked[0].find(R"("ec":{"Parameters":{"program":["bWluZQ=="]},"DecryptConfig":{"Parameters":{}}})"),
      std::string::npos);
  EXPECT_NE(asked[1].find(R"("dc":{"Parameters":{"program":["bWluZQ=="]}})"), std::string::npos);
}

// Adds recipients to a layer that is already encrypted. The ciphertext is never touched; only the
// annotations are replaced, and the old recipients must keep their access.
TEST_F(LayerTest, WrapsTheSameKeyForMore) {
  const std::string text = "text";
  Encrypted encrypted = encrypt("jwe:%rsa.pub", text).value();
  // Only the EncryptConfig is passed on, so the private keys that open the present annotation have
  // to travel inside it. The source "?" is a dummy, since no stream comes back to read it.
  const auto more = [&](const std::string& recipients, const std::string& keys) -> Result<std::string> {
    const CryptoConfig crypto = TRY(config(recipients, keys));
    const EncryptedLayer made = TRY(EncryptLayer(Context(), &*crypto.EncryptConfig,
                                                 std::make_unique<StringReader>("?"), encrypted.layer));
    EXPECT_EQ(made.stream, nullptr);
    // If finalize fails, TRY returns before the assignment, and the annotations stay as they were.
    // The first call below fails that way, and the second one still finds an intact layer.
    encrypted.layer.Annotations = TRY(made.finalize(Context()));
    return std::string("done");
  };
  // A new recipient can't be added without a key that opens the layer, as the layer's key must be
  // unwrapped first.
  EXPECT_EQ(said(more("jwe:%ec.pub", "")), "missing private key needed for decryption:\n");
  EXPECT_EQ(said(more("jwe:%ec.pub pkcs7:%two.crt", "%rsa.pem")), "done");
  // The wrapped keys of one wrapper are joined with commas: the first for rsa.pub from the
  // original encryption, the second for ec.pub added just now.
  const std::string& jwe = encrypted.layer.Annotations["org.opencontainers.image.enc.keys.jwe"];
  EXPECT_EQ(Split(jwe, ",").size(), 2u);
  // One round for the original recipient, one for the added JWE recipient and one for the added
  // certificate, which is tried without any key that fits the JWE annotation.
  for (const char* keys : {"%rsa.pem", "%ec.der", "%other.pem %two.crt"}) {
    EXPECT_EQ(said(decrypt(encrypted, keys)), text) << keys;
  }

  // Without recipients the encryption itself still works. The lack shows only in the finalizer,
  // and so the stream is drained first to get there.
  const EncryptConfig nobody;
  auto made = EncryptLayer(Context(), &nobody, std::make_unique<StringReader>("x"), {}).value();
  EXPECT_TRUE(Drain(*made.stream));
  EXPECT_EQ(made.finalize(Context()).error().Message(), "no wrapped keys produced by encryption");
  EXPECT_EQ(said(decrypt({"x", {}}, "%rsa.pem")), "missing private key needed for decryption:\n");
  // The key can still be unwrapped, but the cipher's name was in the annotation that is removed
  // here, so decryption must stop instead of assuming a cipher.
  Encrypted bare = encrypt("jwe:%rsa.pub", text).value();
  bare.layer.Annotations.erase("org.opencontainers.image.enc.pubopts");
  EXPECT_EQ(said(decrypt(bare, "%rsa.pem")), "no cipher type provided");
}

TEST_F(LayerTest, ReportsWhatProvidersSay) {
  // The expected texts are prefixes, because some messages go on with details of the connection. A
  // failing provider beside a valid "jwe" recipient must fail the whole encryption, or one
  // recipient would be left without access unnoticed. The "100%" has to arrive unchanged, although
  // gRPC escapes percent signs in status messages.
  const struct {
    std::string recipient, error;
  } cases[] = {
      {"provider:none", "Unsupported keyprovider invocation. Supported invocation methods are grpc and cmd"},
      {"provider:dead",
       "error while retrieving keyprovider protocol grpc output: error while dialing rpc server: "},
      {"provider:service:refuse",
       "error while retrieving keyprovider protocol grpc output: Error from grpc method: rpc error: 200 OK, "
       "status 7: not for you: 100%"},
      {"provider:missing", "key provider \"missing\" is not configured"},
      {"jwe:%rsa.pub provider:missing:x", "key provider \"missing\" is not configured"},
      {"jwe:%rsa.pub provider:program:mute", "key provider \"program\" returned no wrapped key"},
  };
  for (const auto& c : cases) {
    const auto encrypted = encrypt(c.recipient, "text");
    ASSERT_FALSE(encrypted) << c.recipient;
    EXPECT_TRUE(encrypted.error().Message().starts_with(c.error)) << encrypted.error().Message();
  }

  // For the parameter "hang" the script sleeps for 1000 seconds before it answers or notes
  // anything. The deadline of 300 milliseconds must therefore end both a running program and a
  // pending call.
  for (const char* name : {"program", "service"}) {
    const CryptoConfig crypto = config("provider:" + std::string(name) + ":hang", "").value();
    const Context soon = Context().WithTimeout(std::chrono::milliseconds(300));
    // Calls the wrapper directly, since encrypt() has no way to pass a context with a deadline.
    const auto blob = keywrap::GetKeyWrapper("provider." + std::string(name))
                          ->WrapKeys(soon, *crypto.EncryptConfig, Secret("x"));
    EXPECT_TRUE(blob.error().Is(ErrDeadlineExceeded)) << blob.error().Message();
  }
}

TEST_F(LayerTest, SpeaksWithGnuPg) {
  using keywrap::GPGClient;
  // "Rita" is found but "rita" is not, so the case of a name counts. The signer's key exists and
  // yet is refused, as it can only sign. The error names both failures at once, in alphabetical
  // order rather than in that of the arguments.
  EXPECT_EQ(encrypt("pgp:signer@example.org pgp:Rita pgp:rita", "text").error().Message(),
            "unable to create entity list: PGP: No key found for the following recipients: rita, "
            "signer@example.org");
  EXPECT_FALSE(encrypt("pgp:", "text"));
  // Makes the same gpg available under the name gpg2 as well, in a directory that comes first in
  // PATH, so each version below has a program to run.
  scratch_->Run("mkdir -p programs; ln -sf $(which gpg) programs/gpg2");
  const ScopedVariable path = FirstInPath(scratch_->Path("programs"));
  const Context ctx;
  // Read from the exported file and not from gpg, so the client's answers are compared with an
  // independent source.
  const uint64_t id = openpgp::ReadKeyRing(scratch_->Read("rita.gpg")).value()[0].key.Id();
  for (const char* version : {"v1", "v2", ""}) {
    const GPGClient client = GPGClient::New(ctx, version, scratch_->Path()).value();
    EXPECT_EQ(openpgp::ReadKeyRing(client.ReadGPGPubRingFile(ctx).value()).value()[0].key.Id(), id);
    EXPECT_NE(client.GetSecretKeyDetails(ctx, id).value().find("Rita (work)"), std::string::npos);
    // One unknown ID fills all 16 hexadecimal digits and the other just one, so short IDs are
    // covered, too.
    for (const uint64_t unknown : {uint64_t{0x0123456789abcdef}, uint64_t{1}}) {
      const std::string message = client.GetKeyDetails(ctx, unknown).error().Message();
      // The message has to begin with the program's full path and end with what gpg itself
      // printed.
      EXPECT_TRUE(message.starts_with("error from /") && message.ends_with("No public key\n")) << message;
    }
    // Only an ID that gpg knows is turned into an address. A name passes unchanged, and so does
    // the unknown ID 0x1. The format {:#X} writes the prefix as "0X", which must be understood
    // like "0x".
    EXPECT_EQ(client.ResolveRecipients(ctx, {"Rita", fmt::format("{:#X}", id), "0x1"}),
              (std::vector<std::string>{"Rita", "rita@example.org", "0x1"}));
  }
  // Made without a directory, so this client depends on GNUPGHOME from SetUpTestSuite.
  const GPGClient second = GPGClient::New(ctx, "v2").value();
  const Secret exported = second.GetGPGPrivateKey(ctx, id, Secret("word")).value();
  EXPECT_TRUE(openpgp::ReadKeyRing(exported.Reveal()).value()[0].key.IsSecret());

  const ScopedVariable no_programs("PATH", "/nowhere");
  EXPECT_FALSE(config("pgp:Rita jwe:%rsa.pub", "")) << "Rita would get no access";
}

// Without a token: an RSA key of the recipient is enough to encrypt, and OpenSSL reads it.
TEST_F(LayerTest, EncryptsForTokensBySoftware) {
  scratch_->Run("openssl genrsa -out long.pem 3072; openssl rsa -in long.pem -pubout -out long.pub");
  // The size of the key decides the hash. OAEP takes at most the key's bytes less twice the hash
  // less 2: with SHA-256 a 2048-bit key has room for 256 - 64 - 2 = 190 bytes, too few for the 193
  // expected below, while SHA-1 leaves 256 - 40 - 2 = 214. A 3072-bit key has room for 384 - 64 -
  // 2 = 318 with SHA-256.
  for (const auto& [name, hash] : {std::pair("rsa", "sha1"), {"long", "sha256"}}) {
    const auto encrypted = encrypt("pkcs11:%" + std::string(name) + ".pub", "text").value();
    // The annotation is base64 around a JSON document, and each recipient's "blob" in it is base64
    // once more, hence the second decoding below.
    const std::string blob =
        FromBase64(encrypted.layer.Annotations.at("org.opencontainers.image.enc.keys.pkcs11")).value();
    const auto recipient =
        json::Decode<json::Value>(blob).value().Find("recipients")->As<json::Value::List>()->at(0);
    EXPECT_EQ(*recipient.Find("hash")->As<std::string>(), hash);
    // The hash must be given twice, for OAEP and for its mask function; OpenSSL fails if either
    // differs from what was used to encrypt.
    const std::string options = scratch_->Run(
        fmt::format(
            "openssl pkeyutl -decrypt -inkey {}.pem -pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:{} "
            "-pkeyopt rsa_mgf1_md:{}",
            name, hash, hash),
        FromBase64(*recipient.Find("blob")->As<std::string>()).value());
    EXPECT_EQ(options.size(), 193u);
    EXPECT_TRUE(options.starts_with(R"({"symkey":")"));
  }
  EXPECT_EQ(encrypt("pkcs11:%ec.pub", "text").error().Message(),
            "PKCS11 EncryptMulitple failed: Unsupported key object type for pkcs11 public key");
}

// jwcrypto reads what is written here, and the reverse with every algorithm that is accepted.
TEST_F(LayerTest, ExchangesJwe) {
  // Works on the wrapper alone, without a layer: what is wrapped is a short text in place of a
  // layer's options.
  const auto& wrapper = *keywrap::GetKeyWrapper("jwe");
  const CryptoConfig to = config("jwe:%rsa.pub jwe:%ec.pub", "").value();
  const CryptoConfig to_one = config("jwe:%ec.pub", "").value();
  // The command ends with a space after the closing quote, so that "rsa" or "ec" can be appended
  // as the script's argument. The token comes through standard input.
  const std::string read = R"(/usr/bin/python3 -c '
import sys
from jwcrypto import jwe, jwk
from cryptography.hazmat.primitives.serialization import *
token = jwe.JWE(algs=["RSA-OAEP", "ECDH-ES+A256KW", "A256GCM"])
token.deserialize(sys.stdin.read())
key = jwk.JWK.from_pem(open("rsa.pem", "rb").read()) if sys.argv[1] == "rsa" else jwk.JWK.from_pyca(
    load_der_private_key(open("ec.der", "rb").read(), None))
token.decrypt(key)
sys.stdout.buffer.write(token.payload)' )";
  const std::string many = wrapper.WrapKeys(Context(), *to.EncryptConfig, Secret("options")).value();
  EXPECT_EQ(scratch_->Run(read + "rsa", many), "options");
  EXPECT_EQ(scratch_->Run(read + "ec", many), "options");
  // A single recipient is written in the flattened form, without a "recipients" list. jwcrypto has
  // to read that as well as the general form above.
  const std::string one = wrapper.WrapKeys(Context(), *to_one.EncryptConfig, Secret("options")).value();
  EXPECT_EQ(scratch_->Run(read + "ec", one), "options");
  EXPECT_EQ(one.find("recipients"), one.npos);

  // Writes 30 tokens, six content ciphers times five key algorithms. Even numbers are compact and
  // odd ones JSON; every fourth, from 1 on, has additional authenticated data, which the compact
  // form can't carry. As five is odd, each algorithm meets both forms: RSA-OAEP has the numbers 0,
  // 5, 10 and so on.
  scratch_->Run(R"(/usr/bin/python3 -c '
import json
from jwcrypto import jwe, jwk
rsa = jwk.JWK.generate(kty="RSA", size=2048)
ec = jwk.JWK.generate(kty="EC", crv="P-521")
open("rsa.jwk", "w").write(rsa.export())
open("ec.jwk", "w").write(ec.export())
open("public.jwk", "w").write(json.dumps(dict(json.loads(rsa.export_public()), alg="RSA-OAEP-256")))
open("bad.jwk", "w").write(json.dumps(dict(json.loads(rsa.export_public()), alg="A128KW")))
n = 0
for enc in "A128CBC-HS256", "A192CBC-HS384", "A256CBC-HS512", "A128GCM", "A192GCM", "A256GCM":
    for alg in "RSA-OAEP", "RSA-OAEP-256", "ECDH-ES+A128KW", "ECDH-ES+A192KW", "ECDH-ES+A256KW":
        key = rsa if alg[0] == "R" else ec
        token = jwe.JWE(b"from outside", json.dumps({"alg": alg, "enc": enc, "apu": "QQ"}), recipient=key,
                        aad=b"more" if n % 4 == 1 else None)
        open("jwe%d" % n, "w").write(token.serialize(compact=n % 2 == 0))
        n += 1
')");
  // Both keys are offered for each token, so the one of the wrong type must be passed over. The
  // configuration is copied, because the one it comes from is gone after this statement.
  const DecryptConfig keys = *config("", "%rsa.jwk %ec.jwk").value().DecryptConfig;
  for (int i = 0; i < 30; ++i) {
    const auto options = wrapper.UnwrapKey(Context(), keys, scratch_->Read("jwe" + std::to_string(i)));
    EXPECT_EQ(options ? options->Reveal() : options.error().Message(), "from outside") << i;
  }
  // Returns the JWE or the error's message; the same helper serves the failures and, for
  // public.jwk, as input to UnwrapKey.
  const auto with = [&](const char* recipient) {
    return said(wrapper.WrapKeys(Context(), *config(recipient, "").value().EncryptConfig, Secret("x")));
  };
  // bad.jwk holds a good RSA key, but names an algorithm that doesn't fit it; the key's own "alg"
  // is obeyed and not silently replaced.
  EXPECT_EQ(with("jwe:%bad.jwk"), "A128KW is an unsupported JWE key algorithm");
  scratch_->Run("openssl ecparam -name secp256k1 -genkey -noout | openssl ec -pubout -out odd.pub");
  EXPECT_TRUE(with("jwe:%odd.pub").ends_with("a JWE cannot name the curve secp256k1"));
  // public.jwk is the public half of rsa.jwk with "RSA-OAEP-256" as its algorithm, so this way
  // round covers an algorithm other than the default.
  EXPECT_EQ(wrapper.UnwrapKey(Context(), keys, with("jwe:%public.jwk")).value().Reveal(), "x");
  EXPECT_EQ(wrapper.UnwrapKey(Context(), keys, "{}").error().Message(), "could not parse the JWE");

  // Puts entries without a usable key in front of the genuine recipients, so the EC one comes
  // last. The comma that ends each entry joins it to the next. A hundred are passed over, but 2000
  // must be refused although the fitting recipient is still there.
  const auto crowd = [&](size_t strangers) {
    std::string others;
    for (size_t i = 0; i < strangers; ++i) others += R"({"header":{"alg":"RSA-OAEP"}},)";
    return wrapper.UnwrapKey(Context(), *config("", "%ec.der").value().DecryptConfig,
                             ReplaceAll(many, R"("recipients":[)", R"("recipients":[)" + others));
  };
  EXPECT_TRUE(crowd(100));
  EXPECT_FALSE(crowd(2000));
}

// OpenSSL takes the structure apart, and another library decrypts what it finds.
TEST_F(LayerTest, WritesEnvelopedData) {
  const auto& wrapper = *keywrap::GetKeyWrapper("pkcs7");
  // The order matters: read.py takes the second wrapped key, wrapped[1], and opens it with
  // rsa.pem, the key of one.crt.
  const CryptoConfig to = config("pkcs7:%two.crt pkcs7:%one.crt", "").value();
  const std::string blob = wrapper.WrapKeys(Context(), *to.EncryptConfig, Secret("options")).value();
  // Finds the parts by their length in OpenSSL's listing: 256 bytes for a key wrapped with
  // RSA-2048, 12 for the nonce. The last primitive value tagged [0] is the ciphertext. Its listed
  // offset plus the header's length gives the start, and the authentication tag is expected at its
  // end.
  scratch_->Write("read.py", R"py(
import re
from cryptography.hazmat.primitives.asymmetric import padding
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.serialization import load_pem_private_key
data, parsed = open("p7", "rb").read(), open("parsed").read()
octets = [bytes.fromhex(h) for h in re.findall(r"OCTET STRING +\[HEX DUMP\]:([0-9A-F]+)", parsed)]
wrapped, nonce = [o for o in octets if len(o) == 256], [o for o in octets if len(o) == 12][0]
at, head, size = map(int, re.findall(r"(\d+):d=\d+ +hl=(\d+) +l= *(\d+) prim: cont \[ 0 \]", parsed)[-1])
key = load_pem_private_key(open("rsa.pem", "rb").read(), None).decrypt(wrapped[1], padding.PKCS1v15())
print(AESGCM(key).decrypt(nonce, data[at + head:at + head + size], None).decode(), end="")
)py");
  EXPECT_EQ(
      scratch_->Run("cat > p7; openssl asn1parse -inform DER -in p7 > parsed; grep -q pkcs7-envelopedData "
                    "parsed; grep -q aes-128-gcm parsed; /usr/bin/python3 read.py",
                    blob),
      "options");

  // Some put the ciphertext into a value of its own inside the last one.
  scratch_->Write("nest.py", R"py(
import sys
def nest(data):
    out = b""
    while data:
        tag, size, head = data[0], data[1], 2
        if size > 127:
            head += size - 128
            size = int.from_bytes(data[2:head], "big")
        value, data = data[head:head + size], data[head + size:]
        if tag == 0x80: tag, value = 0xa0, bytes([4, len(value)]) + value
        elif tag & 0x20: value = nest(value)
        size = len(value).to_bytes(2, "big")
        size = size[1:] if value[127:] == b"" else b"\x81" + size[1:] if value[255:] == b"" else b"\x82" + size
        out += bytes([tag]) + size + value
    return out
sys.stdout.buffer.write(nest(sys.stdin.buffer.read()))
)py");
  const DecryptConfig keys = *config("", "%rsa.pem %one.crt").value().DecryptConfig;
  // Both forms must open. For "options" the ciphertext is 7 bytes and a tag of 16, so the script
  // turns 80 17 ... into a0 19 04 17 ... and then recomputes the length of each enclosing value,
  // which has grown.
  for (const std::string& form : {blob, scratch_->Run("/usr/bin/python3 nest.py", blob)}) {
    EXPECT_EQ(wrapper.UnwrapKey(Context(), keys, form).value().Reveal(), "options");
  }
  // Input that is empty, breaks off after the first byte or within the structure, or lacks just
  // its last byte has to give an error and not a read beyond the end.
  for (const size_t cut : {size_t{0}, size_t{1}, size_t{30}, blob.size() - 1}) {
    EXPECT_FALSE(wrapper.UnwrapKey(Context(), keys, blob.substr(0, cut)));
  }
}

}  // namespace
}  // namespace mirkal
