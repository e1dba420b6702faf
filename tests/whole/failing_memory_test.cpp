// Each allocation of the memory manager in turn fails, once: then an error is answered, or all was
// done.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "drawing/geometry/work_region.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "imagecompression/images.h"
#include "storage/byte_order.h"
#include "support/controlled_movies.h"
#include "support/temporary_folder.h"

namespace lumenfold {
namespace {

// Set to n, it makes the nth allocation from now on fail. Both variables belong to the thread, so
// what other threads allocate neither counts nor fails.
thread_local int allocationsLeft = 0;  // 0: none fails
thread_local bool hasFailed = false;   // and nobody has used the manager since

// The flag is set, by an assignment, only when the count reaches 0. With 2, the first call leaves
// 1 and is false, the second leaves 0 and is true, the third finds 0 and is false again.
bool failsNow() { return allocationsLeft > 0 && --allocationsLeft == 0 && (hasFailed = true); }

bool allocates(std::uint32_t selector) {
  constexpr std::uint32_t allocations[] = {AllocateHandle.selector, AllocateClearedHandle.selector,
                                           AllocatePointer.selector,
                                           AllocateClearedPointer.selector, ResizeHandle.selector};
  return std::ranges::count(allocations, selector);
}

}  // namespace

// The library's own calls come here too, before they reach the dispatcher and the memory manager.

extern "C" Word theLFMLDispatcher(std::uint32_t selector, const Word* arguments) {
  static const auto next =
      reinterpret_cast<decltype(&theLFMLDispatcher)>(dlsym(RTLD_NEXT, "theLFMLDispatcher"));
  if (allocates(selector) && failsNow()) return 0;
  // The real manager has not seen the failed call and would answer with the state of an earlier
  // one.
  if (hasFailed && selector == GetMemoryErrorWord.selector) return memoryFullError;
  // Selectors of one group share their upper 16 bits. The next call of this group that goes
  // through ends the pretended error.
  if (selector >> 16 == GetMemoryErrorWord.selector >> 16) hasFailed = false;
  return next(selector, arguments);
}

// Shares the countdown with the dispatcher above. The string is the mangled C++ name, so a new
// namespace, name or parameter type needs a new string.
Handle newHandleCopy(Handle source) {
  static const auto next = reinterpret_cast<decltype(&newHandleCopy)>(
      dlsym(RTLD_NEXT, "_ZN9lumenfold13newHandleCopyEPPv"));
  return failsNow() ? nullptr : next(source);
}

namespace {

/// `prepare()` makes something whose `run()` answers an error, and whose `check(error)` looks at
/// the result.
template <typename Prepare>
void failEachAllocation(Prepare prepare) {
  // A job with three allocations runs four times: rounds 1 to 3 each lose one and end with 0 left;
  // round 4 ends with 1 left, so nothing failed, and is the last.
  for (int allocation = 1, left = 0; left == 0; ++allocation) {
    SCOPED_TRACE(testing::Message() << "allocation " << allocation);
    // Each round needs a new job, made before the countdown starts so that its own allocations are
    // not counted.
    auto job = prepare();
    allocationsLeft = allocation;
    const ErrorCode error = job->run();
    // Ends the countdown before `check()`, which needs its memory.
    left = std::exchange(allocationsLeft, 0);
    hasFailed = false;
    if (left > 0) {
      EXPECT_EQ(error, noError);
    } else {
      // Errors are negative. A job may also get by without the memory and answer `noError`, but
      // then `check()` expects the full result.
      EXPECT_LE(error, noError);
    }
    job->check(error);
    if (testing::Test::HasFailure()) return;
  }
}

constexpr TestVideo video{.frames = 3, .width = 40, .height = 30};

TEST(FailingMemory, AMovieThatOpensCanBeRead) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("a.mov");
  {
    FileMovie stored(spec);
    addVideoTrack(stored, video);
    stored.save();
  }
  struct Opening {
    const FileSpec& spec;
    std::optional<OwnedMovie> movie = {};
    ErrorCode run() {
      ErrorCode error = noError;
      movie.emplace(openMovie(spec, newMovieWithoutAsking, &error));
      return error;
    }
    void check(ErrorCode error) {
      // `run()` fills the optional even with a null movie, so it can be read here. Movie and error
      // must agree.
      ASSERT_EQ(*movie != nullptr, error == noError);
      for (int frame = 0; *movie && frame < video.frames; ++frame)
        EXPECT_EQ(sampleAt(MovieGetTrackByIndex(*movie, 1), frame * 60), frameBytes(video, frame));
    }
  };
  failEachAllocation([&] { return std::make_unique<Opening>(spec); });
}

/// All of the place but its middle.
Region frameOf(const Rectangle& place) {
  // The outer 8 pixels on each side stay: in a height of 30 and a width of 40 the hole takes 14 by
  // 24.
  Region frame = Region::of(place), middle = Region::of(place);
  InsetRegion(middle, 8, 8);
  SubtractRegions(frame, middle, frame);
  return frame;
}

constexpr Rectangle place{0, 0, 30, 40}, upperPart{0, 0, 25, 40};

TEST(FailingMemory, AnImageIsDrawnWithinItsClips) {
  const Still image(noiseImage(40, 30), "raw "_4cc, 32);
  struct Drawing {
    const Still& image;
    const plain::World world{32, place};
    const Region mask = frameOf(place), clip = frameOf(upperPart);
    TestImage expected = {};
    ErrorCode run() {
      SetPortClipRegion(clip);
      return image.draw(place, sourceCopy, mask);
    }
    void check(ErrorCode error) {
      // Taken before the second drawing, which has its memory and must work whatever failed
      // before. Over a complete first picture it changes nothing.
      const TestImage drawn = ::imageOf(world);
      EXPECT_EQ(image.draw(place, sourceCopy, mask), noError);
      if (error == noError) {
        EXPECT_EQ(drawn.pixels, ::imageOf(world).pixels);
      }
    }
  };
  failEachAllocation([&] { return std::make_unique<Drawing>(image); });
}

TEST(FailingMemory, AMovieDrawsWithinItsClipOrHasAnIdleError) {
  const MovieClientScope client;
  struct Turn {
    const plain::World world{32, place};
    const MemoryMovie movie{newMovieActive};
    const Region clip = frameOf(place);
    Turn() {
      addVideoTrack(movie, video);
      MovieSetPortAndDevice(movie, world.port(), nullptr);
      MovieSetDisplayClipRegion(movie, clip);
    }
    ErrorCode run() {
      TaskMovies(movie, 0);
      const ErrorCode error = TakeMovieError();
      return error ? error : static_cast<ErrorCode>(MovieGetTrackIdleError(movie, nullptr));
    }
    void check(ErrorCode error) {
      const TestImage drawn = ::imageOf(world);
      // Asks for the picture once more, so that the second `run()` has something to draw. Pixel 0
      // lies in the outer 8 pixels that the clip leaves open.
      MovieUpdateDisplay(movie);
      if (run() == noError) {
        EXPECT_EQ(::imageOf(world).pixels[0], frameColor(video, 0));
      }
      if (error == noError) {
        EXPECT_EQ(drawn.pixels, ::imageOf(world).pixels);
      }
    }
  };
  failEachAllocation([&] { return std::make_unique<Turn>(); });
}

TEST(FailingMemory, AnEditIsDoneAndCanBeUndoneOrIsNot) {
  const MovieClientScope client;
  const PlayerWindow window;
  const MemoryMovie pasted;
  addVideoTrack(pasted, video);
  MovieSetSelection(pasted, 0, 60);
  struct Edit {
    std::function<ErrorCode(InstanceReference)> edit;
    const MemoryMovie movie{newMovieActive};
    InstanceReference controller;
    explicit Edit(std::function<ErrorCode(InstanceReference)> given) : edit(std::move(given)) {
      addVideoTrack(movie, video);
      controller = MovieControllerNew(movie, &place, placeAtTopLeft);
      MovieControllerEnableEditing(controller, true);
      MovieSetSelection(movie, 60, 60);
    }
    ~Edit() { MovieControllerDispose(controller); }
    ErrorCode run() { return edit(controller); }
    void check(ErrorCode error) {
      // Three frames of 60 make 180. Clearing the selected 60 leaves 120, and undoing brings 180
      // back; a failed edit must not have touched it.
      if (error == noError) {
        EXPECT_NE(MovieGetDuration(movie), 180);
        EXPECT_EQ(MovieControllerUndo(controller), noError);
      }
      EXPECT_EQ(MovieGetDuration(movie), 180);
    }
  };
  const std::function<ErrorCode(InstanceReference)> edits[] = {
      [](InstanceReference controller) {
        return static_cast<ErrorCode>(MovieControllerClear(controller));
      },
      [&](InstanceReference controller) {
        return static_cast<ErrorCode>(MovieControllerPaste(controller, pasted));
      },
      [](InstanceReference controller) {
        const OwnedMovie cut(MovieControllerCut(controller));
        return cut ? noError : memoryFullError;
      }};
  for (const auto& edit : edits) failEachAllocation([&] { return std::make_unique<Edit>(edit); });
}

TEST(FailingMemory, ATextIsInWithAllOfItsLinesOrStaysAsItWas) {
  const PlayerWindow window;
  SetCurrentPort(window);
  // Static, so that the deeds below need no capture and stay plain function pointers. 300 lines of
  // two characters are the 600 that they pass on.
  static const std::string old = "one\rtwo", added = [] {
    std::string lines;
    for (int line = 0; line < 300; ++line) lines += "x\r";
    return lines;
  }();
  using Deed = void (*)(TextEditHandle);
  struct Text {
    const Deed deed;
    const TextEditHandle edit;
    Text(Deed given, bool styled)
        : deed(given),
          edit(styled ? TextEditStyledNew(&place, &place) : TextEditNew(&place, &place)) {
      TextEditSetText(old.data(), static_cast<std::int32_t>(old.size()), edit);
    }
    ~Text() {
      // Declared before the record is disposed of, but released after it, at the end of the block.
      const OwnedHandle text(TextEditGetTextHandle(edit));
      TextEditDispose(edit);
    }
    // The deeds answer nothing, so success is reported even when an allocation failed, and
    // `check()` judges by the text alone.
    ErrorCode run() { return deed(edit), noError; }
    void check(ErrorCode) {
      const std::string_view text = charactersOf(bytesOf((*edit)->text));
      EXPECT_TRUE(text == old || text == added || text == old + added) << text.size();
      // The entry after the last line start holds the length of the text, so lines left from
      // another text show here.
      EXPECT_EQ((*edit)->lineStarts[(*edit)->lineCount], std::ssize(text));
    }
  };
  const Deed deeds[] = {[](TextEditHandle edit) { TextEditSetText(added.data(), 600, edit); },
                        [](TextEditHandle edit) {
                          // Position 7 is the end of `old`, so a successful insertion gives `old +
                          // added`.
                          TextEditSetSelection(7, 7, edit);
                          TextEditInsert(added.data(), 600, edit);
                        }};
  for (const Deed deed : deeds)
    for (const bool styled : {false, true})
      failEachAllocation([&] { return std::make_unique<Text>(deed, styled); });
}

}  // namespace
}  // namespace lumenfold
