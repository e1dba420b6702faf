// Drawing operations as opcodes, each after the changes of the port's state that it depends on.

#include <lumenfold/text_drawing.h>

#include <algorithm>
#include <utility>

#include "blit/rows/transfer_colors.h"
#include "drawing/geometry/polygons.h"
#include "drawing/pictures/picture_pixels.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/pictures/recorder_state.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

/// Keeps the present value as the recorded one; answers whether it is another.
template <typename Value>
bool hasChanged(Value& recorded, const std::type_identity_t<Value>& present) {
  return std::exchange(recorded, present) != present;
}

// Value is deduced from the recorded field alone, so the present value may be of another type or a
// braced list and is converted.
template <typename Value>
void recordChange(std::uint16_t opcode, Value& recorded,
                  const std::type_identity_t<Value>& present) {
  if (hasChanged(recorded, present)) recordPictureOpcode(opcode, present);
}

/// Regions and polygons are 16-bit numbers throughout.
void writeWords(Handle record, std::size_t size) {
  // The size that the record states is limited to what its handle holds and rounded down to whole
  // words: 11 becomes 10 bytes, or 5 words.
  std::vector<std::uint8_t> bytes(std::min(size, bytesOf(record).size()) & ~std::size_t{1});
  BigEndianWriter out(bytes);
  const auto* words = static_cast<const std::uint16_t*>(*record);
  for (std::size_t i = 0; i < bytes.size() / 2; ++i) out.u16(words[i]);
  writePictureBytes(bytes);
}

// ---- Port state --------------------------------------------------------------------------------

void recordColorExtras(PictureRecorder& recorder, const ColorPortExtras& extras) {
  recordChange(0x1F, recorder.operationColor, extras.operationColor);
  if (!hasChanged(recorder.highlightColor, extras.highlightColor)) return;
  // The system's own highlight colour is written as an opcode without a colour.
  if (extras.highlightColor == globals().highlightColor) {
    recordPictureOpcode(0x1E);
  } else {
    recordPictureOpcode(0x1D, extras.highlightColor);
  }
}

// Colour ports are recorded by RGB, others by their colour values. Each kind has its own fields in
// the recorder, so the two don't disturb each other.
void recordColors(PictureRecorder& recorder, const DrawingPort& port) {
  if (port.isColor()) {
    recordChange(0x1A, recorder.foreground, port.foregroundColor);
    recordChange(0x1B, recorder.background, port.backgroundColor);
  } else {
    recordChange(0x0E, recorder.foregroundValue, port.foregroundValue);
    recordChange(0x0F, recorder.backgroundValue, port.backgroundValue);
  }
}

void recordOrigin(PictureRecorder& recorder, PointVH present) {
  // The picture gets the distance, horizontal first: from the origin 0, 0 to v 10, h 20 it is 20,
  // 10.
  const PointVH before = std::exchange(recorder.origin, present);
  if (before == present) return;
  recordPictureOpcode(0x0C, static_cast<std::int16_t>(present.h - before.h),
                      static_cast<std::int16_t>(present.v - before.v));
}

void recordClip(PictureRecorder& recorder, ScanRegion** present) {
  if (RegionsEqual(present, recorder.clip)) return;
  recordPictureOpcode(0x01);
  writePictureRegion(present);
  // The recorder keeps a copy, because the port's region can change behind the same handle. After
  // an error the old copy stays, so the clip still counts as changed.
  if (drawingError() == noError) CopyRegion(present, recorder.clip);
}

std::uint16_t recordableMode(const PictureRecorder& recorder, std::uint16_t mode) {
  return recorder.version == pictureVersion1 ? booleanMode(mode) : mode;
}

// The member pointers let recordPattern serve the pen, background and fill patterns alike: opcode
// is for 8 bytes, pixelOpcode for a pixel pattern.
struct PatternPlace {
  std::uint16_t opcode, pixelOpcode;
  RecordedPattern PictureRecorder::*recorded;
  BitPattern8 DrawingPort::*bits;
  PixelPattern** DrawingPort::*pixels;
};
constexpr PatternPlace backPlace{0x02, 0x12, &PictureRecorder::backPattern,
                                 &DrawingPort::backPattern, &DrawingPort::backPixelPattern},
    penPlace{0x09, 0x13, &PictureRecorder::penPattern, &DrawingPort::penPattern,
             &DrawingPort::penPixelPattern},
    fillPlace{0x0A, 0x14, &PictureRecorder::fillPattern, &DrawingPort::fillPattern,
              &DrawingPort::fillPixelPattern};

