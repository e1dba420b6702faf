/*
 * Keeps a record for each registered process, the table of movies, and the errors that calls leave
 * behind. Between startMovieLayer and stopMovieLayer these hang on one global object; outside that
 * time it is null, and lookups find nothing. Registering counts uses, and when the count runs out
 * the process's movies, deferred work, files and keys are disposed of before its record. An error
 * goes through reportMovieError into an error word and on to the current client, whose own
 * procedure is then called.
 */
#include "movie/core/clients.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/movies.h>
#include <lumenfold/resources.h>

#include <limits>
#include <mutex>

#include "frame/hooks.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "movie/files/open_files.h"
#include "movie/time/time_records.h"
#include "platform/system/system.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr std::int16_t cleanupId = 1000;

MovieGlobals* layer = nullptr;

/// Changed under the library lock and this mutex, read under either.
constinit std::mutex currentMutex;
// The record of this process, or null. It is a cached answer of findByProcess, so
// chooseCurrentClient has to run after each change to the list or to a tornDown mark.
MovieClient* current = nullptr;

ErrorCode sharedErrorWord = noError;  // under the library lock
thread_local constinit ErrorCode ownErrorWord = noError;

// ---- Clients -----------------------------------------------------------------------------------

/// Only a process's first record counts, also while it is torn down.
MovieClient* findByProcess(std::uint32_t process) {
  if (!layer) return nullptr;
  for (const auto& client : layer->clients)
    if (client->process == process) return client->tornDown ? nullptr : client.get();
  return nullptr;
}

void chooseCurrentClient() {
  const std::lock_guard lock(currentMutex);
  current = findByProcess(platform::GetCurrentProcessId());
}

// Compares addresses without following the pointer, so it may be asked about a record that is
// already gone.
bool isClient(const MovieClient* client) {
  return layer && std::ranges::count(layer->clients, client, &std::unique_ptr<MovieClient>::get);
}

ErrorCode registerClient() {
  if (!layer) return noMovieClientError;
  if (current) {
    ++current->useCount;
    return noError;
  }
  // The records are allocated one by one, so their addresses stay the same when the list grows,
  // and current and this reference remain valid.
  MovieClient& client = *layer->clients.emplace_back(std::make_unique<MovieClient>());
  client.process = platform::GetCurrentProcessId();
  client.deferred = std::make_shared<DeferredWork>();
  // Must follow the setting of process, by which the record is found.
  chooseCurrentClient();
  return noError;
}

/// From the last to the first. One movie may take others with it.
void disposeMoviesOf(std::uint32_t process) {
  // Going from the end, the removal of an entry does not shift those still to be visited.
  for (std::size_t place = layer->movies.size(); place > 0;) {
    // A copy, because disposing of the movie changes the table.
    const MovieTableEntry entry = layer->movies[--place];
    if (entry.process != process) continue;
    const std::size_t before = layer->movies.size();
    MovieDispose(entry.movie);
    const std::size_t after = layer->movies.size();
    // If the table shrank by one or not at all, the next lower place is right. Otherwise the walk
    // starts again from the new end: if 5 entries become 2, the place 4 no longer exists and the
    // next one looked at is 1.
    if (after != before && after != before - 1) place = after;
  }
}

void disposeBelongings(MovieClient& client) {
  // The two clean-up phases both come through here, and the second finds the work done.
  if (client.tornDown) return;
  ++client.useCount;  // what goes with the movies may register and unregister
  // The movies go while the record is still current, so calls made on their way out still find
  // their client, its deferred work and its files.
  disposeMoviesOf(client.process);
  closeDeferredWork(client.deferred);
  forgetMovieFiles(client);
  destroyRecord(std::exchange(client.accessKeys, nullptr));
  client.tornDown = true;
  // A record that is torn down is no longer found, so current becomes null if it was this one.
  chooseCurrentClient();
}

void disposeClient(MovieClient* client, std::uint8_t phase) {
  // The pointer may be stale, as one disposal in a range can remove another record of that range.
  if (!isClient(client)) return;
  disposeBelongings(*client);  // the record can't go before them
  // In the other phase the record stays in the list, marked as torn down, until it is disposed of
  // with the record phase.
  if (phase != disposeClientsRecord) return;
  std::erase_if(layer->clients, [client](const auto& each) { return each.get() == client; });
  chooseCurrentClient();
}

