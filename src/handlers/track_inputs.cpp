/*
 * Keeps the matrices, clips and graphics modes that inputs send to a visual track, and sets up the
 * port's colours for drawing in a mode. The setters check the raw data, then store or remove the
 * value under the input's number. A new matrix or clip also raises changeCount and marks the
 * track's geometry as changed, while a mode does neither. The stored values are read back through
 * tellMatrix and mappedClip.
 */
#include "handlers/track_inputs.h"

#include <lumenfold/atom_containers.h>
#include <lumenfold/colors.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/regions.h>
#include <lumenfold/still_images.h>
#include <lumenfold/tracks.h>

#include "drawing/ports/ports.h"
#include "storage/byte_order.h"
#include "storage/contained_atoms.h"

namespace lumenfold {

std::optional<std::uint32_t> findInInputMap(AtomContainer map, std::int32_t input,
                                            FourCharacterCode what) {
  const AtomReference entry = map ? childAtom(map, rootAtom, inputAtomType, input) : 0;
  return storedNumberOfAtom(map, entry ? childAtom(map, entry, what) : 0);
}

void markGeometryChanged(Track track) {
  if (track) TrackMarkMovieGeometryDirty(track);
}

GraphicsModeScope::GraphicsModeScope(const GraphicsMode& mode) {
  // The operation colour is read from the port's own extras, which only a colour port is asked
  // for; elsewhere operation_ stays black.
  if (const DrawingPort* port = currentPort(); port && port->isColor() && port->color.extras)
    operation_ = (*port->color.extras)->operationColor;
  constexpr RGBTriple black = {0, 0, 0}, white = {0xFFFF, 0xFFFF, 0xFFFF};
  GetForegroundRGB(&foreground_);
  GetBackgroundRGB(&background_);
  SetForegroundRGB(&black);
  SetBackgroundRGB(mode.withoutDither() == transparentMode ? &mode.opColor : &white);
  SetOperationColor(&mode.opColor);
}

// The colours go back to whatever port is current now, so the port from the constructor must be
// current again when the scope ends.
GraphicsModeScope::~GraphicsModeScope() {
  SetForegroundRGB(&foreground_);
  SetBackgroundRGB(&background_);
  SetOperationColor(&operation_);
}

ErrorCode InputOverrides::setMatrix(std::int32_t input, const void* data, std::int32_t size,
                                    Track track) {
  std::optional<TransformMatrix> given;
  if (!readInput(data, size, given)) return parameterError;
  // With no matrix from any input there is nothing to take away, so neither the count nor the
  // track is touched.
  if (!given && !matrix) return noError;
  matrix.set(input, given);
  ++changeCount;
  markGeometryChanged(track);
  return noError;
}

ErrorCode InputOverrides::setClip(std::int32_t input, const void* data, std::int32_t size,
                                  Track track) {
  if (!data && !clip) return noError;
  std::optional<std::uint16_t> regionSize;
  if (!readInput(data, size, regionSize)) return parameterError;
  // The data begins with the region's own size, which must fit in what was sent: 40 bytes that
  // claim a region of 44 are refused. Bytes past the claimed size are not copied.
  if (regionSize && (*regionSize < rectangularRegionSize || *regionSize > size))
    return parameterError;
  OwnedHandle copy =
      data ? handleOfBytes({static_cast<const std::uint8_t*>(data), *regionSize}) : OwnedHandle();
  if (data && !copy) return memoryFullError;
  std::optional<OwnedRecord<ScanRegion>> given;
  if (copy) given.emplace(reinterpret_cast<ScanRegion**>(copy.release()));
  clip.set(input, std::move(given));
  ++changeCount;
  markGeometryChanged(track);
  return noError;
}

ErrorCode InputOverrides::setMode(std::int32_t input, const void* data, std::int32_t size) {
  std::optional<GraphicsModeInput> given;
  if (!readInput(data, size, given)) return parameterError;
  mode.set(input, given ? std::optional(GraphicsMode{given->mode, given->opColor}) : std::nullopt);
  return noError;
}

bool InputOverrides::clear(Track track) {
  // The count outlives the reset and goes one up, so that a caller comparing counts notices the
  // change.
  if (!matrix && !clip && !mode) return false;
  *this = {.changeCount = changeCount + 1};
  markGeometryChanged(track);
  return true;
}

std::int32_t InputOverrides::tellMatrix(TransformMatrix* out, std::int32_t* changes) const {
  tell(changes, changeCount);
  if (matrix) tell(out, *matrix);
  return matrix ? noError : parameterError;
}

OwnedRecord<ScanRegion> InputOverrides::mappedClip(Track track,
                                                   const TransformMatrix& toPort) const {
  OwnedRecord<ScanRegion> region(track ? TrackGetClipRegion(track) : nullptr);
  if (clip && region) IntersectRegions(region.get(), (*clip).get(), region.get());
  // The input's clip is copied because the mapping below changes the region in place, and the
  // stored one must stay unmapped for the next call.
  if (clip && !region) region = copyOfRecord((*clip).get());
  if (region) MapRegionThroughMatrix(&toPort, region.get());
  return region;
}

}  // namespace lumenfold
