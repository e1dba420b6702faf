// The generic media handler: the base of handlers from elsewhere (derived_media.h), and by itself
// the handler of media that show nothing and only feed other tracks.
#pragma once

#include <lumenfold/derived_media.h>

#include <list>
#include <map>

#include "handlers/playing_handler.h"
#include "handlers/track_inputs.h"

namespace lumenfold {

// Settings are kept here in two layers: the media's own values, such as mode_ and balance_, and
// what input tracks impose, in overrides_, gains_ and balances_. The sending methods work out
// which value is in force and pass it on to target_, so a setting survives while an input covers
// it. Samples for other tracks take the opposite way: sendToConsumers gets them from the target,
// hands them out and counts the borrowers in loans_, and collectLoans returns to the target those
// that nobody has any more.
class GenericHandler : public PlayingHandler {
 public:
  // ---- generic_handler.cpp: settings, most of which the target hears of ------------------------
  std::int32_t open(InstanceReference self) { return openDelegate(self); }
  ~GenericHandler();
  std::int32_t initialize(Media, Handle reference, FourCharacterCode type);
  std::int32_t setUp(const MediaHandlerSetupRecord*);
  std::int32_t readInformation(AtomReaderCursor*, Media);
  std::int32_t writeInformation(AtomWriter*);
  std::int32_t setPrivateData(Handle);
  std::int32_t getPrivateData(Handle);
  std::int32_t setEnabled(bool);
  std::int32_t preroll(TimeValue, FixedPoint rate);
  std::int32_t timeChanged();
  std::int32_t setRate(FixedPoint);
  std::int32_t setVolume(std::int16_t);
  std::int32_t setBalance(std::int16_t);
  std::int32_t getBalance(std::int16_t*);
  std::int32_t setMediaTimeScale(TimeScale);
  std::int32_t setMovieTimeScale(TimeScale);
  std::int32_t editsChanged(TimeValue, TimeValue);
  std::int32_t setPlayRange(TimeValue start, TimeValue end);
  std::int32_t setHints(std::uint32_t hints, std::uint32_t mask);
  std::int32_t getHints(std::uint32_t*);
  std::int32_t getLastIdleResult(std::int32_t*);
  std::int32_t isCompatible(std::uint8_t*, Media, InstanceReference);
  std::int32_t takeSettings(InstanceReference, Media);
  std::int32_t replaceDescription(std::int32_t index, Handle);
  std::int32_t setAttachedHandle(Handle);
  std::int32_t findBoundary(std::uint16_t flags, TimeValue, FixedPoint rate, TimeValue* found, Word,
                            TimeValue describedTime);
  std::int32_t getLoadTable(Handle, TimeValue start, TimeValue end, TimeValue step,
                            std::int16_t first, std::int16_t last, std::int32_t* stepCount);
  std::int32_t hasCharacteristic(FourCharacterCode, std::uint8_t*);
  std::int32_t getName(CountedText, std::int32_t, std::int32_t* language);

  // Request is a request object bound at compile time, so each instantiation can stand as a method
  // with a signature of its own. The target's result goes back untouched: "unanswered" stays
  // visible to the caller here, where unlessUnanswered would turn it into success.
  template <const auto& Request, typename... Arguments>
  std::int32_t askTarget(Arguments... arguments) {
    return Request(target_, arguments...);
  }

  // ---- generic_drawing.cpp ---------------------------------------------------------------------
  std::int32_t setDerivedFlags(std::uint32_t flags, std::uint32_t mask);
  std::int32_t idle(std::uint32_t flags, std::uint32_t* answer, TimeValue movieTime,
                    const ScaledTime*);
  std::int32_t drawNow(std::uint32_t, TimeValue mediaTime, const ScaledTime*);
  std::int32_t invalidateRegion(ScanRegion**);
  std::int32_t invalidate(std::uint32_t what);
  std::int32_t setDimensions(FixedPoint width, FixedPoint height);
  std::int32_t setClip(ScanRegion**, std::uint8_t* kept);
  std::int32_t setMatrix(const TransformMatrix*);
  std::int32_t setPort(DrawingPort*, GraphicsDevice**);
  std::int32_t setPorts(DrawingPort*, GraphicsDevice**, DrawingPort* offscreen,
                        GraphicsDevice** offscreenDevice);
  std::int32_t setMatte(PixelMap**);
  std::int32_t setGraphicsMode(std::int16_t mode, const RGBTriple*);
  std::int32_t getGraphicsMode(std::int16_t* mode, RGBTriple*);
  std::int32_t getDrawFlags(std::uint32_t*);
  std::int32_t getNextChange(TimeValue*);
  std::int32_t getSourceRegion(ScanRegion**, TimeValue);
  std::int32_t getChangedRegion(ScanRegion**);

  // ---- generic_inputs.cpp ----------------------------------------------------------------------
  std::int32_t setInputMap(AtomContainer);
  // Drops all that inputs have imposed and looks for the consumers anew. The steps depend on their
  // order; see the definition.
  std::int32_t referencesChanged();
  std::int32_t getInputMatrix(std::int32_t* changeCount, TransformMatrix*);
  std::int32_t setInputData(std::int32_t input, std::int32_t, Handle, const void* data,
                            std::int32_t size, const CodecCompletionProc*, Word, Word);
  // Each successful call adds a hold on the sample's chunk and needs its own releaseSampleData.
  // The pointer given in data leads into that chunk, without a copy, and must not be used after
  // the release.
  std::int32_t getSampleData(std::int32_t sample, const void** data, std::int32_t* size,
                             std::int32_t* descriptionIndex);
  std::int32_t releaseSampleData(std::int32_t sample);

