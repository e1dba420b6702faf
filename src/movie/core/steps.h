// Several steps that may each fail.
#pragma once

#include <lumenfold/errors.h>

namespace lumenfold {

/// Runs the steps in turn, up to the first one that fails.
template <typename... Steps>
ErrorCode inTurn(Steps... steps) {
  ErrorCode error = noError;
  (void)(... && ((error = static_cast<ErrorCode>(steps())) == noError));
  return error;
}

/// For steps that go on after a failure.
inline void keepFirst(ErrorCode& first, ErrorCode next) {
  if (first == noError) first = next;
}

}  // namespace lumenfold
