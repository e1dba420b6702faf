// What the handlers' tests and their fuzzer share.
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/media_samples.h>
#include <lumenfold/movie_atoms.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/track_references.h>

#include <vector>

#include "support/test_movies.h"

namespace lumenfold {

/// A handle for a scope.
class TestHandle {
 public:
  explicit TestHandle(std::string_view bytes = "") : handle_(newHandle(bytes)) {}
  ~TestHandle() { DestroyHandle(handle_); }
  TestHandle(const TestHandle&) = delete;
  operator Handle() const { return handle_; }
  std::string bytes() const { return contentsOf(handle_); }

 private:
  Handle handle_;
};

template <typename Record>
std::string bytesOfValue(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

inline std::string noiseBytes(std::size_t size, std::uint32_t seed = 1) {
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

inline std::string locatorOf(const FileSpec& spec) {
  Handle locator = nullptr;
  mustWork(NewFileLocatorFromSpec(&spec, &locator), "a locator");
  const std::string bytes = contentsOf(locator);
  DestroyHandle(locator);
  return bytes;
}

inline OwnedInstance openDataHandler(FourCharacterCode type, const std::string& reference) {
  OwnedInstance handler(OpenFirstMatchingInstance(dataHandlerType, type));
  mustWork(DataHandlerSetDataRef(handler, TestHandle(reference)), "setting a data reference");
  return handler;
}

/// The media's 'minf' atom.
inline std::string informationOf(Media media) {
  const TestHandle output;
  AtomWriter writer = {output};
  mustWork(AtomWriterBegin(&writer, false, false), "a writer");
  mustWork(MediaHandlerWriteInformation(MediaGetHandler(media), &writer), "writing 'minf'");
  return output.bytes().substr(0, writer.fill);
}

inline std::int32_t readInformation(Media media, std::string_view minf) {
  const TestHandle input(minf);
  AtomReaderCursor cursor = {input, 0, static_cast<std::uint32_t>(minf.size())};
  return MediaHandlerReadInformation(MediaGetHandler(media), &cursor, media);
}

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

inline void connectInput(Track track, Track source, FourCharacterCode type) {
  std::int32_t index = 0;
  mustWork(TrackAddReference(track, source, inputSourceReferenceType, &index), "a reference");
  AtomContainer map = nullptr;
  AtomReference input = 0;
  const std::uint32_t storedType = __builtin_bswap32(type);
  AtomContainerNew(&map);
  AtomInsertChild(map, rootAtom, inputAtomType, index, 0, 0, nullptr, &input);
  AtomInsertChild(map, input, inputTypeAtomType, 1, 0, sizeof storedType, &storedType, nullptr);
  MediaSetInputMap(TrackGetMedia(track), map);
  AtomContainerDispose(map);
}

/// Adds a track whose samples are an input of the given one.
inline void addInput(Track track, FourCharacterCode type, const std::vector<std::string>& samples,
                     TimeValue durationEach) {
  const Track source =
      addTrack(TrackGetMovie(track), genericMediaType, 600, 0, 0, [&](Media media) {
        for (const std::string& sample : samples)
          addSamples(media, SampleDescription{16}, sample, durationEach);
      });
  connectInput(track, source, type);
}

inline void setLooping(Movie movie) {
  TimeBaseSetFlags(MovieGetTimeBase(movie), timeBaseLoops);
  for (std::int32_t index = 1; index <= MovieGetTrackCount(movie); ++index)
    MediaHandlerSetHints(MediaGetHandler(TrackGetMedia(MovieGetTrackByIndex(movie, index))),
                         hintLooping, hintLooping);
}

}  // namespace lumenfold
