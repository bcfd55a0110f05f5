// The 32-bit code of confidential guests runs in an emulator; the instructions that only such a guest's
// processor knows are carried out here.
#include <gtest/gtest.h>
#include <unicorn/unicorn.h>

#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "boot/guest/guest.h"
#include "boot/lib/hw.h"

namespace boot {
extern "C" uint64_t cbit_check_word;

namespace {

using Events = std::vector<std::string>;

// Reaching kReturn ends a run. The image is placed at a low address because 32-bit code cannot
// reach where the test program is loaded.
constexpr uint32_t kReturn = 0x1000, kStackTop = 0x9000, kImage = 0x10000000;

// Copies the two pages that start where sev_cbit_position lies into a 32-bit emulator and runs
// functions there. A hook before each instruction lets carry_out play processor and hypervisor,
// and what it sees of interest goes into `events` in order.
struct Guest32 : ::testing::Test {
  uc_engine* emulator = nullptr;
  uint64_t image_base;
  // Emulator address of each instruction that cut_out replaced, with its original bytes.
  std::map<uint32_t, std::string> unknown;
  // Only the low six bits of EBX, 0x33, are the position; the bits above are set to show that they
  // are masked off.
  std::map<uint32_t, hw::Cpuid> leaves = {{0x80000000, {0x8000001f, 0, 0, 0}},
                                          {0x8000001f, {2, 0xfff33, 0, 0}}};
  // The GHCB register serves both ways: the code writes a request into it, and after the exit
  // finds the answer there.
  uint64_t sev_status = 1, ghcb_msr = 0;
  bool ready = true;       // RDRAND fails every other time
  bool scrambled = false;  // what the new page tables make of memory
  Events events;

  Guest32() {
    EXPECT_EQ(uc_open(UC_ARCH_X86, UC_MODE_32, &emulator), UC_ERR_OK);
    uc_mem_map(emulator, kReturn, 0x1000, UC_PROT_ALL);
    uc_mem_map(emulator, kStackTop - 0x4000, 0x5000, UC_PROT_ALL);
    // Code and data keep their distance, as in the image.
    image_base = reinterpret_cast<uint64_t>(&sev_cbit_position) & ~uint64_t{0xfff};
    uc_mem_map(emulator, kImage, 0x2000, UC_PROT_ALL);
    uc_mem_write(emulator, kImage, reinterpret_cast<void*>(image_base), 0x2000);
    // RDRAND into ECX, RDRAND into EBX, and VMGEXIT.
    for (const char* code : {"\x0f\xc7\xf1", "\x0f\xc7\xf3", "\xf3\x0f\x01\xd9"}) cut_out(code);
    // If both words lie in one page the second mapping is refused, which does no harm as the first
    // covers it.
    for (const uint64_t* data : {&sev_status_bits, &cbit_check_word})
      uc_mem_map(emulator, at(data) & ~0xfff, 0x1000, UC_PROT_ALL);
    uc_hook hook;
    // A range that begins at 1 and ends at 0 means all addresses to Unicorn.
    uc_hook_add(emulator, &hook, UC_HOOK_CODE, reinterpret_cast<void*>(&Guest32::on_instruction), this, 1, 0);
  }
  ~Guest32() { uc_close(emulator); }

  // Turns an address of the test program into one of the emulator, with the distance from
  // image_base kept so that relative references in the copied code still hit their targets.
  uint32_t at(const void* symbol) { return reinterpret_cast<uint64_t>(symbol) - image_base + kImage; }
  uint32_t get(int reg) {
    uint32_t value;
    uc_reg_read(emulator, reg, &value);
    return value;
  }
  void set(int reg, uint32_t value) { uc_reg_write(emulator, reg, &value); }
  void store(uint32_t address, uint32_t value) { uc_mem_write(emulator, address, &value, 4); }
  uint32_t load(uint32_t address) {
    uint32_t value;
    uc_mem_read(emulator, address, &value, 4);
    return value;
  }

  void answer_msr_request() {
    // Code 4 asks for CPUID: the upper half names the leaf and bits 30 and 31 the register. For
    // EBX of leaf 0x8000001f the answer has 0xfff33 in the upper half and 0x40000005 in the lower,
    // 5 being the code of a reply.
    EXPECT_EQ(ghcb_msr & 0x3fffffff, 4u);
    const hw::Cpuid leaf = leaves[ghcb_msr >> 32];
    const uint32_t values[] = {leaf.eax, leaf.ebx, leaf.ecx, leaf.edx};
    ghcb_msr = uint64_t{values[ghcb_msr >> 30 & 3]} << 32 | (ghcb_msr & 0xc0000000) | 5;
  }

