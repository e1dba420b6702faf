// The movie importer for image files: each file becomes a sample that refers to the data in it.
// Its settings are an atom container:
//
//   'time' 1 / 'dura' 1   big-endian: a frame's duration (8 bytes), its time scale (4), 0 (4)
//   'sequ' 1 / 'enab' 1   one byte: numbered files come along

#include <lumenfold/component_tables.h>
#include <lumenfold/controls.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/dialogs.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/tracks.h>
#include <lumenfold/user_data.h>

#include "codecs/importers/numbered_files.h"
#include "components/answers.h"
#include "components/searching.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "imagecompression/descriptions/descriptions.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_files.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

// Turns an image file, or a run of numbered ones, into a new video track whose samples point into
// the files, so no image data is copied. importFile makes the track, fillTrack gives it a media
// and inserts that into the track, and addSamples adds a sample for each file. The settings calls
// and the dialog change the duration and the sequence flag that an import reads, so they have to
// come before it. Durations are held in units of this scale, which is also the scale of the media.
constexpr TimeScale importScale = 600;

struct ImageFileMovieImporter {
  std::int32_t open(InstanceReference instance) {
    self = instance;
    return noError;
  }
  // A chosen duration of 0 stands for no choice and gives 40, which at 600 units a second is 1/15
  // of a second.
  TimeValue frameDuration() const {
    constexpr TimeValue usual = 40;
    return chosenDuration != 0 ? chosenDuration : usual;
  }
  // Without a procedure this succeeds, so an import runs the same with or without one.
  ErrorCode report(Movie movie, ProgressMessage message, FixedPoint fraction) const {
    return progress ? progress(movie, message, progressImport, fraction, progressReference)
                    : noError;
  }

  InstanceReference self = 0;
  ProgressProc progress = nullptr;
  Word progressReference = 0;
  TimeValue chosenDuration = 0;
  // Nonzero means on. It stays a single byte because the settings atom is copied straight into it
  // and written straight from it.
  std::uint8_t takesSequence = 0;
};
using Importer = ImageFileMovieImporter;

// ---- Importing ---------------------------------------------------------------------------------

struct ImageFile {
  // Each answer gets its owner before its error is looked at, so an early return releases whatever
  // was opened. A call that succeeds but yields no proper description counts as parameterError.
  ErrorCode open(const FileSpec& file) {
    InstanceReference opened = 0;
    if (const ErrorCode error = OpenImporterForFile(&file, &opened)) return error;
    importer = OwnedInstance(opened);
    ImageDescription** answer = nullptr;
    const ErrorCode error = errorOf(GraphicImporterGetImageDescription(importer, &answer));
    description.reset(answer);
    return error == noError && !isImageDescription(answer) ? parameterError : error;
  }

  // Stays open beside the description because addSamples still asks it for metadata and gaps once
  // the sample is added.
  OwnedInstance importer;
  OwnedRecord<ImageDescription> description;
};

// The data reference goes in before the image is opened, so a failure can leave the media with a
// reference that no sample uses. That is harmless only because importFile then disposes of the
// whole track.
ErrorCode addSample(Media media, const FileSpec& file, TimeValue duration, ImageFile& image) {
  OwnedHandle locator;
  std::int16_t index = 0;
  std::uint32_t offset = 0, size = 0;
  if (const ErrorCode error = NewFileLocatorFromSpec(&file, locator.place())) return error;
  if (const ErrorCode error = MediaAddDataRef(media, &index, locator, fileReferenceType))
    return error;
  if (const ErrorCode error = image.open(file)) return error;
  if (const ErrorCode error =
          errorOf(GraphicImporterGetDataOffsetAndSize(image.importer, &offset, &size)))
    return error;
  ImageDescription& description = **image.description;
  description.reserved1 = description.reserved2 = 0;
  // Ties the sample to its own file, as offset and size mean nothing without it. It must be set
  // before the description is handed to the media.
  description.dataReferenceIndex = index;
  return MediaAddSampleReference(media, static_cast<std::int32_t>(offset),
                                 static_cast<std::int32_t>(size), duration,
                                 asHandle(image.description.get()), 1, 0, nullptr);
}

