// Pictures and colours as atoms hold them.
#pragma once

#include <lumenfold/offscreen.h>

#include <memory>

#include "controller/atom_dialogs/parameters.h"
#include "drawing/pictures/picture_frame.h"
#include "imagecompression/owned.h"

namespace lumenfold {

inline constexpr std::size_t pictureHeaderSize = 10, storedColorSize = 6;
inline constexpr Rectangle wellBounds{0, 0, 45, 80};

/// What is missing reads as 0.
RGBTriple storedColor(std::span<const std::uint8_t> bytes);
AtomBytes bytesOfColor(const RGBTriple& color);

/// As large as it gets with its proportions, and centred. Empty when either is.
Rectangle fittedWithin(const Rectangle& area, const Rectangle& frame);

/// The bytes must not move meanwhile. A picture that is cut short leaves endOfFileError as the
/// drawing's result.
ErrorCode DrawPictureFromBytes(DrawingPort* port, std::span<const std::uint8_t> picture,
                               const Rectangle& destination);

/// One of a well's size, all in one colour.
ErrorCode recordPlainPicture(const RGBTriple& color, AtomBytes* out);

/// Of 32 bits, locked and white. It is the current port afterwards.
ErrorCode enterNewWorld(const Rectangle& bounds, OwnedWorld* out);

}  // namespace lumenfold
