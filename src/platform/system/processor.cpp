/*
 * Answers which vectors may be used: what the processor has, asked only once, capped by a
 * process-wide limit that a VectorLimit sets while it lives.
 */
#include <lumenfold/platform/processor.h>

#include <algorithm>
#include <atomic>

namespace lumenfold::platform {
namespace {

constinit std::atomic<Vectors> limit{Vectors::wide};

Vectors askProcessor() {
#if LUMENFOLD_X86
  if (__builtin_cpu_supports("avx2")) return Vectors::wide;
#endif
  return Vectors::narrow;
}

}  // namespace

Vectors vectors() {
  static const Vectors present = askProcessor();
  return std::min(present, limit.load(std::memory_order_relaxed));
}

// Each puts back the limit it found, so nested ones must end in reverse order.
VectorLimit::VectorLimit(Vectors most) : before_(limit.exchange(most)) {}
VectorLimit::~VectorLimit() { limit = before_; }

}  // namespace lumenfold::platform
