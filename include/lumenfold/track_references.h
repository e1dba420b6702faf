// A track refers to other tracks of its movie in lists, one for each type of reference. Indices
// count from 1. A place may be empty (a null track), and becomes so when its track is disposed of.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

/// The index may be null.
inline constexpr Operation<2, 496,
                           ErrorCode(Track, Track target, FourCharacterCode, std::int32_t* index)>
    TrackAddReference;
/// Lengthens a short list with empty places.
inline constexpr Operation<2, 498,
                           ErrorCode(Track, Track target, FourCharacterCode, std::int32_t index)>
    TrackSetReference;
inline constexpr Operation<2, 497, ErrorCode(Track, FourCharacterCode, std::int32_t index)>
    TrackDeleteReference;
inline constexpr Operation<2, 499, Track(Track, FourCharacterCode, std::int32_t index)>
    TrackGetReference;
inline constexpr Operation<2, 501, std::int32_t(Track, FourCharacterCode)> TrackCountReferences;
/// After 0 comes the first, after the last 0.
inline constexpr Operation<2, 500, FourCharacterCode(Track, FourCharacterCode after)>
    TrackGetNextReferenceType;
/// Tells the media handlers when references have changed; servicing a movie does it.
inline constexpr Operation<2, 588, void(Movie)> MovieNotifyReferencesChanged;

}  // namespace lumenfold
