#!/bin/sh
# join.sh SETUP IMAGE KEY CERTIFICATE OUTPUT: puts the two parts together and signs the result as an EFI application.
set -e
cat "$1" "$2" > "$5.unsigned"
sbsign --key "$3" --cert "$4" --output "$5.signed" "$5.unsigned" 2> "$5.log" || { cat "$5.log" >&2; exit 1; }
# Signers store the file's checksum, which the signature does not cover and firmware does not look at. The image has none.
printf '\0\0\0\0' | dd of="$5.signed" bs=1 seek=$((0x98)) conv=notrunc status=none
mv "$5.signed" "$5"
rm -f "$5.unsigned" "$5.log"
