// Copies of equal size: between equal depths, and with a change of depth or colours. Each set-up
// fills the context's row geometry, lets its family choose a loop and runs it.
#pragma once

#include "blit/family_table.h"

namespace lumenfold {

std::int32_t setupSameDepthCopy(EngineContext& context);
std::int32_t setupDirectionalCopy(EngineContext& context);
std::int32_t setupDepthConvert(EngineContext& context);

/// A scaled or dithered copy; whoever implements it puts it here at start-up.
inline std::int32_t (*stretchTransfer)(EngineContext&) = nullptr;

/// The built-in choosers of the three families above.
void installCopyChoosers();

/// Rows go bottom-up when the destination lies behind its source in the same memory.
void chooseRowDirection(EngineContext& context);

}  // namespace lumenfold
