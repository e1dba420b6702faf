/*
 * Makes the examples' film on first use and opens movies for playing. sampleFilm has writeFilm
 * create the file under a temporary name, fill a video and a sound track and store the movie in
 * it. addTrack does what both tracks have in common and calls addPictures or addMusic for the
 * media. Steps that go through check end the program when they fail, so later steps can build on
 * them.
 */
#include "support/film.h"

#include <lumenfold/lumenfold.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "support/lanterns.h"

namespace examples {
namespace {

using namespace lumenfold;
using namespace lanterns;

// The order is top, left, bottom, right, so the height comes before the width.
constexpr Rectangle bounds{0, 0, height, width};
// Divisible by the frame rate: a frame lasts 600 / 20 = 30 units, and 200 frames make 6000 units,
// or ten seconds.
constexpr TimeScale videoScale = 600;
constexpr int keyFrameRate = 4;  // the lanterns' faint glow leaves trails over longer runs

/// A track that shows all that `fill` adds to its media.
void addTrack(Movie movie, FourCharacterCode type, TimeScale scale, void (*fill)(Media)) {
  // A sound track has a volume and no size; a picture track has a size, in fixed point, and no
  // volume.
  const bool isSound = type == soundMediaType;
  const Track track = isSound ? MovieNewTrack(movie, 0, 0, fullMovieVolume)
                              : MovieNewTrack(movie, width * fixedOne, height * fixedOne, 0);
  const Media media = TrackNewMedia(track, type, scale, nullptr, 0);
  // The media takes samples between opening and closing. Its duration is known only after `fill`,
  // so the insertion into the track comes last.
  check(MediaOpenDataHandlers(media), "A track can't be made");
  fill(media);
  check(MediaCloseDataHandlers(media), "A track can't be written");
  check(TrackInsertMedia(track, 0, 0, MediaGetDuration(media), fixedOne),
        "A track can't be filled");
}

void drawFrame(const PixelMap& map, double time) {
  // Rows are copied one by one because the map's rows may be longer than 4 * width bytes. In
  // little-endian memory 0x00RRGGBB lies as blue, green, red, 0, the order of the bgra map.
  const std::vector<std::uint32_t> picture = pictureAt(time);
  for (int y = 0; y < height; ++y)
    std::memcpy(map.base + y * map.bytesPerRow(), &picture[y * width], 4 * width);
}

void addPictures(Media media) {
  constexpr std::uint16_t flags = compressFlag::keepSourceAsPrevious;
  DrawingPort* world = nullptr;
  check(NewOffscreenWorld(&world, pixelFormat::bgra, &bounds, nullptr, nullptr, 0), "No memory");
  PixelMap** const map = GetOffscreenPixelMap(world);
  // drawFrame writes through the map's base address, so the pixels must stay where they are for
  // the whole loop.
  LockOffscreenPixels(map);

  ImageSequence sequence;
  std::int32_t size = 0;
  const Handle description = AllocateHandle(0);
  check(BeginCompressionSequence(&sequence, map, nullptr, &bounds, nullptr, 24, "cvid"_4cc,
                                 CodecChoiceAny, highestQuality, highestQuality, keyFrameRate,
                                 nullptr, flags, reinterpret_cast<ImageDescription**>(description)),
        "There is no compressor");
  // The estimate sizes one buffer for the largest possible frame. RunCompressionFrame then puts
  // the real length of each frame into `size`, and that many bytes are added to the media.
  EstimateMaxCompressedSize(map, &bounds, 24, highestQuality, "cvid"_4cc, CodecChoiceAny, &size);
  const Handle frame = AllocateHandle(size);
  LockHandle(frame);
  for (int number = 0; number < seconds * framesPerSecond; ++number) {
    drawFrame(**map, 1.0 * number / framesPerSecond);
    std::uint8_t similarity = 0;  // stays 0 for a key frame
    check(RunCompressionFrame(sequence, map, &bounds, flags, *frame, &size, &similarity, nullptr),
          "A frame can't be compressed");
    check(MediaAddSample(media, frame, 0, size, videoScale / framesPerSecond, description, 1,
                         similarity ? sampleNotSync : 0, nullptr),
          "A frame can't be written");
  }
  // The sequence goes first, since it was set up with the world's map and the description.
  DisposeImageSequence(sequence);
  DestroyHandle(frame);
  DestroyHandle(description);
  DisposeOffscreenWorld(world);
}

void addMusic(Media media) {
  const std::vector<std::int16_t> samples = music();
  // 10 * 22050 pairs of two 16-bit values make 882000 bytes. They are added in one call as 220500
  // samples, each lasting one unit of the sound's time scale.
  const auto size = static_cast<std::int32_t>(samples.size() * sizeof samples[0]);
  const Handle data = AllocateHandle(size), description = AllocateHandle(sizeof(SoundDescription));
  std::memcpy(*data, samples.data(), size);
  *static_cast<SoundDescription*>(*description) = {.size = sizeof(SoundDescription),
                                                   .format = "sowt"_4cc,
                                                   .channelCount = 2,
                                                   .sampleSize = 16,
                                                   .sampleRate = soundRate << 16};
  check(MediaAddSample(media, data, 0, size, 1, description, seconds * soundRate, 0, nullptr),
        "The sound can't be written");
  DestroyHandle(description);
  DestroyHandle(data);
}

void writeFilm(const std::string& path) {
  FileSpec spec;
  MakeFileSpec(0, 0, CountedString(path), &spec);
  FileReference file;
  Movie movie;
  check(
      MovieFileCreate(&spec, 0, 0, createDeletingFirst | createWithoutResourceFork, &file, &movie),
      "The film's file can't be made");
  addTrack(movie, videoMediaType, videoScale, addPictures);
  addTrack(movie, soundMediaType, soundRate, addMusic);
  // The file is created without a resource fork, so the movie itself has to go into the data fork,
  // beside its samples.
  std::int16_t place = movieInDataFork;
  check(MovieFileAddResource(movie, file, &place, nullptr), "The film can't be saved");
  check(MovieFileClose(file), "The film can't be saved");
  MovieDispose(movie);
}

}  // namespace

void check(int result, const char* what) {
  // The text gets its full stop here, after the error number. A condition can be passed as well:
  // true counts as error 1.
  if (result == 0) return;
  std::fprintf(stderr, "%s (error %d).\n", what, result);
  std::exit(1);
}

Movie openMovie(const std::string& path) {
  FileSpec spec;
  FileReference file;
  Movie movie = nullptr;
  MakeFileSpec(0, 0, CountedString(std::filesystem::absolute(path).string()), &spec);
  check(MovieFileOpen(&spec, &file, FilePermission::read), "The file can't be opened");
  check(MovieNewFromFile(&movie, file, nullptr, nullptr, newMovieActive | newMovieWithoutAsking,
                         nullptr),
        "The file holds no movie that can be played");
  // The file is needed only until the movie has been read from it; the caller goes on with the
  // movie alone.
  MovieFileClose(file);
  return movie;
}

std::string sampleFilm() {
  const std::string path = std::filesystem::absolute("lanterns.mov");
  if (std::filesystem::exists(path)) return path;
  std::printf("Making %s\n", path.c_str());
  // Making the film takes a while, and without the flush a piped output would show the message
  // only afterwards.
  std::fflush(stdout);
  // So that half a film is never taken for a whole one, also when the players start together.
  const std::string part = path + "." + std::to_string(getpid()) + ".part";
  // If this fails, the program ends before the rename and the next start makes the film anew. The
  // process number keeps two programs from writing to the same part.
  writeFilm(part);
  std::filesystem::rename(part, path);
  return path;
}

}  // namespace examples
