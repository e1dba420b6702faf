// A tween calculates the values between a first and a last one. Atoms describe it:
//
//   'twnt'  its type                        these three: id 1, 32 bits, big-endian
//   'twst'  start     'twdu'  duration
//   'data'  the first and the last value, big-endian; id 1
//   'intr'  the id of a 'twen' child, a tween that turns the time into another; its own id is that
//           of the data. That child may name the range of its values in 'omin' and 'omax'.
//
// Or it is a sequence: 'twen' children, and for each stretch a 'seqe' child with a TweenSegment.
// 'intr', 'omin', 'omax' and 'seqe' are in the host's byte order.
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct Tween;

/// Any other type is the subtype of a component.
namespace tweenType {
inline constexpr std::uint32_t shortInteger = 1, longInteger = 2, fixed = 3, point = 4,
                               rectangle = 5, matrix = 7, color = 8, singleFloat = 10,
                               doubleFloat = 11, fixedPoint = 12;
/// Between two rectangles; gives the region of a 'qdrg' or else a 'PICT' child, fitted into them.
inline constexpr std::uint32_t region = 6;
/// A 32-bit mode, which stays the first one, and a colour.
inline constexpr std::uint32_t graphicsMode = 9;
}  // namespace tweenType

struct TweenSegment {
  FixedPoint end;  // a fraction of the whole; they ascend
  AtomId tween, data;
};

struct TweenParameters;

/// Gets the value in the host's byte order, a 1 and four zeros.
using TweenValueProc = ErrorCode (*)(TweenParameters*, const void* value, std::int32_t size,
                                     std::int32_t, Word, Word, Word, Word);

/// A client that brings its own sets the first field and the reference; the rest is filled in.
struct TweenParameters {
  std::int32_t fieldCount;  // above 0: the last field is there
  AtomContainer container;
  AtomReference tweenAtom, dataAtom;
  FixedPoint fraction;  // in steps of 1/4096
  TweenValueProc valueProc;
  Word reference;
  std::int32_t reserved;
  Fraction preciseFraction;  // of the whole duration
};

/// The container stays the caller's, and unchanged while the tween lives. Duration 0: the stored.
inline constexpr Operation<2, 669,
                           ErrorCode(Tween** out, AtomContainer, AtomReference, TimeValue duration)>
    TweenNew;
/// Without a procedure, the value goes into the handle. All of the last four may be null.
inline constexpr Operation<2, 670,
                           ErrorCode(Tween*, TimeValue, Handle value, std::int32_t* size,
                                     TweenValueProc, TweenParameters*)>
    TweenEvaluate;
inline constexpr Operation<2, 671, ErrorCode(Tween*)> TweenDispose;

// ---- Components

inline constexpr FourCharacterCode tweenComponentType = "twen"_4cc;
inline constexpr ComponentRequest<1, std::int32_t(AtomContainer, AtomReference tween,
                                                  AtomReference data)>
    TweenerInitialize;
/// Hands the value to the parameters' procedure.
inline constexpr ComponentRequest<2, std::int32_t(TweenParameters*)> TweenerEvaluate;
inline constexpr ComponentRequest<3, std::int32_t()> TweenerReset;

}  // namespace lumenfold
