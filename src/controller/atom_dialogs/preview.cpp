// The effect runs as a decompression sequence into the dialog. Its frames' data is a values
// container of the preview's own, and each of its sources a picture in an offscreen world.

#include <lumenfold/dialog_utilities.h>
#include <lumenfold/effects.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/shapes.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/transfers.h>

#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/pictures.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/ticks.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr int frameCount = 120;  // which make one second of the effect's time

// Index 0 gives 'srca', index 1 'srcb' and so on; the values container and the sequence must use
// the same names.
FourCharacterCode nameOfSource(int index) { return "srca"_4cc + static_cast<unsigned>(index); }

std::optional<std::uint32_t> rootNumber(AtomContainer container, FourCharacterCode type) {
  return storedNumberOfAtom(container, childAtom(container, rootAtom, type));
}

int sourceCountOf(AtomContainer description) {
  // The limit is applied while the count is unsigned, so a huge stored number ends at the limit
  // and does not turn negative.
  const std::uint32_t count = rootNumber(description, effectSourceCountAtom).value_or(2);
  return static_cast<int>(std::min<std::uint32_t>(count, mostEffectSources));
}

/// Empty when a default one is missing.
AtomBytes sourcePicture(const AtomDialogState& state, int index) {
  constexpr std::int16_t defaultPictures[] = {-18911, -18910};
  const Handle given = asHandle(state.sourcePictures[index]);
  // Sources without a picture of their own alternate between the two defaults: even indices take
  // the first, odd ones the second.
  const Handle picture = given ? given : GetPictureResource(defaultPictures[index % 2]);
  const auto bytes = bytesOf(picture);
  AtomBytes copy(bytes.begin(), bytes.end());
  // Only the resource loaded here is released; a given picture stays with the state.
  if (!given && picture) FreeResourceHandle(picture);
  return copy;
}

ImageDescription** asImageDescription(Handle handle) {
  return reinterpret_cast<ImageDescription**>(handle);
}

}  // namespace

// Owns all that the running sequence refers to: the values, the source worlds with their
// descriptions, and the time base. Call build once, and step only after it has succeeded.
class AtomDialogPreview {
 public:
  explicit AtomDialogPreview(OwnedHandle values) : values_(std::move(values)) {}
  ~AtomDialogPreview() {
    // The sequence goes first, since it refers to the time base and to the pixels and values that
    // the members release afterwards.
    if (sequence_) DisposeImageSequence(sequence_);
    if (timeBase_) TimeBaseDispose(timeBase_);
  }
  AtomDialogPreview(const AtomDialogPreview&) = delete;

  ErrorCode build(const AtomDialogState& state, const Rectangle& area) {
    // The first source's picture sets the proportions of the whole preview.
    const Rectangle frame = fittedWithin(area, storedPictureFrame(sourcePicture(state, 0)));
    if (isEmpty(frame)) return resourceNotFoundError;
    const int sourceCount = sourceCountOf(state.workingCopy);
    // The names are inserted before the lock, because inserting can resize the container, whose
    // address is handed out from then on.
    for (int index = 0; index < sourceCount; ++index)
      if (const ErrorCode error = nameSource(index)) return error;
    AtomContainerLock(values_);
    if (const ErrorCode error = startSequence(state.dialog, frame)) return error;
    // The worlds have the frame's size but start at 0, 0; the sequence's matrix does the moving
    // into place.
    const Rectangle size = offset(frame, -frame.left, -frame.top);
    for (int index = 0; index < sourceCount; ++index)
      if (const ErrorCode error = addSource(index, sourcePicture(state, index), size)) return error;
    timeBase_ = TimeBaseNew();
    if (!timeBase_) return memoryFullError;
    // At rate 0 the time base does not run by itself; its time changes only when step sets it.
    TimeBaseSetRate(timeBase_, 0);
    return SequenceSetTimeBase(sequence_, timeBase_);
  }

  bool isDue() const { return nextTick_ && hasCome(*nextTick_); }

