// The data handler for files, named by a locator or by a "file:" address. Writing goes through the
// movie file layer; reading is shared with all other handlers on the file (read_files.h).
#include <lumenfold/component_tables.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/resources.h>
#include <lumenfold/time_bases.h>

#include <map>

#include "frame/threads/threads.h"
#include "handlers/data/data_tools.h"
#include "handlers/data/file_urls.h"
#include "handlers/data/read_files.h"
#include "movie/files/data_references.h"
#include "storage/byte_order.h"
#include "storage/files/forks.h"
#include "storage/files/locator_record.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode defaultCreator = "LFML"_4cc;
constexpr std::int16_t systemScript = -1;
constexpr std::int32_t millisecondScale = 1000;
// In milliseconds, so about 70 minutes. It is still a deadline, unlike noDeadline, which would
// hold back reading ahead.
constexpr ReadTime whileStopped = 0x400000;  // how far off a time is that doesn't come nearer

// Of all instances together, under the library lock.
int openInstances = 0;
// Set anew when the first instance opens, so such times count milliseconds from there.
ReadTime epoch = 0;                                 // time 0 of schedules without a time base
std::map<FileReference, FileSpec> filesAppendedTo;  // bytes may wait in their write buffers

/// Only for a file that somebody reads: a copy from one file to another keeps its buffer.
ErrorCode writeOutAppendedData() {
  for (auto each = filesAppendedTo.begin(); each != filesAppendedTo.end();) {
    // Files that nobody reads stay in the map and are looked at again before the next read.
    if (!ReadFile::find(each->second)) {
      ++each;
      continue;
    }
    // The iterator moves on before its entry is extracted, as extraction makes it invalid. The
    // entry is gone even if the write then fails, and the files behind it wait for the next call.
    const FileReference file = filesAppendedTo.extract(each++).key();
    if (const ErrorCode error = MovieFileFlushAndWrite(file, 0, "", 0, nullptr)) return error;
  }
  return noError;
}

// Half of the reclaimable memory, at least 64 KiB; once half exceeds 4 MiB, a quarter, but no less
// than 4 MiB. With 6 MiB reclaimable the budget is 3 MiB, with 12 MiB it is 4 MiB, with 64 MiB it
// is 16 MiB.
std::int32_t initialBudget() {
  constexpr std::int32_t generous = 0x400000, least = 0x10000;
  std::int32_t reclaimable = 0, contiguous = 0;
  GetReclaimableBytes(&reclaimable, &contiguous);
  const std::int32_t half = reclaimable / 2;
  return half > generous ? std::max(half / 2, generous) : std::max(half, least);
}

/// Where a time base is, and how it moves.
struct Pace {
  ReadTime now = readTimeNow();
  std::int64_t time = now - epoch;  // milliseconds
  FixedPoint rate = fixedOne;

  // Without a time base, time runs at the normal rate from epoch on. A base is asked for its time
  // in milliseconds, so that dueAt can set it against the schedule.
  explicit Pace(TimeBase base) {
    if (!base) return;
    ScaledTime present = {};
    TimeBaseGetTime(base, millisecondScale, &present);
    time = present.value;
    rate = TimeBaseGetEffectiveRate(base);
  }

  /// A negative time means "no deadline yet"; once the rate has changed, it counts as positive.
  ReadTime dueAt(const ScaledTime& schedule) const {
    // A stopped base would mean a division by zero below.
    if (rate == 0) return now + whileStopped;
    const double scale = schedule.scale > 0 ? schedule.scale : millisecondScale;
    const double wanted = std::abs(static_cast<double>(schedule.value)) * millisecondScale / scale;
    // The way still to go on the time base, divided by its rate. A value of 600 at scale 600 is
    // wanted at 1000 ms; from time 400 at double rate that is 300 ms from now. With a negative
    // rate, lower times lie ahead. A time already passed gives a negative wait.
    const double wait = (wanted - static_cast<double>(time)) * fixedOne / rate;
    constexpr double longest = std::numeric_limits<std::int32_t>::max();
    // A very small rate makes the quotient huge, so it is kept within 32 bits before the
    // conversion.
    return now + static_cast<ReadTime>(std::clamp(wait, -longest, longest));
  }
};

