// What other tracks send to a handler. It is a sample of theirs, and may be of any length.
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/transfers.h>

#include <map>
#include <optional>

#include "handlers/handler_tools.h"

namespace lumenfold {

inline constexpr FourCharacterCode unknownInput = 0xFFFFFFFF;
inline constexpr std::int16_t unityGain = 256;

/// A number that the map keeps for an input.
std::optional<std::uint32_t> findInInputMap(AtomContainer map, std::int32_t input,
                                            FourCharacterCode what);
inline FourCharacterCode typeOfInput(AtomContainer map, std::int32_t input) {
  return findInInputMap(map, input, inputTypeAtomType).value_or(unknownInput);
}

/// In place of data: the sender has none for now.
inline bool isPauseOfInput(const void* data) { return toWord(data) == -1; }

/// None for no data; false for too little.
template <typename Value>
bool readInput(const void* data, std::int32_t size, std::optional<Value>& value) {
  if (data && size < std::int32_t{sizeof(Value)}) return false;
  value.reset();
  if (data) std::memcpy(&value.emplace(), data, sizeof(Value));
  return true;
}

/// What inputs give for one setting. Of several, the last one counts that has something for now.
template <typename Value>
class InputValues {
 public:
  void set(std::int32_t input, std::optional<Value> value) {
    values_.erase(input);
    if (value) values_.emplace(input, *std::move(value));
  }
  explicit operator bool() const { return !values_.empty(); }
  const Value& operator*() const { return values_.rbegin()->second; }
  Value valueOr(Value other) const { return *this ? **this : other; }

 private:
  std::map<std::int32_t, Value> values_;
};

/// Tells the sender that its data is no longer needed.
inline std::int32_t inputDone(const CodecCompletionProc* completion, std::int32_t result) {
  if (completion && completion->procedure)
    completion->procedure(static_cast<ErrorCode>(result), completionFlag::finished,
                          completion->refcon);
  return result;
}

struct GraphicsMode {
  std::int16_t mode = ditherCopy;
  RGBTriple opColor = {0x8000, 0x8000, 0x8000};

  std::int16_t withoutDither() const { return mode & ~ditherCopy; }
  /// Whether nothing shows through what is drawn in it.
  bool covers() const { return withoutDither() < blendMode && mode % 4 == 0; }
  /// Whether an image looks the same in both. Only arithmetic modes use the colour.
  bool looksLike(const GraphicsMode& other) const {
    return withoutDither() == other.withoutDither() &&
           (withoutDither() < blendMode || opColor == other.opColor);
  }
};

/// Gives the current port the colour that a mode draws with, and takes it back.
class GraphicsModeScope {
 public:
  explicit GraphicsModeScope(const GraphicsMode&);
  ~GraphicsModeScope();
  GraphicsModeScope(const GraphicsModeScope&) = delete;

 private:
  RGBTriple foreground_, background_, operation_ = {};
};

/// What inputs put in the place of a visual track's own settings.
struct InputOverrides {
  InputValues<TransformMatrix> matrix;
  InputValues<OwnedRecord<ScanRegion>> clip;
  InputValues<GraphicsMode> mode;
  std::int32_t changeCount = 0;

  /// The track learns when its geometry has changed.
  ErrorCode setMatrix(std::int32_t input, const void* data, std::int32_t size, Track);
  ErrorCode setClip(std::int32_t input, const void* data, std::int32_t size, Track);
  ErrorCode setMode(std::int32_t input, const void* data, std::int32_t size);
  /// False when there were none.
  bool clear(Track);

  std::int32_t tellMatrix(TransformMatrix*, std::int32_t* changes) const;
  /// The track's clip, as far as the input's leaves it, in the port. Null for no clip.
  OwnedRecord<ScanRegion> mappedClip(Track, const TransformMatrix&) const;
};

void markGeometryChanged(Track);

}  // namespace lumenfold
