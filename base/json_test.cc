/*
 * Pins down how the json codec reads, writes and refuses text, by tables of input and exact
 * expected output. The types at the top give the codec its material: Everything gathers field
 * kinds and embeds Inner, while Mode and Words bring their own decoding. RecordsBothWays and
 * Refused both decode into Everything, so a change to its fields or their order shifts the
 * expected strings of both. The later tests go below records to strings, numbers, trees, streams
 * and strict objects. Slow serves the stream test by cutting its text into small reads.
 */
#include "base/json.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tests/support/message.h"

namespace {

using json::Decode, json::Encode;

enum class Mode { kOff, kOn };
void EncodeJson(json::Output& out, Mode mode) { out.Value(std::string(mode == Mode::kOn ? "on" : "off")); }
// A text that is no string leaves through TRY with Decode's own error. The error made here has
// neither member name nor byte offset, and Refused expects just that: unknown mode "half", with no
// "state:" before it.
Status DecodeJson(std::string_view value, Mode& mode) {
  const auto text = TRY(Decode<std::string>(value));
  if (text != "on" && text != "off") return Errorf("unknown mode {}", Quote(text));
  mode = text == "on" ? Mode::kOn : Mode::kOff;
  return {};
}

// A list that also reads a single string.
struct Words : std::vector<std::string> {
  using std::vector<std::string>::vector;
  // Looks at the first byte only, so the value must come without leading space. The cast to the
  // base picks the vector's own decoding rather than this method. Nothing remembers the short
  // form: "run it" is written again as ["run it"].
  Status DecodeJson(std::string_view value) {
    if (!value.starts_with('"'))
      return json::DecodeInto(value, static_cast<std::vector<std::string>&>(*this));
    *this = {TRY(Decode<std::string>(value))};
    return {};
  }
};

struct Inner {
  std::string ID;
  std::string Parent;
  int64_t Size = 0;
  // The order of the tuple is the order of writing, whatever order the input had.
  static constexpr auto JsonFields() {
    return std::tuple(Field("id", &Inner::ID, OmitEmpty), Field("parent", &Inner::Parent, OmitEmpty),
                      Field("Size", &Inner::Size, OmitEmpty));
  }
};

struct Everything : Inner {
  // Hides Inner::Parent, and its field "parent" likewise replaces the embedded one. It is written
  // at its own place, after "Size", and not between "id" and "Size" where Inner lists it.
  std::string Parent;
  digest::Digest Digest;
  // The same type with and without OmitEmpty: an empty "urls" vanishes, whereas "tags" is written
  // as null when absent and as [] when it was read as [].
  std::optional<std::vector<std::string>> URLs, Tags;
  std::vector<Inner> Layers;
  std::optional<std::map<std::string, std::string>> Labels;
  std::map<std::string, json::Empty> Ports;
  std::optional<Inner> Config;
  // An optional string that holds "" counts as present, so "note":"" is written despite OmitEmpty.
  std::optional<std::string> Note;
  // Written even at its zero value: OmitEmpty does not drop it, which is why "created" stands in
  // kNothing.
  Time Created;
  json::Bytes Data;
  Mode State = Mode::kOff;
  Words Command;
  // Travels as a whole number of nanoseconds: 5000000000 is five seconds.
  std::chrono::nanoseconds Timeout{};
  double Ratio = 0;
  std::optional<json::Raw> Extra;
  uint8_t Small = 0;
  bool Yes = false;
  static constexpr auto JsonFields() {
    using T = Everything;
    return std::tuple(Embedded<Inner>(), Field("parent", &T::Parent, OmitEmpty),
                      Field("digest", &T::Digest, OmitEmpty), Field("urls", &T::URLs, OmitEmpty),
                      Field("tags", &T::Tags), Field("layers", &T::Layers), Field("labels", &T::Labels),
                      Field("ports", &T::Ports, OmitEmpty), Field("config", &T::Config, OmitEmpty),
                      Field("note", &T::Note, OmitEmpty), Field("created", &T::Created, OmitEmpty),
                      Field("data", &T::Data, OmitEmpty), Field("state", &T::State, OmitEmpty),
                      Field("command", &T::Command, OmitEmpty), Field("timeout", &T::Timeout, OmitEmpty),
                      Field("ratio", &T::Ratio, OmitEmpty), Field("extra", &T::Extra, OmitEmpty),
                      Field("small", &T::Small, OmitEmpty), Field("yes", &T::Yes, OmitEmpty));
  }
};

constexpr char kNothing[] = R"({"tags":null,"layers":[],"labels":null,"created":"0001-01-01T00:00:00Z"})";

// What is read and written again: {read, written}.
TEST(Json, RecordsBothWays) {
  // Maps are written sorted by bytes, so the labels come out as "B", "a", "b", "é", with "b"
  // holding the later "5". A repeated record starts afresh: "Config" replaces "config" whole, and
  // its "id" is gone.
  const struct {
    const char *read, *written;
  } cases[] = {
      {"{}", kNothing},
      {"null", kNothing},
      {R"({"parent":null,"layers":null,"urls":[],"small":0,"state":"off","unknown":[{"a":1e9}]})", kNothing},
      // Embedded fields, one of them replaced; order is the record's own.
      {R"({"Size":7,"parent":"outer","id":"i","labels":{},"tags":[]})",
       R"({"id":"i","Size":7,"parent":"outer","tags":[],"layers":[],"labels":{},"created":"0001-01-01T00:00:00Z"})"},
      // Exact names, names in another case, the last of repeated members, and records that do not mix.
      {R"({"SIZE":1,"size":2,"Size":3,"config":{"id":"x","Size":4},"Config":{"Size":5},"note":""})",
       R"({"Size":3,"tags":null,"layers":[],"labels":null,"config":{"Size":5},"note":"",)"
       R"("created":"0001-01-01T00:00:00Z"})"},
      {R"({"labels":{"b":"1","é":"2","B":"3","a":"4","b":"5"},"layers":[{"id":"1"},{}],
           "created":"2024-02-29T23:59:59.120+05:30","data":"AP8=","state":"on","command":"run it",
           "timeout":5000000000,"ratio":1e-7,"extra":{"z":1.0, "a":["<"," "]},"small":255,"yes":true,
           "ports":{"80/tcp":{"x":1}}})",
       R"({"tags":null,"layers":[{"id":"1"},{}],"labels":{"B":"3","a":"4","b":"5","é":"2"},"ports":{"80/tcp":{}},)"
       R"("created":"2024-02-29T23:59:59.12+05:30","data":"AP8=","state":"on","command":["run it"],)"
       R"("timeout":5000000000,"ratio":1e-7,"extra":{"z":1.0,"a":["\u003c"," "]},"small":255,"yes":true})"},
  };
  for (const auto& c : cases) {
    const auto value = Decode<Everything>(c.read);
    ASSERT_TRUE(value) << value.error().Message();
    EXPECT_EQ(Encode(*value), c.written);
  }
  // DecodeInto changes only members that the text names: ID stays "kept" while Parent becomes
  // "new", hence "keptnew".
  Everything defaults;
  defaults.ID = "kept";
  defaults.Parent = "kept";
  ASSERT_TRUE(json::DecodeInto(R"({"parent":"new","note":"n"})", defaults));
  EXPECT_EQ(defaults.ID + defaults.Parent, "keptnew");
}

