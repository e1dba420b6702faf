// Playing the opcodes that hold images; stills/image_recording.cpp draws their form. Behind a
// compressed image may stand what players without its decompressor are to draw instead.

#include <lumenfold/codec_search.h>
#include <lumenfold/image_transcoders.h>

#include <optional>

#include "drawing/pictures/compressed_pictures.h"
#include "drawing/pictures/picture_player.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/data_window.h"
#include "imagecompression/pictures/pictures.h"
#include "storage/record_byte_order.h"

namespace lumenfold {
namespace {

// ---- The bytes of one opcode -------------------------------------------------------------------

std::int64_t readPosition() { return drawingState().pictureReadPosition; }

/// Without reading where the port's procedure allows it; only then also backwards.
void movePictureTo(std::int64_t position) {
  // Once a drawing error is set the picture no longer moves, so callers that must go on after a
  // failure clear the error first.
  const std::int64_t distance = position - readPosition();
  if (distance == 0 || drawingError() != noError) return;
  if (position > INT32_MAX) return setDrawingError(endOfFileError);
  const auto get = procedureOf<&DrawingProcRecord::getPictureData>(*currentPort());
  // A procedure of the port's own is asked to move by a call with a count of 0, and shows that it
  // did by changing the code to done. The standard procedure needs no asking, as it reads from
  // where the position says.
  PictureSeekRequest request{PictureSeekRequest::asked, static_cast<std::int32_t>(distance)};
  if (get != StandardGetPictureData) get(&request, 0);
  if (get == StandardGetPictureData || request.code == PictureSeekRequest::done) {
    drawingState().pictureReadPosition = static_cast<std::int32_t>(position);
  } else if (distance > 0) {
    // The procedure did not move, so the bytes are read and thrown away. There is no such way
    // back, hence the error below.
    skipPictureData(static_cast<std::uint32_t>(distance));
  } else {
    setDrawingError(parameterError);
  }
}

/// Begins by reading the opcode's length.
class OpcodeData {
 public:
  // Done in two steps because the position must be taken after the length is read. With the length
  // field at 100 and a length of 60, the position is then 104 and the end 164. The sum is kept in
  // 64 bits, so that a huge length can't wrap.
  OpcodeData() : end_(readPicture<std::uint32_t>()) { end_ += readPosition(); }

  // Negative once more has been read than the opcode holds.
  std::int64_t left() const { return end_ - readPosition(); }
  /// The reason why so many more bytes can't be read.
  ErrorCode lacks(std::int64_t count) const {
    // An earlier drawing error goes first, because the values read after it, counts among them,
    // mean nothing.
    return drawingError() != noError ? drawingError() : count > left() ? parameterError : noError;
  }
  ErrorCode skipRest() const {
    // Also goes back when reading ran past the end, if the port's procedure allows it.
    movePictureTo(end_);
    return drawingError();
  }

 private:
  std::int64_t end_;
};

// Reads a description of variable length into a new record in native byte order. The size is
// checked against the opcode before memory is asked for, so a damaged size can't claim more than
// the opcode holds.
ErrorCode readDescription(const OpcodeData& opcode, OwnedRecord<ImageDescription>& out) {
  if (const ErrorCode error = opcode.lacks(imageDescriptionSize)) return error;
  const auto size = readPicture<std::int32_t>();
  constexpr std::int32_t sizeField = sizeof size;
  // The size counts its own field, which has already been read. A negative size passes this check
  // and is caught by the next one.
  if (const ErrorCode error = opcode.lacks(std::int64_t{size} - sizeField)) return error;
  if (size < imageDescriptionSize) return parameterError;
  out.reset(newClearedRecord<ImageDescription>(size));
  if (!out) return memoryFullError;
  // The bytes are written through a plain pointer while the picture is being read, so the record
  // must not move meanwhile.
  const LockedHandle locked(asHandle(out.get()));
  const auto bytes = bytesOf(asHandle(out.get()));
  // The size word goes back in the picture's byte order, because the conversion at the end works
  // on the whole record.
  storeBigEndian(bytes.data(), size);
  readPictureData(bytes.data() + sizeField, size - sizeField);
  if (const ErrorCode error = drawingError()) return error;
  return ImageDescriptionToNative(bytes) ? noError : parameterError;
}

// ---- What both opcodes begin with --------------------------------------------------------------

struct Placement {
  // 2 bytes of version, 9 * 4 of matrix, 4 for the matte flag and 8 of rectangle make 50.
  static constexpr std::int32_t storedSize = 50;

