#include <bit>

#include "controller/panorama/panorama.h"
#include "platform/system/shell.h"
#include "player.h"
#include "support/stand_ins.h"
#include "support/wired_movies.h"

using namespace lumenfold;
using namespace lumenfold::panorama;
namespace code = wiredAction;

namespace {

class Wired : public Player {
 protected:
  Wired() {
    TrackSetDimensions(picture, width * fixedOne, height * fixedOne);
    sound = addSoundTrack(movie);
    // The name is stored as five bare characters. Actions that look for it under "trna" pass a
    // string with its length in front, "\5Bells".
    UserDataSetItem(TrackGetUserData(sound), "Bells", 5, "name"_4cc, 1);
    wired = addWiredTrack(movie, width, height);
    platform::desktop::moveMouse(0, 0);
  }
  // Looks the handler up anew on each call, so it follows `wired` when a test puts another track
  // there.
  WiredHandler& handler() { return WiredHandler::of(wired); }
  // Object 11 is the sender, so an action without a target of its own changes that object or the
  // wired track. The actions have run when act returns; only then may the container be disposed
  // of.
  void perform(std::uint32_t which, const std::vector<ActionAtom>& atoms = {}) {
    WiredActionRequest request{newActions({{which, atoms}}), rootAtom, wired, 11};
    act(action::runEventActions, &request);
    AtomContainerDispose(request.container);
  }
  Track sound, wired;
};

const ActionAtom relative = withFlags(parameterIsRelative), toggle = withFlags(parameterToggles),
                 wrapping = withFlags(parameterIsRelative | parameterWraps);

// A 3 by 3 matrix as 36 big-endian bytes, row by row: 1 0 0, 0 1 0, h 0 1. The twelve zero bytes
// are the rest of the first row and the start of the second; the last element is in fractions, not
// in fixed numbers.
ActionAtom shiftBy(int h) {
  return {"parm"_4cc, bigEndian(fixedOne, 4) + std::string(12, 0) + bigEndian(fixedOne, 4) +
                          bigEndian(0, 4) + bigEndian(h * fixedOne, 4) + bigEndian(0, 4) +
                          bigEndian(fractionOne, 4)};
}

// Ten bytes: four for the mode, then red, green and blue with two each, of which only red is set.
ActionAtom withRed(int red) {
  return {"parm"_4cc, bigEndian(0, 4) + bigEndian(red, 2) + bigEndian(0, 4)};
}

// ---- A music handler, and a player with two voices that is its own instrument

struct Music {
  // Static because the test has no hold on the object behind an opened instance. It keeps only the
  // latest note.
  static inline std::vector<Word> played;
  InstanceReference self = 0;
  std::int32_t open(InstanceReference instance) { return self = instance, 0; }
  std::int32_t getPlayer(std::int32_t, InstanceReference* out) { return *out = player, 0; }
  std::int32_t countVoices(std::int32_t) { return 2; }
  InstanceReference getInstrument() { return self; }
  // The added 100 tells a voice from its index: a played 102 proves that voice 2 was looked up
  // here and not passed on as a bare number.
  std::int32_t getVoice(std::int32_t index, Word* out) { return *out = 100 + index, 0; }
  std::int32_t play(Word voice, std::int32_t pitch, std::int32_t force) {
    return played = {voice, pitch, force}, 0;
  }
  std::int32_t countDescriptions(std::int32_t* out) { return *out = 1, 0; }
  static inline InstanceReference player;
};

// ---- A panorama extension that only pans

float pan = 0;
Word anyEntry() { return 0; }
ErrorCode setPan(PanoramaInstance, float angle) { return pan = angle, noError; }
float getPan(PanoramaInstance) { return pan; }
ErrorCode getInstance(PanoramaInstance*, Track, InstanceReference) { return noError; }
ErrorCode getLimits(PanoramaInstance, ViewAngle, float* least, float* most) {
  return *least = 0, *most = 360, noError;
}

// The list of entries expands to one line per function, each with its name and a procedure that
// returns 0. Tests replace single procedures through the ...Index constants, so the order here
// must be the order of those constants. With 93 entries the last has index 92.
platform::ModuleEntry provided[] = {
#define PANORAMA_ENTRY(name, ...) {#name, platform::asProcedure(anyEntry)},
#include "controller/panorama/entries.inc"
#undef PANORAMA_ENTRY
};
static_assert(std::size(provided) == 93);

}  // namespace

