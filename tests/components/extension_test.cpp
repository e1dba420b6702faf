// The build puts Echo.LFX beside the test programs; starting the library has registered it.

#include <gtest/gtest.h>

#include "extension/echo.h"

using namespace lumenfold;

TEST(Extensions, AnswerLikeAnyComponent) {
  const ComponentDescription description = {"echo"_4cc};
  ASSERT_EQ(CountMatchingComponents(&description), 1);
  const ComponentReference component = FindNextMatchingComponent(0, &description);
  // Registering loads no code; the first open does.
  EXPECT_EQ(ResolveComponentReference(component)->entryPoint, nullptr);
  {
    const OwnedInstance first(OpenComponentInstance(component));
    // Two instances share the code, and after both are closed it must be gone again.
    const OwnedInstance second(OpenComponentInstance(component));
    CountedString text;
    EXPECT_EQ(EchoText(first, CountedString("world"), text), noError);
    EXPECT_EQ(text.view(), "Hello, world");
    EXPECT_EQ(VersionRequest(second), 0x10000);
  }
  EXPECT_EQ(ResolveComponentReference(component)->entryPoint, nullptr);  // unloaded

  // A second search for extension files must find this one registered already and add no double.
  RegisterExtensionFiles();
  EXPECT_EQ(CountMatchingComponents(&description), 1);
}