// Stops at the first error and leaves the samples added so far, which go when importFile disposes
// of the track.
ErrorCode addSamples(const Importer& self, Movie movie, Media media,
                     const std::vector<FileSpec>& files) {
  const auto count = static_cast<std::int32_t>(files.size());
  std::int32_t left = count;
  for (const FileSpec& file : files) {
    ImageFile image;
    if (const ErrorCode error = addSample(media, file, self.frameDuration(), image)) return error;
    // Kept: clients hear what was left before this file, from 1 downwards.
    if (const ErrorCode error = self.report(movie, progressUpdate, divideFixed(left, count)))
      return error;
    // True in the first round only, so the movie takes its metadata from the first file. The
    // decrement belongs to every round, and the result is ignored because an image may have no
    // metadata.
    if (left-- == count) GraphicImporterGetMetadata(image.importer, MovieGetUserData(movie));
    // The mode belongs to the media's handler and not to a sample: one image with gaps sets it for
    // the whole track, and no later image sets it back.
    if (std::int16_t gaps = 0;
        GraphicImporterDrawsAllPixels(image.importer, &gaps) == noError && gaps != 0)
      MediaHandlerSetGraphicsMode(MediaGetHandler(media), compositionMode, nullptr);
  }
  return noError;
}

ErrorCode fillTrack(const Importer& self, const FileSpec& file, Movie movie, Track track,
                    TimeValue at) {
  const Media media = TrackNewMedia(track, videoMediaType, importScale, nullptr, 0);
  if (!media) return TakeMovieError();
  std::vector<FileSpec> files;
  if (self.takesSequence) files = FindNumberedSequence(file);
  // Covers both a sequence that is switched off and a search that finds nothing, so at least one
  // sample is attempted.
  if (files.empty()) files.push_back(file);
  self.report(movie, progressOpen, 0);
  ErrorCode error = addSamples(self, movie, media, files);
  // Samples in a media don't show until the media is inserted. All of it, from 0 to its end, goes
  // in at the requested time and at normal speed.
  if (error == noError) error = TrackInsertMedia(track, at, 0, MediaGetDuration(media), fixedOne);
  // Sent after a failure too, so that every open has its close. The procedure's answers to these
  // two messages are ignored.
  self.report(movie, progressClose, 0);  // kept: not 1, as elsewhere
  return error;
}

// Opens the image only for its size and closes it again on return; addSample opens the file anew.
// In a sequence, the size of the given file holds for the whole track.
ErrorCode newTrackFor(const FileSpec& file, Movie movie, Track& out) {
  ImageFile image;
  if (const ErrorCode error = image.open(file)) return error;
  out = MovieNewTrack(movie, (*image.description)->width * fixedOne,
                      (*image.description)->height * fixedOne, 0);
  return out ? noError : TakeMovieError();
}

std::int32_t importFile(Importer& self, const FileSpec* file, Movie movie, Track, Track* used,
                        TimeValue at, TimeValue* added, std::uint32_t flags,
                        std::uint32_t* outFlags) {
  constexpr std::uint32_t mustUseTarget = 0x4, madeTrack = 0x1;
  // Every import makes its own track, so a caller who insists on an existing one is refused before
  // anything changes.
  if (!file || (flags & mustUseTarget)) return parameterError;
  Track track = nullptr;
  if (const ErrorCode error = newTrackFor(*file, movie, track)) return error;
  if (const ErrorCode error = fillTrack(self, *file, movie, track, at)) {
    // Takes the media and its samples along, so a failed import leaves no half-filled track in the
    // movie.
    TrackDispose(track);
    return error;
  }
  // A track's duration runs from the start of the movie, so the empty stretch before the insertion
  // is taken off. In a movie of scale 600, three frames of 40 inserted at 600 end at 720, and 120
  // is answered.
  if (added) *added = TrackGetDuration(track) - at;
  if (used) *used = track;
  // Adds its bit to those that the caller has set, so the caller must initialize the flags.
  if (outFlags) *outFlags |= madeTrack;
  return noError;
}

// ---- MIME types --------------------------------------------------------------------------------

/// Answers the largest id afterwards. The highest moves first, so that no two meet on the way.
ErrorCode shiftIds(AtomContainer list, AtomId shift, AtomId& largest) {
  // Gathered in full before any id changes, so that the walk through the list doesn't depend on
  // ids that are being altered.
  std::vector<std::pair<AtomId, AtomReference>> atoms;
  for (AtomReference atom = 0;
       AtomGetNextChild(list, rootAtom, atom, &atom) == noError && atom != 0;)
    AtomGetTypeAndId(list, atom, nullptr, &atoms.emplace_back(0, atom).first);
  // The id comes first in each pair, so this sorts by id. Shifting 1, 2, 3 by 2 gives 3 to 5, 2 to
  // 4, then 1 to 3; in rising order, 1 would land on the 3 that is still there.
  std::ranges::sort(atoms, std::greater());
  for (const auto& [id, atom] : atoms) {
    // Measured even when the shift is 0 and no id is set, since the next list needs it.
    largest = std::max(largest, wrappingAdd(id, shift));
    if (const ErrorCode error =
            shift != 0 ? AtomSetId(list, atom, wrappingAdd(id, shift)) : noError)
      return error;
  }
  return noError;
}

