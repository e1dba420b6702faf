// What is behind GDI's handles. One lock guards all of it; every service takes the lock first.
#pragma once

#include <lumenfold/platform/gdi.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "platform/gdi/raster.h"

namespace lumenfold::platform {

/// A thread may lock it several times over. Those who wait come in one after the other, also while
/// another one locks and unlocks it without a pause.
class GdiMutex {
 public:
  void lock();
  void unlock();
  bool isNested() const { return levels_ > 1; }  // for who has it

 private:
  std::mutex next_;  // who is to get the other
  std::mutex taken_;
  std::atomic<std::thread::id> owner_;
  int levels_ = 0;
};
using GdiLock = std::unique_lock<GdiMutex>;

[[nodiscard]] GdiLock lockGdi();

/// An area as rectangles in bands, from top to bottom, each from left to right. Neighbouring bands
/// differ, so that equal areas are equal lists.
class Region {
 public:
  Region() = default;
  explicit Region(const RECT& rectangle) {
    if (!isEmpty(rectangle)) rectangles_.push_back(rectangle);
  }
  static Region combine(const Region& first, const Region& second, std::int32_t how);

  std::span<const RECT> rectangles() const { return rectangles_; }
  RECT box() const;
  std::int32_t kind() const;  // NULLREGION, SIMPLEREGION or COMPLEXREGION
  void offset(std::int32_t x, std::int32_t y);
  friend bool operator==(const Region&, const Region&) = default;

 private:
  std::vector<RECT> rectangles_;
};

// ---- Objects

enum class Kind : std::uint8_t {
  bitmap,
  pen,
  brush,
  font,
  palette,
  region,
  context,
  window,
  cursor,
  menu,
  block,
  drop,
};

struct Object {
  explicit Object(Kind objectKind) : kind(objectKind) {}
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;
  virtual ~Object() = default;
  const Kind kind;
  bool stock = false;      // never deleted
  void* handle = nullptr;  // the one it was given, also when that is deleted already
};

template <Kind ownKind>
struct ObjectOf : Object {
  static constexpr Kind itsKind = ownKind;
  ObjectOf() : Object(ownKind) {}
};

struct BitmapObject : ObjectOf<Kind::bitmap> {
  BitmapObject() = default;
  BitmapObject(int width, int height, const PixelLayout& layout, bool bottomUp);
  void describe(int width, int height, const PixelLayout& layout, bool bottomUp,
                std::uint8_t* bits);
  std::unique_ptr<std::uint8_t[]> memory;  // none when the pixels are somebody else's
  Raster raster;
  ColorTable colors;
  BITMAPINFOHEADER header;
  bool isSection = false;  // its memory is the caller's too
};

struct PenObject : ObjectOf<Kind::pen> {
  LOGPEN pen{};
};

struct BrushObject : ObjectOf<Kind::brush> {
  LOGBRUSH brush{};
};

struct FontObject : ObjectOf<Kind::font> {
  LOGFONTA font;
};

struct PaletteObject : ObjectOf<Kind::palette> {
  std::vector<PALETTEENTRY> entries;
  std::vector<std::uint8_t> places;  // in the hardware palette, once realised
};

struct RegionObject : ObjectOf<Kind::region> {
  Region region;
};

struct PrintJob;

struct ContextObject : ObjectOf<Kind::context> {
  std::shared_ptr<BitmapObject> bitmap;  // of a memory or printer context
  std::shared_ptr<PrintJob> printJob;    // of a printer context
  HWND window = nullptr;                 // of a window's context
  bool withFrame = false, overChildren = false;

  std::shared_ptr<PenObject> pen;
  std::shared_ptr<BrushObject> brush;
  std::shared_ptr<FontObject> font;
  std::shared_ptr<PaletteObject> palette;

  std::optional<Region> clip;  // in the context's coordinates
  POINT position{};
  COLORREF textColor = 0;
  COLORREF backColor = RGB(255, 255, 255);
  std::int32_t backMode = OPAQUE;
  std::int32_t drawMode = R2_COPYPEN;
  std::int32_t stretchMode = BLACKONWHITE;
  std::int32_t graphicsMode = GM_COMPATIBLE;
  std::uint32_t textAlign = TA_LEFT;
  XFORM transform;
  bool paletteInBackground = false;

  // Where it draws now: kept until windows or the clip region change.
  POINT origin{};
  Region drawable;
  std::uint32_t drawableOf = 0;  // the arrangement it was worked out for; 0: none
};

// ---- Handles

/// Numbers above 0xFFFF that are not given out again soon, so that stale ones are refused.
class HandleTable {
 public:
  void* add(std::shared_ptr<Object> object);
  const std::shared_ptr<Object>& operator[](const void* handle) const;  // null when stale
  void remove(const void* handle);
  std::size_t count() const { return slots_.size() - 1 - free_.size(); }

 private:
  struct Slot {
    std::shared_ptr<Object> object;
    std::uintptr_t generation = 1;
  };
  std::vector<Slot> slots_{1};
  std::vector<std::size_t> free_;
};

/// Under the lock only.
HandleTable& handles();

/// The object behind a handle when it is of the kind asked for. The pointer is good as long as the
/// lock is held and the handle is not deleted.
template <typename Type>
Type* find(const void* handle) {
  Object* object = handles()[handle].get();
  return object && object->kind == Type::itsKind ? static_cast<Type*>(object) : nullptr;
}

template <typename Type>
std::shared_ptr<Type> share(const void* handle) {
  return find<Type>(handle) ? std::static_pointer_cast<Type>(handles()[handle]) : nullptr;
}

template <typename Handle>
Handle addObject(std::shared_ptr<Object> object) {
  return static_cast<Handle>(handles().add(std::move(object)));
}

// ---- Drawing

/// What a context draws to. The rectangles are in the raster's coordinates.
struct Canvas {
  const Raster& raster;
  POINT origin;
  std::span<const RECT> clip;
  RECT place(const RECT& r) const {
    return {r.left + origin.x, r.top + origin.y, r.right + origin.x, r.bottom + origin.y};
  }
};
Canvas canvasOf(ContextObject& context);

/// A colour as 0xRRGGBB; palette indices are looked up.
std::uint32_t colorOf(const ContextObject& context, COLORREF color);

/// The pixel that shows a colour on the context's raster.
std::uint32_t pixelOf(const ContextObject& context, const Raster& raster, COLORREF color);

/// The colour of a brush handle, a system colour index + 1 among them; none for a null brush.
std::optional<COLORREF> brushColor(HBRUSH brush);

/// The colour is 0xRRGGBB; its brush follows.
void changeSystemColor(SystemColor which, std::uint32_t color);

constexpr std::uint32_t colorOf(const PALETTEENTRY& entry) {
  return static_cast<std::uint32_t>(entry.peRed) << 16 | entry.peGreen << 8 | entry.peBlue;
}

constexpr COLORREF swapColor(std::uint32_t color) {  // between 0xRRGGBB and a COLORREF
  return (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
}

/// A bitmap around the caller's pixels, or null when the header makes no sense.
std::shared_ptr<BitmapObject> bitmapOver(const BITMAPINFO& info, const void* bits);

/// A context with the stock objects selected, for the caller to give a bitmap or a window.
std::shared_ptr<ContextObject> makeContext();

}  // namespace lumenfold::platform
