// For those who write an image compressor ('imco') or decompressor ('imdc'): the requests that it
// may answer, the records that come with them, and the services that it calls back.
//
// The manager sends a preflight whenever something has changed, and then one band request or more
// for each frame. A decompressor that says `asynchronous` reports each band that it was given with
// SignalCodecCompletion, at once or later.
//
// Every codec answers CodecGetInfo, without which it isn't found, and its preflight and band
// requests; a compressor also CodecGetMaxCompressionSize. One that works at once may leave the
// others out. A compressor of delta frames has codecFlag::temporal in its component's flags, too: a
// sequence with a temporal quality doesn't find it otherwise.
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/matrix.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/pixel_maps.h>

namespace lumenfold {

/// What a decompressor can do with the frames that a preflight describes.
namespace codecCan {
inline constexpr std::uint32_t scale = 0x1;
inline constexpr std::uint32_t clipByMaskBits = 0x2;
inline constexpr std::uint32_t matte = 0x4;
inline constexpr std::uint32_t transform = 0x8;  // turn, skew and mirror
inline constexpr std::uint32_t transferModes = 0x10;
inline constexpr std::uint32_t clipByRegion = 0x100;
inline constexpr std::uint32_t mapColors = 0x200;
inline constexpr std::uint32_t decodePart = 0x800;
inline constexpr std::uint32_t workAsynchronously = 0x2000;  // compressors too
inline constexpr std::uint32_t markChangedPixels = 0x4000;   // in `maskBits`
inline constexpr std::uint32_t startWithinByte = 0x8000;     // compressors too
inline constexpr std::uint32_t schedule = 0x10000;
inline constexpr std::uint32_t accessScreen = 0x20000;  // begins and ends access for each band
inline constexpr std::uint32_t touchPort = 0x80000;
inline constexpr std::uint32_t wantScreen = 0x200000;
inline constexpr std::uint32_t wantTransferMode = 0x400000;
inline constexpr std::uint32_t chooseBufferSize = 0x800000;  // compressors too
inline constexpr std::uint32_t writeWindowSystemPixels = 0x2000000;
inline constexpr std::uint32_t markFrames = 0x4000000;  // the caller sees frameOutFlag::codecMarked
inline constexpr std::uint32_t wantBuffer = 0x8000000;
inline constexpr std::uint32_t alwaysMarkChangedPixels = 0x10000000;
inline constexpr std::uint32_t ignoreResolution = 0x20000000;
inline constexpr std::uint32_t makeOwnBuffer = 0x40000000;  // together with wantScreen

// Compressors only.
inline constexpr std::uint32_t renewPreviousFrame = 0x20;  // of a temporal frame, by itself
inline constexpr std::uint32_t keepOwnPreviousFrame = 0x40000;
}  // namespace codecCan

/// A codec's answer to a preflight.
struct CodecCapabilities {
  std::uint32_t capabilityFlags;
  /// Adds the big-endian format of that depth to `wantedFormats`. A decompressor needs one of the
  /// two, and with both it may be given either format.
  std::int16_t wantedPixelSize;
  std::int16_t extendWidth, extendHeight;  // columns and rows that it needs beyond the image
  /// When memory is short, the image comes in bands: the least height, and the steps above it. A
  /// codec that needs whole frames answers the image's height for both.
  std::int16_t bandMinimum, bandIncrement;
  std::int16_t reserved;
  std::uint32_t bandTime;
};

/// Which band this is, and what has changed since the last frame.
namespace codecCondition {
inline constexpr std::uint32_t firstBand = 0x1, lastBand = 0x2, firstFrame = 0x4;
inline constexpr std::uint32_t newFormat = 0x8, newMatrix = 0x10, newSourceRect = 0x20,
                               newClip = 0x40, newMatte = 0x80, newTransferMode = 0x100,
                               newColors = 0x200, newAccuracy = 0x400, newDestination = 0x800;
inline constexpr std::uint32_t allChanged = 0xFF8;
inline constexpr std::uint32_t firstDevice = 0x1000;
inline constexpr std::uint32_t codecAccessesScreen = 0x2000;  // the manager has begun no access
inline constexpr std::uint32_t catchUp = 0x4000;
inline constexpr std::uint32_t hasMaskBits =
    0x8000;  // to mark changed pixels in; without it they clip
inline constexpr std::uint32_t newBuffer = 0x10000;
inline constexpr std::uint32_t changedPixelsMarked = 0x80000000;  // set by the codec
}  // namespace codecCondition

/// The destination's size against the source's; 0 is any other.
inline constexpr std::uint8_t scaleCodeHalf = 0x20, scaleCodeSame = 0x40, scaleCodeDouble = 0x80;

/// What a decompressor wants painted under its frames.
inline constexpr std::uint32_t fillNothing = 0, fillWithColor = 1, fillWithPattern = 2;

struct CodecDecompressParams {
  ImageSequence sequence;
  ImageDescription** description;
  const std::uint8_t* data;  // the codec moves it past what it has consumed
  std::int32_t bufferSize;   // of the data, or of one load; 0: not known
  std::int32_t frameNumber;
  /// The data begins with line 0 even if the first band doesn't: the codec skips what lies before.
  /// The last band includes the rows of `extendHeight`.
  std::int32_t startLine, stopLine;
  std::uint32_t conditionFlags;  // codecCondition
  std::uint16_t callFlags;       // frameFlag
  CodecCapabilities* capabilities;
  ProgressProcRecord progressProc;
  /// Without a procedure, a codec that works asynchronously has finished before it returns.
  CodecCompletionProc completionProc;
  /// With a procedure, as when an importer draws an image, `data` holds only the first `bufferSize`
  /// bytes. The codec asks for those behind them, and never reads on by itself.
  DataLoadingProcRecord dataLoadingProc;
  DrawingPort* port;  // the destination, or the buffer
  /// Row bytes are without their flag, and the format is never 0. While `conditionFlags` name no
  /// change, it still holds the frame before. Where an image has no alpha, write 0.
  PixelMap destinationPixMap;
  /// A band: the pixels to draw, from the destination rectangle's top left, or null. A preflight:
  /// the clip, which is a ScanRegion** to be cast, or null.
  BitmapRecord* maskBits;
  const PixelMap* maskPixMap;  // the matte
  Rectangle sourceRect;
  const TransformMatrix* matrix;
  std::uint32_t accuracy;
  std::int16_t transferMode;
  const FrameTimeRecord* frameTime;  // null: now
  std::uint8_t scaleCode;
  std::uint8_t matrixClass;
  Rectangle destinationRect;
  std::uint16_t sourcesSeed, sourcesDataSeed;
  SecondarySource* sources;
  ScanRegion** clipRegion;
  /// Answer of a preflight: a handle, ends with 0, the codec's. A buffer for a grey format has the
  /// indexed one of the same depth, with grey colours: for grey8 the codec gets format 8.
  FourCharacterCode** wantedFormats;
  std::uint32_t fillKind, fillValue;  // answer of a preflight
  const VirtualStart* secondaryTime;
  std::uint8_t codecReportByte;  // answer of a band: not 0 has an effect drawn again as time passes
  std::uint8_t optionBit4;
  DrawingPort* destinationPort;
  std::int32_t bufferWidth, bufferHeight;
};

struct CodecCompressParams {
  ImageSequence sequence;
  ImageDescription** description;  // its data size receives the frame's
  std::uint8_t* data;              // the same for every band of a frame
  /// Room at `data`. With a flush procedure, the codec hands over pieces up to this size, and what
  /// is left in the end.
  std::int32_t bufferSize;
  std::int32_t frameNumber;
  std::int32_t startLine, stopLine;
  std::uint32_t conditionFlags;  // firstBand, lastBand, firstFrame
  std::uint16_t callFlags;       // compressFlag
  CodecCapabilities* capabilities;
  ProgressProcRecord progressProc;
  CodecCompletionProc completionProc;
  FlushProcRecord flushProc;
  /// The bounds are the band's pixels, counted from the base. Row bytes are without their flag.
  PixelMap sourcePixMap;
  PixelMap previousPixMap;  // all 0 without temporal compression
  std::uint32_t spatialQuality;
  std::uint32_t temporalQuality;  // 0: a key frame
  /// Answer: 0 for a key frame, up to 255.0 for no change. A frame below 6.0 is compressed again as
  /// a key frame; once half of the frames to the next key frame have passed, one below 26.0.
  FixedPoint similarity;
  CodecSettings* codecSettings;
  std::uint16_t sourcesSeed, sourcesDataSeed;
  SecondarySource* sources;
  Word transcoderValue;
  std::int32_t bufferWidth, bufferHeight;
};

// ---- Images that other tracks send -------------------------------------------------------------

struct InputImage {
  std::int32_t descriptionIndex;
  Handle description;
  const void* data;
  std::int32_t size;
};

/// While a movie plays, the frames of a source may come ahead of their time. Its `sourceData` is
/// null then, and its `sourceInput` a QueueHeader* with these, in the order of their showing. The
/// first may be over already: take the one that covers the time, or at the movie's end, where none
/// does, the nearest.
struct QueuedInputImage : QueueElement {
  InputImage image;
  std::int32_t useCount;     // the codec's; the frame stays until it is 0
  TimeValue time, duration;  // movie time
  CodecCompletionProc completion;
};

// ---- Requests ----------------------------------------------------------------------------------

inline constexpr ComponentRequest<0, std::int32_t(CodecInfoRecord* out)> CodecGetInfo;
inline constexpr ComponentRequest<
    1, std::int32_t(PixelMap**, const Rectangle*, std::int16_t depth, std::uint32_t* spatialQuality,
                    std::uint32_t* temporalQuality, std::uint32_t* time)>
    CodecGetCompressionTime;
inline constexpr ComponentRequest<2, std::int32_t(PixelMap**, const Rectangle*, std::int16_t depth,
                                                  std::uint32_t quality, std::int32_t* size)>
    CodecGetMaxCompressionSize;
inline constexpr ComponentRequest<3, std::int32_t(CodecCompressParams*)> CodecPreflightCompress;
inline constexpr ComponentRequest<4, std::int32_t(CodecCompressParams*)> CodecBandCompress;
inline constexpr ComponentRequest<5, std::int32_t(CodecDecompressParams*)> CodecPreflightDecompress;
inline constexpr ComponentRequest<6, std::int32_t(CodecDecompressParams*)> CodecBandDecompress;
/// Above 0 while a band is being worked on.
inline constexpr ComponentRequest<7, std::int32_t(ImageSequence)> CodecBusy;
inline constexpr ComponentRequest<8, std::int32_t(ImageDescription**, const std::uint8_t* data,
                                                  std::int32_t bufferSize,
                                                  const DataLoadingProcRecord*, std::int32_t* size)>
    CodecGetCompressedImageSize;
inline constexpr ComponentRequest<9, std::int32_t(PixelMap**, const Rectangle*, ImageDescription**,
                                                  const std::uint8_t* data, FixedPoint* similarity)>
    CodecGetSimilarity;
inline constexpr ComponentRequest<
    10, std::int32_t(ImageDescription**, const std::uint8_t* data, std::int32_t size,
                     const DataLoadingProcRecord*, std::uint8_t* output, std::int32_t outputSize,
                     const FlushProcRecord*, Rectangle* inOut, const ProgressProcRecord*)>
    CodecTrimImage;
/// Finishes or cancels, and reports, every queued frame.
inline constexpr ComponentRequest<14, std::int32_t()> CodecFlush;
inline constexpr ComponentRequest<15, std::int32_t(Word value, Word refcon)> CodecFrameNotice;
/// Whether frames of another description can go on in a sequence, which keeps its own. What the
/// codec doesn't accept, the manager does if the two differ only in their extensions. A codec that
/// reads those answers an error when they differ in them, and so gets a new sequence.
inline constexpr ComponentRequest<16, std::int32_t(ImageDescription**, std::uint8_t* accepted)>
    CodecAcceptsDescription;
inline constexpr ComponentRequest<17, std::int32_t(void** out, std::int32_t size, std::int32_t pool,
                                                   MemoryNoticeProc, Word refcon)>
    CodecNewMemory;
inline constexpr ComponentRequest<18, std::int32_t(void* memory)> CodecDisposeMemory;
inline constexpr ComponentRequest<19,
                                  std::int32_t(ImageDescription**, const std::uint8_t* data,
                                               std::int32_t size, PointVH where, std::uint8_t* hit)>
    CodecHitTestData;
/// The memory is answered in base and row bytes of the record's destination pixel map.
inline constexpr ComponentRequest<20, std::int32_t(CodecDecompressParams*, std::int32_t flags,
                                                   MemoryNoticeProc, Word refcon)>
    CodecNewImageBufferMemory;
inline constexpr ComponentRequest<
    21, std::int32_t(std::uint32_t fieldFlags, const std::uint8_t* first, std::int32_t firstSize,
                     ImageDescription**, const std::uint8_t* second, std::int32_t secondSize,
                     ImageDescription**, std::uint8_t* output, std::int32_t* outputSize,
                     ImageDescription**)>
    CodecMergeFields;
inline constexpr ComponentRequest<22, std::int32_t(PixelMap**, const Rectangle*, std::int16_t depth,
                                                   std::uint32_t quality, SecondarySource*,
                                                   std::int32_t* size)>
    CodecGetMaxCompressionSizeWithSources;
inline constexpr ComponentRequest<23, std::int32_t(TimeBase)> CodecSetTimeBase;
inline constexpr ComponentRequest<24, std::int32_t(std::uint32_t sourcesSeed,
                                                   std::uint32_t sourcesDataSeed, SecondarySource*,
                                                   std::uint32_t* answer)>
    CodecSourceChanged;
/// The oldest is reported as dropped; the newest is withdrawn and reported with -1.
inline constexpr std::int32_t withdrawNewestFrame = 0, dropOldestFrame = 1;
inline constexpr ComponentRequest<25, std::int32_t(std::int32_t which)> CodecDropQueuedFrame;

// For the dialogs of effects (effects.h). An effect appends its items to the dialog, within the
// bounds of the item that it is told, and takes them away in the end. What it answers in `own`
// comes back with the other requests.
inline constexpr ComponentRequest<28, std::int32_t(Handle* atomContainer)>
    CodecGetEffectParameterDescription;
/// The first two are atom containers: what the request above has answered, and the effect's
/// description. The options are the client's, the dialog a ToolboxDialog*.
inline constexpr ComponentRequest<29, std::int32_t(Word parameters, Word description, Word options,
                                                   Word dialog, Word item, Word* own)>
    CodecCreateEffectDialog;
/// A ToolboxEvent. unsupportedFeatureError leaves it to the dialog.
inline constexpr ComponentRequest<30, std::int32_t(void* event, Word own)> CodecEffectDialogEvent;
inline constexpr ComponentRequest<31, std::int32_t(Word own)> CodecDisposeEffectDialog;
/// An effectAction and its value.
inline constexpr ComponentRequest<32, std::int32_t(Word own, std::int32_t action, Word value)>
    CodecSetEffectDialogProperty;
/// Whether the parameters, an atom container, will do: parameterError and a counted text in
/// `message` refuse them. `confirmed` is 1 when somebody has chosen OK, and 0 for a preview.
inline constexpr ComponentRequest<36, std::int32_t(Word parameters, std::int32_t confirmed,
                                                   void* message)>
    CodecEffectQuery;

/// A world for the buffer that this codec is going to read.
inline constexpr std::int32_t fillNewBuffer = 1;  // with all ones
inline constexpr ComponentRequest<33, std::int32_t(CodecDecompressParams*, DrawingPort** out,
                                                   std::int32_t flags)>
    CodecNewImageBuffer;
inline constexpr ComponentRequest<34, std::int32_t(DrawingPort*)> CodecDisposeImageBuffer;
inline constexpr ComponentRequest<35, std::int32_t(ImageDescription**, const std::uint8_t* data,
                                                   std::int32_t size, PointVH where,
                                                   std::int32_t* hit, std::int32_t flags)>
    CodecHitTestDataWithFlags;

// ---- Services; any thread may call them --------------------------------------------------------

/// The destination itself is meant, whichever way the frames go.
inline constexpr std::uint8_t beginDestinationAccess = 0x2, endDestinationAccess = 0x1;

/// Makes the pixels that the codec writes reachable, and describes them in `out` unless it is
/// null. Whatever it answers but parameterError, the same thread must end the access: with
/// EndCodecScreenAccess, or by reporting completionFlag::endScreenAccess.
inline constexpr Operation<0x03, 124, ErrorCode(ImageSequence, PixelMap* out, std::uint8_t flags)>
    BeginCodecScreenAccess;
inline constexpr Operation<0x03, 125, ErrorCode(ImageSequence, std::uint8_t flags)>
    EndCodecScreenAccess;
/// Counts a screen access, which a report without completionFlag::passedUp ends.
inline constexpr Operation<0x03, 98, void(ImageSequence)> CodecScreenBitsService;

/// Reports a band, with the completion record that came with it. sequenceAbortedError asks the
/// codec to call FlushImageSequence. Like all but these services, that waits for the client's call,
/// which may wait for the codec, unless the codec's thread has called RegisterInterruptThread.
inline constexpr Operation<0x03, 130,
                           ErrorCode(ImageSequence, ErrorCode result, std::uint16_t completionFlags,
                                     const CodecCompletionProc*)>
    SignalCodecCompletion;
inline constexpr Operation<0x03, 99,
                           ErrorCode(ImageSequence, ErrorCode result, std::uint16_t completionFlags,
                                     const CodecCompletionProc*)>
    ReportCodecCompletion;

}  // namespace lumenfold
