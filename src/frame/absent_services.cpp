// Operations that clients may call, and that do nothing. Most answer 0, which is also false and
// null: a missing service succeeds and finds nothing. Some movie operations answer an error, and
// no rule is known by which their neighbours don't: so each keeps its own answer.

#include <lumenfold/absent_services.h>
#include <lumenfold/errors.h>

#include <vector>

#include "frame/operations.h"

namespace lumenfold {
namespace {

template <Word answer>
Word always(const Word*) {
  return answer;
}

struct ConstantOperations {
  unsigned group;
  unsigned first, last;
  Word (*call)(const Word* arguments) = always<0>;
};

constexpr ConstantOperations constants[] = {
    {0x01, 22, 22},  // components
    {0x01, 26, 27},
    {0x01, 42, 42},
    {0x01, 48, 48},
    {0x09, 1, 14},  // event descriptors
    {0x0a, 1, 21},  // help tips
    {0x0d, 1, 39},  // drag and drop
    {0x1a, 1, 7},   // drawing that isn't carried out
    {0x22, 1, 7},   // writing systems; settings are below
    {0x22, 9, 9},
    {0x22, 11, 28},
    {0x23, 2, 6},
    {0x29, 1, 8},
    {0x2b, 1, 1},
    {0x28, 3, 3},  // text
    {0x28, 10, 15},
    {0x28, 17, 22},
    {0x28, 38, 38},
    // Movies
    {0x02, 233, 233},
    {0x02, 361, 362},
    {0x02, 422, 423},
    {0x02, 485, 486},
    {0x02, 545, 545},
    {0x02, 549, 549},
    {0x02, 661, 661},
    {0x02, 664, 664},
    {0x02, 679, 679},
    {0x02, 682, 682},
    {0x02, 723, 723},
    {0x02, 356, 357, always<noMovieClientError>},
    {0x02, 644, 645, always<parameterError>},
    // Halves of a number
    {0x29, 10, 10,
     [](const Word* arguments) -> Word { return static_cast<std::int32_t>(arguments[0]) >> 16; }},
    {0x29, 11, 11,
     [](const Word* arguments) -> Word { return static_cast<std::int16_t>(arguments[0]); }},
    {0x23, 1, 1,
     [](const Word* arguments) -> Word {
       *fromWord<std::int16_t*>(arguments[1]) = 0;
       return 0;
     }},
};

/// Runs of movie operations that answer -1.
constexpr std::pair<unsigned, unsigned> refusedMovieOperations[] = {
    {0, 0},     {194, 195}, {328, 328}, {474, 476}, {487, 488}, {502, 502}, {514, 514},
    {542, 543}, {547, 548}, {550, 550}, {552, 553}, {590, 610}, {612, 616}, {618, 626},
    {629, 633}, {637, 637}, {651, 660}, {662, 663}, {665, 668}, {672, 678}, {680, 681},
    {683, 689}, {696, 700}, {705, 705}, {712, 712},
};

std::vector<Implementation> eachConstant() {
  std::vector<Implementation> all;
  for (const auto& [group, first, last, call] : constants)
    for (unsigned index = first; index <= last; ++index) all.push_back({group << 16 | index, call});
  for (const auto& [first, last] : refusedMovieOperations)
    for (unsigned index = first; index <= last; ++index)
      all.push_back({0x02 << 16 | index, always<-1>});
  return all;
}
const OperationList constantOperations{eachConstant()};

// Clients ask for the writing system's settings by numbers that have no names here. Their values
// are kept; all others are 0.

std::int32_t getTextServicesSetting(std::int16_t selector) {
  switch (selector) {
    case 0:
      return 1872;  // version
    case 4:
      return 1;  // writing systems
    case 34:
      return 409;
    default:
      return 0;
  }
}

std::int32_t getScriptSetting(std::int16_t, std::int16_t verb) {
  constexpr std::int32_t smallFont = 0x30009;  // font 3 at size 9
  switch (verb) {
    case 12:
    case 14:
      return 3;
    case 40:
      return static_cast<std::int32_t>("ZSYS"_4cc);
    case 80:
    case 82:
    case 84:
    case 86:
    case 88:
      return smallFont;
    case 90:
      return 7;
    default:
      return 0;
  }
}

constexpr Implementation operations[] = {
    implements<GetTextServicesSetting, getTextServicesSetting>(),
    implements<GetScriptSetting, getScriptSetting>(),
};
const OperationList writingSystemOperations{operations};

}  // namespace
}  // namespace lumenfold
