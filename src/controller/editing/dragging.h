// Drag and drop. This system has no drag service, so nothing happens until somebody gives one.
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/movies.h>

#include <algorithm>
#include <cstring>
#include <functional>

#include "controller/state.h"

namespace lumenfold::controller {

/// One form in which an item can be had.
struct Flavor {
  FourCharacterCode type;
  std::uint32_t flags = 0;
  std::vector<std::uint8_t> data;  // of a drag that goes out: none until it is asked for
};
using DragItem = std::vector<Flavor>;

/// Null when the item has no such flavour.
inline const Flavor* flavorOf(const DragItem& item, FourCharacterCode type) {
  const auto found = std::ranges::find(item, type, &Flavor::type);
  return found == item.end() ? nullptr : &*found;
}

/// None also when the flavour is too short for it.
template <typename Record>
std::optional<Record> recordIn(const DragItem& item, FourCharacterCode type) {
  const Flavor* flavor = flavorOf(item, type);
  if (!flavor || flavor->data.size() < sizeof(Record)) return std::nullopt;
  Record record;
  std::memcpy(&record, flavor->data.data(), sizeof record);
  return record;
}

inline constexpr FourCharacterCode fileFlavor = "hfs "_4cc, promiseFlavor = "phfs"_4cc,
                                   promisedMovieFlavor = "lfim"_4cc;

struct FileFlavor {
  FourCharacterCode type, creator;
  std::uint16_t flags;
  FileSpec file;
};
#pragma pack(push, 2)
/// The promised flavour holds a FileSpec.
struct PromiseFlavor {
  FourCharacterCode type, creator;
  std::uint16_t flags;
  FourCharacterCode promised;
};
#pragma pack(pop)

struct IncomingDrag {
  std::vector<DragItem> items;
  PointVH pointer;            // global
  bool hasLeftSender = true;  // it has been outside the window that it came from
};

enum class DragMessage { enterHandler = 1, enterWindow, inWindow, leaveWindow, leaveHandler };

struct DropTarget {
  std::function<ErrorCode(DragMessage, const IncomingDrag&)> track;
  std::function<ErrorCode(const IncomingDrag&)> receive;
};

struct OutgoingDrag {
  DragItem item;
  ScanRegion** outline;  // global; its box is the item's
  /// Adds the flavour, and any that belongs to it. The folder is where it was dropped, or null.
  std::function<ErrorCode(FourCharacterCode, const FileSpec* folder, DragItem& out)> send;
};

class DragService {
 public:
  virtual ~DragService() = default;
  virtual ErrorCode addTarget(DrawingPort* window, const void* owner, DropTarget) = 0;
  virtual void removeTarget(DrawingPort* window, const void* owner) = 0;
  /// Waits until the mouse has moved far enough from the global point, or is up.
  virtual bool beginsDrag(PointVH) = 0;
  /// For the next drag. Both are global.
  virtual ErrorCode setImage(PixelMap**, ScanRegion** mask, std::uint32_t flags) = 0;
  virtual void track(const ToolboxEvent& click, const OutgoingDrag&) = 0;
  /// Marks where a drop would go, in the current port: within the rectangle, or around it.
  virtual void showHighlight(const Rectangle&, bool /*inside*/) {}
  virtual void hideHighlight() {}
};

/// Null while there is none.
extern DragService* dragService;

/// Only where the capability 'drag' says that there is a service.
void enableDragging(Controller& c, bool enabled);
/// Null: in none.
void acceptDropsIn(Controller& c, DrawingPort* window);
void dragOut(Controller& c, const ToolboxEvent& click);

using HeldMovie = std::unique_ptr<MovieRecord*, DisposedBy<MovieDispose>>;

}  // namespace lumenfold::controller
