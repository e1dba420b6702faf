#include "blit/engine.h"

#include "blit/copies.h"
#include "blit/pattern_fills.h"

namespace lumenfold {

void startTransferEngine() {
  startEngineFamilies();
  installCopyChoosers();
  installFillChoosers();
  installLineChooser();
}

void stopTransferEngine() { stopEngineFamilies(); }

}  // namespace lumenfold
