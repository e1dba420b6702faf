// The importers and the run-length codec are in the library, but a client that wants them registers
// them. This one makes a movie of numbered JPEG files, turns that into a run-length movie, and
// shows the frames of both, one row each.

#include <lumenfold/graphic_importers.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/run_length_codec.h>
#include <sys/resource.h>

#include "support/film.h"
#include "support/showing.h"

using namespace lumenfold;
using examples::check;

// Imports three JPEG files as a movie, draws each slide into an offscreen world, compresses it
// into a second movie, and shows both as rows of pictures. A slide lasts one second in either
// movie, so every stage finds it at its number times second. Components are looked up by type, so
// registerComponents has to run before the import and the compression. main owns the handle with
// the second movie's samples and keeps it until that movie is gone.
constexpr int slideCount = 3, width = 256, height = 144;
// The order is top, left, bottom, right, so the height stands before the width.
constexpr Rectangle bounds{0, 0, height, width};
constexpr TimeValue second = defaultMovieTimeScale;

/// The codec has no description of itself, and the image manager passes over those without one.
static Word runLengthEntry(const ComponentParamBlock* request, Word storage) {
  // Only the question for information is answered here; every other request goes on to the codec
  // unchanged.
  if (request->selector != CodecGetInfo.selector) return RLE_CDComponentDispatch(request, storage);
  // The name below begins with its length: \x0A is ten, for the ten characters of "Run-length".
  constexpr std::uint32_t everyDepth = 0x7FF;
  *fromWord<CodecInfoRecord*>(request->arguments[0]) = {.name = "\x0ARun-length",
                                                        .decompressionFlags = codecFlag::temporal,
                                                        .compressionFlags = codecFlag::temporal,
                                                        .formatFlags = everyDepth};
  return noError;
}

static void registerComponents() {
  const auto add = [](ComponentDescription description, ComponentRoutine entry) {
    RegisterComponentEntry(&description, entry, 0, nullptr, nullptr, nullptr);
  };
  // Without the flag it wouldn't be found for delta frames.
  add({compressorType, runLengthCodecType, 0, codecFlag::temporal}, runLengthEntry);
  // The same entry serves for compressing and decompressing, as a request says by its selector
  // what it wants.
  add({decompressorType, runLengthCodecType, 0, codecFlag::temporal}, runLengthEntry);
  add({graphicImporterType, graphicImporterType}, ImportGraphicComponentDispatch);
  add({graphicImporterType, "jpeg"_4cc, 0, importerValidates}, ImportJFIFComponentDispatch);
  // With the flags, MovieNewFromFile opens JPEG files, too.
  add({movieImporterType, graphicImporterType, 0, importsFiles | importsInPlace},
      EatGraphicComponentDispatch);
}