std::int32_t getMimeTypeList(Importer&, AtomContainer* out) {
  if (!out) return parameterError;
  *out = nullptr;
  OwnedHandle all;
  if (const ErrorCode error = AtomContainerNew(all.place())) return error;
  AtomId largest = 0;
  // Only importers that announce MIME types are asked. This matters because one error gives up the
  // whole list.
  for (const ComponentReference each : matchingComponents(
           {graphicImporterType, 0, 0, importerHasMimeTypes, importerHasMimeTypes})) {
    OwnedHandle list;
    if (const std::int32_t error = GraphicImporterGetMimeTypeList(each, list.place())) return error;
    // The shift is passed by value, so it keeps the old maximum while the function raises the new
    // one. After a list with ids 1 to 3, a second with 1 and 2 becomes 4 and 5.
    if (const ErrorCode error = shiftIds(list, largest, largest)) return error;
    if (const ErrorCode error = AtomInsertChildrenFrom(all, rootAtom, list)) return error;
  }
  *out = all.release();
  return noError;
}

// ---- Settings ----------------------------------------------------------------------------------

std::int32_t setSampleDuration(Importer& self, TimeValue duration, TimeScale scale) {
  // One unit at scale 15 becomes 40. A duration too short for the scale, such as 1 at 2000, comes
  // out as 0 and so counts as no choice.
  ScaledTime time{duration, scale, nullptr};
  ScaledTimeConvertScale(&time, importScale);
  self.chosenDuration = static_cast<TimeValue>(time.value);
  return noError;
}

std::int32_t setProgressProc(Importer& self, ProgressProc procedure, Word reference) {
  self.progress = procedure;
  self.progressReference = reference;
  return noError;
}

std::int32_t setSequenceEnabled(Importer& self, std::uint8_t enabled) {
  self.takesSequence = enabled;
  return noError;
}

std::int32_t getSequenceEnabled(Importer& self, std::uint8_t* out) {
  if (out) *out = self.takesSequence;
  return out ? noError : parameterError;
}

// The path to one value: a group atom with a typed atom inside, both with id 1. write inserts a
// new group each time, so it suits a container that lacks that group.
struct Setting {
  FourCharacterCode group, type;

  ErrorCode write(AtomContainer settings, std::span<const std::uint8_t> data) const {
    AtomReference parent = 0;
    if (const ErrorCode error =
            AtomInsertChild(settings, rootAtom, group, 1, 0, 0, nullptr, &parent))
      return error;
    return AtomInsertChild(settings, parent, type, 1, 0, static_cast<std::int32_t>(data.size()),
                           data.data(), nullptr);
  }
  /// 0 when it is missing.
  AtomReference find(AtomContainer settings) const {
    const AtomReference parent = AtomFindChildById(settings, rootAtom, group, 1, nullptr);
    return parent != 0 ? AtomFindChildById(settings, parent, type, 1, nullptr) : 0;
  }
};
constexpr Setting durationSetting{"time"_4cc, "dura"_4cc}, sequenceSetting{"sequ"_4cc, "enab"_4cc};
using StoredTime = std::array<std::uint8_t, 16>;

std::int32_t getSettings(Importer& self, AtomContainer* out) {
  if (!out) return parameterError;
  *out = nullptr;
  StoredTime time{};
  BigEndianWriter writer(time);
  // Stores the duration in effect, so with no choice made the settings say 40, and reading them
  // back turns it into a choice. The writer leaves the last four bytes at their initial 0.
  writer.number<std::int64_t>(self.frameDuration());
  writer.i32(importScale);
  OwnedHandle settings;
  if (const ErrorCode error = AtomContainerNew(settings.place())) return error;
  if (const ErrorCode error = durationSetting.write(settings, time)) return error;
  if (const ErrorCode error = sequenceSetting.write(settings, {&self.takesSequence, 1}))
    return error;
  *out = settings.release();
  return noError;
}

