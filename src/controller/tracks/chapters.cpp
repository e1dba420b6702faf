// A sample of format 'teXt' is the name; any other begins with the name's length (2 bytes).

#include "controller/tracks/chapters.h"

#include <lumenfold/media.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/text_utilities.h>
#include <lumenfold/track_references.h>
#include <lumenfold/tracks.h>
#include <lumenfold/transfers.h>

#include "controller/playback.h"
#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold::controller {
namespace {

// Both limits bound what a movie's data can make readChapters store: a name is cut to 255 bytes,
// and the list stops at 32767 chapters.
constexpr std::size_t longestName = 255, mostChapters = 32767;

// Takes the first enabled track, in the movie's order, that has a 'chap' reference still leading
// to a track. The track referred to need not be enabled itself.
Track chapterTrackOf(Movie movie) {
  for (const Track track : tracksOf(movie)) {
    if (!TrackIsEnabled(track)) continue;
    // The place of a track that was disposed of stays empty.
    for (int place = 1, last = TrackCountReferences(track, "chap"_4cc); place <= last; ++place)
      if (const Track chapters = TrackGetReference(track, "chap"_4cc, place)) return chapters;
  }
  return nullptr;
}

// A description shorter than 8 bytes leaves head at 0, so its format matches nothing and nameAt
// reads the sample as one with a length in front.
FourCharacterCode formatOf(Handle description) {
  FourCharacterCode head[2] = {};  // size and format
  if (bytesOf(description).size() >= sizeof head) std::memcpy(head, *description, sizeof head);
  return head[1];
}

// A sample that can't be read gives an empty name, not an error, so the chapter keeps its place
// and start in the list.
std::string nameAt(Media media, TimeValue mediaTime) {
  const OwnedHandle sample(AllocateHandle(0)), description(AllocateHandle(0));
  std::int32_t size = 0;
  if (!sample || !description ||
      MediaGetSample.clearingError(media, sample, 0, &size, mediaTime, nullptr, nullptr,
                                   description, nullptr, 1, nullptr, nullptr) != noError)
    return {};
  const bool isBare = formatOf(description) == "teXt"_4cc;
  const auto bytes = bytesOf(sample);
  // The handle may be larger than the sample read into it, so the smaller of the two sizes bounds
  // the reader.
  BigEndianReader in(bytes.first(std::min<std::size_t>(bytes.size(), size)));
  // u16 consumes the two length bytes, so in.remaining() below counts just what follows them. A
  // length of 300 with 40 bytes left gives a name of 40.
  const std::size_t length = isBare ? in.remaining() : in.u16();
  return std::string(charactersOf(in.take(std::min({length, in.remaining(), longestName}))));
}

void setFont(std::int16_t font, std::int16_t size, std::int16_t mode, std::uint8_t face) {
  SetPortTextFont(font);
  SetPortTextSize(size);
  SetPortTextMode(mode);
  SetPortTextFace(face);
}

}  // namespace

void readChapters(Controller& c) {
  Chapters& chapters = c.chapters = {.track = chapterTrackOf(c.movie)};
  // A track without a media is no error.
  if (!chapters.track || !TrackGetMediaHandler(chapters.track)) return;
  const Media media = TrackGetMedia(chapters.track);
  // Starting last at -1 lets time 0 through. The loop ends as soon as the search yields a time
  // that isn't later than the one before, so starts are strictly rising, which chapterAt needs.
  for (TimeValue time = 0, last = -1; time > last && chapters.all.size() < mostChapters;) {
    // A negative media time means that the track shows nothing here: no chapter is made, but the
    // search goes on behind the gap.
    if (const TimeValue mediaTime = TrackMapToMediaTimeAnywhere(time, chapters.track);
        mediaTime >= 0)
      chapters.all.push_back({time, nameAt(media, mediaTime)});
    last = time;
    TrackFindNextBoundary(chapters.track, boundaryOfSample | boundaryIgnoringPlaySegment, last,
                          fixedOne, &time, nullptr);
  }
  // The port comes before the font, because ChapterFont saves and changes whichever port is
  // current. Destruction in reverse order restores the font first.
  const InPort port(c.display.window);
  const ChapterFont font;
  for (const Chapter& chapter : chapters.all) {
    const int width =
        MeasureTextSpan(chapter.name.data(), 0, coordinateOf(std::ssize(chapter.name)));
    chapters.listWidth = std::max(chapters.listWidth, width + 2 * chapterListMargin);
  }
}

// The search finds the first chapter that starts after the time, and the one before it is current.
// With starts 0, 600 and 1200, time 599 gives 0 and time 600 gives 1. Raising the count to at
// least 1 keeps the subtraction from wrapping; an empty list also gives 0, which is then no valid
// index.
std::size_t chapterAt(const Chapters& chapters, TimeValue time) {
  const auto next = std::ranges::upper_bound(chapters.all, time, {}, &Chapter::start);
  return std::max<std::size_t>(next - chapters.all.begin(), 1) - 1;
}

// Of chapters with equal names the first is found. The pointer leads into the list and dies when
// readChapters replaces it.
const Chapter* chapterNamed(const Chapters& chapters, ConstCountedText name) {
  for (const Chapter& chapter : chapters.all)
    if (CompareCountedTextIgnoringCase(CountedString(chapter.name), name) == 0) return &chapter;
  return nullptr;
}

ChapterFont::ChapterFont()
    : font_(static_cast<std::int16_t>(currentPort()->font)),
      size_(static_cast<std::int16_t>(currentPort()->textSize)),
      mode_(static_cast<std::int16_t>(currentPort()->textMode)),
      face_(currentPort()->face) {
  constexpr std::int16_t applicationFont = 1, size = 9;
  setFont(applicationFont, size, sourceOr, 0);
}

ChapterFont::~ChapterFont() { setFont(font_, size_, mode_, face_); }

// Measures with the port's present font, so a ChapterFont should be in scope for widths to agree
// with listWidth. The name is shortened in a copy. A text 60 wide in a room from 10 to 110 starts
// at 30.
void drawChapterName(const Chapter& chapter, const Rectangle& room, int baseLine) {
  CountedString name(chapter.name);
  TruncateCountedTextToWidth(coordinateOf(widthOf(room)), name, truncateAtEnd);
  const std::string_view text = name.view();
  const std::int16_t length = coordinateOf(std::ssize(text));
  MovePenTo(coordinateOf(room.left + (widthOf(room) - MeasureTextSpan(text.data(), 0, length)) / 2),
            coordinateOf(baseLine));
  DrawTextNative(text.data(), 0, length);
}

}  // namespace lumenfold::controller