void unregisterClient() {
  // Cleared before the disposal, so that an error left afterwards comes from the disposal.
  movieErrorWord() = noError;
  if (current && --current->useCount <= 0) disposeClient(current, disposeClientsRecord);
}

void disposeClientsInRange(Word low, Word high, std::uint8_t phase) {
  if (!layer) return;
  constexpr std::uintptr_t everything = 0xFFFFFFFF;  // of those who think in 32-bit addresses
  auto end = static_cast<std::uintptr_t>(high);
  if (end == everything) end = std::numeric_limits<std::uintptr_t>::max();
  // Collected first, since disposing erases from the list that the loop runs over.
  std::vector<MovieClient*> within;
  for (const auto& client : layer->clients) {
    const auto address = reinterpret_cast<std::uintptr_t>(client.get());
    // Both ends are exclusive: a record exactly at low or at high is left alone.
    if (address > static_cast<std::uintptr_t>(low) && address < end) within.push_back(client.get());
  }
  for (MovieClient* client : within) disposeClient(client, phase);
}

// The belongings of all clients in the range go first, while all the records still exist, and only
// then the records.
void cleanUpRange(Word low, Word high) {
  MovieClientsDisposeInRange(low, high, disposeClientsBelongings);
  MovieClientsDisposeInRange(low, high, disposeClientsRecord);
}

// ---- Errors ------------------------------------------------------------------------------------

ErrorCode getStickyError() {
  const std::lock_guard lock(currentMutex);
  return current ? current->stickyError.load() : noMovieClientError;
}

void clearStickyError() {
  const std::lock_guard lock(currentMutex);
  if (current) current->stickyError = noError;
}

void setErrorProcedure(MovieErrorProc procedure, Word reference) {
  // Procedure and reference change together under the mutex, so a report can't pair one with the
  // other's old value.
  const std::lock_guard lock(currentMutex);
  if (!current) return;
  current->errorProcedure = procedure;
  current->errorReference = reference;
}

void reportToClient(ErrorCode error) {
  std::unique_lock lock(currentMutex);
  if (!current) return;
  // Keeps the first error until clearStickyError, whatever is reported later.
  if (current->stickyError == noError) current->stickyError = error;
  const MovieErrorProc procedure = current->errorProcedure;
  const Word reference = current->errorReference;
  // The procedure may call back into functions that take this mutex, such as setErrorProcedure,
  // and would block on it for good if it were still held.
  lock.unlock();
  if (procedure) procedure(error, reference);
}

// Reads and clears the word, while peekError leaves it.
ErrorCode takeError() { return std::exchange(movieErrorWord(), noError); }
ErrorCode peekError() { return movieErrorWord(); }

// Makes a function without arguments out of a fixed error, which the table below needs.
template <ErrorCode error>
ErrorCode report() {
  return reportMovieError(error);
}

// ---- The table of movies -----------------------------------------------------------------------

std::uint32_t movieTableIndexOf(Movie movie) {
  // Counts from 1, so that 0 can mean a movie that is not in the table.
  if (!layer) return 0;
  const auto found = std::ranges::find(layer->movies, movie, &MovieTableEntry::movie);
  if (found == layer->movies.end()) return 0;
  return static_cast<std::uint32_t>(found - layer->movies.begin() + 1);
}

ErrorCode movieTableAdd(Movie movie) {
  if (!layer) return noMovieClientError;
  // The process is noted so that disposeMoviesOf can tell whose movie it is.
  layer->movies.push_back({platform::GetCurrentProcessId(), movie});
  return noError;
}

void movieTableRemove(Movie movie) {
  // A movie that is not in the table is passed over. The index counts from 1, hence the step back.
  if (const std::uint32_t index = movieTableIndexOf(movie))
    layer->movies.erase(layer->movies.begin() + index - 1);
}

// ---- The library's own file --------------------------------------------------------------------

ErrorCode fileRefToSpec(FileReference file, FileSpec* out) {
  if (!out) return parameterError;
  CountedString name;
  FileParamBlock request;
  request.file = file;
  request.name = name;
  // The name is filled in through the request, so it is read only after the call has succeeded. On
  // failure the spec is left as it was.
  if (const ErrorCode error = GetOpenFileInfoByParamBlock(&request)) return error;
  out->volume = request.openFile.volume;
  out->directory = request.openFile.parent;
  out->setPath(name.view());
  return noError;
}

