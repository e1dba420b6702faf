// Each allocation of the C++ library in turn throws while a resource file changes: what was there
// stays, and the file can be used afterwards.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <new>

#include "support/handles.h"
#include "support/temporary_folder.h"

// Kept for each thread, so that allocations of other threads neither use up the count nor fail.
static thread_local int allocationsLeft = 0;  // 0: none fails

// Replaces the operator for the whole program and finds the usual one by its mangled name. With 2
// left, the first call passes and the second throws. The count is then 0, so only one allocation
// fails.
void* operator new(std::size_t size) {
  static const auto next = reinterpret_cast<void* (*)(std::size_t)>(dlsym(RTLD_NEXT, "_Znwm"));
  if (allocationsLeft > 0 && --allocationsLeft == 0) throw std::bad_alloc();
  return next(size);
}

namespace lumenfold {
namespace {

/// Whether an allocation has failed.
template <typename Change>
bool failsAt(int allocation, Change change) {
  allocationsLeft = allocation;
  try {
    change();
  } catch (const std::bad_alloc&) {
  }
  // The count tells, not the exception, since the code under test may catch that itself.
  return std::exchange(allocationsLeft, 0) == 0;
}

TEST(FailingAllocations, WhileResourcesAreAddedAndSaved) {
  const TemporaryFolder folder;
  const CountedString name(folder.path("file"));
  CreateResourceFileByName(name);
  ResourceFileRef file = OpenResourceFileByName(name);
  int saved = 0;
  for (int allocation = 1, failed = true; failed; ++allocation) {
    SCOPED_TRACE(allocation);
    const Handle handle = newHandle("data");
    // Alternates between two types, so resources are added both to a type already there and to a
    // new one.
    const auto type = "TST0"_4cc + static_cast<FourCharacterCode>(allocation % 2);
    failed = failsAt(allocation, [&] {
      AddResourceToCurrentFile(handle, type, static_cast<std::int16_t>(allocation),
                               CountedString("a name"));
    });
    // A handle that the file took now belongs to it; any other is still the test's to destroy.
    if (ResourceHomeFileRef(handle) == file)
      ++saved;
    else
      DestroyHandle(handle);
    EXPECT_EQ(CountResourcesOfTypeInCurrentFile("TST0"_4cc) +
                  CountResourcesOfTypeInCurrentFile("TST1"_4cc),
              saved);
  }
  ASSERT_GT(saved, 0);
  for (int allocation = 1, failed = true; failed; ++allocation)
    failed = failsAt(allocation, [&] { UpdateResourceFile(file); });
  CloseResourceFile(file);
  EXPECT_EQ(LastResourceError(), noError);
  file = OpenResourceFileByName(name);
  EXPECT_EQ(
      CountResourcesOfTypeInCurrentFile("TST0"_4cc) + CountResourcesOfTypeInCurrentFile("TST1"_4cc),
      saved);
  CloseResourceFile(file);
}

}  // namespace
}  // namespace lumenfold