  // Shows one frame and plans the next. Frame 30 of 120, for example, is a quarter of the effect's
  // second. After frame 119 it starts again at 0.
  void step(bool still) {
    TimeBaseSetTimeValue(timeBase_, frame_, frameCount);
    // Without a base, or the frame would be a scheduled one: the effect asks the time base.
    const FrameTimeRecord time{.value = frame_, .scale = frameCount};
    std::uint16_t outFlags = 0;
    const ErrorCode error = RunDecompressionFrameWithParams(
        sequence_, *values_, GetHandleLength(values_), 0, &outFlags, nullptr, &time);
    // A still preview rests only after a frame without an error and without the codecReported
    // flag; otherwise it is due again a tick later. With 60 ticks a second, a full round takes at
    // least two seconds.
    const bool rests = still && error == noError && !(outFlags & frameOutFlag::codecReported);
    nextTick_ = rests ? std::nullopt : std::optional(GetTickCount60() + 1);
    frame_ = (frame_ + 1) % frameCount;
  }

 private:
  struct Source {
    OwnedWorld world;
    OwnedHandle description;
  };

  ErrorCode nameSource(int index) {
    std::uint8_t name[sizeof(FourCharacterCode)];
    // The atom's data is the source's name in big-endian order, so 'src ' 1 holds 'srca'. The
    // container is the preview's own, so these atoms do not reach the user's values.
    storeBigEndian(name, nameOfSource(index));
    return AtomInsertChild(values_, rootAtom, "src "_4cc, index + 1, 0, sizeof name, name, nullptr);
  }

  ErrorCode startSequence(DrawingPort* port, const Rectangle& frame) {
    // The effect's type serves as the codec type, so without a 'what' atom there is nothing to
    // start.
    const auto type = rootNumber(values_, effectTypeAtom);
    if (!type) return parameterError;
    const OwnedHandle description(asHandle(newClearedRecord<ImageDescription>()));
    if (!description) return memoryFullError;
    **asImageDescription(description) = {.size = sizeof(ImageDescription),
                                         .codecType = *type,
                                         .width = static_cast<std::int16_t>(widthOf(frame)),
                                         .height = static_cast<std::int16_t>(heightOf(frame)),
                                         .horizontalResolution = 72 * fixedOne,
                                         .verticalResolution = 72 * fixedOne,
                                         .frameCount = 1,
                                         .depth = 24,
                                         .colorTableId = noColorTableId};
    // The description has only a size; the position within the dialog comes from this matrix, in
    // fixed-point numbers.
    TransformMatrix place = identityMatrix;
    OffsetMatrix(&place, frame.left * fixedOne, frame.top * fixedOne);
    return StartDecompressionSequenceExtended(
        &sequence_, asImageDescription(description), *values_, GetHandleLength(values_), port,
        nullptr, nullptr, &place, ditherCopy, nullptr, 0, normalQuality, CodecChoiceAny);
  }

  // Draws the picture into a world of its own and gives the sequence the address of those pixels.
  // The world is locked when it is made and must live as long as the sequence.
  ErrorCode addSource(int index, const AtomBytes& picture, const Rectangle& size) {
    if (picture.empty()) return resourceNotFoundError;
    // The entry owns the world and the description at once, so an early return leaves them to the
    // destructor. The vector may move its entries later, but not the worlds they point to.
    Source& source = sources_.emplace_back();
    {
      // The block ends the scope, so the former port is back before the sequence is called.
      const CurrentPortScope scope;
      if (const ErrorCode error = enterNewWorld(size, &source.world)) return error;
      // A picture of other proportions than the first is centred, and the world's white shows
      // around it.
      DrawPictureFromBytes(source.world.get(), picture,
                           fittedWithin(size, storedPictureFrame(picture)));
    }
    PixelMap** const pixels = GetOffscreenPixelMap(source.world.get());
    ImageDescription** description = nullptr;
    if (const ErrorCode error = NewDescriptionForPixMap(pixels, &description)) return error;
    source.description = OwnedHandle(asHandle(description));
    SecondarySource* input = nullptr;
    if (const ErrorCode error =
            SequenceNewSource(sequence_, &input, nameOfSource(index), 1, description, nullptr, 0))
      return error;
    return SourceSetData(input, GetOffscreenPixelsAddress(pixels), (*description)->dataSize);
  }

