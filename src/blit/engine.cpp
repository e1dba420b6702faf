#include "blit/engine.h"

#include "blit/copies.h"

namespace lumenfold {

void startTransferEngine() {
  startEngineFamilies();
  installCopyChoosers();
}

void stopTransferEngine() { stopEngineFamilies(); }

}  // namespace lumenfold
