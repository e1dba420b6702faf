// Pixel patterns and colour cursors come with clients' files. What is read of them holds as many
// colours as it says, and can be copied, drawn with, recorded in pictures and disposed of.

#include <lumenfold/lumenfold.h>

#include <cstdlib>

#include "drawing/colors/colors.h"
#include "drawing/ports/pixel_maps.h"
#include "worlds.h"

using namespace lumenfold;

// Reads the same bytes first as a pixel pattern and then as a colour cursor; either may be refused
// without affecting the other. A pattern is copied, and the copy is painted with in several
// depths, directly and through a recorded picture. Colour tables are checked after reading and
// after copying.
static void check(PixelMap** map) {
  ColorLookupTable** colors = (*map)->colorTable;
  // The last index is one less than the count: a table of 4 entries says 3. A map without a table
  // passes.
  if (colors && std::ssize(entriesOf(colors)) != (*colors)->lastIndex + 1) std::abort();
}

static constexpr Rectangle canvas{-3, -5, 9, 30};

static DrawingPort* newOneBitPort() {
  static DrawingPort port;
  InitializeDrawingPort(&port);
  return &port;
}

static void paintWith(PixelPattern** pattern) {
  static DrawingPort* const oneBitPort = newOneBitPort();
  static DrawingPort* const worlds[] = {newWorld(1, canvas), newWorld(8, canvas),
                                        newWorld(16, canvas), newWorld(32, canvas)};
  for (DrawingPort* world : worlds) {
    SetCurrentPortAndDevice(world, nullptr);
    SetPenPixelPattern(pattern);
    PaintRectangle(&canvas);
    RecordedPicture** const picture = BeginPictureRecording(&canvas);
    PaintRectangle(&canvas);
    // Recording has to end before the picture is played back into the same world.
    EndPictureRecording();
    PlayPictureInRect(picture, &canvas);
    DisposePicture(picture);
  }
  // The one-bit port only receives the pattern as its pen; nothing is painted there, and it stays
  // current afterwards.
  SetCurrentPort(oneBitPort);
  SetPenPixelPattern(pattern);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  if (PixelPattern** pattern = readPixelPattern({data, size})) {
    check((*pattern)->map);
    PixelPattern** copy = NewPixelPattern();
    CopyPixelPattern(pattern, copy);
    check((*copy)->map);
    paintWith(copy);
    DisposePixelPattern(copy);
    DisposePixelPattern(pattern);
  }
  if (ColorCursor** cursor = readColorCursor({data, size})) {
    check((*cursor)->map);
    DisposeColorCursor(cursor);
  }
  return 0;
}
