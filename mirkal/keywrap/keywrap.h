// A key wrapper makes the key of a layer readable for the recipients of one kind, and for nobody else. There
// is one for each format; `main` registers them before any thread starts, and from then on they are only
// read. Wrappers hold no state of a layer: any number of threads may use one at once.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/secret.h"
#include "mirkal/config/config.h"

namespace mirkal::keywrap {

class KeyWrapper {
 public:
  virtual ~KeyWrapper() = default;

  // The annotation that holds what this wrapper makes.
  virtual std::string GetAnnotationID() const = 0;

  // One blob for all recipients of this kind; empty when the configuration names none.
  virtual Result<std::string> WrapKeys(const Context& ctx, const EncryptConfig& config,
                                       const Secret& options) const = 0;
  virtual Result<Secret> UnwrapKey(const Context& ctx, const DecryptConfig& config,
                                   std::string_view blob) const = 0;

  // Whether it makes no sense to ask this wrapper with these parameters.
  virtual bool NoPossibleKeys(const Parameters& parameters) const = 0;
  // The private keys among the parameters that are meant for this wrapper.
  virtual std::vector<Secret> GetPrivateKeys(const Parameters& parameters) const = 0;

  // For people who look at an annotation: the OpenPGP key IDs in it, and a list of recipients.
  virtual Result<std::vector<uint64_t>> GetKeyIdsFromPacket(std::string_view annotation) const;
  virtual Result<std::vector<std::string>> GetRecipients(std::string_view annotation) const = 0;
};

// A wrapper of the same name, or of the same annotation, is replaced.
void RegisterKeyWrapper(const std::string& name, std::unique_ptr<KeyWrapper> wrapper);
const KeyWrapper* GetKeyWrapper(const std::string& name);  // null when there is none
// The wrappers by their annotations.
const std::map<std::string, const KeyWrapper*>& ByAnnotation();

// The values under a key, none when it is missing.
const std::vector<Secret>& Values(const Parameters& parameters, const std::string& key);

}  // namespace mirkal::keywrap
