#pragma once

#include <lumenfold/components.h>

namespace lumenfold {

/// A line of a component's table for a selector that has no meaning, and always gets one answer.
template <std::int16_t Selector, std::int32_t Result = 0>
struct Reserved {
  static constexpr std::int16_t selector = Selector;
  static constexpr bool answered = true;
  template <typename>
  static Word answer(const ComponentParamBlock&, Word) {
    return Result;
  }
};

}  // namespace lumenfold
