// How a change of a movie reaches its media handlers.
#pragma once

#include <lumenfold/media_handlers.h>

#include "components/answers.h"
#include "movie/core/records.h"
#include "movie/core/steps.h"

namespace lumenfold {

/// News that a handler may do without: no handler, or one that doesn't know the request, is no
/// error.
template <int Selector, typename... Parameters>
ErrorCode tellHandler(InstanceReference handler,
                      const ComponentRequest<Selector, std::int32_t(Parameters...)>& request,
                      std::type_identity_t<Parameters>... arguments) {
  const std::int32_t answer = handler ? request(handler, arguments...) : noError;
  return answer == badSelectorResult ? noError : errorOf(answer);
}

/// Visits every track, also after an error, and answers the first error. A visit may add tracks and
/// take some out.
template <typename Visit>
ErrorCode forEachTrack(MovieRecord& movie, Visit visit) {
  ErrorCode first = noError;
  const std::vector<Track> tracks = movie.tracks;
  for (std::size_t i = 0; i < tracks.size(); ++i) {
    const bool inPlace = i < movie.tracks.size() && movie.tracks[i] == tracks[i];
    if (!inPlace && !std::ranges::count(movie.tracks, tracks[i])) continue;
    if constexpr (std::is_void_v<decltype(visit(**tracks[i]))>)
      visit(**tracks[i]);
    else
      keepFirst(first, visit(**tracks[i]));
  }
  return first;
}

template <typename Request, typename... Arguments>
ErrorCode tellEnabledTracks(MovieRecord& movie, const Request& request, Arguments... arguments) {
  return forEachTrack(movie, [&](TrackRecord& track) {
    return track.enabled() ? tellHandler(track.handler(), request, arguments...) : noError;
  });
}

/// The handler then asks what plays of its track. For all changes of that which aren't edits.
inline void tellPlayRange(const TrackRecord& track) {
  const PlaySegment range = playRangeOf(movieOf(track));
  tellHandler(track.handler(), MediaHandlerSetPlayRange, range.start, range.end);
}

/// The track may have been out of the picture: what it drew last is gone.
inline void tellUsage(const TrackRecord& track) {
  tellPlayRange(track);
  tellHandler(track.handler(), MediaHandlerInvalidate, nullptr);
}

}  // namespace lumenfold
