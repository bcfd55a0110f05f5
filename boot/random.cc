// Finding a place: every free 2 MB-aligned address at which the kernel fits is a slot, and one random number
// picks one. Slots are kept as runs of consecutive addresses, cut out of the memory map around everything
// still in use.
#include "boot/random.h"

#include "boot/lib/hw.h"

namespace boot {
namespace {

// A run beyond the hundredth is dropped and ends the scan, so on a very fragmented map the highest
// memory may go unused.
constexpr int kMaxRuns = 100, kMaxMemmapRegions = 4;
// 512 MB caps the lowest address allowed, so a kernel loaded higher up can still be moved down.
constexpr uint64_t kHighestMinimum = 0x20000000, kVirtualRoom = kKernelMappingSize - kKernelDefaultAddress;
constexpr int kMaxCommandLine = 2047;

// The values index avoid_regions. Memmap comes last because its regions fill the four entries from
// there on. An entry left at size 0 is ignored by the overlap search.
enum avoid_role { kAvoidImage, kAvoidRamDisk, kAvoidCommandLine, kAvoidParams, kAvoidMemmap };
memory_region avoid_regions[kAvoidMemmap + kMaxMemmapRegions];
int memmap_count;      // of the last four
bool memmap_overflow;  // there were more

// One run stands for many slots: {32 MB, 15} means 32, 34 and so on up to 60 MB.
struct candidate_run {
  uint64_t start, count;  // start, start + 2 MB, ...
};
candidate_run candidate_runs[kMaxRuns];
uint32_t candidate_run_count;
// Must equal the sum of all counts in candidate_runs, because draw_slot walks the runs without
// checking for their end.
uint64_t candidate_total;

uint64_t memory_limit;  // highest usable address + 1
uint64_t max_gb_pages;  // 1 GB pages that the kernel is to find free
bool gb_page_size_set;
int immovable_count;

// A region that would run past the top of the address space is cut off there instead of wrapping
// round to a small end.
uint64_t end_of(const memory_region& region) {
  const uint64_t end = region.start + region.size;
  return end < region.start ? ~uint64_t{0} : end;
}

// ---- Options that take memory away --------------------------------------------------------------

enum class memmap_mode { kMemmap, kEfiFakeMem };

// SIZE, SIZE#START, SIZE$START, SIZE!START, SIZE@START or, for EFI, SIZE@START:ATTRIBUTES. False ends the
// list. What does not take memory away has size 0.
bool parse_memmap_element(memmap_mode mode, const char* text, memory_region* region) {
  *region = {};
  // Elements before exactmap keep their effect; those after it are not read.
  if (str_compare_n(text, "exactmap", 8) == 0) return false;
  char* rest;
  const uint64_t size = parse_size(text, &rest);
  if (rest == text) return false;
  if (*rest == '#' || *rest == '$' || *rest == '!') {
    *region = {parse_size(rest + 1, nullptr), size};
  } else if (*rest != '@') {
    *region = {0, size};
  } else if (mode == memmap_mode::kEfiFakeMem) {
    // Moves rest on to the character behind the start address, where the attributes must follow.
    const uint64_t start = parse_size(rest + 1, &rest);
    uint64_t attributes;
    // Only the soft-reserved bit takes memory away: 8M@32M:0x40000 is avoided, 8M@32M:0x10000 is
    // not.
    if (*rest == ':' && parse_u64_strict(rest + 1, 0, &attributes) == 0 && attributes & EFI_MEMORY_SP)
      *region = {start, size};
  }
  return true;
}

// Writes a zero over each comma, so the text must be a private copy. The count carries over from
// one option to the next, and all lists share the same four entries.
void parse_memmap_list(memmap_mode mode, char* text) {
  // With four regions stored, one more option counts as overflow whatever it says, as the loop
  // below no longer reads it.
  if (memmap_count == kMaxMemmapRegions) memmap_overflow = true;
  while (text && memmap_count < kMaxMemmapRegions) {
    char* comma = str_find_char(text, ',');
    if (comma) *comma++ = 0;
    memory_region region;
    if (!parse_memmap_element(mode, text, &region)) return;
    text = comma;
    // A start of 0 marks a bare size, which is a limit and not a hole: memmap=40M arrives here as
    // {0, 40 MB}.
    if (region.start) {
      avoid_regions[kAvoidMemmap + memmap_count++] = region;
      // Exactly four elements fit. Text left over after the fourth means a region that nobody
      // remembers, and pick_physical_address then refuses to choose.
      if (memmap_count == kMaxMemmapRegions && text) memmap_overflow = true;
    } else if (region.size && region.size < memory_limit) {
      memory_limit = region.size;
    }
  }
}

// The order of options matters: hugepages counts only if the last hugepagesz before it was 1G.
// After "hugepagesz=1G hugepagesz=2M hugepages=9" nothing is kept free.
void parse_hugepages(const char* name, const char* value) {
  if (str_compare(name, "hugepagesz") == 0) {
    const bool gigabyte = parse_size(value, nullptr) == kGigabyte;
    if (gigabyte && gb_page_size_set) boot_warn("Repeatedly set hugeTLB page size of 1G!\n");
    gb_page_size_set = gigabyte;
  } else if (str_compare(name, "hugepages") == 0 && gb_page_size_set) {
    max_gb_pages = parse_u64(value, nullptr, 0);
  }
}

// False ends the scan. Parameters without a value are passed over.
bool apply_memory_option(const char* name, char* value) {
  // A bare "--" ends the kernel's own parameters; what follows is not for the kernel.
  if (!value) return str_compare(name, "--") != 0;
  if (str_compare(name, "memmap") == 0) {
    parse_memmap_list(memmap_mode::kMemmap, value);
  } else if (str_find(name, "hugepages")) {
    // The substring test lets both hugepagesz and hugepages in, and other names that contain the
    // word too; parse_hugepages compares in full and ignores the rest.
    parse_hugepages(name, value);
  } else if (str_compare(name, "mem") == 0) {
    if (str_compare(value, "nopentium") == 0) return true;
    const uint64_t limit = parse_size(value, nullptr);
    // A limit of 0 ends the whole scan, so in "mem=0 mem=40M" the second option has no effect.
    if (!limit) return false;
    // Limits only ever go down during a scan, so of several the smallest wins, whatever their
    // order.
    if (limit < memory_limit) memory_limit = limit;
  } else if (str_compare(name, "efi_fake_mem") == 0) {
    parse_memmap_list(memmap_mode::kEfiFakeMem, value);
  }
  return true;
}

// Works on a heap copy because the parsers cut the text up in place, while the original is still
// needed by others. Names and values point into that copy, so it is freed only after the loop.
void read_memory_options(const char* command_line) {
  const size_t length = str_length_n(command_line, kMaxCommandLine);
  auto* copy = static_cast<char*>(heap_alloc(length + 1));
  if (!copy) boot_fatal("Failed to allocate space for tmp_cmdline");
  memcpy(copy, command_line, length);
  copy[length] = 0;
  for (char *rest = skip_blanks(copy), *name, *value; *rest;) {
    rest = next_param(rest, &name, &value);
    if (!apply_memory_option(name, value)) break;
  }
  heap_free(copy);
}

// ---- Slots --------------------------------------------------------------------------------------

struct overlap_search {
  memory_region within, lowest;
  bool found;

