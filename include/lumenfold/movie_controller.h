// Movie controllers: components that put a movie under the user's control, with a bar below it.
//
//   const InstanceReference controller = MovieControllerNew(movie, &box, placeAtTopLeft);
//   for (ToolboxEvent event;;) {
//     EventGetNext(eventMask::all, &event);
//     if (!MovieControllerHandleEvent(controller, &event)) ...  // null events play the movie
//   }
//
// What else the window shows is the client's to draw on its update events, between
// WindowBeginUpdate and WindowEndUpdate: until it does, they come again, and no null event.
//
// The bar has a menu of chapters where a track that is on refers to another one by 'chap'
// (track_references.h). That one may be off and of genericMediaType: its samples are the chapters'
// names, with descriptions of the format 'teXt'.
//
// A controller holds its movie, so it is disposed of first. Places are local to their window.
// Regions and movies that are answered belong to the caller.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/events.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

inline constexpr FourCharacterCode movieControllerType = "play"_4cc;
inline constexpr FourCharacterCode standardControllerSubtype = "\0std"_4cc;
/// Follows the mouse in the movie, but has neither bar nor keys.
inline constexpr FourCharacterCode noneControllerSubtype = "none"_4cc;
/// A movie's user data of this type names the subtype that it wants.
inline constexpr FourCharacterCode controllerChoiceType = "ctyp"_4cc;

inline constexpr int controllerBarHeight = 16;

/// How a movie goes into a rectangle. Without flags the bar's rows come out of the rectangle, and
/// the movie is centred in the rest, shrunk if it must be. With the first, the bar lies outside and
/// the movie in the top left corner; with the second, the movie fills it. Without room it doesn't
/// show, and comes back with the next rectangle.
inline constexpr std::uint32_t placeAtTopLeft = 1, placeFilling = 2, placeWithoutInvalidating = 32;
/// Only for MovieControllerNew.
inline constexpr std::uint32_t newControllerWithBadge = 4, newControllerHidden = 8,
                               newControllerWithFrame = 16;

/// In the movie's port. 0 after an error, which is the movie error, and when the controller that
/// the movie asks for is missing.
inline constexpr Operation<2, 394, InstanceReference(Movie, const Rectangle*, std::uint32_t flags)>
    MovieControllerNew;
/// The movie plays on. The bar's picture stays until the client draws the window.
inline constexpr Operation<2, 395, void(InstanceReference)> MovieControllerDispose;

// ---- Actions: all that a controller does is one, and is offered to the client's filter first ----

namespace controllerAction {
/// Behind each stands its parameter. "Set" takes a value, "get" the address of one.
enum Number : std::int16_t {
  idle = 1,  // modifiers, or a null event's message
  draw = 2,  // the window
  activate = 3,
  deactivate = 4,
  mouseDown = 5,   // ToolboxEvent*, whose message is the window; of any click that is handed over
  key = 6,         // ToolboxEvent*
  play = 8,        // a rate, or atPreferredRate; 0 stops
  goToTime = 12,   // ScaledTime*; beyond the movie's ends it is as for MovieSetTimeValue. While the
                   // selection plays, it stays within that: to leave, first set setPlaySelection
                   // to 0.
  setVolume = 14,  // int16
  getVolume = 15,
  step = 18,        // int16: so many frames; 0 is 1. Backwards from the movie's end, the first one
                    // goes to the beginning of the frame that shows.
  setLooping = 21,  // these four: a byte. Between two rounds the sound pauses for some 10 ms. To
                    // loop without a pause, set timeBaseLoops and hintLooping after
                    // MovieControllerNew instead.
  getLooping = 22,
  setPalindrome = 23,
  getPalindrome = 24,
  setSizeBoxBounds = 25,      // Rectangle*: widths from left to right, heights from top to bottom
  sizeChanged = 26,           // for the filter
  setSelectionStart = 29,     // ScaledTime*; takes effect with the next
  setSelectionDuration = 30,  // ScaledTime*
  setKeysEnabled = 32,        // these six: a byte. At first keys are off.
  getKeysEnabled = 33,
  setPlaySelection = 34,  // when it loops, some milliseconds of its sound can be missing each time:
                          // not with hintLooping and MovieSetPlaySegment
  getPlaySelection = 35,
  setUseBadge = 36,
  getUseBadge = 37,
  setFlags = 38,  // uint32 of controllerFlag
  getFlags = 39,
  setPlayEveryFrame = 40,  // a byte. The movie's rate stays 0 then: no callback at a time comes.
  getPlayEveryFrame = 41,
  getPlayRate = 42,
  showHelp = 43,    // for the filter, which may clear the byte at this address to forbid it
  badgeClick = 44,  // the same
  movieClick = 45,  // for the filter: ToolboxEvent*
  suspend = 46,
  resume = 47,
  setKeyHandling = 48,  // a byte; 0 ignores keys, enabled or not
  getSliderRect = 49,
  movieEdited = 50,     // for the filter
  getDragEnabled = 51,  // a byte
  setDragEnabled = 52,
  getSelectionStart = 53,  // ScaledTime*
  getSelectionDuration = 54,
  prerollAndPlay = 55,     // as play
  setColorTable = 58,      // one that the controller disposes of; null: the usual colours
  openWebAddress = 59,     // a handle with the address, or with a text that has it between < and >;
                           // the machine opens whatever it names, files too
  customButtonClick = 60,  // for the filter: ToolboxEvent*
  checkLoadedTime = 61,
  loadedTimeChanged = 62,  // LoadedTimeNotice*
  runEventActions = 63,    // these two: WiredActionRequest* (wired_actions.h)
  runOneAction = 64,
};
}  // namespace controllerAction

