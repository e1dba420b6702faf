// Pixels as pictures store them. A pixel map's record:
//
//    0  row bytes (2), bit 15 set; a one-bit bitmap has it clear, and its bounds end the record
//    2  bounds (8)                           26  pixel type: 16 direct, 0 indexed (2)
//   10  version, pack type (2 each)          28  pixel size, components, their size (2 each)
//   14  pack size (4)                        34  pixel format, or 0 (4)
//   18  resolutions (4 each)                 38  not used (8)
//
// A colour table follows the map of indexed pixels and of every pixel pattern: seed (4), flags,
// last index (2 each), entries of value, red, green, blue (2 each).
//
// Rows of fewer than 8 bytes are stored as they are. Others are packed with run lengths, and have
// the packed length before them: one byte when they have up to 250 bytes, else two. Direct pixels
// are stored as their map's pack type says.
#pragma once

#include <lumenfold/pixel_maps.h>

#include <array>
#include <span>
#include <vector>

namespace lumenfold {

/// The numbers are those of the pack types.
enum class RowPacking : std::uint8_t {
  bytes,
  none,
  withoutPad,  // 3 bytes for a pixel of 4; no length before the row
  words,       // run lengths of 16-bit units
  components,  // all bytes of one component after another
  unknown,
};

struct StoredRows {
  RowPacking packing;
  std::size_t rowBytes;
  std::size_t components;

  /// Of the packed length before each row.
  std::size_t lengthSize() const {
    if (packing == RowPacking::none || packing == RowPacking::withoutPad) return 0;
    return rowBytes <= 250 ? 1 : 2;
  }
  /// Of a row before its run lengths are packed.
  std::size_t plainSize() const {
    return packing == RowPacking::components ? rowBytes / 4 * components : rowBytes;
  }
};
inline constexpr std::uint16_t directPixels = 16;
StoredRows storedRowsOf(const BitmapRecord& pixels);

/// The pack type that direct pixels are recorded with.
std::uint16_t recordedPackType(const PixelMap& map);

std::array<std::uint8_t, 46> storedPixelMap(const PixelMap& map, std::uint16_t version);

/// Adds a row, with its packed length.
void packPictureRow(const StoredRows& rows, const std::uint8_t* row,
                    std::vector<std::uint8_t>& out);
/// Fills a cleared row as far as the packed bytes go.
void unpackPictureRow(const StoredRows& rows, std::span<const std::uint8_t> packed,
                      std::span<std::uint8_t> row);

/// Writes a map's rows into the open picture.
void writePixelRows(const PixelMap& map, const std::uint8_t* pixels);

/// A pattern's data behind its opcode: type, one-bit form, then map, colour table and rows, or the
/// colour of a one-colour pattern.
std::vector<std::uint8_t> storedPixelPattern(PixelPattern** pattern);

}  // namespace lumenfold
