// An importer's image as a picture, a picture file or an image file. The last is a row of atoms,
// each with its big-endian size (8 included) and its type:
//
//   'idsc'  the description, big-endian
//   'meta'  a list of user data, if the format has any
//   'idat'  the compressed data

#include <lumenfold/codec_search.h>
#include <lumenfold/user_data.h>

#include "codecs/importers/graphic_importer.h"
#include "drawing/pictures/picture_recorder.h"
#include "frame/memory.h"
#include "imagecompression/files.h"
#include "imagecompression/pictures/pictures.h"
#include "storage/atoms.h"
#include "storage/record_byte_order.h"

namespace lumenfold {
namespace {

// Saves an importer's image as a picture file, as a picture in memory or as an atom file that
// keeps the compressed data unchanged. Both pictures come from drawing the image into an unseen
// port while a recorder runs; for the file, the recorder's output is sent to disk piece by piece.
// The atom file is copied from the importer's data without any drawing. Both kinds of file pass
// through writeNewFile, while the picture in memory is handed to the caller only on success.
constexpr FourCharacterCode creator = "vwtx"_4cc;
constexpr FourCharacterCode descriptionAtom = "idsc"_4cc, metadataAtom = "meta"_4cc,
                            dataAtom = "idat"_4cc;

/// A file that exists is left alone; one that couldn't be finished is deleted.
template <typename Write>
std::int32_t writeNewFile(const FileSpec& spec, FourCharacterCode type, std::int16_t script,
                          Write write) {
  // Returns before the deletion below can be reached, which is what protects a file that was there
  // already.
  if (const ErrorCode error = CreateFileFromSpec(&spec, creator, type, script)) return error;
  FileReference file = 0;
  std::int32_t error = OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file);
  if (error == noError) {
    error = write(file);
    const ErrorCode closed = CloseFileRef(file);
    // A failed close counts as a failed write, but doesn't hide an earlier error.
    if (error == noError) error = closed;
  }
  if (error != noError) DeleteFileSpec(&spec);
  return error;
}

// ---- Pictures ----------------------------------------------------------------------------------

/// Current while it lives, and shows nothing.
struct RecordingPort : DrawingPort {
  explicit RecordingPort(const Rectangle& clip) : DrawingPort{} {
    // The scope member is built before this body runs. ClipPortToRect names no port, so this one
    // has to be current by the time it is called.
    InitializeColorDrawingPort(this);
    ClipPortToRect(&clip);
  }
  ~RecordingPort() { ReleaseColorDrawingPort(this); }

  const CurrentPortScope scope;
  OwnedRecord<RecordedPicture> picture;
  FileReference file = 0;
  // Doesn't begin at 0 because writePictureFile writes the start of the picture itself, past the
  // procedure that counts.
  std::uint16_t size = pictureStartSize;
  ErrorCode error = noError;
};

/// The recorder tells by the picture's size word whether it needs a pad byte.
void putPictureDataIntoFile(const void* source, std::int16_t count) {
  // The recorder passes no context, so the current port is the only way to the file. The cast is
  // valid only while a RecordingPort is current.
  auto& port = *static_cast<RecordingPort*>(currentPort());
  // The first error sticks: later pieces are dropped, and writePictureFile answers it at the end.
  if (port.error != noError) return;
  port.error = writeFileHere(
      port.file, {static_cast<const std::uint8_t*>(source), static_cast<std::size_t>(count)});
  // Wraps at 65536, so 65530 and 10 more give 4. Whether the size is odd, which decides the pad
  // byte, survives the wrap.
  port.size = static_cast<std::uint16_t>(port.size + count);
  // The picture is still null while recording is being started; bytes that arrive then are
  // counted, and the next call stores the sum.
  if (port.picture) storeBigEndian(*port.picture, port.size);
}

std::int32_t writePictureFile(GraphicImporter& importer, FileReference file) {
  if (const std::int32_t error = importer.startWindow()) return error;
  const auto description = importer.sizedDescription();
  if (!description) return memoryFullError;
  const Rectangle frame = imageRectOf(description.get());
  Rectangle placed;  // which may lie beyond the frame
  if (const std::int32_t error = GraphicImporterGetBoundsRect(importer.target, &placed))
    return error;
  // The empty header and the picture's start must be in the file before recording begins, because
  // the recorder's bytes are written right behind them.
  if (const ErrorCode error =
          writeFileHere(file, std::array<std::uint8_t, pictureFileHeaderSize>{}))
    return error;
  if (const ErrorCode error = writeFileHere(file, pictureStartOf(0, frame))) return error;
  RecordingPort port(placed);
  ReplacedProcedures procedures(port);
  // Has to be in place, along with the file, before recording starts, or the first bytes would
  // miss the file.
  procedures.own.putPictureData = putPictureDataIntoFile;
  port.file = file;
  port.picture.reset(beginRecordingInSourceRect(
      frame, {frame, (*description)->horizontalResolution, (*description)->verticalResolution}));
  if (!port.picture) return memoryFullError;
  SetOperationColor(&importer.operationColor);
  const DataLoadingProcRecord loading = importer.window->loadingProc();
  const ErrorCode error = DrawImageWithMatrixAndMatte(
      importer.window->begin(), description.get(), port.color.map, &frame, &importer.matrix,
      static_cast<std::int16_t>(importer.mode), importer.clip.get(), nullptr, nullptr, highQuality,
      CodecChoiceAny, importer.window->size(), &loading, nullptr);
  // Runs after a failed drawing too, and before port.error is read, since ending the picture can
  // still write bytes.
  EndPictureRecording();
  return error != noError ? error : port.error;
}

// ---- Image files -------------------------------------------------------------------------------

ErrorCode writeAtomHeader(FileReference file, FourCharacterCode type, std::size_t dataSize) {
  // The stored size counts the header: 1000 bytes of data give 1008.
  const auto size = static_cast<std::uint32_t>(atomHeaderSize + dataSize);
  return writeFileHere(file, storedAtomHeader(size, type));
}

ErrorCode writeAtom(FileReference file, FourCharacterCode type, Handle data) {
  // bytesOf points into the block, which must not move while it is being written.
  const LockedHandle locked(data);
  if (const ErrorCode error = writeAtomHeader(file, type, bytesOf(data).size())) return error;
  return writeFileHere(file, bytesOf(data));
}

// Metadata is optional, so failing to get or flatten it just leaves the atom out. Only an error in
// writing is passed on.
ErrorCode writeMetadata(const GraphicImporter& importer, FileReference file) {
  UserData list = nullptr;
  if (UserDataNew(&list) != noError) return noError;
  const OwnedHandle stored(AllocateHandle(0));
  const bool has = GraphicImporterGetMetadata(importer.target, list) == noError &&
                   UserDataPutIntoHandle(list, stored) == noError;
  UserDataDispose(list);
  return has ? writeAtom(file, metadataAtom, stored) : noError;
}

std::int32_t writeImageData(const GraphicImporter& importer, FileReference file) {
  // The size goes out before the data, so locateImage must have run. An image of size 0 gets a
  // header and nothing more.
  if (const ErrorCode error = writeAtomHeader(file, dataAtom, importer.imageSize)) return error;
  std::vector<std::uint8_t> piece;
  for (std::uint32_t done = 0, count; done < importer.imageSize; done += count) {
    // The last piece may be shorter; resizing to exactly count keeps stale bytes of the previous
    // piece out of the file.
    piece.resize(count = std::min<std::uint32_t>(importer.imageSize - done, DataWindow::usualSize));
    if (const std::int32_t error = GraphicImporterReadData(importer.target, piece.data(),
                                                           importer.imageOffset + done, count))
      return error;
    if (const ErrorCode error = writeFileHere(file, piece)) return error;
  }
  return noError;
}

std::int32_t locateImage(GraphicImporter& importer) {
  // Comes first because both callers go on to use importer.description.
  if (const std::int32_t error = importer.describe()) return error;
  return GraphicImporterGetDataOffsetAndSize(importer.target, &importer.imageOffset,
                                             &importer.imageSize);
}

}  // namespace

