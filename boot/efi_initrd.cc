// The initial RAM disk: from a boot loader that offers it through a protocol on a device path made for this,
// else from the files that "initrd=" options name.
#include "boot/efi.h"

namespace boot {
namespace {

constexpr efi_guid kInitrdMedia{0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}};
constexpr efi_guid kLoadFile2{0x4006c0c1, 0xfcb3, 0x403e, {0x99, 0x6d, 0x4a, 0x6c, 0x87, 0x24, 0xe0, 0x6d}};
constexpr efi_guid kDevicePathFromText{
    0x05c99a21, 0xc70f, 0x4ad2, {0x8a, 0x5f, 0x35, 0xdf, 0x33, 0x43, 0xf5, 0x1e}};
constexpr efi_guid kSimpleFileSystem{
    0x964e5b22, 0x6459, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
constexpr efi_guid kFileInfo{0x09576e92, 0x6d3f, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};

struct PACKED path_node {
  uint8_t type, subtype;
  uint16_t length;
};
struct PACKED vendor_path {
  path_node head;
  efi_guid vendor;
  path_node end;
};
constexpr vendor_path kInitrdPath{{4, 3, 20}, kInitrdMedia, {0x7f, 0xff, 4}};

constexpr int kNameUnits = 256;
struct file_info_buffer {
  uint64_t size, file_size, physical_size;
  uint8_t times[48];
  uint64_t attribute;
  char16 name[kNameUnits];
};
static_assert(sizeof(file_info_buffer) == 0x250);

uint64_t address_of(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }

// ---- Files
// ---------------------------------------------------------------------------------------------------------

struct loaded_files {
  uint64_t address, size;
  uint64_t soft_limit, hard_limit;
};

efi_status open_own_volume(fw_address loaded_image, fw_address* volume) {
  fw_address file_system;
  if (const efi_status status =
          fw::handle_protocol(fw::device_handle(loaded_image), kSimpleFileSystem, &file_system)) {
    efi_log(EFI_ERROR "Failed to handle fs_proto\n");
    return status;
  }
  const efi_status status = fw::open_volume(file_system, volume);
  if (status) efi_log(EFI_ERROR "Failed to open volume\n");
  return status;
}

// For a name that is the text of a whole device path. Leaves the part that names the file.
efi_status open_volume_by_path(char16* name, fw_address* volume) {
  static fw_address efi_text_to_device_path;
  if (!efi_text_to_device_path && fw::locate_protocol(kDevicePathFromText, &efi_text_to_device_path))
    return EFI_UNSUPPORTED;
  fw_address path, handle, file_system;
  if (fw::text_to_device_path(efi_text_to_device_path, name, &path) ||
      fw::locate_device_path(kSimpleFileSystem, &path, &handle) ||
      fw::handle_protocol(handle, kSimpleFileSystem, &file_system))
    return EFI_NOT_FOUND;

  constexpr uint8_t kMedia = 4, kFilePath = 4;
  const auto* node = reinterpret_cast<const path_node*>(path);
  if (node->type != kMedia || node->subtype != kFilePath) {
    efi_log(EFI_WARNING "Unexpected device path node type: (%x, %x)\n", node->type, node->subtype);
    return EFI_LOAD_ERROR;
  }
  constexpr uint32_t kRoom = (kNameUnits - 1) * sizeof(char16);
  const uint32_t length = node->length - sizeof(*node);
  const uint32_t copied = length < kRoom ? length : kRoom;
  memcpy(name, node + 1, copied);
  name[copied / sizeof(char16)] = 0;
  const efi_status status = fw::open_volume(file_system, volume);
  if (status) efi_log(EFI_ERROR "Failed to open volume\n");
  return status;
}

efi_status open_volume_for(fw_address loaded_image, char16* name, fw_address* volume) {
  const efi_status status = open_volume_by_path(name, volume);
  return status == EFI_UNSUPPORTED || status == EFI_NOT_FOUND ? open_own_volume(loaded_image, volume)
                                                              : status;
}

efi_status make_room(loaded_files* files, uint64_t more) {
  const uint64_t total = files->size + more;
  if (total < more || align_up(total, kPage) < total)
    return EFI_OUT_OF_RESOURCES;  // a file system may report any size
  if (align_up(total, kPage) == align_up(files->size, kPage)) return EFI_SUCCESS;
  uint64_t address;
  efi_status status = EFI_OUT_OF_RESOURCES;
  if (files->soft_limit < files->hard_limit)
    status = efi_alloc_pages_below(total, &address, files->soft_limit);
  if (status == EFI_OUT_OF_RESOURCES) status = efi_alloc_pages_below(total, &address, files->hard_limit);
  if (status) return status;
  if (files->size) {
    memcpy(reinterpret_cast<void*>(address), reinterpret_cast<void*>(files->address), files->size);
    efi_free_pages(files->size, files->address);
  }
  files->address = address;
  return EFI_SUCCESS;
}

efi_status read_whole_file(fw_address file, uint64_t address, uint64_t size) {
  const uint64_t piece = opt_nochunk ? ~uint64_t{0} : 1 << 20;  // some firmware fails on long reads
  while (size) {
    uint64_t count = size < piece ? size : piece;
    if (const efi_status status = fw::read_file(file, &count, reinterpret_cast<void*>(address)))
      return status;
    if (!count) return EFI_LOAD_ERROR;
    address += count;
    size -= count;
  }
  return EFI_SUCCESS;
}

efi_status append_open_file(fw_address file, file_info_buffer* info, loaded_files* files) {
  uint64_t info_size = sizeof(*info);
  efi_status status = fw::get_file_info(file, kFileInfo, &info_size, info);
  if (status) {
    efi_log(EFI_ERROR "Failed to get file info\n");
    return status;
  }
  const uint64_t size = info->file_size;
  status = make_room(files, size);
  if (status) {
    efi_log(EFI_ERROR "Failed to allocate memory for files\n");
    return status;
  }
  status = read_whole_file(file, files->address + files->size, size);
  if (status) efi_log(EFI_ERROR "Failed to read file\n");
  files->size += size;  // also then: all of it has to be freed
  return status;
}

efi_status append_file(fw_address loaded_image, file_info_buffer* info, loaded_files* files) {
  fw_address volume, file;
  efi_status status = open_volume_for(loaded_image, info->name, &volume);
  if (status) return status;
  for (char16* c = info->name; *c; ++c)
    if (*c == '/') *c = '\\';
  status = fw::open_file(volume, info->name, &file);
  if (status) {
    efi_log(EFI_ERROR "Failed to open file: %ls\n", info->name);
  } else {
    status = append_open_file(file, info, files);
    fw::close_file(file);
  }
  fw::close_file(volume);
  return status;
}

struct utf16_reader {
  const char16 *next, *end;

  // Moves behind the next occurrence of the prefix.
  bool find(const char16* prefix, int prefix_units) {
    for (; end - next >= prefix_units; ++next) {
      if (mem_equal(next, prefix, prefix_units * sizeof(char16))) continue;
      next += prefix_units;
      return true;
    }
    return false;
  }
  void take_name(char16* name) {
    while (next < end && (*next == '/' || *next == '\\')) ++next;
    int length = 0;
    while (next < end && length < kNameUnits - 1) {
      const char16 unit = *next++;
      if (!unit || unit == ' ' || unit == '\n') break;
      name[length++] = unit;
    }
    name[length] = 0;
  }
};

// ---- LoadFile2
// --------------------------------------------------------------------------------------------------------

efi_status load_from_boot_loader(uint64_t limit, linux_efi_initrd* initrd) {
  fw_address path = address_of(&kInitrdPath), handle, loader;
  if (const efi_status status = fw::locate_device_path(kLoadFile2, &path, &handle)) return status;
  if (const efi_status status = fw::handle_protocol(handle, kLoadFile2, &loader)) return status;
  uint64_t size = 0;
  if (fw::load_file(loader, path, &size, nullptr) != EFI_BUFFER_TOO_SMALL) return EFI_LOAD_ERROR;
  uint64_t address;
  if (const efi_status status = efi_alloc_pages_below(size, &address, limit)) return status;
  const uint64_t allocated = size;
  if (fw::load_file(loader, path, &size, reinterpret_cast<void*>(address))) {
    efi_free_pages(allocated, address);
    return EFI_LOAD_ERROR;
  }
  *initrd = {address, size};
  efi_log(EFI_INFO "Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\n");
  if (size && efi_measure_event(address, size, kMeasureInitrd) == EFI_SUCCESS)
    efi_log(EFI_INFO "Measured initrd data into PCR 9\n");
  return EFI_SUCCESS;
}

efi_status publish(const linux_efi_initrd& initrd, linux_efi_initrd** out) {
  void* memory;
  efi_status status = fw::allocate_pool(EfiLoaderData, sizeof(initrd), &memory);
  if (status) return status;
  auto* record = static_cast<linux_efi_initrd*>(memory);
  *record = initrd;
  status = fw::install_configuration_table(kInitrdMedia, record);
  if (status) {
    fw::free_pool(record);
    return status;
  }
  if (out) *out = record;
  return EFI_SUCCESS;
}

efi_status report_failure(efi_status status) {
  efi_log(EFI_ERROR "Failed to load initrd: 0x%lx\n", status);
  return status;
}

}  // namespace

efi_status efi_load_cmdline_files(fw_address loaded_image, const char16* prefix, int prefix_size,
                                  uint64_t soft_limit, uint64_t hard_limit, uint64_t* address,
                                  uint64_t* size) {
  if (!address || !size) return EFI_INVALID_PARAMETER;
  const void* options = fw::load_options(loaded_image);
  uint32_t options_size = fw::load_options_size(loaded_image);
  efi_fix_load_options(&options, &options_size);

  auto* text = static_cast<const char16*>(options);
  utf16_reader in{text, text + (text ? options_size / 2 : 0)};
  loaded_files files{0, 0, soft_limit, hard_limit};
  static file_info_buffer info;
  while (in.find(prefix, prefix_size / sizeof(char16))) {
    in.take_name(info.name);
    if (!info.name[0]) continue;  // an option without a value
    if (const efi_status status = append_file(loaded_image, &info, &files)) {
      efi_free_pages(files.size, files.address);
      return status;
    }
  }
  *address = files.address;
  *size = files.size;
  return files.size ? EFI_SUCCESS : EFI_NOT_READY;
}

efi_status efi_fetch_initrd(fw_address loaded_image, uint64_t soft_limit, uint64_t hard_limit,
                            linux_efi_initrd** out) {
  if (opt_noinitrd) return EFI_SUCCESS;
  linux_efi_initrd initrd{};
  efi_status status = load_from_boot_loader(hard_limit, &initrd);
  if (status == EFI_NOT_FOUND) {
    if (!loaded_image) return EFI_SUCCESS;
    constexpr char16_t kPrefix[] = u"initrd=";
    status = efi_load_cmdline_files(loaded_image, reinterpret_cast<const char16*>(kPrefix),
                                    sizeof(kPrefix) - 2, soft_limit, hard_limit, &initrd.base, &initrd.size);
    if (status == EFI_UNSUPPORTED || status == EFI_NOT_READY) return EFI_SUCCESS;
    if (!status) efi_log(EFI_INFO "Loaded initrd from command line option\n");
  }
  if (status) return report_failure(status);
  status = publish(initrd, out);
  if (!status) return EFI_SUCCESS;
  efi_free_pages(initrd.size, initrd.base);
  return report_failure(status);
}

}  // namespace boot
