/*
 * Gives a printer's context its document and pages, and saves a page as a PNG file when it ends.
 * PrintDlgA makes the context with a job, StartDocA names the document, StartPage swaps in a white
 * bitmap to draw on, EndPage saves that bitmap, and EndDoc clears the name so that another
 * document can begin. StartPage and EndPage return -1 without an open document or when called out
 * of turn. The GDI lock guards the shared printer and the jobs.
 */
#include "platform/gdi/printer.h"

#include <lumenfold/platform/windows.h>

#include <algorithm>
#include <filesystem>

#include "platform/gdi/printer_job.h"
#include "platform/gdi/screen.h"

namespace lumenfold::platform {

desktop::Printer& printer() {
  // Allocated and not deleted, so it stays usable while other static objects are destroyed at
  // exit.
  static auto& only = *new desktop::Printer;
  return only;
}

/// The printer's context when a document is open in it.
static ContextObject* printing(HDC context) {
  auto* dc = find<ContextObject>(context);
  return dc && dc->printJob && !dc->printJob->document.empty() ? dc : nullptr;
}

/// What a printer's context draws on between pages.
static std::shared_ptr<BitmapObject> noPage() {
  return std::make_shared<BitmapObject>(1, 1, usualLayout(32, false), false);
}

static void setPage(ContextObject& context, std::shared_ptr<BitmapObject> page, bool open) {
  context.bitmap = std::move(page);
  context.drawableOf = 0;
  context.printJob->pageOpen = open;
}

/// A name comes from outside: it must not lead out of the folder.
static std::string fileNameOf(const char* name) {
  // The result is never empty, which StartDocA relies on: a non-empty name is what marks a
  // document as open.
  std::string result = name && *name ? name : "Document";
  const auto unfit = [](char c) {
    return static_cast<unsigned char>(c) < 32 || c == '/' || c == '\\' || c == ':';
  };
  std::replace_if(result.begin(), result.end(), unfit, '_');
  result.resize(std::min<std::size_t>(result.size(), 100));
  return result;
}

std::int32_t StartDocA(HDC context, const DOCINFOA* document) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  if (!dc || !dc->printJob || !dc->printJob->document.empty() || !document) return -1;
  dc->printJob->document = fileNameOf(document->lpszDocName);
  return 1;
}

std::int32_t StartPage(HDC context) {
  const auto lock = lockGdi();
  ContextObject* dc = printing(context);
  if (!dc || dc->printJob->pageOpen) return -1;
  const desktop::Printer& paper = dc->printJob->printer;
  auto page =
      std::make_shared<BitmapObject>(paper.width, paper.height, usualLayout(32, false), false);
  const Raster& raster = page->raster;
  fillPixels(raster, std::array{raster.bounds()}, raster.bounds(), copyPattern, 0xFFFFFF);
  setPage(*dc, std::move(page), true);
  return 1;
}

std::int32_t EndPage(HDC context) {
  const auto lock = lockGdi();
  ContextObject* dc = printing(context);
  if (!dc || !dc->printJob->pageOpen) return -1;
  // Keeps the page alive, since setPage replaces the context's reference before the file is
  // written.
  const std::shared_ptr<BitmapObject> page = dc->bitmap;
  // The page is closed before saving, so a failed save leaves the context ready for the next
  // StartPage.
  setPage(*dc, noPage(), false);
  // Pages of an earlier document of the same name stay.
  PrintJob& job = *dc->printJob;
  std::filesystem::path path;
  std::error_code unreadable;  // the folder: then it can't be written either
  do {
    // The count rises before use, so files start at "-1.png"; if that exists, "-2.png" is tried.
    // It runs on through later documents of the same context.
    path = std::filesystem::path(job.printer.folder) /
           (job.document + "-" + std::to_string(++job.pages) + ".png");
  } while (std::filesystem::exists(path, unreadable));
  return desktop::savePng(path.string(), imageOf(page->raster)) ? 1 : -1;
}

std::int32_t EndDoc(HDC context) {
  const auto lock = lockGdi();
  ContextObject* dc = printing(context);
  if (!dc) return -1;
  dc->printJob->document.clear();
  // A page that is still open is dropped here without being saved.
  setPage(*dc, noPage(), false);
  return 1;
}

// ---- The dialogs: answered at once, as desktop.h has it

bool PrintDlgA(PRINTDLGA* dialog) {
  const auto lock = lockGdi();
  if (!dialog || printer().folder.empty() || !printer().accepts) return false;
  if (!(dialog->Flags & PD_RETURNDC)) return true;
  auto context = makeContext();
  // The job takes a copy of the printer, so later changes to the shared one don't reach this
  // context.
  context->printJob = std::make_shared<PrintJob>(PrintJob{printer()});
  context->bitmap = noPage();
  dialog->hDC = addObject<HDC>(std::move(context));
  return dialog->hDC != nullptr;
}

bool PageSetupDlgA(PAGESETUPDLGA* dialog) {
  if (!dialog) return false;
  const HWND window = CreateWindowExA(0, "Dialog", "Page Setup", WS_POPUP, 0, 0, 360, 240,
                                      dialog->hwndOwner, nullptr, nullptr, nullptr);
  if ((dialog->Flags & PSD_ENABLEPAGESETUPHOOK) && dialog->lpfnPageSetupHook)
    dialog->lpfnPageSetupHook(window, WM_INITDIALOG, 0, reinterpret_cast<std::intptr_t>(dialog));
  DestroyWindow(window);
  // Locked only now, so that the hook runs without this function holding the lock.
  const auto lock = lockGdi();
  return !printer().folder.empty() && printer().accepts;
}

}  // namespace lumenfold::platform
