// What start-up and the list component need of the list manager.
#pragma once

#include <lumenfold/lists.h>

namespace lumenfold {

/// At start-up and shut-down: their records go with the heap, their instances with the components.
void forgetLists();

/// What the list box's edges take off the view's width and height.
inline constexpr int listEdges = 6;

/// Null when it has none.
ListNotifyProc notifyProcOf(ListHandle list);

/// The built-in definitions (cell_definitions.cpp).
std::int32_t textCellDefinition(std::int16_t message, bool selected, const Rectangle*, ListCell,
                                std::int16_t dataOffset, std::int16_t dataLength, ListHandle);
std::int32_t pictureCellDefinition(std::int16_t message, bool selected, const Rectangle*, ListCell,
                                   std::int16_t dataOffset, std::int16_t dataLength, ListHandle);

}  // namespace lumenfold
