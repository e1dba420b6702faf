/*
 * Copies a piece of one media into another, with its bytes or by data reference, and inserts the
 * edits that show it. `copyPiece` limits the piece to the source's media, has a `SampleCopier`
 * bring the samples, and makes edits from the stretches where they landed. Bringing runs in a
 * fixed order: list the samples, choose data references, move bytes, then add to the destination's
 * tables. `MediaCopyState` keeps the last stretch between calls, so that an adjoining piece can
 * continue it. The source media notes which samples became which copies, and `carrySampleLinks`
 * uses these notes to carry over ids and shadow syncs.
 */
#include "movie/editing/sample_copier.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/media.h>
#include <lumenfold/media_samples.h>
#include <lumenfold/sample_descriptions.h>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_writer.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/core/steps.h"
#include "movie/editing/progress.h"
#include "movie/files/data_references.h"

namespace lumenfold {
namespace {

constexpr std::int32_t runsAtOnce = 256;
// `copyInPieces` halves its buffer from 131072 bytes until it can be had. The last size tried is
// 2048, since reaching 1024 ends the attempts.
constexpr std::int32_t largestPiece = 0x20000, smallestPiece = 1024;

/// Samples of one description, in their order.
struct SampleGroup {
  std::int32_t description;
  std::vector<SampleReferenceRecord> runs;
  std::int16_t place = 0;  // the destination's data reference
  // True when the bytes go to the destination, which gives the runs new offsets; otherwise they
  // keep the source's offsets.
  bool copied = false;
};

/// Source samples that lie in the destination without a break.
struct Stretch {
  // The ends are exclusive. Source times count in the source media's time scale, destination times
  // in the destination's.
  TimeValue sourceStart, sourceEnd, destinationStart, destinationEnd;
};

// Multiplied in 64 bits and capped at `longestTrack`, so that a long run can't overflow a
// `TimeValue`.
TimeValue durationOf(const SampleReferenceRecord& run) {
  return static_cast<TimeValue>(
      std::min(std::int64_t{run.count} * run.durationPerSample, longestTrack));
}

class SampleCopier {
 public:
  SampleCopier(MediaRecord& source, MediaRecord& destination, const EditPiece& piece,
               bool byReference, MediaCopyState& state)
      : source_(source),
        destination_(destination),
        piece_(piece),
        byReference_(byReference),
        state_(state) {}

  /// Makes the samples of the piece present.
  ErrorCode bring() {
    // Copying starts at the sync sample rather than at the piece's start, because the samples
    // between them may be needed to show the first one.
    TimeValue from = 0;
    if (const ErrorCode error =
            errorOf(MediaHandlerGetSyncTime(source_.handler, piece_.mediaTime, &from)))
      return error;
    if (canResume(from, piece_.mediaTime)) {
      // The earlier stretch goes first, so that `addSome` extends it when the new samples land at
      // its end. Only what follows its source end is still to be copied; if it reaches the piece's
      // end, nothing is.
      stretches_.push_back({state_.sourceStart, state_.sourceEnd, state_.destinationStart,
                            destination_.header.duration});
      from = state_.sourceEnd;
    }
    if (from < piece_.mediaEnd)
      if (const ErrorCode error = bringNew(from, piece_.mediaEnd)) return error;
    // There is a stretch to save: either the resumed one, or one from `bringNew`, which can't
    // succeed without adding samples. The next call may resume only the last stretch, as it alone
    // can lie at the media's end.
    state_.sourceStart = stretches_.back().sourceStart;
    state_.sourceEnd = stretches_.back().sourceEnd;
    state_.destinationStart = stretches_.back().destinationStart;
    return noError;
  }

