/*
 * Hands the wrapping and unwrapping of keys to an outside provider, as one JSON request and one
 * JSON reply. WrapKeys and UnwrapKey build the request from the caller's key data and this
 * provider's own parameters, and ask encodes it and sends it to a program through standard input
 * or to a gRPC service. Both ways end in the same decoded reply, from which the caller takes the
 * half that it asked for. The wrapper keeps nothing between calls but its name and how to reach
 * the provider. GetKeyProviders reads those names and attributes from a config file beforehand.
 */
#include "mirkal/keywrap/keyprovider.h"

#include <cstdlib>

#include "base/environment.h"
#include "base/file.h"
#include "base/http/http.h"
#include "base/process.h"
#include "base/text.h"
#include "base/url.h"

namespace mirkal::keywrap {

namespace {

constexpr int64_t kFileLimit = 1 << 20;
// 4 MiB, given as the bound both for what a program prints and for the body of a gRPC answer.
constexpr int64_t kReplyLimit = 4 << 20;

// ---- The protocol ----

using Lists = std::map<std::string, std::vector<json::Bytes>>;

struct DecryptConfigForm {
  Lists Parameters;
  static constexpr auto JsonFields() {
    return std::tuple(Field("Parameters", &DecryptConfigForm::Parameters));
  }
};
struct EncryptConfigForm {
  Lists Parameters;
  DecryptConfigForm DecryptConfig;
  static constexpr auto JsonFields() {
    return std::tuple(Field("Parameters", &EncryptConfigForm::Parameters),
                      Field("DecryptConfig", &EncryptConfigForm::DecryptConfig));
  }
};
// The members are optional because every request has this part: in an unwrap request both stay
// empty, just as those of KeyUnwrapParams do when wrapping.
struct KeyWrapParams {
  std::optional<EncryptConfigForm> Ec;
  std::optional<json::Bytes> OptsData;
  static constexpr auto JsonFields() {
    return std::tuple(Field("ec", &KeyWrapParams::Ec), Field("optsdata", &KeyWrapParams::OptsData));
  }
};
struct KeyUnwrapParams {
  std::optional<DecryptConfigForm> Dc;
  std::optional<json::Bytes> Annotation;
  static constexpr auto JsonFields() {
    return std::tuple(Field("dc", &KeyUnwrapParams::Dc), Field("annotation", &KeyUnwrapParams::Annotation));
  }
};
struct KeyProviderKeyWrapProtocolInput {
  std::string Operation;  // "keywrap" or "keyunwrap"
  // The type needs its namespace here because the member has the same name, which would otherwise
  // change its meaning inside the struct.
  keywrap::KeyWrapParams KeyWrapParams;
  keywrap::KeyUnwrapParams KeyUnwrapParams;
  static constexpr auto JsonFields() {
    using T = KeyProviderKeyWrapProtocolInput;
    return std::tuple(Field("op", &T::Operation), Field("keywrapparams", &T::KeyWrapParams),
                      Field("keyunwrapparams", &T::KeyUnwrapParams));
  }
};

struct KeyWrapResults {
  json::Bytes Annotation;
  static constexpr auto JsonFields() { return std::tuple(Field("annotation", &KeyWrapResults::Annotation)); }
};
struct KeyUnwrapResults {
  json::Bytes OptsData;
  static constexpr auto JsonFields() { return std::tuple(Field("optsdata", &KeyUnwrapResults::OptsData)); }
};
// Both halves exist in each decoded reply. WrapKeys reads only the first and UnwrapKey only the
// second.
struct KeyProviderKeyWrapProtocolOutput {
  keywrap::KeyWrapResults KeyWrapResults;
  keywrap::KeyUnwrapResults KeyUnwrapResults;
  static constexpr auto JsonFields() {
    using T = KeyProviderKeyWrapProtocolOutput;
    return std::tuple(Field("keywrapresults", &T::KeyWrapResults),
                      Field("keyunwrapresults", &T::KeyUnwrapResults));
  }
};

// ---- By program ----

Result<KeyProviderKeyWrapProtocolOutput> getProviderCommandOutput(const Context& ctx,
                                                                  const ProviderCommand& program,
                                                                  const std::string& request) {
  // The path is also the first argument, since a program expects its own name there; the
  // configured arguments come after it.
  ProcessCommand command{.program = program.Path, .arguments = {program.Path}};
  command.arguments.insert(command.arguments.end(), program.Args.begin(), program.Args.end());
  const auto output = RunProcess(ctx, command, request, kReplyLimit);
  // Folds two failures into one: the program could not be run at all, or it ran and ended badly.
  // Only the second has a stderr to quote, so the message leaves it empty for the first.
  const Status status = output ? output->status : Status(output.error());
  if (!status) {
    return Errorf("Error while running command: {}. stderr: {}: {}", command.String(),
                  output ? output->err : "", Wrap(status.error()));
  }
  return TRY(json::Decode<KeyProviderKeyWrapProtocolOutput>(output->out),
             "Error while unmarshalling binary executable command output");
}

// ---- By gRPC: one HTTP/2 request in the clear, with one message that has one field of bytes ----

std::string varint(size_t value) {
  std::string text;
  // Seven bits go into each byte, lowest first, and the top bit says that more follow. 300 gives
  // AC and then 300 >> 7 = 2, so the bytes are AC 02. A value below 128 skips the loop and takes
  // one byte.
  for (; value >= 128; value >>= 7) text += static_cast<char>(value | 128);
  return text + static_cast<char>(value);
}
std::string frame(const std::string& field) {  // not compressed
  // The byte 0x0a is the key of the field: number 1 shifted left by three, plus 2 for data that
  // has its size in front.
  const std::string message = "\x0a" + varint(field.size()) + field;
  std::string head(5, '\0');
  // Writes the size of the message with the highest byte first, after the zero byte for the flag.
  // A field of 300 bytes makes a message of 1 + 2 + 300 = 303 bytes, so the head is 00 00 00 01
  // 2F.
  for (size_t i = 0; i < 4; ++i) head[4 - i] = static_cast<char>(message.size() >> 8 * i);
  return head + message;
}

// The bytes of field 1; empty when it isn't there.
Result<std::string> unframe(std::string_view body) {
  const Error broken("malformed message");
  // The head takes five bytes, and a flag other than zero means a compressed message, which isn't
  // read here.
  if (body.size() < 5 || body[0] != 0) return broken;
  std::string_view message = body.substr(5);
  // Reads one varint and takes its bytes off the front of the message, so each call goes on where
  // the last one stopped. Nine bytes are the limit, which keeps the shift at 56 or below.
  const auto number = [&]() -> size_t {
    size_t value = 0;
    for (int shift = 0; !message.empty() && shift < 63; shift += 7) {
      const auto byte = static_cast<uint8_t>(message[0]);
      message.remove_prefix(1);
      value |= size_t{byte & 127u} << shift;
      if (byte < 128) return value;
    }
    // Stands for a number that is cut short or too long. It needs no check of its own: as a key
    // its low three bits are 7 and not 2, and as a size it is larger than what is left.
    return SIZE_MAX;
  };
  std::string field;
  while (!message.empty()) {
    // The order matters: the key is read first and the size after it, from the same shrinking
    // view.
    const size_t key = number(), size = number();  // every field of the message is a text with its size
    if ((key & 7) != 2 || size > message.size()) return broken;
    // Key 0x0a gives type 2 and number 1. Fields with other numbers are skipped by their size, and
    // if field 1 comes more than once, the last one counts.
    if (key >> 3 == 1) field = message.substr(0, size);
    message.remove_prefix(size);
  }
  return field;
}

struct Target {
  std::string host, unix_socket;
};
Target parseTarget(std::string_view address) {
  for (const std::string_view prefix : {"passthrough:///", "dns:///", "dns:"}) {
    if (address.starts_with(prefix)) return {std::string(address.substr(prefix.size())), ""};
  }
  if (address.starts_with("unix://")) return {"localhost", std::string(address.substr(7))};
  if (address.starts_with("unix:")) return {"localhost", std::string(address.substr(5))};
  return {std::string(address), ""};
}

Result<std::string> call(const Context& ctx, const std::string& address, const std::string& method,
                         const std::string& request) {
  const Target target = parseTarget(address);
  http::Client client({.version = http::Version::k2PriorKnowledge,
                       .unix_socket = target.unix_socket,
                       .proxy = nullptr,
                       .follow_redirects = false});
  const Url url = TRY(Url::Parse("http://" + target.host + "/keyprovider.KeyProviderService/" + method),
                      "error while dialing rpc server");
  // A gRPC service expects this content type and the TE header, which says that the client takes
  // trailers; the result of the call comes in them.
  const auto answer = client.Send(ctx, {.method = "POST",
                                        .url = url,
                                        .headers = {{"Content-Type", "application/grpc"}, {"TE", "trailers"}},
                                        .text = frame(request)});
  if (!answer) {
    // A failed connection gets the text for dialing, so that it can be told from a call that broke
    // off later.
    const bool unreachable = http::FailureOf(answer.error()) == http::Failure::kConnect;
    return Errorf("{}: {}", unreachable ? "error while dialing rpc server" : "Error from grpc method",
                  Wrap(answer.error()));
  }
  // The body is read before the trailers are looked at, since they arrive after the last of the
  // data.
  const std::string body = TRY(ReadAtMost(*answer->body, kReplyLimit), "Error from grpc method");
  // Where there is no message, what would follow it stands in front.
  const auto trailer = [&](const char* name) {
    const http::Headers& trailers = answer->body->Trailers();
    return trailers.Has(name) ? trailers.Get(name) : answer->headers.Get(name);
  };
  // A gRPC call can fail with HTTP status 200, so both have to be right. Any grpc-status other
  // than the text "0" is an error, even with a readable body.
  if (const std::string status = trailer("grpc-status"); answer->status != 200 || status != "0") {
    const std::string message = trailer("grpc-message");
    // gRPC sends this message percent-encoded. If it can't be decoded, it is shown as it came.
    return Errorf("Error from grpc method: rpc error: {}, status {}: {}", answer->status_text, status,
                  UrlUnescape(message).value_or(message));
  }
  return TRY(unframe(body), "Error from grpc method");
}

Result<KeyProviderKeyWrapProtocolOutput> getProviderGRPCOutput(const Context& ctx, const std::string& address,
                                                               const std::string& operation,
                                                               const std::string& request) {
  // The operation selects the method, though the request also holds it. Anything but "keywrap"
  // goes to UnWrapKey.
  const std::string reply =
      TRY(call(ctx, address, operation == "keywrap" ? "WrapKey" : "UnWrapKey", request));
  return TRY(json::Decode<KeyProviderKeyWrapProtocolOutput>(reply),
             "Error while unmarshalling grpc method output");
}

// ---- The wrapper ----

class keyProviderKeyWrapper : public KeyWrapper {
 public:
  keyProviderKeyWrapper(std::string provider, KeyProviderAttrs attrs)
      : provider_(std::move(provider)), attrs_(std::move(attrs)) {}