  OwnedHandle values_;
  std::vector<Source> sources_;
  ImageSequence sequence_{};
  TimeBase timeBase_ = nullptr;
  int frame_ = 0;
  std::optional<std::uint32_t> nextTick_;  // none: it stands still
};

namespace {

/// An effect that refuses them tells the user why.
bool effectAccepts(InstanceReference effect, AtomContainer values) {
  CountedString message;
  const auto answer =
      static_cast<ErrorCode>(CodecEffectQuery(effect, toWord(values), 0, message.bytes));
  // Only parameterError together with a message counts as a refusal. Other errors, or a refusal
  // without words, let the preview go on.
  if (answer != parameterError || message.view().empty()) return true;
  EffectDialogHandleItem(nullptr, effectAction::showMessage, toWord(message.bytes));
  return false;
}

std::shared_ptr<AtomDialogPreview> AtomDialogBuildPreview(AtomDialogState& state,
                                                          const Rectangle& area) {
  // The values are collected afresh for each preview: first the defaults, then what the dialog
  // holds. Any failure gives no preview, and the caller then erases the area.
  OwnedHandle values;
  if (!state.workingCopy || AtomContainerNew(values.place()) != noError ||
      AtomDialogFillDefaults(state.workingCopy, values) != noError ||
      AtomDialogReadValues(state.dialog, state, values) != noError)
    return nullptr;
  // The flag is cleared before the effect is asked, so one request leads to one query, even if the
  // answer brings up an alert.
  if (std::exchange(state.checksPreview, false) && !effectAccepts(state.effect, values))
    return nullptr;
  auto preview = std::make_shared<AtomDialogPreview>(std::move(values));
  return preview->build(state, area) == noError ? preview : nullptr;
}

void AtomDialogStepPreview(const AtomDialogState& state) {
  // This copy keeps the preview alive until the step returns, even if state.preview is reset in
  // the meantime.
  const auto preview = state.preview;  // the effect may let the user in
  preview->step(state.flags & singleValuesOnly);
}

void AtomDialogDrawPreview(ToolboxWindow* dialog, std::int16_t item) {
  AtomDialogState* const state = atomDialogStateOf(dialog);
  if (!state) return;
  const Rectangle area = DialogItemRef(static_cast<ToolboxDialog*>(dialog), item).bounds();
  // The effect's alert has the dialog painted, and so comes back here.
  if (!state->preview && !std::exchange(state->buildsPreview, true)) {
    state->preview = AtomDialogBuildPreview(*state, area);
    state->buildsPreview = false;
    // Building may have shown an alert, so the dialog is made the current port again before
    // drawing.
    SetCurrentPort(dialog);
  }
  // Each drawing advances the preview by a frame, whether it comes from idling or from an update.
  state->preview ? AtomDialogStepPreview(*state) : EraseRectangle(&area);
  FrameRectGray(&area);
}

}  // namespace

// A positive item becomes the preview's place. Zero or less means that the values have to be shown
// anew: the old preview is dropped, and the effect is asked about the values when the next one is
// built. Without an item yet, that does nothing.
void AtomDialogSetPreviewItem(ToolboxDialog* dialog, AtomDialogState& state, std::int16_t item) {
  if (item > 0) {
    state.previewItem = item;
    DialogItemRef(dialog, item).setDrawer(AtomDialogDrawPreview);
  } else if (state.previewItem > 0) {
    state.preview.reset();
    state.checksPreview = true;
  } else {
    return;
  }
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  AtomDialogDrawPreview(dialog, state.previewItem);
}

// Draws only when a built preview has a frame due. One that rests, or that could not be built,
// waits for the dialog to be painted or for a new request.
void AtomDialogIdle(AtomDialogState& state) {
  if (!state.preview || !state.preview->isDue()) return;
  const CurrentPortScope scope;
  SetCurrentPort(state.dialog);
  AtomDialogDrawPreview(state.dialog, state.previewItem);  // the picture covers part of its frame
}

}  // namespace lumenfold
