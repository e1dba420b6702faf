// The drawing layer's process-wide state and its result word. Used under the library lock.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/errors.h>
#include <lumenfold/shapes.h>

#include <map>
#include <vector>

#include "frame/globals.h"

namespace lumenfold {

/// The pen's fraction of a column after every move.
inline constexpr std::uint16_t penInPixelCentre = 0x8000;

struct PolygonRecording {
  Polygon** polygon;    // null: none is open
  ErrorCode lostPoint;  // why it isn't whole
};
struct RegionRecording {
  std::vector<PointVH> points;
  bool overflowed;
};
/// What a port records, whichever threads draw into it.
struct PortRecordings {
  PolygonRecording polygon;
  RegionRecording region;
};

struct DrawingState {
  DrawingGlobals* globals;            // the bound record: a client's or the library's own
  ColorDrawingProcRecord procedures;  // what a port without a record of its own draws through
  std::vector<DrawingPort*> ports;    // every initialized port, oldest first
  std::uint16_t penFraction;          // of all one-bit ports
  ColorEntry constantColors[8];       // of the ColorConstants
  bool initialized;                   // drawing globals are bound and filled
  std::int32_t pictureReadPosition;   // advanced by whoever reads picture data
  ColorLookupTable** greys[4];        // by depth: what pixels without a table show, white first
  PointVH patternOrigin;              // how far a played picture has moved its origin
  std::map<const DrawingPort*, PortRecordings> recordings;
};
DrawingState& drawingState();

/// The standard patterns, the random seed, the wide-open region.
inline DrawingGlobals& drawingGlobals() { return *drawingState().globals; }

/// The procedure that a port draws through; an empty place in a client's record stands for the
/// standard one.
template <auto Slot>
auto procedureOf(const DrawingPort& port) {
  const auto own = port.procedures ? port.procedures->*Slot : nullptr;
  return own ? own : drawingState().procedures.*Slot;
}

inline ErrorCode drawingError() { return globals().drawingError; }
inline void setDrawingError(ErrorCode error) { globals().drawingError = error; }

template <auto Routine, typename R, typename... Parameters>
R clearResultAndRun(Parameters... arguments) {
  setDrawingError(noError);
  return Routine(arguments...);
}

template <auto Routine, typename R, typename... Parameters>
constexpr auto clearingRoutine(R (*)(Parameters...)) {
  return &clearResultAndRun<Routine, R, Parameters...>;
}

/// A routine that starts with a clear result: implements<NewPixelMap, clearing<newPixelMap>>().
template <auto Routine>
inline constexpr auto clearing = clearingRoutine<Routine>(Routine);

ErrorCode startDrawing();
void stopDrawing();

/// Fonts, and the procedures that text is drawn and measured with.
void startText();
void stopText();

/// The port that is current after start-up, so that a client may draw before it opens a window.
void startFirstPort();
void stopFirstPort();

}  // namespace lumenfold
