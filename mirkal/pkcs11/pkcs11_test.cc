/*
 * Tests how PKCS#11 URIs and key files are parsed, how a module and the configuration are chosen,
 * and how decryption with SoftHSM tokens fails. The first three tests need only text and empty
 * files. The others make tokens in a scratch directory, or do without one, and compare the error
 * texts of Decrypt; no key is ever created, so "no object found" is the sign that a login worked.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text.h"
#include "mirkal/pkcs11/config.h"
#include "mirkal/pkcs11/token.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace mirkal::pkcs11 {
namespace {

// The double quotes keep YAML from giving the colons and other signs of a URI a meaning of their
// own.
std::string keyFile(const std::string& uri) { return "pkcs11:\n  uri: \"" + uri + "\"\n"; }

TEST(Pkcs11, RefusesUris) {
  const struct {
    std::string uri, error;
  } cases[] = {
      {"", "Malformed pkcs11 URI: missing pcks11: prefix"},
      {"pkcs11:token", "Malformed pkcs11 URI: malformed path attribute"},
      {"pkcs11:token=a?x", "Malformed pkcs11 URI: malformed query attribute"},
      {"pkcs11:token=a;token=b", "Malformed pkcs11 URI: duplicate path attribute"},
      {"pkcs11:?pin-value=a&pin-value=b", "Malformed pkcs11 URI: duplicate query attribute"},
      {"pkcs11:slot-id=x", "slot-id must be a number: x"},
      {"pkcs11:library-version=1.2.3", "Invalid format for library-version '1.2.3'"},
      {"pkcs11:type=key", "Invalid type 'key'"},
      {"pkcs11:?pin-value=1&pin-source=/x", "URI must not contain pin-source and pin-value"},
      {"pkcs11:?module-path=lib.so", "module-path 'lib.so' must be an absolute path"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ParsePkcs11KeyFile(keyFile(c.uri)).error().Message(),
              "Could not parse Pkcs11URI from file: " + c.error);
  }
  // An escape needs two hexadecimal digits.
  EXPECT_FALSE(Pkcs11Uri::Parse("pkcs11:token=%4"));
  EXPECT_EQ(Pkcs11Uri::Parse("pkcs11:token=a%20b").value().PathAttribute("token"), "a b");
  // The PIN stands in the query, in the path, or behind the wrong separator. String() has to drop
  // it in each case, since Decrypt puts that text into its error messages.
  for (const char* text :
       {"pkcs11:id=1?pin-value=5&module-name=m", "pkcs11:pin-value=5;id=1?module-name=m",
        "pkcs11:id=1&pin-value=5?module-name=m", "pkcs11:id=1?module-name=m;pin-value=5"}) {
    EXPECT_EQ(Pkcs11Uri::Parse(text).value().String(), "pkcs11:id=1?module-name=m");
  }
  // In turn: a bare text, a list, broken YAML, a number instead of a map, and a list instead of
  // the URI.
  for (const char* text : {"text", "[1]", "a: [", "pkcs11: 1", "pkcs11: {uri: [1]}"}) {
    EXPECT_TRUE(
        ParsePkcs11KeyFile(text).error().Message().starts_with("Could not unmarshal pkcs11 keyfile: "))
        << text;
  }
}

TEST(Pkcs11, LoadsOnlyWhatIsAllowed) {
  const Scratch scratch;
  // Empty files will do, because GetModule only picks a path and loads nothing. In a/ two names
  // could pass for "token"; the first case wants libToken.so.1, so letter case doesn't count and
  // libtoken-x.so is not taken.
  scratch.Run(
      "mkdir -p a b/c; touch a/libother.so a/libToken.so.1 a/libtoken-x.so b/libtoken.so b/c/libtoken.so");
  const auto in = [&](const std::string& name) { return scratch.Path(name); };
  const struct {
    std::string query;
    // An allowed entry with "/" at its end covers files directly in that directory: b/ does not
    // allow b/c/libtoken.so. Without the slash it means that one file, and an empty entry allows
    // nothing.
    std::vector<std::string> directories, allowed;
    std::string want;  // the module, or the error
  } cases[] = {
      {"module-name=token", {in("missing"), in("a"), in("b/")}, {in("a/")}, in("a/libToken.so.1")},
      {"module-name=token",
       {in("b"), in("a")},
       {in("a/")},
       "module '" + in("b/libtoken.so") + "' is not allowed by policy"},
      {"module-name=none", {in("a")}, {in("a/")}, "No module could be found"},
      {"", {in("a")}, {in("a/")}, "module-name attribute is not set"},
      {"module-path=" + in("b/libtoken.so"), {}, {in("b/libtoken.so")}, in("b/libtoken.so")},
      {"module-path=" + in("b/c/libtoken.so"),
       {},
       {in("b/"), ""},
       "module-path '" + in("b/c/libtoken.so") + "' is not allowed by policy"},
      {"module-path=" + in("b/c") + "&module-name=token", {in("a")}, {in("b/c/")}, in("b/c/libtoken.so")},
      {"module-path=" + in("x"), {}, {}, "module-path '" + in("x") + "' is not accessible"},
      {"module-path=/dev/null", {}, {"/dev/"}, "module-path '/dev/null' points to an invalid file type"},
  };
  for (const auto& c : cases) {
    const auto module = Pkcs11Uri::Parse("pkcs11:?" + c.query).value().GetModule({c.directories, c.allowed});
    // The first hit is final: with b before a, the module in b is found and refused, though the
    // one in a would be allowed.
    EXPECT_EQ(module ? *module : module.error().Message(), c.want) << c.query;
  }
}

TEST(Pkcs11, FindsTheConfiguration) {
  const Scratch scratch;
  // In bad.conf a number stands where a list belongs.
  scratch.Run(
      "mkdir -p home/.config; echo 'pkcs11: {module-directories: [/home]}' > home/.config/mirkal.conf;"
      "echo 'pkcs11: {allowed-module-paths: 1}' > bad.conf");
  // The directory for XDG_CONFIG_HOME doesn't exist, so the search has to go on to $HOME/.config.
  const ScopedVariable home("HOME", scratch.Path("home")), configs("XDG_CONFIG_HOME", scratch.Path("none"));
  // The variable is set only while the configuration is read.
  const auto with = [](const std::string& config) {
    const ScopedVariable named("MIRKAL_CONFIG", config);
    return GetUserPkcs11Config();
  };
  // A named file that doesn't exist is passed over for the one under HOME, but one that can't be
  // parsed is an error.
  EXPECT_EQ(with(scratch.Path("none.conf")).value().ModuleDirectories, std::vector<std::string>{"/home"});
  EXPECT_FALSE(with(scratch.Path("bad.conf")));
  EXPECT_EQ(with("internal").value().AllowedModulePaths, GetDefaultModuleDirectories());
  // Texts that YAML would misread without quoting: a colon with a blank, quotes with a line break,
  // and a leading dash.
  const Pkcs11Config odd{{"/a: b", "\"'\n", "- x"}, {}};
  EXPECT_EQ(ParsePkcs11ConfigFile(ToYaml(odd)).value().ModuleDirectories, odd.ModuleDirectories);
  EXPECT_EQ(ParsePkcs11ConfigFile(ToYaml({})).value().AllowedModulePaths, std::vector<std::string>());
  // Holds only on a machine without mirkal.conf in /etc, which is the last place searched.
  const ScopedVariable empty_home("HOME", scratch.Path("nobody"));
  EXPECT_EQ(with("").error().Message(), "No mirkal config file was found");
}

// The machine's own tokens are for root only.
class Pkcs11Tokens : public testing::Test {
 protected:
  // Why it failed.
  std::string decrypt(const std::string& path, const std::string& recipient, const std::string& pin = "1") {
    std::vector<Pkcs11KeyFileObject> keys;
    // The module runs in another process, and SOFTHSM2_CONF reaches it through the key file. The
    // path is new for each test, which also keeps a PIN refused in one test from counting in the
    // next.
    keys.push_back(ParsePkcs11KeyFile(keyFile("pkcs11:" + path + "?module-name=softhsm2&pin-value=" + pin) +
                                      "module:\n  env:\n    SOFTHSM2_CONF: " + softhsm + "\n")
                       .value());
    const Error error =
        Decrypt(Context(), keys, config, R"({"version":0,"recipients":[)" + recipient + "]}").error();
    // Without the headline, a test can compare the lines for the single keys.
    return ReplaceAll(error.Message(), "Could not find a pkcs11 key for decryption:\n", "");
  }

  const Pkcs11Config config{{"/usr/lib/softhsm"}, {"/usr/lib/softhsm/"}};
  // Enough to get past the decoding of the blob; no test gets as far as decrypting it.
  const std::string good = R"({"version":0,"blob":"QQ==","hash":"sha256"})";
  // Has to stand before softhsm, which is initialised with its path.
  const Scratch scratch;
  const std::string softhsm =
      scratch.Write("softhsm.conf", "directories.tokendir = " + scratch.Path() + "\n");
};

// Each layer would bring a token that counts nearer to locking itself.
TEST_F(Pkcs11Tokens, SeeAWrongPinOnce) {
  // sed cuts the message of softhsm2-util down to "slot-id=" and the number, ready for use in a
  // URI.
  const std::string slot(
      TrimSpace(scratch.Run("export SOFTHSM2_CONF=$PWD/softhsm.conf; softhsm2-util --init-token --free "
                            "--label t --pin 1234 --so-pin 5678 | sed -n 's/.*to slot /slot-id=/p'")));
  const std::string refused = " : Could not login to device: pkcs11: 0xa0: CKR_PIN_INCORRECT\n";
  EXPECT_TRUE(decrypt(slot + ";object=a", good, "4321").ends_with(refused));
  // With the token gone from the disk, a module that was really asked could no longer answer that
  // the PIN is wrong.
  scratch.Run("rm -r */");
  // Another object, but the same token and PIN, so the remembered refusal has to apply.
  EXPECT_TRUE(decrypt(slot + ";object=b", good, "4321").ends_with(refused)) << "the token was asked again";
  // Another PIN is another login: the module is asked, and finds the slot empty.
  EXPECT_TRUE(decrypt(slot + ";object=b", good, "1234").ends_with("CKR_SLOT_ID_INVALID\n"));
}

