/*
 * Carries out cut, copy, clear, paste and undo on a controller's movie, and words and enables the
 * Edit menu to match. An edit that changes the movie settles the selection, measures the movie's
 * Place, calls rememberForUndo, makes the change, then puts the movie back at its corner and
 * reports movieEdited. The shared state is c.editing: one snapshot that undo swaps with the
 * present, the selections on both sides of the edit, its kind, and the modifier keys. The menu
 * stores the modifiers that chose its texts; clear and paste use them up, so they do what the menu
 * said.
 */
#include "controller/editing/editing.h"

#include <lumenfold/fixed_math.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/text_utilities.h>

#include "controller/bar/bar.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "toolbox/clipboard/clipboard.h"

namespace lumenfold::controller {
namespace {

using namespace eventModifier;
namespace can = controllerMenuState;

void select(const Controller& c, Span span) {
  MovieSetSelection(c.movie, span.start, span.duration);
}

/// Whether there is a selection to take out of the movie; says why not.
bool prepareTaking(Controller& c) {
  if (!c.editing.enabled) SetInstanceError(c.self, editingNotAllowedError);
  // The order matters: widenSelection reads the movie, so it must not run before the null test. It
  // may also change the selection, so callers that need the user's own read it first.
  return c.editing.enabled && c.movie && widenSelection(c) == noError;
}

/// Then nothing goes, and the edit that took all can still be undone.
bool isEmptied(const Controller& c) { return MovieGetDuration(c.movie) == 0; }

/// What was taken stands at the frame that showed.
Movie atSameFrame(Movie taken, Span selection, TimeValue time) {
  // With a selection from 100 to 150 and the movie at 120, the piece is set to 20. At 150, the
  // end, the time lies outside and the piece keeps its own time.
  if (taken && time >= selection.start && time < selection.end())
    MovieSetTimeValue(taken, time - selection.start);
  return taken;
}

// Modifiers count for one edit. Taking them also ends the menu's hold, so that noteModifiers may
// store new ones.
std::uint32_t takeModifiers(Controller& c) {
  c.editing.namedInMenu = false;
  return std::exchange(c.editing.modifiers, 0);
}

// The kind is stored before the action goes out, so a filter that asks for the menu texts finds
// the new one. The filter may dispose of the movie, so nothing should touch it afterwards.
void noteEdit(Controller& c, EditKind kind) {
  c.editing.last = kind;
  perform(c, action::movieEdited);
}

// The values double as indexes into the list editText reads, so the result names the menu item as
// well as the edit.
EditKind pasteKind(std::uint32_t modifiers) {
  if (modifiers & controlWithAlt) return modifiers & shift ? EditKind::addScaled : EditKind::add;
  return modifiers & shift ? EditKind::replace : EditKind::paste;
}

EditKind clearKind(std::uint32_t modifiers) {
  return modifiers & controlWithAlt ? EditKind::trim : EditKind::clear;
}

// A source movie is pasted or has its tracks added; without one, an importer brings the data in.
// Only that last way heeds alt, which lets the user be asked.
ErrorCode insert(const Controller& c, Movie source, std::uint32_t modifiers) {
  const bool beside = modifiers & controlWithAlt;
  if (source && beside) return MovieAddTracksFrom.clearingError(c.movie, source);
  if (source) return MoviePaste.clearingError(c.movie, source);
  const std::uint32_t flags =
      (beside ? insertBesideSelection : 0) | (modifiers & alt ? exchangeAskingUser : 0);
  return MovieInsertFromImporter.clearingError(nullptr, 0, c.movie, flags, 0);
}

/// Where nothing has come in, the edit before can still be undone.
ErrorCode insertOrLeave(Controller& c, Movie source, std::uint32_t modifiers, Span selection) {
  const Movie movie = c.movie;
  const std::uint32_t changes = MovieGetChangeCount(movie);
  // The whole undo state is set aside, because rememberForUndo overwrites the snapshot, both
  // selections and the undone flag.
  Editing earlier = std::move(c.editing);
  ErrorCode error = rememberForUndo(c, selection);
  if (error == noError) error = insert(c, source, modifiers);
  if (error == noError) return noError;
  select(c, selection);
  // The old undo state fits only the same movie with the same change count. If a failed insertion
  // did change something, the new snapshot stays, so that undo can take the partial change back.
  if (c.movie == movie && MovieGetChangeCount(movie) == changes) {
    earlier.enabled = c.editing.enabled;  // a dialog may have run
    c.editing = std::move(earlier);
  }
  return error;
}

// ---- The menu ----------------------------------------------------------------------------------

bool canPaste(const Controller& c) {
  if (isOnClipboard(movieResourceType)) return true;
  return (MovieGetTrackCount(c.movie) > 0 || hasDefaultDataRef(c.movie)) &&
         ScrapFindMovieImporter(nullptr) != 0;
}

// Gives the bare verb when nothing can be undone or no kind is known. Otherwise the verb and the
// edit's name are joined in the order the text list asks for: a negative number there puts the
// verb last.
std::string undoText(const Controller& c, std::uint32_t state) {
  constexpr int undoIndex = 1, redoIndex = 2, wordOrderIndex = 7;
  const std::string verb = editText(c, c.editing.undone ? redoIndex : undoIndex);
  if (!(state & can::canUndo) || c.editing.last == EditKind::none) return verb;
  const std::string edit = editText(c, static_cast<int>(c.editing.last));
  std::int32_t order = 0;
  StringToNumber(CountedString(editText(c, wordOrderIndex)), &order);
  return order >= 0 ? verb + edit : edit + verb;
}

// An item's number is its place in the menu and also its index in the text list; enabledBy is the
// state bit that must be set for it.
struct MenuItem {
  std::int16_t number;
  std::uint32_t enabledBy;
};
constexpr MenuItem menuItems[] = {{editMenuItem::undo, can::canUndo},
                                  {editMenuItem::cut, can::canCut},
                                  {editMenuItem::copy, can::canCopy},
                                  {editMenuItem::paste, can::canPaste},
                                  {editMenuItem::clear, can::canClear}};

// Only undo, paste and clear have texts that vary. Paste keeps its plain name while nothing can be
// pasted, whatever keys are down.
std::string itemText(const Controller& c, std::int16_t item, std::uint32_t state) {
  if (!(state & can::editing)) return editText(c, item);
  if (item == editMenuItem::undo) return undoText(c, state);
  if (item == editMenuItem::paste && state & can::canPaste)
    return editText(c, static_cast<int>(pasteKind(c.editing.modifiers)));
  if (item == editMenuItem::clear)
    return editText(c, static_cast<int>(clearKind(c.editing.modifiers)));
  return editText(c, item);
}

// Keeps the modifiers for the edit the user may now choose, and namedInMenu stops later events
// from overwriting them. They are stored before the texts are made, as itemText reads them from
// c.editing.
std::uint32_t stateForMenu(Controller& c, std::uint32_t modifiers) {
  std::uint32_t state = 0;
  c.editing.modifiers = modifiers;
  c.editing.namedInMenu = true;
  MovieControllerGetMenuState(c.target, &state);
  return state;
}

}  // namespace

// ---- Steps of an edit --------------------------------------------------------------------------

bool showsSomething(const Controller& c) {
  return hasArea(Region(MovieGetSegmentDisplayRegion(c.movie, currentTime(c), 0)));
}

bool hasDefaultDataRef(Movie movie) {
  OwnedHandle reference;
  FourCharacterCode type = 0;
  MovieGetDefaultDataRef(movie, reference.place(), &type);
  return reference != nullptr;
}

// Leaves a selection that isn't empty alone. Fails with invalidTimeError where no frame shows or
// no boundary is found, and then selects nothing.
ErrorCode widenSelection(Controller& c) {
  if (selectionOf(c).duration != 0) return noError;
  const TimeValue time = currentTime(c);
  if (!anyTrackHas(c.movie, visualCharacteristic)) {
    // At 600 units a second the length is 150. In a movie of 1000 at time 950, the start moves
    // back to 850 so that the span fits; a movie of 100 is selected whole, from 0.
    const TimeValue length = std::min(c.timeScale / 4, c.duration);
    select(c, {std::min(time, c.duration - length), length});
    return noError;
  }
  // Gives the boundary's time, or -1 where there is none. A negative rate searches backwards.
  const auto find = [&c](std::uint16_t flags, TimeValue from, FixedPoint rate) {
    TimeValue found = -1;
    MovieFindNextBoundary(c.movie, flags | boundaryIgnoringPlaySegment, 1, &visualCharacteristic,
                          from, rate, &found, nullptr);
    return found;
  };
  // The current time may itself be the frame's start, hence boundaryMayBeHere. The search for the
  // end leaves that flag out, or it could stop at the start again.
  const TimeValue start = find(boundaryOfStep | boundaryMayBeHere, time, -fixedOne);
  if (start < 0 || !showsSomething(c)) return invalidTimeError;
  TimeValue end = find(boundaryOfStep, start, fixedOne);
  // Where no further step follows, as at a last frame, the next edit boundary closes the span.
  if (end < 0) end = find(boundaryOfEdit, start, fixedOne);
  if (end < 0) return invalidTimeError;
  select(c, {start, end - start});
  return noError;
}

ErrorCode trim(Movie movie, Span kept) {
  // The tail goes first, while kept still counts from the movie's old start. Keeping 200 to 500 of
  // 1000 deletes 500 units from 500, then 200 from 0. Deleting the head first would shift the tail
  // to 300.
  const TimeValue rest = MovieGetDuration(movie) - kept.end();
  ErrorCode error = rest > 0 ? MovieDeleteSegment.clearingError(movie, kept.end(), rest) : noError;
  if (error == noError && kept.start > 0)
    error = MovieDeleteSegment.clearingError(movie, 0, kept.start);
  MovieSetSelection(movie, 0, 0);
  return error;
}

Place::Place(Movie movie) : box(boxOf(movie)) {
  // The matrix is kept beside the box because an edit can change scale and turn, which the corner
  // alone can't bring back.
  MovieGetMatrix(movie, &matrix);
  // A movie without tracks has been squeezed into an empty box.
  if (!matrix.m[0][0] && !matrix.m[0][1] && !matrix.m[1][0] && !matrix.m[1][1])
    matrix.m[0][0] = matrix.m[1][1] = fixedOne;
}

ErrorCode rememberForUndo(Controller& c, Span selectionOtherwise) {
  Editing& editing = c.editing;
  // The snapshot is held apart until it is known to exist, so a failure leaves the earlier one in
  // place.
  decltype(editing.snapshot) snapshot(MovieSnapshotEdits.clearingError(c.movie));
  if (!snapshot) {
    select(c, selectionOtherwise);
    return memoryFullError;
  }
  editing.snapshot = std::move(snapshot);
  // This is the selection as widened or set for the edit, not selectionOtherwise. After a cut or
  // clear it is empty at the current time; finishInsertion stores the inserted span instead.
  editing.selectionBefore = selectionOf(c);
  editing.selectionAfter = {currentTime(c), 0};
  editing.undone = false;
  return noError;
}

/// A movie that has nothing left is moved by its matrix: a new box would lose its scale and turn.
void settle(Controller& c, const Place& before) {
  // Only the corner is compared. If it went from 10, 20 to 30, 25, the movie moves by -20, -5 and
  // keeps its new size.
  const Rectangle box = boxOf(c.movie), back = movedTo(box, before.box.left, before.box.top);
  if (isEmpty(box)) {
    TransformMatrix matrix;
    MovieGetMatrix(c.movie, &matrix);
    OffsetMatrix(&matrix, toFixed(back.left - box.left), toFixed(back.top - box.top));
    MovieSetMatrixWithFlags(c.movie, &matrix, matrixChangeNotCounted);
  } else if (box != back) {
    MovieSetBox(c.movie, &back);
  }
  MovieControllerMovieChanged(c.target, c.movie);
  // Telling the controller may have cost it its movie, so the pointer is read again.
  if (c.movie) TaskMovies(c.movie, 0);
}

void finishInsertion(Controller& c, EditKind kind, const Place& before) {
  // The inserted span is read before the time moves, and redo selects it again. The matrix goes
  // back before settle, which measures the box, and noteEdit comes last because its filter may
  // dispose of the movie.
  c.editing.selectionAfter = selectionOf(c);
  MovieSetTimeValue(c.movie, c.editing.selectionAfter.end());
  MovieSetMatrix(c.movie, &before.matrix);
  settle(c, before);
  noteEdit(c, kind);
}

// ---- The edits ---------------------------------------------------------------------------------

std::int32_t enableEditing(Controller& c, bool enabled) {
  // A call that changes nothing keeps the pending modifiers and leaves the bar alone; a real
  // change drops them.
  if (std::exchange(c.editing.enabled, enabled) == enabled) return noError;
  takeModifiers(c);
  renewBar(c);
  return noError;
}

Movie copySelection(Controller& c) {
  // Read before prepareTaking widens the selection. A selection made only for this copy is removed
  // again.
  const bool wasEmpty = selectionOf(c).duration == 0;
  if (!prepareTaking(c)) return nullptr;
  const Movie copy =
      atSameFrame(MovieCopySelection.clearingError(c.movie), selectionOf(c), currentTime(c));
  if (wasEmpty) deselect(c);
  return copy;
}

Movie cutSelection(Controller& c) {
  const Span selection = selectionOf(c);
  if (!prepareTaking(c)) return nullptr;
  // A movie without duration is copied instead of cut, with no snapshot taken.
  if (isEmptied(c)) return MovieCopySelection.clearingError(c.movie);
  const Place before(c.movie);
  // The time is read before the cut, which can move it, and is matched against selectionBefore,
  // the span that was cut.
  const TimeValue time = currentTime(c);
  if (const ErrorCode error = rememberForUndo(c, selection)) {
    SetInstanceError(c.self, error);
    return nullptr;
  }
  const Movie cut =
      atSameFrame(MovieCutSelection.clearingError(c.movie), c.editing.selectionBefore, time);
  if (cut) settle(c, before);
  // The snapshot has been replaced by now, so the kind is noted even if the cut gave nothing; undo
  // then names the edit it leads back from.
  noteEdit(c, EditKind::cut);
  return cut;
}

std::int32_t clearSelection(Controller& c) {
  if (!c.editing.enabled) return editingNotAllowedError;
  // The modifiers are used up before the movie is tested, so they can't reach a later edit even
  // when there is nothing to clear.
  const EditKind kind = clearKind(takeModifiers(c));
  if (!c.movie) return noError;
  const Place before(c.movie);
  const Span selection = selectionOf(c);
  if (const ErrorCode error = widenSelection(c)) return error;
  if (isEmptied(c)) return noError;
  if (const ErrorCode error = rememberForUndo(c, selection)) return error;
  // Trim keeps the selection and drops the rest; clear does the opposite. With an empty selection
  // both work on the frame that widenSelection chose.
  const ErrorCode error = kind == EditKind::trim ? trim(c.movie, selectionOf(c))
                                                 : MovieClearSelection.clearingError(c.movie);
  if (error == noError) settle(c, before);
  noteEdit(c, kind);
  return error;
}

std::int32_t paste(Controller& c, Movie source) {
  if (!c.editing.enabled) return editingNotAllowedError;
  const std::uint32_t modifiers = takeModifiers(c);
  if (!c.movie) return noError;
  const Span selection = selectionOf(c);
  // Without shift the insertion goes to the current time and leaves the selected part in the
  // movie. With shift it takes the selection's span, or the whole movie when nothing is selected.
  if (!(modifiers & shift)) {
    select(c, {currentTime(c), 0});
  } else if (selection.duration == 0) {
    select(c, {0, c.duration});
  }
  const Place before(c.movie);
  // This is the selection from before either choice above, put back if the insertion fails.
  const ErrorCode error = insertOrLeave(c, source, modifiers, selection);
  if (error == noError) finishInsertion(c, pasteKind(modifiers), before);
  return error;
}

std::int32_t undo(Controller& c) {
  Editing& editing = c.editing;
  if (!editing.enabled) return editingNotAllowedError;
  if (!c.movie || !editing.snapshot) return noError;
  // If the movie went from A to B, the stored snapshot is A. Undo takes one of B, swaps the two
  // and restores A; the next call swaps them back, so undo and redo are the same steps.
  decltype(editing.snapshot) snapshot(MovieSnapshotEdits.clearingError(c.movie));
  ErrorCode error = TakeMovieError();
  if (error == noError) {
    const Place before(c.movie);
    std::swap(snapshot, editing.snapshot);
    error = MovieRestoreEditSnapshot.clearingError(c.movie, snapshot.get());
    snapshot.reset();  // what follows tells the filter, which may dispose of the movie
    // The first undo finds undone false and shows the selection from before the edit; a redo shows
    // the one from after it.
    select(c, editing.undone ? editing.selectionAfter : editing.selectionBefore);
    if (error == noError) {
      editing.undone = !editing.undone;
      // Undo takes back the edit, not where the movie has been put since, so the present matrix
      // and corner are kept.
      MovieSetMatrix(c.movie, &before.matrix);
      settle(c, before);
    }
  }
  perform(c, action::movieEdited);
  return error;
}

// ---- The menu ----------------------------------------------------------------------------------

std::string editText(const Controller& c, int index) {
  constexpr std::int16_t editTexts = -19181;
  CountedString text;
  GetComponentIndexedString(c.self, text, editTexts, static_cast<std::int16_t>(index));
  return std::string(text.view());
}

// Bits for editing need both permission and a movie; those for sound and playback are reported
// regardless.
std::int32_t getMenuState(Controller& c, std::uint32_t* out) {
  std::uint32_t state = 0;
  if (c.editing.enabled && c.movie) {
    state = can::editing;
    // A frame that shows is enough, because widenSelection turns an empty selection into it.
    if (selectionOf(c).duration != 0 || showsSomething(c))
      state |= can::canCut | can::canCopy | can::canClear;
    if (c.editing.snapshot) state |= can::canUndo;
    if (canPaste(c)) state |= can::canPaste;
  }
  if (c.hasSound) state |= can::hasSound;
  if (isPlaying(c)) state |= can::playing;
  if (c.playback.looping) state |= can::looping | (c.playback.palindrome ? can::palindrome : 0);
  *out = state;
  return noError;
}

std::int32_t setUpEditMenu(Controller& c, std::uint32_t modifiers, MenuHandle menu) {
  const std::uint32_t state = stateForMenu(c, modifiers);
  for (const MenuItem& item : menuItems) {
    const std::string text = itemText(c, item.number, state);
    // An item with no text keeps the one it has in the menu and is disabled, whatever the state
    // says.
    if (!text.empty()) MenuSetItemText(menu, item.number, CountedString(text));
    const bool enabled = (state & item.enabledBy) != 0 && !text.empty();
    enabled ? MenuEnableItem(menu, item.number) : MenuDisableItem(menu, item.number);
  }
  return noError;
}

std::int32_t getMenuItemText(Controller& c, std::uint32_t modifiers, std::int16_t item,
                             CountedText out) {
  const std::uint32_t state = stateForMenu(c, modifiers);
  // An unknown item stores an empty text and gives parameterError. Its modifiers have been noted
  // all the same.
  const bool isKnown = std::ranges::count(menuItems, item, &MenuItem::number);
  storeCounted(out, isKnown ? itemText(c, item, state) : "");
  return isKnown ? noError : parameterError;
}

}  // namespace lumenfold::controller
