// Pans across the film, and fades its music in after a second. What steers a track is another one's
// samples: here matrices, and degrees of loudness.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/loudspeaker.h>

#include <optional>

#include "support/film.h"
#include "support/showing.h"

using namespace lumenfold;
using examples::check;

constexpr TimeValue second = defaultMovieTimeScale, step = second / 50;

/// From a time on, each value counts for a step.
template <typename Value>
static void steer(Track track, FourCharacterCode type, TimeValue start,
                  const std::vector<Value>& values) {
  const auto count = static_cast<std::int32_t>(values.size()), size = count * int{sizeof(Value)};
  const SampleDescription plain{.size = sizeof plain};
  Handle memory = AllocateHandle(0), reference = nullptr, description = nullptr, data = nullptr;
  NewHandleFromBytes(&memory, &reference, sizeof memory);  // the samples stay there
  NewHandleFromBytes(&plain, &description, sizeof plain);
  NewHandleFromBytes(values.data(), &data, size);

  const Track source = MovieNewTrack(TrackGetMovie(track), 0, 0, 0);
  const Media media =
      TrackNewMedia(source, genericMediaType, second, reference, handleReferenceType);
  check(MediaOpenDataHandlers(media), "There is no room for samples");
  check(MediaAddSample(media, data, 0, size, step, description, count, 0, nullptr), "No samples");
  check(MediaCloseDataHandlers(media), "The samples can't be kept");
  check(TrackInsertMedia(source, start, 0, count * step, fixedOne), "The samples can't be shown");
  for (const Handle each : {reference, description, data}) DestroyHandle(each);

  // The track refers to its source, and its input map says what the samples mean.
  std::int32_t place = 0;
  AtomContainer map = nullptr;
  AtomReference input = 0;
  const std::uint32_t stored = __builtin_bswap32(type);
  check(TrackAddReference(track, source, inputSourceReferenceType, &place), "No reference");
  check(MediaGetInputMap(TrackGetMedia(track), &map), "No input map");
  AtomInsertChild(map, rootAtom, inputAtomType, place, 0, 0, nullptr, &input);
  AtomInsertChild(map, input, inputTypeAtomType, 1, 0, sizeof stored, &stored, nullptr);
  check(MediaSetInputMap(TrackGetMedia(track), map), "The input map can't be kept");
  AtomContainerDispose(map);
}

int main() {
  platform::desktop::setMode({.width = 512, .height = 288});
  check(LibraryInitialize(0), "The library doesn't start");
  check(RegisterMovieClient(), "The library takes no client");
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  const Movie film = examples::openMovie(examples::sampleFilm());
  const Track pictures = MovieGetTrackByIndex(film, 1), music = MovieGetTrackByIndex(film, 2);

  std::vector<TransformMatrix> pan(500, identityMatrix);  // the film's ten seconds
  for (int i = 0; i < 500; ++i) {
    ScaleMatrixAbout(&pan[i], 2 * fixedOne, 2 * fixedOne, 0, 0);
    OffsetMatrix(&pan[i], -512 * fixedOne / 500 * i, -200 * fixedOne);
  }
  steer(pictures, matrixInput, 0, pan);  // it shows where the picture is at rest

  std::vector<std::int16_t> fade;
  for (int i = 0; i < 100; ++i) fade.push_back(static_cast<std::int16_t>(256 * i / 100));
  check(TrackDeleteSegment(music, 0, second), "The music can't be cut");
  check(TrackInsertEmptySegment(music, 0, second), "The music can't wait");
  steer(music, gainInput, second, fade);  // behind it, the music has its full volume

  std::optional<platform::StoppedClock> inNoTime;  // when nobody watches
  if (!platform::desktop::hasDisplay()) inNoTime.emplace();
  const platform::SoundListener listener;
  check(MovieStart(film), "The film doesn't start");
  for (int saved = 0; !MovieIsDone(film); SleepAndPumpMessages(10, 0)) {
    TaskMovies(film, 0);
    if (inNoTime && MovieGetTime(film, nullptr) >= (5 * saved + 2) * second)
      examples::savePicture("pan_and_fade_" + std::to_string(++saved));
  }
  if (inNoTime && listener.save("pan_and_fade.wav")) std::puts("Saved pan_and_fade.wav");
  MovieDispose(film);
  ReleaseColorDrawingPort(&screen);
  LibraryTerminate();
}
