// Leaves the wrapping of keys to somebody else's program or gRPC service. It gets a JSON request with the key
// to wrap or to unwrap, and what the user gave for this provider; never what is meant for others.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "base/error.h"
#include "base/json.h"
#include "mirkal/keywrap/keywrap.h"

namespace mirkal::keywrap {

struct ProviderCommand {
  std::string Path;
  std::vector<std::string> Args;
  static constexpr auto JsonFields() {
    return std::tuple(Field("path", &ProviderCommand::Path, OmitEmpty),
                      Field("args", &ProviderCommand::Args, OmitEmpty));
  }
};
struct KeyProviderAttrs {
  std::optional<ProviderCommand> Command;  // goes before the service
  std::string Grpc;                        // "host:port" or "unix:path"
  static constexpr auto JsonFields() {
    return std::tuple(Field("cmd", &KeyProviderAttrs::Command, OmitEmpty),
                      Field("grpc", &KeyProviderAttrs::Grpc, OmitEmpty));
  }
};

// The providers, by their names, of the file that MIRKAL_KEYPROVIDER_CONFIG names. None when it names no file
// or one that doesn't exist.
Result<std::map<std::string, KeyProviderAttrs>> GetKeyProviders();

std::unique_ptr<KeyWrapper> NewKeyProviderKeyWrapper(std::string provider, KeyProviderAttrs attrs);

}  // namespace mirkal::keywrap
