// mkpayload KERNEL PAYLOAD HEADER: turns a kernel, an x86-64 ELF file linked with `ld -q`, into what the boot
// image unpacks: the file up to the end of its segments, and behind it three lists of the places that hold
// addresses, so that the kernel can run at another virtual address. HEADER receives the sizes as definitions
// for the assembler.
//
// A list entry is the lower half of a link-time address. In order: 64-bit words, 32-bit words that hold a
// distance to an absolute symbol (they change the other way), 32-bit words; a zero stands in front of each
// list, because they are read from the end. Here is also the place where a kernel that could not be placed is
// refused: at boot nobody would see why.
#include <elf.h>

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace {

constexpr uint64_t kLoadAddress = 0x1000000, kAlignment = 0x200000, kVirtualBase = 0xffffffff80000000,
                   kVirtualRoom = 0x40000000 - kLoadAddress;

[[noreturn]] __attribute__((format(printf, 1, 2))) void fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  fprintf(stderr, "mkpayload: ");
  vfprintf(stderr, format, arguments);
  fprintf(stderr, "\n");
  exit(1);
}

class Kernel {
 public:
  explicit Kernel(const char* path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) fail("cannot read %s", path);
    bytes_.assign(std::istreambuf_iterator<char>(file), {});
    if (bytes_.size() < sizeof(Elf64_Ehdr) || memcmp(bytes_.data(), ELFMAG, SELFMAG) ||
        header().e_ident[EI_CLASS] != ELFCLASS64 || header().e_machine != EM_X86_64 ||
        header().e_type != ET_EXEC)
      fail("%s is not an x86-64 ELF executable", path);
  }

  Elf64_Ehdr& header() { return *At<Elf64_Ehdr>(0, 1); }
  template <typename T>
  T* At(uint64_t offset, uint64_t count) {
    if (offset > bytes_.size() || count > (bytes_.size() - offset) / sizeof(T)) fail("the file is cut off");
    return reinterpret_cast<T*>(bytes_.data() + offset);
  }

  std::vector<char> bytes_;
};

struct Placement {
  uint64_t file_end = 0;         // of the last segment in the file
  uint64_t memory_end = 0;       // behind the last segment and its zeroed data, from the kernel's first byte
  uint64_t initialised_end = 0;  // the same without zeroed data
};

using Segments = std::vector<Elf64_Phdr>;

Segments LoadedSegments(Kernel& kernel) {
  const Elf64_Ehdr header = kernel.header();
  auto* all = kernel.At<Elf64_Phdr>(header.e_phoff, header.e_phnum);
  Segments segments;
  std::copy_if(all, all + header.e_phnum, std::back_inserter(segments),
               [](const Elf64_Phdr& segment) { return segment.p_type == PT_LOAD; });
  if (segments.empty()) fail("the kernel has no segments");
  return segments;
}

// The boot image moves the segments one after the other inside the buffer that the file was unpacked into.
Placement CheckSegments(Kernel& kernel, const Segments& segments) {
  const Elf64_Ehdr header = kernel.header();
  Placement placement;
  for (const Elf64_Phdr& segment : segments) {
    if (segment.p_align % kAlignment)
      fail("a segment is not aligned to 2 MB (link with -z max-page-size=0x200000)");
    if (segment.p_paddr < kLoadAddress) fail("a segment lies below the load address 0x%lx", kLoadAddress);
    // The lists hold virtual addresses, and the boot image finds their words by this one distance.
    if (segment.p_vaddr != kVirtualBase + segment.p_paddr)
      fail("the segment loaded at 0x%lx is linked at 0x%lx instead of 0x%lx", segment.p_paddr,
           segment.p_vaddr, kVirtualBase + segment.p_paddr);
    kernel.At<char>(segment.p_offset, segment.p_filesz);
    const uint64_t start = segment.p_paddr - kLoadAddress;
    placement.file_end = std::max(placement.file_end, segment.p_offset + segment.p_filesz);
    placement.memory_end = std::max(placement.memory_end, start + segment.p_memsz);
    placement.initialised_end = std::max(placement.initialised_end, start + segment.p_filesz);
    for (const Elf64_Phdr* later = &segment + 1; later < &segments.back() + 1; ++later)
      if (start < later->p_offset + later->p_filesz && later->p_offset < start + segment.p_filesz)
        fail("moving a segment to 0x%lx would overwrite a later one in the file", segment.p_paddr);
  }
  if (placement.initialised_end > placement.file_end) fail("the segments would overwrite the relocations");
  if (header.e_entry < kLoadAddress || header.e_entry - kLoadAddress >= placement.initialised_end)
    fail("the entry point 0x%lx is not the physical address of code", header.e_entry);
  return placement;
}

struct Relocations {
  std::vector<uint32_t> words64, inverse32, words32;
};

