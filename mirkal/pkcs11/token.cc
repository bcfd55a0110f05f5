/*
 * Encrypts data for several keys into a JSON blob and gets it back with any one key that works.
 * Whatever needs a token is sent as a JSON order to a child process, which loads the module, does
 * one operation and answers in JSON; plain RSA keys are used directly. Orders run one at a time,
 * and logins that a token refused are remembered for the life of the program, so that the same PIN
 * isn't tried again. RegisterEntry has to be called before the child can be started.
 */
#include "mirkal/pkcs11/token.h"

#include <unistd.h>

#include <cstdlib>
#include <map>
#include <tuple>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/file.h"
#include "base/json.h"
#include "base/process.h"
#include "base/reexec.h"
#include "base/task.h"
#include "base/text.h"
#include "mirkal/pkcs11/module.h"

namespace mirkal::pkcs11 {

namespace {

constexpr char kEntry[] = "mirkal-pkcs11";
// Holds in both directions: for the order that the child reads and for the output taken from it.
constexpr int64_t kMessageLimit = 1 << 20;

// ---- Between this program and the process that runs the module ----

struct Order {
  bool decrypt = false;
  json::Bytes uri, data;
  std::string hash;  // for decrypting
  std::map<std::string, std::string> environment;
  std::vector<std::string> module_directories, allowed_module_paths;
  static constexpr auto JsonFields() {
    using T = Order;
    return std::tuple(Field("decrypt", &T::decrypt), Field("uri", &T::uri), Field("data", &T::data),
                      Field("hash", &T::hash), Field("environment", &T::environment),
                      Field("moduleDirectories", &T::module_directories),
                      Field("allowedModulePaths", &T::allowed_module_paths));
  }
};
// Failures travel as text, so the one kind that the caller has to recognise, a refused PIN, gets
// its own flag.
struct Answer {
  std::string error;  // empty: it worked
  json::Bytes data;
  std::string hash;
  bool login_refused = false;
  static constexpr auto JsonFields() {
    return std::tuple(Field("error", &Answer::error), Field("data", &Answer::data),
                      Field("hash", &Answer::hash), Field("loginRefused", &Answer::login_refused));
  }
};

// A recipient without a hash counts as SHA-1. Names are compared exactly: "SHA1" is refused.
Result<Oaep> hashOf(const std::string& name) {
  if (name.empty() || name == "sha1") return Oaep::kSha1;
  if (name == "sha256") return Oaep::kSha256;
  return Errorf("Unsupported hash algorithm '{}' for decryption", name);
}

// The variables are set before the module is loaded, so that it finds them from its start. This
// happens in the child and leaves the environment of the main program alone.
Result<Answer> carryOut(const Order& order) {
  for (const auto& [name, value] : order.environment) {
    if (setenv(name.c_str(), value.c_str(), 1) != 0) {
      return Errorf("Could not set environment variable '{}' to '{}': {}", name, value,
                    Wrap(MakeSystemError(errno)));
    }
  }
  const Pkcs11Uri uri = TRY(Pkcs11Uri::Parse(order.uri));
  const Pkcs11Config config{order.module_directories, order.allowed_module_paths};
  if (order.decrypt) {
    const Oaep hash = TRY(hashOf(order.hash));
    const Secret plain = TRY(privateDecryptOAEP(uri, config, hash, order.data));
    return Answer{"", plain.Reveal(), ""};
  }
  TokenCiphertext result = TRY(publicEncryptOAEP(uri, config, Secret(order.data)));
  return Answer{"", std::move(result.data), HashName(result.hash)};
}

void entry(int, char**) {
  // Modules may print: what they say goes to standard error, and only the answer to the caller.
  const Fd out(dup(STDOUT_FILENO));
  // The real output was duplicated just before; in the other order, out would be standard error
  // too, and the answer would be lost.
  dup2(STDERR_FILENO, STDOUT_FILENO);
  FileReader in{Fd(dup(STDIN_FILENO))};
  const auto text = ReadAtMost(in, kMessageLimit);
  // A failure in reading or decoding is carried along to the answer, so the caller learns of it
  // like one of the module.
  const auto order = text ? json::Decode<Order>(*text) : Result<Order>(text.error());
  const auto carried_out = order ? carryOut(*order) : Result<Answer>(order.error());
  const Answer answer = carried_out ? *carried_out
                                    : Answer{.error = carried_out.error().Message(),
                                             .login_refused = carried_out.error().Is(ErrLoginRefused)};
  const Status written = WriteAll(out.Get(), json::Encode(answer));
  // A failed operation still counts as success here, because its error is in the answer; 1 means
  // that the answer itself could not be written.
  _exit(written ? 0 : 1);  // without the destructors of a module that was left in the middle of something
}

// What decides whether a login works: the token and the PIN, whichever key is wanted.
digest::Digest loginOf(const Pkcs11KeyFileObject& key) {
  // Optional, so that a missing attribute and an empty one give different digests.
  std::vector<std::optional<std::string>> login;
  for (const char* name : {"slot-id", "token", "serial", "model", "manufacturer"}) {
    login.push_back(key.Uri.PathAttribute(name));
  }
  for (const char* name : {"module-name", "module-path", "pin-value", "pin-source"}) {
    login.push_back(key.Uri.QueryAttribute(name));
  }
  // The environment belongs to it because it can lead the same module to other tokens, as
  // SOFTHSM2_CONF does. The digest spares the table from keeping PINs.
  return digest::FromBytes(json::Encode(login) + json::Encode(key.Environment));
}

// The order, with the PIN in its URI, goes through standard input and not through the arguments,
// which other processes could list. A module that crashes takes only the child with it.
Result<Answer> runModule(const Context& ctx, const Order& order) {
  const auto output = TRY(RunProcess(ctx, reexec::Command({kEntry}), json::Encode(order), kMessageLimit));
  if (!output.status) {
    return Errorf("the PKCS#11 module failed: {}: {}", Wrap(output.status.error()), TrimSpace(output.err));
  }
  return TRY(json::Decode<Answer>(output.out), "reading the answer of a PKCS#11 module");
}

Result<Answer> ask(const Context& ctx, const Pkcs11KeyFileObject& key, const Pkcs11Config& config,
                   Order order) {
  // Guards the table below as well as the module.
  static Semaphore one_at_a_time(1);
  // Every layer asks, and a token locks itself after a few wrong PINs: none is shown to it twice.
  static auto* refused = new std::map<digest::Digest, Answer>;
  order.uri = key.Uri.Text().Reveal();
  order.environment = key.Environment;
  order.module_directories = config.ModuleDirectories;
  order.allowed_module_paths = config.AllowedModulePaths;

  const digest::Digest login = loginOf(key);
  TRY(one_at_a_time.Acquire(ctx));
  // Looked up only once it is this caller's turn: of two that wait with the same wrong PIN, the
  // second then finds the refusal of the first.
  const auto known = refused->find(login);
  const auto answer = known == refused->end() ? runModule(ctx, order) : known->second;
  // Successes, and failures of other kinds, are not kept; the module is asked again.
  if (answer && answer->login_refused) refused->emplace(login, *answer);
  // Nothing between Acquire and here may return early, or later callers would wait for a turn that
  // never comes.
  one_at_a_time.Release();
  if (answer && !answer->error.empty()) return Error(answer->error);
  return answer;
}

// ---- The stored form ----

struct Pkcs11Recipient {
  uint64_t Version = 0;
  std::string Blob;  // base64
  std::string Hash;
  static constexpr auto JsonFields() {
    return std::tuple(Field("version", &Pkcs11Recipient::Version), Field("blob", &Pkcs11Recipient::Blob),
                      Field("hash", &Pkcs11Recipient::Hash, OmitEmpty));
  }
};
struct Pkcs11Blob {
  uint64_t Version = 0;
  std::vector<Pkcs11Recipient> Recipients;
  static constexpr auto JsonFields() {
    return std::tuple(Field("version", &Pkcs11Blob::Version), Field("recipients", &Pkcs11Blob::Recipients));
  }
};

// Chooses the hash by the same rule as the token path, so Decrypt can treat both kinds of
// recipient alike. The key size is in bytes: 256 for RSA-2048.
Result<Pkcs11Recipient> rsaPublicEncryptOAEP(EVP_PKEY* key, const Secret& data) {
  const Oaep hash = TRY(ChooseHash(static_cast<size_t>(EVP_PKEY_get_size(key)), data.Reveal().size()));
  const auto padding = hash == Oaep::kSha1 ? crypto::RsaPadding::kOaepSha1 : crypto::RsaPadding::kOaepSha256;
  const std::string blob = TRY(crypto::RsaEncrypt(key, padding, data.Reveal()), "rss.EncryptOAEP failed");
  return Pkcs11Recipient{0, Base64(blob), HashName(hash)};
}

}  // namespace

void RegisterEntry() { reexec::Register(kEntry, entry); }

// Adds one recipient for each key, in their order. The first failure ends it without a blob, so no
// key is silently left out.
Result<std::string> EncryptMultiple(const Context& ctx, const std::vector<PublicKey>& keys,
                                    const Pkcs11Config& config, const Secret& data) {
  Pkcs11Blob blob;
  for (const PublicKey& key : keys) {
    if (key.token) {
      const Answer answer = TRY(ask(ctx, *key.token, config, {.decrypt = false, .data = data.Reveal()}));
      blob.Recipients.push_back({0, Base64(answer.data), answer.hash});
    } else if (key.rsa && EVP_PKEY_is_a(key.rsa, "RSA")) {
      blob.Recipients.push_back(TRY(rsaPublicEncryptOAEP(key.rsa, data)));
    } else {
      return Errorf("Unsupported key object type for pkcs11 public key");
    }
  }
  return json::Encode(blob);
}

// Tries each key on each recipient, since a recipient doesn't say which key it belongs to, and
// returns the first success. Failures are gathered, one line each, and shown only if nothing
// works.
Result<Secret> Decrypt(const Context& ctx, const std::vector<Pkcs11KeyFileObject>& keys,
                       const Pkcs11Config& config, std::string_view text) {
  const auto blob = TRY(json::Decode<Pkcs11Blob>(text), "Could not parse Pkcs11Blob");
  if (blob.Version != 0) {
    return Errorf("found Pkcs11Blob with version {} but maximum supported version is 0", blob.Version);
  }
  std::string errors;
  for (const Pkcs11Recipient& recipient : blob.Recipients) {
    if (recipient.Version != 0) {
      return Errorf("found Pkcs11Recipient with version {} but maximum supported version is 0",
                    recipient.Version);
    }
    const auto data = FromBase64(recipient.Blob);
    // Such a recipient is noted and skipped, as another one may still be readable.
    if (!data || data->empty()) {
      errors += fmt::format("Base64 decoding failed: {}\n", data ? "no data" : data.error().Message());
      continue;
    }
    for (const Pkcs11KeyFileObject& key : keys) {
      const auto answer = ask(ctx, key, config, {.decrypt = true, .data = *data, .hash = recipient.Hash});
      if (answer) return Secret(answer->data);
      // Once the context has ended, the remaining attempts would fail as well; this returns its
      // error in place of a list of them.
      TRY(ctx.Check());
      errors += fmt::format("{} : {}\n", key.Uri.String(), answer.error());
    }
  }
  return Errorf("Could not find a pkcs11 key for decryption:\n{}", errors);
}

}  // namespace mirkal::pkcs11
