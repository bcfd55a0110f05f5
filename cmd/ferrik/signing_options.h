// How the images that a command copies are signed: the options that copy and sync share.
#pragma once

#include <memory>
#include <string>

#include "cmd/ferrik/options.h"
#include "image/copy/copy.h"
#include "image/signature/signer.h"

namespace ferrik {

struct signingOptions {
  std::string signByFingerprint, signBySigstoreParamFile, signBySigstorePrivateKey, signPassphraseFile;

  commandline::FlagSet Flags(const std::string& passphraseFileHelp);
  // Fills in the signers and their passphrases, and asks for those that no file gives. What is returned
  // (null: nothing) signs as long as it lives. Set the report writer first.
  Result<std::unique_ptr<signature::Signer>> apply(const Context& ctx, copy::Options& options,
                                                   Writer& out) const;
};

}  // namespace ferrik
