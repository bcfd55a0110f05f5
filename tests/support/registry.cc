/*
 * Runs a real docker-registry process on loopback for tests, and makes the client settings that
 * reach it while staying away from the user's own files. The constructor picks a port, writes
 * certificate, key and configuration into one directory, starts the process and waits until it
 * answers. With token access, a second server inside the test program hands out tokens: the
 * registry's configuration names its address, giveToken signs with the key of the certificate that
 * the registry is told to accept, and TokenRequests shows what clients asked for.
 */
#include "tests/support/registry.h"

#include <openssl/evp.h>
#include <openssl/pem.h>

#include <csignal>

#include "base/crypto.h"
#include "base/file.h"
#include "base/json.h"
#include "base/text.h"
#include "image/docker/docker.h"

namespace docker {

namespace {

// The colon in the password is legal in Basic authentication, where only the first colon
// separates: "user:pass:word" must be split after "user".
constexpr char kUser[] = "user", kUsersPassword[] = "pass:word";

void write(const std::string& path, const std::string& text) {
  static_cast<void>(AtomicWriteFile(path, text, 0600));
}

// A signature of ES256: both numbers of the curve's signature, 32 bytes each.
std::string sign(const std::string& key_pem, const std::string& text) {
  // The BIO reads from key_pem without copying it, so the string has to outlive it.
  const crypto::Bio bio(BIO_new_mem_buf(key_pem.data(), static_cast<int>(key_pem.size())));
  const crypto::Key key(PEM_read_bio_PrivateKey(bio.get(), nullptr, nullptr, nullptr));
  const crypto::DigestContext context(EVP_MD_CTX_new());
  EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
  std::string der(128, '\0');
  // Goes in as the room available and comes back as the length used. A DER signature on this curve
  // takes at most 72 bytes.
  size_t size = der.size();
  EVP_DigestSign(context.get(), crypto::Bytes(der), &size, crypto::Bytes(text), text.size());
  using Pair = crypto::Owner<ECDSA_SIG, ECDSA_SIG_free>;
  const Pair pair = crypto::ParseDer<Pair>(der.substr(0, size), "signature", d2i_ECDSA_SIG).Take();
  std::string numbers(64, '\0');
  // DER drops leading zeros, but a JWT needs both numbers at full width; the padding puts them
  // back, so the second one starts at byte 32 whatever the first one's value.
  BN_bn2binpad(ECDSA_SIG_get0_r(pair.get()), crypto::Bytes(numbers), 32);
  BN_bn2binpad(ECDSA_SIG_get0_s(pair.get()), crypto::Bytes(numbers) + 32, 32);
  return numbers;
}

// What is left of a PEM certificate is its DER in plain Base64 on one line, the form that "x5c"
// takes. It suits a text with a single certificate; several would run together.
std::string withoutArmour(const std::string& pem) {
  std::string text;
  for (const std::string& line : Split(pem, "\n")) {
    if (!line.starts_with("-----")) text += line;
  }
  return text;
}

}  // namespace

// Files that exist already are left alone, so a test can put its own registries.conf or
// default.yaml there first, and repeated calls for one directory do not undo it.
SystemContext IsolatedSystem(const std::string& directory) {
  SystemContext sys;
  sys.AuthFilePath = directory + "/auth.json";
  sys.SystemRegistriesConfPath = directory + "/registries.conf";
  sys.SystemRegistriesConfDirPath = directory + "/registries.conf.d";
  sys.RegistriesDirPath = directory + "/registries.d";
  sys.DockerPerHostCertDirPath = directory + "/certs.d";
  if (!Exists(sys.SystemRegistriesConfPath)) write(sys.SystemRegistriesConfPath, "");
  static_cast<void>(MkdirAll(sys.RegistriesDirPath, 0700));
  if (!Exists(sys.RegistriesDirPath + "/default.yaml")) {
    write(sys.RegistriesDirPath + "/default.yaml",
          "default-docker: {lookaside: \"file://" + directory + "/lookaside\"}\n");
  }
  return sys;
}

TestRegistry::TestRegistry(Options options) : options_(options) {
  const std::string& directory = directory_.Path();
  // The temporary server is gone at the end of this statement, which frees its port for the
  // registry to listen on.
  host_ = http::TestServer().Host();
  std::string configuration = fmt::format(
      "version: 0.1\nlog: {{level: error, accesslog: {{disabled: true}}}}\n"
      "storage: {{filesystem: {{rootdirectory: {}/data}}, delete: {{enabled: true}}}}\n"
      "http:\n  addr: {}\n  secret: test\n",
      directory, host_);
  // Written without TLS too, because token access names cert.pem as its root bundle.
  write(directory + "/cert.pem", certificate_.certificate);
  write(directory + "/key.pem", certificate_.key);
  if (options.tls)
    configuration += fmt::format("  tls: {{certificate: {0}/cert.pem, key: {0}/key.pem}}\n", directory);
  if (options.access == kPassword) {
    // -B picks bcrypt, the one format the registry accepts; -n prints the line instead of changing
    // a file.
    const auto line = RunProcess(
        Context(),
        ProcessCommand{.program = "htpasswd", .arguments = {"htpasswd", "-Bbn", kUser, kUsersPassword}});
    write(directory + "/users", line->out);
    configuration += fmt::format("auth: {{htpasswd: {{realm: test, path: {}/users}}}}\n", directory);
  }
  if (options.access == kTokens) {
    tokens_ = std::make_unique<http::TestServer>(http::TestServer::Options{
        .tls = options.tls, .certificate = options.tls ? std::optional(certificate_) : std::nullopt});
    // The handler keeps a pointer to this object, which therefore must stay where it is while the
    // token server runs.
    tokens_->On("*", [this](const http::TestRequest& request) { return giveToken(request); });
    configuration += fmt::format(
        "auth: {{token: {{realm: \"{}\", service: test, issuer: test, rootcertbundle: {}/cert.pem}}}}\n",
        tokens_->At("/token").String(), directory);
  }
  write(directory + "/config.yml", configuration);
  const auto log = CreateFile(directory + "/log");  // beside the data, for whoever wonders
  auto process = Process::Start({.program = "docker-registry",
                                 .arguments = {"docker-registry", "serve", directory + "/config.yml"},
                                 .err = (*log)->Descriptor(),
                                 .death_signal = SIGKILL});
  if (!process) Panic("docker-registry: " + process.error().Message());
  process_ = std::make_unique<Process>(std::move(*process));

  http::Options patient;
  patient.tls.AddRoots(certificate_.certificate);
  http::Client client(patient);
  const Context deadline = Context().WithTimeout(std::chrono::seconds(20));
  const Url url = *Url::Parse((options.tls ? "https://" : "http://") + host_ + "/v2/");
  // The status is not looked at: with access control a 401 from /v2/ shows just as well that the
  // registry is up.
  while (!client.Send(deadline, {.url = url})) {
    if (deadline.Ended()) Panic("docker-registry does not answer");
    static_cast<void>(deadline.Sleep(std::chrono::milliseconds(10)));
  }
}

SystemContext TestRegistry::System() const {
  const std::string& directory = directory_.Path();
  SystemContext sys = IsolatedSystem(directory);
  if (options_.access != kOpen)
    sys.DockerAuthConfig = {.Username = kUser, .Password = Secret(kUsersPassword)};
  // With TLS the certificate is trusted through certs.d, in a folder named after host and port.
  // Without it the client has to be allowed to speak plain HTTP.
  if (options_.tls) {
    static_cast<void>(MkdirAll(directory + "/certs.d/" + host_, 0700));
    write(directory + "/certs.d/" + host_ + "/ca.crt", certificate_.certificate);
  } else {
    sys.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
  }
  return sys;
}

ImageReferencePtr TestRegistry::Reference(const std::string& name) const {
  return *Transport().ParseReference("//" + host_ + "/" + name);
}

// Only for a registry with kTokens, since otherwise there is no token server to ask. A POST gives
// its form body, anything else its query, both still escaped.
std::vector<std::string> TestRegistry::TokenRequests() const {
  std::vector<std::string> asked;
  for (const auto& request : tokens_->Requests())
    asked.push_back(request.method == "POST" ? request.body : std::string(Cut(request.target, "?").after));
  return asked;
}

http::TestAnswer TestRegistry::giveToken(const http::TestRequest& request) const {
  const UrlValues values =
      UrlValues::Parse(request.method == "POST" ? request.body : std::string(Cut(request.target, "?").after));
  // A POST trades in an identity token, which must be "identity"; other methods need the user's
  // name and password in a Basic header.
  const bool known = request.method == "POST"
                         ? values.Get("refresh_token") == "identity"
                         : request.headers.Get("Authorization") ==
                               "Basic " + Base64(std::string(kUser) + ":" + kUsersPassword);
  if (!known) return {.status = 401, .body = R"({"errors":[{"code":"UNAUTHORIZED","message":"who?"}]})"};
  // "repository:a/b:pull,push" and so on, as claims.
  std::vector<std::string> access;
  // The raw text is walked, so a scope given several times yields one claim each.
  // "scope=repository%3Aa%2Fb%3Apull%2Cpush" is unescaped to "repository:a/b:pull,push" and gives
  // the actions ["pull","push"]. A scope needs all three parts. Whatever is asked for is granted.
  const std::string query =
      request.method == "POST" ? request.body : std::string(Cut(request.target, "?").after);
  for (const std::string& part : Split(query, "&")) {
    if (!part.starts_with("scope=")) continue;
    const auto scope = Split(*UrlUnescape(part.substr(6)), ":");
    access.push_back(fmt::format(R"({{"type":"{}","name":"{}","actions":{}}})", scope[0], scope[1],
                                 json::Encode(Split(scope[2], ","))));
  }
  const int64_t now = Time::Now().Unix();
  const std::string header =
      fmt::format(R"({{"typ":"JWT","alg":"ES256","x5c":["{}"]}})", withoutArmour(certificate_.certificate));
  // "iss" and "aud" must equal the issuer and service in the registry's configuration, or it
  // refuses the token. The token holds from five minutes ago until five minutes from now.
  const std::string claims = fmt::format(
      R"({{"iss":"test","aud":"test","sub":"{}","exp":{},"nbf":{},"iat":{},"jti":"1","access":[{}]}})", kUser,
      now + 300, now - 300, now, Join(access, ","));
  // The signature covers the encoded header and claims with the dot between them, not the JSON.
  // JWT wants the URL alphabet without padding for all three parts.
  const std::string text = Base64(header, Base64Form::kUrlRaw) + "." + Base64(claims, Base64Form::kUrlRaw);
  const std::string token = text + "." + Base64(sign(certificate_.key, text), Base64Form::kUrlRaw);
  return {.body = fmt::format(R"({{"token":"{}"}})", token)};
}

}  // namespace docker
