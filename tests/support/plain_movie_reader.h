// A second reader of movie files, as plain as can be. It shares no code with the library, and
// throws where the bytes are not what it expects.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace plain {

inline std::uint32_t number(std::string_view bytes, std::size_t offset, std::size_t width = 4) {
  if (offset + width > bytes.size()) throw std::out_of_range("a number behind the end");
  std::uint32_t value = 0;
  for (std::size_t i = 0; i < width; ++i) value = value << 8 | std::uint8_t(bytes[offset + i]);
  return value;
}

struct Atom {
  std::string_view type, payload;

  /// They must fill the payload exactly; size 0 reaches to its end.
  std::vector<Atom> children() const {
    std::vector<Atom> found;
    for (std::size_t at = 0, size = 0; at < payload.size(); at += size) {
      size = number(payload, at) ? number(payload, at) : payload.size() - at;
      if (size < 8 || at + size > payload.size()) throw std::runtime_error("a bad atom size");
      found.push_back({payload.substr(at + 4, 4), payload.substr(at + 8, size - 8)});
    }
    return found;
  }

  /// "mvhd trak udta"
  std::string outline() const {
    std::string types;
    for (const Atom& child : children())
      types += (types.empty() ? "" : " ") + std::string(child.type);
    return types;
  }

  /// One without a type when there is none.
  Atom find(std::string_view wanted, int index = 0) const {
    for (const Atom& child : children())
      if (child.type == wanted && index-- == 0) return child;
    return {};
  }
  Atom operator/(std::string_view wanted) const { return find(wanted); }

  std::uint32_t at(std::size_t offset, std::size_t width = 4) const {
    return number(payload, offset, width);
  }
  /// Of a table: behind version and flags.
  std::uint32_t count() const { return type.empty() ? 0 : at(4); }
};

/// A whole file, or a handle's bytes.
inline Atom top(std::string_view bytes) { return {"", bytes}; }

struct Sample {
  std::uint32_t offset, size, time, duration, description;
  bool sync;
  std::uint32_t chunk;
  friend bool operator==(const Sample&, const Sample&) = default;
};

/// A sound's table counts frames, whose size is its description's.
inline std::vector<Sample> samplesOfMedia(const Atom& minf) {
  const Atom table = minf / "stbl";
  const Atom times = table / "stts", syncs = table / "stss", runs = table / "stsc";
  const Atom sizes = table / "stsz", chunks = table / "stco", descriptions = table / "stsd";
  if (sizes.type.empty()) return {};
  const bool isSound = !(minf / "smhd").type.empty();
  const std::uint32_t constant =
      isSound ? descriptions.at(8 + 24, 2) * descriptions.at(8 + 26, 2) / 8 : sizes.at(4);
  std::vector<Sample> samples(sizes.at(8));

  std::uint32_t next = 0, time = 0;
  for (std::uint32_t run = 0; run < times.count(); ++run) {
    const std::uint32_t duration = times.at(12 + 8 * run);
    for (std::uint32_t left = times.at(8 + 8 * run); left > 0; --left, ++next, time += duration)
      samples.at(next) = {
          0, constant ? constant : sizes.at(12 + 4 * next), time, duration, 0, syncs.type.empty(),
          0};
  }
  for (std::uint32_t i = 0; i < syncs.count(); ++i) samples.at(syncs.at(8 + 4 * i) - 1).sync = true;

  next = 0;
  for (std::uint32_t chunk = 1, run = 0; chunk <= chunks.count(); ++chunk) {
    if (run + 1 < runs.count() && runs.at(8 + 12 * (run + 1)) == chunk) ++run;
    std::uint32_t offset = chunks.at(4 + 4 * chunk);
    for (std::uint32_t left = runs.at(12 + 12 * run); left > 0; --left) {
      Sample& sample = samples.at(next++);
      sample.offset = offset;
      sample.chunk = chunk;
      sample.description = runs.at(16 + 12 * run);
      offset += sample.size;
    }
  }
  if (next != samples.size()) throw std::runtime_error("samples in no chunk");
  return samples;
}

inline std::vector<Sample> samplesOf(const Atom& trak) {
  return samplesOfMedia(trak / "mdia" / "minf");
}

}  // namespace plain
