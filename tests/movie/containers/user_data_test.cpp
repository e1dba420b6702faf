/*
 * Builds lists of user data from stored atoms, changes them through the library and writes them
 * back to bytes, so that one comparison covers order, sizes and contents. listOf and itemsOf are
 * the two ends of that path, and both also expect their own call to succeed. The last two tests
 * need a movie: one follows a change from a list to the track that owns it, the other follows the
 * numbered references between tracks.
 */
#include <gtest/gtest.h>
#include <lumenfold/track_references.h>
#include <lumenfold/user_data.h>

#include "frame/owned_handle.h"
#include "support/stored_atoms.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using namespace stored;
constexpr FourCharacterCode name = "name"_4cc;

OwnedHandle handleOf(std::string_view bytes) { return OwnedHandle(newHandle(bytes)); }

OwnedHandle listOf(const std::string& items) {
  OwnedHandle list;
  EXPECT_EQ(UserDataNewFromHandle(handleOf(items), list.place()), 0);
  return list;
}

std::string itemsOf(UserData list) {
  const OwnedHandle items = handleOf("");
  EXPECT_EQ(UserDataPutIntoHandle(list, items), 0);
  return contentsOf(items);
}

TEST(UserData, ItemsCountWithinTheirType) {
  // The two "aaaa" items are not neighbours, so index 2 of that type is the third atom of the
  // list.
  const OwnedHandle list = listOf(atom("aaaa", "1") + atom("bbbb") + atom("aaaa", "22"));
  // With no "cccc" in the list, index 2 is refused, while index 0 appends a new item.
  EXPECT_EQ(UserDataSetItem(list, "x", 1, "cccc"_4cc, 2), userDataNotFoundError);
  EXPECT_EQ(UserDataSetItem(list, "x", 1, "cccc"_4cc, 0), 0);
  EXPECT_EQ(UserDataSetItem(list, "long", 4, "aaaa"_4cc, 1), 0);
  EXPECT_EQ(UserDataCountItems(list, "aaaa"_4cc), 2);
  // The walk over the types gives the last one passed in and gets the next, or 0 after the last.
  EXPECT_EQ(UserDataGetNextType(list, "bbbb"_4cc), "cccc"_4cc);
  EXPECT_EQ(UserDataGetNextType(list, "cccc"_4cc), 0u);
  char data[3] = {};
  // The second "aaaa" holds two bytes, so a request for three is refused. The request for two
  // leaves data[2] zero, which ends the string for the comparison.
  EXPECT_EQ(UserDataGetItemData(list, data, 3, "aaaa"_4cc, 2), parameterError);
  EXPECT_EQ(UserDataGetItemData(list, data, 2, "aaaa"_4cc, 2), 0);
  EXPECT_STREQ(data, "22");
  EXPECT_EQ(UserDataRemoveItem(list, "bbbb"_4cc, 1), 0);
  EXPECT_EQ(itemsOf(list), atom("aaaa", "long") + atom("aaaa", "22") + atom("cccc", "x"));
}

TEST(UserData, AnItemHasOneTextForEachLanguage) {
  const OwnedHandle list = listOf(""), text = handleOf("");
  // Language 1 comes twice: "first" replaces "one" and keeps its place in front of "two".
  for (const auto& [language, words] : {std::pair{1, "one"}, {2, "two"}, {1, "first"}, {3, "x"}})
    EXPECT_EQ(UserDataAddText(list, handleOf(words), name, 1, language), 0);
  EXPECT_EQ(UserDataRemoveText(list, name, 1, 3), 0);
  // Each text follows its length and its language, so "first" is stored after 5 and 1.
  EXPECT_EQ(itemsOf(list), atom("name", word(5) + word(1) + "first" + word(3) + word(2) + "two"));
  EXPECT_EQ(UserDataGetText(list, text, name, 1, 2), 0);
  EXPECT_EQ(contentsOf(text), "two");
  // 32768 is one more than the largest signed 16-bit number.
  EXPECT_EQ(UserDataAddText(list, handleOf(std::string(32768, 'x')), name, 1, 1), parameterError);
}

TEST(UserData, DamageEndsTheListAndTheSearchForAText) {
  // The sizes are wrong in both directions: 7 is less than the eight bytes of size and type, and
  // 13 is more than the 12 bytes that are there.
  for (const std::string& rest : {longs({7, name, 0}), longs({13, name, 0})})
    EXPECT_EQ(itemsOf(listOf(atom("good") + rest)), atom("good"));
  // Eight bytes follow the two words, so 9 reaches past the end. A length of -4 would cancel out
  // those words, and a search that believed it would stay where it is.
  for (const int length : {-4, 9})
    EXPECT_EQ(UserDataGetText(listOf(atom("name", word(length) + word(1) + longs({0, 0}))),
                              handleOf(""), name, 1, 0),
              userDataNotFoundError);
}

TEST(UserData, AChangeIsOneOfItsOwner) {
  const MovieClientScope client;
  const OwnedMovie movie(MovieNew(0));
  const Track track = MovieNewTrack(movie, 0, 0, 0);
  // Cleared after the track is made, so that only the added item can set it again.
  MovieClearChanged(movie);
  UserDataAddItem(TrackGetUserData(track), handleOf("x"), name);
  EXPECT_EQ(TrackGetChangeCount(track), 1u);
  EXPECT_TRUE(MovieHasChanged(movie));
}

TEST(TrackReferences, KeepTheirPlaces) {
  const MovieClientScope client;
  const OwnedMovie movie(MovieNew(0));
  const Track a = MovieNewTrack(movie, 0, 0, 0), b = MovieNewTrack(movie, 0, 0, 0);
  std::int32_t index = 0;
  // Setting place 3 of an empty list leaves places 1 and 2 without a track, which is why the next
  // reference gets index 4.
  EXPECT_EQ(TrackSetReference(a, b, name, 3), 0);
  EXPECT_EQ(TrackAddReference(a, a, name, &index), 0);
  EXPECT_EQ(index, 4);
  // The later places move down: b goes from 3 to 2 and a from 4 to 3, so place 4 is gone.
  EXPECT_EQ(TrackDeleteReference(a, name, 1), 0);
  EXPECT_EQ(TrackDeleteReference(a, name, 4), parameterError);
  EXPECT_EQ(TrackGetReference(a, name, 2), b);
  // A disposed track leaves an empty place behind and the count stays 3, so the numbers of the
  // other references still hold.
  TrackDispose(b);
  EXPECT_EQ(TrackGetReference(a, name, 2), nullptr);
  EXPECT_EQ(TrackCountReferences(a, name), 3);
  EXPECT_EQ(TrackGetNextReferenceType(a, 0), name);
  EXPECT_EQ(TrackGetNextReferenceType(a, name), 0u);
}

}  // namespace
}  // namespace lumenfold
