#include "boot/efi.h"

namespace boot {

bool opt_nokaslr, opt_noinitrd, opt_no5lvl, opt_nochunk, opt_nosoftreserve, opt_disable_bus_master;

namespace {

constexpr int kMaxCommandLine = 2047;

void apply_efi_list(const char* list) {
  opt_nochunk = list_has_item(list, "nochunk");
  opt_nosoftreserve = list_has_item(list, "nosoftreserve");
  if (list_has_item(list, "disable_early_pci_dma")) opt_disable_bus_master = true;
  if (list_has_item(list, "no_disable_early_pci_dma")) opt_disable_bus_master = false;
  if (list_has_item(list, "debug")) stub_console_level = 10;
}

void apply_option(const char* name, const char* value) {
  const auto is = [&](const char* option) { return str_compare(name, option) == 0; };
  constexpr char kFrameBuffer[] = "efifb:";
  constexpr size_t kPrefix = sizeof(kFrameBuffer) - 1;
  if (is("nokaslr")) {
    opt_nokaslr = true;
  } else if (is("quiet")) {
    stub_console_level = 4;
  } else if (is("noinitrd")) {
    opt_noinitrd = true;
  } else if (is("no5lvl")) {
    opt_no5lvl = true;
  } else if (is("efi") && value) {
    apply_efi_list(value);
  } else if (is("video") && value && str_compare_n(value, kFrameBuffer, kPrefix) == 0) {
    efi_parse_video_options(value + kPrefix);
  }
}

// ---- Load options
// ----------------------------------------------------------------------------------------------

// A firmware's own record of a boot entry: attributes, length of a device path list, description, that list,
// and the options proper.
struct bounded_reader {
  const uint8_t* at;
  uint32_t left;

  bool skip(uint32_t size) {
    if (left < size) return false;
    at += size;
    left -= size;
    return true;
  }
};

bool skip_description(bounded_reader* in) {
  while (in->left >= 2) {
    const bool end = !in->at[0] && !in->at[1];
    in->skip(2);
    if (end) return true;
  }
  return false;
}

bool skip_device_paths(bounded_reader* in) {
  while (in->left >= 4) {
    const uint8_t type = in->at[0] & 0x7f, subtype = in->at[1];
    const uint32_t length = in->at[2] | in->at[3] << 8;
    if (length < 4 || !in->skip(length)) return false;
    if (type == 0x7f && subtype == 0xff) return true;
  }
  return false;
}

bool skip_load_option_descriptor(bounded_reader* in) {
  constexpr uint32_t kKnownAttributes = 0x1f09, kHeader = 6;
  if (!in->at || in->left < kHeader) return false;
  const uint32_t attributes = in->at[0] | in->at[1] << 8 | in->at[2] << 16 | uint32_t{in->at[3]} << 24;
  const uint32_t path_length = in->at[4] | in->at[5] << 8;
  if (attributes & ~kKnownAttributes) return false;
  in->skip(kHeader);
  if (!skip_description(in)) return false;
  const uint8_t* const paths = in->at;
  return skip_device_paths(in) && in->at == paths + path_length;
}

// UTF-8 bytes that the options take, cut where a word ends when that is more than the kernel reads.
int measure_command_line(const char16* text, uint32_t units) {
  int bytes = 0, safe_cut = 0;
  bool quoted = false;
  for (uint32_t i = 0; i < units && bytes <= kMaxCommandLine; ++i) {
    const char16 unit = text[i];
    if (unit < 0x80) {
      if (!unit || unit == '\n') break;
      if (unit == '"') quoted = !quoted;
      if (!quoted && ((unit >= '\t' && unit <= '\r') || unit == ' ')) safe_cut = bytes;
      ++bytes;
      continue;
    }
    const bool high_surrogate = unit >> 10 == 0xd800 >> 10;
    if (high_surrogate && i + 1 == units) break;
    bytes += unit < 0x800 ? 2 : 3;
    if (high_surrogate && text[i + 1] >> 10 == 0xdc00 >> 10) {
      ++bytes;
      ++i;
    }
  }
  if (bytes <= kMaxCommandLine) return bytes;
  efi_log(EFI_ERROR "Command line is too long: truncated to %d bytes\n", safe_cut);
  return safe_cut;
}

}  // namespace

uint64_t efi_get_config_table(const efi_guid& guid) {
  for (uint32_t i = 0; i < fw::config_table_count(); ++i) {
    const fw::config_table entry = fw::config_table_entry(i);
    if (mem_equal(&entry.guid, &guid, sizeof(guid)) == 0) return entry.table;
  }
  return 0;
}

efi_status efi_read_options(const char* command_line) {
  if (!command_line) return EFI_SUCCESS;
  const size_t length = str_length_n(command_line, kMaxCommandLine);
  void* memory;
  if (const efi_status status = fw::allocate_pool(EfiLoaderData, length + 1, &memory)) return status;
  auto* copy = static_cast<char*>(memory);
  memcpy(copy, command_line, length);
  copy[length] = 0;
  for (char *rest = skip_blanks(copy), *name, *value; *rest;) {
    rest = next_param(rest, &name, &value);
    if (!value && str_compare(name, "--") == 0) break;
    apply_option(name, value);
  }
  fw::free_pool(copy);
  return EFI_SUCCESS;
}

void efi_fix_load_options(const void** options, uint32_t* size) {
  bounded_reader in{static_cast<const uint8_t*>(*options), *size};
  if (!skip_load_option_descriptor(&in)) return;
  static bool reported;
  if (!reported) {
    efi_log(EFI_WARNING "[Firmware Bug]: LoadOptions is an EFI_LOAD_OPTION descriptor\n");
    efi_log(EFI_WARNING "[Firmware Bug]: Using OptionalData as a workaround\n");
    reported = true;
  }
  *options = in.left ? in.at : nullptr;
  *size = in.left;
}

char* efi_build_cmdline(fw_address loaded_image, int* length) {
  const void* options = fw::load_options(loaded_image);
  uint32_t size = fw::load_options_size(loaded_image);
  if (size) efi_measure_event(reinterpret_cast<uint64_t>(options), size, kMeasureLoadOptions);
  efi_fix_load_options(&options, &size);

  auto* text = static_cast<const char16*>(options);
  const int bytes = text ? measure_command_line(text, size / 2) : 0;
  void* buffer;
  if (fw::allocate_pool(EfiLoaderData, bytes + 1, &buffer)) return nullptr;
  auto* command_line = static_cast<char*>(buffer);
  efi_snprintf(command_line, bytes + 1, "%.*ls", bytes, text);
  *length = bytes + 1;
  return command_line;
}

}  // namespace boot
