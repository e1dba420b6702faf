// The selection, or the whole movie, is dragged out: as a movie, as a file, or exported.

#include <lumenfold/movie_display.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>

#include "components/searching.h"
#include "controller/editing/dragging.h"
#include "controller/editing/editing.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "frame/memory.h"
#include "movie/dialogs/texts.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold::controller {
namespace {

constexpr FourCharacterCode clippingCreator = "DUVE"_4cc;  // kept, as for converted files
constexpr std::uint32_t flavorTranslated = 2, flavorNotSaved = 4;

std::vector<std::uint8_t> copyOf(const void* data, std::size_t size) {
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  return {bytes, bytes + size};
}

// Copies the bytes, so the caller may reuse or dispose of the handle afterwards.
Flavor flavorWith(FourCharacterCode type, Handle data) {
  return {type, 0, copyOf(*data, bytesOf(data).size())};
}

/// Type 0: all of them.
std::vector<ComponentReference> exportersOf(FourCharacterCode type) {
  // The flag is given both as value and as mask, so just the exporters that can write to a handle
  // match.
  return matchingComponents({movieExporterType, type, 0, exportsToHandles, exportsToHandles});
}

DragItem offeredFlavors(const Controller& c) {
  // The promise has its data from the start, since it merely names the flavour that will hold the
  // file. The others are listed without data, which dragOut's send supplies on request.
  const PromiseFlavor promise{movieFileType, clippingCreator, 0, promisedMovieFlavor};
  DragItem item{{promiseFlavor, flavorNotSaved, copyOf(&promise, sizeof promise)},
                {promisedMovieFlavor, flavorNotSaved},
                {movieResourceType}};
  for (const ComponentReference exporter : exportersOf(0)) {
    const ComponentDescription description = descriptionOf(exporter);
    const FourCharacterCode mediaType = description.manufacturer;
    // An exporter's manufacturer field holds the media type that it needs. Zero means no such
    // demand; otherwise the exporter is left out when the movie has no track of that type.
    if (mediaType && !MovieFindTrackOfKind(c.movie, 1, mediaType, kindIsMediaType)) continue;
    item.push_back({description.subtype, flavorTranslated | flavorNotSaved});
    FourCharacterCode auxiliary = 0;
    // Without a handle this asks just for the type of the extra data. The data itself is fetched
    // in sendExported.
    if (MovieExportGetAuxiliaryData(exporter, nullptr, &auxiliary) == noError && auxiliary)
      item.push_back({auxiliary, flavorTranslated | flavorNotSaved});
  }
  return item;
}

/// A small picture of what shows, which lives as long as the drag.
OwnedWorld offerImage(Controller& c) {
  constexpr int widest = 120, highest = 90;
  constexpr std::uint32_t imageFlags = 0x12;
  const Rectangle box = boxOf(c.movie);
  // An empty box would also lead to a division by zero in the sizes below.
  if (!c.dragging.withImage || isEmpty(box)) return nullptr;
  // The smallest of the three widths keeps the proportions within both limits and never enlarges.
  // A box of 640 by 480 gives min(640, 120, 120) = 120 and a height of 90; one of 320 by 480 gives
  // min(320, 120, 60) = 60 and again 90.
  const int width = std::min({widthOf(box), widest, highest * widthOf(box) / heightOf(box)});
  const int height = width * heightOf(box) / widthOf(box);
  // The picture is centred on the movie and in global coordinates, as setImage expects. The world
  // gets the same bounds, so the drawing below can use this rectangle unchanged.
  const Rectangle place =
      onScreen(movedTo(rectangleOf(0, 0, height, width), box.left + (widthOf(box) - width) / 2,
                       box.top + (heightOf(box) - height) / 2),
               c.display.window);
  OwnedWorld world = newWorld(pixelFormat::little555, place, nullptr);
  const Region mask(MovieGetSegmentDisplayRegion(c.movie, currentTime(c), 0));
  RecordedPicture** picture =
      world && mask ? MovieGetPictureAtTime(c.movie, currentTime(c)) : nullptr;
  if (!picture) return nullptr;
  const InPort port(world.get());
  PlayPictureInRect(picture, &place);
  DisposePicture(picture);
  // The region was measured in the movie's box and has to shrink and move with the picture, or it
  // would mask the wrong part.
  MapRegionBetweenRects(mask, &box, &place);
  // A service that can't show images turns them off for this controller's later drags, which then
  // skip the drawing.
  if (dragService->setImage(GetOffscreenPixelMap(world.get()), mask, imageFlags) ==
      noDragImagesError)
    c.dragging.withImage = false;
  return world;
}

// ---- Sending -----------------------------------------------------------------------------------

Span draggedSpan(Controller& c) {
  // Without editing there is no selection to respect, so the whole movie goes out.
  if (!c.editing.enabled) return {0, c.duration};
  const Span before = selectionOf(c);
  widenSelection(c);
  const Span widened = selectionOf(c);
  // widenSelection works on the movie's own selection. It is put back here, so that dragging out
  // doesn't alter what the user has selected.
  if (widened != before) MovieSetSelection(c.movie, before.start, before.duration);
  return widened;
}

ErrorCode findFreeName(const Controller& c, const FileSpec& folder, FileSpec& out) {
  constexpr int clippingNameIndex = 15;
  std::string pattern = editText(c, clippingNameIndex);
  if (pattern.find("^0") == pattern.npos) pattern += "^0";  // or no other name would ever be tried
  // For MakeFileSpec a file that isn't found is the good case: the name is free and the spec is
  // filled in. Success means that the name is taken, so the next number is tried. With "Clip ^0",
  // and Clip 1 and Clip 2 present, the result is Clip 3. Any other error ends the search.
  for (int number = 1;; ++number) {
    const std::string name = filledIn(pattern, "^0", std::to_string(number));
    const ErrorCode error =
        MakeFileSpec(0, 0, CountedString(std::string(folder.path()) + '\\' + name), &out);
    if (error != noError) return error == fileNotFoundError ? noError : error;
  }
}

ErrorCode saveClipping(Controller& c, const FileSpec& file) {
  const OwnedHandle stored(AllocateHandle(0));
  Movie movie = nullptr;
  // The movie is written to a handle and read back to get an independent copy, since trimming
  // would otherwise cut the movie on display. Its times are the same, so the span of the original
  // fits the copy.
  ErrorCode error = MovieWriteToHandle.clearingError(c.movie, stored);
  if (error == noError) error = MovieNewFromHandle.clearingError(&movie, stored, 0, nullptr);
  const HeldMovie clipping(movie);
  FileReference open = 0;
  if (error == noError) error = trim(movie, draggedSpan(c));
  if (error == noError)
    error = MovieFileCreate.clearingError(&file, clippingCreator, 0, createWithoutMovie, &open,
                                          nullptr);
  if (error != noError) return error;
  error = MovieFileAddResource.clearingError(movie, open, nullptr, nullptr);
  // The file is closed even when adding the movie failed. The earlier error takes precedence over
  // that of closing.
  const ErrorCode closing = MovieFileClose.clearingError(open);
  return error != noError ? error : closing;
}

ErrorCode sendFile(Controller& c, const FileSpec* folder, DragItem& out) {
  FileSpec file;
  // A file can't be made without knowing the folder, so a drop that names none is refused.
  ErrorCode error = folder ? findFreeName(c, *folder, file) : parameterError;
  if (error == noError) error = saveClipping(c, file);
  if (error == noError) out.push_back({promisedMovieFlavor, 0, copyOf(&file, sizeof file)});
  return error;
}

ErrorCode sendMovie(Controller& c, DragItem& out) {
  // With editing enabled just the selection is copied; otherwise the copy stays null and the whole
  // movie is written below. A null copy while editing therefore counts as a failure.
  const HeldMovie copy(c.editing.enabled ? MovieControllerCopy(c.target) : nullptr);
  const OwnedHandle stored(AllocateHandle(0));
  if (!stored || (c.editing.enabled && !copy)) return memoryFullError;
  const ErrorCode error = MovieWriteToHandle.clearingError(copy ? copy.get() : c.movie, stored);
  if (error == noError) out.push_back(flavorWith(movieResourceType, stored));
  return error;
}

ErrorCode sendExported(Controller& c, FourCharacterCode type, DragItem& out) {
  const Span span = draggedSpan(c);
  // This remains the answer when no exporter can be opened. Otherwise exporters are tried in turn
  // until one succeeds, and if none does, the error of the last one that ran is returned.
  ErrorCode error = noComponentError;
  for (const ComponentReference component : exportersOf(type)) {
    const OwnedInstance exporter(OpenComponentInstance(component));
    const OwnedHandle data(AllocateHandle(0));
    if (!exporter || !data) continue;
    error = MovieExportThroughComponent.clearingError(c.movie, nullptr, type, data, span.start,
                                                      span.duration, 0, exporter);
    if (error != noError) continue;
    out.push_back(flavorWith(type, data));
    FourCharacterCode auxiliary = 0;
    // The handle can be reused for the extra data because flavorWith has already copied the
    // exported bytes.
    if (MovieExportGetAuxiliaryData(exporter, data, &auxiliary) == noError && auxiliary)
      out.push_back(flavorWith(auxiliary, data));
    break;
  }
  return error;
}

}  // namespace

