// What the image manager, its clients and its codecs all speak of.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct ImageDescription;

/// One stream of images that are drawn, or compressed, alike. Every operation answers
/// parameterError for one that isn't alive.
struct ImageDecompressionSequence;
using ImageSequence = ImageDecompressionSequence*;

/// A component, an open instance (which stays the caller's), or one of the wishes below.
using CodecChoice = std::int32_t;
inline constexpr CodecChoice CodecChoiceAny = 0, CodecChoiceFastest = -1,
                             CodecChoiceMostAccurate = -2, CodecChoiceSmallest = -3;

inline constexpr FourCharacterCode compressorType = "imco"_4cc, decompressorType = "imdc"_4cc;
inline constexpr FourCharacterCode rawCodecType = "raw "_4cc;

/// The scale of qualities and accuracies. Above the normal one, images that shrink are averaged,
/// those of 8 bits and fewer only with ditherCopy. Turned or mirrored images shrink raggedly at
/// any, and turned ones lie up to about a pixel beside their exact place. The formats alone say if
/// exact doubling is smooth: from 32 bits it always is, except into 8. Enlarged 'yuv2' and Cinepak
/// images can lose their last column and row.
inline constexpr std::uint32_t lowestQuality = 0, lowQuality = 256, normalQuality = 512,
                               highQuality = 768, highestQuality = 1023, losslessQuality = 1024;

/// Transfer modes beyond those of the drawing layer, for images of 32 bits whose alpha counts.
/// Their colours are as they are, or were multiplied with alpha over white or over black. The last
/// mode is straight alpha, weighted for each component by the operation colour.
inline constexpr std::int16_t straightAlphaMode = 0x100, whiteAlphaMode = 0x101,
                              blackAlphaMode = 0x102, weightedAlphaMode = 0x104;
/// For a track through whose image that behind it shows. To a sequence it is a plain copy.
inline constexpr std::int16_t compositionMode = 0x103;

// ---- Procedures of the client, which must not end the sequence that calls them -----------------

enum ProgressMessage : std::int16_t { progressOpen = 0, progressUpdate = 1, progressClose = 2 };

/// Anything but 0 asks to stop.
struct ProgressProcRecord {
  ErrorCode (*procedure)(std::int16_t message, FixedPoint fraction, Word refcon);
  Word refcon;
};

/// Makes that many bytes available at *data, which it may move. Null data: go to this position. The
/// data of the call that gets this record is a buffer with the first load in it.
struct DataLoadingProcRecord {
  ErrorCode (*procedure)(const std::uint8_t** data, std::int32_t bytesNeeded, Word refcon);
  Word refcon;
};

/// Takes compressed bytes out of a full buffer. Null data: go back to this position.
struct FlushProcRecord {
  ErrorCode (*procedure)(const std::uint8_t* data, std::int32_t count, Word refcon);
  Word refcon;
};

/// Is told what became of a frame, perhaps on another thread and without the library lock.
struct CodecCompletionProc {
  void (*procedure)(ErrorCode result, std::uint16_t completionFlags, Word refcon);
  Word refcon;
};

namespace completionFlag {
inline constexpr std::uint16_t dataDone = 0x1;  // the data is free again; compression: complete
inline constexpr std::uint16_t drawn = 0x2;
inline constexpr std::uint16_t finished = dataDone | drawn;
inline constexpr std::uint16_t passedUp = 0x4;  // no counted screen access ends with this report
inline constexpr std::uint16_t fromChain = 0x8;
inline constexpr std::uint16_t endScreenAccess = 0x10;
inline constexpr std::uint16_t screenMissed = 0x20;
inline constexpr std::uint16_t dropped = 0x40;
}  // namespace completionFlag

/// In place of a completion record: the frame may finish after the call, and nobody is told.
inline const CodecCompletionProc* unreportedCompletion() {
  return reinterpret_cast<const CodecCompletionProc*>(Word{-1});
}
/// In place of a progress record: the library's own progress dialog.
inline const ProgressProcRecord* defaultProgress() {
  return reinterpret_cast<const ProgressProcRecord*>(Word{-1});
}

// ---- Frames ------------------------------------------------------------------------------------

/// Flags of a call that draws a frame.
namespace frameFlag {
inline constexpr std::uint16_t useBuffer = 0x1, keepBuffer = 0x2;  // the second implies the first
inline constexpr std::uint16_t decodeOnly = 0x8;                   // into the buffer, no further
inline constexpr std::uint16_t refuseBuffer = 0x20;
inline constexpr std::uint16_t transferOnly = 0x100;  // show what the buffer holds
inline constexpr std::uint16_t noNewBuffer = 0x400;
inline constexpr std::uint16_t catchUp = 0x1000;  // the codec sees codecCondition::catchUp
inline constexpr std::uint16_t stopAfterAbort = 0x2000, resumeAfterAbort = 0x4000;
inline constexpr std::uint16_t reportEveryProgress = 0x8000;
}  // namespace frameFlag

