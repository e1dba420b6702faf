// Services that this system doesn't have: help tips, drag and drop, and other writing systems than
// one, number 0, that runs from left to right. Their operations answer so and change nothing.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

// Help tips: never shown, always off
inline constexpr Operation<0x0a, 2, ErrorCode(Word, Word, Word, Word, Word, Word, Word)>
    ShowHelpTip;
inline constexpr Operation<0x0a, 4, ErrorCode()> RemoveHelpTip;
inline constexpr Operation<0x0a, 6, bool()> IsHelpTipShown;
inline constexpr Operation<0x0a, 7, bool()> AreHelpTipsOn;

// Drag and drop: nothing ever arrives. Outs stay as they are.
using DropProc = ErrorCode (*)();
inline constexpr Operation<0x0d, 1, ErrorCode(DropProc, DrawingPort*, Word reference)>
    AddDropTargetTracker;
inline constexpr Operation<0x0d, 2, ErrorCode(DropProc, DrawingPort*, Word reference)>
    AddDropTargetReceiver;
inline constexpr Operation<0x0d, 3, ErrorCode(DropProc, DrawingPort*)> RemoveDropTargetTracker;
inline constexpr Operation<0x0d, 4, ErrorCode(DropProc, DrawingPort*)> RemoveDropTargetReceiver;
inline constexpr Operation<0x0d, 16, ErrorCode(Word drag, std::uint16_t* count)> CountDroppedItems;
inline constexpr Operation<0x0d, 17, ErrorCode(Word drag, std::uint16_t index, Word* item)>
    GetDroppedItemRef;
inline constexpr Operation<0x0d, 18, ErrorCode(Word drag, Word item, std::uint16_t* count)>
    CountItemFlavors;
inline constexpr Operation<
    0x0d, 19, ErrorCode(Word drag, Word item, std::uint16_t index, FourCharacterCode* type)>
    GetItemFlavorType;
inline constexpr Operation<0x0d, 20,
                           ErrorCode(Word drag, Word item, FourCharacterCode, std::uint32_t* flags)>
    GetDroppedFlavorFlags;
inline constexpr Operation<0x0d, 21,
                           ErrorCode(Word drag, Word item, FourCharacterCode, std::int32_t* size)>
    GetDroppedFlavorSize;
inline constexpr Operation<0x0d, 22,
                           ErrorCode(Word drag, Word item, FourCharacterCode, void* data,
                                     std::int32_t* size, std::uint32_t offset)>
    GetDroppedFlavorData;
inline constexpr Operation<0x0d, 28, ErrorCode(Word drag, PointVH* mouse, PointVH* pinned)>
    GetDropMousePosition;
inline constexpr Operation<0x0d, 33, ErrorCode(Word drag)> BeginDropReceive;

// Writing systems
inline constexpr Operation<0x22, 1, std::int16_t()> GetSystemScriptCode;
inline constexpr Operation<0x22, 7, std::int16_t(std::int16_t font)> GetFontScriptCode;
inline constexpr Operation<0x22, 8, std::int32_t(std::int16_t selector)> GetTextServicesSetting;
inline constexpr Operation<0x22, 10, std::int32_t(std::int16_t script, std::int16_t verb)>
    GetScriptSetting;
inline constexpr Operation<0x22, 16, void*()> ScriptQueryReturnsNull;
/// Of a two-byte character: -1 its first byte, 1 its second one; 0 for a character of one byte.
inline constexpr Operation<0x22, 24, std::int16_t(const void* text, std::int16_t offset)>
    CharacterBoundaryTest;

}  // namespace lumenfold
