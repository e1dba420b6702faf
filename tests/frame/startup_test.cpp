/*
 * Follows the library through starting and stopping: nested starts, starts that fail halfway, and
 * the procedures run when memory goes or the program crashes. The whole program shares one
 * library, so a test that stops it has to start it again before it ends. Handles and their memory
 * live only between the first start and the last stop, which the tests use to see whether the
 * library is really down.
 */
#include "frame/startup.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <cstdio>
#include <exception>
#include <string>

#include "drawing/pictures/compressed_pictures.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"

using namespace lumenfold;

/// Each test begins with the library up once, and leaves it so.
TEST(Startup, CallsNest) {
  EXPECT_EQ(LibraryInitialize(0), 0);
  const Handle handle = AllocateHandle(10);
  // The answer is the number of starts still open, so the handle outlives this call and goes with
  // the next.
  EXPECT_EQ(LibraryTerminate(), 1);
  EXPECT_EQ(GetHandleLength(handle), 10);
  LibraryTerminate();
  EXPECT_EQ(AllocateHandle(10), nullptr);
  EXPECT_EQ(GetHandleLength(handle), 0);
  EXPECT_EQ(LibraryTerminate(), 0);  // nothing runs: nothing happens
  EXPECT_EQ(LibraryInitialize(startWithoutSound | startWithoutDirectScreenAccess), 0);
  EXPECT_EQ(drawThroughGdiOnly, 1);
  LibraryTerminate();
  EXPECT_EQ(LibraryInitialize(0), 0);
  EXPECT_EQ(drawThroughGdiOnly, 0);
}

TEST(Startup, StopsWhatAFailedStartLeftRunning) {
  LibraryTerminate();
  platform::desktop::setMode({.bitsPerPixel = 2});  // no drawing on such a screen
  const std::int16_t error = LibraryInitialize(0);
  EXPECT_LT(error, 0);
  // A failed start leaves memory running, so allocation works although the library isn't up.
  const Handle early = AllocateHandle(10);
  EXPECT_NE(early, nullptr);
  platform::desktop::setMode({});
  EXPECT_EQ(LibraryInitialize(0), 0);  // takes the rest of the failed start down first
  // One call brings the count to 0: the failed start was not counted.
  EXPECT_EQ(LibraryTerminate(), 0);

  platform::desktop::setMode({.bitsPerPixel = 2});
  EXPECT_EQ(LibraryInitialize(0), error);
  EXPECT_EQ(LibraryTerminate(), 0);
  EXPECT_EQ(AllocateHandle(10), nullptr);
  platform::desktop::setMode({});
  EXPECT_EQ(LibraryInitialize(0), 0);
}

TEST(Startup, MemoryTellsItsUsersWhenItGoes) {
  // Static, because lambdas passed as plain function pointers can't capture.
  static std::string called;
  registerMemoryCleanupProc([](Word, Word) { called += '5'; }, 5);
  registerMemoryCleanupProc([](Word, Word) { called += 'x'; }, 1);
  registerMemoryCleanupProc([](Word, Word) { called += '3'; }, 3);
  registerMemoryCleanupProc([](Word, Word) { called += '1'; }, 1);
  const MemoryCleanupProc leaves = [](Word, Word) { called += '4'; };
  registerMemoryCleanupProc(leaves, 4);
  unregisterMemoryCleanupProc(leaves);
  called.clear();
  LibraryTerminate();
  // The procedures run in ascending order of their numbers, not in order of registration. A second
  // one with the same number replaces the first, so 'x' is missing, and 4 was withdrawn.
  EXPECT_EQ(called, "135");
  LibraryInitialize(0);
}

/// The image manager's procedure comes first and knows the one that was there.
TEST(Startup, LetsPicturesDrawCompressedImages) {
  using Procedure = CompressedPictureHook::OpcodeProcedure;
  const CompressedPictureHook before = compressedPictureHook;
  Procedure& standard = drawingState().procedures.pictureOpcode;
  const Procedure plain = [](Rectangle*, const Rectangle*, std::uint16_t, std::uint16_t) {};
  standard = plain;
  compressedPictureHook = {
      .opcode = [](Rectangle*, const Rectangle*, std::uint16_t, std::uint16_t) {},
      .startImageManager = [] { return ErrorCode{-8960}; }};
  // The second round finds the hook already installed. It must not record the hook as its own
  // predecessor, or passing other opcodes on would never end. The error from starting the image
  // manager is returned, but the procedure is installed all the same.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(InstallCompressedPictureHook(), -8960);
    EXPECT_EQ(standard, compressedPictureHook.opcode);
    EXPECT_EQ(compressedPictureHook.otherOpcodes, plain);
  }
  compressedPictureHook = before;
  // A restart replaces the drawing procedures that still point to this test's lambdas.
  LibraryTerminate();
  LibraryInitialize(0);
}

TEST(CrashCleanupDeathTest, RunsEachProcedureOnce) {
  // This style runs the test binary afresh for the dying process instead of going on from a fork,
  // which matters when other threads exist.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto crash = [] {
    static const auto twice = [] { std::fputs("closed ", stderr); };
    static const auto removed = [] { std::fputs("removed ", stderr); };
    AddCrashCleanupProc(removed);
    AddCrashCleanupProc(twice);
    AddCrashCleanupProc(twice);
    AddCrashCleanupProc(nullptr);
    // One removal after two additions leaves the procedure registered, and it still runs only
    // once. The pattern, anchored at the start, lets neither "removed" nor a second "closed" come
    // before the runtime's own message.
    RemoveCrashCleanupProc(twice);
    RemoveCrashCleanupProc(removed);
    std::terminate();
  };
  EXPECT_DEATH(crash(), "^closed terminate");
}

TEST(Startup, ReadsTheVersionOfTheFile) {
  // The bytes are major, minor, stage and build: "4.1d12" gives 04, 01, 20 and 0C. The stages d,
  // a, b and f are 20, 40, 60 and 80, in either case as "3.0A1" shows, and an unknown letter gives
  // 00. Without a stage d is taken, and an empty text counts as 3.0. A build of 300 doesn't fit in
  // a byte and becomes 0.
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"3.0f7", 0x03008007},   {"3.0", 0x03002000},     {"", 0x03002000},
      {"4.1d12", 0x0401200C},  {"3.0f300", 0x03008000}, {"3.0A1", 0x03004001},
      {"2.5b254", 0x020560FE}, {"2.5x1", 0x02050001},
  };
  for (const auto& [text, number] : cases) EXPECT_EQ(versionNumber(text), number) << text;
}
