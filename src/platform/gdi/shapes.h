// Shapes outlined with the selected pen and filled with the selected brush. They are not in gdi.h,
// because the drawing layer has records of the same names.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

/// Right and bottom lie outside; without a pen it is one pixel smaller still.
bool Rectangle(HDC context, std::int32_t left, std::int32_t top, std::int32_t right,
               std::int32_t bottom);
bool Polygon(HDC context, const POINT* corners, std::int32_t count);

}  // namespace lumenfold::platform