  std::int16_t version = 0;
  TransformMatrix matrix{};
  bool hasMatte = false;
  Rectangle matteRect{};
  OwnedRecord<ImageDescription> matteDescription;
  OwnedBlock matteData;
  // Filled from matteDescription and matteData, which must live as long as it is in use.
  DecompressParams matte{};
  // Null when the image isn't masked.
  OwnedRecord<ScanRegion> mask;

  // Takes the fields in their stored order without checks. The caller must have made sure of
  // storedSize bytes before, and looks at the drawing error later.
  void read() {
    version = readPicture<std::int16_t>();
    for (auto& row : matrix.m)
      for (auto& value : row) value = readPicture<std::int32_t>();
    hasMatte = readPicture<std::uint32_t>() != 0;
    matteRect = readPicture<Rectangle>();
  }

  ErrorCode readMatte(const OpcodeData& opcode) {
    if (!hasMatte) return noError;
    if (const ErrorCode error = readDescription(opcode, matteDescription)) return error;
    const std::int32_t size = (*matteDescription)->dataSize;
    // Unlike the main image, a matte must state its size, as more data can follow it in the
    // opcode.
    if (size <= 0) return parameterError;
    if (const ErrorCode error = opcode.lacks(size)) return error;
    if (!(matteData = newBlock(size))) return memoryFullError;
    readPictureData(matteData.get(), size);
    if (const ErrorCode error = drawingError()) return error;
    return FillDecompressParams(&matte, matteDescription.get(), matteData.get(), size, nullptr,
                                nullptr);
  }

  /// From the picture's coordinates into the port's.
  ErrorCode map(const Rectangle& frame, const Rectangle& destination) {
    if (const ErrorCode error = drawingError()) return error;
    TransformMatrix toPort = identityMatrix;
    SetMatrixRectToRect(&toPort, &frame, &destination);
    // The stored matrix then holds both steps: first its own, then from frame to destination. A
    // frame 100 wide played into 200 doubles what it does horizontally. The mask is mapped the
    // same way, so it must be read before, and this may run just once for a placement.
    MultiplyMatrices(&toPort, &matrix);
    if (mask) MapRegionBetweenRects(mask.get(), &frame, &destination);
    return drawingError();
  }

