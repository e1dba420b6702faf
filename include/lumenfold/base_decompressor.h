// For those who write a decompressor on top of the library's base decompressor. The base takes the
// manager's preflights and bands, keeps frames until their time, reaches the screen and reports
// completion. What is left to the format is to answer CodecGetInfo, ExamineBandRequest,
// ReportBandNeeds, StartBand and DecodeBand; the other requests below only bring news:
//
//   OpenFirstMatchingInstanceWithError(decompressorType, baseDecompressorSubtype, &base);
//   TargetRequest(base, self);   // and hand every request that isn't the format's own on to `base`
//
// Close the base first: it finishes the bands that still wait.
#pragma once

#include <lumenfold/image_codecs.h>

namespace lumenfold {

inline constexpr FourCharacterCode baseDecompressorSubtype = "base"_4cc;

struct BandCapabilityRecord {
  std::uint32_t recordSize;
  std::uint32_t bandStateSize;       // of each band's `bandStorage`
  std::uint8_t asynchronousAllowed;  // preset to 1; 0: no frame can be given a time
};

/// Whether a band may be dropped when it is late: never one that later frames build on. Any other
/// class than these stays, too, but the time that it takes tells how late the film is.
inline constexpr std::uint8_t neverDropBand = 0;
inline constexpr std::uint8_t dropBeforeWholeFrame = 1;  // when the next has this class too
inline constexpr std::uint8_t alwaysDropBand = 3;

/// The same record comes with every request about one band.
struct BandDecodeRecord {
  /// The base brings both up to date just before DecodeBand. The pixels are still those of the
  /// frame before when a delta frame comes.
  std::uint8_t* destinationAddress;
  std::int32_t rowBytes;
  const std::uint8_t* dataPointer;  // the format moves it past what it consumes
  ProgressProcRecord progressProc;
  DataLoadingProcRecord dataLoadingProc;
  /// The format's own, aligned for any number or pointer. Zero at first; later it holds what an
  /// earlier band has left there.
  void* bandStorage;
  std::uint8_t dropClass;  // the format may set it in StartBand
};

/// The last step of every preflight, and its answer. The capabilities are preset to one band for
/// the whole image.
inline constexpr ComponentRequest<512, std::int32_t(CodecDecompressParams*)> ExamineBandRequest;
/// Once, before the first ExamineBandRequest.
inline constexpr ComponentRequest<513, std::int32_t(BandCapabilityRecord*)> ReportBandNeeds;

/// On the caller's thread; the parameters last for this call only. An error refuses the band.
inline constexpr ComponentRequest<514, std::int32_t(CodecDecompressParams*, BandDecodeRecord*,
                                                    std::int32_t zero)>
    StartBand;
/// A band with a time is decoded on its clock's thread, without the library lock, and perhaps while
/// a later band starts. The answer is the band's result.
inline constexpr ComponentRequest<515, std::int32_t(BandDecodeRecord*)> DecodeBand;
/// Once for every StartBand, whatever has become of the band.
inline constexpr ComponentRequest<516, std::int32_t(BandDecodeRecord*, std::int32_t result,
                                                    std::int32_t zero)>
    FinishBand;

/// The first band begins to wait for its time; and, from the client's deferred tasks, the last has
/// gone.
inline constexpr ComponentRequest<517, std::int32_t()> BandQueueOpening;
inline constexpr ComponentRequest<518, std::int32_t()> BandQueueClosing;
/// Just before the FinishBand of a band that is dropped for being late.
inline constexpr ComponentRequest<519, std::int32_t(BandDecodeRecord*)> BandIsDropped;

}  // namespace lumenfold
