#include "imagecompression/manager.h"
namespace lumenfold {
void disposeSequencesIn(MemoryRange) {}
void disposeScreenWatchesIn(MemoryRange) {}
}  // namespace lumenfold