  // True when the instruction is done.
  bool carry_out(const std::string& code) {
    const auto is = [&](const char* prefix) { return code.compare(0, strlen(prefix), prefix) == 0; };
    if (is("0fa2")) {
      const hw::Cpuid leaf = leaves[get(UC_X86_REG_EAX)];
      set(UC_X86_REG_EAX, leaf.eax);
      set(UC_X86_REG_EBX, leaf.ebx);
      set(UC_X86_REG_ECX, leaf.ecx);
      set(UC_X86_REG_EDX, leaf.edx);
    } else if (is("0f32")) {
      // The first number is the SEV status MSR; any other read gets the GHCB register.
      const uint64_t value = get(UC_X86_REG_ECX) == 0xc0010131 ? sev_status : ghcb_msr;
      set(UC_X86_REG_EAX, value);
      set(UC_X86_REG_EDX, value >> 32);
    } else if (is("0f30")) {
      EXPECT_EQ(get(UC_X86_REG_ECX), 0xc0010130u);
      ghcb_msr = uint64_t{get(UC_X86_REG_EDX)} << 32 | get(UC_X86_REG_EAX);
    } else if (is("f30f01d9")) {
      // 0x100 is the request to end the guest, with reason set and code zero; anything else has to
      // be a CPUID request.
      ghcb_msr == 0x100 ? events.push_back("terminated") : answer_msr_request();
    } else if (is("0fc7f3") || is("0fc7f1")) {
      // As `ready` starts out true, the first attempt fails with the carry flag clear and the
      // second succeeds, so the code under test has to retry.
      ready = !ready;
      set(UC_X86_REG_EFLAGS, ready ? 3 : 2);
      if (ready) set(is("0fc7f3") ? UC_X86_REG_EBX : UC_X86_REG_ECX, 0x1234);
    } else if (is("0f20c2")) {
      set(UC_X86_REG_EDX, 0x11);
    } else if (is("0f22c0")) {
      // Paging and protected mode together; EDX still holds the 0x11 that CR0 was read as, and it
      // must be written back afterwards.
      EXPECT_EQ(get(UC_X86_REG_EAX), 0x80000001u);
      events.push_back("paging on");
      // Changes the upper half of the word as if the new tables read it without the right
      // encryption bit.
      if (scrambled) store(at(&cbit_check_word) + 4, 7);
    } else if (is("0f22c2")) {
      EXPECT_EQ(get(UC_X86_REG_EDX), 0x11u);
      events.push_back("paging off");
    } else if (is("f4")) {
      events.push_back("halted");
      uc_emu_stop(emulator);
      return false;
    } else if (is("cf")) {
      // IRET ends the run without being carried out, so the test can still look at the frame on
      // the stack.
      uc_emu_stop(emulator);
      return false;
    } else {
      // An instruction not listed here is left to the emulator.
      return false;
    }
    return true;
  }
  // The emulator does not know every instruction: these are cut out of its copy and remembered.
  void cut_out(const std::string& instruction) {
    std::string code(0x2000, 0);
    uc_mem_read(emulator, kImage, code.data(), code.size());
    for (size_t at = 0; (at = code.find(instruction, at)) != code.npos; at += instruction.size()) {
      unknown[kImage + at] = instruction;
      // Replaced by as many NOPs, so that no other instruction moves.
      uc_mem_write(emulator, kImage + at, std::string(instruction.size(), '\x90').data(), instruction.size());
    }
  }
  static void on_instruction(uc_engine*, uint64_t address, uint32_t size, Guest32* self) {
    std::string bytes(size, 0), code;
    uc_mem_read(self->emulator, address, bytes.data(), size);
    // The emulator sees a NOP at this place; the remembered bytes say what really stood there.
    if (auto found = self->unknown.find(address); found != self->unknown.end()) bytes = found->second;
    for (uint8_t byte : bytes) code += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    // Goes past the full original length, over the remaining NOPs as well. When carry_out returns
    // false the instruction pointer stays as it is.
    if (self->carry_out(code)) self->set(UC_X86_REG_EIP, address + bytes.size());
  }

