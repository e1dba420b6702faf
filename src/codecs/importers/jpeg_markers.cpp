/*
 * Steps through a JPEG stream from marker to marker up to the first scan header, and gathers size,
 * component count, resolution and the first comment on the way. The bytes come through a callback,
 * at one position that the readers share. Two flags decide the outcome: lost_ ends the walk, while
 * undrawable_ lets it go on, so that an image that can't be drawn is still described. The scan
 * header comes last, because it is judged against the component ids and colour signs that earlier
 * segments left.
 */
#include "codecs/importers/jpeg_markers.h"

#include <algorithm>

#include "codecs/jpeg/format.h"

namespace lumenfold {
namespace {

using namespace jpeg::marker;

constexpr int lastFrame = 0xCF, hierarchy = 0xDE, expansion = 0xDF, fill = 0xFF;

/// Its odd limits (how far it searches, a thumbnail that must fill its segment, table number 15)
/// are kept: they decide which files clients are told to be images.
class MarkerWalk {
 public:
  MarkerWalk(std::uint32_t size, const JpegBytes& read) : size_(size), read_(read) {}

  JpegSummary run() {
    // The first byte is read for this test only; the walk itself starts over from 0.
    if (byte() == startOfScan) return summary_;
    position_ = 0;
    for (std::uint8_t marker; marker = nextMarker(), !lost_ && marker != startOfScan;)
      readSegment(marker);
    if (!lost_) readScanHeader();
    summary_.valid = !lost_ && !undrawable_;
    return summary_;
  }

 private:
  // After the first failure nothing more is read, and later callers get the zeros they began with,
  // so they needn't check each value. position_ has 64 bits, so the sum can't wrap past the 32-bit
  // size.
  void take(std::span<std::uint8_t> out) {
    lost_ = lost_ || position_ + out.size() > size_ ||
            (!out.empty() && !read_(static_cast<std::uint32_t>(position_), out));
    position_ += out.size();
  }
  std::uint8_t byte() {
    std::uint8_t value = 0;
    take({&value, 1});
    return value;
  }
  std::uint16_t word() {
    std::uint8_t bytes[2] = {};
    take(bytes);
    return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
  }

  // Skips to an FF and returns the first byte after it that isn't FF: FF FF E0 gives E0. searched_
  // isn't reset between calls, so the limit holds for the walk as a whole.
  std::uint8_t nextMarker() {
    constexpr int mostSearched = 102400;
    for (bool afterFill = false; !lost_;) {
      const std::uint8_t value = byte();
      if (++searched_ > mostSearched) lost_ = true;
      if (afterFill && value != fill) return value;
      afterFill = value == fill;
    }
    return 0;
  }

  void readSegment(std::uint8_t marker) {
    if (marker <= temporary || (marker >= firstRestart && marker <= endOfImage)) return;
    const int length = word() - 2;
    // Read by its fixed layout, not by its length: the search for the next marker goes on where
    // readFrameHeader stops.
    if (marker == baselineFrame || marker == progressiveFrame) return readFrameHeader(marker);
    if (length < 0) lost_ = true;
    if (lost_) return;
    const bool otherFrame =
        marker > baselineFrame && marker <= lastFrame && marker != huffmanTables;
    if (otherFrame || marker == hierarchy || marker == expansion) undrawable_ = true;
    // Worked out before the readers below move position_, which is set to it afterwards however
    // much they took.
    const std::uint64_t end = position_ + static_cast<unsigned>(length);
    if (marker == app0) readJfif(end);
    if (marker == app14) readColorTransform(end);
    if (marker == comment && !summary_.comment) take(summary_.comment.emplace(length));
    position_ = end;
  }

