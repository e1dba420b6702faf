// What a client may change between frames. The next frame acts on it.

#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "frame/math/matrix.h"
#include "frame/operations.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/progress.h"

namespace lumenfold {
namespace {

// Both axes must agree on one factor: 100x50 to 200x100 gives scaleCodeDouble, while 100x50 to
// 200x50 gives 0. Halves are cut by integer division, so 101x51 to 50x25 counts as half. The
// 64-bit parameters let twice a large 32-bit side be formed without overflow.
std::uint8_t scaleCodeOfSizes(std::int64_t width, std::int64_t height, std::int64_t toWidth,
                              std::int64_t toHeight) {
  if (toWidth == width && toHeight == height) return scaleCodeSame;
  if (toWidth == 2 * width && toHeight == 2 * height) return scaleCodeDouble;
  return toWidth == width / 2 && toHeight == height / 2 ? scaleCodeHalf : 0;
}

// A null out is tolerated and still answers noError.
ErrorCode scaleCodeForRects(std::uint8_t* out, std::int32_t width, std::int32_t height,
                            std::int32_t toWidth, std::int32_t toHeight) {
  if (out) *out = scaleCodeOfSizes(width, height, toWidth, toHeight);
  return noError;
}

// ---- Where and how -----------------------------------------------------------------------------

ErrorCode setMatrix(Sequence& sequence, const TransformMatrix* matrix) {
  // A null matrix resets to identity. The rectangle passed on is the one asked for, not
  // sourceRect: that may have been cut to the image, and handing it back would look like a new
  // request and lose the part that was cut off.
  setGeometry(sequence, sequence.askedSourceRect, matrix ? *matrix : identityMatrix);
  return noError;
}

// Null keeps the present rectangle, unlike setMatrix, where null resets.
ErrorCode setSourceRect(Sequence& sequence, const Rectangle* rect) {
  if (rect) setGeometry(sequence, *rect, sequence.matrix);
  return noError;
}

// The handle is kept, not the pixels behind it. Without a rect the whole map is the mask; without
// a matte maskRect keeps its old value, so maskPixMap has to be looked at first. The change is
// flagged in either case.
ErrorCode setMask(Sequence& sequence, PixelMap** matte, const Rectangle* rect) {
  sequence.maskPixMap = matte;
  if (matte) sequence.maskRect = rect ? *rect : (*matte)->bounds;
  sequence.changes |= codecCondition::newMatte;
  return noError;
}

// Keeps the handle and raises the flag without comparing, so a region that was edited in place can
// be announced by setting the same handle again.
ErrorCode setClip(Sequence& sequence, ScanRegion** clip) {
  sequence.clipRegion = clip;
  sequence.changes |= codecCondition::newClip;
  return noError;
}

ErrorCode setTransferMode(Sequence& sequence, std::int16_t mode, const RGBTriple* color) {
  // std::exchange stores the new mode and yields the old one for the comparison. The intermediate
  // buffer goes when the mode really differs; a new colour alone, or the same mode again, leaves
  // it in place.
  if (std::exchange(sequence.transferMode, mode) != mode) disposeIntermediateBuffer(sequence);
  if (color) sequence.opColor = *color;
  sequence.changes |= codecCondition::newTransferMode;
  return noError;
}

// Walks from this sequence down its chain, so that all the bands of one image are decoded with the
// same accuracy. setClip and setMask write to the given sequence alone.
ErrorCode setAccuracy(Sequence& sequence, std::uint32_t accuracy) {
  for (Sequence* each = &sequence; each; each = each->chainedSequence) {
    each->accuracy = accuracy;
    each->changes |= codecCondition::newAccuracy;
  }
  return noError;
}

// Bits outside the mask survive. With options 0110, values 0011 and mask 0101, the changed bits
// are 0101 and the options become 0011: the two masked bits follow values, and the second bit from
// the right keeps its 1.
ErrorCode setFlags(Sequence& sequence, std::uint32_t values, std::uint32_t mask) {
  const std::uint32_t changed = (sequence.options ^ values) & mask;
  sequence.options ^= changed;
  // Looks at the bits that flipped, not at those asked for. Repeating a setting therefore causes
  // no new preflight, while both setting and clearing the flag do if the buffer is on screen.
  if ((changed & sequenceOption::noScreenBuffer) && sequence.buffer.onScreen)
    sequence.preflightPending = true;
  return noError;
}

ErrorCode forgetBackgroundFill(Sequence& sequence) {
  sequence.backgroundFilled = false;
  return noError;
}

// ---- The data and the codec --------------------------------------------------------------------

ErrorCode setDataLoadingProc(Sequence& sequence, const DataLoadingProcRecord* record,
                             std::int32_t bufferSize) {
  // Null stores an empty record in place of the former one. dataSize is shared with setFlushProc,
  // so the later of the two calls decides it.
  sequence.dataLoadingProc = record ? *record : DataLoadingProcRecord{};
  sequence.dataSize = bufferSize;
  return noError;
}

ErrorCode setProgressProc(Sequence& sequence, const ProgressProcRecord* record) {
  // No record and one that asks for the default come to the same: an empty record is stored.
  sequence.progressProc = record && !asksForDefault(record) ? *record : ProgressProcRecord{};
  return noError;
}

ErrorCode setFrameNumber(Sequence& sequence, std::int32_t number) {
  sequence.frameNumber = number;
  return noError;
}

// A null out is no error here, but it is one in getOfCompressor.
ErrorCode getFrameNumber(Sequence& sequence, std::int32_t* out) {
  if (out) *out = sequence.frameNumber;
  return noError;
}

ErrorCode setFrameNotice(Sequence& sequence, Word value, Word refcon) {
  sequence.noticeValue = value;
  sequence.noticeRefcon = refcon;
  return noError;
}

// The base is kept in the sequence and passed to each codec of the chain that is open. Their
// answers are not looked at, so one that refuses doesn't keep the next from hearing of it.
ErrorCode setTimeBase(Sequence& sequence, TimeBase base) {
  sequence.clientTimeBase = base;
  for (const CodecChainEntry& entry : sequence.codecChain)
    if (entry.instance != 0) CodecSetTimeBase(entry.instance, base);
  return noError;
}

// ---- Compression -------------------------------------------------------------------------------

ErrorCode setQuality(Sequence& sequence, std::uint32_t spatial, std::uint32_t temporal) {
  sequence.compression.spatialQuality = spatial;
  sequence.compression.temporalQuality = temporal;
  return noError;
}

ErrorCode setPreviousFrame(Sequence& sequence, PixelMap** pixels, const Rectangle* rect) {
  sequence.compression.previousFrame = pixels;
  // A given rect wins, then the bounds of the whole map, then an empty rectangle. The map is read
  // just in the middle case, where pixels is known not to be null.
  sequence.compression.previousFrameRect = rect ? *rect : pixels ? (*pixels)->bounds : Rectangle{};
  return noError;
}

ErrorCode setFlushProc(Sequence& sequence, const FlushProcRecord* record, std::int32_t bufferSize) {
  sequence.compression.flushProc = record ? *record : FlushProcRecord{};
  sequence.dataSize = bufferSize;
  return noError;
}

// Field is a pointer to a member of CompressionState, fixed in the table below, so one body serves
// several settings. The table has to spell out Value too, since nothing there lets it be deduced.
template <auto Field, typename Value>
ErrorCode setForCompressor(Sequence& sequence, Value value) {
  sequence.compression.*Field = value;
  return noError;
}

template <auto Field, typename Value>
ErrorCode getOfCompressor(Sequence& sequence, Value* out) {
  if (!out) return parameterError;
  *out = sequence.compression.*Field;
  return noError;
}

ErrorCode setCodecSettings(Sequence& sequence, const CodecSettings* settings) {
  // Null is refused and the old settings stay; it doesn't reset them as a null record does in
  // setProgressProc.
  if (!settings) return parameterError;
  sequence.compression.settings = *settings;
  return noError;
}

// ---- Going on with another description ---------------------------------------------------------

bool haveSameColors(ImageDescription** a, ImageDescription** b) {
  // Two descriptions without colours don't count as equal: both tables must exist. They are held
  // in locals until the comparison is over. Just the color member of the entries is compared, and
  // tables of different length differ.
  const auto first = colorsOf(a), second = colorsOf(b);
  return first && second &&
         std::ranges::equal(entriesOf(first.get()), entriesOf(second.get()), {}, &ColorEntry::color,
                            &ColorEntry::color);
}

// The least that must agree before acceptsDescription asks a codec at all.
bool haveSameOutline(const ImageDescription& a, const ImageDescription& b) {
  return a.codecType == b.codecType && a.width == b.width && a.height == b.height &&
         a.horizontalResolution == b.horizontalResolution &&
         a.verticalResolution == b.verticalResolution;
}

// The stricter test, for when no codec has accepted. Equal colour table ids may still leave the
// colours themselves to be compared.
bool haveSameCoding(const ImageDescription& a, const ImageDescription& b) {
  return a.version == b.version && a.revision == b.revision &&
         a.temporalQuality == b.temporalQuality && a.spatialQuality == b.spatialQuality &&
         a.frameCount == b.frameCount && a.depth == b.depth && a.colorTableId == b.colorTableId;
}

// Tells whether the sequence can go on with the offered description. A refusal is noError with 0
// in out; errors are for bad arguments and failing codecs. Without a codec's consent the coding
// fields must match, and where the id is colorTableFollowsId the colour entries too.
ErrorCode acceptsDescription(Sequence& sequence, ImageDescription** offered, std::uint8_t* out) {
  if (!isImageDescription(offered) || !out) return parameterError;
  *out = 0;
  ImageDescription** const own = sequence.description;
  if (!isImageDescription(own) || !haveSameOutline(**own, **offered)) return noError;
  std::uint8_t accepted = 0;
  for (const CodecChainEntry& entry : sequence.codecChain) {
    if (entry.instance == 0) continue;
    const ErrorCode error = errorOf(CodecAcceptsDescription(entry.instance, offered, &accepted));
    // A codec that doesn't know the question ends the asking without an error. What was accepted
    // so far and the comparison of fields then decide.
    if (isUnanswered(error)) break;
    // Out still holds 0 here, so a failure can't be read as consent.
    if (error != noError) return error;
  }
  *out =
      accepted || (haveSameCoding(**own, **offered) &&
                   ((*own)->colorTableId != colorTableFollowsId || haveSameColors(own, offered)));
  return noError;
}

using State = CompressionState;
// onSequence stands before the functions that take a Sequence. ScaleCodeForRects needs none and
// goes in bare.
constexpr Implementation operations[] = {
    implements<ScaleCodeForRects, scaleCodeForRects>(),
    implements<SequenceSetMatrix, onSequence<setMatrix>>(),
    implements<SequenceSetSourceRect, onSequence<setSourceRect>>(),
    implements<SequenceSetMask, onSequence<setMask>>(),
    implements<SequenceSetClip, onSequence<setClip>>(),
    implements<SequenceSetTransferMode, onSequence<setTransferMode>>(),
    implements<SequenceSetAccuracy, onSequence<setAccuracy>>(),
    implements<SequenceSetFlags, onSequence<setFlags>>(),
    implements<ForgetBackgroundFill, onSequence<forgetBackgroundFill>>(),
    implements<SequenceSetDataLoadingProc, onSequence<setDataLoadingProc>>(),
    implements<SequenceSetProgressProc, onSequence<setProgressProc>>(),
    implements<SequenceSetFrameNumber, onSequence<setFrameNumber>>(),
    implements<SequenceGetFrameNumber, onSequence<getFrameNumber>>(),
    implements<SequenceSetFrameNotice, onSequence<setFrameNotice>>(),
    implements<SequenceSetTimeBase, onSequence<setTimeBase>>(),
    implements<SequenceSetQuality, onSequence<setQuality>>(),
    implements<SequenceSetPreviousFrame, onSequence<setPreviousFrame>>(),
    implements<SequenceSetFlushProc, onSequence<setFlushProc>>(),
    implements<SequenceSetKeyFrameRate,
               onSequence<setForCompressor<&State::keyFrameRate, std::int32_t>>>(),
    implements<SequenceGetKeyFrameRate,
               onSequence<getOfCompressor<&State::keyFrameRate, std::int32_t>>>(),
    implements<SequenceSetCodecSettings, onSequence<setCodecSettings>>(),
    implements<SequenceGetCodecSettings,
               onSequence<getOfCompressor<&State::settings, CodecSettings>>>(),
    implements<SetTranscoderValue, onSequence<setForCompressor<&State::transcoderValue, Word>>>(),
    implements<SequenceAcceptsDescription, onSequence<acceptsDescription>>(),
};
const OperationList settingOperations{operations};

}  // namespace

// Position plays no part: a 100x50 rectangle moved by 10 still has scaleCodeSame.
std::uint8_t scaleCodeOf(const Rectangle& source, const Rectangle& destination) {
  return scaleCodeOfSizes(widthOf(source), heightOf(source), widthOf(destination),
                          heightOf(destination));
}

// The one place here where source rectangle and matrix change, so that the rectangles and the
// matrix class derived from them stay in step.
void setGeometry(Sequence& sequence, const Rectangle& source, const TransformMatrix& matrix) {
  // Compared with the rectangle asked for, not the one in use. If 0 to 150 was asked of an image
  // 100 wide, sourceRect ends at 100, yet the same request is still recognised as nothing new.
  const bool newSource = source != sequence.askedSourceRect, newMatrix = matrix != sequence.matrix;
  if (!newSource && !newMatrix) return;
  if (newSource) sequence.changes |= codecCondition::newSourceRect;
  if (newMatrix) sequence.changes |= codecCondition::newMatrix;
  // Both start out equal; sourceRect alone may be narrowed below.
  sequence.askedSourceRect = sequence.sourceRect = source;
  sequence.matrix = matrix;
  sequence.matrixClass = classifyMatrix(&matrix);
  // A codec that is asked for more than its image would read beyond its data. That of a chained
  // sequence isn't: its image is a band of a larger one.
  if (sequence.ownedDescription && !sequence.parentSequence)
    sequence.sourceRect = intersection(source, imageRectOf(sequence.description));
  // Must follow the narrowing, so that the destination covers just what is decoded. A source of
  // 100x100 under a doubling matrix gives 200x200. An empty source is not mapped and leaves the
  // destination empty.
  sequence.destinationRect = sequence.sourceRect;
  if (!isEmpty(sequence.sourceRect)) MapShortRect(&matrix, &sequence.destinationRect, nullptr);
  // Emptied because it was worked out for the former geometry.
  sequence.last.destinationRect = {};
}

}  // namespace lumenfold