// One instance of the component. It holds a locator and from it opens, separately, a file for
// reading and one for writing. The reading side is a ReadFile shared with other handlers on the
// same file, so requests and hints carry this instance as their owner. Methods that change the
// file's bytes drop the read-ahead they make stale, and appended bytes that still wait in buffers
// are written out before somebody reads.
class FileDataHandler {
 public:
  std::int32_t open(InstanceReference self) {
    // The first instance sets up what all of them share. If registering fails, counted_ is still
    // false, so the destructor neither lowers the count nor unregisters.
    if (openInstances == 0) {
      if (RegisterMovieClient() != noError) return fileMemoryFullError;
      ReadFile::budget = initialBudget();
      epoch = readTimeNow();
    }
    ++openInstances;
    counted_ = true;
    ComponentDescription description = {};
    GetComponentDescription(self, &description, nullptr, nullptr, nullptr);
    takesUrls_ = description.subtype == urlReferenceType;
    return noError;
  }

  // Both files are closed while the movie client is still registered; the last counted instance
  // ends the registration.
  ~FileDataHandler() {
    closeForRead();
    if (writeFile_) closeForWrite();
    if (counted_ && --openInstances == 0) UnregisterMovieClient();
  }

  // ---- The reference ---------------------------------------------------------------------------

  std::int32_t initialize(Word, Handle reference, FourCharacterCode type) {
    if (type != fileReferenceType || !reference) return noError;
    locator_ = copyOfHandle(reference);
    return locator_ ? noError : memoryFullError;
  }

  // An empty reference clears the locator. Otherwise the new locator is kept even when its file
  // can't be found: the caller gets an error, but createFile can still make the file there.
  std::int32_t setDataRef(Handle reference) {
    if (bytesOf(reference).empty()) {
      locator_ = {};
      return noError;
    }
    if (const ErrorCode error = makeLocator(reference, locator_)) return error;
    FileSpec spec;
    return locate(spec) == noError ? noError : unresolvedDataReferenceError;
  }

  // The caller gets a new handle, or null without an error when no reference is set.
  std::int32_t getDataRef(Handle* reference) {
    if (!reference) return parameterError;
    *reference = nullptr;
    if (!locator_) return noError;
    if (takesUrls_) {
      // The terminating zero of the address is part of the handle.
      const std::string url = fileUrlOfPath(storedPath(bytesOf(locator_)));
      return NewHandleFromBytes(url.c_str(), reference, static_cast<std::int32_t>(url.size() + 1));
    }
    *reference = newHandleCopy(locator_);
    return *reference ? noError : memoryFullError;
  }

  std::int32_t compareDataRef(Handle reference, std::uint8_t* equal) {
    OwnedHandle other;
    // Equal bytes settle the matter without resolving the two locators; only when they differ are
    // the files located and their paths compared. A reference that gives no locator counts as
    // different, not as an error.
    tell(equal, locator_ && reference && makeLocator(reference, other) == noError &&
                    (HandlesEqual(locator_, other) || locateSameFile(locator_, other)));
    return noError;
  }

  std::int32_t canUseDataRef(Handle reference, std::uint32_t* abilities) {
    // An instance for locators accepts whatever it is given. One for addresses goes by the prefix
    // alone, so the file needn't exist.
    const bool usable = !takesUrls_ || charactersOf(bytesOf(reference)).starts_with("file:");
    tell(abilities, usable ? dataHandlerCanRead | dataHandlerCanWrite : 0);
    return noError;
  }

  // ---- The file --------------------------------------------------------------------------------

  std::int32_t getFileSize(std::int32_t* size) {
    if (!size) return parameterError;
    // An open file is asked directly, the reading side first. Without one the locator is resolved,
    // and the size is that of the data fork.
    if (file_ || writeFile_)
      return MovieFileGetEndOfFile(file_ ? file_->reference() : writeFile_, size);
    FileSpec spec;
    const ErrorCode error = locate(spec);
    return error ? error : dataForkLength(spec, *size);
  }

  std::int32_t getFileName(CountedText name) {
    if (!name || (!file_ && !locator_)) return parameterError;
    const std::string path =
        file_ ? std::string(file_->spec().path()) : storedPath(bytesOf(locator_));
    storeCounted(name, path);
    return path.empty() ? parameterError : noError;
  }

  std::int32_t getFileType(FourCharacterCode* type) {
    if (!type) return parameterError;
    FileInformation information = {};
    const ErrorCode error = getInformation(information);
    if (!error) *type = information.type;
    return error;
  }

