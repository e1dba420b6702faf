// A handler for a new kind of media builds on the generic handler, which finds the sample, decides
// when to draw, and looks after port, clip, matte and graphics mode:
//
//   std::int32_t open(InstanceReference self) {
//     delegate = OwnedInstance(OpenFirstMatchingInstance(mediaHandlerType, genericMediaType));
//     TargetRequest(delegate, self);
//     return DerivedMediaSetFlags(delegate, derivedDraws, derivedDraws);
//   }
//
// It then answers those of the requests below that it cares about, DerivedMediaDraw above all. Its
// component has the flag 1: without that, a movie with such a track doesn't open where the handler
// is missing (badMovieAtomError).
#pragma once

#include <lumenfold/media_handlers.h>

namespace lumenfold {

// ---- Asked of the generic handler --------------------------------------------------------------

inline constexpr std::uint32_t derivedDraws = 0x001;
inline constexpr std::uint32_t derivedTakesClip = 0x002;
inline constexpr std::uint32_t derivedTakesMatte = 0x004;
inline constexpr std::uint32_t derivedTakesGraphicsMode = 0x008;
inline constexpr std::uint32_t derivedAlwaysOffscreen = 0x010;
inline constexpr std::uint32_t derivedNeverIdles = 0x020;
inline constexpr std::uint32_t derivedDrawsAtEveryIdle = 0x040;
inline constexpr std::uint32_t derivedChecksAtEveryIdle = 0x080;
inline constexpr std::uint32_t derivedOffscreenOnlyInColor = 0x100;
inline constexpr std::uint32_t derivedHasNoConsumers = 0x200;
inline constexpr ComponentRequest<1282, std::int32_t(std::uint32_t flags, std::uint32_t mask)>
    DerivedMediaSetFlags;

inline constexpr std::uint32_t invalidatePicture = 1;
inline constexpr std::uint32_t invalidateDrawingSetUp = 2;
inline constexpr ComponentRequest<1310, std::int32_t(std::uint32_t what)> DerivedMediaInvalidate;

// ---- Asked of the handler in front -------------------------------------------------------------

inline constexpr ComponentRequest<1281, std::int32_t(const MediaHandlerSetupRecord*)>
    DerivedMediaSetUp;
/// The flags and the answer are those of an idle.
inline constexpr ComponentRequest<1283,
                                  std::int32_t(TimeValue mediaTime, std::uint32_t flags,
                                               std::uint32_t* answer, const ScaledTime* movieTime)>
    DerivedMediaDraw;
/// After a draw that answered idleKnowsChangedRegion: a new region, which the caller disposes of.
inline constexpr ComponentRequest<1311, std::int32_t(ScanRegion*** region)>
    DerivedMediaGetDrawnRegion;

/// What is stored with the media. The handle stays the caller's.
inline constexpr ComponentRequest<1284, std::int32_t(Handle data)> DerivedMediaSetPrivateData;
inline constexpr ComponentRequest<1285, std::int32_t(Handle data)> DerivedMediaGetPrivateData;

inline constexpr ComponentRequest<1286, std::int32_t(bool enabled)> DerivedMediaSetEnabled;
inline constexpr ComponentRequest<1287, std::int32_t(FixedPoint rate)> DerivedMediaSetRate;
inline constexpr ComponentRequest<1288, std::int32_t(std::int32_t* error)> DerivedMediaGetError;
inline constexpr ComponentRequest<1289, std::int32_t()> DerivedMediaEditsChanged;
inline constexpr ComponentRequest<1290, std::int32_t(TimeScale)> DerivedMediaSetMediaTimeScale;
inline constexpr ComponentRequest<1291, std::int32_t(TimeScale)> DerivedMediaSetMovieTimeScale;
inline constexpr ComponentRequest<1299, std::int32_t(std::int16_t volume)> DerivedMediaSetVolume;
inline constexpr ComponentRequest<1302, std::int32_t(TimeValue* movieTime)>
    DerivedMediaGetNextChange;
inline constexpr ComponentRequest<1304, std::int32_t(TimeValue movieTime, FixedPoint rate)>
    DerivedMediaPreroll;
inline constexpr ComponentRequest<1305, std::int32_t(std::int32_t index)>
    DerivedMediaDescriptionChanged;
inline constexpr ComponentRequest<1308, std::int32_t(std::uint32_t hints)> DerivedMediaSetHints;
inline constexpr ComponentRequest<1312, std::int32_t(TimeValue movieStart, TimeValue movieDuration)>
    DerivedMediaSetPlayRange;
inline constexpr ComponentRequest<1314, std::int32_t(std::uint16_t flags, TimeValue,
                                                     FixedPoint rate, TimeValue* found, Word unused,
                                                     TimeValue describedTime)>
    DerivedMediaFindStep;
inline constexpr ComponentRequest<1317, std::int32_t()> DerivedMediaReferencesChanged;
inline constexpr ComponentRequest<1320, std::int32_t()> DerivedMediaPropertiesChanged;
inline constexpr ComponentRequest<1321, std::int32_t(AtomContainer)> DerivedMediaSetInputMap;
/// Where nobody answers, media whose private data differ get tracks of their own.
inline constexpr ComponentRequest<1325, std::int32_t(std::uint8_t* compatible, Media other,
                                                     InstanceReference otherHandler)>
    DerivedMediaIsCompatible;
/// A handler that answers 0 owns the handle, which may be null.
inline constexpr ComponentRequest<1329, std::int32_t(Handle)> DerivedMediaSetAttachedHandle;
inline constexpr ComponentRequest<1330, std::int32_t(std::int32_t index, Handle description)>
    DerivedMediaReplaceDescription;
inline constexpr ComponentRequest<1342, std::int32_t(Handle description)>
    DerivedMediaDescriptionToNative;
inline constexpr ComponentRequest<1343, std::int32_t(Handle description)>
    DerivedMediaDescriptionToStored;
inline constexpr ComponentRequest<1349,
                                  std::int32_t(Handle table, TimeValue start, TimeValue end,
                                               TimeValue step, std::int16_t firstReference,
                                               std::int16_t lastReference, std::int32_t* stepCount)>
    DerivedMediaGetLoadTable;
/// Asked after the one above, for the first data reference alone.
inline constexpr ComponentRequest<1341,
                                  std::int32_t(Handle table, TimeValue start, TimeValue end,
                                               TimeValue step, std::int16_t firstReference,
                                               std::int16_t lastReference, std::int32_t* stepCount)>
    DerivedMediaGetFirstLoadTable;

/// Where the handler draws: the track's port, or the offscreen world that stands in for it.
inline constexpr ComponentRequest<1292, std::int32_t(DrawingPort*, GraphicsDevice**)>
    DerivedMediaSetPort;
/// The same with both; the offscreen world may be null.
inline constexpr ComponentRequest<1322, std::int32_t(DrawingPort*, GraphicsDevice**,
                                                     DrawingPort* offscreen,
                                                     GraphicsDevice** offscreenDevice)>
    DerivedMediaSetPorts;
inline constexpr ComponentRequest<1293, std::int32_t(FixedPoint width, FixedPoint height)>
    DerivedMediaSetDimensions;
/// With derivedTakesClip. The region, which may be null, becomes the handler's.
inline constexpr ComponentRequest<1294, std::int32_t(ScanRegion**)> DerivedMediaSetClip;
inline constexpr ComponentRequest<1295, std::int32_t(const TransformMatrix*)> DerivedMediaSetMatrix;
inline constexpr ComponentRequest<1296, std::int32_t(std::uint8_t* opaque)> DerivedMediaIsOpaque;
inline constexpr ComponentRequest<1303, std::int32_t(ScanRegion**)> DerivedMediaGetSourceRegion;
/// May change what the offscreen world will be like. The colours stay the handler's.
inline constexpr ComponentRequest<1307, std::int32_t(Rectangle* bounds, std::int16_t* depth,
                                                     ColorLookupTable*** colors)>
    DerivedMediaGetOffscreenFormat;
/// Anything but 0 has the media drawn again.
inline constexpr ComponentRequest<1313, std::int32_t(ScanRegion**)> DerivedMediaInvalidateRegion;

/// The data that goes to the tracks which take this one as input, and the end of its use.
inline constexpr ComponentRequest<1318,
                                  std::int32_t(std::int32_t sample, const void** data,
                                               std::int32_t* size, std::int32_t* descriptionIndex)>
    DerivedMediaGetSampleData;
inline constexpr ComponentRequest<1319, std::int32_t(std::int32_t sample)>
    DerivedMediaReleaseSampleData;

}  // namespace lumenfold
