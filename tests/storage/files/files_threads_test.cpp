/*
 * Tests the asynchronous file calls, whose completion routines run on a worker. A Request bundles
 * a parameter block with its buffer and a latch, so that a test can start a transfer, wait for the
 * latch and then look at the result. Reference, buffer and block have to live until the completion
 * has run. The last two tests go further: one starts transfers from within the completion, the
 * other holds the worker up to fill its queue.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <latch>
#include <vector>

#include "support/temporary_folder.h"

using namespace lumenfold;

/// A request that a test can wait for.
struct Request : FileParamBlock {
  Request(FileReference reference, std::int32_t count, std::int32_t from) : bytes(count, '-') {
    file = reference;
    transfer = {bytes.data(), count, 0, fromStart, from};
    // The cast back works because the block is the base of the Request. Counting down comes last,
    // since the waiting test may destroy the request from then on.
    completion = [](FileParamBlock* block) { static_cast<Request*>(block)->done.count_down(); };
  }
  std::string bytes;
  std::latch done{1};
};

class FilesThreads : public testing::Test {
 protected:
  FilesThreads() { folder.write("a", "0123456789"); }
  FileReference open() {
    const FileSpec spec = folder.spec("a");
    FileReference file = -1;
    EXPECT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file), noError);
    return file;
  }
  TemporaryFolder folder;
};

TEST_F(FilesThreads, ReadsAndWritesCompleteOnTheWorker) {
  const FileReference file = open();
  Request read(file, 100, 6);
  EXPECT_EQ(ReadFileAsyncByParamBlock(&read), noError);
  read.done.wait();
  EXPECT_EQ(read.result, endOfFileError);
  EXPECT_EQ(read.transfer.actualCount, 4);
  EXPECT_EQ(read.transfer.offset, 10);
  EXPECT_EQ(read.bytes.substr(0, 4), "6789");

  Request write(file, 3, 10);
  EXPECT_EQ(WriteFileAsyncByParamBlock(&write), noError);
  CountedString name;
  FileParamBlock opened;
  opened.name = name;
  opened.file = file;
  EXPECT_EQ(GetOpenFileInfoByParamBlock(&opened), noError);
  // The write may or may not have reached the file yet, so the length can be more than 10 but not
  // less.
  EXPECT_GE(opened.openFile.physicalLength, 10);
  EXPECT_EQ(CloseFileRef(file), noError);  // waits for the write
  EXPECT_EQ(folder.read("a"), "0123456789---");
  write.done.wait();
  EXPECT_EQ(write.result, noError);
  // The latch is used up, so the refusal is read from the return value and not waited for.
  EXPECT_EQ(ReadFileAsyncByParamBlock(&write), fileNotOpenError);
}

TEST_F(FilesThreads, AFailedReadIsNoEndOfFile) {
  const FileReference file = open();
  Request read(file, 4, 0);
  // Set after opening, so that the failure strikes the read.
  platform::failFileCall(1, EIO);
  ReadFileAsyncByParamBlock(&read);
  read.done.wait();
  EXPECT_TRUE(platform::stopFailingFileCalls());
  EXPECT_EQ(read.result, inputOutputError);
  CloseFileRef(file);
}

TEST_F(FilesThreads, ACompletionRoutineMayStartTheNextTransfer) {
  struct Chain : FileParamBlock {
    char byte = 0;
    std::string read;
    std::latch done{1};
  } chain;
  chain.file = open();
  chain.transfer = {&chain.byte, 1, 0, fromStart, 0};
  chain.completion = [](FileParamBlock* block) {
    Chain& chain = *static_cast<Chain*>(block);
    // The read after the tenth byte meets the end of the file, and this is what ends the chain.
    if (block->result != noError) return chain.done.count_down();
    chain.read += chain.byte;
    // Goes on from where the last read ended, so the offset needs no care.
    block->transfer.positioning = fromPosition;
    ReadFileAsyncByParamBlock(block);
  };
  ReadFileAsyncByParamBlock(&chain);
  chain.done.wait();
  EXPECT_EQ(chain.read, "0123456789");
  CloseFileRef(chain.file);
}

TEST_F(FilesThreads, TheWorkerTakes32AndTheNextIsDoneAtOnce) {
  // Static, because a completion routine is a plain function pointer and its lambda can't capture.
  static std::latch* gate;
  std::latch opened(1);
  gate = &opened;
  std::vector<FileReference> files;
  std::vector<std::unique_ptr<Request>> reads;
  for (int i = 0; i < 33; ++i) {
    files.push_back(open());
    reads.push_back(std::make_unique<Request>(files.back(), 10, 0));
  }
  // The first completion blocks the worker, so the reads behind it pile up. With 32 taken, the
  // last of the 33 is complete by the time its call returns, while number 31 is still waiting.
  reads[0]->completion = [](FileParamBlock* block) {
    gate->wait();
    static_cast<Request*>(block)->done.count_down();
  };
  for (const auto& each : reads) ReadFileAsyncByParamBlock(each.get());
  EXPECT_TRUE(reads[32]->done.try_wait());
  EXPECT_FALSE(reads[31]->done.try_wait());
  // Must come before the waits below, which would otherwise never end.
  opened.count_down();
  for (const auto& each : reads) {
    each->done.wait();
    EXPECT_EQ(each->bytes, "0123456789");
  }
  for (const FileReference file : files) CloseFileRef(file);
}