  void readFrameHeader(std::uint8_t marker) {
    progressive_ = marker == progressiveFrame;
    if (byte() != 8) undrawable_ = true;
    summary_.height = static_cast<std::int16_t>(word());
    summary_.width = static_cast<std::int16_t>(word());
    if (summary_.height < 0 || summary_.width < 0) undrawable_ = true;  // too large to be described
    summary_.components = byte();
    if (summary_.components != 1 && summary_.components != 3) {
      undrawable_ = true;
      return;
    }
    // A later frame header replaces the ids of an earlier one. Of each component's three bytes the
    // id is kept; the sampling factors and the table number are stepped over.
    ids_.clear();
    for (int i = 0; i < summary_.components; ++i, position_ += 2) ids_.push_back(byte());
  }

  void readJfif(std::uint64_t end) {
    constexpr std::uint8_t name[] = {'J', 'F', 'I', 'F'};
    std::uint8_t found[sizeof name] = {};
    if (end - position_ < sizeof name + 2) return;
    take(found);
    if (!std::ranges::equal(found, name)) return;
    colors_.isJfif = true;
    position_ += 3;  // the name's end, and the version
    const std::uint8_t units = byte();
    const auto horizontal = static_cast<std::int16_t>(word()),
               vertical = static_cast<std::int16_t>(word());
    setResolutions(units, horizontal, vertical);
    const unsigned thumbnailWidth = byte(), thumbnailHeight = byte();
    // Three bytes a pixel. Without a thumbnail the payload must be 4 + 3 + 1 + 4 + 2 = 14 bytes.
    if (position_ + 3 * thumbnailWidth * thumbnailHeight != end) lost_ = true;
  }

  void readColorTransform(std::uint64_t end) {
    std::array<std::uint8_t, jpeg::ColorSigns::storedSize> segment{};
    if (end - position_ < segment.size()) return;
    take(segment);
    colors_.read(segment);
  }

  /// Densities are a mere ratio, or dots per inch or per centimetre.
  void setResolutions(std::uint8_t units, std::int64_t horizontal, std::int64_t vertical) {
    // Indexed by units; the last is 2.54 in fixed point. A bare ratio of 1:2 gives 72 and 144,
    // while one of 500 would give 36000, more than FixedPoint holds, and is cut to INT32_MAX.
    constexpr FixedPoint dotsPerInch[] = {72 * fixedOne, fixedOne, 0x00028A3D};
    if (units >= std::size(dotsPerInch) || horizontal <= 0 || vertical <= 0) return;
    const auto scaled = [&](std::int64_t density) {
      return static_cast<FixedPoint>(
          std::min<std::int64_t>(density * dotsPerInch[units], INT32_MAX));
    };
    summary_.horizontalResolution = scaled(horizontal);
    summary_.verticalResolution = scaled(vertical);
  }

  void readScanHeader() {
    constexpr int lastCoefficient = 63;
    const auto isTable = [](int number) { return number <= 3 || number == 15; };
    position_ += 2;
    const int count = byte();
    if (count > 3 || ids_.empty() || colors_.tellRgb(ids_)) undrawable_ = true;
    // Once undrawable_ is set the loop stops short and the three bytes below come from another
    // place; the summary is invalid by then whatever they hold.
    for (int i = 0; i < count && !undrawable_; ++i) {
      const std::uint8_t id = byte(), tables = byte();
      undrawable_ =
          std::ranges::count(ids_, id) == 0 || !isTable(tables >> 4) || !isTable(tables & 15);
    }
    const int first = byte(), last = byte(), approximation = byte();
    const bool sound = progressive_ ? first <= lastCoefficient && last <= lastCoefficient
                                    : first == 0 && last == lastCoefficient && approximation == 0;
    if (!sound) undrawable_ = true;
  }

  const std::uint32_t size_;
  const JpegBytes& read_;
  std::uint64_t position_ = 0;
  int searched_ = 0;         // bytes between the segments
  bool lost_ = false;        // the walk can't go on
  bool undrawable_ = false;  // it can
  bool progressive_ = false;
  std::vector<std::uint8_t> ids_;
  jpeg::ColorSigns colors_;
  JpegSummary summary_;
};

}  // namespace

JpegSummary WalkJpegMarkers(std::uint32_t size, const JpegBytes& read) {
  return MarkerWalk(size, read).run();
}

}  // namespace lumenfold
