/*
 * Checks what movies leave on a drawing port: a test adds tracks, changes something, gives the
 * movie a turn and reads pixels back from the current port. Simple bars come from painters that
 * count their drawings and remember their port; other tests play real video from memory. Changes
 * such as a new box or layer are compared after the next turn, so the order of change, turn and
 * reading matters. Expected results are written out as rows of letters, or taken from a second
 * picture drawn afresh on erased ground, so that anything left behind shows as a difference.
 */
#include "support/painted_movies.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

// Channels are 16 bits wide and here either full or empty, which keeps them clear of the half-way
// mark at which a pixel is read as lit.
constexpr RGBTriple red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0}, blue{0, 0, 0xFFFF}, black{};

/// The movie draws into a black world, or a black corner of the screen. A line of either reads as
/// letters: r, g, b; y, m, c where two meet; w for all; '.' for black.
class Display : public PaintedMovie {
 protected:
  // The world must exist before use() erases it and makes it the movie's port. The screen port is
  // only prepared here; a test that wants it calls use(&screen).
  Display() {
    NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0);
    InitializeColorDrawingPort(&screen);
    use(world);
  }
  ~Display() override {
    // The movie goes first, while the ports it may draw into still exist. The current port is then
    // reset, so that neither port is current when it is released.
    MovieDispose(movie);
    SetCurrentPortAndDevice(nullptr, nullptr);
    ReleaseColorDrawingPort(&screen);
    DisposeOffscreenWorld(world);
  }

  // Makes the port current first, because the background colour, the erasing and the movie's null
  // port all refer to the current one. It redirects the fixture's own movie only: another movie
  // has to be created afterwards or be given the port itself.
  void use(DrawingPort* port) {
    SetCurrentPortAndDevice(port, nullptr);
    SetBackgroundRGB(&black);
    EraseRectangle(&bounds);
    MovieSetPortAndDevice(movie, nullptr, nullptr);
  }
  // Reads row v of the current port, whichever that is, so a test that wants to see another port
  // must make it current first.
  static std::string line(std::int16_t v = 0) {
    std::string letters;
    for (std::int16_t h = 0; h < bounds.right; ++h) {
      RGBTriple color;
      GetPixelColor(h, v, &color);
      // The top bit of each channel makes a number from 0 to 7: red counts 1, green 2, blue 4. Red
      // with green gives 3, which is 'y'. A channel below 0x8000 counts as dark, so a green of
      // 0x5000 on black still reads '.'.
      letters += ".rgybmcw"[(color.red >> 15) | (color.green >> 15) << 1 | (color.blue >> 15) << 2];
    }
    return letters;
  }
  // A jump alone paints nothing that is read here; the turn in afterTurn() brings the port up to
  // the new time.
  std::string lineAt(TimeValue time) {
    MovieSetTimeValue(movie, time);
    return afterTurn();
  }
  std::string afterTurn() {
    TaskMovies(movie, 0);
    return line();
  }
  // The bar is two rows high, and its right column is not part of it: 4 to 10 covers columns 4 to
  // 9. A lower layer lies further in front, so -1 hides 0 where they meet.
  Track addBar(std::int16_t left, std::int16_t right, RGBTriple color, std::int16_t layer,
               TimeValue duration = 600, TimeValue start = 0) {
    const Track track = addTrack(movie, {0, left, 2, right}, color, duration, start);
    TrackSetLayer(track, layer);
    return track;
  }
  // All calls rewrite the same region, so a result holds only until the next call and two of them
  // cannot be used side by side.
  ScanRegion** columns(std::int16_t left, std::int16_t right) {
    SetRegionToRectCoordinates(region, left, 0, right, 100);
    return region;
  }
  Rectangle box() {
    Rectangle found;
    MovieGetBox(movie, &found);
    return found;
  }

  static constexpr Rectangle bounds{0, 0, 12, 12};
  DrawingPort* world = nullptr;
  DrawingPort screen;
  ScanRegion** region = NewEmptyRegion();
};

TEST_F(Display, TracksComeAndGoInBothDirectionsAndWhatTheyLeaveIsErased) {
  addBar(4, 10, green, -1, 200, 200);
  const Track back = addBar(1, 6, red, 0);
  // The box takes in the green bar up to column 10, although that bar does not show before 200.
  EXPECT_EQ(box(), (Rectangle{0, 1, 2, 10}));
  // The green bar starts at 200 and lasts 200, and its end is not part of it: it shows at 399 and
  // is gone at 400. It hides the red bar's columns 4 and 5 meanwhile.
  const auto expectedAt = [](TimeValue time) {
    return time >= 200 && time < 400 ? ".rrrgggggg.." : ".rrrrr......";
  };
  // The backward run starts where the forward one has ended, so both edges of the green bar are
  // crossed in both directions.
  for (const FixedPoint rate : {fixedOne, -fixedOne}) {
    MovieSetRate(movie, rate);
    // The state is read before the turn, so the pass that finds the movie done still has its line
    // checked before the loop ends.
    for (bool done = false; !done; platform::putClockForward(1)) {
      done = MovieIsDone(movie);
      ASSERT_EQ(afterTurn(), expectedAt(MovieGetTime(movie, nullptr)))
          << MovieGetTime(movie, nullptr);
    }
  }
  EXPECT_LT(painterOf(back).drawings, 10) << "only when something changes";
  MovieStop(movie);
  // The same edges are now met by jumps in a stopped movie, from both sides of 200 and of 400.
  for (const TimeValue time : {399, 400, 200, 199, 600}) EXPECT_EQ(lineAt(time), expectedAt(time));

  MovieSetTimeValue(movie, 300);
  // Layer -2 brings red in front of green at -1, so red gets columns 4 and 5 back and green keeps
  // 6 to 9.
  TrackSetLayer(back, -2);
  EXPECT_EQ(afterTurn(), ".rrrrrgggg..");
  // Points are given as row, then column. Column 5 is the last of the red bar; column 10 is the
  // right edge of the movie and already outside.
  EXPECT_TRUE(TrackPointInTrack(back, {1, 5}));
  EXPECT_FALSE(MoviePointInMovie(movie, {1, 10}));
  TrackSetEnabled(back, false);
  EXPECT_EQ(afterTurn(), "....gggggg..");
}

TEST_F(Display, OnlyWhatHasBeenDrawnIsErased) {
  addBar(0, 3, red, 0);
  const auto moveTo = [&](std::int16_t left) {
    const Rectangle place{0, left, 2, static_cast<std::int16_t>(left + 3)};
    MovieSetBox(movie, &place);
  };
  const auto paintAll = [&] {
    SetForegroundRGB(&green);
    PaintRectangle(&bounds);
  };
  // The green ground tells erasing from leaving alone: a place the movie erases turns black.
  paintAll();
  MovieUpdateDisplay(movie);
  // No turn comes between the moves, so the bar has never been drawn at 0 or at 2, and the green
  // there must stay. After the next move columns 6 to 8 do turn black, because the bar was drawn
  // there.
  moveTo(2);
  moveTo(6);
  EXPECT_EQ(afterTurn(), "ggggggrrrggg");
  moveTo(9);
  EXPECT_EQ(afterTurn(), "gggggg...rrr");

  DrawingPort* other = nullptr;
  NewOffscreenWorld(&other, 32, &bounds, nullptr, nullptr, 0);
  SetCurrentPortAndDevice(other, nullptr);
  paintAll();
  // The bar was last drawn at columns 9 to 11, but in the old port. Erasing them in the new one
  // would put three dots at the end of the line.
  MovieSetPortAndDevice(movie, other, nullptr);
  moveTo(0);
  EXPECT_EQ(afterTurn(), "rrrggggggggg");
  // The movie and the current port both go back to the fixture's world before the other world is
  // disposed of.
  MovieSetPortAndDevice(movie, world, nullptr);
  SetCurrentPortAndDevice(world, nullptr);
  DisposeOffscreenWorld(other);
}