  /// The edits that show the piece once its samples are there.
  std::vector<EditEntry> edits() const {
    // One edit for each stretch that shows something new. `done` is the part of the piece's
    // duration that earlier edits cover.
    std::vector<EditEntry> edits;
    TimeValue done = 0;
    for (const Stretch& stretch : stretches_) {
      // The last edit is stretched to the piece's full duration, so that rounding in `offsetOf`
      // can't make the edits shorter or longer than the piece. A resumed stretch may reach past
      // the piece and is then the last one too.
      const bool isLast = &stretch == &stretches_.back() || stretch.sourceEnd >= piece_.mediaEnd;
      const TimeValue end = isLast ? piece_.duration : offsetOf(stretch.sourceEnd);
      // Such a stretch has nothing to show beyond what is covered, for instance when it holds just
      // samples from before the piece.
      if (end <= done) continue;
      // How far into the stretch the edit begins. With equal time scales, a piece from 100 whose
      // sync sample is at 80 has -20 before the stretch; with nothing done yet, 0 - -20 skips 20.
      const TimeValue skipped = std::max(mediaAfter(done) - mediaBefore(stretch.sourceStart), 0);
      // Kept below the stretch's end, so that rounding can't make the edit start in media that
      // belongs to something else.
      const TimeValue start =
          std::min(endOfSpan(stretch.destinationStart, skipped), stretch.destinationEnd - 1);
      edits.push_back({end - done, start, piece_.rate});
      done = end;
    }
    return edits;
  }

 private:
  /// What was copied last reaches the span, and further copies would follow it directly.
  bool canResume(TimeValue syncTime, TimeValue start) const {
    // The equal lengths show that nothing else was appended since: a stretch of 600 that starts at
    // 1000 can be resumed while the destination's duration is 1600. This comparison, without
    // conversion, needs equal time scales.
    return !byReference_ && state_.sourceStart >= 0 && state_.sourceStart <= start &&
           syncTime <= state_.sourceEnd &&
           source_.header.timeScale == destination_.header.timeScale &&
           state_.sourceEnd - state_.sourceStart ==
               destination_.header.duration - state_.destinationStart;
  }

  TimeValue inDestination(TimeValue duration) const {
    return MediaConvertDuration(source_.self, destination_.self, duration);
  }

  // ---- The piece in the destination's time ----

  /// How much media the piece needs for so much of its time.
  TimeValue mediaAfter(TimeValue offset) const {
    // The edit passed here has media time 0, so the result counts from the piece's start and can
    // be compared with `mediaBefore`.
    return mediaTimeAfter(trackOf(destination_), {piece_.duration, 0, piece_.rate}, offset);
  }

  /// How much media the piece has before a time of the source's; negative before its start.
  TimeValue mediaBefore(TimeValue sourceTime) const {
    return sourceTime < piece_.mediaTime ? -inDestination(piece_.mediaTime - sourceTime)
                                         : inDestination(sourceTime - piece_.mediaTime);
  }

  /// The offset of the first unit that shows what the source has at a time.
  TimeValue offsetOf(TimeValue sourceTime) const {
    return offsetOfMedia(trackOf(destination_), {piece_.duration, 0, piece_.rate},
                         mediaBefore(sourceTime));
  }

  /// Whether another edit can take over there. Within a unit, a sound would go on to the unit's
  /// end with what the destination has next to it.
  bool canBreakAt(TimeValue sourceTime) const {
    // The difference is the media between the break and the start of the next edit's unit. With
    // 100 before the break and 147 after the unit, 47 would come from the wrong neighbour, so no
    // edit may change there; a difference of 1 is let pass.
    return !isHeard(trackOf(destination_)) || sourceTime <= piece_.mediaTime ||
           sourceTime >= piece_.mediaEnd ||
           mediaAfter(offsetOf(sourceTime)) - mediaBefore(sourceTime) <= 1;
  }

  // ---- Samples ----

  ErrorCode bringNew(TimeValue start, TimeValue end) {
    std::vector<SampleGroup> groups;
    if (const ErrorCode error = listSamples(&start, end, &groups)) return error;
    for (SampleGroup& group : groups)
      if (const ErrorCode error = choosePlace(group)) return error;
    // Must come before `addGroups`, which hands the runs' offsets to the destination's handler. A
    // failure or a cancelled operation up to here has added no samples.
    if (const ErrorCode error = moveData(groups, start)) return error;
    if (!byReference_) return addGroups(groups, start, addWithoutSearch);
    // Samples that the destination has already are shared, unless that would part a sample from
    // those that it depends on, or a sound within a unit of the movie's time.
    const ErrorCode error = addGroups(groups, start, 0);
    if (error != samplesNotInTableError) return error;
    // The second pass adds all groups again from the same start, which `addGroups` took by value.
    // Stretches left from the first pass would put the same source span into the edits twice.
    stretches_.clear();
    return addGroups(groups, start, addWithoutSearch);
  }

  // ---- The source's samples ----