TEST_F(Wired, ActionsChangeMovieTracksAndObjects) {
  addSideTrack(picture, "chap"_4cc, "teXt"_4cc, {"One", "Two", "Three"}, 400);
  // Two sound tracks that are alternates of each other, one in language 5. It starts disabled, so
  // that the last case can show setLanguage switching it on.
  const Track dubbed = addSoundTrack(movie);
  MediaSetLanguage(TrackGetMedia(dubbed), 5);
  TrackSetAlternate(addSoundTrack(movie), dubbed);
  // The passPointer case expects this column, 250.
  user.moveTo(at(250, 30));
  open();
  ASSERT_FALSE(TrackIsEnabled(dubbed));
  const auto volume = [&] { return MovieGetVolume(movie); };
  const auto now = [&] { return time(); };
  const auto selected = [&] { return selection().second; };
  const auto flag = [&](std::int16_t number) {
    // Copies the number, since the returned function runs long after flag has ended. The comma
    // makes the query finish before value is read.
    return [=, this] {
      std::uint8_t value = 0;
      return act(number, &value), value;
    };
  };
  const auto property = [&](ObjectId id, int which) {
    return [=, this] { return handler().properties[{id, which}]; };
  };
  // The region handed out belongs to the caller, so its edge is read before it is disposed of. A
  // track without a clip counts as 0.
  const auto clipWidth = [&] {
    ScanRegion** clip = TrackGetClipRegion(wired);
    const int right = clip ? (*clip)->box.right : 0;
    return DisposeRegionHandle(clip), right;
  };
  // Top and left 0, bottom 50, right 70. With the two size bytes in front, a plain rectangle is 10
  // bytes; the case that claims 14 and adds junk must leave the track without a clip.
  const std::string box = bigEndian(0, 4) + bigEndian(50, 2) + bigEndian(70, 2);
  const ActionAtom bySound{"trty"_4cc, "soun"};
  // The cases run in order and build on each other. Volume goes to 250, then 250 + 10 wraps by 255
  // to 5, 5 - 10 wraps back to 250, and without wrapping 250 + 10 stops at 255. Adding INT32_MAX
  // to the rate must not overflow but stop at the given maximum, 9. Object 11 is shifted by 5 and
  // then by 2 more, so point 20 lands on 27. Red 60000 + 60000 stops at 65535. A track name that
  // is not found leaves the wired track as the target.
  const struct {
    Action action;
    std::function<Word()> read;
    Word expected;
  } cases[] = {
      {{code::setMovieVolume, {parameter(250, 2)}}, volume, 250},
      {{code::setMovieVolume, {parameter(10, 2), wrapping}}, volume, 5},
      {{code::setMovieVolume, {parameter(-10, 2), wrapping}}, volume, 250},
      {{code::setMovieVolume, {parameter(10, 2), relative}}, volume, 255},
      {{code::setMovieVolume, {parameter(0, 2), relative, {"maxv"_4cc, bigEndian(99, 2)}}},
       volume,
       99},
      {{code::setMovieVolume, {parameter(1, 1)}}, volume, 99},  // too short
      {{code::setRate, {parameter(fixedOne, 4)}}, [&] { return rate(); }, fixedOne},
      {{code::setRate, {parameter(INT32_MAX, 4), relative, {"maxv"_4cc, bigEndian(9, 4)}}},
       [&] { return rate(); },
       9},
      {{code::goToEnd, {}}, now, 1200},
      {{code::stepBackward, {}}, now, 1140},
      {{code::goToTime, {parameter(77, 4)}}, now, 77},
      {{code::goToChapter, {{"parm"_4cc, "\3Two"}}}, now, 400},
      {{code::goToChapter, {{"parm"_4cc, "\4One"}}}, now, 400},  // too short
      {{code::setSelection, {parameter(10, 4), parameter(40, 4)}}, selected, 30},
      {{code::selectChapters, {{"parm"_4cc, "\3One"}, {"parm"_4cc, "\5Three"}}}, selected, 800},
      {{code::setPlaySelection, {toggle}}, flag(action::getPlaySelection), 1},
      {{code::setLooping, {parameter(3, 4)}}, flag(action::getPalindrome), 1},
      {{code::setTrackVolume, {parameter(7, 2), {"trna"_4cc, "\5Bells"}}},
       [&] { return TrackGetVolume(sound); },
       7},
      {{code::setBalance, {parameter(-300, 2), relative, bySound}},
       [&] {
         // A change by -300 stops at the lowest balance, -128.
         std::int16_t balance = 0;
         return MediaHandlerGetBalance(TrackGetMediaHandler(sound), &balance), balance;
       },
       -128},
      {{code::setTrackLayer, {parameter(-4, 2), {"trna"_4cc, "\2No"}}},
       [&] { return TrackGetLayer(wired); },
       -4},
      {{code::setTrackEnabled, {toggle, {"trin"_4cc, bigEndian(2, 4)}}},
       [&] { return TrackIsEnabled(sound); },
       0},
      {{code::setTrackMatrix, {shiftBy(5)}},
       [&] { return TrackMatrixPointer(wired)->m[2][0]; },
       5 * fixedOne},
      {{code::setTrackClip, {{"parm"_4cc, bigEndian(14, 2) + box + "junk"}}}, clipWidth, 0},
      {{code::setTrackClip, {{"parm"_4cc, bigEndian(10, 2) + box}}}, clipWidth, 70},
      {{code::setImageIndex, {parameter(9, 2), relative}},
       property(11, objectProperty::imageIndex),
       2},
      {{code::setVisible, {toggle, {"spna"_4cc, "\1b"}}}, property(12, objectProperty::visible), 1},
      {{code::setObjectLayer, {parameter(3, 2), {"spin"_4cc, bigEndian(2, 2)}}},
       property(12, objectProperty::layer),
       3},
      {{code::setObjectMatrix, {shiftBy(5)}}, property(11, objectProperty::matrix), 5 * fixedOne},
      {{code::setObjectMatrix, {shiftBy(2), relative}},
       property(11, objectProperty::matrix),
       7 * fixedOne},
      {{code::passPoint, {parameter(20, 4)}}, property(11, objectProperty::pointer), 27},
      {{code::passPointer, {}}, property(11, objectProperty::pointer), 250},
      {{code::setGraphicsMode, {withRed(60000)}},
       property(11, objectProperty::graphicsMode),
       60000},
      {{code::setGraphicsMode, {withRed(60000), relative}},
       property(11, objectProperty::graphicsMode),
       65535},
      {{code::setLanguage, {parameter(5, 4)}}, [&] { return TrackIsEnabled(dubbed); }, 1},
  };
  for (const auto& each : cases) {
    perform(each.action.first, each.action.second);
    EXPECT_EQ(each.read(), each.expected) << "case " << &each - cases;
  }
}

