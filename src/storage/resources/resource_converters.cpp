/*
 * Converts a resource between stored and native form according to its type. convertResource looks
 * the type up in a fixed table, then among the converters that clients installed, and either runs
 * the row's layout over the data or calls the row's routine. Records of plain numbers are swapped
 * inside the handle. Records with text go through TextConversion, which reads a copy, builds the
 * new bytes beside it and writes them back at the end, as their length may change. Counts and
 * lengths come from the data being converted, so the routines work from front to back.
 */
#include "storage/resources/resource_converters.h"

#include <array>
#include <set>
#include <vector>

#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/field_swapper.h"
#include "storage/native_text.h"

namespace lumenfold {
namespace {

// ---- Records of numbers ------------------------------------------------------------------------

/// Counts of "last index" kind: 0xFFFF means none.
unsigned countFromLast(std::uint16_t last) { return static_cast<std::uint16_t>(last + 1); }

// Stops at the first failure, so that a damaged count of billions doesn't keep the loop running
// past the data.
void repeat(FieldSwapper& fields, std::uint64_t count, std::string_view layout) {
  for (; count > 0 && !fields.failed(); --count) fields.fields(layout);
}

void convertColorTable(FieldSwapper& fields) {
  fields.fields("lw");
  // The word is the index of the last entry: 255 gives 256 entries of 8 bytes, and 0xFFFF wraps to
  // none.
  repeat(fields, countFromLast(fields.word()), "4w");
}

void convertColorIcon(FieldSwapper& fields) {
  fields.fields("4.w");
  const std::int64_t top = fields.number<std::int16_t>();
  fields.word();
  const std::int64_t bottom = fields.number<std::int16_t>();
  fields.fields("3w 3l 4w l 8.");
  fields.skip(4);
  const std::int64_t maskRow = fields.word();
  fields.fields("4w 4.");
  const std::int64_t imageRow = fields.word();
  fields.fields("4w 4.");
  // The height from the first rectangle serves mask and image alike: rows of 4 and 4 bytes and a
  // height of 32 give (4 + 4) * 32 = 256 bytes to pass over before the color table. A bottom above
  // the top makes this negative, which the cast would turn into a huge skip.
  const std::int64_t bits = (maskRow + imageRow) * (bottom - top);
  if (bits < 0) return;
  fields.skip(static_cast<std::uint64_t>(bits));
  convertColorTable(fields);
}

void convertMenuBar(FieldSwapper& fields) { repeat(fields, fields.word(), "w"); }

void convertStyles(FieldSwapper& fields) { repeat(fields, fields.word(), "l 3w 2. 4w"); }

void convertComponent(FieldSwapper& fields) {
  fields.fields("5l lw lw lw lw");
  // A component may end after these 44 bytes; the second part with its counted list is optional.
  if (fields.remaining() == 0) return;
  fields.fields("llw");
  repeat(fields, fields.longWord(), "llww");
}

// The list has no count: a zero long word ends it, and another value begins an entry of 12 bytes.
void convertFileTypes(FieldSwapper& fields) {
  while (fields.longWord() != 0) fields.fields("ll");
}

// ---- Sounds ------------------------------------------------------------------------------------

constexpr std::uint8_t extendedHeader = 255, compressedHeader = 254;

template <typename Sample>
void convertSamples(FieldSwapper& fields, std::uint64_t count) {
  for (; count > 0 && !fields.failed(); --count) fields.number<Sample>();
}

// The kinds of header share their first 22 bytes, and the byte at offset 20 tells them apart. The
// extended and the compressed one are 64 bytes long.
void convertSoundHeader(FieldSwapper& fields) {
  fields.longWord();
  const std::uint64_t channels = fields.longWord();
  fields.fields("3l");
  const auto encoding = fields.take(2);
  // For other kinds the rest stays as it is, and the number called channels goes unused.
  if (encoding.empty() || (encoding[0] != extendedHeader && encoding[0] != compressedHeader))
    return;
  const std::uint64_t frames = fields.longWord();
  fields.reverse(10);
  if (encoding[0] == compressedHeader) return fields.fields("5l 4w");
  fields.fields("3l");
  const std::uint16_t sampleSize = fields.word();
  fields.fields("w 3l");
  // The product of two 32-bit numbers fits in 64 bits. Samples of other sizes, such as 8 bits, are
  // left alone.
  if (sampleSize == 16) convertSamples<std::uint16_t>(fields, channels * frames);
  if (sampleSize == 32) convertSamples<std::uint32_t>(fields, channels * frames);
}

void convertSound(std::span<std::uint8_t> data, ResourceDirection direction) {
  constexpr std::uint16_t pointsIntoResource = 0x8000, waveTable = 60;
  FieldSwapper fields(data, direction);
  const std::uint16_t format = fields.word(), synthesizers = fields.word();
  if (format == 1) repeat(fields, synthesizers, "wl");
  // Being sorted, the set also yields the headers in ascending order, which the comparison with
  // end relies on.
  std::set<std::uint32_t> headers;  // commands may share one
  for (unsigned count = fields.word(); count > 0 && !fields.failed(); --count) {
    const std::uint16_t command = fields.word();
    fields.word();
    const std::uint32_t parameter = fields.longWord();
    // The top bit marks a parameter that is an offset into the resource. Command 0x803C is left
    // out, as it leads to a wave table and not to a sound header.
    if (command & pointsIntoResource && command != (pointsIntoResource | waveTable))
      headers.insert(parameter);
  }
  // With one synthesizer and one command, format 1 ends at 2 + 2 + 6 + 2 + 8 = 20, so 20 is the
  // first offset at which a header may begin.
  std::size_t end = fields.position();
  if (format == 2) headers = {static_cast<std::uint32_t>(end)};  // whatever its commands say
  for (const std::uint32_t header : headers) {
    // Swapping bytes a second time would undo the first swap. The upper limit keeps subspan within
    // the data.
    if (header < end || header > data.size()) continue;  // one inside something else is damage
    FieldSwapper sound(data.subspan(header), direction);
    convertSoundHeader(sound);
    end = header + sound.position();
  }
}

// ---- Records with text -------------------------------------------------------------------------

/// Builds a resource anew, as converted text may have another length.
class TextConversion {
 public:
  // Swapping happens in the copy; the handle stays untouched until finish.
  TextConversion(Handle data, ResourceDirection direction)
      : stored_(bytesOf(data).begin(), bytesOf(data).end()), in_(stored_, direction) {}

