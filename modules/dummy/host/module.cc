// The loader reads a relocatable object: it places the sections that take memory side by side, below 2 GB,
// where code of the kernel's memory model can run and reach the host's functions; looks up the symbols;
// applies the relocations; and withdraws the write permission from all but the variables.
//
// Nothing in a file is believed: every offset, size and index is checked against the file before it is used.
#include "modules/dummy/host/module.h"

#include <dlfcn.h>
#include <elf.h>
#include <string.h>
#include <sys/mman.h>

#include <cerrno>
#include <sstream>
#include <vector>

#include "modules/dummy/host/host.h"
#include "modules/dummy/module_format.h"

namespace host {
namespace {

// Turns a signed file into a running Module or an error number. Load cuts off the signature, lets
// Map build the image in memory, applies the parameters and calls the module's init function, in
// this order, each step only if the one before succeeded. Map works in passes over one list of
// sections: lay out, copy, relocate, find the entry points, protect. It records the memory in the
// Module as soon as it exists, so the destructor cleans up after a failure at any later step.
constexpr size_t kPage = 4096;

struct Export {
  const char* name;
  uintptr_t address;
  // Must equal the number that the module's __versions section holds for this name.
  uint32_t version;
};

// Name and version come from the same token, so they cannot drift apart.
#define EXPORT(name) \
  { #name, reinterpret_cast < uintptr_t>(&name), SymbolVersion(#name) }
// What a module may link against. Except for sanitizer calls, a name that is missing here makes
// loading fail with -ENOENT.
const Export kExports[] = {
    EXPORT(__alloc_percpu_gfp),
    EXPORT(__cpu_possible_mask),
    EXPORT(__rtnl_link_register),
    EXPORT(__rtnl_link_unregister),
    EXPORT(_find_next_bit),
    EXPORT(alloc_netdev_mqs),
    EXPORT(cond_resched),
    EXPORT(consume_skb),
    EXPORT(dev_lstats_read),
    EXPORT(down_write),
    EXPORT(eth_mac_addr),
    EXPORT(eth_validate_addr),
    EXPORT(ether_setup),
    EXPORT(ethtool_op_get_ts_info),
    EXPORT(free_netdev),
    EXPORT(free_percpu),
    EXPORT(get_random_bytes),
    EXPORT(netif_carrier_off),
    EXPORT(netif_carrier_on),
    EXPORT(nr_cpu_ids),
    EXPORT(param_ops_int),
    EXPORT(pernet_ops_rwsem),
    EXPORT(register_netdevice),
    EXPORT(rtnl_link_unregister),
    EXPORT(rtnl_lock),
    EXPORT(rtnl_unlock),
    EXPORT(skb_clone_tx_timestamp),
    EXPORT(skb_tstamp_tx),
    EXPORT(up_write),
    {"this_cpu_off", 0, SymbolVersion("this_cpu_off")},  // the start of the processor's memory
    {"module_layout", 0, SymbolVersion("module_layout")},
};

const Export* FindExport(std::string_view name) {
  for (const Export& symbol : kExports) {
    if (symbol.name == name) return &symbol;
  }
  return nullptr;
}

// A copy of the record at `offset`, which may be unaligned; false beyond the end.
template <typename T>
bool Read(std::string_view data, size_t offset, T* record) {
  // The offset is compared first, because the subtraction would wrap if it were larger than the
  // size.
  if (offset > data.size() || data.size() - offset < sizeof(T)) return false;
  memcpy(record, data.data() + offset, sizeof(T));
  return true;
}

// The zero-terminated text at `offset`.
std::string_view Text(std::string_view data, size_t offset) {
  if (offset >= data.size()) return {};
  data.remove_prefix(offset);
  // Without a zero, find gives npos and the text runs to the end of the data, never beyond it.
  return data.substr(0, data.find('\0'));
}

// The views point into the caller's file, so they are good only while that is kept; `address`
// points into the module's own memory.
struct Section {
  Elf64_Shdr header;
  std::string_view name;
  std::string_view content;    // empty where the file holds none
  uint8_t* address = nullptr;  // of those that take memory
};

bool ReadSections(std::string_view elf, std::vector<Section>* sections) {
  Elf64_Ehdr header;
  if (!Read(elf, 0, &header) || memcmp(header.e_ident, ELFMAG, SELFMAG) || header.e_type != ET_REL ||
      header.e_machine != EM_X86_64 || header.e_shentsize != sizeof(Elf64_Shdr)) {
    return false;
  }
  sections->resize(header.e_shnum);
  for (size_t i = 0; i < sections->size(); i++) {
    Section& section = (*sections)[i];
    if (!Read(elf, header.e_shoff + i * sizeof(Elf64_Shdr), &section.header)) return false;
    // Such a section has a size but no bytes in the file, so its offset is not checked and its
    // content stays empty.
    if (section.header.sh_type == SHT_NOBITS) continue;
    // Written as a subtraction because offset plus size could overflow and pass.
    if (section.header.sh_offset > elf.size() ||
        elf.size() - section.header.sh_offset < section.header.sh_size) {
      return false;
    }
    section.content = elf.substr(section.header.sh_offset, section.header.sh_size);
  }
  if (header.e_shstrndx >= sections->size()) return false;
  std::string_view names = (*sections)[header.e_shstrndx].content;
  // A second pass, since the table of names may stand behind the sections that it names.
  for (Section& section : *sections) section.name = Text(names, section.header.sh_name);
  return true;
}

const Section* Find(const std::vector<Section>& sections, std::string_view name) {
  for (const Section& section : sections) {
    if (section.name == name) return &section;
  }
  return nullptr;
}

// Walks zero-terminated entries and wants one that matches exactly, flags included.
bool MadeForThisKernel(const Section* information) {
  if (!information) return false;
  for (size_t offset = 0; offset < information->content.size();) {
    std::string_view entry = Text(information->content, offset);
    if (entry == "vermagic=" VERMAGIC) return true;
    // The extra 1 skips the zero, and makes the loop advance even over empty entries used as
    // padding.
    offset += entry.size() + 1;
  }
  return false;
}

bool HasVersion(const Section* versions, const Export& symbol) {
  modversion_info version;
  // A missing section gives false, like a missing name, so a module without versions is refused.
  for (size_t i = 0; versions && Read(versions->content, i * sizeof(version), &version); i++) {
    // The name may fill its field without a terminating zero, hence strnlen.
    if (std::string_view(version.name, strnlen(version.name, sizeof(version.name))) == symbol.name) {
      return version.crc == symbol.version;
    }
  }
  return false;
}

int FindKernelSymbol(const std::string& name, const Section* versions, uintptr_t* address) {
  if (const Export* symbol = FindExport(name)) {
    *address = symbol->address;
    // A known name with a missing or different version is -ENOEXEC, while an unknown name is
    // -ENOENT.
    return HasVersion(versions, *symbol) ? 0 : -ENOEXEC;
  }
  // Calls that a sanitizer compiled into the module.
  if (!name.starts_with("__asan_") && !name.starts_with("__tsan_")) return -ENOENT;
  *address = reinterpret_cast<uintptr_t>(dlsym(RTLD_DEFAULT, name.c_str()));
  return *address ? 0 : -ENOENT;
}

// Writes symbol plus addend, less the place itself for relative kinds. For a symbol at 0x40001000,
// addend -4 and place 0x40000100, a PC32 field gets 0xefc.
bool Relocate(const Elf64_Rela& relocation, uintptr_t symbol, const Section& target) {
  uint64_t place = reinterpret_cast<uintptr_t>(target.address) + relocation.r_offset;
  int64_t value = symbol + relocation.r_addend;
  size_t size = 4;
  bool fits = true;
  switch (ELF64_R_TYPE(relocation.r_info)) {
    case R_X86_64_64:
      size = 8;
      break;
    case R_X86_64_32:
      // The processor extends this field with zeros and the 32S kind with its sign, so each has
      // its own test. Addresses below 2 GB pass both.
      fits = value == static_cast<uint32_t>(value);
      break;
    case R_X86_64_32S:
      fits = value == static_cast<int32_t>(value);
      break;
    case R_X86_64_PC32:
    case R_X86_64_PLT32:
      value -= place;
      // Fails if the host's function is more than about 2 GB away from the module.
      fits = value == static_cast<int32_t>(value);
      break;
    default:
      return false;
  }
  // The place was only computed so far. Nothing is written before the whole field is known to lie
  // inside the section.
  if (!fits || relocation.r_offset > target.header.sh_size ||
      target.header.sh_size - relocation.r_offset < size) {
    return false;
  }
  // Copied because a place need not be aligned. With size 4 the low half is written, as x86 stores
  // the low bytes first.
  memcpy(reinterpret_cast<void*>(place), &value, size);
  return true;
}

}  // namespace

// Peels the file from its end: marker, record, signature, and what remains is the module. The
// outputs are set only on success.
bool SplitSignature(std::string_view file, std::string_view* module, std::string_view* signature) {
  std::string_view marker = kSignatureMarker;
  module_signature record;
  if (!file.ends_with(marker)) return false;
  file.remove_suffix(marker.size());
  if (file.size() < sizeof(record) || !Read(file, file.size() - sizeof(record), &record)) return false;
  file.remove_suffix(sizeof(record));

  size_t length = 0;
  // Most significant byte first: a length that ends in the bytes 1 and 44, with zeros before, is 1
  // * 256 + 44 = 300.
  for (uint8_t byte : record.signature_length) length = length << 8 | byte;
  if (record.algorithm || record.hash || record.id_type != kSignatureIsPkcs7 || record.signer_length ||
      record.key_id_length || !length || length > file.size()) {
    return false;
  }
  *signature = file.substr(file.size() - length);
  *module = file.substr(0, file.size() - length);
  return true;
}

int Module::Map(std::string_view elf) {
  std::vector<Section> sections;
  if (!ReadSections(elf, &sections) || !MadeForThisKernel(Find(sections, ".modinfo"))) return -ENOEXEC;
  const Section* versions = Find(sections, "__versions");
  // The result of FindExport is used unchecked, so the entry for module_layout must stay in
  // kExports.
  if (!HasVersion(versions, *FindExport("module_layout"))) return -ENOEXEC;

  // Code, constants and variables, each in pages of their own.
  size_t size = 0;
  // Group i reaches from starts[i] to starts[i + 1]; the fourth entry is the end of the last
  // group.
  size_t starts[4] = {};
  std::vector<size_t> offsets(sections.size());
  // Executable goes before writable: a section with both flags lands among the code and loses its
  // write permission.
  auto group_of = [](uint64_t flags) { return flags & SHF_EXECINSTR ? 0 : flags & SHF_WRITE ? 2 : 1; };
  for (int group = 0; group < 3; group++) {
    starts[group] = size;
    for (size_t i = 0; i < sections.size(); i++) {
      const Elf64_Shdr& header = sections[i].header;
      if (!(header.sh_flags & SHF_ALLOC) || group_of(header.sh_flags) != group) continue;
      size_t alignment = header.sh_addralign ? header.sh_addralign : 1;
      // mmap aligns to pages only, so a stricter alignment could not be kept, and the rounding
      // below needs a power of two.
      if (alignment > kPage || alignment & (alignment - 1) || header.sh_size > 1 << 30) return -ENOEXEC;
      // With 100 bytes used and an alignment of 64, the section starts at 128.
      offsets[i] = size = (size + alignment - 1) & ~(alignment - 1);
      size += header.sh_size;
      if (size > 1 << 30) return -ENOEXEC;
    }
    // Permissions apply to whole pages, so no two groups may share one.
    size = (size + kPage - 1) & ~(kPage - 1);
  }
  starts[3] = size;
  if (!size) return -ENOEXEC;

  // MAP_32BIT gives an address in the low 2 GB, which the 32-bit relocations need.
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0);
  if (memory == MAP_FAILED) return -ENOMEM;
  memory_ = {static_cast<uint8_t*>(memory), size};
  variables_ = memory_.subspan(starts[2]);
  for (size_t i = 0; i < sections.size(); i++) {
    if (!(sections[i].header.sh_flags & SHF_ALLOC)) continue;
    sections[i].address = memory_.data() + offsets[i];
    // What the file does not hold stays zero, as fresh anonymous memory is; variables without an
    // initial value rely on that.
    memcpy(sections[i].address, sections[i].content.data(), sections[i].content.size());
  }
  for (const Section& section : sections) {
    if (section.address && section.name == "__param") parameters_ = {section.address, section.header.sh_size};
  }

