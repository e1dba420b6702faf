/*
 * Keeps a standard media handler behind the derived one and answers questions about the track's
 * edits, look-ahead and consumers. openDelegate must succeed before requests go to the delegate,
 * and takeSetUp supplies the track and the time scales that later answers rest on. Edits come out
 * of editNumbered with their values put in order, and TrackEdit then converts between movie and
 * media time.
 */
#include "handlers/playing_handler.h"

#include <lumenfold/movie_display.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/text_utilities.h>
#include <lumenfold/tracks.h>

#include "frame/math/rescaling.h"
#include "movie/editing/edit_lists.h"
#include "movie/editing/track_references.h"

namespace lumenfold {

TimeValue TrackEdit::mediaTimeAt(TimeValue movieTime) const {
  // A time outside the edit counts as its nearer end. std::clamp needs start <= end, which
  // editNumbered ensures.
  const TimeValue passed = std::clamp(movieTime, span.start, span.end) - span.start;
  return endOfSpan(mediaTime, TrackMovieToMediaDuration(track, passed, rate));
}

TimeValue TrackEdit::movieTimeAt(TimeValue time) const {
  return span.start + offsetOfMedia(**track, {span.end - span.start, mediaTime, rate}, time);
}

std::int32_t PlayingHandler::openDelegate(InstanceReference self) {
  self_ = self;
  delegate = OwnedInstance(OpenFirstMatchingInstance(mediaHandlerType, mediaHandlerType));
  // This handler is its own target until setTarget names another.
  return delegate ? setTarget(self) : noHandlerComponentError;
}

std::int32_t PlayingHandler::setTarget(InstanceReference target) {
  target_ = target;
  return TargetRequest(delegate, target);
}

void PlayingHandler::takeSetUp(const MediaHandlerSetupRecord& setup) {
  movie_ = setup.movie;
  track_ = setup.track;
  media_ = setup.media;
  timeBase_ = setup.timeBase;
  movieScale_ = setup.movieTimeScale;
  mediaScale_ = setup.mediaTimeScale;
  inputMap_ = setup.inputMap;
}

std::int32_t PlayingHandler::tellName(NameIndex index, CountedText name,
                                      std::int32_t* language) const {
  constexpr std::int16_t nameList = -19179, languageIndex = 1;
  // The string at languageIndex holds the language as decimal digits. Either output may be null
  // and is then skipped.
  if (CountedString digits; language) {
    if (const ErrorCode error = GetComponentIndexedString(self_, digits, nameList, languageIndex))
      return error;
    StringToNumber(digits, language);
  }
  return name ? GetComponentIndexedString(self_, name, nameList, index) : noError;
}

std::int32_t PlayingHandler::readInformationWith(AtomReaderCursor* cursor, Media media,
                                                 AtomParseEntry header) const {
  // The header is a by-value copy, so the caller's entry keeps its flags.
  header.flags = atomOnce | atomRequired;
  return MediaHandlerReadInformationWithEntries(delegate, cursor, media, 1, &header);
}

TimeSpan PlayingHandler::findPlayRange() const {
  TimeValue start = -1, duration = 0;
  if (track_) TrackGetPlayRange(track_, &start, &duration);
  return start < 0 || duration <= 0 ? TimeSpan{} : TimeSpan{start, endOfSpan(start, duration)};
}

std::optional<TrackEdit> PlayingHandler::editNumbered(std::int32_t index) const {
  TrackEdit edit = {.track = track_, .index = index};
  TimeValue duration = 0;
  // Numbers start at 1, so a lookup that gave 0 ends here without asking the track.
  if (index < 1 || TrackGetEditInfo(track_, index, &edit.span.start, &duration, &edit.mediaTime,
                                    nullptr, &edit.rate))
    return {};
  edit.span.end = endOfSpan(edit.span.start, std::max(duration, 0));
  // A rate of zero or less becomes 1.0, so the conversions get a positive one.
  if (edit.rate <= 0) edit.rate = fixedOne;
  return edit;
}

std::optional<TrackEdit> PlayingHandler::editAt(TimeValue movieTime) const {
  // In a track 600 units long, 600 is looked up as 599. An empty track keeps 0.
  if (movieTime > 0 && movieTime == TrackGetDuration(track_)) --movieTime;
  return editNumbered(TrackGetEditIndexAtTime(track_, movieTime));
}

std::int32_t PlayingHandler::tellLookAhead(std::int32_t least, std::int32_t* milliseconds) const {
  std::int32_t wanted = 0;
  const std::int32_t error = MediaHandlerGetLookAhead(delegate, &wanted);
  // Told even after an error: if the delegate left `wanted` at 0, the answer is `least`.
  tell(milliseconds, std::max(wanted, least));
  return error;
}

TimeValue PlayingHandler::findLookAheadUnit() const {
  std::int32_t milliseconds = 0;
  MediaHandlerGetLookAhead(target_, &milliseconds);
  // 500 ms at a scale of 600 gives 300 units. The product is taken in 64 bits, and fractions are
  // dropped.
  return clampedTo32Bits(std::int64_t{milliseconds} * movieScale_ / 1000);
}

std::vector<Consumer> PlayingHandler::findConsumers() const {
  std::vector<Consumer> consumers;
  if (!track_) return consumers;
  for (const TrackInput& each : inputsFrom(**track_))
    if (const InstanceReference handler = (*each.consumer)->handler())
      consumers.push_back({handler, each.input});
  // Inputs without a handler are already left out, so a track with only those is marked as using
  // no others.
  TrackSetUsesOtherTracks(track_, !consumers.empty());
  return consumers;
}

}  // namespace lumenfold
