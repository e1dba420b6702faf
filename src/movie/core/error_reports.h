// For operations that take no movie first, and for those that go on after a failure.
#pragma once

#include <utility>

#include "frame/operations.h"
#include "movie/core/clients.h"

namespace lumenfold {

template <auto Routine, typename Declared = decltype(Routine)>
struct ReportedOperation;

template <auto Routine, typename... Parameters>
struct ReportedOperation<Routine, ErrorCode (*)(Parameters...)> {
  static ErrorCode run(Parameters... arguments) {
    const ErrorCode error = Routine(arguments...);
    if (error != noError) reportMovieError(error);
    return error;
  }
};

/// The routine's error is reported and answered. An earlier one in the error word is not answered,
/// so that handlers can rely on these operations in the middle of a client's call.
template <const auto& PublicOperation, auto Routine>
constexpr Implementation reported() {
  return implements<PublicOperation, ReportedOperation<Routine>::run>();
}

/// While it lives the error word begins clear, so that operations answer only their own errors. At
/// its end an earlier error is the first again.
class FreshErrorWord {
 public:
  FreshErrorWord() : earlier_(std::exchange(movieErrorWord(), noError)) {
    if (const MovieClient* client = currentMovieClient()) sticky_ = client->stickyError;
  }
  ~FreshErrorWord() {
    if (earlier_ != noError) movieErrorWord() = earlier_;
  }
  FreshErrorWord(const FreshErrorWord&) = delete;

  /// Takes back what was reported meanwhile: that attempt doesn't count.
  void forgive() const {
    movieErrorWord() = noError;
    if (MovieClient* client = currentMovieClient()) client->stickyError = sticky_;
  }

 private:
  const ErrorCode earlier_;
  ErrorCode sticky_ = noError;
};

/// Runs something that may fail without its reports counting.
template <typename Attempt>
auto withoutReports(Attempt attempt) {
  const FreshErrorWord errors;
  const auto result = attempt();
  errors.forgive();
  return result;
}

}  // namespace lumenfold
