// The image manager's start and end, and its memory routines.

#include "imagecompression/manager.h"

#include <lumenfold/codec_search.h>
#include <lumenfold/image_internals.h>

#include "drawing/pictures/compressed_pictures.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Runs as the registered cleanup procedure and also during shutdown. Purged tables are dropped
// whatever the range is; the other two calls go by it.
void releaseManagerMemoryRange(Word start, Word end) {
  const MemoryRange range{static_cast<std::uintptr_t>(start), static_cast<std::uintptr_t>(end)};
  dropPurgedIndexTables();
  disposeSequencesIn(range);
  disposeScreenWatchesIn(range);
}

// May be called repeatedly: the globals and the drawing procedure are simply set again, while the
// cleanup procedure is registered only on the first start.
void* startImageManager() {
  constexpr std::int16_t cleanupOrder = 2000;
  globals().imageCompressionGlobals = toWord(&imageManager);
  drawingState().procedures.compressedImage = DrawImageProc;
  if (!imageManager.started) registerMemoryCleanupProc(releaseManagerMemoryRange, cleanupOrder);
  imageManager.started = true;
  return &imageManager;
}

ErrorCode shutDownImageManager() {
  if (!imageManager.started) return noError;
  // Taken out first, so that memory cleanup can't call back into a manager that is being
  // dismantled.
  unregisterMemoryCleanupProc(releaseManagerMemoryRange);
  // This range covers all memory, so every sequence goes. It must come before the shared codec is
  // closed and the tables are freed, since sequences may still be using both.
  releaseManagerMemoryRange(0, -1);
  closeSharedRawCodec();
  freeIndexTables();
  forgetCodecs();
  // Also resets the started flag, so a later start registers the cleanup procedure again.
  imageManager = {};
  return noError;
}

// The drawing layer starts the manager when it takes in compressed pictures.
[[maybe_unused]] const bool hookFilled = (compressedPictureHook.startImageManager = [] {
  StartImageManager();
  return noError;
});

ErrorCode getImageCompressionVersion(std::uint32_t* out) {
  constexpr std::uint32_t version = 18;
  if (out) *out = version;
  return noError;
}

// There is one heap, so none is roomier than another.
HeapZone pickRoomiestHeapZone() { return GetCurrentHeapZone(); }
Handle newManagerHandle(std::int32_t size) { return AllocateHandle(size); }
void* newManagerPointer(std::int32_t size) { return AllocatePointer(size); }

// The error comes back through a parameter, so it starts as noError in case the call leaves it
// alone.
ErrorCode disposeManagerHandle(Handle handle) {
  ErrorCode error = noError;
  DisposeHandleReportError(handle, &error);
  return error;
}

// Takes the address of the caller's pointer and sets that to null before the block goes, so a
// second call finds nothing to dispose of.
void disposeManagerPointer(void** variable) {
  if (variable && *variable) DisposePointerBlock(std::exchange(*variable, nullptr));
}

// Stands in for operations that have no work to do but must answer with a result.
ErrorCode succeed() { return noError; }
void doNothing() {}

constexpr Implementation operations[] = {
    implements<StartImageManager, startImageManager>(),
    implements<ShutDownImageManager, shutDownImageManager>(),
    implements<ReleaseManagerMemoryRange, releaseManagerMemoryRange>(),
    implements<GetImageCompressionVersion, getImageCompressionVersion>(),
    implements<PickRoomiestHeapZone, pickRoomiestHeapZone>(),
    implements<NewManagerHandle, newManagerHandle>(),
    implements<DisposeManagerHandle, disposeManagerHandle>(),
    implements<NewManagerPointer, newManagerPointer>(),
    implements<DisposeManagerPointer, disposeManagerPointer>(),
    implements<ImageManagerNoOp5, succeed>(),
    implements<AcquireSharedSequenceTable, succeed>(),
    implements<ReleaseSharedSequenceTable, doNothing>(),
    implements<ImageManagerNoOp92, doNothing>(),
};
const OperationList managerOperations{operations};

}  // namespace

// The reference is set to 0 before the instance is closed, so repeated calls, also from shutdown,
// close it only once.
void closeSharedRawCodec() {
  if (imageManager.sharedRawCodec != 0)
    CloseComponentInstance(std::exchange(imageManager.sharedRawCodec, 0));
}

// Goes through the public operation, not straight to shutDownImageManager.
void stopImageManager() { ShutDownImageManager(); }

}  // namespace lumenfold