  /// Files keep their type in their name.
  std::int32_t setFileType(FourCharacterCode type) { return type ? noError : parameterError; }

  std::int32_t getMimeType(CountedText) {
    constexpr ErrorCode preferencesNotRead = -32766;
    FileInformation information = {};
    if (const ErrorCode error = getInformation(information)) return error;
    InstanceReference preferences = 0;
    if (const std::int32_t error =
            OpenFirstMatchingInstanceWithError("PREF"_4cc, "ICAp"_4cc, &preferences))
      return error;
    CloseComponentInstance(preferences);
    return preferencesNotRead;
  }

  std::int32_t createFile(FourCharacterCode creator, bool deleteFirst) {
    FileSpec spec;
    if (const ErrorCode error = locateEvenIfMissing(spec)) return error;
    FileInformation existing = {};
    // Without a creator from the caller, a file that is kept also keeps its creator. One that is
    // deleted first, or isn't there yet, gets the default.
    if (!creator && !deleteFirst && GetFileSpecTypeInfo(&spec, &existing) == noError)
      creator = existing.creator;
    forgetReadAhead(spec, 0, wholeFile);
    constexpr std::uint32_t fileAlone =
        createWithoutMovie | createWithoutOpening | createWithoutResourceFork;
    return MovieFileCreate(&spec, creator ? creator : defaultCreator, systemScript,
                           deleteFirst ? fileAlone | createDeletingFirst : fileAlone, nullptr,
                           nullptr);
  }

  std::int32_t addMovie(Movie movie, std::int16_t* resourceId) {
    FileSpec spec;
    if (const ErrorCode error = locateEvenIfMissing(spec)) return error;
    // Selected again at the end, so that the caller's current resource file survives the calls in
    // between.
    const ResourceFileRef current = CurrentResourceFileRef();
    // A file that this handler has created has no resource fork yet.
    if (!resourceId || *resourceId != movieInDataFork)
      CreateResourceFileFromSpec(&spec, defaultCreator, movieFileType, systemScript);
    FileReference file = 0;
    ErrorCode error = MovieFileOpen(&spec, &file, FilePermission::readWrite);
    // The spec may come from the stored path alone, so the file can still be missing here. It is
    // then created and left open in file.
    if (error == fileNotFoundError)
      error =
          MovieFileCreate(&spec, defaultCreator, systemScript, createWithoutMovie, &file, nullptr);
    if (!error) {
      error = MovieFileAddResource(movie, file, resourceId, nullptr);
      // Closed even if adding failed; the earlier error is the one reported.
      const ErrorCode closing = MovieFileClose(file);
      if (!error) error = closing;
    }
    SelectResourceFile(current);
    forgetReadAhead(spec, 0, wholeFile);
    return error;
  }

  // ---- Reading ---------------------------------------------------------------------------------

  std::int32_t openForRead() {
    // A second call does nothing, which lets prepareToRead open the file on demand.
    if (file_) return noError;
    if (!locator_) return noDataReferenceError;
    if (const ErrorCode error = ReadFile::open(locator_, file_)) return error;
    // Hints may have arrived before the file was open; they were kept for this moment.
    file_->setHints(this, hints_);
    return noError;
  }

  std::int32_t closeForRead() {
    if (!file_) return noError;
    // Cancels this handler's reads only, and waits for procedures under way unless called from
    // within one. It has to come before the reset, as waiting requests name this instance as their
    // owner.
    finishReads(0, true);
    file_->setHints(this, std::nullopt);
    file_.reset();
    timeBase_ = nullptr;
    return noError;
  }

