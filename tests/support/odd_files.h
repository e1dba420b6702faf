// Movies that are well formed and odd only in what they mean, as a stranger may write them: numbers
// that multiply, and things that name each other or the library's own.
#pragma once

#include <lumenfold/file_locators.h>

#include <algorithm>
#include <string>
#include <vector>

#include "resource_compiler.h"
#include "support/handles.h"
#include "support/stored_atoms.h"

namespace odd {

using namespace stored;

// ---- Parts -------------------------------------------------------------------------------------

/// Chunks that all lie at one offset of the movie's own file.
struct Media {
  std::string type = "vide", description;
  int timeScale = 600, sampleDuration = 60;
  int chunks = 1, samplesInChunk = 1, sampleSize = 4;
  int offset = 8;
  int dataReferences = 1;

  int samples() const { return chunks * samplesInChunk; }
  int duration() const { return samples() * sampleDuration; }
};

inline std::string repeated(int count, const std::string& bytes) {
  std::string all;
  all.reserve(bytes.size() * static_cast<std::size_t>(count));
  for (int i = 0; i < count; ++i) all += bytes;
  return all;
}

inline std::string imageDescription(const std::string& codec, int width, int height,
                                    int dataSize = 0) {
  return longs({86}) + codec + longs({0, 1, 0, 0, 0, 0, width << 16 | height, 72 << 16, 72 << 16}) +
         longs({dataSize}) + word(1) + std::string(32, 0) + word(32) + word(-1);
}

inline std::string soundDescription() {
  return longs({36}) + "twos" + longs({0, 1, 0, 0, 2 << 16 | 16, 0, 44100 << 16});
}

inline std::string atomOf(const Media& media) {
  const std::string table =
      atom("stsd", longs({0, 1}) + media.description) +
      atom("stts", longs({0, 1, media.samples(), media.sampleDuration})) +
      atom("stsc", longs({0, 1, 1, media.samplesInChunk, 1})) +
      atom("stsz", longs({0, media.sampleSize, media.samples()})) +
      atom("stco", longs({0, media.chunks}) + repeated(media.chunks, longs({media.offset})));
  const std::string header = media.type == "vide" ? atom("vmhd", longs({1, 0, 0}))
                             : media.type == "soun"
                                 ? atom("smhd", longs({0, 0}))
                                 : atom("gmhd", atom("gmin", longs({0, 0, 0, 0})));
  const std::string references =
      longs({0, media.dataReferences}) + repeated(media.dataReferences, atom("alis", longs({1})));
  return atom("mdia", atom("mdhd", longs({0, 1, 2, media.timeScale, media.duration(), 0})) +
                          atom("hdlr", longs({0}) + "mhlr" + media.type + longs({0, 0, 0})) +
                          atom("minf", header + atom("dinf", atom("dref", references)) +
                                           atom("stbl", table)));
}

/// Sixteen by sixteen, at full volume, for one second of a movie.
inline std::string track(int id, const std::string& parts) {
  return atom("trak", atom("tkhd", longs({15, 1, 2, id, 0, 600, 0, 0, 0, 0x1000000}) + identity() +
                                       longs({16 << 16, 16 << 16})) +
                          parts);
}

inline std::string movie(const std::string& tracks) {
  return atom("moov", movieHeader(600) + tracks);
}

/// A frame of Cinepak without strips, which leaves the picture as it is.
inline std::string emptyFrame() { return longs({10}) + std::string(6, 0); }

struct Resource {
  std::string type;
  std::int16_t id;
  std::string data;
};

/// Behind some samples.
inline std::string resourceFile(const std::vector<Resource>& resources) {
  lumenfold::resource_compiler::ResourceCompiler compiler;
  for (const Resource& each : resources)
    compiler.add({.type = lumenfold::FourCharacterCode(
                      std::uint8_t(each.type[0]) << 24 | std::uint8_t(each.type[1]) << 16 |
                      std::uint8_t(each.type[2]) << 8 | std::uint8_t(each.type[3])),
                  .id = each.id,
                  .data = {each.data.begin(), each.data.end()}});
  const std::string samples = atom("mdat", std::string(256, 0));
  const auto file =
      lumenfold::resource_compiler::appendFork({samples.begin(), samples.end()}, compiler.finish());
  return {file.begin(), file.end()};
}

/// A 'thga': the type and subtype that it answers to, and those of what it stands for.
inline std::string alias(const std::string& kind, const std::string& target) {
  return kind + std::string(44 - 8, 0) + target + std::string(20 - 8, 0);
}

// ---- Files -------------------------------------------------------------------------------------

inline std::string mediaHandlerThatIsACodec() {
  const Media media = {.type = "evil", .description = imageDescription("raw ", 1, 1)};
  return resourceFile({{"thga", 128, alias("mhlrevil", "imdcraw ")},
                       {"moov", 128, movie(track(1, atomOf(media)))}});
}

inline std::string controllerThatIsACodec() {
  const Media media = {.description = imageDescription("raw ", 1, 1)};
  return resourceFile(
      {{"thga", 128, alias("playevil", "imdcraw ")},
       {"moov", 128,
        movie(track(1, atomOf(media)) + atom("udta", atom("ctyp", "evil") + longs({0})))}});
}

inline std::string greysOfOneEntry() {
  const Media media = {.description = imageDescription("raw ", 1, 1)};
  return resourceFile({{"clut", 36, longs({0, 0}) + std::string(8, 0)},
                       {"moov", 128, movie(track(1, atomOf(media)))}});
}

/// Small tracks with mattes of half a gigabyte.
inline std::string hugeMattes() {
  const Media media = {.description = imageDescription("cvid", 16, 16), .sampleSize = 10};
  const std::string matte = atom(
      "matt", atom("kmat", longs({0}) + imageDescription("cvid", 4000, 32764, 10) + emptyFrame()));
  std::string tracks;
  for (int id = 1; id <= 8; ++id) tracks += track(id, matte + atomOf(media));
  return atom("mdat", emptyFrame()) + movie(tracks);
}

/// Small tracks of frames of half a gigabyte.
inline std::string hugeFrames() {
  const Media media = {.description = imageDescription("cvid", 4000, 32764), .sampleSize = 10};
  std::string tracks;
  for (int id = 1; id <= 8; ++id) tracks += track(id, atomOf(media));
  return atom("mdat", emptyFrame()) + movie(tracks);
}

/// Four gigabytes to load before playing, of 100 KB that are there 40,000 times.
inline std::string sameChunkAgain() {
  const Media media = {.description = imageDescription("cvid", 16, 16),
                       .sampleDuration = 1,
                       .chunks = 40'000,
                       .sampleSize = 100'000};
  return atom("mdat", emptyFrame() + std::string(100'000, 0)) +
         movie(track(1, atom("load", longs({-1, 0, 1, 0})) + atomOf(media)));
}

/// The same as sound, all of which is due within the next two seconds.
inline std::string sameSoundAgain() {
  const Media media = {.type = "soun",
                       .description = soundDescription(),
                       .timeScale = 2'000'000'000,
                       .sampleDuration = 1,
                       .chunks = 40'000,
                       .samplesInChunk = 25'000,
                       .sampleSize = 1};
  return atom("mdat", std::string(100'000, 0)) + movie(track(1, atomOf(media)));
}

/// Tracks whose only frames are the same ten megabytes.
inline std::string sameFrameForAll() {
  const Media media = {.description = imageDescription("cvid", 16, 16), .sampleSize = 10'000'000};
  std::string tracks;
  for (int id = 1; id <= 200; ++id) tracks += track(id, atomOf(media));
  return atom("mdat", emptyFrame() + std::string(10'000'000, 0)) + movie(tracks);
}

/// Seven movies, each a choice of thirty that are all the next one; the last names none that is
/// there. The file must become this one.
inline std::string choicesOfChoices(const lumenfold::FileSpec& place) {
  lumenfold::Handle locator = nullptr;
  const std::string_view path = place.path();
  lumenfold::NewFileLocatorFromPath(static_cast<std::int16_t>(path.size()), path.data(), 0, 0,
                                    &locator);
  const std::string file = contentsOf(locator);
  lumenfold::DestroyHandle(locator);
  std::vector<Resource> movies;
  for (std::int16_t id = 128; id < 135; ++id) {
    const int next = id + 1;  // a reference names its resource in host order
    const std::string reference = file + "voom" + char(next) + char(next >> 8);
    const std::string choice = atom(
        "rmda", atom("rdrf", longs({0}) + "rsrc" + longs({std::ssize(reference)}) + reference));
    movies.push_back({"moov", id, atom("moov", atom("rmra", repeated(30, choice)))});
  }
  return resourceFile(movies);
}

inline std::string manyDataReferences(int count) {
  const Media media = {.description = imageDescription("raw ", 1, 1), .dataReferences = count};
  return atom("mdat", longs({0})) + movie(track(1, atomOf(media)));
}

}  // namespace odd
