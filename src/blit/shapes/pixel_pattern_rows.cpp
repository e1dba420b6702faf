// Pixel patterns as destination pixels. A pattern keeps its expanded rows: big-endian words, so
// many a row that they repeat without a break. Its PatternExpansion says what they were made for.

#include <lumenfold/memory.h>

#include <algorithm>
#include <numeric>

#include "blit/rows/transfer_colors.h"
#include "blit/shapes/fill_patterns.h"
#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

// Returned for a pattern whose parts are missing or don't fit and for an unknown type; errors of
// resizing handles go back to the caller as they are.
constexpr ErrorCode cannotExpand = -1;

/// Rows that begin with the pattern's first column.
struct PatternRowWords {
  std::vector<std::uint32_t> words;
  int wordsPerRow;
};

/// What the rows depend on besides the pattern.
std::uint32_t purposeOf(const PixelMap& device) {
  // Up to 8 bits a pixel value is an index, so another colour table makes other rows; deeper, the
  // depth alone decides.
  return device.pixelSize <= 8 ? seedOf(device.colorTable) : device.pixelSize;
}

// False makes the caller expand the pattern anew. Nothing is taken over until depth, handles,
// sizes and purpose agree.
bool readKept(PixelPattern** pattern, const PixelMap& device, PatternRowWords& rows) {
  const PixelPattern& record = **pattern;
  if (record.expandedDepth != static_cast<std::int16_t>(device.pixelSize) ||
      !record.expansionInfo || !record.expandedData ||
      GetHandleLength(record.expansionInfo) < std::int32_t{sizeof(PatternExpansion)})
    return false;
  const auto& kept = *static_cast<const PatternExpansion*>(*record.expansionInfo);
  const std::int32_t size = GetHandleLength(record.expandedData);
  // Only whole rows of whole words are taken: 64 bytes with 8 in a row pass as 8 rows of 2 words.
  // The test for less than 4 stands before the remainder, which a zero would break.
  if (kept.madeFor != purposeOf(device) || kept.rowBytes < 4 || size < kept.rowBytes ||
      size % kept.rowBytes != 0 || kept.rowBytes % 4 != 0)
    return false;
  rows.wordsPerRow = kept.rowBytes / 4;
  rows.words.resize(static_cast<std::size_t>(size / 4));
  std::memcpy(rows.words.data(), *record.expandedData, static_cast<std::size_t>(size));
  for (std::uint32_t& word : rows.words) word = __builtin_bswap32(word);
  return true;
}

// Stores the rows for a later readKept. Both handles must exist already, since they are only
// resized here, and a failed resize ends it before anything is written.
ErrorCode keep(PixelPattern** pattern, const PixelMap& device, const PatternRowWords& rows) {
  const auto size = static_cast<std::int32_t>(rows.words.size() * 4);
  const Handle data = (*pattern)->expandedData, info = (*pattern)->expansionInfo;
  if (!data || !info) return cannotExpand;
  ResizeHandle(data, size);
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  ResizeHandle(info, sizeof(PatternExpansion));
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  // Besides the length of a row come the offsets of the last word in a row and of the last row: 2
  // words by 8 rows give 8, 4 and 56.
  const std::int32_t rowBytes = rows.wordsPerRow * 4;
  *static_cast<PatternExpansion*>(*info) = {rowBytes, static_cast<std::uint32_t>(rowBytes - 4),
                                            static_cast<std::uint32_t>(size - rowBytes),
                                            purposeOf(device), 0};
  auto* to = static_cast<std::uint32_t*>(*data);
  for (const std::uint32_t word : rows.words) *to++ = __builtin_bswap32(word);
  (*pattern)->expandedDepth = static_cast<std::int16_t>(device.pixelSize);
  return noError;
}

/// Clients may match the colours of indices; everything else is converted without them.
class WithoutColorSearch {
 public:
  // Takes the search chain off the current device until the scope ends. If not active, the chain
  // stays, and the destructor writes the same pointer back.
  explicit WithoutColorSearch(bool active) : device_(currentDevice()), chain_(chain()) {
    if (active) chain() = nullptr;
  }
  ~WithoutColorSearch() { chain() = chain_; }
  WithoutColorSearch(const WithoutColorSearch&) = delete;

 private:
  DeviceColorProcChain**& chain() { return (*device_)->searchChain; }
  // Has to be declared before chain_, whose initializer reads it through chain().
  GraphicsDevice** device_;
  DeviceColorProcChain** chain_;
};

