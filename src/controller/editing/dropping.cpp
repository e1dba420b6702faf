// Movies and files that are dropped on the movie.

#include <lumenfold/capabilities.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/preview_dialogs.h>
#include <lumenfold/transfers.h>

#include "components/searching.h"
#include "controller/editing/dragging.h"
#include "controller/editing/editing.h"
#include "controller/playback.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold::controller {
namespace {

constexpr std::uint32_t asItIs = newMovieWithoutResolving | newMovieWithoutAsking;
constexpr ComponentRequest<9, std::int32_t(Handle, FourCharacterCode)> MovieImportSetAuxiliaryData;
constexpr ComponentRequest<13, std::int32_t(FourCharacterCode* out)> MovieImportGetAuxiliaryType;

// The bytes are copied into a new handle that the caller owns, so the drag's data stays untouched.
OwnedHandle handleOf(const Flavor& flavor) {
  OwnedHandle handle;
  newHandleWith(flavor.data, handle.place());
  return handle;
}

std::vector<ComponentReference> importersOf(FourCharacterCode type, std::uint32_t flags) {
  // Type 0 would match importers of any type in the search.
  if (type == 0) return {};  // no wildcard here
  return matchingComponents({movieImporterType, type, 0, flags, flags});
}

// ---- What is welcome ---------------------------------------------------------------------------

/// The file is null while it is only promised.
bool takesFile(const Controller& c, FourCharacterCode type, const FileSpec* file) {
  // Without a default data reference the movie has nowhere to store converted data, so an importer
  // must then also be able to use the file in place.
  const std::uint32_t flags = importsFiles | (hasDefaultDataRef(c.movie) ? 0 : importsInPlace);
  return type == movieFileType ||
         std::ranges::any_of(importersOf(type, flags), [file](ComponentReference importer) {
           // It starts as valid when there is no file to look at yet, or when the importer can't
           // check one. Otherwise the importer must both succeed and approve.
           std::uint8_t valid = !file || !(descriptionOf(importer).flags & importerValidates);
           return valid ||
                  (MovieImportValidate(importer, file, nullptr, &valid) == noError && valid);
         });
}

// One usable form is enough. A file or promise that nobody takes doesn't rule the item out,
// because its other flavours are still looked at.
bool takesItem(const Controller& c, const DragItem& item) {
  const auto file = recordIn<FileFlavor>(item, fileFlavor);
  if (file && takesFile(c, file->type, &file->file)) return true;
  const auto promise = recordIn<PromiseFlavor>(item, promiseFlavor);
  if (promise && takesFile(c, promise->type, nullptr)) return true;
  return std::ranges::any_of(item, [](const Flavor& flavor) {
    return flavor.type == movieResourceType || !importersOf(flavor.type, importsHandles).empty();
  });
}

bool takes(const Controller& c, const IncomingDrag& drag) {
  // A single unusable item refuses the whole drag. A drag without items passes, and receive deals
  // with that case first.
  return std::ranges::all_of(drag.items, [&c](const DragItem& item) { return takesItem(c, item); });
}

bool isOpenForDrops(const Controller& c) {
  return c.movie && c.editing.enabled && !c.dragging.startedHere;
}

bool isOverMovie(const Controller& c, const IncomingDrag& drag) {
  // The pointer is global and the region belongs to the window, so the point is converted before
  // the test.
  return c.display.region &&
         PointInRegion(localIn(c.display.window, drag.pointer), c.display.region);
}

// ---- The rim that shows it ---------------------------------------------------------------------

constexpr int stepTicks = 2;

// With exclusive or, painting the same pattern a second time restores the pixels, so no background
// has to be saved. This holds as long as dragging.pattern matches what is on the screen.
void invertRim(const Controller& c, const BitPattern8& pattern) {
  const Painting painting(c.display.window, c.display.controllerClip);
  SetPenMode(patternXor);
  SetPenPattern(&pattern);
  PaintRegion(c.dragging.rim);
}

void showRim(Controller& c, bool shown) {
  Dragging& dragging = c.dragging;
  if (!dragging.rim) return;
  // On a change between shown and hidden the whole pattern is painted once, which either draws or
  // removes it. The steps below concern a rim that stays visible.
  if (std::exchange(dragging.rimShown, shown) != shown) return invertRim(c, dragging.pattern);
  if (!shown || !hasCome(dragging.nextStepTick)) return;
  // Moves the stripes by one row without erasing them. The last row goes to the front, and the old
  // and new rows combined give just the bits that differ. The first row turns from 0x1E into 0x0F,
  // so 0x11 is painted, and 0x1E ^ 0x11 = 0x0F. Pixels that stay the same aren't touched, which
  // avoids flicker.
  BitPattern8 change = dragging.pattern;
  auto& rows = dragging.pattern.rows;
  std::rotate(std::begin(rows), std::end(rows) - 1, std::end(rows));
  for (std::size_t row = 0; row < std::size(rows); ++row) change.rows[row] ^= rows[row];
  invertRim(c, change);
  dragging.nextStepTick = GetTickCount60() + stepTicks;
}

ErrorCode track(Controller& c, DragMessage message, const IncomingDrag& drag) {
  constexpr std::int16_t rimWidth = 4;
  constexpr BitPattern8 stripes{{0x1E, 0x3C, 0x78, 0xF0, 0xE1, 0xC3, 0x87, 0x0F}};
  Dragging& dragging = c.dragging;
  if (!isOpenForDrops(c)) return dragRefusedError;
  // Whether the drag is welcome is decided once, on entering, and remembered until it leaves.
  // Searching and asking the importers at each mouse movement would be slow.
  if (message == DragMessage::enterHandler) dragging.acceptable = takes(c, drag);
  if (!dragging.acceptable) return dragRefusedError;
  if (message == DragMessage::enterWindow) {
    dragging.rim = rimOf(c.display.region, rimWidth);
    dragging.rimShown = false;
    dragging.pattern = stripes;
    dragging.nextStepTick = GetTickCount60() + stepTicks;
  }
  if (message == DragMessage::inWindow) showRim(c, isOverMovie(c, drag));
  if (message == DragMessage::leaveWindow) {
    // Hiding must come before the region is released: showRim does nothing without a rim, and the
    // stripes would stay on the screen.
    showRim(c, false);
    dragging.rim = {};
  }
  if (message == DragMessage::leaveHandler) dragging.acceptable = false;
  return noError;
}

// ---- Taking it in ------------------------------------------------------------------------------

void pasteAndDispose(Movie destination, Movie source) {
  // A null source does nothing. Otherwise the movie is disposed of after pasting, whether or not
  // that worked.
  if (const HeldMovie owned{source}) MoviePaste.clearingError(destination, source);
}

void insertFile(Movie destination, FourCharacterCode type, const FileSpec& file) {
  Movie movie = nullptr;
  if (FileReference open = 0;
      MovieFileOpen.clearingError(&file, &open, FilePermission::read) == noError) {
    // The file is first tried as a movie whatever its type says. Importers come into play only
    // when this yields none.
    MovieNewFromFile.clearingError(&movie, open, nullptr, nullptr, asItIs, nullptr);
    MovieFileClose(open);
  }
  if (movie) return pasteAndDispose(destination, movie);
  OwnedHandle reference;
  FourCharacterCode referenceType = 0;
  // The temporary movies get the destination's data reference, so that data an importer writes
  // lands where the destination keeps its own.
  MovieGetDefaultDataRef(destination, reference.place(), &referenceType);
  for (const ComponentReference importer : importersOf(type, importsFiles)) {
    // Each importer gets a fresh movie. What a failed one has left in it is disposed of with it
    // and never reaches the destination.
    HeldMovie imported(MovieNew.clearingError(0));
    if (reference) MovieSetDefaultDataRef(imported.get(), reference, referenceType);
    Track used = nullptr;
    TimeValue added = 0;
    std::uint32_t flags = 0;
    if (MovieImportFromFile(importer, &file, imported.get(), nullptr, &used, 0, &added, 0,
                            &flags) == noError)
      return pasteAndDispose(destination, imported.release());
  }
}

void insertData(Movie destination, const DragItem& item) {
  // Flavours are tried in the order of the item, and for each one its importers in turn. The first
  // success ends the search, so the same content isn't inserted twice in different forms.
  for (const Flavor& flavor : item) {
    for (const ComponentReference component : importersOf(flavor.type, importsHandles)) {
      const OwnedInstance importer(OpenComponentInstance(component));
      if (!importer) continue;
      FourCharacterCode type = 0;
      // Some importers need a second flavour beside the main one. Its type is asked for here, and
      // the data is handed over before the import; both handles live until the import is done.
      MovieImportGetAuxiliaryType(importer, &type);
      const Flavor* second = flavorOf(item, type);
      const OwnedHandle auxiliary = second ? handleOf(*second) : OwnedHandle();
      if (auxiliary) MovieImportSetAuxiliaryData(importer, auxiliary, type);
      const OwnedHandle data = handleOf(flavor);
      if (data && MovieInsertFromImporter.clearingError(data, flavor.type, destination, 0,
                                                        importer) == noError)
        return;
    }
  }
}

void insertItem(Movie destination, const DragItem& item) {
  // The forms are tried from the most complete to the most general: a movie, a promised file, a
  // file, then any importable data. A form that is found is final: if inserting it fails, the
  // later ones aren't tried.
  if (const Flavor* flavor = flavorOf(item, movieResourceType)) {
    Movie movie = nullptr;
    MovieNewFromHandle.clearingError(&movie, handleOf(*flavor), asItIs, nullptr);
    return pasteAndDispose(destination, movie);
  }
  // The promise itself holds no file; it names the flavour that does. If that one is missing or
  // too short, the search goes on below.
  if (const auto promise = recordIn<PromiseFlavor>(item, promiseFlavor))
    if (const auto file = recordIn<FileSpec>(item, promise->promised))
      return insertFile(destination, promise->type, *file);
  if (const auto flavor = recordIn<FileFlavor>(item, fileFlavor))
    return insertFile(destination, flavor->type, flavor->file);
  insertData(destination, item);
}

ErrorCode receive(Controller& c, const IncomingDrag& drag) {
  if (!isOpenForDrops(c)) return dragRefusedError;
  if (drag.items.empty()) return noError;
  if (!isOverMovie(c, drag) || !takes(c, drag)) return dragRefusedError;
  // The rim is removed before the movie changes, because exclusive or restores the picture only
  // over the pixels that it was painted on.
  track(c, DragMessage::leaveWindow, drag);
  // This has to precede the first change. If the old state can't be kept, the drop is given up
  // with the movie unaltered.
  if (const ErrorCode error = rememberForUndo(c, selectionOf(c))) return error;
  const Place before(c.movie);
  // Items are placed one after another from the current time. Each insertion leaves its material
  // selected, and that length moves the next starting point. From 600, items of 300 and 200 go to
  // 600 and 900, and the final selection runs from 600 to 1100. An item that inserts nothing adds
  // 0.
  Span inserted{currentTime(c), 0};
  for (const DragItem& item : drag.items) {
    MovieSetSelection(c.movie, inserted.end(), 0);
    insertItem(c.movie, item);
    inserted.duration += selectionOf(c).duration;
  }
  MovieSetSelection(c.movie, inserted.start, inserted.duration);
  finishInsertion(c, EditKind::drop, before);
  return noError;
}

}  // namespace

