// sigstore signatures against the keys, the authorities and the logs of a policy. Everything is checked
// offline, against what the signature carries; the files that the policy names are read anew each time.
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/signature/policy_types.h"
#include "image/signature/sigstore/fulcio.h"
#include "image/signature/sigstore/keys.h"
#include "image/signature/sigstore/rekor.h"
#include "image/signature/sigstore/verify.h"

namespace signature {

// Built anew for each signature by prepareTrustRoot. isSignatureAccepted insists on exactly one of
// publicKeys and fulcio.
struct sigstoreSignedTrustRoot {
  std::vector<crypto::Key> publicKeys;  // or else:
  std::optional<sigstore::fulcioTrustRoot> fulcio;
  std::vector<crypto::Key> rekorPublicKeys;  // none: no log is asked for
};

namespace {

Result<sigstore::fulcioTrustRoot> prepareFulcio(const prSigstoreSignedFulcio& fulcio) {
  const auto data = TRY(loadBytesFromConfigSources(
      {.inconsistency = "Internal inconsistency: both \"caPath\" and \"caData\" specified",
       .path = fulcio.CAPath,
       .datum = fulcio.CAData}));
  // Also guards the access to the first element below: data is nullopt when neither source is set.
  if (!data || data->size() != 1) {
    return Errorf(
        "Internal inconsistency: Fulcio specified with not exactly one of \"caPath\" nor \"caData\"");
  }
  sigstore::fulcioTrustRoot root;
  root.caCertificates.reset(X509_STORE_new());
  root.oidcIssuer = fulcio.OIDCIssuer;
  root.subjectEmail = fulcio.SubjectEmail;
  const auto certificates = sigstore::CertificatesFromPem((*data)[0]);
  if (certificates.empty()) return Errorf("error loading Fulcio CA certificates");
  for (const crypto::Certificate& certificate : certificates) {
    // The store takes its own reference to each certificate, so the list may be freed when this
    // function returns.
    X509_STORE_add_cert(root.caCertificates.get(), certificate.get());
  }
  return root;
}

// `what` is "public key" or "Rekor public key".
Result<std::vector<crypto::Key>> readKeys(const std::vector<std::string>& texts, std::string_view what) {
  std::vector<crypto::Key> keys;
  for (const std::string& text : texts) {
    // keys.size() counts the keys parsed so far, so the message numbers them from 1: if the second
    // text is bad, one key is in the list and the error says 2.
    keys.push_back(TRY(sigstore::PublicKeyFromPem(text), "parsing {} {}", what, keys.size() + 1));
  }
  return keys;
}

// A signature with no annotations at all and one that lacks this name give the same error. The
// value comes from the signature itself and is unverified.
Result<std::string> annotation(const Sigstore& signature, const char* name) {
  if (signature.untrusted_annotations) {
    const auto found = signature.untrusted_annotations->find(name);
    if (found != signature.untrusted_annotations->end()) return found->second;
  }
  return Errorf("missing {} annotation", name);
}

// The first of the keys for which the log has this signature.
Result<crypto::Key> keyInLog(const sigstoreSignedTrustRoot& root, const Sigstore& signature,
                             std::string_view payload, std::string_view base64_signature) {
  // Once the policy names a log key, a signature without this annotation fails here, whatever its
  // public key.
  const std::string set = TRY(annotation(signature, sigstore::kSETAnnotation));
  std::vector<std::string> failures;
  for (const crypto::Key& key : root.publicKeys) {
    // The log entry is checked against a particular key, so each candidate is written out as PEM
    // and tried in turn. The caller then verifies the payload with the one key returned, which
    // keeps the logged key and the verifying key the same.
    const std::string pem = TRY(sigstore::PublicKeyToPem(key.get()), "re-marshaling public key to PEM");
    const auto time = sigstore::VerifyRekorSET(root.rekorPublicKeys, set, pem, base64_signature, payload);
    if (time) {
      // root is const and keeps its own handle, so the count is raised before a second owner is
      // made from the same pointer; otherwise the key would be freed twice.
      EVP_PKEY_up_ref(key.get());
      return crypto::Key(key.get());
    }
    failures.push_back(time.error().Message());
  }
  return Refuse<InvalidSignatureError>("No public key verified against the RekorSET: {}",
                                       Join(failures, ", "));
}

Result<crypto::Key> keyInCertificate(const sigstoreSignedTrustRoot& root, const Sigstore& signature,
                                     std::string_view payload, std::string_view base64_signature) {
  // Fulcio certificates are valid for minutes only, so it takes the time in the log to tell
  // whether one was valid when the signature was made. That is why a log key is required here but
  // optional with plain public keys.
  if (root.rekorPublicKeys.empty()) {
    return Errorf("Internal inconsistency: Fulcio CA specified without a Rekor public key");
  }
  const std::string set = TRY(annotation(signature, sigstore::kSETAnnotation));
  const std::string certificate = TRY(annotation(signature, sigstore::kCertificateAnnotation));
  // The chain is the one optional annotation of the three: when it is missing, an empty text is
  // passed on instead of an error.
  const std::string chain = annotation(signature, sigstore::kChainAnnotation).value_or("");
  return sigstore::verifyRekorFulcio(root.rekorPublicKeys, *root.fulcio, set, base64_signature, certificate,
                                     chain, payload);
}

}  // namespace

// Turns the policy's settings into parsed keys and certificates. Any file that cannot be read or
// key that cannot be parsed fails the whole root, so a signature is never judged by part of the
// configured keys.
Result<sigstoreSignedTrustRoot> prSigstoreSigned::prepareTrustRoot() const {
  sigstoreSignedTrustRoot root;
  const auto keys = TRY(loadBytesFromConfigSources(
      {.inconsistency = "Internal inconsistency: more than one of \"keyPath\", \"keyPaths\", \"keyData\", "
                        "\"keyDatas\" specified",
       .path = KeyPath,
       .paths = KeyPaths,
       .datum = KeyData,
       .data = KeyDatas}));
  if (keys) root.publicKeys = TRY(readKeys(*keys, "public key"));
  // nullopt means that no key source was configured, which is fine when Fulcio is used. A source
  // that is configured but yields nothing, such as an empty list of paths, is an error.
  if (keys && keys->empty()) {
    return Errorf(
        "Internal inconsistency: \"keyPath\", \"keyPaths\", \"keyData\" and \"keyDatas\" produced no public "
        "keys");
  }
  if (Fulcio) root.fulcio = TRY(prepareFulcio(*Fulcio));

  const auto log_keys = TRY(loadBytesFromConfigSources(
      {.inconsistency =
           "Internal inconsistency: both \"rekorPublicKeyPath\" and \"rekorPublicKeyData\" specified",
       .path = RekorPublicKeyPath,
       .paths = RekorPublicKeyPaths,
       .datum = RekorPublicKeyData,
       .data = RekorPublicKeyDatas}));
  if (log_keys) root.rekorPublicKeys = TRY(readKeys(*log_keys, "Rekor public key"));
  for (size_t i = 0; i < root.rekorPublicKeys.size(); ++i) {
    // Checked for every log key at load time, so one key of another type fails the root even if
    // the others would do.
    if (EVP_PKEY_get_base_id(root.rekorPublicKeys[i].get()) != EVP_PKEY_EC) {
      return Errorf("Rekor public key {} is not using ECDSA", i + 1);
    }
  }
  // An empty list must not pass as "not configured": isSignatureAccepted takes an empty
  // rekorPublicKeys to mean that no log is asked for, and the log check would silently drop out.
  if (log_keys && log_keys->empty()) {
    return Errorf(
        "Internal inconsistency: \"rekorPublicKeyPath\", \"rekorPublicKeyPaths\", \"rekorPublicKeyData\" and "
        "\"rekorPublicKeyDatas\" produced no public keys");
  }
  return root;
}

Status prSigstoreSigned::isSignatureAccepted(const Context& ctx, UnparsedImage& image,
                                             const Sigstore& signature) const {
  sigstoreSignedTrustRoot root = TRY(prepareTrustRoot());
  const std::string base64_signature = TRY(annotation(signature, sigstore::kSignatureAnnotation));
  const std::string payload = signature.untrusted_payload.value_or("");
  // True when both sides agree, which is the error case. Keys and Fulcio give false == false,
  // "Both"; neither gives true == true, "Neither". Keys alone give false == true and go on.
  if (root.publicKeys.empty() == !root.fulcio) {
    return Errorf("Internal inconsistency: {} Fulcio CA specified",
                  root.fulcio ? "Both a public key and" : "Neither a public key nor a");
  }
  // Ends up with the keys that may verify the payload: the one from the certificate, the one found
  // in the log, or, with no log configured, all of the policy's keys.
  std::vector<crypto::Key> keys;
  if (root.fulcio) {
    keys.push_back(TRY(keyInCertificate(root, signature, payload, base64_signature)));
  } else if (!root.rekorPublicKeys.empty()) {
    keys.push_back(TRY(keyInLog(root, signature, payload, base64_signature)));
  } else {
    // root is local and its publicKeys are not read again, so they can be moved out.
    keys = std::move(root.publicKeys);
  }

  // The chosen keys vouch for the payload, and the callbacks compare what it states with this
  // image: the digest with the manifest, the reference with the policy's SignedIdentity.
  TRY(sigstore::VerifySigstorePayload(
      keys, payload, base64_signature,
      {.CheckManifestDigest = [&](const digest::Digest& digest) -> Status {
         if (TRY(manifest::MatchesDigest(TRY(image.Manifest(ctx)).Manifest, digest))) return {};
         return Refuse<PolicyRequirementError>("Signature for digest {} does not match", digest);
       },
       .CheckDockerReference = [&](const std::string& reference) -> Status {
         if (SignedIdentity->matchesDockerReference(image, reference)) return {};
         return Refuse<PolicyRequirementError>("Signature for identity {} is not accepted", Quote(reference));
       }}));
  return {};
}

// Succeeds on the first signature accepted. The rest are either counted as something else or leave
// a reason, and noneAccepted makes the final error from these.
Status prSigstoreSigned::isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const {
  int others = 0, attachments = 0;
  std::vector<Error> reasons;
  for (const ::Signature& signature : TRY(image.UntrustedSignatures(ctx))) {
    const auto* stored = std::get_if<Sigstore>(&signature);
    if (!stored) {
      ++others;
    } else if (stored->untrusted_mime_type != sigstore::kSignatureMIMEType) {
      ++attachments;
    } else {
      const Status accepted = isSignatureAccepted(ctx, image, *stored);
      if (accepted) return {};
      TRY(ctx.Check());  // which is no refusal
      reasons.push_back(accepted.error());
    }
  }
  std::string without = "A signature was required, but no signature exists";
  // This text is used only when no sigstore signature was tried. Two simple signatures and one
  // attachment add "(2 non-sigstore signatures, 1 sigstore non-signature attachments)", which
  // tells the user that something was there but of the wrong kind.
  if (others + attachments > 0) {
    without += fmt::format(" ({} non-sigstore signatures, {} sigstore non-signature attachments)", others,
                           attachments);
  }
  return noneAccepted(reasons, Refuse<PolicyRequirementError>("{}", without));
}

}  // namespace signature
