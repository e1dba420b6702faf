// Text edit: a small editor for up to 32,767 characters in a port.
//
//   TextEditHandle edit = TextEditNew(&place, &place);   // in the current port
//   TextEditActivate(edit);
//   TextEditKey('a', edit);  TextEditClick(where, false, edit);  TextEditIdle(edit);
//
// A record is plain, with one font for all, or styled. No operation reports an error: without
// memory, or when it would become too long, the text stays as it was. It scrolls by up to 32,767
// pixels, some 2,000 lines: what lies below is edited, but doesn't show.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

// ---- Styles

struct TextStyle {
  std::uint16_t font;
  std::uint8_t face, faceExtra;
  std::int16_t size;
  RGBTriple color;
  friend bool operator==(const TextStyle&, const TextStyle&) = default;
};

/// Which properties of a style an operation is about.
inline constexpr std::int16_t styleFont = 1, styleFace = 2, styleSize = 4, styleColor = 8,
                              styleAll = 15;
inline constexpr std::int16_t styleToggleFace = 32;  // with styleFace

struct LineHeightEntry {
  std::int16_t height, ascent;
  friend bool operator==(const LineHeightEntry&, const LineHeightEntry&) = default;
};

/// The styles of a text, as they travel between records and as 'styl' on the clipboard.
#pragma pack(push, 2)
struct ScrapStyleElement {
  std::int32_t start;
  LineHeightEntry line;
  TextStyle style;
};
struct StyleScrap {
  std::int16_t count;
  ScrapStyleElement elements[];
};
#pragma pack(pop)
static_assert(sizeof(ScrapStyleElement) == 20 && sizeof(StyleScrap) == 2);

struct TextEditStyleEntry {
  std::int16_t referenceCount;  // only ever rises
  LineHeightEntry line;
  TextStyle style;
};

struct StyleRun {
  std::int16_t start, styleIndex;
};

/// The style of the next character typed, while the scrap's count is above 0.
struct NullStyleRecord {
  std::int32_t reserved;
  StyleScrap** scrap;
};

struct TextEditStyleRecord {
  std::int16_t runCount, styleCount;
  TextEditStyleEntry** styles;
  LineHeightEntry** lineHeights;
  std::int32_t reserved;
  NullStyleRecord** nullStyle;
  StyleRun runs[];  // and an end mark: {length + 1, -1}
};

// ---- The record

struct ToolboxTextEdit;
struct TextEditCompanion;
using TextEditHandle = ToolboxTextEdit**;

inline constexpr std::int16_t justifyLeft = 0, justifyCenter = 1, justifyRight = -1,
                              justifyAlwaysLeft = -2;

struct ToolboxTextEdit {
  Rectangle destination;  // where the text is laid out; scrolling moves it
  Rectangle view;         // what shows of it
  Rectangle caret;
  std::int16_t lineHeight, fontAscent;  // -1 in a styled record
  PointVH hitPoint;
  std::int16_t selectionStart, selectionEnd;
  std::int16_t active;
  // The four procedures are there for clients to call; the editor always does as they do.
  bool (*wordBreak)(const void* text, std::int16_t offset);
  bool (*clickLoop)(TextEditHandle);
  std::uint32_t lastClickTime;
  std::int16_t lastClickOffset;  // -1: no double click can follow
  std::uint32_t caretTime;
  std::int16_t caretVisible;
  std::int16_t justification;
  std::int16_t length;
  Handle text;
  TextEditCompanion** companion;
  std::uint8_t caretSide, lineEnd;  // not 0: where two lines meet, the caret is on the later one
  std::int16_t reserved;
  std::uint16_t font;
  std::uint8_t face, faceExtra;
  std::int16_t mode;
  std::int16_t size;  // -1 in a styled record
  TextEditStyleRecord** styleRecord;
  DrawingPort* port;
  void (*highlight)(const Rectangle*, ToolboxTextEdit*);
  void (*drawCaret)(const Rectangle*, ToolboxTextEdit*);
  std::int16_t lineCount;     // without the empty line behind a return at the end
  std::int16_t lineStarts[];  // and the length behind the last one
};

// ---- Life. Both answer null without memory.

/// Letters reach a little beyond the destination's sides, and aren't erased there: a view with the
/// same sides hides that.
inline constexpr Operation<0x27, 2,
                           TextEditHandle(const Rectangle* destination, const Rectangle* view)>
    TextEditNew;
