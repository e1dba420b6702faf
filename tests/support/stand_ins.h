// A component of a test's own, registered for a scope:
//
//   const StandIn<Shower, Answers<ShowText, &Shower::show>> shower("show"_4cc, "text"_4cc);
#pragma once

#include <lumenfold/component_tables.h>

namespace lumenfold {

// Registers a component whose requests the table made from Lines answers, and removes it when the
// scope ends. The object stands for the component wherever a reference to one is wanted.
template <typename Storage, typename... Lines>
class StandIn {
 public:
  StandIn(FourCharacterCode type, FourCharacterCode subtype, std::uint32_t flags = 0,
          std::string_view name = {}) {
    Handle counted = nullptr;
    // The extra byte is the count ahead of the characters. Without a name the handle stays null.
    if (!name.empty())
      NewHandleFromBytes(CountedString(name).bytes, &counted,
                         static_cast<std::int32_t>(name.size() + 1));
    const ComponentDescription description = {type, subtype, 0, flags, 0};
    component_ =
        RegisterComponentEntry(&description, ComponentSelectorTable<Storage, 1, Lines...>::answer,
                               registerAfterExisting, counted, nullptr, nullptr);
    if (counted) DestroyHandle(counted);
  }
  ~StandIn() { DestroyComponentEntry(component_); }
  // A copy would remove the same component a second time.
  StandIn(const StandIn&) = delete;

  operator ComponentReference() const { return component_; }

 private:
  ComponentReference component_;
};

}  // namespace lumenfold