  std::int32_t scheduleRead(void* to, std::int32_t offset, std::int32_t size, Word reference,
                            const DataSchedule* schedule, DataCompletionProc procedure) {
    // A read of nothing may come without a destination. An error found here also reaches the
    // procedure, so whoever waits for that is not left waiting.
    const bool makesSense = offset >= 0 && size >= 0 && (to || size == 0);
    if (const auto error = static_cast<ErrorCode>(makesSense ? prepareToRead() : parameterError))
      return completed(error, procedure, to, reference);
    ReadRequest request = {this,     static_cast<std::uint8_t*>(to), offset, size, reference,
                           procedure};
    // Without a schedule, or without a buffer to read ahead into, the read is done before this
    // returns. readNow calls the procedure itself, so completed isn't needed.
    if (!schedule || !hasBuffer()) return file_->reader().readNow(request);

    request.schedule = schedule->time;
    const Pace pace(schedule->time.base);
    // If the rate has changed, this also moves the reads that already wait. The new read has a
    // deadline only with a value from 0 up and a scale other than noDeadlineScale. A value of -600
    // at scale 600 waits without one until a change of rate makes retime count it as 1000 ms.
    if (schedule->time.scale > 0) follow(schedule->time.base, pace);
    const bool hasDeadline = schedule->time.scale != noDeadlineScale && schedule->time.value >= 0;
    request.due = hasDeadline ? pace.dueAt(schedule->time) : noDeadline;
    // A read whose moment has passed isn't worth planning and is done at once.
    if (request.due < pace.now) return file_->reader().readNow(request);
    file_->reader().schedule(request, isPlaying());
    return noError;
  }

  std::int32_t isFileStillThere(std::uint8_t* isThere) {
    tell(isThere, !file_ || isForkStillThere(file_->reference()));
    return noError;
  }

  std::int32_t task() {
    if (!file_) return noError;
    if (const std::int32_t error = prepareToRead()) return error;
    // The rate is looked up at each call while reads of this handler wait, and deadlines are moved
    // before service picks the reads that are due.
    if (timeBase_ && file_->reader().hasRequestsOf(this)) follow(timeBase_, Pace(timeBase_));
    file_->reader().service(isPlaying());
    return noError;
  }

  std::int32_t finishReads(Word reference, bool cancel) {
    if (!file_) return parameterError;
    // The waiting reads may want bytes that were only appended so far, so these are written out
    // first. Cancelled reads need none.
    if (!cancel) prepareToRead();
    const auto isChosen = [&](const ReadRequest& request) {
      // Reference 0 means all: when finishing, the reads of every handler on the file; when
      // cancelling, only those of this one, so that closing here leaves the others' reads alone.
      if (reference == 0) return !cancel || request.owner == this;
      return request.owner == this && request.reference == reference;
    };
    return file_->reader().finish(isChosen, cancel) ? noError : parameterError;
  }

  std::int32_t discardReadAhead() {
    // The buffer is shared, so other handlers on the file lose their read-ahead too.
    if (file_) file_->reader().forget(0, wholeFile);
    return noError;
  }

  std::int32_t setPlaybackHints(std::uint32_t, std::int32_t firstOffset, std::int32_t endOffset,
                                std::int32_t bytesPerSecond) {
    const PlaybackHints hints = {firstOffset, endOffset, bytesPerSecond};
    // The hints are kept in any case, for a later openForRead; an open file hears only of a
    // change.
    if (std::exchange(hints_, hints) != hints && file_) file_->setHints(this, hints);
    return noError;
  }

  std::int32_t setMemoryBudget(std::int32_t bytes) {
    // One budget for all files being read, not for this instance alone.
    ReadFile::budget = bytes;
    return noError;
  }

  std::int32_t getMemoryBudget(std::int32_t* bytes) {
    tell(bytes, ReadFile::budget);
    return noError;
  }

  // ---- Writing ---------------------------------------------------------------------------------

  std::int32_t openForWrite() {
    if (writeFile_) return alreadyOpenForWritingError;
    if (!locator_) return noDataReferenceError;
    // Append, writeAt and setFileSize find the file's readers by this spec, so it must be set
    // before writing starts. A missing file ends the attempt here.
    if (const ErrorCode error = locate(writeSpec_)) return error;
    FileReference file = 0;
    const ErrorCode error = OpenMovieFileRecord(locator_, FilePermission::write, &file, 0);
    // Set only on success, as a value other than 0 means open for writing.
    if (!error) writeFile_ = file;
    return error;
  }

  std::int32_t closeForWrite() {
    if (!writeFile_) return alreadyClosedError;
    // A write of size 0 adds nothing itself but brings out what append has left in the buffers.
    // The entry in filesAppendedTo goes before the file is closed, since its key is no longer
    // valid afterwards. Closing happens even if writing failed, and the writing error comes first.
    const ErrorCode writing = MovieFileFlushAndWrite(writeFile_, 0, "", 0, nullptr);
    filesAppendedTo.erase(writeFile_);
    const ErrorCode closing = CloseMovieFileRecord(std::exchange(writeFile_, 0));
    return writing ? writing : closing;
  }

