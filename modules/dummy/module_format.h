// What stands in a module file besides its code: the versions of the kernel symbols it uses, the kernel it
// was made for, and the signature appended to the file. Shared by the build of a module and by the loader.
#pragma once

#include <stddef.h>
#include <stdint.h>

// The kernel that modules are made for. A module names it word by word in its "vermagic=" information.
#define VERMAGIC "5.14.0-503.11.1.wq9_5.x86_64 SMP preempt mod_unload modversions "

// An entry of the section "__versions": a kernel symbol that the module uses, and what it looked like when
// the module was built.
struct modversion_info {
  uint64_t crc;
  char name[56];
};
static_assert(sizeof(modversion_info) == 64);

// The version of a symbol, derived from its name and from the whole text of platform.h (PLATFORM_DIGEST, set
// by the build): a module never meets records of another layout than it was compiled with. "module_layout" is
// the version of the file alone.
consteval uint32_t SymbolVersion(const char* name) {
  uint32_t crc = ~uint32_t{0};
  const char* const texts[] = {PLATFORM_DIGEST, name};
  for (const char* text : texts) {
    for (; *text; text++) {
      crc ^= static_cast<uint8_t>(*text);
      for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    }
  }
  return ~crc;
}

// The end of a module file: the module, its PKCS#7 signature, this record, the marker.
struct module_signature {
  uint8_t algorithm, hash;  // 0: the signature says it itself
  uint8_t id_type;
  uint8_t signer_length, key_id_length;  // 0
  uint8_t padding[3];
  uint8_t signature_length[4];  // big-endian
};
static_assert(sizeof(module_signature) == 12);

inline constexpr uint8_t kSignatureIsPkcs7 = 2;
inline constexpr char kSignatureMarker[] = "~Module signature appended~\n";