  /// In whole packets; the start moves back to the first one's.
  ErrorCode countSamples(TimeValue* start, TimeValue end, std::int32_t* count) const {
    const InstanceReference handler = source_.handler;
    // A packet of 1 is the answer for handlers that don't fill it in, as the result of that call
    // isn't looked at.
    std::int32_t first = 0, last = 0, total = 0, packet = 1;
    TimeValue ignored;
    const ErrorCode error = inTurn(
        [&] { return MediaHandlerTimeToSample(handler, *start, &first, &ignored, &ignored); },
        [&] { return MediaHandlerTimeToSample(handler, end - 1, &last, &ignored, &ignored); },
        [&] { return MediaHandlerSampleToTime(handler, first, start, &ignored); },
        [&] { return MediaHandlerCountSamples(handler, &total); });
    // The last sample is moved to the end of its packet, but not past the media's samples. With
    // first 10, last 14 and packets of 4 this counts 17 - 10 + 1 = 8 samples; if the media has 16,
    // it counts 7.
    SampleTableGetPacketSamples(handler, last, 0, &packet);
    *count = std::min(endOfSpan(last, std::max(packet, 1) - 1), total) - first + 1;
    return error;
  }

  ErrorCode listSamples(TimeValue* start, TimeValue end, std::vector<SampleGroup>* groups) const {
    std::int32_t left = 0;
    if (const ErrorCode error = countSamples(start, end, &left)) return error;
    // `countSamples` has moved the start already, so the listing begins exactly at a sample.
    // `left` may end below zero when the last run holds more samples than asked for.
    for (TimeValue time = *start; left > 0;) {
      SampleReferenceRecord runs[runsAtOnce];
      std::int32_t description = 0, count = 0;
      TimeValue firstTime = time;
      if (const ErrorCode error = errorOf(
              MediaHandlerGetSampleReferences(source_.handler, time, &firstTime, nullptr,
                                              &description, left, 0, runsAtOnce, runs, &count)))
        return error;
      // Without a run neither `time` nor `left` would change, and the loop wouldn't end.
      if (count < 1) return badMovieAtomError;
      // A group ends where the description changes, so descriptions 1, 2, 1 make three groups.
      // Joining the two that are alike would break the order of the samples.
      if (groups->empty() || groups->back().description != description)
        groups->push_back({description, {}});
      for (const SampleReferenceRecord& run : std::span(runs, count)) {
        // An empty run wouldn't bring the loop forward, and a negative size would spoil the sums
        // of bytes and offsets.
        if (run.count < 1 || run.size < 0) return badMovieAtomError;
        groups->back().runs.push_back(run);
        left -= run.count;
        time = endOfSpan(time, durationOf(run));
      }
    }
    return groups->empty() ? badMovieAtomError : noError;
  }

  // ---- Their bytes ----

  ErrorCode reportProgress(std::int32_t bytes) const {
    // The flag in the destination's running operation decides which movie's procedure hears of the
    // bytes; without it the source's movie is told.
    MovieRecord& destination = movieOf(destination_);
    return addProgress(
        destination.progress.operation & progressOfDestination ? destination : movieOf(source_),
        bytes);
  }

  ErrorCode choosePlace(SampleGroup& group) const {
    group.place = destination_.writingIndex();
    group.copied = !byReference_;
    if (!byReference_) return noError;
    OwnedHandle description, reference;
    FourCharacterCode type = 0;
    const MovieRecord& movie = movieOf(source_);
    // A lambda because `reference` and `type` are still empty here; the steps below fill them
    // before they ask.
    const auto isOwn = [&] { return leadsToItsFile(movie, reference, type); };
    const ErrorCode error = inTurn(
        [&] { return fetchDescription(group.description, &description); },
        [&] {
          return MediaHandlerGetDataRef(source_.handler, referenceOf(description),
                                        reference.place(), &type, nullptr);
        },
        [&] {
          return isOwn() && isNewerVersion(movie, movieOf(destination_)) ? changedMeanwhileError
                                                                         : noError;
        },
        [&] { return MediaHandlerAddDataRef(destination_.handler, &group.place, reference, type); },
        [&] {
          // Asked after the data reference was added, because this check looks at the
          // destination's handler. The one before it compares just the two movies and can refuse
          // before anything is added.
          return isOwn() && readsOlderFile(destination_.handler, movie) ? changedMeanwhileError
                                                                        : noError;
        });
    // Even in a copy by reference, data that belongs to its own handler is copied, into the place
    // just added for its reference.
    group.copied = !error && belongsToItsHandler(reference, type);
    return error;
  }

