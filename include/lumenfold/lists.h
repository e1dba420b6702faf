// Lists: rows of cells in a window, each cell some bytes and whether it is selected.
//
//   const Rectangle oneColumn{0, 0, 0, 1};
//   ListHandle list = ListCreate(&view, &oneColumn, {}, textCells, window, true, false, false,
//                                true);
//   const std::int16_t row = ListAddRows(1, INT16_MAX, list);
//   ListSetCellData("Cello", 5, {row, 0}, list);
//
// A component shows the list in a native list box, which scrolls and selects by itself. It takes
// the arrow keys once it has been clicked, or its window of the class "ListBox" was given to
// platform::SetFocus: tab doesn't reach it. Letters come to the program, as key-downs: where typing
// is to find a row, it selects that itself (ListSelectCell, ListScrollToSelection). A null list and
// a cell outside the data bounds do nothing, and read as 0.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/windows.h>

namespace lumenfold {

struct ToolboxList;
using ListHandle = ToolboxList**;
/// v is the row, h the column.
using ListCell = PointVH;

/// A cell that has data is drawn into its rectangle of the list's window, which is the current
/// port. Meanwhile the list's `definition` holds the address of the native DRAWITEMSTRUCT.
using ListDefinitionProc = std::int32_t (*)(std::int16_t message, bool selected, const Rectangle*,
                                            ListCell, std::int16_t dataOffset,
                                            std::int16_t dataLength, ListHandle);
namespace listMessage {
inline constexpr std::int16_t initialize = 0, drawCell = 1;
}

/// Called with the list's window as the current port.
using ListNotifyProc = void (*)(ListHandle, FourCharacterCode notice, void* parameter);
namespace listNotice {
/// The parameter points to a 32-bit word: set it to 0 to hold the list to one selected row.
inline constexpr FourCharacterCode beforeClick = "pclk"_4cc;
inline constexpr FourCharacterCode selectionChanged = "clik"_4cc, doubleClick = "dblc"_4cc;
}  // namespace listNotice

/// The list box takes the first two when it is made, which is before a client can set them.
namespace listSelection {
inline constexpr std::uint8_t onlyOne = 0x80, clicksToggle = 0x08, noEmptyCells = 0x02;
}
namespace listFlag {
inline constexpr std::uint8_t scrollsSideways = 0x01, scrollsDown = 0x02, lastColumnCut = 0x04,
                              drawingOff = 0x08, lastRowCut = 0x10, growBox = 0x20;
}

struct ToolboxList {
  Rectangle view;  // local, without scroll bars
  ToolboxWindow* window;
  PointVH indent, cellSize;
  Rectangle visibleCells;           // doesn't follow the user's scrolling: ListCellRect does
  Word verticalBar, horizontalBar;  // 1 when it scrolls that way
  std::uint8_t selectionFlags, active, reserved, listFlags;
  std::uint32_t clickTime;  // these four are the client's
  PointVH clickLocation, mouseLocation;
  AnyRoutine clickLoop;
  ListCell lastClick;
  Word reference;  // the client's
  ListDefinitionProc definition;
  Handle userHandle;  // the client's
  Rectangle dataBounds;
  Handle cellData;
  std::uint16_t offsetsSize;  // 2 for each cell
  /// Where the data of cell columns × v + h begins, and one more for the end.
  std::uint16_t cellOffsets[];
};
inline constexpr std::uint16_t cellIsSelected = 0x8000;  // in a cell's offset

/// Definitions; any other number gives text. A picture cell begins with the Handle of a one-bit
/// image of 32 × 32, which may be null, and has a counted label at `pictureCellLabel`.
inline constexpr std::int16_t textCells = 0, pictureCells = 19;
inline constexpr std::size_t pictureCellLabel = 10;

// ---- Making and ending

/// A cell size of 0 is 18 high, and an equal share of the view wide. Null for bounds that begin
/// below 0, and for more than 32,766 cells.
inline constexpr Operation<0x13, 1,
                           ListHandle(const Rectangle* view, const Rectangle* dataBounds,
                                      PointVH cellSize, std::int16_t definitionId, ToolboxWindow*,
                                      bool draws, bool growBox, bool scrollsSideways,
                                      bool scrollsDown)>
    ListCreate;
inline constexpr Operation<0x13, 2, void(ListHandle)> ListDispose;
inline constexpr Operation<0x13, 28, void(ListNotifyProc, ListHandle)> ListSetNotifyProc;
/// Answers what the procedure answers to listMessage::initialize.
inline constexpr Operation<0x13, 29, std::int32_t(ListDefinitionProc, ListHandle)>
    ListSetDefinition;

// ---- Rows and cells. All cells together hold 32,767 bytes: a change beyond that is not made.

/// Before the row, or at the end when there is no such row. Answers where, or -1 without room.
inline constexpr Operation<0x13, 4, std::int16_t(std::int16_t count, std::int16_t row, ListHandle)>
    ListAddRows;
/// Count 0: all of them.
inline constexpr Operation<0x13, 6, void(std::int16_t count, std::int16_t row, ListHandle)>
    ListDeleteRows;

using CellDataSignature = void(const void* data, std::int16_t length, ListCell, ListHandle);
inline constexpr Operation<0x13, 23, CellDataSignature> ListSetCellData;
/// Without drawing the cell again.
inline constexpr Operation<0x13, 19, CellDataSignature> ListAddToCell;
inline constexpr Operation<0x13, 20, void(ListCell, ListHandle)> ListClearCell;
/// The length is the buffer's, and then that of what was copied.
inline constexpr Operation<0x13, 21, void(void* buffer, std::int16_t* length, ListCell, ListHandle)>
    ListGetCellData;
/// Its place in `cellData`; both are -1 when there is no such cell.
inline constexpr Operation<0x13, 26,
                           void(std::int16_t* offset, std::int16_t* length, ListCell, ListHandle)>
    ListFindCell;
/// Moves on to the right, down, or with both in reading order. False at the end.
inline constexpr Operation<0x13, 9, bool(bool across, bool down, ListCell*, ListHandle)>
    ListNextCell;

// ---- The selection

inline constexpr Operation<0x13, 24, void(bool selected, ListCell, ListHandle)> ListSelectCell;
/// Whether the cell is selected; with `next` 1, it becomes the first such one from there on.
inline constexpr Operation<0x13, 7, bool(std::uint8_t next, ListCell*, ListHandle)>
    ListGetSelectedCell;
inline constexpr Operation<0x13, 8, ListCell(ListHandle)> ListLastClick;

// ---- Showing

inline constexpr Operation<0x13, 12, void(bool draws, ListHandle)> ListSetDrawingMode;
/// Changes `visibleCells` only; the list box stays where it is.
inline constexpr Operation<0x13, 13, void(std::int16_t columns, std::int16_t rows, ListHandle)>
    ListScroll;
inline constexpr Operation<0x13, 14, void(ListHandle)> ListScrollToSelection;
/// As if cells began at the view's corner: the list box has an edge, and draws them 3 pixels lower.
inline constexpr Operation<0x13, 22, void(Rectangle* out, ListCell, ListHandle)> ListCellRect;
/// Kept in the record while drawing is on.
inline constexpr Operation<0x13, 16, void(std::uint8_t active, ListHandle)> ListActivate;

/// The list box does these itself: they only answer.
inline constexpr Operation<0x13, 15, void(ScanRegion**, ListHandle)> ListUpdate;
inline constexpr Operation<0x13, 18, bool(PointVH, std::uint16_t modifiers, ListHandle)> ListClick;
inline constexpr Operation<0x13, 25, void(ListCell, ListHandle)> ListDrawCell;
inline constexpr Operation<0x13, 27, void(Word, Word)> ListNoOp27;

// ---- The component: what the operations above tell it

inline constexpr FourCharacterCode listComponentType = "list"_4cc;  // its subtype too

inline constexpr ComponentRequest<1, std::int32_t(ListHandle)> ListViewCreate;
inline constexpr ComponentRequest<2, std::int32_t(ListHandle)> ListViewDispose;
using RowsRequestSignature = std::int32_t(std::int16_t count, std::int16_t row, ListHandle);
inline constexpr ComponentRequest<3, RowsRequestSignature> ListViewRowsAdded;
inline constexpr ComponentRequest<4, RowsRequestSignature> ListViewRowsDeleted;  // count 0: all
inline constexpr ComponentRequest<5, std::int32_t(bool draws, ListHandle)> ListViewSetDrawing;
/// To the list's `visibleCells`.
inline constexpr ComponentRequest<6, std::int32_t(ListHandle)> ListViewScroll;
inline constexpr ComponentRequest<7, std::int32_t(bool enabled)> ListViewEnable;
inline constexpr ComponentRequest<9, std::int32_t(std::int16_t row, ListHandle)> ListViewRedrawRow;
inline constexpr ComponentRequest<8, std::int32_t(Word, Word, std::int16_t row, Word)>
    ListViewRedrawRow8;
inline constexpr ComponentRequest<12, std::int32_t(std::int16_t row, ListHandle)>
    ListViewRedrawRow12;
inline constexpr ComponentRequest<10, std::int32_t(const void* data, std::int16_t length, ListCell,
                                                   ListHandle)>
    ListViewCellChanged;
inline constexpr ComponentRequest<11, std::int32_t(bool selected, ListCell, ListHandle)>
    ListViewCellSelected;
/// The rows that show, and the first column.
inline constexpr ComponentRequest<13, std::int32_t(ListHandle, Rectangle* out)>
    ListViewGetVisibleCells;

}  // namespace lumenfold
