// Opening what is no movie, through an import component that leaves the data where it is.
#pragma once

#include <lumenfold/movie_exchange.h>

namespace lumenfold {

/// Both answer noMovieFoundError when no component knows the data.
ErrorCode importFileInPlace(const FileSpec& file, std::uint32_t newMovieFlags, Movie* out);
/// The extension's type is 0 for data whose name has none.
ErrorCode importDataInPlace(Handle reference, FourCharacterCode type, FourCharacterCode extension,
                            std::uint32_t newMovieFlags, Movie* out);

}  // namespace lumenfold
