// What a client may do in its procedures: close the player that calls them, or take its movie to
// another window.

#include <map>

#include "controller/state.h"
#include "player.h"
#include "support/wired_movies.h"

using namespace lumenfold;
using namespace lumenfold::platform;
using controller::Part;

namespace {

// Clients are made as local objects inside the tests. The callback under test ends in act(), which
// does the deed once, and check() then looks at what is left while the client still exists.
class Client : public Player {
 public:
  /// What it does when it is called. It moves the player, or the movie and then tells the
  /// controller.
  enum Deed { closes, movesPlayer, movesMovie };
  static constexpr std::pair<Deed, const char*> deeds[] = {
      {closes, ", closes"}, {movesPlayer, ", moves the player"}, {movesMovie, ", moves the movie"}};

  explicit Client(Deed deed) : deed_(deed) {
    constexpr Rectangle box{0, 0, height, width};
    MovieSetBox(movie, &box);
  }
  // After a move the movie and the controller may draw into other_, a member that dies when this
  // body ends, so they are disposed of here. Following closes the controller is already 0 and the
  // movie disposed of, and both calls are repeated on that.
  ~Client() override {  // both go before the other window
    MovieControllerDispose(std::exchange(controller, 0));
    movie.dispose();
  }
  // GoogleTest leaves this pure, and a Client is created directly, so it needs a body.
  void TestBody() override {}

  void act() {
    // The flag is set before the deed, so a callback that comes in during the deed returns here
    // instead of starting it again. With closes such a call fails the test, even when it comes
    // from inside the disposal.
    if (std::exchange(acted_, true)) {
      EXPECT_NE(deed_, closes) << "called after the end";
      return;
    }
    closed_ = window;
    if (deed_ == closes) {
      // The member becomes 0 before the controller goes, so code that looks at it during the
      // disposal finds none. The window closes last, after what draws in it.
      MovieControllerDispose(std::exchange(controller, 0));
      movie.dispose();
      return window.close();
    }
    other_.emplace();
    // With no controller both moves take the second branch, so the uncontrolled movesPlayer case
    // equals movesMovie.
    if (deed_ == movesPlayer && controller) {
      MovieControllerSetPort(controller, *other_);
    } else {
      MovieSetPortAndDevice(movie, *other_, nullptr);
    }
    window.close();
    if (controller) MovieControllerMovieChanged(controller, movie);
  }

  void takeTurn() {
    letTimePass(100);
    if (controller) {
      MovieControllerIdle(controller);
    } else {
      TaskMovies(movie, 0);
    }
  }

  // Fails if the callback didn't come, so a procedure or gesture that provokes nothing can't pass.
  // After a move one more turn must work and leave something other than white in the new window.
  void check() {
    EXPECT_TRUE(acted_);
    EXPECT_NE(GetCurrentPort(nullptr), closed_);
    EXPECT_EQ(TakeMovieError(), noError);
    if (deed_ == closes) return;
    takeTurn();
    EXPECT_NE(pixelIn(*other_, {25, 215}), 0xFFFFFFu) << "the movie doesn't show";
  }

  /// The movie's choice; null is no controller.
  void openWith(const char* subtype) {
    if (!subtype) return;
    // Four bytes are handed over by count because one choice begins with a zero byte. The choice
    // is stored before open(), so that it is there when the controller is made.
    UserDataSetItem(MovieGetUserData(movie), subtype, 4, controllerChoiceType, 1);
    open();
    MovieControllerSetActionFilterWithRef(controller, filter, toWord(this));
  }

  /// For the filter: with something for every part of the bar, and objects in the movie.
  void openWithEverything() {
    // The wired track covers the left 200 of the movie. The object gesture clicks at 50, inside
    // it, and the movie gesture at 250, beside it.
    constexpr int objectsWidth = 200;
    TrackSetDimensions(picture, width * fixedOne, height * fixedOne);
    addSoundTrack(movie);
    addSideTrack(picture, "chap"_4cc, "teXt"_4cc, {"Dusk", "Night"}, 600);
    WiredHandler::of(addWiredTrack(movie, objectsWidth, height)).answers = {
        {objectEvent::press, {{wiredAction::stepForward, {}}}}};
    open();
    constexpr Rectangle limits{20, 40, 150, 350};
    // The qualifier is needed: Client::act() hides the act() of Player that takes an action.
    Player::act(action::setSizeBoxBounds, &limits);
    Player::act(action::setFlags, controllerFlag::customButton);
    Player::act(action::setKeysEnabled, true);
    MovieControllerEnableEditing(controller, true);
    select(300, 240), goTo(600), run();
    // Installed last, so the actions of the set-up above don't reach the filter.
    MovieControllerSetActionFilterWithRef(controller, filter, toWord(this));
  }

