// Playing a picture from memory or as it streams in, with progress and with its dithering changed.

#include <lumenfold/os_utilities.h>

#include <optional>

#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "imagecompression/files.h"
#include "imagecompression/pictures/picture_stream.h"
#include "imagecompression/pictures/pictures.h"
#include "imagecompression/sequences/progress.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

struct PictureReadState {
  ReplacedProcedures procedures;
  ProgressRelayScope progress;
  PictureStream* stream = nullptr;         // null: the picture is in memory
  std::int32_t length = 0, bytesRead = 0;  // of that one
  ErrorCode error = noError;
};
// The innermost playing, for the procedures, which get no state passed in. While it is null they
// do nothing or, for images, return an error.
PictureReadState* reading = nullptr;

// ---- Getting the picture's data ----------------------------------------------------------------

void reportProgress(PictureReadState& state, std::int32_t position, std::int32_t length) {
  const ProgressRelayRecord& relay = state.progress.record();
  if (!relay.clientProgress || state.error != noError) return;
  const bool opened = relay.relayFlags & relayFlag::opened;
  const std::uint32_t ticks = GetTickCount60() - relay.lastTick;
  // The client hears nothing until playing has lasted longer than ticksBeforeOpening, so a short
  // picture opens no progress display; later calls are spaced by ticksBetweenUpdates.
  if (opened ? ticks < ticksBetweenUpdates : ticks <= ticksBeforeOpening) return;
  // The client's callback may draw and so change the drawing error. The old value is put back
  // afterwards, unless the client stops, which the player then sees as a drawing error.
  const ErrorCode before = drawingError();
  const ErrorCode stopped = opened
                                ? state.progress.tell(progressUpdate, divideFixed(position, length))
                                : state.progress.tell(progressOpen, 0);
  setDrawingError(stopped ? drawingStoppedError : before);
  if (!stopped) return;
  state.error = relay.relayResult;
  imageManager.aborting = true;
}

// A count of 0 with a request at the destination is how the player asks to skip data instead of
// reading it. The count is checked first, because otherwise the destination is only a buffer to be
// filled.
PictureSeekRequest* asSeekRequest(void* destination, std::int16_t count) {
  auto* request = static_cast<PictureSeekRequest*>(destination);
  return count == 0 && request && request->code == PictureSeekRequest::asked ? request : nullptr;
}

void pictureFileGetProc(void* destination, std::int16_t count) {
  if (!reading || !reading->stream) return;
  PictureStream& stream = *reading->stream;
  reportProgress(*reading, stream.position(), stream.length());
  ErrorCode error = noError;
  if (PictureSeekRequest* request = asSeekRequest(destination, count)) {
    request->code = PictureSeekRequest::done;
    error = stream.skip(request->distance);
  } else if (count > 0) {
    error = stream.read({static_cast<std::uint8_t*>(destination), static_cast<std::size_t>(count)});
  }
  // A get procedure returns nothing, so a failure reaches the player as the drawing error, and
  // play also as the state's error.
  if (error != noError) setDrawingError(reading->error = error);
}

void pictureHandleGetProc(void* destination, std::int16_t count) {
  if (!reading) return;
  reportProgress(*reading, reading->bytesRead, reading->length);
  if (reading->error != noError) return;
  reading->bytesRead = wrappingAdd(reading->bytesRead, count);
  const auto get = reading->procedures.replaced<&DrawingProcRecord::getPictureData>();
  PictureSeekRequest* const request = asSeekRequest(destination, count);
  // A get procedure that the port already had receives the request as it came, since only that
  // procedure knows its own position. For the standard one the request is answered here.
  if (!request || get != StandardGetPictureData) return get(destination, count);
  request->code = PictureSeekRequest::done;  // the player's own position is all that moves
}

// ---- Dithering ---------------------------------------------------------------------------------

template <int Dither>
void ditherBits(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                std::int16_t mode, ScanRegion** mask) {
  // Only the mode changes; the copying is left to the procedure that the port had before, so a
  // client's own bits procedure still gets its calls.
  if (reading)
    reading->procedures.replaced<&DrawingProcRecord::bits>()(source, from, to,
                                                             ditheredAs(Dither, mode), mask);
}

template <int Dither>
ErrorCode ditherImage(const BitmapRecord* image, const Rectangle* source,
                      const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                      const BitmapRecord* matte, const Rectangle* matteRect, std::int16_t) {
  if (!reading) return parameterError;
  // When the port had a bits procedure of its own, honorBitsProc asks the image procedure not to
  // bypass it. The flags that came in are not passed on.
  const bool standard = reading->procedures.replaced<&DrawingProcRecord::bits>() == DefaultBitsProc;
  return reading->procedures.replacedImageProc()(image, source, matrix, ditheredAs(Dither, mode),
                                                 mask, matte, matteRect,
                                                 standard ? 0 : honorBitsProc);
}

// alwaysDither wins when both bits are set; with neither, the port's own procedures stay.
void installDithering(ColorDrawingProcRecord& procedures, std::int32_t dither) {
  if (dither & alwaysDither) {
    procedures.bits = ForceDitherBitsProc;
    procedures.compressedImage = ForceDitherImageProc;
  } else if (dither & neverDither) {
    procedures.bits = NoDitherBitsProc;
    procedures.compressedImage = NoDitherImageProc;
  }
}

// ---- Playing -----------------------------------------------------------------------------------

