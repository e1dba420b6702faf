// Choosing an effect: a decompressor that makes a picture of none, one or several sources. The
// library has none of its own; image_codecs.h has the requests that they answer.
//
//   EffectDialogNew(nullptr, description, 0, &dialog);
//   for (ErrorCode answer = 0; answer != effectDialogConfirmed && answer != cancelledError;) {
//     EventWaitNext(eventMask::all, &event, 6, nullptr);
//     answer = EffectDialogHandleEvent(&event, dialog);
//   }
//   EffectDialogDispose(dialog);  // the description has the choice now
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/components.h>
#include <lumenfold/events.h>

namespace lumenfold {

inline constexpr std::uint32_t decompressorIsEffect = 0x40000;  // a component flag

/// In an effect's description, with id 1: its subtype in the host's byte order, or 0 for none.
inline constexpr FourCharacterCode effectTypeAtom = "what"_4cc;
/// In a description of its parameters, with id 1: how many sources it takes, big-endian.
inline constexpr FourCharacterCode effectSourceCountAtom = "srcs"_4cc;

// ---- Lists: two atoms at each index, the name's characters and the subtype in the host's order

inline constexpr FourCharacterCode effectListName = "name"_4cc, effectListType = "type"_4cc;
inline constexpr std::int32_t anySourceCount = -1;      // as both limits
inline constexpr std::uint32_t effectListWithNone = 1;  // in front, with type 0
/// Sorted by name. The container is the caller's.
inline constexpr Operation<2, 713,
                           ErrorCode(AtomContainer* out, std::int32_t fewestSources,
                                     std::int32_t mostSources, std::uint32_t flags)>
    EffectListNew;

/// Passes CodecQueryEffectDescription on; 0 when the effect doesn't know it.
inline constexpr Operation<2, 722, ErrorCode(AtomContainer description, std::int32_t* out)>
    EffectDescriptionQuery;
inline constexpr ComponentRequest<0x305, std::int32_t(AtomContainer description, std::int32_t* out)>
    CodecQueryEffectDescription;

// ---- The dialog, which runs in the client's event loop

struct EffectDialog;

/// A null list is that of all effects; noCodecError when it is empty. The description must outlive
/// the dialog. The options go to the effects.
inline constexpr Operation<2, 714,
                           ErrorCode(AtomContainer list, AtomContainer description, Word options,
                                     EffectDialog** out)>
    EffectDialogNew;
/// Besides it answers 0, cancelledError, and unsupportedFeatureError for somebody else's event.
inline constexpr ErrorCode effectDialogConfirmed = -8986;
inline constexpr Operation<2, 715, ErrorCode(ToolboxEvent*, EffectDialog*)> EffectDialogHandleEvent;
/// Writes the choice into the description, if it was confirmed.
inline constexpr Operation<2, 716, ErrorCode(EffectDialog*)> EffectDialogDispose;

/// Kept for every effect that is chosen later, in one of ten slots.
struct EffectSavedValue {
  std::int32_t slot;
  Word value;
};
/// Has the dialog take an update or activate event, while an effect runs a loop of its own.
using EffectWindowEventProc = void (*)(ToolboxEvent*);

/// What an effect is told, and the value.
namespace effectAction {
inline constexpr std::int32_t commit = 1;  // into the description that it has
inline constexpr std::int32_t setSecondMenu = 2, setEditMenu = 3;  // the address of a 16-bit id
inline constexpr std::int32_t getParameters = 4;                   // a container to fill
inline constexpr std::int32_t announceDialog = 5;                  // 4
inline constexpr std::int32_t saveValue = 6;     // the address of an EffectSavedValue
inline constexpr std::int32_t setEventProc = 7;  // an EffectWindowEventProc
inline constexpr std::int32_t setTitle = 8;      // a counted text
inline constexpr std::int32_t getPageMenu = 9;   // a MenuHandle*, for a menu of the menu list
inline constexpr std::int32_t showPage = 10;     // an item of that menu
inline constexpr std::int32_t showMessage = 11;  // a counted text; the dialog does it alone
}  // namespace effectAction
inline constexpr Operation<2, 717, ErrorCode(EffectDialog*, std::int32_t action, Word value)>
    EffectDialogHandleItem;

}  // namespace lumenfold