  static bool filter(InstanceReference, std::int16_t number, Word, Word self) {
    Client& client = *fromWord<Client*>(self);
    client.seen.push_back(number);
    // callsBefore goes down at matching actions alone. With 2 it becomes 1, 0 and then -1, so the
    // third match acts. Once the client has acted, whatever action follows goes to act() too,
    // which reports it after closes.
    if (client.acted_ || (number == client.actsAt && --client.callsBefore < 0)) client.act();
    return false;
  }
  int actsAt = 0;  // this action, after so many others of its kind
  std::ptrdiff_t callsBefore = 0;
  using Player::run, Player::seen;

  /// All else that a turn calls, and the preview's procedure.
  struct Procedure {
    const char* name;
    void (*provoke)(Client&);
  };
  static std::vector<Procedure> procedures();

  using Gesture = std::pair<const char*, void (*)(Client&)>;
  static std::vector<Gesture> gestures();

 private:
  // The middle of a part is worked out from the controller's present layout, so this needs an open
  // controller and must be asked again after the bar changes.
  POINT on(Part part) const {
    const Rectangle place =
        fromWord<controller::Controller*>(GetInstanceStorage(controller))->bar.layout.parts[part];
    return at((place.left + place.right) / 2, (place.top + place.bottom) / 2);
  }

  const Deed deed_;
  bool acted_ = false;
  std::optional<PlayerWindow> other_;
  const DrawingPort* closed_ = nullptr;
};

std::vector<Client::Gesture> Client::gestures() {
  using C = Client;
  return {
      {"play button", [](C& c) { c.user.press(c.on(controller::playButton)).wait(300).release(); }},
      {"slider", [](C& c) { c.user.hold(VK_SHIFT).drag(c.at(100), c.at(150)).letGo(VK_SHIFT); }},
      {"step", [](C& c) { c.user.press(c.on(controller::forwardButton)).wait(900).release(); }},
      {"play from step",
       [](C& c) { c.user.hold(VK_CONTROL).click(c.on(controller::backButton)).letGo(VK_CONTROL); }},
      {"jump",
       [](C& c) {
         c.user.hold(VK_CONTROL).hold(VK_MENU);
         c.user.drag(c.on(controller::forwardButton), c.at(100)).letGo(VK_MENU).letGo(VK_CONTROL);
       }},
      {"shuttle",
       [](C& c) {
         c.user.hold(VK_MENU).drag(c.on(controller::backButton), c.on(controller::forwardButton));
         c.user.letGo(VK_MENU);
       }},
      {"volume", [](C& c) { c.user.drag(c.on(controller::volumeButton), c.at(8, barRow - 45)); }},
      {"chapters",
       [](C& c) {
         const POINT list = c.on(controller::chapterList);
         c.user.drag(list, {list.x, list.y + 15});
       }},
      {"size box", [](C& c) { c.user.drag(c.on(controller::sizeBox), c.at(250, 70)); }},
      {"custom button", [](C& c) { c.user.click(c.on(controller::customButton)); }},
      {"keys", [](C& c) { c.user.key(VK_RIGHT, {VK_SHIFT}).key(VK_UP).key(' ').key(VK_ESCAPE); }},
      {"movie", [](C& c) { c.user.doubleClick(c.at(250, 30)); }},
      {"object", [](C& c) { c.user.click(c.at(50, 30)); }},
      {"badge",
       [](C& c) {
         c.Player::act(action::setUseBadge, true);
         MovieControllerSetVisible(c.controller, false);
         c.user.click(c.at(22, 38));
       }},
      {"update",
       [](C& c) {
         MovieControllerInvalidate(c.controller, nullptr, Region::of({0, 0, 30, 400}));
         WindowInvalidateRect(&static_cast<ToolboxWindow*>(c.window)->portRect);
       }},
      {"suspending",
       [](C& c) {
         for (const action::Number each : {action::suspend, action::resume, action::deactivate})
           c.Player::act(each);
       }},
      {"settings",
       [](C& c) {
         constexpr Rectangle limits{20, 40, 150, 300};
         c.Player::act(action::setFlags, controllerFlag::useWindowPalette);
         c.Player::act(action::setSizeBoxBounds, &limits);
       }},
      {"edits",
       [](C& c) {
         // The filter may close the client during one of these edits, so the controller is looked
         // at again before the next. The cut movie is owned here and outlives the paste.
         const OwnedMovie cut(MovieControllerCut(c.controller));
         if (c.controller) MovieControllerPaste(c.controller, cut);
         if (c.controller) MovieControllerClear(c.controller);
         if (c.controller) MovieControllerUndo(c.controller);
       }},
      {"undo",
       [](C& c) {
         MovieControllerClear(c.controller);
         for (int times = 0; times < 2 && c.controller; ++times) MovieControllerUndo(c.controller);
       }},
      {"loop",
       [](C& c) {
         c.Player::act(action::setLooping, true);
         c.Player::act(action::prerollAndPlay, fixedOne);
         c.idleFor(1500);
       }},
      {"every frame",
       [](C& c) {
         c.Player::act(action::setPlayEveryFrame, true);
         c.Player::act(action::prerollAndPlay, fixedOne);
         c.idleFor(300);
       }},
  };
}

std::vector<Client::Procedure> Client::procedures() {
  // Being static, it needs no capture, so the lambdas below still convert to plain function
  // pointers.
  static constexpr auto act = [](Word client) { fromWord<Client*>(client)->act(); };
  static constexpr auto playWith = [](Client& c, std::uint16_t kind, std::int32_t flags) {
    const TimeCallback callback = TimeCallbackNew(MovieGetTimeBase(c.movie), kind);
    TimeCallbackSchedule(
        callback, [](TimeCallback, Word client) { act(client); }, toWord(&c), flags, 120, 600);
    MovieStart(c.movie);
    // Stops at the turn in which the callback comes, and gives up after 25, which check() then
    // reports.
    for (int turns = 0; turns < 25 && !c.acted_; ++turns) c.takeTurn();
  };
  return {
      {"time", [](Client& c) { playWith(c, callbackAtTime, whenGoingForward); }},
      {"end", [](Client& c) { playWith(c, callbackAtStartOrStop, whenStopIsReached); }},
      {"deferred task",
       [](Client& c) {
         // The queue gets the address of a local, so the turn that runs the task has to be taken
         // before this lambda returns. The cast back from DeferredTask finds the client stored
         // behind it.
         struct Task : DeferredTask {
           Client* client;
         } task{{nullptr, [](DeferredTask* self) { static_cast<Task*>(self)->client->act(); }}, &c};
         DeferredTaskQueue(&task);
         c.takeTurn();
       }},
      {"draw-complete",
       [](Client& c) {
         const MovieDrawCompleteProc complete = [](Movie, Word client) {
           return act(client), noError;
         };
         MovieSetDrawCompleteProc(c.movie, complete, toWord(&c));
         c.takeTurn();
       }},
      {"filter",
       [](Client& c) {
         c.actsAt = action::idle;
         // No controller means no filter to call, so the deed is done directly.
         c.controller ? c.takeTurn() : c.act();
       }},
      {"preview",
       [](Client& c) {
         MovieSetPreviewTime(c.movie, 0, 600);
         const PreviewStopProc stop = [](Word client) { return act(client), true; };
         MoviePlayPreview(c.movie, stop, toWord(&c));
       }},
  };
}

}  // namespace