  /// For all of its bytes, and the entries that the destination's tables get for them.
  ErrorCode takeRoom(const SampleGroup& group) const {
    MovieRecord& movie = movieOf(destination_);
    // Groups that stay where they are need no room, and with `offsetsOnly` no bytes are written.
    if (!group.copied || state_.offsetsOnly || movie.hasItsRoom) return noError;
    InstanceReference to = 0;
    if (const ErrorCode error =
            errorOf(MediaHandlerGetDataHandler(destination_.handler, group.place, &to)))
      return error;
    // The whole source table size stands for the new entries, for each copied group. A table of
    // 4000 bytes and runs of 50000 and 30000 take 84000. The sum has 64 bits, as many runs
    // together can exceed 32.
    std::int64_t taken = source_.tableSize;
    for (const SampleReferenceRecord& run : group.runs) taken += run.size;
    if (taken > roomForSamples(movie, to)) return diskFullError;
    movie.samplesTaken += taken;
    return noError;
  }

  /// Quick where the file is there, however large the samples are.
  bool opensData(TimeValue time) const {
    std::int32_t sample = 0;
    TimeValue ignored = 0;
    ChunkPlace place;
    InstanceReference data = 0;
    // The calls answer zero on success, and the first failure ends the chain. No sample is read:
    // getting the chunk's data handler is the test.
    return !MediaHandlerTimeToSample(source_.handler, time, &sample, &ignored, &ignored) &&
           !SampleTableSampleToChunk(source_.handler, sample, &place) &&
           !SampleTableGetChunkDataHandler(source_.handler, place.chunk, &data);
  }

  /// Leaves in each run the offset that it has for the destination. Where offsets are only counted,
  /// samples whose file is away must be in memory: else the copying would fail later, when an
  /// earlier file has been deleted for it. Those that can't be handed out at once are let through.
  ErrorCode moveData(std::vector<SampleGroup>& groups, TimeValue time) {
    for (SampleGroup& group : groups) {
      if (const ErrorCode error = takeRoom(group)) return error;
      // Tested once for a group, at its first sample, rather than for each run.
      const bool counts = group.copied && state_.offsetsOnly, tries = counts && !opensData(time);
      for (SampleReferenceRecord& run : group.runs) {
        // The bytes go to a temporary handle and are dropped; only whether they can be read
        // matters.
        if (tries)
          if (const ErrorCode error = readRun(run, time, OwnedHandle(AllocateHandle(0)));
              error && error != memoryFullError)
            return error;
        if (counts) {
          // The run gets the current offset and the state moves on by its size: at 5000, a run of
          // 300 bytes gets 5000 and leaves 5300. The state outlives this object, so the next piece
          // counts on from there.
          run.offset = std::exchange(state_.nextOffset, endOfSpan(state_.nextOffset, run.size));
        } else if (group.copied) {
          if (const ErrorCode error = copyBytes(group, run, time)) return error;
        }
        // Counted for runs that aren't copied too, so that the sum fits a total of all data. An
        // error here, such as a cancelled operation, ends the copying before the tables change.
        if (const ErrorCode error = reportProgress(run.size)) return error;
        time = endOfSpan(time, durationOf(run));
      }
    }
    return noError;
  }

  /// memoryFullError when the media handler can't hand it out at once.
  ErrorCode readRun(const SampleReferenceRecord& run, TimeValue time, Handle to) const {
    std::int32_t size = 0, count = 0;
    // A failed attempt is expected here and must not become the client's sticky error.
    const ErrorCode error = withoutReports([&] {
      return errorOf(MediaHandlerGetSample(source_.handler, to, 0, &size, time, nullptr, nullptr,
                                           nullptr, nullptr, run.count, &count, nullptr));
    });
    // Another size means that the handler didn't give the whole run, so the caller must treat it
    // like one that doesn't fit.
    return !error && size != run.size ? memoryFullError : error;
  }

