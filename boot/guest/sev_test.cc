/*
 * Runs the 64-bit guest code against a simulated processor and hypervisor. A test sets registers
 * and CPUID answers in the SevGuest fixture, calls `start` where the GHCB page is needed, and lets
 * `serve` answer the exits made through it. It then compares the recorded calls and page changes,
 * or uses `ending` to get the pair of numbers with which the guest gave up. The tests go from
 * setup over the #VC handlers to page states.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "boot/guest/ghcb.h"
#include "boot/tests/simulated/sev_guest.h"

namespace boot {
namespace {

using Reason = std::optional<std::pair<int, int>>;

TEST_F(SevGuest, HypervisorMustFit) {
  // An absent ending means that setup must succeed with the given protocol version. With status 3
  // an offer of 1 to 5 settles on version 2, while 3 to 5 has nothing in common with the guest;
  // the SNP rows also need version 2, the right feature bit and the highest privilege.
  struct Case {
    uint64_t status, lowest, highest, features;
    bool vmpl0;
    Reason ending;
    uint64_t version;
  } cases[] = {{0, 1, 1, 0, true, {}, 0},       {1, 1, 1, 0, true, {}, 0},
               {3, 1, 5, 0, true, {}, 2},       {3, 1, 1, 0, true, {}, 1},
               {3, 3, 5, 0, true, {{0, 1}}, 0}, {3, 0, 0, 0, true, {{0, 1}}, 0},
               {7, 1, 2, 1, true, {}, 2},       {7, 1, 1, 1, true, {{0, 2}}, 0},
               {7, 1, 2, 2, true, {{0, 2}}, 0}, {7, 1, 2, 1, false, {{1, 3}}, 0}};
  for (const Case& c : cases) {
    reset();
    lowest = c.lowest, highest = c.highest, features = c.features;
    machine.msr[0xc0010131] = c.status;
    machine.rmpadjust = [&](uint64_t address, bool large, uint64_t attributes) -> uint32_t {
      // The trial may touch only the GHCB page, as one small page, and with attribute 1 take the
      // rights of level 1 away.
      EXPECT_TRUE(is_ghcb_page(address) && !large && attributes == 1);
      // Any non-zero result stands for a guest that does not run at the most privileged level.
      return c.vmpl0 ? 0 : 2;
    };
    if (c.ending) {
      EXPECT_EQ(ending([&] { sev_guest_setup(&params); }), c.ending) << c.status;
    } else {
      sev_guest_setup(&params);
      EXPECT_EQ(ghcb_protocol_version, c.version);
      EXPECT_EQ(cbit_mask, c.status ? kCbit : 0);
      EXPECT_EQ(sev_status_bits, c.status);
    }
  }
  reset();
  // With the SEV bit gone from the CPUID leaf, setup returns before it takes over the status
  // register.
  sev_leaf_eax = 0;
  sev_guest_setup(&params);
  EXPECT_EQ(sev_status_bits, 0u);
}

// The same 40 bytes as cc_blob in fewer members: `version` and the two sizes each also cover the
// reserved member beside them, which therefore stays zero.
struct Blob {
  uint32_t magic = 0x45444d41, version = 0;
  uint64_t secrets = 0, secrets_size = 0;
  uint64_t table, table_size = 4096;
};

TEST_F(SevGuest, AnnouncedSnpIsCheckedAgainstTheProcessor) {
  cpuid_table table{};
  table.count = 1;
  const auto set_up = [&](Blob blob) {
    // The blob's address has 32 bits.
    memcpy(&machine.low[0x30000], &blob, sizeof(blob));
    // Header and address lie back to back, since the address is read right behind the header.
    // Being static, the node outlives the call, as params keep pointing at it.
    static struct {
      setup_data head;
      uint32_t address;
    } node{{0, kSetupCcBlob, 4}, 0x30000};
    params.hdr.setup_data = reinterpret_cast<uint64_t>(&node);
    // A leftover value that setup has to replace.
    params.cc_blob_address = 7;
    sev_guest_setup(&params);
  };
  const auto address = reinterpret_cast<uint64_t>(&table);
  machine.msr[0xc0010131] = 7;
  set_up({.table = address});
  EXPECT_EQ(params.cc_blob_address, 0x30000u);
  EXPECT_EQ(cpuid_table_snapshot.count, 1u);
  EXPECT_EQ(ending([&] { set_up({.magic = 1, .table = address}); }), (Reason{{0, 2}}));
  // The reason {1, 4} is for a table that cannot be used: at address zero, in a block of fewer
  // than 4096 bytes, or with 65 entries.
  EXPECT_EQ(ending([&] { set_up({.table = 0}); }), (Reason{{1, 4}}));
  EXPECT_EQ(ending([&] { set_up({.table = address, .table_size = 4095}); }), (Reason{{1, 4}}));
  table.count = 65;
  EXPECT_EQ(ending([&] { set_up({.table = address}); }), (Reason{{1, 4}}));
  table.count = 1;
  machine.msr[0xc0010131] = 3;  // announced, but not there: a plain fatal error
  EXPECT_EQ(ending([&] { set_up({.table = address}); }), Reason{});
}

TEST_F(SevGuest, TablesThatDoNotDecryptStopTheBoot) {
  machine.random = {5, 6};
  machine.msr[0xc0010131] = 1;
  sev_guest_setup(&params);
  std::vector<uint64_t> tables;
  // Reads memory as it is, like tables with the encryption bit in the right place.
  machine.read_through_tables = [&](uint64_t top, uint64_t address) {
    tables.push_back(top);
    return *reinterpret_cast<uint64_t*>(address);
  };
  EXPECT_EQ(verify_cbit_64(0x5000), 0x5000u);
  EXPECT_EQ(tables, std::vector<uint64_t>{0x5000});
  // The first check drew 5 and this one draws 6, so the number read back is that of the earlier
  // check and the processor has to halt.
  machine.read_through_tables = [&](uint64_t, uint64_t) { return 5; };
  EXPECT_THROW(verify_cbit_64(0x5000), Halted);
}

// ---- #VC ----------------------------------------------------------------------------------------

struct Vc : SevGuest {
  exception_frame frame{};
  std::vector<uint8_t> code;

  // Puts the instruction where the frame points. The NOPs behind it give the decoder enough bytes
  // to read past a short instruction.
  void instruction(std::initializer_list<uint8_t> bytes) {
    code = bytes;
    code.resize(32, 0x90);
    frame.ip = reinterpret_cast<uint64_t>(code.data());
  }
  // How far the handler has moved the instruction pointer: the instruction's length once it is
  // done, zero while it is to be run again.
  uint64_t passed() { return frame.ip - reinterpret_cast<uint64_t>(code.data()); }
  void add_leaf(uint32_t leaf, uint32_t subleaf, hw::Cpuid values, uint64_t xcr0 = 0) {
    cpuid_table_snapshot.entries[cpuid_table_snapshot.count++] = {
        leaf, subleaf, xcr0, 0, values.eax, values.ebx, values.ecx, values.edx, 0};
  }
  void use_table() {  // as loaded from the firmware
    static cpuid_table copy;
    // The entries were added straight to the snapshot that loading fills in, so a copy keeps
    // source and destination apart.
    copy = cpuid_table_snapshot;
    load_cpuid_table(reinterpret_cast<uint64_t>(&copy), 4096);
  }
  std::vector<uint64_t> cpuid(void (*handler)(exception_frame*, uint64_t), uint64_t leaf,
                              uint64_t subleaf = 0) {
    instruction({0x0f, 0xa2});
    frame.rax = leaf;
    frame.rcx = subleaf;
    // 0x72 is the exit code for CPUID.
    handler(&frame, 0x72);
    EXPECT_EQ(passed(), 2u);
    return {frame.rax, frame.rbx, frame.rcx, frame.rdx};
  }
};

TEST_F(Vc, CpuidWithoutATable) {
  using Values = std::vector<uint64_t>;
  EXPECT_EQ(cpuid(early_vc_handler, 2), (Values{live.eax, live.ebx, live.ecx, live.edx}));
  // Cannot be asked for this way.
  EXPECT_EQ(ending([&] { cpuid(early_vc_handler, 7, 1); }), (Reason{{0, 0}}));
  // As the highest extended leaf, 0x8000001e would deny that the SEV leaf exists, and the guest
  // ends sooner than believe it. The next check does the same with a SEV leaf that lacks the
  // feature bit.
  live.eax = 0x8000001e;
  EXPECT_EQ(ending([&] { cpuid(early_vc_handler, 0x80000000); }), (Reason{{0, 0}}));
  live.eax = 1;
  EXPECT_EQ(ending([&] { cpuid(early_vc_handler, 0x8000001f); }), (Reason{{0, 0}}));
  // RDTSC, while the exit code claims CPUID: the handler compares the two.
  instruction({0x0f, 0x31});
  EXPECT_EQ(ending([&] { early_vc_handler(&frame, 0x72); }), (Reason{{0, 0}}));
  instruction({0x0f, 0xa2});
  // The early handler serves CPUID alone, not the time stamp.
  EXPECT_EQ(ending([&] { early_vc_handler(&frame, 0x6e); }), (Reason{{0, 0}}));

  status = 3;
  start();
  serve = [](ghcb* page) {
    EXPECT_EQ(page->xcr0, 1u);
    // Moving the leaf to the upper half shows that the handler takes over all 64 bits of the
    // answer.
    ghcb_set(page, &ghcb::rax, page->rax << 32);
    for (ghcb_field field : {&ghcb::rbx, &ghcb::rcx, &ghcb::rdx}) ghcb_set(page, field, 9);
  };
  EXPECT_EQ(cpuid(boot_vc_handler, 7, 1), (Values{uint64_t{7} << 32, 9, 9, 9}));
  // The registers are not marked as given then, and the handler must not use them.
  serve = nullptr;  // no answers
  EXPECT_EQ(ending([&] { cpuid(boot_vc_handler, 7, 1); }), (Reason{{0, 0}}));
}

TEST_F(Vc, CpuidFromTheTable) {
  using Values = std::vector<uint64_t>;
  add_leaf(0, 0, {0x1f, 0, 0, 0});
  add_leaf(0x80000000, 0, {0x80000008, 0, 0, 0});
  add_leaf(1, 0, {1, 0x01020304, 5, 0x200});
  add_leaf(7, 0, {0, 2, 0x10, 4});
  add_leaf(0xb, 1, {1, 2, 3, 4});
  // Both entries are for subleaf 0 but with different XCR0 values. The one made for 1 must be
  // chosen, which the 2 in ECX alone would not show; the size in EBX is worked out anew in any
  // case.
  add_leaf(0xd, 0, {7, 1, 2, 3}, 7);  // not for minimal features
  add_leaf(0xd, 0, {7, 0, 2, 3}, 1);
  add_leaf(0xd, 1, {0xf, 0, 2, 3}, 3);
  add_leaf(0xd, 2, {0x100, 0x240, 0, 0});
  add_leaf(0xd, 9, {8, 0xa80, 0, 0});
  add_leaf(0xd, 9, {8, 0xa80, 0, 0});  // listed twice, counted once
  add_leaf(0xd, 11, {0x10, 0, 1, 0});
  add_leaf(0x8000001e, 0, {1, 0x202, 0x303, 4});
  use_table();
  // The same answers are expected of both handlers, whether they reach the hypervisor through the
  // MSR or through the GHCB page.
  for (auto handler : {early_vc_handler, boot_vc_handler}) {
    if (handler == boot_vc_handler) {
      status = 7;
      params.hdr.setup_data = 0;
      start();
      serve = [this](ghcb* page) {
        ghcb_set(page, &ghcb::rax, live.eax);
        ghcb_set(page, &ghcb::rbx, live.ebx);
        ghcb_set(page, &ghcb::rcx, live.ecx);
        ghcb_set(page, &ghcb::rdx, live.edx);
      };
    }
    machine.cr4 = 0;
    // The table supplies this leaf except for two parts: the top byte of EBX, the APIC number,
    // becomes 0x22 in place of 0x01, and bit 9 of EDX is no longer set.
    EXPECT_EQ(cpuid(handler, 1), (Values{1, 0x22020304, 5, 0}));
    EXPECT_EQ(cpuid(handler, 7), (Values{0, 2, 0, 4}));
    // With no extended state enabled 0x240 bytes remain: 512 of legacy area and a header of 64.
    EXPECT_EQ(cpuid(handler, 0xd, 0), (Values{7, 0x240, 2, 3}));
    // Bit 18 turns XSAVE on and bit 22 protection keys. CPUID reports both back, in bit 27 of ECX
    // for leaf 1 and bit 4 of ECX for leaf 7.
    machine.cr4 = 1 << 18 | 1 << 22;
    machine.xcr0 = 7;
    // Enables the supervisor state of subleaf 11, which counts only in the compacted size.
    machine.msr[0xda0] = 1 << 11;
    EXPECT_EQ(cpuid(handler, 1), (Values{1, 0x22020304, 5 | 1 << 27, 0}));
    EXPECT_EQ(cpuid(handler, 7), (Values{0, 2, 0x10, 4}));
    EXPECT_EQ(cpuid(handler, 0xb, 1), (Values{1, 2, 3, live.edx}));
    // State 2 lies at offset 0x240 and is 0x100 bytes long, so the area ends at 0x340.
    EXPECT_EQ(cpuid(handler, 0xd, 0), (Values{7, 0x340, 2, 3}));
    // The compacted size adds up the lengths: 0x240 and 0x100 and the 0x10 of supervisor state
    // give 0x350.
    EXPECT_EQ(cpuid(handler, 0xd, 1), (Values{0xf, 0x350, 2, 3}));
    EXPECT_EQ(cpuid(handler, 0xd, 2), (Values{0x100, 0x240, 0, 0}));
    machine.xcr0 = 0x207;
    // Bit 9 is on as well now. Its state lies at 0xa80 with 8 bytes, so the area ends at 0xa88,
    // with the gap before it included.
    EXPECT_EQ(cpuid(handler, 0xd, 0), (Values{7, 0xa88, 2, 3}));
    machine.xcr0 = 0x27;  // a feature that the table does not know
    EXPECT_EQ(ending([&] { cpuid(handler, 0xd, 0); }), (Reason{{0, 0}}));
    // A leaf that the table does not list reads as zeros, as does the next one, which is beyond
    // the highest.
    EXPECT_EQ(cpuid(handler, 0x80000005), (Values{0, 0, 0, 0}));
    EXPECT_EQ(cpuid(handler, 0x80000009), (Values{0, 0, 0, 0}));
    // EAX and the low bytes of EBX and ECX depend on the processor the code runs on, so they come
    // from the hypervisor; the rest is the table's.
    EXPECT_EQ(cpuid(handler, 0x8000001e), (Values{live.eax, 0x222, 0x333, 4}));
  }
}

TEST_F(Vc, TimeStampAndPorts) {
  status = 3;
  start();
  serve = [](ghcb* page) {
    ghcb_set(page, &ghcb::rax, 0x1122334455667788);
    ghcb_set(page, &ghcb::rdx, 3);
    ghcb_set(page, &ghcb::rcx, 4);
  };
  instruction({0x0f, 0x31});
  boot_vc_handler(&frame, 0x6e);
  EXPECT_EQ(frame.rdx, 3u);
  // Only RDTSCP delivers ECX. The 4 on the page must not reach the frame after a plain RDTSC.
  EXPECT_EQ(frame.rcx, 0u);
  instruction({0x0f, 0x01, 0xf9});
  boot_vc_handler(&frame, 0x87);
  EXPECT_EQ(frame.rcx, 4u);
  EXPECT_EQ(passed(), 3u);

  // In the description the port is in the upper half, bits 4 to 6 are the size in bytes and bit 0
  // means input. For in al, 0xa1 that is 0x00a1 above and 0x10 and 1 below, with 0x200 for 64-bit
  // addressing. The 0x48 prefix does not widen a port access past 4 bytes.
  const struct {
    std::initializer_list<uint8_t> code;
    uint32_t description;
    uint64_t sent, rax;
  } cases[] = {
      {{0xe4, 0xa1}, 0x00a10211, 0, 0x88},  // in al, 0xa1
      {{0xe5, 0x60}, 0x00600241, 0, 0x55667788},
      {{0x66, 0xed}, 0x03f80221, 0, 0x7788},
      {{0xe6, 0x80}, 0x00800210, 0xef, 0xcdef},
      {{0x48, 0xef}, 0x03f80240, 0xcdef, 0xcdef},
      {{0x66, 0xe7, 0x80}, 0x00800220, 0xcdef, 0xcdef},
  };
  for (const auto& c : cases) {
    instruction(c.code);
    frame.rax = 0xcdef;
    frame.rdx = 0x3f8;
    boot_vc_handler(&frame, 0x7b);
    EXPECT_EQ(passed(), c.code.size());
    EXPECT_EQ(frame.rax, c.rax) << std::hex << c.description;
    EXPECT_EQ(calls.back().exit_info_1, c.description);
    // The product is zero when RAX is not marked as given, so input rows also check that the
    // guest's own RAX is not handed out.
    EXPECT_EQ(calls.back().rax * ghcb_has(calls.back(), &ghcb::rax), c.sent);
    EXPECT_EQ(calls.back().protocol_version, 2);
  }

  instruction({0x0f, 0x31});  // not what the hypervisor says it is
  EXPECT_EQ(ending([&] { boot_vc_handler(&frame, 0x7b); }), (Reason{{0, 0}}));
  // An exit code that no handler takes.
  EXPECT_EQ(ending([&] { boot_vc_handler(&frame, 0x40); }), (Reason{{0, 0}}));
  // An error reported by the hypervisor ends the guest, although instruction and exit code now
  // agree.
  serve = [](ghcb* page) { page->exit_info_1 = 1; };
  EXPECT_EQ(ending([&] { boot_vc_handler(&frame, 0x6e); }), (Reason{{0, 0}}));
}

TEST_F(Vc, PortStringsGoInPieces) {
  status = 3;
  start();
  std::string text, sent;
  for (int i = 0; i < 3000; ++i) text += char(i * 7);
  serve = [&](ghcb* page) {
    EXPECT_EQ(page->scratch, reinterpret_cast<uint64_t>(page->shared_buffer));
    auto* buffer = reinterpret_cast<char*>(page->shared_buffer);
    // The second exit value is the number of units, and bits 4 to 6 of the first are the size of
    // one.
    const size_t bytes = calls.back().exit_info_2 * (calls.back().exit_info_1 >> 4 & 7);
    if (calls.back().exit_info_1 & 1) {
      memcpy(buffer, text.data(), bytes);
    } else {
      sent.append(buffer, bytes);
    }
  };
  instruction({0xf3, 0x6e});
  frame.rsi = reinterpret_cast<uint64_t>(text.data());
  frame.rcx = text.size();
  frame.rdx = 0x3f8;
  boot_vc_handler(&frame, 0x7b);
  // 2032 bytes fit into the shared buffer, which leaves 968 of the 3000.
  EXPECT_EQ(frame.rcx, 968u);
  // The instruction pointer stays until the count is used up, so the processor runs the
  // instruction again for the rest.
  EXPECT_EQ(passed(), 0u);
  // Port 0x3f8 in the upper half; in the lower, 0x10 is for units of one byte, 8 for repeated and
  // 4 for a string.
  EXPECT_EQ(calls.back().exit_info_1, 0x03f80e1cu);
  boot_vc_handler(&frame, 0x7b);
  EXPECT_EQ(passed(), 2u);
  EXPECT_EQ(sent, text);
  EXPECT_EQ(frame.rsi, reinterpret_cast<uint64_t>(text.data() + 3000));

  uint16_t words[4] = {};
  instruction({0xf3, 0x66, 0x6d});  // backwards
  // The direction flag: each word is stored below the one before.
  frame.flags = 1 << 10;
  frame.rdi = reinterpret_cast<uint64_t>(&words[3]);
  frame.rcx = 3;
  boot_vc_handler(&frame, 0x7b);
  // The first word sent lands in words[3] and the third in words[1]; RDI ends at words[0], which
  // must stay untouched.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(memcmp(&words[3 - i], &text[2 * i], 2), 0);
  EXPECT_EQ(words[0], 0);
  EXPECT_EQ(frame.rdi, reinterpret_cast<uint64_t>(&words[0]));
  EXPECT_EQ(passed(), 3u);
}

// ---- Pages --------------------------------------------------------------------------------------

struct Pages : SevGuest {
  std::vector<uint64_t> accepted;  // in pages of 4 KB
  std::vector<int> pieces;         // entries of each descriptor
  int large = 0;

  Pages() {
    machine.pvalidate = [this](uint64_t address, bool page_2mb, bool validate) -> hw::PvalidateResult {
      if (!validate) log.push_back("invalid " + std::to_string(address >> 12 & 0xffffffffff));
      // A large page counts as 512 entries, all with its starting address, so the size of the list
      // is the amount of memory in small pages.
      if (validate) accepted.insert(accepted.end(), page_2mb ? 512 : 1, address);
      large += page_2mb;
      return {};
    };
    serve = [this](ghcb* page) {
      if (calls.back().exit_code != 0x80000010) return;
      uint16_t header[2];
      // `current` and `last`, both inclusive, hence the 1 added for the count. Moving `current`
      // past `last` reports the whole request as done.
      memcpy(header, page->shared_buffer, 4);
      pieces.push_back(header[1] - header[0] + 1);
      header[0] = header[1] + 1;
      memcpy(page->shared_buffer, header, 4);
    };
  }
};

TEST_F(Pages, AcceptedInLargeUnits) {
  start();
  accepted.clear();
  snp_accept_range(0x1000, 0x400000);
  // 511 small pages up to 0x200000 and one large page make 512 entries, which is eight requests of
  // 64. In small pages that is 511 and 512, or 1023.
  EXPECT_EQ(pieces, std::vector<int>(8, 64));
  EXPECT_EQ(accepted.size(), 1023u);
  EXPECT_EQ(large, 1);

  const auto plain = machine.pvalidate;
  machine.pvalidate = [&](uint64_t address, bool page_2mb, bool validate) -> hw::PvalidateResult {
    // Code 6 says that the hypervisor holds the range in small pages, so validation has to fall
    // back to 512 single ones.
    if (page_2mb) return {6, false};
    return plain(address, page_2mb, validate);
  };
  accepted.clear();
  snp_accept_range(0x200000, 0x400000);
  EXPECT_EQ(accepted.size(), 512u);
  EXPECT_EQ(accepted.back(), 0x3ff000u);
  // One succeeds but finds the page already in that state, the other fails outright. Both must end
  // the guest on every path that validates.
  for (hw::PvalidateResult failure : {hw::PvalidateResult{0, true}, hw::PvalidateResult{1, false}}) {
    machine.pvalidate = [&](uint64_t, bool, bool) { return failure; };
    EXPECT_EQ(ending([&] { snp_accept_range(0x200000, 0x400000); }), (Reason{{1, 2}}));
    EXPECT_EQ(ending([&] { snp_accept_range(0x1000, 0x2000); }), (Reason{{1, 2}}));
    EXPECT_EQ(ending([&] { make_page_private(0x1000); }), (Reason{{1, 2}}));
    EXPECT_EQ(ending([&] { make_page_shared(0x1000); }), (Reason{{1, 2}}));
  }
}

TEST_F(Pages, MeddlingWithTheRequestIsNoticed) {
  start();
  const std::function<void(ghcb*)> faults[] = {
      [](ghcb* page) { page->exit_info_1 = 2; }, [](ghcb* page) { page->exit_info_2 = 1; },
      [](ghcb* page) { page->shared_buffer[4] = 1; },  // reserved
      [](ghcb* page) { page->shared_buffer[2] = 9; },  // more entries
  };
  for (const auto& fault : faults) {
    serve = fault;
    EXPECT_EQ(ending([&] { snp_accept_range(0x1000, 0x3000); }), (Reason{{1, 1}}));
  }
}

TEST_F(Pages, UnderTheFirmwareOnlyTheMsrIsUsedAndGivenBack) {
  machine.msr[0xc0010131] = 7;  // nothing of the stub's own is set up yet
  // The firmware still relies on its own value in the GHCB register, so it has to be back in place
  // after the call.
  machine.msr[0xc0010130] = 0x7777000;
  accept_memory_range(0x1000, 0x3000);
  EXPECT_EQ(log, (std::vector<std::string>{"private 1", "private 2"}));
  EXPECT_EQ(accepted, (std::vector<uint64_t>{0x1000, 0x2000}));
  EXPECT_EQ(machine.msr[0xc0010130], 0x7777000u);
  EXPECT_TRUE(calls.empty());
  // Without SNP there is no way to accept memory, and the guest stops with a plain fatal error.
  machine.msr[0xc0010131] = 3;
  EXPECT_EQ(ending([&] { accept_memory_range(0x1000, 0x3000); }), Reason{});
}

TEST_F(Pages, SharedPageLivesUntilTheKernelIsEntered) {
  start();
  ASSERT_TRUE(setup_boot_ghcb());
  const std::string frame = std::to_string(reinterpret_cast<uint64_t>(&ghcb_page) >> 12);
  // The guest gives up its validation first; only then may the hypervisor have the page as shared.
  EXPECT_EQ(log, (std::vector<std::string>{"invalid " + frame, "shared " + frame}));
  log.clear();
  shutdown_boot_ghcb();
  EXPECT_EQ(log, (std::vector<std::string>{"private " + frame}));
}

TEST_F(Pages, UnsupportedFeaturesAreNamed) {
  // The complement of the supported mask, 0x24387.
  EXPECT_EQ(snp_unsupported_features(~0ull), 0xfffffffffffdbc78u);
  // Without the SNP bit nothing counts as unsupported, even with all other bits set.
  EXPECT_EQ(snp_unsupported_features(~4ull), 0u);
  // Bit 8 is supported and bit 3 is not, so only 8 is reported as the second exit value.
  status = 7 | 1 << 3 | 1 << 8;
  EXPECT_THROW(start(), Halted);
  ASSERT_FALSE(calls.empty());
  EXPECT_EQ(calls.back().exit_code, 0x8000fffeu);
  // Reason set 0 in the low four bits and reason 2 above them.
  EXPECT_EQ(calls.back().exit_info_1, 0x20u);
  EXPECT_EQ(calls.back().exit_info_2, 8u);
}

}  // namespace
}  // namespace boot
