// Kernels that could not be placed or relocated must fail the build: at boot nobody would see why.
#include <elf.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstdio>
#include <string>

namespace {

constexpr uint64_t kBase = 0xffffffff80000000, kText = 0x1000000, kData = 0x1200000, kAlign = 0x200000;

// A whole ELF file: code at 16 MB, and at 18 MB data whose last word holds an address.
struct Kernel {
  // The object is written to the file byte by byte, so offsets of members serve as file offsets.
  Elf64_Ehdr header{};
  Elf64_Phdr text{PT_LOAD, PF_X, kAlign, kBase + kText, kText, 16, 16, kAlign};
  // 16 bytes come from the file and 16 more are zeroed memory.
  Elf64_Phdr data{PT_LOAD, PF_W, 2 * kAlign, kBase + kData, kData, 16, 32, kAlign};
  Elf64_Shdr sections[4] = {};
  Elf64_Sym symbol{};
  // The 8-byte word at offset 8 ends exactly at the 16 bytes in the file; one byte further, only 7
  // would be left.
  Elf64_Rela relocation{kBase + kData + 8, ELF64_R_INFO(0, R_X86_64_64), 0};

  Kernel() {
    header = {.e_ident = {ELFMAG0, ELFMAG1, ELFMAG2, ELFMAG3, ELFCLASS64},
              .e_type = ET_EXEC,
              .e_machine = EM_X86_64,
              .e_version = EV_CURRENT,
              .e_entry = kText,
              .e_phoff = offsetof(Kernel, text),
              .e_shoff = offsetof(Kernel, sections),
              .e_flags = 0,
              .e_ehsize = sizeof(header),
              .e_phentsize = sizeof(text),
              .e_phnum = 2,
              .e_shentsize = sizeof(Elf64_Shdr),
              .e_shnum = 4,
              .e_shstrndx = 0};
    // SHF_ALLOC makes mkpayload look at this section's relocations, and the address selects the
    // segment they are checked against.
    sections[1] = {0, SHT_PROGBITS, SHF_ALLOC, data.p_vaddr, data.p_offset, 16, 0, 0, 8, 0};
    sections[2] = {0, SHT_SYMTAB, 0, 0, offsetof(Kernel, symbol), sizeof(symbol), 0, 0, 8, 0};
    // Link 2 names the symbol table, info 1 the section whose words are changed.
    sections[3] = {0, SHT_RELA, 0, 0, offsetof(Kernel, relocation), sizeof(relocation), 2, 1, 8, 0};
    // An ordinary section index: the symbol is neither undefined nor absolute, so its address
    // moves with the kernel.
    symbol.st_shndx = 1;
  }
};

// What mkpayload says; nothing exactly when it succeeds.
std::string Complaint(const Kernel& kernel) {
  // Without MFD_CLOEXEC the descriptor survives into the child, which opens it through /dev/fd.
  const int file = memfd_create("kernel", 0);
  EXPECT_EQ(write(file, &kernel, sizeof(kernel)), ssize_t{sizeof(kernel)});
  // Fills up with zeros to the end of the data segment, at 4 MB + 16; a p_filesz of 17 therefore
  // reaches past the end.
  EXPECT_EQ(ftruncate(file, 2 * kAlign + 16), 0);
  const std::string command =
      "'" MKPAYLOAD_PATH "' /dev/fd/" + std::to_string(file) + " /dev/null /dev/null 2>&1";
  FILE* output = popen(command.c_str(), "r");
  std::string text(500, '\0');
  text.resize(fread(text.data(), 1, text.size(), output));
  // A failure without a message is caught here, and so is a message with exit status 0.
  EXPECT_EQ(pclose(output) == 0, text.empty()) << text;
  close(file);
  return text;
}

TEST(Mkpayload, RefusesKernelsThatCannotBoot) {
  // The undamaged kernel must pass first, or a refusal below would not prove that the damage
  // caused it.
  ASSERT_EQ(Complaint(Kernel()), "");
  // Some refusals rest on unsigned wraparound: r_offset = kBase lies below the data segment, so
  // the difference becomes huge, and sh_addr = 0 falls into no segment. An e_shnum of 3 hides
  // section 3, the relocations. With p_offset = 0, moving the code to the start of the buffer
  // would hit the data's 16 bytes.
  const struct {
    void (*damage)(Kernel&);
    const char* complaint;
  } cases[] = {
      {[](Kernel& k) { k.data.p_vaddr += 256 << 20; },
       "the segment loaded at 0x1200000 is linked at 0xffffffff91200000 instead of 0xffffffff81200000"},
      {[](Kernel& k) { k.relocation.r_offset += 256 << 20; },
       "a relocation at 0xffffffff91200008 is outside of the segment loaded at 0x1200000"},
      {[](Kernel& k) { k.relocation.r_offset += 1; }, "outside of the segment loaded at 0x1200000"},
      {[](Kernel& k) { k.relocation.r_offset = kBase; }, "outside of the segment loaded at 0x1200000"},
      {[](Kernel& k) { k.sections[1].sh_addr = 0; }, "outside of the kernel"},
      {[](Kernel& k) { k.relocation.r_info = R_X86_64_GOTPCREL; }, "relocation type 9"},
      {[](Kernel& k) { k.header.e_shnum = 3; }, "no relocations"},
      {[](Kernel& k) { k.header.e_entry += kBase; }, "not the physical address of code"},
      {[](Kernel& k) { k.header.e_type = ET_DYN; }, "not an x86-64 ELF executable"},
      {[](Kernel& k) { k.text.p_paddr = kAlign; }, "below the load address"},
      {[](Kernel& k) { k.data.p_align = 0x1000; }, "not aligned to 2 MB"},
      {[](Kernel& k) { k.data.p_filesz = 17; }, "cut off"},
      {[](Kernel& k) { k.data.p_offset = 0; }, "would overwrite a later one"},
      {[](Kernel& k) { k.data.p_memsz = 1 << 30; }, "too large"},
  };
  for (const auto& c : cases) {
    // A fresh kernel for each case, so that damages do not add up.
    Kernel kernel;
    c.damage(kernel);
    EXPECT_THAT(Complaint(kernel), testing::HasSubstr(c.complaint));
  }
}

}  // namespace
