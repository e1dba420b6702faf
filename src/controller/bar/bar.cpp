// The bar is painted in a buffer like the screen, and what has changed is copied from there.

#include "controller/bar/bar.h"

#include <lumenfold/transfers.h>

#include "controller/placing.h"
#include "controller/playback.h"
#include "controller/tracks/chapters.h"
#include "drawing/ports/pixel_formats.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold::controller {
namespace {

/// Places in the strip.
enum Cell {
  loudCell = 0,
  mediumCell = 1,
  softCell = 2,
  mutedCell = 3,
  noSoundCell = 5,
  playCell = 6,
  pauseCell = 8,
  backCell = 10,
  forwardCell = 12,
  sizeBoxCell = 14,
  sliderLeftCell = 15,
  sliderRightCell = 16,
  thumbCell = 17,  // these two are followed by their dragged forms
  openThumbCell = 19,
  listLeftCell = 21,
  listRightCell = 22,
  customCell = 23,
};

// The thumb is not listed because paintSlider draws it on top of the slider. Where neighbours
// share a pixel, the later one in this list covers it.
constexpr Part drawnParts[] = {volumeButton,  playButton, slider,      backButton,
                               forwardButton, sizeBox,    chapterList, customButton};
constexpr BitPattern8 white = {};

// layOutBar leaves the bar's rectangle empty when no button fits, and such a bar counts as not
// shown.
bool isShown(const Controller& c) {
  return c.bar.visible && c.bar.window && !isEmpty(c.bar.layout.bar);
}

// The colour table decides for strip and patterns together: without one, whether the colour strip
// is missing or memory ran out, everything comes from the monochrome look.
const Look& lookOf(const Controller& c) {
  return c.bar.colors ? c.artwork->color : c.artwork->monochrome;
}

// ---- Painting the parts into the current port --------------------------------------------------

void paintCell(const Controller& c, int cell, const Rectangle& place, bool pressed = false,
               ScanRegion** mask = nullptr) {
  const Strip& strip = lookOf(c).strip;
  PixelMap map = {};
  map.base = const_cast<std::uint8_t*>(strip.pixels.data());
  map.rowBytes = strip.rowBytes;
  map.bounds = strip.bounds;
  // With a table the strip is read as 4-bit pixels, each an index into the 16 entries of
  // newBarColors. Without one the map goes without the flag and passes as a plain bitmap.
  if (c.bar.colors) {
    map.rowBytes |= pixelMapFlag;
    map.format = map.pixelSize = map.componentSize = 4;
    map.componentCount = 1;
    map.colorTable = c.bar.colors.get();
  }
  // Cells lie 16 apart even where only 10 columns are used: the thumb, cell 17, is taken from
  // columns 272 to 282. A pressed form starts 16 rows lower.
  const int width = cell >= thumbCell && cell <= listLeftCell ? thumbWidth : cellSize;
  const Rectangle from =
      movedTo(rectangleOf(0, 0, cellSize, width), cell * cellSize, pressed * cellSize);
  TransferBits(&map, &currentPort()->bitmap, &from, &place, sourceCopy, mask);
}

// In monochrome, paleEntry becomes white and any other entry is painted in the foreground colour.
// With colours, the foreground goes back to black at the end, or the frame that paintSlider draws
// next would take on the shade.
void paintShade(const Controller& c, int entry, const Rectangle& area) {
  if (!c.bar.colors)
    return entry == paleEntry ? FillRectangle(&area, &white) : PaintRectangle(&area);
  const RGBTriple color = (*c.bar.colors)->entries[entry].color;
  SetForegroundRGB(&color);
  PaintRectangle(&area);
  SetForeColorConstant(blackColor);
}

Cell volumeCell(const Controller& c) {
  // Volumes of 0 and below show as muted, 1 to 80 as soft, 81 to 200 as medium and anything higher
  // as loud.
  constexpr int softest = 1, softestMedium = 81, softestLoud = 201;
  if (!c.hasSound) return noSoundCell;
  const int volume = volumeOf(c);
  if (volume < softestMedium) return volume < softest ? mutedCell : softCell;
  return volume < softestLoud ? mediumCell : loudCell;
}

/// A stretch of time in the slider, so far from its top and bottom.
Rectangle bandOf(const Controller& c, Span span, int margin, int rows) {
  const TimeLine line = timeLineOf(c);
  // Half a thumb is added so that the band ends under the middle of a thumb standing at that time.
  // In a slider from 0 to 100 with no margin, the second half of the movie covers 50 to 95. Even
  // the shortest span is one pixel wide.
  const int left = line.placeOf(span.start, margin) + thumbWidth / 2;
  const int right = line.placeOf(span.end(), margin) + thumbWidth / 2;
  return inset(columns(line.slider, left, std::max(right, left + 1)), 0, rows);
}

// The layers go from the bottom up: end pieces, track, selection, the part not yet loaded, and the
// thumb. Without time there is just a pale framed box and no thumb.
void paintSlider(Controller& c) {
  constexpr int selectionInset = 4, unloadedInset = 5, thumbRim = 3, monochromeEnd = 6;
  const Rectangle all = c.part(slider);
  if (c.timeless) {
    paintShade(c, paleEntry, all);
    return FrameRectangle(&all);
  }
  paintCell(c, sliderLeftCell, columns(all, all.left, all.left + cellSize));
  paintCell(c, sliderRightCell, columns(all, all.right - cellSize, all.right));
  c.bar.track.fill(inset(all, c.bar.colors ? cellSize : monochromeEnd, 0), all.top);
  if (const Span selection = selectionOf(c); c.editing.enabled && selection.duration > 0)
    paintShade(c, darkEntry, bandOf(c, selection, 0, selectionInset));
  // The margin of 1 is the one thumbAt uses, so this band starts at the middle of a thumb that
  // stands at the loaded time.
  if (const TimeValue loaded = c.playback.loadedTime; c.playback.loading && loaded < c.duration)
    paintShade(c, paleEntry, bandOf(c, {loaded, c.duration - loaded}, 1, unloadedInset));

  // As a number this is 0 or 1, which steps from a thumb's cell to its dragged form right after
  // it.
  const int dragged = c.bar.pressed == thumb;
  if (!c.editing.enabled) return paintCell(c, thumbCell + dragged, c.part(thumb));
  const Region rim = rimOf(Region::of(c.part(thumb)), thumbRim);  // the selection shows through
  paintCell(c, openThumbCell + dragged, c.part(thumb), false, rim);
}

void paintChapterList(Controller& c) {
  constexpr int baseLine = 5;
  const Rectangle all = c.part(chapterList);
  paintCell(c, listLeftCell, columns(all, all.left, all.left + thumbWidth));
  paintCell(c, listRightCell, columns(all, all.right - cellSize, all.right));
  c.bar.list.fill(columns(all, all.left + thumbWidth, all.right - cellSize), all.top);
  // This also covers a movie without chapters: the list is painted, but no name.
  if (c.chapters.current >= c.chapters.all.size()) return;
  const ChapterFont font;
  drawChapterName(c.chapters.all[c.chapters.current], inset(all, chapterListMargin, 0),
                  all.bottom - baseLine);
}

void paintPart(Controller& c, Part part) {
  const Rectangle place = c.part(part);
  const auto paintButton = [&](Cell cell) { paintCell(c, cell, place, c.bar.pressed == part); };
  // Parts that layOutBar has left out have no width and end here.
  if (isEmpty(place)) return;
  switch (part) {
    case volumeButton:
      return paintButton(volumeCell(c));
    case playButton:
      // A held direction wins over the playback direction even when it is 0, so the play sign can
      // show while the movie is running.
      return paintButton(c.bar.heldDirection.value_or(c.playback.direction) ? pauseCell : playCell);
    case slider:
      return paintSlider(c);
    case backButton:
      return paintButton(backCell);
    case forwardButton:
      return paintButton(forwardCell);
    case sizeBox:
      return paintButton(sizeBoxCell);
    case chapterList:
      return paintChapterList(c);
    case customButton:
      return paintButton(customCell);
    default:
      return;
  }
}

// Without a slider the thumb keeps its old place, but the current chapter is still brought up to
// date. Nothing is drawn here; callers that need to know what changed must save the old values
// first.
void placeThumb(Controller& c) {
  const TimeValue time = currentTime(c);
  if (!isEmpty(c.part(slider))) c.part(thumb) = timeLineOf(c).thumbAt(time);
  c.chapters.current = chapterAt(c.chapters, time);
}

void paintParts(Controller& c) {
  paintShade(c, paleEntry, c.bar.layout.bar);  // a narrow bar has gaps
  for (const Part part : drawnParts) paintPart(c, part);
}

// The thumb is placed before painting so that the layout and the pixels agree. drawThumb relies on
// that when it takes the thumb's place in the layout for the one on the screen.
void paintAll(Controller& c) {
  placeThumb(c);
  paintParts(c);
  c.bar.thumbDrawn = true;
}

/// An update of the window lets only a part through of what it shows of the bar.
bool isCutByUpdate(const Controller& c) {
  const ToolboxWindow* window = listedWindow(c.bar.window);
  if (!window || !isBeingUpdated(window, {})) return false;  // none of it: there is no update
  const Rectangle& port = window->portRect;
  // Only the part of the bar inside the window's port is asked about, so a bar that hangs over the
  // window's edge does not count as cut for that reason.
  const Rectangle shown = intersection(c.bar.layout.bar, port);
  return !isBeingUpdated(window, offset(shown, -port.left, -port.top));
}

Rectangle boundsBelow(const Controller& c, const Rectangle& box) {
  const int bottom = box.bottom + controllerBarHeight;
  if (widthOf(box) <= 0)
    return rectangleOf(box.bottom, box.left, bottom, box.left + c.bar.sizelessWidth);
  // The bar is one pixel wider on each side unless the movie has no frame: a box from 10 to 170
  // gets a bar from 9 to 171.
  const int frame = !c.has(controllerFlag::noMovieFrame);
  return rectangleOf(box.bottom, box.left - frame, bottom, box.right + frame);
}

std::uint32_t seedOf(GraphicsDevice** device) {
  if (!device) return 0;
  const PixelMap& map = **(*device)->map;
  // Up to 8 bits the seed of the colour table is used, so that a change of palette at the same
  // depth is noticed too. Deeper screens are told apart by their depth.
  return map.pixelSize <= 8 && map.colorTable ? (*map.colorTable)->seed : map.pixelSize;
}

}  // namespace

