// Small movies for tests, benchmarks and fuzzers, made through the public operations. The process
// must be a movie client (MovieClientScope). A maker whose call fails throws.
//
//   const MemoryMovie movie;                      // or: FileMovie movie(folder.spec("a.mov"));
//   const Track video = addVideoTrack(movie, {.frames = 5});
//   sampleAt(video, 60) == frameBytes({}, 1);
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/track_references.h>
#include <lumenfold/tracks.h>

#include <string>
#include <vector>

#include "support/handles.h"
#include "support/must_work.h"

namespace lumenfold {

/// At its end the movies that are left are disposed of.
struct MovieClientScope {
  MovieClientScope() { RegisterMovieClient(); }
  ~MovieClientScope() { UnregisterMovieClient(); }
  MovieClientScope(const MovieClientScope&) = delete;
};

// ---- Movies ------------------------------------------------------------------------------------

class OwnedMovie {
 public:
  explicit OwnedMovie(Movie movie = nullptr) : movie_(movie) {}
  OwnedMovie(OwnedMovie&& other) noexcept : movie_(std::exchange(other.movie_, nullptr)) {}
  ~OwnedMovie() { dispose(); }

  operator Movie() const { return movie_; }
  /// For an operation that opens one.
  Movie* place() {
    dispose();
    return &movie_;
  }
  void dispose() {
    if (movie_) MovieDispose(std::exchange(movie_, nullptr));
  }

 private:
  Movie movie_;
};

/// A data reference of handleReferenceType; the caller's.
inline Handle newHandleReference(Handle data) { return newHandle(bytesOfValue(data)); }

/// Its samples go into a handle, which lives as long as this object.
class MemoryMovie : public OwnedMovie {
 public:
  explicit MemoryMovie(std::uint32_t flags = 0) : OwnedMovie(MovieNew(flags)) {
    const Handle reference = newHandleReference(data_);
    mustWork(MovieSetDefaultDataRef(*this, reference, handleReferenceType), "a movie in memory");
    DestroyHandle(reference);
  }
  ~MemoryMovie() {
    dispose();
    DestroyHandle(data_);
  }

 private:
  Handle data_ = AllocateHandle(0);
};

/// Its samples go into a new file.
class FileMovie : public OwnedMovie {
 public:
  explicit FileMovie(const FileSpec& spec, std::uint32_t flags = createWithoutResourceFork) {
    mustWork(MovieFileCreate(&spec, 0, 0, flags | createDeletingFirst, &file_, place()), "a file");
  }
  ~FileMovie() { MovieFileClose(file_); }

  FileReference file() const { return file_; }
  /// Adds the movie to the file and closes that. The movie stays.
  void save(std::int16_t id = movieInDataFork) {
    mustWork(MovieFileAddResource(*this, file_, &id, nullptr), "saving");
    mustWork(MovieFileClose(std::exchange(file_, 0)), "closing");
  }

