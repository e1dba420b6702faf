/*
 * Finds the installed effect components, hands them out as a name-sorted atom list and reads such
 * a list back into records. Effect::open is the common step: it opens a component and fetches its
 * parameter atoms, from which takesSources reads the source count and showAboutBox the texts and
 * picture. The list's writer and reader depend on each other, since an effect's name and type are
 * paired only by their position among the atoms of their kind. The message alert and the picture
 * for "None" work on resources instead and need no open effect.
 */
#include "movie/dialogs/effects.h"

#include <lumenfold/dialog_utilities.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/pictures.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/text_edit.h>

#include "components/answers.h"
#include "components/component_names.h"
#include "components/searching.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "movie/dialogs/texts.h"
#include "storage/contained_atoms.h"
#include "storage/native_text.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/templates.h"

namespace lumenfold {
namespace {

// ---- Lists

bool takesSources(ComponentReference component, std::int32_t fewest, std::int32_t most) {
  // The effect is open only while this question is answered. One that fails to open, or whose
  // parameters hold no source count, is refused even when any count is wanted.
  Effect effect;
  if (effect.open(component)) return false;
  const auto count = storedNumberOfAtom(
      effect.parameters, childAtom(effect.parameters, rootAtom, effectSourceCountAtom));
  // The wildcard counts only when both limits carry it. With limits 1 and 2, an effect with 2
  // sources passes and one with 3 does not.
  const bool anyCount = fewest == anySourceCount && most == anySourceCount;
  return count && (anyCount || (*count >= fewest && *count <= most));
}

std::vector<ListedEffect> findEffects(std::int32_t fewest, std::int32_t most) {
  std::vector<ListedEffect> found;
  for (const ComponentReference each :
       matchingComponents({decompressorType, 0, 0, decompressorIsEffect, decompressorIsEffect})) {
    if (!takesSources(each, fewest, most)) continue;
    const ListedEffect effect{nameOfComponent(each), descriptionOf(each).subtype};
    // Each effect goes in front of the first listed one whose name does not come before its own,
    // so the list is in order after every step and needs no sort at the end.
    const auto place = std::find_if(found.begin(), found.end(), [&](const ListedEffect& listed) {
      return !namesAscend(listed.name, effect.name);
    });
    found.insert(place, effect);
  }
  return found;
}

ErrorCode newList(AtomContainer* out, std::int32_t fewest, std::int32_t most, std::uint32_t flags) {
  constexpr std::int16_t noneTextId = -19099;
  if (!out) return parameterError;
  *out = nullptr;
  std::vector<ListedEffect> effects = findEffects(fewest, most);
  // This entry goes in after the search so that it heads the list whatever its name. Its type 0 is
  // also what effectTypeOf returns for a description without an effect.
  if (flags & effectListWithNone)
    effects.insert(effects.begin(), {LibraryResourcesScope().text(noneTextId, 1), 0});

  OwnedHandle list;
  ErrorCode error = AtomContainerNew(list.place());
  // Once an insertion has failed, later calls do nothing, so the first error is the one returned.
  // Names are stored by length, without a terminating zero.
  const auto append = [&](FourCharacterCode type, const void* data, std::size_t size) {
    if (!error)
      error = AtomInsertChild(list, rootAtom, type, 0, 0, static_cast<std::int32_t>(size), data,
                              nullptr);
  };
  for (const ListedEffect& each : effects) {
    append(effectListName, each.name.data(), each.name.size());
    append(effectListType, &each.type, sizeof each.type);
  }
  // The caller gets the container only when it is complete; after an error *out stays null and the
  // list is still owned here.
  if (!error) *out = list.release();
  return error;
}

ErrorCode queryDescription(AtomContainer description, std::int32_t* out) {
  if (!out) return parameterError;
  *out = 0;
  const FourCharacterCode type = effectTypeOf(description);
  if (!type) return noError;
  InstanceReference instance = 0;
  if (const auto error = OpenFirstMatchingInstanceWithError(decompressorType, type, &instance))
    return errorOf(error);
  // The temporary owner lasts until the end of this statement, so the instance stays open
  // throughout the call.
  const std::int32_t answer =
      CodecQueryEffectDescription(OwnedInstance(instance), description, out);
  return answer == codecUnsupportedError || isUnanswered(answer) ? noError : errorOf(answer);
}

constexpr Implementation operations[] = {
    implements<EffectListNew, newList>(),
    implements<EffectDescriptionQuery, queryDescription>(),
};
const OperationList effectOperations{operations};

// ---- Messages

int heightOfText(std::string_view text, const Rectangle& area) {
  // Lays the text out in a temporary edit record as wide as the area, in the desktop port with
  // font and size 0. The port outlives this call, so both values are put back. Without an edit
  // record the result is 0, and the alert keeps its size.
  const CurrentPortScope scope;
  DrawingPort* const desktop = GetDesktopPort(nullptr);
  SetCurrentPort(desktop);
  const auto font = std::exchange(desktop->font, 0), size = std::exchange(desktop->textSize, 0);
  int height = 0;
  if (const TextEditHandle edit = TextEditNew(&area, &area)) {
    TextEditSetText(text.data(), static_cast<std::int32_t>(text.size()), edit);
    height = (*edit)->lineCount * (*edit)->lineHeight;
    const OwnedHandle characters(TextEditGetTextHandle(edit));
    TextEditDispose(edit);
  }
  desktop->font = font;
  desktop->textSize = size;
  return height;
}

/// In a loaded resource, where it may be misaligned.
void stretchRectangle(Handle resource, std::size_t at, int topBy, int bottomBy) {
  Rectangle bounds;
  std::memcpy(&bounds, &bytesOf(resource)[at], sizeof bounds);
  bounds.top = static_cast<std::int16_t>(bounds.top + topBy);
  bounds.bottom = static_cast<std::int16_t>(bounds.bottom + bottomBy);
  std::memcpy(&bytesOf(resource)[at], &bounds, sizeof bounds);
}

}  // namespace

std::vector<ListedEffect> readEffectList(AtomContainer list) {
  std::vector<ListedEffect> effects;
  // Atom indexes start at 1. The first missing name ends the list, while a missing type only gives
  // that entry the type 0.
  for (std::int32_t index = 1;
       const AtomReference name = childAtomAt(list, rootAtom, effectListName, index); ++index) {
    const auto type =
        valueOfAtom<FourCharacterCode>(list, childAtomAt(list, rootAtom, effectListType, index));
    effects.push_back({std::string(charactersOf(dataOfAtom(list, name))), type.value_or(0)});
  }
  return effects;
}

FourCharacterCode effectTypeOf(AtomContainer description) {
  if (!description) return 0;
  const AtomReference atom = childAtom(description, rootAtom, effectTypeAtom);
  return valueOfAtom<FourCharacterCode>(description, atom).value_or(0);
}

ErrorCode Effect::open(ComponentReference component) {
  InstanceReference opened = 0;
  if (const std::int32_t error = OpenComponentInstanceWithError(component, &opened))
    return errorOf(error);
  // Stored before the description is requested, so the instance has an owner even if that call
  // fails. An Effect can therefore hold an instance after open has returned an error.
  instance = OwnedInstance(opened);
  return errorOf(CodecGetEffectParameterDescription(instance, parameters.place()));
}

ErrorCode Effect::openType(FourCharacterCode type) {
  const ComponentReference component = firstComponent({decompressorType, type});
  return component ? open(component) : noCodecError;
}

void Effect::showAboutBox(ModalFilter filter, Word reference) const {
  const OwnedInstance box(OpenFirstMatchingInstance(aboutBoxType, 0));
  if (!box || !parameters) return;
  const auto dataOf = [this](FourCharacterCode type) {
    return dataOfAtom(parameters, childAtom(parameters, rootAtom, type));
  };
  const auto text = [&dataOf](FourCharacterCode type) {
    return CountedString(toNativeText(charactersOf(dataOf(type))));
  };
  OwnedHandle picture;
  if (const auto stored = dataOf("\251pix"_4cc); !stored.empty())
    newHandleWith(stored, picture.place());
  AboutBoxShow(box, reinterpret_cast<RecordedPicture**>(Handle{picture}), text("\251nam"_4cc),
               text("\251cpy"_4cc), text("\251inf"_4cc), text("\251wnt"_4cc), filter, reference);
}

ErrorCode showEffectMessage(ConstCountedText message) {
  constexpr std::int16_t alertId = -19096;
  // Byte offsets of the rectangles. In the item list, a 2-byte count and 4 reserved bytes precede
  // the button's at 6; its 8 bytes, a type byte, a length byte, a two-byte title and 4 reserved
  // bytes lead to the text's at 22. Another title length in the resource would move that last
  // offset.
  constexpr std::size_t alertBounds = 0, buttonBounds = 6, textBounds = 22;
  if (!message) return parameterError;
  // The changes to both resources end with their file.
  const LibraryResourcesScope resources;
  const Handle alert = LoadResourceById("ALRT"_4cc, alertId);
  const Handle items = LoadResourceById("DITL"_4cc, alertId);
  const auto templates = readItemTemplates(items);
  if (!alert || !templates || templates->size() != 2) return resourceNotFoundError;

  const Rectangle area = templates->back().bounds;
  // A text 64 high in an area 48 high gives 16: the alert and the text item grow by 16 at the
  // bottom, and the button moves down by 16 unchanged in size. A shorter text gives 0, so nothing
  // shrinks.
  const int more = std::max(heightOfText(textOf(message), area) - heightOf(area), 0);
  stretchRectangle(alert, alertBounds, 0, more);
  stretchRectangle(items, buttonBounds, more, more);
  stretchRectangle(items, textBounds, 0, more);
  DialogSetParamTexts(message, nullptr, nullptr, nullptr);
  AlertRunStopIcon(alertId, nullptr);
  return noError;
}

void drawDefaultEffectPicture(ToolboxWindow* dialog, std::int16_t item) {
  constexpr std::int16_t pictureId = -18911;
  Rectangle area{};
  DialogGetItemInfo(static_cast<ToolboxDialog*>(dialog), item, nullptr, nullptr, &area);
  EraseRectangle(&area);
  const Handle picture = GetPictureResource(pictureId);
  BigEndianReader header(bytesOf(picture));
  header.skip(sizeof(std::uint16_t));
  // The braces make the four reads happen from left to right, matching the stored order of top,
  // left, bottom and right.
  const Rectangle frame{header.i16(), header.i16(), header.i16(), header.i16()};
  if (!isEmpty(frame)) {
    // The smaller ratio keeps the proportions and fits both ways: a frame 100 wide and 50 high in
    // an area of 80 by 80 gets 0.8 and becomes 80 by 40. The test for an empty frame keeps the
    // divisors from being zero.
    const double scale =
        std::min(1.0 * widthOf(area) / widthOf(frame), 1.0 * heightOf(area) / heightOf(frame));
    const Rectangle size{0, 0, static_cast<std::int16_t>(heightOf(frame) * scale),
                         static_cast<std::int16_t>(widthOf(frame) * scale)};
    const Rectangle place = centredIn(size, area);
    PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture), &place);
  }
  FrameRectGray(&area);
}

}  // namespace lumenfold
