// Who wants to know that somebody is going to draw on a part of the screen: clients with a watch,
// and every sequence that has frames on their way there.

#include <list>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "imagecompression/manager.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {

struct ScreenWatch {
  ScreenWatchProc procedure;
  Word refcon;
  Rectangle rect{};
};

namespace {

std::list<ScreenWatch> watches;  // newest first

bool isLive(const ScreenWatch* watch) {
  return std::ranges::any_of(watches, [watch](const ScreenWatch& each) { return &each == watch; });
}

void newScreenWatch(ScreenWatch** out, ScreenWatchProc procedure, Word refcon) {
  if (out) *out = &watches.emplace_front(ScreenWatch{procedure, refcon});
}

void setScreenWatchRect(ScreenWatch* watch, const Rectangle* rect) {
  if (isLive(watch)) watch->rect = rect ? *rect : Rectangle{};
}

void disposeScreenWatch(ScreenWatch* watch) {
  watches.remove_if([watch](const ScreenWatch& each) { return &each == watch; });
}

/// Empty where it is none of a watch's business; so is the cursor at rest in its corner.
Rectangle concern(const Rectangle& drawn, const Rectangle& watched) {
  constexpr Rectangle restingCursor{0, 0, 15, 15};
  const Rectangle common = intersection(drawn, watched);
  return common == restingCursor ? Rectangle{} : common;
}

bool isInTheWay(const Sequence& sequence, const Rectangle& drawn) {
  const Rectangle common = concern(drawn, sequence.screenRect);
  const bool underWay = sequence.reports.outstanding || sequence.reports.maybeBusy;
  if (isEmpty(common) || !underWay || sequence.drawing) return false;
  const Rectangle& bounds = sequence.reports.portBounds;
  const Rectangle local = offset(common, bounds.left, bounds.top);
  return !sequence.last.clip || RectIntersectsRegion(&local, sequence.last.clip.get());
}

void notifyScreenWatches(const Rectangle* drawn) {
  if (!drawn) return;
  std::vector<ScreenWatch*> present;  // a procedure may dispose of watches
  for (ScreenWatch& each : watches) present.push_back(&each);
  for (ScreenWatch* watch : present) {
    if (!isLive(watch) || !watch->procedure) continue;
    if (const Rectangle common = concern(*drawn, watch->rect); !isEmpty(common))
      watch->procedure(&common, watch->refcon, 0);
  }
  for (const SharedSequence& sequence : allSequences())
    if (isInTheWay(*sequence, *drawn)) finishFrames(*sequence);
}

// Accesses are announced so that the cursor can be hidden from them. Here the window system draws
// the cursor, so nothing is counted, and no port needs touching.
void countSequenceScreenAccess(Sequence& sequence, Word action) {
  if (action != 0 && action != 1) sequence.screenRect = *fromWord<const Rectangle*>(action);
}
void codecScreenBitsService(ImageSequence) {}
void touchSequencePorts(DrawingPort*) {}

constexpr Implementation operations[] = {
    implements<NewScreenWatch, newScreenWatch>(),
    implements<SetScreenWatchRect, setScreenWatchRect>(),
    implements<DisposeScreenWatch, disposeScreenWatch>(),
    implements<NotifyScreenWatches, notifyScreenWatches>(),
    implements<CountSequenceScreenAccess, onSequence<countSequenceScreenAccess>>(),
    implements<CodecScreenBitsService, codecScreenBitsService>(),
    implements<TouchSequencePorts, touchSequencePorts>(),
};
const OperationList screenWatchOperations{operations};

}  // namespace

void disposeScreenWatchesIn(MemoryRange range) {
  watches.remove_if([range](const ScreenWatch& each) {
    return range.contains(&each) || range.contains(reinterpret_cast<const void*>(each.procedure));
  });
}

}  // namespace lumenfold
