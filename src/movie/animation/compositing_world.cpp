// A compositing world: its settings, and the update that brings changed tiles to the destination.
#include <lumenfold/errors.h>
#include <lumenfold/geometry.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/offscreen.h>

#include "frame/memory.h"
#include "frame/operations.h"
#include "movie/animation/compositing.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// Composes a picture in a back buffer and brings it to a destination, tile by tile. Changes mark
// tiles and set `changed`; the work waits for `update`. That calls `compose`, which restores the
// marked tiles from the background or the colour and draws the items that touch them, and then
// `show`, which copies the tiles out. Both copiers use the world's own tile grid as their mask, so
// the marks must stay until both have run.
const PixelMap& pixelsOfWorld(DrawingPort* world) { return **GetOffscreenPixelMap(world); }

/// Null when memory is short.
OwnedHandle describeForCopier(DrawingPort* source) {
  ImageDescription** description = nullptr;
  if (NewDescriptionForPixMap(GetOffscreenPixelMap(source), &description)) return {};
  // Owned at once, so that the early return below frees it.
  OwnedHandle owned(asHandle(description));
  std::uint8_t format[8];
  BigEndianWriter out(format);
  // The description now names the tile copier as its codec, and the real pixel format moves into
  // the extension, followed by the depth. For a depth of 32 the last four bytes are 0, 0, 0, 32.
  out.u32(std::exchange((*description)->codecType, tileCopierType));
  out.i32((*description)->depth);
  OwnedHandle extension;
  if (newHandleWith(format, extension.place()) ||
      AddDescriptionExtension(description, extension, pixelFormatExtension))
    return {};
  return owned;
}

// ---- Making and setting

bool areAlike(const PixelMap& a, const PixelMap& b) {
  // Size and depth count, position doesn't: bounds from 0 to 100 are like bounds from 10 to 110.
  return a.pixelSize == b.pixelSize && widthOf(a.bounds) == widthOf(b.bounds) &&
         heightOf(a.bounds) == heightOf(b.bounds);
}

ErrorCode newWorld(CompositingWorld** out, DrawingPort* destination, DrawingPort* buffer,
                   const RGBTriple* color, DrawingPort* background) {
  if (out) *out = nullptr;
  if (!out || !destination || !buffer || (!color && !background)) return parameterError;
  if (background && !areAlike(pixelsOfWorld(background), pixelsOfWorld(buffer)))
    return compositingItemNotFoundError;  // kept: the number has both meanings
  // The world must stay at this address, because the copiers started below keep a pointer to the
  // rows of its tile grid.
  auto* const world = new (std::nothrow) CompositingWorld{
      buffer, background, color ? *color : RGBTriple{}, TileGrid(buffer->portRect)};
  if (!world) return memoryFullError;
  // Without a background the buffer merely supplies the pixel format here; compose then passes a
  // colour instead of pixels.
  world->toBuffer.start(background ? background : buffer, buffer, world->tiles);
  world->toDestination.start(buffer, destination, world->tiles);
  world->invalidateAll();
  *out = world;
  return noError;
}

// Members end in reverse order: items first, then the copiers, and the grid that the copiers point
// into after them. The ports remain the caller's.
void disposeWorld(CompositingWorld* world) { delete world; }

ErrorCode setFlags(CompositingWorld* world, std::uint32_t values, std::uint32_t mask) {
  namespace flag = compositingFlag;
  if (!world) return parameterError;
  // Bits outside the mask stay as they are. Flags 0101 with values 0011 and mask 0110 toggle 0110,
  // which gives 0011.
  const std::uint32_t toggled = (world->flags ^ values) & mask;
  world->flags ^= toggled;
  if (toggled & flag::highQuality)
    SequenceSetAccuracy(world->toDestination.sequence(),
                        values & flag::highQuality ? losslessQuality : normalQuality);
  // The note of partial drawing is cleared only once accumulating is off. Everything is then drawn
  // again, since the tiles of those items were not marked for another try.
  const bool catchesUp =
      !(world->flags & flag::accumulatePartial) && std::exchange(world->hasPartialDrawing, false);
  if (catchesUp || toggled & (flag::highQuality | flag::suspended)) world->invalidateAll();
  return noError;
}

