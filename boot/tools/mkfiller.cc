// mkfiller SIZE FILE: data for the carried kernel to grow to a realistic size. It packs about as well as code
// does, and the kernel can compute it again to see that every byte arrived.
#include <cstdlib>
#include <fstream>

#include "boot/kernel/filler.h"

int main(int argc, char** argv) {
  if (argc != 3) return 1;
  std::ofstream file(argv[2], std::ios::binary);
  kernel::FillerBytes bytes;
  for (long left = atol(argv[1]); left > 0; --left) file.put(bytes.Next());
  return file.flush() ? 0 : 1;
}
