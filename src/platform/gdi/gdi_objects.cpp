/*
 * Creates, selects, describes and deletes the objects behind GDI handles, and answers for device
 * capabilities and system colours. The handle table holds one shared reference to an object and
 * each context holds another to what is selected in it, so a pen deleted while selected stays
 * usable there. Stock objects are built together on first use, and makeContext selects some of
 * them, which gives SelectObject a previous pen, brush and font to hand back. Locks nest, so these
 * functions can call one another while holding one.
 */
#include <lumenfold/platform/gdi_objects.h>

#include <algorithm>
#include <cstring>

#include "platform/gdi/printer_job.h"
#include "platform/gdi/screen.h"

namespace lumenfold::platform {
namespace {

HGDIOBJ addStock(std::shared_ptr<Object> object) {
  // Set before the object gets its handle. DeleteObject answers true for a stock object but leaves
  // it in the table.
  object->stock = true;
  return addObject<HGDIOBJ>(std::move(object));
}

std::shared_ptr<BrushObject> makeBrush(std::uint32_t style, COLORREF color) {
  auto brush = std::make_shared<BrushObject>();
  brush->brush = {style, color, 0};
  return brush;
}

std::shared_ptr<PenObject> makePen(std::int32_t style, COLORREF color) {
  auto pen = std::make_shared<PenObject>();
  // The width is a point with x = 1, whatever width CreatePen is asked for.
  pen->pen = {style, {1, 0}, color};
  return pen;
}

std::shared_ptr<FontObject> makeFont(const char* face, std::int32_t height) {
  auto font = std::make_shared<FontObject>();
  font->font.lfHeight = height;
  // strncpy adds no terminator to a name that fills the count, so the last byte is held back.
  // make_shared value-initialises the object, which leaves that byte zero.
  std::strncpy(font->font.lfFaceName, face, sizeof font->font.lfFaceName - 1);
  return font;
}

// Packs the static slots of the hardware palette together: entry k is the k-th static colour and
// places[k] its real slot. Filling places here lets pixelOf map the entries although
// RealizePalette turns stock palettes away.
std::shared_ptr<PaletteObject> makeStaticPalette() {
  auto palette = std::make_shared<PaletteObject>();
  for (std::size_t i = 0; i < 256; ++i)
    if (isStaticColor(i)) {
      palette->entries.push_back(screen().palette[i]);
      palette->places.push_back(static_cast<std::uint8_t>(i));
    }
  return palette;
}

struct StockObjects {
  // Indexed by the stock constants. Numbers without an object stay null, and GetStockObject
  // answers null for them.
  std::array<HGDIOBJ, 18> objects{};
  HBITMAP bitmap;  // what a memory context begins with