/// Whether the pattern's map describes pixels that its data holds.
bool hasItsPixels(const PixelMap& map, Handle data) {
  const std::int64_t width = widthOf(map.bounds), height = heightOf(map.bounds);
  const std::int64_t rowBytes = map.rowBytes & 0x3FFF;
  return width > 0 && height > 0 && map.pixelSize > 0 && data &&
         width * map.pixelSize <= rowBytes * 8 && rowBytes * height <= GetHandleLength(data);
}

/// The pattern's pixels in the destination's colours.
void convertPixels(const PixelMap& from, const PixelMap& to, bool dithered) {
  TransferRequest copy{.source = &from, .destination = &to};
  copy.sourceRect = copy.destinationRect = from.bounds;
  copy.mode = dithered ? ditherCopy : sourceCopy;
  copy.plainColors = true;
  // Patterns of up to 8 bits that aren't dithered keep the search. The scope has a name so that it
  // lasts until the transfer has ended.
  const WithoutColorSearch scope(from.pixelSize > 8 || dithered);
  transferOnDevice(copy, currentDevice());
}

/// Goes on with each row's pixels until they end where a word does.
void repeatPixels(const PixelMap& map, PatternRowWords& rows) {
  const PixelMapDescriptor described = describePixels(&map);
  const PixelRows pixels = pixelRowsOf(described);
  const int depthShift = described.depthShift;
  const auto width = static_cast<std::size_t>(widthOf(map.bounds));
  std::vector<std::uint32_t> words(map.bytesPerRow() / 4);
  std::vector<std::uint32_t> values(
      static_cast<std::size_t>(rows.wordsPerRow * (32 >> depthShift)));
  std::uint32_t* out = rows.words.data();
  for (int row = 0; row < heightOf(map.bounds); ++row, out += rows.wordsPerRow) {
    pixels.read(row, 0, words.size(), words.data());
    unpackPixels(depthShift, words.data(), 0, width, values.data());
    // Copies may themselves be copied, so i has to ascend: 6 pixels at 8 bits fill 3 words, and
    // values 6 to 11 repeat 0 to 5.
    for (std::size_t i = width; i < values.size(); ++i) values[i] = values[i - width];
    packPixels(depthShift, values.data(), values.size(), 0, out);
  }
}

ErrorCode expandPixels(const EngineContext& context, PatternRowWords& rows) {
  PixelPattern** const pattern = context.pattern.pixels;
  const Handle data = (*pattern)->data;
  if (!(*pattern)->map || !hasItsPixels(*(*(*pattern)->map), data)) return cannotExpand;
  // from.base points into this block, so it must stay where it is throughout the transfer.
  const LockedHandle locked(data);
  // A copy, because base, row length and storage are changed for the transfer while the pattern
  // keeps its own.
  PixelMap from = *(*(*pattern)->map);
  from.base = static_cast<std::uint8_t*>(*data);
  from.rowBytes = static_cast<std::uint16_t>((from.rowBytes & 0x3FFF) | pixelMapFlag);
  from.storage = plainStorage;
  from.link = nullptr;

  const int width = widthOf(from.bounds), height = heightOf(from.bounds);
  const int pixelsPerWord = 32 >> context.dstMap.depthShift;
  const std::int64_t rowBytes = wordRowBytes(width, 1 << context.dstMap.depthShift);
  // The shortest run of whole words that ends where a pattern row does: width 6 at 4 pixels a word
  // gives lcm 12, so 3 words.
  const std::int64_t repeatingWords = std::lcm(width, pixelsPerWord) / pixelsPerWord;
  constexpr std::int64_t mostWords = 1 << 24;
  if (rowBytes >= rowBytesEnd || repeatingWords * height > mostWords) return cannotExpand;
  std::vector<std::uint8_t> memory(static_cast<std::size_t>(rowBytes * height));
  PixelMap to{};
  to.base = memory.data();
  to.rowBytes = static_cast<std::uint16_t>(rowBytes | pixelMapFlag);
  to.bounds = from.bounds;
  setPixelLayout(to, context.dstMap);
  to.colorTable = context.dstMap.colorTable;
  convertPixels(from, to, context.pattern.type == patternType::ditheredPixels);

  rows.wordsPerRow = static_cast<int>(repeatingWords);
  rows.words.resize(static_cast<std::size_t>(repeatingWords * height));
  repeatPixels(to, rows);
  return noError;
}

