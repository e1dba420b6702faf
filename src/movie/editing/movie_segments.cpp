#include "movie/editing/movie_segments.h"

#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <map>
#include <set>

#include "frame/owned_handle.h"
#include "movie/core/record_operations.h"
#include "movie/editing/edit_lists.h"
#include "movie/editing/like_tracks.h"
#include "movie/editing/progress.h"
#include "movie/editing/segments.h"
#include "movie/editing/track_references.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/playback/alternates.h"
#include "storage/contained_atoms.h"

namespace lumenfold {
namespace {

using Tracks = std::vector<TrackRecord*>;
/// For a track of the source, the one of the destination that takes its part.
using Partners = std::map<const TrackRecord*, TrackRecord*>;

template <typename Change>
ErrorCode changeTracks(const MovieRecord& movie, Change change) {
  for (std::size_t index = movie.tracks.size(); index-- > 0;)
    if (const ErrorCode error = change(**movie.tracks[index])) return error;
  return noError;
}

/// The source's lists, with the ids of the partners; 0 where a target has none.
ReferenceLists translatedReferences(const TrackRecord& source, const Partners& partners) {
  ReferenceLists lists = referencesOf(source);
  for (ReferenceList& list : lists) {
    for (std::uint32_t& id : list.ids) {
      const auto partner = partners.find(referredTrack(movieOf(source), id));
      id = partner == partners.end() ? 0 : partner->second->header.id;
    }
  }
  return lists;
}

// ---- What tracks give each other ---------------------------------------------------------------

/// What a media's input map says of the place of a reference; 0 when it says nothing.
AtomReference inputAt(const MediaRecord& media, std::int32_t place) {
  return media.inputMap ? childAtom(media.inputMap, rootAtom, inputAtomType, place) : 0;
}

auto meaningOf(const TrackInput& input) {
  const MediaRecord& media = **(*input.consumer)->media;
  const AtomReference atom = inputAt(media, input.input);
  const auto number = [&](FourCharacterCode type) {
    return storedNumberOfAtom(media.inputMap, atom ? childAtom(media.inputMap, atom, type) : 0);
  };
  return std::pair(number(inputTypeAtomType), number("dtst"_4cc));
}

/// Adds a reference with what the source's map says of it, behind all that the media's own map
/// names.
ErrorCode addInput(std::vector<std::uint32_t>& ids, std::uint32_t id, const MediaRecord& media,
                   const MediaRecord& source, std::int32_t place) {
  do ids.push_back(0);
  while (inputAt(media, static_cast<std::int32_t>(ids.size())));
  ids.back() = id;
  const AtomReference input = inputAt(source, place);
  if (!input) return noError;
  const auto added = static_cast<AtomId>(ids.size());
  AtomContainer map = nullptr;
  AtomReference copy = 0;
  ErrorCode error = MediaGetInputMap(media.self, &map);
  if (!error) error = AtomInsertChild(map, rootAtom, inputAtomType, added, 0, 0, nullptr, &copy);
  if (!error) error = AtomReplaceContents(map, copy, source.inputMap, input);
  if (!error) error = MediaSetInputMap(media.self, map);
  if (map) AtomContainerDispose(map);
  return error;
}

// ---- Which track goes where --------------------------------------------------------------------

/// Finds partners among the tracks that the destination has. Tracks that belong together, as
/// alternates or by references, find partners together or not at all.
class Pairing {
 public:
  Pairing(const MovieRecord& source, const MovieRecord& destination)
      : source_(source), destination_(destination) {
    const auto groups = groupsOf(destination);
    for (const auto& group : groupsOf(source)) pairGroup(group.second, groups);
    for (const Track track : source.tracks)
      if (isSingle(**track) && (*track)->references) pairWithTargets(**track);
    pairTheRest();
  }

  Partners partners;
  /// Partners whose references stand for their sources' already.
  std::set<const TrackRecord*> linked;

 private:
  static std::map<std::int16_t, Tracks> groupsOf(const MovieRecord& movie) {
    std::map<std::int16_t, Tracks> groups;
    for (const Track track : movie.tracks)
      if ((*track)->header.alternateGroup > 0)
        groups[(*track)->header.alternateGroup].push_back(*track);
    return groups;
  }

