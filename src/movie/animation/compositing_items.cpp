// The items of a compositing world: their properties, their drawing, and what a point hits.
#include <lumenfold/codec_search.h>
#include <lumenfold/errors.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/shapes.h>

#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "movie/animation/compositing.h"

namespace lumenfold {
namespace {

// Keeps the items of a compositing world, each with a decompression sequence that draws into the
// world's back buffer, or into its background for items on the background layer. A property change
// is stored, passed to the sequence where that matters, and then usually noted by marking the
// tiles that the item covered and those that it covers now. Background items are drawn at that
// moment; the others wait for the world's update, which calls `draw`. Hit tests compare against
// the area noted last, and for a precise answer ask the item's codec.
constexpr FourCharacterCode refractingCodecType = "glas"_4cc;

// An item without a description has an empty image. For a turned image this is the upright box
// around it, so it includes corners where nothing shows.
Rectangle boundsOf(const CompositingItem& item) {
  Rectangle bounds = item.image;
  MapShortRect(&item.matrix, &bounds, nullptr);
  return bounds;
}

// Sequences start with ditherCopy, so this has to follow each start as well as each change of the
// mode.
void applyMode(const CompositingItem& item) {
  SequenceSetTransferMode(item.sequence.get(), static_cast<std::int16_t>(item.mode.transferMode),
                          &item.mode.color);
}

/// An item whose sequence doesn't start is not drawn.
void startSequence(CompositingItem& item) {
  constexpr std::uint32_t options = sequenceOption::allowMaskBits | sequenceOption::cacheDeviceClip;
  // The old sequence goes first. If anything below fails, the item is left without one, and `draw`
  // then does nothing.
  item.sequence.reset();
  const ImageDescription* const described = item.description ? *item.description : nullptr;
  // The order is top, left, bottom, right: an image 640 wide and 480 high gives {0, 0, 480, 640}.
  item.image = described ? Rectangle{0, 0, described->height, described->width} : Rectangle{};
  item.refracts = described && described->codecType == refractingCodecType;

  // A world with just a colour has no background port, so its background items get no sequence.
  DrawingPort* const port = item.isBackground() ? item.world.background : item.world.backBuffer;
  ImageSequence sequence = nullptr;
  if (!described || !port ||
      StartDecompressionSequence(&sequence, item.description, port, nullptr, nullptr, &item.matrix,
                                 ditherCopy, nullptr, 0, normalQuality, CodecChoiceAny))
    return;
  item.sequence.reset(sequence);
  applyMode(item);
  SequenceSetFlags(sequence, options, options);
}

// The world's update copies from the background but skips these items, so they must be drawn as
// soon as they change. One that can't be drawn has its area filled with the background colour
// instead.
void drawIntoBackground(const CompositingItem& item) {
  if (item.visible && item.data && item.sequence) {
    item.draw();
    return;
  }
  const CurrentPortScope scope;
  // The port is set before the colour is read, because the foreground colour belongs to the
  // current port.
  SetCurrentPortAndDevice(item.world.background, nullptr);
  RGBTriple before;
  GetForegroundRGB(&before);
  SetForegroundRGB(&item.world.backgroundColor);
  PaintRectangle(&item.area);
  SetForegroundRGB(&before);
}

/// Where it was, and where it is now.
void noteChange(CompositingItem& item) {
  // The exchange stores the new area and hands back the old one. An item moved from columns 0-50
  // to 30-80 thus marks both spans, and what it uncovers is drawn again too.
  item.world.invalidate(std::exchange(item.area, boundsOf(item)));
  item.world.invalidate(item.area);
  if (item.isBackground() && item.world.background) drawIntoBackground(item);
}

// ---- Making and ending

ErrorCode newItem(CompositingItem** out, CompositingWorld* world, ImageDescription** description,
                  const void* data, const TransformMatrix* matrix, bool visible,
                  std::int16_t layer) {
  if (out) *out = nullptr;
  // Description and data must come together or both be missing; one without the other is refused.
  if (!out || !world || !description != !data) return parameterError;
  *out = new (std::nothrow) CompositingItem{.world = *world,
                                            .description = description,
                                            .data = data,
                                            .matrix = matrix ? *matrix : identityMatrix,
                                            .visible = visible,
                                            .layer = layer};
  if (!*out) return memoryFullError;
  // From here the world owns the item, and the caller's pointer is borrowed.
  world->items.emplace_back(*out);
  // This must precede noteChange, which maps the image rectangle set here. A sequence that fails
  // to start doesn't fail the call: the item exists but isn't drawn.
  startSequence(**out);
  noteChange(**out);
  return noError;
}

void disposeItem(CompositingItem* item) {
  if (!item) return;
  // The area is read before the next line destroys the item together with its sequence.
  item->world.invalidate(item->area);
  std::erase_if(item->world.items, [item](const auto& each) { return each.get() == item; });
}

void disposeItems(CompositingWorld* world) {
  while (world && !world->items.empty()) disposeItem(world->items.back().get());
}

void invalidateItem(CompositingItem* item) {
  if (item) noteChange(*item);
}

// ---- Properties

/// Answers whether that is a change.
template <typename Value>
bool assign(Value& field, const std::type_identity_t<Value>& value) {
  // The value has been stored already when the comparison with the old one is made. Its type comes
  // from the field alone, so arguments convert to it.
  return std::exchange(field, value) != value;
}

// Depending on the property, the word holds the value itself or a pointer to it. Setting an equal
// value returns early and marks no tiles.
ErrorCode setProperty(CompositingItem* item, std::int32_t property, Word value) {
  if (!item) return parameterError;
  const bool wasBackground = item->isBackground();
  switch (property) {
    case itemProperty::matrix:
      if (!assign(item->matrix, value ? *fromWord<const TransformMatrix*>(value) : identityMatrix))
        return noError;
      SequenceSetMatrix(item->sequence.get(), &item->matrix);
      break;
    case itemProperty::description:
      // Handles are compared, not their contents, so a description edited in place counts as no
      // change.
      if (!assign(item->description, fromWord<ImageDescription**>(value))) return noError;
      startSequence(*item);
      break;
    case itemProperty::data:
      if (!assign(item->data, fromWord<const void*>(value))) return noError;
      // The old size belonged to the old data. Callers must therefore set the data first and its
      // size second; the other way round, the size is lost.
      item->dataSize = 0;
      ++item->dataVersion;
      break;
    case itemProperty::visible:
      if (!assign(item->visible, fromWord<std::uint8_t>(value))) return noError;
      break;
    case itemProperty::layer:
      if (!assign(item->layer, fromWord<std::int16_t>(value))) return noError;
      // Only crossing to or from the background layer changes the port that the sequence draws
      // into. Other moves just alter the sorting in backToFront.
      if (item->isBackground() != wasBackground) startSequence(*item);
      break;
    case itemProperty::mode:
      // Unlike a null matrix, which means identity, a null mode is an error.
      if (!value) return parameterError;
      if (!assign(item->mode, *fromWord<const CompositingMode*>(value))) return noError;
      applyMode(*item);
      break;
    case itemProperty::dataSize:
      // A new size alone marks nothing for ordinary items, which use it when next drawn. A
      // background item goes on to noteChange and is drawn now.
      if (!assign(item->dataSize, fromWord<std::int32_t>(value)) || !wasBackground) return noError;
      break;
    default:
      return compositingItemKindError;
  }
  noteChange(*item);
  return noError;
}

// `out` needs room for the whole value. The matrix and the mode are copied out in full, although
// setProperty takes pointers to them.
ErrorCode getProperty(CompositingItem* item, std::int32_t property, void* out) {
  if (!item || !out) return parameterError;
  const auto give = [out](const auto& value) {
    std::memcpy(out, &value, sizeof value);
    return noError;
  };
  switch (property) {
    case itemProperty::matrix:
      return give(item->matrix);
    case itemProperty::description:
      return give(item->description);
    case itemProperty::data:
      return give(item->data);
    case itemProperty::visible:
      return give(item->visible);
    case itemProperty::layer:
      return give(item->layer);
    case itemProperty::mode:
      return give(item->mode);
    case itemProperty::dataSize:
      return give(item->dataSize);
    default:
      return compositingItemKindError;
  }
}

// ---- Hit tests

bool namesTest(std::uint32_t flags) { return flags & (hitTestFlag::bounds | hitTestFlag::precise); }

bool isHit(const CompositingItem& item, std::uint32_t flags, PointVH point) {
  if (!item.visible && !(flags & hitTestFlag::invisibleToo)) return false;
  // Items are placed in the buffer, so a point in the destination is taken back there first.
  if (flags & hitTestFlag::inDestination) MapShortPoints(&item.world.inverse, &point, 1);
  if (!isInside(point, item.area)) return false;
  if (!(flags & hitTestFlag::precise)) return true;

  TransformMatrix inverse = identityMatrix;
  InvertMatrix(&item.matrix, &inverse);
  // From the buffer into the image: with an item moved 100 right and 50 down, the point at column
  // 120, row 60 becomes column 20, row 10.
  MapShortPoints(&inverse, &point, 1);
  std::int32_t hit = 0;
  const bool codecKnows = item.data && HitTestSequenceDataWithFlags(
                                           item.sequence.get(), item.data, item.dataSize, point,
                                           &hit, static_cast<std::int32_t>(flags)) == noError;
  // Without data, or when the codec gives an error, the image's rectangle decides. That still
  // rules out the empty corners of a turned item, which its area includes.
  return codecKnows ? hit != 0 : isInside(point, item.image);
}

ErrorCode hitTestItem(CompositingItem* item, std::uint32_t flags, PointVH point,
                      std::uint8_t* hit) {
  if (!item || !hit || !namesTest(flags) || !item->description) return parameterError;
  *hit = isHit(*item, flags, point);
  return noError;
}

ErrorCode hitTestWorld(CompositingWorld* world, std::uint32_t flags, PointVH point,
                       CompositingItem** out) {
  if (!world || !out || !namesTest(flags)) return parameterError;
  const std::vector<CompositingItem*> order = world->backToFront();
  // The order runs from back to front, so searching it in reverse finds the frontmost item. No hit
  // gives null and no error.
  const auto found = std::find_if(order.rbegin(), order.rend(), [&](const CompositingItem* item) {
    return isHit(*item, flags | hitTestFlag::inDestination, point);
  });
  *out = found == order.rend() ? nullptr : *found;
  return noError;
}

constexpr Implementation operations[] = {
    implements<CompositingItemNew, newItem>(),
    implements<CompositingItemDispose, disposeItem>(),
    implements<CompositingWorldDisposeItems, disposeItems>(),
    implements<CompositingItemInvalidate, invalidateItem>(),
    implements<CompositingItemSetProperty, setProperty>(),
    implements<CompositingItemGetProperty, getProperty>(),
    implements<CompositingItemHitTest, hitTestItem>(),
    implements<CompositingWorldHitTest, hitTestWorld>(),
};
const OperationList compositingItemOperations{operations};

}  // namespace

bool CompositingItem::draw() const {
  if (!visible || !data || !sequence) return false;
  FrameTimeRecord unscheduled{};
  unscheduled.recordSize = sizeof unscheduled;
  // The version starts at 1 and rises with each new data pointer, so new data has a different
  // frame number.
  unscheduled.frameNumber = dataVersion;
  std::uint16_t outFlags = 0;
  RunDecompressionFrameWithParams(sequence.get(), data, dataSize, 0, &outFlags, nullptr,
                                  &unscheduled);
  return outFlags & frameOutFlag::codecReported;
}

}  // namespace lumenfold