std::int32_t saveAsPicture(GraphicImporter& importer, const FileSpec* spec, std::int16_t script) {
  if (!spec) return parameterError;
  return writeNewFile(*spec, pictureFileType, script,
                      [&](FileReference file) { return writePictureFile(importer, file); });
}

std::int32_t saveAsImageFile(GraphicImporter& importer, const FileSpec* spec, std::int16_t script) {
  if (!spec) return parameterError;
  // All that can fail without a file, up to the byte swap, is done before one is created.
  if (const std::int32_t error = locateImage(importer)) return error;
  // The conversion swaps bytes in place, so it works on a copy and the importer keeps its
  // description in native order.
  const OwnedHandle description(newHandleCopy(asHandle(importer.description.get())));
  if (!description) return memoryFullError;
  if (!ImageDescriptionToBigEndian(bytesOf(description))) return parameterError;
  return writeNewFile(*spec, imageFileType, script, [&](FileReference file) -> std::int32_t {
    if (const ErrorCode error = writeAtom(file, descriptionAtom, description)) return error;
    if (const ErrorCode error = writeMetadata(importer, file)) return error;
    return writeImageData(importer, file);
  });
}

std::int32_t getAsPicture(GraphicImporter& importer, RecordedPicture*** out) {
  if (!out) return parameterError;
  *out = nullptr;
  Rectangle bounds;
  if (const std::int32_t error = GraphicImporterGetBoundsRect(importer.target, &bounds))
    return error;
  if (const std::int32_t error = locateImage(importer)) return error;
  // Serves only as an early check: without a decompressor the call ends before the image's data is
  // allocated and read.
  ComponentReference decompressor = 0;
  FindCodecComponents((*importer.description)->codecType, CodecChoiceAny, nullptr, &decompressor);
  if (decompressor == 0) return noComponentError;
  const auto description = importer.sizedDescription();
  // Holds the whole image at once, as the drawing below is given no loading procedure to fetch
  // more.
  const OwnedBlock data = newBlock(static_cast<std::int32_t>(importer.imageSize));
  if (!description || !data) return memoryFullError;
  if (const std::int32_t error = GraphicImporterReadData(importer.target, data.get(),
                                                         importer.imageOffset, importer.imageSize))
    return error;
  // The port's procedures aren't replaced here, so the recorder gathers the picture in memory and
  // the port's file stays unused.
  RecordingPort port(bounds);
  port.picture.reset(BeginPictureRecording(&bounds));
  if (!port.picture) return memoryFullError;
  // The importer's matrix, mode and clip aren't passed on; the image is scaled to fill the bounds
  // that the target answered.
  const ErrorCode error = DrawImageScaledToRect(data.get(), description.get(), port.color.map,
                                                nullptr, &bounds, ditherCopy, nullptr);
  EndPictureRecording();
  // After an error the port still owns the picture and frees it, and the caller's pointer stays
  // null.
  if (error == noError) *out = port.picture.release();
  return error;
}

}  // namespace lumenfold
