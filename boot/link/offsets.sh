#!/bin/sh
# offsets.sh IMAGE HEADER: writes the symbols of the linked protected-mode image as definitions for the header of the file.
# Refuses an image that could not run where firmware write-protects everything in front of .data.
set -e
writable=$(objdump -h "$1" | awk '$1 ~ /^[0-9]+$/ { name = $2; next } /ALLOC/ && !/READONLY/ { print name }' |
  grep -x -e .head -e .payload -e .text -e .rodata || true)
if [ -n "$writable" ]; then
  echo "offsets.sh: writable data in" $writable >&2
  exit 1
fi
nm "$1" | awk '$3 ~ /^[A-Za-z_0-9]+$/ && $3 !~ /^_Z/ { print "#define IMAGE_" $3 " 0x" $1 }' > "$2"
