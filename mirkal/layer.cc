/*
 * Encrypts and decrypts layers and keeps their options in annotations: the private ones wrapped by
 * each key wrapper that has recipients, the public ones merely in base64. EncryptLayer returns a
 * stream and a function that makes the annotations later, since the options come from the cipher's
 * finalize. A layer that is encrypted already is not encrypted again; its private options are
 * unwrapped and wrapped for further recipients. DecryptLayer goes the other way, from annotations
 * to options to a plain stream. Both find wrappers through the registry, by annotation.
 */
#include "mirkal/layer.h"

#include "base/text.h"
#include "mirkal/cipher.h"
#include "mirkal/keywrap/keywrap.h"

namespace mirkal {

namespace {

using keywrap::KeyWrapper;

constexpr char kPublicOptions[] = "org.opencontainers.image.enc.pubopts";

// Returns a reference into the map or to a lasting empty text, so a missing annotation and an
// empty one look alike to callers.
const std::string& value(const Annotations& annotations, const std::string& key) {
  static const std::string none;
  const auto found = annotations.find(key);
  return found == annotations.end() ? none : found->second;
}

// An annotation holds the blobs of every time that keys were wrapped, the oldest first.
Result<Secret> unwrapAnnotation(const Context& ctx, const KeyWrapper& wrapper, const DecryptConfig& config,
                                const std::string& annotation) {
  std::string errors;
  for (const std::string& part : Split(annotation, ",")) {
    const auto blob = FromBase64(part);
    // A part that isn't base64 ends the search, whereas one that merely can't be unwrapped is
    // noted and the next is tried.
    if (!blob) return Errorf("could not base64 decode the annotation");
    auto options = wrapper.UnwrapKey(ctx, config, *blob);
    if (options) return options;
    // Without this a cancelled call would go on through the other parts and end as a missing key.
    TRY(ctx.Check());
    errors += fmt::format("- {}\n", options.error());
  }
  return Errorf("no suitable key found for decrypting layer key:\n{}", errors);
}

// The private options, from the first wrapper that can open them.
Result<Secret> unwrapOptions(const Context& ctx, const DecryptConfig& config,
                             const Annotations& annotations) {
  bool private_key_given = false;
  std::string errors;
  for (const auto& [key, wrapper] : keywrap::ByAnnotation()) {
    const std::string& annotation = value(annotations, key);
    // Wrappers that have nothing to open, or no parameters to open it with, are passed over and
    // leave no trace in the errors.
    if (annotation.empty() || wrapper->NoPossibleKeys(config.Parameters)) continue;
    if (!wrapper->GetPrivateKeys(config.Parameters).empty()) private_key_given = true;
    auto options = unwrapAnnotation(ctx, *wrapper, config, annotation);
    if (options) return options;
    TRY(ctx.Check());
    errors += fmt::format("{}\n", options.error());
  }
  // The flag only chooses the message: no private key for any wrapper that was asked, or keys that
  // didn't fit.
  if (!private_key_given) return Errorf("missing private key needed for decryption:\n{}", errors);
  return Errorf(
      "no suitable key unwrapper found or none of the private keys could be used for decryption:\n{}",
      errors);
}

Result<std::string> publicOptions(const Annotations& annotations) {
  const std::string& encoded = value(annotations, kPublicOptions);
  // Stands in for a missing annotation, so that decoding the options still has valid JSON to work
  // on.
  if (encoded.empty()) return std::string(R"({"cipher":"","hmac":null,"cipheroptions":null})");
  return FromBase64(encoded);
}

Result<Annotations> wrapOptions(const Context& ctx, const EncryptConfig& config, const Annotations& present,
                                const Secret& private_options, const std::string& public_options) {
  Annotations result;
  for (const auto& [key, wrapper] : keywrap::ByAnnotation()) {
    std::string annotation = value(present, key);
    const std::string blob = TRY(wrapper->WrapKeys(ctx, config, private_options));
    // New blobs go behind the old ones: "QUJD" present and "REVG" new give "QUJD,REVG". The comma
    // is not in the base64 alphabet, so the parts can be split again.
    if (!blob.empty()) annotation += (annotation.empty() ? "" : ",") + Base64(blob);
    // Kept even if this wrapper made nothing now, or earlier recipients would lose their access.
    if (!annotation.empty()) result[key] = std::move(annotation);
  }
  if (result.empty()) return Errorf("no wrapped keys produced by encryption");
  result[kPublicOptions] = Base64(public_options);
  return result;
}

bool alreadyEncrypted(const Annotations& annotations) {
  for (const auto& [key, wrapper] : keywrap::ByAnnotation()) {
    if (annotations.contains(key)) return true;
  }
  return false;
}

}  // namespace

Result<EncryptedLayer> EncryptLayer(const Context& ctx, const EncryptConfig* config,
                                    std::unique_ptr<Reader> source, const Layer& layer) {
  if (!config) return Errorf("EncryptConfig must not be nil");

  if (alreadyEncrypted(layer.Annotations)) {
    // Adding recipients takes a key that can open the layer, so the encryption configuration
    // carries one for decryption.
    const Secret private_options = TRY(unwrapOptions(ctx, config->DecryptConfig, layer.Annotations));
    const std::string public_options = TRY(publicOptions(layer.Annotations));
    // There is no new stream here, so it is null. The function holds copies of the options and
    // annotations but only the pointer to the configuration, which must live until it is called.
    return EncryptedLayer{nullptr, [=, present = layer.Annotations](const Context& later) {
                            return wrapOptions(later, *config, present, private_options, public_options);
                          }};
  }

  Encryption encryption = TRY(Encrypt(ctx, std::move(source)));
  // Here too `config` is captured as a pointer and must outlive the function, while `layer` is
  // copied.
  return EncryptedLayer{
      std::move(encryption.stream),
      [config, layer,
       finalize = std::move(encryption.finalize)](const Context& later) -> Result<Annotations> {
        LayerBlockCipherOptions options = TRY(finalize());
        // The digest joins the private options before they are encoded, so it is wrapped along
        // with them.
        options.Private.Digest = layer.Digest.String();
        return wrapOptions(later, *config, layer.Annotations, Secret(json::Encode(options.Private)),
                           json::Encode(options.Public));
      }};
}

Result<std::unique_ptr<Reader>> DecryptLayer(const Context& ctx, const DecryptConfig* config,
                                             std::unique_ptr<Reader> source, const Layer& layer,
                                             bool unwrap_only) {
  if (!config) return Errorf("DecryptConfig must not be nil");
  const Secret private_options = TRY(unwrapOptions(ctx, *config, layer.Annotations));
  // Getting this far shows that a key fits. The caller gets a null reader as success, and the
  // source is not read.
  if (unwrap_only) return std::unique_ptr<Reader>();

  const std::string public_options = TRY(publicOptions(layer.Annotations));
  LayerBlockCipherOptions options;
  // The two halves come from different annotations and are decoded into separate members, so
  // neither can overwrite the other.
  TRY(json::DecodeInto(private_options.Reveal(), options.Private), "could not JSON unmarshal privOptsData");
  TRY(json::DecodeInto(public_options, options.Public), "could not JSON unmarshal pubOptsData");
  return Decrypt(ctx, std::move(source), options);
}

}  // namespace mirkal
