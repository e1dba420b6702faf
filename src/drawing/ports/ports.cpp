// Making and releasing ports, and the thread's current one.

#include "drawing/ports/ports.h"

#include <lumenfold/pictures.h>
#include <lumenfold/transfers.h>

#include <algorithm>

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

namespace {

// Initializing the same storage twice must not list it twice. The list is what portIsThere
// searches and what stopDrawing walks to detach ports from threads.
void listPort(DrawingPort* port) {
  auto& ports = drawingState().ports;
  if (std::find(ports.begin(), ports.end(), port) == ports.end()) ports.push_back(port);
}

/// The port goes away: nobody finds it again.
void unlistPort(DrawingPort* port) {
  std::erase(drawingState().ports, port);
  drawingState().recordings.erase(port);
  DrawingPort*& standard = globals().defaultPort;
  // The reference writes through to the global default. It has to be updated before the
  // replacement below, or threads that were using this port would be handed the same vanishing
  // port again.
  if (standard == port) standard = unsetForThread<DrawingPort>();
  replaceCurrentPortEverywhere(port, standard);
}

/// What a port that goes away has recorded stays the client's, as a whole picture.
void finishPicture(DrawingPort* port) {
  // The list is checked before the port is dereferenced, so a port that is no longer listed is
  // left alone.
  if (!portIsThere(port) || !port->pictureRecording) return;
  // EndPictureRecording takes no port and works on the current one, so the recording port has to
  // be current for the call; the scope is opened before that switch.
  const CurrentPortScope scope;
  setThreadCurrentPort(port);
  EndPictureRecording();
}

// Shared by both kinds of port. The regions must already exist, since they are filled here and not
// created. The port becomes current first because later steps, such as SetForeColorConstant in
// resetColorPort, name no port.
void setCommonDefaults(DrawingPort& port) {
  SetCurrentPort(&port);
  port.device = 0;
  port.portRect = (*globals().mainDevice)->rect;
  SetRegionToRect(port.visibleRegion, &port.portRect);
  SetRegionToRect(port.clipRegion, &wideOpenRectangle);
  port.penVisibility = 0;
  port.penLocation = {};
  port.penSize = {1, 1};
  port.penMode = patternCopy;
  port.font = 0;
  port.face = port.textQuality = 0;
  port.textMode = sourceOr;
  port.textSize = 0;
  port.spaceExtra = 0;
  port.colorBit = 0;
  port.patternStretch = 0;
  port.pictureRecording = nullptr;
  port.regionRecording = nullptr;
  port.polygonRecording = 0;
  port.procedures = nullptr;
}

void resetDrawingPort(DrawingPort* port) {
  port->bitmap = oneBitView(mapOf(currentDevice()));
  setCommonDefaults(*port);
  // A one-bit port stores its patterns by value, so plain assignment is enough; colour ports go
  // through setPatternField, which can fail.
  port->backPattern = drawingGlobals().white;
  port->fillPattern = port->penPattern = drawingGlobals().black;
  port->foregroundValue = blackColor;
  port->backgroundValue = whiteColor;
}

// Works on the addresses of the two fields so that the port itself ends up with null handles, and
// a second call finds nothing to dispose.
void disposeRegions(DrawingPort& port) {
  for (ScanRegion*** region : {&port.visibleRegion, &port.clipRegion}) {
    if (*region) DisposeRegionHandle(*region);
    *region = nullptr;
  }
}

// Gives the port both regions or neither: if one allocation fails, the other region is freed and
// both fields are null.
bool makeRegions(DrawingPort& port) {
  port.visibleRegion = NewEmptyRegion();
  port.clipRegion = NewEmptyRegion();
  if (port.visibleRegion && port.clipRegion) return true;
  disposeRegions(port);
  return false;
}

void initializeDrawingPort(DrawingPort* port) {
  if (!makeRegions(*port)) {
    // The storage may still be listed from an earlier initialization; without its regions it must
    // not be found as a port any more.
    unlistPort(port);
    return setDrawingError(memoryFullError);
  }
  listPort(port);
  resetDrawingPort(port);
}

// The picture has to be finished first: finishPicture ignores a port that is not listed, and the
// recording ends while the port still has its regions.
void releaseDrawingPort(DrawingPort* port) {
  finishPicture(port);
  disposeRegions(*port);
  unlistPort(port);
}

// ---- Colour ports ------------------------------------------------------------------------------

/// A client's own patterns stay.
void disposeLibraryPatterns(DrawingPort& port) {
  for (const PatternField field : patternFields) {
    PixelPattern** pattern = pixelPatternOf(port, field);
    // Only patterns of the one-bit type are freed. For a client's pattern just the port's
    // reference is dropped, as the next line clears all three fields.
    if (pattern && (*pattern)->type == patternType::bits) DisposePixelPattern(pattern);
    pixelPatternOf(port, field) = nullptr;
  }
}

/// The port sees the device's pixels and shares its colour table; the link is the port's own.
ErrorCode takeDevicePixels(DrawingPort& port) {
  // The port's own link is saved because the record assignment below overwrites it with the
  // device's. It is put back even after a failed copy; otherwise disposePixels would later destroy
  // the device's link.
  PixelMapLink** link = (*port.color.map)->link;
  const ErrorCode error = copyHandleContents(mapOf(currentDevice()).link, &link);
  **port.color.map = mapOf(currentDevice());
  (*port.color.map)->link = link;
  return error;
}

ErrorCode resetExtras(DrawingPort& port) {
  ColorPortExtras**& extras = port.color.extras;
  // Existing extras are reused, so resetting a port again allocates nothing new.
  if (!extras) extras = newClearedRecord<ColorPortExtras>();
  if (!extras) return memoryFullError;
  // Extras that are already set up keep the client's operation and highlight colours across a
  // reset.
  if ((*extras)->flags & extrasInitialized) return noError;
  **extras = {.highlightColor = globals().highlightColor, .flags = extrasInitialized};
  return noError;
}

ErrorCode resetColorPort(DrawingPort& port) {
  setCommonDefaults(port);
  port.color.characterExtra = 0;
  port.color.penFraction = penInPixelCentre;
  if (const ErrorCode error = takeDevicePixels(port)) return error;
  setPatternField(port, PatternField::pen, drawingGlobals().black);
  setPatternField(port, PatternField::back, drawingGlobals().white);
  setPatternField(port, PatternField::fill, drawingGlobals().black);
  // setPatternField returns nothing, so a failed allocation shows only as a field that is still
  // null.
  for (const PatternField field : patternFields)
    if (!pixelPatternOf(port, field)) return memoryFullError;
  SetForeColorConstant(blackColor);
  SetBackColorConstant(whiteColor);
  const ErrorCode error = resetExtras(port);
  if (error != noError) disposeLibraryPatterns(port);
  return error;
}

void resetColorDrawingPort(DrawingPort* port) {
  if (port->isColor()) setDrawingError(resetColorPort(*port));
}

void disposePixels(DrawingPort& port) {
  // The link is reached through the map and must go before it. The colour table is left alone
  // because the map shares it with the device.
  if (port.color.map) destroyRecord((*port.color.map)->link);
  destroyRecord(port.color.map);
  destroyRecord(port.color.extras);
  port.color.map = nullptr;
  port.color.extras = nullptr;
}

// Also cleans up after a failed initializeColorDrawingPort, so it has to cope with a port that has
// no regions or patterns yet.
void releaseColorDrawingPort(DrawingPort* port) {
  finishPicture(port);
  unlistPort(port);
  disposeRegions(*port);
  if (!port->isColor()) return;
  disposeLibraryPatterns(*port);
  disposePixels(*port);
}

void initializeColorDrawingPort(DrawingPort* port) {
  port->color = {.map = newClearedRecord<PixelMap>(), .version = colorPortVersion};
  // The caller's storage may hold anything. These fields are cleared before the first step that
  // can fail, because the release on failure reads them.
  port->penPixelPattern = port->backPixelPattern = port->fillPixelPattern = nullptr;
  port->pictureRecording = nullptr;
  ErrorCode error = memoryFullError;
  // makeRegions stands first on purpose: it sets both region fields even when it fails, and the
  // release below reads them even if only the map is missing.
  if (makeRegions(*port) && port->color.map) {
    listPort(port);
    error = resetColorPort(*port);
  }
  if (error != noError) releaseColorDrawingPort(port);
  // Stored after the release so that nothing called during the cleanup can replace the error that
  // caused it.
  setDrawingError(error);
}

// ---- The current port --------------------------------------------------------------------------

void setCurrentPort(DrawingPort* port) {
  drawingState().penFraction = penInPixelCentre;
  // Null selects the default port. That may itself be the mark of an unset port, which meantPort
  // sorts out when the port is used.
  setThreadCurrentPort(port ? port : globals().defaultPort);
}

// Returns the raw value, which can be the mark of a thread that has set no port; currentPort is
// the variant that resolves it. The out pointer is optional.
DrawingPort* getCurrentPort(DrawingPort** out) {
  DrawingPort* port = threadCurrentPort();
  if (out) *out = port;
  return port;
}

ErrorCode getDrawingError() { return drawingError(); }

void nothing() {}

constexpr Implementation operations[] = {
    implements<InitializeDrawingPort, clearing<initializeDrawingPort>>(),
    implements<ResetDrawingPort, clearing<resetDrawingPort>>(),
    implements<ReleaseDrawingPort, clearing<releaseDrawingPort>>(),
    implements<InitializeColorDrawingPort, clearing<initializeColorDrawingPort>>(),
    implements<ResetColorDrawingPort, clearing<resetColorDrawingPort>>(),
    implements<ReleaseColorDrawingPort, clearing<releaseColorDrawingPort>>(),
    implements<SetCurrentPort, clearing<setCurrentPort>>(),
    implements<GetCurrentPort, clearing<getCurrentPort>>(),
    implements<GetDrawingError, getDrawingError>(),
    implements<DrawingNoOp16, nothing>(),
    implements<DrawingNoOp20, nothing>(),
    implements<DrawingNoOp171, nothing>(),
};
const OperationList portOperations{operations};

}  // namespace
}  // namespace lumenfold