// Else the key of another one would encrypt, and that one be shown a wrong PIN.
TEST_F(Pkcs11Tokens, AreToldApartUnderOneLabel) {
  // sed keeps the slot from the last line of the first output, and puts it before the serial
  // number that is listed for this slot.
  const auto make = [&](const std::string& pin) {  // slot and serial number
    return Split(
        TrimSpace(scratch.Run("export SOFTHSM2_CONF=$PWD/softhsm.conf; slot=$(softhsm2-util --init-token "
                              "--free --label t --so-pin 5678 --pin " +
                              pin +
                              " | sed 's/.* slot //;$!d');"
                              "softhsm2-util --show-slots | grep -A12 $slot | "
                              "sed -n \"s/ *Serial number: */$slot /p\"")),
        " ");
  };
  const std::vector<std::string> one = make("1111"), other = make("2222");
  // The first means that the login worked and only the key is missing, the second that no token
  // fitted or took the PIN.
  const std::string found = "Could not find any object with label 'a'\n", refused = "and/or log in\n";
  // The PINs show which token was reached. Padding, the letter case of the serial number and an
  // empty model must not matter; a mere beginning such as "SoftHSM" must not fit, and a slot whose
  // token has another serial number is refused.
  const struct {
    std::string path, pin, want;
  } cases[] = {
      {"token=t;serial=" + one[1], "2222", refused},
      {"token=t;serial=" + other[1], "2222", found},
      {"token=t;serial=" + one[1], "1111", found},
      {"token=t%00;serial=" + scratch.Run("tr a-f A-F", one[1]) + "%20;model=", "1111", found},
      {"token=t;model=SoftHSM%20v2;manufacturer=SoftHSM%20project", "2222", found},
      {"token=t;model=SoftHSM", "2222", refused},
      {"token=t;manufacturer=SoftHSM", "2222", refused},
      {"slot-id=" + one[0] + ";serial=" + one[1], "1111", found},
      {"slot-id=" + one[0] + ";serial=" + other[1], "1111", "slot " + one[0] + " holds another token\n"},
  };
  for (const auto& c : cases) {
    const std::string error = decrypt(c.path + ";object=a", good, c.pin);
    EXPECT_TRUE(error.ends_with(c.want)) << error;
  }
}

