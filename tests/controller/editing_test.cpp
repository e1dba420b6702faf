/*
 * Checks cutting, copying, pasting, clearing, undo and drag and drop in a movie controller by
 * comparing the movie with a plain list of frame numbers. Editor builds on Player: openForEditing
 * starts a controller with editing on, select and goTo set the place, an edit follows, and
 * frames() reads the result off the screen. The movie has 20 frames of 60 units, so time 300 is
 * the start of frame 5. frames() itself moves the current time, so a test sets it again before an
 * edit that depends on it. Local services and components must outlive the controller, so the tests
 * that have them dispose of it early.
 */
#include "controller/editing/dragging.h"
#include "frame/memory.h"
#include "player.h"
#include "storage/byte_order.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"

using namespace lumenfold;
using namespace lumenfold::eventModifier;

namespace {

using Frames = std::vector<int>;

// Half-open: range(5, 9) is 5, 6, 7, 8, and an end that isn't past first gives an empty list.
Frames range(int first, int end) {
  Frames frames;
  while (first < end) frames.push_back(first++);
  return frames;
}
// The left list is taken by value and becomes the result, so neither operand changes and sums can
// be chained.
Frames operator+(Frames a, const Frames& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

class Editor : public Player {
 protected:
  void openForEditing() {
    open();
    MovieControllerEnableEditing(controller, true);
  }
  /// As the screen shows them.
  Frames frames() {
    Frames shown;
    // Samples the middle of each 60-unit slot, at 30, 90, 150 and so on, so rounding at a frame's
    // edge can't change the answer. A frame stretched to 120 units appears twice, and an empty
    // movie gives an empty list. The current time is left at the last sample.
    for (TimeValue t = 30; t < MovieGetDuration(movie); t += 60)
      goTo(t), shown.push_back(frameShown());
    return shown;
  }
  // This is more than a query: the modifiers given here also decide how the next paste or clear
  // works.
  std::string menuText(std::int16_t item, std::uint32_t modifiers = 0) {
    CountedString text;
    MovieControllerGetMenuItemText(controller, modifiers, item, text);
    return std::string(text.view());
  }
};

}  // namespace

// The cases start alike, with 300 to 540 selected, which is frames 5 to 8, and the current time at
// 720, the start of frame 12. Paste and Add work at the current time, the others on the selection.
TEST_F(Editor, EditsAgreeWithAListOfFramesAndCanBeUndone) {
  openForEditing();
  select(0, 120);
  // Frames 0 and 1, 120 units long, copied before any case changes the movie.
  const OwnedMovie firstTwo(MovieControllerCopy(controller));
  const Frames all = range(0, 20);
  const auto paste = [&] { EXPECT_EQ(MovieControllerPaste(controller, firstTwo), noError); };
  const auto clear = [&] { EXPECT_EQ(MovieControllerClear(controller), noError); };
  // Trim is a clear with other modifiers, which keeps the selection alone. Add lays the two frames
  // over 720 to 840, where they hide frames 12 and 13, so the length stays the same. Add Scaled
  // stretches their 120 units to the 240 of the selection, so each fills two samples: 0, 0, 1, 1.
  const struct {
    std::string name;
    std::uint32_t modifiers;
    std::function<void()> edit;
    Frames result;
  } cases[] = {
      {"Cut", 0, [&] { OwnedMovie(MovieControllerCut(controller)); }, range(0, 5) + range(9, 20)},
      {"Clear", 0, clear, range(0, 5) + range(9, 20)},
      {"Trim", controlWithAlt, clear, range(5, 9)},
      {"Paste", 0, paste, range(0, 12) + range(0, 2) + range(12, 20)},
      {"Replace", shift, paste, range(0, 5) + range(0, 2) + range(9, 20)},
      {"Add", controlWithAlt, paste, range(0, 12) + range(0, 2) + range(14, 20)},
      {"Add Scaled", controlWithAlt | shift, paste,
       range(0, 5) + Frames{0, 0, 1, 1} + range(9, 20)},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    select(300, 240), goTo(720);
    // The text isn't needed here. The call hands over the modifiers, for which Paste and Clear
    // have no parameter.
    menuText(editMenuItem::paste, each.modifiers);
    each.edit();
    // Has to come before frames(), whose goTo calls add actions of their own to seen.
    EXPECT_EQ(seen.back(), action::movieEdited);
    EXPECT_EQ(frames(), each.result);
    EXPECT_EQ(menuText(editMenuItem::undo), "Undo " + each.name);
    EXPECT_EQ(MovieControllerUndo(controller), noError);
    // Undo also brings back the selection that the edit worked on: an empty one at 720 for Paste
    // and Add, 300 to 540 for the others.
    EXPECT_EQ(selection(),
              each.name == "Paste" || each.name == "Add" ? Selection(720, 0) : Selection(300, 240));
    EXPECT_EQ(frames(), all);
    EXPECT_EQ(menuText(editMenuItem::undo), "Redo " + each.name);
    // Undo works as a switch: the second call does the edit again, and the third takes it back so
    // that the next case starts with the 20 frames.
    MovieControllerUndo(controller);
    EXPECT_EQ(frames(), each.result);
    MovieControllerUndo(controller);
  }
}

TEST_F(Editor, PastesAsTheMenuSaidWhateverKeysAreHeldByThen) {
  openForEditing();
  select(0, 120);
  const OwnedMovie firstTwo(MovieControllerCopy(controller));
  for (const std::uint16_t said : {std::uint16_t{0}, shift}) {
    select(300, 240);
    // This settles the kind of paste. Events that come between the menu and the paste may not
    // change it.
    menuText(editMenuItem::paste, said);
    for (const std::uint16_t what : {nullEvent, applicationEvent}) {
      // shift - said is the opposite state: shift when the menu was asked without it, 0 when it
      // was asked with it.
      const ToolboxEvent later{what, 0, 0, {}, static_cast<std::uint16_t>(shift - said)};
      MovieControllerHandleEvent(controller, &later);
    }
    EXPECT_EQ(MovieControllerPaste(controller, firstTwo), noError);
    EXPECT_EQ(menuText(editMenuItem::undo), said ? "Undo Replace" : "Undo Paste");
    MovieControllerUndo(controller);
  }
}

TEST_F(Editor, WhatChangesNothingLeavesTheEditBeforeItToBeUndone) {
  openForEditing();
  const auto clear = [&](TimeValue start, TimeValue duration) {
    select(start, duration);
    EXPECT_EQ(MovieControllerClear(controller), noError);
  };
  clear(300, 240);
  // A null movie stands for the clipboard, which has no movie to give here. The failure may not
  // displace the clear as the thing to undo.
  EXPECT_EQ(MovieControllerPaste(controller, nullptr), noScrapDataError);
  EXPECT_EQ(menuText(editMenuItem::undo), "Undo Clear");
  EXPECT_EQ(MovieControllerUndo(controller), noError);
  EXPECT_EQ(frames(), range(0, 20));

  // This empties the movie. The clear and the cut after it succeed with nothing to take out, the
  // cut even returning a movie, and undo must still reach the clear that did the work.
  clear(0, 1200);
  EXPECT_EQ(MovieControllerClear(controller), noError);
  EXPECT_NE(OwnedMovie(MovieControllerCut(controller)), nullptr);
  EXPECT_EQ(MovieControllerUndo(controller), noError);
  EXPECT_EQ(frames(), range(0, 20));
}

TEST_F(Editor, WhatWasClearedComesBackAsItWasTurnedAndScaled) {
  openForEditing();
  // The first is a quarter turn at half size in one direction, the second flips left and right at
  // double width. Neither turn nor flip can be worked out again from a bounding rectangle alone.
  constexpr TransformMatrix turned{{{0, fixedOne / 2, 0}, {-fixedOne, 0, 0}, {0, 0, fractionOne}}},
      mirrored{{{-2 * fixedOne, 0, 0}, {0, fixedOne, 0}, {0, 0, fractionOne}}};
  for (const TransformMatrix& matrix : {turned, mirrored})
    for (const bool fillsWindow : {false, true}) {
      MovieSetMatrix(movie, &matrix);
      // The matrix was set on the movie directly, so the controller has to be told before its
      // bounds are read.
      MovieControllerMovieChanged(controller, movie);
      Rectangle room;
      MovieControllerGetBoundsRect(controller, &room);
      // Sets the bounds to the rectangle they already had, once while the movie is empty and once
      // after the undo. Neither may alter the matrix that undo brings back.
      const auto fill = [&] {
        if (fillsWindow) MovieControllerSetBoundsRect(controller, &room);
      };
      select(0, 1200);
      EXPECT_EQ(MovieControllerClear(controller), noError);
      fill();
      EXPECT_EQ(MovieControllerUndo(controller), noError);
      fill();
      TransformMatrix now;
      MovieGetMatrix(movie, &now);
      EXPECT_EQ(now, matrix) << fillsWindow;
    }
}

TEST_F(Editor, CopiesTheFrameThatShowsAndFollowsTheClipboard) {
  open();
  const MenuHandle menu = MenuCreate(1, CountedString("Edit"));
  MenuAppendItems(menu, CountedString("a;(-;b;c;d;e"));
  const auto enabledItems = [&] {
    MovieControllerSetUpEditMenu(controller, 0, menu);
    // Bit 0 of enableFlags stands for the whole menu and is shifted out, so bit 0 here is item 1.
    // The mask drops bit 1, the second item. 0b101100 therefore means that items 3, 4 and 6 are
    // enabled.
    return (*menu)->enableFlags >> 1 & 0b111101;  // without the separator
  };
  EXPECT_EQ(enabledItems(), 0u);
  // Copy can return nothing but a movie, so the reason for the null is left as the instance's
  // error.
  EXPECT_EQ(MovieControllerCopy(controller), nullptr);
  EXPECT_EQ(TakeInstanceError(controller), editingNotAllowedError);
  EXPECT_EQ(MovieControllerClear(controller), editingNotAllowedError);

  MovieControllerEnableEditing(controller, true);
  // Item 5, for paste, is off until the clipboard holds a movie, and item 1, for undo, is off
  // while there is no edit to take back.
  EXPECT_EQ(enabledItems(), 0b101100u);
  select(120, 60);
  // The failed paste has to leave the selection as it was.
  EXPECT_EQ(MovieControllerPaste(controller, nullptr), noScrapDataError);
  EXPECT_EQ(selection(), std::pair(120, 60));
  select(0, 0);
  goTo(1150);
  // With nothing selected, Copy takes the frame at the current time: 1150 is in frame 19, which
  // runs from 1140 to 1200. The copy's own time is 1150 - 1140 = 10, and the selection stays
  // empty.
  const OwnedMovie copy(MovieControllerCopy(controller));
  EXPECT_EQ(MovieGetTime(copy, nullptr), 10);
  EXPECT_EQ(selection().second, 0);
  MoviePutOnScrap(copy, 0);
  EXPECT_EQ(enabledItems(), 0b111100u);
  // Asking with shift also makes the next paste a replace. As nothing is selected, it replaces the
  // whole movie, and frame 19 is all that is left.
  EXPECT_EQ(menuText(editMenuItem::paste, shift), "Replace");
  const OwnedMovie fromClipboard(MovieNewFromScrap(0));
  EXPECT_EQ(MovieControllerPaste(controller, fromClipboard), noError);
  EXPECT_EQ(frames(), Frames{19});
  const TimeValue duration = MovieGetDuration(movie);
  select(0, 0);
  // Null now finds the movie on the clipboard. The shift told to the menu was used up by the paste
  // before, so this one inserts and the movie grows by the clip's length.
  EXPECT_EQ(MovieControllerPaste(controller, nullptr), noError);
  EXPECT_EQ(MovieGetDuration(movie), duration + MovieGetDuration(fromClipboard));
  MenuDispose(menu);
}

// ---- With a drag service

namespace {

using namespace lumenfold::controller;

// Plays the part of the desktop in a drag: track() asks for the flavors at once and keeps them for
// a later drop, and target is what the controller registered, for tests to call. It is reached
// through a global pointer, so it must exist before the controller opens and until the controller
// has gone.
struct Service : DragService {
  Service() { dragService = this, SetCapability("drag"_4cc, 1); }
  ~Service() override { dragService = nullptr, RemoveCapability("drag"_4cc); }
  // Keeps just the latest target, whatever the window. removeTarget empties it, which shows a test
  // that the controller has signed off.
  ErrorCode addTarget(DrawingPort*, const void*, DropTarget given) override {
    return target = given, noError;
  }
  void removeTarget(DrawingPort*, const void*) override { target = {}; }
  // True for any point, so a plain click in the movie is enough to start a drag.
  bool beginsDrag(PointVH) override { return true; }
  ErrorCode setImage(PixelMap**, ScanRegion**, std::uint32_t) override { return noError; }
  void track(const ToolboxEvent&, const OutgoingDrag& drag) override {
    EXPECT_EQ(drag.send(movieResourceType, nullptr, asMovie), noError);
    // A promised file needs a folder to go to, so null is refused. The item is then set afresh,
    // led by the first flavor offered, before the file is asked for in a real folder.
    EXPECT_EQ(drag.send(promisedMovieFlavor, nullptr, asFile), parameterError);
    asFile = {drag.item[0]};
    EXPECT_EQ(drag.send(promisedMovieFlavor, &folder, asFile), noError);
  }
  DropTarget target;
  FileSpec folder;
  DragItem asMovie, asFile;
};

}  // namespace

TEST_F(Editor, DragsTheSelectionOutAndTakesDrops) {
  const TemporaryFolder folder;
  Service service;
  service.folder = folder.spec("");
  // Cuts the path at its last slash or backslash. With neither, find_last_of gives npos and substr
  // keeps the path whole.
  service.folder.setPath(
      service.folder.path().substr(0, service.folder.path().find_last_of("\\/")));
  openForEditing();
  // Frames 2 and 3, 120 units long, the length on which the drops below are reckoned.
  select(120, 120);
  user.click(at(100, 30)).wait(600), run();
  EXPECT_TRUE(openMovie(folder.spec("Movie Clipping 1"), newMovieWithoutResolving));

  // PointVH takes the vertical coordinate first, so y goes before x.
  const auto global = [&](int v) {
    return PointVH{std::int16_t(at(50, v).y), std::int16_t(at(50, v).x)};
  };
  // The same movie twice makes one drop of two items.
  const IncomingDrag drag{{service.asMovie, service.asMovie}, global(30)};
  EXPECT_EQ(service.target.track(DragMessage::enterHandler, {{{{"junk"_4cc}}}, global(30)}),
            dragRefusedError);
  // Drops are taken over the movie, here at row 30, but not over the bar at row 68.
  EXPECT_EQ(service.target.receive({drag.items, global(barRow)}), dragRefusedError);
  // Tracking has to change the desktop, and leaving has to put back exactly what was there, also
  // when more tracking has followed 100 ms later.
  const auto before = platform::desktop::memory();
  for (const auto message :
       {DragMessage::enterHandler, DragMessage::enterWindow, DragMessage::inWindow})
    EXPECT_EQ(service.target.track(message, drag), noError);
  EXPECT_FALSE(platform::desktop::memory() == before);
  platform::letTimePass(100);
  service.target.track(DragMessage::inWindow, drag);
  service.target.track(DragMessage::leaveWindow, drag);
  EXPECT_TRUE(platform::desktop::memory() == before);

  goTo(600);
  EXPECT_EQ(service.target.receive(drag), noError);
  // The drop goes to the current time and not to the place of the mouse. Both items of 120 units
  // are selected afterwards, from 600 to 840.
  EXPECT_EQ(selection(), Selection(600, 240));
  EXPECT_EQ(menuText(editMenuItem::undo), "Undo Drop");
  MovieControllerUndo(controller);
  EXPECT_EQ(frames(), range(0, 20));
  EXPECT_EQ(service.target.receive({{service.asFile}, global(30)}), noError);
  EXPECT_EQ(selection().second, 120);
  // The service is a local and ends before the fixture's destructor runs, so the controller must
  // go here. The exchange leaves 0 for that destructor.
  MovieControllerDispose(std::exchange(controller, 0));
  EXPECT_FALSE(service.target.receive);
}

// ---- With an importer, which makes as many frames as it gets bytes

namespace {

// Makes as many frames as there are bytes, whatever they hold, so a test can read the length of
// the data off the movie.
struct Importer {
  std::int32_t import(Handle data, Movie into, Track, Track* used, TimeValue at, TimeValue* added,
                      std::uint32_t, std::uint32_t*) {
    *used = addVideoTrack(into, {.frames = GetHandleLength(data)});
    *added = TrackGetDuration(*used);
    // The duration above was taken while the track still began at 0, so it can't include this
    // offset.
    return TrackSetOffset(*used, at);
  }
  static Word dispatch(const ComponentParamBlock* request, Word storage) {
    return ComponentSelectorTable<
        Importer, 1, Answers<MovieImportFromHandle, &Importer::import>>::answer(request, storage);
  }
};

}  // namespace

TEST_F(Editor, PastesAndTakesDropsThroughAnImporter) {
  std::vector<ComponentReference> importers;
  // The importer for the movie type serves the paste, the one for the other type serves the drop.
  for (const FourCharacterCode type : {movieResourceType, "dots"_4cc}) {
    const ComponentDescription description{movieImporterType, type, videoMediaType, importsHandles,
                                           0};
    importers.push_back(
        RegisterComponentEntry(&description, Importer::dispatch, 0, nullptr, nullptr, nullptr));
  }
  Service service;
  openForEditing();
  // Three bytes that are no movie, but become three frames through the importer.
  ScrapPutData(3, movieResourceType, "...");
  goTo(300);
  EXPECT_EQ(MovieControllerPaste(controller, nullptr), noError);
  EXPECT_EQ(frames(), range(0, 5) + range(0, 3) + range(5, 20));
  goTo(0);
  const PointVH inMovie{std::int16_t(at(50, 30).y), std::int16_t(at(50, 30).x)};
  // Two bytes, so two frames go in at time 0.
  EXPECT_EQ(service.target.receive({{{{"dots"_4cc, 0, {1, 2}}}}, inMovie}), noError);
  EXPECT_EQ(frames(), range(0, 2) + range(0, 5) + range(0, 3) + range(5, 20));
  MovieControllerDispose(std::exchange(controller, 0));
  // These registrations aren't tied to a scope, so they are taken back by hand once the controller
  // has gone.
  for (const ComponentReference each : importers) UnregisterComponentEntry(each);
}

// ---- With an exporter, and an importer of files

namespace {

struct Exporter {
  // Writes the span it was asked for as text, such as 600+60, so a test can tell which time was
  // exported.
  std::int32_t write(Handle out, Movie, Track, TimeValue start, TimeValue duration) {
    return fill(out, std::to_string(start) + "+" + std::to_string(duration));
  }
  // Gives the type in any case but the data only if there is a handle for it, so a caller can pass
  // null to learn the type alone.
  std::int32_t describe(Handle out, FourCharacterCode* type) {
    return *type = "more"_4cc, out ? fill(out, "notes") : 0;
  }
  static std::int32_t fill(Handle out, const std::string& text) {
    return setHandleContents(out, bytesOf(std::string_view(text)));
  }
};

// Notes the image's place and first pixel during the call and then declines it, so nothing depends
// on the map or the mask afterwards.
struct ImageService : Service {
  ErrorCode setImage(PixelMap** map, ScanRegion** mask, std::uint32_t) override {
    bounds = (*map)->bounds, maskBox = (*mask)->box;
    std::memcpy(&firstPixel, (*map)->base, sizeof firstPixel);
    return noDragImagesError;
  }
  void track(const ToolboxEvent&, const OutgoingDrag& drag) override {
    offered = drag.item;
    EXPECT_EQ(drag.send("span"_4cc, nullptr, exported), noError);
  }
  Rectangle bounds = {}, maskBox = {};
  std::uint16_t firstPixel = 0;
  DragItem offered, exported;
};

// Judges a file by the end of its path and makes three frames of any file, without reading it or
// reporting the time added.
struct FileImporter {
  std::int32_t validate(const FileSpec* file, Handle, std::uint8_t* valid) {
    return *valid = file->path().ends_with("good"), 0;
  }
  std::int32_t import(const FileSpec*, Movie into, Track, Track* used, TimeValue, TimeValue*,
                      std::uint32_t, std::uint32_t*) {
    return *used = addVideoTrack(into, {.frames = 3}), 0;
  }
};

}  // namespace

TEST_F(Editor, ADragHasAnImageAndExportedForms) {
  const StandIn<Exporter, Answers<MovieExportToHandle, &Exporter::write>,
                Answers<MovieExportGetAuxiliaryData, &Exporter::describe>>
      exporter(movieExporterType, "span"_4cc, exportsToHandles);
  ImageService service;
  SetCapability("sysa"_4cc, 2);
  openForEditing();
  // Nothing is selected, so the frame at 610 is dragged: frame 10, from 600 to 660, which the
  // exporter writes as 600+60.
  goTo(610);
  user.click(at(100, 30)).wait(600), run();
  const platform::POINT corner = at(100, 19);
  // At 120 wide the height is 60 * 120 / 320 = 22.5, cut to 22. From (100, 19) the middle of the
  // image falls on (160, 30), the middle of the movie.
  EXPECT_EQ(service.bounds, rectangleOf(corner.y, corner.x, corner.y + 22, corner.x + 120));
  EXPECT_EQ(service.maskBox, service.bounds);
  // Both sides are the upper five bits of red: bits 10 to 14 of the 16-bit pixel and bits 19 to 23
  // of the 24-bit colour.
  EXPECT_EQ(service.firstPixel >> 10 & 31, frameColor(video, 10) >> 19);
  std::string offered, exported;
  for (const Flavor& each : service.offered) offered += bigEndian(each.type, 4) + " ";
  for (const Flavor& each : service.exported) exported.append(each.data.begin(), each.data.end());
  EXPECT_EQ(offered, "phfs lfim moov span more ");
  EXPECT_EQ(exported, "600+60notes");
  EXPECT_EQ(selection().second, 0);

  // Emptied so that another call of setImage would show.
  service.bounds = {};
  user.click(at(100, 30)), run();
  EXPECT_EQ(service.bounds, Rectangle{}) << "the service has said that it has no images";
  MovieControllerDispose(std::exchange(controller, 0));
}

TEST_F(Editor, DroppedFilesAreImportedOneBehindTheOther) {
  const StandIn<FileImporter, Answers<MovieImportFromFile, &FileImporter::import>,
                Answers<MovieImportValidate, &FileImporter::validate>>
      importer(movieImporterType, "dots"_4cc, importsFiles | importerValidates);
  const TemporaryFolder folder;
  const auto file = [&](const char* name) {
    folder.write(name, "...");
    // A file travels as the raw bytes of this struct. They are copied into the item, so the local
    // may go.
    const FileFlavor flavor{"dots"_4cc, 0, 0, folder.spec(name)};
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(&flavor);
    return DragItem{{fileFlavor, 0, {bytes, bytes + sizeof flavor}}};
  };
  Service service;
  openForEditing();
  select(600, 120);
  const PointVH inMovie{std::int16_t(at(50, 30).y), std::int16_t(at(50, 30).x)};
  // The second file fails validation, and that refuses the drop as a whole. The selection stays at
  // 600 to 720 for the copy below, which is frames 10 and 11.
  EXPECT_EQ(service.target.receive({{file("good"), file("bad")}, inMovie}), dragRefusedError);

  const OwnedMovie copy(MovieControllerCopy(controller));
  const OwnedHandle stored(AllocateHandle(0));
  MovieWriteToHandle(copy, stored);
  const DragItem twoFrames{
      {movieResourceType, 0, {bytesOf(stored).begin(), bytesOf(stored).end()}}};
  goTo(120);
  EXPECT_EQ(service.target.receive({{file("good"), twoFrames}, inMovie}), noError);
  // Three frames from the file fill 120 to 300 and two from the movie 300 to 420, in the order of
  // the items: 300 units in all.
  EXPECT_EQ(selection(), Selection(120, 300));
  EXPECT_EQ(frames(), range(0, 2) + range(0, 3) + range(10, 12) + range(2, 20));
  MovieControllerDispose(std::exchange(controller, 0));
}
