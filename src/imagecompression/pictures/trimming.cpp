// Drawing a picture within a region: what lies outside is neither drawn nor decoded.

#include <lumenfold/shapes.h>

#include "drawing/geometry/mapping.h"
#include "frame/math/matrix.h"
#include "frame/operations.h"
#include "imagecompression/pictures/pictures.h"
#include "imagecompression/registry/codec_choice.h"

namespace lumenfold {
namespace {

// State of one drawing in progress. drawInsideRegion keeps it on its stack and the trimming
// procedures reach it through the pointer below. The scratch region is overwritten by each test,
// so its content means nothing between calls.
struct Trimming {
  ReplacedProcedures procedures;
  ScanRegion** region;
  ScanRegion** scratch;
  int dither;

  Rectangle bounds() const { return (*region)->box; }
  bool meets(ScanRegion** shape) const {
    IntersectRegions(shape, region, scratch);
    return !RegionIsEmpty(scratch);
  }
  // The rectangle becomes a region in scratch, which then serves as both a source and the
  // destination of the intersection.
  bool meets(const Rectangle& area) const {
    SetRegionToRect(scratch, &area);
    return meets(scratch);
  }
};
// The drawing procedures get no argument for state of their own, so they find it here. It is null
// while no trimmed drawing runs, and they test for that before use.
const Trimming* trimming = nullptr;

// Slot names the replaced procedure to call. The area, a rectangle or a region handle, picks the
// overload of meets and serves the test alone. The arguments go on unchanged, so a shape that is
// partly outside is passed on whole and the clip region cuts it.
template <auto Slot, typename Area, typename... Arguments>
void drawIfWithin(Area area, Arguments... arguments) {
  if (trimming && trimming->meets(area)) trimming->procedures.replaced<Slot>()(arguments...);
}

// ---- Shapes ------------------------------------------------------------------------------------

template <auto Slot>
void trimShape(std::uint8_t verb, const Rectangle* rect) {
  drawIfWithin<Slot>(*rect, verb, rect);
}

// The two numbers play no part in the test. An arc is judged by its whole rectangle, so one may be
// passed on although its own wedge misses the region; the clip then hides it.
template <auto Slot>
void trimShapeWithNumbers(std::uint8_t verb, const Rectangle* rect, std::int16_t a,
                          std::int16_t b) {
  drawIfWithin<Slot>(*rect, verb, rect, a, b);
}

/// What the pen covers on its way through these places.
Rectangle withPen(Rectangle places) {
  // The pen hangs below and to the right of its place, so just those two sides grow. A level line
  // from v 10, h 20 to h 50 with a pen of 1 by 1 gives 10, 20, 11, 51. Without the pen its
  // rectangle would have no height, and the line would count as outside.
  const PointVH pen = currentPort()->penSize;
  // The sum is an int and is capped before it is narrowed: 32760 + 10 becomes 32767. Wrapped to a
  // negative number, it would put the bottom above the top.
  places.bottom = static_cast<std::int16_t>(std::min(places.bottom + pen.v, INT16_MAX));
  places.right = static_cast<std::int16_t>(std::min(places.right + pen.h, INT16_MAX));
  return places;
}

void trimLine(PointVH end) {
  // A line procedure is given the end alone; the start is where the port's pen stands. The line
  // may run in any direction, so the corners are sorted into a proper rectangle.
  const PointVH start = currentPort()->penLocation;
  drawIfWithin<&DrawingProcRecord::line>(
      withPen({std::min(start.v, end.v), std::min(start.h, end.h), std::max(start.v, end.v),
               std::max(start.h, end.h)}),
      end);
}

void trimPolygon(std::uint8_t verb, Polygon** polygon) {
  // Framing draws with the pen, which reaches past the polygon's box: a box ending at 20, 20 with
  // a pen of 2 by 2 is tested as far as 22, 22. The other verbs are tested with the box as it is.
  const Rectangle box = (*polygon)->box;
  drawIfWithin<&DrawingProcRecord::polygon>(verb == frameShape ? withPen(box) : box, verb, polygon);
}

void trimRegion(std::uint8_t verb, ScanRegion** region) {
  // The region's exact shape is tested, not its box, so an L whose empty corner alone lies over
  // the visible region is skipped.
  drawIfWithin<&DrawingProcRecord::region>(region, verb, region);
}

// Text comes without an area that could be tested, so it is passed on whenever a trimmed drawing
// runs, and the clip region does the cutting.
void trimText(std::int16_t count, const void* text, PointVH numerator, PointVH denominator) {
  if (trimming)
    trimming->procedures.replaced<&DrawingProcRecord::text>()(count, text, numerator, denominator);
}

// ---- Pixels ------------------------------------------------------------------------------------

void trimBits(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
              std::int16_t mode, ScanRegion** mask) {
  if (!trimming) return;
  // The visible part is found in the destination and mapped back to the source. With a source of
  // 0, 0, 100, 100 drawn into 0, 0, 200, 200 and bounds of 50, 50, 150, 150, shown is 50, 50, 150,
  // 150 and part is 25, 25, 75, 75. The second intersection keeps rounding from reaching outside
  // the source.
  const Rectangle shown = intersection(trimming->bounds(), *to);
  if (isEmpty(shown)) return;
  const Rectangle part = intersection(mapRectangle(shown, *to, *from), *from);
  const bool whole = isEmpty(part);  // less than one enlarged pixel shows; the clip cuts it out
  // Both rectangles are exchanged together: a trimmed one paired with a whole one would change the
  // scale.
  trimming->procedures.replaced<&DrawingProcRecord::bits>()(
      source, whole ? from : &part, whole ? to : &shown, ditheredAs(trimming->dither, mode), mask);
}

/// Mapping rounds, so a pixel more is taken on each side of an image that is enlarged or turned.
/// With that pixel, a reduced one would begin between two of the port's.
Rectangle partWithin(Rectangle bounds, const Rectangle& source, const TransformMatrix& matrix) {
  TransformMatrix inverse;
  // A matrix without an inverse can't lead back to the source, so nothing is trimmed.
  if (!InvertMatrix(&matrix, &inverse)) return source;
  MapShortRect(&inverse, &bounds, nullptr);
  // A negative inset enlarges the rectangle. Matrices of linearKind or above get the extra pixel
  // on both axes; otherwise each axis goes by its own scale, so an image made twice as wide and
  // half as high grows sideways only.
  const auto margin = [turned = classifyMatrix(&matrix) >= linearKind](std::int64_t scale) {
    return static_cast<std::int16_t>(turned || std::abs(scale) > fixedOne ? -1 : 0);
  };
  InsetRectangle(&bounds, margin(matrix.m[0][0]), margin(matrix.m[1][1]));
  // The extra pixel must not reach beyond the source.
  return intersection(bounds, source);
}

/// A matte lies over the destination: it isn't mirrored with the image.
Rectangle matteOf(Rectangle part, Rectangle source, const TransformMatrix& matrix,
                  const Rectangle& matteRect) {
  // Both rectangles go to the destination first, and the part's position there is carried over to
  // the matte. If a mirrored image 100 wide has its part at 0 to 25, that lands at 75 to 100, so a
  // matte from 0 to 40 gives its right quarter, 30 to 40.
  MapShortRect(&matrix, &part, nullptr);
  MapShortRect(&matrix, &source, nullptr);
  return mapRectangle(part, source, matteRect);
}

/// What a codec has cut out of an image.
struct TrimmedImage {
  // The parameters are filled from this description and this data, so trimImage keeps the three
  // together until the replaced procedure has returned.
  OwnedRecord<ImageDescription> description;
  OwnedBlock data;
  DecompressParams params{};