TEST_F(Display, AStoppedMovieDrawsOnlyWhatItIsAskedTo) {
  const Painter &left = painterOf(addBar(0, 3, red, 0)), &right = painterOf(addBar(5, 8, green, 0));
  int completions = 0;
  // The procedure gets the address of the counter as its word; the comma counts first and then
  // returns noError.
  MovieSetDrawCompleteProcWithFlags(
      movie, 0, [](Movie, Word count) { return ++*fromWord<int*>(count), noError; },
      toWord(&completions));
  const auto drawings = [&] {
    TaskMovies(movie, 0);
    return std::array{left.drawings, right.drawings, completions};
  };
  EXPECT_EQ(drawings(), (std::array{1, 1, 1}));
  // Columns 3 and 4 are the gap between the bars, so neither is drawn and no completion is
  // reported.
  MovieRedrawRegion(movie, columns(3, 5));
  EXPECT_EQ(drawings(), (std::array{1, 1, 1}));
  // Column 5 belongs to the right bar, so that one alone is drawn again. The request is already
  // reported as pending before the turn that serves it.
  MovieRedrawRegion(movie, columns(4, 6));
  std::uint32_t pending = 0;
  MovieCheckPendingDraw(movie, nullptr, 0, &pending);
  EXPECT_EQ(pending, 1u);
  EXPECT_EQ(drawings(), (std::array{1, 2, 2}));
  // An update draws both bars but completes once, which takes the counts from 1, 2, 2 to 2, 3, 3.
  MovieUpdateDisplay(movie);
  EXPECT_EQ(drawings(), (std::array{2, 3, 3}));
}

TEST_F(Display, AnUpdateIsOfWhatShowsNowWhateverWasAskedBetweenTwoTurns) {
  const MemoryMovie video(newMovieActive);
  addVideoTrack(video, {.blue = 255});
  TrackSetOffset(addVideoTrack(video, {.blue = 255}), 600);
  TaskMovies(video, 0);
  MovieSetTimeValue(video, 700);
  // The region is thrown away; asking for it is the point. It is worked out at 700, where the
  // second track plays, while the update that follows must be of the first track at 0.
  DisposeRegionHandle(MovieGetDisplayRegion(video));
  MovieSetTimeValue(video, 0);
  EraseRectangle(&bounds);
  MovieUpdateDisplay(video);
  TaskMovies(video, 0);
  EXPECT_EQ(line(), "bbbbbbbb....");
}

TEST_F(Display, RealVideoRestsWhileItIsStoppedAndGivesItsPictures) {
  const MemoryMovie video(newMovieActive);
  const TestVideo frames{.blue = 255};
  addVideoTrack(video, frames);
  const auto drew = [&] {
    std::uint32_t done = 0;
    ServiceMovie(video, 0, &done);
    return done;
  };
  EXPECT_EQ(drew(), 1u);
  EXPECT_EQ(line(), "bbbbbbbb....");
  // With frames of 60 this is time 420, while the movie itself stays stopped at 0.
  RecordedPicture** picture = MovieGetPictureAtTime(video, 7 * frames.frameDuration);
  ASSERT_NE(picture, nullptr) << TakeMovieError();
  // The turn right after taking the picture may draw or not, so its answer is not checked. The one
  // after that must report that nothing was drawn.
  drew();
  EXPECT_EQ(line(), "bbbbbbbb....");
  // The picture must hold the bytes of frame 7 itself, not those of the frame on show.
  EXPECT_NE(contentsOf(asHandle(picture)).find(frameBytes(frames, 7)), std::string::npos);
  EXPECT_EQ(drew(), 0u);
  constexpr Rectangle place{0, 2, 6, 10};
  PlayPictureInRect(picture, &place);
  DisposePicture(picture);
  // Frame 7 has red besides its blue and so reads 'm'. It covers columns 2 to 9, and columns 0 and
  // 1 keep the blue of the frame that shows.
  EXPECT_EQ(line(), "bbmmmmmmmm..");
}

TEST_F(Display, ATrackWithItsOwnPortDrawsWholeThereAndItsProcedureInTheMovies) {
  const MemoryMovie video(newMovieActive);
  const Track own = addVideoTrack(video, {.blue = 255});
  // The clip leaves the movie three columns. The track's own port must still get all eight, and
  // the clip must count again once the track is back in the movie.
  MovieSetDisplayClipRegion(video, columns(0, 3));
  DrawingPort* elsewhere = nullptr;
  NewOffscreenWorld(&elsewhere, 32, &bounds, nullptr, nullptr, 0);
  DrawingPort* seen = nullptr;
  TrackSetDrawingDestination(
      own, elsewhere, nullptr,
      [](Track, Word to) {
        return *fromWord<DrawingPort**>(to) = GetCurrentPort(nullptr), noError;
      },
      toWord(&seen));
  TaskMovies(video, 0);
  // Although the track draws elsewhere, its procedure is called with the movie's port as the
  // current one.
  EXPECT_EQ(seen, world);
  EXPECT_EQ(line(), "............");
  std::uint32_t flags = 0;
  MediaGetFlags(TrackGetMedia(own), &flags);
  EXPECT_EQ(flags, mediaDrawsOutsideMoviePort);
  SetCurrentPortAndDevice(elsewhere, nullptr);
  EXPECT_EQ(line().substr(0, 8), "bbbbbbbb");

  SetCurrentPortAndDevice(world, nullptr);
  // The track is taken back into the movie's port before its own world is disposed of, so that it
  // keeps no port that is gone.
  TrackSetDrawingDestination(own, nullptr, nullptr, nullptr, 0);
  DisposeOffscreenWorld(elsewhere);
  TaskMovies(video, 0);
  EXPECT_EQ(line(), "bbb.........");
}

TEST_F(Display, ATrackWithItsOwnPortCoversNothingInItsMovies) {
  addBar(0, 8, blue, 1);
  const Track own = addBar(2, 5, red, 0);
  DrawingPort* elsewhere = nullptr;
  NewOffscreenWorld(&elsewhere, 32, &bounds, nullptr, nullptr, 0);
  TrackSetDrawingDestination(own, elsewhere, nullptr, nullptr, 0);
  // Red lies in front, but it is drawn elsewhere. Were it still cut out of the blue behind it,
  // columns 2 to 4 would be empty.
  EXPECT_EQ(afterTurn(), "bbbbbbbb....");
  TrackSetDrawingDestination(own, nullptr, nullptr, nullptr, 0);
  DisposeOffscreenWorld(elsewhere);
  EXPECT_EQ(afterTurn(), "bbrrrbbb....");
}

