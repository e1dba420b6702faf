// What the work on whole pictures shares. It is all done alike: a picture is played into a port
// whose procedures are replaced. These have no refcon, so each file has one pointer to the state of
// its operation, under the library lock; operations may nest.
#pragma once

#include <lumenfold/picture_internals.h>

#include <array>
#include <span>

#include "drawing/ports/ports.h"
#include "imagecompression/manager.h"
#include "imagecompression/stills/stills.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {

using ImageProc = ImageProcSignature*;

/// The size word and the frame.
inline constexpr std::int32_t pictureStartSize = 10;
using PictureStart = std::array<std::uint8_t, pictureStartSize>;
PictureStart pictureStartOf(std::uint16_t size, const Rectangle& frame);

struct PictureLayout {
  Rectangle frame;
  PictureHeaderParams header;  // the frame at 72 dots per inch, unless the picture says otherwise
};
/// Of the picture, or else of the file.
ErrorCode readPictureLayout(RecordedPicture** picture, FileReference file, PictureLayout& out);

/// The mode of a copy or an image under alwaysDither or neverDither.
constexpr std::int16_t ditheredAs(int dither, std::int16_t mode) {
  if (!isCopyMode(mode & ~normalAccuracyMode)) return mode;
  if (dither & alwaysDither) return static_cast<std::int16_t>(mode | ditherCopy);
  return dither & neverDither ? static_cast<std::int16_t>(mode & ~ditherCopy) : mode;
}

inline ImageProc imageProcOf(const DrawingPort& port) {
  const auto* own =
      port.isColor() ? static_cast<const ColorDrawingProcRecord*>(port.procedures) : nullptr;
  return own && own->compressedImage ? own->compressedImage : ImageProc{CallImageDrawingProc};
}

/// While it lives, the port draws through `own`, which begins as a copy of what it had.
class ReplacedProcedures {
 public:
  explicit ReplacedProcedures(DrawingPort& port) : port_(port), before_(port) {
    GetDefaultColorDrawingProcs(&own);
    if (port.procedures && port.isColor()) {
      own = *static_cast<const ColorDrawingProcRecord*>(port.procedures);
    } else if (port.procedures) {
      static_cast<DrawingProcRecord&>(own) = *port.procedures;
    }
    port.procedures = &own;
  }
  ~ReplacedProcedures() { port_.procedures = before_.procedures; }
  ReplacedProcedures(const ReplacedProcedures&) = delete;

  template <auto Slot>
  auto replaced() const {
    return procedureOf<Slot>(before_);
  }
  ImageProc replacedImageProc() const { return imageProcOf(before_); }

  ColorDrawingProcRecord own;

 private:
  DrawingPort& port_;
  const DrawingPort before_;
};

/// The manager's abort flag is clear at its beginning and its end.
struct AbortScope {
  AbortScope() { imageManager.aborting = false; }
  ~AbortScope() { imageManager.aborting = false; }
  AbortScope(const AbortScope&) = delete;
};

/// Erased and current; null with the error.
OwnedWorld enterScratchWorld(std::int16_t depth, const Rectangle& bounds, ColorLookupTable** colors,
                             ErrorCode& error);

}  // namespace lumenfold
