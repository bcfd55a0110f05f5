// The initial RAM disk: from the boot loader through a protocol on an agreed device path, or else from the
// files that "initrd=" options name on a volume of the firmware's.
#include "boot/efi/efi.h"

namespace boot {
namespace {

constexpr efi_guid kLoadFile2{0x4006c0c1, 0xfcb3, 0x403e, {0x99, 0x6d, 0x4a, 0x6c, 0x87, 0x24, 0xe0, 0x6d}};
constexpr efi_guid kInitrdMedia{0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}};
constexpr efi_guid kPathFromText{
    0x05c99a21, 0xc70f, 0x4ad2, {0x8a, 0x5f, 0x35, 0xdf, 0x33, 0x43, 0xf5, 0x1e}};
constexpr efi_guid kFileSystem{0x964e5b22, 0x6459, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
constexpr efi_guid kFileInfo{0x09576e92, 0x6d3f, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};

// The header that starts each device path node. length counts these four bytes as well as the data
// behind them.
struct PACKED path_node {
  uint8_t type, subtype;
  uint16_t length;
};
// kMedia is a type; the other two are subtypes under it.
constexpr uint8_t kMedia = 4, kVendorMedia = 3, kFilePath = 4;

// The agreed path: a vendor node of 4 + 16 = 20 bytes holding the GUID, then the 4-byte node that
// ends a path. It is matched as raw bytes, so no padding may creep in.
constexpr struct PACKED {
  path_node vendor;
  efi_guid guid;
  path_node end;
} kInitrdPath = {{kMedia, kVendorMedia, 20}, kInitrdMedia, {0x7f, 0xff, 4}};
static_assert(sizeof(kInitrdPath) == 24);

constexpr int kNameUnits = 256;
// What the firmware writes for kFileInfo. The fixed part takes 3 * 8 + 48 + 8 = 80 bytes and the
// name 512, together 0x250.
struct file_info_buffer {
  uint64_t size, file_size, physical_size;
  uint8_t times[48];
  uint64_t attribute;
  char16 name[kNameUnits];
};
static_assert(sizeof(file_info_buffer) == 0x250);

// Memory that grows by moving; `size` bytes of `room` are in use.
struct page_buffer {
  // room is the number of bytes asked for, not rounded up to pages, so size may exceed it within
  // the last page.
  uint64_t address = 0, size = 0, room = 0;
  void free() { efi_free_pages(room, address); }
};

// ---- From the boot loader -----------------------------------------------------------------------

// EFI_NOT_FOUND: it offers none.
efi_status load_from_loader(page_buffer* disk, uint64_t limit) {
  // A local pointer, because locate_device_path moves it past the part that matched; load_file is
  // then given the rest.
  fw_address path = reinterpret_cast<uint64_t>(&kInitrdPath), handle, loader;
  efi_status status = fw::locate_device_path(kLoadFile2, &path, &handle);
  if (status == EFI_SUCCESS) status = fw::handle_protocol(handle, kLoadFile2, &loader);
  if (status != EFI_SUCCESS) return status;

  uint64_t size = 0;
  // Without a buffer the call can only report the size, so this one error is the expected answer.
  if (fw::load_file(loader, path, &size, nullptr) != EFI_BUFFER_TOO_SMALL) return EFI_LOAD_ERROR;
  status = efi_alloc_pages_below(size, &disk->address, limit);
  // EFI_NOT_FOUND from here would read as "no disk offered" and make the caller turn to the files,
  // so it is renamed.
  if (status != EFI_SUCCESS) return status == EFI_NOT_FOUND ? EFI_OUT_OF_RESOURCES : status;
  disk->room = size;
  status = fw::load_file(loader, path, &size, reinterpret_cast<void*>(disk->address));
  if (status != EFI_SUCCESS || size > disk->room) {
    disk->free();
    return EFI_LOAD_ERROR;
  }
  disk->size = size;  // less, when the disk has shrunk since its size was asked
  efi_log(EFI_INFO "Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\n");
  // An empty disk isn't measured, and a failed measurement doesn't fail the load.
  if (size && efi_measure_event(disk->address, size, kMeasureInitrd) == EFI_SUCCESS)
    efi_log(EFI_INFO "Measured initrd data into PCR 9\n");
  return EFI_SUCCESS;
}

// ---- From files ---------------------------------------------------------------------------------

// The volume named by a full device path in place of a file name; the name becomes the path on that volume.
// EFI_UNSUPPORTED or EFI_NOT_FOUND: it is no such path.
efi_status open_volume_by_path(char16* name, fw_address* volume) {
  fw_address efi_text_to_device_path;
  if (fw::locate_protocol(kPathFromText, &efi_text_to_device_path) != EFI_SUCCESS) return EFI_UNSUPPORTED;
  fw_address path, handle, file_system;
  if (fw::text_to_device_path(efi_text_to_device_path, name, &path) != EFI_SUCCESS ||
      fw::locate_device_path(kFileSystem, &path, &handle) != EFI_SUCCESS ||
      fw::handle_protocol(handle, kFileSystem, &file_system) != EFI_SUCCESS)
    return EFI_NOT_FOUND;

  const auto* node = reinterpret_cast<const path_node*>(path);
  // locate_device_path has moved path behind the volume's own nodes, so what is left should be the
  // file's node.
  if (node->type != kMedia || node->subtype != kFilePath) {
    efi_log(EFI_WARNING "Unexpected device path node type: (%x, %x)\n", node->type, node->subtype);
    return EFI_LOAD_ERROR;
  }
  // Takes off the header: a node of length 24 has 20 bytes of name. A length below 4 would wrap
  // around, so it counts as no name.
  uint64_t length = node->length < sizeof(*node) ? 0 : node->length - sizeof(*node);
  // name has room for exactly kNameUnits units; the last one is then overwritten with the
  // terminator.
  if (length > kNameUnits * sizeof(char16)) length = kNameUnits * sizeof(char16);
  memcpy(name, node + 1, length);
  name[kNameUnits - 1] = 0;
  const efi_status status = fw::open_volume(file_system, volume);
  if (status != EFI_SUCCESS) efi_log(EFI_ERROR "Failed to open volume\n");
  return status;
}

efi_status open_own_volume(fw_address loaded_image, fw_address* volume) {
  fw_address file_system;
  efi_status status = fw::handle_protocol(fw::device_handle(loaded_image), kFileSystem, &file_system);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to handle fs_proto\n");
    return status;
  }
  status = fw::open_volume(file_system, volume);
  if (status != EFI_SUCCESS) efi_log(EFI_ERROR "Failed to open volume\n");
  return status;
}

efi_status open_by_name(fw_address volume, char16* name, fw_address* file, uint64_t* size) {
  // EFI paths are separated by backslashes. The name is changed in place, so the messages show it
  // as it was opened.
  for (char16* c = name; *c; ++c)
    if (*c == '/') *c = '\\';
  efi_status status = fw::open_file(volume, name, file);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to open file: %ls\n", name);
    return status;
  }
  file_info_buffer info;
  uint64_t info_size = sizeof(info);
  status = fw::get_file_info(*file, kFileInfo, &info_size, &info);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to get file info\n");
    // The caller closes the file only after success, so it has to be closed here.
    fw::close_file(*file);
    return status;
  }
  *size = info.file_size;
  return EFI_SUCCESS;
}

