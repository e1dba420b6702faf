// The styles of a styled record: a table of distinct styles, and runs that point into it.
#pragma once

#include <vector>

#include "toolbox/text_edit/open_text.h"

namespace lumenfold::text_edit {

using Elements = std::vector<ScrapStyleElement>;

/// With its tables; null without memory.
TextEditStyleRecord** newStyleRecord();
void disposeStyleRecord(TextEditStyleRecord** record);

/// One run in the port's font. The first style keeps its colour.
void resetStyles(const OpenText& edit);

int runCount(const ToolboxTextEdit& record);
int runAt(const ToolboxTextEdit& record, int offset);
Span spanOfRun(const ToolboxTextEdit& record, int run);
ScrapStyleElement styleOfRun(const ToolboxTextEdit& record, int run);
inline ScrapStyleElement styleAt(const OpenText& edit, int offset) {
  return styleOfRun(**edit.handle(), runAt(**edit.handle(), offset));
}

/// Calls `visit` with each part of a span that has one style, until it answers false. The port has
/// that style's font meanwhile.
template <typename Visit>
void forEachStretch(const OpenText& edit, Span span, Visit visit) {
  if (!edit.isStyled()) return void(span.isEmpty() || visit(span));
  for (int run = runAt(**edit.handle(), span.start); !span.isEmpty(); ++run) {
    const int end = std::min(span.end, spanOfRun(**edit.handle(), run).end);
    if (end <= span.start) continue;
    setPortFont(styleOfRun(**edit.handle(), run).style);
    if (!visit(Span{span.start, end})) return;
    span.start = end;
  }
}

/// Leaves the port in the style's font.
ScrapStyleElement measured(const TextStyle& style);

// ---- Changes. The first is called before the text changes, the second after it.

void removeRuns(const OpenText& edit, Span removed);
/// The new characters join the run before them.
void widenRuns(const OpenText& edit, Span inserted);
/// The elements' starts count from the span's.
void setStyles(const OpenText& edit, Span span, const Elements& elements);

// ---- Scraps

/// An element more when the span ends where a run begins.
Elements stylesOf(const OpenText& edit, Span span);
/// None when the data isn't a scrap that could belong to a text of that length.
Elements readScrap(std::span<const std::uint8_t> data, int textLength);
std::vector<std::uint8_t> scrapBytes(const Elements& elements);

// ---- The null style; a plain record never has one

Elements nullStyle(const OpenText& edit);
void setNullStyle(const OpenText& edit, const Elements& elements);
/// What a character that is typed at the insertion point gets.
TextStyle styleOfNextKey(const OpenText& edit);
/// The selection has moved: a null style that is kept becomes that of the character there.
void refreshNullStyle(const OpenText& edit);

}  // namespace lumenfold::text_edit