  std::string GetAnnotationID() const override {
    return "org.opencontainers.image.enc.keys.provider." + provider_;
  }

  Result<std::string> WrapKeys(const Context& ctx, const EncryptConfig& config,
                               const Secret& options) const override {
    // Nothing was asked of this provider, so the result is an empty text and no error, and no
    // program or service is called.
    if (!config.Parameters.contains(provider_)) return std::string();
    const EncryptConfigForm own{ownParameters(config.Parameters),
                                {ownParameters(config.DecryptConfig.Parameters)}};
    const auto output = TRY(ask(ctx, {"keywrap", {own, json::Bytes(options.Reveal())}, {}}));
    // An empty annotation has to fail here, because an empty result already means that this
    // provider wasn't asked to wrap.
    if (output.KeyWrapResults.Annotation.empty()) {
      return Errorf("key provider {} returned no wrapped key", Quote(provider_));
    }
    return std::string(output.KeyWrapResults.Annotation);
  }

  Result<Secret> UnwrapKey(const Context& ctx, const DecryptConfig& config,
                           std::string_view blob) const override {
    // Unlike when wrapping, a missing entry doesn't stop the call: the provider is asked with
    // empty parameters, as it may need none.
    const DecryptConfigForm own{ownParameters(config.Parameters)};
    const auto output = TRY(ask(ctx, {"keyunwrap", {}, {own, json::Bytes(std::string(blob))}}));
    return Secret(output.KeyUnwrapResults.OptsData);
  }