TEST(Callbacks, WhatATurnCallsMayCloseOrMoveThePlayer) {
  for (const auto& [name, provoke] : Client::procedures()) {
    // The first choice begins with a zero byte, so as a C string it is empty and adds nothing to
    // the trace.
    for (const char* controller : {"\0std", "none", static_cast<const char*>(nullptr)}) {
      for (const auto& [deed, deedName] : Client::deeds) {
        SCOPED_TRACE(std::string(name) + deedName + (controller ? controller : ", uncontrolled"));
        Client client(deed);
        client.openWith(controller);
        provoke(client);
        client.check();
      }
    }
  }
}

TEST(Callbacks, AtAnyActionTheFilterMayCloseOrMoveThePlayer) {
  for (const auto& [name, perform] : Client::gestures()) {
    // A first client records how often the gesture causes an action. The gesture is then repeated
    // with fresh clients, which act when the action in question comes round.
    std::map<int, std::ptrdiff_t> calls;  // of each action
    {
      Client client(Client::closes);
      client.openWithEverything();
      client.seen.clear();
      perform(client), client.run();
      for (const int number : client.seen) ++calls[number];
    }
    for (const auto& [number, count] : calls) {
      for (const auto& [deed, deedName] : Client::deeds) {
        // Closing is tried at each action seen, the two moves at idle alone.
        if (deed != Client::closes && number != action::idle) continue;
        SCOPED_TRACE(std::string(name) + ", action " + std::to_string(number) + deedName);
        Client client(deed);
        client.openWithEverything();
        client.seen.clear();
        client.actsAt = number;
        // An action seen 5 times gives 2, so the third acts; 4 gives 1, the second; a single one
        // gives 0, the first.
        client.callsBefore = (count - 1) / 2;  // in the middle of a press
        perform(client), client.run();
        client.check();
      }
    }
  }
}