// ---- Places ------------------------------------------------------------------------------------

TimeLine timeLineOf(const Controller& c) {
  const Span own = c.playback.ownSegment;
  return {c.bar.layout.parts[slider], own == noSegment ? Span{0, c.duration} : own};
}

std::int16_t volumeOf(const Controller& c) { return c.movie ? MovieGetVolume(c.movie) : 0; }

bool isInBar(Controller& c, PointVH point) {
  const Region& clip = c.display.controllerClip;
  return c.bar.visible && isInside(point, c.bar.layout.bar) &&
         (!clip || PointInRegion(point, clip));
}

Part partAt(Controller& c, PointVH point) {
  // With the bar hidden the search starts at the badge, which leaves just the badge and the movie.
  // The thumb comes before the slider in Part, so it wins where it lies over it.
  for (int index = c.bar.visible ? volumeButton : badge; index < noPart; ++index) {
    const auto part = static_cast<Part>(index);
    if (isInside(point, c.part(part)) && (part != badge || c.display.badgeShown)) return part;
  }
  return noPart;
}

void layOut(Controller& c) {
  Bar& bar = c.bar;
  if (bar.attached && c.movie) bar.bounds = boundsBelow(c, boxOf(c.movie));
  BarLayout layout = layOutBar(
      bar.bounds,
      {.sizeBox = bar.attached && !isEmpty(bar.sizeLimits),
       .volumeButton = !c.has(controllerFlag::noVolumeButton) && (c.hasSound || c.duration == 0),
       .customButton = c.has(controllerFlag::customButton),
       .stepButtons = !c.has(controllerFlag::noStepButtons) && !c.timeless,
       .chapterListWidth = c.chapters.listWidth});
  // layOutBar gives every part an empty rectangle first, so the movie's area and the badge have to
  // be filled in before the new layout replaces the old.
  layout.parts[movieArea] = c.part(movieArea);
  layout.parts[badge] = badgeIn(lumenfold::boxOf(wholeDisplayOf(c)));
  // A badge that moves needs both places invalidated, the old one to be wiped and the new one to
  // be drawn.
  if (c.display.badgeShown && layout.parts[badge] != c.part(badge))
    for (const Rectangle& place : {layout.parts[badge], c.part(badge)})
      invalidateIn(c, c.display.window, Region::of(place));

  const bool moved = layout.bar != bar.layout.bar;
  // invalidateBar reads the layout in force, so it must run once before the layout is replaced and
  // once after, or the bar's old place would stay on the screen. rebuildBar needs the new layout,
  // from which the buffer takes its bounds.
  if (moved) invalidateBar(c);
  bar.layout = layout;
  placeThumb(c);
  if (!moved) return;
  rebuildBar(c);
  invalidateBar(c);
}

