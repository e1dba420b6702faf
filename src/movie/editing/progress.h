// Announcing a long operation to a movie's progress procedure.
#pragma once

#include <lumenfold/movie_progress.h>

#include "movie/core/records.h"

namespace lumenfold {

/// An operation that lasts for a scope. Within another one it is nothing of its own. The total is
/// calculated only for a movie that has a procedure.
class ProgressScope {
 public:
  template <typename Total>
  ProgressScope(MovieRecord& movie, std::uint16_t operation, Total total) {
    if (!movie.progress.procedure || movie.progress.operation != 0) return;
    movie_ = movie.self;
    MovieProgressBegin(movie_, operation, total());
  }
  ~ProgressScope() {
    if (movie_) MovieProgressEnd(movie_);
  }
  ProgressScope(const ProgressScope&) = delete;

 private:
  Movie movie_ = nullptr;
};

/// MovieReportProgress, without a report of its answer.
ErrorCode addProgress(MovieRecord& movie, std::int32_t amount);

/// What import and export components report through: they get StandardProgressProc, with such a
/// record as its reference value.
struct ImportProgressRecord {
  ProgressProc procedure = nullptr;  // may be standardProgressWindow
  Word reference = 0;
  OwnedInstance component = {};
};
ErrorCode StandardProgressProc(Movie movie, std::int16_t message, std::int16_t operation,
                               FixedPoint done, Word record);

}  // namespace lumenfold
