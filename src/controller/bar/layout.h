// Where the parts of the bar lie, and which time a place in the slider means. Pure arithmetic.
#pragma once

#include <lumenfold/movie_types.h>

#include <array>

namespace lumenfold::controller {

/// In the order in which a click looks for them.
enum Part {
  volumeButton,
  playButton,
  thumb,
  slider,
  backButton,
  forwardButton,
  sizeBox,
  chapterList,
  customButton,
  badge,
  movieArea,
  noPart,
};

inline constexpr int cellSize = 16, thumbWidth = 10;

struct BarWishes {
  bool sizeBox = false, volumeButton = false, customButton = false, stepButtons = true;
  int chapterListWidth = 0;
};

struct BarLayout {
  Rectangle bar = {};  // empty when not even one button fits
  std::array<Rectangle, noPart> parts = {};
};

/// The bar's own parts, but for the thumb. Neighbours overlap by the pixel of their common frame.
BarLayout layOutBar(const Rectangle& bounds, const BarWishes& wishes);

/// A stretch of the movie.
struct Span {
  TimeValue start = 0, duration = 0;
  TimeValue end() const;
  friend bool operator==(const Span&, const Span&) = default;
};

/// A slider that shows a stretch of time.
struct TimeLine {
  Rectangle slider;
  Span shown;

  /// The left edge of something as wide as the thumb, which stays so far from the slider's ends.
  int placeOf(std::int64_t time, int margin) const;
  Rectangle thumbAt(TimeValue time) const;
  TimeValue timeAt(int place) const;
};

/// In the bottom left corner of what the movie covers.
Rectangle badgeIn(const Rectangle& display);

}  // namespace lumenfold::controller
