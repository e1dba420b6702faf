// Thumbnails: a picture or a pixel map is drawn small, and what that shows is recorded.

#include <lumenfold/codec_search.h>

#include "drawing/geometry/mapping.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "imagecompression/pictures/pictures.h"
#include "imagecompression/sequences/progress.h"

namespace lumenfold {
namespace {

using OwnedPicture = OwnedRecord<RecordedPicture>;

// picture counts before pixels, and pixels before file. buildThumbnailCore drops the pixels when
// there is a picture, so later code can tell by pixels alone whether something is played; it also
// fills in rect.
struct Original {
  RecordedPicture** picture;
  FileReference file;
  PixelMap** pixels;  // counts only without a picture
  Rectangle rect{};

  ErrorCode play(const Rectangle& to, std::int16_t dither,
                 const ProgressProcRecord* progress) const {
    return PlayPictureSource(picture, file, &to, dither, progress, nullptr);
  }
};

// The longer side becomes 80, but nothing is enlarged. For 640 by 480 side is 640, and (480 * 80 +
// 320) / 640 gives 60; for 50 by 40 side is 80 and both lengths stay. A thin side doesn't vanish:
// 3 beside 1000 rounds to 0 and is raised to 1, while an empty length stays 0 for the caller to
// refuse.
Rectangle thumbnailBounds(const Rectangle& original) {
  constexpr int largest = 80;
  const int width = widthOf(original), height = heightOf(original);
  const int side = std::max({width, height, largest});
  const auto scaled = [side](int length) {
    return std::max((length * largest + side / 2) / side, std::min(length, 1));
  };
  return rectOfSize(scaled(width), scaled(height));
}

// ---- The depth that a picture needs ------------------------------------------------------------

std::int16_t* deepestSeen = nullptr;

void noteDepth(int depth) {
  if (deepestSeen && depth > *deepestSeen) *deepestSeen = static_cast<std::int16_t>(depth);
}

// Below 16 bits the seed of a standard grey table is itself the grey depth, so a grey map is told
// apart from a coloured one of the same pixel size.
int depthOf(const PixelMap& map) {
  const std::uint32_t seed = colorSeedOf(map.colorTable);
  return map.pixelSize < 16 && isGreyDepth(seed) ? static_cast<int>(seed) : map.pixelSize;
}

/// 256 colours of the picture's own would be lost in the standard ones.
void scanPixels(const BitmapRecord& pixels) {
  // A plain bitmap notes nothing; for a picture that holds only such, scanDepth falls back to 8.
  if (!isPixelMap(pixels)) return;
  const auto& map = static_cast<const PixelMap&>(pixels);
  const bool ownColors = map.pixelSize == 8 && colorSeedOf(map.colorTable) > firstOwnColorSeed &&
                         (*map.colorTable)->lastIndex == UINT8_MAX;
  noteDepth(ownColors ? 16 : depthOf(map));
}

void depthScanBits(const BitmapRecord* source, const Rectangle*, const Rectangle*, std::int16_t,
                   ScanRegion**) {
  scanPixels(*resolvePortBitmap(source));
}

ErrorCode depthScanImage(const BitmapRecord* image, const Rectangle*, const TransformMatrix*,
                         std::int16_t, ScanRegion**, const BitmapRecord*, const Rectangle*,
                         std::int16_t) {
  // A compressed image needn't be decompressed for this, as its description states the depth.
  // noError lets the playing go on to what follows.
  if (const DecompressParams* compressed = asCompressed(image)) {
    noteDepth((*compressed->description)->depth);
  } else {
    scanPixels(*resolvePortBitmap(image));
  }
  return noError;
}

template <typename... Parameters>
void drawNothing(void (*&slot)(Parameters...)) {
  // The slot's type supplies the parameters, so each slot gets an empty procedure of its own
  // signature, and one expression can silence slots of different kinds.
  slot = [](Parameters...) {};
}

std::int16_t scanDepth(const Original& original, const Rectangle& bounds) {
  constexpr std::int16_t usualDepth = 8;
  const CurrentPortScope scope;
  ErrorCode error = noError;
  // Nothing will be drawn here, so one bit per pixel does. If even that world can't be made, the
  // scan answers 8 instead of failing.
  const OwnedWorld world = enterScratchWorld(1, bounds, nullptr, error);
  if (!world) return usualDepth;
  ReplacedProcedures procedures(*world);
  ColorDrawingProcRecord& own = procedures.own;
  [](auto&... slots) { (drawNothing(slots), ...); }(own.text, own.line, own.rectangle,
                                                    own.roundRectangle, own.oval, own.arc,
                                                    own.polygon, own.region);
  own.bits = DepthScanBitsProc;
  own.compressedImage = DepthScanImageProc;
  std::int16_t depth = 0;
  const ScopedValue scanning(deepestSeen, &depth);
  // The result of playing is ignored: a picture that fails half way still gives the greatest depth
  // met until then, and 0, when none was met, becomes 8.
  original.play(bounds, 0, nullptr);
  return depth != 0 ? depth : usualDepth;
}

// ---- Recording what the current world shows ----------------------------------------------------

template <typename Draw>
ErrorCode recordPicture(const Rectangle& bounds, OwnedPicture& out, Draw draw) {
  out.reset(BeginPictureRecording(&bounds));
  if (!out) return memoryFullError;
  const ErrorCode error = draw();
  // Ended even when draw has failed, so that the port is not left recording.
  EndPictureRecording();
  if (error != noError) return error;
  // A picture of just its 10-byte start counts as a recording that ran out of memory.
  return GetHandleLength(asHandle(out.get())) > pictureStartSize ? noError : memoryFullError;
}

/// Only where a client has brought this compressor.
ErrorCode recordCompressed(DrawingPort& world, std::uint16_t flags,
                           const ProgressProcRecord& progress, OwnedPicture& out) {
  constexpr FourCharacterCode type = "rpza"_4cc;
  const Rectangle bounds = world.portRect;
  std::int32_t room = 0;
  // The first call that needs the compressor. When it fails, nothing has been recorded yet and
  // drawAndRecord turns to recordPlain.
  if (const ErrorCode error = EstimateMaxCompressedSize(world.color.map, &bounds, 0, highQuality,
                                                        type, CodecChoiceAny, &room))
    return error;
  const OwnedRecord<ImageDescription> description(newClearedRecord<ImageDescription>());
  const OwnedBlock data = newBlock(room);
  if (!description || !data) return memoryFullError;
  if (const ErrorCode error = CompressStillImageWithOptions(
          world.color.map, &bounds, 0, highQuality, type, CodecChoiceAny, nullptr, flags, room,
          nullptr, &progress, description.get(), data.get()))
    return error;
  // Drawing the compressed data over the world that it came from, while recording, is what puts
  // the image into the picture.
  return recordPicture(bounds, out, [&] {
    return DrawImageWithMatrixAndMatte(data.get(), description.get(), world.color.map, &bounds,
                                       nullptr, ditherCopy, nullptr, nullptr, nullptr, highQuality,
                                       CodecChoiceAny, 0, nullptr, nullptr);
  });
}

ErrorCode recordPlain(DrawingPort& world, OwnedPicture& out) {
  const Rectangle bounds = world.portRect;
  return recordPicture(bounds, out, [&] {
    // The world is copied onto itself: the call is made for what the recorder takes down, not for
    // the pixels.
    return copyIntoWorld(&world.bitmap, bounds, &world, bounds, ditherCopy);
  });
}

/// Playing is three quarters of the work, and is reported from its beginning.
ErrorCode playSmall(const Original& original, const Rectangle& bounds, ProgressRelayScope& relay) {
  relay.beginBand(3, 4);
  // Setting the last tick back by the opening delay makes that delay count as already passed.
  relay.record().lastTick -= ticksBeforeOpening;
  const ProgressProcRecord progress = relay.forCodec();
  const ErrorCode error = original.play(bounds, alwaysDither, &progress);
  relay.beginBand(1, 4);
  return error;
}

ErrorCode drawAndRecord(const Original& original, const Rectangle& bounds, std::int16_t depth,
                        ProgressRelayScope& relay, OwnedPicture& out) {
  // Depths from 8 to 32 are drawn at 32 bits and offered to the compressor; all others are drawn
  // as they are and recorded plainly.
  const bool manyColors = depth >= 8 && depth <= 32, plays = !original.pixels;
  const CurrentPortScope scope;
  ErrorCode error = noError;
  const OwnedWorld world = enterScratchWorld(manyColors ? 32 : depth, bounds, nullptr, error);
  if (!world) return error;
  ClipPortToRect(&bounds);
  // The temporary LockedPixels lives to the end of this statement, so the pixels stay locked for
  // the whole copy.
  error = plays ? playSmall(original, bounds, relay)
                : copyIntoWorld(&LockedPixels(**original.pixels).map(), original.rect, world.get(),
                                bounds, ditherCopy);
  if (error != noError) return error;
  // For a pixel map this does nothing, and progress comes only from the compressor.
  const auto tell = [&](FixedPoint fraction) {
    return plays ? relay.tell(progressUpdate, fraction) : noError;
  };
  if (manyColors) {
    error =
        recordCompressed(*world, plays ? compressFlag::wasCompressed : 0, relay.forCodec(), out);
    if (error == noError) tell(fixedOne);
    // Any failure but a cancel falls through to recordPlain, which replaces whatever out may hold
    // from the first try.
    if (error == noError || error == codecCancelledError) return error;
  }
  if ((error = tell(0)) != noError || (error = recordPlain(*world, out)) != noError) return error;
  // A client that cancels at this last report loses the finished thumbnail, as buildThumbnailCore
  // hands one out only without an error.
  return tell(fixedOne);
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode buildThumbnailCore(RecordedPicture** picture, RecordedPicture*** out, FileReference file,
                             PixelMap** pixels, const Rectangle* part, std::int16_t depth,
                             const ProgressProcRecord* progress) {
  if (!out) return parameterError;
  *out = nullptr;
  if (reclaimableBytes() < leastMemoryForWork) return memoryFullError;
  // 0 passes, and asks for the depth to be found out below.
  if (depth != 0 && std::ranges::count(codecFormatDepths, depth) == 0) return parameterError;
  const AbortScope abort;
  Original original{picture, file, picture ? nullptr : pixels};
  if (original.pixels) {
    original.rect = part ? *part : (*pixels)->bounds;
  } else {
    PictureLayout layout;
    if (const ErrorCode error = readPictureLayout(picture, file, layout)) return error;
    original.rect = layout.frame;
  }
  const Rectangle bounds = thumbnailBounds(original.rect);
  if (isEmpty(original.rect) || isEmpty(bounds)) return parameterError;
  ProgressRelayScope relay(progress, false);
  // A pixel map tells its own depth and a bitmap counts as 1. A picture must be played once just
  // to find it, so with depth 0 it is played twice.
  if (depth == 0 && original.pixels)
    depth = static_cast<std::int16_t>(isPixelMap(**pixels) ? depthOf(**pixels) : 1);
  if (depth == 0) depth = scanDepth(original, bounds);
  OwnedPicture thumbnail;
  const ErrorCode error = drawAndRecord(original, bounds, depth, relay, thumbnail);
  // release passes ownership to the caller; after an error the thumbnail is freed here and the
  // caller's pointer stays null.
  if (error == noError) *out = thumbnail.release();
  return error;
}

ErrorCode buildInto(RecordedPicture** thumbnail, const Original& original, const Rectangle* part,
                    std::int16_t depth, const ProgressProcRecord* progress) {
  if (!thumbnail) return parameterError;
  RecordedPicture** made = nullptr;
  // BuildThumbnailCore makes a new picture, whose contents are copied into the caller's handle
  // before owned frees it. If the building fails, the caller's handle has not been touched.
  if (const ErrorCode error =
          BuildThumbnailCore(original.picture, &made, original.file, original.pixels, part, depth,
                             ChosenProgress(progress)))
    return error;
  const OwnedHandle owned(asHandle(made));
  LockHandle(owned);
  return setHandleContents(asHandle(thumbnail), bytesOf(owned));
}

ErrorCode buildPictureThumbnail(RecordedPicture** picture, std::int16_t depth,
                                RecordedPicture** thumbnail, const ProgressProcRecord* progress) {
  // Null must be refused here, because further down a null picture means that the pixels or the
  // file count.
  return picture ? buildInto(thumbnail, {picture, 0, nullptr}, nullptr, depth, progress)
                 : parameterError;
}

ErrorCode buildFileThumbnail(FileReference file, std::int16_t depth, RecordedPicture** thumbnail,
                             const ProgressProcRecord* progress) {
  return buildInto(thumbnail, {nullptr, file, nullptr}, nullptr, depth, progress);
}

ErrorCode buildPixMapThumbnail(PixelMap** pixels, const Rectangle* part, std::int16_t depth,
                               RecordedPicture** thumbnail, const ProgressProcRecord* progress) {
  return pixels ? buildInto(thumbnail, {nullptr, 0, pixels}, part, depth, progress)
                : parameterError;
}

constexpr Implementation operations[] = {
    implements<BuildThumbnailCore, buildThumbnailCore>(),
    implements<BuildPictureThumbnail, buildPictureThumbnail>(),
    implements<BuildPictureFileThumbnail, buildFileThumbnail>(),
    implements<BuildPixMapThumbnail, buildPixMapThumbnail>(),
    implements<DepthScanBitsProc, depthScanBits>(),
    implements<DepthScanImageProc, depthScanImage>(),
};
const OperationList thumbnailOperations{operations};

}  // namespace
}  // namespace lumenfold
