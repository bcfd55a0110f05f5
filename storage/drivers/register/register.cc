/*
 * Enters the Init functions of the graph drivers under their names, then the helpers that run by
 * re-execution.
 */
#include "storage/drivers/register/register.h"

#include "storage/drivers/aufs/aufs.h"
#include "storage/drivers/chown.h"
#include "storage/drivers/driver.h"
#include "storage/drivers/overlay/overlay.h"
#include "storage/drivers/vfs/vfs.h"
#include "storage/drivers/zfs/zfs.h"

namespace storage::drivers {

void RegisterAll() {
  MustRegister("overlay", overlay::Init);
  // Both overlay names open the same driver, through one Init.
  MustRegister("overlay2", overlay::Init);
  MustRegister("vfs", vfs::Init);
  MustRegister("zfs", zfs::Init);
  MustRegister("aufs", aufs::Init);

  RegisterChownEntry();
  overlay::RegisterMountEntry();
}

}  // namespace storage::drivers
