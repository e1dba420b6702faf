/*
 * Tells a movie's progress procedure, or the standard progress component, how far a long operation
 * has come. `begin` records the operation and its total but tells nobody. `addProgress` sums the
 * amounts and sends reports once their tick has come; `end` sends the last update and the close if
 * an open went out. The three share `movie.progress`, whose operation word is zero while nothing
 * runs. `StandardProgressProc` is a path of its own, which relays messages and keeps its state in
 * an `ImportProgressRecord`.
 */
#include "movie/editing/progress.h"

#include <lumenfold/movie_searches.h>
#include <lumenfold/os_utilities.h>

#include "frame/ticks.h"
#include "movie/core/clients.h"
#include "movie/core/record_operations.h"

namespace lumenfold {
namespace {

// The flag lies outside the mask, so `tell` strips it and a procedure sees just the operation's
// own bits.
constexpr std::uint16_t notOpenedYet = 0x8000, operationMask = 0x3FFF;
constexpr std::uint32_t ticksToFirstReport = 90, ticksBetweenReports = 20;

struct Listener {
  ProgressProc procedure;
  Word reference;
};

/// The progress component stands in for standardProgressWindow; without it nobody listens.
Listener listenerOf(ProgressProc procedure, Word reference, InstanceReference component) {
  if (procedure != standardProgressWindow) return {procedure, reference};
  Listener listener = {nullptr, component};
  if (component) StdProgressGetIndexedTitleProcedure(component, &listener.procedure);
  return listener;
}

ErrorCode stopIfCancelled(ErrorCode answer) {
  return answer == cancelledError ? progressStoppedError : answer;
}

/// The procedure's own calls clear the error word, or leave errors there: none is the operation's.
/// They stay the client's sticky error, unlike those of `withoutReports`.
ErrorCode call(const Listener& listener, Movie movie, std::int16_t message, std::int16_t operation,
               FixedPoint fraction) {
  if (!listener.procedure) return noError;
  const ErrorCode earlier = std::exchange(movieErrorWord(), noError);
  const ErrorCode answer =
      listener.procedure(movie, message, operation, fraction, listener.reference);
  movieErrorWord() = earlier;
  return answer;
}

ErrorCode tell(MovieRecord& movie, std::int16_t message, FixedPoint fraction) {
  const MovieProgress& progress = movie.progress;
  return call(listenerOf(progress.procedure, progress.reference, progress.component), movie.self,
              message, progress.operation & operationMask, fraction);
}

// Without a procedure nothing is recorded, so the operation stays zero and `addProgress` does
// nothing. A second operation is refused while one runs, as both would share the same counters.
ErrorCode begin(MovieRecord& movie, std::uint16_t operation, std::int32_t total) {
  MovieProgress& progress = movie.progress;
  if (!progress.procedure) return noError;
  if (progress.operation != 0) return parameterError;
  const MovieHeader& header = movie.header;
  if (total == totalOfMovie) total = MovieGetDataSizeInRange(movie.self, 0, header.duration);
  if (total == totalOfSelection)
    total = MovieGetDataSizeInRange(movie.self, header.selectionTime, header.selectionDuration);
  progress.total = total;
  progress.done = 0;
  progress.operation = operation | notOpenedYet;
  progress.nextReportTick = GetTickCount60() + ticksToFirstReport;
  return noError;
}

void end(MovieRecord& movie) {
  MovieProgress& progress = movie.progress;
  if (progress.operation != 0 && !(progress.operation & notOpenedYet)) {
    tell(movie, progressUpdate, fixedOne);
    tell(movie, progressClose, fixedOne);
  }
  // Closed after the close message, which `tell` still sends through this instance.
  if (progress.component) CloseComponentInstance(std::exchange(progress.component, 0));
  progress.operation = 0;
}

constexpr Implementation operations[] = {
    answering<MovieSetProgressProc>([](MovieRecord& movie, ProgressProc procedure, Word reference) {
      movie.progress.procedure = procedure;
      movie.progress.reference = reference;
    }),
    answering<MovieProgressBegin, begin>(),
    answering<MovieReportProgress, addProgress>(),
    answering<MovieProgressEnd, end>(),
};
const OperationList progressOperations{operations};

}  // namespace

ErrorCode addProgress(MovieRecord& movie, std::int32_t amount) {
  MovieProgress& progress = movie.progress;
  if (!progress.procedure || progress.operation == 0) return noError;
  // Counted even when no report is due, so that the next report has the full sum.
  progress.done += amount;
  if (!hasCome(progress.nextReportTick)) return noError;

  // The product needs 64 bits. 100 done of 400 gives a quarter of `fixedOne`; reaching or passing
  // the total gives `fixedOne` without a division, which also covers a total of 0.
  const auto fraction = static_cast<FixedPoint>(
      progress.done >= progress.total ? fixedOne
                                      : std::int64_t{progress.done} * fixedOne / progress.total);
  // An operation that is more than half done at its first report tick isn't opened: 60 of 100
  // stays silent, 50 of 100 opens.
  if (progress.operation & notOpenedYet && fraction <= fixedOne / 2) {
    progress.operation &= ~notOpenedYet;
    if (progress.procedure == standardProgressWindow)
      progress.component = OpenFirstMatchingInstance(progressComponentType, 0);
    tell(movie, progressOpen, 0);
  }
  const ErrorCode answer =
      progress.operation & notOpenedYet ? noError : tell(movie, progressUpdate, fraction);
  // Counted from the procedure's return, so a slow procedure doesn't use up the pause.
  progress.nextReportTick = GetTickCount60() + ticksBetweenReports;
  // An answer of 1 has no bits in the high byte and lets the operation go on; a negative one such
  // as -128 (0xFF80) has them and is returned.
  return answer & 0xFF00 ? stopIfCancelled(answer) : noError;  // a small answer is no error code
}

ErrorCode StandardProgressProc(Movie movie, std::int16_t message, std::int16_t operation,
                               FixedPoint done, Word reference) {
  auto& record = *fromWord<ImportProgressRecord*>(reference);
  if (message == progressOpen && record.procedure == standardProgressWindow && !record.component)
    record.component = OwnedInstance(OpenFirstMatchingInstance(progressComponentType, 0));
  const ErrorCode answer = call(listenerOf(record.procedure, record.reference, record.component),
                                movie, message, operation, done);
  // The instance is given up after the close was relayed; a later open gets a new one.
  if (message == progressClose) record.component = {};
  return stopIfCancelled(answer);
}

}  // namespace lumenfold
