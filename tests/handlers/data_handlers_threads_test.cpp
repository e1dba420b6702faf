// The data handlers, and the file handler's reads among the library's threads.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <atomic>
#include <deque>
#include <random>

#include "handlers/data/file_urls.h"
#include "handlers/media_tools.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

namespace {

// One read, with room for its bytes and for how it ended. The handler gets pointers to the object
// and to its bytes, so it must neither move nor go away before the read has completed.
struct Read {
  std::int32_t offset;
  std::string bytes;
  // The result starts as something other than noError, so a read that never completed can't pass
  // for a good one.
  std::atomic<int> completions = 0, result = 1;

  // The question marks show afterwards which bytes were not written.
  Read(std::int32_t at, std::int32_t size) : offset(at), bytes(size, '?') {}
  std::int32_t start(InstanceReference handler, const DataSchedule* schedule = nullptr) {
    const auto ended = [](void*, Word read, ErrorCode result) {
      fromWord<Read*>(read)->result = result;
      // Counted after the result is stored, so whoever sees the completion also sees its result.
      ++fromWord<Read*>(read)->completions;
    };
    return DataHandlerScheduleRead(handler, bytes.data(), offset, bytes.size(), toWord(this),
                                   schedule, ended);
  }
};

/// Of the whole process, as the system counts them.
long readCalls() {
  std::ifstream counts("/proc/self/io");
  std::string name;
  long count = 0;
  // Name and number are taken in pairs, so the count is that of the system's read calls when the
  // loop stops at their name.
  while (counts >> name >> count && name != "syscr:") {
  }
  return count;
}

class FileReads : public testing::Test {
 protected:
  FileReads() { folder.write("data", file); }
  ~FileReads() { TimeBaseDispose(base); }

  OwnedInstance open() {
    OwnedInstance handler = openDataHandler(fileReferenceType, locatorOf(folder.spec("data")));
    DataHandlerSetPlaybackHints(handler, 0, 0, file.size(), 200000);
    return handler;
  }
  Read& schedule(InstanceReference handler, std::int32_t offset, std::int32_t size,
                 std::int32_t milliseconds) {
    // In milliseconds on the fixture's time base. Until a test gives that a rate it stands still,
    // and nothing comes due.
    const DataSchedule when = {{milliseconds, 1000, base}};
    reads.emplace_back(offset, size).start(handler, &when);
    return reads.back();
  }
  void serve(std::initializer_list<InstanceReference> handlers, int milliseconds) {
    // Each handler gets its turn, then 20 milliseconds pass on the stopped clock.
    for (int passed = 0; passed < milliseconds; passed += 20) {
      for (const InstanceReference handler : handlers) DataHandlerTask(handler);
      platform::letTimePass(20);
    }
  }
  void expectAllRead() {
    for (const Read& read : reads) {
      // Completed exactly once and without an error. A failed assertion leaves this function only;
      // the test that called it goes on.
      ASSERT_EQ(std::pair(read.completions.load(), read.result.load()), std::pair(1, 0))
          << read.offset;
      ASSERT_TRUE(read.bytes == file.substr(read.offset, read.bytes.size())) << read.offset;
    }
  }

