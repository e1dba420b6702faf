// The record of a sequence, for the manager's own folders. It belongs to the thread that holds the
// library lock, but for what says otherwise: codecs report from threads of their own.
#pragma once

#include <lumenfold/image_internals.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/image_transcoders.h>

#include <atomic>
#include <list>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "frame/threads/quick_mutex.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/frames/buffer_layout.h"
#include "imagecompression/sequences/stand_in_port.h"

namespace lumenfold {

using Sequence = ImageDecompressionSequence;
/// Keeps the record, not the sequence: that may have been disposed of.
using SharedSequence = std::shared_ptr<Sequence>;

/// Guards the list of sequences and their FrameReports. Nothing is called under it.
inline constinit QuickMutex sequenceMutex;
using SequenceLock = std::lock_guard<QuickMutex>;

/// What is known of the frames that codecs have yet to report. Changed under sequenceMutex; the
/// atomic ones may be read without it.
struct FrameReports {
  std::atomic<bool> outstanding = false;  // a report is still to come
  std::atomic<bool> maybeBusy = false;    // the codec is worth asking
  std::atomic<int> framesInFlight = 0;    // scheduled ones
  std::atomic<int> flushes = 0;           // that are running now
  std::atomic<bool> screenLost = false;
  bool abortRequested = false;

  CodecCompletionProc caller{};  // of a frame that isn't scheduled
  std::uint16_t told = 0;        // which of completionFlag::finished it has heard
  bool heldBack = false;         // the manager will report that frame itself

  /// The thread that is handing the codec a band, or taking one back: an error that it reports is
  /// about that band. Only this thread sets the flag.
  std::atomic<std::uint32_t> askingThread = 0;
  bool refusalReported = false;

  // A chained sequence's scheduled frames, by number.
  std::int32_t framesQueued = 0;
  std::int32_t framesCompleted = 0;  // by the parent's codec
  std::int32_t framesRetired = 0;    // by its own
  std::int32_t frameOnClock = 0;
  /// Why the parent's codec has not decoded the frame that is being dropped for it. Set by the
  /// thread that drops it.
  std::atomic<ErrorCode> dropResult = noError;

  // The destination as the frames were made for it.
  std::vector<std::uint8_t> visibleRegion;
  Rectangle portBounds{};
};

enum class DrawingPath : std::uint8_t { none, buffered, direct };

/// What keeps frames from going straight to the destination's pixels. A chained sequence has its
/// parent's.
struct TransferDetour {
  bool deviceSearchesColors = false;
  bool allDevicesAtOnce = false;
  BitsProc procedure = nullptr;  // gets the bands, with this port current and this mode
  DrawingPort* port = nullptr;
  std::int16_t mode = 0;

  bool isTaken() const { return deviceSearchesColors || allDevicesAtOnce || procedure; }
};

/// What the last preflight for the destination came to.
struct PreflightAnswer {
  InstanceReference codec = 0;
  CodecCapabilities capabilities{};  // a copy: the codec's own is later asked about the buffer
  std::vector<FourCharacterCode> formats;
  FourCharacterCode chosenFormat = 0;  // that of the destination, when it is among them
  std::uint32_t fillKind = fillNothing, fillValue = 0;
  std::int32_t bufferWidth = 0, bufferHeight = 0;
  bool isPlainCopy = false;  // no codec needs a special ability for it
  bool needsBuffer = false;

  bool can(std::uint32_t any) const { return capabilities.capabilityFlags & any; }
};

/// What a frame is compared with.
struct LastFrame {
  BitmapRecord pixels{};
  FourCharacterCode format = 0;
  std::uint32_t colorSeed = 0;
  Rectangle destinationRect{};
  OwnedRecord<ScanRegion> clip;  // as the codec got it; null: none
  bool hadMatte = false;
};

/// What a buffer was asked to be.
struct BufferShape {
  FourCharacterCode format = 0;
  std::uint32_t colorSeed = 0;
  std::int32_t width = 0, height = 0;
  friend bool operator==(const BufferShape&, const BufferShape&) = default;
};

/// A matte in black and white, at the size at which it shows.
struct DitheredMatte {
  struct Source {
    Rectangle bounds, part;
    std::int32_t rowBytes;
    FourCharacterCode format;
    std::uint32_t colorSeed;
    friend bool operator==(const Source&, const Source&) = default;
  };
  Source source{};
  std::vector<std::uint8_t> pixels;  // of the source, which may change unannounced
  OwnedWorld bits;
};

/// What a decompressor decodes into, or a compressor's source is converted into.
struct IntermediateBuffer {
  DrawingPort* world = nullptr;
  InstanceReference maker = 0;  // the codec that disposes of it, if any
  bool fromCodec = false;       // its memory, at least, is the chained codec's
  BufferShape shape;
  BufferLayout layout;
  bool stale = false;                     // a preflight has come since it was looked at
  bool preflighted = false;               // the codec has been asked about it
  bool onScreen = false;                  // the chained codec wants the screen
  bool aheadOfDestination = false;        // it holds changes that weren't transferred
  OwnedRecord<ScanRegion> changedPixels;  // by the last frame, when the codec has marked them
  /// Of the destination, where a turned image shows; from the top, as one region can't hold all.
  std::vector<OwnedRecord<ScanRegion>> turnedPixels;
  DitheredMatte matte;
};

struct CompressionState {
  std::uint32_t spatialQuality = 0, temporalQuality = 0;
  std::int32_t keyFrameRate = 0, framesSinceKey = 0;
  CodecSettings settings{};
  FlushProcRecord flushProc{};
  Word transcoderValue = 0;

