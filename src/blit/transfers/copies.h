// Copies between equal depths, with a change of depth or colours, and with a change of size.
#pragma once

#include "blit/family_table.h"

namespace lumenfold {

/// Draws the rows with the loop that one of the three copying families chooses.
void copyRows(EngineContext& context, EngineFamily family);

// The families' built-in choosers
bool chooseCopyLoop(EngineContext& context);
bool chooseConvertLoop(EngineContext& context);

/// A scaled or dithered copy. It is no family: nothing else can be chosen for it.
void stretchTransfer(EngineContext& context);

}  // namespace lumenfold
