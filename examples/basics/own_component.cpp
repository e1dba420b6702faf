// A kind of component of one's own: its requests, one component of that kind, and a client that
// finds it by its type alone.

#include <lumenfold/component_tables.h>
#include <lumenfold/lumenfold.h>

#include <cstdio>

using namespace lumenfold;

// What both sides share: a type, and requests with their selectors and arguments.
constexpr FourCharacterCode averagerType = "avrg"_4cc;
constexpr ComponentRequest<1, std::int32_t(std::int32_t value)> AveragerAdd;
constexpr ComponentRequest<2, std::int32_t(std::int32_t* out)> AveragerGet;

// The component. Each open instance has one such object.
struct Mean {
  std::int64_t sum = 0, count = 0;

  std::int32_t add(std::int32_t value) {
    sum += value;
    ++count;
    return noError;
  }
  std::int32_t get(std::int32_t* out) {
    if (count == 0) return parameterError;
    *out = static_cast<std::int32_t>(sum / count);
    return noError;
  }
};
using MeanTable = ComponentSelectorTable<Mean, 0x10000, Answers<AveragerAdd, &Mean::add>,
                                         Answers<AveragerGet, &Mean::get>>;

int main() {
  if (LibraryInitialize(0) != 0) return 1;
  const ComponentDescription description{averagerType, "mean"_4cc, "demo"_4cc};
  RegisterComponentEntry(&description, MeanTable::answer, 0, nullptr, nullptr, nullptr);

  const InstanceReference averager = OpenFirstMatchingInstance(averagerType, 0);
  for (const int value : {12, 30, 84}) AveragerAdd(averager, value);
  std::int32_t average = 0;
  const std::int32_t error = AveragerGet(averager, &average);
  std::printf("The average is %d\n", average);
  CloseComponentInstance(averager);

  LibraryTerminate();
  return error == noError ? 0 : 1;
}
