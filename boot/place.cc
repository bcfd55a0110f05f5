// The kernel's last steps before it runs: out of its packed form, its segments where they belong, its
// addresses right.
//
// What is unpacked is an ELF file with three lists of relocations behind it, each of 4-byte link-time
// addresses and each preceded by a zero, so that all can be read from the end: 32-bit words, 32-bit words
// that hold a negated address, 64-bit words.
#include "boot/boot.h"
#include "boot/inflate.h"
#include "boot/lib/hw.h"

namespace boot {
namespace {

struct elf_header {
  uint8_t e_ident[16];
  uint16_t e_type, e_machine;
  uint32_t e_version;
  uint64_t e_entry, e_phoff, e_shoff;
  uint32_t e_flags;
  uint16_t e_ehsize, e_phentsize, e_phnum, e_shentsize, e_shnum, e_shstrndx;
};
struct program_header {
  uint32_t p_type, p_flags;
  uint64_t p_offset, p_vaddr, p_paddr, p_filesz, p_memsz, p_align;
};
static_assert(sizeof(elf_header) == 64 && sizeof(program_header) == 56);
constexpr uint32_t kLoadSegment = 1;

// The start of the deflate data, or nullptr after a complaint.
const uint8_t* skip_gzip_header(const uint8_t* in, const uint8_t* end, void (*error)(const char*)) {
  constexpr int kFixedHeader = 10;
  constexpr uint8_t kHasName = 8;
  if (end - in < kFixedHeader || in[0] != 0x1f || in[1] != 0x8b || in[2] != 8) {
    error("Not a gzip file");
    return nullptr;
  }
  const bool has_name = in[3] & kHasName;
  in += kFixedHeader;
  while (has_name) {
    if (in == end) {
      error("header error");
      return nullptr;
    }
    if (!*in++) break;
  }
  return in;
}

// A damaged stream may well decode, to another kernel, and one of several gzip members to a part of it.
bool fits_gzip_trailer(const inflate_stream& stream, const uint8_t* output) {
  uint32_t trailer[2];  // checksum and size
  if (stream.in_end - stream.in < ptrdiff_t{sizeof(trailer)}) return false;
  memcpy(trailer, stream.in, sizeof(trailer));
  return stream.out == stream.out_end && trailer[0] == crc32(output, stream.out) &&
         trailer[1] == unpacked_kernel_size;
}

bool unpack(uint8_t* output, void (*error)(const char*)) {
  if (!output) {
    error("Out of memory while allocating output buffer");
    return false;
  }
  auto* stream = static_cast<inflate_stream*>(heap_alloc(sizeof(inflate_stream)));
  if (!stream) {
    error("Out of memory while allocating z_stream");
    return false;
  }
  auto* workspace = static_cast<inflate_workspace*>(heap_alloc(sizeof(inflate_workspace)));
  if (!workspace) {
    error("Out of memory while allocating workspace");
    heap_free(stream);
    return false;
  }

  const uint8_t* const packed_end = packed_kernel + packed_kernel_size;
  bool done = false;
  if (const uint8_t* deflated = skip_gzip_header(packed_kernel, packed_end, error)) {
    *stream = {.in = deflated, .in_end = packed_end, .out = output, .out_end = output + unpacked_kernel_size};
    inflate_result result = inflate(stream, workspace);
    if (result == kInflateDone && !fits_gzip_trailer(*stream, output)) result = kInflateCorrupt;
    switch (result) {
      case kInflateDone:
        done = true;
        break;
      case kInflateTruncated:
        error("read error");
        break;
      case kInflateCorrupt:
        error("uncompression error");
        break;
    }
  }
  heap_free(workspace);
  heap_free(stream);
  return done;
}

// Returns the entry point's offset.
uint64_t place_segments(uint8_t* output) {
  elf_header header;
  memcpy(&header, output, sizeof(header));
  if (header.e_ident[0] != 0x7f || header.e_ident[1] != 'E' || header.e_ident[2] != 'L' ||
      header.e_ident[3] != 'F')
    boot_fatal("Kernel is not a valid ELF file");

  const uint32_t size = header.e_phnum * sizeof(program_header);
  auto* segments = static_cast<program_header*>(heap_alloc(size));
  if (!segments) boot_fatal("Failed to allocate space for phdrs");
  memcpy(segments, output + header.e_phoff, size);  // the first segment may well land on the original
  for (const program_header* segment = segments; segment < segments + header.e_phnum; ++segment) {
    if (segment->p_type != kLoadSegment) continue;
    if (segment->p_align % kKernelAlignment) boot_fatal("Alignment of LOAD segment isn't multiple of 2MB");
    uint8_t* const from = output + segment->p_offset;
    uint8_t* const to = output + (segment->p_paddr - kKernelDefaultAddress);
    if (to <= from || to >= from + segment->p_filesz) {
      hw::copy_forward(to, from, segment->p_filesz);
    } else {
      mem_move(to, from, segment->p_filesz);
    }
  }
  heap_free(segments);
  return header.e_entry - kKernelDefaultAddress;
}

void relocate(uint8_t* output, uint64_t virtual_address) {
  const uint64_t delta = virtual_address - kKernelDefaultAddress;
  if (!delta) return;
  const auto lowest = reinterpret_cast<uint64_t>(output);
  const uint64_t highest = lowest + kernel_relocation_span;
  const uint64_t map = lowest - kKernelDefaultAddress - kKernelVirtualBase;

  auto* next = reinterpret_cast<const int32_t*>(output + unpacked_kernel_size) - 1;
  const auto each = [&](const char* outside, auto fix) {
    for (; *next; --next) {
      const uint64_t location = int64_t{*next} + map;
      if (location < lowest || location > highest) boot_fatal(outside);
      fix(location);
    }
    --next;  // the zero
  };
  each("32-bit relocation outside of kernel!\n",
       [&](uint64_t at) { *reinterpret_cast<uint32_t*>(at) += delta; });
  each("inverse 32-bit relocation outside of kernel!\n",
       [&](uint64_t at) { *reinterpret_cast<uint32_t*>(at) -= delta; });
  each("64-bit relocation outside of kernel!\n",
       [&](uint64_t at) { *reinterpret_cast<uint64_t*>(at) += delta; });
}

}  // namespace

uint64_t inflate_and_place_kernel(void* output, uint64_t virtual_address,
                                  void (*error)(const char* message)) {
  if (!stub_heap_base) {
    stub_heap_base = reinterpret_cast<uint64_t>(stub_heap_area);
    stub_heap_limit = stub_heap_base + sizeof(stub_heap_area);
  }
  auto* kernel = static_cast<uint8_t*>(output);
  if (!unpack(kernel, error)) return kUnpackFailed;
  const uint64_t entry = place_segments(kernel);
  relocate(kernel, virtual_address);
  return entry;
}

}  // namespace boot
