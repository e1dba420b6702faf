// Finding the components that others bring: importers, exporters, compressors.
#pragma once

#include <lumenfold/movie_exchange.h>

#include <vector>

#include "components/answers.h"
#include "movie/core/records.h"

namespace lumenfold {

/// The type of the graphics importers, and the subtype of the movie importer that uses them.
inline constexpr FourCharacterCode imageFileKind = "grip"_4cc;

inline ComponentReference firstComponent(const ComponentDescription& wanted) {
  return FindNextMatchingComponent(0, &wanted);
}

/// In the order of the registry.
inline std::vector<ComponentReference> matchingComponents(const ComponentDescription& wanted) {
  std::vector<ComponentReference> found;
  for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &wanted));)
    found.push_back(each);
  return found;
}

/// Of a component or an instance; zeros for neither. The mask holds the component's reference.
inline ComponentDescription descriptionOf(ComponentReference component) {
  ComponentDescription description = {};
  GetComponentDescription(component, &description, nullptr, nullptr, nullptr);
  return description;
}

/// What import and export components have as their manufacturer; 0 for a track without a media.
inline FourCharacterCode mediaTypeOf(const TrackRecord& track) {
  return track.media ? (*track.media)->handlerDescription.subtype : 0;
}

inline bool isMovieChoice(ComponentReference exporter) {
  return exporter == exportAsMovie || exporter == exportAsSelfContainedMovie;
}

inline bool isUnsupported(std::int32_t answer) {
  return errorOf(answer) == errorOf(badSelectorResult);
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