/// Every slide's file stays open, twice: without this, some 500 slides would be the most.
static void allowManyOpenFiles() {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  // A process may raise its soft limit as far as the hard one without special rights.
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

static Movie importSlides() {
  const OwnedInstance importer(OpenFirstMatchingInstance(movieImporterType, graphicImporterType));
  ImageFileSetSequenceEnabled(importer, true);  // the first file brings the others along
  // A duration of 1 in a time scale of 1 is one second for each slide. drawSlide and showRow rely
  // on that when they multiply by second.
  ImageFileSetSampleDuration(importer, 1, 1);
  FileSpec first;
  MakeFileSpec(0, 0, CountedString(EXAMPLES_FOLDER "/movies/slides/slide1.jpg"), &first);
  const Movie movie = MovieNew(newMovieActive);
  Track track;
  TimeValue added;
  std::uint32_t flags;
  check(MovieImportFromFile(importer, &first, movie, nullptr, &track, 0, &added, 0, &flags),
        "The slides can't be imported");
  return movie;
}

static void drawSlide(Movie movie, int number, DrawingPort* port, const Rectangle& place) {
  MovieSetPortAndDevice(movie, port, nullptr);
  MovieSetBox(movie, &place);
  // Port, box and time have to be set before the turn, since it is TaskMovies that draws. Its
  // failures are asked for afterwards, from the tracks.
  MovieSetTimeValue(movie, number * second);
  TaskMovies(movie, 0);
  check(MovieGetTrackIdleError(movie, nullptr), "A slide can't be drawn");
}

/// Its samples lie in the handle.
static Movie recompress(Movie slides, Handle samples) {
  const Movie movie = MovieNew(newMovieActive);
  Handle reference = nullptr;
  NewHandleFromBytes(&samples, &reference, sizeof samples);
  const Track track = MovieNewTrack(movie, width * fixedOne, height * fixedOne, 0);
  // This media counts in whole seconds, so a sample's duration of 1 matches the imported slides.
  const Media media = TrackNewMedia(track, videoMediaType, 1, reference, handleReferenceType);
  check(MediaOpenDataHandlers(media), "A track can't be made");

  DrawingPort* world = nullptr;
  check(NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0), "No memory");
  PixelMap** const pixels = GetOffscreenPixelMap(world);
  LockOffscreenPixels(pixels);
  // The description starts empty and is filled in by the compressor. The frame gets 8 bytes a
  // pixel, twice the raw 32 bits, because run-length data can outgrow the picture it stands for.
  const Handle description = AllocateHandle(0), frame = AllocateHandle(8 * width * height);
  const auto described = reinterpret_cast<ImageDescription**>(description);
  // The compressor writes through the bare address *frame, so the block mustn't move meanwhile.
  LockHandle(frame);
  for (int number = 0; number < slideCount; ++number) {
    drawSlide(slides, number, world, bounds);
    check(
        CompressStillImage(pixels, &bounds, losslessQuality, runLengthCodecType, described, *frame),
        "A slide can't be compressed");
    // Only the first dataSize bytes of the roomy buffer hold the slide, and that number changes
    // from slide to slide. Each is compressed as a still picture and needs none before it, so the
    // flags are 0.
    check(MediaAddSample(media, frame, 0, (*described)->dataSize, 1, description, 1, 0, nullptr),
          "A slide can't be stored");
  }
  MediaCloseDataHandlers(media);
  // slideCount serves as a duration here: three samples of one unit each make 3.
  TrackInsertMedia(track, 0, 0, slideCount, fixedOne);

  // The slides were last drawn into this world, and main still uses that movie, so it has to let
  // go of the port before the world is disposed of.
  MovieSetPortAndDevice(slides, nullptr, nullptr);
  DisposeOffscreenWorld(world);
  for (const Handle handle : {frame, description, reference}) DestroyHandle(handle);
  return movie;
}

static void showRow(Movie movie, int row) {
  for (int number = 0; number < slideCount; ++number) {
    Rectangle place = bounds;
    // Slides go across and movies down: the third slide of the second row lands at 512, 144.
    OffsetRectangle(&place, number * width, row * height);
    RecordedPicture** const picture = MovieGetPictureAtTime(movie, number * second);
    PlayPictureInRect(picture, &place);
    // Every call makes a new picture that belongs to the caller, so it is freed in each turn.
    DestroyHandle(asHandle(picture));
  }
}

int main() {
  platform::desktop::setMode({.width = slideCount * width, .height = 2 * height});
  check(LibraryInitialize(0), "The library doesn't start");
  check(RegisterMovieClient(), "The library takes no client");
  registerComponents();
  allowManyOpenFiles();

  const Handle samples = AllocateHandle(0);
  const Movie slides = importSlides();
  const Movie runLength = recompress(slides, samples);
  showRow(slides, 0);
  showRow(runLength, 1);
  examples::showPicture("optional_components");

  MovieDispose(runLength);
  MovieDispose(slides);
  // The samples go after the movie that reads them.
  DestroyHandle(samples);
  LibraryTerminate();
}
