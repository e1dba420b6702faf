// How the values of each type of tween are calculated.
#pragma once

#include <lumenfold/tweens.h>

#include <memory>

namespace lumenfold {

class TweenCalculator {
 public:
  virtual ~TweenCalculator() = default;
  /// Before the first value, and whenever the data atom is another one.
  virtual ErrorCode setUp(AtomContainer, AtomReference tween, AtomReference data) = 0;
  /// Answers what the parameters' procedure answers.
  virtual ErrorCode deliver(TweenParameters* parameters) = 0;
};

/// Null for a type that is neither built in nor served by a component.
std::unique_ptr<TweenCalculator> calculatorOf(std::uint32_t type);

}  // namespace lumenfold