TEST_F(Wired, ObjectsHearOfTheMouse) {
  handler().answers = {{objectEvent::press, {}},
                       {objectEvent::releaseInside, {{code::goToTime, {parameter(90, 4)}}}}};
  open();
  // The press belongs to object 11, so the end of the click goes there although the mouse is over
  // 12 by then. Released outside, it triggers nothing; the click on 12 below does, and its action
  // moves the time to 90.
  user.moveTo(at(50, 30)).drag(at(50, 30), at(150, 30)), run();
  EXPECT_EQ(std::exchange(handler().log, ""), "entr11 clik11 exit11 | entr12 cend11 | ");
  user.click(at(150, 30)).moveTo(at(250, 30)), run();
  EXPECT_EQ(handler().log, "clik12 cend12 trig12 | exit12 | ");
  EXPECT_EQ(time(), 90);
  handler().log.clear();
  user.tap(at(150, 30)), run();
  EXPECT_EQ(handler().log, "clik12 cend12 trig12 | ");

  user.moveTo(at(50, 30)), run();
  // The new track is added before the old one goes, while the mouse still rests on the old one's
  // object. MovieChanged must connect the new handler, and removing the movie must disconnect it.
  TrackDispose(std::exchange(wired, addWiredTrack(movie, width, height)));
  MovieControllerMovieChanged(controller, movie), run();
  EXPECT_TRUE(handler().eventProc);
  MovieControllerRemoveMovie(controller);
  EXPECT_FALSE(handler().eventProc);
}

TEST_F(Wired, ANoteReachesTheInstrument) {
  const StandIn<Music, Accepts<MediaHandlerInitialize>, Accepts<MediaHandlerSetUp>,
                Accepts<MediaHandlerIdle>, Accepts<MediaHandlerPreroll>,
                Answers<MediaHandlerCountDescriptions, &Music::countDescriptions>,
                Answers<MusicMediaGetPlayer, &Music::getPlayer>,
                Answers<MusicMediaCountVoices, &Music::countVoices>>
      music(mediaHandlerType, "tune"_4cc);
  const StandIn<Music, Answers<MusicPlayerGetInstrument, &Music::getInstrument>,
                Answers<MusicPlayerGetVoice, &Music::getVoice>,
                Answers<InstrumentPlayNote, &Music::play>>
      player("tune"_4cc, 0);
  Music::player = OpenComponentInstance(player);
  const Track track = MovieNewTrack(movie, 0, 0, 0);
  TrackNewMedia(track, "tune"_4cc, 600, nullptr, 0);
  open();
  // Taking the record out empties it, so an unplayed note gives an empty list and not the one
  // before.
  const auto note = [&](const char* mediaType, int description, int voice) {
    perform(code::playNote, {parameter(description, 4),
                             parameter(voice, 4),
                             parameter(60, 4),
                             parameter(90, 4),
                             parameter(0, 4),
                             {"trty"_4cc, mediaType}});
    return std::exchange(Music::played, {});
  };
  EXPECT_EQ(note("tune", 1, 2), (std::vector<Word>{102, 60, 90}));
  // One description and two voices exist, so description 2 and voice 3 are out of range and must
  // play nothing.
  EXPECT_TRUE(note("tune", 2, 1).empty() && note("tune", 1, 3).empty());
  EXPECT_TRUE(note("vide", 1, 1).empty() && note("soun", 1, 1).empty());
  TrackDispose(track);
  CloseComponentInstance(Music::player);
}

