// User data items, with and without the pad bytes of the older layout, read and changed as texts.

#include <lumenfold/movie_atoms.h>

#include "used_movies.h"

using namespace lumenfold;

// Makes a user data list from the input, then reads, adds, replaces and removes items for the
// types it finds, and stores the list again. Making and storing must succeed for any input.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  const OwnedHandle bytes(newHandle({reinterpret_cast<const char*>(data), size}));
  OwnedHandle list;
  if (UserDataNewFromHandle(bytes, list.place()) != noError) std::abort();
  if (size % 2) UserDataRemovePadBytes(list);
  FourCharacterCode type = 0;
  // Ends after the last type, or after eight rounds for input with many types.
  for (int round = 0; round < 8 && (type = UserDataGetNextType(list, type)); ++round) {
    // Counted before the changes, so it may no longer be the last index further down.
    const std::int32_t last = UserDataCountItems(list, type);
    UserDataGetText(list, bytes, type, last, 1);
    UserDataAddText(list, bytes, type, 1, 0);
    UserDataRemoveText(list, type, last, 1);
    UserDataSetItem(list, "new", 3, type, last);
    UserDataRemoveItem(list, type, 2);
  }
  if (UserDataPutIntoHandle(list, bytes) != noError) std::abort();
  return 0;
}