  ErrorCode draw(const BitmapRecord& image, const Rectangle& source, std::int16_t mode,
                 const Rectangle& mattePart) const {
    // Goes through the port's image procedure, so that a client who put in a procedure sees the
    // image. A drawing error tells more of the cause and wins over the returned one.
    const ErrorCode error =
        imageProcOf(*currentPort())(&image, &source, &matrix, mode, mask.get(),
                                    hasMatte ? &matte : nullptr, &mattePart, honorBitsProc);
    return drawingError() != noError ? drawingError() : error;
  }
};

// ---- A compressed image ------------------------------------------------------------------------

/// Reads the image's data, which begins where the picture is now, while a codec is at work.
DataWindow::Reader readerOfImage(ErrorCode& failure) {
  // The position, port, procedures and device are taken when the reader is made, so it has to be
  // made while the picture stands at the first byte of the image's data. Offsets count from there.
  return [&failure, start = readPosition(), port = currentPort(),
          procedures = currentPort()->procedures,
          device = threadCurrentDevice()](std::int64_t offset, std::int32_t& count, void* to) {
    const CurrentPortScope scope;
    setThreadCurrentPort(port);
    setThreadCurrentDevice(device);
    const ScopedValue players(port->procedures, procedures);  // a codec may have put them aside
    // Swaps the drawing error for the reader's own while it works. An error of the codec's drawing
    // thus doesn't stop the reading, a failed read stops later ones, and the codec finds its own
    // error again afterwards. The failure variable must outlive the reader.
    const ScopedValue codecsError(globals().drawingError, failure);
    movePictureTo(start + offset);
    readPictureData(to, count);
    return failure = drawingError();
  };
}

// Shows no progress. It is there to make the codec stop as soon as a drawing error is set.
ErrorCode imageOpcodeAbortCheck(std::int16_t, FixedPoint, Word) {
  return drawingError() != noError ? codecCancelledError : noError;
}

bool canBeDecoded(ImageDescription** description, const DataWindow& data) {
  ComponentReference decompressor = 0;
  FindCodecComponents((*description)->codecType, CodecChoiceAny, nullptr, &decompressor);
  if (decompressor != 0) return true;
  TranscoderRecord* transcoder = nullptr;
  ImageDescription** transcoded = nullptr;
  // With no decompressor, a transcoder may still do. It is tried only if the window holds all the
  // data, since it is given the window alone.
  if (data.size() < (*description)->dataSize ||
      BeginImageTranscoder(&transcoder, description, 0, &transcoded, data.begin(), data.size()) !=
          noError)
    return false;
  // This was just a trial, so what it made is given up again.
  EndImageTranscoder(transcoder);
  destroyRecord(transcoded);
  return true;
}

/// Half of the free memory at most holds the data; the rest streams through it.
ErrorCode drawStreamedImage(const Placement& placement, ImageDescription** description,
                            const Rectangle& source, std::int16_t mode) {
  const std::int32_t dataSize = (*description)->dataSize;
  // With 400000 bytes reclaimable and an image of 300000, the window gets 200000, provided that
  // usualSize is no more than that. Small images fit whole, and little free memory still gives
  // usualSize a try.
  std::int32_t size = std::min(std::max(reclaimableBytes() / 2, DataWindow::usualSize), dataSize);
  OwnedBlock block = newBlock(size);
  if (!block) block = newBlock(size = std::min(DataWindow::usualSize, dataSize));
  // Declared before the window, whose reader holds a reference to it.
  ErrorCode readError = noError;
  DataWindow window(std::move(block), size, dataSize, readerOfImage(readError));
  if (const ErrorCode error = window.start()) return error;
  // Asked before drawing, so that playCompressedImage can leave the replacement behind the image
  // to be played.
  if (!canBeDecoded(description, window)) return noCodecError;
  const DataLoadingProcRecord loading = window.loadingProc();
  const ProgressProcRecord abortCheck{imageOpcodeAbortCheck, 0};
  DecompressParams image;
  if (const ErrorCode error =
          FillDecompressParams(&image, description, window.begin(), size,
                               size < dataSize ? &loading : nullptr, &abortCheck))
    return error;
  const ErrorCode error = placement.draw(image, source, mode, placement.matteRect);
  // A failed read is the cause of whatever the codec then reports, so it goes first.
  return readError != noError ? readError : error;
}

ErrorCode readMask(const OpcodeData& opcode, std::uint32_t size, OwnedRecord<ScanRegion>& out) {
  if (size == 0) return noError;
  if (const ErrorCode error = opcode.lacks(size)) return error;
  // Taken before the region is read, as the position moves with it. A region that runs past its
  // stated size is an error; bytes left over are skipped, so that the description is found where
  // it should be.
  const std::int64_t end = readPosition() + size;
  out.reset(readPictureRegion());
  if (out && readPosition() > end) return parameterError;
  movePictureTo(end);
  return drawingError();
}

ErrorCode readAndDrawImage(const OpcodeData& opcode, Placement& placement, const Rectangle& frame,
                           const Rectangle& destination) {
  // These four fields take 2 + 8 + 4 + 4 = 18 bytes, which playCompressedImage has checked for.
  // Behind them come the matte, the mask, the description and the data, and they must be read in
  // this order.
  auto mode = readPicture<std::int16_t>();
  const auto source = readPicture<Rectangle>();
  if (readPicture<std::uint32_t>() <= normalQuality) mode |= normalAccuracyMode;
  const auto maskSize = readPicture<std::uint32_t>();
  OwnedRecord<ImageDescription> description;
  if (const ErrorCode error = placement.readMatte(opcode)) return error;
  if (const ErrorCode error = readMask(opcode, maskSize, placement.mask)) return error;
  if (const ErrorCode error = readDescription(opcode, description)) return error;
  // A size of 0 means that the data fills the rest of the opcode. The size found is written back,
  // because drawStreamedImage takes it from the description.
  const std::int64_t size =
      (*description)->dataSize != 0 ? (*description)->dataSize : opcode.left();
  if (size <= 0 || size > std::min<std::int64_t>(opcode.left(), INT32_MAX)) return parameterError;
  (*description)->dataSize = static_cast<std::int32_t>(size);
  if (const ErrorCode error = placement.map(frame, destination)) return error;
  return drawStreamedImage(placement, description.get(), source, mode);
}

/// A pen size whose width counts the bytes of any drawing behind it, or one packed pixel map.
void skipFallback(PicturePlayer& player) {
  // Called after the image was dealt with, so that its replacement isn't drawn on top of it. An
  // opcode of another kind is no replacement and is given back for the player.
  constexpr std::uint16_t penSizeOpcode = 0x0007, packedBitsOpcode = 0x0098;
  constexpr std::uint32_t rectanglesAndMode = 18;
  const std::uint16_t opcode = player.readOpcode();
  if (opcode == penSizeOpcode) {
    // The height comes first and is passed over; the width is the count. A width of 0 skips
    // nothing more.
    skipPictureData(2);
    skipPictureData(readPicture<std::uint16_t>());
  } else if (opcode == packedBitsOpcode) {
    const PixelMap map = readPixelMap(ColorTableFollows::always);
    destroyRecord(map.colorTable);
    // Two rectangles of 8 bytes and a mode of 2. The rows are skipped only without an error,
    // because their size comes from the map that was just read.
    skipPictureData(rectanglesAndMode);
    if (drawingError() == noError) skipPixelRows(storedRowsOf(map), heightOf(map.bounds));
  } else {
    player.giveBack(opcode);
  }
}

ErrorCode playCompressedImage(PicturePlayer& player, const Rectangle& frame,
                              const Rectangle& destination) {
  constexpr std::int32_t ownFields = 18;
  const OpcodeData opcode;
  if (const ErrorCode error = opcode.lacks(Placement::storedSize + ownFields)) return error;
  Placement placement;
  placement.read();
  // A version above 0 has an unknown layout, so its data is not looked at.
  const ErrorCode error = placement.version > 0
                              ? drawingError()
                              : readAndDrawImage(opcode, placement, frame, destination);
  if (error != noError && error != noCodecError) return error;
  // Without this, skipRest would stay where it is after a missing codec, since nothing moves while
  // an error is set.
  setDrawingError(noError);
  opcode.skipRest();
  if (error == noCodecError) {
    // The player goes on with what stands behind the opcode, which draws the replacement, and the
    // missing codec is reported at the end. A negative version is drawn like 0 but has nothing
    // skipped behind it.
    player.failAtEnd(error);
  } else if (placement.version >= 0) {
    skipFallback(player);
  }
  return drawingError();
}

// ---- Pixels through a matrix -------------------------------------------------------------------

ErrorCode readAndDrawPixels(std::uint16_t bitsOpcode, Placement& placement, const Rectangle& frame,
                            const Rectangle& destination) {
  constexpr std::uint16_t bitsOpcodes[] = {0x90, 0x91, 0x98, 0x99, 0x9A, 0x9B}, firstDirect = 0x9A;
  constexpr std::uint16_t standInTable = 0x4B4F;  // as the value of its first entry
  if (std::ranges::count(bitsOpcodes, bitsOpcode) == 0) return unexpectedOpcodeError;
  if (bitsOpcode >= firstDirect) skipPictureData(4);
  std::uint32_t tableField = 0;
  PixelMap map = readPixelMap(ColorTableFollows::indexedPixels, &tableField);
  // Owns the table apart from the map, whose pointer may be cleared below.
  const OwnedRecord<ColorLookupTable> colors(map.colorTable);
  const auto source = readPicture<Rectangle>();
  skipPictureData(sizeof(Rectangle));  // the matrix says where it goes
  const auto mode = readPicture<std::int16_t>();
  // The odd opcodes of the list, 0x91, 0x99 and 0x9B, carry a region behind the mode.
  if (bitsOpcode & 1) placement.mask.reset(readPictureRegion());
  if (const ErrorCode error = placement.map(frame, destination)) return error;
  // A table marked in this way isn't the pixels' real one, so the map is drawn without a table.
  if (colors && tableField == 0 && (*colors)->lastIndex >= 0 &&
      (*colors)->entries[0].value == standInTable)
    map.colorTable = nullptr;
  // The matte is cut along with the pixels: for the upper half of the source, the upper half of
  // matteRect is used. Setting the drawing error after a band lets the end of this function return
  // it.
  readPixelBands(map, source, [&](const Rectangle& band) {
    setDrawingError(
        placement.draw(map, band, mode, mapRectangle(band, source, placement.matteRect)));
  });
  return drawingError();
}

ErrorCode playMatrixPixels(PicturePlayer& player, const Rectangle& frame,
                           const Rectangle& destination) {
  const OpcodeData opcode;
  if (const ErrorCode error = opcode.lacks(Placement::storedSize)) return error;
  Placement placement;
  placement.read();
  // The pixel opcode behind this one is left in place and is played by itself.
  if (placement.version > 0) return opcode.skipRest();
  if (const ErrorCode error = placement.readMatte(opcode)) return error;
  // The pixels stand in an opcode of their own behind this one, so the rest must be passed before
  // the next opcode is read.
  opcode.skipRest();
  const std::uint16_t bitsOpcode = player.readOpcode();
  if (const ErrorCode error = drawingError()) return error;
  return readAndDrawPixels(bitsOpcode, placement, frame, destination);
}

// ---- Operations --------------------------------------------------------------------------------

template <auto Play>
void playOpcode(Rectangle* frame, const Rectangle* destination, std::uint16_t, std::uint16_t) {
  // Without a player there is nothing to read from, and the call does nothing.
  if (PicturePlayer* player = currentPlayer()) setDrawingError(Play(*player, *frame, *destination));
}

void imageOpcodeHook(Rectangle* frame, const Rectangle* destination, std::uint16_t opcode,
                     std::uint16_t version) {
  // Opcodes that aren't handled here go on to the hook's own procedure, as does every opcode once
  // a drawing error is set.
  auto procedure = compressedPictureHook.otherOpcodes;
  if (drawingError() == noError) {
    if (opcode == compressedImageOpcode || opcode == otherCompressedImageOpcode)
      procedure = DrawCompressedImageOpcode;
    if (opcode == matrixPixelsOpcode) procedure = DrawMatrixPixMapOpcode;
  }
  procedure(frame, destination, opcode, version);
}
// The variable exists so that the assignment runs during static initialisation.
[[maybe_unused]] const bool hookFilled = (compressedPictureHook.opcode = imageOpcodeHook);

constexpr Implementation operations[] = {
    implements<DrawCompressedImageOpcode, playOpcode<playCompressedImage>>(),
    implements<DrawMatrixPixMapOpcode, playOpcode<playMatrixPixels>>(),
};
const OperationList imageOpcodeOperations{operations};

}  // namespace
}  // namespace lumenfold
