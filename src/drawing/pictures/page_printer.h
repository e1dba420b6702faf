// The printer as pages use it: a device context, a document in it, and ports stretched onto pages.
#pragma once

#include <lumenfold/platform/gdi_types.h>
#include <lumenfold/ports.h>

namespace lumenfold {

struct PrinterRecord {
  platform::HDC context;  // null until a print dialog has chosen the printer
};
void releasePrinter(PrinterRecord& printer);

/// The printable part of a page at 72 dots per inch.
inline constexpr Rectangle printerPageRect{0, 0, 720, 576};

// Without a context the first two do nothing.
void beginPrinterDocument(const PrinterRecord& printer);
void endPrinterDocument(const PrinterRecord& printer);
/// A page with the port's pixels, as large as its proportions allow.
ErrorCode printPort(const PrinterRecord& printer, DrawingPort* port);

// False when cancelled
bool runPrinterPageSetup();
bool choosePrinter(PrinterRecord& printer);

}  // namespace lumenfold
