// The video media handler. Frames reach the port in two ways. An idle decodes up to the wanted
// frame from what it has: the frame in the port, the frame in the sequence's buffer, or a key
// frame. While the movie plays on the screen, the frames of the queue are also handed to the codec
// ahead of their time, and an idle has something to decode only when that has failed.
#pragma once

#include <lumenfold/sample_descriptions.h>

#include <map>

#include "handlers/playing_handler.h"
#include "handlers/video/frame_queue.h"
#include "handlers/video/held_pictures.h"
#include "handlers/video/image_inputs.h"

namespace lumenfold {

class VideoHandler : public PlayingHandler {
 public:
  /// Requests under way. Under the library lock, as everything here.
  int busy = 0;

  // ---- video_handler.cpp: life and settings ----------------------------------------------------
  std::int32_t open(InstanceReference self);
  ~VideoHandler();
  std::int32_t initialize(Media, Handle reference, FourCharacterCode type);
  std::int32_t setUp(const MediaHandlerSetupRecord*);
  std::int32_t readInformation(AtomReaderCursor*, Media);
  std::int32_t writeInformation(AtomWriter*);
  std::int32_t descriptionToNative(Handle);
  std::int32_t descriptionToStored(Handle);
  std::int32_t addSampleReference(std::int32_t offset, std::int32_t size, TimeValue duration,
                                  Handle description, std::int32_t count, std::uint16_t flags,
                                  TimeValue*);
  std::int32_t addSampleReferences(Handle description, std::uint16_t flags, TimeValue*,
                                   TimeValue* addedDuration, std::int32_t first, std::int32_t last,
                                   SampleReferenceRecord*, std::int32_t* used);
  std::int32_t replaceDescription(std::int32_t index, Handle);
  std::int32_t setDataRef(std::int16_t index, Handle, FourCharacterCode type);
  std::int32_t getChunkSizes(std::int32_t* preferred, std::int32_t* maximum);
  std::int32_t loadRange(TimeValue, TimeValue duration, std::int32_t flags);
  std::int32_t isCompatible(std::uint8_t*, Media, InstanceReference);
  std::int32_t takeSettings(InstanceReference, Media);
  std::int32_t setHints(std::uint32_t hints, std::uint32_t mask);
  std::int32_t getHints(std::uint32_t*);
  std::int32_t setDisplayFlags(std::uint32_t flags, std::uint32_t mask);
  std::int32_t getDisplayFlags(std::uint32_t*);
  std::int32_t setStoppedBudget(std::int32_t ticks);
  std::int32_t setCodecPreference(FourCharacterCode, std::uint32_t accuracy, Word codec);
  std::int32_t getCodecPreference(FourCharacterCode, std::uint32_t* accuracy, Word* codec);
  std::int32_t resetStatistics();
  std::int32_t getFramesPerSecond(FixedPoint*);
  std::int32_t getPlaybackMargin(FixedPoint*);
  std::int32_t getLookAhead(std::int32_t* milliseconds);
  std::int32_t getLastIdleResult(std::int32_t*);
  std::int32_t hasCharacteristic(FourCharacterCode, std::uint8_t*);
  std::int32_t getName(CountedText, std::int32_t, std::int32_t* language);

  // ---- video_sequence.cpp: where and how frames are drawn --------------------------------------
  std::int32_t invalidate(ScanRegion** = nullptr);
  std::int32_t setDimensions(FixedPoint width, FixedPoint height);
  std::int32_t setClip(ScanRegion**, std::uint8_t* kept);
  std::int32_t setMatrix(const TransformMatrix*);
  std::int32_t setPort(DrawingPort*, GraphicsDevice**);
  std::int32_t setMatte(PixelMap**);
  std::int32_t setGraphicsMode(std::int16_t mode, const RGBTriple*);
  std::int32_t getGraphicsMode(std::int16_t* mode, RGBTriple*);
  std::int32_t getDrawFlags(std::uint32_t*);

  // ---- video_idle.cpp --------------------------------------------------------------------------
  std::int32_t idle(std::uint32_t flags, std::uint32_t* answer, TimeValue movieTime,
                    const ScaledTime*);

  // ---- video_still.cpp -------------------------------------------------------------------------
  std::int32_t drawNow(std::uint32_t, TimeValue mediaTime, const ScaledTime*);

  // ---- video_playing.cpp: the queue ------------------------------------------------------------
  std::int32_t preroll(TimeValue movieTime, FixedPoint rate);
  std::int32_t prerollComplete();
  std::int32_t setRate(FixedPoint);
  std::int32_t timeChanged();
  std::int32_t setEnabled(bool);
  std::int32_t editsChanged(TimeValue, TimeValue);
  std::int32_t setPlayRange(TimeValue, TimeValue);
  std::int32_t setMediaTimeScale(TimeScale);
  std::int32_t setMovieTimeScale(TimeScale);