TEST_F(Display, AnInputMatrixComesBeforeTheOthersAndWhatItLeavesIsErased) {
  const MemoryMovie video(newMovieActive);
  const Track moving =
      addVideoTrack(video, {.frames = 1, .frameDuration = 600, .width = 2, .blue = 255});
  // Five columns are just what a bar of 2 needs after a move by 3; doubled, they reach to column
  // 10.
  TrackSetOffset(addVideoTrack(video, {.width = 5}), 600);  // it only gives the other room
  TransformMatrix doubled = identityMatrix, moved = identityMatrix;
  doubled.m[0][0] = 2 * fixedOne;
  MovieSetMatrix(video, &doubled);
  moved.m[2][0] = 3 * fixedOne;
  addInput(moving, matrixInput, {bytesOfValue(identityMatrix), bytesOfValue(moved)}, 60);
  MovieStart(video);
  playFor(video, 60);
  EXPECT_EQ(line(), "bbbb........");
  playFor(video, 100);
  // The input moves the bar by 3 in its own space and the movie then doubles that to 6, so it
  // covers columns 6 to 9. In the other order it would start at column 3. Columns 0 to 3, where it
  // was before, must be black again.
  EXPECT_EQ(line(), "......bbbb..");
  TrackGetDisplayMatrix(moving, &moved);
  EXPECT_EQ(moved.m[2][0], 6 * fixedOne);
}

/// A blue bar that two tracks move: by 3 columns from 0 to 300, and by 8 from 100 to 200.
struct TwiceMovedBar : MemoryMovie {
  TwiceMovedBar() : MemoryMovie(newMovieActive) {
    const Track bar =
        addVideoTrack(*this, {.frames = 1, .frameDuration = 600, .width = 2, .blue = 255});
    // This track lies behind and reads as black. Its 12 columns hold the bar at its furthest, 8 to
    // 10, and make a picture of the movie as wide as the bounds.
    TrackSetLayer(addVideoTrack(*this, {.frames = 1, .frameDuration = 600, .width = 12}), 1);
    addInput(bar, matrixInput, {movedBy(3)}, 300);
    // The second input starts at 100 and lasts 100, within the 300 of the first, so both are there
    // from 100 to 200 and the first is alone before and after.
    const Track second = addGenericTrack(*this, {movedBy(8)}, 100);
    connectInput(bar, second, matrixInput);
    TrackSetOffset(second, 100);
  }
  static std::string movedBy(int columns) {
    TransformMatrix matrix = identityMatrix;
    matrix.m[2][0] = columns * fixedOne;
    return bytesOfValue(matrix);
  }
  // From 100 to 199 the division gives 1 and the second matrix counts. From 300 on there is no
  // input at all, and the bar is back at column 0.
  static std::string lineAt(TimeValue time) {
    return time >= 300 ? "bb.........." : time / 100 == 1 ? "........bb.." : "...bb.......";
  }
};

TEST_F(Display, OfTwoInputMatricesTheLastThatThereIsCounts) {
  const TwiceMovedBar video;
  // The times go up, down and across, so a matrix must both take over and give way again. At 100
  // the bar stands at 8, not at 11: the second matrix replaces the first and is not added to it.
  for (const TimeValue time : {0, 100, 200, 300, 200, 100, 0, 300, 0}) {
    MovieSetTimeValue(video, time);
    TaskMovies(video, 0);
    EXPECT_EQ(line(), video.lineAt(time)) << time;
  }
}

TEST_F(Display, APictureHasTheInputsOfItsOwnTime) {
  const TwiceMovedBar video;
  for (const TimeValue now : {0, 100, 300})
    for (const TimeValue time : {0, 100, 200, 300}) {
      MovieSetTimeValue(video, now);
      TaskMovies(video, 0);
      RecordedPicture** const picture = MovieGetPictureAtTime(video, time);
      // A turn after taking the picture shows whether the movie has kept its own inputs. With now
      // at 0 and a picture of 100, the bar must stay at column 3 although the picture has it at 8.
      TaskMovies(video, 0);
      EXPECT_EQ(line(), video.lineAt(now)) << "behind a picture of " << time;
      // The picture is as wide as the bounds, so its columns are not stretched, and its black
      // ground covers the bar that the movie has drawn.
      PlayPictureInRect(picture, &bounds);
      DisposePicture(picture);
      EXPECT_EQ(line(), video.lineAt(time)) << "in a picture that was taken at " << now;
    }
}

TEST_F(Display, AnotherHandlerOfATrackGoesOnTakingItsInput) {
  const MemoryMovie video(newMovieActive);
  const Track moving = addVideoTrack(video, {.frames = 1, .width = 2, .blue = 255});
  TrackSetOffset(addVideoTrack(video, {.width = 5}), 60);
  TransformMatrix moved = identityMatrix;
  moved.m[2][0] = 3 * fixedOne;
  addInput(moving, matrixInput, {bytesOfValue(moved)}, 60);
  TaskMovies(video, 0);
  EXPECT_EQ(line(), "...bb.......");
  const ComponentDescription handler{mediaHandlerType, videoMediaType, 0, 0, 0};
  // The zeros leave the rest of the search open. The input is the same before and after the
  // change, so a new handler that heard only of new values would draw the bar at column 0.
  ASSERT_EQ(MediaSetHandler(TrackGetMedia(moving), FindNextMatchingComponent(0, &handler)), 0);
  TaskMovies(video, 0);
  EXPECT_EQ(line(), "...bb.......");
}

TEST_F(Display, ATurnedTrackShowsAlsoWhenItsPixelsAreTooManyForARegion) {
  const MemoryMovie video(newMovieActive);
  const Track track = addVideoTrack(video, {.frames = 1, .blue = 255});
  for (const FixedPoint zoom : {27540 * 1638, 28340 * 1638}) {  // some 700 times: its box just fits
    TransformMatrix matrix = identityMatrix;
    // The zoom and the turn are both about the middle of the 8 by 6 track, so the whole world lies
    // deep inside the enlarged track and must be blue all over.
    ScaleMatrixAbout(&matrix, zoom, zoom, 4 * fixedOne, 3 * fixedOne);
    RotateMatrixAbout(&matrix, 60 * fixedOne, 4 * fixedOne, 3 * fixedOne);
    TrackSetMatrix(track, &matrix);
    TaskMovies(video, 0);
    EXPECT_EQ(line(), "bbbbbbbbbbbb");
    // Without this the second zoom would find the blue of the first and pass even if it drew
    // nothing.
    EraseRectangle(&bounds);
  }
}