  ErrorCode copyBytes(const SampleGroup& group, SampleReferenceRecord& run, TimeValue time) const {
    // The buffer belongs to the source's movie and is used again for later runs, until
    // `releaseCaches` disposes of it.
    Handle& scratch = movieOf(source_).sampleScratch;
    if (!scratch && !(scratch = AllocateHandle(0))) return memoryFullError;
    InstanceReference to = 0;
    if (const ErrorCode error =
            errorOf(MediaHandlerGetDataHandler(destination_.handler, group.place, &to)))
      return error;
    std::int32_t offset = 0;
    const ErrorCode error = readRun(run, time, scratch);
    // `run.offset` must still be the source's here, since reading in pieces starts from it.
    if (error == memoryFullError) return copyInPieces(group.description, run, scratch, to);
    if (error) return error;
    if (const ErrorCode failure = errorOf(DataHandlerAppend(to, scratch, 0, run.size, &offset)))
      return failure;
    run.offset = offset;
    return noError;
  }

  /// For a run that the media handler can't hand out at once.
  ErrorCode copyInPieces(std::int32_t descriptionIndex, SampleReferenceRecord& run, Handle buffer,
                         InstanceReference to) const {
    // Reads the run's bytes straight from the source's data handler by offset, past the media
    // handler, so no sample has to fit in memory as a whole.
    OwnedHandle description;
    InstanceReference from = 0;
    if (const ErrorCode error = inTurn(
            [&] { return fetchDescription(descriptionIndex, &description); },
            [&] {
              return MediaHandlerGetDataHandler(source_.handler, referenceOf(description), &from);
            },
            [&] { return DataHandlerOpenForRead(from); }))
      return error;
    std::int32_t room = largestPiece;
    while (setHandleLength(buffer, room) != noError)
      if ((room /= 2) <= smallestPiece) return memoryFullError;

    // Saved because the first appended piece replaces `run.offset` with its place in the
    // destination.
    const std::int32_t start = run.offset;
    // With room for 131072 bytes, a run of 300000 goes in pieces of 131072, 131072 and 37856.
    for (std::int32_t done = 0, size = 0, offset = 0; done < run.size; done += size) {
      size = std::min(room, run.size - done);
      if (const ErrorCode error =
              inTurn([&] { return DataHandlerRead(from, buffer, 0, endOfSpan(start, done), size); },
                     [&] { return DataHandlerAppend(to, buffer, 0, size, &offset); }))
        return error;
      // The run has one offset for all of its bytes, so the pieces must follow each other
      // directly: nothing else may be appended in between.
      if (done == 0) run.offset = offset;
    }
    return noError;
  }

  // ---- The destination's samples ----

  static SampleDescription& fieldsOf(Handle description) {
    return *static_cast<SampleDescription*>(*description);
  }
  static std::int16_t referenceOf(Handle description) {
    // An index below 1 is taken as the first data reference.
    return std::max<std::int16_t>(fieldsOf(description).dataReferenceIndex, 1);
  }

  ErrorCode fetchDescription(std::int32_t index, OwnedHandle* out) const {
    *out = OwnedHandle(AllocateHandle(0));
    if (!*out) return memoryFullError;
    if (const ErrorCode error = errorOf(MediaHandlerGetDescription(source_.handler, index, *out)))
      return error;
    // `fieldsOf` reads the fixed fields without a check, so a shorter description must be refused
    // here.
    return bytesOf(*out).size() < sizeof(SampleDescription) ? badMovieAtomError : noError;
  }

  /// The source's description, naming the destination's data reference.
  ErrorCode describe(const SampleGroup& group, OwnedHandle* out) const {
    if (const ErrorCode error = fetchDescription(group.description, out)) return error;
    SampleDescription& fields = fieldsOf(*out);
    fields.reserved1 = fields.reserved2 = 0;
    // The source's index would name some other entry among the destination's data references.
    fields.dataReferenceIndex = group.place;
    return noError;
  }

  ErrorCode addGroups(const std::vector<SampleGroup>& groups, TimeValue time, std::uint16_t flags) {
    // Marked before the first addition, so that a failure halfway still leaves the media marked.
    markChanged(destination_);
    for (const SampleGroup& group : groups) {
      OwnedHandle description;
      if (const ErrorCode error = describe(group, &description)) return error;
      // Ends because `addSome` takes at least one run off the span or fails.
      for (std::span runs = group.runs; !runs.empty();)
        if (const ErrorCode error = addSome(description, runs, time, flags)) return error;
    }
    return noError;
  }