  void run(void (*function)(), uint32_t stack) {
    static constexpr int kKept[] = {UC_X86_REG_EBX, UC_X86_REG_ECX, UC_X86_REG_EDX,
                                    UC_X86_REG_ESI, UC_X86_REG_EDI, UC_X86_REG_EBP};
    // Each register gets a value of its own, so that one lost or swapped with another shows up.
    for (int reg : kKept) set(reg, 0x100 + reg);
    set(UC_X86_REG_ESP, stack);
    set(UC_X86_REG_EFLAGS, 3);
    events.clear();
    // The limit of 10,000 instructions ends a loop that would not stop by itself.
    EXPECT_EQ(uc_emu_start(emulator, at(reinterpret_cast<void*>(function)), kReturn, 0, 10'000), UC_ERR_OK);
    // Code that halted did not return, so it owes nobody its registers. EBX is not in the list
    // below because the CPUID handler has to change it.
    if (!events.empty() && events.back() == "halted") return;
    for (int reg : {UC_X86_REG_ESI, UC_X86_REG_EDI, UC_X86_REG_EBP}) EXPECT_EQ(get(reg), 0x100u + reg);
  }
  uint32_t call(void (*function)()) {
    // Stands in for the return address that a call instruction would have pushed.
    store(kStackTop - 4, kReturn);
    run(function, kStackTop - 4);
    return get(UC_X86_REG_EAX);
  }
};

TEST_F(Guest32, FindsTheEncryptionBit) {
  EXPECT_EQ(call(sev_cbit_position), 0x33u);
  EXPECT_EQ(get(UC_X86_REG_EBX), 0x100u + UC_X86_REG_EBX);
  sev_status = 0;
  EXPECT_EQ(call(sev_cbit_position), 0u);
  sev_status = 1;
  leaves[0x8000001f].eax = 1;
  EXPECT_EQ(call(sev_cbit_position), 0u);
  leaves[0x8000001f].eax = 2;
  // The highest leaf is now one short of the SEV leaf, which must not be asked, whatever it would
  // say.
  leaves[0x80000000].eax = 0x8000001e;
  EXPECT_EQ(call(sev_cbit_position), 0u);
}

TEST_F(Guest32, RefusesImpossiblePositions) {
  // The two ends of the range that would put the bit in the lower half of a page table entry.
  for (const uint32_t position : {0, 31}) {
    leaves[0x8000001f].ebx = 0xfff00 | position;
    call(sev_cbit_position);
    EXPECT_EQ(events, (Events{"terminated", "halted"})) << position;
  }
}

TEST_F(Guest32, ChecksTheEncryptionBit) {
  call(verify_cbit_32);
  EXPECT_EQ(events, Events{});  // no such guest
  store(at(&sev_status_bits), 1);
  call(verify_cbit_32);
  EXPECT_EQ(events, (Events{"paging on", "paging off"}));
  // The return address has been popped, so the function left the stack balanced.
  EXPECT_EQ(get(UC_X86_REG_ESP), kStackTop);
  scrambled = true;
  call(verify_cbit_32);
  EXPECT_EQ(events, (Events{"paging on", "halted"}));
}

TEST_F(Guest32, AnswersCpuid) {
  // Builds the stack of a #VC exception: the exit code on top and above it the address of the
  // instruction. True means that the handler neither ended the guest nor halted.
  const auto interrupt = [&](uint32_t exit_code, uint32_t leaf) {
    set(UC_X86_REG_EAX, leaf);
    store(kStackTop - 16, exit_code);
    store(kStackTop - 12, 0x5000);
    run(vc_handler_32, kStackTop - 16);
    return events.empty();
  };
  leaves[5] = {1, 2, 3, 4};
  // In memory these are the bytes 0f a2, the CPUID instruction.
  store(0x5000, 0xa20f);
  ASSERT_TRUE(interrupt(0x72, 5));
  EXPECT_EQ(get(UC_X86_REG_EAX), 1u);
  EXPECT_EQ(get(UC_X86_REG_EBX), 2u);
  EXPECT_EQ(get(UC_X86_REG_ECX), 3u);
  EXPECT_EQ(get(UC_X86_REG_EDX), 4u);
  // The handler has dropped the exit code and stands before IRET, with the return address on top,
  // moved on by the two bytes of CPUID.
  EXPECT_EQ(get(UC_X86_REG_ESP), kStackTop - 12);
  EXPECT_EQ(load(kStackTop - 12), 0x5002u);
  EXPECT_TRUE(interrupt(0x72, 0x80000000));
  EXPECT_TRUE(interrupt(0x72, 0x8000001f));
  // 0x7b is the exit code for port access, which this handler does not serve.
  EXPECT_FALSE(interrupt(0x7b, 5));
  // Answers that would hide SEV from the guest, a highest leaf that is too low or a missing
  // feature bit, are refused.
  leaves[0x80000000].eax = 0x8000001e;
  leaves[0x8000001f].eax = 1;
  EXPECT_FALSE(interrupt(0x72, 0x80000000));
  EXPECT_FALSE(interrupt(0x72, 0x8000001f));
  EXPECT_EQ(events, (Events{"terminated", "halted"}));
  store(0x5000, 0x320f);  // the hypervisor made the exception up
  EXPECT_FALSE(interrupt(0x72, 5));
}

}  // namespace
}  // namespace boot
