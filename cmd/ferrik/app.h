// The command tree.
#pragma once

#include <memory>

#include "cmd/ferrik/options.h"
#include "common/commandline/command.h"

namespace ferrik {

using CommandPtr = std::unique_ptr<commandline::Command>;

// `global` is filled when the command line is parsed, and outlives the tree.
CommandPtr createApp(globalOptions& global);

// The commands, one file each. Their options belong to the command.
CommandPtr copyCmd(const globalOptions& global);
CommandPtr deleteCmd(const globalOptions& global);
CommandPtr generateSigstoreKeyCmd();
CommandPtr inspectCmd(const globalOptions& global);
CommandPtr layersCmd(const globalOptions& global);
CommandPtr loginCmd(const globalOptions& global);
CommandPtr logoutCmd(const globalOptions& global);
CommandPtr manifestDigestCmd();
CommandPtr proxyCmd(const globalOptions& global);
CommandPtr syncCmd(const globalOptions& global);
CommandPtr standaloneSignCmd();
CommandPtr standaloneVerifyCmd();
CommandPtr tagsCmd(const globalOptions& global);
CommandPtr untrustedSignatureDumpCmd();

// Candidates for an image argument: the transports, each with its colon.
std::vector<std::string> autocompleteSupportedTransports();

}  // namespace ferrik