void dragOut(Controller& c, const ToolboxEvent& click) {
  if (!dragService || !c.dragging.enabled || !c.movie || !listedWindow(c.display.window)) return;
  const PointVH corner = screenOffsetOf(c.display.window);
  // The click is in the window's coordinates, while the service works in global ones, so a copy is
  // moved by the window's offset. The outline is moved by the same offset, once a drag has really
  // begun.
  ToolboxEvent global = click;
  AddPoint(corner, &global.where);
  const Region outline = rimOf(c.display.region, 1);
  if (!outline || !dragService->beginsDrag(global.where)) return;
  OffsetRegion(outline, corner.h, corner.v);
  // The world has to outlive the call to track, because the service draws from its pixels. The
  // outline and the reference to the controller in send are likewise meant for the duration of
  // that call.
  const OwnedWorld image = offerImage(c);
  const auto send = [&c](FourCharacterCode type, const FileSpec* folder, DragItem& out) {
    if (type == promisedMovieFlavor) return sendFile(c, folder, out);
    return type == movieResourceType ? sendMovie(c, out) : sendExported(c, type, out);
  };
  // While this is set, isOpenForDrops answers false, so the movie doesn't accept its own drag.
  c.dragging.startedHere = true;
  dragService->track(global, {offeredFlavors(c), outline, send});
  c.dragging.startedHere = false;
}

}  // namespace lumenfold::controller
