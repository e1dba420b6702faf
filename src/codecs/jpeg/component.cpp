// The decompressors of 'jpeg', 'mjpa', 'mjpb', 'dmb1' and 'avr ', on top of the base decompressor.

#include <lumenfold/image_descriptions.h>
#include <lumenfold/regions.h>

#include "codecs/format_codec.h"
#include "codecs/jpeg/decoder.h"
#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"
#include "imagecompression/format_lists.h"
#include "imagecompression/owned.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold::jpeg {
namespace {

constexpr std::int32_t componentVersion = 0x0002000D;
// Larger than a 16-bit height or width can be, so intersecting with it cuts nothing off an image.
constexpr Area everywhere{0, 0, 0x8000, 0x8000};

struct Subtype {
  FourCharacterCode code;
  Wrapping wrapping;
  std::int16_t infoId;
};
constexpr Subtype subtypes[] = {
    {"jpeg"_4cc, Wrapping::interchange, -19131}, {"mjpa"_4cc, Wrapping::motionA, -19113},
    {"mjpb"_4cc, Wrapping::motionB, -19112},     {"avr "_4cc, Wrapping::avr, -19110},
    {"dmb1"_4cc, Wrapping::openDml, -19108},
};

// What the 'fiel' extension says of a motion image: whether it is stored as two interlaced fields,
// and whether the one stored first fills the odd rows, counted from 0.
struct Fields {
  bool two = false;
  bool firstIsLower = false;
};

/// All that decoding takes from the requests: it may run on another thread, beside later ones.
struct BandState {
  std::int32_t bufferSize;
  Target target;
  int height;
  bool isFirst, isLast, resetsQuantisers;
  bool hasRoomForBothFields;
};

// One open decompressor. The preflight fills clip, dithers, fields and the decoder; startBand
// copies what a band needs into its BandState; decodeBand works from that copy, the decoder and
// fields, which stay the same after the first preflight.
struct Codec : FormatCodec {
  // The body runs before the members are destroyed, so the decoder still exists while the base
  // closes.
  ~Codec() { closeBase(); }
  std::int32_t open(InstanceReference reference);
  bool isMotion() const { return subtype.wrapping != Wrapping::interchange; }

  Subtype subtype = subtypes[0];
  StandardTables standard;
  Fields fields;  // read at the first preflight
  Area clip = everywhere;
  // Set by a preflight and taken back by the next first band, which then has the quantisers reset
  // once.
  bool examinedSinceLastFrame = false;
  bool dithers = false;  // into a buffer of 16 bits

