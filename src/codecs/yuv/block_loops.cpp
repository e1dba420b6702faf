// A row has three parts: a lead-in up to an address that is a multiple of 8, whole groups of 8
// bytes, and a tail. Only the groups are dithered.
#include "codecs/yuv/block_loops.h"

#include "codecs/destination.h"
#include "codecs/yuv/tables.h"
#include "codecs/yuv/wide_columns.h"

namespace lumenfold::yuv {
namespace {

// Each adds two samples, so it has twice the scale of one.
struct Sums {
  int luma, u, v;
};

/// The samples of one output row; none lies outside the image.
class RowSampler {
 public:
  RowSampler(const YuvBlitRecord& blit, int row)
      : columns_(blit.columns), halfStep_(blit.columns.halfStep()), last_(blit.source.width - 1) {
    const std::int64_t y = blit.rows.at(row);
    const FixedPoint half = blit.rows.halfStep();
    // The second row is at most one away, whatever the step: at y = 8.0 with step 4.0 the rows are
    // 8 and 9, while at() moves columns by the full half step. With step 1.0, y = 2.5 takes rows 2
    // and 3, but y = 2.0 takes row 2 twice.
    const int further = (y + half) >> 16 == y >> 16 ? 0 : half > 0 ? 1 : -1;
    first_ = blit.source.row(within(y >> 16, blit.source.height - 1));
    second_ = blit.source.row(within((y >> 16) + further, blit.source.height - 1));
  }

  Sums at(int column) const {
    const std::int64_t position = columns_.at(column);
    // Two samples on a diagonal, not four. Places outside the image are clamped, so its border
    // repeats.
    const int a = within(position >> 16, last_), b = within((position + halfStep_) >> 16, last_);
    return {lumaAt(first_, a) + lumaAt(second_, b), uAt(first_, a) + uAt(second_, b),
            vAt(first_, a) + vAt(second_, b)};
  }

  const std::uint8_t* firstRow() const { return first_; }
  const std::uint8_t* secondRow() const { return second_; }

  /// Of the span, whole stored pairs that go one to one into the output; often there are none.
  Span plainPairsIn(Span span) const {
    // Only under these conditions would at() read the same sample twice, which lets drawDirectSpan
    // double one sample instead.
    if (columns_.step != fixedOne || (columns_.start & 0xFFFF) != 0 || first_ != second_)
      return {span.first, span.first};
    const std::int64_t from = columns_.at(span.first) >> 16;
    if (from < 0 || from > last_) return {span.first, span.first};
    // A pair must begin at an even source column. From source column 3, a span of 0 to 8 yields 1
    // to 7 if the source reaches that far; pixels 0 and 7 are left to the sums.
    const int first = std::min(span.first + static_cast<int>(from & 1), span.end);
    const int count = std::min(span.end - first, last_ + 1 - evenWidth(static_cast<int>(from)));
    return {first, first + (count & ~1)};
  }
  const std::uint8_t* pairAt(int column) const { return first_ + 2 * (columns_.at(column) >> 16); }

 private:
  static int within(std::int64_t place, int last) {
    return static_cast<int>(std::clamp<std::int64_t>(place, 0, last));
  }

