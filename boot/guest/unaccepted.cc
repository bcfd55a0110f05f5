// Confidential guests may start with most of their memory not accepted yet. Accepting takes time, so it is
// put off: a bitmap with one bit for each 2 MB says what is still to be done, and goes on to the kernel. What
// the bitmap cannot express is accepted at once.
#include "boot/guest/guest.h"

namespace boot {

// While this is null nothing is put off: efi_mark_unaccepted accepts at once and
// accept_pending_memory returns.
efi_unaccepted_memory* unaccepted_memory_table;

namespace {

uint64_t smaller(uint64_t a, uint64_t b) { return a < b ? a : b; }
// size counts bytes, so 8 bytes of bitmap with units of 2 MB reach 64 * 2 = 128 MB beyond
// phys_base.
uint64_t end_of_bitmap(const efi_unaccepted_memory& table) {
  return table.phys_base + table.size * 8 * table.unit_size;
}

// XOR with inverted (0 for set bits, all ones for clear ones) turns the wanted bits into ones; a
// word without any is skipped whole.
uint32_t find_next(const uint64_t* bitmap, uint32_t size, uint32_t from, uint64_t inverted) {
  while (from < size) {
    const uint64_t rest = (bitmap[from / 64] ^ inverted) >> from % 64;
    if (rest) {
      from += __builtin_ctzll(rest);
      break;
    }
    from = (from / 64 + 1) * 64;
  }
  // The last word may hold a hit behind size: with size 200, one at 210 still returns 200, which
  // means none.
  return from < size ? from : size;
}

}  // namespace

void bitmap_set_range(uint64_t* bitmap, uint32_t first, uint32_t count) {
  for (uint32_t i = first; i < first + count; ++i) bitmap[i / 64] |= uint64_t{1} << i % 64;
}
void bitmap_clear_range(uint64_t* bitmap, uint32_t first, uint32_t count) {
  for (uint32_t i = first; i < first + count; ++i) bitmap[i / 64] &= ~(uint64_t{1} << i % 64);
}
uint32_t find_next_set_bit(const uint64_t* bitmap, uint32_t size, uint32_t from) {
  return find_next(bitmap, size, from, 0);
}
uint32_t find_next_clear_bit(const uint64_t* bitmap, uint32_t size, uint32_t from) {
  return find_next(bitmap, size, from, ~uint64_t{0});
}

void efi_mark_unaccepted(uint64_t start, uint64_t end) {
  // From two units up, a whole unit survives the rounding: 1 MB to 5 MB leaves 2 MB to 4 MB. In a
  // shorter range the rounded ends could cross.
  if (!unaccepted_memory_table || end - start < 2 * uint64_t{unaccepted_memory_table->unit_size}) {
    accept_memory_range(start, end);
    return;
  }
  efi_unaccepted_memory& table = *unaccepted_memory_table;
  const uint64_t unit = table.unit_size;
  const auto accept_up_to = [&](uint64_t limit) {
    if (start >= limit) return;
    accept_memory_range(start, limit);
    start = limit;
  };
  const auto accept_from = [&](uint64_t limit) {
    if (end <= limit) return;
    accept_memory_range(limit, end);
    end = limit;
  };
  accept_up_to(align_up(start, unit));
  accept_from(align_down(end, unit));
  // Capped at end, so that a range wholly below the bitmap is accepted only as far as it goes.
  accept_up_to(smaller(table.phys_base, end));
  if (start >= end) return;
  const uint64_t reach = end_of_bitmap(table);
  // Likewise, a range wholly behind the bitmap is accepted from its own start, not from reach.
  accept_from(start > reach ? start : reach);
  if (start >= end) return;
  bitmap_set_range(table.bitmap, (start - table.phys_base) / unit, (end - start) / unit);
}

void accept_pending_memory(uint64_t start, uint64_t end) {
  if (!unaccepted_memory_table) return;
  efi_unaccepted_memory& table = *unaccepted_memory_table;
  const uint64_t unit = table.unit_size, base = table.phys_base;
  if (start < base) start = base;
  end = smaller(end, end_of_bitmap(table));
  if (end <= start) return;

  // Rounded up, while first is rounded down, because a bit stands for a whole unit: 3 MB to 5 MB
  // above base covers units 1 and 2, so 2 MB to 6 MB is accepted.
  const uint32_t limit = (end - base + unit - 1) / unit;
  uint32_t first = (start - base) / unit;
  while ((first = find_next_set_bit(table.bitmap, limit, first)) < limit) {
    const uint32_t behind = find_next_clear_bit(table.bitmap, limit, first);
    accept_memory_range(base + first * unit, base + behind * unit);
    // Cleared only after the accept, so that no bit calls memory done too early.
    bitmap_clear_range(table.bitmap, first, behind - first);
    first = behind;
  }
}

}  // namespace boot