TEST_F(Display, ATurnedTrackThatMovesOrFlipsLeavesNothingBehind) {
  const MemoryMovie video(newMovieActive);
  const Track track = addVideoTrack(video, {.frames = 1, .blue = 255});
  // All rows are read, since a turned edge crosses each row at another column.
  const auto picture = [&] {
    TaskMovies(video, 0);
    std::string lines;
    for (std::int16_t v = 0; v < bounds.bottom; ++v) lines += line(v) + '\n';
    return lines;
  };
  const auto expectNothingLeft = [&](const TransformMatrix& matrix) {
    TrackSetMatrix(track, &matrix);
    // Keeps what the move alone has made of the port. The same matrix is then drawn on erased
    // ground, and a pixel left from the old place makes the two differ.
    const std::string moved = picture();
    EraseRectangle(&bounds);
    MovieUpdateDisplay(video);
    EXPECT_EQ(moved, picture());
  };
  TransformMatrix matrix = identityMatrix;
  RotateMatrixAbout(&matrix, 30 * fixedOne, 0, 0);
  for (int step = 0; step < 5; ++step) {
    // The offsets add up, so each step moves the turned track by one more column and row.
    OffsetMatrix(&matrix, fixedOne, fixedOne);
    expectNothingLeft(matrix);
  }
  // The widths are 1, 0 and -1 times the full one: shown, on edge and mirrored. On edge nothing
  // covers the old place, so all of it has to be erased.
  for (const int quarters : {4, 0, -4}) {  // of its width, as a card is flipped
    matrix = identityMatrix;
    ScaleMatrixAbout(&matrix, quarters * fixedOne / 4, fixedOne, 4 * fixedOne, 3 * fixedOne);
    RotateMatrixAbout(&matrix, 45 * fixedOne, 4 * fixedOne, 3 * fixedOne);
    expectNothingLeft(matrix);
  }
}

TEST_F(Display, BehindATurnedTrackTheNextOneShowsUpToItsEdges) {
  const MemoryMovie video(newMovieActive);
  const Track ground = addVideoTrack(video, {.width = 12, .height = 12});
  const Track turned = addVideoTrack(video, {.blue = 255});
  TrackSetLayer(turned, -1);
  MovieSetTimeValue(video, 300);  // red frames; the turned ones are blue, too
  const auto picture = [&] {
    EraseRectangle(&bounds);
    MovieUpdateDisplay(video);
    TaskMovies(video, 0);
    std::string lines;
    for (std::int16_t v = 0; v < bounds.bottom; ++v) lines += line(v) + '\n';
    return lines;
  };
  for (const int angle : {10, 30, 45, 75, 100, 200, 290}) {
    TransformMatrix matrix = identityMatrix;
    OffsetMatrix(&matrix, 2 * fixedOne, 3 * fixedOne);
    RotateMatrixAbout(&matrix, angle * fixedOne, 6 * fixedOne, 6 * fixedOne);
    TrackSetMatrix(turned, &matrix);
    TrackSetEnabled(ground, false);
    // The turned track alone gives the shape, with dots around it. With the ground behind it each
    // dot must turn red; one that stays would be a gap along the turned edge.
    std::string expected = picture();
    std::ranges::replace(expected, '.', 'r');
    TrackSetEnabled(ground, true);
    EXPECT_EQ(picture(), expected) << angle;
  }
}

TEST_F(Display, AroundATurnedTrackNothingStaysOfTheOneBehind) {
  for (DrawingPort* port : {world, &screen})
    for (const int angle : {10, 30, 45, 100, 200}) {
      SCOPED_TRACE(testing::Message() << (port == world ? "offscreen at " : "on the screen at ")
                                      << angle << " degrees");
      // The port has to be current before the video is created below, because use() redirects only
      // the fixture's own movie.
      use(port);
      const MemoryMovie video(newMovieActive);
      const Track behind = addVideoTrack(
          video, {.frames = 1, .frameDuration = 300, .width = 12, .height = 12, .blue = 255});
      const Track turned = addVideoTrack(video, {.frames = 1, .frameDuration = 600, .blue = 255});
      TrackSetLayer(turned, -1);
      TransformMatrix matrix = identityMatrix;
      OffsetMatrix(&matrix, 2 * fixedOne, 3 * fixedOne);
      RotateMatrixAbout(&matrix, angle * fixedOne, 6 * fixedOne, 6 * fixedOne);
      TrackSetMatrix(turned, &matrix);
      const auto expectNothingLeft = [&](const char* when) {
        const auto lines = [&] {
          TaskMovies(video, 0);
          std::string all;
          for (std::int16_t v = 0; v < bounds.bottom; ++v) all += line(v) + '\n';
          return all;
        };
        // The first reading holds what the last change has made of the port, the second a full
        // drawing on erased ground. They must agree, and the port is left freshly drawn for the
        // next change.
        const std::string shown = lines();
        EraseRectangle(&bounds);
        MovieUpdateDisplay(video);
        EXPECT_EQ(shown, lines()) << when;
      };
      expectNothingLeft("at first");
      matrix = identityMatrix;
      // Moved by 6, the track behind uncovers the left half of the world, also in the corners
      // beside the turned one.
      OffsetMatrix(&matrix, 6 * fixedOne, 0);
      TrackSetMatrix(behind, &matrix);
      expectNothingLeft("moved");
      TrackSetEnabled(behind, false);
      expectNothingLeft("hidden");
      TrackSetMatrix(behind, &identityMatrix);
      TrackSetEnabled(behind, true);
      expectNothingLeft("shown again");
      // The track behind ends at 300 and the turned one at 600, so at 400 the first has gone by
      // time alone, without being moved or disabled.
      MovieSetTimeValue(video, 400);
      expectNothingLeft("at its end");
    }
}

TEST_F(Display, WhatOneMovieErasesAnotherDrawsAgain) {
  const MemoryMovie first(newMovieActive), second(newMovieActive);
  for (const Movie each : {Movie(first), Movie(second)})
    addVideoTrack(each, {.frames = 1, .width = 12, .blue = 255});
  constexpr Rectangle upper{0, 0, 6, 12}, lower{6, 0, 12, 12};
  for (DrawingPort* port : {world, &screen}) {
    use(port);
    // Both movies were made while the world was current, and use() does not reach them, so they
    // are given the new port here.
    for (const Movie each : {Movie(first), Movie(second)})
      MovieSetPortAndDevice(each, nullptr, nullptr);
    for (const bool changed : {false, true, false}) {
      MovieSetBox(first, changed ? &lower : &upper);
      MovieSetBox(second, changed ? &upper : &lower);
      // Changing places, each movie erases where the other is to draw. One turn may therefore
      // leave a hole in what was drawn earlier in it; the second has to fill it.
      for (int turn = 0; turn < 2; ++turn) TaskMovies(nullptr, 0);
      for (std::int16_t v = 0; v < bounds.bottom; ++v) EXPECT_EQ(line(v), "bbbbbbbbbbbb") << v;
    }
  }
}