  SampleAxis columns_;
  FixedPoint halfStep_;
  int last_;
  const std::uint8_t *first_, *second_;
};

/// The columns that lie in whole groups. A narrow row has none.
Span groupsOf(const YuvBlitRecord& blit, int pixelSize) {
  const int group = 8 / pixelSize;
  // The empty span lies at 0, so the whole row becomes the tail and is drawn without dither.
  if (blit.width < 3 * group - 1) return {};
  // With 16 bits, an address ending in 6 and a width of 100, the lead-in is 1 pixel, the groups
  // cover 1 to 97 and the tail has 3. The first row's address decides for every row.
  const int leadIn =
      static_cast<int>(-reinterpret_cast<std::uintptr_t>(blit.destination) & 7) / pixelSize;
  return {leadIn, leadIn + (blit.width - leadIn) / group * group};
}

struct Row {
  int number;
  RowSampler samples;
  std::uint8_t* pixels;
  Span groups;
};

/// Calls draw(row, span, isDithered) for the drawn parts of every row.
template <typename Draw>
void forEachPart(const YuvBlitRecord& blit, int pixelSize, Draw draw) {
  const Span groups = groupsOf(blit, pixelSize);
  for (int y = blit.drawnRows.first; y < blit.drawnRows.end; ++y) {
    const Row row{y, RowSampler(blit, y), blit.destination + y * blit.rowBytes, groups};
    for (const Span part : {Span{0, groups.first}, groups, Span{groups.end, blit.width}}) {
      // Parts are clipped only after the split, and rows keep their numbers in the whole image, so
      // a partly drawn frame gets the dither of a full one.
      const Span drawn = part & blit.drawnColumns;
      if (drawn.first < drawn.end)
        draw(row, drawn, part.first == groups.first && part.end == groups.end);
    }
  }
}

/// Added to the luma sum: for even and odd rows, from a group's first pixel on.
using Dither = std::array<std::array<int, 4>, 2>;
constexpr Dither noDither{};
// As these are added to a sum of two samples, 1 is half a step of a byte. This pattern repeats
// after two columns, the next one after four.
constexpr Dither byteDither{{{0, 1, 0, 1}, {-1, 0, -1, 0}}};
constexpr Dither fiveBitDither{{{-1, 3, -2, 5}, {2, -5, 1, -3}}};

/// Outside the groups, a green of six bits has 0 for its last.
struct LayoutUndithered565 : LayoutLittle565 {
  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue) {
    // Clears bit 5, the lowest of green: 0x07E0 becomes 0x07C0.
    return LayoutLittle565::fromRgb(red, green, blue) & 0xFFDF;
  }
};

template <typename Layout>
void drawDirectSpan(const Row& row, Span span, const Dither& dither, const std::uint8_t* level) {
  constexpr int size = sizeof(typename Layout::Pixel);
  const auto ditherAt = [&](int column) {
    return dither[row.number & 1][(column - row.groups.first) & 3];
  };
  const auto drawBySums = [&](Span part) {
    const RowSampler samples = row.samples;
    for (int x = part.first; x < part.end; ++x) {
      const Sums sums = samples.at(x);
      const auto blue = yccOffsets.ofU(sums.u), red = yccOffsets.ofV(sums.v);
      // level lies gammaOrigin entries into the table, so an index below 0, as from a luma sum of
      // 0 with a dither of -5, still has entries to fall on.
      const std::uint8_t* at = level + sums.luma + ditherAt(x);
      storePixel(row.pixels + size * x,
                 Layout::fromRgb(at[red.own], at[red.green + blue.green], at[blue.own]));
    }
  };
  const Span pairs = row.samples.plainPairsIn(span);
  drawBySums({span.first, pairs.first});
  drawBySums({pairs.end, span.end});
  if (pairs.first == pairs.end) return;

  // The two pixels of a pair have their chroma in common.
  const std::uint8_t* from = row.samples.pairAt(pairs.first);
  const std::uint8_t *left = level + ditherAt(pairs.first),
                     *right = level + ditherAt(pairs.first + 1);
  const std::uint8_t *nextLeft = level + ditherAt(pairs.first + 2),
                     *nextRight = level + ditherAt(pairs.first + 3);
  std::uint8_t* const end = row.pixels + size * pairs.end;
  for (std::uint8_t* to = row.pixels + size * pairs.first; to != end; to += 2 * size, from += 4) {
    const auto blue = yccOffsets.ofU(2 * uAt(from, 0)), red = yccOffsets.ofV(2 * vAt(from, 0));
    const int green = red.green + blue.green;
    const std::uint8_t *a = left + 2 * lumaAt(from, 0), *b = right + 2 * lumaAt(from, 1);
    storePixel(to, Layout::fromRgb(a[red.own], a[green], a[blue.own]));
    storePixel(to + size, Layout::fromRgb(b[red.own], b[green], b[blue.own]));
    // The dither for 16 bits has four columns, so two pairs of pointers take turns. The one for 32
    // bits is the same for every pair and needs no swap.
    if constexpr (size == 2) std::swap(left, nextLeft), std::swap(right, nextRight);
  }
}

/// As at gamma 1.
bool halvesSums(const std::uint8_t* level) {
  for (int sum = 0; sum < gammaOrigin; ++sum)
    if (level[sum] != std::min(sum / 2, 255)) return false;
  return true;
}

template <typename Layout>
void drawDirect(const YuvBlitRecord& blit) {
  constexpr int size = sizeof(typename Layout::Pixel);
  using Undithered =
      std::conditional_t<std::is_same_v<Layout, LayoutLittle565>, LayoutUndithered565, Layout>;
  const std::uint8_t* level = blit.table + gammaOrigin;
  const Dither& dither = size == 2 ? fiveBitDither : byteDither;
  const auto drawPlainly = [&](const Row& row, Span span, bool isDithered) {
    isDithered ? drawDirectSpan<Layout>(row, span, dither, level)
               : drawDirectSpan<Undithered>(row, span, noDither, level);
  };
#if LUMENFOLD_X86
  // The wide drawing isn't handed level, so it is used only where the table does no more than
  // halve. If wide tests false, control falls through to the plain loop below.
  if (platform::vectors() == platform::Vectors::wide && halvesSums(level)) {
    if (const WideColumns wide(blit, groupsOf(blit, size)); wide)
      return forEachPart(blit, size, [&](const Row& row, Span span, bool isDithered) {
        if (!isDithered) return drawPlainly(row, span, false);
        const RowSampler& from = row.samples;
        wide.draw<Layout>(from.firstRow(), from.secondRow(), dither[row.number & 1], row.pixels);
      });
  }
#endif
  forEachPart(blit, size, drawPlainly);
}

void YuvBlockGrey8(const YuvBlitRecord& blit) {
  const std::uint8_t* level = blit.table + gammaOrigin;
  forEachPart(blit, 1, [&](const Row& row, Span span, bool isDithered) {
    const auto& dither = (isDithered ? byteDither : noDither)[row.number & 1];
    // A luma sum of 0 with a dither of -1 would give index -1; it is held at 0.
    for (int x = span.first; x < span.end; ++x)
      row.pixels[x] =
          level[std::max(row.samples.at(x).luma + dither[(x - row.groups.first) & 3], 0)];
  });
}

void YuvBlockDither8(const YuvBlitRecord& blit) {
  forEachPart(blit, 1, [&](const Row& row, Span span, bool isDithered) {
    constexpr int firstPhases[4] = {0, 3, 1, 2};
    const std::int8_t* offsets = blit.offsetMatrix + 64 * (row.number & 63);
    for (int x = span.first; x < span.end; ++x) {
      const int place = x - row.groups.first;
      // The pair's first pixel is sampled again rather than remembered, so a drawn span that
      // begins in the middle of a pair still finds the right chroma.
      const Sums own = row.samples.at(x);
      // In groups, a pair takes the chroma of its first pixel.
      const Sums chroma = isDithered && place & 1 ? row.samples.at(x - 1) : own;
      const int luma = own.luma + (isDithered ? offsets[place & 63] : 0);
      // The phase goes into the two low bits of the index: in row 1, x = 2 gives (3 + 2) & 3 = 1.
      // Unlike the offsets it counts from column 0, and it applies outside the groups too.
      const int phase = (firstPhases[row.number & 3] + x) & 3;
      row.pixels[x] = blit.table[ditherGroupOf(luma, chroma.u, chroma.v) | phase];
    }
  });
}

}  // namespace

void YuvConvertFrame(const YuvBlitRecord& blit) {
  if (blit.format == pixelFormat::grey8) return YuvBlockGrey8(blit);
  if (blit.format == 8) return YuvBlockDither8(blit);
  const auto choose = []<typename Layout>(Layout) { return &drawDirect<Layout>; };
  // Each lookup gives the loop for the format or null, so a format that neither knows leaves the
  // destination as it was.
  if (const auto loop = withLayout32(blit.format, choose)) return loop(blit);
  if (const auto loop = withLayout16(blit.format, choose)) return loop(blit);
}

}  // namespace lumenfold::yuv
