// A track's list of edits. Between two operations it is normal: its durations add up to the
// track's, none is 0, no edit continues the one before, and the last is not empty. A stored list
// needn't be: there the last edit reaches as far as the track does, and no further.
#pragma once

#include <lumenfold/movie_editing.h>

#include <limits>

#include "movie/core/records.h"

namespace lumenfold {

inline constexpr std::int64_t longestTrack = std::numeric_limits<TimeValue>::max();

/// Of an edit that holds a picture. Its media stands; 0 counts as 1.0.
inline constexpr FixedPoint holdingRate = 1;

constexpr EditEntry emptyEdit(TimeValue duration) { return {duration, emptyEditTime, fixedOne}; }

/// An edit, and where it lies in its track.
struct PlacedEdit : EditEntry {
  std::size_t index;  // from 0
  TimeValue start;

  TimeValue end() const { return start + duration; }
};

/// The one that shows at a time within a track that has edits. Quick near the last one asked for.
PlacedEdit editAt(TrackRecord& track, TimeValue time);

/// Whether the track sounds. An edit that lasts longer than its media holds the last picture, but
/// no sound.
bool isHeard(const TrackRecord& track);
/// Where the media stands after so much of an edit; it may have passed its end.
TimeValue mediaTimeAfter(const TrackRecord& track, const EditEntry& edit, TimeValue offset);
/// How much of an edit comes before its media has got to a time; all of it when it never does.
TimeValue offsetOfMedia(const TrackRecord& track, const EditEntry& edit, TimeValue mediaTime);
/// What shows at a time; -1 for nothing.
TimeValue mediaTimeAt(TrackRecord& track, TimeValue time);

/// An edit cut to a span, and the end of the media that it shows.
struct EditPiece : EditEntry {
  TimeValue mediaEnd;
};
/// What lies between two times, cut to the track.
std::vector<EditPiece> piecesOf(TrackRecord& track, TimeValue start, TimeValue end);

/// A piece of pictures, ending with the one at a media time. Where it would go on behind that, the
/// picture is held in an edit of its own.
std::vector<EditPiece> endingWith(const TrackRecord& track, const EditPiece& piece,
                                  TimeValue mediaTime);
/// A piece that lasts longer than its media, so that what follows there later can't change it: the
/// held picture gets an edit of its own, which stands in the last sample, and the rest of a sound
/// is empty.
std::vector<EditPiece> settled(const TrackRecord& track, const EditPiece& piece);
/// The same for all edits, before their media grows.
void settleEdits(TrackRecord& track);

/// From the first to the last moment between two times at which the track shows something.
PlaySegment shownBetween(const TrackRecord& track, TimeValue start, TimeValue end);

/// Brings the durations into another scale, and answers their sum. Each edit ends where it did, so
/// that no rounding moves what follows.
TimeValue rescaleEdits(std::vector<EditEntry>& edits, TimeScale from, TimeScale to);

/// Makes the durations add up to the track's, without changing what it shows. Whoever changes the
/// list does this first.
void fitEditsToTrack(TrackRecord& track);
/// Cuts at both ends of a span, and answers its first edit and the one behind it. What follows
/// begins where the uncut edit had it at that time: it isn't rounded twice.
std::pair<std::size_t, std::size_t> cutOut(TrackRecord& track, TimeValue start, TimeValue end);

/// Pushes what follows back; behind the track's end, empty time fills the gap. Tells nobody.
ErrorCode insertEdits(TrackRecord& track, TimeValue time, const std::vector<EditEntry>& edits);
ErrorCode insertEdit(TrackRecord& track, TimeValue time, const EditEntry& edit);
void normalizeEdits(TrackRecord& track);
ErrorCode editsChanged(TrackRecord& track, TimeValue time, TimeValue duration);

/// While it lives the tracks' handlers hear of no change; at its end each hears of all at once.
class EditBatch {
 public:
  EditBatch() = default;
  ~EditBatch();
  EditBatch(const EditBatch&) = delete;

  /// The track must outlive the batch.
  void add(TrackRecord& track);
  void addAll(const MovieRecord& movie);

 private:
  std::vector<TrackRecord*> tracks_;
};

}  // namespace lumenfold
