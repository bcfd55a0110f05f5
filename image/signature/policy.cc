/*
 * Finds policy.json and turns it into a Policy made of checked requirement objects. readPolicy
 * descends from the transports through their scopes to lists of requirements, and from those to
 * the rules about identities. Requirements and rules are read twice: first for their "type", then
 * strictly by the reader which that type selects. The readers write through references into
 * objects that their callers own, and the first failure abandons the whole policy.
 * NewPolicyFromBytes gives such failures one common kind, while a file that cannot be read keeps
 * its own error.
 */
#include "image/signature/policy.h"

#include <set>

#include "base/file.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/regexp.h"
#include "base/text.h"
#include "image/signature/policy_types.h"
#include "image/transports/transports.h"
#include "storage/unshare/unshare.h"

namespace signature {

namespace {

constexpr std::string_view kSystemPolicyPath = "/etc/vantor/policy.json";
constexpr std::string_view kUserPolicyPath = ".config/vantor/policy.json";

template <class... Args>
Error refuse(fmt::format_string<Args...> format, Args&&... args) {
  return Refuse<InvalidPolicyFormatError>(format, std::forward<Args>(args)...);
}

// "type" has chosen the reader already.
const json::Target kType = [](std::string_view) { return Status(); };

// Used with Decode and not DecodeStrict, so the other members of the object do not matter yet; the
// reader chosen afterwards judges them.
struct TypeOnly {
  std::string type;
  static constexpr auto JsonFields() { return std::tuple(Field("type", &TypeOnly::type)); }
};

// ---- Identities ----

bool validIdentityRemappingPrefix(std::string_view text) {
  // The pattern strings are made once and never freed, so they outlast any use of the static
  // expressions built from them.
  static const std::string& domain = *new std::string("^" + reference::DomainPattern() + "$");
  static const std::string& domain_and_path = *new std::string("^" + reference::DomainPattern() + "/");
  static const std::string& name = *new std::string("^" + reference::NamePattern() + "$");
  static const regexp::Regexp kDomain(domain), kDomainAndPath(domain_and_path), kName(name);
  // Either a bare domain, such as example.com, or a name that starts with a domain and goes on,
  // such as example.com/ns. The anchors cover the whole text, so example.com/ns:v1 fails for its
  // tag.
  return kDomain.MatchString(text) || (kName.MatchString(text) && kDomainAndPath.MatchString(text));
}

Result<PolicyReferenceMatchPtr> readExactReference(std::string_view value) {
  std::string text;
  TRY(json::DecodeStrict(value, {{"type", kType}, {"dockerReference", json::Into(text)}}));
  const auto name = reference::ParseNormalizedNamed(text);
  if (!name) return refuse("Invalid format of dockerReference {}: {}", Quote(text), name.error());
  // An exact reference has to say which image it means; a bare repository belongs in
  // exactRepository.
  if (reference::IsNameOnly(*name)) {
    return refuse("dockerReference {} contains neither a tag nor digest", Quote(text));
  }
  // The rule gets the text as it stands in the policy; the parsed name served only as a test.
  return std::make_shared<prmExactReference>(text);
}

Result<PolicyReferenceMatchPtr> readExactRepository(std::string_view value) {
  std::string text;
  TRY(json::DecodeStrict(value, {{"type", kType}, {"dockerRepository", json::Into(text)}}));
  const auto name = reference::ParseNormalizedNamed(text);
  if (!name) return refuse("Invalid format of dockerRepository {}: {}", Quote(text), name.error());
  return std::make_shared<prmExactRepository>(text);
}

Result<PolicyReferenceMatchPtr> readRemapIdentity(std::string_view value) {
  std::string prefix, signed_prefix;
  TRY(json::DecodeStrict(
      value, {{"type", kType}, {"prefix", json::Into(prefix)}, {"signedPrefix", json::Into(signed_prefix)}}));
  // Both prefixes must pass, and the message quotes the first that does not.
  for (const std::string& text : {prefix, signed_prefix}) {
    if (!validIdentityRemappingPrefix(text)) return refuse("prefix {} is not valid", Quote(text));
  }
  return std::make_shared<prmRemapIdentity>(prefix, signed_prefix);
}

template <class Match>
Result<PolicyReferenceMatchPtr> readPlainMatch(std::string_view value) {
  // These rules have no settings, so nothing but "type" is listed and an additional member is an
  // error.
  TRY(json::DecodeStrict(value, {{"type", kType}}));
  return std::make_shared<Match>();
}

Result<PolicyReferenceMatchPtr> newPolicyReferenceMatchFromJSON(std::string_view value) {
  const std::string type = TRY(json::Decode<TypeOnly>(value)).type;
  if (type == "matchExact") return readPlainMatch<prmMatchExact>(value);
  if (type == "matchRepoDigestOrExact") return readPlainMatch<prmMatchRepoDigestOrExact>(value);
  if (type == "matchRepository") return readPlainMatch<prmMatchRepository>(value);
  if (type == "exactReference") return readExactReference(value);
  if (type == "exactRepository") return readExactRepository(value);
  if (type == "remapIdentity") return readRemapIdentity(value);
  // A type that is not known fails the policy. Skipping it would drop a condition that its author
  // relies on.
  return refuse("Unknown policy reference match type {}", Quote(type));
}

// An absent rule is the usual one.
Result<PolicyReferenceMatchPtr> signedIdentity(const json::Raw& value) {
  // Applies when the member was not written at all; what was written has to name a type of its
  // own.
  if (value.Empty()) return std::make_shared<prmMatchRepoDigestOrExact>();
  return newPolicyReferenceMatchFromJSON(value.text);
}

// ---- Requirements ----

using PolicyRequirementPtr = std::shared_ptr<const PolicyRequirement>;

// Reads an object in which all of the members may be missing; the result names those that are there.
Result<std::set<std::string>> readOptional(std::string_view value,
                                           const std::map<std::string, json::Target>& members) {
  std::set<std::string> present;
  TRY(json::DecodeStrict(value, [&](const std::string& name) -> json::Target {
    // Recorded by name because the decoded value cannot tell everything: a member that is null and
    // one that is missing can both leave an optional unset.
    present.insert(name);
    const auto member = members.find(name);
    // The null target marks a name that the object may not have, so a misspelt member is reported
    // and not ignored.
    return member == members.end() ? nullptr : member->second;
  }));
  return present;
}

template <class Requirement>
Result<PolicyRequirementPtr> readPlainRequirement(std::string_view value) {
  TRY(json::DecodeStrict(value, {{"type", kType}}));
  return std::make_shared<Requirement>();
}

Result<PolicyRequirementPtr> readSignedBaseLayer(std::string_view value) {
  auto requirement = std::make_shared<prSignedBaseLayer>();
  json::Raw identity;
  TRY(json::DecodeStrict(value, {{"type", kType}, {"baseLayerIdentity", json::Into(identity)}}));
  // Unlike signedIdentity elsewhere, this member has no usual rule to fall back on.
  requirement->BaseLayerIdentity = TRY(newPolicyReferenceMatchFromJSON(identity.text));
  return requirement;
}

bool validKeyType(std::string_view type) {
  return type == "GPGKeys" || type == "signedByGPGKeys" || type == "X509Certificates" ||
         type == "signedByX509CAs";
}

Result<PolicyRequirementPtr> readSignedBy(std::string_view value) {
  auto requirement = std::make_shared<prSignedBy>();
  json::Raw identity;
  const auto read_key_type = [&](std::string_view text) -> Status {
    // Checked as it is read, so that an unknown value is quoted in the message. This runs only if
    // the member is present, which is why the type is tested again further down.
    requirement->KeyType = TRY(json::Decode<std::string>(text));
    if (validKeyType(requirement->KeyType)) return {};
    return refuse("Unrecognized keyType value {}", Quote(requirement->KeyType));
  };
  const auto present = TRY(readOptional(value, {{"type", kType},
                                                {"keyType", read_key_type},
                                                {"keyPath", json::Into(requirement->KeyPath)},
                                                {"keyPaths", json::Into(requirement->KeyPaths)},
                                                {"keyData", json::Into(requirement->KeyData)},
                                                {"signedIdentity", json::Into(identity)}}));
  requirement->SignedIdentity = TRY(signedIdentity(identity));
  // Counts the names that were written, whatever their values. So keyPath next to a null keyPaths
  // makes 2 and is refused, although only one of them says something.
  const size_t sources = present.count("keyPath") + present.count("keyPaths") + present.count("keyData");
  if (sources != 1) {
    return refuse("Exactly one of keyPath, keyPaths and keyData must be specified, {} present",
                  sources == 0 ? "none of them" : "more than one");
  }
  // Catches a missing keyType, which is still the empty string at this point.
  if (!validKeyType(requirement->KeyType)) return refuse("invalid keyType {}", Quote(requirement->KeyType));
  // The one that is there may still say nothing: an empty path, a null.
  if (requirement->KeyPath.empty() && !requirement->KeyPaths && !requirement->KeyData) {
    return refuse("exactly one of keyPath, keyPaths and keyData must be specified");
  }
  return requirement;
}

Status readFulcio(std::string_view value, std::optional<prSigstoreSignedFulcio>& destination) {
  // Filled and checked apart from the destination, which is set only at the end; a refused object
  // leaves it without a value.
  prSigstoreSignedFulcio fulcio;
  TRY(readOptional(value, {{"caPath", json::Into(fulcio.CAPath)},
                           {"caData", json::Into(fulcio.CAData)},
                           {"oidcIssuer", json::Into(fulcio.OIDCIssuer)},
                           {"subjectEmail", json::Into(fulcio.SubjectEmail)}}));
  // An empty caPath counts as absent in both tests, so together they demand exactly one source for
  // the certificates.
  if (!fulcio.CAPath.empty() && fulcio.CAData) {
    return refuse("caPath and caData cannot be used simultaneously");
  }
  if (fulcio.CAPath.empty() && !fulcio.CAData) {
    return refuse("At least one of caPath and caData must be specified");
  }
  if (fulcio.OIDCIssuer.empty()) return refuse("oidcIssuer not specified");
  if (fulcio.SubjectEmail.empty()) return refuse("subjectEmail not specified");
  destination = std::move(fulcio);
  return {};
}

// Whether the sources of keys that are named fit together.
Status checkSources(const prSigstoreSigned& r, const std::set<std::string>& present) {
  // True for a list that was written but holds nothing, be it null or []. A list that is absent is
  // no error here; the counts below deal with it.
  const auto empty = [&](const char* name, const auto& list) {
    return present.contains(name) && (!list || list->empty());
  };
  if (empty("keyPaths", r.KeyPaths)) return refuse("\"keyPaths\" contains no entries");
  if (empty("keyDatas", r.KeyDatas)) return refuse("\"keyDatas\" contains no entries");
  if (empty("rekorPublicKeyPaths", r.RekorPublicKeyPaths)) {
    return refuse("\"rekorPublickeyPaths\" contains no entries");
  }
  if (empty("rekorPublicKeyDatas", r.RekorPublicKeyDatas)) {
    return refuse("\"rekorPublickeyDatas\" contains no entries");
  }
  // Each term is 0 or 1. A keyPath together with fulcio adds up to 2 and is refused; an empty
  // keyPath alone adds up to 0 and is refused as well.
  const int keys = !r.KeyPath.empty() + r.KeyPaths.has_value() + r.KeyData.has_value() +
                   r.KeyDatas.has_value() + r.Fulcio.has_value();
  if (keys != 1) {
    return refuse("exactly one of keyPath, keyPaths, keyData, keyDatas and fulcio must be specified");
  }
  const int rekor_keys = !r.RekorPublicKeyPath.empty() + r.RekorPublicKeyPaths.has_value() +
                         r.RekorPublicKeyData.has_value() + r.RekorPublicKeyDatas.has_value();
  // None is fine with a plain key; with fulcio the next test asks for one.
  if (rekor_keys > 1) {
    return refuse(
        "at most one of rekorPublickeyPath, rekorPublicKeyPaths, rekorPublickeyData and rekorPublicKeyDatas "
        "can be used simultaneously");
  }
  // A certificate of the authority is valid for minutes; only the log can say that it was used in time.
  if (r.Fulcio && rekor_keys == 0) {
    return refuse(
        "At least one of rekorPublickeyPath, rekorPublicKeyPaths, rekorPublickeyData and rekorPublicKeyDatas "
        "must be specified if fulcio is used");
  }
  return {};
}

Result<PolicyRequirementPtr> readSigstoreSigned(std::string_view value) {
  auto requirement = std::make_shared<prSigstoreSigned>();
  // The targets below write straight into the shared object. It is returned only after all tests
  // and is const from then on.
  prSigstoreSigned& r = *requirement;
  json::Raw identity;
  const auto present =
      TRY(readOptional(value, {{"type", kType},
                               {"keyPath", json::Into(r.KeyPath)},
                               {"keyPaths", json::Into(r.KeyPaths)},
                               {"keyData", json::Into(r.KeyData)},
                               {"keyDatas", json::Into(r.KeyDatas)},
                               {"fulcio", [&](std::string_view text) { return readFulcio(text, r.Fulcio); }},
                               {"rekorPublicKeyPath", json::Into(r.RekorPublicKeyPath)},
                               {"rekorPublicKeyPaths", json::Into(r.RekorPublicKeyPaths)},
                               {"rekorPublicKeyData", json::Into(r.RekorPublicKeyData)},
                               {"rekorPublicKeyDatas", json::Into(r.RekorPublicKeyDatas)},
                               {"signedIdentity", json::Into(identity)}}));
  r.SignedIdentity = TRY(signedIdentity(identity));
  // Needs the names as well as the values, since a list written as null leaves no trace in the
  // requirement.
  TRY(checkSources(r, present));
  return requirement;
}

Result<PolicyRequirementPtr> newPolicyRequirementFromJSON(std::string_view value) {
  const std::string type = TRY(json::Decode<TypeOnly>(value)).type;
  if (type == "insecureAcceptAnything") return readPlainRequirement<prInsecureAcceptAnything>(value);
  if (type == "reject") return readPlainRequirement<prReject>(value);
  if (type == "signedBy") return readSignedBy(value);
  if (type == "signedBaseLayer") return readSignedBaseLayer(value);
  if (type == "sigstoreSigned") return readSigstoreSigned(value);
  // As with the rules, an unknown type is an error: leaving a requirement out could let images
  // through that it would have stopped.
  return refuse("Unknown policy requirement type {}", Quote(type));
}

// The target holds a reference to the list, so the list must live until decoding is over.
// Requirements are added in the order of the document.
json::Target intoRequirements(PolicyRequirements& requirements) {
  return [&requirements](std::string_view value) -> Status {
    const auto elements = TRY(json::Decode<std::vector<json::Raw>>(value));
    // An empty list would ask nothing of an image. Whoever wants that has to write
    // insecureAcceptAnything.
    if (elements.empty()) return refuse("List of verification policy requirements must not be empty");
    for (const json::Raw& element : elements) {
      // A later element that fails leaves the earlier ones in the list, which does no harm as
      // readPolicy then returns no policy.
      requirements.push_back(TRY(newPolicyRequirementFromJSON(element.text)));
    }
    return {};
  };
}

// ---- The document ----

json::Target intoScopes(const ImageTransport* transport, PolicyTransportScopes& scopes) {
  return [transport, &scopes](std::string_view value) {
    return json::DecodeStrict(value, [&](const std::string& scope) -> json::Target {
      // The empty scope is not put to the transport. Without a transport there is nobody to ask,
      // and all names are taken; otherwise one that the transport refuses gets the null target,
      // like an unknown member.
      if (!scope.empty() && transport && !transport->ValidatePolicyConfigurationScope(scope)) return nullptr;
      return intoRequirements(scopes[scope]);
    });
  };
}

Result<Policy> readPolicy(std::string_view data) {
  TRY(json::Check(data));
  Policy policy;
  // The scopes of a transport that isn't in this build are taken as they are.
  const auto read_transports = [&](std::string_view value) {
    return json::DecodeStrict(value, [&](const std::string& name) {
      // The entry is made as soon as the name is seen, so a transport with an empty object of
      // scopes is still present in the policy.
      return intoScopes(transports::Get(name), policy.Transports[name]);
    });
  };
  TRY(readOptional(data, {{"default", intoRequirements(policy.Default)}, {"transports", read_transports}}));
  // Lists that are present but empty were refused while reading, so this means that "default" was
  // not there. Leaving out "transports" is allowed.
  if (policy.Default.empty()) return refuse("Default policy is missing");
  return policy;
}

}  // namespace

std::string defaultPolicyPathWithHomeDir(const SystemContext& sys, const std::string& home) {
  // The first that applies wins: a path set explicitly, whether or not it exists; then the user's
  // file, if it exists; then the system's. A missing system file shows only when it is read.
  if (!sys.SignaturePolicyPath.empty()) return sys.SignaturePolicyPath;
  if (!home.empty()) {
    const std::string user = path::Join(home, kUserPolicyPath);
    if (Exists(user)) return user;
  }
  if (sys.RootForImplicitAbsolutePaths.empty()) return std::string(kSystemPolicyPath);
  // The alternative root applies to the system's file alone; the two paths above are used as they
  // are.
  return path::Join(sys.RootForImplicitAbsolutePaths, kSystemPolicyPath);
}

Result<Policy> DefaultPolicy(const SystemContext& sys) {
  // Without a home directory the empty string makes the search pass over the user's file.
  return NewPolicyFromFile(defaultPolicyPathWithHomeDir(sys, storage::unshare::HomeDir().value_or("")));
}

Result<Policy> NewPolicyFromFile(const std::string& path) {
  // Outside the conversion in NewPolicyFromBytes, so a missing or oversized file is not reported
  // as an InvalidPolicyFormatError.
  const std::string data = TRY(ReadFile(path, limits::kConfiguration));
  return TRY(NewPolicyFromBytes(data), "invalid policy in {}", Quote(path));
}

Result<Policy> NewPolicyFromBytes(std::string_view data) {
  auto policy = readPolicy(data);
  // Errors of the JSON decoder get the common kind here; those from refuse have it already and
  // pass unchanged.
  if (!policy) return As<InvalidPolicyFormatError>(policy.error());
  return policy;
}

// The single requirement stands in the default and no transport has scopes, so nothing more
// specific overrides it.
Policy InsecureAcceptAnythingPolicy() { return {.Default = {std::make_shared<prInsecureAcceptAnything>()}}; }

}  // namespace signature