  /// The handler takes as many runs as it can place together; they leave the span.
  ErrorCode addSome(Handle description, std::span<const SampleReferenceRecord>& runs,
                    TimeValue& time, std::uint16_t flags) {
    std::vector<SampleReferenceRecord> given(runs.begin(), runs.end());  // the handler changes them
    // At least 1, because a short duration may be rounded to nothing: 60 units at a time scale of
    // 90000 are 0.4 at 600.
    for (SampleReferenceRecord& run : given)
      run.durationPerSample = std::max(inDestination(run.durationPerSample), 1);
    const auto count = static_cast<std::int32_t>(given.size());
    TimeValue place = 0, added = 0;
    std::int32_t used = 0;
    if (const ErrorCode error = errorOf(
            MediaHandlerAddSampleReferences(destination_.handler, description, flags, &place,
                                            &added, 0, count - 1, given.data(), &used)))
      return error;
    if (used < 1 || used > count) return inconsistentRequestError;
    // Must run while `time` is still the start of these runs. It also comes before the check for a
    // break, as the samples are in the destination even if their place is then refused.
    noteCopies(time, place, runs.first(used));

    if (stretches_.empty() || stretches_.back().destinationEnd != place) {
      // The first stretch may begin anywhere. A later one may not begin with a sample that depends
      // on those before it, nor where a sound can't change edits; `bringNew` then adds everything
      // again without a search.
      if (!stretches_.empty() && (runs.front().flags & sampleNotSync || !canBreakAt(time)))
        return samplesNotInTableError;
      stretches_.push_back({time, time, place, place});
    }
    // Uses the source's own durations: those in `given` are converted and may have been changed by
    // the handler.
    for (const SampleReferenceRecord& run : runs.first(used))
      time = endOfSpan(time, durationOf(run));
    stretches_.back().sourceEnd = time;
    stretches_.back().destinationEnd = endOfSpan(place, added);
    runs = runs.subspan(used);
    return noError;
  }

  void noteCopies(TimeValue time, TimeValue place, std::span<const SampleReferenceRecord> runs) {
    CopiedSamples added = {destination_.self};
    TimeValue ignored = 0;
    // Failure here costs only the links of these samples; the copying itself goes on.
    if (MediaHandlerTimeToSample(source_.handler, time, &added.first, &ignored, &ignored) ||
        MediaHandlerTimeToSample(destination_.handler, place, &added.firstCopy, &ignored, &ignored))
      return;
    for (const SampleReferenceRecord& run : runs) added.count += run.count;
    std::vector<CopiedSamples>& copies = source_.copies;
    // Joined when both numberings go on without a gap: samples 1 to 10 copied to 21, then 11 to 20
    // copied to 31, become one span of 20.
    if (!copies.empty() && copies.back().to == added.to &&
        copies.back().first + copies.back().count == added.first &&
        copies.back().firstCopy + copies.back().count == added.firstCopy) {
      copies.back().count += added.count;
    } else {
      copies.push_back(added);
    }
  }

