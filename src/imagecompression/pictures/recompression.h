// A picture is played into a port that records a new one. recompression.cpp runs this walk,
// compressing_procedures.cpp has what the port does with pixels and images meanwhile.
#pragma once

#include "drawing/colors/brightness.h"
#include "frame/owned_handle.h"
#include "imagecompression/pictures/pictures.h"
#include "imagecompression/sequences/progress.h"

namespace lumenfold {

struct PictureCompressionState {
  std::int16_t depth;  // 0: each pixel map's own
  ColorLookupTable** colors;
  FourCharacterCode codecType;
  InstanceReference codec;
  std::uint32_t quality;
  ProgressProcRecord progress;

  CodecInfoRecord codecInfo{};
  ErrorCode error = noError;  // the first that a procedure has met
  bool dryRun = false, firstImage = true;
  std::int32_t imagesSeen = 0, height = 0;
  const PixelMap* source = nullptr;                        // what is being compressed
  RGBTriple foreground = blackRGB, background = whiteRGB;  // tint it
  OwnedBlock scratch;                                      // for data that finds no room as a whole
  OwnedHandle reserve;                                     // kept from the player, for the codec

  // Where the new picture goes
  FileReference file = 0;  // 0: into memory
  std::int32_t bytesWritten = 0;
  RecordedPicture** picture = nullptr;

  static constexpr FixedPoint almostDone = 0xE000;
  bool isTinted() const { return foreground != blackRGB || background != whiteRGB; }
  ErrorCode report(FixedPoint fraction) const {
    return progress.procedure ? progress.procedure(progressUpdate, fraction, progress.refcon)
                              : noError;
  }
  void takeReserve() {
    constexpr std::int32_t largest = 131072;
    if (file != 0) reserve = OwnedHandle(AllocateHandle(std::min(reclaimableBytes() / 4, largest)));
  }
};
inline PictureCompressionState* recompressing = nullptr;

/// Records compressed images as they are.
ImageProcSignature keepingImageProc;

}  // namespace lumenfold
