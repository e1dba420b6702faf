// Copies between equal depths, with a change of depth or colours, and with a change of size. The
// set-up of a family fills the context's row geometry, lets the family choose a loop and runs it.
#pragma once

#include "blit/family_table.h"

namespace lumenfold {

std::int32_t setupSameDepthCopy(EngineContext& context);
std::int32_t setupDirectionalCopy(EngineContext& context);
std::int32_t setupDepthConvert(EngineContext& context);

/// A scaled or dithered copy. It is no family: nothing else can be chosen for it.
void stretchTransfer(EngineContext& context);

/// The built-in choosers of the three families above.
void installCopyChoosers();

/// Rows go bottom-up when the destination lies behind its source in the same memory.
void chooseRowDirection(EngineContext& context);

}  // namespace lumenfold