  const platform::StoppedClock clock;
  MovieClientScope client;
  TemporaryFolder folder;
  // Noise, so that bytes from a wrong place in the file don't look right.
  const std::string file = noiseBytes(1000 * 1024);
  const TimeBase base = TimeBaseNew();
  // A deque, because adding at its end leaves the earlier reads where they are, and handlers may
  // still be writing into them.
  std::deque<Read> reads;
};

TEST_F(FileReads, InAnyOrderFromTwoHandlersEndOnceAndInTime) {
  const OwnedInstance first = open(), second = open();
  // A fixed seed, so that each run of the test makes the same reads.
  std::mt19937 random(1);
  TimeBaseSetRate(base, fixedOne);
  for (int i = 0; i < 300; ++i) {
    // Every tenth read may have up to 150000 bytes, the others fewer than 5000. The offset below
    // is chosen so that none goes beyond the end of the file.
    const std::int32_t size = random() % (i % 10 ? 5000 : 150000);
    schedule(i % 2 ? first : second, random() % (file.size() - size), size, random() % 2000);
    if (i % 50 == 0) serve({first}, 20);
  }
  // The times asked for lie below 2000. With the six turns of 20 milliseconds above, the time base
  // gets to 2020, past the last of them.
  serve({first, second}, 1900);
  expectAllRead();
}

TEST_F(FileReads, ThatFollowEachOtherAreReadAheadInSegments) {
  const OwnedInstance handler = open();
  DataHandlerOpenForRead(handler);
  TimeBaseSetRate(base, fixedOne);
  // Taken after the file has been opened, so that this isn't counted. The number is that of the
  // whole process, which is why the check allows for some more.
  const long before = readCalls();
  for (int i = 0; i < 1000; ++i) schedule(handler, i * 1024, 1024, 60000 + i);
  serve({handler}, 100);  // long before they are due
  // The 1000 reads cover the whole file. In 40 calls at most, one call has to serve 25 of them on
  // average.
  EXPECT_LE(readCalls() - before, 40);
  expectAllRead();
}

TEST_F(FileReads, WaitForTheirTimeOrForBeingFinished) {
  const OwnedInstance handler = open();
  const Read& timed = schedule(handler, 900000, 100, 1000);
  serve({handler}, 2000);
  EXPECT_EQ(timed.completions, 0) << "its time base stands";
  // At double rate, 500 milliseconds take the time base to 1000, when the read is due.
  TimeBaseSetRate(base, 2 * fixedOne);
  serve({handler}, 500);
  EXPECT_EQ(timed.completions, 1);

  // With this scale a read has no time of its own and waits until it is finished or cancelled.
  const DataSchedule whenever = {{0, noDeadlineScale, base}};
  // The one to be cancelled is kept out of reads, since expectAllRead wants each read in there to
  // succeed.
  Read &finished = reads.emplace_back(5, 100), cancelled(500000, 100);
  finished.start(handler, &whenever);
  cancelled.start(handler, &whenever);
  serve({handler}, 100);
  EXPECT_EQ(finished.completions + cancelled.completions, 0);
  // The reference picks out one read, and true cancels it. The second time it is no longer there,
  // which is an error.
  EXPECT_EQ(DataHandlerFinishReads(handler, toWord(&cancelled), true), noError);
  EXPECT_EQ(DataHandlerFinishReads(handler, toWord(&cancelled), true), parameterError);
  EXPECT_EQ(std::pair(cancelled.completions.load(), cancelled.result.load()),
            std::pair(1, int{cancelledError}));
  // A reference of 0 means whatever is still waiting; with false it is read, not cancelled.
  EXPECT_EQ(DataHandlerFinishReads(handler, 0, false), noError);
  expectAllRead();
}

TEST_F(FileReads, EndOnceWhenTheDiskFailsOrTheHandlerCloses) {
  TimeBaseSetRate(base, fixedOne);
  for (int round = 0; round < 12; ++round) {
    {
      // Closed at the end of this block, before the checks: by then each read must have completed,
      // be it through its data, an error or the closing.
      const OwnedInstance handler = open();
      DataHandlerOpenForRead(handler);
      // The odd rounds meet a failing disk; the even ones only close the handler with its reads
      // still waiting.
      if (round % 2) platform::failFileCall(round, EIO, true);
      for (int i = 0; i < 100; ++i) schedule(handler, i * 9000, 9000, 60000);
      // In rounds 1, 5 and 9 the reads are finished first, and the closing has to leave them at
      // one completion.
      if (round % 4 == 1) DataHandlerFinishReads(handler, 0, false);
    }
    // Only after the closing, so that it meets the failures too.
    platform::stopFailingFileCalls();
    for (const Read& read : reads) {
      ASSERT_EQ(read.completions, 1);
      // A failed read may hold anything, but one that reports success must have the right bytes.
      ASSERT_TRUE(read.result != noError || read.bytes == file.substr(read.offset, 9000));
    }
    reads.clear();
  }
}

TEST_F(FileReads, SeeWhatIsWrittenAndNothingBeyondTheEnd) {
  const OwnedInstance reader = open(), writer = open();
  const auto read = [&](std::int32_t offset, std::int32_t size) {
    Read one(offset, size);
    // Without a schedule the read is over when the call returns, and the completion is given the
    // same result.
    const std::int32_t result = one.start(reader);
    EXPECT_EQ(one.result, result);
    return std::pair(result, one.bytes);
  };
  const std::int32_t end = file.size();
  // The two bytes that exist arrive, and the rest of the room stays as it was.
  EXPECT_EQ(read(end - 2, 4), std::pair(std::int32_t{endOfFileError}, file.substr(end - 2) + "??"));
  EXPECT_EQ(read(-1, 2).first, parameterError);
  // Gives the reader something to keep from this part of the file. What the writer puts there next
  // must show all the same.
  read(0, 10);
  EXPECT_EQ(DataHandlerCloseForWrite(writer), alreadyClosedError);
  ASSERT_EQ(DataHandlerOpenForWrite(writer), noError);
  DataHandlerWrite(writer, "new", 100, 3, nullptr, 0);
  EXPECT_EQ(read(100, 3).second, "new");
  std::int32_t offset = 0;
  // Takes four bytes from the third on, "more". The read asks for five and so runs into the end.
  DataHandlerAppend(writer, TestHandle("..more"), 2, 4, &offset);
  EXPECT_EQ(read(offset, 5), std::pair(std::int32_t{endOfFileError}, std::string("more?")));
  read(0, 10);
  DataHandlerSetFileSize(writer, 50);
  EXPECT_EQ(read(60, 1).first, endOfFileError);
}

/// As samples are into the room that it has reserved for them.
TEST_F(FileReads, SeeWhatAnotherProgramHadWrittenBeforeTheirHandlerOpened) {
  const OwnedInstance earlier = open();
  schedule(earlier, 0, 100, 60000);
  // Lets the earlier handler read from the beginning of the file before that is replaced. It stays
  // open, and what it has must not be passed on to the later one.
  serve({earlier}, 100);
  expectAllRead();
  folder.write("data", std::string(file.size(), 'n'));
  const OwnedInstance later = open();
  Read read(200, 5);
  EXPECT_EQ(read.start(later), noError);
  EXPECT_EQ(read.bytes, "nnnnn");
}

TEST_F(FileReads, TakeTheBufferOfAFileThatRestsWhenTheBudgetIsSpent) {
  folder.write("other", "other");
  const OwnedInstance resting = openDataHandler(fileReferenceType, locatorOf(folder.spec("other")));
  std::int32_t budget = 0;
  // Set through one handler, but the other one has to manage with it too.
  DataHandlerSetMemoryBudget(resting, 32 * 1024);
  DataHandlerOpenForRead(resting);
  DataHandlerGetMemoryBudget(resting, &budget);
  EXPECT_EQ(budget, 32 * 1024);
  const OwnedInstance handler = open();
  // To wait, the read needs a buffer, and it can only get that from the file that rests.
  EXPECT_EQ(schedule(handler, 900000, 100, 1000).completions, 0)
      << "only with a buffer can it wait";

  const DataSchedule later = {{1000, 1000, base}};
  // The resting handler has lost its buffer, so this read can't wait for its time: the bytes are
  // there as soon as the call returns.
  Read direct(1, 4);
  direct.start(resting, &later);
  EXPECT_EQ(direct.bytes, "ther");
  DataHandlerFinishReads(handler, 0, false);
  expectAllRead();
}

TEST_F(FileReads, OutliveTheirTimeBase) {
  const OwnedInstance handler = open();
  const TimeBase brief = TimeBaseNew();
  const DataSchedule later = {{1000, 1000, brief}};
  reads.emplace_back(900000, 100).start(handler, &later);
  // The read is still waiting for a time on it. From here on the handler must not ask the time
  // base any more.
  TimeBaseDispose(brief);
  serve({handler}, 40);
  // Whether or not the turns above have read it, it must have ended once after this.
  DataHandlerFinishReads(handler, 0, false);
  expectAllRead();
}

TEST(FileData, IsCreatedCutAndGivenAMovie) {
  MovieClientScope client;
  const TemporaryFolder folder;
  const std::pair<FourCharacterCode, std::string> references[] = {
      {fileReferenceType, locatorOf(folder.spec("new.mov"))},
      {urlReferenceType, "file://" + folder.host("new.mov").string()}};
  for (const auto& [type, reference] : references) {
    const OwnedInstance handler(OpenFirstMatchingInstance(dataHandlerType, type));
    // The file doesn't exist yet, which is reported, but the reference is kept: the next call
    // creates the file from it.
    EXPECT_EQ(DataHandlerSetDataRef(handler, TestHandle(reference)), unresolvedDataReferenceError);
    ASSERT_EQ(DataHandlerCreateFile(handler, 0, true), noError);
    ASSERT_EQ(DataHandlerOpenForWrite(handler), noError);
    std::int32_t first = 0, second = 0, size = 0;
    DataHandlerAppend(handler, TestHandle("0123456789"), 0, 10, &first);
    // Keeps four of the ten digits. The next append has to begin right there, which makes
    // "0123ab".
    DataHandlerSetFileSize(handler, first + 4);
    DataHandlerGetFileSize(handler, &size);
    DataHandlerAppend(handler, TestHandle("ab"), 0, 2, &second);
    EXPECT_EQ(std::pair(size, second), std::pair(first + 4, first + 4));
    std::int16_t id = 0;
    const MemoryMovie movie;
    MovieSetTimeScale(movie, 1234);
    EXPECT_EQ(DataHandlerAddMovie(handler, movie, &id), noError);
    EXPECT_EQ(DataHandlerCloseForWrite(handler), noError);
    // Counted from where the first append went, as that need not be the beginning of the file.
    EXPECT_EQ(folder.read("new.mov").substr(first, 6), "0123ab");
    EXPECT_EQ(MovieGetTimeScale(openMovie(folder.spec("new.mov"))), 1234);

    FourCharacterCode fileType = 0;
    CountedString text;
    EXPECT_EQ(DataHandlerGetFileType(handler, &fileType), noError);
    EXPECT_EQ(DataHandlerGetMimeType(handler, text), noComponentError);
    EXPECT_EQ(DataHandlerGetFileName(handler, text), noError);
    EXPECT_TRUE(text.view().ends_with("new.mov"));
    // The second kind of reference has to start without the file as well.
    std::filesystem::remove(folder.host("new.mov"));
  }
}

TEST(FileAddresses, BecomePathsAndComeBack) {
  // A bar may stand for the drive's colon, %20 becomes a blank, and a percent sign without two hex
  // digits behind it stays. What follows a semicolon in a folder's name is dropped, but %3b gives
  // a real one. A path without a drive is put on C, and another host or scheme gives nothing.
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {"<URL:file:///C|/dir/a%20b.mov>", "C:\\dir\\a b.mov"},
      {"FILE://LocalHost/d:/100%/%3b", "d:\\100%\\;"},
      {"file:///a;type=b/c", "C:\\a\\c"},
      {"file://elsewhere/a", std::nullopt},
      {"http:///a", std::nullopt}};
  for (const auto& [url, path] : cases) {
    EXPECT_EQ(pathOfFileUrl(url), path);
    // Goes from path to address and back, since several addresses can name one path. The empty
    // address stands for those that have none.
    EXPECT_EQ(pathOfFileUrl(path ? fileUrlOfPath(*path) : ""), path);
  }
}

