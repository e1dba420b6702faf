// Chapters: the samples of the track that an enabled one refers to as 'chap'.
#pragma once

#include "controller/state.h"

namespace lumenfold::controller {

/// On either side of the name in the bar.
inline constexpr int chapterListMargin = 8;

/// Names and starts are read once for each change of the movie.
void readChapters(Controller& c);
/// From 0; before the first chapter, that one.
std::size_t chapterAt(const Chapters& chapters, TimeValue time);
const Chapter* chapterNamed(const Chapters& chapters, ConstCountedText name);

/// Gives the current port the font of chapter names for a scope.
class ChapterFont {
 public:
  ChapterFont();
  ~ChapterFont();
  ChapterFont(const ChapterFont&) = delete;

 private:
  std::int16_t font_, size_, mode_;
  std::uint8_t face_;
};

/// Centred, and cut short where it must be.
void drawChapterName(const Chapter& chapter, const Rectangle& room, int baseLine);

}  // namespace lumenfold::controller
