// Printing: a document's pages are drawn like any port, at 72 dots per inch. They are 576 wide
// and 720 high, whatever the paper, unless OpenPage is given another rectangle.
//
//   OpenPageLayer();
//   PageRecord** record = ...;  // a handle of sizeof(PageRecord)
//   SetPageRecordDefaults(record);
//   if (RunPrintDialog(record)) {
//     PagePort* page = OpenPageDocument(record, 0, 0);
//     OpenPage(page, nullptr);
//     ...  // draw
//     ClosePage(page);
//     ClosePageDocument(page);
//   }
//   ClosePageLayer();
#pragma once

#include <lumenfold/pictures.h>

namespace lumenfold {

struct PageRecord {
  std::uint16_t version;
  struct Paper {
    std::uint16_t device;
    std::uint16_t verticalResolution, horizontalResolution;
    Rectangle pageRect;
  } paper;
  Rectangle paperRect;
  std::uint16_t marker;                 // its high byte is 0xA9
  std::uint16_t pageHeight, pageWidth;  // of the paper, in 1/120 inch
  std::uint8_t flags[2];
  Paper paperCopy;
  std::uint8_t reserved[16];
  std::uint16_t firstPage, lastPage, copies;
  std::uint8_t moreFlags[2];
  std::uint16_t dialogWords[4];
  std::uint8_t moreReserved[42];
};
static_assert(sizeof(PageRecord) == 120);

/// Drawn into between OpenPage and ClosePage.
struct PagePort {
  DrawingPort port;
  PageRecord** record;
  RecordedPicture** picture;  // of the open page
  std::uint8_t reserved[62];
};

/// What a dialog is prepared in; only its address is of use to clients.
struct PageDialogArea;
using PagePreparation = PageDialogArea* (*)(PageRecord**);

/// What PageGeneral is asked and answers.
struct PageRequest {
  std::uint16_t operation;  // PageRequestKind
  std::uint16_t result;     // 0, or 2 for an unknown operation
  std::uint32_t reserved;
  union {
    struct {
      std::uint16_t rangeKind;
      std::uint16_t horizontalRange[2], verticalRange[2];
      std::uint16_t count;
      std::uint16_t horizontal, vertical;  // the first resolution
    } resolutions;
    struct {
      PageRecord** record;
      std::uint8_t isTurned;
    } orientation;
  };
};
enum PageRequestKind : std::uint16_t { pageResolutions = 4, pageOrientation = 8 };

inline constexpr Operation<0x1b, 3, void()> OpenPageLayer;
inline constexpr Operation<0x1b, 4, void()> ClosePageLayer;
/// How the last of these operations went: ask after each ClosePage, for the next one clears it.
inline constexpr Operation<0x1b, 18, ErrorCode()> GetPageError;
inline constexpr Operation<0x1b, 19, void(ErrorCode)> SetPageError;

inline constexpr Operation<0x1b, 5, void(PageRecord**)> SetPageRecordDefaults;
/// Answers whether the record was not valid and has the defaults now.
inline constexpr Operation<0x1b, 6, bool(PageRecord**)> ValidatePageRecord;
inline constexpr Operation<0x1b, 11, bool(PageRecord** source, PageRecord** destination)>
    MergePageRecord;

// Dialogs answer false when they are cancelled, or when there is no printer.
inline constexpr Operation<0x1b, 7, bool(PageRecord**)> RunPageSetupDialog;
inline constexpr Operation<0x1b, 8, bool(PageRecord**)> RunPrintDialog;
inline constexpr Operation<0x1b, 9, PageDialogArea*(PageRecord**)> PreparePageSetupDialog;
inline constexpr Operation<0x1b, 10, PageDialogArea*(PageRecord**)> PreparePrintDialog;
inline constexpr Operation<0x1b, 12, bool(PageRecord**, PagePreparation)> RunPageDialog;

inline constexpr Operation<0x1b, 13, PagePort*(PageRecord**, Word, Word)> OpenPageDocument;
inline constexpr Operation<0x1b, 14, void(PagePort*)> ClosePageDocument;
/// A rectangle takes the place of the record's page rectangle. It is scaled to the paper, so a
/// larger one has finer dots than 72 to the inch.
inline constexpr Operation<0x1b, 15, void(PagePort*, const Rectangle*)> OpenPage;
inline constexpr Operation<0x1b, 16, void(PagePort*)> ClosePage;
inline constexpr Operation<0x1b, 20, void(PageRequest*)> PageGeneral;

// Kept for callers that still ask
inline constexpr Operation<0x1b, 1, void()> PageNoOp1;
inline constexpr Operation<0x1b, 2, void()> PageNoOp2;
inline constexpr Operation<0x1b, 17, void()> PageNoOp17;
inline constexpr Operation<0x1b, 21, void()> PageNoOp21;
inline constexpr Operation<0x1b, 22, void()> PageNoOp22;
inline constexpr Operation<0x1b, 23, void()> PageNoOp23;
inline constexpr Operation<0x1b, 24, std::int32_t()> PageReturnsZero;
inline constexpr Operation<0x1b, 25, std::int32_t()> PageReturnsMinusOne;
inline constexpr Operation<0x1b, 26, std::int32_t()> PageReturnsMinusThree;

}  // namespace lumenfold
