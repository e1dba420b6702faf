/*
 * Plays a picture into an offscreen port that records it anew, and changes pixels and compressed
 * images on the way. The public calls open a compressor, if one is named, and meet in
 * recompressPictureCore. There prepare checks memory, layout and codec, and then record runs for
 * one of three destinations: a handle, a file, or a temporary file when source and destination are
 * the same. The port's procedures get no state passed in, so recompressing must point to the
 * walk's state from the dry run until the walk ends, and their errors come back in that state.
 */
#include "imagecompression/pictures/recompression.h"

#include <optional>
#include <vector>

#include "drawing/pictures/picture_player.h"
#include "drawing/pictures/picture_recorder.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/data_window.h"
#include "imagecompression/files.h"
#include "imagecompression/registry/codec_choice.h"
#include "storage/files/forks.h"
#include "storage/files/open_forks.h"

namespace lumenfold {
namespace {

// expand replaces just the image procedure; compress compresses pixels and keeps images that are
// already compressed; compressAgain doesn't keep those either.
enum class WalkMode { expand, compress, compressAgain };

// The source is the handle if there is one, otherwise the file. recorded owns the new picture,
// while state.picture only borrows the same handle.
struct Walk {
  RecordedPicture** source;
  FileReference sourceFile;
  WalkMode mode;
  std::uint8_t dither;
  PictureCompressionState state;
  PictureLayout layout{};
  OwnedRecord<RecordedPicture> recorded;  // only its start when the rest went into a file
};

// ---- Recording ---------------------------------------------------------------------------------

OwnedWorld enterBandWorld(const Walk& walk, int width, ErrorCode& error) {
  constexpr int usualHeight = 16, greatestHeight = 64;
  // A codec's minimum height is used if it lies from 1 to 64: 8 gives a band of 8 rows, while 0 or
  // 100 gives 16. For expanding, codecInfo stays cleared, which also gives 16.
  const int wanted = walk.state.codecInfo.minimumHeight;
  const Rectangle band =
      rectOfSize(width, wanted >= 1 && wanted <= greatestHeight ? wanted : usualHeight);
  if (walk.state.codecType == 0) return enterScratchWorld(32, band, nullptr, error);
  return enterScratchWorld(walk.state.depth, band, walk.state.colors, error);
}

/// A codec that can't do the work says so before anything is written.
ErrorCode tryCodec(Walk& walk) {
  const CurrentPortScope scope;
  ErrorCode error = noError;
  const OwnedWorld world = enterBandWorld(walk, widthOf(walk.layout.header.sourceRect), error);
  if (!world) return error;
  // The bits procedure returns nothing, so its verdict is read from the state's error. dryRun
  // falls back to its old value on return, before record compresses in earnest.
  const ScopedValue dry(walk.state.dryRun, true);
  CompressingBitsProc(&mapOf(*world), &world->portRect, &world->portRect, ditherCopy, nullptr);
  return walk.state.error;
}

void installWalk(ColorDrawingProcRecord& procedures, const Walk& walk) {
  if (walk.state.file != 0) procedures.putPictureData = PictureFilePutProc;
  if (walk.mode == WalkMode::expand) {
    procedures.compressedImage = ExpandingImageProc;
    return;
  }
  procedures.bits = CompressingBitsProc;
  procedures.compressedImage = keepingImageProc;
  if (walk.mode == WalkMode::compressAgain) procedures.compressedImage = RecompressingImageProc;
}

/// Nothing is drawn, so the world is one pixel wide.
ErrorCode record(Walk& walk) {
  PictureCompressionState& state = walk.state;
  const Rectangle& area = walk.layout.header.sourceRect;
  const CurrentPortScope scope;
  ErrorCode error = noError;
  const OwnedWorld world = enterBandWorld(walk, 1, error);
  if (!world) return error;
  ReplacedProcedures procedures(*world);
  // The procedures are in place before recording begins, so that a walk into a file has its put
  // procedure from the start.
  installWalk(procedures.own, walk);
  const ScopedValue<const DrawingPort*> text(portThatKeepsText, world.get());
  // The world is one pixel wide, but the clip must cover the whole source area, as the new picture
  // is recorded in those coordinates.
  ClipPortToRect(&area);
  walk.recorded.reset(state.picture =
                          beginRecordingInSourceRect(walk.layout.frame, walk.layout.header));
  if (!walk.recorded) return memoryFullError;
  recordChangedPortState();
  error =
      PlayPictureSource(walk.source, walk.sourceFile, &area, walk.dither, &state.progress, nullptr);
  // Recording is closed before any error is looked at. The first error that a procedure met then
  // outranks the player's, and a client can still cancel at the last report, 0xE000 of 0x10000 or
  // seven eighths.
  EndPictureRecording();
  if (state.error != noError) return state.error;
  return error != noError ? error : state.report(state.almostDone);
}

// ---- Destinations ------------------------------------------------------------------------------

ErrorCode recordIntoHandle(Walk& walk, Handle destination) {
  if (const ErrorCode error = record(walk)) return error;
  const Handle recorded = asHandle(walk.recorded.get());
  // A picture that is nothing but its 10-byte start counts as a recording that ran out of memory.
  // The destination is written only after this check, so until then it keeps its old contents and
  // may even be the source.
  if (GetHandleLength(recorded) <= pictureStartSize) return memoryFullError;
  const LockedHandle locked(recorded);
  return setHandleContents(destination, bytesOf(recorded));
}

ErrorCode recordIntoFile(Walk& walk, FileReference file) {
  constexpr std::array<std::uint8_t, pictureFileHeaderSize + pictureStartSize> zeros{};
  // Set before record, which installs the put procedure by it, and before takeReserve, which
  // allocates only for a file.
  walk.state.file = file;
  walk.state.takeReserve();
  // These 522 zeros hold the place of the file's first 512 bytes and the picture's start. The real
  // start is written last, when the walk has succeeded.
  if (const ErrorCode error = writeFileAt(file, 0, zeros)) return error;
  if (const ErrorCode error = record(walk)) return error;
  const std::int32_t written = walk.state.bytesWritten;
  // Cuts off what an older, longer file had behind the new picture.
  if (const ErrorCode error = SetFileLength(file, wrappingAdd(zeros.size(), written))) return error;
  return writeFileAt(file, pictureFileHeaderSize,
                     pictureStartOf(static_cast<std::uint16_t>(written), walk.layout.frame));
}

/// Whatever fails, the file holds the old picture or the new one.
ErrorCode recordInPlace(Walk& walk, FileReference file) {
  // The source may still be read while the result is written, so one file can't serve as both. The
  // result replaces the old fork only when it is complete.
  const TemporaryFile temporary(file);
  if (temporary.reference() < 0) return memoryFullError;
  if (const ErrorCode error = recordIntoFile(walk, temporary.reference())) return error;
  std::int32_t length = 0;
  if (const ErrorCode error = GetFileLength(temporary.reference(), &length)) return error;
  std::vector<std::uint8_t> contents(static_cast<std::size_t>(length));
  if (const ErrorCode error = readFileAt(temporary.reference(), 0, contents)) return error;
  return replaceFork(file, contents);
}

// ---- The walk ----------------------------------------------------------------------------------

/// Also when a link leads to it under another name.
bool areOfOneFile(FileReference a, FileReference b) {
  const auto first = findOpenFork(a), second = findOpenFork(b);
  return first && second && isSameFile(first->fork->dataPath, second->fork->dataPath);
}

// These checks come before the destination is touched. CodecGetInfo must precede tryCodec, whose
// band takes its height from codecInfo.
ErrorCode prepare(Walk& walk) {
  constexpr FixedPoint justBegun = 0x10;
  PictureCompressionState& state = walk.state;
  const bool compresses = walk.mode != WalkMode::expand;
  if (reclaimableBytes() < leastMemoryForWork) return memoryFullError;
  if (compresses) {
    if (!(state.scratch = newBlock(DataWindow::usualSize))) return memoryFullError;
    if (const ErrorCode error = errorOf(CodecGetInfo(state.codec, &state.codecInfo))) return error;
  }
  if (state.depth > std::int16_t{pixelFormat::grey8}) return parameterError;
  if (const ErrorCode error = readPictureLayout(walk.source, walk.sourceFile, walk.layout))
    return error;
  if (isEmpty(walk.layout.header.sourceRect)) return parameterError;
  state.height = heightOf(walk.layout.header.sourceRect);
  if (const ErrorCode error = state.report(justBegun)) return error;
  return compresses ? tryCodec(walk) : noError;
}

ErrorCode recompressPictureCore(RecordedPicture** source, FileReference sourceFile,
                                RecordedPicture** destination, FileReference destinationFile,
                                std::int16_t depth, ColorLookupTable** colors,
                                std::uint32_t quality, std::uint8_t compressAgain,
                                std::uint8_t dither, const ProgressProcRecord* progress,
                                FourCharacterCode type, ComponentReference,
                                InstanceReference codec) {
  // compressAgain is looked at first and holds whatever the type. Without it, no type or the raw
  // one means expanding.
  const WalkMode mode = compressAgain                       ? WalkMode::compressAgain
                        : type == 0 || type == rawCodecType ? WalkMode::expand
                                                            : WalkMode::compress;
  const AbortScope abort;
  ProgressRelayScope relay(progress, false);
  Walk walk{
      source, sourceFile, mode, dither, {depth, colors, type, codec, quality, relay.forCodec()}};
  // Must be set before prepare, whose dry run already calls a compressing procedure.
  const ScopedValue scope(recompressing, &walk.state);
  const bool inPlace = !source && areOfOneFile(sourceFile, destinationFile);
  ErrorCode error = prepare(walk);
  if (error == noError) {
    error = destination ? recordIntoHandle(walk, asHandle(destination))
            : inPlace   ? recordInPlace(walk, destinationFile)
                        : recordIntoFile(walk, destinationFile);
    walk.state.report(fixedOne);
  }
  // In place the destination is also the original, so it must not be emptied. Any other file is,
  // so that no half-written picture remains.
  if (error != noError && !destination && !inPlace) {  // kept: also when nothing was written
    SetFilePosition(destinationFile, fromStart, 0);
    SetFileLength(destinationFile, 0);
  }
  return error;
}

// ---- Operations --------------------------------------------------------------------------------

/// Opens the compressor, if any is named, and runs `walk(component, instance)`.
template <typename Run>
ErrorCode withCompressor(FourCharacterCode type, CodecChoice choice, Run walk) {
  if (type == 0) return walk(0, 0);
  // A positive choice is taken as the component itself; any other is resolved to one for this
  // type. The codec opened from it lives only as long as the walk.
  const ComponentReference component =
      choice > 0 ? choice : ResolveCodecChoice(choice, type, compressorKind, 0, 0);
  if (component == 0) return noCodecError;
  const OpenCodec codec(component, type, compressorKind);
  return codec ? walk(component, codec) : codec.error();
}

ErrorCode recompressWithOptions(RecordedPicture** source, RecordedPicture** destination,
                                std::int16_t depth, ColorLookupTable** colors,
                                std::uint32_t quality, std::int16_t dither,
                                std::int16_t compressAgain, const ProgressProcRecord* progress,
                                FourCharacterCode type, CodecChoice choice) {
  if (!source || !destination) return parameterError;
  return withCompressor(type, choice, [&](ComponentReference component, InstanceReference codec) {
    // ChosenProgress is a temporary that lives until the call returns, so the record it gives
    // stays valid for the whole walk.
    return RecompressPictureCore(source, 0, destination, 0, depth, colors, quality,
                                 compressAgain != 0, static_cast<std::uint8_t>(dither),
                                 ChosenProgress(progress), type, component, codec);
  });
}

ErrorCode recompressFileWithOptions(FileReference source, FileReference destination,
                                    std::int16_t depth, ColorLookupTable** colors,
                                    std::uint32_t quality, std::int16_t dither,
                                    std::int16_t compressAgain, const ProgressProcRecord* progress,
                                    FourCharacterCode type, CodecChoice choice) {
  return withCompressor(type, choice, [&](ComponentReference component, InstanceReference codec) {
    // The null handles tell recompressPictureCore to read from the one file and write into the
    // other.
    return RecompressPictureCore(nullptr, source, nullptr, destination, depth, colors, quality,
                                 compressAgain != 0, static_cast<std::uint8_t>(dither),
                                 ChosenProgress(progress), type, component, codec);
  });
}

ErrorCode recompressPicture(RecordedPicture** source, RecordedPicture** destination,
                            std::uint32_t quality, FourCharacterCode type) {
  // Depth 0 keeps that of each pixel map. The zeros behind quality leave dithering as it is and
  // don't ask for compressed images to be compressed again.
  return recompressWithOptions(source, destination, 0, nullptr, quality, 0, 0, nullptr, type,
                               CodecChoiceAny);
}

ErrorCode recompressPictureFile(FileReference source, FileReference destination,
                                std::uint32_t quality, FourCharacterCode type) {
  return recompressFileWithOptions(source, destination, 0, nullptr, quality, 0, 0, nullptr, type,
                                   CodecChoiceAny);
}

constexpr Implementation operations[] = {
    implements<RecompressPictureCore, recompressPictureCore>(),
    implements<RecompressPicture, recompressPicture>(),
    implements<RecompressPictureWithOptions, recompressWithOptions>(),
    implements<RecompressPictureFile, recompressPictureFile>(),
    implements<RecompressPictureFileWithOptions, recompressFileWithOptions>(),
};
const OperationList recompressionOperations{operations};

}  // namespace
}  // namespace lumenfold
