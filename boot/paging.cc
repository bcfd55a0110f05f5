// The stub's own page tables: an identity map in 2 MB pages that starts with the little that is known to be
// needed and grows with every page fault. Tables come from the fixed page_table_area and are never given
// back.
#include "boot/boot.h"
#include "boot/lib/hw.h"

namespace boot {

INITIALISED uint64_t phys_addr_mask = 0xfffffffffffff;
INITIALISED uint64_t cbit_mask = 0;
INITIALISED uint32_t five_level_paging = 0;
INITIALISED uint32_t top_level_shift = 39;
INITIALISED uint64_t default_pte_mask = ~uint64_t{0};
uint64_t top_level_table;

namespace {

constexpr uint64_t kLarge = 0x80, kGlobal = 0x100;
constexpr uint64_t kTableFlags = 0x63;    // present, writable, accessed, dirty
constexpr uint64_t kLeafFlags = 0x1e3;    // and large, global
constexpr uint64_t kFiveLevels = 0x1000;  // CR4.LA57
constexpr unsigned kDirectoryShift = 21, kThirdLevelShift = 30, kFourthLevelShift = 39, kFifthLevelShift = 48;

identity_map_info map_info;
table_page_pool table_pool;
INITIALISED uint64_t trampoline_base = 0;
uint8_t trampoline_save_area[0x2000];

// Takes a CR3 value as well as an entry: the flags and cbit_mask, which are no part of the
// address, are dropped.
uint64_t* table_at(uint64_t entry) {
  return static_cast<uint64_t*>(hw::physical(entry & phys_addr_mask & ~cbit_mask & ~(kPage - 1)));
}

// Fills the slots of one table, and the tables below it, that [start, end) touches.
int fill_table(const identity_map_info& info, uint64_t* table, unsigned shift, uint64_t start, uint64_t end) {
  const uint64_t slot = uint64_t{1} << shift;
  for (uint64_t at = start, next; at < end; at = next) {
    next = align_down(at, slot) + slot;
    // The first and last slot may be touched in part: 0x1ff000 to 0x201000 takes two steps at 2
    // MB, ending at 0x200000 and 0x201000. next < at catches the wrap at the top of the address
    // space.
    if (next > end || next < at) next = end;
    uint64_t& entry = table[at >> shift & 511];
    if (shift == kDirectoryShift) {
      // Existing leaves stay as they are, so mapping a range twice changes nothing. Large or
      // global alone also counts as taken, even without the present bit.
      if (!(entry & (kPagePresent | kLarge | kGlobal)))
        entry = (align_down(at, slot) - info.offset) | info.leaf_flags;
      continue;
    }
    if (!(entry & kPagePresent)) {
      if (shift == kThirdLevelShift && info.gigabyte_leaves) {
        entry = (align_down(at, slot) - info.offset) | info.leaf_flags;
        continue;
      }
      void* page = info.alloc_page(info.context);
      if (!page) return kErrNoMemory;
      // Filled first: the map may be in use.
      if (int result = fill_table(info, static_cast<uint64_t*>(page), shift - 9, at, next)) return result;
      entry = address_of(page) | info.table_flags;
    } else if (!(entry & kLarge)) {
      // Only a real table is descended into; a large entry already maps the whole slot.
      if (int result = fill_table(info, table_at(entry), shift - 9, at, next)) return result;
    }
  }
  return 0;
}

// Needs the upper levels present for the address, as nothing is checked on the way. From shift 39
// it passes two tables and indexes the directory with address bits 21 to 29.
uint64_t* directory_entry(uint64_t address) {
  uint64_t* table = table_at(top_level_table);
  for (unsigned shift = top_level_shift; shift > kDirectoryShift; shift -= 9)
    table = table_at(table[address >> shift & 511]);
  return &table[address >> kDirectoryShift & 511];
}

// Two free pages below 1 MB: under the BIOS data area's end of memory, in the last RAM that the memory map
// has there.
uint64_t place_trampoline(const boot_params& params) {
  uint64_t extended_bios = 0, end = 0;
  if (efi_boot_kind(&params) == kEfiNone) {
    // The BIOS keeps a segment at 0x40e and kilobytes at 0x413: 0x9000 << 4 is 0x90000, 600 << 10
    // is 0x96000. An EFI start uses neither, so both stay 0 and the limit becomes 0x9f000.
    extended_bios = uint64_t{hw::at<uint16_t>(0x40e)} << 4;
    end = uint64_t{hw::at<uint16_t>(0x413)} << 10;
  }
  if (end < 0x20000 || end > 0x9f000) end = 0x9f000;
  if (extended_bios > 0x20000 && extended_bios < end) end = extended_bios;
  end = align_down(end, kPage);

  for (int i = e820_count(params) - 1; i >= 0; --i) {
    const boot_e820_entry& entry = params.e820_table[i];
    if (entry.addr >= end || entry.type != kE820Ram) continue;
    uint64_t top = entry.addr + entry.size < end ? entry.addr + entry.size : end;
    top = align_down(top, kPage);
    if (top - sizeof(trampoline_save_area) > end) break;  // wrapped around
    if (top - sizeof(trampoline_save_area) < entry.addr) continue;
    end = top;
    break;
  }
  return end - sizeof(trampoline_save_area);
}

}  // namespace

// Pages are not cleared here. fill_table reads the entries of a new page at once, so the pool has
// to be zeroed beforehand, as start_identity_map does.
void* alloc_table_page(void* context) {
  auto* pool = static_cast<table_page_pool*>(context);
  if (pool->used >= pool->size) return nullptr;
  void* page = pool->base + pool->used;
  pool->used += kPage;
  return page;
}

// The offset added here selects the virtual slots; fill_table takes it off again for the addresses
// in the entries. On failure the slots filled so far stay.
int kernel_ident_mapping_init(identity_map_info* info, uint64_t* top_level, uint64_t start, uint64_t end) {
  if (!info->table_flags) info->table_flags = kTableFlags | cbit_mask;
  info->table_flags &= default_pte_mask;
  return fill_table(*info, top_level, top_level_shift, start + info->offset, end + info->offset);
}

void map_identity_range(uint64_t start, uint64_t end) {
  start = align_down(start, kLargePage);
  end = align_up(end, kLargePage);
  if (start >= end) return;
  if (kernel_ident_mapping_init(&map_info, table_at(top_level_table), start, end))
    boot_fatal("Error: kernel_ident_mapping_init() failed\n");
}

uint64_t* small_page_entry(uint64_t address) {
  [[maybe_unused]] const uint64_t touched = hw::at<volatile uint64_t>(address);  // a page fault maps it
  uint64_t* directory = directory_entry(address);
  if (*directory & kLarge) {
    auto* pages = static_cast<uint64_t*>(alloc_table_page(&table_pool));
    if (!pages) return nullptr;
    // Bit 7 means large in a directory entry but not in a 4 KB one, so it is dropped: 0x1e3
    // becomes 0x163. All 512 entries are written before the directory points to them.
    const uint64_t first = *directory & ~kLarge;
    for (uint64_t i = 0; i < 512; ++i) pages[i] = first + i * kPage;
    *directory = address_of(pages) | map_info.table_flags;
    hw::write_cr3(top_level_table);
  }
  return &table_at(*directory)[address >> 12 & 511];
}

// cbit_mask has to be final before this runs, as the address mask and both sets of flags depend on
// it. A new top table is only recorded in top_level_table; loading CR3 is left to the caller.
void start_identity_map() {
  phys_addr_mask &= ~cbit_mask;
  map_info = {.alloc_page = alloc_table_page,
              .context = &table_pool,
              .leaf_flags = kLeafFlags | cbit_mask,
              .offset = 0,
              .gigabyte_leaves = false,
              .table_flags = kTableFlags | cbit_mask};

  // The 32-bit entry left its map of the low 4 GB at the start of the area: then keep and extend it.
  constexpr uint64_t kEarlyTables = 0x6000;
  top_level_table = hw::read_cr3() & phys_addr_mask & ~(kPage - 1);
  const uint64_t* fourth_level = table_at(top_level_table);
  // With five levels the early map hangs below the first entry of the top table, so the table to
  // compare is one step down.
  if (five_level_paging) fourth_level = table_at(fourth_level[0]);
  const bool keep = address_of(fourth_level) == address_of(page_table_area);
  table_pool = {.base = page_table_area + (keep ? kEarlyTables : 0),
                .size = sizeof(page_table_area) - (keep ? kEarlyTables : 0),
                .used = 0};
  mem_fill(table_pool.base, 0, table_pool.size);
  if (!keep) top_level_table = address_of(alloc_table_page(&table_pool));
}

void choose_paging_levels(boot_params* params, void* switch_page) {
  active_boot_params = params;
  const bool wanted = find_option_word("no5lvl") == 0 && hw::cpuid(0).eax >= 7 && hw::cpuid(7).ecx >> 16 & 1;
  if (wanted) {
    five_level_paging = 1;
    top_level_shift = kFifthLevelShift;
  }
  if (wanted == !!(hw::read_cr4() & kFiveLevels)) return;

  // The processor refuses to change CR4.LA57 in long mode, so the switch runs from low memory that
  // 32-bit code can reach: the first page is the new top table, the second the code.
  trampoline_base = place_trampoline(*params);
  auto* top = static_cast<uint64_t*>(hw::physical(trampoline_base));
  uint8_t* code = static_cast<uint8_t*>(hw::physical(trampoline_base + kPage));
  memcpy(trampoline_save_area, top, sizeof(trampoline_save_area));
  mem_fill(top, 0, sizeof(trampoline_save_area));
  memcpy(code, paging_mode_trampoline, paging_trampoline_size);
  *reinterpret_cast<uint32_t*>(code + paging_trampoline_fixup) += trampoline_base + kPage;

  if (wanted) {
    // One level more: the old top table becomes the child of slot 0, so low addresses keep their
    // meaning.
    top[0] = hw::read_cr3() | 0x67;
  } else {
    // One level less: the table below slot 0 becomes the top, which keeps the low 256 TB.
    memcpy(top, table_at(table_at(hw::read_cr3())[0]), kPage);
  }
  hw::call(trampoline_base + kPage, trampoline_base);

  // CR3 has to leave the low page before its old contents come back, or the processor would walk
  // restored data as tables.
  memcpy(switch_page, top, kPage);
  hw::write_cr3(address_of(switch_page));
  memcpy(top, trampoline_save_area, sizeof(trampoline_save_area));
}

}  // namespace boot
