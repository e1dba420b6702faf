// An instance of the standard controller, and the way in which all its changes go.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/movie_controller.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/wired_actions.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "controller/bar/artwork.h"
#include "controller/bar/layout.h"
#include "frame/ticks.h"

namespace lumenfold::controller {

namespace action = controllerAction;

inline constexpr Span noSegment{-1, -1};
inline constexpr TimeValue allLoaded = INT32_MAX;
inline constexpr int usualSizelessWidth = 320;

struct Playback {
  FixedPoint rate = 0;  // also while frames are stepped through, when the movie's own is 0
  int direction = 0;    // as the play button shows it: 0 also at the end
  bool looping = false, palindrome = false, selectionOnly = false, everyFrame = false;
  bool staysAtEnds = false;  // playing doesn't rewind
  std::uint32_t nextFrameTick = 0;
  TimeCallback loopCallback = nullptr;
  Span ownSegment = noSegment;      // the movie's, as the client gave it
  std::optional<Span> lentSegment;  // what the controller has put in its place
  bool loading = false;
  TimeValue loadedTime = allLoaded;

  bool prerolls = false;  // for one play action
  std::vector<InstanceReference> prerolling;
  enum class Waiting { no, forHandlers, forIdle, resuming } waiting = Waiting::no;
  FixedPoint waitingRate = 0;
};

struct Selecting {
  TimeValue start = 0;              // until the duration follows
  std::optional<TimeValue> anchor;  // while shift lets the playing movie select
  bool stepExtends = false, stepRestarts = false;
};

struct Bar {
  DrawingPort* window = nullptr;
  bool visible = false, attached = true;
  Rectangle bounds = {0, 0, controllerBarHeight, 0};
  BarLayout layout;
  Rectangle sizeLimits = {};
  int sizelessWidth = usualSizelessWidth;

  std::uint64_t followedPress = 0;   // numberOfLastPress at the click
  Part pressed = noPart;             // the thumb too, while it is dragged
  std::optional<int> heldDirection;  // what the play button shows during a press
  bool thumbDrawn = false, needsRedraw = false;
  std::optional<std::uint32_t> nextRefreshTick;
  Part helpedPart = noPart;

  OwnedWorld buffer;       // null: it draws straight into the window
  OwnedColorTable colors;  // null: monochrome
  std::optional<ButtonColors> builtFor;
  std::uint32_t deviceSeed = 0;
  RGBTriple foreground = {}, background = {0xFFFF, 0xFFFF, 0xFFFF};  // tint the monochrome look
  BarPattern track, list;
};

struct Display {
  DrawingPort* window = nullptr;
  std::optional<Rectangle> lastBox;
  Region region;  // what the movie ever covers, with its frame
  Region controllerClip, movieClip;
  bool usesBadge = false, badgeShown = false;
  bool positioningQuietly = false, resizePending = false, insideUpdate = false;
};

/// The numbers are those of their names in the list of edit texts.
enum class EditKind : std::int16_t {
  none = 0,
  cut = 3,
  paste = 5,
  clear = 6,
  add = 10,
  replace = 11,
  addScaled = 12,
  trim = 13,
  drop = 14,
};

struct Editing {
  bool enabled = false;
  std::uint32_t modifiers = 0;  // for the next edit
  bool namedInMenu = false;     // the menu's texts have told what they do: they stay
  std::unique_ptr<MovieEditSnapshotRecord*, DisposedBy<MovieDisposeEditSnapshot>> snapshot;
  EditKind last = EditKind::none;
  bool undone = false;
  Span selectionBefore, selectionAfter;
};

struct Chapter {
  TimeValue start;
  std::string name;
};

struct Chapters {
  Track track = nullptr;
  std::vector<Chapter> all;
  int listWidth = 0;
  std::size_t current = 0;
};

struct MoviePalette {
  Track track = nullptr;
  std::optional<Span> sample;  // in media time; the one whose colours apply
  bool applied = false;
};

struct WiredObject {
  Track track = nullptr;
  ObjectId id = 0;
  explicit operator bool() const { return id != 0; }
  friend bool operator==(const WiredObject&, const WiredObject&) = default;
};

struct Wiring {
  std::vector<Track> tracks;
  WiredObject pressed, underPointer;
  PointVH pointer = {};
  bool hasPanorama = false;
};

struct Dragging {
  bool enabled = false, withImage = false, acceptable = false, startedHere = false;
  DrawingPort* window = nullptr;  // that takes drops
  Region rim;
  bool rimShown = false;
  BitPattern8 pattern = {};
  std::uint32_t nextStepTick = 0;
};

/// A client's procedure may close the controller that calls it. What is still running then keeps
/// the state, and finds neither movie nor window nor filter in it.
struct MovieControllerState : std::enable_shared_from_this<MovieControllerState> {
  std::shared_ptr<MovieControllerState> whileOpen;
  /// What it asks of itself goes to the target, so that a component in front of it sees that first.
  InstanceReference self = 0, target = 0;
  Artwork* artwork = nullptr;
  std::uint32_t flags = controllerFlag::noMovieFrame;
  bool closed = false, hasHelp = false;

  Movie movie = nullptr;
  TimeScale timeScale = 0;
  TimeValue duration = 0;
  TimeValue ownTime = 0;  // without a movie
  bool hasSound = false, timeless = false;

  OldControllerFilter oldFilter = nullptr;
  ControllerFilter filter = nullptr;
  Word filterReference = 0;
  int actionDepth = 0;

  bool activated = true, suspended = false, active = true;
  bool keysEnabled = false, keysIgnored = false;
  std::optional<std::uint32_t> lastClickTick;
  PointVH lastClickPoint = {};

  Playback playback;
  Selecting selecting;
  Bar bar;
  Display display;
  Editing editing;
  Chapters chapters;
  MoviePalette palette;
  Wiring wiring;
  Dragging dragging;

  std::int32_t open(InstanceReference instance);
  void close();

  bool has(std::uint32_t flag) const { return flags & flag; }
  Rectangle& part(Part which) { return bar.layout.parts[which]; }
};
using Controller = MovieControllerState;

/// Offers the action to the filter, performs it, and does what follows it in any case.
bool MovieControllerDoAction(Controller& c, std::int16_t number, Word parameter);

template <typename Parameter = Word>
bool perform(Controller& c, action::Number number, Parameter parameter = {}) {
  return MovieControllerDoAction(c, number, toWord(parameter));
}

/// For an action that the filter may forbid.
inline bool isAllowed(Controller& c, action::Number number) {
  std::uint8_t allowed = 1;
  perform(c, number, &allowed);
  return allowed && !c.closed;
}

}  // namespace lumenfold::controller