TEST_F(Display, AMovieThatMovesOverAnotherStaysInFront) {
  for (const bool isOlder : {false, true}) {
    const MemoryMovie older(newMovieActive), younger(newMovieActive);
    // Both orders of creation are tried, so the result cannot rest on which movie is older.
    const Movie front = isOlder ? older : younger, behind = isOlder ? younger : older;
    addVideoTrack(behind, {.frames = 1, .width = 12, .height = 12});
    addVideoTrack(front, {.frames = 1, .width = 3, .blue = 255});
    // The movies are first drawn by hand, front last, which puts the small one over the large one.
    // The later turns of all movies must keep that order after the move to columns 5 to 7.
    TaskMovies(behind, 0);
    TaskMovies(front, 0);
    constexpr Rectangle place{0, 5, 6, 8};
    MovieSetBox(front, &place);
    for (int turn = 0; turn < 3; ++turn) TaskMovies(nullptr, 0);
    EXPECT_EQ(line(), ".....bbb....") << isOlder;
  }
}

TEST_F(Display, AMovieStaysInFrontOfAnotherThatAThirdOneLeaves) {
  const MemoryMovie behind(newMovieActive), front(newMovieActive), leaving(newMovieActive);
  addVideoTrack(behind, {.frames = 1, .width = 12, .height = 12});
  addVideoTrack(front, {.frames = 1, .width = 3, .blue = 255});
  const Track last = addVideoTrack(leaving, {.frames = 1, .width = 3, .blue = 255});
  constexpr Rectangle place{0, 8, 6, 11};
  MovieSetBox(leaving, &place);
  for (const Movie each : {Movie(behind), Movie(front), Movie(leaving)}) TaskMovies(each, 0);
  // Hiding this track uncovers columns 8 to 10, which the movie behind has to fill again. In doing
  // so it must not paint over the front movie at columns 0 to 2, which are the ones read below.
  TrackSetEnabled(last, false);
  for (int turn = 0; turn < 3; ++turn) TaskMovies(nullptr, 0);
  EXPECT_EQ(line().substr(0, 3), "bbb");
}

TEST_F(Display, ATurnedTrackUnderABlendedOneErasesNothingAroundIt) {
  use(&screen);
  const MemoryMovie video(newMovieActive);
  const Track turned = addVideoTrack(video, {.frames = 1, .blue = 255});
  const Track blended = addVideoTrack(video, {.frames = 1, .width = 2, .height = 2});
  TrackSetLayer(blended, -1);
  // This mode keeps the larger value of each channel, so the track depends on what lies behind it.
  // Its own frame is black and changes nothing there.
  MediaHandlerSetGraphicsMode(TrackGetMediaHandler(blended), addMaxMode, nullptr);
  TransformMatrix matrix = identityMatrix;
  OffsetMatrix(&matrix, 5 * fixedOne, 5 * fixedOne);
  TrackSetMatrix(blended, &matrix);
  for (const int angle : {10, 30, 45, 100, 200}) {
    matrix = identityMatrix;
    OffsetMatrix(&matrix, 2 * fixedOne, 3 * fixedOne);
    RotateMatrixAbout(&matrix, angle * fixedOne, 6 * fixedOne, 6 * fixedOne);
    TrackSetMatrix(turned, &matrix);
    TaskMovies(video, 0);
    // Everything is red before the update, and neither the blue track nor the black one in its
    // mode can darken red to black. A '.' would thus mean that black was brought over the client's
    // ground.
    SetBackgroundRGB(&red);  // the client's own drawing
    EraseRectangle(&bounds);
    MovieUpdateDisplay(video);
    TaskMovies(video, 0);
    for (std::int16_t v = 0; v < bounds.bottom; ++v)
      EXPECT_EQ(line(v).find('.'), std::string::npos) << line(v) << " at " << angle;
  }
}

TEST_F(Display, ThePosterOfATurnedMovieHasTheBoxOfTheMovie) {
  const MemoryMovie video(newMovieActive);
  const Track track = addVideoTrack(video, {.frames = 1, .width = 48, .height = 32});
  for (const int angle : {10, 30, 70, 200}) {
    TransformMatrix matrix = identityMatrix;
    RotateMatrixAbout(&matrix, angle * fixedOne, 24 * fixedOne, 16 * fixedOne);
    TrackSetMatrix(track, &matrix);
    Rectangle whole, poster;
    // Turned corners fall between pixels, so both boxes must come to the same whole numbers.
    MovieGetBox(video, &whole);
    MovieGetPosterBox(video, &poster);
    EXPECT_EQ(poster, whole) << angle;
  }
}

TEST_F(Display, ThePosterHasItsBoxAlsoOutsideThePlaySegment) {
  const MemoryMovie video(newMovieActive);
  const Track track = addVideoTrack(video);
  // Media of 300 at double rate takes 150, so the track now runs to 750. The poster time 650 lies
  // in this added part, well outside the play segment from 0 to 300.
  TrackInsertMedia(track, atEndOfTrack, 0, 300, 2 * fixedOne);
  MovieSetPosterTime(video, 650);
  MovieSetPlaySegment(video, 0, 300);
  Rectangle found;
  MovieGetPosterBox(video, &found);
  EXPECT_EQ(found.right, 8);
}

TEST_F(Display, OnTwoScreensTheDeeperOneUnderTheMovieCounts) {
  DrawingPort* shallow = nullptr;
  constexpr Rectangle toTheLeft{0, -100, 100, 0};
  NewOffscreenWorld(&shallow, 8, &toTheLeft, nullptr, nullptr, 0);
  // The device of an 8 bit world plays the second screen: it is given a place left of the main one
  // and linked into the list of devices.
  GraphicsDevice **first = GetMainScreenDevice(), **second = GetOffscreenDevice(shallow);
  (*second)->rect = toTheLeft;
  (*first)->next = second;
  MovieSetPortAndDevice(movie, &screen, nullptr);
  addBar(0, 10, red, 0);
  // The first box lies wholly on the left screen. The second crosses the border at 0, where the 32
  // bit screen wins over the 8 bit one. The third lies above both and finds no device and depth 0.
  const struct {
    Rectangle box;
    int depth;
    GraphicsDevice** device;
  } cases[] = {
      {{0, -20, 2, -10}, 8, second}, {{0, -5, 2, 5}, 32, first}, {{-9, 0, -7, 10}, 0, nullptr}};
  for (const auto& each : cases) {
    MovieSetBox(movie, &each.box);
    GraphicsDevice** device = nullptr;
    EXPECT_EQ(MovieGetTargetDepthAndDevice(movie, nullptr, &device), each.depth);
    EXPECT_EQ(device, each.device);
  }
  (*first)->next = nullptr;
  // The device belongs to this world, so it had to be unlinked from the list first.
  DisposeOffscreenWorld(shallow);
}

TEST_F(Display, TheColourTableIsTheMoviesOwnOrElseThatOfItsVideo) {
  const MemoryMovie video;
  // Gives 0 when there is no table at all. The last index is one less than the number of colours,
  // so a table of four has 3 there.
  const auto sizeOfTable = [&] {
    ColorLookupTable** table = nullptr;
    EXPECT_EQ(MovieGetColorTable(video, &table), noError);
    const int size = table ? (*table)->lastIndex + 1 : 0;
    DestroyHandle(asHandle(table));
    return size;
  };
  const Media media = TrackGetMedia(addVideoTrack(video));
  EXPECT_EQ(sizeOfTable(), 0);
  ColorLookupTable **four = GetColorTableResource(2), **sixteen = GetColorTableResource(4);
  (*four)->seed = NewColorSeed();  // a standard table would only be named
  const TestHandle description(bytesOfValue(describeVideo({})));
  SetDescriptionColorTable(reinterpret_cast<ImageDescription**>(Handle{description}), four);
  MediaReplaceSampleDescription(media, 1, description);
  EXPECT_EQ(sizeOfTable(), 4);
  // The movie's own table hides the one in the video's description, and taking it away brings the
  // four colours back.
  MovieSetColorTable(video, sixteen);
  EXPECT_EQ(sizeOfTable(), 16);
  MovieSetColorTable(video, nullptr);
  EXPECT_EQ(sizeOfTable(), 4);
}