  /// The band's that runs, on whichever thread: the manager finishes waiting frames before it has
  /// one drawn at once.
  std::unique_ptr<Decoder> decoder;
};

std::int32_t Codec::open(InstanceReference reference) {
  if (const std::int32_t error = FormatCodec::open(reference)) return error;
  ComponentDescription description{};
  GetComponentDescription(self, &description, nullptr, nullptr, nullptr);
  // A subtype that isn't in the list keeps the 'jpeg' entry that the member starts with.
  for (const Subtype& each : subtypes)
    if (each.code == description.subtype) subtype = each;

  Handle tables = nullptr;
  GetComponentResourceHandle(self, "htab"_4cc, StandardTables::resourceId, &tables);
  // Tested before the copy, so a resource that is too short fails the open instead of being read
  // past its end. The handle is freed either way.
  const bool isWhole = bytesOf(tables).size() >= sizeof standard;
  if (isWhole) std::memcpy(&standard, *tables, sizeof standard);
  destroyRecord(tables);
  return isWhole ? noError : resourceNotFoundError;
}

std::int32_t getInfo(Codec& codec, CodecInfoRecord* out) {
  return answerCodecInfo(codec.self, codec.subtype.infoId, out);
}

std::int32_t acceptsDescription(Codec&, ImageDescription**, std::uint8_t* accepted) {
  *accepted = true;
  return noError;
}

// The lambda holds its own copy of the record and so doesn't depend on the caller's. count goes in
// as the bytes wanted and comes out as those loaded, also when loading failed. Without a procedure
// the loader is empty, which compressedSize tests for.
Source::Loader loaderOf(const DataLoadingProcRecord* loading) {
  if (!loading || !loading->procedure) return {};
  return [record = *loading](const std::uint8_t*& data, std::size_t& count) {
    const ErrorCode error = loadData(record, data, static_cast<std::int32_t>(count));
    count = static_cast<std::size_t>(loadedBytes(record, data, static_cast<std::int64_t>(count)));
    return error == noError;
  };
}

/// Pages that no scan touches cost nothing, but all count in the memory budget.
std::shared_ptr<StoredBlock[]> newBlocks(std::size_t count) {
  constexpr std::size_t mostBlocks = (std::size_t{1} << 30) / sizeof(StoredBlock);
  if (count > mostBlocks) return nullptr;
  const auto size = static_cast<std::int32_t>(count * sizeof(StoredBlock));
  return std::unique_ptr<StoredBlock[], BlockDisposer>(
      static_cast<StoredBlock*>(AllocateClearedPointer(size)));
}

// ---- What the description says

std::unique_ptr<Decoder> newDecoder(const Codec& codec, ImageDescription** description) {
  // Motion formats may leave tables out of their frames, so the decoder gets the description's
  // extensions, along with the image size. A null description skips this.
  auto decoder = std::make_unique<Decoder>(codec.subtype.wrapping, codec.standard, newBlocks);
  if (codec.isMotion() && description)
    decoder->setSharedHeaders({extensionBytesOf(description, "mjqt"_4cc),
                               extensionBytesOf(description, "mjht"_4cc), (*description)->width,
                               (*description)->height});
  return decoder;
}

Fields fieldsOf(ImageDescription** description) {
  constexpr int lowerFirst = 4;
  // Bytes 2, 9 mean two fields with the upper first, as 9 & 4 is 0; 2, 14 mean the lower first. An
  // empty extension gives false for both.
  const std::vector<std::uint8_t> said = extensionBytesOf(description, "fiel"_4cc);
  return {!said.empty() && said[0] == 2, said.size() > 1 && (said[1] & lowerFirst)};
}

// ---- The preflight

void examineClip(Codec& codec, CodecDecompressParams& request) {
  // Reset first: the clip of an earlier request would otherwise cut this one when the test below
  // returns early.
  codec.clip = everywhere;
  const auto clip = reinterpret_cast<ScanRegion**>(request.maskBits);
  // A clip is used only for an unscaled image drawn from its origin, where the box can be compared
  // with image rows and columns directly.
  if (codec.isMotion() || !clip || toWord(clip) == -1 || request.sourceRect.top != 0 ||
      request.sourceRect.left != 0 || request.matrixClass >= scaleKind)
    return;
  const ScanRegion& region = **clip;
  codec.clip = seenFrom(request.destinationRect, region.box);
  // A region of this size is nothing but its box, so the window does the whole clipping and the
  // flag may say so. For another shape the box only narrows what is drawn.
  if (region.size == rectangularRegionSize)
    request.capabilities->capabilityFlags |= codecCan::clipByRegion;
}

void listFormats(const CodecDecompressParams& request, FourCharacterCode*& list) {
  const PixelMap& map = request.destinationPixMap;
  const FourCharacterCode format = formatOf(map);
  if (enlarges(request.matrix) && (map.pixelSize == 16 || map.pixelSize == 32)) {
    *list++ = "yuvs"_4cc;
    *list++ = "yuvu"_4cc;
  }
  const auto isKnown = [](auto) { return true; };
  if (withLayout16(format, isKnown)) {
    AppendFormatsFor16Bit(list, format);
    AppendFormatsFor32Bit(list, 0);
    return;
  }
  AppendFormatsFor32Bit(list, withLayout32(format, isKnown) ? format : 0);
  AppendFormatsFor16Bit(list, 0);
  if (isGrey8(map) && (*request.description)->colorTableId == pixelFormat::grey8)
    AppendFormatOrDepth8(list, 0);
}

/// An image may be too wide for a buffer of 32 bits. Dithered into one of 16, it gets its shades
/// back where several pixels become one. What happens behind the buffer, only the destination's
/// request tells.
void examineShrinking(Codec& codec, const CodecDecompressParams& request) {
  // Leaves dithers untouched, so the answer found for the destination outlasts a request made for
  // the buffer.
  if (request.port != request.destinationPort) return;
  const auto shrinks = [](FixedPoint scale) { return scale > 0 && scale < fixedOne; };
  codec.dithers = request.destinationPixMap.pixelSize > 16 && request.matrix &&
                  request.matrixClass < linearKind && shrinks(request.matrix->m[0][0]) &&
                  shrinks(request.matrix->m[1][1]) && !isTransparentMode(request.transferMode);
}

/// A frame that is shown at half its size or less needs only one of its fields.
bool oneFieldWillDo(const CodecDecompressParams& request) {
  return request.accuracy <= normalQuality && request.matrix && request.matrixClass >= scaleKind &&
         request.matrix->m[0][0] <= fixedOne / 2 && request.matrix->m[1][1] <= fixedOne / 2;
}

std::int32_t examineRequest(Codec& codec, CodecDecompressParams* request) {
  constexpr int tallestMcu = 16;
  const ImageDescription image = **request->description;
  if (image.depth != 24 && image.depth != 32 && image.depth != pixelFormat::grey8)
    return parameterError;
  // Made once per open component: later preflights keep both, so the description seen first
  // decides the shared headers and the field order.
  if (!codec.decoder) {
    codec.decoder = newDecoder(codec, request->description);
    codec.fields = codec.isMotion() ? fieldsOf(request->description) : Fields{};
  }
  codec.examinedSinceLastFrame = true;

  CodecCapabilities& can = *request->capabilities;
  // A motion image is a single band, because its two fields are spread over the full height.
  // Others go in steps of 16 rows, two blocks of 8, so that a band doesn't end inside an MCU.
  can.bandMinimum = can.bandIncrement = codec.isMotion() ? image.height : std::int16_t{tallestMcu};
  can.extendWidth = can.extendHeight = can.wantedPixelSize = 0;
  can.capabilityFlags &= ~codecCan::scale;
  examineClip(codec, *request);
  examineShrinking(codec, *request);
  if (isGrey8(request->destinationPixMap) && image.colorTableId != noColorTableId &&
      image.colorTableId != pixelFormat::grey8)
    can.capabilityFlags |= codecCan::mapColors;
  codec.wantFormats(*request, [&](FourCharacterCode*& list) { listFormats(*request, list); });
  // A buffer for one field: full width and half the rows, rounded up, as 243 rows give 122. Its
  // height then differs from the image's, and drawFields stops after the first field.
  if (codec.fields.two && oneFieldWillDo(*request)) {
    request->bufferWidth = image.width;
    request->bufferHeight = (image.height + 1) / 2;
    can.capabilityFlags |= codecCan::chooseBufferSize | codecCan::scale;
  }
  return noError;
}

// ---- Bands

/// Whether the request is for double size; none for a scale that there are no loops for.
std::optional<bool> isDoubled(const CodecDecompressParams& request) {
  if (!request.matrix) return false;
  const FixedPoint h = request.matrix->m[0][0], v = request.matrix->m[1][1];
  const bool hasLoops = request.destinationPixMap.pixelSize == 16 &&
                        !isYuv(request.destinationPixMap.format) &&
                        (*request.description)->depth != pixelFormat::grey8;
  // Double size has loops only for a colour image drawn into 16-bit RGB. Otherwise a scale of 2 or
  // 1/4 in either axis gives none, which startBand refuses; other scales, such as one half, give
  // false and are drawn at plain size.
  if (h == 2 * fixedOne && v == h && hasLoops) return true;
  for (const FixedPoint scale : {fixedOne / 4, 2 * fixedOne})
    if (h == scale || v == scale) return {};
  return false;
}

/// The part of the image that lies within the destination's pixels. A row of YUV ends with a whole
/// pair, even where the last pixel has no other.
Area roomOf(const CodecDecompressParams& request, int scale) {
  // The result counts in image rows and columns, so distances are divided by scale: rounded up at
  // the top and left, down at the bottom and right, which leaves out pixels that would be cut in
  // two. At scale 2, with the image starting 5 rows above the map, the first row is (5 + 1) / 2 =
  // 3.
  const PixelMap& map = request.destinationPixMap;
  const Rectangle &all = map.bounds, &to = request.destinationRect;
  // At two bytes a pixel, a width of 5 becomes 6, provided that the row has 12 bytes.
  const int pairedWidth = std::min((widthOf(all) + 1) & ~1, map.bytesPerRow() / 2);
  const int right = isYuv(map.format) ? all.left + pairedWidth : all.right;
  const auto from = [scale](int distance) { return (std::max(distance, 0) + scale - 1) / scale; };
  return {request.startLine + from(all.top - to.top), from(all.left - to.left),
          request.startLine + (all.bottom - to.top) / scale, (right - to.left) / scale};
}

std::int32_t startBand(Codec& codec, CodecDecompressParams* request, BandDecodeRecord* band,
                       std::int32_t) {
  const PixelMap& map = request->destinationPixMap;
  const std::optional<bool> doubled = isDoubled(*request);
  if (!codec.decoder || !doubled || (!isGrey8(map) && map.pixelSize != 16 && map.pixelSize != 32))
    return parameterError;
  const ImageDescription& image = **request->description;
  const int width = isYuv(map.format) ? (image.width + 1) & ~1 : image.width;  // whole pairs
  const int scale = *doubled ? 2 : 1;
  Area window = roomOf(*request, scale) & codec.clip & Area{0, 0, image.height, width};
  // A buffer for one field has fewer rows than the image, so the window must end with the
  // destination: an image of 480 rows stops at 240 in a buffer of 240.
  if (codec.isMotion())
    window.bottom =
        std::min(window.bottom, request->startLine + heightOf(request->destinationRect));

  BandState& state = bandStateOf<BandState>(band);
  state.bufferSize = std::max(request->bufferSize, 0);
  // Address and row length stay empty here; decodeBand fills them in from the band.
  state.target = {nullptr,           0,      formatOf(map), *doubled, request->startLine,
                  request->stopLine, window, codec.dithers};
  state.height = image.height;
  state.isFirst = request->conditionFlags & codecCondition::firstBand;
  state.isLast = request->stopLine >= image.height;
  // Only a first band takes the flag, since && leaves exchange uncalled otherwise. A frame without
  // a new preflight keeps the quantisers that earlier ones left in the decoder.
  state.resetsQuantisers = state.isFirst && std::exchange(codec.examinedSinceLastFrame, false);
  state.hasRoomForBothFields = heightOf(request->destinationRect) == image.height &&
                               (*doubled || widthOf(request->destinationRect) == image.width);
  band->dropClass = dropBeforeWholeFrame;
  return noError;
}

// Progress is told before drawing, whenever the decoder reports lines, and at the close; an answer
// other than noError stops the work. After a failed draw the close isn't told.
ErrorCode drawLines(Decoder& decoder, const Target& target, const ProgressProcRecord& progress) {
  if (!progress.procedure) return decoder.draw(target, {});
  if (const ErrorCode error = tellProgress(progress, progressUpdate, 1)) return error;
  const ErrorCode error = decoder.draw(target, [&](int lines) {
    // 120 of 480 lines give a quarter of fixedOne. The product is formed in 64 bits, so tall
    // images don't overflow it.
    const auto done = std::int64_t{lines} * fixedOne / (target.stopLine - target.startLine);
    return tellProgress(progress, progressUpdate, static_cast<FixedPoint>(done)) == noError;
  });
  return error ? error : tellProgress(progress, progressClose);
}

/// Every second row, from row 0 or 1 on.
Target fieldOf(Target frame, int height, int firstRow) {
  // Counts the field's rows above a frame line: for height 5, firstRow 0 gives 3 (rows 0, 2 and 4)
  // and firstRow 1 gives 2 (rows 1 and 3).
  const auto fieldLine = [firstRow](int line) { return (line - firstRow + 1) / 2; };
  // Has to precede the doubling of rowBytes: the odd rows begin one frame row down, not two.
  frame.address += firstRow * frame.rowBytes;
  frame.rowBytes *= 2;
  frame.stopLine = fieldLine(height);
  frame.window.top = fieldLine(frame.window.top);
  frame.window.bottom = fieldLine(frame.window.bottom);
  return frame;
}

// A motion field without a field header counts as bad data, so after success callers may use
// fieldHeader() without a test.
ErrorCode readFieldHeaders(Decoder& decoder) {
  const ErrorCode error = decoder.readHeaders();
  return error ? error : decoder.fieldHeader() ? noError : badCodecDataError;
}

ErrorCode drawFields(const Codec& codec, const BandState& state,
                     const ProgressProcRecord& progress) {
  Decoder& decoder = *codec.decoder;
  if (const ErrorCode error = state.isFirst ? readFieldHeaders(decoder) : noError) return error;
  Target target = state.target;
  // Without two fields, or without room to interleave them, rows are drawn one under the other. Of
  // two fields only the first is drawn then, so an image of 243 rows stops at 122.
  if (!codec.fields.two || !state.hasRoomForBothFields || state.height < 2 || target.doubled) {
    target.stopLine = codec.fields.two ? (state.height + 1) / 2 : state.height;
    return drawLines(decoder, target, progress);
  }
  const int firstRow = codec.fields.firstIsLower;
  if (const ErrorCode error = drawLines(decoder, fieldOf(target, state.height, firstRow), progress))
    return error;
  // Comes after the first field is drawn and before the next headers are read, as the second field
  // has headers of its own. It takes the rows that the first left free.
  decoder.goToNextField();
  if (const ErrorCode error = readFieldHeaders(decoder)) return error;
  return drawLines(decoder, fieldOf(target, state.height, 1 - firstRow), progress);
}

ErrorCode drawImage(Decoder& decoder, const BandState& state, const ProgressProcRecord& progress) {
  if (const ErrorCode error = state.isFirst ? decoder.readHeaders() : noError) return error;
  return drawLines(decoder, state.target, progress);
}

std::int32_t decodeBand(Codec& codec, BandDecodeRecord* band) {
  BandState& state = bandStateOf<BandState>(band);
  state.target.address = band->destinationAddress;
  state.target.rowBytes = band->rowBytes;
  Decoder& decoder = *codec.decoder;
  // Done before the headers are read, so that quantisers which the sample brings aren't wiped by
  // the reset.
  if (state.resetsQuantisers) decoder.useStandardQuantisers();
  // A first band starts a new source; later ones go on in the same source and only need the loader
  // of the present request.
  if (state.isFirst)
    decoder.beginSample(
        Source(band->dataPointer, state.bufferSize, loaderOf(&band->dataLoadingProc)));
  else
    decoder.source().continueWith(loaderOf(&band->dataLoadingProc));
  const ErrorCode error = codec.isMotion() ? drawFields(codec, state, band->progressProc)
                                           : drawImage(decoder, state, band->progressProc);
  band->dataPointer = decoder.source().address();
  // Done after a failed last band too, as the error is returned only afterwards.
  if (state.isLast) decoder.endImage();
  return error;
}

// ---- How long a frame is

ErrorCode measureMotionA(Decoder& decoder, std::uint64_t& size) {
  // Two fields at most. Each adds the bytes from its headers to where skipImage stops, and a
  // nextField of 0 marks the last.
  for (int field = 0; field < 2; ++field) {
    const std::uint64_t start = decoder.source().position();
    if (const ErrorCode error = readFieldHeaders(decoder)) return error;
    if (const ErrorCode error = decoder.skipImage()) return error;
    size += decoder.source().position() - start;
    if (decoder.fieldHeader()->nextField == 0) break;
    decoder.goToNextField();
  }
  return noError;
}

ErrorCode measureMotionB(Source& in, std::uint64_t& size) {
  // Only field headers are read here, no scan data. With two fields the size is the second's
  // offset plus its padded size, as 9000 + 8800 = 17800; with one it is the padded size alone.
  std::optional<FieldHeader> last = readFieldHeader(in);
  if (last && last->nextField != 0) {
    in.seek(size = last->nextField);
    last = readFieldHeader(in);
  }
  if (!last || in.error()) return badCodecDataError;
  size += last->paddedSize;
  return noError;
}

ErrorCode measureImage(Decoder& decoder, std::uint64_t& size) {
  if (const ErrorCode error = decoder.readHeaders()) return error;
  const ErrorCode error = decoder.skipImage();
  size = decoder.source().position();
  return error;
}

std::int32_t compressedSize(Codec& codec, ImageDescription** description, const std::uint8_t* data,
                            std::int32_t bufferSize, const DataLoadingProcRecord* loading,
                            std::int32_t* out) {
  const Wrapping wrapping = codec.subtype.wrapping;
  if (!out) return parameterError;
  // Kept: these leave the caller's size as it was.
  if (wrapping == Wrapping::avr || wrapping == Wrapping::openDml) return noError;
  if (codec.isMotion() && loaderOf(loading)) return parameterError;
  const std::unique_ptr<Decoder> decoder = newDecoder(codec, description);  // frames may be waiting
  decoder->beginSample(Source(data, std::max(bufferSize, 0), loaderOf(loading)));
  std::uint64_t size = 0;
  const ErrorCode error = wrapping == Wrapping::motionA   ? measureMotionA(*decoder, size)
                          : wrapping == Wrapping::motionB ? measureMotionB(decoder->source(), size)
                                                          : measureImage(*decoder, size);
  // *out is written only when the size is known and fits in 32 signed bits.
  if (error || size > INT32_MAX) return error ? error : badCodecDataError;
  *out = static_cast<std::int32_t>(size);
  return noError;
}

}  // namespace

// The preflight, startBand and decodeBand arrive as separate requests and build on each other in
// that order. Finishing a band needs no work here, as decodeBand ends the image itself.
extern "C" [[gnu::visibility("default")]] Word JPEG_DComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      Codec, componentVersion, KeepsBaseTarget, Accepts<UnregisterRequest>,
      Answers<CodecGetInfo, getInfo>, Answers<CodecGetCompressedImageSize, compressedSize>,
      Answers<CodecAcceptsDescription, acceptsDescription>,
      Answers<ExamineBandRequest, examineRequest>,
      Answers<ReportBandNeeds, needBandState<BandState>>, Answers<StartBand, startBand>,
      Answers<DecodeBand, decodeBand>, Accepts<FinishBand>, Accepts<BandQueueOpening>,
      Accepts<BandQueueClosing>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold::jpeg