void recordPattern(PictureRecorder& recorder, const DrawingPort& port, const PatternPlace& place) {
  RecordedPattern& recorded = recorder.*place.recorded;
  PixelPattern** const pixels = port.isColor() ? port.*place.pixels : nullptr;
  // A colour port without a pattern in this place has nothing to record.
  if (port.isColor() && !pixels) return;
  if (pixels && (*pixels)->type != patternType::bits) {
    std::vector<std::uint8_t> stored = storedPixelPattern(pixels);
    // The stored bytes are compared, not the handles, so a pattern that was edited in place is
    // written again.
    if (recorded.pixels == stored) return;
    recordPictureOpcode(place.pixelOpcode);
    writePictureBytes(stored);
    recorded.pixels = std::move(stored);
    return;
  }
  const BitPattern8 bits = pixels ? (*pixels)->oneBitPattern : port.*place.bits;
  // The last pattern written may have been a pixel pattern, while recorded.bits still has the 8
  // bytes from before it. Going from bits A to pixels and back to A must write A again, although
  // the bits compare equal.
  const bool hadPixels = !std::exchange(recorded.pixels, {}).empty();
  // hasChanged stands first so that it runs, and updates the recorded bits, whatever hadPixels
  // says.
  if (hasChanged(recorded.bits, bits) || hadPixels) recordPictureOpcode(place.opcode, bits);
}

// Writes just the state that the verb depends on, and nothing for a verb not named here. Call it
// only after recordChangedPortState has answered true, since it uses the recorder and port
// unchecked.
void recordVerbState(ShapeVerb verb) {
  PictureRecorder& recorder = *openRecorder();
  const DrawingPort& port = *currentPort();
  if (verb == frameShape) recordChange(0x07, recorder.penSize, port.penSize);
  if (verb == frameShape || verb == paintShape) {
    recordChange(0x08, recorder.penMode, recordableMode(recorder, port.penMode));
    recordPattern(recorder, port, penPlace);
  } else if (verb == eraseShape) {
    recordPattern(recorder, port, backPlace);
  } else if (verb == fillShape) {
    recordPattern(recorder, port, fillPlace);
  }
}

// ---- Text --------------------------------------------------------------------------------------

/// Numbers differ between systems, names don't.
void recordFont(PictureRecorder& recorder, std::uint16_t font) {
  if (recorder.font == font) return;
  auto& named = recorder.namedFonts;
  // A font is named once in a picture, before its number is first selected; the first version has
  // no names.
  if (recorder.version != pictureVersion1 && std::ranges::find(named, font) == named.end()) {
    CountedString name;
    GetFontNameByNumber(static_cast<std::int16_t>(font), name);
    if (name.bytes[0] != 0) {
      named.push_back(font);
      // The length counts the font number, 2 bytes, the name's length byte and its characters: a
      // name of 6 characters gives 9.
      recordPictureOpcode(0x2C, static_cast<std::uint16_t>(name.bytes[0] + 3), font);
      writePictureBytes({name.bytes, name.bytes[0] + std::size_t{1}});
    }
  }
  recordChange(0x03, recorder.font, font);
}

/// How glyphs are to be fitted: four flags, of which only two ever change.
std::uint32_t presentGlyphState() {
  const std::uint8_t flags = globals().highlightModeFlags;
  std::uint32_t state = flags & 0x20 ? 0xFF00 : 0;
  if (flags & 0x10) state = (state | 0xFF) << 8;
  return (state | 0xFF) << 8 | 0xFF;
}

void recordTextState(PictureRecorder& recorder, const DrawingPort& port) {
  recordFont(recorder, port.font);
  recordChange(0x04, recorder.face, port.face);
  recordChange(0x05, recorder.textMode, recordableMode(recorder, port.textMode));
  recordChange(0x0D, recorder.textSize, port.textSize);
  recordChange(0x06, recorder.spaceExtra, port.spaceExtra);
  // The low 16 bits of the present state are ones whatever the flags, which the recorder's
  // starting value of 0x80808080 doesn't match, so the first text writes it. hasChanged has stored
  // the new value before it is used as the operand.
  if (recorder.version != pictureVersion1 && hasChanged(recorder.glyphState, presentGlyphState()))
    recordPictureOpcode(0x2E, std::uint16_t{4}, recorder.glyphState);
}

void recordTextFractions(PictureRecorder& recorder, const DrawingPort& port) {
  if (recorder.version == pictureVersion1 || !port.isColor()) return;
  // No recorded value is compared here: a fraction other than the centre is written again with
  // each text.
  if (port.color.penFraction != penInPixelCentre) recordPictureOpcode(0x15, port.color.penFraction);
  recordChange(0x16, recorder.characterExtra, port.color.characterExtra);
}

/// Near the last text, the way from there is enough.
void recordTextLocation(PictureRecorder& recorder, PointVH pen) {
  // From h 50 to h 80 on the same line, 0x29 with 30 is enough. Back to h 40 the distance is -10,
  // which doesn't survive the cast to an unsigned byte, so the whole point is written. Without any
  // movement 0x29 is written with 0, because the text needs an opcode to follow.
  const PointVH last = std::exchange(recorder.textLocation, pen);
  const int dh = pen.h - last.h, dv = pen.v - last.v;
  const auto right = static_cast<std::uint8_t>(dh), down = static_cast<std::uint8_t>(dv);
  if (dh != right || dv != down) {
    recordPictureOpcode(0x28, pen);
  } else if (dv == 0) {
    recordPictureOpcode(0x29, right);
  } else if (dh == 0) {
    recordPictureOpcode(0x2A, down);
  } else {
    recordPictureOpcode(0x2B, right, down);
  }
}

}  // namespace