TEST(Json, Strings) {
  const struct {
    std::string value;
    const char* written;
  } cases[] = {
      {"a\"\\/\b\f\n\r\t\x01\x7f", "\"a\\\"\\\\/\\u0008\\u000c\\n\\r\\t\\u0001\x7f\""},
      {"<a&b>", R"("\u003ca\u0026b\u003e")"},
      {"\u2028\u2029\u202a\U0001f600", "\"\\u2028\\u2029\u202a\U0001f600\""},
      {"x\xff\xed\xa0\x80y\xe2\x80", R"("x\ufffd\ufffd\ufffd\ufffdy\ufffd\ufffd")"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Encode(c.value), c.written);
    // Reading back gives the same string exactly when it was valid UTF-8; replaced bytes are lost
    // for good.
    EXPECT_EQ(*Decode<std::string>(c.written) == c.value, ValidUtf8(c.value));
    // Text that is already escaped passes through a raw value unchanged, so nothing is escaped
    // twice.
    EXPECT_EQ(Encode(json::Raw(c.written)), c.written);
  }
  // Two surrogate escapes in a row join into one character; a lone half, high or low, becomes
  // U+FFFD.
  EXPECT_EQ(*Decode<std::string>(R"("\u00e9\ud83d\ude00\ud83dx\ude00\/\b")"), "é\U0001f600\ufffdx\ufffd/\b");
  EXPECT_EQ(*Decode<std::string>("\"\xff\""), "\ufffd");
  // A raw value keeps its numbers, its order and its bytes; only what a browser could misread is escaped.
  EXPECT_EQ(Encode(json::Raw("{ \"b\" : 1.50e+2 ,\n\"a\":\"<\\\" &\u2028\xff\"}")),
            "{\"b\":1.50e+2,\"a\":\"\\u003c\\\" \\u0026\\u2028\xff\"}");
  EXPECT_EQ(json::EncodePlain(json::Raw(R"(["<&>"])")), R"(["<&>"])");
}