void renewBar(Controller& c) {
  layOut(c);
  repaintBuffer(c);
  invalidateBar(c);
}

void invalidateBar(const Controller& c) {
  if (isShown(c)) invalidateIn(c, c.bar.window, Region::of(c.bar.layout.bar));
}

// ---- The buffer --------------------------------------------------------------------------------

GraphicsDevice** deviceUnderBar(const Controller& c) {
  if (!c.bar.window) return nullptr;
  const Rectangle place = onScreen(c.bar.bounds, c.bar.window);
  const auto depthOf = [](GraphicsDevice** device) { return (*(*device)->map)->pixelSize; };
  GraphicsDevice** found = nullptr;
  // The comparison is strict, so of two screens with the same depth the first in the list stays. A
  // bar across a 32-bit and an 8-bit screen gets the 8-bit one.
  for (GraphicsDevice** each = GetDeviceListHead(); each; each = GetNextDeviceInList(each))
    if (meet(place, (*each)->rect) && (!found || depthOf(each) < depthOf(found))) found = each;
  return found;
}

void rebuildBar(Controller& c) {
  Bar& bar = c.bar;
  bar.buffer.reset();
  if (!isShown(c)) return;
  GraphicsDevice** device = deviceUnderBar(c);
  bar.deviceSeed = seedOf(device);
  if (device) {
    const PixelMap screen = **(*device)->map;
    const FourCharacterCode format = formatOf(screen);
    // The buffer has the bar's own coordinates as its bounds, so the same rectangles serve in the
    // buffer and in the window. A colour table is passed on only for depths that have one, up to 8
    // bits.
    bar.buffer = newWorld(screen.pixelSize == 24 ? pixelFormat::bgra : format, bar.layout.bar,
                          screen.pixelSize <= 8 ? screen.colorTable : nullptr);
  }
  bar.builtFor = ButtonColors::ofSystem();
  bar.colors = c.artwork->color.strip.pixels.empty() ? nullptr : newBarColors(*bar.builtFor);
  if (!bar.colors) bar.builtFor.reset();  // the next drawing tries again
  // The patterns come after the colours, because lookOf chooses by bar.colors and the copies are
  // recoloured with that table. Painting comes last, since it uses all of these.
  bar.track.copy(lookOf(c).track.get(), bar.colors.get());
  bar.list.copy(lookOf(c).list.get(), bar.colors.get());
  repaintBuffer(c);
}