ErrorCode setClip(CompositingWorld* world, ScanRegion** clip) {
  if (!world) return parameterError;
  Region copy = Region::copyOf(clip);
  // A null clip is allowed and means none, so an empty copy is a failure just when there was
  // something to copy.
  if (clip && !copy) return memoryFullError;
  // The sequence is switched over while the old region still exists; the next line frees that.
  SequenceSetClip(world->toDestination.sequence(), copy);
  world->clip = std::move(copy);
  return noError;
}

ErrorCode setMatrix(CompositingWorld* world, const TransformMatrix* matrix) {
  if (!world) return parameterError;
  // Kept for hit tests, which take points from the destination back to the buffer. No tiles are
  // marked here.
  InvertMatrix(matrix ? matrix : &identityMatrix, &world->inverse);
  SequenceSetMatrix(world->toDestination.sequence(), matrix);
  return noError;
}

ErrorCode invalidate(CompositingWorld* world, const Rectangle* area) {
  if (!world) return parameterError;
  world->invalidate(area ? *area : world->tiles.bounds());
  return noError;
}

// ---- Updating

void invalidateAroundRefractingItems(CompositingWorld& world) {
  constexpr std::int16_t reach = 20;
  for (const auto& item : world.items) {
    if (!item->refracts || !world.tiles.isMarkedIn(item->area)) continue;
    Rectangle around = item->image;
    // The margin is added before mapping, so it scales with the item: at double size, 20 pixels
    // become 40 in the buffer.
    InsetRectangle(&around, -reach, -reach);
    MapShortRect(&item->matrix, &around, nullptr);
    world.invalidate(around);
  }
}

/// Answers the areas that the next update has to draw again.
std::vector<Rectangle> compose(CompositingWorld& world) {
  // This has to come before the background is restored, or the tiles it adds would keep their old
  // pixels under the new drawing.
  invalidateAroundRefractingItems(world);
  if (world.background) {
    world.toBuffer.copy(world.background, 0);
  } else {
    world.toBuffer.run(&world.backgroundColor, sizeof world.backgroundColor, 0);
  }
  std::vector<Rectangle> unfinished;
  for (const CompositingItem* item : world.backToFront()) {
    // `draw` comes last in the condition, so it runs just for ordinary items on marked tiles.
    // Those whose codec has finished need nothing further.
    if (item->isBackground() || !world.tiles.isMarkedIn(item->area) || !item->draw()) continue;
    if (world.flags & compositingFlag::accumulatePartial) {
      // The area isn't queued again, but setFlags must know of it when accumulating ends.
      world.hasPartialDrawing = true;
    } else {
      unfinished.push_back(item->area);
    }
  }
  return unfinished;
}

ErrorCode show(CompositingWorld& world) {
  std::uint16_t outFlags = 0;
  const ErrorCode error = world.toDestination.copy(
      world.backBuffer,
      world.copiesThroughBuffer ? frameFlag::noNewBuffer : frameFlag::refuseBuffer, &outFlags);
  // Once the codec reports that it did without the buffer, later updates refuse one again.
  if (!(outFlags & frameOutFlag::usedBuffer)) world.copiesThroughBuffer = false;
  return error;
}

ErrorCode update(CompositingWorld* world, std::uint32_t flags, std::uint32_t* out) {
  if (!world) return parameterError;
  const std::uint32_t due = flags & askWhetherUpdateIsDue && world->changed ? worldUpdateIsDue : 0;
  if (out) *out = due;
  // Asking composes nothing and clears no marks; the answer is returned as well as stored.
  if (flags & askWhetherUpdateIsDue) return static_cast<ErrorCode>(due);
  // While suspended, the marks and `changed` are kept for later.
  if (!world->changed || world->flags & compositingFlag::suspended) return noError;

  std::vector<Rectangle> unfinished = compose(*world);
  ErrorCode error = flags & composeOnly ? noError : show(*world);
  if (error == codecRestartError) {
    // Starting over needs the whole picture, not just the marked tiles. The second compose
    // replaces the first list of unfinished areas, and this copy may use a buffer.
    world->invalidateAll();
    unfinished = compose(*world);
    error = world->toDestination.copy(world->backBuffer, frameFlag::useBuffer);
    world->copiesThroughBuffer = true;
  }
  world->tiles.clear();
  world->changed = false;
  // Marked after the clearing, which would otherwise wipe them out. This also sets `changed`, so
  // the next update tries these areas again.
  for (const Rectangle& area : unfinished) world->invalidate(area);
  if (out) *out = worldWasComposed;
  return error == nothingVisibleError ? noError : error;
}

