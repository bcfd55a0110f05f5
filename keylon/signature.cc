/*
 * Splices signatures into the text of a JSON object and takes such a document apart again, keeping
 * the bytes of the original. NewJSONSignature finds the cut, a length and a tail, in an unsigned
 * text; ParsePrettySignature recovers it from the protected headers and rebuilds that text. Both
 * fill the same state: payload, cut, indent and signatures. Sign copies the cut into a new
 * protected header, and PrettySignature writes the extra member in at the cut.
 */
#include "keylon/signature.h"

#include <algorithm>
#include <tuple>

#include "base/json.h"
#include "base/text.h"
#include "base/time.h"

namespace keylon {

namespace {

constexpr std::string_view kSpace = " \t\r\n";
using RawMembers = std::map<std::string, json::Raw>;

// ---- The stored forms ----

struct protectedFields {
  int64_t formatLength = 0;
  // Base64url inside a header that is itself base64url, so parseProtected decodes it twice.
  std::string formatTail;
  std::string time;
  static constexpr auto JsonFields() {
    return std::tuple(Field("formatLength", &protectedFields::formatLength),
                      Field("formatTail", &protectedFields::formatTail),
                      Field("time", &protectedFields::time));
  }
};

// For writing and reading alike: the key stays the text it is.
struct jsParsedHeader {
  json::Raw JWK;  // a null counts as present
  std::string Algorithm;
  std::vector<std::string> Chain;
  static constexpr auto JsonFields() {
    return std::tuple(Field("jwk", &jsParsedHeader::JWK, OmitEmpty), Field("alg", &jsParsedHeader::Algorithm),
                      Field("x5c", &jsParsedHeader::Chain, OmitEmpty));
  }
};
struct jsParsedSignature {
  jsParsedHeader Header;
  std::string Signature;
  std::string Protected;
  static constexpr auto JsonFields() {
    return std::tuple(Field("header", &jsParsedSignature::Header),
                      Field("signature", &jsParsedSignature::Signature),
                      Field("protected", &jsParsedSignature::Protected, OmitEmpty));
  }
};

// Parses the key, if there is one, and fails if that fails. The protected header stays the text
// that was read: encoding it anew could give other bytes than were signed.
Result<jsSignature> resolve(jsParsedSignature parsed) {
  jsSignature signature{{nullptr, std::move(parsed.Header.Algorithm), std::move(parsed.Header.Chain)},
                        std::move(parsed.Signature),
                        std::move(parsed.Protected)};
  // The moves above leave the key's text alone, so it can still be read here.
  if (!parsed.Header.JWK.Empty()) signature.Header.JWK = TRY(UnmarshalPublicKeyJWK(parsed.Header.JWK.text));
  return signature;
}

// What stands between the opening brace's line end and the first member.
std::string detectJSONIndent(std::string_view text) {
  if (text.size() <= 2 || !text.starts_with("{\n")) return "";
  // With a line end and three spaces behind the brace, the quote is at 5 and substr(2, 3) gives
  // the spaces. An empty result makes PrettySignature write compactly.
  const size_t quote = text.find('"', 1);
  return quote == text.npos ? "" : std::string(text.substr(2, quote - 2));
}

// ---- The protected header: where to cut a signed document ----

struct Cut {
  int64_t length = 0;
  std::string tail;
};

// Reads the cut from one protected header. It decodes to a generic object, not to protectedFields,
// so that an absent member is an error instead of passing for a length of 0 or an empty tail.
Result<Cut> parseProtected(const std::string& text) {
  const std::string decoded = TRY(joseBase64UrlDecode(text), "base64 decode error");
  const auto members =
      TRY(json::Decode<json::Value::Object>(decoded), "error unmarshalling protected header");
  // The second parameter carries no value; it only lets T be deduced.
  const auto member = [&]<class T>(const char* name, const T*) -> const T* {
    const auto found = members.find(name);
    return found == members.end() ? nullptr : found->second.template As<T>();
  };
  const auto* length = member("formatLength", static_cast<json::Number*>(nullptr));
  if (!length) return Errorf("missing formatted length");
  Cut cut;
  const double number = TRY(length->Double(), "invalid format length");
  cut.length = TRY(json::FromDouble<int64_t>(number), "invalid format length");
  const auto* tail = member("formatTail", static_cast<std::string*>(nullptr));
  if (!tail) return Errorf("missing formatted tail");
  cut.tail = TRY(joseBase64UrlDecode(*tail), "base64 decode error on tail");
  return cut;
}

// By the signer's key ID, then by the signature; those without a key come first.
bool jsSignaturesSorted(const jsSignature& a, const jsSignature& b) {
  // If one key signed twice, the signature text decides, so the order doesn't depend on which was
  // added first.
  const auto id = [](const jsSignature& s) { return s.Header.JWK ? s.Header.JWK->KeyID() : std::string(); };
  return std::pair(id(a), a.Signature) < std::pair(id(b), b.Signature);
}

}  // namespace

Result<JSONSignature> NewJSONSignature(std::string_view text, const std::vector<std::string>& signatures) {
  // The members are thrown away: the call only refuses other texts, and the searches below rely on
  // there being something besides white space.
  TRY(json::Decode<RawMembers>(text));
  const size_t brace = text.find_last_not_of(kSpace);
  if (text[brace] != '}') return ErrInvalidJSONContent;
  const size_t last = text.find_last_not_of(kSpace, brace - 1);
  if (text[last] == '{') return ErrInvalidJSONContent;  // a member behind it would begin with a comma

  JSONSignature result;
  result.payload_ = joseBase64UrlEncode(text);
  result.indent_ = detectJSONIndent(text);
  // If a brace, a line end and three spaces precede "a": 1, the 1 is at 10 and the length is 11.
  // The tail is all the rest, including white space behind the closing brace.
  result.format_length_ = static_cast<int64_t>(last + 1);
  result.format_tail_ = text.substr(last + 1);
  for (const std::string& signature : signatures) {
    result.signatures_.push_back(TRY(resolve(TRY(json::Decode<jsParsedSignature>(signature)))));
  }
  return result;
}

Result<JSONSignature> ParsePrettySignature(std::string_view text, std::string_view signature_key) {
  const auto content = TRY(json::Decode<RawMembers>(text), "error unmarshalling content");
  const auto found = content.find(std::string(signature_key));
  if (found == content.end()) return ErrMissingSignatureKey;
  auto parsed =
      TRY(json::Decode<std::vector<jsParsedSignature>>(found->second.text), "error unmarshalling signatures");

  JSONSignature result;
  for (jsParsedSignature& signature : parsed) {
    const Cut cut = TRY(parseProtected(signature.Protected));
    // Zero means not yet known: the first other length is taken, and a later different one is a
    // conflict. The tail works likewise.
    if (result.format_length_ == 0) result.format_length_ = cut.length;
    if (result.format_length_ != cut.length) return Errorf("conflicting format length");
    if (result.format_tail_.empty()) result.format_tail_ = cut.tail;
    if (result.format_tail_ != cut.tail) return Errorf("conflicting format tail");
    result.signatures_.push_back(TRY(resolve(std::move(signature)), "error unmarshalling public key"));
  }
  // Has to come before the cut: a negative length would become huge in the cast to size_t.
  if (result.format_length_ < 0 || static_cast<uint64_t>(result.format_length_) > text.size()) {
    return Errorf("invalid format length");
  }
  // The signatures stand behind the cut and so drop out: 11 bytes and a tail of line end and brace
  // give back a document of 13.
  const std::string unsigned_text =
      std::string(text.substr(0, static_cast<size_t>(result.format_length_))) + result.format_tail_;
  result.indent_ = detectJSONIndent(unsigned_text);
  result.payload_ = joseBase64UrlEncode(unsigned_text);
  return result;
}

Result<std::string> JSONSignature::Payload() const { return joseBase64UrlDecode(payload_); }

Result<std::string> JSONSignature::protectedHeader() const {
  return joseBase64UrlEncode(json::Encode(protectedFields{format_length_, joseBase64UrlEncode(format_tail_),
                                                          Time::FromUnix(Time::Now().Unix()).Text()}));
}

Status JSONSignature::Sign(const PrivateKey& key) {
  // Made once, for signing and for storing alike: it holds the current time, so a second call
  // could give a header that the signature doesn't match.
  std::string header = TRY(protectedHeader());
  StringReader input(header + "." + payload_);
  const SignedData result = TRY(key.Sign(input));
  signatures_.push_back(
      {{key.Public(), result.algorithm, {}}, joseBase64UrlEncode(result.signature), std::move(header)});
  return {};
}

Result<std::string> JSONSignature::PrettySignature(std::string_view signature_key) {
  if (signatures_.empty()) return Errorf("no signatures");
  const std::string payload = TRY(Payload());
  // Reorders the member itself, so Signatures() gives this order afterwards too.
  std::sort(signatures_.begin(), signatures_.end(), jsSignaturesSorted);
  std::vector<jsParsedSignature> written;
  for (const jsSignature& signature : signatures_) {
    jsParsedHeader header{json::Raw(), signature.Header.Algorithm, signature.Header.Chain};
    if (signature.Header.JWK) header.JWK = json::Raw(TRY(signature.Header.JWK->MarshalJSON()));
    written.push_back({std::move(header), signature.Signature, signature.Protected});
  }

  // Ends with the last member's last byte, so a comma can follow. The tail isn't written here; it
  // is kept in the protected headers.
  const std::string head = payload.substr(0, static_cast<size_t>(format_length_));
  if (indent_.empty()) return fmt::format("{},\"{}\":{}}}", head, signature_key, json::Encode(written));
  return fmt::format("{},\n{}\"{}\": {}\n}}", head, indent_, signature_key,
                     json::EncodeIndented(written, indent_, indent_));
}

}  // namespace keylon
