/*
 * Keeps a graphic importer's data source, geometry and drawing settings, and draws the image from
 * them. Calls that another component may answer in its own way go to target, which is this
 * instance until setTarget names another. A data reference comes first, since reading needs the
 * handler that it opens. For a draw, the description is fetched once and cached, the image's place
 * in the data is asked for, and a window over that data is filled through readImage, while port,
 * mode, matrix and clip come from the stored settings.
 */
#include "codecs/importers/graphic_importer.h"

#include <lumenfold/component_tables.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/still_images.h>

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {

std::int32_t GraphicImporter::open(InstanceReference self) {
  target = self;
  if (const ErrorCode error = RegisterMovieClient()) return error;
  // Noted only after success, so that the destructor takes back no registration that was never
  // made.
  isMovieClient = true;
  GetCurrentPortAndDevice(&port, &device);
  return noError;
}

GraphicImporter::~GraphicImporter() {
  // The data handler closes while the client registration still stands; left to its own
  // destructor, it would go only after this body.
  dataHandler = {};
  if (isMovieClient) UnregisterMovieClient();
}

// Asks the target once for each data source; setDataReference drops the cached answer.
std::int32_t GraphicImporter::describe() {
  if (description) return noError;
  ImageDescription** answer = nullptr;
  const std::int32_t error = GraphicImporterGetImageDescription(target, &answer);
  // Taken into ownership before the checks, so that an answer that comes with an error, or is
  // malformed, is still released.
  OwnedRecord<ImageDescription> owned(answer);
  if (error != noError) return error;
  if (!isImageDescription(answer)) return parameterError;
  description = std::move(owned);
  return noError;
}

std::int32_t GraphicImporter::startWindow() {
  if (const std::int32_t error = describe()) return error;
  if (const std::int32_t error =
          GraphicImporterGetDataOffsetAndSize(target, &imageOffset, &imageSize))
    return error;
  // emplace gets its new block before it destroys the old window, so without this line both blocks
  // would be held at once.
  window.reset();
  window.emplace(newBlock(DataWindow::usualSize), DataWindow::usualSize, imageSize,
                 [this](std::int64_t offset, std::int32_t& count, void* to) {
                   return readImage(offset, count, to);
                 });
  return window->start();
}

// Works on a copy, so the cached description stays as the target gave it. imageSize means
// something only after startWindow; a null result means that memory ran out.
OwnedRecord<ImageDescription> GraphicImporter::sizedDescription() const {
  auto copy = copyOfRecord(description.get());
  if (copy) (*copy)->dataSize = static_cast<std::int32_t>(imageSize);
  return copy;
}

/// A read that meets the end doesn't say where: shorter ones find it.
ErrorCode GraphicImporter::readImage(std::int64_t offset, std::int32_t& count, void* to) const {
  std::int32_t held = 0;
  const auto readMore = [&](std::int32_t size) {
    const auto error = static_cast<ErrorCode>(GraphicImporterReadData(
        target, static_cast<std::uint8_t*>(to) + held,
        static_cast<std::uint32_t>(imageOffset + offset + held), static_cast<std::uint32_t>(size)));
    if (error == noError) held += size;
    return error;
  };
  const ErrorCode error = readMore(count);
  if (error != endOfFileError) return error;
  // Each size that can be read is added to held, and one that meets the end is passed over. With 5
  // bytes left of 8 wanted, and sizes coming down to 4, 2 and 1, held goes to 4, stays there, and
  // ends at 5. The full count has already failed, so no sum may reach it again.
  for (std::int32_t size = DataWindow::usualSize; size > 0; size /= 2)
    if (held + size < count) readMore(size);
  count = held;
  return noError;
}

namespace {

using Importer = GraphicImporter;

template <typename Value>
void storeIfAsked(Value* place, const Value& value) {
  if (place) *place = value;
}

template <typename Value>
std::int32_t answerIn(Value* place, const Value& value) {
  storeIfAsked(place, value);
  return place ? noError : parameterError;
}

std::int32_t setTarget(Importer& self, InstanceReference target) {
  self.target = target;
  return noError;
}

// ---- The data ----------------------------------------------------------------------------------

std::int32_t setDataReference(Importer& self, Handle reference, FourCharacterCode type) {
  if (!reference || type == 0) return parameterError;
  // A bad argument leaves the old source in place, but from here on it is gone, even if a later
  // step fails. The limits open up to the whole data again, so setDataLimits has to follow this
  // call, not precede it.
  self.description.reset();
  self.dataHandler = {};
  self.reference = OwnedHandle(newHandleCopy(reference));
  self.referenceType = type;
  self.dataOffset = 0;
  self.dataLimit = Importer::noLimit;
  if (!self.reference) return memoryFullError;
  const ComponentReference handler =
      FindDataHandlerForReference(self.reference, type, dataHandlerCanRead);
  if (handler == 0) return noComponentError;
  if (!(self.dataHandler = OwnedInstance(OpenComponentInstance(handler))))
    return noHandlerComponentError;
  if (const std::int32_t error = DataHandlerSetDataRef(self.dataHandler, self.reference))
    return error;
  return DataHandlerOpenForRead(self.dataHandler);
}

std::int32_t getDataReference(Importer& self, Handle* reference, FourCharacterCode* type) {
  if (!reference && !type) return parameterError;
  storeIfAsked(type, self.referenceType);
  if (!reference) return noError;
  *reference = self.reference ? newHandleCopy(self.reference) : nullptr;
  // A null answer is an error only when there was a reference to copy. The caller owns the copy.
  return self.reference && !*reference ? memoryFullError : noError;
}

std::int32_t referenceOfType(Importer& self, FourCharacterCode wanted, OwnedHandle& out) {
  FourCharacterCode type = 0;
  // out owns the reference even when its type is then refused, so it is released either way.
  if (const std::int32_t error = GraphicImporterGetDataReference(self.target, out.place(), &type))
    return error;
  return type == wanted ? noError : parameterError;
}

std::int32_t setDataFile(Importer& self, const FileSpec* file) {
  if (!file) return parameterError;
  OwnedHandle locator;
  if (const ErrorCode error = NewFileLocatorFromSpec(file, locator.place())) return error;
  return GraphicImporterSetDataReference(self.target, locator, fileReferenceType);
}

std::int32_t getDataFile(Importer& self, FileSpec* out) {
  if (!out) return parameterError;
  OwnedHandle locator;
  if (const std::int32_t error = referenceOfType(self, fileReferenceType, locator)) return error;
  std::uint8_t changed = 0;
  return ResolveFileLocator(nullptr, locator, out, &changed);
}

std::int32_t setDataHandle(Importer& self, Handle data) {
  if (!data) return parameterError;
  OwnedHandle reference;
  // The reference holds the handle's own value and not the data, so the data must stay alive as
  // long as the importer reads it.
  if (const ErrorCode error = NewHandleFromBytes(&data, reference.place(), sizeof data))
    return error;
  return GraphicImporterSetDataReference(self.target, reference, handleReferenceType);
}

std::int32_t getDataHandle(Importer& self, Handle* out) {
  if (!out) return parameterError;
  OwnedHandle reference;
  if (const std::int32_t error = referenceOfType(self, handleReferenceType, reference))
    return error;
  // setDataReference accepts a reference of any length under this type, so a short one is refused
  // before the copy.
  if (bytesOf(reference).size() < sizeof *out) return parameterError;
  std::memcpy(out, *reference, sizeof *out);
  return noError;
}

// limit is a position counted from the start of the source, as offset is, and not a length.
std::int32_t setDataLimits(Importer& self, std::uint32_t offset, std::uint32_t limit) {
  self.dataOffset = offset;
  self.dataLimit = limit;
  return noError;
}

std::int32_t getDataLimits(Importer& self, std::uint32_t* offset, std::uint32_t* limit) {
  storeIfAsked(offset, self.dataOffset);
  storeIfAsked(limit, self.dataLimit);
  return noError;
}

std::int32_t getDataOffsetAndSize(Importer& self, std::uint32_t* offset, std::uint32_t* size) {
  if ((!offset && !size) || !self.dataHandler) return parameterError;
  // The whole source counts as the image here: it begins at 0 and is as long as the file. A null
  // size spares the handler the question.
  storeIfAsked(offset, 0u);
  std::int32_t length = 0;
  const std::int32_t error = size ? DataHandlerGetFileSize(self.dataHandler, &length) : noError;
  storeIfAsked(size, static_cast<std::uint32_t>(length));
  return error;
}

std::int32_t readData(Importer& self, void* to, std::uint32_t offset, std::uint32_t count) {
  if (!to || count == 0) return parameterError;
  if (!self.dataHandler) return noHandlerComponentError;
  // 64 bits keep the sum of two 32-bit offsets from wrapping, and the cap at INT32_MAX below keeps
  // the position within the signed value that the handler is given.
  const std::int64_t position = std::int64_t{offset} + self.dataOffset;
  const std::int64_t held =
      std::min<std::int64_t>(count, std::min<std::int64_t>(self.dataLimit, INT32_MAX) - position);
  if (held < 1) return endOfFileError;
  const std::int32_t error =
      DataHandlerScheduleRead(self.dataHandler, to, static_cast<std::int32_t>(position),
                              static_cast<std::int32_t>(held), 0, nullptr, nullptr);
  // A read cut short by the limit delivers its bytes but still reports the end. With data offset
  // 100 and limit 500, 100 bytes from 350 begin at position 450, so 50 are read. readImage depends
  // on this answer to start its search for the end.
  return error == noError && held < count ? endOfFileError : error;
}

// ---- Geometry ----------------------------------------------------------------------------------

std::int32_t getNaturalBounds(Importer& self, Rectangle* out) {
  if (!out) return parameterError;
  if (const std::int32_t error = self.describe()) return error;
  return answerIn(out, imageRectOf(self.description.get()));
}

std::int32_t getSourceRect(Importer& self, Rectangle* out) {
  return self.sourceRect ? answerIn(out, *self.sourceRect)
                         : GraphicImporterGetNaturalBounds(self.target, out);
}

std::int32_t setSourceRect(Importer& self, const Rectangle* rect) {
  self.sourceRect = rect ? std::optional(*rect) : std::nullopt;
  return noError;
}

std::int32_t setMatrix(Importer& self, const TransformMatrix* matrix) {
  self.matrix = matrix ? *matrix : identityMatrix;
  return noError;
}

std::int32_t getMatrix(Importer& self, TransformMatrix* out) { return answerIn(out, self.matrix); }

std::int32_t setBoundsRect(Importer& self, const Rectangle* bounds) {
  if (!bounds) return parameterError;
  Rectangle natural;
  if (const std::int32_t error = GraphicImporterGetNaturalBounds(self.target, &natural))
    return error;
  TransformMatrix matrix = identityMatrix;
  // The new matrix replaces the earlier one and doesn't add to it: natural bounds of 100 x 50 and
  // wanted bounds of 200 x 100 give a scale of 2, whatever was set before.
  SetMatrixRectToRect(&matrix, &natural, bounds);
  return GraphicImporterSetMatrix(self.target, &matrix);
}

std::int32_t getBoundsRect(Importer& self, Rectangle* out) {
  if (const std::int32_t error = GraphicImporterGetNaturalBounds(self.target, out)) return error;
  MapShortRect(&self.matrix, out, nullptr);
  return noError;
}

std::int32_t setClip(Importer& self, ScanRegion** clip) {
  // The caller keeps its own region, as this is a copy. Null removes the clip, and a failed copy
  // leaves none either.
  self.clip = clip ? copyOfRecord(clip) : nullptr;
  return clip && !self.clip ? memoryFullError : noError;
}

std::int32_t getClip(Importer& self, ScanRegion*** out) {
  if (!out) return parameterError;
  *out = self.clip ? copyOfRecord(self.clip.get()).release() : nullptr;
  return self.clip && !*out ? memoryFullError : noError;
}

// ---- Drawing -----------------------------------------------------------------------------------

std::int32_t setGraphicsWorld(Importer& self, DrawingPort* port, GraphicsDevice** device) {
  self.port = port;
  self.device = device;
  // Without a port, the current port and device are both taken, and the device argument is
  // dropped.
  if (!port) GetCurrentPortAndDevice(&self.port, &self.device);
  return noError;
}

std::int32_t getGraphicsWorld(Importer& self, DrawingPort** port, GraphicsDevice*** device) {
  storeIfAsked(port, self.port);
  storeIfAsked(device, self.device);
  return noError;
}

std::int32_t setGraphicsMode(Importer& self, std::int32_t mode, const RGBTriple* color) {
  self.mode = mode;
  if (color) self.operationColor = *color;
  return noError;
}

std::int32_t getGraphicsMode(Importer& self, std::int32_t* mode, RGBTriple* color) {
  storeIfAsked(mode, self.mode);
  storeIfAsked(color, self.operationColor);
  return mode || color ? noError : parameterError;
}

std::int32_t setQuality(Importer& self, std::uint32_t quality) {
  self.quality = quality;
  return noError;
}

std::int32_t getQuality(Importer& self, std::uint32_t* out) { return answerIn(out, self.quality); }

/// As a still image, which an open picture or page records, and which keeps to the port's clip.
std::int32_t draw(Importer& self) {
  // Each draw starts a fresh window at the image's first byte, and asks again for the image's
  // place and size.
  if (const std::int32_t error = self.startWindow()) return error;
  const auto description = self.sizedDescription();
  if (!description) return memoryFullError;
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(self.port, self.device);
  const DrawingPort* const port = currentPort();
  if (!port) return parameterError;
  std::optional<ModeColorScope> color;
  // The optional keeps the mode and colour in force until the draw is over, and leaves a port
  // without colour alone.
  if (port->isColor()) color.emplace(self.mode, self.operationColor);
  const Rectangle source = self.sourceRect.value_or(imageRectOf(description.get()));
  const DataLoadingProcRecord loading = self.window->loadingProc();
  // The destination map is that of the current device, so it is read only after the port and
  // device have been set.
  return DrawImageWithMatrixAndMatte(
      self.window->begin(), description.get(), (*currentDevice())->map, &source, &self.matrix,
      static_cast<std::int16_t>(self.mode), self.clip.get(), nullptr, nullptr, self.quality,
      CodecChoiceAny, self.window->size(), &loading, nullptr);
}

}  // namespace

// Pairs each selector with the function that answers it. The TargetRequest entry is what lets
// another component take over the calls that go through self.target.
Word ImportGraphicComponentDispatch(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      GraphicImporter, 0x00010001, Answers<TargetRequest, setTarget>,
      Answers<GraphicImporterSetDataReference, setDataReference>,
      Answers<GraphicImporterGetDataReference, getDataReference>,
      Answers<GraphicImporterSetDataFile, setDataFile>,
      Answers<GraphicImporterGetDataFile, getDataFile>,
      Answers<GraphicImporterSetDataHandle, setDataHandle>,
      Answers<GraphicImporterGetDataHandle, getDataHandle>,
      Answers<GraphicImporterSetDataLimits, setDataLimits>,
      Answers<GraphicImporterGetDataLimits, getDataLimits>,
      Answers<GraphicImporterGetDataOffsetAndSize, getDataOffsetAndSize>,
      Answers<GraphicImporterReadData, readData>,
      Answers<GraphicImporterGetNaturalBounds, getNaturalBounds>,
      Answers<GraphicImporterSetSourceRect, setSourceRect>,
      Answers<GraphicImporterGetSourceRect, getSourceRect>,
      Answers<GraphicImporterSetMatrix, setMatrix>, Answers<GraphicImporterGetMatrix, getMatrix>,
      Answers<GraphicImporterSetBoundsRect, setBoundsRect>,
      Answers<GraphicImporterGetBoundsRect, getBoundsRect>,
      Answers<GraphicImporterSetClip, setClip>, Answers<GraphicImporterGetClip, getClip>,
      Answers<GraphicImporterSetGraphicsWorld, setGraphicsWorld>,
      Answers<GraphicImporterGetGraphicsWorld, getGraphicsWorld>,
      Answers<GraphicImporterSetGraphicsMode, setGraphicsMode>,
      Answers<GraphicImporterGetGraphicsMode, getGraphicsMode>,
      Answers<GraphicImporterSetQuality, setQuality>,
      Answers<GraphicImporterGetQuality, getQuality>, Answers<GraphicImporterDraw, draw>,
      Answers<GraphicImporterSaveAsPicture, saveAsPicture>,
      Answers<GraphicImporterSaveAsImageFile, saveAsImageFile>,
      Answers<GraphicImporterGetAsPicture, getAsPicture>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