  bool isSingle(const TrackRecord& track) const {
    return track.header.alternateGroup <= 0 && !partners.contains(&track);
  }

  /// Also true for two that are a pair already.
  bool join(const TrackRecord& source, TrackRecord& candidate) {
    if (const auto known = partners.find(&source); known != partners.end())
      return known->second == &candidate;
    if (taken_.contains(&candidate) || !TrackCanShareSegments(source.self, candidate.self) ||
        !feedAlike(source, candidate))
      return false;
    partners[&source] = &candidate;
    taken_.insert(&candidate);
    joined_.push_back(&source);
    return true;
  }

  /// What a track gives to others must mean the same to their partners, and reach nobody else.
  bool feedAlike(const TrackRecord& source, const TrackRecord& candidate) const {
    return std::ranges::equal(inputsFrom(source), inputsFrom(candidate),
                              [&](const TrackInput& a, const TrackInput& b) {
                                const auto known = partners.find(*a.consumer);
                                return known != partners.end() && known->second == *b.consumer &&
                                       meaningOf(a) == meaningOf(b);
                              });
  }

  void separateAllSince(std::size_t count) {
    for (; joined_.size() > count; joined_.pop_back()) {
      const auto pair = partners.find(joined_.back());
      taken_.erase(pair->second);
      partners.erase(pair);
    }
  }

  /// Keeps no pair of an attempt that fails.
  template <typename Attempt>
  bool joinTogether(Attempt attempt) {
    const std::size_t before = joined_.size();
    const bool succeeded = attempt();
    if (!succeeded) separateAllSince(before);
    return succeeded;
  }

  void pairGroup(const Tracks& members, const std::map<std::int16_t, Tracks>& groups) {
    for (const auto& group : groups) {
      const Tracks& candidates = group.second;
      const auto findsOne = [&](const TrackRecord* member) {
        return std::ranges::any_of(candidates,
                                   [&](TrackRecord* each) { return join(*member, *each); });
      };
      if (candidates.size() == members.size() &&
          joinTogether([&] { return std::ranges::all_of(members, findsOne); }))
        return;
    }
  }

  bool joinTargets(const TrackRecord& source, const TrackRecord& candidate) {
    ReferenceLists theirs = referencesOf(candidate);
    for (const ReferenceList& list : referencesOf(source)) {
      const std::vector<std::uint32_t>& ids = idsOfType(theirs, list.type);
      if (ids.size() != list.ids.size()) return false;
      for (std::size_t i = 0; i < ids.size(); ++i) {
        const TrackRecord* from = referredTrack(source_, list.ids[i]);
        TrackRecord* to = referredTrack(destination_, ids[i]);
        if (from && to ? !join(*from, *to) : from || to) return false;
      }
    }
    return true;
  }

  void pairWithTargets(const TrackRecord& track) {
    for (const Track candidate : destination_.tracks) {
      if (!(*candidate)->references || !joinTogether([&] {
            return join(track, **candidate) && joinTargets(track, **candidate);
          }))
        continue;
      linked.insert(*candidate);
      return;
    }
  }

  bool joinLast(const TrackRecord& track) {
    return std::any_of(destination_.tracks.rbegin(), destination_.tracks.rend(),
                       [&](Track candidate) { return join(track, **candidate); });
  }

  /// Finds partners for what feeds a track among what feeds its partner, in the same order: of two
  /// inputs of a kind the last counts. So behind one that has to be added, all are.
  void pairFeeders(const TrackRecord& track, const TrackRecord& partner) {
    ReferenceLists lists = referencesOf(track), theirs = referencesOf(partner);
    std::span candidates(idsOfType(theirs, inputSourceReferenceType));
    for (const std::uint32_t id : idsOfType(lists, inputSourceReferenceType)) {
      const TrackRecord* const feeder = referredTrack(source_, id);
      for (bool joined = !feeder; !joined; candidates = candidates.subspan(1)) {
        if (candidates.empty()) return;
        TrackRecord* const to = referredTrack(destination_, candidates.front());
        joined = to && join(*feeder, *to);
      }
    }
  }