constexpr Implementation operations[] = {
    implements<CompositingWorldNew, newWorld>(),
    implements<CompositingWorldDispose, disposeWorld>(),
    implements<CompositingWorldSetFlags, setFlags>(),
    implements<CompositingWorldSetClip, setClip>(),
    implements<CompositingWorldSetMatrix, setMatrix>(),
    implements<CompositingWorldInvalidate, invalidate>(),
    implements<CompositingWorldUpdate, update>(),
};
const OperationList compositingWorldOperations{operations};

}  // namespace

void TileCopier::start(DrawingPort* source, DrawingPort* destination, const TileGrid& grid) {
  const OwnedHandle description = describeForCopier(source);
  auto** const tiles = newClearedRecord<TileMaskDescription>();
  maskDescription_ = OwnedHandle(asHandle(tiles));
  if (!description || !tiles) return;
  **tiles = grid.description();

  const auto asImage = [](Handle handle) { return reinterpret_cast<ImageDescription**>(handle); };
  ImageSequence sequence = nullptr;
  if (StartDecompressionSequence(&sequence, asImage(description), destination, nullptr, nullptr,
                                 nullptr, ditherCopy, nullptr, 0, normalQuality, CodecChoiceAny))
    return;
  sequence_.reset(sequence);
  // The mask is the grid's own memory, so later marks show up in it without being set again. If
  // attaching it fails, the sequence is dropped rather than left to run without a mask.
  if (SequenceNewSource(sequence, &mask_, tileMaskSource, 1, asImage(maskDescription_), nullptr,
                        0) ||
      SourceSetData(mask_, grid.rows().data(), sizeof(TileGrid::Rows)))
    sequence_.reset();
}

ErrorCode TileCopier::run(const void* data, std::int32_t size, std::uint16_t flags,
                          std::uint16_t* outFlags) const {
  if (!sequence_) return noError;
  // The mask's address stays the same while its bits change, so the sequence has to be told.
  SourceMarkChanged(mask_);
  return RunDecompressionFrameWithParams(sequence(), data, size, flags, outFlags, nullptr, nullptr);
}

ErrorCode TileCopier::copy(DrawingPort* source, std::uint16_t flags,
                           std::uint16_t* outFlags) const {
  PixelMap** const map = GetOffscreenPixelMap(source);
  // Saved before locking and put back after the run, so pixels that were locked already stay
  // locked.
  const std::uint8_t state = GetOffscreenPixelsState(map);
  if (!LockOffscreenPixels(map)) return nullHandleError;
  // The address holds only while the pixels are locked. The size covers whole rows: 480 rows of
  // 2,560 bytes give 1,228,800.
  const ErrorCode error = run(GetOffscreenPixelsAddress(map),
                              (*map)->bytesPerRow() * heightOf((*map)->bounds), flags, outFlags);
  SetOffscreenPixelsState(map, state);
  return error;
}

std::vector<CompositingItem*> CompositingWorld::backToFront() const {
  std::vector<CompositingItem*> order;
  for (const auto& item : items) order.push_back(item.get());
  // Higher layers lie further back, and equal ones keep the order of their making, the later in
  // front. A, B and C on layers 0, 5 and 0 come out as B, A, C.
  std::stable_sort(order.begin(), order.end(),
                   [](const auto* a, const auto* b) { return a->layer > b->layer; });
  return order;
}

}  // namespace lumenfold
