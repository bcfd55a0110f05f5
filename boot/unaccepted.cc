// Accepting all memory of a large confidential guest takes long, so most of it is left to the kernel: a
// bitmap says what is still to be accepted, 2 MB a bit. What the bitmap cannot express is accepted here.
#include "boot/efi.h"
#include "boot/guest.h"
#include "boot/guids.h"

namespace boot {
namespace {

constexpr efi_guid kMemoryAcceptance{
    0xc5a010fe, 0x38a7, 0x4531, {0x8a, 0x4a, 0x05, 0x00, 0xd2, 0xfd, 0x16, 0x49}};

// First address past what the bitmap can express. `size` counts bytes, with 8 bits each and one
// unit per bit, so a size of 1 with 2 MB units reaches 16 MB past phys_base.
uint64_t reach(const efi_unaccepted_memory& table) {
  return table.phys_base + table.size * 8 * table.unit_size;
}

// Finds the first set bit from `from` on, or the first clear one when `inverted` is all ones,
// since the XOR turns clear bits into set ones. The result is `size` when there is none.
uint32_t find_bit(const uint64_t* bitmap, uint32_t size, uint32_t from, uint64_t inverted) {
  while (from < size) {
    // The shift drops the bits below `from`, so the count of trailing zeros is a distance from it.
    // With from = 70 and bit 74 set, word 1 is shifted by 6 and the count is 4.
    const uint64_t word = (bitmap[from / 64] ^ inverted) >> from % 64;
    if (word) {
      from += __builtin_ctzll(word);
      // The last word may hold bits past `size`, and a hit there counts as none.
      return from < size ? from : size;
    }
    from = (from / 64 + 1) * 64;
  }
  return size;
}

// Calls `change` with each word that the range touches and the bits of it that belong to the range.
template <typename Change>
void for_each_word(uint64_t* bitmap, uint32_t first, uint32_t count, Change change) {
  // In 64 bits, so that the sum of two 32-bit numbers cannot wrap.
  const uint64_t end = uint64_t{first} + count;
  for (uint64_t bit = first; bit < end;) {
    const uint64_t next = (bit / 64 + 1) * 64, stop = next < end ? next : end;
    // stop - bit is 1 to 64, which keeps the right shift below 64, where it would be undefined.
    // For first = 60 and count = 10, the masks are bits 60 to 63 of word 0, then bits 0 to 5 of
    // word 1.
    change(bitmap[bit / 64], ~uint64_t{0} >> (64 - (stop - bit)) << bit % 64);
    bit = stop;
  }
}

}  // namespace

void bitmap_set_range(uint64_t* bitmap, uint32_t first, uint32_t count) {
  for_each_word(bitmap, first, count, [](uint64_t& word, uint64_t bits) { word |= bits; });
}
void bitmap_clear_range(uint64_t* bitmap, uint32_t first, uint32_t count) {
  for_each_word(bitmap, first, count, [](uint64_t& word, uint64_t bits) { word &= ~bits; });
}
uint32_t find_next_set_bit(const uint64_t* bitmap, uint32_t size, uint32_t from) {
  return find_bit(bitmap, size, from, 0);
}
uint32_t find_next_clear_bit(const uint64_t* bitmap, uint32_t size, uint32_t from) {
  return find_bit(bitmap, size, from, ~uint64_t{0});
}

void efi_allow_unaccepted_memory() {
  fw_address acceptance;
  // Firmware without this protocol is no error, so nothing is logged.
  if (fw::locate_protocol(kMemoryAcceptance, &acceptance)) return;
  if (fw::allow_unaccepted_memory(acceptance)) efi_log(EFI_ERROR "Memory acceptance protocol failed\n");
}

// Leaves unaccepted_memory_table unset, and still succeeds, when the map has no unaccepted memory.
// Run it before efi_mark_unaccepted, which accepts everything at once while there is no table.
efi_status efi_setup_unaccepted_bitmap(uint32_t descriptor_count, efi_memory_map_record* map) {
  if (const uint64_t existing = efi_get_config_table(kUnacceptedMemoryTable)) {
    // A table that is already installed is taken over with its bits as they are.
    unaccepted_memory_table = reinterpret_cast<efi_unaccepted_memory*>(existing);
    if (unaccepted_memory_table->version == 1) return EFI_SUCCESS;
    efi_log(EFI_ERROR "Unknown version of unaccepted memory table\n");
    return EFI_UNSUPPORTED;
  }
  uint64_t start = ~uint64_t{0}, end = 0;
  for (uint32_t i = 0; i < descriptor_count; ++i) {
    // Steps by desc_size, as firmware may use descriptors longer than the struct.
    const auto& memory = *reinterpret_cast<efi_memory_descriptor*>(map->descriptors + i * map->desc_size);
    if (memory.type != EfiUnacceptedMemoryType) continue;
    const uint64_t memory_end = memory.physical_start + memory.pages * kPage;
    if (memory.physical_start < start) start = memory.physical_start;
    if (memory_end > end) end = memory_end;
  }
  // Without a matching descriptor, start is still the maximum and end 0.
  if (start >= end) return EFI_SUCCESS;
  // Rounds outwards, so that the bitmap spans all the unaccepted memory found above.
  start = align_down(start, kLargePage);
  end = align_up(end, kLargePage);

  constexpr uint64_t kByteCovers = 8 * kLargePage;
  // A byte covers 16 MB and a started one counts in full: 40 MB need 3 bytes.
  const uint64_t size = (end - start + kByteCovers - 1) / kByteCovers;
  void* memory;
  // Whole words: the bits are changed a word at a time.
  efi_status status =
      fw::allocate_pool(EfiACPIReclaimMemory, sizeof(efi_unaccepted_memory) + align_up(size, 8), &memory);
  if (status) {
    efi_log(EFI_ERROR "Failed to allocate unaccepted memory config table\n");
    return status;
  }
  auto* table = static_cast<efi_unaccepted_memory*>(memory);
  // Clear bits mean nothing is pending; efi_mark_unaccepted sets them later.
  mem_fill(table, 0, sizeof(*table) + align_up(size, 8));
  table->version = 1;
  table->unit_size = kLargePage;
  table->phys_base = start;
  // Without the padding to whole words, so reach() ends at the last counted byte.
  table->size = size;
  status = fw::install_configuration_table(kUnacceptedMemoryTable, table);
  if (status) {
    fw::free_pool(table);
    efi_log(EFI_ERROR "Failed to install unaccepted memory config table!\n");
    return status;
  }
  // Set only after the installation, so that the pointer never refers to the pool freed above.
  unaccepted_memory_table = table;
  return EFI_SUCCESS;
}

void efi_mark_unaccepted(uint64_t start, uint64_t end) {
  if (!unaccepted_memory_table) return accept_memory_range(start, end);
  efi_unaccepted_memory& table = *unaccepted_memory_table;
  const uint64_t unit = table.unit_size;
  // From two units up, trimming both ends to unit boundaries leaves at least one whole unit.
  // Shorter ranges may hold none, as 1 MB to 3 MB does with 2 MB units.
  if (end - start < 2 * unit) return accept_memory_range(start, end);

  // Both lambdas accept a piece at one end and shrink the range by it, changing the parameters
  // themselves.
  const auto accept_up_to = [&](uint64_t boundary) {
    if (start >= boundary) return;
    const uint64_t stop = boundary < end ? boundary : end;
    accept_memory_range(start, stop);
    start = stop;
  };
  const auto accept_from = [&](uint64_t boundary) {
    if (end <= boundary) return;
    const uint64_t from = boundary > start ? boundary : start;
    accept_memory_range(from, end);
    end = from;
  };
  // With 2 MB units, 1 MB to 9 MB has 1–2 MB and 8–9 MB accepted now, and 2–8 MB becomes three
  // bits.
  accept_up_to(align_up(start, unit));
  accept_from(align_down(end, unit));
  // A table taken over from before may not span this range, and memory outside its span has no
  // bit.
  accept_up_to(table.phys_base);
  accept_from(reach(table));
  if (start < end) bitmap_set_range(table.bitmap, (start - table.phys_base) / unit, (end - start) / unit);
}

void accept_pending_memory(uint64_t start, uint64_t end) {
  if (!unaccepted_memory_table || end < unaccepted_memory_table->phys_base) return;
  efi_unaccepted_memory& table = *unaccepted_memory_table;
  const uint64_t unit = table.unit_size;
  // Memory outside the table's span has no bit to look up.
  if (start < table.phys_base) start = table.phys_base;
  if (end > reach(table)) end = reach(table);
  if (start >= end) return;

  // Rounds outwards, as a unit is accepted whole: with phys_base 0 and 2 MB units, 3 MB to 5 MB
  // takes bits 1 and 2, that is 2 MB to 6 MB.
  const uint32_t last = (end - table.phys_base + unit - 1) / unit;
  for (uint32_t bit = (start - table.phys_base) / unit;;) {
    const uint32_t first = find_next_set_bit(table.bitmap, last, bit);
    if (first >= last) return;
    bit = find_next_clear_bit(table.bitmap, last, first);
    // One call for each run of set bits. The bits are cleared afterwards, so that a later request
    // for the same range skips them.
    accept_memory_range(table.phys_base + first * unit, table.phys_base + bit * unit);
    bitmap_clear_range(table.bitmap, first, bit - first);
  }
}

}  // namespace boot
