// The steps of the image manager's own work. They are operations so that system software can reach
// them; an application needs none of them.
#pragma once

#include <lumenfold/color_index_tables.h>
#include <lumenfold/colors.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/still_images.h>

namespace lumenfold {

// ---- The manager -------------------------------------------------------------------------------

inline constexpr Operation<0x03, -3, void*()> StartImageManager;
inline constexpr Operation<0x03, 62, ErrorCode()> ShutDownImageManager;
/// Disposes of the sequences and screen watches that lie there; 0 to 0xFFFFFFFF is everywhere.
inline constexpr Operation<0x03, -66, void(Word start, Word end)> ReleaseManagerMemoryRange;

inline constexpr Operation<0x03, -5, ErrorCode()> ImageManagerNoOp5;
inline constexpr Operation<0x03, -87, ErrorCode()> AcquireSharedSequenceTable;  // there is none
inline constexpr Operation<0x03, -88, void()> ReleaseSharedSequenceTable;
inline constexpr Operation<0x03, -92, void()> ImageManagerNoOp92;
inline constexpr Operation<0x03, -107, ErrorCode()> ReservedPixelFormatOperation;  // answers -1

inline constexpr Operation<0x03, -67, HeapZone()> PickRoomiestHeapZone;
inline constexpr Operation<0x03, -68, Handle(std::int32_t size)> NewManagerHandle;
inline constexpr Operation<0x03, -69, ErrorCode(Handle)> DisposeManagerHandle;
inline constexpr Operation<0x03, -70, void*(std::int32_t size)> NewManagerPointer;
/// Clears the variable.
inline constexpr Operation<0x03, -71, void(void** variable)> DisposeManagerPointer;

// ---- Choosing codecs ---------------------------------------------------------------------------

enum CodecKind : std::uint8_t { decompressorKind = 0, compressorKind = 1 };

inline constexpr Operation<0x03, -15,
                           ComponentReference(ComponentReference after, FourCharacterCode type,
                                              CodecKind, std::uint32_t flags, std::uint32_t mask)>
    FindNextCodecComponent;
inline constexpr Operation<0x03, -16,
                           ComponentReference(CodecChoice, FourCharacterCode type, CodecKind,
                                              std::uint32_t flags, std::uint32_t mask)>
    ResolveCodecChoice;
/// An instance that is given comes back as it is, and CloseCodecInstance leaves it open.
inline constexpr Operation<0x03, -13,
                           InstanceReference(CodecChoice, FourCharacterCode type, CodecKind,
                                             std::uint32_t flags, std::uint32_t mask, ErrorCode*)>
    OpenCodecInstance;
inline constexpr Operation<0x03, -14, ErrorCode(InstanceReference)> CloseCodecInstance;
inline constexpr Operation<
    0x03, -12, ErrorCode(CodecChoice, FourCharacterCode type, CodecKind, CodecInfoRecord* out)>
    ReadCodecInfoCached;

/// The depth of the format flags that comes closest, or 0.
inline constexpr Operation<0x03, -63, std::int16_t(std::uint32_t formatFlags, std::int16_t depth)>
    PickCodecDepth;
inline constexpr Operation<0x03, -17,
                           std::int16_t(CodecChoice, FourCharacterCode type, std::int16_t depth,
                                        std::int16_t fallbackDepth)>
    ChooseCompressionDepth;

/// One of the codecs that may serve a sequence.
struct CodecChainEntry {
  ComponentReference component;
  InstanceReference instance;  // 0 until it is first chosen
  CodecInfoRecord info;
  std::uint32_t componentFlags;
  std::uint32_t speed;
  bool excluded;  // it has refused a preflight
  bool failed;    // at the present frame
};

inline constexpr std::uint32_t chooseCompressor = 1, chooseAmongAll = 2;
/// The fastest that isn't excluded and has one of the flags, if any are given.
inline constexpr Operation<0x03, -11,
                           CodecChainEntry*(ImageSequence, std::uint32_t requiredFlags, Word unused,
                                            std::uint32_t options, ErrorCode*)>
    ChooseSequenceCodec;
inline constexpr Operation<0x03, -89, void(ImageSequence)> DropStaleCodecChain;
inline constexpr Operation<0x03, -9, void(ImageSequence)> CloseSequenceCodecChain;
inline constexpr Operation<0x03, -10, ErrorCode(ImageSequence, ComponentReference)>
    SetSequenceCodecChain;

// ---- The life of a sequence --------------------------------------------------------------------

inline constexpr Operation<0x03, -6, ImageSequence(FourCharacterCode type)> NewImageSequence;
inline constexpr Operation<0x03, -7, ErrorCode(ImageSequence)> DestroyImageSequence;

/// Room for a sequence in the caller's own memory; its address is the sequence.
struct alignas(16) SequenceRecordStorage {
  std::byte bytes[1536];
};
inline constexpr Operation<0x03, -4, ErrorCode(SequenceRecordStorage*)> InitSequenceRecord;
inline constexpr Operation<0x03, -8, void(ImageSequence)> ReleaseSequenceResources;

/// What examining the data came to goes into `examination`, and doesn't fail the start.
inline constexpr Operation<
    0x03, -102,
    ErrorCode(ImageSequence* out, ImageDescription**, const void* data, std::int32_t size,
              DrawingPort*, GraphicsDevice**, const Rectangle* source, const TransformMatrix*,
              std::int16_t mode, ScanRegion** clip, std::uint16_t flags, std::uint32_t accuracy,
              CodecChoice, ImageSequence parent, ErrorCode* examination)>
    BeginImageSequence;

/// Until the codec (0: the sequence's own) rests; with `forFrames` also until all frames are
/// reported, for three seconds at most. Those that wait for their time are flushed.
inline constexpr Operation<0x03, -62, void(InstanceReference, ImageSequence, bool forFrames)>
    WaitForSequenceCodec;

// ---- The way of an image -----------------------------------------------------------------------

/// The index of the operation on whose behalf the work is done.
enum ImageOperationMode : std::int16_t {
  compressImageMode = 6,
  compressImageWithOptionsMode = 7,
  beginCompressionMode = 10,
  compressFrameMode = 11,
  beginDecompressionMode = 13,
  decompressFrameMode = 14,
  decompressImageMode = 61,
};

/// What comes with the operation; any of it may be null.
struct ImageOperation {
  const CodecCompletionProc* completion;
  std::uint16_t* outFlags;
  const ProgressProcRecord* progress;
  const FrameTimeRecord* frameTime;
  const VirtualStart* virtualStart;
};

namespace walkFlag {
inline constexpr std::uint32_t everyDevice = 0x1, withinPortClip = 0x2, withinVisibleRegion = 0x4;
inline constexpr std::uint32_t openPortClip = 0x8, matchPortColors = 0x10, hasCompletion = 0x20;
inline constexpr std::uint32_t deepestDeviceOnly = 0x40;
}  // namespace walkFlag

/// Finds the clip and the screens under the rectangle, and dispatches the operation for each. The
/// pixel map is the destination, or what is to be compressed.
inline constexpr Operation<0x03, -18,
                           ErrorCode(const ImageOperation*, std::int16_t mode, ImageSequence,
                                     ScanRegion** clip, const Rectangle*, PixelMap**,
                                     const void* data, std::uint32_t walkFlags)>
    RunImageOperation;
inline constexpr Operation<0x03, -19,
                           ErrorCode(const ImageOperation*, std::int16_t mode, ImageSequence,
                                     ScanRegion** clip, const PixelMap*, const void* data)>
    DispatchImageOperation;
inline constexpr Operation<0x03, -21,
                           ErrorCode(ImageSequence, const PixelMap* destination, ScanRegion** clip,
                                     const void* data, const CodecCompletionProc*,
                                     const ProgressProcRecord*, std::uint16_t* outFlags,
                                     const FrameTimeRecord*, const VirtualStart*)>
    DrawSequenceFrame;

/// Draws a band of what is to be compressed into the current port.
using BandSourceProc = ErrorCode (*)(const Rectangle* source, const Rectangle* destination);
inline constexpr Operation<0x03, -20,
                           ErrorCode(ImageSequence, PixelMap** source, void* data,
                                     const CodecCompletionProc*, const ProgressProcRecord*,
                                     BandSourceProc)>
    CompressSequenceBands;
inline constexpr Operation<0x03, -61,
                           void(ImageSequence, const CodecInfoRecord*, std::int16_t width,
                                std::int16_t height, FixedPoint horizontalResolution,
                                FixedPoint verticalResolution, ImageDescription**)>
    DescribeCompressedSequence;

/// The band source of the ConvertCompressedImage that is running.
inline constexpr Operation<0x03, -24,
                           ErrorCode(const Rectangle* source, const Rectangle* destination)>
    ConvertSourceBandProc;
inline constexpr Operation<
    0x03, -103, ErrorCode(SecondarySource*, Word word, ImageDescription** wanted, Word, Word, Word)>
    ConvertSourceImageProc;
inline constexpr Operation<0x03, -55,
                           ErrorCode(PixelMap**, const Rectangle*, ImageDescription**,
                                     const void* data, FixedPoint* similarity, InstanceReference)>
    MeasureSimilarityByDecoding;
inline constexpr Operation<0x03, -100,
                           ErrorCode(std::uint8_t* out, std::int32_t sourceWidth,
                                     std::int32_t sourceHeight, std::int32_t destinationWidth,
                                     std::int32_t destinationHeight)>
    ScaleCodeForRects;

// ---- Buffers and transfers ---------------------------------------------------------------------

/// An erased world, as tall as memory allows in steps of that many rows; one that fits is kept.
/// `generous` leaves less memory to others.
inline constexpr Operation<
    0x03, -57,
    ErrorCode(DrawingPort** inOut, std::int32_t width, std::int32_t maximumHeight,
              std::int32_t minimumHeight, std::int32_t heightStep, FourCharacterCode format,
              ColorLookupTable**, GraphicsDevice**, std::uint32_t flags, bool generous)>
    NewBandOffscreen;

inline constexpr std::uint32_t mayChainBuffer = 2, mustChainBuffer = 4;
inline constexpr Operation<
    0x03, -105,
    ErrorCode(ImageSequence, const PixelMap* destination, std::uint32_t options, std::int32_t width,
              std::int32_t height, std::int32_t bandMinimum, std::int32_t bandIncrement,
              FourCharacterCode** formats, GraphicsDevice**, std::uint32_t worldFlags,
              bool generous, std::uint8_t* made, const TransformMatrix*, ScanRegion** clip)>
    PrepareIntermediateBuffer;
inline constexpr Operation<0x03, -104, void(ImageSequence)> DisposeIntermediateBuffer;
/// The procedure with which the manager asks a codec for memory.
inline constexpr Operation<0x03, -101, void(void* memory, Word record)> CodecMemoryNotice;

/// The caller sets the bounds, and in the end destroys the memory. No base: there was none.
struct MaskBand : BitmapRecord {
  Handle memory;
};
/// The region's pixel at the offset becomes the one at 0, 0. Null clears the band.
inline constexpr Operation<0x03, -59, void(ScanRegion**, MaskBand*, PointVH offset)> PaintMaskBand;

/// A copy as codecs get it. Pixels in a handle are locked, and their former state is answered for
/// SetOffscreenPixelsState; else -1.
inline constexpr Operation<0x03, -60, std::int32_t(PixelMap* out, PixelMap**)> SnapshotPixelMap;

inline constexpr std::uint32_t transferOnAllDevices = 1, transferWithoutCodec = 2;
/// A procedure gets the pixels in the place of the destination. Errors are the drawing error.
inline constexpr Operation<0x03, -56,
                           void(const PixelMap* source, const BitmapRecord* destination,
                                const Rectangle* from, const Rectangle* to, std::int16_t mode,
                                ScanRegion** mask, std::uint32_t flags, BitsProc)>
    TransferThroughRawCodec;
inline constexpr Operation<0x03, -58,
                           void(const PixelMap* source, const PixelMap* matte,
                                const PixelMap* destination, const Rectangle* from,
                                const Rectangle* matteRect, const Rectangle* to, std::int16_t mode,
                                ScanRegion** clip, BitsProc)>
    TransferThroughMask;

// The contents of colour index tables.
inline constexpr Operation<0x03, -73, void(ColorLookupTable** source, ColorIndexTable**)>
    BuildOneBitTable;
inline constexpr Operation<0x03, -74,
                           void(InverseColorTable**, ColorLookupTable** source, ColorIndexTable**)>
    BuildFourBitTable;
inline constexpr Operation<0x03, -75, void(ColorIndexTable**)> ReplicateEightBitTable;
inline constexpr Operation<0x03, -76, void(ColorIndexTable**)> ReplicateSixteenBitTable;
inline constexpr Operation<0x03, -65,
                           void(InverseColorTable**, ColorLookupTable** device, ColorIndexTable**)>
    BuildDitherTable;
inline constexpr Operation<0x03, -106, void(ColorIndexTable**)> SwapTableBytes;

// ---- Reports -----------------------------------------------------------------------------------

/// Keeps a sequence's count of frames and tells its caller. The refcon is the sequence.
inline constexpr Operation<0x03, -22, void(ErrorCode result, std::uint16_t flags, Word sequence)>
    DefaultSequenceCompletion;

/// Stands between a codec and the caller's progress procedure, which it calls only when the work
/// takes a while.
struct ProgressRelayRecord {
  const ProgressProcRecord* clientProgress;
  DrawingPort* relayPort;  // current while the caller's procedure runs
  GraphicsDevice** relayDevice;
  ErrorCode relayResult;
  std::uint16_t relayFlags;
  FixedPoint currentFraction, bandBase, bandScale;
  std::uint32_t lastTick;
};
namespace relayFlag {
inline constexpr std::uint16_t opened = 0x1, banded = 0x2, cancelled = 0x4, everyUpdate = 0x8;
}
inline constexpr Operation<0x03, -23, ErrorCode(std::int16_t message, FixedPoint, Word relay)>
    ProgressRelay;

/// The refcon is an instance of the progress component.
inline constexpr Operation<0x03, -77, ErrorCode(std::int16_t message, FixedPoint, Word refcon)>
    DefaultProgressProc;
/// Null when there is no such component.
inline constexpr Operation<0x03, -78, ProgressProcRecord*(ProgressProcRecord*)>
    MakeDefaultProgressRecord;

// ---- Watching the screen -----------------------------------------------------------------------

struct ScreenWatch;
using ScreenWatchProc = void (*)(const Rectangle* drawn, Word refcon, Word zero);

inline constexpr Operation<0x03, -96, void(ScreenWatch** out, ScreenWatchProc, Word refcon)>
    NewScreenWatch;
/// Global; null or empty watches nothing.
inline constexpr Operation<0x03, -97, void(ScreenWatch*, const Rectangle*)> SetScreenWatchRect;
inline constexpr Operation<0x03, -98, void(ScreenWatch*)> DisposeScreenWatch;
/// Somebody is going to draw there: watches are told, and sequences finish their frames.
inline constexpr Operation<0x03, -95, void(const Rectangle* global)> NotifyScreenWatches;
/// The action is 0 (an access ends), 1 (one begins), or the global rectangle that one begins in.
inline constexpr Operation<0x03, -94, void(ImageSequence, Word action)> CountSequenceScreenAccess;
inline constexpr Operation<0x03, -99, void(DrawingPort*)> TouchSequencePorts;

/// Of the clock 'clok'/'icm ', which stands still until it is set.
inline constexpr FourCharacterCode codecClockSubtype = "icm "_4cc;
inline constexpr ComponentRequest<257, std::int32_t(const ScaledTime*)> CodecClockSetTime;

// ---- Images in open pictures -------------------------------------------------------------------

/// A matte as pictures hold it.
struct MatteImage {
  ImageDescription** description;
  const std::uint8_t* data;
  DataLoadingProcRecord dataLoading;
  std::int32_t dataSize;  // of one load, when there is a procedure
  std::uint8_t ownership;
};
inline constexpr std::uint8_t matteOwnsData = 1, matteOwnsDescription = 2;  // the caller frees them

/// Compresses a matte that is a pixel map. -1 for an empty rectangle.
inline constexpr Operation<0x03, -80,
                           ErrorCode(const BitmapRecord* matte, Rectangle* inOut, MatteImage* out)>
    PrepareMatteImage;
inline constexpr Operation<0x03, -81,
                           ErrorCode(ImageDescription**, std::uint32_t accuracy, std::int16_t mode,
                                     const Rectangle* source, const TransformMatrix*,
                                     ScanRegion** mask, const BitmapRecord* matte,
                                     const Rectangle* matteRect, const std::uint8_t* data,
                                     std::int32_t bufferSize, const DataLoadingProcRecord*)>
    RecordCompressedImageOpcode;
inline constexpr Operation<0x03, -82,
                           ErrorCode(const BitmapRecord* image, std::int16_t mode,
                                     const Rectangle* source, const TransformMatrix*,
                                     ScanRegion** mask, const BitmapRecord* matte,
                                     const Rectangle* matteRect, Word unused, BitsProc)>
    RecordMatrixPixMapOpcode;
/// Dithers to a bitmap for the bits procedure of the port that DrawImageProc is drawing into.
inline constexpr Operation<0x03, -83,
                           ErrorCode(const BitmapRecord* source, const Rectangle* from,
                                     const Rectangle* to, std::int16_t mode, ScanRegion** mask)>
    ConvertingBitsProc;

}  // namespace lumenfold