  // The parameters can't tell whether the provider has a key, so this doesn't rule it out; only
  // UnwrapKey finds out.
  bool NoPossibleKeys(const Parameters&) const override { return false; }
  std::vector<Secret> GetPrivateKeys(const Parameters&) const override { return {}; }
  Result<std::vector<std::string>> GetRecipients(std::string_view) const override {
    return std::vector<std::string>();
  }

 private:
  // The other entries are keys and passwords of the other wrappers.
  Lists ownParameters(const Parameters& parameters) const {
    // Stays empty, without even the provider's name, if there is no entry or the entry has no
    // values. The values leave their Secret here, as the request has to carry them.
    Lists own;
    if (!parameters.contains(provider_)) return own;
    for (const Secret& value : parameters.at(provider_)) own[provider_].emplace_back(value.Reveal());
    return own;
  }

  Result<KeyProviderKeyWrapProtocolOutput> ask(const Context& ctx,
                                               const KeyProviderKeyWrapProtocolInput& input) const {
    const std::string request = json::Encode(input);
    const bool wrapping = input.Operation == "keywrap";
    if (attrs_.Command) {
      auto output = getProviderCommandOutput(ctx, *attrs_.Command, request);
      // A failed unwrap keeps its error as it is, while a failed wrap gets a text in front. In
      // both cases the service isn't tried after the program.
      if (output || !wrapping) return output;
      return Errorf("error while retrieving keyprovider protocol command output: {}", Wrap(output.error()));
    }
    if (!attrs_.Grpc.empty()) {
      auto output = getProviderGRPCOutput(ctx, attrs_.Grpc, input.Operation, request);
      if (output || !wrapping) return output;
      return Errorf("error while retrieving keyprovider protocol grpc output: {}", Wrap(output.error()));
    }
    // Reached when the config gives neither way; this shows up only at the first request, not when
    // the wrapper is made.
    return Errorf("Unsupported keyprovider invocation. Supported invocation methods are grpc and cmd");
  }

