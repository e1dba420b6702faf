// Actions come from the movie. The input is a family, a code in it and atoms, each a kind, a length
// and its data; fuzz/atom_containers.cpp looks after damaged containers.

#include "platform/system/shell.h"
#include "storage/byte_order.h"
#include "support/wired_movies.h"
#include "used_movies.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr FourCharacterCode kinds[] = {"parm"_4cc, "flag"_4cc, "minv"_4cc, "maxv"_4cc,
                                         "trty"_4cc, "trna"_4cc, "trid"_4cc, "trin"_4cc,
                                         "spna"_4cc, "spid"_4cc, "spin"_4cc};
  [[maybe_unused]] static const bool started = startAsMovieClient();
  static const PlayerWindow& window = *new PlayerWindow;
  platform::userShell().webPageCommands.clear();
  BigEndianReader in(data, size);
  const std::uint32_t family = in.u8() % 6;
  Action action{family * 1024 + in.u8() % 16, {}};
  while (in.remaining() > 0 && !in.failed())
    action.second.push_back(
        {kinds[in.u8() % std::size(kinds)], std::string(charactersOf(in.take(in.u8())))});

  SetCurrentPortAndDevice(window, nullptr);
  const MemoryMovie movie(newMovieActive);
  // A matrix can give a track a billion pixels, and its region takes as many steps.
  const int side = action.first == wiredAction::setTrackMatrix ? 0 : 8;
  TrackSetDimensions(addVideoTrack(movie, {.frames = 2}), side * fixedOne, side * fixedOne);
  WiredActionRequest request{newActions({action}), rootAtom, addWiredTrack(movie, side, side), 11};
  constexpr Rectangle box{0, 0, 6, 8};
  const InstanceReference controller = MovieControllerNew(movie, &box, placeAtTopLeft);
  for (int turn = 0; turn < 2; ++turn) {
    MovieControllerPerformAction(controller, controllerAction::runEventActions, toWord(&request));
    MovieControllerIdle(controller);
  }
  MovieControllerDispose(controller);
  AtomContainerDispose(request.container);
  return 0;
}
