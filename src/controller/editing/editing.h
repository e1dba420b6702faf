// Editing the selection, with one step of undo, and the Edit menu that offers it.
#pragma once

#include <lumenfold/matrix.h>

#include "controller/state.h"

namespace lumenfold::controller {

// The requests
std::int32_t enableEditing(Controller& c, bool enabled);
Movie copySelection(Controller& c);
Movie cutSelection(Controller& c);
std::int32_t clearSelection(Controller& c);
std::int32_t paste(Controller& c, Movie source);
std::int32_t undo(Controller& c);
std::int32_t getMenuState(Controller& c, std::uint32_t* out);
std::int32_t setUpEditMenu(Controller& c, std::uint32_t modifiers, MenuHandle menu);
std::int32_t getMenuItemText(Controller& c, std::uint32_t modifiers, std::int16_t item,
                             CountedText out);

/// From 1, of the list that names the edits.
std::string editText(const Controller& c, int index);

bool showsSomething(const Controller& c);
bool hasDefaultDataRef(Movie movie);
/// An empty selection becomes the frame that shows, or a quarter second of sound.
ErrorCode widenSelection(Controller& c);
/// Leaves only the span.
ErrorCode trim(Movie movie, Span kept);

/// Where the movie was before an edit, which may move it.
struct Place {
  explicit Place(Movie movie);
  Rectangle box;
  TransformMatrix matrix;
};
/// What can't be undone isn't done: after an error the movie is as it was, with that selection.
ErrorCode rememberForUndo(Controller& c, Span selectionOtherwise);
/// Moves the movie back to its corner and shows the change.
void settle(Controller& c, const Place& before);
/// After something was put in and is selected: goes to its end, settles, and tells the filter.
void finishInsertion(Controller& c, EditKind kind, const Place& before);

}  // namespace lumenfold::controller
