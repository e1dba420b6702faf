// Movies put together byte by byte:  atom("moov", movieHeader() + atom("trak", trackHeader(1)))
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

namespace stored {

// Builds the bytes of a movie from the inside out: longs and word make the fields, and atom wraps
// a finished payload with its length, so parents get their sizes from the children already joined.
inline std::string longs(std::initializer_list<std::int64_t> values) {
  std::string bytes;
  // Highest byte first, and only the low 32 bits count: -1 and 0xFFFFFFFF give the same four
  // bytes.
  for (const std::int64_t value : values)
    bytes += {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  return bytes;
}

inline std::string word(int value) { return longs({value}).substr(2); }

// The length includes its own four bytes and the four of the type, so an empty atom says 8. The
// type must have four characters.
inline std::string atom(const std::string& type, const std::string& payload = "") {
  return longs({std::ssize(payload) + 8}) + type + payload;
}

// The ones on the diagonal are 16.16 fixed point except the last, which is 2.30.
inline std::string identity() { return longs({0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000}); }

inline std::string movieHeader(int duration = 0, int scale = 600, std::int64_t version = 0) {
  return atom("mvhd", longs({version << 24, 1, 2, scale, duration, 0, 0xFF0000, 0, 0}) +
                          identity() + longs({0, 0, 0, 0, 0, 0, 1}));
}

inline std::string trackHeader(int id, int duration = 0) {
  return atom("tkhd", longs({15, 1, 2, id, 0, duration, 0, 0, 0, 0}) + identity() +
                          longs({0x10000, 0x10000}));
}

/// Frames of one pixel (4 bytes) and 60 units, in one chunk of the movie's own file.
inline std::string videoMedia(int frames, int offset, const std::string& type = "vide",
                              int handlerFlags = 0) {
  // 86 is the length of this description, itself included: 4 + 4 + 40 + 2 + 32 + 2 + 2. It must
  // change with the fields. 0x10001 packs two 16-bit ones, the width and height.
  const std::string description = longs({86}) + "raw " +
                                  longs({0, 1, 0, 0, 0, 0, 0x10001, 72 << 16, 72 << 16, 0}) +
                                  word(1) + std::string(32, 0) + word(32) + word(-1);
  // One chunk holds all the frames, so a single offset is enough.
  const std::string table =
      atom("stsd", longs({0, 1}) + description) + atom("stts", longs({0, 1, frames, 60})) +
      atom("stsc", longs({0, 1, 1, frames, 1})) + atom("stsz", longs({0, 4, frames})) +
      atom("stco", longs({0, 1, offset}));
  const std::string header = type == "vide" ? atom("vmhd", longs({1, 0, 0}))
                                            : atom("gmhd", atom("gmin", longs({0, 0, 0, 0})));
  const std::string data = atom("dinf", atom("dref", longs({0, 1}) + atom("alis", longs({1}))));
  return atom("mdia", atom("mdhd", longs({0, 1, 2, 600, frames * 60, 0})) +
                          atom("hdlr", longs({0}) + "mhlr" + type + longs({0, handlerFlags, 0})) +
                          atom("minf", header + data + atom("stbl", table)));
}

/// A whole file whose track has no edits; `samples` are its frames.
inline std::string videoFile(const std::string& samples) {
  // Four bytes a frame; a remainder is not counted, so 10 bytes give 2 frames.
  const int frames = static_cast<int>(samples.size() / 4);
  // The samples come first in the file, right after the eight bytes of their atom's header, hence
  // the offset 8 below.
  return atom("mdat", samples) +
         atom("moov", movieHeader(frames * 60) +
                          atom("trak", trackHeader(1, frames * 60) + videoMedia(frames, 8)));
}

}  // namespace stored