  // Starts only after all sections have their addresses, since a relocation may refer to any of
  // them.
  for (const Section& table : sections) {
    if (table.header.sh_type != SHT_RELA || table.header.sh_info >= sections.size()) continue;
    const Section& target = sections[table.header.sh_info];
    // Relocations for sections that take no memory, such as debug information, have nothing to
    // patch.
    if (!target.address) continue;
    if (table.header.sh_link >= sections.size()) return -ENOEXEC;
    // The links form a chain: the relocation table names its symbol table, and that one names its
    // table of strings.
    const Section& symbols = sections[table.header.sh_link];
    if (symbols.header.sh_link >= sections.size()) return -ENOEXEC;
    std::string_view names = sections[symbols.header.sh_link].content;

    Elf64_Rela relocation;
    for (size_t i = 0; Read(table.content, i * sizeof(relocation), &relocation); i++) {
      Elf64_Sym symbol;
      if (!Read(symbols.content, ELF64_R_SYM(relocation.r_info) * sizeof(symbol), &symbol)) return -ENOEXEC;
      uintptr_t address = symbol.st_value;
      // An undefined symbol is looked up in the host, an absolute one keeps its value, and any
      // other is an offset into its section.
      if (symbol.st_shndx == SHN_UNDEF) {
        int error = FindKernelSymbol(std::string(Text(names, symbol.st_name)), versions, &address);
        if (error < 0) return error;
      } else if (symbol.st_shndx != SHN_ABS) {
        if (symbol.st_shndx >= sections.size() || !sections[symbol.st_shndx].address) return -ENOEXEC;
        address += reinterpret_cast<uintptr_t>(sections[symbol.st_shndx].address);
      }
      if (!Relocate(relocation, address, target)) return -ENOEXEC;
    }
  }

