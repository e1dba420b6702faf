// What the processor can do, asked in one place. A plain loop is the reference; a faster one gives
// the same results and is chosen once, when the work is set up:
//
//   LUMENFOLD_WIDE_VECTORS static void mixWide(...) { ... }   // the compiler's vector types
//   const auto mix = platform::vectors() == platform::Vectors::wide ? mixWide : mixPlain;
//
// Intrinsics stand within `#if LUMENFOLD_X86`, so that all compiles on any processor.
#pragma once

#if defined(__x86_64__)
#define LUMENFOLD_X86 1
#define LUMENFOLD_WIDE_VECTORS [[gnu::target("avx2")]]
#else
#define LUMENFOLD_X86 0
#define LUMENFOLD_WIDE_VECTORS
#endif

namespace lumenfold::platform {

enum class Vectors {
  none,    // plain loops only; no processor answers this unless it is limited
  narrow,  // 16 bytes, which every 64-bit processor has and which need no attribute
  wide,    // 32 bytes (AVX2): routines marked LUMENFOLD_WIDE_VECTORS may run
};
inline constexpr Vectors allVectors[] = {Vectors::none, Vectors::narrow, Vectors::wide};

Vectors vectors();

/// Lowers the answer for a scope, so that a test or a benchmark runs the slower loops too.
class VectorLimit {
 public:
  explicit VectorLimit(Vectors most);
  ~VectorLimit();
  VectorLimit(const VectorLimit&) = delete;

 private:
  Vectors before_;
};

}  // namespace lumenfold::platform
