#include "storage/drivers/register/register.h"

#include "storage/drivers/chown.h"
#include "storage/drivers/driver.h"
#include "storage/drivers/vfs/vfs.h"

namespace storage::drivers {

void RegisterAll() {
  MustRegister("vfs", vfs::Init);

  RegisterChownEntry();
}

}  // namespace storage::drivers