  StockObjects() {
    const auto gray = [](unsigned level) { return makeBrush(BS_SOLID, RGB(level, level, level)); };
    objects[WHITE_BRUSH] = addStock(gray(0xFF));
    objects[LTGRAY_BRUSH] = addStock(gray(0xC0));
    objects[GRAY_BRUSH] = addStock(gray(0x80));
    objects[DKGRAY_BRUSH] = addStock(gray(0x40));
    objects[BLACK_BRUSH] = addStock(gray(0));
    objects[NULL_BRUSH] = addStock(makeBrush(BS_NULL, 0));
    objects[WHITE_PEN] = addStock(makePen(PS_SOLID, RGB(255, 255, 255)));
    objects[BLACK_PEN] = addStock(makePen(PS_SOLID, 0));
    objects[NULL_PEN] = addStock(makePen(PS_NULL, 0));
    objects[SYSTEM_FONT] = addStock(makeFont("System", 16));
    objects[DEFAULT_PALETTE] = addStock(makeStaticPalette());
    objects[DEFAULT_GUI_FONT] = addStock(makeFont("MS Sans Serif", -11));
    auto pixel = std::make_shared<BitmapObject>(1, 1, usualLayout(1, false), false);
    // One bit per pixel: colour 1 is made white.
    pixel->colors.set(1, 0xFFFFFF);
    bitmap = static_cast<HBITMAP>(addStock(std::move(pixel)));
  }
};

const StockObjects& stock() {
  // Never destroyed, so threads that outlive static objects can still use the handles. The first
  // call fills the handle table and therefore needs the GDI lock.
  static const StockObjects& objects = *new StockObjects;
  return objects;
}

/// Puts an object in the place of the one selected before, whose handle it answers.
template <typename Type>
HGDIOBJ exchange(std::shared_ptr<Type>& selected, HGDIOBJ object) {
  // The caller has checked the kind of the new object and that something is selected. Holding the
  // old one here keeps it alive until its handle is read, even if that handle was deleted and the
  // context had the last reference.
  const std::shared_ptr<Type> before = std::move(selected);
  selected = share<Type>(object);
  return before->handle;
}

template <typename Record>
std::int32_t giveRecord(const Record& value, std::int32_t size, void* record) {
  // A null record asks for the size needed.
  if (!record) return sizeof(Record);
  // A short buffer gets only the front of the record and a negative size copies nothing; the
  // answer is the number of bytes copied.
  const auto length = std::clamp<std::int32_t>(size, 0, sizeof(Record));
  std::memcpy(record, &value, static_cast<std::size_t>(length));
  return length;
}

std::int32_t giveBitmap(const BitmapObject& object, std::int32_t size, void* record) {
  DIBSECTION section{};
  const Raster& raster = object.raster;
  // The row step is signed in the raster but reported as a plain length. Only sections reveal
  // their pixel memory; other bitmaps give null.
  section.dsBm = {0,
                  raster.width,
                  raster.height,
                  static_cast<std::int32_t>(std::abs(raster.rowBytes)),
                  1,
                  static_cast<std::uint16_t>(raster.layout.bits),
                  object.isSection ? object.memory.get() : nullptr};
  section.dsBmih = object.header;
  section.dsBitfields[0] = raster.layout.red;
  section.dsBitfields[1] = raster.layout.green;
  section.dsBitfields[2] = raster.layout.blue;
  // A section gives the full DIBSECTION for a size query or a buffer that can hold it. With a
  // smaller buffer it answers as a plain bitmap does.
  if (!object.isSection || (record && size < static_cast<std::int32_t>(sizeof section)))
    return giveRecord(section.dsBm, size, record);
  return giveRecord(section, size, record);
}

}  // namespace

// The caller must hold the lock: GetStockObject takes it only for its own call, while share reads
// the table after that.
std::shared_ptr<ContextObject> makeContext() {
  auto context = std::make_shared<ContextObject>();
  context->pen = share<PenObject>(GetStockObject(BLACK_PEN));
  context->brush = share<BrushObject>(GetStockObject(WHITE_BRUSH));
  context->font = share<FontObject>(GetStockObject(SYSTEM_FONT));
  context->palette = share<PaletteObject>(GetStockObject(DEFAULT_PALETTE));
  return context;
}

HDC CreateCompatibleDC(HDC) {
  const auto lock = lockGdi();
  auto context = makeContext();
  // Having a bitmap is what makes this a memory context; canvasOf draws on the screen when there
  // is none.
  context->bitmap = share<BitmapObject>(stock().bitmap);
  return addObject<HDC>(std::move(context));
}

bool DeleteDC(HDC context) {
  const auto lock = lockGdi();
  // A handle of another kind is not found, so DeleteDC leaves it alone and answers false.
  const bool exists = find<ContextObject>(context) != nullptr;
  if (exists) handles().remove(context);
  return exists;
}

static std::int32_t pageCapability(const PrintJob& job, std::int32_t capability) {
  switch (capability) {
    case HORZRES:
      return job.printer.width;
    case VERTRES:
      return job.printer.height;
    case BITSPIXEL:
      return 32;
    case LOGPIXELSX:
    case LOGPIXELSY:
    case ASPECTX:
    case ASPECTY:
      return job.printer.dotsPerInch;
    default:
      return capability == PLANES ? 1 : 0;
  }
}

std::int32_t GetDeviceCaps(HDC context, std::int32_t capability) {
  const auto lock = lockGdi();
  const auto* dc = find<ContextObject>(context);
  if (!dc) return 0;
  // Comes before the screen's values because a printer context has its own page size and
  // resolution. Memory contexts fall through and answer as the screen does.
  if (dc->printJob) return pageCapability(*dc->printJob, capability);
  const desktop::Mode& mode = screen().mode;
  switch (capability) {
    case HORZRES:
      return mode.width;
    case VERTRES:
      return mode.height;
    case BITSPIXEL:
      return mode.bitsPerPixel;
    case PLANES:
      return 1;
    case RASTERCAPS:
      return mode.bitsPerPixel == 8 ? RC_PALETTE : 0;
    case SIZEPALETTE:
      return mode.bitsPerPixel == 8 ? 256 : 0;
    case ASPECTX:
    case ASPECTY:
      return 36;
    case LOGPIXELSX:
    case LOGPIXELSY:
      return 96;
    default:
      return 0;
  }
}

HGDIOBJ SelectObject(HDC context, HGDIOBJ object) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  // Null and stale handles both give null here.
  const Object* chosen = handles()[object].get();
  if (!dc || !chosen) return nullptr;
  switch (chosen->kind) {
    case Kind::bitmap:
      // A window's context has no bitmap to replace, and a printer context must keep its page.
      if (!dc->bitmap || dc->printJob) return nullptr;
      // The cached area was cut to the old bitmap's bounds; 0 makes canvasOf work it out again.
      dc->drawableOf = 0;
      return exchange(dc->bitmap, object);
    case Kind::pen:
      return exchange(dc->pen, object);
    case Kind::brush:
      return exchange(dc->brush, object);
    case Kind::font:
      return exchange(dc->font, object);
    // Palettes and regions are refused here; they go through SelectPalette and SelectClipRgn.
    default:
      return nullptr;
  }
}