  // Regions are half open, so one that merely touches is no overlap. Once something is found, its
  // start becomes the bound. Within 32 to 64 MB, a region at 40 MB is replaced by one from 20 to
  // 33 MB, but not by one at 44 MB.
  void consider(const memory_region& other) {
    const uint64_t bound = found ? lowest.start : end_of(within);
    if (!other.size || other.start >= bound || end_of(other) <= within.start) return;
    lowest = other;
    found = true;
  }
};

// The setup_data list is walked anew on each call and needs no table space, however long it is.
// Its links are physical addresses, and 0 ends it.
overlap_search find_lowest_overlap(const memory_region& region) {
  overlap_search search{region, {}, false};
  for (const memory_region& avoided : avoid_regions) search.consider(avoided);
  for (uint64_t at = active_boot_params->hdr.setup_data; at;) {
    const setup_data node = hw::at<setup_data>(at);
    search.consider({at, sizeof(setup_data) + node.len});
    if (node.type == kSetupIndirect) {
      struct PACKED indirect {
        uint32_t type, reserved;
        uint64_t length, address;
      };
      const indirect block = hw::at<indirect>(at + sizeof(setup_data));
      // An indirect entry protects both its own node and the block it points to. If the inner type
      // is indirect again, only the node is kept.
      if (block.type != kSetupIndirect) search.consider({block.address, block.length});
    }
    at = node.next;
  }
  return search;
}

// Expects an aligned start. A kernel of 4 MB in 32 to 64 MB gives 1 + 28 / 2 = 15 slots, the last
// at 60 MB. The size test comes first because the unsigned subtraction would wrap for a range that
// is too short.
void store_slots(uint64_t start, uint64_t end, uint64_t size) {
  if (end < start || end - start < size || candidate_run_count == kMaxRuns) return;
  const uint64_t count = 1 + (end - start - size) / kKernelAlignment;
  candidate_runs[candidate_run_count++] = {start, count};
  candidate_total += count;
}

// Leaves the first whole gigabytes alone while the kernel is still to get some.
void store_candidate_run(const memory_region& region, uint64_t size) {
  const uint64_t end = end_of(region);
  const uint64_t first = align_up(region.start, kGigabyte), last = align_down(end, kGigabyte);
  if (!max_gb_pages || first >= last) return store_slots(region.start, end, size);
  // With two pages wanted and a region from 1018 MB to 4 GB + 4 MB, three whole gigabytes are
  // available. 1 GB to 3 GB is kept, and slots come from below 1 GB and from 3 GB up. What is kept
  // is deducted, so later regions give only the remainder.
  const uint64_t available = (last - first) / kGigabyte,
                 kept = max_gb_pages < available ? max_gb_pages : available;
  max_gb_pages -= kept;
  store_slots(region.start, first, size);
  store_slots(first + kept * kGigabyte, end, size);
}

// Walks upwards from obstacle to obstacle and stores each gap that is large enough. Every overlap
// found ends above start, so each round makes progress.
void add_region_slots(const memory_region& region, uint64_t minimum, uint64_t size) {
  uint64_t start = region.start > minimum ? region.start : minimum;
  const uint64_t region_end = end_of(region), end = region_end < memory_limit ? region_end : memory_limit;
  while (candidate_run_count < kMaxRuns) {
    const uint64_t aligned = align_up(start, kKernelAlignment);
    // The tests build on each other: rounding up near the top of the address space can wrap to 0,
    // and the subtraction holds only once aligned is known not to exceed end.
    if (aligned < start || aligned > end || end - aligned < size) return;
    start = aligned;
    const overlap_search overlap = find_lowest_overlap({start, end - start});
    if (!overlap.found) return store_candidate_run({start, end - start}, size);
    if (overlap.lowest.start >= start + size)
      store_candidate_run({start, overlap.lowest.start - start}, size);
    // An obstacle that reaches the top of the address space yields the largest number here;
    // rounding it up wraps, and the next round returns.
    start = end_of(overlap.lowest);
  }
}

// True when there is no room for more runs.
bool scan_region(const memory_region& region, uint64_t minimum, uint64_t size) {
  // Without hot-plug information the whole region counts. Otherwise only its intersections with
  // the immovable regions do.
  if (!immovable_count) add_region_slots(region, minimum, size);
  for (int i = 0; i < immovable_count && candidate_run_count < kMaxRuns; ++i) {
    const memory_region& fixed = immovable_regions[i];
    const uint64_t start = fixed.start > region.start ? fixed.start : region.start;
    const uint64_t end = end_of(fixed) < end_of(region) ? end_of(fixed) : end_of(region);
    if (start < end) add_region_slots({start, end - start}, minimum, size);
  }
  return candidate_run_count == kMaxRuns;
}

void scan_efi_map(const efi_info& info, uint64_t minimum, uint64_t size) {
  // Guards the division below.
  if (!info.efi_memdesc_size) return;
  const uint64_t map = info.efi_memmap | uint64_t{info.efi_memmap_hi} << 32;
  const uint32_t count = info.efi_memmap_size / info.efi_memdesc_size;
  const auto descriptor = [&](uint32_t i) {
    // Steps by the size that the firmware reports, since its descriptors may be longer than the
    // struct.
    return hw::at<efi_memory_descriptor>(map + uint64_t{i} * info.efi_memdesc_size);
  };
  uint64_t required = 0;  // where some memory is more reliable than the rest, the kernel goes nowhere else
  // Ends up as either 0 or the one attribute bit. With 0 the later test lets every descriptor
  // pass.
  for (uint32_t i = 0; i < count; ++i) required |= descriptor(i).attribute & EFI_MEMORY_MORE_RELIABLE;
  for (uint32_t i = 0; i < count; ++i) {
    const efi_memory_descriptor memory = descriptor(i);
    if (memory.type != EfiConventionalMemory && memory.type != EfiUnacceptedMemoryType) continue;
    if (memory.attribute & EFI_MEMORY_SP && efi_honours_soft_reserved()) continue;
    if ((memory.attribute & required) != required) continue;
    if (scan_region({memory.physical_start, memory.pages * kPage}, minimum, size)) return;
  }
}

void scan_e820(uint64_t minimum, uint64_t size) {
  for (int i = 0; i < e820_count(*active_boot_params); ++i) {
    const boot_e820_entry& entry = active_boot_params->e820_table[i];
    if (entry.type == kE820Ram && scan_region({entry.addr, entry.size}, minimum, size)) return;
  }
}

// With runs of 3 and 2 slots and the number 3, the first run takes off 3 and the result is the
// first slot of the second. The number stays below the total, so the walk stops inside a run.
uint64_t draw_slot() {
  if (!candidate_total) return 0;
  uint64_t number = boot_random_u64("Physical") % candidate_total;
  const candidate_run* run = candidate_runs;
  for (; number >= run->count; ++run) number -= run->count;
  return run->start + number * kKernelAlignment;
}

// 0 when there is no choice.
uint64_t pick_physical_address(uint64_t minimum, uint64_t size) {
  if (memmap_overflow || minimum + size > memory_limit) return 0;
  // On an EFI boot the EFI map alone decides; the e820 map is not consulted even if no slot turns
  // up.
  if (efi_boot_kind(active_boot_params) != kEfiNone) {
    scan_efi_map(active_boot_params->efi_info, minimum, size);
  } else {
    scan_e820(minimum, size);
  }
  const uint64_t address = draw_slot();
  if (address >= minimum && address + size <= memory_limit) return address;
  boot_warn("Invalid physical address chosen!\n");
  return 0;
}

// Must run after forget_everything, as the options read here lower memory_limit and fill the
// memmap entries.
void collect_avoided(const boot_params& params, uint64_t payload, uint64_t output) {
  const setup_header& header = params.hdr;
  const uint64_t command_line = command_line_address();
  // Reaches from the payload to the end of the output buffer: payload at 19 MB, output at 16 MB
  // and init_size of 4 MB give 19 to 20 MB.
  avoid_regions[kAvoidImage] = {payload, output + header.init_size - payload};
  avoid_regions[kAvoidRamDisk] = {uint64_t{params.ext_ramdisk_image} << 32 | header.ramdisk_image,
                                  uint64_t{params.ext_ramdisk_size} << 32 | header.ramdisk_size};
  avoid_regions[kAvoidParams] = {reinterpret_cast<uint64_t>(&params), sizeof(params)};
  if (!command_line) return;
  auto* text = static_cast<const char*>(hw::physical(command_line));
  avoid_regions[kAvoidCommandLine] = {command_line, str_length_n(text, kMaxCommandLine) + 1};
  read_memory_options(text);
}

// All state is at file level, so without this a second call would add its runs to those of the
// first.
void forget_everything() {
  for (memory_region& region : avoid_regions) region = {};
  memmap_count = 0;
  memmap_overflow = gb_page_size_set = false;
  candidate_run_count = 0;
  candidate_total = max_gb_pages = 0;
  // 4 PB with five-level paging, 64 TB with four levels.
  memory_limit = uint64_t{1} << (five_level_paging ? 52 : 46);
}

// Asks timer channel 0 to latch its status and its count together, so that the two count bytes
// belong to the same moment. Repeats while the status says that a new count is not yet loaded.
uint16_t read_timer() {
  constexpr uint16_t kCounter = 0x40, kCommand = 0x43;
  constexpr uint8_t kReadBack = 0xc2, kNotLoaded = 0x40;
  for (;;) {
    port_access_ops.out_byte(kReadBack, kCommand);
    // The order of reads is fixed by the chip: status, low byte, high byte.
    const uint8_t status = port_access_ops.in_byte(kCounter), low = port_access_ops.in_byte(kCounter);
    const uint8_t high = port_access_ops.in_byte(kCounter);
    if (!(status & kNotLoaded)) return low | high << 8;
  }
}

}  // namespace

void pick_kernel_addresses(uint64_t payload, uint64_t, uint64_t* output, uint64_t needed,
                           uint64_t* virtual_address) {
  if (find_option_word("nokaslr") > 0) {  // -1, no command line at all, is no refusal
    boot_warn("KASLR disabled: 'nokaslr' on cmdline.");
    return;
  }
  // Set even if no physical slot is found later, since the virtual address is randomised all the
  // same.
  active_boot_params->hdr.loadflags |= kAddressRandomised;
  forget_everything();
  // Needs the output address as it was handed in, so it comes before *output is replaced.
  collect_avoided(*active_boot_params, payload, *output);
  immovable_count = read_srat_immovable();

  const uint64_t minimum = align_up(*output < kHighestMinimum ? *output : kHighestMinimum, kKernelAlignment);
  if (const uint64_t address = pick_physical_address(minimum, needed)) {
    *output = address;
  } else {
    boot_warn("Physical KASLR disabled: no suitable memory region!");
  }
  // Needs needed to be no larger than kVirtualRoom, as the subtraction is unsigned. The last slot
  // leaves just enough room for the kernel up to the end of the mapping.
  const uint64_t slots = 1 + (kVirtualRoom - needed) / kKernelAlignment;
  *virtual_address = boot_random_u64("Virtual") % slots * kKernelAlignment + kKernelDefaultAddress;
}

uint64_t boot_random_u64(const char*) {
  uint64_t hash = 0;
  const auto add = [&](const void* data, size_t size) {
    auto* bytes = static_cast<const uint8_t*>(data);
    // Up to 7 bytes at the end that do not fill a word are left out.
    for (size_t i = 0; i + 8 <= size; i += 8) {
      uint64_t word = 0;
      for (int j = 0; j < 8; ++j) word |= uint64_t{bytes[i + j]} << 8 * j;
      // Rotating by 7 bits before each word makes the result depend on the order of the words, and
      // equal words do not simply cancel out.
      hash = (hash >> 7 | hash << 57) ^ word;
    }
  };
  add(build_banner, build_banner_size);
  add(active_boot_params, sizeof(boot_params));

  uint64_t number;
  bool mixed = false;
  // The instruction may fail for a moment, so it gets up to ten tries. number is used only after a
  // success.
  for (int attempt = 0; attempt < 10 && !mixed && cpu_has_feature(kFeatureRdrand); ++attempt)
    mixed = hw::rdrand(&number);
  if (mixed) hash ^= number;
  if (cpu_has_feature(kFeatureTsc)) {
    hash ^= hw::rdtsc();
    mixed = true;
  }
  // The timer is slow and has just 16 bits, so it serves only when the processor offers neither
  // source.
  if (!mixed) hash ^= read_timer();

  // Adding the upper half of the product to the lower lets high bits of the hash reach the low
  // bits of the result, which matter to callers that take a remainder.
  const auto product = static_cast<unsigned __int128>(hash) * 0x5d6008cbf3848dd3;
  return uint64_t(product) + uint64_t(product >> 64);
}

}  // namespace boot
