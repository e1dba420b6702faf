// Text laid out in a rectangle.

#include <algorithm>
#include <cstring>

#include "platform/gdi/surface_lock.h"
#include "platform/gdi/text_run.h"

namespace lumenfold::platform {
namespace {

using Text = std::u32string_view;
// As the largest size_t it fails the test `marked < line.start + line.length` in drawLines, so an
// unmarked text needs no check of its own.
constexpr std::size_t nowhere = Text::npos;

/// Takes the '&' marks out; `marked` is the last character that had one.
std::u32string withoutPrefixes(const std::u32string& text, std::size_t& marked) {
  std::u32string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // The ++i steps over the mark, and the character behind it is pushed below. "A&&B &C" becomes
    // "A&B C" with `marked` 4: the doubled '&' stays as one and marks nothing. A lone '&' at the
    // very end is kept.
    if (text[i] == U'&' && i + 1 < text.size() && text[++i] != U'&') marked = result.size();
    result.push_back(text[i]);
  }
  return result;
}

struct Line {
  std::size_t start, length;
};

/// The characters that fit a line: broken behind a space, or anywhere in a word that is too long.
std::size_t fitting(Text text, int width, TextFont& font) {
  // The place behind the last space so far. With characters 10 wide and a width of 35, "ab cd"
  // reaches 40 at 'c' and breaks at 3, behind the space.
  std::size_t end = 0;
  int pixels = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    pixels += font.pixels().advance(text[i]);
    if (text[i] == U' ') {
      end = i + 1;
      continue;  // spaces may stick out
    }
    // At least one character is taken even if it is wider than the line; with 0 the inner loop of
    // breakLines would never end.
    if (font.logicalX(pixels) > width) return end > 0 ? end : std::max<std::size_t>(i, 1);
  }
  return text.size();
}

std::vector<Line> breakLines(Text text, std::uint32_t format, int width, TextFont& font) {
  // Line breaks stay in the text here, and an empty text still makes one line; without the flag it
  // makes none.
  if (format & DT_SINGLELINE) return {{0, text.size()}};
  std::vector<Line> lines;
  std::size_t start = 0;
  while (start < text.size()) {
    const std::size_t end = std::min(text.find_first_of(U"\r\n", start), text.size());
    // Runs at least once, so an empty line counts: "a\n\nb" gives three lines. A break at the very
    // end adds none.
    do {
      const Text rest = text.substr(start, end - start);
      const std::size_t length = format & DT_WORDBREAK ? fitting(rest, width, font) : rest.size();
      // Only a break made by `fitting` leaves start + length short of `end`; spaces before a
      // newline or the end of the text stay and count towards the width.
      std::size_t shown = length;  // the spaces at a break aren't drawn
      while (shown > 0 && start + length < end && rest[shown - 1] == U' ') --shown;
      lines.push_back({start, shown});
      start += length;
    } while (start < end);
    const bool two = text.substr(start, 2) == U"\r\n";
    start += two ? 2 : 1;
  }
  return lines;
}

/// Holds drawing inside a rectangle for a scope.
class ClipTo {
 public:
  ClipTo(ContextObject& context, const RECT& area) : context_(context), before_(context.clip) {
    Region inside(area);
    if (before_) inside = Region::combine(*before_, inside, RGN_AND);
    set(std::move(inside));
  }
  ~ClipTo() { set(std::move(before_)); }

 private:
  void set(std::optional<Region> clip) {
    context_.clip = std::move(clip);
    // Entry and exit both pass through here, so drawableOf is reset with each change of clip.
    context_.drawableOf = 0;
  }
  ContextObject& context_;
  std::optional<Region> before_;
};

/// One character is underlined. None is drawn twice: smooth edges would add up.
void drawMarked(ContextObject& context, TextFont& font, Text text, std::size_t mark, std::int32_t x,
                std::int32_t y) {
  const auto plain = context.font;
  font.draw(text.substr(0, mark), x, y);
  // The underline goes into a font object of its own, because the context's may be shared. `plain`
  // keeps that one alive until it is put back. For "Save" with mark 2, "Sa" is drawn at x, "v"
  // behind the width of "Sa" and "e" behind that of "Sav".
  context.font = std::make_shared<FontObject>();
  context.font->font = plain->font;
  context.font->font.lfUnderline = 1;
  font.draw(text.substr(mark, 1), x + font.widthOf(text.substr(0, mark)), y);
  context.font = plain;
  font.draw(text.substr(mark + 1), x + font.widthOf(text.substr(0, mark + 1)), y);
}

void drawLines(ContextObject& context, TextFont& font, Text text, std::span<const Line> lines,
               const RECT& area, std::uint32_t format, std::size_t marked) {
  std::int32_t y = area.top + font.ascent();
  // Centring downwards needs both flags. An area 40 high and a font 16 high move the line down by
  // 12.
  if ((format & (DT_VCENTER | DT_SINGLELINE)) == (DT_VCENTER | DT_SINGLELINE))
    y += (area.bottom - area.top - font.height()) / 2;
  for (const Line& line : lines) {
    const Text shown = text.substr(line.start, line.length);
    // With an area 100 wide and a text of 60, `room` is 40: centred text starts 20 in,
    // right-aligned text 40. It is negative for a text that is too wide, which then sticks out on
    // the left.
    const int room = area.right - area.left - font.widthOf(shown);
    const std::int32_t x = area.left + (format & DT_CENTER  ? room / 2
                                        : format & DT_RIGHT ? room
                                                            : 0);
    const bool hasMark = marked >= line.start && marked < line.start + line.length;
    hasMark ? drawMarked(context, font, shown, marked - line.start, x, y) : font.draw(shown, x, y);
    y += font.height();
  }
}

}  // namespace

std::int32_t DrawTextA(HDC context, const char* text, std::int32_t count, RECT* rectangle,
                       std::uint32_t format) {
  if (!text || !rectangle || count < -1) return 0;
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc) return 0;
  if (count == -1) count = static_cast<std::int32_t>(std::strlen(text));
  std::u32string characters = charactersOf(text, count);
  std::size_t marked = nowhere;
  // Done before the layout, so that widths and breaks count only what is drawn.
  if (!(format & DT_NOPREFIX)) characters = withoutPrefixes(characters, marked);

  TextFont font(*dc);
  const auto lines = breakLines(characters, format, rectangle->right - rectangle->left, font);
  const std::int32_t height = static_cast<std::int32_t>(lines.size()) * font.height();
  // Only measures: the width passed in has already set the breaks, and the right and bottom edges
  // are now replaced.
  if (format & DT_CALCRECT) {
    int widest = 0;
    for (const Line& line : lines)
      widest = std::max(widest, font.widthOf(Text(characters).substr(line.start, line.length)));
    rectangle->right = rectangle->left + widest;
    rectangle->bottom = rectangle->top + height;
    return height;
  }
  // Declared out here so that the clip lasts through drawLines and is put back on return.
  std::optional<ClipTo> clip;
  if (!(format & DT_NOCLIP)) clip.emplace(*dc, *rectangle);
  drawLines(*dc, font, characters, lines, *rectangle, format, marked);
  return height;
}

}  // namespace lumenfold::platform
