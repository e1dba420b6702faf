// The two windows that open under the mouse: the volume slider and the chapter menu.

#include <lumenfold/globals.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/pictures.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/threads.h>
#include <lumenfold/transfers.h>

#include "controller/bar/bar.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "controller/tracks/chapters.h"
#include "drawing/pictures/picture_frame.h"
#include "frame/memory.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold::controller {
namespace {

// A point on no screen gets the main one, with which the search starts. Only the main screen loses
// the rows of the menu bar.
Rectangle roomAround(PointVH point) {
  GraphicsDevice** screen = GetMainScreenDevice();
  for (GraphicsDevice** each = GetDeviceListHead(); each; each = GetNextDeviceInList(each))
    if (isInside(point, (*each)->rect)) screen = each;
  Rectangle room = (*screen)->rect;
  if (screen == GetMainScreenDevice()) room.top = coordinateOf(room.top + GetMenuBarHeightGlobal());
  return room;
}

// ---- Volume ------------------------------------------------------------------------------------

Rectangle frameOf(Handle picture) { return movedTo(storedPictureFrame(bytesOf(picture)), 0, 0); }

/// A picture's pixel values mean the port's colours.
void copyAsPortColors(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                      std::int16_t mode, ScanRegion** mask) {
  // A source with one bit per pixel has no colour table to exchange, so it goes straight to the
  // default procedure.
  if (!isPixelMap(*source)) return DefaultBitsProc(source, from, to, mode, mask);
  // Only this copy of the record gets the port's table; the picture's own pixel map stays as it
  // was. The table is borrowed for the one call.
  PixelMap lent = *static_cast<const PixelMap*>(source);
  lent.colorTable = (*currentPort()->color.map)->colorTable;
  DefaultBitsProc(&lent, from, to, mode, mask);
}

// Draws the slider in an offscreen buffer and transfers it to the window in one go. rowOf and
// volumeAt translate between volumes and rows of the frame, with the loudest at the top.
class VolumeSlider {
 public:
  VolumeSlider(const Controller& c, int loudest)
      : look_(&c.artwork->monochrome), loudest_(loudest) {
    frame_ = frameOf(look_->volumeSlider);
    thumb_ = frameOf(look_->volumeThumb);
    const int height = heightOf(thumb_);
    // At least 1, because volumeAt divides by it. A frame of 56 rows and a thumb of 10 give 56 -
    // 20 + 4 + 0 = 40.
    travel_ = std::max(heightOf(frame_) - 2 * height + 4 + height % 2, 1);
    const Look& color = c.artwork->color;
    // Colour needs the bar's colours and both pictures. The sizes measured above stay those of the
    // monochrome pictures, and colour pictures are played into the same rectangles.
    if (c.bar.colors && color.volumeSlider && color.volumeThumb)
      buffer_ = newWorld(4, frame_, c.bar.colors.get());
    // Also reached when the colour buffer couldn't be had: look_ is still monochrome then, so
    // pictures and buffer match.
    if (!buffer_) {
      buffer_ = newWorld(1, frame_, nullptr);
      return;
    }
    look_ = &color;
    GetDefaultColorDrawingProcs(&procedures_);
    procedures_.bits = copyAsPortColors;
    // The port keeps the address of a member, so this object has to stay where it is as long as
    // the buffer is drawn in.
    buffer_->procedures = &procedures_;
  }

  const Rectangle& frame() const { return frame_; }
  // With a thumb of 10 rows, a travel of 40 and 256 as the loudest, volume 256 is at row 10, 128
  // at row 30 and 0 at row 50.
  int rowOf(int volume) const {
    return heightOf(thumb_) + (loudest_ - volume) * travel_ / loudest_;
  }
  // The reverse of rowOf, limited to 0 and loudest_. Both divisions drop the remainder, so a round
  // trip can be slightly off: with the same sizes, volume 100 is at row 34, and row 34 gives 103.
  int volumeAt(int row) const {
    return std::clamp(loudest_ + (heightOf(thumb_) - row) * loudest_ / travel_, 0, loudest_);
  }

