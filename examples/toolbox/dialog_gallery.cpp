// A dialog with every kind of item, an alert, and the dialogs for files and colours, all from
// dialog_gallery.txt. With a display they are yours to work; without one, a scripted user goes
// through them.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/scripted_user.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "support/showing.h"

using namespace lumenfold;

namespace {

// The resources of dialog_gallery.txt.
constexpr std::int16_t settingsId = 128, badgeId = 128, slowerAlertId = 200, saveDialogId = 300;
// Positions in the settings dialog, counted on from each given value: formatPopUp is 9, ditherBox
// 13, timeBar 25. They have to agree with the order of items in the text file.
enum Item : std::int16_t {
  saveButton = 1,
  quitButton,
  otherMovieButton,
  titleField = 8,
  formatPopUp,
  colorsRadio = 11,
  greysRadio,
  ditherBox,
  rateField = 16,
  rateArrows,
  ratePopUp,
  levelSlider,
  trackList = 22,
  preview = 24,
  timeBar,
  sunButton,
};
constexpr int movieRate = 24;

// drawDawn paints with it, the colour dialog replaces it, and the scripted run compares it at the
// end.
RGBTriple sunColor{0xFFFF, 0xF0F0, 0xB0B0};

// Set by openSettings. control and what builds on it work on this dialog, so they can be called
// only between its creation and its disposal in main.
ToolboxDialog* settings = nullptr;

ControlHandle control(std::int16_t item) {
  ControlHandle found = nullptr;
  DialogGetItemControl(settings, item, &found);
  return found;
}

// ---- Pictures

void paint(void (*shape)(const Rectangle*), Rectangle area, RGBTriple color) {
  // `shape` is a plain function pointer, so the lambdas given to it can't capture anything.
  SetForegroundRGB(&color);
  shape(&area);
}

/// A sun over the sea, so many percent of its way up.
void drawDawn(const Rectangle& area, int percent) {
  const auto at = [](int value) { return static_cast<std::int16_t>(value); };
  // Calculated in int, so a falling part such as 0xA000 to 0x7000 works too; only the result is
  // cut to 16 bits.
  const auto mix = [](int from, int to, int step, int steps) {
    return static_cast<std::uint16_t>(from + (to - from) * step / steps);
  };
  // For the badge, 48 high, the sky takes 32 rows and the radius is 8. At 20 percent the sun's
  // centre is 4 rows above the sea, at row 28. At 0 it lies on the horizon, and at 100 the sun
  // touches the upper edge.
  const int height = area.bottom - area.top, sky = height * 2 / 3, radius = height / 6;
  for (int row = 0; row < sky; ++row)
    paint(PaintRectangle, {at(area.top + row), area.left, at(area.top + row + 1), area.right},
          {mix(0x3000, 0xFC00, row, sky), mix(0x5000, 0xB000, row, sky),
           mix(0xA000, 0x7000, row, sky)});
  const int h = (area.left + area.right) / 2, v = area.top + sky - (sky - radius) * percent / 100;
  paint(PaintOvalShape, {at(v - radius), at(h - radius), at(v + radius), at(h + radius)}, sunColor);
  // The sea is painted after the sun and hides the part below the horizon.
  paint(PaintRectangle, {at(area.top + sky), area.left, area.bottom, area.right},
        {0x1800, 0x3800, 0x6000});
  paint(FrameRectangle, area, {});
}

void addPicture(std::int16_t id, const Rectangle& frame, void (*draw)(const Rectangle&)) {
  // Drawing between the two recording calls goes into the picture. As a resource the picture then
  // belongs to the current file, so it isn't disposed of here.
  RecordedPicture** picture = BeginPictureRecording(&frame);
  draw(frame);
  EndPictureRecording();
  AddResourceToCurrentFile(asHandle(picture), "PICT"_4cc, id, CountedString());
}

void drawLozenge(const Rectangle& area, RGBTriple inside) {
  paint([](const Rectangle* r) { PaintRoundRectangle(r, 8, 8); }, area, inside);
  paint([](const Rectangle* r) { FrameRoundRectangle(r, 8, 8); }, area, {0x3030, 0x5858, 0x9090});
}

/// They would come with an application's resources; here they are drawn into a file of their own.
void drawPictures(ConstCountedText file) {
  using namespace sliderResource;
  // Static, so that the lambdas below can use them without a capture, which addPicture's function
  // pointer doesn't allow.
  static constexpr RGBTriple trackColor{0xA8A8, 0xC8C8, 0xECEC}, white{0xFFFF, 0xFFFF, 0xFFFF};
  CreateResourceFileByName(file);
  // Opening makes the file current, and addPicture adds to the current file. It stays open while
  // the dialog uses the pictures; main closes it.
  OpenResourceFileByName(file);
  addPicture(badgeId, {0, 0, 48, 80}, [](const Rectangle& r) { drawDawn(r, 20); });
  addPicture(thumb, {0, 0, 16, 26}, [](const Rectangle& r) { drawLozenge(r, white); });
  addPicture(thumbMask, {0, 0, 16, 26}, [](const Rectangle& r) {
    paint([](const Rectangle* all) { PaintRoundRectangle(all, 8, 8); }, r, {});
  });
  // The lozenge is twice as wide as the picture's frame, so only its rounded left half lies
  // inside. For the right end it is moved 8 to the left, and the other half lies inside.
  addPicture(leftEnd, {0, 0, 8, 8}, [](const Rectangle&) {
    drawLozenge({0, 0, 8, 16}, trackColor);
  });
  addPicture(rightEnd, {0, 0, 8, 8}, [](const Rectangle&) {
    drawLozenge({0, -8, 8, 8}, trackColor);
  });
}

// ---- The dialog

void drawPreview(ToolboxWindow*, std::int16_t item) {
  // The scroll bar's value is the only record of how high the sun stands, so a redraw needs no
  // other state.
  drawDawn((*control(item))->rectangle, ControlGetValue(control(timeBar)));
}

/// A scroll bar only tells its window what the user wants.
platform::LRESULT scrollPreview(platform::HWND window, std::uint32_t message,
                                platform::WPARAM wParam, platform::LPARAM lParam) {
  using namespace platform;
  if (message != WM_HSCROLL) return DefWindowProcA(window, message, wParam, lParam);
  // Indexed by the request: SB_LINELEFT is 0, SB_LINERIGHT 1, SB_PAGELEFT 2 and SB_PAGERIGHT 3,
  // the same number as SB_PAGEDOWN.
  constexpr int steps[] = {-2, 2, -20, 20};  // lines and pages
  const std::uint16_t request = LOWORD(wParam);
  int value = ControlGetValue(control(timeBar));
  if (request <= SB_PAGEDOWN) value += steps[request];
  // While the thumb is dragged or let go, the high word carries its position, which replaces the
  // value instead of changing it by a step.
  if (request == SB_THUMBTRACK || request == SB_THUMBPOSITION) value = HIWORD(wParam);
  // The bar is set before the preview is drawn, as drawPreview reads the value from it.
  ControlSetValue(control(timeBar), static_cast<std::int16_t>(value));
  ControlDraw(control(preview));
  return 0;
}

void showRate(ControlHandle arrows, std::int16_t) {
  DialogSetItemText(control(rateField), CountedString(std::to_string(ControlGetValue(arrows))));
}

// Reads the text and not the arrows, because the user can also type a rate. An empty field or one
// without a number gives 0, which askForCopy treats as slower than the movie.
int typedRate() {
  CountedString text;
  DialogGetItemText(control(rateField), text);
  return std::atoi(std::string(text.view()).c_str());
}

ListHandle listTracks() {
  // The item only marks the place. It is hidden, and the list is made in its rectangle.
  DialogHideItem(settings, trackList);
  Rectangle view = (*control(trackList))->rectangle;
  view.right -= 16;  // for its scroll bar
  // No rows and one column; the loop below adds a row for each name.
  const Rectangle oneColumn{0, 0, 0, 1};
  const ListHandle list =
      ListCreate(&view, &oneColumn, {}, textCells, settings, true, false, false, true);
  // INT16_MAX lies behind the last row, so names are appended in this order. ListAddRows answers
  // the new row's number, which addresses the cell to fill.
  for (const std::string_view name : {"Video, wide shot", "Video, gulls", "Sound, ropes and bells",
                                      "Sound, narrator", "Subtitles", "Chapters", "Time code"})
    ListSetCellData(name.data(), static_cast<std::int16_t>(name.size()),
                    {ListAddRows(1, INT16_MAX, list), 0}, list);
  return list;
}

// The dialog is furnished completely before it is shown, so that it never appears half ready. The
// caller owns the list and has to dispose of it before the dialog.
ListHandle openSettings() {
  DialogSetParamTexts(CountedString("Harbour.mov"), nullptr, nullptr, nullptr);
  settings = DialogCreateFromResource(settingsId, nullptr, inFront);
  DialogSetDefaultItem(settings, saveButton);
  DialogSetCancelItem(settings, quitButton);
  DialogSetItemInfo(settings, preview, itemKind::user + itemKind::disabled, drawPreview, nullptr);
  SetClientWindowProcedure(settings, scrollPreview);
  ControlSetAction(control(rateArrows), showRate);
  // runSettings switches the radio buttons as a pair, so one of them has to be on from the start.
  ControlSetValue(control(colorsRadio), 1);
  const ListHandle list = listTracks();
  ShowWindowRecord(settings);
  return list;
}

// ---- The alert, and the system's dialogs

void askForSunColor() {
  // The same variable gives the dialog its first colour and takes the answer; the preview is
  // redrawn only when a colour was chosen.
  if (PickColor({}, CountedString("The Sun's Colour"), &sunColor, &sunColor))
    ControlDraw(control(preview));
}

std::string askForMovie() {
  FileDialogReply reply;
  OpenFileDialog(nullptr, 1, &importableMovies, &reply);
  // An empty string means that the user cancelled.
  return std::string(reply.good ? reply.file.path() : "");
}

// Flips the save dialog's own check box, which like those in runSettings doesn't change by itself.
// The item is handed back as it came.
std::int16_t toggleOwnItem(std::int16_t item, ToolboxDialog* dialog, void*) {
  constexpr std::int16_t openCopyBox = 14;
  ControlHandle box = nullptr;
  if (item == openCopyBox) DialogGetItemControl(dialog, item, &box);
  ControlSetValue(box, !ControlGetValue(box));
  return item;
}

std::string askForCopy() {
  // The texts have to be set before the alert that shows them: the movie's name, its rate and the
  // rate asked for.
  DialogSetParamTexts(CountedString("Harbour.mov"), CountedString(std::to_string(movieRate)),
                      CountedString(std::to_string(typedRate())), nullptr);
  // With 12 typed the alert comes up, with 24 or more it doesn't. An answer other than button 1
  // returns the empty string, and the settings stay open.
  if (typedRate() < movieRate && AlertRunExclamationIcon(slowerAlertId, nullptr) != 1) return "";
  FileDialogReply reply;
  SaveFileDialogCustomFull(CountedString("Export As"), CountedString("Harbour copy.mov"), &reply,
                           saveDialogId, {}, toggleOwnItem, nullptr, nullptr, nullptr, nullptr);
  return std::string(reply.good ? reply.file.path() : "");
}

bool quitWithDesktop(ToolboxDialog*, ToolboxEvent*, std::int16_t* item) {
  if (platform::desktop::closeRequested()) *item = quitButton;
  return false;
}

struct Answers {
  std::string movie, copy;
};

/// Check boxes and radio buttons change only when the client says so.
Answers runSettings() {
  Answers answers;
  // Two things end the loop: the quit button and a copy that has a name. A cancelled save or a
  // declined alert leaves `copy` empty, so the dialog goes on.
  for (std::int16_t item = 0; item != quitButton && answers.copy.empty();) {
    DialogRunModal(quitWithDesktop, &item);
    if (item == ditherBox) ControlSetValue(control(item), !ControlGetValue(control(item)));
    if (item == colorsRadio || item == greysRadio)
      for (const Item each : {colorsRadio, greysRadio})
        ControlSetValue(control(each), each == item);
    if (item == ratePopUp) {
      constexpr std::int16_t usualRates[] = {12, 15, 24, 25, 30};
      // Pop-up values count from 1: the third entry gives usualRates[2], which is 24. The arrows
      // take the rate first, since showRate copies it from them into the text field.
      ControlSetValue(control(rateArrows), usualRates[ControlGetValue(control(item)) - 1]);
      showRate(control(rateArrows), 0);
    }
    if (item == otherMovieButton) answers.movie = askForMovie();
    if (item == sunButton) askForSunColor();
    if (item == saveButton) answers.copy = askForCopy();
  }
  return answers;
}

// ---- The user who stands in for you

const std::filesystem::path footage = "dialog_gallery.files/Footage";

void makeFootage() {
  for (const char* folder : {"Market", "Old pier"})
    std::filesystem::create_directories(footage / folder);
  // Opening a stream and dropping it at once leaves an empty file, which is enough for a name in
  // the file dialog.
  for (const char* name : {"Gulls.mov", "Harbour.mov", "Lanterns.mov", "Shooting list.txt"})
    std::ofstream(footage / name);
}

/// Of the window that is active when the click is made.
std::function<platform::POINT()> at(int x, int y) {
  // The position is worked out only when the function is called, so a script can click in dialogs
  // that don't exist yet while it is being written.
  return [=] {
    platform::POINT point{x, y};
    platform::ClientToScreen(platform::GetActiveWindow(), &point);
    return point;
  };
}

bool goThroughEverything() {
  using namespace platform;
  const StoppedClock noWaiting;
  ScriptedUser user;
  const auto picture = [](const char* name) { return [name] { examples::savePicture(name); }; };
  makeFootage();

  // The coordinates follow the layout of the dialogs and have to change with it.
  user.clickAt(at(170, 162)).clickAt(at(167, 226)).clickAt(at(400, 128)).clickAt(at(500, 334));
  // The second pair of parentheses after `at` works out the point right here, while the script is
  // written and the settings are the active window. moveTo gets a finished point, clickAt a
  // function for later.
  user.clickAt(at(230, 75)).type(", short").moveTo(at(440, 372)()).then(picture("dialog"));
  user.clickAt(at(170, 106))
      .moveTo(at(200, 144)())
      .then(picture("dialog_pop_up"))
      .clickAt(at(200, 144));
  user.clickAt(at(170, 368))
      .wait(200)
      .clickAt(at(70, 60))
      .then(picture("dialog_colors"))
      .key(VK_RETURN);
  // Typing the folder and a line break takes the file dialog into the footage, where the next
  // click picks a file.
  user.clickAt(at(60, 368))
      .type(footage.string() + "\n")
      .clickAt(at(100, 98))
      .then(picture("dialog_open"));
  // The first return accepts the file, the second presses the default button, saving, and the
  // third answers the alert. The alert appears only because the rate was lowered earlier in the
  // script.
  user.key(VK_RETURN).key(VK_RETURN).wait(200).then(picture("dialog_alert")).key(VK_RETURN);
  // The last return accepts the suggested name. With that, `copy` is no longer empty and
  // runSettings ends.
  user.wait(200).clickAt(at(120, 286)).then(picture("dialog_save")).key(VK_RETURN);
  // Until here the steps were only lined up; they run while runSettings works the dialog.
  const Answers answers = user.during(runSettings);

  std::filesystem::remove_all(footage.parent_path());
  // Only the ends of the paths are compared, as the folders before them depend on where the
  // program runs. The controls can still be asked because main disposes of the dialog later.
  return answers.movie.ends_with("Harbour.mov") && answers.copy.ends_with("Harbour copy.mov") &&
         ControlGetValue(control(ditherBox)) == 1 && ControlGetValue(control(formatPopUp)) == 2 &&
         sunColor == RGBTriple{0xFFFF, 0xA0A0, 0x4040};
}

}  // namespace

int main() {
  platform::desktop::setMode({640, 480});
  if (LibraryInitialize(startWithoutSound) < 0) return 1;
  // The program is its own resource file: the link leads to the running executable, and the
  // dialogs are read from there.
  const CountedString program(std::filesystem::read_symlink("/proc/self/exe").string());
  if (OpenResourceFileByName(program) == -1) return 1;
  const CountedString pictures("dialog_gallery.pictures");
  drawPictures(pictures);

  const ListHandle list = openSettings();
  bool worked = true;
  if (platform::desktop::hasDisplay()) {
    runSettings();
  } else {
    worked = goThroughEverything();
  }
  // The list was made in the dialog's window, so it goes before the dialog.
  ListDispose(list);
  DialogDispose(settings);
  // The pictures' file was opened last and is the current one. It is closed before it is deleted,
  // and after the dialog that draws from it is gone.
  CloseResourceFile(CurrentResourceFileRef());
  DeleteFileByName(pictures);
  LibraryTerminate();
  // Reported only now, so that a failed run also removes its file and ends the library properly.
  if (!worked) std::fputs("The dialogs didn't answer what the user chose.\n", stderr);
  return worked ? 0 : 1;
}
