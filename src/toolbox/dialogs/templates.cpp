#include "toolbox/dialogs/templates.h"

#include <lumenfold/devices.h>

#include <array>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/globals.h"
#include "toolbox/loaded_reader.h"

namespace lumenfold {
namespace {

class TemplateReader : public LoadedReader {
 public:
  using LoadedReader::LoadedReader;

  /// A byte, and one that fills up.
  bool flag() { return field<std::array<std::uint8_t, 2>>()[0] != 0; }

  /// With the byte that brings what follows to an even offset.
  std::string text() {
    const std::size_t length = remaining() > 0 ? field<std::uint8_t>() : 0;
    std::string found(charactersOf(take(std::min(length, remaining()))));
    skip(std::min(position() % 2, remaining()));
    return found;
  }
  std::uint16_t positionCode() { return remaining() >= 2 ? field<std::uint16_t>() : 0; }
};

Rectangle centredOnScreen(const Rectangle& bounds) {
  const Rectangle screen = (*GetMainScreenDevice())->rect;
  return movedTo(bounds, (screen.left + screen.right) / 2 - widthOf(bounds) / 2,
                 (screen.top + screen.bottom) / 2 - heightOf(bounds) / 2);
}

Rectangle hangingInWindow(const Rectangle& bounds, ToolboxWindow* window) {
  constexpr int belowTop = 2, fromScreenEdge = 10;
  const Rectangle& area = window->portRect;
  PointVH middle{static_cast<std::int16_t>(area.top + belowTop),
                 static_cast<std::int16_t>((area.left + area.right) / 2)};
  const CurrentPortScope scope;
  SetCurrentPort(window);
  LocalToGlobalPoint(&middle);
  const auto onScreen = [](int edge) { return edge < 0 ? fromScreenEdge : edge; };
  return movedTo(bounds, onScreen(middle.h - widthOf(bounds) / 2), onScreen(middle.v));
}

Rectangle positioned(const Rectangle& bounds, std::uint16_t code) {
  using namespace dialogPosition;
  if (code == centred || code == centredAlert || code == centredToo) return centredOnScreen(bounds);
  ToolboxWindow* const first = globals().windowList;
  return code == atFrontWindow && first ? hangingInWindow(bounds, first) : bounds;
}

std::optional<ControlTemplate> readControlTemplate(Handle resource) {
  TemplateReader in(resource);
  ControlTemplate control{};
  control.bounds = in.field<Rectangle>();
  control.value = in.word();
  control.visible = in.flag();
  control.maximum = in.word();
  control.minimum = in.word();
  control.definition = in.word();
  in.skip(4);
  if (in.failed()) return {};
  control.title = in.text();
  return control;
}

}  // namespace

std::optional<DialogTemplate> readDialogTemplate(Handle resource) {
  TemplateReader in(resource);
  DialogTemplate dialog{};
  dialog.bounds = in.field<Rectangle>();
  dialog.frame = in.word();
  dialog.visible = in.flag();
  dialog.closeBox = in.flag();
  in.skip(4);
  dialog.itemsId = in.word();
  if (in.failed()) return {};
  dialog.title = in.text();
  dialog.positionCode = in.positionCode();
  dialog.bounds = positioned(dialog.bounds, dialog.positionCode);
  return dialog;
}

std::optional<AlertTemplate> readAlertTemplate(Handle resource) {
  TemplateReader in(resource);
  AlertTemplate alert{};
  alert.bounds = in.field<Rectangle>();
  alert.itemsId = in.word();
  alert.stages = BigEndianReader(in.take(2)).u16();
  if (in.failed()) return {};
  alert.bounds = positioned(alert.bounds, in.positionCode());
  return alert;
}

std::optional<ItemTemplates> readItemTemplates(Handle resource) {
  TemplateReader in(resource);
  const int count = in.word() + 1;
  if (in.failed()) return {};
  ItemTemplates items;
  while (std::ssize(items) < count) {
    in.skip(4);
    const auto bounds = in.field<Rectangle>();
    const auto kind = in.field<std::uint8_t>();
    if (in.failed() || in.remaining() == 0) break;
    items.push_back({bounds, static_cast<std::int16_t>(kind & ~itemKind::disabled),
                     !(kind & itemKind::disabled), in.text()});
  }
  return items;
}

ControlTemplate controlTemplateOf(const ItemTemplate& item) {
  namespace definition = controlDefinition;
  const auto titled = [&item](std::int16_t id, std::int16_t maximum = 1) {
    return ControlTemplate{
        .bounds = item.bounds, .definition = id, .maximum = maximum, .title = item.data};
  };
  std::int16_t id = 0;
  std::memcpy(&id, item.data.data(), item.data.size() >= sizeof id ? sizeof id : 0);
  switch (item.kind) {
    case itemKind::button:
      return titled(definition::pushButton);
    case itemKind::checkBox:
      return titled(definition::checkBox);
    case itemKind::radioButton:
      return titled(definition::radioButton);
    case itemKind::staticText:
      return titled(definition::staticText, 0);
    case itemKind::rightAlignedText:
      return titled(definition::staticText);
    case itemKind::editText:
      return titled(definition::editText);
    case itemKind::icon:
      return {item.bounds, definition::icon, id};
    case itemKind::picture:
      return {item.bounds, definition::picture, id};
    case itemKind::control:
      if (auto control = readControlTemplate(LoadResourceById("CNTL"_4cc, id))) {
        control->bounds = movedTo(control->bounds, item.bounds.left, item.bounds.top);
        return *control;
      }
      [[fallthrough]];
    default:
      return {item.bounds, definition::userItem};
  }
}

}  // namespace lumenfold
