// Icons and pictures. Which one is the maximum that the control is made with.

#include "toolbox/controls/kinds/kind.h"
#include "toolbox/controls/picture_resource.h"
#include "toolbox/controls/port_scopes.h"

namespace lumenfold {

using namespace platform;

namespace {

class Icon : public ControlKind {
 public:
  std::int32_t create(ControlHandle control) {
    control_ = control;
    // Unsigned, so that a negative number becomes a large one, -1 turning into 65535, and a single
    // comparison in answer catches both ends.
    number_ = static_cast<std::uint16_t>(record().maximum);
    const HWND made = makeWindow("STATIC", "", SS_SIMPLE);
    hook_.attach(made, this, &Icon::answer);
    return finishWindow(made);
  }

 private:
  Answer answer(const ChildMessage& m) {
    // Picked by number: 0 is the hand, 1 the asterisk and 2 the exclamation mark.
    constexpr SystemIcon icons[] = {IDI_HAND, IDI_ASTERISK, IDI_EXCLAMATION};
    if (m.number == WM_PAINT) {
      const PaintScope paint(m.window);
      // Its edge mixes with what is there.
      eraseChild(m.window, paint.context(), clientAreaOf(m.window));
      // Any other number leaves just the erased background. The system's icons are shared, so they
      // are not destroyed after drawing.
      if (number_ < std::size(icons))
        DrawIcon(paint.context(), 0, 0, LoadIconA(nullptr, icons[number_]));
    }
    return {};
  }

  std::uint16_t number_ = 0;
};

// The picture's id is copied once in create, so a later change of the maximum does not change the
// picture.
class Picture : public ControlKind {
 public:
  std::int32_t create(ControlHandle control) {
    control_ = control;
    id_ = record().maximum;
    const HWND made = makeWindow("STATIC", "", SS_SIMPLE);
    hook_.attach(made, this, &Picture::answer);
    return finishWindow(made);
  }

 private:
  Answer answer(const ChildMessage& m) {
    if (m.number == WM_PAINT) {
      const PaintScope paint(m.window);
      const ChildDrawingScope port(record().owner, m.window);
      const ControlLookScope look(record().owner);
      // Fetched anew for each paint message and held only until the drawing is done.
      const PictureResource picture(id_);
      const Rectangle place = record().rectangle;
      // The picture keeps its own size and is only moved: bounds from 0 to 32 at a place whose
      // left is 50 reach from 50 to 82.
      picture.draw(offset(picture.bounds(), place.left, place.top));
    } else if (m.number == WM_LBUTTONDOWN) {
      const WindowPortScope port(record().owner);
      // A click that the filter refuses, or that ended the control, is not reported to the parent.
      if (!offerClick(m)) return 0;
      reportClickToParent(m.window);
    }
    return {};
  }

  std::int16_t id_ = 0;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word Icon_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<Icon>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word PICTControl_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<Picture>(request, storage);
}

}  // namespace lumenfold
