// Text measured as it is drawn.
#pragma once

#include <lumenfold/platform/gdi_types.h>
#include <lumenfold/ports.h>

#include <string>

namespace lumenfold {

/// A context that has the port's font. Good until the next call.
platform::HDC measuringContext(const DrawingPort& port);
void closeMeasuringContext();

/// At the context's scale; 0 when it can't be measured.
int textWidth(platform::HDC context, const DrawingPort& port, const void* text, int byteCount);

/// 16-bit text from an address that may be odd.
std::u16string sixteenBitText(const void* text, int byteCount);

}  // namespace lumenfold
