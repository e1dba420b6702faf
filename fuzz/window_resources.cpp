// Windows and menus come with clients' files. The input is each of 'MENU', 'MENA', 'MBAR' and
// 'WIND' in turn, by its first byte; the others are sound. Whatever is loaded is shown and changed.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/menus.h>

#include <cstdlib>

#include "added_resources.h"
#include "support/native_windows.h"

using namespace lumenfold;

namespace {

// Adds the input as one resource of the type that its first byte picks, loads it through the
// public operations, and shows or changes what comes out. Menus pass through useMenu, which puts
// them in the bar, shows it in a short-lived native window and then edits them. Loading may yield
// null, which the helpers accept.
constexpr std::int16_t id = AddedResource::id;

void showBar() {
  using namespace platform;
  const HWND window = CreateWindowExA(0, paperClass(), "", WS_VISIBLE, 0, 0, 150, 80, nullptr,
                                      CreateMenu(), nullptr, nullptr);
  BuildNativeMenuBar(window);
  DrawMenuBar(window);
  DestroyWindow(window);
}

// Two items are appended and one is deleted, so 3 items become 5 and then 4. Counts near the limit
// of 16 bits are exempt, as appending may not succeed there.
void change(MenuHandle menu) {
  MenuComputeSize(menu);
  const std::int16_t count = MenuCountItems(menu);
  MenuAppendItems(menu, CountedString("One/1;Two("));
  MenuSetItemText(menu, count, CountedString("Another text..."));
  MenuDeleteItem(menu, 1);
  if (menu && count < 32000 && MenuCountItems(menu) != count + 1) std::abort();
}

void useMenu(MenuHandle menu) {
  MenuInsertIntoBar(menu, 0);
  showBar();
  // The number comes from the loaded record, which may differ from the resource's id.
  if (menu) MenuRemoveFromBar((*menu)->id);
  change(menu);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  startWithResourceFile({160, 120});
  if (size == 0) return 0;
  constexpr FourCharacterCode types[] = {"MENU"_4cc, "MENA"_4cc, "MBAR"_4cc, "WIND"_4cc};
  const FourCharacterCode type = types[data[0] % std::size(types)];
  // Lives until the function returns, so the resource is there while its menu or window is in use.
  const AddedResource resource(type, data + 1, size - 1);
  if (type == "MENU"_4cc) useMenu(MenuGetResource(id));
  if (type == "MBAR"_4cc) MenuInstallBarList(MenuGetBarResource(id));
  if (type == "WIND"_4cc) DestroyNativeWindow(CreateWindowFromResource(id, nullptr, inFront));
  if (type == "MENA"_4cc) {
    // Here the menu itself is sound, and just the 'MENA' with the same id comes from the input.
    const MenuHandle menu = MenuCreate(id, CountedString("Title"));
    MenuAppendItems(menu, CountedString("Cut/X;Copy/C;(-;Paste/V"));
    useMenu(menu);
    MenuDispose(menu);
  }
  return 0;
}