TEST(HandleData, IsReadAsFarAsItGoesAndOnlyFromALiveHandle) {
  const OwnedInstance handler = openDataHandler(handleReferenceType, bytesOfValue(Handle{}));
  DataHandlerAppend(handler, TestHandle("0123456789"), 0, 10, nullptr);
  Handle own = nullptr;
  // The caller gets a handle of its own with the reference in it and has to destroy it.
  DataHandlerGetDataRef(handler, &own);
  DataHandlerSetDataRef(handler, own);  // must not free the data that it names
  DestroyHandle(own);
  Read tail(7, 5), before(-1, 2), wild(0, 1);
  EXPECT_EQ(before.start(handler), parameterError);
  EXPECT_EQ(before.result, parameterError);
  // Only three of the five bytes exist from offset 7 on. They are delivered, and the completion
  // still comes just once.
  EXPECT_EQ(tail.start(handler), endOfFileError);
  EXPECT_EQ(std::pair(tail.bytes, tail.completions.load()), std::pair(std::string("789??"), 1));

  // A reference made by hand: a number that is no handle, then a counted name. The read must find
  // that out and not follow it, while the name can still be asked for.
  DataHandlerSetDataRef(handler, TestHandle(bytesOfValue(Word{0x1234}) + "\x04name"));
  EXPECT_EQ(wild.start(handler), fileNotFoundError);
  CountedString name;
  DataHandlerGetFileName(handler, name);
  EXPECT_EQ(name.view(), "name");
}

}  // namespace
