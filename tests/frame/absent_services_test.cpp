/*
 * Asks for services that the library answers with fixed values or not at all, partly by name and
 * partly by bare selector through the dispatcher, and checks that arguments stay as they were
 * where nothing is to be reported.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "frame/operations.h"

using namespace lumenfold;

TEST(AbsentServices, AnswerWithoutChangingAnything) {
  EXPECT_EQ(GetScriptSetting(99, 40), static_cast<std::int32_t>("ZSYS"_4cc));
  EXPECT_EQ(GetScriptSetting(0, 84), 0x30009);
  EXPECT_EQ(GetScriptSetting(0, 28), 0);
  EXPECT_EQ(GetTextServicesSetting(34), 409);
  EXPECT_EQ(CharacterBoundaryTest("\x81", 0), 0);
  EXPECT_FALSE(AreHelpTipsOn());
  std::uint16_t count = 7;
  EXPECT_EQ(CountDroppedItems(0, &count), noError);
  EXPECT_EQ(count, 7);

  // These have no names.
  const auto call = [](std::uint32_t selector, Word first, Word second = 0) {
    const Word arguments[] = {first, second};
    return theLFMLDispatcher(selector, arguments);
  };
  std::int16_t words[] = {1, 2, 3};
  call(0x230001, 5, toWord(&words[1]));
  // Just the middle word is cleared, so 1 + 0 + 3 remains.
  EXPECT_EQ(words[0] + words[1] + words[2], 4);
  EXPECT_EQ(call(0x29000a, 0x12345678), 0x1234);
  EXPECT_EQ(static_cast<std::int16_t>(call(0x29000a, 0x80000000)), -32768);
  // The low half, 0x8765, is read as signed: 0x8765 - 0x10000 is -0x789B.
  EXPECT_EQ(static_cast<std::int16_t>(call(0x29000b, 0x12348765)), -0x789B);
  EXPECT_EQ(call(0x80000000 | 2 << 16 | 356, 0), -2020);
  EXPECT_EQ(call(0x1a0007, toWord(&words[1])), 0);
  EXPECT_TRUE(hasOperation(0x0d0027));
  EXPECT_FALSE(hasOperation(0x0d0000));
  EXPECT_FALSE(hasOperation(0x290009));
}
