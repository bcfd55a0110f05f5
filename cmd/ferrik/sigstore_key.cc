/*
 * Generates a sigstore key pair and writes it to two new files that share a prefix. The command
 * binds its flags to a shared options object, whose run checks both paths, obtains the passphrase,
 * generates the keys and writes the private file before the public one. Files that exist are
 * refused twice, by an early check and again on creation.
 */
#include <fcntl.h>
#include <unistd.h>

#include "base/file.h"
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "image/signature/common/passphrase.h"
#include "image/signature/sigstore/key_file.h"

namespace ferrik {

namespace {

struct generateSigstoreKeyOptions {
  std::string outputPrefix, passphraseFile;
  Status run(const commandline::Arguments& arguments, Writer& out) const;
};

Error refuseToOverwrite(const std::string& path) {
  return Errorf("Refusing to overwrite existing {}", Quote(path));
}

// Success of Exists means that the path is taken. Only a not-found error counts as free; any other
// error is reported, since it leaves open whether something is there.
Status ensurePathDoesNotExist(const std::string& path) {
  const Status exists = Exists(path);
  if (exists) return refuseToOverwrite(path);
  if (IsNotExist(exists.error())) return {};
  return Errorf("Error checking existence of {}: {}", Quote(path), Wrap(exists.error()));
}

// Creates the file and never touches one that is there: it may have been made while the user typed the
// passphrase.
Status writeNewFile(const std::string& path, std::string_view text, mode_t mode) {
  // O_CREAT with O_EXCL tests and creates in one step. EEXIST then gets the same message as the
  // early check.
  auto file = Open(path, O_WRONLY | O_CREAT | O_EXCL, mode);
  if (!file && file.error().Errno() == EEXIST) return refuseToOverwrite(path);
  if (!file) return file.error();
  FileWriter writer(std::move(*file), path);
  Status written = writer.Write(text);
  // Data can still fail to reach the file when it is closed, so success is decided only after
  // Close.
  if (written) written = writer.Close();
  if (!written) unlink(path.c_str());  // half a key would stand in the way of the next attempt
  return written;
}

Status generateSigstoreKeyOptions::run(const commandline::Arguments& arguments, Writer& out) const {
  if (!arguments.empty() || outputPrefix.empty()) {
    return Errorf("Usage: generate-sigstore-key --output-prefix PREFIX");
  }
  const std::string public_path = outputPrefix + ".pub", private_path = outputPrefix + ".private";
  // Both paths are checked before the passphrase is asked for, so that nobody types one in vain.
  // The prefix "my-key" gives my-key.pub and my-key.private.
  TRY(ensurePathDoesNotExist(public_path));
  TRY(ensurePathDoesNotExist(private_path));
  const Secret passphrase =
      TRY(passphraseFile.empty() ? promptForPassphrase({}, private_path, STDIN_FILENO, out)
                                 : signature::ReadPassphraseFile(passphraseFile));
  const auto keys = TRY(signature::sigstore::GenerateKeyPair(passphrase), "Error generating key pair");
  // The mode is given at creation, so the private key is at no moment readable by other users.
  TRY(writeNewFile(private_path, keys.PrivateKey, 0600), "Error writing private key to {}",
      Quote(private_path));
  TRY(writeNewFile(public_path, keys.PublicKey, 0644), "Error writing public key to {}", Quote(public_path));
  return out.Write(fmt::format("Key written to {} and {}", Quote(private_path), Quote(public_path)));
}

}  // namespace

CommandPtr generateSigstoreKeyCmd() {
  auto opts = std::make_shared<generateSigstoreKeyOptions>();
  auto command = std::make_unique<commandline::Command>();
  command->use = "generate-sigstore-key [command options] --output-prefix PREFIX";
  command->short_text = "Generate a sigstore public/private key pair";
  command->example = "ferrik generate-sigstore-key --output-prefix my-key";
  command->flags.Add("output-prefix", &opts->outputPrefix,
                     "Write the keys to `PREFIX`.pub and `PREFIX`.private");
  command->flags.Add("passphrase-file", &opts->passphraseFile,
                     "Read a passphrase for the private key from `PATH`");
  // The lambda shares ownership of opts. The flags hold plain pointers to its fields, which would
  // dangle once this function returns if nothing else kept the object.
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };
  return command;
}

}  // namespace ferrik