  // ---- video_inputs.cpp: other tracks ----------------------------------------------------------
  std::int32_t referencesChanged();
  std::int32_t setInputMap(AtomContainer);
  std::int32_t getInputMatrix(std::int32_t* changeCount, TransformMatrix*);
  std::int32_t getSourceRegion(ScanRegion**, TimeValue);
  std::int32_t setInputData(std::int32_t input, std::int32_t descriptionIndex, Handle description,
                            const void* data, std::int32_t size, const CodecCompletionProc*, Word,
                            Word);
  std::int32_t queueInputFrame(std::int32_t input, std::int32_t descriptionIndex,
                               Handle description, const void* data, std::int32_t size,
                               const CodecCompletionProc*, const FrameTimeRecord*, Word, Word);
  std::int32_t flushInput(std::int32_t input);

 private:
  struct CodecPreference {
    std::uint32_t accuracy = normalQuality;
    CodecChoice codec = CodecChoiceFastest;
  };
  /// A sample's bytes, which stay while this does and no other sample is loaded.
  struct SampleData {
    InputImage image;
    HeldChunks::Hold chunk;
  };
  /// A time limit; 0 ticks is none.
  class Budget {
   public:
    explicit Budget(std::int32_t ticks = 0);
    bool isSpent() const;

   private:
    std::uint32_t start_;
    std::int32_t ticks_;
  };
  /// Decoding up to a sample.
  struct Pass {
    std::int32_t wanted;
    SyncState sync;
    bool showsWanted;
    bool inBuffer;  // else each frame goes straight to the port
    Budget budget;
    TimeValue movieTime;
    bool drew = false;
    std::int32_t failed = 0;  // the sample that ended it
  };
  /// When a sample shows, and when it would begin if its edit didn't cut it. In movie time.
  struct FrameTimes {
    TimeValue start, end, displayStart;
  };
  /// Where the queued frames end.
  struct PrefetchCursor {
    TrackEdit edit;
    TimeValue time;
    bool wrapped;
    bool afterGap;
  };

  std::int32_t readHeader(AtomReaderCursor*);
  std::int32_t prepareToAdd(Handle description);
  CodecPreference preferenceFor(FourCharacterCode codecType) const;
  bool allAreSyncSamples() const;

  const GraphicsMode& modeInForce() const { return overrides_.mode ? *overrides_.mode : mode_; }
  bool isOpaque() const { return !matte_ && modeInForce().covers(); }
  void modeChanged(bool wasOpaque);
  bool drawsOnScreen() const;
  bool isUncompressed() const;
  bool codecWantsBuffer() const {
    return codecAnswer_ & frameOutFlag::codecMarked && codecAnswer_ & frameOutFlag::usedBuffer;
  }
  std::uint16_t frameFlags(std::uint16_t) const;
  TransformMatrix matrixFor(Handle description) const;
  void sendMatrix();
  void sendMatte();
  void sendOptions();
  bool acceptsDescription(const InputImage&);
  std::int32_t startSequence(const InputImage&);
  void flushSequence();
  void endSequence();
  void disposeSequence();
  std::int32_t decode(const InputImage&, std::uint16_t flags, const FrameTimeRecord&,
                      const CodecCompletionProc*, std::uint16_t& answer);
  std::int32_t timeOf(std::int32_t sample, TimeValue movieTime, FrameTimeRecord&);
  std::int32_t decodeNow(std::int32_t sample, TimeValue movieTime, std::uint16_t flags,
                         std::uint16_t& answer);
  std::int32_t loadSample(std::int32_t sample, SampleData&);
  std::int32_t readIntoScratch(const SampleLocation&);

  bool isMissed(std::int32_t sample) const;
  std::int32_t notMissed(std::int32_t sample) const;
  std::int32_t findKeyFrames(std::int32_t sample, SyncState&) const;
  std::int32_t sampleAt(TimeValue movieTime) const;
  TimeValue shownTime(TimeValue movieTime) const;
  bool isHiddenByOthers();
  void noteShown(std::int32_t sample, TimeValue movieTime);
  bool showHeldFrame();
  bool mayDecodeInPort(std::int32_t wanted, const SyncState&, TimeValue movieTime) const;
  std::int32_t runPass(Pass&);
  bool beginsBeforeKeyFrame(Pass&) const;
  std::int32_t catchUp(std::int32_t wanted, TimeValue movieTime, bool shows, Budget, bool& drew);
  std::optional<SampleTiming> keyFrameFor(std::int32_t sample, const TrackEdit&,
                                          TimeValue movieTime) const;
  std::int32_t show(std::int32_t sample, TimeValue movieTime, Budget, std::uint32_t& answer);
  void keepLastPicture(TimeValue movieTime, std::uint32_t& answer);
  Budget budgetFor(std::uint32_t idleFlags) const;
  std::int32_t drawAt(TimeValue movieTime, std::uint32_t flags, std::uint32_t& answer);
  void keepQueueGoing(TimeValue movieTime, bool drew, Budget);