inline constexpr FixedPoint atPreferredRate = 1;

struct LoadedTimeNotice {
  std::int32_t reserved;
  TimeValue loadedTime;
};

namespace controllerFlag {
inline constexpr std::uint32_t noMovieFrame = 0x01, noStepButtons = 0x02, noVolumeButton = 0x04,
                               useWindowPalette = 0x08, noInvalidating = 0x10, customButton = 0x20;
}

/// True takes the action over; the old form may change its number instead. It may close the player.
using ControllerFilter = bool (*)(InstanceReference, std::int16_t action, Word parameter,
                                  Word reference);
using OldControllerFilter = bool (*)(InstanceReference, std::int16_t* action, Word parameter);

/// Answers whether it was handled, which most actions never are.
inline constexpr ComponentRequest<9, bool(std::int16_t action, Word parameter)>
    MovieControllerPerformAction;
/// Each takes the place of a filter of either form; null is none.
inline constexpr ComponentRequest<8, std::int32_t(OldControllerFilter)>
    MovieControllerSetActionFilter;
inline constexpr ComponentRequest<45, std::int32_t(ControllerFilter, Word reference)>
    MovieControllerSetActionFilterWithRef;

// ---- The movie ---------------------------------------------------------------------------------

/// Takes the place of the one that it had, which plays on; null is none.
inline constexpr ComponentRequest<2, std::int32_t(Movie, DrawingPort*, PointVH topLeft)>
    MovieControllerSetMovie;
/// The same, and attaches and shows the bar.
inline constexpr ComponentRequest<23, std::int32_t(Movie, DrawingPort*, PointVH topLeft)>
    MovieControllerAttachMovie;
inline constexpr ComponentRequest<3, std::int32_t()> MovieControllerRemoveMovie;
inline constexpr ComponentRequest<6, std::int32_t()> MovieControllerRemoveAllMovies;
inline constexpr ComponentRequest<4, std::int32_t()> MovieControllerCountMovies;
/// The one that it was given, not a copy.
inline constexpr ComponentRequest<5, Movie(std::int16_t ignoredIndex)> MovieControllerGetMovie;
/// After the client has changed the movie itself. Null: whichever it has.
inline constexpr ComponentRequest<20, std::int32_t(Movie)> MovieControllerMovieChanged;
/// For a controller without a movie.
inline constexpr ComponentRequest<21, std::int32_t(TimeValue)> MovieControllerSetDuration;
inline constexpr ComponentRequest<22, TimeValue(TimeScale* outOrNull)>
    MovieControllerGetCurrentTime;

// ---- Place and look ----------------------------------------------------------------------------

/// An attached bar follows the movie's box; a detached one has a window and place of its own.
inline constexpr ComponentRequest<10, std::int32_t(bool)> MovieControllerSetAttached;
inline constexpr ComponentRequest<11, bool()> MovieControllerIsAttached;
/// Of the bar and, while it is attached, the movie.
inline constexpr ComponentRequest<12, std::int32_t(DrawingPort*)> MovieControllerSetPort;
inline constexpr ComponentRequest<13, DrawingPort*()> MovieControllerGetPort;
inline constexpr ComponentRequest<14, std::int32_t(bool)> MovieControllerSetVisible;
inline constexpr ComponentRequest<15, bool()> MovieControllerIsVisible;

/// Either rectangle may be null. controllerHeightError only says that the bar's had another height
/// than the bar has now.
inline constexpr ComponentRequest<36, std::int32_t(const Rectangle* movie, const Rectangle* bar,
                                                   std::uint32_t placeFlags)>
    MovieControllerPosition;
/// Of the bar and, when it is attached, the movie.
inline constexpr ComponentRequest<16, std::int32_t(Rectangle* out)> MovieControllerGetBoundsRect;
inline constexpr ComponentRequest<17, std::int32_t(const Rectangle*)> MovieControllerSetBoundsRect;
inline constexpr ComponentRequest<18, ScanRegion**()> MovieControllerGetBoundsRegion;
/// All that it ever draws in a window.
inline constexpr ComponentRequest<19, ScanRegion**(DrawingPort*)> MovieControllerGetWindowRegion;
/// In the place of that window: the movie's, with only what the movie covers now.
inline DrawingPort* const movieWindowAsItShows = reinterpret_cast<DrawingPort*>(Word{1});
/// Whether it lies in the bar.
inline constexpr ComponentRequest<46, std::int32_t(PointVH, std::uint8_t* out)>
    MovieControllerPointInController;