TEST(Json, Refused) {
  // Offsets count from the start of the text. A wrong type or an integer out of range points at
  // the value's first byte, as 30 does for "7"; a bad double, base64 text or time points just
  // behind it, as 14 does for 1e999. Members named "a" have no field here, yet their syntax is
  // checked all the same.
  const struct {
    const char *text, *message;
  } cases[] = {
      {"", "the JSON text ends too early at byte 0"},
      {R"({"layers":[{"id":"a"},{"Size":"7"}]})",
       "layers[1].Size: expected a number, found a string at byte 30"},
      {R"({"Size":2.0})", "Size: expected an integer at byte 8"},
      {R"({"Size":9223372036854775808})", "Size: the number is out of range at byte 8"},
      {R"({"small":256})", "small: the number is out of range at byte 9"},
      {R"({"small":-1})", "small: the number is out of range at byte 9"},
      {R"({"ratio":1e999})", "ratio: the number is out of range at byte 14"},
      {R"({"state":"half"})", "unknown mode \"half\""},
      {R"({"data":"A"})", "data: invalid base64 text at byte 11"},
      {R"({"created":"secret"})", "created: expected a time in RFC 3339 form at byte 19"},
      {R"([])", "expected an object, found an array at byte 0"},
      {R"({} x)", "data after the JSON value at byte 3"},
      {R"({"a":1,})", "expected a member name at byte 7"},
      {R"({"a":[1 2]})", "expected ',' or ']' at byte 8"},
      {R"({"a":01})", "expected ',' or '}' at byte 6"},
      {R"({"a":1.})", "expected '0' to '9' at byte 7"},
      {R"({"a":nul})", "expected 'null' at byte 5"},
      {"{\"a\":\"\n\"}", "control character in a string at byte 6"},
      {R"({"a":"\x"})", "invalid escape in a string at byte 7"},
      {R"({"a":"\u12)", "the JSON text ends too early at byte 10"},
      {R"({'a':1})", "expected a member name at byte 1"},
  };
  for (const auto& c : cases) {
    const auto value = Decode<Everything>(c.text);
    ASSERT_FALSE(value) << c.text;
    EXPECT_EQ(value.error().Message(), c.message) << c.text;
    // Truncated text must be recognizable by its error kind, and no other failure may carry that
    // kind.
    EXPECT_EQ(value.error().Is(ErrUnexpectedEnd), strstr(c.message, "too early") != nullptr) << c.text;
  }
  auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  // The boundary is limits::kJsonDepth: 1000 levels pass, 1001 do not.
  EXPECT_TRUE(json::Check(nested(1000)));
  EXPECT_FALSE(json::Check(nested(1001)));
  EXPECT_TRUE(Decode<json::Value>(nested(1000)));
  // Deep enough to exhaust the stack of a reader that recurses without a limit.
  EXPECT_FALSE(Decode<json::Value>(nested(1000000)));
}

TEST(Json, Numbers) {
  const struct {
    const char* text;
    const char* whole;  // null: refused
  } cases[] = {{"1e3", "1000"},
               {"1.0", "1"},
               {"-1.50e1", "-15"},
               {"120e-1", "12"},
               {"0e999999999999999999999", "0"},
               {"-0.0", "0"},
               {"9223372036854775807", "9223372036854775807"},
               {"9223372036854775808", nullptr},
               {"1.5", nullptr},
               {"1e-1", nullptr},
               {"1e300", nullptr},
               {"1e-99999999999999999999", nullptr}};
  for (const auto& c : cases) {
    // The result is dereferenced unchecked, so each text must be a valid JSON number. Only its
    // value decides: 120e-1 is 12, and zero stays zero under any exponent.
    const auto number = Decode<json::Number>(c.text)->Integer();
    EXPECT_EQ(number ? fmt::format("{}", *number) : "", c.whole ? c.whole : "") << c.text;
  }
  // This double is 2^63, one more than the largest int64_t, while -2^63 still fits. A plain cast
  // of a value out of range would be undefined behaviour.
  EXPECT_FALSE(json::FromDouble<int64_t>(9223372036854775808.0));
  EXPECT_EQ(*json::FromDouble<int64_t>(-9223372036854775808.0), std::numeric_limits<int64_t>::min());
  EXPECT_FALSE(json::FromDouble<unsigned>(-1));
  EXPECT_FALSE(json::FromDouble<int>(std::nan("")));
  // Exponents appear from 1e21 upwards and below 1e-6; between them the digits are written out.
  EXPECT_EQ(Encode(std::vector<double>{1, 0.1, -0.5, 1e20, 1e21, 1e-6, 1e-7, 123456789.25}),
            "[1,0.1,-0.5,100000000000000000000,1e+21,0.000001,1e-7,123456789.25]");
}

