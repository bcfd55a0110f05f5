#!/bin/sh
# Makes a module file of a compiled object: adds the module information that only the build knows and the versions of
# the kernel symbols it uses, links both, and appends the signature.
#
#   make_module.sh NAME OBJECT OUTPUT KEY CERTIFICATE SOURCES -- COMPILER ARGUMENTS...
#
# SOURCES is one argument, separated by blanks; a digest of them becomes the module's "srcversion".
set -eu
umask 022
name=$1 object=$2 output=$3 key=$4 certificate=$5 sources=$6
shift 7

work=$(mktemp -d "$output.XXXXXX")
trap 'rm -rf "$work"' EXIT

# shellcheck disable=SC2086  # a list
srcversion=$(cat $sources | sha256sum | cut -c1-23 | tr a-f A-F)

{
  cat <<END
#include "modules/dummy/module_format.h"

[[gnu::section(".modinfo"), gnu::used, gnu::aligned(1)]] static const char build_information[] =
    "ovrinversion=9.5\0"
    "srcversion=$srcversion\0"
    "depends=\0"
    "retpoline=Y\0"
    "intree=Y\0"
    "name=$name\0"
    "vermagic=" VERMAGIC;

[[gnu::section("__versions"), gnu::used, gnu::aligned(64)]] static const modversion_info versions[] = {
    {SymbolVersion("module_layout"), "module_layout"},
END
  # The runtime of a sanitizer is no part of the kernel and has no version.
  nm --undefined-only --format=posix "$object" | cut -d' ' -f1 | grep -Ev '^__(asan|tsan)_' |
    sed 's/.*/    {SymbolVersion("&"), "&"},/'
  echo '};'
} >"$work/$name.mod.cc"

"$@" -c "$work/$name.mod.cc" -o "$work/$name.mod.o"
ld -r --strip-debug "$object" "$work/$name.mod.o" -o "$work/$name.ko"

openssl cms -sign -binary -noattr -nocerts -md sha512 -outform DER -signer "$certificate" -inkey "$key" \
  -in "$work/$name.ko" -out "$work/signature"
length=$(wc -c <"$work/signature")
{
  cat "$work/signature"
  # algorithm, hash, identifier type (PKCS#7), two lengths, padding; then the signature's length, big-endian
  printf '\0\0\2\0\0\0\0\0'
  printf "$(printf '\\%03o\\%03o\\%03o\\%03o' $((length >> 24 & 255)) $((length >> 16 & 255)) \
    $((length >> 8 & 255)) $((length & 255)))"
  printf '~Module signature appended~\n'
} >>"$work/$name.ko"
mv "$work/$name.ko" "$output"
