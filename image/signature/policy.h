// The trust policy: which requirements an image must meet before the tool uses it. policy.json states them
// for each transport and scope, the most specific scope counts:
//
//   {"default": [{"type": "reject"}],
//    "transports": {"docker": {"registry.example/project": [{"type": "signedBy", "keyType": "GPGKeys",
//                                                             "keyPath": "/etc/pki/project.gpg"}]},
//                   "dir": {"": [{"type": "insecureAcceptAnything"}]}}}
//
// Reading is strict: a misspelt key must never weaken a policy. What is read never changes and may be shared.
// PolicyContext (policy_context.h) applies it.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "image/signature/common/errors.h"
#include "image/types/types.h"

namespace signature {

class PolicyRequirement {
 public:
  virtual ~PolicyRequirement() = default;
  // Success: this requirement allows the image. Otherwise why not.
  virtual Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const = 0;
};

// All of them must allow the image. An empty list allows none.
using PolicyRequirements = std::vector<std::shared_ptr<const PolicyRequirement>>;
using PolicyTransportScopes = std::map<std::string, PolicyRequirements>;  // "" is the transport's own default

struct Policy {
  PolicyRequirements Default;
  std::map<std::string, PolicyTransportScopes> Transports;
};

// The policy that the user or the system has set: the file that `sys` names, else
// ~/.config/vantor/policy.json when there is one, else /etc/vantor/policy.json.
Result<Policy> DefaultPolicy(const SystemContext& sys);
// A file that cannot be read is the system's error, one that is no policy an InvalidPolicyFormatError.
Result<Policy> NewPolicyFromFile(const std::string& path);
Result<Policy> NewPolicyFromBytes(std::string_view data);
// Allows every image. For users who ask for it in so many words.
Policy InsecureAcceptAnythingPolicy();

// Where DefaultPolicy looks; an empty home means that there is none.
std::string defaultPolicyPathWithHomeDir(const SystemContext& sys, const std::string& home);

}  // namespace signature