DragService* dragService = nullptr;

void enableDragging(Controller& c, bool enabled) {
  constexpr std::int32_t hasService = 1, hasImages = 2, systemWithImages = 2;
  // The zeros stand when a capability isn't announced, which then counts as no service.
  std::int32_t service = 0, system = 0;
  GetCapability("drag"_4cc, &service);
  GetCapability("sysa"_4cc, &system);
  c.dragging.enabled = enabled && service & hasService;
  c.dragging.withImage = service & (hasService | hasImages) && system == systemWithImages;
  // Registers or withdraws the window to match the new setting.
  acceptDropsIn(c, c.display.window);
}

void acceptDropsIn(Controller& c, DrawingPort* window) {
  DrawingPort*& registered = c.dragging.window;
  if (!dragService) return;
  // A null window means withdrawal, so disabling, closing and moving to another window share the
  // same path below.
  window = c.dragging.enabled ? listedWindow(window) : nullptr;
  if (window == registered) return;
  // The old target goes first, so the controller is registered in one window at most.
  if (registered) dragService->removeTarget(std::exchange(registered, nullptr), &c);
  // The target holds a plain reference to the controller and doesn't keep it alive, so it has to
  // be withdrawn before the controller goes.
  const DropTarget target{
      [&c](DragMessage message, const IncomingDrag& drag) { return track(c, message, drag); },
      [&c](const IncomingDrag& drag) {
        // Inserting can run code that lets go of the controller; this share keeps it alive until
        // receive has returned.
        const auto kept = c.shared_from_this();
        return receive(c, drag);
      }};
  // The window is noted only when the service has accepted it, so removeTarget is called just for
  // a target that was added.
  if (window && dragService->addTarget(window, &c, target) == noError) registered = window;
}

}  // namespace lumenfold::controller