  for (const Section& table : sections) {
    if (table.header.sh_type != SHT_SYMTAB || table.header.sh_link >= sections.size()) continue;
    Elf64_Sym symbol;
    for (size_t i = 0; Read(table.content, i * sizeof(symbol), &symbol); i++) {
      if (symbol.st_shndx == SHN_UNDEF || symbol.st_shndx >= sections.size()) continue;
      const Section& section = sections[symbol.st_shndx];
      // An entry point must lie inside a loaded section, or its address would be meaningless.
      if (!section.address || symbol.st_value >= section.header.sh_size) continue;
      uint8_t* address = section.address + symbol.st_value;
      std::string_view name = Text(sections[table.header.sh_link].content, symbol.st_name);
      if (name == "init_module") init_ = reinterpret_cast<int (*)()>(address);
      if (name == "cleanup_module") exit_ = reinterpret_cast<void (*)()>(address);
    }
  }

  // Only now, because relocating writes into code and constants as well.
  mprotect(memory_.data(), starts[1], PROT_READ | PROT_EXEC);
  mprotect(memory_.data() + starts[1], starts[2] - starts[1], PROT_READ);
  // A module must have both functions: without cleanup_module it could not be unloaded.
  return init_ && exit_ ? 0 : -ENOEXEC;
}

// Takes words such as "count=2", separated by white space, so a value cannot contain any. Words
// before a faulty one have already taken effect.
int Module::SetParameters(const std::string& parameters) {
  auto known = reinterpret_cast<const kernel_param*>(parameters_.data());
  size_t count = parameters_.size() / sizeof(kernel_param);
  std::istringstream words(parameters);
  for (std::string word; words >> word;) {
    size_t equals = word.find('=');
    if (equals == word.npos) return -EINVAL;
    const kernel_param* parameter = nullptr;
    // Without a __param section the count is 0, and every word is refused.
    for (size_t i = 0; i < count; i++) {
      if (known[i].name == word.substr(0, equals)) parameter = &known[i];
    }
    if (!parameter) return -EINVAL;
    // The setter, for instance SetInt, gets the text after the first '='; for "count=" that is an
    // empty string.
    if (int error = parameter->ops->set(word.c_str() + equals + 1, parameter); error < 0) return error;
  }
  return 0;
}

std::unique_ptr<Module> Module::Load(std::string_view file, const std::string& parameters, int* error) {
  std::unique_ptr<Module> module(new Module);
  std::string_view elf, signature;
  *error = SplitSignature(file, &elf, &signature) ? module->Map(elf) : -EKEYREJECTED;
  if (!*error) *error = module->SetParameters(parameters);
  // Any result but 0 counts as failure, positive ones included.
  if (!*error) *error = module->init_();
  if (!*error) return module;
  // A module whose init function failed or never ran must not be cleaned up, so the destructor is
  // left with the memory alone.
  module->exit_ = nullptr;
  return nullptr;
}

Module::~Module() {
  // Must come before munmap, as the function itself lies in that memory.
  if (exit_) exit_();
  if (memory_.size()) munmap(memory_.data(), memory_.size());
}

}  // namespace host