  MediaRecord &source_, &destination_;
  const EditPiece piece_;
  const bool byReference_;
  // The caller's, changed in place, so that offsets and the last stretch carry over to the next
  // call.
  MediaCopyState& state_;
  std::vector<Stretch> stretches_;
};

ErrorCode copySamples(MediaRecord& source, Media destination, TimeValue mediaTime,
                      TimeValue mediaDuration, TimeValue* firstMediaTime, bool byReference,
                      TimeValue* time, TimeValue duration, FixedPoint rate, MediaCopyState* state) {
  if (!destination || !source.handler || !(*destination)->handler) return invalidMediaError;
  if (!time || !state) return parameterError;
  if (mediaTime < 0) return invalidTimeError;
  if (mediaDuration < 1) return invalidDurationError;
  return copyPiece(source, **destination,
                   {{duration, mediaTime, rate}, endOfSpan(mediaTime, mediaDuration)}, byReference,
                   time, *state, firstMediaTime);
}

// Also forgets the noted copies, so `carrySampleLinks` has to run before this.
void releaseCaches(MovieRecord& movie) {
  replaceHandle(movie.sampleScratch, nullptr);
  for (const Track track : movie.tracks)
    if ((*track)->media) (*(*track)->media)->copies.clear();
}

void resetState(MediaCopyState* state) { giveOut(state, freshCopyState); }

// ---- What belongs to a sample -------------------------------------------------------------------

/// 0 when the span doesn't have it.
std::int32_t copyIn(const CopiedSamples& span, std::int32_t sample) {
  // Sample numbers start at 1, which leaves 0 free for "none". In a span of 5 from sample 11 with
  // copies from 40, sample 13 has copy 42, and 16 lies outside.
  const std::int32_t place = sample - span.first;
  return place >= 0 && place < span.count ? span.firstCopy + place : 0;
}

void carryIds(const MediaRecord& source, const MediaRecord& destination,
              const std::vector<CopiedSamples>& copies) {
  for (const CopiedSamples& span : copies) {
    // No sample after `lastSampleWithId` needs to be asked, which keeps the loop short for media
    // with few ids.
    const std::int32_t end = std::min(span.first + span.count, source.lastSampleWithId + 1);
    for (std::int32_t sample = span.first; sample < end; ++sample) {
      const std::int32_t copy = copyIn(span, sample);
      std::uint32_t id = 0, present = 0;
      MediaHandlerGetSampleId(source.handler, sample, &id);
      MediaHandlerGetSampleId(destination.handler, copy, &present);
      // An id that the copy has already is kept, as a shared sample may have had its own before.
      if (id != 0 && present == 0) MediaHandlerSetSampleId(destination.handler, copy, id);
    }
  }
}

void carryShadowSyncs(const MediaRecord& source, const MediaRecord& destination,
                      const std::vector<CopiedSamples>& copies) {
  std::int32_t next = 0;
  // Goes from entry to entry by the `next` that the search gives, and ends as soon as that doesn't
  // lead forward.
  for (std::int32_t sample = 1, last = 0; sample > last; last = std::exchange(sample, next)) {
    std::int16_t found = 0;
    std::int32_t syncSample = 0, previous = 0, syncCopy = 0;
    if (SampleTableFindShadowSync(source.handler, sample, true, &found, &syncSample, &previous,
                                  &next) ||
        found < 0)
      return;
    if (found == 0) continue;
    // Of several copies of the sync sample the one with the highest number is taken. Zero means
    // that it wasn't copied, and then no link is set.
    for (const CopiedSamples& span : copies)
      syncCopy = std::max(syncCopy, copyIn(span, syncSample));
    for (const CopiedSamples& span : copies)
      if (const std::int32_t copy = copyIn(span, sample); copy && syncCopy)
        MediaHandlerSetShadowSync(destination.handler, copy, syncCopy);
  }
}

constexpr Implementation operations[] = {
    reporting<MediaCopySamples, copySamples>(),
    implements<MediaCopyStateInit, resetState>(),
    answering<MovieReleaseEditCaches, releaseCaches>(),
};
const OperationList sampleCopierOperations{operations};

}  // namespace

ErrorCode copyPiece(MediaRecord& source, MediaRecord& destination, const EditPiece& given,
                    bool byReference, TimeValue* time, MediaCopyState& state,
                    TimeValue* firstMediaTime) {
  if (given.duration < 1) return invalidDurationError;
  // What an empty piece or a source without duration gets: one empty edit of the full duration,
  // and no samples.
  std::vector<EditEntry> edits = {{given.duration, emptyEditTime, given.rate}};
  if (!isEmpty(given) && source.header.duration > 0) {
    EditPiece piece = given;  // behind the media's end its last sample shows
    // A piece from 1200 to 1500 of a media that lasts 1000 becomes 999 to 1000. Its duration in
    // the movie stays as given.
    piece.mediaTime = std::min(piece.mediaTime, source.header.duration - 1);
    piece.mediaEnd = std::min(piece.mediaEnd, source.header.duration);
    SampleCopier copier(source, destination, piece, byReference, state);
    if (const ErrorCode error = copier.bring()) return error;
    edits = copier.edits();
  }
  // There is a first edit: the duration is at least 1, and the last stretch is made to reach it.
  giveOut(firstMediaTime, edits.front().mediaTime);
  TrackRecord& track = trackOf(destination);
  // Follows the copying, so that a failure there leaves the track's edits alone. `time` moves on
  // after success only, which lets successive calls lay pieces end to end.
  if (const ErrorCode error = insertEdits(track, *time, edits)) return error;
  editsChanged(track, *time, given.duration);
  *time += given.duration;
  return noError;
}

void carrySampleLinks(const MediaRecord& source, const MediaRecord& destination) {
  // A copy of the list, as the source may have notes for other destinations that must stay.
  std::vector<CopiedSamples> copies = source.copies;
  std::erase_if(copies, [&](const CopiedSamples& each) { return each.to != destination.self; });
  carryIds(source, destination, copies);
  carryShadowSyncs(source, destination, copies);
}

}  // namespace lumenfold
