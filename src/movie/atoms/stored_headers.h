// What the movie's writer and reader both know of the stored form.
#pragma once

#include <span>

#include "movie/core/records.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {

// These records are stored as they lie, but for the order of their bytes.
static_assert(sizeof(MovieHeader) == 100 && sizeof(TrackHeader) == 84 &&
              sizeof(MediaHeader) == 24 && sizeof(TrackLoadSettings) == 16);

inline constexpr std::size_t storedHandlerDescriptionSize = 24;
inline constexpr std::size_t editListHeadSize = 8, storedEditSize = 12;

/// A counted text, cut to the bytes that are there.
inline std::string_view countedTextIn(std::span<const std::uint8_t> bytes) {
  return bytes.empty() ? "" : charactersOf(bytes.subspan(1)).substr(0, bytes[0]);
}

}  // namespace lumenfold
