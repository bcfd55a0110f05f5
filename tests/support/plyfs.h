// A stand-in for "mkplyfs". It makes the tree that a dump describes, without times, attributes and devices,
// and a real EROFS image of it.
#pragma once

#include "tests/support/scratch.h"

// Puts the program into the scratch directory, which the caller adds to the PATH. It needs root.
inline void InstallPlyfsBuilder(const Scratch& scratch) {
  scratch.Write("mkplyfs", R"script(#!/bin/bash -e
[ "$*" = "--from-file - /proc/self/fd/3" ]
tree=$(mktemp -d -p "${0%/*}")
while read -r name size mode _ uid gid _ _ payload _; do
  printf -v path %b "$tree$name"; printf -v payload %b "$payload"
  case $mode:${path##*/} in
    *:.wh..wh..opq) setfattr -n trusted.overlay.opaque -v y "${path%/*}"; continue ;;
    *:.wh.*) mknod "${path/\/.wh.//}" c 0 0; continue ;;
    @*) ln "$tree$payload" "$path"; continue ;;
    12????:*) ln -s "$payload" "$path"; continue ;;
    4????:*) mkdir -p "$path" ;;
    1????:*) mkfifo "$path" ;;
    10????:*) truncate -s "$size" "$path"
      if [ "$payload" != - ]; then
        setfattr -n trusted.overlay.metacopy "$path"
        setfattr -n trusted.overlay.redirect -v "/$payload" "$path"
      fi ;;
    *) echo " cannot make $name " >&2; exit 2 ;;
  esac
  chown "$uid:$gid" "$path"; chmod "${mode: -4}" "$path"
done
mkfs.erofs "$3" "$tree"
)script");
  scratch.Run("chmod +x mkplyfs");
}
