// Operations on a media that are its handler's business: samples, descriptions and data.

#include <lumenfold/atom_containers.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/media.h>
#include <lumenfold/sample_descriptions.h>

#include "components/answers.h"
#include "frame/memory.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/playback/alternates.h"

namespace lumenfold {
namespace {

/// The handler gets the operation's arguments as they are.
template <const auto& Request>
struct Asks {
  template <typename... Arguments>
  ErrorCode operator()(MediaRecord& media, Arguments... arguments) const {
    // Results come back through the pointers among the arguments. The answer itself is narrowed to
    // an error, so requests whose full answer matters, such as adding samples, are made directly.
    return errorOf(Request(media.handler, arguments...));
  }
};

// Without a handler these requests aren't made at all, and noMediaHandlerError is the answer.
template <const auto& Request>
struct AsksIfThereIsAHandler {
  template <typename... Arguments>
  ErrorCode operator()(MediaRecord& media, Arguments... arguments) const {
    return media.handler ? Asks<Request>{}(media, arguments...) : noMediaHandlerError;
  }
};

/// A change is counted, also when the handler fails.
template <const auto& Request>
struct Changes {
  template <typename... Arguments>
  ErrorCode operator()(MediaRecord& media, Arguments... arguments) const {
    const ErrorCode error = Asks<Request>{}(media, arguments...);
    markChanged(media);
    return error;
  }
};

// For requests that count into a 32-bit variable. The client gets the number alone; a failure
// shows only in the error word, and the number is then 0 unless the handler wrote one.
template <const auto& Request>
std::int32_t count(MediaRecord& media) {
  std::int32_t counted = 0;
  reportMovieError(Asks<Request>{}(media, &counted));
  return counted;
}

// ---- Data --------------------------------------------------------------------------------------

ErrorCode openDataHandlers(MediaRecord& media) {
  MovieRecord& movie = movieOf(media);
  // Whether this media would write to the movie's own file, rather than to some other that it
  // refers to.
  const auto writesThere = [&] {
    return refersTo(media.handler, media.writingIndex(), movie.defaultDataReference,
                    movie.defaultDataReferenceType);
  };
  const bool isLost = hasLostItsFile(movie);
  // A movie that has lost its file refuses only writing to that file; media with data elsewhere
  // may still be opened. Errors met in comparing the references are taken back, as they say
  // nothing about the opening.
  if (isLost && withoutReports(writesThere)) return changedMeanwhileError;
  const ErrorCode error = Asks<MediaHandlerBeginEdits>{}(media, media.writingIndex());
  media.dataHandlersOpen = !error;
  // A layered file system copies a file when it is first opened for writing.
  if (!error && !isLost) noteDefaultFile(movie);
  return error;
}

// The media counts as closed whatever the handler answers, and the movie notes the end of writing
// after a failure too. Only then is the handler's error passed on.
ErrorCode closeDataHandlers(MediaRecord& media) {
  media.dataHandlersOpen = false;
  const ErrorCode error = Asks<MediaHandlerEndEdits>{}(media, media.writingIndex());
  noteEndOfWriting(movieOf(media));
  return error;
}

ErrorCode setDataRefIndex(MediaRecord& media, std::int16_t index) {
  std::int16_t references = 0;
  if (const ErrorCode error = Asks<MediaHandlerCountDataRefs>{}(media, &references)) return error;
  // With 3 references, -1 to 3 are accepted and 4 is refused. A positive index is what addSample
  // fills into descriptions that name no reference; -1 makes it leave them as they are.
  if (index < -1 || index > references) return dataReferenceIndexError;
  media.dataReferenceIndex = index;
  return noError;
}

ErrorCode setDataRef(MediaRecord& media, std::int16_t index, Handle reference,
                     FourCharacterCode type) {
  const ErrorCode error = Asks<MediaHandlerSetDataRef>{}(media, index, reference, type);
  // attach sets enableRefused when a handler refuses its setup. A new reference that the handler
  // accepts lifts the refusal, and the track is enabled as it was opened. After an error the
  // exchange isn't reached, so the refusal stands.
  if (!error && std::exchange(trackOf(media).enableRefused, false)) enableAsOpened(trackOf(media));
  return error;
}

// Answers 0 when the handler fails without giving an instance; the reason is in the error word.
InstanceReference getDataHandler(MediaRecord& media, std::int16_t index) {
  InstanceReference handler = 0;
  reportMovieError(Asks<MediaHandlerGetDataHandler>{}(media, index, &handler));
  return handler;
}

// Only a component is accepted here, not an instance that is already open. The new instance is
// this function's to close until the media's handler has accepted it.
ErrorCode setDataHandler(MediaRecord& media, std::int16_t index, ComponentReference component) {
  ComponentDescription description;
  if (const ErrorCode error =
          GetComponentDescription(component, &description, nullptr, nullptr, nullptr))
    return error;
  if (description.type != dataHandlerType) return wrongComponentTypeError;
  // A component is recognized by a flagsMask equal to its own reference. Anything else is taken
  // for an instance, which isn't opened and ends in noHandlerComponentError.
  const bool isInstance = static_cast<ComponentReference>(description.flagsMask) != component;
  const InstanceReference handler = isInstance ? 0 : OpenComponentInstance(component);
  if (!handler) return noHandlerComponentError;
  const ErrorCode error = Asks<MediaHandlerSetDataHandler>{}(media, index, handler);
  if (error) CloseComponentInstance(handler);
  return error;
}

void getDataHandlerDescription(Media media, std::int16_t index, FourCharacterCode* subtype,
                               CountedText name, FourCharacterCode* manufacturer) {
  // Cleared before anything can go wrong. A media without a handler leaves it at that: zeros and
  // an empty name, with no error reported.
  giveOut(subtype, 0);
  giveOut(name, 0);
  giveOut(manufacturer, 0);
  if (!media)
    reportNull(media);
  else if ((*media)->handler)
    reportMovieError(
        Asks<MediaHandlerGetDataHandlerDescription>{}(**media, index, subtype, name, manufacturer));
}

// ---- Samples -----------------------------------------------------------------------------------

ErrorCode countIfAdded(MediaRecord& media, std::int32_t answer) {
  // The whole 32-bit answer is tested before it is narrowed. Unlike Changes, this counts a change
  // only when the samples were really added.
  if (answer == noError) markChanged(media);
  return errorOf(answer);
}

/// Clients ask for sharing; handlers are asked to leave it.
std::uint16_t flagsForHandler(std::uint16_t flags) { return flags ^ sampleMayBeShared; }

// Lets the media's chosen data reference stand in for a description that names none, for the
// length of the call. If the media's index is 2 and the description's is 0, the handler sees 2 and
// the client finds 0 again afterwards.
ErrorCode addSample(MediaRecord& media, Handle data, std::int32_t offset, std::int32_t size,
                    TimeValue duration, Handle description, std::int32_t samples,
                    std::uint16_t flags, TimeValue* time) {
  // The index is read and written inside the block below, so a block too small for a
  // SampleDescription has to be refused first.
  if (bytesOf(description).size() < sizeof(SampleDescription)) return parameterError;
  const auto described = reinterpret_cast<SampleDescription**>(description);
  const bool chooses = (*described)->dataReferenceIndex == 0 && media.dataReferenceIndex != -1;
  if (chooses) (*described)->dataReferenceIndex = media.dataReferenceIndex;
  const std::int32_t answer =
      MediaHandlerAddSample(media.handler, data, offset, size, duration, description, samples,
                            flagsForHandler(flags), time);
  // Done before the answer is looked at, so the client's description is restored after a failure
  // too. The handle is followed anew, for its block may have moved during the call.
  if (chooses) (*described)->dataReferenceIndex = 0;
  return countIfAdded(media, answer);
}

// The description goes to the handler as it is, without the index that addSample would fill in.
// Its flags do get the turned bit: a client's 0 arrives with sampleMayBeShared set.
ErrorCode addSampleReference(MediaRecord& media, std::int32_t offset, std::int32_t size,
                             TimeValue duration, Handle description, std::int32_t samples,
                             std::uint16_t flags, TimeValue* time) {
  return countIfAdded(
      media, MediaHandlerAddSampleReference(media.handler, offset, size, duration, description,
                                            samples, flagsForHandler(flags), time));
}

ErrorCode addSampleReferenceTable(MediaRecord& media, Handle description, std::int32_t records,
                                  SampleReferenceRecord* table, TimeValue* time) {
  return countIfAdded(
      media, MediaHandlerAddExistingSamples(media.handler, description, records, table, time));
}

ErrorCode getSampleReferenceTable(MediaRecord& media, TimeValue time, TimeValue* sampleTime,
                                  Handle description, std::int32_t* descriptionIndex,
                                  std::int32_t room, std::int32_t* records,
                                  SampleReferenceRecord* table) {
  // The handler's request wants the table before the record count, the reverse of the order in
  // which the client gives them.
  return Asks<MediaHandlerGetSampleReferences>{}(media, time, sampleTime, description,
                                                 descriptionIndex, 0, 0, room, table, records);
}

ErrorCode timeToSample(Media media, TimeValue time, std::int32_t* sample, TimeValue* sampleTime,
                       TimeValue* duration) {
  // The Media is taken as it comes, so null is caught here. Then only the sample number is set to
  // 0; sampleTime and duration aren't touched.
  if (media)
    return reportMovieError(
        Asks<MediaHandlerTimeToSample>{}(**media, time, sample, sampleTime, duration));
  giveOut(sample, 0);
  return reportNull(media);
}

// A negative time or a duration longer than the whole media is refused without asking the handler,
// and the size answered is 0. A duration equal to the media's is accepted.
std::int32_t getDataSize(MediaRecord& media, TimeValue time, TimeValue duration) {
  std::int32_t size = 0;
  if (time < 0)
    reportMovieError(invalidTimeError);
  else if (duration > media.header.duration)
    reportMovieError(invalidDurationError);
  else
    reportMovieError(Asks<MediaHandlerGetDataSize>{}(media, time, duration, &size));
  return size;
}

// The handler's request takes two sizes, of which the maximum is the second.
ErrorCode setMaximumChunkSize(MediaRecord& media, std::int32_t size) {
  return AsksIfThereIsAHandler<MediaHandlerSetChunkSizes>{}(media, 0, size);
}

ErrorCode getMaximumChunkSize(MediaRecord& media, std::int32_t* size) {
  return AsksIfThereIsAHandler<MediaHandlerGetChunkSizes>{}(media, nullptr, size);
}

// ---- Settings ----------------------------------------------------------------------------------

ErrorCode getInputMap(MediaRecord& media, AtomContainer* out) {
  if (!out) return parameterError;
  // A media without a map answers a new, empty container rather than null. Otherwise the client
  // gets a copy, so its changes don't reach the media until setInputMap is called.
  if (!media.inputMap) return AtomContainerNew(out);
  *out = newHandleCopy(media.inputMap);
  return *out ? noError : memoryFullError;
}

// A null map removes the present one. The media keeps a copy of its own, and it is made first, so
// that a full memory leaves the old map in use.
ErrorCode setInputMap(MediaRecord& media, AtomContainer map) {
  const AtomContainer copy = map ? newHandleCopy(map) : nullptr;
  if (map && !copy) return memoryFullError;
  const AtomContainer old = std::exchange(media.inputMap, copy);
  // The handler got the old map's handle in its setup record and may still be using it, so it has
  // to hear of the new one before the old is destroyed.
  tellHandler(media.handler, MediaHandlerSetInputMap, copy);
  destroyRecord(old);
  movieOf(media).tracksChanged = true;
  markChanged(media);
  return noError;
}

std::int32_t setFlags(MediaRecord& media, std::uint32_t value, std::uint32_t mask) {
  // Only bits in the mask change. Flags 0110 with value 0101 and mask 0011 become 0101: the upper
  // two bits stay 01, the lower two are taken from the value. The handler gets value and mask, not
  // this result, and the flags stay changed even if it fails.
  media.flags = (media.flags & ~mask) | (value & mask);
  return tellHandler(media.handler, MediaHandlerSetHints, value, mask);
}

ErrorCode getFlags(MediaRecord& media, std::uint32_t* out) {
  giveOut(out, media.flags);
  return out ? noError : parameterError;
}

// Where the handler's answer is all that counts, the adapter itself stands in the table. Which
// adapter is chosen decides whether a missing handler is caught beforehand and whether the media
// is marked as changed.
constexpr Implementation operations[] = {
    reporting<MediaOpenDataHandlers, openDataHandlers>(),
    reporting<MediaCloseDataHandlers, closeDataHandlers>(),
    reporting<MediaSetDataRefIndex, setDataRefIndex>(),
    reporting<MediaGetDataRefCount>(Asks<MediaHandlerCountDataRefs>{}),
    reporting<MediaGetDataRef>(Asks<MediaHandlerGetDataRef>{}),
    // Kept: new data references and attributes don't count as changes.
    reporting<MediaAddDataRef>(Asks<MediaHandlerAddDataRef>{}),
    reporting<MediaSetDataRef, setDataRef>(),
    reporting<MediaSetDataRefAttributes>(Asks<MediaHandlerSetDataRefFlags>{}),
    answering<MediaGetDataHandler, getDataHandler>(),
    reporting<MediaSetDataHandler, setDataHandler>(),
    implements<MediaGetDataHandlerDescription, getDataHandlerDescription>(),

    answering<MediaGetSampleDescriptionCount, count<MediaHandlerCountDescriptions>>(),
    reporting<MediaGetSampleDescription>(Asks<MediaHandlerGetDescription>{}),
    reporting<MediaReplaceSampleDescription>(Changes<MediaHandlerReplaceDescription>{}),
    answering<MediaGetSampleCount, count<MediaHandlerCountSamples>>(),
    answering<MediaGetSyncSampleCount, count<MediaHandlerCountSyncSamples>>(),
    reporting<MediaSampleToTime>(Asks<MediaHandlerSampleToTime>{}),
    implements<MediaTimeToSample, timeToSample>(),
    reporting<MediaAddSample, addSample>(),
    reporting<MediaAddSampleReference, addSampleReference>(),
    reporting<MediaAddSampleReferenceTable, addSampleReferenceTable>(),
    reporting<MediaGetSampleReferenceTable, getSampleReferenceTable>(),
    reporting<MediaGetSample>(Asks<MediaHandlerGetSample>{}),
    reporting<MediaGetSampleReference>(Asks<MediaHandlerGetSampleReference>{}),
    answering<MediaGetDataSize, getDataSize>(),
    reporting<MediaSetShadowSync>(AsksIfThereIsAHandler<MediaHandlerSetShadowSync>{}),
    reporting<MediaGetShadowSync>(AsksIfThereIsAHandler<MediaHandlerGetShadowSync>{}),
    reporting<MediaSetMaximumChunkSize, setMaximumChunkSize>(),
    reporting<MediaGetMaximumChunkSize, getMaximumChunkSize>(),
    reporting<MediaSetSampleId>(Asks<MediaHandlerSetSampleId>{}),
    reporting<MediaGetSampleId>(Asks<MediaHandlerGetSampleId>{}),
    reporting<MediaFindSampleById>(Asks<MediaHandlerFindSampleById>{}),

    reporting<MediaSetHandlerProperties>(Changes<MediaHandlerSetProperties>{}),
    reporting<MediaGetHandlerProperties>(Asks<MediaHandlerGetProperties>{}),
    reporting<MediaGetInputMap, getInputMap>(),
    reporting<MediaSetInputMap, setInputMap>(),
    answering<MediaSetFlags, setFlags>(),
    reporting<MediaGetFlags, getFlags>(),
};
const OperationList mediaRequestOperations{operations};

}  // namespace
}  // namespace lumenfold