ErrorCode openLibraryResourceFile(ResourceFileRef* file) {
  if (!layer || !file) return reportMovieError(parameterError);
  *file = OpenResourceFileFromSpec(&layer->libraryFile, FilePermission::read);
  return reportMovieError(LastResourceError());
}

ErrorCode closeLibraryResourceFile(ResourceFileRef file) {
  CloseResourceFile(file);
  // Returned without a report, unlike the result of opening.
  return LastResourceError();
}

std::uint32_t getVersion() { return layer ? layer->version : 0; }

constexpr Implementation operations[] = {
    implements<RegisterMovieClient, registerClient>(),
    implements<UnregisterMovieClient, unregisterClient>(),
    implements<MovieClientGetCurrent, currentMovieClient>(),
    implements<MovieClientFindByProcess, findByProcess>(),
    implements<MovieClientDispose, disposeClient>(),
    implements<MovieClientsDisposeInRange, disposeClientsInRange>(),
    implements<TakeMovieError, takeError>(),
    implements<MovieErrorPeek, peekError>(),
    implements<MovieErrorSet, reportMovieError>(),
    implements<MovieErrorInvalidMovie, report<invalidMovieError>>(),
    implements<MovieErrorInvalidTrack, report<invalidTrackError>>(),
    implements<MovieErrorInvalidMedia, report<invalidMediaError>>(),
    implements<MovieClientGetStickyError, getStickyError>(),
    implements<MovieClientClearStickyError, clearStickyError>(),
    implements<MovieClientSetErrorProc, setErrorProcedure>(),
    implements<MovieTableAdd, movieTableAdd>(),
    implements<MovieTableRemove, movieTableRemove>(),
    implements<MovieTableIndexOf, movieTableIndexOf>(),
    implements<FileRefToSpec, fileRefToSpec>(),
    implements<OpenLibraryResourceFile, openLibraryResourceFile>(),
    implements<CloseLibraryResourceFile, closeLibraryResourceFile>(),
    implements<MovieLibraryGetVersion, getVersion>(),
};
const OperationList clientOperations{operations};

}  // namespace

MovieGlobals* movieGlobals() { return layer; }

MovieClient* currentMovieClient() {
  const std::lock_guard lock(currentMutex);
  return current;
}

// The caller gets a share of its own, so the deferred work outlives the client's record if need
// be.
std::shared_ptr<DeferredWork> currentDeferredWork() {
  const std::lock_guard lock(currentMutex);
  return current ? current->deferred : nullptr;
}

// The thread that owns the library lock uses the shared word, which the lock protects; other
// threads use their own and need no lock.
ErrorCode& movieErrorWord() { return threadLock.owner ? sharedErrorWord : ownErrorWord; }

ErrorCode reportMovieError(ErrorCode error) {
  ErrorCode& word = movieErrorWord();
  // Reporting no error clears nothing and gives back what the word already holds.
  if (error == noError) return word;
  if (word == noError) word = error;
  // With error A in the word and B reported, the client's procedure is told of B, but the word and
  // the result stay A.
  const ErrorCode first = word;
  reportToClient(error);
  return word = first;  // the client's procedure may have made calls that cleared it
}

ErrorCode startMovieLayer() {
  layer = new MovieGlobals;
  fileRefToSpec(moduleResourceFile(), &layer->libraryFile);
  std::int32_t version = 0;
  GetCapability("lfim"_4cc, &version);
  layer->version = static_cast<std::uint32_t>(version);
  sharedErrorWord = noError;
  // Gives code that knows only the hook a way to the same error word.
  hooks::movieError = movieErrorWord;
  return registerMemoryCleanupProc(cleanUpRange, cleanupId);
}

void stopMovieLayer() {
  if (!layer) return;
  // As an unsigned address -1 is the highest one, so the range takes in all clients. This has to
  // come first, since the disposals use the layer.
  cleanUpRange(0, -1);
  unregisterMemoryCleanupProc(cleanUpRange);
  // The pointer is null before the object is destroyed, and a second stop returns at once.
  delete std::exchange(layer, nullptr);
}

}  // namespace lumenfold
