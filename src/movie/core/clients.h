// The movie layer's own state: its clients, the table of all movies, and the error channels.
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/movie_types.h>

#include <atomic>
#include <memory>
#include <vector>

namespace lumenfold {

struct DeferredWork;

struct MovieClient {
  std::uint32_t process = 0;
  std::int32_t useCount = 1;
  bool tornDown = false;
  std::uint16_t nextMovie = 0;  // where TaskMovies goes on
  Handle accessKeys = nullptr;

  // Threads at interrupt level report errors too.
  std::atomic<ErrorCode> stickyError = 0;
  std::atomic<void (*)(ErrorCode, Word)> errorProcedure = nullptr;
  std::atomic<Word> errorReference = 0;

  std::shared_ptr<DeferredWork> deferred;
};

struct MovieTableEntry {
  std::uint32_t process;
  Movie movie;
};

/// Used under the library lock.
struct MovieGlobals {
  std::vector<std::unique_ptr<MovieClient>> clients;
  std::vector<MovieTableEntry> movies;  // in the order of their making
  std::uint32_t version = 0;
  FileSpec libraryFile = {};
};

ErrorCode startMovieLayer();
void stopMovieLayer();

/// Null before the layer has started and after it has stopped.
MovieGlobals* movieGlobals();
/// That of the calling process, or null.
MovieClient* currentMovieClient();
/// What waits for it; also for threads at interrupt level, under whom the client may go away.
std::shared_ptr<DeferredWork> currentDeferredWork();

/// MovieErrorSet: answers the first error since the word was cleared.
ErrorCode reportMovieError(ErrorCode error);
/// The calling thread's error word, for an operation that tries again and must take a report back.
ErrorCode& movieErrorWord();

}  // namespace lumenfold
