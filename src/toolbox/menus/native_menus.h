// The native menus that stand for the toolbox's.
#pragma once

#include <lumenfold/menus.h>
#include <lumenfold/platform/menus.h>

namespace lumenfold {

/// Of the bar that was built last; 0 for a command that it doesn't have.
MenuChoice choiceOfCommand(std::uint16_t command);
/// As if the user had chosen the item in that window's bar.
void postMenuChoice(platform::HWND window, MenuChoice choice);

/// With its menus; owner-drawn items get the logo. Null for null.
platform::HMENU copyMenuBar(platform::HMENU bar);
/// Takes a window's bar away and destroys it.
void removeMenuBar(platform::HWND window);

/// Owner-drawn items of a bar show the bitmap that is their data. Items of controls are left alone.
void measureLogoItem(platform::MEASUREITEMSTRUCT& item);
void drawLogoItem(const platform::DRAWITEMSTRUCT& item);

void makeLogo();
void freeNativeMenuState();

}  // namespace lumenfold