  void draw(DrawingPort* window, int volume) const {
    // Without a buffer the window stays undrawn, but rows and volumes can still be worked out.
    if (!buffer_) return;
    paint(volume);
    const Painting painting(window, nullptr);
    TransferBits(&buffer_->bitmap, &window->bitmap, &frame_, &frame_, sourceCopy, nullptr);
  }

 private:
  void paint(int volume) const {
    const InPort port(buffer_.get());
    const auto play = [](Handle picture, const Rectangle& place) {
      PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture), &place);
    };
    play(look_->volumeSlider, frame_);
    // Only the range that shift opens, up to 768, is marked: the lines at one and two thirds of
    // the height stand for about 512 and 256.
    if (loudest_ > loudestVolume(0)) paintThirds();
    // With a thumb of 10 rows and a travel of 40, its top goes from row 43 at silence to row 3 at
    // the loudest, which leaves 3 rows free at either end of the 56.
    play(look_->volumeThumb,
         movedTo(thumb_, (widthOf(frame_) - widthOf(thumb_)) / 2,
                 travel_ + heightOf(thumb_) / 2 - 2 - volume * travel_ / loudest_));
  }

  void paintThirds() const {
    constexpr Rectangle mark{0, 0, 1, 2};
    for (const int third : {1, 2}) {
      for (const int left : {0, frame_.right - mark.right}) {
        const Rectangle place = movedTo(mark, left, heightOf(frame_) * third / 3);
        PaintRectangle(&place);
      }
    }
  }

  const Look* look_;
  int loudest_, travel_;
  Rectangle frame_, thumb_;
  ColorDrawingProcRecord procedures_ = {};
  // Declared after procedures_ and so destroyed before them, since its port points to them.
  OwnedWorld buffer_;
};

// ---- Chapters ----------------------------------------------------------------------------------

/// Kept: one that is higher than the screen is cut off, and doesn't scroll.
class ChapterMenu {
 public:
  // The window is placed so that the current chapter's row lies over the bar's chapter part: with
  // rows of 12 and current chapter 3, it starts 36 above. Its place is computed from the members
  // initialised before it, so their order of declaration matters.
  explicit ChapterMenu(Controller& c)
      : font_(metricsIn(c.bar.window)),
        rowHeight_(std::max(font_.ascent + font_.descent + font_.leading, 1)),
        anchor_(onScreen(offset(inset(c.part(chapterList), 1, 2), -1, 0), c.bar.window)),
        chapters_(c.chapters.all),
        window_(movedTo(rowsOf(0, chapters_.size()), anchor_.left,
                        anchor_.top - rowsOf(0, c.chapters.current).bottom),
                {anchor_.top, anchor_.left}) {}

  ToolboxWindow* window() const { return window_; }

  std::optional<std::size_t> rowUnderPointer() const {
    const PointVH point = mouseIn(window_);
    // This also keeps a negative v away from the division below, which would round it to row 0.
    if (!isInside(point, rowsOf(0, chapters_.size()))) return std::nullopt;
    return point.v / rowHeight_;
  }

  void drawRow(std::optional<std::size_t> row, bool chosen) const {
    constexpr RGBTriple light{55000, 55000, 55000}, dark{15000, 15000, 15000};
    constexpr int margin = 6;
    if (!row) return;
    const Rectangle place = rowsOf(*row, *row + 1);
    // A row that can't be seen, such as one cut off by the edge of the screen, is skipped before
    // any port is set up.
    if (!RectIntersectsRegion(&place, window()->visibleRegion)) return;
    const Painting painting(window_, nullptr);
    const ChapterFont font;
    SetForegroundRGB(chosen ? &dark : &light);
    PaintRectangle(&place);
    SetForeColorConstant(chosen ? whiteColor : blackColor);
    drawChapterName(chapters_[*row], inset(place, margin, 0), place.top + font_.ascent);
  }

  void drawAll(std::optional<std::size_t> chosen) const {
    // Nothing is drawn between the two calls: they only settle the pending update, without which
    // needsUpdate would have chooseChapter draw everything again on each pass. The rows then drawn
    // aren't limited to the area that was to be updated.
    WindowBeginUpdate(window_);
    WindowEndUpdate(window_);
    // An empty chosen equals no row, so all are drawn plain.
    for (std::size_t row = 0; row < chapters_.size(); ++row) drawRow(row, row == chosen);
  }