// Either setting may be missing, and then keeps its present value.
std::int32_t setSettings(Importer& self, AtomContainer settings) {
  if (!settings) return parameterError;
  if (const AtomReference atom = durationSetting.find(settings)) {
    StoredTime time{};
    if (const ErrorCode error =
            AtomCopyDataOut(settings, atom, false, time.size(), time.data(), nullptr))
      return error;
    BigEndianReader in(time);
    // Read in a statement of its own because the order in which C++ evaluates arguments isn't
    // fixed, and the scale lies behind the duration. A stored 100 at scale 1000 becomes 60.
    const auto duration = static_cast<TimeValue>(in.i64());
    setSampleDuration(self, duration, in.i32());
  }
  const AtomReference atom = sequenceSetting.find(settings);
  return atom != 0 ? AtomCopyDataOut(settings, atom, false, 1, &self.takesSequence, nullptr)
                   : noError;
}

// ---- The dialog, which only a client's resources can supply ------------------------------------

/// Big-endian durations of 16 bits, one for each choice of the pop-up, and a 0.
std::vector<TimeValue> offeredDurations() {
  constexpr std::int16_t listId = -19183;
  // The numbers are in the units of chosenDuration, as they are compared with it and assigned to
  // it unconverted.
  BigEndianReader in(bytesOf(LoadResourceById("frmr"_4cc, listId)));
  std::vector<TimeValue> durations;
  while (const TimeValue duration = in.u16()) durations.push_back(duration);
  return durations;
}

std::int16_t choiceNearest(TimeValue wanted, const std::vector<TimeValue>& durations) {
  constexpr std::int16_t usualChoice = 4;
  if (wanted == 0 || durations.empty()) return usualChoice;
  // Choices count from 1. Among 20, 40 and 60, a wanted 45 is nearest to 40 and gives 2; on a tie
  // the earlier one wins. The 64-bit difference can't overflow.
  const auto nearest = std::ranges::min_element(
      durations, {}, [=](TimeValue each) { return std::abs(std::int64_t{each} - wanted); });
  return static_cast<std::int16_t>(nearest - durations.begin() + 1);
}

/// Answers whether the user has cancelled.
bool runDialog(Importer& self, ToolboxDialog* dialog) {
  enum Item : std::int16_t { okItem = 1, cancelItem, durationItem };
  const std::vector<TimeValue> durations = offeredDurations();
  ControlHandle popUp = nullptr;
  DialogGetItemControl(dialog, durationItem, &popUp);
  // Passes the raw field and not frameDuration(), so that 0 selects the usual choice.
  if (popUp) ControlSetValue(popUp, choiceNearest(self.chosenDuration, durations));
  std::int16_t item;
  // Items above cancelItem, such as the pop-up, keep the dialog open.
  do item = DialogModalLoop(dialog, DialogFilterWithDrag);
  while (item > cancelItem);
  if (item != okItem) return true;
  const auto choice = static_cast<std::size_t>(popUp ? ControlGetValue(popUp) : 0);
  // Without a pop-up the choice is 0, and a negative value turns huge as a size; both fail this
  // test and leave the duration alone.
  if (choice >= 1 && choice <= durations.size()) self.chosenDuration = durations[choice - 1];
  return false;
}

std::int32_t askUser(Importer& self, const FileSpec*, Handle, std::uint8_t* cancelled) {
  constexpr std::int16_t dialogId = -19175;
  if (!cancelled) return parameterError;
  *cancelled = 0;
  const ResourceSettingsScope settings;
  std::int16_t file = 0;
  // Has to stay open until the dialog is disposed of, since runDialog loads the list of durations
  // while it runs.
  if (const ErrorCode error = OpenComponentFileRefWithError(self.self, &file)) return error;
  ToolboxDialog* const dialog = LoadDialogById(dialogId, nullptr, inFront, 0);
  if (dialog) {
    *cancelled = runDialog(self, dialog);
    DialogDispose(dialog);
  }
  CloseComponentFileRef(file);
  // A dialog that can't be loaded is told by the error alone; the cancelled flag stays 0.
  return dialog ? noError : cancelledError;
}

}  // namespace

Word EatGraphicComponentDispatch(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      ImageFileMovieImporter, 0x00010001, Answers<MovieImportFromFile, importFile>,
      Answers<ImageFileSetSampleDuration, setSampleDuration>,
      Answers<MovieImportSetProgressProc, setProgressProc>, Answers<MovieImportAskUser, askUser>,
      Answers<ImageFileGetMimeTypeList, getMimeTypeList>,
      Answers<ImageFileGetSettings, getSettings>, Answers<ImageFileSetSettings, setSettings>,
      Answers<ImageFileSetSequenceEnabled, setSequenceEnabled>,
      Answers<ImageFileGetSequenceEnabled, getSequenceEnabled>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
