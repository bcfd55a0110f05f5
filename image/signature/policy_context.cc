/*
 * Decides whether an image may be used by looking up the list of requirements that the policy
 * holds for it and asking them in order until one refuses. A call passes a state check, then
 * evaluate, which gets its list from requirementsForImageRef. The policy stays fixed for the life
 * of a context, so the state word is all that changes between calls. The requirements that need no
 * signature are answered here too, and the ones that check signatures share the two helpers at the
 * end, for reading keys and for summing up refusals.
 */
#include "image/signature/policy_context.h"

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/signature/policy_types.h"
#include "image/transports/transports.h"

namespace signature {

namespace {

// Refuses calls out of order, such as after Destroy. It is no lock.
class policyContext : public PolicyContext {
 public:
  explicit policyContext(Policy policy) : policy_(std::move(policy)) {}

  Status IsRunningImageAllowed(const Context& ctx, UnparsedImage& image) override {
    TRY(changeState("Ready", "InUse"));
    // Kept in a variable, not passed through TRY: a refusal must still set the state back to
    // Ready, or every later call, Destroy included, would fail.
    const Status answer = evaluate(ctx, image);
    TRY(changeState("InUse", "Ready"));
    return answer;
  }

  Status Destroy() override {
    // A second Destroy fails here, as it expects Ready and finds Destroyed.
    TRY(changeState("Ready", "Destroying"));
    return changeState("Destroying", "Destroyed");
  }

 private:
  Status changeState(std::string_view expected, std::string_view next) {
    if (state_ != expected) {
      return Errorf("Invalid PolicyContext state, expected {}, found {}", Quote(expected), Quote(state_));
    }
    // Keeps a view and copies nothing, so callers must pass string literals or other text that
    // outlives the context.
    state_ = next;
    return {};
  }

  Status evaluate(const Context& ctx, UnparsedImage& image) const {
    const ImageReferencePtr reference = image.Reference();
    LogDebug("IsRunningImageAllowed for image {}:{}", reference->Transport().Name(),
             reference->PolicyConfigurationIdentity());
    const PolicyRequirements& requirements = requirementsForImageRef(*reference);
    // Without this check an empty list would skip the loop and end in the success below.
    if (requirements.empty()) {
      return Refuse<PolicyRequirementError>("List of verification policy requirements must not be empty");
    }
    for (size_t i = 0; i < requirements.size(); ++i) {
      // The first refusal is the answer, and later requirements are not asked.
      if (const Status allowed = requirements[i]->isRunningImageAllowed(ctx, image); !allowed) {
        LogDebug("Requirement {}: denied, done", i);
        return allowed;
      }
      LogDebug(" Requirement {}: allowed", i);
    }
    LogDebug("Overall: allowed");
    return {};
  }

  // Those of the most specific scope that the policy has for the image.
  const PolicyRequirements& requirementsForImageRef(const ImageReference& reference) const {
    const std::string transport = reference.Transport().Name();
    if (const auto found = policy_.Transports.find(transport); found != policy_.Transports.end()) {
      const PolicyTransportScopes& scopes = found->second;
      const std::string identity = reference.PolicyConfigurationIdentity();
      if (const auto scope = scopes.find(identity); scope != scopes.end()) {
        LogDebug(" Using transport {} policy section {}", Quote(transport), Quote(identity));
        return scope->second;
      }
      // The first match wins, so the reference must list its namespaces from the most specific to
      // the widest. A scope with an empty list still counts as found and does not fall through to
      // a wider one.
      for (const std::string& name : reference.PolicyConfigurationNamespaces()) {
        if (const auto scope = scopes.find(name); scope != scopes.end()) {
          LogDebug(" Using transport {} specific policy section {}", Quote(transport), Quote(name));
          return scope->second;
        }
      }
      if (const auto scope = scopes.find(""); scope != scopes.end()) {
        LogDebug(" Using transport {} policy section \"\"", Quote(transport));
        return scope->second;
      }
    }
    LogDebug(" Using default policy section");
    // Reached for an unknown transport, and for a known one with no matching scope and no ""
    // entry. With the example in policy.h, a docker image outside registry.example/project ends
    // here and is rejected.
    return policy_.Default;
  }

  const Policy policy_;
  std::string_view state_ = "Ready";
};

}  // namespace

std::unique_ptr<PolicyContext> NewPolicyContext(Policy policy) {
  return std::make_unique<policyContext>(std::move(policy));
}

Status prInsecureAcceptAnything::isRunningImageAllowed(const Context&, UnparsedImage&) const { return {}; }

Status prReject::isRunningImageAllowed(const Context&, UnparsedImage& image) const {
  return Refuse<PolicyRequirementError>("Running image {} is rejected by policy.",
                                        transports::ImageName(*image.Reference()));
}

Status prSignedBaseLayer::isRunningImageAllowed(const Context&, UnparsedImage&) const {
  LogError("signedBaseLayer not implemented yet!");
  return Refuse<PolicyRequirementError>("signedBaseLayer not implemented yet!");
}

// No source set gives nullopt, while a present but empty list of paths gives an empty vector;
// callers tell the two apart. More than one source is an error, reported only after the files have
// been read.
Result<std::optional<std::vector<std::string>>> loadBytesFromConfigSources(const bytesSources& sources) {
  std::optional<std::vector<std::string>> loaded;
  int set = 0;
  if (!sources.path.empty()) {
    ++set;
    loaded.emplace().push_back(TRY(ReadFile(sources.path, limits::kConfiguration)));
  }
  if (sources.paths) {
    ++set;
    loaded.emplace();
    for (const std::string& path : *sources.paths) {
      loaded->push_back(TRY(ReadFile(path, limits::kConfiguration)));
    }
  }
  if (sources.datum) ++set, loaded = {*sources.datum};
  if (sources.data) ++set, loaded.emplace(sources.data->begin(), sources.data->end());
  if (set > 1) return Error(std::string(sources.inconsistency));
  return loaded;
}

Error noneAccepted(const std::vector<Error>& reasons, const Error& without) {
  if (reasons.empty()) return without;
  // A single reason is handed on unchanged and so keeps its own error type; from two on they are
  // joined into one PolicyRequirementError.
  if (reasons.size() == 1) return reasons[0];
  return As<PolicyRequirementError>(
      JoinErrors("None of the signatures were accepted, reasons: ", "; ", "", reasons));
}

}  // namespace signature
