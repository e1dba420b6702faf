// Where a movie and its tracks lie, in each of the three spaces.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/test_movies.h"

namespace lumenfold {
namespace {

// Takes the region over: the box is copied out first, because the handle is disposed before the
// copy is returned. A null answer becomes a box of -1s, which equals none of the boxes expected
// below, so it shows as a plain mismatch instead of a crash.
Rectangle boxOfAnswer(ScanRegion** region) {
  const Rectangle box = region ? (*region)->box : Rectangle{-1, -1, -1, -1};
  DisposeRegionHandle(region);
  return box;
}

TransformMatrix movedBy(int right, int down) {
  TransformMatrix matrix;
  MakeIdentityMatrix(&matrix);
  OffsetMatrix(&matrix, right * fixedOne, down * fixedOne);
  return matrix;
}

TEST(MovieRegions, FollowTheMatricesTheClipAndTheTime) {
  const MovieClientScope client;
  const MemoryMovie movie(newMovieActive);
  const Track first = addVideoTrack(movie), late = addVideoTrack(movie);  // 8 x 6, 600 long
  const TransformMatrix near = movedBy(10, 20), far = movedBy(30, 40), shown = movedBy(100, 200);
  TrackSetMatrix(first, &near);
  TrackSetMatrix(late, &far);
  // The late track begins where the first one ends, so at time 0 only the first shows.
  TrackSetOffset(late, 600);
  MovieSetMatrix(movie, &shown);

  // Boxes run top, left, bottom, right. The first track's 6 rows and 8 columns move by its own
  // matrix to 20, 10, and then by the movie's 200 and 100 to 220, 110.
  constexpr Rectangle firstInPort{220, 110, 226, 118}, lateInPort{240, 130, 246, 138}, none{};
  EXPECT_EQ(boxOfAnswer(TrackGetBoundsRegion(first)), (Rectangle{0, 0, 6, 8}));
  EXPECT_EQ(boxOfAnswer(TrackGetMovieBoundsRegion(first)), (Rectangle{20, 10, 26, 18}));
  EXPECT_EQ(boxOfAnswer(TrackGetDisplayRegion(first)), firstInPort);
  EXPECT_EQ(boxOfAnswer(MovieGetBoundsRegion(movie)), (Rectangle{20, 10, 46, 38}));  // at any time
  EXPECT_EQ(boxOfAnswer(MovieGetDisplayRegion(movie)), firstInPort);

  EXPECT_EQ(boxOfAnswer(TrackGetBoundsRegion(late)), none);
  EXPECT_EQ(boxOfAnswer(TrackGetSegmentDisplayRegion(late, 0, 300)), none);
  EXPECT_EQ(boxOfAnswer(TrackGetSegmentDisplayRegion(late, 500, 300)), lateInPort);
  EXPECT_EQ(boxOfAnswer(MovieGetSegmentDisplayRegion(movie, 700, 100)), lateInPort);
  EXPECT_EQ(boxOfAnswer(MovieGetSegmentDisplayRegion(movie, 0, 1200)),
            (Rectangle{220, 110, 246, 138}));

  EXPECT_EQ(MovieGetDisplayClipRegion(movie), nullptr);
  constexpr Rectangle clipBox{0, 0, 223, 114};
  ScanRegion** const clip = NewEmptyRegion();
  SetRegionToRect(clip, &clipBox);
  MovieSetDisplayClipRegion(movie, clip);
  // The clip is gone before it is read back, so the movie must hold a copy of its own. Its edges
  // at 223 and 114 leave 3 rows and 4 columns of the first track.
  DisposeRegionHandle(clip);
  EXPECT_EQ(boxOfAnswer(MovieGetDisplayClipRegion(movie)), clipBox);
  EXPECT_EQ(boxOfAnswer(TrackGetVisibleDisplayRegion(first)), (Rectangle{220, 110, 223, 114}));
}

}  // namespace
}  // namespace lumenfold
