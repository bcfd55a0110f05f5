// The command line: out of the firmware's UTF-16 load options, and the few words of it that concern this
// image itself.
#include "boot/efi/efi.h"

namespace boot {

// All start as false. opt_nosoftreserve is also set from the command line below, but is not
// defined here.
bool opt_nokaslr, opt_noinitrd, opt_no5lvl, opt_nochunk, opt_disable_bus_master;

namespace {

// Counted in bytes of UTF-8 without the final zero, for which the buffers get one more byte.
constexpr int kLongestCommandLine = 2047;

bool is_blank(char16 c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// The first two options are assigned on each call, so a later efi= that does not name them clears
// them again. The others change only when their word is present. Because the "no_" form is tested
// second, it wins within one list whatever the order of the words.
void read_efi_words(const char* list) {
  opt_nochunk = list_has_item(list, "nochunk");
  opt_nosoftreserve = list_has_item(list, "nosoftreserve");
  if (list_has_item(list, "disable_early_pci_dma")) opt_disable_bus_master = true;
  if (list_has_item(list, "no_disable_early_pci_dma")) opt_disable_bus_master = false;
  if (list_has_item(list, "debug")) stub_console_level = 10;
}

// A null value means that the parameter had no '=', so it is tested before it is used. Names must
// match as a whole; video counts only when its value begins with "efifb:".
void read_option(const char* name, const char* value) {
  const auto is = [&](const char* wanted) { return !str_compare(name, wanted); };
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
    read_efi_words(value);
  } else if (is("video") && value && !str_compare_n(value, kFrameBuffer, kPrefix)) {
    efi_parse_video_options(value + kPrefix);
  }
}

// What is left of a piece of memory that is read from the front.
struct bytes {
  const uint8_t* at;
  uint64_t left;
  // Moves only when enough bytes are left; on false both members keep their values.
  bool skip(uint64_t count) {
    if (count > left) return false;
    at += count;
    left -= count;
    return true;
  }
};
// Little endian, put together from bytes so that the address need not be aligned.
uint16_t word(const uint8_t* at) { return at[0] | at[1] << 8; }

// An EFI_LOAD_OPTION descriptor: attributes, length of the path list, description, path list, and only then
// what belongs to the image. Moves `options` behind it; false when it is none.
bool skip_load_option(bytes* options) {
  constexpr uint32_t kKnownAttributes = 0x1f09;  // active, hidden, category
  constexpr uint8_t kEndOfPath = 0x7f, kEndOfAllPaths = 0xff;
  const uint8_t* const start = options->at;
  if (!start || !options->skip(6)) return false;
  const uint32_t attributes = word(start) | uint32_t{word(start + 2)} << 16;
  const uint16_t list_length = word(start + 4);
  // This is what tells ordinary text apart: the UTF-16 text "qu" reads as 0x00750071, which has
  // bits outside the mask.
  if (attributes & ~kKnownAttributes) return false;

  // Skips the description together with its zero unit; text that never ends runs out of bytes and
  // is rejected.
  for (uint16_t unit = 1; unit;) {
    const uint8_t* at = options->at;
    if (!options->skip(2)) return false;
    unit = word(at);
  }

  const uint8_t* const list = options->at;
  for (bool last = false; !last;) {
    const uint8_t* node = options->at;
    if (options->left < 4) return false;
    const uint16_t length = word(node + 2);
    // The length includes the node's own four bytes. A smaller one is malformed, and 0 would keep
    // the loop on the same node forever.
    if (length < 4 || !options->skip(length)) return false;
    // Both 0x7f and 0xff are taken as the end type. A subtype other than 0xff ends just one of
    // several paths, so the walk goes on.
    last = (node[0] & 0x7f) == kEndOfPath && node[1] == kEndOfAllPaths;
  }
  // The nodes must fill exactly the length that the header promised.
  return options->at == list + list_length;
}

// The bytes that the options take as UTF-8, at most kLongestCommandLine; a longer text is cut at the last
// blank outside of quotes.
int utf8_length(const char16* text, uint32_t units) {
  // safe_cut is the count before the latest unquoted blank, so that blank is cut away too. Without
  // one it stays 0 and an overlong line becomes empty.
  int count = 0, safe_cut = 0;
  bool quoted = false;
  for (uint32_t i = 0; i < units && count <= kLongestCommandLine;) {
    const char16 c = text[i++];
    if (c < 0x80) {
      if (!c || c == '\n') break;
      if (c == '"') {
        quoted = !quoted;
      } else if (!quoted && is_blank(c)) {
        safe_cut = count;
      }
      ++count;
      continue;
    }
    count += c < 0x800 ? 2 : 3;
    // A surrogate pair takes four bytes, the three just counted and one more. A lone half keeps
    // its three, the size of U+FFFD, unless it is the last unit, which is dropped.
    if ((c & 0xfc00) != 0xd800) continue;
    if (i == units) {
      count -= 3;  // half a character
    } else if ((text[i] & 0xfc00) == 0xdc00) {
      ++count;
      ++i;
    }
  }
  if (count <= kLongestCommandLine) return count;
  efi_log(EFI_ERROR "Command line is too long: truncated to %d bytes\n", safe_cut);
  return safe_cut;
}

}  // namespace

uint64_t efi_get_config_table(const efi_guid& guid) {
  for (uint32_t i = 0; i < fw::config_table_count(); ++i) {
    const fw::config_table entry = fw::config_table_entry(i);
    // Zero from mem_equal means that the bytes match, as with memcmp. The first matching entry
    // wins, and 0 means that there is none.
    if (!mem_equal(&entry.guid, &guid, sizeof(guid))) return entry.table;
  }
  return 0;
}

efi_status efi_read_options(const char* command_line) {
  if (!command_line) return EFI_SUCCESS;
  // Anything beyond the limit is ignored. The text is copied because next_param works on a
  // writable buffer.
  const size_t length = str_length_n(command_line, kLongestCommandLine);
  void* memory;
  const efi_status status = fw::allocate_pool(EfiLoaderData, length + 1, &memory);
  if (status != EFI_SUCCESS) return status;
  char* const copy = static_cast<char*>(memory);
  memcpy(copy, command_line, length);
  copy[length] = 0;

  for (char* rest = skip_blanks(copy); *rest;) {
    char *name, *value;
    rest = next_param(rest, &name, &value);
    // What follows a bare "--" is not meant for this image. With a value, as in "--=x", it is an
    // ordinary parameter.
    if (!value && !str_compare(name, "--")) break;
    read_option(name, value);
  }
  fw::free_pool(copy);
  return EFI_SUCCESS;
}

void efi_fix_load_options(const void** options, uint32_t* size) {
  // Works on a copy, because skip_load_option also moves its argument when it fails; the caller's
  // values change only after success.
  bytes rest{static_cast<const uint8_t*>(*options), *size};
  if (!skip_load_option(&rest)) return;
  *options = rest.left ? rest.at : nullptr;
  *size = rest.left;
  static bool warned;
  if (warned) return;
  warned = true;
  efi_log(EFI_WARNING "[Firmware Bug]: LoadOptions is an EFI_LOAD_OPTION descriptor\n");
  efi_log(EFI_WARNING "[Firmware Bug]: Using OptionalData as a workaround\n");
}

char* efi_build_cmdline(fw_address loaded_image, int* length) {
  const void* options = fw::load_options(loaded_image);
  uint32_t size = fw::load_options_size(loaded_image);
  // Measured before a descriptor is stripped, so the event covers exactly the bytes that the
  // firmware handed over.
  if (size) efi_measure_event(reinterpret_cast<uint64_t>(options), size, kMeasureLoadOptions);
  efi_fix_load_options(&options, &size);

  // An odd last byte is ignored. With a size of 0 the pointer is never followed and may be null.
  const int count = utf8_length(static_cast<const char16*>(options), size / 2);
  void* memory;
  if (fw::allocate_pool(EfiLoaderData, count + 1, &memory) != EFI_SUCCESS) return nullptr;
  char* const command_line = static_cast<char*>(memory);
  // The count limits the output in bytes, not in units, and the buffer has one more for the zero.
  // The reported length includes that zero, and the caller frees the text with free_pool.
  efi_snprintf(command_line, count + 1, "%.*ls", count, options);
  *length = count + 1;
  return command_line;
}

}  // namespace boot