  // Serves both as the end of the annotation's name and as the key of this provider's entry in the
  // parameters.
  std::string provider_;
  KeyProviderAttrs attrs_;
};

struct MirkalConfig {
  std::map<std::string, KeyProviderAttrs> KeyProviders;
  static constexpr auto JsonFields() {
    return std::tuple(Field("key-providers", &MirkalConfig::KeyProviders, OmitEmpty));
  }
};

}  // namespace

Result<std::map<std::string, KeyProviderAttrs>> GetKeyProviders() {
  const std::string path = Getenv("MIRKAL_KEYPROVIDER_CONFIG");
  if (path.empty()) return std::map<std::string, KeyProviderAttrs>();
  const auto text = ReadFile(path, kFileLimit);
  if (!text && IsNotExist(text.error())) return std::map<std::string, KeyProviderAttrs>();
  // A file that exists but can't be read takes the same path as one with bad JSON, so both get the
  // message below.
  const auto config = text ? json::Decode<MirkalConfig>(*text) : Result<MirkalConfig>(text.error());
  if (!config) return Errorf("Error while parsing keyprovider config file: {}", Wrap(config.error()));
  return config->KeyProviders;
}

std::unique_ptr<KeyWrapper> NewKeyProviderKeyWrapper(std::string provider, KeyProviderAttrs attrs) {
  return std::make_unique<keyProviderKeyWrapper>(std::move(provider), std::move(attrs));
}

}  // namespace mirkal::keywrap
