// A media's 'minf' atom comes with a movie. Whatever it says, its samples can be asked for and
// played. The first byte chooses the kind of media; all data references lead to the same noise.

#include <lumenfold/lumenfold.h>

#include <cstdlib>

#include "handlers/media_tools.h"

using namespace lumenfold;

// Builds a movie with one track whose media takes its information from the input, asks that
// media's handler for samples, sizes and boundaries at several times, and then plays it in both
// directions. The results of these queries are not examined; the calls only have to return.
// Library, noise and world are made once and shared by all runs.
static void askForSamples(Media media, TimeValue time) {
  const InstanceReference handler = MediaGetHandler(media);
  const TestHandle data, description;
  SampleReferenceRecord runs[4];
  std::int32_t number = 0;
  MediaGetSample(media, data, 100000, &number, time, nullptr, nullptr, description, nullptr, 100,
                 nullptr, nullptr);
  MediaHandlerGetSampleReferences(handler, time, nullptr, nullptr, nullptr, 0, 50, 4, runs,
                                  &number);
  MediaHandlerGetDataSize(handler, time, 1000, &number);
  MediaHandlerGetSyncTime(handler, time, &number);
  for (const std::uint16_t flags : {boundaryOfSample, boundaryOfSyncSample, boundaryOfDescription})
    for (const FixedPoint rate : {fixedOne, -fixedOne})
      MediaHandlerFindBoundary(handler, flags, time, rate, &number, 0, 0);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  static const platform::StoppedClock clock;
  static const bool started = LibraryInitialize(0) >= 0 && RegisterMovieClient() == noError;
  static const TestHandle noise(noiseBytes(20000));
  static DrawingPort* world = nullptr;
  constexpr Rectangle bounds = {0, 0, 8, 8};
  if (!started || (!world && NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0)))
    std::abort();
  if (size == 0) return 0;

  constexpr FourCharacterCode types[] = {videoMediaType, soundMediaType, genericMediaType};
  const OwnedMovie movie(MovieNew(newMovieActive));
  MovieSetPortAndDevice(movie, world, nullptr);
  // The reference holds the value of the noise handle, not the noise itself, so the noise has to
  // outlive the movie and is static.
  const TestHandle reference(bytesOfValue(Handle(noise)));
  const Track track = MovieNewTrack(movie, 8 * fixedOne, 8 * fixedOne, fullMovieVolume);
  const Media media = TrackNewMedia(track, types[bytes[0] % std::size(types)], 8000, reference,
                                    handleReferenceType);
  if (readInformation(media, {reinterpret_cast<const char*>(bytes + 1), size - 1}) != noError)
    return 0;
  // The number of references is not asked for; the first index that is refused ends the loop. With
  // three references, 1 to 3 are set and 4 stops it.
  for (std::int16_t index = 1;
       MediaSetDataRef(media, index, reference, handleReferenceType) == noError;)
    ++index;

  for (const TimeValue time : {0, 70, 999}) askForSamples(media, time);
  // Replaces whatever duration the atom led to, so that the 1000 units inserted next match it; at
  // 8000 units a second they last an eighth of a second.
  MediaSetDuration(media, 1000);
  TrackInsertMedia(track, 0, 0, 1000, fixedOne);
  for (const FixedPoint rate : {fixedOne, -fixedOne}) {
    MovieSetRate(movie, rate);
    playFor(movie, 80, 40);
  }
  return 0;
}