  bool atEnd() const { return in_.failed() || in_.remaining() == 0; }

  void fields(std::string_view layout) {
    copying([&] { in_.fields(layout); });
  }
  std::uint16_t word() {
    std::uint16_t value = 0;
    copying([&] { value = in_.word(); });
    return value;
  }
  std::uint8_t byte() {
    const auto taken = in_.take(1);
    out_.insert(out_.end(), taken.begin(), taken.end());
    return taken.empty() ? 0 : taken[0];
  }
  /// A length byte and its text, of which the data's end may cut a part. Answers the new length.
  std::size_t countedText(std::size_t longest = 255) {
    const auto length = in_.take(1);
    if (length.empty()) return 0;
    // A length of 10 with 4 bytes left takes those 4, and the length byte is then written to fit
    // the result.
    const auto text = in_.take(std::min<std::size_t>(length[0], in_.remaining()));
    const std::string converted =
        text.size() > longest ? std::string(text.begin(), text.end()) : convert(text, 255);
    out_.push_back(static_cast<std::uint8_t>(converted.size()));
    out_.insert(out_.end(), converted.begin(), converted.end());
    return converted.size();
  }
  /// As above, but one that the data's end cuts stays so, and none becomes empty: in a menu, that
  /// would end the items.
  std::size_t wholeText() {
    // The remaining bytes include the length byte, so a length of 5 needs 6. With only 5 left the
    // text is cut, and everything is copied unconverted.
    if (atEnd() || stored_[in_.position()] >= in_.remaining()) return rest(), 0;
    const std::size_t length = stored_[in_.position()];
    if (countedText() == 0 && length > 0) {
      // No text followed the length byte, so the last byte written is that 0; it becomes a 1 with
      // a space behind it.
      out_.back() = 1;
      out_.push_back(' ');
    }
    // This is the stored length, not the new one, so that convertMenu goes by the data's own
    // terminating 0.
    return length;
  }
  void character() {
    const auto convert =
        in_.direction() == ResourceDirection::toHost ? toNativeCharacter : toStoredCharacter;
    for (const std::uint8_t each : in_.take(1))
      out_.push_back(static_cast<std::uint8_t>(convert(static_cast<char>(each))));
  }
  void text() {
    const std::string converted = convert(in_.take(in_.remaining()), SIZE_MAX);
    out_.insert(out_.end(), converted.begin(), converted.end());
  }
  /// The byte that brings what follows to an even offset, on both sides.
  void padding() {
    // The sides are aligned separately, since conversion may have shifted them. A text of 3 bytes
    // that grows to 4 ends, with its length byte, at offset 4 in the source and 5 in the result:
    // nothing is skipped, but a zero is added.
    if (in_.position() % 2 && !atEnd()) in_.skip(1);
    if (out_.size() % 2) out_.push_back(0);
  }
  void rest() {
    copying([&] { in_.skip(in_.remaining()); });
  }

