/*
 * Follows the life of a movie client: registering, what it owns, its errors, its end in one step
 * or two, and the stop of the whole library. The current client and the errors are state that the
 * tests share, so each test ends without a client. The first one relies on this, since it begins
 * by expecting the errors of a program that has not registered.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <vector>

#include "support/compiled_resources.h"

namespace lumenfold {
namespace {

TEST(MovieClients, RegistrationsNestAndTheLastOneTakesItsMoviesAlong) {
  EXPECT_EQ(MovieClientGetStickyError(), noMovieClientError);
  EXPECT_EQ(MovieNew(0), nullptr);
  EXPECT_EQ(TakeMovieError(), noMovieClientError);
  EXPECT_EQ(TimeBaseNew(), nullptr);

  RegisterMovieClient();
  // Registered twice, so the first of the two calls that unregister must leave the movies alone.
  // Index 2 afterwards shows that the second movie is still in the table, and index 0 stands for a
  // movie that is not.
  RegisterMovieClient();
  const Movie first = MovieNew(0), second = MovieNew(0);
  const TimeBase base = TimeBaseNew();
  const TimeCallback callback = TimeCallbackNew(base, callbackAtTime);
  UnregisterMovieClient();
  EXPECT_EQ(MovieTableIndexOf(second), 2u);
  UnregisterMovieClient();
  EXPECT_EQ(MovieTableIndexOf(first), 0u);
  EXPECT_FALSE(MovieIsValid(second));
  EXPECT_EQ(MovieClientGetCurrent(), nullptr);
  TimeCallbackDispose(callback);  // both went with the client
  TimeBaseDispose(base);
}

TEST(MovieClients, TheSecondPhaseRemovesTheRecordThatItIsGiven) {
  RegisterMovieClient();
  MovieClient* old = MovieClientGetCurrent();
  // The first phase leaves no current client, but old must stay a usable pointer until the second.
  MovieClientDispose(old, disposeClientsBelongings);
  EXPECT_EQ(MovieClientGetCurrent(), nullptr);
  RegisterMovieClient();
  // A new client has become the current one between the phases. The record is found by the pointer
  // given, not by being current, so the new client stays and can still make movies.
  MovieClientDispose(old, disposeClientsRecord);
  EXPECT_NE(MovieClientGetCurrent(), nullptr);
  EXPECT_NE(MovieNew(0), nullptr);
  UnregisterMovieClient();
  EXPECT_EQ(MovieClientGetCurrent(), nullptr);
}

TEST(MovieClients, AHostsResourcesMayDoWithoutRegisteringAndActivating) {
  const CompiledResources resources("data 'CN94' 0 { bytes 0 }  data 'XCOD' 1 { bytes 0 }");
  const Movie movie = MovieNew(0);
  ASSERT_NE(movie, nullptr);
  MovieSetRate(movie, fixedOne);
  EXPECT_TRUE(MovieIsActive(movie));
  // Ends the client that came into being without a call to register.
  UnregisterMovieClient();
  EXPECT_EQ(MovieClientGetCurrent(), nullptr);
}

TEST(MovieErrors, TheWordsKeepTheFirstAndTheProcedureGetsAll) {
  RegisterMovieClient();
  std::vector<ErrorCode> seen;
  // The procedure keeps the address of seen, so the client has to be unregistered before seen goes
  // out of scope.
  MovieClientSetErrorProc(
      [](ErrorCode error, Word to) { fromWord<decltype(seen)*>(to)->push_back(error); },
      toWord(&seen));
  MovieGetRate(nullptr);
  // Returns the error still waiting from MovieGetRate and not its own. Its invalidTrackError shows
  // up only in seen.
  EXPECT_EQ(TrackSetEnabled.keepingError(nullptr, true), invalidMovieError);
  EXPECT_EQ(TakeMovieError(), invalidMovieError);
  EXPECT_EQ(TakeMovieError(), noError);
  EXPECT_EQ(MediaOpenDataHandlers(nullptr), invalidMediaError);
  EXPECT_EQ(seen, (std::vector{invalidMovieError, invalidTrackError, invalidMediaError}));
  // Taking the movie error does not touch the sticky one, which holds the first error until it is
  // cleared.
  EXPECT_EQ(MovieClientGetStickyError(), invalidMovieError);
  MovieClientClearStickyError();
  EXPECT_EQ(MovieClientGetStickyError(), noError);
  UnregisterMovieClient();
}

TEST(MovieLayer, KnowsItsLibraryAndDoesNothingOnceItHasStopped) {
  std::int32_t version = 0;
  GetCapability("lfim"_4cc, &version);
  EXPECT_EQ(MovieLibraryGetVersion(), static_cast<std::uint32_t>(version));
  ResourceFileRef file = -1;
  EXPECT_EQ(OpenLibraryResourceFile(&file), noError);
  CloseLibraryResourceFile(file);
  RegisterMovieClient();
  const Movie movie = MovieNew(0);
  const TimeBase base = TimeBaseNew();

  // The movie, the time base and the client are still there when the library stops. The three
  // calls after it get what belonged to the stopped library and have to return.
  LibraryTerminate();
  EXPECT_EQ(MovieLibraryGetVersion(), 0u);
  MovieDispose(movie);
  TimeBaseDispose(base);
  UnregisterMovieClient();
  // Started again for the tests that follow in the same process. The old registration does not
  // come back with it.
  LibraryInitialize(0);
  EXPECT_EQ(MovieClientGetCurrent(), nullptr);
}

}  // namespace
}  // namespace lumenfold
