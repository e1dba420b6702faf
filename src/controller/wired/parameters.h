// The parameters of one action (lumenfold/wired_actions.h draws its atoms). They come from the
// movie: one that is missing, too short or damaged reads as nothing.
#pragma once

#include <lumenfold/matrix.h>
#include <lumenfold/wired_actions.h>

#include <limits>
#include <optional>
#include <vector>

#include "movie/display/regions.h"
#include "storage/byte_order.h"

namespace lumenfold::controller {

using Bytes = std::vector<std::uint8_t>;

/// Where a relative parameter sets out, and how far it may go unless the action says otherwise.
template <typename T>
struct Relative {
  T current;
  T least = std::numeric_limits<T>::lowest(), most = std::numeric_limits<T>::max();
};

/// The data of an atom, and of its children.
class AtomView {
 public:
  AtomView(AtomContainer container, AtomReference atom) : container_(container), atom_(atom) {}
  explicit operator bool() const { return atom_ != 0; }

  AtomView child(FourCharacterCode type, int index = 1) const;
  AtomView childWithId(FourCharacterCode type, AtomId id) const;

  std::optional<Bytes> bytes() const;
  std::optional<CountedString> text() const;
  std::optional<Region> region() const;
  /// Whole numbers, a float, a matrix, a graphics mode or a point.
  template <typename T>
  std::optional<T> value() const;

 private:
  AtomContainer container_;
  AtomReference atom_;
};

/// Indices count from 1.
class ActionParameters {
 public:
  explicit ActionParameters(AtomView action) : action_(action) {}

  AtomView operator[](int index) const { return action_.child("parm"_4cc, index); }
  /// Of the first parameter, for the actions that allow these flags.
  template <typename T>
  std::optional<T> relative(const Relative<T>& to) const;
  template <typename T>
  std::optional<T> toggled(T current) const {
    return flags() & parameterToggles ? std::optional<T>(current == 0) : (*this)[1].value<T>();
  }

 private:
  std::uint32_t flags() const;

  AtomView action_;
};

}  // namespace lumenfold::controller
