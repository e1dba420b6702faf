// What other folders need of the clipboard beyond its public operations.
#pragma once

#include <lumenfold/clipboard.h>

#include <span>

namespace lumenfold {

struct ScrapItem {
  FourCharacterCode type;
  std::span<const std::uint8_t> data;  // may lie in an unlocked handle: nothing moves meanwhile
};

/// Empties the clipboard once, unless other types are to stay, and puts all of them there. Answers
/// as ScrapPutData does; after a failure the clipboard is as it was.
enum class OtherScrap { goes, stays };
std::int32_t putScrapItems(std::span<const ScrapItem> items, OtherScrap others = OtherScrap::goes);

bool isOnClipboard(FourCharacterCode type);

}  // namespace lumenfold