/// The regions are copied; null is no clip, or not wanted.
inline constexpr ComponentRequest<40, std::int32_t(ScanRegion** controller, ScanRegion** movie)>
    MovieControllerSetClip;
inline constexpr ComponentRequest<41, std::int32_t(ScanRegion*** controller, ScanRegion*** movie)>
    MovieControllerGetClip;
/// In the corner of the region, in the current port.
inline constexpr ComponentRequest<42, std::int32_t(ScanRegion** movie, ScanRegion*** outOrNull)>
    MovieControllerDrawBadge;
/// Null: the movie's window.
inline constexpr ComponentRequest<47, std::int32_t(DrawingPort*, ScanRegion**)>
    MovieControllerInvalidate;

// ---- Events: all at once, or kind by kind. True: it was handled. -------------------------------
//
// A click in the picture stops, a double click plays what stood still; with shift it plays
// backwards. Once keys are enabled, space and return play and stop, a full stop stops, and the
// arrows step and change the volume:
//
//   left, right  step;        with shift, also select; with control, play that way;
//                             with control and alt, go to the selection's or the movie's end
//   up, down     the volume;  with shift, beyond the full one; with control and alt, all the way

inline constexpr ComponentRequest<7, bool(const ToolboxEvent*)> MovieControllerHandleEvent;
/// Who draws the window on WM_PAINT calls it behind WindowEndUpdate (windows.h says why).
inline constexpr ComponentRequest<24, std::int32_t(DrawingPort*)> MovieControllerDraw;
inline constexpr ComponentRequest<25, std::int32_t(DrawingPort*, bool)> MovieControllerActivate;
inline constexpr ComponentRequest<26, std::int32_t()> MovieControllerIdle;
/// Takes the message of a key event. 0xCA plays and stops too, though natively it is the letter Ê.
inline constexpr ComponentRequest<27, bool(std::uint8_t character, std::uint32_t modifiers)>
    MovieControllerKey;
inline constexpr ComponentRequest<28, bool(DrawingPort*, PointVH, std::uint32_t when,
                                           std::uint32_t modifiers)>
    MovieControllerClick;

// ---- Editing. While it is off, editingNotAllowedError is answered, or is the instance's error. --

inline constexpr ComponentRequest<29, std::int32_t(bool)> MovieControllerEnableEditing;
inline constexpr ComponentRequest<30, bool()> MovieControllerIsEditingEnabled;
/// Without a selection these three take the frame that shows, up to the next one: a pause behind it
/// goes, too. Clearing and pasting heed the modifiers of the last event or menu request. With
/// control and alt, MovieControllerClear removes all but the selection, and MovieControllerPaste
/// adds its tracks beside those that are there; with shift too, they are made as long as the
/// selection. Cutting, clearing and pasting take the movie's empty tracks out, also one that was
/// made for later: make that afterwards.
inline constexpr ComponentRequest<31, Movie()> MovieControllerCopy;
inline constexpr ComponentRequest<32, Movie()> MovieControllerCut;
inline constexpr ComponentRequest<34, std::int32_t()> MovieControllerClear;
/// Inserts at the present time; with shift, replaces the selection. Null: the clipboard's movie.
/// Importers of other types than 'moov' aren't asked; MovieInsertFromImporter does that.
inline constexpr ComponentRequest<33, std::int32_t(Movie)> MovieControllerPaste;
/// A second one does the edit again.
inline constexpr ComponentRequest<35, std::int32_t()> MovieControllerUndo;

namespace controllerMenuState {
inline constexpr std::uint32_t canUndo = 0x001, canCut = 0x002, canCopy = 0x004, canPaste = 0x008,
                               canClear = 0x010, hasSound = 0x020, playing = 0x040, looping = 0x080,
                               palindrome = 0x100, editing = 0x200;
}
inline constexpr ComponentRequest<37, std::int32_t(std::uint32_t* out)> MovieControllerGetMenuState;

/// The Edit menu that a controller knows; item 2 is a separator.
namespace editMenuItem {
inline constexpr std::int16_t undo = 1, cut = 3, copy = 4, paste = 5, clear = 6;
}
inline constexpr ComponentRequest<43, std::int32_t(std::uint32_t modifiers, MenuHandle)>
    MovieControllerSetUpEditMenu;
inline constexpr ComponentRequest<44, std::int32_t(std::uint32_t modifiers, std::int16_t item,
                                                   CountedText out)>
    MovieControllerGetMenuItemText;

// ---- What a controller asks of media handlers that take time to get ready ----------------------

/// An error cancels the play that was waiting.
using PrerollDoneProc = void (*)(InstanceReference handler, ErrorCode, Word reference);
inline constexpr ComponentRequest<0x54C, std::int32_t(TimeValue, FixedPoint rate, PrerollDoneProc,
                                                      Word reference)>
    MediaHandlerBeginPreroll;
inline constexpr ComponentRequest<0x54D, std::int32_t(ErrorCode reason)> MediaHandlerCancelPreroll;

}  // namespace lumenfold
