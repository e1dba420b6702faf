/*
 * Readies a port for work on a text record and puts it back afterwards: the constructor saves
 * clip, style and mode and narrows the clip to the view, and the destructor restores them. Opening
 * also brings the record's length and selection in line with its text block.
 */
#include "toolbox/text_edit/open_text.h"

#include <lumenfold/colors.h>
#include <lumenfold/text_drawing.h>

namespace lumenfold::text_edit {

bool resizeBlock(Handle handle, std::size_t size) {
  // The block may move even if it was locked, so pointers into it must be fetched anew. The error
  // is read before the flags go back, so that restoring them can't replace it.
  const std::uint8_t flags = GetHandleFlags(handle);
  UnlockHandle(handle);
  ResizeHandle(handle, static_cast<std::int32_t>(size));
  const bool done = GetMemoryErrorWord() == noError;
  SetHandleFlags(handle, flags);
  return done;
}

void destroyUnlessFollowed(TextEditCompanion** companion) {
  if ((*companion)->disposed && (*companion)->followers == 0) destroyRecord(companion);
}

TextStyle styleOfPort(const DrawingPort& port) {
  TextStyle style{port.font, port.face, port.textQuality, static_cast<std::int16_t>(port.textSize)};
  // The color isn't taken from the argument, so the port has to be the current one.
  GetForegroundRGB(&style.color);
  return style;
}

void setPortFont(const TextStyle& style) {
  SetPortTextFont(static_cast<std::int16_t>(style.font));
  SetPortTextSize(style.size);
  SetPortTextFace(style.face);
  currentPort()->textQuality = style.faceExtra;
}

LineHeightEntry lineOfPortFont() {
  FontInfo font;
  GetPortFontMetrics(&font);
  return {in16Bits(font.ascent + font.descent + font.leading), font.ascent};
}

void clipTo(const Rectangle& area) {
  const WorkRegion clip;
  if (!clip) return;
  SetRegionToRect(clip, &area);
  IntersectRegions(clip, currentPort()->clipRegion, clip);
  SetPortClipRegion(clip);
}

OpenText::OpenText(TextEditHandle handle)
    : handle_(handle), lockedRecord_(asHandle(handle)), lockedText_((*handle)->text) {
  ToolboxTextEdit& record = **handle;
  SetCurrentPort(record.port);
  // Without memory to save the clip, it isn't narrowed either.
  if (clipBefore_) {
    GetPortClipRegion(clipBefore_);
    clipTo(record.view);
  }
  styleBefore_ = styleOfPort(*currentPort());
  modeBefore_ = currentPort()->textMode;
  if (!isStyled()) setPortFont({record.font, record.face, record.faceExtra, record.size});
  // The block's size decides, not the stored length; select then brings the old selection inside
  // it.
  record.length = in16Bits(std::ssize(bytesOf(record.text)));
  select(record.selectionStart, record.selectionEnd);
}

OpenText::~OpenText() {
  // This acts on the port that is current now, so work in between has to leave the record's port
  // current.
  setPortFont(styleBefore_);
  currentPort()->textMode = modeBefore_;
  if (isStyled()) SetForegroundRGB(&styleBefore_.color);
  if (clipBefore_) SetPortClipRegion(clipBefore_);
}

void OpenText::select(std::int32_t start, std::int32_t end) const {
  ToolboxTextEdit& record = **handle_;
  start = std::clamp<std::int32_t>(start, 0, record.length);
  // With ten characters, (3, -1) selects 3 to 10, and (8, 2) becomes 2 to 8.
  if (end < 0 || end > record.length) end = record.length;
  record.selectionStart = in16Bits(std::min(start, end));
  record.selectionEnd = in16Bits(std::max(start, end));
}

void OpenText::setAnchor(Span anchor, bool valid) const {
  companion().anchorStart = in16Bits(anchor.start);
  companion().anchorEnd = in16Bits(anchor.end);
  companion().anchorValid = valid;
}

void OpenText::forgetAnchorUnlessSelected() const {
  const int anchor = companion().anchorStart;
  if (selection().start != anchor && selection().end != anchor) companion().anchorValid = false;
}

}  // namespace lumenfold::text_edit
