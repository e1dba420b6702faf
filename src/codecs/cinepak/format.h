// A Cinepak frame. Numbers are big-endian, and every size counts its own header.
//
//   frame     flags (1), size (3), width (2), height (2), strip count (2), strips
//   strip     id (1), size (3), top, left, bottom, right (2 each), V4 codebook,
//             V1 codebook, vectors
//   codebook  id (1), size (3), then entries from the first on, or, in an update, eight times
//             a mask of 32 bits and the entries whose bits are set
//   entry     Y0 Y1 Y2 Y3 U V, or four indices: a square of 2 x 2 pixels
//   vectors   id (1), size (3), then for each block of 4 x 4 pixels its flag bits and one index
//             (V1: one entry, enlarged) or four (V4: an entry for each quarter). Flag bits come in
//             words of 32, each standing where its first bit is needed.
//
// Strips lie below each other; a strip's top moves it further down.
#pragma once

#include <cstddef>
#include <cstdint>

#include "storage/byte_order.h"

namespace lumenfold::cinepak {

inline constexpr std::size_t frameHeaderSize = 10, stripHeaderSize = 12, chunkHeaderSize = 4;
inline constexpr std::uint32_t largestSize = 0xFFFFFF;
inline constexpr int mostStrips = 3, codebookSize = 256, blockSide = 4;

/// A frame's flags: what the updates of a strip below the first apply to.
inline constexpr std::uint8_t updatesStripAbove = 0, updatesFrameBefore = 1;

inline constexpr std::uint8_t stripId = 0x10, v4CodebookId = 0x20, v1CodebookId = 0x22;
inline constexpr std::uint8_t updateBit = 0x01;   // in the ids of strips and codebooks
inline constexpr std::uint8_t indexedBit = 0x04;  // in the ids of codebooks

inline constexpr std::uint8_t intraVectorsId = 0x30;  // one bit a block: V4
inline constexpr std::uint8_t interVectorsId = 0x31;  // coded; if so, V4
inline constexpr std::uint8_t v1VectorsId = 0x32;     // no bits

/// Of the frame or chunk whose four header bytes are there.
inline std::uint32_t sizeAt(const std::uint8_t* header) {
  return loadBigEndian<std::uint32_t>(header) & largestSize;
}

constexpr int inWholeBlocks(int pixels) { return (pixels + blockSide - 1) & -blockSide; }

}  // namespace lumenfold::cinepak
