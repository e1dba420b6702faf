// The printer: each page becomes a PNG file. It is there once it has a folder (desktop.h).
#pragma once

#include <lumenfold/platform/messages.h>

namespace lumenfold::platform {

struct DOCINFOA {
  std::int32_t cbSize = sizeof(DOCINFOA);
  const char* lpszDocName = nullptr;  // begins the names of the files
  const char* lpszOutput = nullptr;
};

/// The document's number, or -1.
std::int32_t StartDocA(HDC printer, const DOCINFOA* document);
std::int32_t StartPage(HDC printer);
std::int32_t EndPage(HDC printer);  // -1 when the file can't be written
std::int32_t EndDoc(HDC printer);

inline constexpr std::uint32_t PD_RETURNDC = 0x100;

struct PRINTDLGA {
  std::uint32_t lStructSize = sizeof(PRINTDLGA);
  HWND hwndOwner = nullptr;
  HDC hDC = nullptr;
  std::uint32_t Flags = 0;
  std::uint16_t nFromPage = 0, nToPage = 0, nMinPage = 0, nMaxPage = 0, nCopies = 0;
};

/// False without a printer, or when the desktop's user cancels.
bool PrintDlgA(PRINTDLGA* dialog);

inline constexpr std::uint32_t PSD_ENABLEPAGESETUPHOOK = 0x2000;

struct PAGESETUPDLGA {
  std::uint32_t lStructSize = sizeof(PAGESETUPDLGA);
  HWND hwndOwner = nullptr;
  std::uint32_t Flags = 0;
  std::uintptr_t (*lpfnPageSetupHook)(HWND dialog, std::uint32_t message, std::uintptr_t wParam,
                                      std::intptr_t lParam) = nullptr;
};
bool PageSetupDlgA(PAGESETUPDLGA* dialog);

}  // namespace lumenfold::platform