  ColorLookupTable** colorTable = nullptr;
  OwnedRecord<ColorLookupTable> ownedColorTable;
  bool setUp = false;
  FourCharacterCode sourceFormat = 0;  // at the last preflight

  PixelMap** previousFrame = nullptr;  // the client's
  Rectangle previousFrameRect{};
  OwnedWorld previousFrameBuffer;
  bool previousFrameIsBlank = false;  // nobody has put one there
  OwnedWorld previousFrameView;       // over the client's pixels, for the display sequence
  ImageSequence displaySequence = nullptr;

  // The codec's thread uses these until it reports the frame.
  CodecCompressParams params{};
  std::int32_t* sizeOut = nullptr;
  std::uint8_t* similarityOut = nullptr;
};

/// A secondary source, with what converts it for a codec.
struct SourceRecord : SecondarySource {
  const std::uint8_t* rawData = nullptr;
  std::int32_t rawDataSize = 0;
  ImageDescription** rawDescription = nullptr;
  SourceConvertProc clientConvertProc = nullptr;
  Word clientConvertRefcon = 0;

  OwnedRecord<ImageDescription> wantedDescription, convertedDescription;
  OwnedWorld convertWorld;
  ImageSequence convertSequence = nullptr, recompressSequence = nullptr;
  std::vector<std::uint8_t> recompressBuffer;
};

struct CodecMemoryRecord {
  void* memory = nullptr;
  InstanceReference codec = 0;  // 0 once it has taken the memory back
  MemoryNoticeProc noticeProc = nullptr;
  Word noticeRefcon = 0;
  bool inNotice = false;
};

struct ImageDecompressionSequence {
  FourCharacterCode codecType = 0;
  bool compresses = false;
  bool generousBuffers = true;
  ImageDescription** description = nullptr;  // a compressor's is the caller's
  OwnedRecord<ImageDescription> ownedDescription;
  std::int16_t depth = 0;
  TranscoderRecord* transcoder = nullptr;

  CodecChoice requestedCodec = CodecChoiceAny;
  std::vector<CodecChainEntry> codecChain;
  std::uint32_t registryCount = 0;  // when the chain was last checked
  std::atomic<InstanceReference> codecInstance = 0;
  CodecCapabilities capabilities{};
  TimeBase clientTimeBase = nullptr;

  // The frame in progress.
  std::uint16_t callFlags = 0;
  std::int32_t dataSize = 0;
  std::int32_t frameNumber = 0;
  DataLoadingProcRecord dataLoadingProc{};
  ProgressProcRecord progressProc{};
  Word noticeValue = 0, noticeRefcon = 0;
  std::uint32_t options = 0;  // sequenceOption

  // Where and how frames are drawn.
  DrawingPort* port = nullptr;
  std::atomic<bool> portIsOnScreen = false;  // where the screen's memory moves, ask nothing else
  GraphicsDevice** device = nullptr;
  std::unique_ptr<StandInPort> standIn;  // is `port`, for a one-bit port
  Rectangle askedSourceRect{};
  Rectangle sourceRect{};  // its part within the image
  TransformMatrix matrix = identityMatrix;
  MatrixKind matrixClass = identityKind;
  Rectangle destinationRect{};
  std::int16_t transferMode = 0;
  RGBTriple opColor{};
  std::uint32_t accuracy = 0;
  ScanRegion** clipRegion = nullptr;
  PixelMap** maskPixMap = nullptr;
  Rectangle maskRect{};
  TransferDetour detour;

  // The walk over devices.
  bool onScreen = false, spansDevices = false, firstDevicePass = true;
  bool drawing = false;  // a frame call is running
  Rectangle screenRect{};
  std::atomic<GraphicsDevice**> otherScreen = nullptr;  // that frames go to, when not the main one
  OwnedRecord<ScanRegion> deviceClipRegion, frameClipRegion;