  bool isEffect(std::int32_t sample);
  std::int32_t drawSyncSample(std::int32_t sample);
  std::int32_t drawFromKeyFrame(std::int32_t keyFrame, std::int32_t sample, TimeValue movieTime);
  std::int32_t sendPixels(PixelMap**, std::int32_t descriptionIndex);

  static void readEnded(void* bytes, Word handler, ErrorCode result);
  /// The codec's picture changes with the time, not only from frame to frame.
  bool drawsByTime() const { return codecAnswer_ & frameOutFlag::codecReported; }
  /// A picture that changes with the time is left to the idles: each draws it anew.
  bool schedulesFrames() const {
    return rate_ != 0 && queuedForward_ == (rate_ > 0) && !stalled_ && !synchronous_ &&
           !drawsByTime();
  }
  TimeValue leanAhead() const;
  TimeValue presentTime() const;
  void collectReports();
  void flushQueue(bool keepCached);
  void rest();
  void sizeQueue();
  void markDoneUpTo(TimeValue shown);
  bool isReadyToSchedule(QueuedFrame&, TimeValue shown);
  std::int32_t scheduleFrame(QueuedFrame&);
  void scheduleFrames(TimeValue movieTime);

  void prefetch(TimeValue movieTime, TimeValue lookAhead, bool forward, Budget);
  FrameTimes timesOf(const SampleTiming&, const TrackEdit&, TimeValue movieTime) const;
  bool advanceCursor(bool forward);
  std::int32_t queueNextFrame(bool forward);
  std::int32_t queueFrame(QueuedFrame, std::int32_t distanceFromSync);
  void returnCodecMemory();
  std::int32_t loadChunkFor(QueuedFrame&, const DataSchedule&);

  std::int32_t sendToConsumers(const InputImage&, const FrameTimeRecord&,
                               const CodecCompletionProc*);
  void withdrawFromConsumers();
  ImageInput& imageInput(std::int32_t input);

  // Settings
  std::uint32_t displayFlags_ = displayWithoutLeanAhead;
  GraphicsMode mode_;
  std::map<FourCharacterCode, CodecPreference> codecPreferences_;
  std::int32_t stoppedBudget_ = 0;
  std::int32_t framesShown_ = 0;
  std::uint32_t statisticsStart_ = 0;
  std::int32_t lastIdleResult_ = noError;

  // Where frames go
  DrawingPort* port_ = nullptr;
  GraphicsDevice** device_ = nullptr;
  Rectangle trackRect_ = {};
  TransformMatrix trackMatrix_ = {};
  OwnedRecord<ScanRegion> clip_;
  PixelMap** matte_ = nullptr;
  std::optional<bool> othersHaveSize_;  // asked once for each clip

  // The sequence, and what it has decoded
  ImageSequence sequence_ = nullptr;
  std::int32_t descriptionIndex_ = 0;
  OwnedHandle description_;
  HeldPictures pictures_;
  bool codecNeedsOrder_ = false;   // it keeps the frame before, wherever that was drawn
  std::uint16_t codecAnswer_ = 0;  // to the last frame
  bool codecAborted_ = false;
  OwnedBlock scratch_;  // for a sample whose chunk isn't there

  // Playing
  FixedPoint rate_ = 0;
  bool synchronous_ = true;
  bool stalled_ = false;       // the codec schedules nothing; asked again when the rate changes
  bool prerolled_ = false;     // the queue keeps its data though the movie stands
  bool queuedForward_ = true;  // a preroll may go against the movie
  TimeValue prerollTime_ = -1;
  FrameQueue queue_;
  std::optional<PrefetchCursor> cursor_;
  TimeValue lastDueTime_ = -1;
  std::int32_t frameError_ = noError;  // of a scheduled frame, until an idle has dealt with it
  int codecBlocks_ = 0;
  std::int32_t firstTouchedChunk_ = 0, lastTouchedChunk_ = 0;

  // Other tracks
  InputOverrides overrides_;
  std::map<std::int32_t, ImageInput> imageInputs_;
  std::vector<Consumer> consumers_;
  bool consumersHaveFrame_ = false;
};

}  // namespace lumenfold
