#include "image/sif/convert.h"

#include <signal.h>
#include <unistd.h>

#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"

namespace sif {

namespace {

constexpr char kInjectedScript[] = "/gandro/runscript";
constexpr size_t kMaxLine = 64 << 10;
// What somebody wrote by hand: megabytes of it would all go into one script.
constexpr int64_t kMaxDefinitionFile = 4 << 20;
// How much of the helpers' output stands in an error.
constexpr size_t kMaxOutput = 64 << 10;
constexpr std::chrono::seconds kPatience{5};

// Removes its path, with everything below it, when the scope ends.
struct Removed {
  std::string path;
  ~Removed() {
    if (!path.empty()) (void)RemoveAll(path);
  }
};

// ---- The definition file ----

struct Sections {
  std::vector<std::string> environment, runscript;
};

Result<Sections> parseDefFile(Reader& stream) {
  Sections sections;
  std::vector<std::string>* current = nullptr;
  BufferedReader lines(stream);
  for (;;) {
    const std::string read = TRY(lines.ReadLine(kMaxLine), "reading lines from SIF definition file object");
    if (read.empty()) return sections;
    const std::string line(TrimSpace(read));
    if (line == "%environment") {
      current = &sections.environment;
    } else if (line == "%runscript") {
      current = &sections.runscript;
    } else if (line.starts_with('%')) {
      current = nullptr;
    } else if (current == &sections.runscript || (current && !line.empty() && !line.starts_with('#'))) {
      current->push_back(line);
    }
  }
}

struct Command {
  std::string command = "bash";
  std::string script;  // to be put into the layer; empty: none
};

Result<Command> processDefFile(const SifFile& sif) {
  const auto object = sif.Get(kDefinitionFile);
  if (!object) return Command();
  if (object->size > kMaxDefinitionFile) {
    return Errorf("the SIF definition file is too big: {} bytes", object->size);
  }
  const auto [environment, runscript] = TRY(parseDefFile(*sif.Read(*object)));
  if (environment.empty() && runscript.empty()) return Command();
  return Command{kInjectedScript,
                 "#!/bin/bash\n" + Join(environment, "\n") + "\n" + Join(runscript, "\n") + "\n"};
}

Status writeInjectedScript(const std::string& root, const std::string& script) {
  if (script.empty()) return {};
  const std::string target = path::Join(root, kInjectedScript), parent = path::Dir(target);
  TRY(MkdirAll(parent, 0755), "creating {}", parent);
  TRY(AtomicWriteFile(target, script, 0755), "writing {} to {}", kInjectedScript, target);
  return {};
}

// ---- The root file system ----

Status copyPartition(const SifFile& sif, const DataObject& partition, const std::string& to) {
  LogDebug("Creating a temporary squashfs image {} ...", to);
  const auto file = TRY(CreateFile(to));
  TRY(Copy(*file, *sif.Read(partition)));
  TRY(file->Close());
  LogDebug("... finished creating a temporary squashfs image");
  return {};
}

// For a shell script: as it is when nothing in it means something to a shell.
std::string shellWord(const std::string& path) {
  constexpr std::string_view kSafe =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789/._-+,:@%=";
  if (path.find_first_not_of(kSafe) == path.npos) return path;
  return "'" + ReplaceAll(path, "'", "'\\''") + "'";
}

// Runs the script to its end. All that it started goes with it when the context ends: fakeroot first gets the
// chance to end its daemon.
Status runFakeroot(const Context& ctx, const std::string& script, int output) {
  std::vector<std::string> arguments = {"fakeroot", "--", script};
  // Hardened hosts let nothing be executed where big files lie, but a shell can read it.
  if (access(script.c_str(), X_OK) != 0) arguments.insert(arguments.end() - 1, "/bin/sh");
  Process process = TRY(Process::Start({.program = "fakeroot",
                                        .arguments = std::move(arguments),
                                        .out = output,
                                        .err = output,
                                        .own_group = true}));
  Status ended = process.Wait(ctx);
  if (!ctx.Ended()) return ended;
  (void)process.Signal(SIGINT);
  (void)process.Wait(Context().WithTimeout(kPatience));
  process.Kill();
  return ctx.Check();
}

Status createTarFromSIFInputs(const Context& ctx, const std::string& directory, const std::string& squashfs,
                              const std::string& tar, const std::string& injected_script) {
  const Removed root{path::Join(directory, "rootfs")}, script{path::Join(directory, "script")};
  const std::string command =
      fmt::format("unsquashfs -d {} -f {} && tar --acls --xattrs -C {} -cpf {} ./", shellWord(root.path),
                  shellWord(squashfs), shellWord(root.path), shellWord(tar));
  TRY(AtomicWriteFile(script.path, "#!/bin/sh\n" + command + "\n", 0755));
  TRY(writeInjectedScript(root.path, injected_script));

  LogDebug("Converting squashfs to tar, command: {} ...", command);
  // A file, not a pipe: a program that is left behind could hold a pipe open for ever.
  const TemporaryFile output = TRY(TemporaryFile::New(directory, "output"));
  if (const Status converted = runFakeroot(ctx, script.path, output.Descriptor()); !converted) {
    const auto text = OpenFile(output.Path());
    std::string shown(kMaxOutput, '\0');
    shown.resize(text ? ReadUpTo(**text, shown).value_or(0) : 0);
    return Errorf("converting image: {}, output: {}", Wrap(converted.error()), shown);
  }
  LogDebug("... finished converting squashfs to tar");
  return {};
}

}  // namespace

Result<Elements> convertSIFToElements(const Context& ctx, const SifFile& sif, const std::string& directory) {
  const Removed squashfs{path::Join(directory, "rootfs.squashfs")};
  Removed tar{path::Join(directory, "rootfs.tar")};
  const Command command = TRY(processDefFile(sif));
  const DataObject partition =
      TRY(sif.Get(kPartition, kPrimarySystemPartition), "looking up rootfs from SIF file");
  TRY(copyPartition(sif, partition, squashfs.path));
  TRY(createTarFromSIFInputs(ctx, directory, squashfs.path, tar.path, command.script));
  return Elements{std::exchange(tar.path, ""), {command.command}};
}

}  // namespace sif
