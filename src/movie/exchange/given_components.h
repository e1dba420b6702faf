// The importers and exporters that a client names.
#pragma once

#include <lumenfold/movie_exchange.h>

#include "components/searching.h"

namespace lumenfold {

/// These two stand in the place of an exporter.
inline bool isMovieChoice(ComponentReference exporter) {
  return exporter == exportAsMovie || exporter == exportAsSelfContainedMovie;
}

/// What a client may give as a component or as an open instance: a component is opened for the
/// scope, an instance stays open.
class ComponentInUse {
 public:
  ComponentInUse() = default;
  explicit ComponentInUse(ComponentReference given) : instance_(given) {
    if (static_cast<ComponentReference>(descriptionOf(given).flagsMask) != given) return;
    opened_ = OwnedInstance(OpenComponentInstance(given));
    instance_ = opened_;
  }
  operator InstanceReference() const { return instance_; }

 private:
  OwnedInstance opened_;
  InstanceReference instance_ = 0;
};

}  // namespace lumenfold