// Room for `more` bytes behind those that are there.
efi_status grow(page_buffer* buffer, uint64_t more, uint64_t soft_limit, uint64_t hard_limit) {
  const uint64_t size = buffer->size + more;
  // A file system can report any size. One that wraps around would end in a buffer too small.
  const bool possible = size >= more && size <= ~uint64_t{0} - kPage;
  // Allocations are whole pages, so the rest of the last one can be used: with 4096-byte pages, a
  // room of 5000 holds 8192 bytes and 3000 more behind 5000 need no move.
  if (possible && size <= align_up(buffer->room, kPage)) return EFI_SUCCESS;
  efi_status status = EFI_OUT_OF_RESOURCES;
  uint64_t address;
  // Tries below the soft limit first and turns to the hard limit only when memory there has run
  // out. If the soft limit isn't the lower one, the preset status leads straight to the second
  // attempt.
  if (possible && soft_limit < hard_limit) status = efi_alloc_pages_below(size, &address, soft_limit);
  if (possible && status == EFI_OUT_OF_RESOURCES) status = efi_alloc_pages_below(size, &address, hard_limit);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to allocate memory for files\n");
    return status;
  }
  // The old pages can go only after the copy. On failure above, the buffer is unchanged and
  // remains the caller's to free.
  memcpy(reinterpret_cast<void*>(address), reinterpret_cast<void*>(buffer->address), buffer->size);
  buffer->free();
  buffer->address = address;
  buffer->room = size;
  return EFI_SUCCESS;
}

// The room for `left` bytes must have been made by grow before. Short reads are fine: the loop
// goes on until everything has arrived.
efi_status append_file(fw_address file, uint64_t left, page_buffer* buffer) {
  // In pieces of 1 MiB, a file of 2.5 MiB takes at least three reads.
  const uint64_t piece = opt_nochunk ? ~uint64_t{0} : 1 << 20;  // some firmware fails at reading much at once
  while (left) {
    uint64_t size = left < piece ? left : piece;
    efi_status status = fw::read_file(file, &size, reinterpret_cast<void*>(buffer->address + buffer->size));
    // Reading nothing while bytes are still due means the file is shorter than reported, and the
    // loop would never end. More than was due would make left wrap around.
    if (status == EFI_SUCCESS && (size == 0 || size > left)) status = EFI_LOAD_ERROR;
    if (status != EFI_SUCCESS) {
      efi_log(EFI_ERROR "Failed to read file\n");
      return status;
    }
    buffer->size += size;
    left -= size;
  }
  return EFI_SUCCESS;
}

// Goes through "PREFIXname" in UTF-16 text, one name after the other.
struct name_finder {
  const char16* text;
  // What remains of text, in UTF-16 units. The text needn't end with a zero, so this count is what
  // bounds the search.
  uint32_t units;
  const char16* prefix;
  uint32_t prefix_units;

