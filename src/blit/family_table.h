// Who draws: seven families of loops, each with a chain of choosers that may take a transfer. The
// built-in chooser stands last and takes whatever reaches it.
#pragma once

#include <lumenfold/errors.h>

#include "blit/engine_context.h"

namespace lumenfold {

enum EngineFamily : std::uint32_t {
  sameDepthCopyFamily,
  directionalCopyFamily,  // the same through regions or a mask bitmap
  patternFillFamily,
  maskedPatternFillFamily,
  depthConvertFamily,
  lineFamily,
  spanFillFamily,
  engineFamilyCount,
};

/// Answers whether it takes the context; if so it has stored a loop in it.
using EngineChooser = bool (*)(EngineContext&);
/// Runs after the loop; false asks to be called again.
using EngineFinish = bool (*)(std::uint32_t argument);

/// Lets the family's chain choose; the finish routine of the entry that accepts is then pending.
void callEngineFamilyChooser(EngineContext& context, EngineFamily family);
void runEngineFinish(std::uint32_t argument);

/// Lets the family choose a loop, and runs it.
void runEngineFamily(EngineContext& context, EngineFamily family);

/// A client's routine: it takes the context, or calls declineClientChoice and leaves it alone.
using EngineClientRoutine = void (*)(EngineContext&);
void declineClientChoice();

enum class EngineControl : std::uint32_t {
  version,             // words[0] = 256
  defaultRoutine,      // words[1] = declineClientChoice
  installRoutine,      // words[1] routine, words[2] family; the default routine removes all
  createClient,        // words[0] routine, [1] value, [2], [3] rectangle; answers in [4] and [5]
  deleteClient,        // words[5] the record
  moveClient,          // words[5] the record, [2], [3] rectangle
  installChooser,      // words[0] chooser, [1] finish routine, [2] family
  removeChooser,       // words[0] chooser, [2] family
  enableClientChoice,  // with any block; without one disables
};
struct EngineControlBlock {
  Word words[6];
};
/// 0, or -1 when it refuses.
std::int32_t engineFamilyControl(EngineControl selector, EngineControlBlock* block);

/// A client's interest in a rectangle of the screen. It is kept but never called: that belongs to
/// hiding the cursor from drawing, and here the window system draws the cursor.
using ScreenWatcher = void (*)(int left, int top, int right, int bottom, Word clientValue);
struct EngineClientRecord {
  ScreenWatcher routine;
  Rectangle rectangle;
  EngineClientRecord* next;
  Word clientValue;
};

void startEngineFamilies(const EngineChooser (&builtIn)[engineFamilyCount]);
void stopEngineFamilies();

}  // namespace lumenfold