/// One colour: as it is where pixels can show it, otherwise 2 x 2 pixels that make up for each
/// other. The pattern's own colours become what they show.
ErrorCode expandColor(const EngineContext& context, PatternRowWords& rows) {
  PixelMap** const map = (*context.pattern.pixels)->map;
  // Entry 4 holds the wanted colour, and entries 0 to 3 are written below, hence at least 5.
  if (!map || !(*map)->colorTable || entriesOf((*map)->colorTable).size() < 5) return cannotExpand;
  ColorLookupTable** const colors = (*map)->colorTable;
  const RGBTriple wanted = (*colors)->entries[4].color;
  const int depthShift = context.dstMap.depthShift;
  rows.wordsPerRow = 1;
  // At 32 bits nothing is mixed: one word is the whole pattern, and its colour table stays
  // untouched.
  if (depthShift == 5) {
    rows.words = {packColor(wanted, 32)};
    return noError;
  }
  (*colors)->seed = newColorSeed();
  // What the last pixel lacked goes whole to the next. If 0x8000 is shown as 0xFFFF, the error is
  // -0x7FFF, and the next part starts from 1.
  int error[3] = {};
  std::uint32_t values[4];
  for (std::uint16_t i = 0; i < 4; ++i) {
    RGBTriple color = wanted;
    std::uint16_t* const parts[] = {&color.red, &color.green, &color.blue};
    for (int k = 0; k < 3; ++k)
      *parts[k] = static_cast<std::uint16_t>(std::clamp(*parts[k] + error[k], 0, 0xFFFF));
    values[i] = colorToPixelValue(color);
    const RGBTriple shown = pixelValueToColor(values[i]);
    error[0] = color.red - shown.red;
    error[1] = color.green - shown.green;
    error[2] = color.blue - shown.blue;
    (*colors)->entries[i] = {i, shown};
  }
  // Two neighbours become one pixel of twice the depth, which then fills the word: at 8 bits 0x12
  // and 0x34 make 0x1234 and so 0x12341234.
  const auto pair = [&](int i) {
    return repeatPixel(values[i] << (1 << depthShift) | values[i + 1], depthShift + 1);
  };
  rows.words = {pair(0), pair(2)};
  return noError;
}

/// Turns rows that begin with the pattern's first column into such that begin with the
/// destination's.
void alignRows(FillPattern& pattern, const PatternRowWords& rows, const WordGrid& grid) {
  const int count = rows.wordsPerRow;
  const std::int64_t rowBits = std::int64_t{count} * 32;
  const std::int64_t column = grid.left + pattern.origin.h;
  // The second remainder keeps the offset from being negative: column -3 at 8 bits in a row of 32
  // bits gives -24, then 8.
  const std::int64_t bit = ((column * (1ll << grid.depthShift)) % rowBits + rowBits) % rowBits;
  const int first = static_cast<int>(bit / 32), shift = static_cast<int>(bit % 32);
  pattern.wordsPerRow = count;
  pattern.words.resize(rows.words.size());
  for (std::size_t row = 0; row < rows.words.size(); row += static_cast<std::size_t>(count)) {
    const std::uint32_t* const from = &rows.words[row];
    for (int i = 0; i < count; ++i) {
      // After the last word comes the first again, which is right only because a row repeats
      // without a break. With a shift of 8, 0x11223344 and 0x55667788 give 0x22334455.
      const std::uint64_t high = from[(first + i) % count], low = from[(first + i + 1) % count];
      pattern.words[row + static_cast<std::size_t>(i)] =
          static_cast<std::uint32_t>((high << 32 | low) << shift >> 32);
    }
  }
}

}  // namespace

// Uses the rows kept with the pattern if they fit the current device, otherwise makes and keeps
// new ones. They are kept unaligned, so the same rows serve other origins and destination columns;
// the alignment is done anew at each successful call.
ErrorCode expandPixelPattern(EngineContext& context) {
  PixelPattern** const pattern = context.pattern.pixels;
  PatternRowWords rows;
  if (!readKept(pattern, mapOf(currentDevice()), rows)) {
    ErrorCode error = cannotExpand;
    if (context.pattern.type == patternType::oneColor) {
      error = expandColor(context, rows);
    } else if (context.pattern.type == patternType::pixels ||
               context.pattern.type == patternType::ditheredPixels) {
      error = expandPixels(context, rows);
    }
    if (error == noError) error = keep(pattern, mapOf(currentDevice()), rows);
    if (error != noError) return error;
  }
  alignRows(context.pattern, rows, context.dstMap.grid());
  return noError;
}

}  // namespace lumenfold
