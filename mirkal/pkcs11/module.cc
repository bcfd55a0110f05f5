/*
 * Loads a PKCS#11 module into the running process, opens a session on the token that a URI means,
 * and does one RSA-OAEP operation with a key found there. Encryption and decryption take the same
 * path: log in, find the one matching key, run the operation, log out. The steps share the
 * module's function table and one session handle, so the module has to be loaded before a session
 * is opened, and the session opened before a key is looked for. A refused PIN carries
 * ErrLoginRefused, so that callers can tell it from other failures.
 */
#include "mirkal/pkcs11/module.h"

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>

#include <algorithm>
#include <cstdlib>

#include "base/environment.h"
#include "base/text.h"
#include "base/url.h"

namespace mirkal::pkcs11 {

namespace {

// Room for the handles of one search. More than one match is an error anyway, so this only caps
// the number in that message: 250 matches are reported as 100.
constexpr size_t kMostObjects = 100;

// "pkcs11: 0xa0: CKR_PIN_INCORRECT"; the names are those that users meet.
Status check(CK_RV result) {
  static constexpr struct {
    CK_RV code;
    const char* name;
  } kNames[] = {{CKR_GENERAL_ERROR, "CKR_GENERAL_ERROR"},
                {CKR_FUNCTION_FAILED, "CKR_FUNCTION_FAILED"},
                {CKR_ARGUMENTS_BAD, "CKR_ARGUMENTS_BAD"},
                {CKR_DATA_LEN_RANGE, "CKR_DATA_LEN_RANGE"},
                {CKR_DEVICE_ERROR, "CKR_DEVICE_ERROR"},
                {CKR_DEVICE_REMOVED, "CKR_DEVICE_REMOVED"},
                {CKR_ENCRYPTED_DATA_INVALID, "CKR_ENCRYPTED_DATA_INVALID"},
                {CKR_KEY_FUNCTION_NOT_PERMITTED, "CKR_KEY_FUNCTION_NOT_PERMITTED"},
                {CKR_MECHANISM_INVALID, "CKR_MECHANISM_INVALID"},
                {CKR_MECHANISM_PARAM_INVALID, "CKR_MECHANISM_PARAM_INVALID"},
                {CKR_PIN_INCORRECT, "CKR_PIN_INCORRECT"},
                {CKR_PIN_LEN_RANGE, "CKR_PIN_LEN_RANGE"},
                {CKR_PIN_LOCKED, "CKR_PIN_LOCKED"},
                {CKR_SLOT_ID_INVALID, "CKR_SLOT_ID_INVALID"},
                {CKR_TOKEN_NOT_PRESENT, "CKR_TOKEN_NOT_PRESENT"},
                {CKR_TOKEN_NOT_RECOGNIZED, "CKR_TOKEN_NOT_RECOGNIZED"},
                {CKR_USER_NOT_LOGGED_IN, "CKR_USER_NOT_LOGGED_IN"}};
  if (result == CKR_OK) return {};
  for (const auto& known : kNames) {
    if (known.code == result) return Errorf("pkcs11: {:#x}: {}", result, known.name);
  }
  // A code outside the table is still reported, by its number alone: 0xa1 gives "pkcs11: 0xa1".
  return Errorf("pkcs11: {:#x}", result);
}

// The C interface takes pointers to non-const even for input. The pointer holds only as long as
// the string lives and keeps its buffer, and may be written through only if the string itself is
// not const, like the result in run().
CK_BYTE_PTR bytes(const std::string& text) {
  return reinterpret_cast<CK_BYTE_PTR>(const_cast<char*>(text.data()));
}

// ---- Sessions ----

struct LoginParameters {
  Secret pin;
  std::string module;
  // Without a value, pkcs11UriLogin goes through the slots and compares their tokens with the URI.
  std::optional<CK_SLOT_ID> slot;
};

// Finds what is wrong with the URI before any module is loaded. Only private keys need a PIN, but
// one that is given for a public key is used too.
Result<LoginParameters> pkcs11UriGetLoginParameters(const Pkcs11Uri& uri, const Pkcs11Config& config,
                                                    bool private_key) {
  if (private_key && !uri.HasPin()) return Errorf("Missing PIN for private key operation");
  LoginParameters login;
  if (auto pin = uri.GetPin()) login.pin = std::move(*pin);
  login.module = TRY(uri.GetModule(config), "No module available in pkcs11 URI");
  if (const auto text = uri.PathAttribute("slot-id")) {
    const int64_t slot = TRY(ParseInteger<int64_t>(*text), "slot-id is not a valid number");
    // Both limits are tested on the signed 64-bit number, because the cast below would turn -1
    // into a huge slot. 4294967295 passes, 4294967296 does not.
    if (slot < 0) return Errorf("slot-id is a negative number");
    if (slot > UINT32_MAX) return Errorf("slot-id is larger than 32 bit");
    login.slot = static_cast<CK_SLOT_ID>(slot);
  }
  return login;
}

// Tokens pad their texts with blanks, or against the rules with zero bytes.
std::string_view withoutPadding(std::string_view text) {
  // The length 2 keeps the zero byte in the set, which would otherwise end the literal. A text of
  // nothing but padding gives npos, and npos + 1 is 0, so the result is empty.
  return text.substr(0, text.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

// Whether the URI means this token. Where several have one label, what their makers gave them tells them
// apart; people copy that in either letter case, or leave it empty.
bool isMeant(const Pkcs11Uri& uri, const CK_TOKEN_INFO& token) {
  // The fields are fixed arrays without a terminator. Taking them by reference keeps the array
  // type, so that sizeof gives the whole field and not the size of a pointer.
  const auto text = [](const auto& field) {
    return withoutPadding({reinterpret_cast<const char*>(field), sizeof field});
  };
  const auto fits = [&](const char* attribute, const auto& field) {
    const std::string wanted = uri.PathAttribute(attribute).value_or("");
    return wanted.empty() || EqualFold(withoutPadding(wanted), text(field));
  };
  const auto label = uri.PathAttribute("token");
  // The label has to agree in letter case too, unlike the other three. An attribute that is
  // missing does not narrow the choice.
  return (!label || withoutPadding(*label) == text(token.label)) && fits("serial", token.serialNumber) &&
         fits("model", token.model) && fits("manufacturer", token.manufacturerID);
}

// A loaded module with an open session. The end of the process puts away what is left open after a failure.
class Session {
 public:
  static Result<Session> pkcs11UriLogin(const Pkcs11Uri& uri, const Pkcs11Config& config, bool private_key) {
    const LoginParameters login = TRY(pkcs11UriGetLoginParameters(uri, config, private_key));
    Session session;
    TRY(session.load(login.module));
    CK_TOKEN_INFO token;
    if (login.slot) {
      // When the token can't be read, this goes on to open the session, whose error says more
      // about the slot. A token that is read and doesn't fit is refused before it sees the PIN.
      if (session.module_->C_GetTokenInfo(*login.slot, &token) == CKR_OK && !isMeant(uri, token)) {
        return Errorf("slot {} holds another token", *login.slot);
      }
      TRY(session.pkcs11OpenSession(*login.slot, login.pin));
      return session;
    }

    CK_ULONG count = 0;
    std::vector<CK_SLOT_ID> slots;
    // The first call, without a buffer, only asks for the number of slots that hold a token; the
    // second fills the list.
    TRY(check(session.module_->C_GetSlotList(CK_TRUE, nullptr, &count)), "GetSlotList failed");
    slots.resize(count);
    TRY(check(session.module_->C_GetSlotList(CK_TRUE, slots.data(), &count)), "GetSlotList failed");
    // A token may have been pulled out between the two calls, and then the second count is the
    // smaller one. Slots past it were not filled in.
    slots.resize(std::min<size_t>(count, slots.size()));
    if (!uri.PathAttribute("token")) return Errorf("Missing 'token' attribute since 'slot-id' was not given");
    std::vector<Error> failures;
    for (const CK_SLOT_ID slot : slots) {
      // Slots whose token doesn't fit leave no trace in the error; only failed attempts to open a
      // session or log in do.
      if (session.module_->C_GetTokenInfo(slot, &token) != CKR_OK || !isMeant(uri, token)) continue;
      const Status opened = session.pkcs11OpenSession(slot, login.pin);
      if (opened) return session;
      failures.push_back(opened.error());
    }
    // Reached as well when no token fitted at all; the list of causes is then empty.
    return Error(
        fmt::format("Could not create session to any slot{}", login.pin.Empty() ? "" : " and/or log in"),
        std::move(failures));
  }

  // The results are ignored because the operation has already succeeded by now. C_Finalize shuts
  // the module down for the whole process, so the session is of no use afterwards.
  void pkcs11Logout() {
    module_->C_Logout(session_);
    module_->C_CloseSession(session_);
    module_->C_Finalize(nullptr);
  }

  // The one object of this class that the URI names.
  Result<CK_OBJECT_HANDLE> findObject(const Pkcs11Uri& uri, CK_OBJECT_CLASS type) {
    const std::string id = uri.PathAttribute("id").value_or("");
    const std::string label = uri.PathAttribute("object").value_or("");
    if (!uri.PathAttribute("id") && !uri.PathAttribute("object")) {
      return Errorf("Neither 'id' nor 'object' attributes were found in pkcs11 URI");
    }
    std::string searched = label.empty() ? "" : fmt::format("label '{}'", label);
    // The entries point into type, id and label, which therefore have to stay unchanged until
    // C_FindObjectsInit has read them. An empty id or label is left out of the search.
    std::vector<CK_ATTRIBUTE> wanted = {{CKA_CLASS, &type, sizeof type}};
    if (!label.empty()) wanted.push_back({CKA_LABEL, bytes(label), label.size()});
    if (!id.empty()) {
      wanted.push_back({CKA_ID, bytes(id), id.size()});
      // An id can be arbitrary bytes, so it is escaped for the message.
      searched += (searched.empty() ? "" : " and ") + UrlEscape(id, "$&+=:@");
    }

    CK_OBJECT_HANDLE objects[kMostObjects];
    CK_ULONG count = 0;
    TRY(check(module_->C_FindObjectsInit(session_, wanted.data(), wanted.size())), "FindObjectsInit failed");
    TRY(check(module_->C_FindObjects(session_, objects, kMostObjects, &count)), "FindObjects failed");
    // Ends the search, which would otherwise stay active in the session while the key is used.
    TRY(check(module_->C_FindObjectsFinal(session_)), "FindObjectsFinal failed");
    if (count > 1) return Errorf("There are too many (={}) keys with {}", count, searched);
    if (count == 0) return Errorf("Could not find any object with {}", searched);
    return objects[0];
  }

  // 0 when the token doesn't tell.
  size_t ModulusSize(CK_OBJECT_HANDLE key) {
    // Without a buffer the token only fills in the length, in bytes: 256 for a 2048-bit key.
    CK_ATTRIBUTE modulus = {CKA_MODULUS, nullptr, 0};
    if (module_->C_GetAttributeValue(session_, key, &modulus, 1) != CKR_OK) return 0;
    // The mark for "unavailable" is the largest number there is; taken as a size, it would make
    // each hash seem to fit in ChooseHash.
    return modulus.ulValueLen == CK_UNAVAILABLE_INFORMATION ? 0 : modulus.ulValueLen;
  }

  Result<std::string> Encrypt(CK_OBJECT_HANDLE key, Oaep hash, const std::string& data) {
    Mechanism mechanism(hash);
    TRY(check(module_->C_EncryptInit(session_, &mechanism.mechanism, key)), "EncryptInit error");
    return TRY(run(module_->C_Encrypt, data), "Encrypt failed");
  }
  // The hash has to be the one used for encrypting, or the padding won't come out right.
  Result<std::string> Decrypt(CK_OBJECT_HANDLE key, Oaep hash, const std::string& data) {
    Mechanism mechanism(hash);
    TRY(check(module_->C_DecryptInit(session_, &mechanism.mechanism, key)), "DecryptInit failed");
    return TRY(run(module_->C_Decrypt, data), "Decrypt failed");
  }

 private:
  struct Mechanism {
    explicit Mechanism(Oaep hash)
        : oaep{hash == Oaep::kSha1 ? CKM_SHA_1 : CKM_SHA256,
               hash == Oaep::kSha1 ? CKG_MGF1_SHA1 : CKG_MGF1_SHA256, CKZ_DATA_SPECIFIED, nullptr, 0},
          mechanism{CKM_RSA_PKCS_OAEP, &oaep, sizeof oaep} {}
    // The mechanism points to the oaep beside it; a copy would still point into the original.
    Mechanism(const Mechanism&) = delete;
    CK_RSA_PKCS_OAEP_PARAMS oaep;
    CK_MECHANISM mechanism;
  };

  Status load(const std::string& path) {
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    const auto list =
        library ? reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList")) : nullptr;
    // One message covers a library that can't be opened, one without the entry point, and one
    // whose entry point fails.
    if (!list || list(&module_) != CKR_OK) return Errorf("Please check module path, input is: {}", path);
    const CK_RV result = module_->C_Initialize(nullptr);
    if (result != CKR_CRYPTOKI_ALREADY_INITIALIZED) TRY(check(result), "Initialize failed");
    return {};
  }

  // Opens the session and, unless the PIN is empty, logs in as the normal user.
  Status pkcs11OpenSession(CK_SLOT_ID slot, const Secret& pin) {
    TRY(check(module_->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session_)),
        "OpenSession to slot {} failed", slot);
    if (pin.Empty()) return {};
    const CK_RV result = module_->C_Login(session_, CKU_USER, bytes(pin.Reveal()), pin.Reveal().size());
    if (result == CKR_OK) return {};
    // The caller may go on to another slot, and session_ is then overwritten.
    module_->C_CloseSession(session_);
    std::vector<Error> causes = {check(result).error()};
    // The range runs from 0xa0 to 0xa4 and so takes in invalid, expired and locked PINs and those
    // of a wrong length. Other login failures, such as a removed device, don't get the mark.
    if (result >= CKR_PIN_INCORRECT && result <= CKR_PIN_LOCKED) causes.emplace_back(ErrLoginRefused);
    return Error(fmt::format("Could not login to device: {}", causes[0]), causes);
  }

  // One of the two operations: the first call asks for the size of the result.
  template <class Operation>
  Result<std::string> run(Operation operation, const std::string& data) {
    CK_ULONG size = 0;
    TRY(check(operation(session_, bytes(data), data.size(), nullptr, &size)));
    std::string result(size, '\0');
    TRY(check(operation(session_, bytes(data), data.size(), bytes(result), &size)));
    // The first size may be only an upper bound: for decryption it can be the modulus size, 256,
    // while the plaintext has 32 bytes.
    result.resize(size);
    return result;
  }

  CK_FUNCTION_LIST* module_ = nullptr;
  CK_SESSION_HANDLE session_ = 0;
};

}  // namespace

// The variable wins over the sizes, in either letter case, and is not checked against them; a hash
// that doesn't fit then fails when encrypting.
Result<Oaep> ChooseHash(size_t modulus_size, size_t data_size) {
  const std::string name = Getenv("MIRKAL_OAEP_HASHALG"), lower = ToLower(name);
  if (lower == "sha1") return Oaep::kSha1;
  if (lower == "sha256") return Oaep::kSha256;
  if (!lower.empty()) return Errorf("Unsupported OAEP hash '{}'", name);
  // The padding takes two hashes and two bytes.
  const auto fits = [&](size_t hash_size) { return data_size + 2 * hash_size + 2 <= modulus_size; };
  // SHA-256 unless only SHA-1 leaves enough room. With a modulus of 128 bytes, 62 bytes of data
  // still get SHA-256 (62 + 66 = 128), but 64 get SHA-1 (64 + 42 = 106). With size 0 neither fits,
  // which gives SHA-256.
  return fits(20) && !fits(32) ? Oaep::kSha1 : Oaep::kSha256;
}

std::string HashName(Oaep hash) { return hash == Oaep::kSha1 ? "sha1" : "sha256"; }

// Returns the chosen hash along with the ciphertext, because decrypting needs to be told which one
// it was.
Result<TokenCiphertext> publicEncryptOAEP(const Pkcs11Uri& uri, const Pkcs11Config& config,
                                          const Secret& data) {
  Session session = TRY(Session::pkcs11UriLogin(uri, config, false));
  const CK_OBJECT_HANDLE key = TRY(session.findObject(uri, CKO_PUBLIC_KEY));
  const Oaep hash = TRY(ChooseHash(session.ModulusSize(key), data.Reveal().size()));
  std::string ciphertext = TRY(session.Encrypt(key, hash, data.Reveal()));
  session.pkcs11Logout();
  return TokenCiphertext{std::move(ciphertext), hash};
}

Result<Secret> privateDecryptOAEP(const Pkcs11Uri& uri, const Pkcs11Config& config, Oaep hash,
                                  const std::string& data) {
  Session session = TRY(Session::pkcs11UriLogin(uri, config, true));
  const CK_OBJECT_HANDLE key = TRY(session.findObject(uri, CKO_PRIVATE_KEY));
  Secret plain(TRY(session.Decrypt(key, hash, data)));
  session.pkcs11Logout();
  return plain;
}

}  // namespace mirkal::pkcs11
