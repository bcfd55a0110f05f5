// Loads module files into the process, as the kernel's module loader does.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace host {

// A loaded module. Destroying it runs its exit entry and unmaps it. The thread that loads or unloads one is a
// Processor.
class Module {
 public:
  // Loads the bytes of a module file and runs its init entry. `parameters` are NAME=VALUE, separated by
  // blanks. Returns null and sets `error` to the negative result of the init entry, or to
  //   -EKEYREJECTED  the file bears no signature (whose it is isn't checked),
  //   -ENOEXEC       it is no module, or made for another kernel,
  //   -ENOENT        it uses a symbol that doesn't exist,
  //   -EINVAL and -ERANGE  for its parameters.
  static std::unique_ptr<Module> Load(std::string_view file, const std::string& parameters, int* error);
  ~Module();

  // The module's variables, in whole pages.
  std::span<uint8_t> Variables() const { return variables_; }

 private:
  Module() = default;
  int Map(std::string_view elf);
  int SetParameters(const std::string& parameters);

  std::span<uint8_t> memory_;
  std::span<uint8_t> variables_;
  std::span<uint8_t> parameters_;  // kernel_param records
  int (*init_)() = nullptr;
  void (*exit_)() = nullptr;
};

// The module of a file without its signature, and the signature. False: it is not signed.
bool SplitSignature(std::string_view file, std::string_view* module, std::string_view* signature);

}  // namespace host
