/*
 * Makes a machine look as if it had zfs or aufs, by putting scripts before the real tools on PATH
 * and mounting prepared files over system paths. The constructors do all of it in order, so a
 * driver must be created after its host.
 */
#include "storage/drivers/hosts_testing.h"

#include <cstdlib>

namespace storage::drivers {

namespace {

// Changes the environment of the whole process, which programs started later inherit.
void putFirstOnPath(const Scratch& scratch) {
  setenv("PATH", fmt::format("{}:{}:/usr/sbin", scratch.Path(), std::getenv("PATH")).c_str(), 1);
}

// zfs-fuse is older than "list -p" and "zpool get -Hp".
constexpr char kZfs[] = R"sh(#!/bin/bash -e
case "$1 $2" in
  "list -"*p) ;;
  *) exec /usr/sbin/zfs "$@" ;;
esac
properties=${@: -2:1}
names=$(/usr/sbin/zfs list "${2%p}" "${@:3:$#-5}" -o name "${@: -1}")
for name in $names; do
  { echo "$name"; /usr/sbin/zfs get -Hp -o value "${properties#name,}" "$name"; } | paste -s
done
)sh";
// Answers "get -Hp" with a line per property, built from "zpool list". Other calls go to the real
// tool by its full path, since the bare name would find this script again.
constexpr char kZpool[] = R"sh(#!/bin/bash -e
[ "$1 $2" = "get -Hp" ] || exec /usr/sbin/zpool "$@"
for property in ${3//,/ }; do
  printf '%s\t%s\t%s\t-\n' "$4" "$property" "$(/usr/sbin/zpool list -H -o "$property" "$4")"
done
)sh";

}  // namespace

ZfsHost::ZfsHost() {
  scratch_.Write("zfs", kZfs);
  scratch_.Write("zpool", kZpool);
  putFirstOnPath(scratch_);
  scratch_.Run(R"(
    chmod +x zfs zpool
    mount -t tmpfs none /run; mkdir /run/lock /run/dev
    mount -t tmpfs none /var/lib/zfs
    cp -a /dev/{null,zero,random,urandom,fuse,fd} /run/dev; touch /run/dev/zfs; mount --bind /run/dev /dev)");
  // Started after the mounts above, so that it sees the replaced /run, /dev and /var/lib/zfs.
  daemon_ = Process::Start({.program = "zfs-fuse",
                            .arguments = {"zfs-fuse", "--no-daemon", "--no-kstat-mount", "--enable-xattr"}})
                .value();
  // "zpool list" fails until the daemon answers, so the pool is created once it succeeds.
  scratch_.Run(R"(
    timeout 120 sh -c 'until zpool list; do sleep 0.05; done'
    truncate -s 128M /run/pool; zpool create -m none tank /run/pool)");
}

AufsHost::AufsHost() {
  putFirstOnPath(scratch_);
  // $PWD is filled in while the script is written, so calls land in the scratch directory wherever
  // auplink runs. The empty file lets them be read before the first call.
  scratch_.Run(R"(
    printf '#!/bin/sh\necho "$*" >> %s/calls\n' "$PWD" > auplink; chmod +x auplink; touch calls
    printf 'nodev\taufs\n' > filesystems; mount --bind filesystems /proc/filesystems)");
}

}  // namespace storage::drivers
