/*
 * Tests the keys and the JSON signatures built on them, mostly through tables that pair an input
 * with the expected output or error. The key tests use the openssl program as a second opinion: it
 * checks an EC signature made here, recomputes a key ID, and makes the RSA signatures that the
 * code then verifies. The signature tests sign JSON texts, parse the result and expect the
 * original bytes back, then feed the parser malformed entries. Keys and signatures are mostly
 * generated anew on each run, so expected values are derived from them instead of being written
 * down.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "keylon/key.h"
#include "keylon/signature.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace keylon {
namespace {

// The key of RFC 7517, appendix A.1, and its ID as OpenSSL and base32 compute it.
constexpr std::string_view kX = "MKBCTNIcKUSDii11ySs3526iDZ8AiTo7Tu6KPAqv7D4";
// Like kX, 43 characters that decode to the 32 octets P-256 demands. The two have to stay a pair,
// since a point off the curve is refused.
constexpr std::string_view kY = "4Etl6SRW2YiLUrN5vfvVHuhp7x8PxltmWWlbbM4IFyM";

// `more` goes in directly behind the last member, so it has to begin with a comma. The doubled
// braces are fmt's way of writing a single one.
std::string ec(std::string_view more = "", std::string_view x = kX) {
  return fmt::format(R"({{"kty":"EC","crv":"P-256","x":"{}","y":"{}"{}}})", x, kY, more);
}

TEST(Key, ReadsAndRefuses) {
  const std::string id = UnmarshalPublicKeyJWK(ec()).value()->KeyID();
  // 48 characters in groups of four, with 11 colons between the groups.
  EXPECT_EQ(id.size(), 59u);
  // The first case shows that unknown members survive, in name order and with 1.50 as it was
  // written. Of the x values, 42 letters decode to 31 octets and fail on length, while 43 give 32
  // zero octets, which pass that check and fail later as a point. The exponent "AQAAAAE" is five
  // octets, 01 00 00 00 01.
  const struct {
    std::string jwk, want;  // the JSON written back, or the error
  } cases[] = {
      {ec(R"(,"use":"enc","a":[1.50,"<"],"d":"AQ")"),
       fmt::format(
           R"({{"a":[1.50,"\u003c"],"crv":"P-256","d":"AQ","kid":"{}","kty":"EC","use":"enc","x":"{}","y":"{}"}})",
           id, kX, kY)},
      {R"({"kty":"RSA","n":"AKk","e":"AAEAAQ","d":"AQ"})",
       "JWK RSA Public Key cannot contain private exponent"},
      {R"({"kty":"RSA","n":"qQ","e":"AA"})", "JWK RSA Public Key exponent: the exponent is zero"},
      {R"({"kty":"RSA","n":"qQ","e":"AQAAAAE"})",
       "JWK RSA Public Key exponent: the exponent has more than 32 bits"},
      {R"({"kty":"EC","crv":"P-1"})", "JWK EC Public Key curve identifier not supported: \"P-1\"\n"},
      {R"({"kty":"EC","crv":"P-256"})", "JWK EC Public Key x-coordinate: \"x\" value not specified"},
      {R"({"kty":"oct"})", "JWK Public Key type not supported: \"oct\"\n"},
      {ec("", "abcde"),
       "JWK EC Public Key x-coordinate: invalid base64 URL encoding: illegal base64url string"},
      {ec("", std::string(41, 'A') + "A"),
       "JWK EC Public Key x-coordinate: invalid number of octets: got 31, should be 32"},
      {ec("", std::string(43, 'A')), "JWK EC Public Key: point is not on curve"},
      {ec(R"(,"kid":"AB")"), "JWK EC Public Key ID does not match: AB"},
      {ec(R"(,"kid":1)"), "JWK EC Public Key ID: \"kid\" value must be a string"},
  };
  for (const auto& c : cases) {
    const auto key = UnmarshalPublicKeyJWK(c.jwk);
    // A key that was read is compared by its JSON and a refused one by its message, so a case that
    // wrongly succeeds or fails shows up as a mismatch.
    EXPECT_EQ(key ? (*key)->MarshalJSON().value() : key.error().Message(), c.want) << c.jwk;
  }
  // Skipped characters and padding make no difference: each form comes down to "_-8", whose 18
  // bits give the octets ff ef and two spare bits.
  for (const char* text : {"_ \n-8", "_-8=", "_-8 ="}) {
    EXPECT_EQ(joseBase64UrlDecode(text).value(), "\xff\xef") << text;
  }
}

// OpenSSL, as an outsider, checks a signature of ours and computes the key ID from the key's DER.
TEST(Key, OpenSslAgrees) {
  const auto key = GenerateECP256PrivateKey().value();
  StringReader data("signed text");
  const SignedData made = key->Sign(data).value();
  EXPECT_EQ(made.algorithm, "ES256");
  // Fatal, because the cuts at octets 1 and 32 below rely on this length.
  ASSERT_EQ(made.signature.size(), 64u);

  // Parsing compares the "kid" in the JSON with an ID computed anew, so success already shows that
  // the written coordinates give the same key.
  const auto parsed = UnmarshalPublicKeyJWK(key->Public()->MarshalJSON().value()).value();
  EXPECT_EQ(parsed->KeyID(), key->KeyID());
  const struct {
    std::string text, algorithm, signature, want;
  } cases[] = {
      {"signed text", "ES256", made.signature, ""},
      {"signed tex", "ES256", made.signature, "invalid signature"},
      {"signed text", "ES256", made.signature.substr(1), "signature length is 63 octets long, should be 64"},
      {"signed text", "ES384", made.signature,
       "unable to verify signature: EC Public Key with curve \"P-256\" does not support signature algorithm "
       "\"ES384\""},
  };
  for (const auto& c : cases) {
    // Verify reads its input to the end, so each case needs a fresh reader.
    StringReader again(c.text);
    const Status status = parsed->Verify(again, c.algorithm, c.signature);
    EXPECT_EQ(MessageOf(status), c.want);
  }

  const PemBlock block = parsed->PEMBlock().value();
  EXPECT_EQ(block.Headers.at("kid"), key->KeyID());
  const Scratch scratch;
  scratch.Write("key.der", block.Bytes);
  scratch.Write("text", "signed text");
  // The openssl program wants the signature as a DER sequence of two integers. It builds that here
  // from the two 32-octet halves in hexadecimal, so the conversion in the code under test is not
  // used to check itself.
  scratch.Write("asn1", "asn1=SEQUENCE:s\n[s]\nr=INTEGER:0x" + Hex(made.signature.substr(0, 32)) +
                            "\ns=INTEGER:0x" + Hex(made.signature.substr(32)) + "\n");
  scratch.Run("openssl asn1parse -genconf asn1 -noout -out signature");
  EXPECT_EQ(scratch.Run("openssl dgst -sha256 -verify key.der -keyform DER -signature signature text"),
            "Verified OK\n");
  // Recomputes the ID by the steps of keyIDFromCryptoKey: SHA-256 of the DER, its first 30 octets,
  // base32. The -w0 keeps base32 from adding a newline, and the colons are taken out of ours to
  // match.
  EXPECT_EQ(scratch.Run("openssl dgst -sha256 -binary key.der | head -c 30 | base32 -w0"),
            ReplaceAll(key->KeyID(), ":", ""));

  const PemBlock own = key->PEMBlock().value();
  EXPECT_EQ(own.Type, "EC PRIVATE KEY");
  EXPECT_EQ(own.Headers.at("keyID"), key->KeyID());
  // The public key that openssl derives from our private DER has to equal, octet for octet, the
  // one exported from the parsed JSON.
  EXPECT_EQ(scratch.Run("openssl ec -inform DER -pubout -outform DER", own.Bytes), block.Bytes);
}

// There are no RSA keys of ours: OpenSSL signs.
TEST(Key, VerifiesRsa) {
  const Scratch scratch;
  // Each signature goes into a file named after its algorithm, such as RS256, so one string serves
  // below as both algorithm and file name. The modulus is printed as "Modulus=" and hexadecimal
  // digits, of which cut keeps the digits.
  const std::string modulus = scratch.Run(
      "openssl genrsa -out rsa.pem 2048; printf 'signed text' > text;"
      "for n in 256 384 512; do openssl dgst -sha$n -sign rsa.pem -out RS$n text; done;"
      "openssl rsa -in rsa.pem -noout -modulus | cut -d= -f2 | tr -d '\\n'");
  const std::string n = joseBase64UrlEncode(FromHex(modulus).value());
  // The exponent is 65537 with a leading zero octet, which the reader accepts; the JSON written
  // back has the short form "AQAB".
  const auto key = UnmarshalPublicKeyJWK(R"({"kty":"RSA","e":"AAEAAQ","n":")" + n + "\"}").value();
  EXPECT_EQ(key->MarshalJSON().value(),
            fmt::format(R"({{"e":"AQAB","kid":"{}","kty":"RSA","n":"{}"}})", key->KeyID(), n));
  const auto verify = [&](std::string text, const std::string& algorithm, const std::string& signature) {
    StringReader data(std::move(text));
    const Status status = key->Verify(data, algorithm, scratch.Read(signature));
    return MessageOf(status);
  };
  for (const std::string algorithm : {"RS256", "RS384", "RS512"}) {
    EXPECT_EQ(verify("signed text", algorithm, algorithm), "");
    // Just the start is compared, since OpenSSL's own error text follows.
    EXPECT_TRUE(verify("signed", algorithm, algorithm).starts_with("invalid " + algorithm + " signature: "));
  }
  // A genuine signature of the same text, but made with another hash than the one named.
  EXPECT_NE(verify("signed text", "RS256", "RS384"), "");
  EXPECT_EQ(verify("signed text", "PS256", "RS256"),
            "unable to verify Signature: RSA Digital Signature Algorithm \"PS256\" not supported");
}

TEST(Signature, GivesTheSignedBytesBack) {
  const auto key = GenerateECP256PrivateKey().value();
  // The texts cover compact JSON with a brace inside a string, JSON indented by three spaces,
  // whose style the added member has to follow, and a space and a newline behind the closing
  // brace. In the first, 14 octets of the 15 stay in front of the signatures and the tail is the
  // last brace.
  const struct {
    std::string text, behind;  // what stands behind the last member of the unsigned text, in the signed one
  } cases[] = {
      {R"({"a":{"b":"}"}})", R"(,"signatures":[{"header":{"jwk":{"crv":"P-256","kid":)"},
      {"{\n   \"a\": 1,\n   \"b\": []\n}\n",
       ",\n   \"signatures\": [\n      {\n         \"header\": {\n            \"jwk\": {\n               "
       "\"crv\": \"P-256\",\n"},
      {"{\"a\":1 } \n", R"(,"signatures":[{)"},
  };
  for (const auto& c : cases) {
    auto signature = NewJSONSignature(c.text).value();
    // Without a signature there is nothing to write, which has to be an error and not a document
    // with an empty list.
    EXPECT_EQ(signature.PrettySignature("signatures").error().Message(), "no signatures");
    ASSERT_TRUE(signature.Sign(*key));
    ASSERT_TRUE(signature.Sign(*GenerateECP256PrivateKey().value()));
    const std::string document = signature.PrettySignature("signatures").value();
    const auto length = static_cast<size_t>(signature.FormatLength());
    // The format length and tail are what a reader needs to undo the signing: the start of the
    // signed document, then the tail, gives the unsigned text.
    EXPECT_EQ(document.substr(0, length) + signature.FormatTail(), c.text);
    EXPECT_EQ(document.substr(length, c.behind.size()), c.behind);

    const auto again = ParsePrettySignature(document, "signatures").value();
    EXPECT_EQ(again.Payload().value(), c.text);
    ASSERT_EQ(again.Signatures().size(), 2u);
    // Signatures come out ordered by key ID, not in the order of signing. The keys are random, so
    // without sorting this would still hold in about half of the runs.
    EXPECT_LT(again.Signatures()[0].Header.JWK->KeyID(), again.Signatures()[1].Header.JWK->KeyID());
    for (const jsSignature& s : again.Signatures()) {
      // What is signed is the protected header as it stands in the document, a dot, and the
      // payload in base64url.
      StringReader input(s.Protected + "." + joseBase64UrlEncode(c.text));
      EXPECT_TRUE(s.Header.JWK->Verify(input, s.Header.Algorithm, joseBase64UrlDecode(s.Signature).value()));
    }
  }
}

TEST(Signature, Refuses) {
  // An object without members is refused like null, even with a space inside.
  for (const std::string text : {"null", "{}", "{ }"}) {
    EXPECT_TRUE(NewJSONSignature(text).error().Is(ErrInvalidJSONContent)) << text;
  }
  EXPECT_FALSE(NewJSONSignature("[1]"));

  // Builds one element of the signature list: `header` is encoded as the protected part, `more`
  // goes into the open header as it is. There is no "signature" member, and such entries are still
  // read, so parsing does not verify.
  const auto entry = [](std::string_view header, std::string_view more = "") {
    return fmt::format(R"({{"protected":"{}","header":{{{}}}}})", joseBase64UrlEncode(header), more);
  };
  // The tail "fQ" decodes to one closing brace and "fX0" to two. A length of 2.9 is accepted, and
  // a first entry with length 0 and an empty tail does not conflict with a second that gives both;
  // two entries that give different values do.
  const struct {
    std::string signatures, want;  // "": it is read
  } cases[] = {
      {entry(R"({"formatLength":2.9,"formatTail":"fQ"})"), ""},
      {entry(R"({"formatLength":0,"formatTail":""})") + "," +
           entry(R"({"formatLength":2,"formatTail":"fQ"})"),
       ""},
      {entry(R"({"formatLength":"1"})"), "missing formatted length"},
      {entry(R"({"formatLength":1})"), "missing formatted tail"},
      {entry(R"({"formatLength":1,"formatTail":"f"})"),
       "base64 decode error on tail: illegal base64url string"},
      {entry(R"({"formatLength":-1,"formatTail":"fQ"})"), "invalid format length"},
      {entry(R"({"formatLength":4000,"formatTail":"fQ"})"), "invalid format length"},
      {entry(R"({"formatLength":1,"formatTail":"fQ"})") + "," +
           entry(R"({"formatLength":2,"formatTail":"fQ"})"),
       "conflicting format length"},
      {entry(R"({"formatLength":1,"formatTail":"fQ"})") + "," +
           entry(R"({"formatLength":1,"formatTail":"fX0"})"),
       "conflicting format tail"},
      {R"({"protected":"A A\n"})", "error unmarshalling protected header: "},
      {R"({"protected":"A"})", "base64 decode error: illegal base64url string"},
      {entry(R"({"formatLength":1,"formatTail":"fQ"})", R"("jwk":null)"), "error unmarshalling public key: "},
  };
  for (const auto& c : cases) {
    const auto parsed = ParsePrettySignature(R"({"a":1,"s":[)" + c.signatures + "]}", "s");
    // The test for an empty `want` is needed on the failing side too: each message starts with the
    // empty text, so an unexpected refusal would otherwise pass.
    EXPECT_TRUE(parsed ? c.want.empty() : !c.want.empty() && parsed.error().Message().starts_with(c.want))
        << c.signatures << MessageOf(parsed);
  }
  // 1e300 has no integer part that fits.
  EXPECT_FALSE(
      ParsePrettySignature(R"({"s":[)" + entry(R"({"formatLength":1e300,"formatTail":"fQ"})") + "]}", "s"));
  EXPECT_TRUE(ParsePrettySignature("{}", "s").error().Is(ErrMissingSignatureKey));
}

}  // namespace
}  // namespace keylon
