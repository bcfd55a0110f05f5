/*
 * Fills the transport registry and resolves full image names through it. Register has to run
 * first, since both lookups find only what is registered. Names are split at the first colon, so a
 * reference may hold more of them: "docker-archive:/x.tar:app:v1" leaves "/x.tar:app:v1" to the
 * transport.
 */
#include "image/alltransports/alltransports.h"

#include "base/text.h"
#include "image/directory/directory.h"
#include "image/docker/archive/archive.h"
#include "image/docker/daemon/daemon.h"
#include "image/docker/docker.h"
#include "image/kelvra/kelvra.h"
#include "image/localstore/localstore.h"
#include "image/oci/archive/archive.h"
#include "image/oci/layout/layout.h"
#include "image/sif/sif.h"
#include "image/tarball/tarball.h"
#include "image/transports/transports.h"

namespace alltransports {

void Register() {
  // Static, so that the stub outlives this call.
  static const std::unique_ptr<ImageTransport> ostree = transports::NewStubTransport("ostree");
  const ImageTransport* store = &localstore::Transport();
  // The element type is deduced from the braces, so all entries must be `const ImageTransport*`;
  // hence the cast of the non-const stub pointer.
  for (const ImageTransport* transport :
       {&docker::Transport(), &directory::Transport(), &oci::layout::Transport(), &oci::archive::Transport(),
        &docker::archive::Transport(), &docker::daemon::Transport(), &tarball::Transport(), &sif::Transport(),
        &kelvra::Transport(), store, static_cast<const ImageTransport*>(ostree.get())}) {
    transports::Register(*transport);
  }
}

Result<ImageReferencePtr> ParseImageName(std::string_view name) {
  const CutResult cut = Cut(name, ":");
  if (!cut.found)
    return Errorf("Invalid image name {}, expected colon-separated transport:reference", Quote(name));
  const ImageTransport* transport = transports::Get(cut.before);
  if (!transport)
    return Errorf("Invalid image name {}, unknown transport {}", Quote(name), Quote(cut.before));
  return transport->ParseReference(cut.after);
}

const ImageTransport* TransportFromImageName(std::string_view name) {
  const CutResult cut = Cut(name, ":");
  // A bare word such as "dir" gives null even if a transport has that name.
  return cut.found ? transports::Get(cut.before) : nullptr;
}

}  // namespace alltransports
