// Starts the boot image in the RAM disk through its 64-bit entry, as a kernel that replaces itself would. The
// boot parameters are those of a careless loader: the start of the file with some fields filled in, so that
// `sentinel` is not 0 and bytes of the file's other header lie where addresses belong.
#include "boot/kernel/kernel.h"

namespace kernel {
namespace {

alignas(4096) boot_params next_params;
char next_options[256];
struct {
  setup_data header;
  uint8_t data[8];
} next_data;

bool overlap(uint64_t a, uint64_t a_size, uint64_t b, uint64_t b_size) {
  return a < b + b_size && b < a + a_size;
}

// As high as there is memory: above 4 GB on a large machine.
uint64_t find_room(const boot_params& params, uint64_t size, uint64_t physical_base) {
  constexpr uint64_t kStep = 0x200000, kLowest = 0x1000000;
  const uint64_t own_size = zero_end - kernel_entry;
  for (int i = e820_count(params) - 1; i >= 0; --i) {
    const boot_e820_entry& entry = params.e820_table[i];
    if (entry.type != kE820Ram || entry.size < size) continue;
    for (uint64_t at = (entry.addr + entry.size - size) / kStep * kStep; at >= entry.addr && at >= kLowest;
         at -= kStep)
      if (!overlap(at, size, physical_base, own_size) &&
          !overlap(at, size, params.hdr.ramdisk_image, params.hdr.ramdisk_size))
        return at;
  }
  return 0;
}

}  // namespace

void start_second_image(const boot_params& params, uint64_t physical_base, const char* options) {
  const auto physical = [&](const void* virtual_address) {
    return reinterpret_cast<uint64_t>(virtual_address) - reinterpret_cast<uint64_t>(kernel_entry) +
           physical_base;
  };
  const uint64_t image = params.hdr.ramdisk_image;
  const setup_header& header = at<setup_header>(image + 0x1f1);
  const uint64_t setup_size = (header.setup_sects + 1) * 512;

  memcpy(&next_params, &at<uint8_t>(image), sizeof(next_params));
  next_params.screen_info = params.screen_info;
  next_params.efi_info = params.efi_info;
  memcpy(next_params.e820_table, params.e820_table, sizeof(params.e820_table));
  next_params.e820_entries = params.e820_entries;
  next_params.eddbuf_entries = next_params.edd_mbr_sig_buf_entries = 0;
  next_params.hdr.type_of_loader = 0xff;

  // chain=one,two: the second image's command line, with commas for blanks.
  int length = 0;
  for (; *options && *options != ' ' && length < int(sizeof(next_options)) - 1; ++options)
    next_options[length++] = *options == ',' ? ' ' : *options;
  next_params.hdr.cmd_line_ptr = physical(next_options);
  next_params.hdr.setup_data = physical(&next_data);
  next_data.header = {.next = 0, .type = 0x1234, .len = sizeof(next_data.data)};

  const uint64_t room = find_room(params, header.init_size, physical_base);
  line("chain", room, header.init_size);
  memcpy(&at<uint8_t>(room), &at<uint8_t>(image + setup_size), params.hdr.ramdisk_size - setup_size);
  enter_image(room + 0x200, physical(&next_params));
}

}  // namespace kernel
