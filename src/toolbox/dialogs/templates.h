// The resources that dialogs are made of, as they are once loaded: numbers in host order.
//
//   'DLOG'  bounds:8 frame:2 visible:1 -:1 closeBox:1 -:5 items:2 title [even] [position:2]
//   'ALRT'  bounds:8 items:2 stages:2 (big-endian, the first in the lowest nibble) [position:2]
//   'DITL'  count-1:2, then for each item  -:4 bounds:8 kind:1 length:1 data [even]
//   'CNTL'  bounds:8 value:2 visible:1 -:1 maximum:2 minimum:2 definition:2 -:4 title
//
// One that ends within its fixed part counts as missing; a text is cut where the data ends.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/resources.h>

#include <optional>
#include <string>
#include <vector>

namespace lumenfold {

struct DialogTemplate {
  Rectangle bounds;  // where its position code puts it
  std::int16_t frame;
  bool visible, closeBox;
  std::int16_t itemsId;
  std::string title;
  std::uint16_t positionCode = 0;
};
std::optional<DialogTemplate> readDialogTemplate(Handle resource);

struct AlertTemplate {
  Rectangle bounds;  // where its position code puts it
  std::int16_t itemsId;
  std::uint16_t stages;
};
std::optional<AlertTemplate> readAlertTemplate(Handle resource);

struct ItemTemplate {
  Rectangle bounds;
  std::int16_t kind;
  bool enabled;
  std::string data;  // a text, or a resource's id
};
using ItemTemplates = std::vector<ItemTemplate>;
std::optional<ItemTemplates> readItemTemplates(Handle resource);

/// What ControlCreate is given.
struct ControlTemplate {
  Rectangle bounds;
  std::int16_t definition;
  std::int16_t maximum = 1, minimum = 0, value = 0;
  bool visible = true;
  std::string title{};
};
/// Loads the 'CNTL' of an item that names one.
ControlTemplate controlTemplateOf(const ItemTemplate& item);

/// Reads a resource with one of the routines above, and frees it.
template <typename Read>
auto takeTemplate(FourCharacterCode type, std::int16_t id, Read read) {
  const Handle resource = LoadResourceById(type, id);
  auto found = read(resource);
  if (resource) FreeResourceHandle(resource);
  return found;
}

}  // namespace lumenfold
