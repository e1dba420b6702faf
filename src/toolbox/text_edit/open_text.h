// What all of text edit works on:
//
//   OpenText edit(handle);   // its port is current, clipped to the view, until the scope ends
//   edit->selectionStart;    // the record; it moves when the lines grow, so keep no address
//   edit.text();
#pragma once

#include <lumenfold/text_edit.h>

#include <string_view>

#include "drawing/geometry/work_region.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"

namespace lumenfold {

struct TextEditCompanion {
  AnyRoutine hooks[4];
  std::uint32_t features;
  /// What stays selected while a selection is extended.
  std::int16_t anchorStart, anchorEnd;
  bool anchorValid;
  std::int16_t column;  // in pixels: where the up and down arrows aim
  Word inputReference;
  /// Who follows the mouse in the record needs this until then, also when that has gone.
  std::int16_t followers;
  bool disposed;
};

void startTextEdit();
void stopTextEdit();

namespace text_edit {

inline constexpr int longestText = 0x7FFF;
inline constexpr std::uint8_t laterLine = 0xFF;  // in lineEnd and caretSide

struct Span {
  int start, end;
  int length() const { return end - start; }
  bool isEmpty() const { return end <= start; }
};

constexpr std::int16_t in16Bits(std::int64_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, -0x7FFF, 0x7FFF));
}

inline bool isStyled(const ToolboxTextEdit& record) { return record.styleRecord != nullptr; }
inline bool hasFeature(const ToolboxTextEdit& record, TextEditFeature feature) {
  return (*record.companion)->features >> feature & 1;
}

/// For a record's companion, once that is disposed of.
void destroyUnlessFollowed(TextEditCompanion** companion);

/// Also a locked one, which may move by this.
bool resizeBlock(Handle handle, std::size_t size);

TextStyle styleOfPort(const DrawingPort& port);
/// All but the colour.
void setPortFont(const TextStyle& style);
LineHeightEntry lineOfPortFont();

class OpenText {
 public:
  explicit OpenText(TextEditHandle handle);
  ~OpenText();
  OpenText(const OpenText&) = delete;

  ToolboxTextEdit* operator->() const { return *handle_; }
  TextEditHandle handle() const { return handle_; }
  TextEditCompanion& companion() const { return **(*handle_)->companion; }
  bool isStyled() const { return text_edit::isStyled(**handle_); }
  bool has(TextEditFeature feature) const { return hasFeature(**handle_, feature); }

  std::string_view text() const {
    return {static_cast<const char*>(*(*handle_)->text),
            static_cast<std::size_t>((*handle_)->length)};
  }
  Span selection() const { return {(*handle_)->selectionStart, (*handle_)->selectionEnd}; }
  /// Draws nothing. A negative end is the text's end.
  void select(std::int32_t start, std::int32_t end) const;
  void setAnchor(Span anchor, bool valid) const;
  void forgetAnchorUnlessSelected() const;

 private:
  CurrentPortScope callersPort_;
  TextEditHandle handle_;
  LockedHandle lockedRecord_, lockedText_;
  WorkRegion clipBefore_;
  TextStyle styleBefore_;
  std::uint16_t modeBefore_;
};

/// Narrows the current port's clip.
void clipTo(const Rectangle& area);

}  // namespace text_edit
}  // namespace lumenfold
