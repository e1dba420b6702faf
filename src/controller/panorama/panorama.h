// The panorama extension, "LFVR.LFX", is another library. Each of its entries can be called by its
// name at any time, and answers a default while the extension isn't loaded:
//
//   if (LoadPanoramaExtension() == noError) LFVRSetPanAngle(instance, 90);
//
// Nothing in the library loads it. Loading and releasing are for one thread at a time.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

#include <array>

#include "platform/system/modules.h"

namespace lumenfold::panorama {

inline constexpr FourCharacterCode unknownNodeType = "?\?\?\?"_4cc;

using PanoramaInstance = struct PanoramaRecord*;
enum class ViewAngle { pan, tilt, fieldOfView };

/// Loads nest. An extension that lacks one entry is not used at all.
ErrorCode LoadPanoramaExtension();
ErrorCode ReleasePanoramaExtension();
bool ResolvePanoramaEntries();
void ResetPanoramaEntries();

/// For entries of which only the number of arguments is known.
template <typename Result, int Count, typename... Words>
struct WordSignature : WordSignature<Result, Count - 1, Word, Words...> {};
template <typename Result, typename... Words>
struct WordSignature<Result, 0, Words...> {
  using Type = Result(Words...);
};
template <typename Result, int Count>
using OfWords = typename WordSignature<Result, Count>::Type;

enum EntryIndex {
#define PANORAMA_ENTRY(name, ...) name##Index,
#include "controller/panorama/entries.inc"
#undef PANORAMA_ENTRY
  entryCount
};

using PanoramaEntryTable = std::array<platform::FARPROC, entryCount>;
extern PanoramaEntryTable entries;

template <EntryIndex Index, typename Signature>
struct Forwarder;
template <EntryIndex Index, typename Result, typename... Parameters>
struct Forwarder<Index, Result(Parameters...)> {
  Result operator()(Parameters... arguments) const {
    return reinterpret_cast<Result (*)(Parameters...)>(entries[Index])(arguments...);
  }
  template <auto Answer>
  static Result standIn(Parameters...) {
    return Answer;
  }
};

#define PANORAMA_ENTRY(name, answer, ...) inline constexpr Forwarder<name##Index, __VA_ARGS__> name;
#include "controller/panorama/entries.inc"
#undef PANORAMA_ENTRY

}  // namespace lumenfold::panorama
