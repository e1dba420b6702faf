// A tween's atoms come from movies. It is made of the root, and asked before, in and after its
// span.

#include <lumenfold/tweens.h>

#include "used_movies.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  const OwnedHandle atoms(newHandle({reinterpret_cast<const char*>(data), size}));
  const OwnedHandle value(AllocateHandle(0));
  Tween* tween = nullptr;
  if (TweenNew(&tween, atoms, rootAtom, size % 2 ? 0 : 100) != noError) return 0;
  for (const TimeValue time : {0, 90, 30, INT32_MIN, INT32_MAX})
    TweenEvaluate(tween, time, value, nullptr, nullptr, nullptr);
  TweenDispose(tween);
  return 0;
}
