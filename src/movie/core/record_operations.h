// Most operations take a movie, a track or a media first, and report when it is null. Their
// routines take the record itself:
//
//   ErrorCode setScale(MovieRecord& movie, TimeScale scale);
//
//   constexpr Implementation operations[] = {
//       reporting<MovieSetTimeScale, setScale>(),
//       answering<MovieGetRate>([](MovieRecord& movie) { return movie.rate; }),
//   };
#pragma once

#include <functional>

#include "frame/operations.h"
#include "movie/core/clients.h"
#include "movie/core/records.h"

namespace lumenfold {

inline ErrorCode reportNull(Movie) { return reportMovieError(invalidMovieError); }
inline ErrorCode reportNull(Track) { return reportMovieError(invalidTrackError); }
inline ErrorCode reportNull(Media) { return reportMovieError(invalidMediaError); }

template <typename Routine, typename Declared>
struct RecordOperation;

template <typename Routine, typename R, typename Record, typename... Parameters>
struct RecordOperation<Routine, R (*)(Record**, Parameters...)> {
  static R answer(Record** record, Parameters... arguments) {
    if (record) return Routine{}(**record, arguments...);
    reportNull(record);
    return R();
  }

  static R report(Record** record, Parameters... arguments) {
    if (!record) return static_cast<R>(reportNull(record));
    ErrorCode error = noError;
    if constexpr (std::is_void_v<decltype(Routine{}(**record, arguments...))>) {
      Routine{}(**record, arguments...);
    } else {
      error = static_cast<ErrorCode>(Routine{}(**record, arguments...));
    }
    return static_cast<R>(reportMovieError(error));
  }
};

template <auto Function>
struct FunctionAsType {
  template <typename... Arguments>
  decltype(auto) operator()(Arguments&&... arguments) const {
    return std::invoke(Function, arguments...);
  }
};

template <const auto& PublicOperation, typename Routine>
using RecordOperationOf =
    RecordOperation<Routine, typename std::remove_cvref_t<decltype(PublicOperation)>::Routine>;

/// The operation answers what the routine answers, and 0 for a null record.
template <const auto& PublicOperation, typename Lambda>
constexpr Implementation answering(Lambda) {
  return implements<PublicOperation, RecordOperationOf<PublicOperation, Lambda>::answer>();
}
template <const auto& PublicOperation, auto Function>
constexpr Implementation answering() {
  return answering<PublicOperation>(FunctionAsType<Function>{});
}

/// The routine's error, if it has any, is reported; the operation answers the error word.
template <const auto& PublicOperation, typename Lambda>
constexpr Implementation reporting(Lambda) {
  return implements<PublicOperation, RecordOperationOf<PublicOperation, Lambda>::report>();
}
template <const auto& PublicOperation, auto Function>
constexpr Implementation reporting() {
  return reporting<PublicOperation>(FunctionAsType<Function>{});
}

/// Stores through an out argument that may be null.
template <typename T>
void giveOut(T* out, const std::type_identity_t<T>& value) {
  if (out) *out = value;
}

}  // namespace lumenfold
