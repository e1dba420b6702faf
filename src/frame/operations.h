// How a source file puts its routines behind public operations:
//
//   static Handle allocateHandle(std::int32_t size) { ... }
//
//   static constexpr Implementation operations[] = {
//       implements<AllocateHandle, allocateHandle>(),   // compiles only when the signatures agree
//   };
//   static const OperationList memoryOperations{operations};
//
// The lists fill the dispatcher's tables while the library is loaded.
#pragma once

#include <lumenfold/calls.h>

#include <span>
#include <utility>

namespace lumenfold {

/// Calls the routine with as many of the words as it declares parameters.
template <auto Routine, typename R, typename... Parameters>
Word callWithWords(R (*)(Parameters...), [[maybe_unused]] const Word* words) {
  return [words]<std::size_t... I>(std::index_sequence<I...>)->Word {
    (void)words;
    if constexpr (std::is_void_v<R>) {
      Routine(fromWord<Parameters>(words[I])...);
      return 0;
    } else {
      return toWord(Routine(fromWord<Parameters>(words[I])...));
    }
  }
  (std::index_sequence_for<Parameters...>{});
}

/// The routine behind an operation.
struct Implementation {
  std::uint32_t selector;
  Word (*call)(const Word* arguments);
  AnyRoutine (*entry)() = nullptr;  // answers the operation as a procedure slot holds it
};

template <const auto& PublicOperation, auto Routine>
constexpr Implementation implements() {
  using Declared = typename std::remove_cvref_t<decltype(PublicOperation)>::Routine;
  static_assert(std::is_same_v<Declared, decltype(Routine)>, "the routine is not the one declared");
  return {PublicOperation.selector,
          [](const Word* words) { return callWithWords<Routine>(Routine, words); },
          [] { return reinterpret_cast<AnyRoutine>(Declared{PublicOperation}); }};
}

/// Enters its implementations into the dispatcher's tables.
class OperationList {
 public:
  explicit OperationList(std::span<const Implementation> implementations);
};

/// Whether a selector has an operation behind it.
bool hasOperation(std::uint32_t selector);

}  // namespace lumenfold