bool DeleteObject(HGDIOBJ object) {
  const auto lock = lockGdi();
  const Object* chosen = handles()[object].get();
  // Relies on the order of Kind: bitmap to region can be deleted here, while contexts, windows and
  // all kinds after them are refused.
  if (!chosen || chosen->kind > Kind::region) return false;
  if (!chosen->stock) handles().remove(object);
  return true;
}

bool GdiFlush() { return true; }

HGDIOBJ GetStockObject(std::int32_t which) {
  const auto lock = lockGdi();
  const auto& objects = stock().objects;
  return which >= 0 && which < static_cast<std::int32_t>(objects.size())
             ? objects[static_cast<std::size_t>(which)]
             : nullptr;
}

std::int32_t GetObjectA(HGDIOBJ object, std::int32_t size, void* record) {
  const auto lock = lockGdi();
  // find checks the kind, so at most one of these matches. Palettes, regions and stale handles end
  // at 0.
  if (const auto* bitmap = find<BitmapObject>(object)) return giveBitmap(*bitmap, size, record);
  if (const auto* font = find<FontObject>(object)) return giveRecord(font->font, size, record);
  if (const auto* pen = find<PenObject>(object)) return giveRecord(pen->pen, size, record);
  if (const auto* brush = find<BrushObject>(object)) return giveRecord(brush->brush, size, record);
  return 0;
}

// ---- Pens, brushes and system colours

HPEN CreatePen(std::int32_t style, std::int32_t, COLORREF color) {
  const auto lock = lockGdi();
  return addObject<HPEN>(makePen(style, color));
}

HBRUSH CreateSolidBrush(COLORREF color) {
  const auto lock = lockGdi();
  return addObject<HBRUSH>(makeBrush(BS_SOLID, color));
}

/// By SystemColor. Menus and buttons share the grey that dialogs and their items count on.
static constinit std::array<std::uint32_t, 25> systemColors = {
    0xCCCCCC, 0x56707F, 0x2F5F93, 0xA9B1B9, 0xC0C0C0, 0xFFFFFF, 0x262E36, 0x000000, 0x000000,
    0xFFFFFF, 0xC0C0C0, 0xC0C0C0, 0x808080, 0x2F5F93, 0xFFFFFF, 0xC0C0C0, 0x808080, 0x808080,
    0x000000, 0x40484F, 0xFFFFFF, 0x484E54, 0xE8EAEC, 0x000000, 0xFFFFE1};

COLORREF GetSysColor(std::int32_t which) {
  const auto lock = lockGdi();
  // A negative index turns into a huge one and fails the range check.
  const auto index = static_cast<std::size_t>(which);
  // The table holds 0xRRGGBB, a COLORREF has red lowest: 0x56707F is answered as 0x7F7056.
  return index < systemColors.size() ? swapColor(systemColors[index]) : 0;
}

// The caller must hold the lock, since the table and the brush are written outside the locks taken
// by the inner calls.
void changeSystemColor(SystemColor which, std::uint32_t color) {
  systemColors[static_cast<std::size_t>(which)] = color & 0xFFFFFF;
  // The brush is changed in place, so its handle stays the same and contexts that have it selected
  // get the new colour.
  find<BrushObject>(GetSysColorBrush(which))->brush.lbColor = GetSysColor(which);
}

HBRUSH GetSysColorBrush(std::int32_t which) {
  const auto lock = lockGdi();
  static std::array<HGDIOBJ, systemColors.size()> brushes{};
  const auto index = static_cast<std::size_t>(which);
  if (index >= brushes.size()) return nullptr;
  // Made on first request and then kept. Being stock, it survives DeleteObject, so the cached
  // handle stays valid.
  if (!brushes[index]) brushes[index] = addStock(makeBrush(BS_SOLID, GetSysColor(which)));
  return static_cast<HBRUSH>(brushes[index]);
}

}  // namespace lumenfold::platform