inline constexpr Operation<0x27, 27,
                           TextEditHandle(const Rectangle* destination, const Rectangle* view)>
    TextEditStyledNew;
/// The text handle stays, and is the caller's from then on.
inline constexpr Operation<0x27, 3, void(TextEditHandle)> TextEditDispose;
/// Empties the private scrap.
inline constexpr Operation<0x27, 1, void()> TextEditInitialize;

/// Draws nothing. Of a longer text it takes the first 32,767 characters.
inline constexpr Operation<0x27, 4, void(const void* text, std::int32_t length, TextEditHandle)>
    TextEditSetText;
/// The record's own. Whoever changes it recalculates.
inline constexpr Operation<0x27, 5, Handle(TextEditHandle)> TextEditGetTextHandle;
inline constexpr Operation<0x27, 8, void(TextEditHandle)> TextEditActivate;
inline constexpr Operation<0x27, 9, void(TextEditHandle)> TextEditDeactivate;

// ---- Lines and drawing. Lines are counted from 0.

inline constexpr Operation<0x27, 16, void(std::int16_t justification, TextEditHandle)>
    TextEditSetJustification;
inline constexpr Operation<0x27, 23, void(TextEditHandle)> TextEditRecalculate;
inline constexpr Operation<0x27, 24, std::int16_t(PointVH, TextEditHandle)> TextEditOffsetAtPoint;
/// At the bottom of the line.
inline constexpr Operation<0x27, 25, PointVH(std::int16_t offset, TextEditHandle)>
    TextEditPointAtOffset;
/// Both lines are included, but never the empty one behind a return at the end.
inline constexpr Operation<0x27, 36,
                           std::int32_t(std::int32_t last, std::int32_t first, TextEditHandle)>
    TextEditLinesHeight;
inline constexpr Operation<0x27, 17, void(const Rectangle*, TextEditHandle)> TextEditUpdate;
/// Blinks the caret.
inline constexpr Operation<0x27, 6, void(TextEditHandle)> TextEditIdle;
inline constexpr Operation<0x27, 19, void(std::int16_t dh, std::int16_t dv, TextEditHandle)>
    TextEditScroll;
/// No further than the text reaches.
inline constexpr Operation<0x27, 21, void(std::int16_t dh, std::int16_t dv, TextEditHandle)>
    TextEditPinnedScroll;
/// Only with autoViewFeature.
inline constexpr Operation<0x27, 20, void(TextEditHandle)> TextEditShowSelection;

// ---- Selecting and editing

inline constexpr Operation<0x27, 7, void(std::int32_t start, std::int32_t end, TextEditHandle)>
    TextEditSetSelection;
/// Follows the mouse until its button is up.
inline constexpr Operation<0x27, 26, void(PointVH, bool extend, TextEditHandle)> TextEditClick;

/// Shift makes the arrows select; the next left or right without shift puts the caret at the end
/// that shift has moved. Control and alt together make them move by words. After typing, up and
/// down still aim at the column where the caret was before. Every other code is typed, also those
/// of escape, tab and the Delete key (keyWord::forwardDelete): keep back what is no text.
enum TextEditKeyCode : std::int16_t {
  editBackspace = 8,
  editReturn = 13,
  editLeft = 28,
  editRight = 29,
  editUp = 30,
  editDown = 31
};
inline constexpr Operation<0x27, 10, void(std::int16_t character, TextEditHandle)> TextEditKey;

/// Both put the selection on the clipboard, with its styles, and up to 32,000 characters into the
/// private scrap. TextEditCut and TextEditDelete don't scroll: TextEditShowSelection does.
inline constexpr Operation<0x27, 11, void(TextEditHandle)> TextEditCut;
inline constexpr Operation<0x27, 12, void(TextEditHandle)> TextEditCopy;
inline constexpr Operation<0x27, 14, void(TextEditHandle)> TextEditDelete;
/// The private scrap in place of the selection, whatever the clipboard holds.
inline constexpr Operation<0x27, 13, void(TextEditHandle)> TextEditPaste;
/// The clipboard's text, with its styles.
inline constexpr Operation<0x27, 31, void(TextEditHandle)> TextEditStyledPaste;
/// Behind the selection, which stays. Without a scrap, in the style of the character before.
inline constexpr Operation<0x27, 15, void(const void* text, std::int32_t length, TextEditHandle)>
    TextEditInsert;
