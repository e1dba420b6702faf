// What other folders need of the clipboard beyond its public operations.
#pragma once

#include <lumenfold/clipboard.h>

#include <span>

namespace lumenfold {

struct ScrapItem {
  FourCharacterCode type;
  std::span<const std::uint8_t> data;  // may lie in an unlocked handle: nothing moves meanwhile
};

/// Empties the clipboard once and puts all of them there. Answers as ScrapPutData does; after a
/// failure the clipboard is as it was.
std::int32_t putScrapItems(std::span<const ScrapItem> items);

bool isOnClipboard(FourCharacterCode type);

}  // namespace lumenfold