  /// The first tracks get the last partners that fit, but in their order: two tracks that are alike
  /// must not change places when they are cut and pasted.
  void pairTheRest() {
    const std::size_t before = joined_.size();
    Tracks served;
    for (const Track track : source_.tracks)
      if (isSingle(**track) && inputsFrom(**track).empty() && joinLast(**track))
        served.push_back(*track);
    separateAllSince(before);
    for (; !served.empty(); served.pop_back()) joinLast(*served.back());
    for (const Track track : source_.tracks)
      if (const auto pair = partners.find(*track); pair != partners.end())
        pairFeeders(*pair->first, *pair->second);
  }

  const MovieRecord &source_, &destination_;
  std::set<const TrackRecord*> taken_;      // the partners
  std::vector<const TrackRecord*> joined_;  // those that have one, in the order of their joining
};

/// Looks where an edit of either begins.
bool showTogether(TrackRecord& one, TrackRecord& other, TimeValue start, std::int64_t end) {
  if (one.edits.empty() || other.edits.empty()) return false;
  end = std::min<std::int64_t>({end, one.header.duration, other.header.duration});
  for (; start < end; start = std::min(editAt(one, start).end(), editAt(other, start).end()))
    if (mediaTimeAt(one, start) >= 0 && mediaTimeAt(other, start) >= 0) return true;
  return false;
}

// ---- Inserting from another movie --------------------------------------------------------------

class Insertion {
 public:
  Insertion(MovieRecord& source, MovieRecord& destination, bool keepIdentity)
      : source_(source),
        destination_(destination),
        keepIdentity_(keepIdentity),
        pairing_(source, destination) {
    batch_.addAll(destination);
  }

  ErrorCode run(TimeValue time, TimeValue duration, TimeValue destinationTime) {
    if (isNewerVersion(source_, destination_) || anyPartnerReadsOlderFile())
      return changedMeanwhileError;
    const std::vector<Track> before = destination_.tracks;
    takeLanguage();
    for (const Track track : source_.tracks) {
      if (!pairing_.partners.contains(*track))
        if (const ErrorCode error = makePartner(**track)) return error;
      if (const ErrorCode error =
              copySegment(**track, *pairing_.partners[*track], time, duration, destinationTime))
        return error;
    }
    putNewPicturesBehind(time, std::int64_t{time} + duration);
    for (const Track track : source_.tracks)
      if (const ErrorCode error = carryReferences(**track)) return error;
    if (keepIdentity_) {
      destination_.header.nextTrackId = source_.header.nextTrackId;
    } else if (destination_.choosesAlternates && destination_.language != source_.language) {
      // In the new groups only: in the others the client may have switched by hand.
      for (const auto& group : newGroups_) selectAlternateIn(destination_, group.second);
    }
    return keepInStep(before, destinationTime,
                      MovieConvertDuration(source_.self, destination_.self, duration));
  }

 private:
  /// Refused only by the sample copier, an insertion would leave pictures without their sound.
  bool anyPartnerReadsOlderFile() const {
    const auto reads = [&](const auto& pair) {
      return readsOlderFile(pair.second->handler(), source_);
    };
    return std::ranges::any_of(pairing_.partners, reads) &&
           holdsSamplesOf(source_, source_.defaultDataReference, source_.defaultDataReferenceType);
  }

  /// A film whose language nobody has set goes on in that of its first scene. A title without any
  /// alternates often comes before.
  void takeLanguage() {
    const bool isUndecided =
        destination_.tracks.empty() ||
        (destination_.alternateGroupCount == 0 && source_.alternateGroupCount > 0);
    if (destination_.languageIsSet || !isUndecided) return;
    destination_.language = source_.language;
    destination_.languageIsSet = keepIdentity_ && source_.languageIsSet;
  }

