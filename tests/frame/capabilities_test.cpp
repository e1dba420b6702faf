/*
 * Takes one capability through its whole life, from unknown through added and replaced to removed,
 * with the error that each step gives when it comes at the wrong time.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

using namespace lumenfold;

TEST(Capabilities, AreAskedAddedReplacedAndRemoved) {
  std::int32_t value;
  EXPECT_EQ(GetCapability("sysa"_4cc, &value), noError);
  EXPECT_EQ(value, 4);
  EXPECT_EQ(GetCapability("snhw"_4cc, &value), noError);
  EXPECT_EQ(value, static_cast<std::int32_t>("dsnd"_4cc));  // since that device has registered

  constexpr FourCharacterCode mine = "mine"_4cc;
  EXPECT_EQ(GetCapability(mine, &value), unknownCapabilityError);
  // A failed question still writes to the answer, which becomes 0.
  EXPECT_EQ(value, 0);
  EXPECT_EQ(ReplaceExistingCapability(mine, 1), unknownCapabilityError);
  EXPECT_EQ(NewCapability(mine, 1), noError);
  EXPECT_EQ(NewCapability(mine, 2), capabilityExistsError);
  GetCapability(mine, &value);
  // The refused second addition has left the first value in place.
  EXPECT_EQ(value, 1);
  EXPECT_EQ(SetCapability(mine, 3), noError);
  GetCapability(mine, &value);
  EXPECT_EQ(value, 3);
  EXPECT_EQ(RemoveCapability(mine), noError);
  EXPECT_EQ(RemoveCapability(mine), unknownCapabilityError);
}