 private:
  // Static, as it runs while the members are still being initialised. The metrics are those of the
  // current port, so port and font have to be set first.
  static FontInfo metricsIn(DrawingPort* window) {
    const InPort port(window);
    const ChapterFont font;
    FontInfo metrics = {};
    GetPortFontMetrics(&metrics);
    return metrics;
  }

  // The end is exclusive. With rows of 12, rowsOf(2, 3) covers 24 to 36, and rowsOf(0, 0) is empty
  // with its bottom at 0.
  Rectangle rowsOf(std::size_t first, std::size_t end) const {
    return rectangleOf(static_cast<int>(first) * rowHeight_, 0, static_cast<int>(end) * rowHeight_,
                       widthOf(anchor_));
  }

  FontInfo font_;
  // At least 1, as rowUnderPointer divides by it.
  int rowHeight_;
  Rectangle anchor_;
  std::vector<Chapter> chapters_;  // a copy: the movie may change while the menu is open
  PopUp window_;
};

/// The movie follows the pointer once that has left the row on which it began: that needn't be the
/// current one where the menu had to be shifted.
std::optional<std::size_t> chooseChapter(Controller& c, TimeValue timeAtPress) {
  const ChapterMenu menu(c);
  // The caller treats this like a release outside the menu and returns to the time at the press.
  if (!menu.window()) return std::nullopt;
  std::optional<std::size_t> chosen = c.chapters.current;
  // chosen is the highlighted row and pointed the one last seen under the pointer. They may differ
  // at first, and nothing is chosen until the pointer changes rows.
  std::optional<std::size_t> pointed = menu.rowUnderPointer();
  menu.drawAll(chosen);
  while (isHeld(c)) {
    if (needsUpdate(menu.window())) menu.drawAll(chosen);
    const std::optional<std::size_t> row = menu.rowUnderPointer();
    if (std::exchange(pointed, row) != row) {
      menu.drawRow(std::exchange(chosen, row), false);
      menu.drawRow(row, true);
      // The row comes from the menu's copy, so it is checked against the present list, which may
      // have become shorter. Outside the rows the movie returns to where it was at the press.
      goTo(c, row && *row < c.chapters.all.size() ? c.chapters.all[*row].start : timeAtPress);
    }
    MovieControllerIdle(c.target);
    SleepAndPumpMessages(0, 1);
  }
  // Empty after a release outside the rows. If the pointer never changed rows this is the current
  // chapter, and the movie hasn't been moved to its start.
  return chosen;
}

void selectChapterAround(Controller& c, TimeValue time) {
  constexpr std::uint16_t flags = boundaryOfSample | boundaryIgnoringPlaySegment;
  const Track track = c.chapters.track;
  // -1 stands for no boundary found; the selection then reaches to the start or the end of the
  // movie.
  TimeValue start = -1, end = -1;
  // Backward, a boundary at the time itself counts; forward, it doesn't. With chapters from 0, 600
  // and 1500, time 600 selects 600 to 1500, not 0 to 600.
  TrackFindNextBoundary(track, flags | boundaryMayBeHere, time, -fixedOne, &start, nullptr);
  TrackFindNextBoundary(track, flags, time, fixedOne, &end, nullptr);
  selectBetween(c, std::max(start, 0), end < 0 ? c.duration : end);
}

}  // namespace

PopUp::PopUp(Rectangle place, PointVH point) {
  const int border = windowBorderWidth();
  const Rectangle room = inset(roomAround(point), border, border);
  // Only the height is cut to the room; the width is kept.
  const int width = widthOf(place), height = std::min(heightOf(place), heightOf(room));
  // The minimum is taken first, so where the window is too wide its left edge stays in the room.
  // In a room from 0 to 1000, a window 100 wide that wants to start at 950 starts at 900.
  const int left = std::max<int>(room.left, std::min<int>(place.left, room.right - width));
  const int top = std::max<int>(room.top, std::min<int>(place.top, room.bottom - height));
  // left and top are meant for the content, so the border is taken off for the native window's
  // corner.
  place = movedTo(rectangleOf(0, 0, height, width), left - border, top - border);
  window_ = CreateNativeWindow(nullptr, &place, CountedString(), false, windowFrame::plain, inFront,
                               false, 0);
  if (!window_) return;
  SizeWindowRecord(window_, coordinateOf(width), coordinateOf(height), false);
  ShowHideWindow(window_, showAsToolWindow);
}

