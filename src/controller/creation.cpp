// The controller that a movie asks for.

#include <lumenfold/errors.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_controller.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/user_data.h>

#include <optional>

#include "frame/operations.h"
#include "movie/core/clients.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// What controllers of others answer for a lack of memory.
constexpr ErrorCode foreignMemoryError = -30552;

// The movie's user data can name the controller it wants, as four big-endian bytes. No result here
// means that newController starts with the usual one.
std::optional<FourCharacterCode> wantedSubtype(Movie movie) {
  std::uint8_t code[4];
  if (UserDataCopyItemData(MovieGetUserData(movie), code, sizeof code, controllerChoiceType, 1))
    return std::nullopt;
  return loadBigEndian<FourCharacterCode>(code);
}

InstanceReference openUsualController() {
  // Subtype 0 names no particular controller, so the second search takes whichever is found when
  // the standard one can't be opened.
  const InstanceReference standard =
      OpenFirstMatchingInstance(movieControllerType, standardControllerSubtype);
  return standard ? standard : OpenFirstMatchingInstance(movieControllerType, 0);
}

// setFlags replaces the whole word, so the present flags are read first and only the one bit is
// altered.
void changeFlag(InstanceReference controller, std::uint32_t flag, bool on) {
  std::uint32_t flags = 0;
  MovieControllerPerformAction(controller, controllerAction::getFlags, toWord(&flags));
  MovieControllerPerformAction(controller, controllerAction::setFlags,
                               on ? flags | flag : flags & ~flag);
}

/// The movie has no size meanwhile, so that nothing shows before it is placed.
std::int32_t attachUnseen(InstanceReference controller, Movie movie, PointVH topLeft) {
  constexpr Rectangle nothing = {};
  TransformMatrix matrix;
  DrawingPort* port = nullptr;
  // The matrix has to be read before MovieSetBox, which changes it. It is put back also when
  // attaching fails, so that a second attempt by newController finds the movie where it was.
  MovieGetMatrix(movie, &matrix);
  MovieGetPortAndDevice(movie, &port, nullptr);
  MovieSetBox(movie, &nothing);
  const std::int32_t error = MovieControllerSetMovie(controller, movie, port, topLeft);
  MovieSetMatrixWithFlags(movie, &matrix, matrixChangeNotCounted);
  return error;
}

// The order matters: invalidating is turned off before anything is placed, and the controller
// becomes visible last, when frame and badge are settled. After an error the instance stays open,
// and the caller disposes of it.
std::int32_t setUp(InstanceReference controller, Movie movie, const Rectangle& room,
                   std::uint32_t flags) {
  if (flags & placeWithoutInvalidating)
    changeFlag(controller, controllerFlag::noInvalidating, true);
  std::int32_t error = MovieControllerSetAttached(controller, true);
  if (error == noError) error = attachUnseen(controller, movie, {room.top, room.left});
  if (error == noError) error = MovieControllerPosition(controller, &room, nullptr, flags);
  if (error != noError) return error;
  // The controller's flag says that there is no frame, the caller's that there is one, hence the
  // negation.
  changeFlag(controller, controllerFlag::noMovieFrame, !(flags & newControllerWithFrame));
  MovieControllerPerformAction(controller, controllerAction::setUseBadge,
                               flags & newControllerWithBadge);
  MovieControllerSetVisible(controller, !(flags & newControllerHidden));
  return noError;
}

void disposeController(InstanceReference controller) {
  if (!controller) return;
  // The movies are detached while the instance can still answer; after closing it takes no more
  // calls.
  MovieControllerRemoveAllMovies(controller);
  CloseComponentInstance(controller);
}

InstanceReference newController(Movie movie, const Rectangle* room, std::uint32_t flags) {
  if (!movie || !room) {
    reportMovieError(movie ? nullRectangleError : invalidMovieError);
    return 0;
  }
  // At most two rounds: the first with the subtype that the movie names, the second, after reset,
  // with the usual controller. A movie that names none gets just one round.
  for (std::optional<FourCharacterCode> subtype = wantedSubtype(movie);; subtype.reset()) {
    const InstanceReference controller =
        subtype ? OpenFirstMatchingInstance(movieControllerType, *subtype) : openUsualController();
    if (!controller) return 0;
    auto error = static_cast<ErrorCode>(setUp(controller, movie, *room, flags));
    // The error is already held in a local variable. Clearing the word keeps a failed first
    // attempt from showing after a second one that succeeds; the final failure is reported below.
    movieErrorWord() = noError;
    if (error == noError) return controller;
    disposeController(controller);
    if (error == foreignMemoryError) error = memoryFullError;
    // Another controller would hardly do better without memory, so that error ends the search at
    // once. So does a failure of the usual controller, after which nothing is left to try.
    if (!subtype || error == memoryFullError) {
      reportMovieError(error);
      return 0;
    }
  }
}

constexpr Implementation operations[] = {
    implements<MovieControllerNew, newController>(),
    implements<MovieControllerDispose, disposeController>(),
};
const OperationList controllerOperations{operations};

}  // namespace
}  // namespace lumenfold
