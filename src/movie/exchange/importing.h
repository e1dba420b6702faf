// What opening and editing need of import components.
#pragma once

#include <lumenfold/movie_exchange.h>

namespace lumenfold {

/// These two open what is no movie, and leave its data where it is.
/// Both answer noMovieFoundError when no component knows the data.
ErrorCode importFileInPlace(const FileSpec& file, std::uint32_t newMovieFlags, Movie* out);
/// The extension's type is 0 for data whose name has none.
ErrorCode importDataInPlace(Handle reference, FourCharacterCode type, FourCharacterCode extension,
                            std::uint32_t newMovieFlags, Movie* out);

/// Lets an importer that has a dialog ask about a file or a handle; cancelledError when the user
/// gives up.
ErrorCode askImporter(InstanceReference importer, const FileSpec* file, Handle data);

}  // namespace lumenfold