ErrorCode play(PictureReadState& state, Handle picture, const Rectangle& destination) {
  // A streamed picture has only its first 10 bytes in this handle, the size and the frame. What
  // follows comes through the get procedure.
  state.length = GetHandleLength(picture);
  if (state.length < pictureStartSize) return parameterError;
  // The port already points at own, so a slot set here takes effect at once. A picture in memory
  // is routed through a procedure only for a client that wants progress.
  if (state.stream) {
    state.procedures.own.getPictureData = PictureFileGetProc;
  } else if (state.progress.record().clientProgress) {
    state.procedures.own.getPictureData = PictureHandleGetProc;
  }
  PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture), &destination);
  // An abort outranks the rest, so a client that stops gets codecCancelledError whatever else went
  // wrong. Then comes the drawing error, and last the error that a procedure kept.
  if (imageManager.aborting) return codecCancelledError;
  return drawingError() != noError ? drawingError() : state.error;
}

/// A picture that fits the stream's buffer is read at once; of another only the start.
ErrorCode playStream(PictureReadState& state, PictureStream& stream, const Rectangle& destination) {
  constexpr std::int32_t smallBuffer = 32768, littleMemory = 0x100000;
  if (const ErrorCode error = stream.open()) return error;
  const std::int32_t length = stream.length() - pictureFileHeaderSize;
  if (length < pictureStartSize) return parameterError;
  const std::int32_t free = GetFreeMemoryBytes();
  // With 8 MB free the room is 1 MB; just above 1 MB free it is 131072 bytes, and from there down
  // 32768.
  const std::int32_t room = free <= littleMemory ? smallBuffer : free / 8;
  OwnedHandle picture(length <= room ? AllocateHandle(length) : nullptr);
  // A failed allocation is no error yet: the picture is then streamed, with just its start in the
  // handle. Only in that case is state.stream set, by which play chooses the get procedure.
  const bool whole = picture != nullptr;
  if (!whole) picture = OwnedHandle(AllocateHandle(pictureStartSize));
  if (!picture) return memoryFullError;
  LockHandle(picture);
  if (const ErrorCode error = stream.read(bytesOf(picture))) return error;
  if (!whole) {
    if (!stream.makeBuffer(std::min(room, length)) &&
        !stream.makeBuffer(std::min(smallBuffer, length)))
      return memoryFullError;
    state.stream = &stream;
  }
  return play(state, picture, destination);
}

/// A document may name the components that it needs, but it brings no code.
ErrorCode playFile(PictureReadState& state, FileReference file, const Rectangle& destination) {
  const FilePositionScope position(file);
  const ResourceSettingsScope current;
  std::optional<ResourcesOfFile> resources;
  // A file whose resources can't be found or opened is played all the same. Otherwise resources
  // lives until playing is over, so the components stay within reach of the picture.
  if (FileSpec spec; findSpecOfOpenFile(file, spec) == noError && resources.emplace(spec).isOpen())
    RegisterComponentResourceFile(resources->reference(), registerWithoutDuplicates |
                                                              registerAfterExisting |
                                                              registerAliasesOnly);
  PictureStream stream(file);
  return playStream(state, stream, destination);
}

ErrorCode playPictureSource(RecordedPicture** picture, FileReference file,
                            const Rectangle* destination, std::int32_t dither,
                            const ProgressProcRecord* progress,
                            const DataLoadingProcRecord* loading) {
  constexpr std::int32_t leastMemory = 1024;
  if (reclaimableBytes() < leastMemory) return memoryFullError;
  DrawingPort* const port = currentPort();
  if (!port || !destination || isEmpty(*destination)) return parameterError;
  const AbortScope abort;
  const ChosenProgress chosen(progress);
  // Built in place and never moved, since the port now holds the address of procedures.own. On
  // return reading is reset first, then the port gets its old procedures back, and the abort flag
  // is cleared last.
  PictureReadState state{ReplacedProcedures(*port), ProgressRelayScope(chosen, false)};
  const ScopedValue scope(reading, &state);
  if (port->isColor()) installDithering(state.procedures.own, dither);
  // The picture goes before the file, and the file before the loading procedure; sources further
  // down are ignored.
  if (picture) return play(state, asHandle(picture), *destination);
  if (file != 0) return playFile(state, file, *destination);
  if (!loading || !loading->procedure) return parameterError;
  PictureStream stream(*loading);
  return playStream(state, stream, *destination);
}

ErrorCode drawPictureFromFile(FileReference file, const Rectangle* frame,
                              const ProgressProcRecord* progress) {
  // With a file reference of 0 no source is left, and the call fails.
  return PlayPictureSource(nullptr, file, frame, 0, progress, nullptr);
}

constexpr Implementation operations[] = {
    implements<PlayPictureSource, playPictureSource>(),
    implements<DrawPictureFromFile, drawPictureFromFile>(),
    implements<PictureFileGetProc, pictureFileGetProc>(),
    implements<PictureHandleGetProc, pictureHandleGetProc>(),
    implements<ForceDitherBitsProc, ditherBits<alwaysDither>>(),
    implements<ForceDitherImageProc, ditherImage<alwaysDither>>(),
    implements<NoDitherBitsProc, ditherBits<neverDither>>(),
    implements<NoDitherImageProc, ditherImage<neverDither>>(),
};
const OperationList playingOperations{operations};

}  // namespace
}  // namespace lumenfold