/// What such a call tells of the frame.
namespace frameOutFlag {
inline constexpr std::uint16_t codecMarked = 0x800, codecReported = 0x1000;
inline constexpr std::uint16_t inBands = 0x2000;  // or blended: the buffer doesn't hold the image
inline constexpr std::uint16_t newBuffer = 0x4000, usedBuffer = 0x8000;
}  // namespace frameOutFlag

/// Flags of a call that compresses.
namespace compressFlag {
/// Each keeps the frame, for the next one to be compared with: give the same one with every frame.
/// The source is faster to keep, but then a slow fade may stay unseen until the next key frame. At
/// 8 bits and fewer, sources with more colours are dithered, and a film of a screen gets hundreds
/// of times as large: not so with `live`. Without that, only keepDecodedAsPrevious finds a picture
/// that stands still there.
inline constexpr std::uint16_t keepSourceAsPrevious = 0x4, keepDecodedAsPrevious = 0x40;
inline constexpr std::uint16_t wasCompressed = 0x10;  // prefers codecFlag::recompresses
inline constexpr std::uint16_t forceKeyFrame = 0x80;
inline constexpr std::uint16_t live = 0x200;  // key frames by their rate alone; speed before beauty
}  // namespace compressFlag

/// Where a frame begins in its movie's own time.
struct VirtualStart {
  std::int64_t value;
  /// Of a movie's frame: how long it lasts, in the movie's time scale. That is less when an edit
  /// cuts its end: an effect that needs its whole length keeps that in its sample.
  std::int32_t base;
};

/// When a frame is to be shown.
struct FrameTimeRecord {
  std::int64_t value;
  TimeScale scale;
  TimeBase base;  // null: not scheduled
  std::int32_t frameDuration;
  FixedPoint rate;
  std::int32_t recordSize;   // sizeof; 0 when what follows is not filled in
  std::int32_t frameNumber;  // 0: the sequence counts on
  std::uint32_t frameFlags;
  VirtualStart virtualStart;
};
inline constexpr std::uint32_t frameHasVirtualStart = 1;

// ---- What a codec says about itself ------------------------------------------------------------

/// Of a codec's component and of its information record.
namespace codecFlag {
inline constexpr std::uint32_t temporal = 0x400;
inline constexpr std::uint32_t recompresses = 0x200000;  // compressing again loses nothing more
}  // namespace codecFlag

/// The depth of each bit of `formatFlags`, from the lowest.
inline constexpr std::int16_t codecFormatDepths[] = {1, 2, 4, 8, 16, 32, 24, 33, 34, 36, 40};

/// A 'cdci' resource, as it is in memory.
struct CodecInfoRecord {
  std::uint8_t name[32];  // counted
  std::int16_t version, revision;
  FourCharacterCode vendor;
  std::uint32_t decompressionFlags, compressionFlags, formatFlags;
  std::uint8_t compressionAccuracy, decompressionAccuracy;  // higher is more accurate
  std::uint16_t compressionSpeed, decompressionSpeed;       // lower is faster
  std::uint8_t compressionLevel;                            // higher compresses more
  std::uint8_t reserved;
  std::int16_t minimumHeight, minimumWidth;
  std::int16_t decompressionLatency, compressionLatency;
  std::uint32_t privateData;
};
static_assert(sizeof(CodecInfoRecord) == 72);

/// What a client tells a compressor through SequenceSetCodecSettings. Cinepak keeps to a data rate
/// when it is told before each frame: the bytes a second; by how many bytes the frames so far
/// exceed that (negative: fewer); the frame's duration in milliseconds; the key frame rate.
struct CodecSettings {
  std::int32_t words[6];
};

// ---- Further inputs of a sequence --------------------------------------------------------------

struct SecondarySource;

/// Asked first when a codec wants a source in another form; 0 means that it has seen to it.
using SourceConvertProc = ErrorCode (*)(Word refcon, Word word, ImageDescription** wanted, Word,
                                        Word, Word);

/// An image beside the frame's own, as a codec sees it. The manager owns the record.
struct SecondarySource {
  std::uint32_t sourceTag;
  SecondarySource* nextSource;
  ImageSequence sourceSequence;
  SecondarySource* sourceSelf;
  FourCharacterCode sourceType;
  std::int32_t sourceIndex;  // of a movie's track: see inputTypeAtomType
  const std::uint8_t* sourceData;
  ImageDescription** sourceDescription;
  std::uint32_t sourceChangeCount;
  /// Turns data, size and description into what is wanted; takes `sourceDataRefcon` first.
  ErrorCode (*sourceDataProc)(SecondarySource*, Word word, ImageDescription** wanted, Word, Word,
                              Word);
  SecondarySource* sourceDataRefcon;
  std::int32_t sourceDataSize;
  void* sourceInput;  // from another track: see QueuedInputImage
};

/// Is told that a codec takes back memory that it has lent.
using MemoryNoticeProc = void (*)(void* memory, Word refcon);

}  // namespace lumenfold