TEST_F(Pkcs11Tokens, ExplainWhyNoKeyFits) {
  EXPECT_EQ(decrypt("slot-id=4294967296", good),
            "pkcs11:slot-id=4294967296?module-name=softhsm2 : slot-id is larger than 32 bit\n");
  // The largest slot number that is let through; the refusal now comes from the module.
  EXPECT_TRUE(decrypt("slot-id=4294967295", good)
                  .ends_with(" : OpenSession to slot 4294967295 failed: pkcs11: 0x3: CKR_SLOT_ID_INVALID\n"));
  EXPECT_TRUE(
      decrypt("object=a", good).ends_with(" : Missing 'token' attribute since 'slot-id' was not given\n"));
  // The names of hashes are compared exactly, so capitals are refused.
  EXPECT_TRUE(decrypt("token=a", R"({"version":0,"blob":"QQ==","hash":"SHA1"})")
                  .ends_with(" : Unsupported hash algorithm 'SHA1' for decryption\n"));
  EXPECT_EQ(decrypt("token=a", R"({"version":0,"blob":""})"), "Base64 decoding failed: no data\n");
  // A wrong version ends Decrypt at once, so the error has no headline and names no key.
  EXPECT_EQ(decrypt("token=a", R"({"version":1,"blob":"QQ=="})"),
            "found Pkcs11Recipient with version 1 but maximum supported version is 0");
  EXPECT_EQ(Decrypt(Context(), {}, config, R"({"version":1})").error().Message(),
            "found Pkcs11Blob with version 1 but maximum supported version is 0");
}

}  // namespace
}  // namespace mirkal::pkcs11
