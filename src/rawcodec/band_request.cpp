/*
 * Draws one band of an image whose rows are stored as plain pixels. `run` measures what can be
 * read of the source, gets the palette, moves the data pointer to the band and chooses between a
 * pixel loop and TransferBits. Later steps rely on the row length and readable area found at the
 * start. A band is drawn whole, a loop then going through the codec's queue, or in chunks that
 * load data and report progress. Palette, index table and offset table stay in the codec between
 * bands and are replaced when they no longer fit.
 */
#include "rawcodec/band_request.h"

#include <lumenfold/image_descriptions.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"
#include "imagecompression/transfers/transfers.h"
#include "rawcodec/stored_image.h"

namespace lumenfold::raw {
namespace {

constexpr int patternModeBit = patternCopy;
// The size of a chunk when the data is in memory already; with a loading procedure the size of its
// buffer decides.
constexpr int rowsBetweenProgress = 8;

/// The port draws with the standard procedures meanwhile.
class StandardProceduresScope {
 public:
  // The destructor puts the procedures back whichever way `run` returns. A null port skips both
  // steps.
  explicit StandardProceduresScope(DrawingPort* port)
      : port_(port), procedures_(port ? std::exchange(port->procedures, nullptr) : nullptr) {}
  ~StandardProceduresScope() {
    if (port_) port_->procedures = procedures_;
  }
  StandardProceduresScope(const StandardProceduresScope&) = delete;

