// Data references, and the handlers that serve them.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

/// Opens the best handler that has the abilities, and gives it the reference. What the handler
/// makes of that is not asked: the data needn't exist yet.
ErrorCode openDataHandler(Handle reference, FourCharacterCode type, std::uint32_t abilities,
                          OwnedInstance* out);

/// Data that a data handler has made for itself can't be reached by its reference, and ends with
/// the handler.
bool belongsToItsHandler(Handle reference, FourCharacterCode type);

/// Whether another file lies where the one was that the movie's default reference led to.
bool hasLostItsFile(const MovieRecord& movie);

/// The type that the extension of the data's name stands for; 0 when it has none.
FourCharacterCode extensionTypeOf(InstanceReference dataHandler);

}  // namespace lumenfold