  // The frame engine.
  std::uint32_t changes = codecCondition::allChanged;  // that the codec hasn't drawn yet
  bool preflightPending = true;
  bool drewFrame = false, backgroundFilled = false;
  std::atomic<DrawingPath> drawingPath = DrawingPath::none;
  PreflightAnswer answer;
  LastFrame last;
  MaskBand maskBits{};
  bool maskBitsShowClip = false;
  IntermediateBuffer buffer;
  FrameReports reports;

  // Changed under sequenceMutex. Other threads follow them through parentOf and chainOf.
  ImageSequence parentSequence = nullptr, chainedSequence = nullptr;
  TimeBase scheduleTimeBase = nullptr;  // of a chained sequence, on the codec clock
  InstanceReference scheduleClock = 0;

  CompressionState compression;
  std::list<SourceRecord> sources;  // newest first
  std::uint16_t sourcesSeed = 0, sourcesDataSeed = 0;
  std::list<CodecMemoryRecord> codecMemory;
};

// ---- The list of sequences (sequence_list.cpp); any thread may look ----------------------------

/// Null for anything but a live sequence.
SharedSequence findSequence(ImageSequence reference);
SharedSequence parentOf(const Sequence& sequence);
SharedSequence chainOf(const Sequence& sequence);
SharedSequence outermostOf(SharedSequence sequence);
std::vector<SharedSequence> allSequences();

SharedSequence newSequence(FourCharacterCode codecType);
void disposeSequence(ImageSequence reference);

/// A sequence for one operation, which may take more of the memory for its buffers.
class TemporarySequence {
 public:
  explicit TemporarySequence(FourCharacterCode codecType = 0) : sequence_(newSequence(codecType)) {
    sequence_->generousBuffers = true;
  }
  ~TemporarySequence() { disposeSequence(get()); }
  TemporarySequence(const TemporarySequence&) = delete;

  Sequence* get() const { return sequence_.get(); }
  Sequence* operator->() const { return get(); }
  Sequence& operator*() const { return *sequence_; }

 private:
  SharedSequence sequence_;
};

template <auto Routine, typename R, typename... Parameters>
R runOnSequence(ImageSequence reference, Parameters... arguments) {
  if (const SharedSequence sequence = findSequence(reference))
    return Routine(*sequence, arguments...);
  if constexpr (!std::is_void_v<R>) return parameterError;
}
template <auto Routine, typename R, typename... Parameters>
constexpr auto sequenceRoutine(R (*)(Sequence&, Parameters...)) {
  return &runOnSequence<Routine, R, Parameters...>;
}
/// The routine of an operation that takes a sequence first; parameterError for a bad one.
template <auto Routine>
inline constexpr auto onSequence = sequenceRoutine<Routine>(Routine);

// ---- Starting and setting (sequence_start.cpp, settings.cpp) -----------------------------------

struct DecompressionStart {
  ImageDescription** description;
  const void* data = nullptr;  // for a transcoder
  std::int32_t dataSize = 0;
  DrawingPort* port = nullptr;
  GraphicsDevice** device = nullptr;
  const Rectangle* sourceRect = nullptr;
  const TransformMatrix* matrix = nullptr;
  std::int16_t mode = 0;
  std::uint32_t accuracy = normalQuality;
  CodecChoice codec = CodecChoiceAny;
};
/// Gives a new sequence its codec, its destination and its geometry.
ErrorCode setUpDecompression(Sequence& sequence, const DecompressionStart& start);

/// Notes as changes what differs from the present geometry.
void setGeometry(Sequence& sequence, const Rectangle& source, const TransformMatrix& matrix);
std::uint8_t scaleCodeOf(const Rectangle& source, const Rectangle& destination);

/// Turned, skewed or mirrored.
inline bool isComplex(const TransformMatrix& matrix, MatrixKind kind) {
  return kind >= linearKind || matrix.m[0][0] < 0 || matrix.m[1][1] < 0;
}

// ---- The codecs of a sequence (codec_chain.cpp) ------------------------------------------------

struct CodecWish {
  CodecKind kind = decompressorKind;
  std::uint32_t flags = 0;  // it must have one of them
  bool amongAll = true;     // those that refused earlier get another chance
};
/// The entry is valid until the next choice. Null with an error when no codec is left.
CodecChainEntry* chooseCodec(Sequence& sequence, CodecWish wish, ErrorCode& error);
/// The sequence has this codec alone, and closes it in the end.
void adoptCodec(Sequence& sequence, CodecChoice codec, InstanceReference instance);
void closeCodecChain(Sequence& sequence);

// ---- Further inputs and codec memory (sources.cpp, codec_memory.cpp) ---------------------------

inline SecondarySource* firstSourceOf(Sequence& sequence) {
  return sequence.sources.empty() ? nullptr : &sequence.sources.front();
}
void disposeSources(Sequence& sequence);
void returnCodecMemory(Sequence& sequence);

}  // namespace lumenfold
