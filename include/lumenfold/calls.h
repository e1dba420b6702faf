// How a call travels: typed on both ends, pointer-wide words in between.
#pragma once

#include <lumenfold/types.h>

#include <type_traits>

namespace lumenfold {

template <typename T>
Word toWord(T value) {
  if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<Word>(value);
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return static_cast<Word>(value);
  } else {  // small records, such as a point, travel by value
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(Word));
    Word word = 0;
    std::memcpy(&word, &value, sizeof value);
    return word;
  }
}

template <typename T>
T fromWord(Word word) {
  if constexpr (std::is_void_v<T>) {
    return;
  } else if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<T>(word);
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return static_cast<T>(word);
  } else {
    T value;
    std::memcpy(static_cast<void*>(&value), &word, sizeof value);
    return value;
  }
}

/// The library's one door. The selector holds the group in bits 16 to 23 and the index in its low
/// 16 bits; one that names no operation runs nothing and answers 0.
extern "C" [[gnu::visibility("default")]] Word theLFMLDispatcher(std::uint32_t selector,
                                                                 const Word* arguments);

/// A movie operation (group 2) begins by clearing the movie error, unless its selector has this
/// bit.
inline constexpr std::uint32_t keepMovieError = 0x80000000;

// The library's own calls have the bit, so that the first error of a client's call stays.
#ifdef LUMENFOLD_LIBRARY_ITSELF
constexpr bool callsKeepMovieError = true;
#else
constexpr bool callsKeepMovieError = false;
#endif

/// A public operation. Called like a function, it enters the library through the dispatcher; it
/// also serves as a plain function pointer, for procedure slots that hold an operation.
template <unsigned Group, int Index, typename Signature,
          bool KeepsError = Group == 2 && callsKeepMovieError>
struct Operation;

template <unsigned Group, int Index, bool KeepsError, typename R, typename... Parameters>
struct Operation<Group, Index, R(Parameters...), KeepsError> {
  using Routine = R (*)(Parameters...);
  static constexpr std::uint32_t selector = Group << 16 | static_cast<std::uint16_t>(Index);

  static R enter(Parameters... arguments) {
    const Word words[sizeof...(Parameters) + 1] = {toWord(arguments)...};
    return fromWord<R>(theLFMLDispatcher(KeepsError ? selector | keepMovieError : selector, words));
  }
  R operator()(Parameters... arguments) const { return enter(arguments...); }
  constexpr operator Routine() const { return &enter; }

  /// The call with `keepMovieError`, and without it, whoever calls.
  static R keepingError(Parameters... arguments) {
    return Operation<Group, Index, R(Parameters...), true>::enter(arguments...);
  }
  static R clearingError(Parameters... arguments) {
    return Operation<Group, Index, R(Parameters...), false>::enter(arguments...);
  }
};

/// The image compression operation with this index as the library itself holds it in procedure
/// slots, so that a procedure can be recognised as the library's own; null when there is none.
using AnyRoutine = void (*)();
inline constexpr Operation<0x03, -1, AnyRoutine(std::int16_t index)> GetGroup3Implementation;

}  // namespace lumenfold