  bool next(char16 (&name)[kNameUnits]) {
    while (units > prefix_units && mem_equal(text, prefix, prefix_units * sizeof(char16))) skip(1);
    // Also ends when the text stops right behind a prefix, as no name can follow.
    if (units <= prefix_units) return false;
    skip(prefix_units);
    while (units && (*text == '/' || *text == '\\')) skip(1);
    int length = 0;
    // A name ends at a zero, a blank or a newline, which is consumed, and takes at most 255 units
    // so that the terminator fits.
    while (units && length < kNameUnits - 1) {
      const char16 c = *text;
      skip(1);
      if (!c || c == ' ' || c == '\n') break;
      name[length++] = c;
    }
    name[length] = 0;
    return true;
  }
  void skip(uint32_t count) {
    text += count;
    units -= count;
  }
};

}  // namespace

efi_status efi_load_cmdline_files(fw_address loaded_image, const char16* prefix, int prefix_size,
                                  uint64_t soft_limit, uint64_t hard_limit, uint64_t* address,
                                  uint64_t* size) {
  if (!address || !size) return EFI_INVALID_PARAMETER;
  const void* options = fw::load_options(loaded_image);
  uint32_t options_size = fw::load_options_size(loaded_image);
  efi_fix_load_options(&options, &options_size);
  // Both sizes come in bytes, hence the halving.
  name_finder names{static_cast<const char16*>(options), options_size / 2, prefix, uint32_t(prefix_size) / 2};

  page_buffer buffer;
  char16 name[kNameUnits];
  // The files are joined in one buffer in the order of their options. One failure drops them all
  // and leaves *address and *size unwritten.
  while (names.next(name)) {
    if (!name[0]) continue;  // an option without a value
    fw_address volume, file;
    uint64_t file_size;
    efi_status status = open_volume_by_path(name, &volume);
    // These two say that the name is no full device path, so it is looked up on the volume the
    // image came from. Other errors are final.
    if (status == EFI_UNSUPPORTED || status == EFI_NOT_FOUND) status = open_own_volume(loaded_image, &volume);
    if (status == EFI_SUCCESS) {
      status = open_by_name(volume, name, &file, &file_size);
      if (status == EFI_SUCCESS) {
        status = grow(&buffer, file_size, soft_limit, hard_limit);
        if (status == EFI_SUCCESS) status = append_file(file, file_size, &buffer);
        fw::close_file(file);
      }
      fw::close_file(volume);
    }
    if (status != EFI_SUCCESS) {
      buffer.free();
      return status;
    }
  }
  *address = buffer.address;
  *size = buffer.size;
  // An empty buffer means that no option named any data. No pages are held then, since grow
  // allocates nothing for 0 bytes.
  return buffer.size ? EFI_SUCCESS : EFI_NOT_READY;
}

// Where the kernel looks for it.
static efi_status publish(uint64_t base, uint64_t size, linux_efi_initrd** initrd) {
  void* memory;
  // The configuration table keeps a pointer to the record, so it must come from the pool and not
  // from the stack.
  efi_status status = fw::allocate_pool(EfiLoaderData, sizeof(linux_efi_initrd), &memory);
  if (status != EFI_SUCCESS) return status;
  auto* record = static_cast<linux_efi_initrd*>(memory);
  *record = {.base = base, .size = size};
  status = fw::install_configuration_table(kInitrdMedia, record);
  if (status != EFI_SUCCESS) {
    fw::free_pool(record);
    return status;
  }
  // A caller that doesn't need the record passes null.
  if (initrd) *initrd = record;
  return EFI_SUCCESS;
}

efi_status efi_fetch_initrd(fw_address loaded_image, uint64_t soft_limit, uint64_t hard_limit,
                            linux_efi_initrd** initrd) {
  if (opt_noinitrd) return EFI_SUCCESS;
  page_buffer disk;
  efi_status status = load_from_loader(&disk, hard_limit);
  // Only a loader that offers no disk leads to the files; a disk that was offered but failed to
  // load is an error.
  if (status == EFI_NOT_FOUND) {
    if (!loaded_image) return EFI_SUCCESS;
    // 14 is the size of the prefix in bytes: seven UTF-16 units without the terminator.
    status = efi_load_cmdline_files(loaded_image, u"initrd=", 14, soft_limit, hard_limit, &disk.address,
                                    &disk.size);
    // Booting without a disk is allowed, so these count as success, and *initrd isn't written.
    if (status == EFI_UNSUPPORTED || status == EFI_NOT_READY) return EFI_SUCCESS;
    // The files' loader hands over only address and size; free needs room if publishing fails.
    disk.room = disk.size;
    if (status == EFI_SUCCESS) efi_log(EFI_INFO "Loaded initrd from command line option\n");
  }
  if (status == EFI_SUCCESS) {
    status = publish(disk.address, disk.size, initrd);
    // Once published, the pages belong to the record and must stay.
    if (status != EFI_SUCCESS) disk.free();
  }
  if (status != EFI_SUCCESS) efi_log(EFI_ERROR "Failed to load initrd: 0x%lx\n", status);
  return status;
}

}  // namespace boot