  std::int32_t flush() { return writeFile_ ? MovieFileFlush(writeFile_) : notOpenForWritingError; }

  std::int32_t append(Handle from, std::int32_t offsetInHandle, std::int32_t size,
                      std::int32_t* offset) {
    if (!writeFile_) return notOpenForWritingError;
    if (!handleHolds(from, offsetInHandle, size)) return parameterError;
    // A segment read at the old end holds fewer bytes than the file will soon have there, so
    // read-ahead from that end on is dropped. When nobody reads the file, its end isn't even asked
    // for.
    if (std::int32_t end = 0;
        ReadFile::find(writeSpec_) && MovieFileGetEndOfFile(writeFile_, &end) == noError)
      forgetReadAhead(writeSpec_, end, wholeFile);
    // Tells prepareToRead that bytes may be waiting; an entry from an earlier append stays as it
    // is.
    filesAppendedTo.try_emplace(writeFile_, writeSpec_);
    // The handle's bytes must stay in place while the file layer reads from them.
    const LockedHandle locked(from);
    return MovieFileAppendMediaData(writeFile_, &size, bytesOf(from).data() + offsetInHandle,
                                    offset);
  }

  std::int32_t writeAt(const void* from, std::int32_t offset, std::int32_t size,
                       DataCompletionProc procedure, Word reference) {
    if (!writeFile_) return completed(fileNotOpenError, procedure, from, reference);
    // Added in 64 bits: offset 2147483000 and 1000 bytes end at 2147484000, which is more than 32
    // signed bits hold.
    forgetReadAhead(writeSpec_, offset, std::int64_t{offset} + size);
    return completed(MovieFileFlushAndWrite(writeFile_, size, from, offset, nullptr), procedure,
                     from, reference);
  }

  std::int32_t setFileSize(std::int32_t size) {
    if (!writeFile_) return notOpenError;
    forgetReadAhead(writeSpec_, size, wholeFile);
    // Waiting bytes go out before the length is set; written afterwards, they could lengthen the
    // file again.
    if (const ErrorCode error = MovieFileFlushAndWrite(writeFile_, 0, "", 0, nullptr)) return error;
    return SetFileLength(writeFile_, size);
  }

 private:
  // Gives the locator a handle of its own, copied from the reference or made from the path in an
  // address. On failure the old locator stays.
  ErrorCode makeLocator(Handle reference, OwnedHandle& locator) const {
    Handle made = nullptr;
    if (!takesUrls_) {
      made = newHandleCopy(reference);
      if (!made) return memoryFullError;
    } else {
      const auto path = pathOfFileUrl(charactersOf(bytesOf(reference)));
      // The length is passed on as a 16-bit number, so a longer path is refused here instead of
      // being cut.
      if (!path || path->size() > std::numeric_limits<std::int16_t>::max()) return parameterError;
      if (const ErrorCode error = NewFileLocatorFromPath(static_cast<std::int16_t>(path->size()),
                                                         path->data(), 0, 0, &made))
        return error;
    }
    locator = OwnedHandle(made);
    return noError;
  }

  ErrorCode locate(FileSpec& spec) const { return locateFile(locator_, spec); }

  ErrorCode locateEvenIfMissing(FileSpec& spec) const {
    if (!locator_) return noDataReferenceError;
    const ErrorCode error = locate(spec);
    // Success returns here as well. For a missing file the path stored in the locator takes the
    // place of the resolved one, so that createFile and addMovie know where to create it.
    if (error != fileNotFoundError) return error;
    spec = FileSpec(storedPath(bytesOf(locator_)));
    return noError;
  }

  ErrorCode getInformation(FileInformation& information) const {
    FileSpec spec;
    const ErrorCode error = locate(spec);
    return error ? error : GetFileSpecTypeInfo(&spec, &information);
  }

  // The range ends before to. A file that nobody reads has nothing to drop.
  static void forgetReadAhead(const FileSpec& spec, std::int64_t from, std::int64_t to) {
    if (ReadFile* file = ReadFile::find(spec)) file->reader().forget(from, to);
  }

  // A read's procedure may ask for the next read from the service thread, which must keep away from
  // what the library lock guards.
  std::int32_t prepareToRead() {
    if (!file_)
      if (const std::int32_t error = openForRead()) return error;
    return isInterruptThread() ? noError : writeOutAppendedData();
  }
  bool hasBuffer() {
    // An interrupt-level thread takes the buffer as it is; findBuffer is left to the other
    // threads.
    return isInterruptThread() ? file_->reader().bufferSize() > 0 : file_->findBuffer();
  }

