// What components answer, as their callers take it.
#pragma once

#include <lumenfold/components.h>

namespace lumenfold {

/// As the error of an operation.
constexpr ErrorCode errorOf(std::int32_t answer) { return static_cast<ErrorCode>(answer); }

/// Callers that kept only 16 bits of a result are understood too.
constexpr bool isUnanswered(std::int32_t answer) {
  return errorOf(answer) == errorOf(badSelectorResult);
}

}  // namespace lumenfold