  /// What was not converted stays behind it as it is.
  ErrorCode finish(Handle data) {
    out_.insert(out_.end(), stored_.begin() + static_cast<std::ptrdiff_t>(in_.position()),
                stored_.end());
    const auto size = static_cast<std::int32_t>(out_.size());
    if (size != GetHandleLength(data)) {
      ResizeHandle(data, size);
      if (const ErrorCode error = GetMemoryErrorWord()) return error;
    }
    // Resizing may move the block, so the handle is followed only now.
    std::ranges::copy(out_, static_cast<std::uint8_t*>(*data));
    return noError;
  }

 private:
  std::string convert(std::span<const std::uint8_t> text, std::size_t room) const {
    return in_.direction() == ResourceDirection::toHost ? toNativeText(charactersOf(text), room)
                                                        : toStoredText(charactersOf(text));
  }
  template <typename Read>
  void copying(Read read) {
    const auto from = static_cast<std::ptrdiff_t>(in_.position());
    read();
    // The bytes are appended after the read, when in_ has already swapped them within stored_.
    const auto to = static_cast<std::ptrdiff_t>(in_.position());
    out_.insert(out_.end(), stored_.begin() + from, stored_.begin() + to);
  }

  // Must be declared before in_, which is initialized from stored_ and keeps referring to it.
  std::vector<std::uint8_t> stored_, out_;
  FieldSwapper in_;
};

void convertPosition(TextConversion& data) {
  // The position is optional: data that ends with the title gets neither padding nor a word.
  if (data.atEnd()) return;
  data.padding();
  data.word();
}

void convertDialog(TextConversion& data) {
  constexpr std::size_t longestTitle = 127;
  data.fields("5w 4. l w");
  data.countedText(longestTitle);
  convertPosition(data);
}

void convertWindow(TextConversion& data) {
  data.fields("5w 4. l");
  data.wholeText();
  convertPosition(data);
}

void convertMenu(TextConversion& data) {
  data.fields("5w l");
  data.wholeText();
  while (data.wholeText() > 0) {
    data.byte();       // the icon
    data.character();  // the command key
    data.fields("2.");
  }
}

void convertControl(TextConversion& data) {
  data.fields("5w 2. 3w l");
  data.countedText();
}

/// What an item's data byte by byte is, by its kind.
bool itemHoldsText(unsigned kind) {
  return kind == 4 || kind == 5 || kind == 6 || kind == 8 || kind == 16;
}
bool itemHoldsId(unsigned kind) { return kind == 7 || kind == 32 || kind == 64; }

void convertDialogItems(TextConversion& data) {
  for (unsigned count = countFromLast(data.word()); count > 0 && !data.atEnd(); --count) {
    data.fields("4. 4w");
    // The top bit is a flag beside the kind: 0x88 gives 8, an item with text. The byte itself is
    // written unchanged.
    const unsigned kind = data.byte() & 0x7F;
    if (itemHoldsText(kind)) {
      data.countedText();
    } else {
      std::size_t length = data.byte();
      // The id is the one number in such data; bytes behind it are copied singly.
      if (itemHoldsId(kind) && length >= 2) {
        data.word();
        length -= 2;
      }
      for (; length > 0 && !data.atEnd(); --length) data.byte();
    }
    data.padding();
  }
}

void convertString(TextConversion& data) { data.countedText(); }

void convertStringList(TextConversion& data) {
  for (unsigned count = data.word(); count > 0 && !data.atEnd(); --count) data.countedText();
}

void convertText(TextConversion& data) { data.text(); }

// ---- The table ---------------------------------------------------------------------------------

template <void (*Convert)(FieldSwapper&)>
ErrorCode inPlace(Handle data, ResourceDirection direction) {
  // Data too short for its layout is not reported: the answer is noError all the same.
  FieldSwapper fields(bytesOf(data), direction);
  Convert(fields);
  return noError;
}

template <void (*Convert)(TextConversion&)>
ErrorCode rebuilt(Handle data, ResourceDirection direction) {
  TextConversion conversion(data, direction);
  Convert(conversion);
  return conversion.finish(data);
}

ErrorCode soundInPlace(Handle data, ResourceDirection direction) {
  convertSound(bytesOf(data), direction);
  return noError;
}

/// A type's fields alone say how it is converted, unless it has a routine.
struct Row {
  FourCharacterCode type;
  // Empty without a routine means that the type is bytes alone. Its row still makes findRow
  // succeed, so a client can't install a converter for it.
  std::string_view layout;
  ResourceConverter convert = nullptr;
};

// In a layout, w is a number of two bytes, l one of four, and a dot stands for bytes that stay as
// they are: "64. 2w" covers 64 + 2 * 2 = 68 bytes.
constexpr Row rows[] = {
    {"CURS"_4cc, "64. 2w"},
    {"crsr"_4cc, "84. 2w"},
    {"DLOG"_4cc, "", rebuilt<convertDialog>},
    {"ALRT"_4cc, "5w 2. w"},
    {"WIND"_4cc, "", rebuilt<convertWindow>},
    {"DITL"_4cc, "", rebuilt<convertDialogItems>},
    {"CNTL"_4cc, "", rebuilt<convertControl>},
    {"MENU"_4cc, "", rebuilt<convertMenu>},
    {"MBAR"_4cc, "", inPlace<convertMenuBar>},
    {"clut"_4cc, "", inPlace<convertColorTable>},
    {"cicn"_4cc, "", inPlace<convertColorIcon>},
    {"thng"_4cc, "", inPlace<convertComponent>},
    {"thga"_4cc, "5l lw lw lw lw 5l"},
    {"cdci"_4cc, "32. 2w 4l 2. 2w 2. 4w l"},
    {"pnot"_4cc, "lwlw"},
    {"styl"_4cc, "", inPlace<convertStyles>},
    {"vers"_4cc, "lw"},
    {"fttl"_4cc, "", inPlace<convertFileTypes>},
    {"STR "_4cc, "", rebuilt<convertString>},
    {"STR#"_4cc, "", rebuilt<convertStringList>},
    {"TEXT"_4cc, "", rebuilt<convertText>},
    {"snd "_4cc, "", soundInPlace},
    {"BNDL"_4cc, ""},
    {"FREF"_4cc, ""},
    {"ICN#"_4cc, ""},
    {"icl4"_4cc, ""},
    {"icl8"_4cc, ""},
    {"ics4"_4cc, ""},
    {"ics8"_4cc, ""},
    {"ICON"_4cc, ""},
};

constexpr auto rowTypes = [] {
  std::array<FourCharacterCode, std::size(rows)> types{};
  for (std::size_t i = 0; i < types.size(); ++i) types[i] = rows[i].type;
  return types;
}();

// Pointers from findRow may lead into this vector, and hold only until it grows or is cleared.
std::vector<Row> installed;

const Row* findRow(FourCharacterCode type) {
  if (const auto row = std::ranges::find(rows, type, &Row::type); row != std::end(rows)) return row;
  const auto row = std::ranges::find(installed, type, &Row::type);
  return row == installed.end() ? nullptr : &*row;
}

void installResourceConverter(FourCharacterCode type, ResourceConverter convert) {
  // A null converter and one for a type that already has a row are ignored without an error, so
  // the first one stays.
  if (convert && !findRow(type)) installed.push_back({type, "", convert});
}

constexpr Implementation operations[] = {
    implements<InstallResourceConverter, installResourceConverter>(),
};
const OperationList converterOperations{operations};

}  // namespace

ErrorCode convertResource(FourCharacterCode type, Handle data, ResourceDirection direction) {
  // An empty or purged handle and a type without a row are no errors; the data is left alone.
  const Row* row = data && *data ? findRow(type) : nullptr;
  if (!row) return noError;
  if (row->convert) return row->convert(data, direction);
  FieldSwapper(bytesOf(data), direction).fields(row->layout);
  return noError;
}

bool hasResourceConverter(FourCharacterCode type) { return findRow(type); }

std::span<const FourCharacterCode> builtInConverterTypes() { return rowTypes; }

void forgetInstalledConverters() { installed.clear(); }

}  // namespace lumenfold