 private:
  FileReference file_ = 0;
};

/// Null, and the error, when it doesn't open.
inline OwnedMovie openMovie(const FileSpec& spec, std::uint32_t flags = 0,
                            ErrorCode* error = nullptr) {
  OwnedMovie movie;
  FileReference file = 0;
  ErrorCode result = MovieFileOpen(&spec, &file, FilePermission::read);
  if (!result) result = MovieNewFromFile(movie.place(), file, nullptr, nullptr, flags, nullptr);
  MovieFileClose(file);
  if (error) *error = result;
  return movie;
}

// ---- Samples -----------------------------------------------------------------------------------

/// The media's data handlers must be open.
template <typename Description>
void addSamples(Media media, const Description& description, std::string_view bytes,
                TimeValue durationPerSample, std::int32_t count = 1, std::uint16_t flags = 0) {
  mustWork(MediaAddSample(media, TestHandle(bytes), 0, static_cast<std::int32_t>(bytes.size()),
                          durationPerSample, TestHandle(bytesOfValue(description)), count, flags,
                          nullptr),
           "adding samples");
}

/// A track that shows all that `fill(media)` adds.
template <typename Fill>
Track addTrack(Movie movie, FourCharacterCode type, TimeScale scale, int width, int height,
               Fill fill) {
  const Track track = MovieNewTrack(movie, width * fixedOne, height * fixedOne,
                                    type == soundMediaType ? fullMovieVolume : 0);
  const Media media = TrackNewMedia(track, type, scale, nullptr, 0);
  mustWork(TakeMovieError(), "a new media");
  mustWork(MediaOpenDataHandlers(media), "opening the data");
  fill(media);
  mustWork(MediaCloseDataHandlers(media), "closing the data");
  if (const TimeValue duration = MediaGetDuration(media))
    mustWork(TrackInsertMedia(track, 0, 0, duration, fixedOne), "inserting the media");
  return track;
}

inline std::string mediaSampleAt(Media media, TimeValue time) {
  const TestHandle data;
  std::int32_t size = 0;
  mustWork(MediaGetSample(media, data, 0, &size, time, nullptr, nullptr, nullptr, nullptr, 1,
                          nullptr, nullptr),
           "reading a sample");
  return data.bytes().substr(0, size);
}

/// The bytes of the sample that a track shows at a time; empty when it shows none.
inline std::string sampleAt(Track track, TimeValue time) {
  const TimeValue mediaTime = TrackMapToMediaTimeAnywhere(time, track);
  return mediaTime < 0 ? "" : mediaSampleAt(TrackGetMedia(track), mediaTime);
}

// ---- Video: uncompressed frames, each of one colour --------------------------------------------

struct TestVideo {
  int frames = 10;
  TimeValue frameDuration = 60;
  TimeScale timeScale = 600;
  std::int16_t width = 8, height = 6;
  int syncEvery = 1;
  std::uint8_t blue = 0;  // tells one track's frames from another's
};

/// Frames count from 0. The colour is 0xRRGGBB, and differs from frame to frame.
inline std::uint32_t frameColor(const TestVideo& video, int frame) {
  return (40u + frame * 20u) % 256 << 16 | frame % 251u << 8 | video.blue;
}

inline std::string frameBytes(const TestVideo& video, int frame) {
  const std::uint32_t color = frameColor(video, frame);
  const char pixel[] = {'\xFF', char(color >> 16), char(color >> 8), char(color)};
  std::string bytes;
  for (int i = 0; i < video.width * video.height; ++i) bytes.append(pixel, sizeof pixel);
  return bytes;
}

inline ImageDescription describeVideo(const TestVideo& video) {
  ImageDescription description = {};
  description.size = sizeof description;
  description.codecType = "raw "_4cc;
  description.width = video.width;
  description.height = video.height;
  description.horizontalResolution = description.verticalResolution = 72 * fixedOne;
  description.frameCount = 1;
  description.depth = 32;
  description.colorTableId = noColorTableId;
  return description;
}

inline Track addVideoTrack(Movie movie, const TestVideo& video = {}) {
  return addTrack(
      movie, videoMediaType, video.timeScale, video.width, video.height, [&](Media media) {
        for (int frame = 0; frame < video.frames; ++frame)
          addSamples(media, describeVideo(video), frameBytes(video, frame), video.frameDuration, 1,
                     frame % video.syncEvery == 0 ? 0 : sampleNotSync);
      });
}

// ---- Sound: one channel of 16 bits, a sawtooth -------------------------------------------------

struct TestSound {
  int frames = 8000;
  TimeScale rate = 8000;
  int framesAtOnce = 2000;
};

inline std::int16_t soundValue(int frame) {
  return static_cast<std::int16_t>(frame * 97 % 16001 - 8000);
}

/// As they are stored: big-endian.
inline std::string soundBytes(int first, int count) {
  std::string bytes;
  for (int frame = first; frame < first + count; ++frame)
    bytes += {char(soundValue(frame) >> 8), char(soundValue(frame))};
  return bytes;
}

inline SoundDescription describeSound(const TestSound& sound) {
  SoundDescription description = {};
  description.size = sizeof description;
  description.format = "twos"_4cc;
  description.channelCount = 1;
  description.sampleSize = 16;
  description.sampleRate = static_cast<std::uint32_t>(sound.rate) << 16;
  return description;
}

inline Track addSoundTrack(Movie movie, const TestSound& sound = {}) {
  return addTrack(movie, soundMediaType, sound.rate, 0, 0, [&](Media media) {
    for (int first = 0; first < sound.frames; first += sound.framesAtOnce) {
      const int count = std::min(sound.framesAtOnce, sound.frames - first);
      addSamples(media, describeSound(sound), soundBytes(first, count), 1, count);
    }
  });
}

// ---- Tracks that feed others --------------------------------------------------------------------

/// Samples that mean nothing to their own handler.
inline Track addGenericTrack(Movie movie, const std::vector<std::string>& samples,
                             TimeValue durationEach, FourCharacterCode format = 0) {
  const SampleDescription description = {sizeof description, format};
  return addTrack(movie, genericMediaType, 600, 0, 0, [&](Media media) {
    for (const std::string& sample : samples) addSamples(media, description, sample, durationEach);
  });
}

inline void connectInput(Track track, Track source, FourCharacterCode type) {
  std::int32_t index = 0;
  mustWork(TrackAddReference(track, source, inputSourceReferenceType, &index), "a reference");
  AtomContainer map = nullptr;
  AtomReference input = 0;
  const std::uint32_t storedType = __builtin_bswap32(type);
  MediaGetInputMap(TrackGetMedia(track), &map);  // with the inputs that it has
  if (!map) AtomContainerNew(&map);
  AtomInsertChild(map, rootAtom, inputAtomType, index, 0, 0, nullptr, &input);
  AtomInsertChild(map, input, inputTypeAtomType, 1, 0, sizeof storedType, &storedType, nullptr);
  MediaSetInputMap(TrackGetMedia(track), map);
  AtomContainerDispose(map);
}

/// Adds a track whose samples are an input of the given one.
inline void addInput(Track track, FourCharacterCode type, const std::vector<std::string>& samples,
                     TimeValue durationEach) {
  connectInput(track, addGenericTrack(TrackGetMovie(track), samples, durationEach), type);
}

// ---- Playing ------------------------------------------------------------------------------------

/// On a stopped clock; `look` runs after each task.
template <typename Look>
void playFor(Movie movie, int milliseconds, int step, Look look) {
  for (int passed = 0; passed < milliseconds; passed += step) {
    TaskMovies(movie, 0);
    platform::letTimePass(0);
    look();
    platform::letTimePass(step);
  }
}
inline void playFor(Movie movie, int milliseconds, int step = 20) {
  playFor(movie, milliseconds, step, [] {});
}

inline void setLooping(Movie movie) {
  TimeBaseSetFlags(MovieGetTimeBase(movie), timeBaseLoops);
  for (std::int32_t index = 1; index <= MovieGetTrackCount(movie); ++index)
    MediaHandlerSetHints(MediaGetHandler(TrackGetMedia(MovieGetTrackByIndex(movie, index))),
                         hintLooping, hintLooping);
}

}  // namespace lumenfold