TEST(Json, TreesAndLayout) {
  // The second "a" replaces the first, members come out sorted, and 1.0 keeps its spelling. The
  // brackets inside the string must not disturb the layout below.
  const auto tree = *Decode<json::Value>(R"({"b":[1.0,true,null,"x"],"a":{},"b2":[],"a":{"k":"{\"[,:"}})");
  EXPECT_EQ(Encode(tree), R"({"a":{"k":"{\"[,:"},"b":[1.0,true,null,"x"],"b2":[]})");
  EXPECT_EQ(*tree.Find("a")->Find("k")->As<std::string>(), "{\"[,:");
  // The prefix ">" starts each line but the first, and an empty list stays on one line.
  EXPECT_EQ(json::EncodeIndented(tree, "    ", ">"),
            "{\n>    \"a\": {\n>        \"k\": \"{\\\"[,:\"\n>    },\n>    \"b\": [\n>        1.0,\n>        "
            "true,\n"
            ">        null,\n>        \"x\"\n>    ],\n>    \"b2\": []\n>}");
}

// Gives its text in pieces of one size, to put a boundary everywhere.
struct Slow : Reader {
  std::string text;
  size_t step, at = 0;
  Slow(std::string t, size_t s) : text(std::move(t)), step(s) {}
  Result<size_t> Read(std::span<char> buffer) override {
    // Becomes 0 once the text is used up, which tells the caller that the source has ended. Since
    // at never passes text.size(), the subtraction cannot wrap.
    const size_t size = std::min({step, buffer.size(), text.size() - at});
    text.copy(buffer.data(), size, at);
    at += size;
    return size;
  }
};

TEST(Json, SequencesOfDocuments) {
  // Step 1 cuts between all bytes, also within escapes, "null" and "12"; larger steps let one read
  // span several documents.
  for (size_t step = 1; step < 20; ++step) {
    Slow source("{\"a\":\"}\\\"\"}\n[1,[2]] \"x\\\\\"null 12{} ", step);
    json::Sequence documents(source);
    std::string seen;
    while (true) {
      const auto text = documents.NextText();
      ASSERT_TRUE(text);
      // Empty text means that the source ended between documents; the space at the end makes no
      // further one.
      if (text->empty()) break;
      seen += std::string(*text) + "|";
    }
    EXPECT_EQ(seen, R"({"a":"}\""}|[1,[2]]|"x\\"|null|12|{}|)");
  }
  // The first source ends inside its second document, which is an error and not a quiet end. The
  // second document of the other has 104 bytes, over its limit of 99.
  Slow cut("{}{\"a\":", 3), large("{}[\"" + std::string(100, 'x') + "\"]", 50);
  json::Sequence first(cut), second(large, 99);
  EXPECT_TRUE(*first.Next<json::Raw>() && *second.Next<json::Raw>());
  EXPECT_TRUE(first.Next<json::Raw>().error().Is(ErrUnexpectedEnd));
  EXPECT_EQ(second.Next<json::Raw>().error().Message(), "a JSON document has more than 99 bytes");
  EXPECT_EQ(*json::DecodeFirst<int>("1 {not looked at"), 1);
}

TEST(Json, StrictObjects) {
  const struct {
    // An empty message stands for success.
    const char *text, *message;
  } cases[] = {
      {R"({"a":"x","b":{"any":[1,1]}} )", ""},
      {R"({"a":"x"})", R"(Key "b" missing in a JSON object)"},
      {R"({"a":"x","\u0061":"y"})", R"(Duplicate key "a")"},
      {R"({"A":"x"})", R"(Unknown key "A")"},
      {R"({"a":"x","b":1}{})", "Unexpected data after JSON object"},
      {R"({"a":5})", "expected a string, found a number at byte 0"},
      {R"(["a"])", "JSON object expected, got 91"},
      {R"("a")", R"(JSON object expected, got "a")"},
      {R"(null)", "JSON object expected, got <nil>"},
      {R"({"a":"x",})", "expected a member name at byte 9"},
  };
  for (const auto& c : cases) {
    std::string a;
    json::Raw b;
    const Status status = json::DecodeStrict(c.text, {{"a", json::Into(a)}, {"b", json::Into(b)}});
    EXPECT_EQ(MessageOf(status), c.message) << c.text;
  }
}

}  // namespace