TEST_F(Display, AnotherMediaTimeScaleKeepsWhatShowsWhen) {
  const MemoryMovie video(newMovieActive);
  const Track track = addVideoTrack(video);
  // With frames of 60, cutting 120 to 240 removes frames 2 and 3. Time 119 is still frame 1, 120
  // is media time 240 and so frame 4, and 479 is media time 599, the last frame.
  TrackDeleteSegment(track, 120, 120);
  EXPECT_EQ(MediaSetTimeScale(TrackGetMedia(track), 0), parameterError);
  // The scale is first made finer and then coarser. The duration in the movie and the frame at
  // each time must stay the same both ways.
  for (const TimeScale scale : {1200, 300}) {
    EXPECT_EQ(MediaSetTimeScale(TrackGetMedia(track), scale), noError);
    EXPECT_EQ(MovieGetDuration(video), 480);
    for (const auto& [time, frame] : {std::pair{0, 0}, {119, 1}, {120, 4}, {479, 9}})
      EXPECT_EQ(sampleAt(track, time), frameBytes({}, frame)) << scale << ", " << time;
  }
}

TEST_F(Display, EachClipCutsInItsOwnSpace) {
  const Track track = addBar(1, 6, red, 0);
  // Five columns become ten, so column x of the movie is drawn at 2x: the bar from 1 to 6 covers 2
  // to 12.
  const Rectangle doubled{0, 2, 4, 12};
  MovieSetBox(movie, &doubled);
  EXPECT_EQ(afterTurn(), "..rrrrrrrrrr");
  // This clip counts from the track's own left edge. It cuts the first of five columns, which is
  // two on the port, 2 and 3.
  TrackSetClipRegion(track, columns(1, 9));
  EXPECT_EQ(afterTurn(), "....rrrrrrrr");
  // This one counts in the movie before its box is applied: up to 5 there is up to 10 on the port.
  // The natural box, taken before the doubling, therefore ends at 5.
  MovieSetStoredClip(movie, columns(0, 5));
  EXPECT_EQ(afterTurn(), "....rrrrrr..");
  EXPECT_EQ(box(), (Rectangle{0, 4, 4, 10}));
  Rectangle natural;
  MovieGetNaturalBox(movie, &natural);
  EXPECT_EQ(natural, (Rectangle{0, 2, 2, 5}));

  // The display clip counts in the port's columns. Green is drawn up to column 6, and the red of
  // columns 7 to 9 is neither drawn over nor erased.
  MovieSetDisplayClipRegion(movie, columns(0, 7));
  painterOf(track).color = green;
  EXPECT_EQ(afterTurn(), "....gggrrr..") << "what lies outside is the client's now";
}

TEST_F(Display, TheBoxKeepsARotationAndAnEmptyMovieItsPlace) {
  const Rectangle wanted{1, 2, 11, 8};
  MovieSetBox(movie, &wanted);
  // Without tracks there is nothing to scale, so the box has no size but keeps the corner. The bar
  // added next appears at that corner in its natural size, 5 by 2.
  EXPECT_EQ(box(), (Rectangle{1, 2, 1, 2}));
  addBar(0, 5, red, 0);
  EXPECT_EQ(box(), (Rectangle{1, 2, 3, 7}));
  TransformMatrix matrix = identityMatrix;
  RotateMatrixAbout(&matrix, toFixed(90), 0, 0);
  MovieSetMatrix(movie, &matrix);
  MovieSetBox(movie, &wanted);
  EXPECT_EQ(box(), wanted);
  MovieGetMatrix(movie, &matrix);
  // The rotated bar is fitted into the box by scaling. A matrix rebuilt from the box alone would
  // have lost the quarter turn and have a value other than 0 here.
  EXPECT_EQ(matrix.m[0][0], 0);
  MovieSetBox(movie, nullptr);
  EXPECT_EQ(TakeMovieError(), nullRectangleError);
}

TEST_F(Display, TheClientsProceduresEraseAndLearnOfNewGround) {
  addBar(0, 4, red, 0);
  afterTurn();
  Rectangle gained = {};
  // The first procedure inverts what the movie leaves instead of erasing it, so red turns to cyan.
  // The second keeps the box of the ground newly covered. For a move by 2 these are columns 0 and
  // 1, and columns 4 and 5.
  MovieSetDisplayChangeProcs(
      movie, [](Movie, ScanRegion** left, Word) { return InvertRegion(left), noError; },
      [](Movie, ScanRegion** covered, Word to) {
        return *fromWord<Rectangle*>(to) = (*covered)->box, noError;
      },
      toWord(&gained));
  const Rectangle moved{0, 2, 2, 6};
  MovieSetBox(movie, &moved);
  EXPECT_EQ(afterTurn(), "ccrrrr......");
  EXPECT_EQ(gained, (Rectangle{0, 4, 2, 6}));
}

TEST_F(Display, ABlendedTrackMeetsThoseBehindItOnceInABufferOnlyOnTheScreen) {
  const Track back = addBar(0, 6, red, 2), blended = addBar(4, 10, green, 1, 300),
              front = addBar(7, 8, blue, 0);
  // Without its flags the bar is blended: green over red gives yellow at columns 4 and 5. The blue
  // bar in front stays opaque and hides green at column 7.
  painterOf(blended).drawFlags = 0;
  const struct {
    DrawingPort* port;
    std::int32_t hints;
    bool buffered;
  } cases[] = {{world, 0, false},
               {&screen, 0, true},
               {&screen, -1, false},
               {&screen, 0, true},
               {world, 0, false}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    MovieSetBufferHints(movie, each.hints);
    use(each.port);
    EXPECT_EQ(lineAt(0), "rrrryygbgg..");
    // When buffered, the blended bar and the one behind it share a port that is not the movie's,
    // while the bar in front is drawn straight to the movie's port.
    EXPECT_EQ(painterOf(blended).port != each.port, each.buffered);
    EXPECT_EQ(painterOf(back).port, painterOf(blended).port);
    EXPECT_EQ(painterOf(front).port, each.port);
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
    const int drawings = painterOf(back).drawings;
    afterTurn();
    // A turn in which nothing has changed must not draw the back bar again.
    EXPECT_EQ(painterOf(back).drawings, drawings);

    painterOf(blended).color = blue;
    // Blue must meet the red once, on a fresh ground: blending over the old result, which has
    // green in it, would read 'w' at columns 4 and 5 instead of 'm'.
    painterOf(blended).stale = true;
    EXPECT_EQ(afterTurn(), "rrrrmmbbbb..");
    painterOf(blended).color = green;
    painterOf(blended).stale = true;
    EXPECT_EQ(afterTurn(), "rrrryygbgg..");
    // The blended bar ends at 300. Nothing is left to blend, so the back bar must draw straight to
    // the movie's port again. Going back to 0 afterwards sets up the next case.
    EXPECT_EQ(lineAt(300), "rrrrrr.b....");
    EXPECT_EQ(painterOf(back).port, each.port);
    lineAt(0);
  }
}