// Each recording function calls this first and stops on false. It returns false without a
// recorder, after its memory ran out, while the pen is hidden more than once, or when writing the
// state failed.
bool recordChangedPortState() {
  PictureRecorder* const recorder = openRecorder();
  if (!recorder || recorder->length == 0) return false;
  const DrawingPort& port = *currentPort();
  constexpr std::int16_t hiddenByPicture = -1;
  // The open picture accounts for one level of hiding; anything lower has another cause.
  if (port.penVisibility < hiddenByPicture) return false;
  setDrawingError(noError);  // not every operation starts with a clear result, but writing does
  if (port.isColor() && port.color.extras) recordColorExtras(*recorder, **port.color.extras);
  // A clear bit means that the next operation is to highlight, which the picture must learn before
  // that operation.
  if (!(globals().highlightModeFlags & highlightUsedUp)) {
    recordPictureOpcode(0x1C);
    // One operation uses it up. While the pen shows, that is for the drawing to say.
    if (port.penVisibility < 0) globals().highlightModeFlags |= highlightUsedUp;
  }
  recordColors(*recorder, port);
  recordOrigin(*recorder, {port.portRect.top, port.portRect.left});
  recordClip(*recorder, port.clipRegion);
  return drawingError() == noError;
}

void writePictureRegion(ScanRegion** region) { writeWords(asHandle(region), (*region)->size); }

void recordRectangularShape(RectangularShape shape, ShapeVerb verb, const Rectangle& rect,
                            std::int16_t first, std::int16_t second) {
  constexpr int sameRectangle = 8;
  if (!recordChangedPortState()) return;
  recordVerbState(verb);
  PictureRecorder& recorder = *openRecorder();
  // The oval's size is state of its own and has to precede the shape's opcode. The point takes the
  // height first, hence the swapped order.
  if (shape == RectangularShape::roundRectangle)
    recordChange(0x0B, recorder.ovalSize, {second, first});
  // The verb is added to the shape's first opcode, and 8 more stands for the rectangle of the last
  // shape: an oval with verb 1 is 0x51 with its rectangle and 0x59 without.
  const int opcode = static_cast<int>(shape) + verb;
  if (hasChanged(recorder.lastRect, rect)) {
    recordPictureOpcode(static_cast<std::uint16_t>(opcode), rect);
  } else {
    recordPictureOpcode(static_cast<std::uint16_t>(opcode + sameRectangle));
  }
  // The angles follow either form of the opcode.
  if (shape == RectangularShape::arc) writePicture(first, second);
}

void recordPolygon(ShapeVerb verb, Polygon** polygon) {
  if (!recordChangedPortState()) return;
  recordVerbState(verb);
  recordPictureOpcode(0x70 + verb);
  writeWords(asHandle(polygon), (*polygon)->size);
}

void recordRegion(ShapeVerb verb, ScanRegion** region) {
  if (!recordChangedPortState()) return;
  recordVerbState(verb);
  recordPictureOpcode(0x80 + verb);
  writePictureRegion(region);
}

void recordLine(PointVH end) {
  if (!recordChangedPortState()) return;
  recordVerbState(frameShape);
  const PointVH start = currentPort()->penLocation;
  // Compares the end of the last recorded line with this start and stores the new end in one step.
  const bool goesOn = std::exchange(openRecorder()->lineEnd, end) == start;
  const int dh = end.h - start.h, dv = end.v - start.v;
  const auto right = static_cast<std::int8_t>(dh), down = static_cast<std::int8_t>(dv);
  const bool isShort = right == dh && down == dv;
  // 0x20 has both points, 0x21 the end only, 0x22 the start and a short distance, 0x23 the
  // distance only. Short means -128 to 127 each way: from h 10 to h 60 at the same height is 50,
  // 0.
  recordPictureOpcode(static_cast<std::uint16_t>(0x20 + goesOn + 2 * isShort));
  if (!goesOn) writePicture(start);
  if (isShort) {
    writePicture(right, down);
  } else {
    writePicture(end);
  }
}

void recordText(std::string_view text, PointVH numerator, PointVH denominator) {
  if (!recordChangedPortState()) return;
  PictureRecorder& recorder = *openRecorder();
  const DrawingPort& port = *currentPort();
  recordTextState(recorder, port);
  // Compared on its own line so that the numerator is stored even if the denominator has changed
  // and the condition below stops there.
  const bool sameNumerator = !hasChanged(recorder.textNumerator, numerator);
  if (hasChanged(recorder.textDenominator, denominator) || !sameNumerator)
    recordPictureOpcode(0x10, numerator, denominator);
  recordTextFractions(recorder, port);
  // This must stay the last state written: the length and the characters below are the rest of the
  // opcode that it chooses.
  recordTextLocation(recorder, port.penLocation);
  writePicture(static_cast<std::uint8_t>(text.size()));
  writePictureBytes({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

}  // namespace lumenfold
