// Media data that comes in slowly: a data handler that tells how much is there, and a track of it.
#pragma once

#include "support/stand_ins.h"
#include "support/test_movies.h"

namespace lumenfold {

/// Registered for a scope, which its tracks must not outlive.
class ArrivingData {
 public:
  static constexpr FourCharacterCode type = "slow"_4cc;
  static constexpr std::int32_t bytesPerSecond = 100;
  static inline std::int32_t arrived, total;  // bytes

  explicit ArrivingData(int seconds) { arrived = 0, total = seconds * bytesPerSecond; }

  /// One sample a second; the track shows them from one of them on.
  Track addTrack(Movie movie, int firstShown = 0) const {
    const Track track = MovieNewTrack(movie, 0, 0, 0);
    const Media media = TrackNewMedia(track, genericMediaType, 1, reference, type);
    const TestHandle description(bytesOfValue(SampleDescription{sizeof(SampleDescription)}));
    for (std::int32_t offset = 0; offset < total; offset += bytesPerSecond)
      mustWork(
          MediaAddSampleReference(media, offset, bytesPerSecond, 1, description, 1, 0, nullptr));
    mustWork(TrackInsertMedia(track, 0, firstShown, total / bytesPerSecond - firstShown, fixedOne));
    return track;
  }

  const TestHandle reference{"far"};

 private:
  struct Handler {
    std::int32_t abilities(Handle, std::uint32_t* out) { return *out = dataHandlerCanRead, 0; }
    std::int32_t compare(Handle, std::uint8_t* equal) { return *equal = true, 0; }
    std::int32_t size(std::int32_t* out) { return *out = total, 0; }
    std::int32_t available(std::int32_t* out) { return *out = arrived, 0; }
  };
  const StandIn<Handler, Answers<DataHandlerCanUseDataRef, &Handler::abilities>,
                Answers<DataHandlerCompareDataRef, &Handler::compare>,
                Answers<DataHandlerGetFileSize, &Handler::size>,
                Answers<DataHandlerGetAvailableSize, &Handler::available>,
                Accepts<DataHandlerSetDataRef>>
      handler_{dataHandlerType, type};
};

}  // namespace lumenfold