PopUp::~PopUp() {
  SendWindowBehind(window_, nullptr);
  DisposeWindowRecord(window_);
}

void trackVolume(Controller& c, PointVH point, std::uint16_t modifiers) {
  constexpr int reach = 15;
  const int current = volumeOf(c), loudest = loudestVolume(modifiers);
  // The sign of the volume is turned while the pointer is on the button and turned back when it
  // leaves. A volume that is already negative is therefore heard for as long.
  if (modifiers & eventModifier::controlWithAlt) {
    trackButton(c, volumeButton, point,
                {{action::setVolume, -current}, {{action::setVolume, current}}});
    return;
  }
  // A volume above the range starts just below its top, such as 600 without shift at 255. A
  // negative one starts at 0.
  const int atPress = current > loudest ? loudest - 1 : std::max(current, 0);
  const VolumeSlider slider(c, loudest);
  const Rectangle click = onScreen(rectangleOf(point.v, point.h, 0, 0), c.bar.window);
  const int left = onScreen(c.part(volumeButton), c.bar.window).left;
  // Puts the row of the starting volume under the mouse, unless PopUp has to shift the window to
  // keep it on the screen.
  const PopUp window(movedTo(slider.frame(), left, click.top - slider.rowOf(atPress)),
                     {click.top, click.left});
  if (!window) return;
  drawPressed(c, volumeButton, true);
  const auto volumeUnder = [&](PointVH mouse) {
    const bool near = isInside(mouse, inset(slider.frame(), -reach, -reach));
    // More than 15 pixels outside the frame, the volume returns to the starting one, so a drag can
    // be taken back.
    return near ? slider.volumeAt(mouse.v) : atPress;
  };
  // Measured in the window as it was really placed: after a shift, or through rounding, the press
  // may lie on another volume than atPress.
  const int underPress = volumeUnder(localIn(window, {click.top, click.left}));
  // The idle call is in the loop's header so that it also follows a continue; the movie goes on
  // while the mouse rests.
  for (std::optional<int> shown; isHeld(c); MovieControllerIdle(c.target)) {
    const int volume = volumeUnder(mouseIn(window));
    if (shown == volume) continue;
    slider.draw(window, volume);
    // The first pass always draws, but sets a volume only if the mouse has already left the one
    // under the press. A mere click thus changes nothing.
    if (std::exchange(shown, volume).value_or(underPress) != volume)
      MovieControllerPerformAction(c.target, action::setVolume, volume);
  }
  drawPressed(c, volumeButton, false);
}

void trackChapterMenu(Controller& c) {
  const TimeValue timeAtPress = currentTime(c);
  const FixedPoint rate = isPlaying(c) ? c.playback.rate : 0;
  stop(c);
  // Stopping can end with the controller closed, and then nothing more may be done with it.
  if (c.closed) return;
  // Empty means that no row was chosen or that the menu had no window.
  if (!chooseChapter(c, timeAtPress)) {
    goTo(c, timeAtPress);
  } else if (c.chapters.track && currentModifiers() & eventModifier::shift) {
    // Shift is looked at after the menu has closed, so it counts at the release and not at the
    // press.
    selectChapterAround(c, currentTime(c));
  }
  drawThumb(c);
  if (rate == 0) return;
  // The menu may have covered the movie, so what it uncovered is drawn before playing starts
  // again.
  if (needsUpdate(c.display.window)) updateWindow(c, c.display.window);
  onIdle(c);
  // The rate from before the press, with its sign: a movie that played backward does so again.
  perform(c, action::prerollAndPlay, rate);
}

}  // namespace lumenfold::controller