  ErrorCode makePartner(const TrackRecord& track) {
    TrackRecord* made = nullptr;
    if (const ErrorCode error = newTrackLike(track, destination_, nullptr, 0, &made)) return error;
    batch_.add(*made);
    made_.insert(made);
    pairing_.partners[&track] = made;
    made->header.layer = track.header.layer;
    if (keepIdentity_) {
      takeIdentity(track, *made);
      made->storedEnabled = false;  // so it goes back into a track that is off for want of a file
    }
    if (track.header.alternateGroup > 0) {
      std::int16_t& group = newGroups_[track.header.alternateGroup];
      if (group == 0) group = MovieGetFreeAlternateGroup(destination_.self);
      made->header.alternateGroup = group;
      MovieCountAlternateGroups(destination_.self);
    }
    MovieRebuildTrackList(destination_.self);
    return noError;
  }

  /// In one layer, later tracks lie in front. So a new one goes behind the partners of all that lie
  /// over it in the source.
  void putNewPicturesBehind(TimeValue start, std::int64_t end) {
    std::vector<Track>& tracks = destination_.tracks;
    const auto& sources = source_.tracks;
    for (auto track = sources.rbegin(); track != sources.rend(); ++track) {
      TrackRecord& partner = *pairing_.partners[**track];
      if (partner.header.width == 0 || !made_.contains(&partner)) continue;  // sound, or an old one
      const auto now = std::ranges::find(tracks, partner.self);
      auto place = now;
      for (auto front = sources.rbegin(); front != track; ++front) {
        const TrackRecord& other = *pairing_.partners[**front];
        if (other.header.width != 0 && other.header.layer == partner.header.layer &&
            showTogether(***track, ***front, start, end))
          place = std::min(place, std::ranges::find(tracks, other.self));
      }
      if (place == now) continue;
      std::rotate(place, now, now + 1);
      MovieRebuildTrackList(destination_.self);
    }
  }

  /// A new track gets the lists as they are, since input maps count their places; an old one gets
  /// what it lacks.
  ErrorCode carryReferences(const TrackRecord& track) {
    TrackRecord& partner = *pairing_.partners[&track];
    if (!track.references || pairing_.linked.contains(&partner)) return noError;
    const ReferenceLists wanted = translatedReferences(track, pairing_.partners);
    if (made_.contains(&partner)) return storeReferences(partner, wanted);
    ReferenceLists lists = referencesOf(partner);
    for (const ReferenceList& list : wanted) {
      std::vector<std::uint32_t>& ids = idsOfType(lists, list.type);
      std::int32_t place = 0;
      for (const std::uint32_t id : list.ids) {
        ++place;
        if (id == 0 || std::ranges::count(ids, id) != 0) continue;
        if (list.type != inputSourceReferenceType)
          ids.push_back(id);
        else if (const auto error = addInput(ids, id, **partner.media, **track.media, place))
          return error;
      }
    }
    return storeReferences(partner, lists);
  }

  /// Tracks that took nothing get empty time.
  ErrorCode keepInStep(std::vector<Track> tracks, TimeValue time, TimeValue duration) const {
    for (const auto& pair : pairing_.partners) std::erase(tracks, pair.second->self);
    for (const Track track : tracks)
      if (const ErrorCode error = insertEmptySegment(**track, time, duration)) return error;
    return noError;
  }

