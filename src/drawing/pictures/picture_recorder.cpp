// Opening, writing and closing pictures.

#include "drawing/pictures/picture_recorder.h"

#include <lumenfold/memory.h>

#include <algorithm>
#include <memory>
#include <new>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/pictures/recorder_state.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"

namespace lumenfold {

// The port's pictureRecording field has the type of a handle but holds the recorder's address, put
// there by beginRecording. Null means that there is no port or that nothing is being recorded.
PictureRecorder* openRecorder() {
  const DrawingPort* port = currentPort();
  return port ? reinterpret_cast<PictureRecorder*>(port->pictureRecording) : nullptr;
}

namespace {

// The size word and the four 16-bit numbers of the frame.
constexpr std::int32_t headerSize = 10;

// The address is good only until the picture's handle is resized, which can move the block, so
// callers take it anew after that.
std::uint8_t* bytesOfPicture(const PictureRecorder& recorder) {
  return reinterpret_cast<std::uint8_t*>(*recorder.picture);
}

// ---- The standard procedures -------------------------------------------------------------------

/// What is left says that the recording ran out of memory.
void stopRecording(PictureRecorder& recorder, ErrorCode error) {
  // A length of 0 marks the recording as stopped: standardPutPictureData then ignores further
  // data, and endPictureRecording leaves the handle at its 10 bytes. The recorder stays open until
  // then.
  setDrawingError(error);
  recorder.length = 0;
  std::fill_n(bytesOfPicture(recorder), headerSize, std::uint8_t{0});
  storeBigEndian<std::uint16_t>(bytesOfPicture(recorder), 0xFFFF);
  ResizeHandle(asHandle(recorder.picture), headerSize);
}

/// Half as much again, so that a long recording is seldom copied; where memory is short, little.
ErrorCode makeRoom(PictureRecorder& recorder, std::int64_t end) {
  // For an end of 10000 this asks for 15000 bytes, and if that fails for 10512. For an end of 600
  // the half is below the least, so it asks for 1112.
  constexpr std::int64_t least = 512;
  const Handle picture = asHandle(recorder.picture);
  ErrorCode error = setHandleLength(picture, end + std::max(end / 2, least));
  if (error) error = setHandleLength(picture, end + least);
  if (!error) recorder.room = GetHandleLength(picture);
  return error;
}

// Appends at the recorder's length and grows the handle when needed. If there is no room even for
// the smaller growth, the whole recording is given up, not just this piece.
void standardPutPictureData(const void* source, std::int16_t count) {
  PictureRecorder* const recorder = openRecorder();
  if (!recorder || recorder->length == 0 || count <= 0) return;
  const std::int32_t start = recorder->length;
  const std::int64_t end = std::int64_t{start} + count;
  if (end >= recorder->room)
    if (const ErrorCode error = makeRoom(*recorder, end)) return stopRecording(*recorder, error);
  recorder->length = static_cast<std::int32_t>(end);
  // Taken after makeRoom, which may have moved the picture.
  std::uint8_t* const picture = bytesOfPicture(*recorder);
  // Only the low 16 bits fit, so a picture of 70000 bytes says 4464. The lowest bit is still
  // right, and recordPictureOpcode relies on it for alignment.
  storeBigEndian(picture, static_cast<std::uint16_t>(end));
  std::memcpy(picture + start, source, static_cast<std::size_t>(count));
}

void standardPictureComment(std::int16_t kind, std::int16_t size, Handle data) {
  constexpr std::uint16_t shortComment = 0xA0, longComment = 0xA1;
  if (!openRecorder()) return;
  const auto held = bytesOf(data);
  // The smaller of the two sizes counts, and a negative size counts as 0: a size of 20 with a
  // handle of 12 bytes records 12.
  const auto count = std::min(held.size(), static_cast<std::size_t>(std::max<int>(size, 0)));
  if (count == 0) return recordPictureOpcode(shortComment, kind);
  // Writing can grow the picture and so move other blocks, while the bytes are passed on by
  // address; the lock keeps them in place.
  const LockedHandle locked(data);
  recordPictureOpcode(longComment, kind, static_cast<std::int16_t>(count));
  writePictureBytes(bytesOf(data).first(count));
}

// ---- Opening and closing -----------------------------------------------------------------------

/// As it stands behind the header's opcode.
struct PictureHeader {
  std::int16_t version = -2;
  std::uint16_t reserved = 0;
  FixedPoint horizontalResolution = screenResolution, verticalResolution = screenResolution;
  Rectangle sourceRect;
  std::uint32_t moreReserved = 0;
};

// The picture is left alone, since it outlives the recorder and belongs to whoever began the
// recording. The clip can be null when newRecorder gives up half way.
void disposeRecorder(PictureRecorder* recorder) {
  if (recorder->clip) DisposeRegionHandle(recorder->clip);
  delete recorder;
}

/// Null, with nothing left behind, when there is no memory.
PictureRecorder* newRecorder(const DrawingPort& port, std::uint16_t version) {
  const BitPattern8 &black = drawingGlobals().black, &white = drawingGlobals().white;
  auto* recorder =
      new (std::nothrow) PictureRecorder{.version = version,
                                         .origin = {port.portRect.top, port.portRect.left},
                                         .penPattern = {black},
                                         .backPattern = {white},
                                         .fillPattern = {black}};
  if (!recorder) return nullptr;
  recorder->clip = NewEmptyRegion();
  recorder->picture = reinterpret_cast<RecordedPicture**>(AllocateHandle(recorder->room));
  // Both allocations are tried before either is checked, so one test covers both and whichever
  // succeeded is released below.
  if (recorder->clip && recorder->picture) return recorder;
  destroyRecord(recorder->picture);
  disposeRecorder(recorder);
  return nullptr;
}

RecordedPicture** beginRecording(const Rectangle& frame, std::uint16_t version,
                                 const PictureHeader& header) {
  DrawingPort* const port = currentPort();
  // One port records one picture at a time. In this case null is returned without an error being
  // set here.
  if (!port || port->pictureRecording) return nullptr;
  PictureRecorder* const recorder = newRecorder(*port, version);
  if (!recorder) {
    setDrawingError(memoryFullError);
    return nullptr;
  }
  // The header is written straight into the block, as the port does not know the recorder yet and
  // the writing functions would do nothing.
  BigEndianWriter start(bytesOfPicture(*recorder), headerSize);
  start.u16(headerSize);
  writeRectangle(start, frame);
  // Hides the pen while recording; endPictureRecording undoes it, so the two must stay paired.
  --port->penVisibility;
  port->pictureRecording = reinterpret_cast<Handle>(recorder);
  // An old error would make recordPictureOpcode drop the opcodes that follow. The recorder must
  // also be in the port by now, because they look for it there.
  setDrawingError(noError);

  constexpr std::uint16_t versionOpcode = 0x11, headerOpcode = 0x0C00;
  // Version 1 has one-byte opcodes, so the version is a single byte and the header opcode, which
  // needs two, is left out.
  if (version == pictureVersion1) {
    recordPictureOpcode(versionOpcode, std::uint8_t{1});
  } else {
    recordPictureOpcode(versionOpcode, version);
    recordPictureOpcode(headerOpcode, header.version, header.reserved, header.horizontalResolution,
                        header.verticalResolution, header.sourceRect, header.moreReserved);
  }
  return recorder->picture;
}

RecordedPicture** beginPictureRecording(const Rectangle* frame) {
  const DrawingPort* const port = currentPort();
  // A colour port gets version 2. Without a port this is false, and beginRecording then returns
  // null.
  const bool hasColors = port && port->isColor();
  return beginRecording(*frame, hasColors ? pictureVersion2 : pictureVersion1,
                        {.sourceRect = *frame});
}

/// A length in the frame's 72 dots per inch.
std::int16_t frameLength(int length, FixedPoint resolution) {
  // 300 dots at 150 per inch become 300 * 72 / 150 = 144; fractions are dropped. The product needs
  // 64 bits, and the resolution must not be 0, which the caller sees to with orScreen.
  const std::uint64_t scaled = std::uint64_t{static_cast<std::uint16_t>(length)} * screenResolution;
  return static_cast<std::int16_t>(scaled / static_cast<std::uint32_t>(resolution));
}

RecordedPicture** beginPictureRecordingWithHeader(const PictureHeaderParams* given) {
  const auto orScreen = [](FixedPoint given) { return given == 0 ? screenResolution : given; };
  const Rectangle& source = given->sourceRect;
  PictureHeader header{.horizontalResolution = orScreen(given->horizontalResolution),
                       .verticalResolution = orScreen(given->verticalResolution),
                       .sourceRect = source};
  // The frame starts at 0, 0 wherever the source rectangle lies; only its size is taken over,
  // scaled separately in each direction.
  const Rectangle frame{0, 0, frameLength(heightOf(source), header.verticalResolution),
                        frameLength(widthOf(source), header.horizontalResolution)};
  // A version of 0 keeps the defaults, and the caller's two reserved fields are then ignored.
  if (given->version != 0) {
    header.version = given->version;
    header.reserved = given->reserved;
    header.moreReserved = given->moreReserved;
  }
  return beginRecording(frame, pictureVersion2, header);
}

// The end opcode goes first, while the recorder is still open. The handle is then cut from its
// spare room to the length used, and last the port is freed for another recording and its pen
// shown as before.
void endPictureRecording() {
  constexpr std::uint16_t endOpcode = 0xFF;
  PictureRecorder* const recorder = openRecorder();
  if (!recorder) return;
  recordPictureOpcode(endOpcode);
  if (recorder->length != 0) ResizeHandle(asHandle(recorder->picture), recorder->length);
  disposeRecorder(recorder);
  DrawingPort& port = *currentPort();
  port.pictureRecording = nullptr;
  ++port.penVisibility;
}

// Goes through the port's own procedure, so a client that has replaced it gets the comment instead
// of standardPictureComment.
void recordPictureComment(std::int16_t kind, std::int16_t size, Handle data) {
  if (const DrawingPort* port = currentPort())
    procedureOf<&DrawingProcRecord::pictureComment> (*port)(kind, size, data);
}

constexpr Implementation operations[] = {
    implements<BeginPictureRecording, clearing<beginPictureRecording>>(),
    implements<BeginPictureRecordingWithHeader, clearing<beginPictureRecordingWithHeader>>(),
    implements<EndPictureRecording, clearing<endPictureRecording>>(),
    implements<DisposePicture, clearing<destroyRecord<RecordedPicture>>>(),
    implements<RecordPictureComment, clearing<recordPictureComment>>(),
    implements<StandardPictureComment, clearing<standardPictureComment>>(),
    implements<StandardPutPictureData, clearing<standardPutPictureData>>(),
};
const OperationList pictureRecordingOperations{operations};

}  // namespace

// Unlike beginPictureRecordingWithHeader, this uses the frame as given and does not replace a
// resolution of 0. The header's version and reserved fields are not taken over.
RecordedPicture** beginRecordingInSourceRect(const Rectangle& frame,
                                             const PictureHeaderParams& header) {
  return beginRecording(frame, pictureVersion2,
                        {.horizontalResolution = header.horizontalResolution,
                         .verticalResolution = header.verticalResolution,
                         .sourceRect = header.sourceRect});
}

// ---- Writing -----------------------------------------------------------------------------------

void writePictureBytes(std::span<const std::uint8_t> bytes) {
  constexpr std::size_t largestPiece = 16384;  // counts are signed 16-bit numbers
  if (!openRecorder()) return;
  // The port's procedure does the storing, so a client can send the bytes elsewhere. The loop
  // stops at the first error, leaving the rest unwritten.
  const auto put = procedureOf<&DrawingProcRecord::putPictureData>(*currentPort());
  while (!bytes.empty() && drawingError() == noError) {
    const std::size_t count = std::min(bytes.size(), largestPiece);
    put(bytes.data(), static_cast<std::int16_t>(count));
    bytes = bytes.subspan(count);
  }
}

void recordPictureOpcode(std::uint16_t opcode) {
  const PictureRecorder* const recorder = openRecorder();
  if (!recorder || drawingError() != noError) return;
  // Only the low byte is kept, so opcodes above 0xFF cannot be recorded in version 1.
  if (recorder->version == pictureVersion1) return writePicture(static_cast<std::uint8_t>(opcode));
  // A client's procedure that writes elsewhere keeps the picture's size word up to date.
  const bool isOdd = bytesOfPicture(*recorder)[1] & 1;
  // In version 2 opcodes begin at even offsets. After data that ends at 13 bytes, a 0 brings the
  // length to 14 and the opcode takes it to 16. Padding here, before the next opcode, lets the
  // data be written in pieces of any length.
  if (isOdd) writePicture(std::uint8_t{0});
  writePicture(opcode);
}

}  // namespace lumenfold
