// Text as characters, measured and drawn in a context's font. Under the GDI lock.
#pragma once

#include <string>

#include "platform/gdi/font_faces.h"
#include "platform/gdi/gdi_state.h"
#include "platform/system/code_page.h"

namespace lumenfold::platform {

/// A context's font at the scale of its transform.
class TextFont {
 public:
  explicit TextFont(ContextObject& context);

  ScaledFont& pixels() { return font_; }
  int ascent() const { return logicalY(font_.ascent); }
  int height() const { return logicalY(font_.ascent + font_.descent); }
  int widthOf(std::u32string_view text) { return logicalX(font_.widthOf(text)); }

  /// The place is where the base line begins, in the context's coordinates.
  void draw(std::u32string_view text, std::int32_t x, std::int32_t y);

  int logicalX(int pixels) const;
  int logicalY(int pixels) const;

 private:
  void fill(const RECT& area, COLORREF color);
  ContextObject& context_;
  XFORM transform_;
  ScaledFont& font_;
};

}  // namespace lumenfold::platform
