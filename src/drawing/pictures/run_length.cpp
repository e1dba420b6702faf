/*
 * Packs repeated bytes or byte pairs into short pieces and unpacks them again. Packing takes one
 * piece at a time from the front of the source, either a run or a stretch of literals, and answers
 * where its output ends. Unpacking is led by the size of the destination and moves the caller's
 * source along. The two registered operations wrap both for clients who pass pointers and a 16-bit
 * count.
 */
#include "drawing/pictures/run_length.h"

#include <lumenfold/drawing_utilities.h>

#include <algorithm>
#include <cstring>

#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {

// A literal header ends at 127, so a piece has at most 128 units. Two equal bytes would take as
// much room as a run as they do as literals, so runs start at three.
static constexpr std::size_t longestPiece = 128, shortestRun = 3;

/// How many equal units the source begins with, up to a limit.
template <std::size_t unit>
static std::size_t runAt(std::span<const std::uint8_t> source, std::size_t limit) {
  // The first unit counts without a look, so the source must have at least one.
  std::size_t length = 1;
  limit = std::min(limit, source.size() / unit);
  while (length < limit && std::memcmp(&source[length * unit], source.data(), unit) == 0) ++length;
  return length;
}

template <std::size_t unit>
std::uint8_t* packRunLength(std::span<const std::uint8_t> source, std::uint8_t* destination) {
  while (source.size() >= unit) {
    std::size_t length = runAt<unit>(source, longestPiece);
    // The bytes 7 7 7 7 5 6 become -3, 7 for the run of four, then 1, 5, 6 for two literals.
    if (length >= shortestRun) {
      *destination++ = static_cast<std::uint8_t>(1 - static_cast<int>(length));
      destination = std::copy_n(source.begin(), unit, destination);
    } else {
      // Literals go on until a run worth packing begins, the piece is full or no whole unit is
      // left.
      while (length < std::min(longestPiece, source.size() / unit) &&
             runAt<unit>(source.subspan(length * unit), shortestRun) < shortestRun)
        ++length;
      *destination++ = static_cast<std::uint8_t>(length - 1);
      destination = std::copy_n(source.begin(), length * unit, destination);
    }
    source = source.subspan(length * unit);
  }
  return destination;
}
// The template's body is in this file only, so each unit size in use must be instantiated here.
template std::uint8_t* packRunLength<1>(std::span<const std::uint8_t>, std::uint8_t*);
template std::uint8_t* packRunLength<2>(std::span<const std::uint8_t>, std::uint8_t*);

bool unpackRunLength(std::span<const std::uint8_t>& source, std::span<std::uint8_t> destination) {
  while (!destination.empty()) {
    if (source.size() < 2) return false;
    const int header = static_cast<std::int8_t>(source[0]);
    source = source.subspan(1);
    const auto piece = static_cast<std::size_t>(header < 0 ? 1 - header : header + 1);
    // A piece may reach beyond the destination; the excess is dropped, and literals not needed
    // stay in the source.
    const std::size_t count = std::min(piece, destination.size());
    const std::size_t stored = header < 0 ? 1 : count;
    // On failure the destination may be partly filled and the source is already past the header.
    if (source.size() < stored) return false;
    if (header < 0) {
      std::memset(destination.data(), source[0], count);
    } else {
      std::memcpy(destination.data(), source.data(), count);
    }
    source = source.subspan(stored);
    destination = destination.subspan(count);
  }
  return true;
}

namespace {

void packRunLengthBytes(const std::uint8_t** source, std::uint8_t** destination,
                        std::int16_t count) {
  if (count <= 0) return;
  *destination = packRunLength({*source, static_cast<std::size_t>(count)}, *destination);
  *source += count;
}

void unpackRunLengthBytes(const std::uint8_t** source, std::uint8_t** destination,
                          std::int16_t count) {
  if (count <= 0) return;
  const auto size = static_cast<std::size_t>(count);
  std::span<const std::uint8_t> packed(*source, 2 * size);  // no data of that many bytes is longer
  // The result needs no check: a piece takes at most two source bytes for each byte it fills, so 2
  // * size bytes suffice.
  unpackRunLength(packed, {*destination, size});
  *source = packed.data();
  *destination += size;
}

constexpr Implementation operations[] = {
    implements<PackRunLengthBytes, clearing<packRunLengthBytes>>(),
    implements<UnpackRunLengthBytes, clearing<unpackRunLengthBytes>>(),
};
const OperationList runLengthOperations{operations};

}  // namespace
}  // namespace lumenfold