bool rebuildBarIfStale(Controller& c) {
  const bool otherScreen = !c.bar.buffer || c.bar.deviceSeed != seedOf(deviceUnderBar(c));
  // An empty builtFor differs from any colours, so a bar whose colour table could not be made is
  // rebuilt here.
  if (otherScreen || c.bar.builtFor != ButtonColors::ofSystem()) rebuildBar(c);
  return otherScreen;
}

void repaintBuffer(Controller& c) {
  if (!c.bar.buffer) return;
  const Painting painting(c.bar.buffer.get(), nullptr);
  paintAll(c);
}

// ---- Drawing -----------------------------------------------------------------------------------

void paintInBar(Controller& c, const Rectangle& area, const std::function<void()>& paint) {
  const Bar& bar = c.bar;
  if (!isShown(c) || isEmpty(area)) return;
  // The change is painted into the buffer first and then copied to the window in one transfer.
  // Without a buffer, paint runs straight in the window. The controller's clip applies only to the
  // window, so the buffer stays complete even where the clip hides the bar.
  const Region changed = Region::of(intersection(area, bar.layout.bar));
  if (bar.buffer) {
    const Painting painting(bar.buffer.get(), changed);
    paint();
  }
  const Painting painting(bar.window, Region::clipped(changed, c.display.controllerClip));
  // A monochrome bar has no table of its own and takes its two colours from the port, so they are
  // set before anything is copied or painted there.
  if (!bar.colors) {
    SetForegroundRGB(&bar.foreground);
    SetBackgroundRGB(&bar.background);
  }
  if (!bar.buffer) return paint();
  const Rectangle copied = lumenfold::boxOf(changed);
  TransferBits(&bar.buffer->bitmap, &bar.window->bitmap, &copied, &copied, sourceCopy, nullptr);
}