  /// The deadlines of waiting reads move with the rate of their time base.
  void follow(TimeBase base, const Pace& pace) {
    // Base and rate are both stored in any case. With another base, the new rate says nothing
    // about reads planned by the old one, so they keep their deadlines. Only a new rate on the
    // same base recomputes them, as when 1.0 becomes 0.
    const bool sameBase = timeBase_.exchange(base) == base;
    if (rate_.exchange(pace.rate) == pace.rate || !sameBase) return;
    file_->reader().retime(this, [&](const ScaledTime& schedule) { return pace.dueAt(schedule); });
  }
  // Reads without a time base don't count as playing, which keeps planTransfer from fetching far
  // ahead for them.
  bool isPlaying() const { return timeBase_ && rate_ != 0; }

  // Set once open has raised openInstances; only then may the destructor lower it.
  bool counted_ = false;
  bool takesUrls_ = false;
  // Empty while no reference is set.
  OwnedHandle locator_;

  std::shared_ptr<ReadFile> file_;
  PlaybackHints hints_;
  std::atomic<TimeBase> timeBase_ = nullptr;  // of the last schedule
  // The rate that follow saw last. Atomic like timeBase_, since a procedure may schedule the next
  // read from the service thread.
  std::atomic<FixedPoint> rate_ = 0;

  // 0 while the file isn't open for writing.
  FileReference writeFile_ = 0;
  FileSpec writeSpec_;
};

}  // namespace

// The table turns each selector into a call of a handler method. DataHandlerRead goes through
// readIntoHandle, which calls scheduleRead without a schedule, so the read has ended when the
// handle is unlocked.
extern "C" [[gnu::visibility("default")]] Word ScheduledFileDataHComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Handler = FileDataHandler;
  using Table =
      ComponentSelectorTable<Handler, 0x0003000B, Accepts<RegisterRequest>,
                             Answers<DataHandlerInitialize, &Handler::initialize>,
                             Answers<DataHandlerSetDataRef, &Handler::setDataRef>,
                             Answers<DataHandlerGetDataRef, &Handler::getDataRef>,
                             Answers<DataHandlerCompareDataRef, &Handler::compareDataRef>,
                             Answers<DataHandlerCanUseDataRef, &Handler::canUseDataRef>,
                             Answers<DataHandlerGetFileSize, &Handler::getFileSize>,
                             Answers<DataHandlerGetFileName, &Handler::getFileName>,
                             Answers<DataHandlerGetFileType, &Handler::getFileType>,
                             Answers<DataHandlerSetFileType, &Handler::setFileType>,
                             Answers<DataHandlerGetMimeType, &Handler::getMimeType>,
                             Answers<DataHandlerCreateFile, &Handler::createFile>,
                             Answers<DataHandlerAddMovie, &Handler::addMovie>,
                             Answers<DataHandlerOpenForRead, &Handler::openForRead>,
                             Answers<DataHandlerCloseForRead, &Handler::closeForRead>,
                             Answers<DataHandlerRead, readIntoHandle<Handler>>,
                             Answers<DataHandlerScheduleRead, &Handler::scheduleRead>,
                             Answers<DataHandlerTask, &Handler::task>,
                             Answers<DataHandlerFinishReads, &Handler::finishReads>,
                             Answers<DataHandlerDiscardReadAhead, &Handler::discardReadAhead>,
                             Answers<DataHandlerSetPlaybackHints, &Handler::setPlaybackHints>,
                             Answers<DataHandlerSetMemoryBudget, &Handler::setMemoryBudget>,
                             Answers<DataHandlerGetMemoryBudget, &Handler::getMemoryBudget>,
                             Answers<DataHandlerOpenForWrite, &Handler::openForWrite>,
                             Answers<DataHandlerCloseForWrite, &Handler::closeForWrite>,
                             Answers<DataHandlerFlush, &Handler::flush>,
                             Answers<DataHandlerAppend, &Handler::append>,
                             Answers<DataHandlerWrite, &Handler::writeAt>,
                             Answers<DataHandlerSetFileSize, &Handler::setFileSize>,
                             Answers<DataHandlerIsFileStillThere, &Handler::isFileStillThere>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