  MovieRecord &source_, &destination_;
  const bool keepIdentity_;
  Pairing pairing_;
  EditBatch batch_;
  std::set<const TrackRecord*> made_;
  std::map<std::int16_t, std::int16_t> newGroups_;  // by the source's
};

// ---- Operations --------------------------------------------------------------------------------

ErrorCode insertWorker(MovieRecord& source, Movie destination, TimeValue time, TimeValue duration,
                       TimeValue destinationTime, bool keepIdentity) {
  if (!destination) return invalidMovieError;
  return insertMovieSegment(source, **destination, time, duration, destinationTime, keepIdentity);
}

ErrorCode insertSegment(MovieRecord& source, Movie destination, TimeValue time, TimeValue duration,
                        TimeValue destinationTime) {
  const ProgressScope progress(source, progressInsertMovie, [&] {
    return MovieGetDataSizeInRange(source.self, time, duration);
  });
  return insertWorker(source, destination, time, duration, destinationTime, false);
}

ErrorCode insertEmpty(MovieRecord& movie, TimeValue time, TimeValue duration) {
  if (duration < 0) return invalidDurationError;
  if (time < 0 || time >= movie.header.duration) return invalidTimeError;
  return changeTracks(
      movie, [&](TrackRecord& track) { return insertEmptySegment(track, time, duration); });
}

ErrorCode scale(MovieRecord& movie, TimeValue time, TimeValue oldDuration, TimeValue newDuration) {
  return changeTracks(movie, [&](TrackRecord& track) {
    return track.header.duration > time ? scaleSegment(track, time, oldDuration, newDuration)
                                        : noError;
  });
}

/// Leaves the track without a partner when nothing of it would show in the selection.
ErrorCode addTrack(TrackRecord& track, MovieRecord& destination, Handle layers,
                   Partners& partners) {
  const TimeValue start = destination.header.selectionTime;
  const TimeValue selected = destination.header.selectionDuration;
  TrackRecord* made = nullptr;
  if (const ErrorCode error = newTrackLike(track, destination, nullptr, 0, &made)) return error;
  made->header.layer =
      layers ? LayerShiftTableLookup(layers, track.header.layer) : track.header.layer;
  MovieRebuildTrackList(destination.self);
  if (const ErrorCode error = copySegment(track, *made, 0, movieOf(track).header.duration, start))
    return error;
  const TimeValue length = made->header.duration - start;
  if (selected != 0 && length <= 0) {
    TrackDispose(made->self);
    return noError;
  }
  partners[&track] = made;
  if (selected == 0) return noError;
  // As a part of the whole, or a shorter sound would leave its picture.
  const TimeValue whole =
      MovieConvertDuration(movieOf(track).self, destination.self, movieOf(track).header.duration);
  return scaleSegment(*made, start, std::max(whole, length), selected);
}

ErrorCode addTracksFrom(MovieRecord& destination, Movie from) {
  if (!from) return invalidMovieError;
  if (isNewerVersion(**from, destination)) return changedMeanwhileError;
  const ProgressScope progress(destination, progressAddTracks | progressOfDestination, [&] {
    return MovieGetDataSizeInRange(from, 0, (*from)->header.duration);
  });
  const OwnedHandle layers(MovieMakeLayerShiftTable(from, destination.self));
  Partners partners;
  for (const Track track : std::vector((*from)->tracks))  // the two may be one movie
    if (const ErrorCode error = addTrack(**track, destination, layers, partners)) return error;
  for (const auto& [track, partner] : partners)
    if (track->references)
      if (const ErrorCode error = storeReferences(*partner, translatedReferences(*track, partners)))
        return error;
  return noError;
}

constexpr Implementation operations[] = {
    reporting<MovieInsertSegment, insertSegment>(),
    reporting<MovieInsertSegmentWorker, insertWorker>(),
    reporting<MovieInsertEmptySegment, insertEmpty>(),
    reporting<MovieDeleteSegment, deleteMovieSegment>(),
    reporting<MovieScaleSegment, scale>(),
    reporting<MovieAddTracksFrom, addTracksFrom>(),
};
const OperationList movieSegmentOperations{operations};

}  // namespace

ErrorCode insertMovieSegment(MovieRecord& source, MovieRecord& destination, TimeValue time,
                             TimeValue duration, TimeValue destinationTime, bool keepIdentity) {
  if (duration < 0) return invalidDurationError;
  if (time < 0 || destinationTime < 0) return invalidTimeError;
  if (&source != &destination)
    return Insertion(source, destination, keepIdentity).run(time, duration, destinationTime);
  EditBatch batch;
  batch.addAll(source);
  return changeTracks(source, [&](TrackRecord& track) {
    return copySegment(track, track, time, duration, destinationTime);
  });
}

ErrorCode deleteMovieSegment(MovieRecord& movie, TimeValue time, TimeValue duration) {
  return changeTracks(movie,
                      [&](TrackRecord& track) { return deleteSegment(track, time, duration); });
}

}  // namespace lumenfold
