/*
 * Checks the scrap calls against the desktop's clipboard from both ends: what the toolbox puts is
 * read on the desktop's side, and the other way round. The second test looks at what failed calls
 * leave behind.
 */
#include "toolbox/clipboard/clipboard.h"

#include <gtest/gtest.h>
#include <lumenfold/errors.h>
#include <lumenfold/memory.h>
#include <lumenfold/platform/desktop.h>

#include "storage/byte_order.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

TEST(Clipboard, HoldsWhatWasPutLast) {
  const Handle data = AllocateHandle(3);
  EXPECT_EQ(ScrapPutData(5, "TEXT"_4cc, "hello"), noError);
  EXPECT_EQ(desktop::readClipboard("text"), "hello");
  // Without a handle the call just gives the length, 5 for hello.
  EXPECT_EQ(ScrapGetData(nullptr, "TEXT"_4cc, nullptr), 5);

  ASSERT_TRUE(desktop::putOnClipboard("MooV", "a film"));
  ASSERT_EQ(ScrapGetData(data, "moov"_4cc, nullptr), 6);
  EXPECT_EQ(std::string(static_cast<char*>(*data), GetHandleLength(data)), "a film");
  // A kind that is absent gives 0 and empties the handle, which still held six bytes.
  EXPECT_EQ(ScrapGetData(data, "TEXT"_4cc, nullptr), 0);
  EXPECT_EQ(GetHandleLength(data), 0);

  const ScrapItem both[] = {{"TEXT"_4cc, bytesOf("ab")}, {"styl"_4cc, {}}};
  EXPECT_EQ(putScrapItems(both), noError);
  EXPECT_EQ(ScrapClear(), noError);
  EXPECT_TRUE(isOnClipboard("TEXT"_4cc) && isOnClipboard("styl"_4cc) && !isOnClipboard("moov"_4cc));
  DestroyHandle(data);
}

TEST(Clipboard, StaysAsItWasAndOpenToAllAfterAFailure) {
  ScrapPutData(3, "TEXT"_4cc, "old");
  desktop::holdClipboard(true);
  EXPECT_EQ(ScrapPutData(3, "TEXT"_4cc, "new"), clipboardError);
  EXPECT_EQ(ScrapGetData(nullptr, "TEXT"_4cc, nullptr), 0);
  desktop::holdClipboard(false);
  EXPECT_EQ(ScrapPutData(-1, "TEXT"_4cc, "new"), memoryFullError);
  EXPECT_EQ(ScrapPutData(3, 0, "new"), clipboardError);
  EXPECT_EQ(desktop::readClipboard("TEXT"), "old");
  // A put from the desktop's side gets through, so the failures have not kept the clipboard to
  // themselves.
  EXPECT_TRUE(desktop::putOnClipboard("TEXT", "theirs"));
}