TEST_F(Display, ALargeBlendedFilmKeepsItsBufferWhileItIsScrolledOrItsWindowSized) {
  Painter& blended = painterOf(addTrack(movie, {0, 0, 900, 900}, green));
  blended.drawFlags = 0;
  use(&screen);
  SetPortSize(100, 100);
  afterTurn();
  // Counts how often the handler has been given a port. Through 49 steps of scrolling and sizing
  // the count must not grow, which it would if the buffer were made anew.
  const auto given = blended.asked(MediaHandlerSetPort.selector);
  for (std::int16_t step = 1; step < 50; ++step) {
    SetPortOrigin(step, step);
    SetPortSize(100 + step, 100 + step);
    afterTurn();
  }
  EXPECT_EQ(blended.asked(MediaHandlerSetPort.selector), given);
}

TEST_F(Display, OnlyWhatAHandlerCallsChangedIsComposedAnew) {
  addBar(0, 6, red, 1);
  Painter& blended = painterOf(addBar(2, 10, green, 0));
  blended.drawFlags = 0;
  use(&screen);
  EXPECT_EQ(afterTurn(), "rryyyygggg..");
  blended.color = blue;
  blended.stale = true;
  // Only columns 5 and 6 are called changed, though the whole bar is blue now. Column 5 turns to
  // 'm' over red and column 6 to 'b'; the others keep the old yellow and green.
  blended.changed = {0, 5, 2, 7};
  EXPECT_EQ(afterTurn(), "rryyymbggg..");
}

TEST_F(Display, AQuestionInTheMiddleOfATurnDoesNotTakeTheBufferAway) {
  addBar(0, 6, red, 1);
  const Track blended = addBar(4, 10, green, 0, 300);
  painterOf(blended).drawFlags = 0;
  use(&screen);
  // Runs in the middle of a turn. It moves the clock past the end of the blended bar at 300 and
  // then asks the movie a question, for which the buffer is no longer needed.
  const auto askLate = [](Track track, Word) {
    platform::putClockForward(600);  // beyond the blended track's end
    MoviePointInMovie(TrackGetMovie(track), {});
    return noError;
  };
  TrackSetDrawingDestination(blended, nullptr, nullptr, askLate, 0);
  MovieStart(movie);
  TaskMovies(movie, 0);
  // The turn that was under way must still finish its blending. The next one finds the blended bar
  // gone and draws straight to the screen.
  EXPECT_EQ(line().substr(0, 6), "rrrryy");
  EXPECT_EQ(afterTurn(), "rrrrrr......");
  EXPECT_EQ(painterOf(blended).port, &screen);
}

TEST_F(Display, AClientsWorldTakesThePlaceOfTheBuffer) {
  addBar(0, 6, red, 1);
  const Track blended = addBar(4, 10, green, 0);
  painterOf(blended).drawFlags = 0;
  use(&screen);
  afterTurn();
  // The client's world now serves for composing, while the result still goes to the screen, which
  // is what the line is read from. Passing null gives the work back to a buffer of the movie's
  // own.
  MovieSetClientCompositionWorld(movie, world, nullptr);
  painterOf(blended).color = blue;
  EXPECT_EQ(afterTurn(), "rrrrmmbbbb..");
  EXPECT_EQ(painterOf(blended).port, world);
  MovieSetClientCompositionWorld(movie, nullptr, nullptr);
  EXPECT_EQ(afterTurn(), "rrrrmmbbbb..");
  EXPECT_NE(painterOf(blended).port, world);
}

TEST_F(Display, PicturesShowAnotherTimeAndLeaveThePortAlone) {
  addBar(1, 5, red, 0, 300);
  const Track late = addBar(3, 9, green, -1, 400, 200);
  EXPECT_EQ(afterTurn(), ".rrrr.......");
  MovieClearChanged(movie);
  RecordedPicture** both = MovieGetPictureAtTime(movie, 250);
  // 600 is the end of the movie, where no track plays on, yet the picture shows the last moment.
  // One step later there is no picture.
  RecordedPicture** last = MovieGetPictureAtTime(movie, 600);
  // The track is disabled without marking the movie as changed. Its own picture must still show
  // it, and taking that picture must neither enable it nor count as a change.
  TrackSetFlags(late, withoutCountingChange, trackEnabled);
  RecordedPicture** alone = TrackGetPictureAtTime(late, 500);
  EXPECT_EQ(TrackGetPictureAtTime(late, 601), nullptr);
  EXPECT_FALSE(MovieHasChanged(movie) || TrackIsEnabled(late));
  EXPECT_EQ(line(), ".rrrr.......");
  EXPECT_EQ(afterTurn(), ".rrrr.......");

  const auto drawn = [&](RecordedPicture** picture, Rectangle place) {
    EraseRectangle(&bounds);
    PlayPictureInRect(picture, &place);
    DisposePicture(picture);
    return line();
  };
  EXPECT_EQ(drawn(both, {0, 1, 2, 9}), ".rrgggggg...");
  EXPECT_EQ(drawn(last, {0, 0, 2, 6}), "gggggg......");
  EXPECT_EQ(drawn(alone, {0, 0, 2, 6}), "gggggg......");
  // The picture's time, 0, lies outside the segment from 400 to 500, and the red bar must be in it
  // all the same.
  MovieSetPlaySegment(movie, 400, 100);
  EXPECT_EQ(drawn(MovieGetPictureAtTime(movie, 0), {0, 0, 2, 4}), "rrrr........");
}

TEST_F(Display, ThePosterHasItsOwnTracksTimeAndBox) {
  TrackSetUsage(addBar(0, 3, red, 0), trackInMovie);
  TrackSetUsage(addBar(4, 6, green, 0, 100, 200), trackInPoster);
  MovieSetPosterTime(movie, 250);
  Rectangle poster;
  MovieGetPosterBox(movie, &poster);
  EXPECT_EQ(poster, (Rectangle{0, 4, 2, 6}));
  poster = {0, 6, 2, 11};
  // The poster's box is the green bar's own, since red does not belong to the poster. Setting it
  // stretches two columns to five.
  MovieSetPosterBox(movie, &poster);
  MovieClearChanged(movie);
  EXPECT_EQ(MovieShowPoster(movie), noError);
  EXPECT_EQ(line(), "......ggggg.");
  // The poster was drawn at once, without a turn. The next turn erases it and shows the movie's
  // own track, still at time 0 and not marked as changed.
  EXPECT_EQ(afterTurn(), "rrr.........");
  EXPECT_FALSE(MovieHasChanged(movie));
  EXPECT_EQ(MovieGetTime(movie, nullptr), 0);
}