 private:
  struct Frame {
    TimeValue mediaTime;
    std::int32_t sample;
    std::uint32_t flags;
    // A bare pointer: a Frame must not outlive the time that it points to.
    const ScaledTime* movieTime;
  };
  /// A sample that consumers have. They may give it back on any thread, and after we are gone.
  struct Loan {
    // The number under which collectLoans gives the sample back to the target.
    std::int32_t sample;
    // Shared, because each delivery carries its own reference to the counter, so a consumer can
    // still count down when the handler and its list are gone. Atomic, because that may happen on
    // another thread.
    std::shared_ptr<std::atomic<int>> borrowers;
  };

  std::int32_t readHeader(AtomReaderCursor*);
  std::int32_t readSettings(AtomReaderCursor*);
  std::int32_t readPrivateData(AtomReaderCursor*);
  void refreshPlayRange();
  // -1 stands for "not known" in both, as it does before anything has been drawn.
  void forgetTimes() { nextChange_ = drawnTime_ = -1; }
  std::int32_t sendVolume();
  std::int32_t giveAttachedHandle(OwnedHandle);

  // True as soon as one bit of the argument is set. With a mask of several flags it means "some of
  // them", not "all of them".
  bool has(std::uint32_t derivedFlag) const { return derivedFlags_ & derivedFlag; }
  bool draws() const { return has(derivedDraws); }
  // An input's mode wins over the media's own. The result refers into overrides_ or mode_, so copy
  // it before calling anything that may change either; sendMode does.
  const GraphicsMode& modeInForce() const { return overrides_.mode ? *overrides_.mode : mode_; }
  bool sampleMayHaveChanged(TimeValue movieTime);
  bool steersOnlySound() const;
  TimeValue firstTimeAhead(TimeValue movieTime) const;
  bool wantsOffscreen();
  std::int32_t prepareDrawing();
  std::int32_t prepareOffscreen();
  std::int32_t makeOffscreen(Rectangle bounds, std::int16_t depth, ColorLookupTable**,
                             GraphicsDevice**);
  void disposeOffscreen();
  std::int32_t draw(Frame, std::uint32_t& answer);
  std::int32_t drawOnce(const Frame&, std::uint32_t& answer);
  std::int32_t drawThroughOffscreen(const Frame&, std::uint32_t& answer);
  std::int32_t showOffscreen();
  void takeDrawnRegion(std::uint32_t answer);

  std::int32_t takeInput(std::int32_t input, const void* data, std::int32_t size);
  void sendMode();
  void sendBalance();
  std::int32_t sendToConsumers(std::int32_t sample);
  // Releases only loans whose count has come down to zero; the others wait for a later call.
  void collectLoans();
  // Asks for the samples back without waiting for them: the counts fall when the consumers'
  // completions run.
  void takeBackLoans();

  FourCharacterCode mediaType_ = genericMediaType;
  OwnedHandle privateData_;
  std::uint32_t derivedFlags_ = 0;
  bool enabled_ = false, forward_ = true;
  // The media's own values. An input's balance takes the place of balance_ but does not overwrite
  // it, so it can return when the input goes.
  std::int16_t volume_ = 0, balance_ = 0;
  // The media's own mode, in force again once overrides_ holds none.
  GraphicsMode mode_;

  Rectangle trackRect_ = {}, destination_ = {};
  TransformMatrix matrix_ = {};
  DrawingPort* port_ = nullptr;
  GraphicsDevice** device_ = nullptr;
  OwnedRecord<ScanRegion> clip_, drawnRegion_;
  PixelMap** matte_ = nullptr;
  DrawingPort* offscreen_ = nullptr;
  std::int16_t offscreenDepth_ = 0;
  std::int32_t offscreenSeed_ = 0;

  bool mustDraw_ = false, drawingIsPrepared_ = false, drawingNow_ = false;
  TimeValue nextChange_ = -1, drawnTime_ = -1;
  std::int32_t drawnSample_ = 0, offscreenSample_ = 0;
  std::int32_t drawError_ = noError;  // of the last idle that had to draw

  InputOverrides overrides_;
  // Kept per input, so that a new value from one input replaces only that input's earlier one.
  InputValues<std::int16_t> gains_, balances_;
  bool passingInputOn_ = false;  // what comes back to us meanwhile is not the media's own setting

  // sendToConsumers walks this list both to send and to take back, so whoever replaces it must
  // take back first.
  std::vector<Consumer> consumers_;
  // 0 when nothing is out. An equal number means that the consumers have the sample already and
  // nothing is sent, so this must be reset whenever the consumers change.
  std::int32_t sentSample_ = 0;
  // The newest loan is at the back, and sendToConsumers counts its borrowers there. Older ones may
  // stay beside it for as long as a slow consumer keeps them.
  std::list<Loan> loans_;
  // A multimap, because one sample may be asked for several times before it is released: two
  // requests for sample 5 make two entries, and the chunk stays until both are gone.
  std::multimap<std::int32_t, HeldChunks::Hold> sampleData_;
};

}  // namespace lumenfold
