// How a component answers requests. Its storage is a class with one object for each open instance;
// its table names the requests and the routines behind them, and compiles only when they agree:
//
//   struct Shower {
//     std::int32_t count = 0;
//     std::int32_t showText(PointVH at, const char* text);
//   };
//
//   extern "C" [[gnu::visibility("default")]]  // the component's record names it
//   Word ShowerDispatch(const ComponentParamBlock* request, Word storage) {
//     using Table = ComponentSelectorTable<Shower, 0x10000,  // the component's version
//                                          Answers<ShowText, &Shower::showText>>;
//     return Table::answer(request, storage);
//   }
//
// The table makes the object when an instance opens and deletes it when it closes, and answers
// can-do and version. A routine is a member, or a function that takes the storage by reference
// first. Two members of the storage have a meaning when they are there:
//
//   std::int32_t open(InstanceReference self);  // anything but 0 refuses to open
//   OwnedInstance delegate;                     // gets every request that the table doesn't name
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/errors.h>

#include <algorithm>
#include <array>
#include <functional>
#include <new>

namespace lumenfold {

using ComponentAnswer = Word (*)(const ComponentParamBlock& request, Word storage);

/// Whether a routine answers a request of this signature for this storage.
template <typename Storage, typename Signature>
struct RoutineCheck;

template <typename Storage, typename R, typename... Parameters>
struct RoutineCheck<Storage, R(Parameters...)> {
  template <typename Own>
  static constexpr bool fits(R (*)(Own&, Parameters...)) {
    return std::is_convertible_v<Storage*, Own*>;
  }
  template <typename Own>
  static constexpr bool fits(R (Own::*)(Parameters...)) {
    return std::is_convertible_v<Storage*, Own*>;
  }
  template <typename Own>
  static constexpr bool fits(R (Own::*)(Parameters...) const) {
    return std::is_convertible_v<Storage*, Own*>;
  }
  static constexpr bool fits(...) { return false; }
};

template <typename Storage, auto Routine, int Selector, typename R, typename... Parameters>
Word answerWith(ComponentRequest<Selector, R(Parameters...)>, const ComponentParamBlock& request,
                Word storage) {
  static_assert(RoutineCheck<Storage, R(Parameters...)>::fits(Routine),
                "the routine is not the one that the request declares");
  auto& self = *reinterpret_cast<Storage*>(storage);
  return [&]<std::size_t... I>(std::index_sequence<I...>)->Word {
    if constexpr (std::is_void_v<R>) {
      std::invoke(Routine, self, fromWord<Parameters>(request.arguments[I])...);
      return 0;
    } else {
      return toWord<R>(std::invoke(Routine, self, fromWord<Parameters>(request.arguments[I])...));
    }
  }
  (std::index_sequence_for<Parameters...>{});
}

// The lines of a table.

/// The routine answers the request.
template <const auto& Request, auto Routine>
struct Answers {
  static constexpr std::int16_t selector = Request.selector;
  static constexpr bool answered = true;
  template <typename Storage>
  static Word answer(const ComponentParamBlock& request, Word storage) {
    return answerWith<Storage, Routine>(Request, request, storage);
  }
};

/// The request is answered with 0 and does nothing.
template <const auto& Request>
struct Accepts {
  static constexpr std::int16_t selector = Request.selector;
  static constexpr bool answered = true;
  template <typename>
  static Word answer(const ComponentParamBlock&, Word) {
    return 0;
  }
};

/// The request is refused, though the delegate might answer it.
template <const auto& Request>
struct Refuses {
  static constexpr std::int16_t selector = Request.selector;
  static constexpr bool answered = false;
  template <typename>
  static Word answer(const ComponentParamBlock&, Word) {
    return badSelectorResult;
  }
};

template <typename Storage, std::int32_t Version, typename... Lines>
class ComponentSelectorTable {
 public:
  static Word answer(const ComponentParamBlock* request, Word storage) {
    const Line* line = find(request->selector);
    return line ? line->answer(*request, storage) : passOn(*request, storage);
  }

  /// For an entry point with a rule of its own for the other requests.
  static bool names(std::int16_t selector) { return find(selector) != nullptr; }

 private:
  struct Line {
    std::int16_t selector;
    bool answered;
    ComponentAnswer answer;
  };

  static Word open(const ComponentParamBlock& request, Word) {
    const auto self = fromWord<InstanceReference>(request.arguments[0]);
    auto* storage = new (std::nothrow) Storage();
    if (!storage) return memoryFullError;
    SetInstanceStorage(self, toWord(storage));
    if constexpr (requires { storage->open(self); }) return storage->open(self);
    return noError;
  }

  // The manager closes a refused instance too, whose storage may be missing.
  static Word close(const ComponentParamBlock&, Word storage) {
    delete reinterpret_cast<Storage*>(storage);
    return noError;
  }

  static Word canDo(const ComponentParamBlock& request, Word storage) {
    const Line* line = find(fromWord<std::int16_t>(request.arguments[0]));
    if (line) return line->answered;
    const Word answer = passOn(request, storage);
    return static_cast<std::int32_t>(answer) == badSelectorResult ? 0 : answer;
  }

  static Word version(const ComponentParamBlock&, Word) { return Version; }

  static Word passOn([[maybe_unused]] const ComponentParamBlock& request,
                     [[maybe_unused]] Word storage) {
    if constexpr (requires(Storage & self) { InstanceReference{self.delegate}; }) {
      const auto* self = reinterpret_cast<const Storage*>(storage);
      if (self && self->delegate != 0) return DelegateComponentCall(&request, self->delegate);
    }
    return badSelectorResult;
  }

  // A component's own lines come first, so they also replace the standard ones.
  static constexpr Line lines[] = {
      {Lines::selector, Lines::answered, Lines::template answer<Storage>}...,
      {OpenRequest.selector, true, open},
      {CloseRequest.selector, true, close},
      {CanDoRequest.selector, true, canDo},
      {VersionRequest.selector, true, version},
  };
  static constexpr std::size_t lineCount = std::size(lines);
  static_assert(lineCount < 255);

  static constexpr auto bySelector = [](const Line& a, const Line& b) {
    return a.selector < b.selector;
  };
  static constexpr int first =
      std::min_element(std::begin(lines), std::end(lines), bySelector)->selector;
  static constexpr int last =
      std::max_element(std::begin(lines), std::end(lines), bySelector)->selector;
  static_assert(last - first < 4096, "selectors too far apart for a direct table");

  /// For each selector from the first to the last: the number of its line, counted from 1.
  static constexpr auto places = [] {
    std::array<std::uint8_t, last - first + 1> places = {};
    for (std::size_t line = 0; line < lineCount; ++line) {
      std::uint8_t& place = places[static_cast<std::size_t>(lines[line].selector - first)];
      if (place != 0 && line < sizeof...(Lines))
        __builtin_trap();  // two for one request don't compile
      if (place == 0) place = static_cast<std::uint8_t>(line + 1);
    }
    return places;
  }();

  static const Line* find(std::int16_t selector) {
    const auto place = static_cast<unsigned>(selector - first);
    return place < places.size() && places[place] != 0 ? &lines[places[place] - 1] : nullptr;
  }
};

}  // namespace lumenfold