TEST_F(Display, VideoShowsAsSoonAsItPlaysAPart) {
  const struct {
    const char* what;
    void (*change)(Movie, Track);
  } cases[] = {{"the poster",
                [](Movie video, Track track) {
                  TrackSetUsage(track, trackInPoster);
                  MovieShowPoster(video);
                }},
               {"in the movie again",
                [](Movie video, Track track) {
                  TrackSetUsage(track, trackInPoster);
                  TaskMovies(video, 0);
                  TrackSetUsage(track, trackInMovie);
                  TaskMovies(video, 0);
                }},
               {"a preview of the same segment",
                [](Movie video, Track track) {
                  TrackSetUsage(track, trackInPreview);
                  MovieSetPreviewTime(video, 300, 60);
                  MovieSetPlaySegment(video, 300, 60);
                  MovieSetPreviewMode(video, true);
                  TaskMovies(video, 0);
                }},
               {"a segment in another scale",
                [](Movie video, Track) {
                  MovieSetPlaySegment(video, 300, 60);
                  MovieSetTimeScale(video, 60);
                  TaskMovies(video, 0);
                }},
               {"a preview in another scale", [](Movie video, Track) {
                  MovieSetPreviewTime(video, 300, 60);
                  MovieSetPreviewMode(video, true);
                  MovieSetTimeScale(video, 60);
                  TaskMovies(video, 0);
                }}};
  for (const auto& [what, change] : cases) {
    const MemoryMovie video(newMovieActive);
    const Track track = addVideoTrack(video, {.blue = 255});
    TaskMovies(video, 0);
    // The video has been drawn once and its picture is then wiped away. A track that believed
    // itself up to date would leave the line black after the change.
    EraseRectangle(&bounds);
    change(video, track);
    EXPECT_NE(line(), "............") << what;
  }
}

TEST_F(Display, WhatShowsFollowsEveryJump) {
  addBar(0, 3, red, 0, 300);
  addBar(4, 6, green, 0);
  // Prerolling for 400 must not change what shows at 0: red, which ends at 300, has to stay.
  MoviePreroll(movie, 400, fixedOne);
  EXPECT_EQ(afterTurn(), "rrr.gg......");

  TimeBaseSetFlags(MovieGetTimeBase(movie), timeBaseLoops);
  MovieSetTimeValue(movie, 540);
  MovieStart(movie);
  EXPECT_EQ(afterTurn(), "....gg......");
  // From 540 this passes the end at 600 and starts again at the beginning. Red, which was out of
  // sight at 540, must show at 100 although no turn saw the way back.
  platform::putClockForward(110);  // the loop begins anew, and no turn sees it
  MovieSetTimeValue(movie, 100);
  EXPECT_EQ(afterTurn(), "rrr.gg......");
  MovieStop(movie);

  TimeBaseSetFlags(MovieGetTimeBase(movie), 0);
  MovieSetPlaySegment(movie, 0, 300);
  // The segment ends at 300, where the red bar has just ended, too. At the end of a segment the
  // moment before it shows, so red is still there, also after the move.
  MovieGoToEnd(movie);
  EXPECT_EQ(afterTurn(), "rrr.gg......");
  constexpr Rectangle moved{0, 5, 2, 11};
  MovieSetBox(movie, &moved);
  EXPECT_EQ(afterTurn(), ".....rrr.gg.");
}

TEST_F(Display, TheEndShowsAlsoWhereAnEditHasBroughtItIntoThePlaySegment) {
  const MemoryMovie video(newMovieActive);
  addVideoTrack(video, {.frames = 3, .blue = 255});
  const TimeValue frame = MovieGetDuration(video) / 3;
  MovieSetPlaySegment(video, frame, 2 * frame);
  // The segment ran over the second and third frames. With the second cut out the movie ends after
  // two frames, inside the old segment, and at that end the last frame must still show.
  EXPECT_EQ(MovieDeleteSegment(video, frame, frame), noError);
  MovieGoToEnd(video);
  TaskMovies(video, 0);
  EXPECT_NE(line(), "............");
}

TEST_F(Display, ABlendedTrackIsDrawnOnceAlsoAtTheEndOfAMovieThatWasCut) {
  addBar(0, 6, red, 1);
  // A green of 0x5000 is below the half-way mark and does not show over red. Added twice it makes
  // 0xA000, and columns 2 and 3 would read 'y'.
  painterOf(addBar(2, 4, {0, 0x5000, 0}, 0)).drawFlags = 0;  // twice it would be green
  MovieSetPlaySegment(movie, 300, 300);
  EXPECT_EQ(MovieDeleteSegment(movie, 400, 200), noError);
  MovieGoToEnd(movie);
  for (int update = 0; update < 3; ++update) {
    MovieUpdateDisplay(movie);
    EXPECT_EQ(afterTurn(), "rrrrrr......");
  }
}

TEST_F(Display, AMovieWhosePlaySegmentWasCutOffShowsAgainWithoutIt) {
  const MemoryMovie video(newMovieActive);
  addVideoTrack(video, {.blue = 255});
  MovieSetPlaySegment(video, 450, 150);
  // The movie now ends at 300, before the segment's start at 450, so nothing of the segment is
  // left to show. Setting -1 drops the segment, and the video returns.
  EXPECT_EQ(MovieDeleteSegment(video, 300, 300), noError);
  MovieUpdateDisplay(video);
  TaskMovies(video, 0);
  EXPECT_EQ(line(), "............");
  MovieSetPlaySegment(video, -1, 0);
  TaskMovies(video, 0);
  EXPECT_NE(line(), "............");
}

TEST_F(Display, TheListRunsFromBackToFrontAndPastedLayersGoInFront) {
  const Track front = addBar(0, 1, red, -3), first = addBar(0, 1, red, 5),
              second = addBar(0, 1, red, 5), feeding = addBar(0, 1, red, -9);
  TrackSetUsesOtherTracks(feeding, 1);
  std::vector<Track> listed;
  for (Track track = nullptr; (track = MovieGetNextListedTrack(movie, track));)
    listed.push_back(track);
  // The feeding track comes first although its layer, -9, is the furthest in front, because
  // another track uses it. The others run from high layer to low, and the two at 5 keep the order
  // in which they were added.
  EXPECT_EQ(listed, (std::vector{feeding, first, second, front}));
  EXPECT_EQ(MovieGetPreviousListedTrack(nullptr, front), second);

  const Movie destination = MovieNew(0);
  TrackSetLayer(addTrack(destination), 2);
  const Handle table = MovieMakeLayerShiftTable(movie, destination);
  // The three layers keep their order and all move below 2, the destination's frontmost: 5, -3 and
  // -9 become 1, 0 and -1. A layer that the source does not have, such as 7, is given back as it
  // is.
  for (const auto& [layer, shifted] : {std::pair{5, 1}, {-3, 0}, {-9, -1}, {7, 7}})
    EXPECT_EQ(LayerShiftTableLookup(table, static_cast<std::int16_t>(layer)), shifted);
}

}  // namespace
}  // namespace lumenfold
