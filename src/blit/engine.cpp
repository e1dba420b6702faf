/*
 * Gives each family slot its built-in chooser, then starts the family table with them. A new
 * family needs a line here: the local array starts uninitialised, and startEngineFamilies copies
 * every slot.
 */
#include "blit/engine.h"

#include "blit/shapes/pattern_fills.h"
#include "blit/transfers/copies.h"

namespace lumenfold {

void startTransferEngine() {
  EngineChooser builtIn[engineFamilyCount];
  builtIn[sameDepthCopyFamily] = builtIn[directionalCopyFamily] = chooseCopyLoop;
  builtIn[depthConvertFamily] = chooseConvertLoop;
  builtIn[patternFillFamily] = builtIn[maskedPatternFillFamily] = choosePatternLoop;
  builtIn[lineFamily] = chooseLineLoop;
  builtIn[spanFillFamily] = chooseSpanLoop;
  startEngineFamilies(builtIn);
}

void stopTransferEngine() { stopEngineFamilies(); }

}  // namespace lumenfold