// The word to be changed must lie in what the file holds of its section's segment.
void CheckPlace(const Elf64_Rela& entry, const Elf64_Shdr& section, const Segments& segments) {
  const auto segment = std::ranges::find_if(
      segments, [&](const Elf64_Phdr& s) { return section.sh_addr - s.p_vaddr < s.p_memsz; });
  if (segment == segments.end()) fail("a relocation at 0x%lx is outside of the kernel", entry.r_offset);
  const uint64_t size = ELF64_R_TYPE(entry.r_info) == R_X86_64_64 ? 8 : 4;
  const uint64_t offset = entry.r_offset - segment->p_vaddr;
  if (offset > segment->p_filesz || size > segment->p_filesz - offset)
    fail("a relocation at 0x%lx is outside of the segment loaded at 0x%lx", entry.r_offset, segment->p_paddr);
}

Relocations CollectRelocations(Kernel& kernel, const Segments& segments) {
  const Elf64_Ehdr header = kernel.header();
  auto* sections = kernel.At<Elf64_Shdr>(header.e_shoff, header.e_shnum);
  Relocations found;
  bool any = false;
  for (auto* section = sections; section < sections + header.e_shnum; ++section) {
    if (section->sh_type != SHT_RELA || section->sh_info >= header.e_shnum) continue;
    if (!(sections[section->sh_info].sh_flags & SHF_ALLOC)) continue;
    if (section->sh_link >= header.e_shnum) fail("a relocation section names no symbols");
    any = true;
    const Elf64_Shdr& symbol_table = sections[section->sh_link];
    const uint64_t symbol_count = symbol_table.sh_size / sizeof(Elf64_Sym);
    auto* symbols = kernel.At<Elf64_Sym>(symbol_table.sh_offset, symbol_count);
    const uint64_t count = section->sh_size / sizeof(Elf64_Rela);
    auto* entries = kernel.At<Elf64_Rela>(section->sh_offset, count);
    for (auto* entry = entries; entry < entries + count; ++entry) {
      if (ELF64_R_SYM(entry->r_info) >= symbol_count) fail("a relocation names no symbol");
      // A weak symbol that is not defined stays 0, and so does not move with the kernel either.
      const auto section_index = symbols[ELF64_R_SYM(entry->r_info)].st_shndx;
      const bool absolute = section_index == SHN_ABS || section_index == SHN_UNDEF;
      const auto address = uint32_t(entry->r_offset);
      switch (ELF64_R_TYPE(entry->r_info)) {
        case R_X86_64_NONE:
          continue;
        case R_X86_64_64:
          if (!absolute) found.words64.push_back(address);
          break;
        case R_X86_64_32:
        case R_X86_64_32S:
          if (!absolute) found.words32.push_back(address);
          break;
        case R_X86_64_PC32:
        case R_X86_64_PLT32:
          if (absolute) found.inverse32.push_back(address);
          break;
        case R_X86_64_PC64:
          if (!absolute) break;
          [[fallthrough]];
        default:
          fail("relocation type %lu at 0x%lx is not supported", ELF64_R_TYPE(entry->r_info), entry->r_offset);
      }
      CheckPlace(*entry, sections[section->sh_info], segments);
    }
  }
  if (!any) fail("the kernel has no relocations (link with -q)");
  for (auto* list : {&found.words64, &found.inverse32, &found.words32}) std::sort(list->begin(), list->end());
  return found;
}

void Write(const char* path, const std::string& content) {
  std::ofstream file(path, std::ios::binary);
  file << content;
  if (!file.flush()) fail("cannot write %s", path);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) fail("usage: mkpayload KERNEL PAYLOAD HEADER");
  Kernel kernel(argv[1]);
  const Segments segments = LoadedSegments(kernel);
  const Placement placement = CheckSegments(kernel, segments);
  const Relocations relocations = CollectRelocations(kernel, segments);

  // Sections serve the linker and debuggers only.
  Elf64_Ehdr& header = kernel.header();
  header.e_shoff = header.e_shnum = header.e_shstrndx = 0;
  std::string payload(kernel.bytes_.data(), placement.file_end);
  payload.resize((payload.size() + 3) & ~size_t{3});
  const auto append = [&](const std::vector<uint32_t>& words) {
    payload.append(4, '\0');
    payload.append(reinterpret_cast<const char*>(words.data()), words.size() * 4);
  };
  append(relocations.words64);
  append(relocations.inverse32);
  append(relocations.words32);
  if (std::max(payload.size(), placement.memory_end) > kVirtualRoom) fail("the kernel is too large");
  Write(argv[2], payload);

  const auto pages = [](uint64_t size) { return (size + 0xfff) & ~uint64_t{0xfff}; };
  char text[200];
  snprintf(text, sizeof(text),
           "#define UNPACKED_SIZE 0x%zx\n#define MEMORY_SPAN 0x%lx\n#define RELOCATION_SPAN 0x%lx\n",
           payload.size(), pages(placement.memory_end), placement.initialised_end);
  Write(argv[3], text);
}