inline constexpr Operation<
    0x27, 35, void(const void* text, std::int32_t length, StyleScrap**, TextEditHandle)>
    TextEditInsertStyled;

// ---- Styles. A plain record tells its one style and changes nothing.

/// Frees the record's style record, but not the tables that it names, and takes the new one.
inline constexpr Operation<0x27, 28, TextEditStyleRecord**(TextEditStyleRecord**, TextEditHandle)>
    TextEditSetStyleHandle;
inline constexpr Operation<0x27, 29, TextEditStyleRecord**(TextEditHandle)> TextEditGetStyleHandle;
/// Answers the ascent. A plain record's colour is black here, and the port's in
/// TextEditContinuousStyle. A styled one leaves out->faceExtra as it is.
inline constexpr Operation<0x27, 30,
                           std::int16_t(std::int16_t offset, TextStyle* out,
                                        std::int16_t* lineHeight, std::int16_t* ascent,
                                        TextEditHandle)>
    TextEditGetStyleAt;
/// Of the selection; at an insertion point, of what is typed next, unless the selection is set
/// elsewhere before. Without redrawing, the lines stay as they were until TextEditRecalculate.
inline constexpr Operation<0x27, 32,
                           void(std::int16_t mode, const TextStyle*, bool redraw, TextEditHandle)>
    TextEditSetStyle;
/// Changes each property only where it is that of `match`.
inline constexpr Operation<0x27, 33,
                           void(std::int16_t mode, const TextStyle* match, const TextStyle*,
                                bool redraw, TextEditHandle)>
    TextEditReplaceStyle;
/// Clears the bits of the properties that vary within the selection; true when it cleared none.
inline constexpr Operation<0x27, 37, bool(std::int16_t* mode, TextStyle* out, TextEditHandle)>
    TextEditContinuousStyle;
/// The selection's styles; the caller's.
inline constexpr Operation<0x27, 34, StyleScrap**(TextEditHandle)> TextEditCopyStyleScrap;
inline constexpr Operation<
    0x27, 38, void(std::int32_t start, std::int32_t end, StyleScrap**, bool redraw, TextEditHandle)>
    TextEditSetStyleScrap;
inline constexpr Operation<0x27, 40,
                           std::int32_t(std::int32_t start, std::int32_t end, TextEditHandle)>
    TextEditCountStyles;

// ---- Features and hooks

enum TextEditFeature : std::int16_t {
  autoViewFeature = 0,           // scrolls to keep the selection in view
  outlineFeature = 2,            // an inactive record frames its selection
  textOnlyHighlightFeature = 3,  // not out to the view's edges
  inputMethodFeature = 6,        // set at first; without effect
};
inline constexpr std::int16_t clearFeature = 0, setFeature = 1, askFeature = -1;
/// Answers whether it was set.
inline constexpr Operation<0x27, 41,
                           std::int16_t(std::int16_t feature, std::int16_t action, TextEditHandle)>
    TextEditFeatureFlag;
inline constexpr Operation<0x27, 22, void(bool, TextEditHandle)> TextEditSetAutoView;

/// All four can be exchanged; only the one that draws is ever called.
enum TextEditHookSlot : std::int16_t { endOfLineHook, drawHook, widthHook, hitTestHook };
using TextEditEndOfLineHook = bool (*)(char);
using TextEditDrawHook = void (*)(const void* text, std::int16_t first, std::int16_t count,
                                  ToolboxTextEdit*, TextEditHandle);
using TextEditWidthHook = std::int16_t (*)(const void* text, std::int16_t first, std::int16_t count,
                                           ToolboxTextEdit*, TextEditHandle);
/// True with the offset when the distance lies within the text, else false with the text's width.
using TextEditHitTestHook = bool (*)(std::int16_t count, std::int16_t distance, Word,
                                     const void* text, ToolboxTextEdit*, TextEditHandle,
                                     std::int16_t* width, std::int16_t* offset, bool* leadingEdge);
inline constexpr Operation<0x27, 39, void(std::int16_t slot, AnyRoutine* inAndOut, TextEditHandle)>
    TextEditExchangeHook;

// There are no input methods.
inline constexpr Operation<0x27, 42, std::int32_t(Word, Word)> TextEditNoOp42;
inline constexpr Operation<0x27, 43, void(TextEditHandle, Word)> TextEditSetInputRefCon;
inline constexpr Operation<0x27, 44, Word(TextEditHandle)> TextEditInputDocument;

}  // namespace lumenfold
