// Pages: each is recorded as a picture, then drawn into a world that goes to the printer.

#include <lumenfold/memory.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/pages.h>
#include <lumenfold/shapes.h>

#include <utility>

#include "drawing/geometry/rectangles.h"
#include "drawing/pictures/page_printer.h"
#include "drawing/pictures/picture_frame.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"

namespace lumenfold {

// Filled by prepareDialog and read back by runPageDialog, which goes by the kind to decide which
// dialog to show.
struct PageDialogArea {
  PageRecord** record;
  enum Kind : std::uint8_t { print, pageSetup } kind;
};

namespace {

// One error for all page calls. Most calls overwrite it, often with noError, so a caller has to
// read it straight after the call that interests it.
ErrorCode lastError = noError;
PrinterRecord printer{};
bool isOpen = false;  // between OpenPageLayer and ClosePageLayer
PageDialogArea dialogArea{};

void openPageLayer() {
  isOpen = true;
  lastError = noError;
}

void closePageLayer() {
  releasePrinter(printer);
  isOpen = false;
  lastError = noError;
}

ErrorCode getPageError() { return lastError; }
void setPageError(ErrorCode error) { lastError = error; }

// ---- Records -----------------------------------------------------------------------------------

constexpr std::uint16_t recordMarker = 0xA900, recordVersion = 1;

// Clears every word, while validatePageRecord clears just the first two.
void clearDialogWords(PageRecord& record) {
  for (std::uint16_t& word : record.dialogWords) word = 0;
}

// Overwrites the whole record, so nothing that the caller had set survives. Lengths go from dots
// to units by multiplying first: 720 * 120 / 72 is 1200 and 576 * 120 / 72 is 960, whereas 120 /
// 72 on its own would be cut to 1.
void setPageRecordDefaults(PageRecord** handle) {
  constexpr std::uint16_t dotsPerInch = 72, unitsPerInch = 120;
  constexpr Rectangle page = printerPageRect;
  const PageRecord::Paper paper{0, dotsPerInch, dotsPerInch, page};
  **handle = {.version = recordVersion,
              .paper = paper,
              .paperRect = page,
              .marker = recordMarker,
              .pageHeight = heightOf(page) * unitsPerInch / dotsPerInch,
              .pageWidth = widthOf(page) * unitsPerInch / dotsPerInch,
              .paperCopy = paper,
              .firstPage = 1,
              .lastPage = 9999,
              .copies = 1,
              .moreFlags = {0, 1}};
  lastError = noError;
}

// True means that the record was unusable and now holds the defaults. Only the high byte of the
// marker counts, so 0xA912 passes as well as 0xA900, but the version has to match exactly.
bool validatePageRecord(PageRecord** record) {
  const bool isValid =
      ((*record)->marker & 0xFF00) == recordMarker && (*record)->version == recordVersion;
  if (!isValid) setPageRecordDefaults(record);
  (*record)->dialogWords[0] = (*record)->dialogWords[1] = 0;
  lastError = noError;
  return !isValid;
}

// The first record isn't read. The result tells whether the destination had to be reset to the
// defaults.
bool mergePageRecord(PageRecord**, PageRecord** destination) {
  return validatePageRecord(destination);
}

// ---- Dialogs -----------------------------------------------------------------------------------

PageDialogArea* prepareDialog(PageRecord** record, PageDialogArea::Kind kind) {
  // There is a single area, so the pointer returned for an earlier dialog shows the new record and
  // kind from here on.
  dialogArea = {record, kind};
  clearDialogWords(**record);
  lastError = noError;
  return &dialogArea;
}

PageDialogArea* preparePageSetupDialog(PageRecord** record) {
  return prepareDialog(record, PageDialogArea::pageSetup);
}

PageDialogArea* preparePrintDialog(PageRecord** record) {
  // Has to come before the dialog words are cleared, since it may replace the record. Page setup
  // takes its record as it is.
  validatePageRecord(record);
  return prepareDialog(record, PageDialogArea::print);
}

// The caller's function picks the dialog by what it leaves in dialogArea; its return value isn't
// looked at. It has to call one of the two prepare functions, or the kind of the previous dialog
// is used again.
bool runPageDialog(PageRecord** record, PagePreparation prepare) {
  prepare(record);
  if (dialogArea.kind == PageDialogArea::pageSetup) return runPrinterPageSetup();
  // With the layer closed no printer is chosen, because closePageLayer is where the chosen one is
  // released.
  return isOpen && choosePrinter(printer);
}

bool runPageSetupDialog(PageRecord** record) {
  return runPageDialog(record, preparePageSetupDialog);
}
bool runPrintDialog(PageRecord** record) { return runPageDialog(record, preparePrintDialog); }

// ---- Documents and pages -----------------------------------------------------------------------

PagePort* openPageDocument(PageRecord** record, Word, Word) {
  // The document begins before anything is allocated, so the failure path below has to end it
  // again.
  beginPrinterDocument(printer);
  // Cleared memory makes page->picture null, which openPage takes to mean that no page is open.
  auto* page = static_cast<PagePort*>(AllocateClearedPointer(sizeof(PagePort)));
  lastError = GetMemoryErrorWord();
  if (page) {
    InitializeColorDrawingPort(&page->port);
    lastError = drawingError();
  }
  // Catches both a failed allocation and a port that couldn't be set up; in the first case there
  // is no block to dispose of.
  if (lastError != noError) {
    if (page) DisposePointerBlock(page);
    endPrinterDocument(printer);
    return nullptr;
  }
  SetCurrentPort(&page->port);
  // The handle is kept, not the record's contents. The caller has to keep it valid while pages are
  // opened and closed, since both read the page rectangle through it.
  page->record = record;
  return page;
}

// Accepts null, as openPageDocument returns on failure. It ends with noError, so errors of the
// pages have to be read before this call.
void closePageDocument(PagePort* page) {
  endPrinterDocument(printer);
  if (page) {
    ReleaseColorDrawingPort(&page->port);
    DisposePicture(page->picture);  // of a page that was never closed
    DisposePointerBlock(page);
  }
  lastError = noError;
}

void openPage(PagePort* page, const Rectangle* given) {
  DrawingPort& port = page->port;
  SetCurrentPort(&port);
  if (page->picture) return;  // the open page goes on
  // Written into the record itself, so the rectangle also holds for later pages that are opened
  // without one.
  if (given) (*page->record)->paper.pageRect = *given;
  // The page is placed relative to the port's present origin. With the port at left 10, top 20 and
  // a page at left 5, top 5, the result starts at left 15, top 25; closePage subtracts the 5 and 5
  // again. The record's rectangle must therefore not change while the page is open.
  const Rectangle rect =
      offset((*page->record)->paper.pageRect, port.portRect.left, port.portRect.top);
  SetRegionToRect(port.clipRegion, &rect);
  SetRegionToRect(port.visibleRegion, &rect);
  port.portRect = rect;
  PixelMap& map = **port.color.map;  // only the picture is drawn into
  map.bounds = {};
  map.base = nullptr;
  page->picture = BeginPictureRecording(&rect);
  lastError = drawingError();
}

/// The picture in a world of its size, which is the caller's; null with the group's error.
DrawingPort* renderPage(RecordedPicture** picture) {
  const Rectangle frame = storedPictureFrame(bytesOf(asHandle(picture)));
  DrawingPort* world = nullptr;
  // Asks for purgeable pixels first and for ordinary ones if that fails. The error of the second
  // attempt is the one reported.
  for (const std::uint32_t flags : {worldPixelsPurgeable, std::uint32_t{0}}) {
    lastError = NewOffscreenWorld(&world, pixelFormat::bgra, &frame, nullptr, nullptr, flags);
    if (lastError == noError) break;
  }
  if (lastError != noError) return nullptr;
  // Not unlocked here, because printPort still needs the pixels after this function has returned.
  LockOffscreenPixels(GetOffscreenPixelMap(world));
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(world, nullptr);
  // A picture need not cover its whole frame, so the background is laid down first.
  EraseRectangle(&frame);
  // Source and destination are the same rectangle, so nothing is scaled.
  PlayPictureInRect(picture, &frame);
  // A playing error doesn't discard the world: closePage prints what was drawn and still reports
  // this error.
  lastError = drawingError();
  return world;
}

void closePage(PagePort* page) {
  // Without an open page nothing happens, and lastError stays as it was.
  if (!page->picture) return;
  DrawingPort& port = page->port;
  SetCurrentPort(&port);
  EndPictureRecording();
  // The next page moves the port by its rectangle again.
  const Rectangle& pageRect = (*page->record)->paper.pageRect;
  port.portRect = offset(port.portRect, -pageRect.left, -pageRect.top);
  // The field is emptied before the picture is disposed of, so that closePageDocument doesn't
  // dispose of it again and the next openPage starts a new one.
  RecordedPicture** const picture = std::exchange(page->picture, nullptr);
  DrawingPort* const world = renderPage(picture);
  DisposePicture(picture);
  // renderPage has already left its error in lastError.
  if (!world) return;
  const ErrorCode printed = printPort(printer, world);
  // An error from playing the picture came first and is kept over one from printing.
  if (lastError == noError) lastError = printed;
  DisposeOffscreenWorld(world);
  SetCurrentPort(&port);
}

// ---- Questions ---------------------------------------------------------------------------------

void pageGeneral(PageRequest* request) {
  constexpr std::uint16_t unknownRequest = 2, discreteRange = 1;
  request->result = 0;
  if (request->operation == pageResolutions) {
    // One discrete resolution, the same 72 dots per inch that the default record is given.
    request->resolutions = {
        .rangeKind = discreteRange, .count = 1, .horizontal = 72, .vertical = 72};
  } else if (request->operation == pageOrientation) {
    request->orientation.isTurned = 0;
  } else {
    // An unknown request is answered in the request itself; lastError still becomes noError.
    request->result = unknownRequest;
  }
  lastError = noError;
}

void nothing() {}

// Makes a separate function for each constant, so that operations with a fixed answer can be
// listed in the table like the others.
template <std::int32_t value>
std::int32_t answer() {
  return value;
}

constexpr Implementation operations[] = {
    implements<OpenPageLayer, openPageLayer>(),
    implements<ClosePageLayer, closePageLayer>(),
    implements<GetPageError, getPageError>(),
    implements<SetPageError, setPageError>(),
    implements<SetPageRecordDefaults, setPageRecordDefaults>(),
    implements<ValidatePageRecord, validatePageRecord>(),
    implements<MergePageRecord, mergePageRecord>(),
    implements<PreparePageSetupDialog, preparePageSetupDialog>(),
    implements<PreparePrintDialog, preparePrintDialog>(),
    implements<RunPageDialog, runPageDialog>(),
    implements<RunPageSetupDialog, runPageSetupDialog>(),
    implements<RunPrintDialog, runPrintDialog>(),
    implements<OpenPageDocument, openPageDocument>(),
    implements<ClosePageDocument, closePageDocument>(),
    implements<OpenPage, openPage>(),
    implements<ClosePage, closePage>(),
    implements<PageGeneral, pageGeneral>(),
    implements<PageNoOp1, nothing>(),
    implements<PageNoOp2, nothing>(),
    implements<PageNoOp17, nothing>(),
    implements<PageNoOp21, nothing>(),
    implements<PageNoOp22, nothing>(),
    implements<PageNoOp23, nothing>(),
    implements<PageReturnsZero, answer<0>>(),
    implements<PageReturnsMinusOne, answer<-1>>(),
    implements<PageReturnsMinusThree, answer<-3>>(),
};
const OperationList pageOperations{operations};

}  // namespace
}  // namespace lumenfold
