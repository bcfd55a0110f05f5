#include "mirkal/keys.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/text.h"
#include "mirkal/keywrap/keyprovider.h"
#include "tests/support/scratch.h"

namespace mirkal {
namespace {

// "key=[value value]" for each parameter; of files only the first word.
std::string shown(const Parameters& parameters) {
  std::vector<std::string> result;
  for (const auto& [key, values] : parameters) {
    std::vector<std::string> texts;
    for (const Secret& value : values)
      texts.emplace_back(Cut(Cut(value.Reveal(), "\n").before, " KEY").before);
    result.push_back(key + "=" + Plain(texts));
  }
  return Join(result, " ");
}

TEST(Keys, SortsWhatTheUserGives) {
  const Scratch scratch;
  scratch.Run(
      "openssl genrsa -traditional -out rsa.pem 1024; openssl rsa -in rsa.pem -pubout -out rsa.pub;"
      "openssl rsa -in rsa.pem -traditional -aes128 -passout pass:secret -out locked.pem;"
      "openssl pkcs8 -topk8 -in rsa.pem -passout pass:secret -out locked8.pem;"
      "openssl ecparam -name prime256v1 -genkey -noout -out ec.pem;"
      "openssl req -x509 -key rsa.pem -subj /CN=one -out one.crt; echo secret > password; echo hm > notes;"
      "printf secret > exact; head -c 100 /dev/zero | tr '\\0' a > long; mkdir provider");
  // With the password "wrong" this has good padding, but is no key.
  scratch.Write("padded.pem",
                "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n"
                "DEK-Info: AES-128-CBC,000102030405060708090A0B0C0D0E0F\n\n"
                "hkzvf/Ph1qS4V1ZbnT4NLg==\n-----END RSA PRIVATE KEY-----\n");
  for (const std::string name : {"kp1", ":x"}) {
    keywrap::RegisterKeyWrapper("provider." + name, keywrap::NewKeyProviderKeyWrapper(name, {}));
  }
  const std::string before = std::filesystem::current_path();
  std::filesystem::current_path(scratch.Path());  // where a folder has the name of a protocol
  const int descriptor = Open(scratch.Path("long"), O_RDONLY).value().Release();
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen("cat rsa.pem", "r"), pclose);
  const struct {
    std::string recipients, keys, want;  // the encryption and the decryption parameters, or the error
  } cases[] = {
      {"", "", "none"},
      {"rsa.pub", "", "Invalid recipient format"},
      {"ssh:rsa.pub", "", "Provided protocol not recognized"},
      {"jwe:%/missing", "", "Unable to read file: open %/missing: no such file or directory"},
      {"jwe:%/one.crt", "", "File provided is not a public key"},
      {"pkcs7:%/rsa.pub", "", "File provided is not an x509 cert"},
      {"pkcs11:%/notes", "", "Provided file is not a public key"},
      {"jwe:%/rsa.pub pkcs7:%/one.crt provider:kp1 provider:kp1:a:b provider::x", "",
       ":x=[Enabled] kp1=[Enabled a:b] pubkeys=[-----BEGIN PUBLIC] x509s=[-----BEGIN CERTIFICATE-----] | "},
      {"", "%/rsa.pem %/one.crt provider:kp1:",
       " | kp1=[] privkeys=[-----BEGIN RSA PRIVATE] "
       "privkeys-passwords=[] x509s=[-----BEGIN CERTIFICATE-----]"},
      {"", fmt::format("/dev/fd/{}", fileno(pipe.get())),
       " | privkeys=[-----BEGIN RSA PRIVATE] privkeys-passwords=[]"},
      {"", "%/missing", "open %/missing: no such file or directory"},
      {"", "%/locked.pem", ": Missing password for encrypted private key"},
      {"", "%/locked.pem:wrong", ": Wrong password: could not decrypt private key"},
      {"", "%/padded.pem:wrong", ": Wrong password: could not decrypt private key"},
      {"", "%/locked.pem:file=%/password",
       ": Wrong password: could not decrypt private key"},  // with its line end
      {"", "%/locked.pem:file=%/exact", " | privkeys=[-----BEGIN RSA PRIVATE] privkeys-passwords=[secret]"},
      {"", "%/locked.pem:pass=a:b", ": Missing password for encrypted private key"},
      {"", "%/rsa.pem:fd=-1", "-1 is not a valid file descriptor"},
      {"", "%/rsa.pem:fd=" + std::to_string(descriptor),
       " | privkeys=[-----BEGIN RSA PRIVATE] privkeys-passwords=[" + std::string(64, 'a') + "]"},
      {"", "%/locked8.pem:secret %/ec.pem %/notes", " | "},
  };
  for (const auto& c : cases) {
    const auto list = [&](const std::string& text) {
      return text.empty() ? std::vector<std::string>() : Split(ReplaceAll(text, "%", scratch.Path(".")), " ");
    };
    const auto config = CreateCryptoConfig(Context(), list(c.recipients), list(c.keys));
    std::string got = config ? "none" : config.error().Message();
    if (config && config->EncryptConfig) {
      got = shown(config->EncryptConfig->Parameters) + " | " + shown(config->DecryptConfig->Parameters);
      EXPECT_EQ(shown(config->EncryptConfig->DecryptConfig.Parameters),
                shown(config->DecryptConfig->Parameters));
    }
    EXPECT_EQ(ReplaceAll(got, scratch.Path("."), "%"), c.want) << c.recipients << c.keys;
  }
  std::filesystem::current_path(before);
  EXPECT_EQ(fcntl(descriptor, F_GETFD), -1);  // closed once it was read
}

}  // namespace
}  // namespace mirkal
