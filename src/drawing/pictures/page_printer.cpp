/*
 * Prints a port's pixels as one page through the Windows printing functions, and runs the system's
 * dialogs for printer and page setup. The record's device context links the functions:
 * choosePrinter fills it in, the document calls and printPort use it, and releasePrinter deletes
 * it. Pages belong between beginPrinterDocument and endPrinterDocument.
 */
#include "drawing/pictures/page_printer.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <utility>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/native_bitmaps.h"
#include "platform/gdi/printer.h"

namespace lumenfold {

void releasePrinter(PrinterRecord& printer) {
  // The field is cleared as the context is deleted, so a second call does nothing.
  if (printer.context) platform::DeleteDC(std::exchange(printer.context, nullptr));
}

void beginPrinterDocument(const PrinterRecord& printer) {
  const platform::DOCINFOA document{.lpszDocName = "Lumenfold"};
  if (printer.context) platform::StartDocA(printer.context, &document);
}

void endPrinterDocument(const PrinterRecord& printer) {
  if (printer.context) platform::EndDoc(printer.context);
}

// ---- Pages -------------------------------------------------------------------------------------

namespace {

struct Placement {
  std::int32_t x, y, width, height;
};

/// Fills the page's width or height and lies in the middle of the other.
Placement fitOnPage(platform::HDC printer, int width, int height) {
  const std::int32_t pageWidth = platform::GetDeviceCaps(printer, platform::HORZRES);
  const std::int32_t pageHeight = platform::GetDeviceCaps(printer, platform::VERTRES);
  // Makes up for printers whose dots are not square. It is 1 when they are.
  const double aspect = double(platform::GetDeviceCaps(printer, platform::ASPECTX)) /
                        platform::GetDeviceCaps(printer, platform::ASPECTY);
  // Divides by both sizes, so neither may be 0. printPort sees to that.
  const double scaleH = double(pageWidth) / width, scaleV = double(pageHeight) / height;
  Placement place{0, 0, pageWidth, pageHeight};
  // The width is the tighter limit here. A 300 by 200 picture on a 600 by 800 page has scales of 2
  // and 4, so it becomes 600 by 400 and begins at y = 200.
  if (aspect * scaleV >= scaleH) {
    place.height = static_cast<std::int32_t>(height / aspect * scaleH);
  } else {
    place.width = static_cast<std::int32_t>(aspect * width * scaleV);
  }
  place.x = (pageWidth - place.width) / 2;
  place.y = (pageHeight - place.height) / 2;
  return place;
}

}  // namespace

ErrorCode printPort(const PrinterRecord& printer, DrawingPort* port) {
  if (!printer.context) return parameterError;
  const auto& page = static_cast<const PixelMap&>(*pixelsOf(*port));
  const int width = widthOf(page.bounds), height = heightOf(page.bounds);
  if (platform::StartPage(printer.context) <= 0) return inputOutputError;
  bool isDrawn = true;
  // An empty port still gives a page, which stays blank and counts as success.
  if (width > 0 && height > 0) {
    const Placement to = fitOnPage(printer.context, width, height);
    const platform::BITMAPINFO info = bitmapInfoFor(page.format, width, height, page.colorTable);
    isDrawn = platform::StretchDIBits(printer.context, to.x, to.y, to.width, to.height, 0, 0, width,
                                      height, page.base, &info, platform::DIB_RGB_COLORS,
                                      platform::SRCCOPY) != 0;
  }
  // The page is ended even when the drawing failed, since it has been started.
  const bool isWritten = platform::EndPage(printer.context) > 0;
  return isDrawn && isWritten ? noError : inputOutputError;
}

// ---- Dialogs -----------------------------------------------------------------------------------

static std::uintptr_t centreOnDesktop(platform::HWND dialog, std::uint32_t message, std::uintptr_t,
                                      std::intptr_t) {
  // 0 leaves all other messages to the dialog itself.
  if (message != platform::WM_INITDIALOG) return 0;
  platform::RECT screen{}, own{};
  platform::GetWindowRect(platform::GetDesktopWindow(), &screen);
  platform::GetWindowRect(dialog, &own);
  const std::int32_t width = own.right - own.left, height = own.bottom - own.top;
  // On a desktop 1920 wide, a dialog of 400 begins at 960 - 200 = 760.
  platform::SetWindowPos(dialog, nullptr, (screen.left + screen.right) / 2 - width / 2,
                         (screen.top + screen.bottom) / 2 - height / 2, width, height, 0);
  return 1;
}

bool runPrinterPageSetup() {
  platform::PAGESETUPDLGA dialog{.Flags = platform::PSD_ENABLEPAGESETUPHOOK,
                                 .lpfnPageSetupHook = centreOnDesktop};
  return platform::PageSetupDlgA(&dialog);
}

bool choosePrinter(PrinterRecord& printer) {
  // A new context is asked for only when the record has none, so an existing one is neither
  // replaced nor lost.
  platform::PRINTDLGA dialog{.Flags = printer.context ? 0 : platform::PD_RETURNDC,
                             .nFromPage = 1,
                             .nToPage = 1,
                             .nCopies = 1};
  if (!platform::PrintDlgA(&dialog)) return false;
  if (!printer.context) printer.context = dialog.hDC;
  return true;
}

}  // namespace lumenfold
