/*
 * Lets a caller steer and look at a desktop whose screen is a raster in memory: its mode, its
 * picture as an image, raw bytes or a PNG file, and settings such as the screen saver, the printer
 * and the button colours. A message box is not shown but noted and answered at once, until
 * takeMessageBoxes collects the notes. The state shared with the rest of the platform is reached
 * under lockGdi, or lockStillScreen for a picture.
 */
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/windows.h>
#include <png.h>

#include <utility>

#include "platform/gdi/printer_job.h"
#include "platform/gdi/screen.h"
#include "platform/gdi/surface_lock.h"
#include "platform/user/input_state.h"
#include "platform/user/screen_copy.h"
#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

static std::vector<desktop::MessageBox>& messageBoxes() {
  // Never freed, so that a box can still be noted while static objects are being destroyed.
  // Callers hold lockGdi.
  static auto& all = *new std::vector<desktop::MessageBox>;
  return all;
}

std::int32_t MessageBoxA(HWND, const char* text, const char* caption, std::uint32_t type) {
  const auto lock = lockGdi();
  messageBoxes().push_back({text ? text : "", caption ? caption : "", type});
  return IDOK;
}

namespace desktop {

// ---- The screen

void setMode(const Mode& mode) {
  const auto lock = lockGdi();
  changeMode(mode);
}

Mode mode() {
  const auto lock = lockGdi();
  return screen().mode;
}

Image picture(bool withCursor) {
  const auto lock = lockStillScreen();
  // The outline and the cursor are drawn on this copy, so the screen itself keeps its pixels.
  Image image = imageOf(screen().bitmap->raster);
  drawOutline(image, {0, image.height});
  if (withCursor) drawCursor(image, {0, image.height});
  return image;
}

std::vector<std::uint8_t> memory() {
  const auto lock = lockGdi();
  const Raster& raster = screen().bitmap->raster;
  // Whole bytes, rounded up: 5 pixels of 4 bits take 3. Padding at the end of a row is left out.
  const int rowBytes = (raster.width * raster.layout.bits + 7) / 8;
  std::vector<std::uint8_t> bytes;
  for (int y = 0; y < raster.height; ++y)
    bytes.insert(bytes.end(), raster.row(y), raster.row(y) + rowBytes);
  return bytes;
}

bool savePng(const std::string& path, bool withCursor) {
  return savePng(path, picture(withCursor));
}

bool savePng(const std::string& path, const Image& image) {
  std::vector<std::uint8_t> bytes;
  bytes.reserve(image.pixels.size() * 3);
  for (const std::uint32_t pixel : image.pixels)
    for (const int shift : {16, 8, 0}) bytes.push_back(static_cast<std::uint8_t>(pixel >> shift));
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  png.width = static_cast<png_uint_32>(image.width);
  png.height = static_cast<png_uint_32>(image.height);
  png.format = PNG_FORMAT_RGB;
  png.flags = PNG_IMAGE_FLAG_FAST;
  // A row stride of 0 tells libpng that the rows lie packed, top row first.
  return png_image_write_to_file(&png, path.c_str(), 0, bytes.data(), 0, nullptr) != 0;
}

// ---- The system around

void setDirectAccess(bool directDraw, bool dci) {
  const auto lock = lockGdi();
  accessAllowed() = {directDraw, dci};
}

void setScreenSaver(bool running) {
  const auto lock = lockGdi();
  // Only a start takes access away, while a start and a stop both count as a new arrangement.
  if (running) ++screen().accessLost;
  screen().screenSaver = running;
  ++screen().arrangement;
}

void setButtonColors(std::uint32_t face, std::uint32_t text) {
  const auto lock = lockGdi();
  changeSystemColor(COLOR_BTNFACE, face);
  changeSystemColor(COLOR_BTNTEXT, text);
  for (WindowObject* each : desktopWindow().children) InvalidateRect(each->hwnd(), nullptr, true);
}

std::vector<MessageBox> takeMessageBoxes() {
  const auto lock = lockGdi();
  return std::exchange(messageBoxes(), {});
}

void setPrinter(const Printer& printer) {
  const auto lock = lockGdi();
  platform::printer() = printer;
}

}  // namespace desktop
}  // namespace lumenfold::platform