void drawBar(Controller& c) {
  c.bar.needsRedraw = false;
  // The rest still shows the thumb where it was, so it stays there until an idle moves it.
  const bool isCut = isCutByUpdate(c);
  paintInBar(c, c.bar.layout.bar, [&] { isCut ? paintParts(c) : paintAll(c); });
}

void drawPart(Controller& c, Part part) {
  paintInBar(c, c.part(part), [&] { paintPart(c, part); });
}

void drawPressed(Controller& c, Part part, bool pressed) {
  c.bar.pressed = pressed ? part : noPart;
  // paintPart has no case for the thumb, so a pressed thumb is shown by drawing the whole slider.
  drawPart(c, part == thumb ? slider : part);
}

void drawThumb(Controller& c) {
  if (!isShown(c)) return;
  const Rectangle before = c.part(thumb);
  const std::size_t chapterBefore = c.chapters.current;
  placeThumb(c);
  // As long as no thumb has been drawn, its former place says nothing about the screen, and the
  // whole slider is drawn. After that one area around the old and new places is enough: painting
  // the slider there wipes the one and draws the other.
  if (!std::exchange(c.bar.thumbDrawn, true)) {
    drawPart(c, slider);
  } else if (c.part(thumb) != before) {
    paintInBar(c, united(before, c.part(thumb)), [&] { paintSlider(c); });
  }
  if (c.chapters.current != chapterBefore) drawPart(c, chapterList);
}

void postponeRefresh(Controller& c) {
  constexpr int refreshTicks = 30;
  c.bar.nextRefreshTick = GetTickCount60() + refreshTicks;
}

void refreshBar(Controller& c) {
  const Bar& bar = c.bar;
  // A refresh is due when the thumb has not been drawn, when no time has been set, or when that
  // time has come. Each refresh sets the next one 30 ticks, half a second, ahead.
  const bool isDue = !bar.thumbDrawn || !bar.nextRefreshTick || hasCome(*bar.nextRefreshTick);
  if (!bar.visible || !isDue) return;
  checkLoadedTime(c);
  bar.needsRedraw ? drawBar(c) : drawThumb(c);
  postponeRefresh(c);
}

}  // namespace lumenfold::controller
