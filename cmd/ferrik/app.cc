/*
 * Builds the command tree of the program: a root with the options shared by the subcommands, and
 * the subcommands below it. Parsing fills the `globalOptions` that the caller owns, and most of
 * the subcommands keep a reference to that same object, so they see the parsed values when they
 * run. The root's own action only produces errors, for a missing or an unknown command. The list
 * of transports for completing image arguments is also made here.
 */
#include "cmd/ferrik/app.h"

#include "base/log.h"
#include "base/text.h"
#include "image/transports/transports.h"

namespace ferrik {

namespace {

// The root without a subcommand that it knows.
Status requireSubcommand(const commandline::Command& root, const commandline::Arguments& arguments, Writer&) {
  const std::string path = root.Name();
  if (arguments.empty())
    return Errorf("Missing command '{0} COMMAND'\nTry '{0} --help' for more information", path);
  // An argument exists from here on, and the first one is what was typed as the command. Similar
  // names, if there are any, go into the message one to a line.
  const std::vector<std::string> suggestions = root.SuggestionsFor(arguments[0]);
  if (suggestions.empty()) {
    return Errorf("Unrecognized command `{0} {1}`\nTry '{0} --help' for more information", path,
                  arguments[0]);
  }
  return Errorf(
      "Unrecognized command `{0} {1}`\n\nDid you mean this?\n\t{2}\n\nTry '{0} --help' for more information",
      path, arguments[0], Join(suggestions, "\n\t"));
}

}  // namespace

CommandPtr createApp(globalOptions& global) {
  auto root = std::make_unique<commandline::Command>();
  root->use = "ferrik";
  root->long_text = "Various operations with container images and container image registries";
  root->version = kVersion;
#ifdef FERRIK_COMMIT  // of a build that knows what it is built from
  // FERRIK_COMMIT has to be a string literal, as it is joined to the literal before it when
  // compiling.
  root->version += " commit: " FERRIK_COMMIT;
#endif
  root->run = requireSubcommand;
  // Reads `global` when the hook is called, not while the tree is built, since the flags have no
  // parsed values until then.
  root->before = [&global]() -> Status {
    if (global.debug) logging::SetLevel(logging::Level::kDebug);
    if (global.tlsVerify) {
      LogWarning("'--tls-verify' is deprecated, please set this on the specific subcommand");
    }
    return {};
  };

  commandline::FlagSet& flags = root->inherited_flags;
  flags.Add("debug", &global.debug, "enable debug output");
  flags.Add("policy", &global.policyPath, "Path to a trust policy file");
  flags.Add("insecure-policy", &global.insecurePolicy, "run the tool without any policy check");
  flags.Add("registries.d", &global.registriesDirPath,
            "use registry configuration files in `DIR` (e.g. for container signature storage)");
  flags.Add("override-arch", &global.overrideArch,
            "use `ARCH` instead of the architecture of the machine for choosing images");
  flags.Add("override-os", &global.overrideOS, "use `OS` instead of the running OS for choosing images");
  flags.Add("override-variant", &global.overrideVariant,
            "use `VARIANT` instead of the running architecture variant for choosing images");
  flags.Add("command-timeout", &global.commandTimeout, "timeout for the command execution");
  flags.Add("registries-conf", &global.registriesConfPath, "path to the registries.conf file").Hide();
  flags.Add("tmpdir", &global.tmpDir, "directory used to store temporary files");
  // Kept out of the inherited flags: here the option is accepted only to give the warning above,
  // which points to the subcommand's own.
  root->flags
      .Add("tls-verify", &global.tlsVerify,
           "Require HTTPS and verify certificates when accessing the registry")
      .Hide();

  root->Add(copyCmd(global));
  root->Add(deleteCmd(global));
  root->Add(generateSigstoreKeyCmd());
  root->Add(inspectCmd(global));
  root->Add(layersCmd(global));
  root->Add(loginCmd(global));
  root->Add(logoutCmd(global));
  root->Add(manifestDigestCmd());
  root->Add(proxyCmd(global));
  root->Add(syncCmd(global));
  root->Add(standaloneSignCmd());
  root->Add(standaloneVerifyCmd());
  root->Add(tagsCmd(global));
  root->Add(untrustedSignatureDumpCmd());
  return root;
}

std::vector<std::string> autocompleteSupportedTransports() {
  std::vector<std::string> candidates;
  for (const std::string& name : transports::ListNames()) {
    // The help texts that print ListNames still show `tarball`; only completion leaves it out. The
    // other names get their colon, so `docker` becomes `docker:` and the details can follow
    // directly.
    if (name != "tarball") candidates.push_back(name + ":");
  }
  return candidates;
}

}  // namespace ferrik