TEST_F(Wired, PlayingWaitsForHandlersThatPreroll) {
  handler().prerollsSlowly = true;
  open();
  // Until the handler reports back, the rate stays 0. A failed preroll leaves it there and must
  // not keep the next attempt from playing at double rate.
  for (const ErrorCode outcome : {inputOutputError, noError}) {
    act(action::prerollAndPlay, 2 * fixedOne), idleFor(20);
    EXPECT_EQ(rate(), 0);
    handler().finishPreroll(outcome), idleFor(10);
    EXPECT_EQ(rate(), outcome == noError ? 2 * fixedOne : 0);
  }
  // This preroll is never finished; removing the movie has to cancel it.
  act(action::prerollAndPlay, fixedOne);
  MovieControllerRemoveMovie(controller);
  EXPECT_EQ(handler().log, "cancelled");
}

TEST_F(Wired, AWebAddressReachesTheBrowserAsOneArgument) {
  // A reference to the shell the whole program uses, so the copy is put back at the end. The
  // replaced startProgram only notes the last argument and starts nothing.
  auto& shell = platform::userShell();
  const auto before = shell;
  std::vector<std::string> started;
  shell.webPageCommands = {"C:\\browser.exe"};
  shell.startProgram = [&](const std::vector<std::string>& arguments) {
    return started.push_back(arguments.back()), true;
  };
  open();
  // Angle brackets mark the address, which may hold a space; without them the whole text is taken.
  // A bracket that is never closed starts nothing.
  for (const char* text : {"see <http://host/a b> there", "http://plain", "see <http://open"})
    perform(code::openWebAddress, {{"parm"_4cc, text}});
  EXPECT_EQ(started, (std::vector<std::string>{"http://host/a b", "http://plain"}));
  shell = before;
}

TEST_F(Wired, ThePanoramaExtensionServesWholeOrNotAtAll) {
  // What the functions answer while no extension is loaded: fixed values that do not depend on the
  // arguments.
  const auto answersDefaults = [] {
    return LFVRGetNodeType(1, 2) == 0x3F3F3F3F && LFVRGetPanAngle(nullptr) == 0 &&
           !LFVRGetVisible(1) && LFVRGetLFVRInstance(nullptr, nullptr, 0) == 6661;
  };
  EXPECT_EQ(LoadPanoramaExtension(), 6660);
  static const platform::NativeModule module("LFVR.LFX", provided);
  provided[LFVRGetLFVRInstanceIndex].procedure = platform::asProcedure(getInstance);
  provided[LFVRSetPanAngleIndex].procedure = platform::asProcedure(setPan);
  provided[LFVRGetPanAngleIndex].procedure = platform::asProcedure(getPan);
  provided[LFVRGetViewingLimitsIndex].procedure = platform::asProcedure(getLimits);
  // With one name of 93 not found, loading fails as a whole. The other 92 must not be used either,
  // so the defaults still answer.
  const std::string_view last = std::exchange(provided[92].name, "Other");
  EXPECT_EQ(LoadPanoramaExtension(), 6660);
  EXPECT_TRUE(answersDefaults());

  provided[92].name = last;
  // A release without a load must not count, or the loads that follow would come out one short.
  // Two loads and one release then leave the extension in use until the last release below.
  ReleasePanoramaExtension();  // one too many
  ASSERT_EQ(LoadPanoramaExtension() | LoadPanoramaExtension() | ReleasePanoramaExtension(),
            noError);
  for (const int capable : {0, 1}) {
    SetCapability("lfvr"_4cc, capable);
    MovieControllerDispose(controller), open();
    pan = 350;
    // The angle travels as the bits of a float in a four-byte integer. With the limits 0 and 360,
    // 350 + 12.5 = 362.5 wraps to 2.5; while the capability is 0, the pan stays at 350.
    perform(code::setPanAngle, {parameter(std::bit_cast<std::int32_t>(12.5f), 4), wrapping});
    EXPECT_EQ(pan, capable ? 2.5f : 350);
  }
  RemoveCapability("lfvr"_4cc);
  ReleasePanoramaExtension();
  EXPECT_TRUE(answersDefaults());
}