 private:
  DrawingPort* port_;
  const DrawingProcRecord* procedures_;
};

// 0 stands for no device or no colour table. `wish` compares the seed with that of the source's
// palette to see whether indices need translating.
std::uint32_t deviceSeed() {
  GraphicsDevice** device = currentDevice();
  ColorLookupTable** colors = device ? mapOf(device).colorTable : nullptr;
  return colors ? (*colors)->seed : 0;
}

// Transparent mode takes the background colour, other modes the operation colour of a colour port.
// Without a port or its extras it is black.
RGBTriple operationColor(const DrawingPort* port, int mode) {
  if (!port) return {};
  if (withoutDither(mode) == transparentMode) return port->backgroundColor;
  return port->isColor() && port->color.extras ? (*port->color.extras)->operationColor
                                               : RGBTriple{};
}

/// Indices beyond the table stay black.
void copyPalette(ColorLookupTable** table, std::span<std::uint32_t> palette) {
  const auto entries = table ? entriesOf(table) : std::span<ColorEntry>();
  for (std::size_t i = 0; i < std::min(entries.size(), palette.size()); ++i)
    palette[i] = packColor(entries[i].color, 32);
}

// Rows are narrowed to 16 bits, so callers must pass values that fit a Rectangle.
constexpr Rectangle withRows(const Rectangle& r, std::int64_t first, std::int64_t end) {
  return {static_cast<std::int16_t>(first), r.left, static_cast<std::int16_t>(end), r.right};
}

// 16.16 to the nearest whole number: 1.25 (81920) gives 1, 1.5 (98304) gives 2.
constexpr std::int64_t rounded(std::int64_t fixed) { return (fixed + fixedOne / 2) >> 16; }

}  // namespace

// The class must declare format_ before depth_, and matrix_ before geometry_, as members are
// initialised in the order of declaration. The depth follows from the stored format, not from the
// description's own depth field.
BandRequest::BandRequest(Decompressor& codec, CodecDecompressParams& request)
    : codec_(codec),
      request_(request),
      image_(**request.description),
      matrix_(request.matrix ? *request.matrix : identityMatrix),
      port_(request.port ? meantPort(request.port) : currentPort()),
      format_(storedFormat(codec.subtype, image_)),
      depth_(bitsPerPixel(format_)),
      geometry_(geometryOf(&matrix_, request.matrixClass)),
      mode_(static_cast<std::int16_t>(request.transferMode & ~patternModeBit)) {
  // Blending needs an alpha channel, which is there only at 32 bits; anything shallower is
  // dithered.
  if (isAlphaBlend(mode_) && depth_ < 32) mode_ = ditherCopy;
}

ErrorCode BandRequest::run() {
  if (const ErrorCode error = tellProgress(request_.progressProc, progressOpen)) return error;
  const StandardProceduresScope standardProcedures(port_);
  codec_.dataEnd_.note(request_);
  // An empty image, source or band is no error: there is just nothing to draw. This also keeps
  // describeSource from dividing by a height of 0.
  if (image_.width <= 0 || image_.height <= 0 || depth_ == 0 || isEmpty(request_.sourceRect) ||
      request_.stopLine <= request_.startLine || request_.startLine >= image_.height)
    return noError;
  if (const ErrorCode error = describeSource()) return error;
  if (const ErrorCode error = loadSourceColors()) return error;
  if (depth_ <= 8 && !codec_.sourceColors_) return noError;
  if (const ErrorCode error = skipToBand()) return error;

  // Has to come before the preparations: it may change mode_, and whether there is a loop decides
  // which of them runs.
  chooseLoop();
  if (const ErrorCode error = band_.loop ? prepareLoop() : prepareTransfer()) return error;
  // Declared out here so that the colours stay in force until the drawing below is over.
  std::optional<BlackOnWhiteScope> ownColors;
  if (!band_.loop && withoutDither(mode_) == sourceCopy && currentPort())
    ownColors.emplace(*currentPort());
  return isDrawnInChunks() ? drawInChunks() : drawWhole();
}

// To be asked after `run`, since countScreenAccess settles the flag during the drawing.
std::uint16_t BandRequest::completionFlags() const {
  return completionFlag::finished | (countedScreenAccess_ ? 0 : completionFlag::passedUp);
}

// ---- The source --------------------------------------------------------------------------------

ErrorCode BandRequest::describeSource() {
  if (request_.startLine < 0) return parameterError;
  // Rows may be longer than they need be: only the size of the whole says so.
  const auto statedRowBytes = static_cast<std::int16_t>(image_.dataSize / image_.height);
  // 6400 bytes for 100 rows state 64 a row, which wins over a computed 60. A stated size of 0
  // loses to the computed one.
  rowBytes_ = std::max<std::int32_t>(
      static_cast<std::int32_t>(storedRowBytes(image_.width, depth_)), statedRowBytes);

  const Rectangle& source = request_.sourceRect;
  const int lines = request_.stopLine - request_.startLine;
  int linesLeft = image_.height - request_.startLine;
  rows_ = heightOf(source);
  // A general matrix keeps the full height of the source in rows_ and limits just what is read;
  // otherwise rows_ itself shrinks to the band.
  if (geometry_ == Geometry::general) {
    linesLeft = std::min(linesLeft, lines);  // which show anywhere in the destination
  } else {
    rows_ = std::min(rows_, lines);
  }
  const Rectangle rest{0, 0, static_cast<std::int16_t>(linesLeft), image_.width};
  // In coordinates of the source rectangle. With 100 by 100 pixels and a source from row 20 to 60
  // and column 10 to 110, the image lies at rows -20 to 80 and columns -10 to 90, which leaves
  // rows 0 to 40 and columns 0 to 90.
  readable_ = seenFrom(source, rest) & Area{0, 0, rows_, widthOf(source)};
  // An empty intersection can have edges in the wrong order; zeros give it a height of 0.
  if (readable_.empty()) readable_ = {};

  // Rows are loaded whole, so the buffer must take at least one.
  if (request_.dataLoadingProc.procedure && request_.bufferSize < rowBytes_) return parameterError;
  if (readable_.empty()) return noError;
  // In the first band the data pointer still stands at the top of the image, so the rows above the
  // band count too. With 10 skipped, a source top of 20, a readable bottom of 40 and 64 bytes a
  // row, 70 * 64 = 4480 bytes are needed.
  const int skipped = hasFlag(codecCondition::firstBand) ? request_.startLine : 0;
  const std::int64_t needed = std::int64_t{skipped + source.top + readable_.bottom} * rowBytes_;
  if (!request_.data && !request_.dataLoadingProc.procedure) return parameterError;
  return codec_.dataEnd_.holds(request_.data, needed) ? noError : parameterError;
}

ErrorCode BandRequest::loadSourceColors() {
  ColorLookupTable**& colors = codec_.sourceColors_;
  // A table whose seed equals the image's depth is kept, unless the description brings a table of
  // its own.
  const bool isStandard = colors && image_.colorTableId != colorTableFollowsId &&
                          (*colors)->seed == static_cast<std::uint32_t>(image_.depth);
  if (depth_ <= 8 && isStandard) return noError;
  // The member is null before the new table is asked for, so a failure leaves no pointer to the
  // disposed one.
  if (colors) DisposeColorTable(std::exchange(colors, nullptr));
  if (depth_ > 8) return noError;
  if (const ErrorCode error = GetDescriptionColorTable(request_.description, &colors)) return error;
  // Without a table in the description, the one numbered after the format is taken.
  if (!colors) colors = GetColorTableResource(static_cast<std::int16_t>(format_));
  return noError;
}

// Loads a row at a time, so a buffer of one row is enough. A count of 0 or less does nothing,
// which drawInChunks uses when the source begins above the image.
ErrorCode BandRequest::skipRows(int count) {
  for (; count > 0; --count) {
    if (const ErrorCode error = loadData(request_.dataLoadingProc, request_.data, rowBytes_))
      return error;
    request_.data += rowBytes_;
  }
  return noError;
}

ErrorCode BandRequest::skipToBand() {
  // In later bands the pointer is at their first row already, where drawWhole left it.
  if (!hasFlag(codecCondition::firstBand) || request_.startLine == 0) return noError;
  if (const ErrorCode error = skipRows(request_.startLine)) return error;
  return tellProgress(request_.progressProc, progressUpdate,
                      divideFixed(request_.startLine, image_.height));
}

// ---- The way to draw ---------------------------------------------------------------------------

/// The drawing layer averages when it shrinks, and spreads the errors of its dither.
bool BandRequest::wantsFinerResult() const {
  // True leaves the drawing to TransferBits. It takes more than normal accuracy and either a
  // dither into 8 bits or less, or a destination smaller than the source in one direction: 100
  // columns into 50 count, 100 into 200 don't.
  if (request_.accuracy <= normalQuality || isAlphaBlend(mode_) || geometry_ == Geometry::general)
    return false;
  const Rectangle &from = request_.sourceRect, &to = request_.destinationRect;
  return (mode_ == ditherCopy && request_.destinationPixMap.pixelSize <= 8) ||
         widthOf(to) < widthOf(from) || heightOf(to) < heightOf(from);
}

TransferWish BandRequest::wish() const {
  const PixelMap& map = request_.destinationPixMap;
  // A 32-bit source over an 8-bit map asks for grey when the lower 16 bits of the device's seed
  // are the grey format.
  const bool intoGrey = static_cast<std::uint16_t>(deviceSeed()) == pixelFormat::grey8 &&
                        map.pixelSize == 8 && depth_ == 32;
  return {.source = depth_ <= 8 ? static_cast<FourCharacterCode>(depth_) : format_,
          .destination = intoGrey ? pixelFormat::grey8 : formatOf(map),
          .needsWindowSystem = needsWindowSystem(map),
          .mode = mode_,
          .geometry = geometry_,
          .translates = !codec_.sourceColors_ || (*codec_.sourceColors_)->seed != deviceSeed(),
          .masked = request_.maskBits != nullptr};
}

void BandRequest::chooseLoop() {
  if (!wantsFinerResult()) {
    // Must happen before `wish` reads the mode. A source of 8 bits goes into 8 or more as a plain
    // copy, but into 4 it keeps its dither.
    if (depth_ <= 8 && request_.destinationPixMap.pixelSize >= depth_ && mode_ == ditherCopy)
      mode_ = sourceCopy;
    band_.loop = SelectPixelTransferLoop(wish());
  }
  // A masked loop would begin each chunk at the mask's first row.
  if (band_.loop && ((band_.loop.masked && isDrawnInChunks()) || !findIndexTable()))
    band_.loop = {};
  // TransferBits makes no use of the table, so it isn't kept for it.
  if (!band_.loop) codec_.indexTable_.release();
}

bool BandRequest::findIndexTable() {
  HeldIndexTable& table = codec_.indexTable_;
  // The value of the lookup is also the number of entries it needs.
  const auto needed = static_cast<std::size_t>(band_.loop.conversion.lookup);
  if (needed == 0) {
    table.release();
    return true;
  }
  // The size tells the kind: for 256 needed entries, a table of 256 to 511 stays and one of 512 is
  // replaced.
  const bool isOfItsKind = table.size() >= needed && table.size() < 2 * needed;
  if (!isOfItsKind || hasFlag(codecCondition::newColors)) table.update(codec_.sourceColors_);
  band_.colorLookup = table.words();
  // False when the table couldn't be made; chooseLoop then drops the loop and TransferBits draws.
  return table.size() >= needed;
}

ErrorCode BandRequest::prepareLoop() {
  BlitParameterBlock& block = band_.block;
  block.srcRowBytes = rowBytes_;
  block.colors.opColor = operationColor(port_, mode_);
  // Blending into indexed pixels has to know the colours that are there, hence the destination's
  // palette.
  if (isAlphaBlend(mode_) && band_.loop.conversion.lookup == Lookup::inverse)
    copyPalette(request_.destinationPixMap.colorTable, band_.palette);
  if (const BitmapRecord* mask = request_.maskBits) {
    block.maskBaseAddr = mask->base;
    block.maskRowBytes = mask->bytesPerRow();
    block.maskArea = seenFrom(mask->bounds, mask->bounds);
  }
  if (geometry_ != Geometry::oneToOne)
    block.stepRecord = stepRecordOf(matrix_, request_.sourceRect);
  if (geometry_ != Geometry::general) return noError;
  // Steps would repeat a band's outermost lines over the place of the others.
  const bool isPart = readable_.height() < heightOf(request_.sourceRect);
  if (request_.matrixClass >= linearKind || isPart) return findOffsetTable();
  band_.loop.masked = request_.maskBits != nullptr;  // there is no table to hold it
  return noError;
}

ErrorCode BandRequest::findOffsetTable() {
  using namespace codecCondition;
  const Rectangle& to = request_.destinationRect;
  // The visible part is counted from the destination's corner, and the last value is the bytes of
  // a pixel: 3 for 24 bits, 4 for 32.
  const OffsetPlan plan{
      request_.sourceRect, to,
      readable_,           seenFrom(to, to) & seenFrom(to, request_.destinationPixMap.bounds),
      rowBytes_,           depth_ / 8};
  auto& table = codec_.offsets_;
  // The plan holds neither the matrix nor the mask's bits, so changes of those are known by the
  // flags alone. A new clip matters just to a table with a mask in it.
  const bool isCurrent = table && table->plan == plan &&
                         !hasFlag(firstFrame | newFormat | newMatrix | newDestination) &&
                         table->hasMask == (request_.maskBits != nullptr) &&
                         !(table->hasMask && hasFlag(newClip));
  if (!isCurrent) {
    table.reset();
    table = makeOffsetTable(plan, matrix_, request_.matrixClass, request_.maskBits);
  }
  band_.offsets = table;
  return table ? noError : memoryFullError;
}

ErrorCode BandRequest::prepareTransfer() {
  // TransferBits draws at once and can't wait for a frame's time.
  if (request_.frameTime && !isDrawnInChunks()) return cannotScheduleError;
  // transfer puts pixelMapFlag into the same 16-bit field, so the row length must stay below its
  // limit.
  if (rowBytes_ >= rowBytesEnd) return parameterError;
  if (!request_.maskBits) return noError;
  // The client's own region comes first. Otherwise one is made from the mask and moved to the
  // destination's corner; regionOfMask_ keeps it until the drawing is done.
  maskRegion_ = request_.clipRegion;
  if (maskRegion_) return noError;
  maskRegion_ = regionOfMask_.emplace();
  if (!maskRegion_) return memoryFullError;
  if (const ErrorCode error = BitmapToRegion(maskRegion_, request_.maskBits)) return error;
  OffsetRegion(maskRegion_, request_.destinationRect.left, request_.destinationRect.top);
  return noError;
}

// ---- Drawing -----------------------------------------------------------------------------------

void BandRequest::countScreenAccess() {
  // Called where the drawing happens at once; a band for the queue doesn't come through here.
  countedScreenAccess_ = hasFlag(codecCondition::codecAccessesScreen);
  if (countedScreenAccess_) CodecScreenBitsService(request_.sequence);
}

void BandRequest::aimLoopAt(const Piece& piece) {
  BlitParameterBlock& block = band_.block;
  block.readable = piece.readable;
  if (!piece.readable.empty()) {
    // firstRow is the first readable row at the image's left edge, but the loop counts from the
    // corner of the source rectangle. With left 10, 32 bits, a readable top of 2 and 400 bytes a
    // row that is 40 - 800 = -760 bytes. The address may lie before the data, so only the readable
    // area may be read.
    block.srcBaseAddr = piece.firstRow + (request_.sourceRect.left * (depth_ / 8) -
                                          piece.readable.top * block.srcRowBytes);
  }
  block.width = widthOf(piece.destination);
  block.height = heightOf(piece.destination);
  band_.dstRect = piece.destination;
  band_.place(request_.destinationPixMap);
}

void BandRequest::transfer(const Piece& piece, const BitmapRecord* destination) {
  if (piece.readable.empty()) return;
  PixelMap source{};
  source.base = const_cast<std::uint8_t*>(piece.firstRow);
  source.rowBytes = static_cast<std::uint16_t>(rowBytes_ | pixelMapFlag);
  // The map covers just the rows that are there, at the image's full width.
  source.bounds = {0, 0, static_cast<std::int16_t>(piece.readable.height()), image_.width};
  source.storage = reachableStorage;
  source.horizontalResolution = source.verticalResolution = screenResolution;
  setPixelLayout(source, format_, depth_);
  if (depth_ == 32) source.componentCount = 4;
  source.colorTable = codec_.sourceColors_;
  // Keeps the scale when rows are missing: of 8 rows with 2 to 8 readable, the map has rows 0 to 6
  // and the source runs from -2 to 6.
  const Rectangle from =
      withRows(request_.sourceRect, -piece.readable.top, piece.sourceRows - piece.readable.top);
  TransferBits(&source, destination, &from, &piece.destination, mode_, maskRegion_);
}

// A copy, so the request's own map stays without the flag. The caller must keep it alive while it
// draws.
PixelMap BandRequest::flaggedDestination() const {
  PixelMap map = request_.destinationPixMap;
  map.rowBytes |= pixelMapFlag;
  return map;
}

ErrorCode BandRequest::drawWhole() {
  const Rectangle &from = request_.sourceRect, &to = request_.destinationRect;
  // The band's share of the destination: 50 of 200 source rows into 100 give 25.
  const std::int64_t height =
      rounded(std::int64_t{divideFixed(rows_, heightOf(from))} * heightOf(to));
  const std::ptrdiff_t rowsAbove = readable_.empty() ? 0 : from.top + readable_.top;
  const Piece piece{rows_, readable_, request_.data + rowsAbove * rowBytes_,
                    withRows(to, to.top, to.top + height)};
  ErrorCode error = noError;
  if (band_.loop) {
    aimLoopAt(piece);
    error = handToQueue();
  } else {
    countScreenAccess();
    const PixelMap map = flaggedDestination();
    transfer(piece, request_.port && port_ ? &port_->bitmap : &map);
  }
  // Moves on by the lines of the band, not by those drawn, and stops at the image's end. The next
  // band counts on this, even after an error here.
  const int passed = std::min<int>(request_.stopLine, image_.height) - request_.startLine;
  if (request_.data) request_.data += std::ptrdiff_t{passed} * rowBytes_;
  return error;
}

ErrorCode BandRequest::handToQueue() {
  handedToQueue_ = true;
  const std::optional slot = codec_.queue_.reserve(request_.frameTime);
  if (!slot) return frameQueueError;
  // The slot gets its own copy before the submit, so that the queued drawing doesn't depend on
  // this request's band_.
  codec_.bands_[*slot] = band_;
  return codec_.queue_.submit(*slot, request_, request_.frameTime);
}

ErrorCode BandRequest::drawInChunks() {
  const bool loads = request_.dataLoadingProc.procedure != nullptr;
  // A buffer of 4096 bytes with 100 a row holds 40 rows, which makes chunks of 39.
  const int rowsInLoad = loads ? request_.bufferSize / rowBytes_ : rows_;
  int chunk = loads ? rowsInLoad - 1 : rowsBetweenProgress;
  if (chunk < 1) return codecError;
  // A general matrix gets all rows in one chunk; drawChunk gathers them if they need several
  // loads.
  if (geometry_ == Geometry::general) chunk = rows_;
  countScreenAccess();
  if (readable_.empty()) return noError;

  const Rectangle &from = request_.sourceRect, &to = request_.destinationRect;
  if (const ErrorCode error = skipRows(from.top)) return error;
  std::int64_t reached = 0;  // destination rows, 16.16
  for (int done = 0; done < rows_;) {
    const int count = std::min(chunk, rows_ - done);
    // Both edges are rounded from the running total, so a chunk begins where the last one ended.
    // 24 rows into 10 in chunks of 8 advance by 3.33 and end at 3, 7 and 10.
    const std::int64_t first = rounded(reached);
    reached +=
        (std::int64_t{count} * heightOf(to) * fixedOne + heightOf(from) / 2) / heightOf(from);
    const std::int64_t end = std::min<std::int64_t>(rounded(reached), heightOf(to));
    // Counted from the chunk's first row: with 90 readable rows, the chunk at 88 has 2 left.
    const Area readable{std::max(readable_.top - done, 0), readable_.left,
                        std::min(readable_.bottom - done, count), readable_.right};
    const Piece piece{count, readable, nullptr, withRows(to, to.top + first, to.top + end)};
    if (const ErrorCode error = drawChunk(piece, rowsInLoad)) return error;
    if (const ErrorCode error =
            tellProgress(request_.progressProc, progressUpdate, divideFixed(done, rows_)))
      return error;
    done += count;
  }
  return noError;
}

/// A chunk that takes more than one load is gathered first.
ErrorCode BandRequest::drawChunk(Piece piece, int rowsInLoad) {
  const int rows = piece.readable.height();
  std::vector<std::uint8_t> gathered;
  for (int done = 0; done < rows; done += rowsInLoad) {
    const std::int64_t size = std::int64_t{std::min(rowsInLoad, rows - done)} * rowBytes_;
    if (const ErrorCode error =
            loadData(request_.dataLoadingProc, request_.data, static_cast<std::int32_t>(size)))
      return error;
    piece.firstRow = request_.data;
    request_.data += size;
    // One load is drawn straight from where it lies. Several are copied, since the next may
    // overwrite the buffer.
    if (rows <= rowsInLoad) break;
    gathered.insert(gathered.end(), piece.firstRow, request_.data);
    // Set anew after each insert, which may have moved the vector's memory.
    piece.firstRow = gathered.data();
  }
  // A chunk can round to no destination rows. Its data has been loaded all the same, so the next
  // chunk finds the pointer in place.
  if (isEmpty(piece.destination)) return noError;
  if (band_.loop) {
    aimLoopAt(piece);
    // Draws at once, past the queue, because the next chunk may reuse the buffer.
    band_.draw();
  } else {
    const PixelMap map = flaggedDestination();
    transfer(piece, &map);
  }
  return noError;
}

}  // namespace lumenfold::raw