  /// The part is in the new image's coordinates afterwards.
  bool cut(const DecompressParams& image, Rectangle& part) {
    // A false result means that the image is drawn uncut. The caller's part is left as it was in
    // that case, because the codec works on a copy of it.
    const OpenCodec codec(CodecChoiceFastest, (*image.description)->codecType, decompressorKind);
    if (!codec || CanDoRequest(codec, CodecTrimImage.selector) == 0) return false;
    const std::int32_t size = (*image.description)->dataSize;
    // The codec gets room for as many bytes as the uncut image has, and is told that limit.
    if (!(data = newBlock(size)) || !(description = copyOfRecord(image.description))) return false;
    Rectangle kept = part;
    if (CodecTrimImage(codec, description.get(), image.base, image.dataSize,
                       image.dataLoading.procedure ? &image.dataLoading : nullptr, data.get(), size,
                       nullptr, &kept, nullptr) != noError ||
        FillDecompressParams(&params, description.get(), data.get(), (*description)->dataSize,
                             nullptr, &image.progress) != noError)
      return false;
    // The codec may keep more than was asked for, so the part is taken from its answer.
    part = kept;
    return true;
  }
};

ErrorCode trimImage(const BitmapRecord* image, const Rectangle* source,
                    const TransformMatrix* given, std::int16_t mode, ScanRegion** mask,
                    const BitmapRecord* matte, const Rectangle* matteRect, std::int16_t flags) {
  // Without a source rectangle there is nothing to map the visible region back onto.
  if (!trimming || !source) return parameterError;
  TransformMatrix matrix = given ? *given : identityMatrix;
  const Rectangle wanted = partWithin(trimming->bounds(), *source, matrix);
  // Nothing of the image shows: this is a success, and no codec has been opened.
  if (isEmpty(wanted)) return noError;
  // This has to come before the cut, which moves the part into other coordinates.
  const Rectangle mattePart = matteRect ? matteOf(wanted, *source, matrix, *matteRect) : wanted;
  Rectangle part = wanted;
  TrimmedImage trimmed;
  if (const DecompressParams* compressed = asCompressed(image);
      compressed && trimmed.cut(*compressed, part)) {
    // Shifts the cut image back to where its pixels were. If wanted begins at 40 and the part
    // begins at 8 in the new image, the shift is 32. It counts source pixels, so it has to take
    // effect before the scaling of the picture's own matrix.
    TransformMatrix moved = identityMatrix;
    offsetMatrix(&moved, (wanted.left - part.left) * fixedOne, (wanted.top - part.top) * fixedOne);
    MultiplyMatrices(&matrix, &moved);
    matrix = moved;
    image = &trimmed.params;
  }
  return trimming->procedures.replacedImageProc()(
      image, &part, &matrix, ditheredAs(trimming->dither, mode), mask, matte, &mattePart,
      static_cast<std::int16_t>(flags & ~honorBitsProc));
}

// ---- Operations --------------------------------------------------------------------------------

void installTrimming(ColorDrawingProcRecord& procedures) {
  // The public procedures go into the port's record; the table at the end ties them to the
  // functions above.
  procedures.text = TrimTextProc;
  procedures.line = TrimLineProc;
  procedures.rectangle = TrimRectProc;
  procedures.roundRectangle = TrimRoundRectProc;
  procedures.oval = TrimOvalProc;
  procedures.arc = TrimArcProc;
  procedures.polygon = TrimPolyProc;
  procedures.region = TrimRegionProc;
  procedures.bits = TrimBitsProc;
  procedures.compressedImage = TrimImageProc;
}

ErrorCode drawInsideRegion(RecordedPicture** picture, FileReference file, const Rectangle* frame,
                           ScanRegion** region, std::int16_t dither,
                           const ProgressProcRecord* progress) {
  // Without a region nothing is replaced, and the player gets the dither itself.
  if (!region) return PlayPictureSource(picture, file, frame, dither, progress, nullptr);
  DrawingPort* const port = currentPort();
  if (!port || !frame) return parameterError;
  // The state below holds bare handles to these two, so they are declared before it and released
  // after it.
  const OwnedRecord<ScanRegion> within(NewEmptyRegion()), scratch(NewEmptyRegion());
  if (!within || !scratch) return memoryFullError;
  SetRegionToRect(within.get(), frame);
  // Narrows the frame by the region and then by the port's clip. A frame of 0, 0, 100, 100 and a
  // region of 50, 50, 200, 200 leave 50, 50, 100, 100 before the clip is applied.
  for (ScanRegion** each : {region, port->clipRegion}) {
    IntersectRegions(within.get(), each, within.get());
    if (const ErrorCode error = drawingError()) return error;
  }
  Trimming state{ReplacedProcedures(*port), within.get(), scratch.get(), dither};
  installTrimming(state.procedures.own);
  const ScopedValue<const Trimming*> scope(trimming, &state);
  // Shapes that are partly outside are passed on whole, so the port must clip to the same region
  // for as long as the picture plays.
  const ScopedValue clip(port->clipRegion, within.get());
  // The dither given is 0 because trimBits and trimImage put it into the transfer mode themselves.
  return PlayPictureSource(picture, file, frame, 0, progress, nullptr);
}

ErrorCode drawPictureInsideRegion(RecordedPicture** picture, const Rectangle* frame,
                                  ScanRegion** region, std::int16_t dither,
                                  const ProgressProcRecord* progress) {
  // To the core, a null picture means that the file is to be drawn, so it is refused here.
  return picture ? DrawPictureInsideRegionCore(picture, 0, frame, region, dither, progress)
                 : parameterError;
}

ErrorCode drawFileInsideRegion(FileReference file, const Rectangle* frame, ScanRegion** region,
                               std::int16_t dither, const ProgressProcRecord* progress) {
  return DrawPictureInsideRegionCore(nullptr, file, frame, region, dither, progress);
}

// A further trimming procedure needs an entry here and a slot in installTrimming.
constexpr Implementation operations[] = {
    implements<DrawPictureInsideRegionCore, drawInsideRegion>(),
    implements<DrawPictureInsideRegion, drawPictureInsideRegion>(),
    implements<DrawPictureFileInsideRegion, drawFileInsideRegion>(),
    implements<TrimTextProc, trimText>(),
    implements<TrimLineProc, trimLine>(),
    implements<TrimRectProc, trimShape<&DrawingProcRecord::rectangle>>(),
    implements<TrimRoundRectProc, trimShapeWithNumbers<&DrawingProcRecord::roundRectangle>>(),
    implements<TrimOvalProc, trimShape<&DrawingProcRecord::oval>>(),
    implements<TrimArcProc, trimShapeWithNumbers<&DrawingProcRecord::arc>>(),
    implements<TrimPolyProc, trimPolygon>(),
    implements<TrimRegionProc, trimRegion>(),
    implements<TrimBitsProc, trimBits>(),
    implements<TrimImageProc, trimImage>(),
};
const OperationList trimmingOperations{operations};

}  // namespace
}  // namespace lumenfold
