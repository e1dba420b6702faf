// Playing pictures: opcode after opcode sets the port's state or goes to one of its procedures,
// with coordinates mapped from the picture's frame to the destination.

#include "drawing/pictures/picture_player.h"

#include <lumenfold/memory.h>
#include <lumenfold/pictures.h>
#include <lumenfold/transfers.h>

#include <algorithm>

#include "blit/rows/transfer_colors.h"
#include "drawing/pictures/picture_frame.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/screen/screen_access.h"
#include "drawing/text/fonts.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// The size word of 2 bytes and the frame of 8; the first opcode follows.
constexpr std::int32_t headerSize = 10;

// ---- State -------------------------------------------------------------------------------------

/// What playing shares with the procedures that it calls. They may play another picture.
struct Playback {
  RecordedPicture** picture;
  PicturePlayer* player;
};
Playback current{};

// Makes a picture the one being played and starts reading behind its header. When a procedure
// plays another picture in the middle of this one, the destructor returns the outer picture, its
// read position and its pattern origin, so that the outer loop goes on where it was.
class PlaybackScope {
 public:
  explicit PlaybackScope(const Playback& playback)
      : outer_(std::exchange(current, playback)),
        position_(std::exchange(drawingState().pictureReadPosition, headerSize)),
        origin_(std::exchange(drawingState().patternOrigin, {})) {}
  ~PlaybackScope() {
    current = outer_;
    drawingState().pictureReadPosition = position_;
    drawingState().patternOrigin = origin_;
  }
  PlaybackScope(const PlaybackScope&) = delete;

 private:
  Playback outer_;
  std::int32_t position_;
  PointVH origin_;
};

}  // namespace

// Null while no picture is being played.
PicturePlayer* currentPlayer() { return current.player; }

/// Gives the port a clean state and a clip region that is empty until the picture sets one.
bool PicturePlayer::preparePort() {
  // All that can be allocated in advance is allocated before the port is touched, so a failure
  // here leaves the port as it was.
  recordedClip_ = NewEmptyRegion();
  clip_ = NewEmptyRegion();
  const ErrorCode copied =
      port_.isColor() ? copyHandleContents(saved_.color.extras, &extras_) : noError;
  if (!recordedClip_ || !clip_ || copied != noError) {
    setDrawingError(memoryFullError);
    return false;
  }
  // From here on the destructor has to put the port back.
  prepared_ = true;
  // The player owns this region and the port only borrows it, so later changes to clip_ take
  // effect at once.
  port_.clipRegion = clip_;
  port_.penLocation = {};
  port_.penSize = scaled(penSize_);
  port_.penMode = patternCopy;
  port_.font = port_.textSize = 0;
  port_.face = 0;
  port_.textMode = sourceOr;
  port_.spaceExtra = 0;
  if (port_.isColor()) {
    // The saved port still refers to the patterns that were here. Emptying the fields first gives
    // playing its own patterns, which the destructor can dispose of without harming the caller's.
    for (const PatternField field : patternFields) pixelPatternOf(port_, field) = nullptr;
    // Highlight and operation colours of the picture go into this copy, not into the port's own
    // record.
    port_.color.extras = extras_;
    (*extras_)->operationColor = {};
    port_.color.characterExtra = 0;
    port_.color.penFraction = penInPixelCentre;
  }
  SetForeColorConstant(blackColor);
  SetBackColorConstant(whiteColor);
  setPatternField(port_, PatternField::pen, drawingGlobals().black);
  setPatternField(port_, PatternField::back, drawingGlobals().white);
  setPatternField(port_, PatternField::fill, drawingGlobals().black);
  // A field that is still null shows that its pattern couldn't be made.
  for (const PatternField field : patternFields)
    if (port_.isColor() && !pixelPatternOf(port_, field)) setDrawingError(memoryFullError);
  return !failed();
}

PicturePlayer::~PicturePlayer() {
  // The order matters. The patterns made for playing are disposed of while the port still names
  // them, then the saved port comes back, and only then do the regions and extras go that it had
  // borrowed.
  if (prepared_) {
    if (port_.isColor())
      for (const PatternField field : patternFields)
        DisposePixelPattern(pixelPatternOf(port_, field));
    port_ = saved_;
    // This is the port's own record again; its operation colour is left at zero, not at its
    // earlier value.
    if (port_.isColor()) (*port_.color.extras)->operationColor = {};
  }
  for (ScanRegion** region : {recordedClip_, clip_})
    if (region) DisposeRegionHandle(region);
  destroyRecord(extras_);
}

// ---- Opcodes -----------------------------------------------------------------------------------

static constexpr std::uint16_t endOfPicture = 0xFF;

std::uint16_t PicturePlayer::readOpcode() {
  // An opcode that was read too far ahead and given back comes before anything in the data.
  if (givenBack_) return *std::exchange(givenBack_, std::nullopt);
  if (version_ == 1) return readPicture<std::uint8_t>();
  // Past version 1 opcodes are two bytes at even offsets. Data that ends at 45 is followed by one
  // filler byte, and the next opcode is at 46.
  if (drawingState().pictureReadPosition % 2 != 0) skipPictureData(1);
  return readPicture<std::uint16_t>();
}

ErrorCode PicturePlayer::play() {
  if (!preparePort()) return drawingError();
  while (!failed()) {
    const std::uint16_t opcode = readOpcode();
    if (failed() || opcode == endOfPicture) break;
    run(opcode);
  }
  // An error that shouldn't stop playing waits in errorAtEnd_ and is reported only if nothing
  // worse happened.
  return failed() ? drawingError() : errorAtEnd_;
}

// Sorts opcodes by range, each test relying on those above it. Opcodes that aren't drawn still
// have to consume exactly their data, or the next opcode would be read from the wrong place.
void PicturePlayer::run(std::uint16_t opcode) {
  constexpr auto skipCounted = [] { skipPictureData(readPicture<std::uint16_t>()); };
  if (opcode > 0xFF) return passOpcode(opcode);
  if (opcode < 0x20) return setPortState(opcode);
  if (opcode < 0x24) return drawLine(opcode);
  if (opcode >= 0x28 && opcode < 0x2C) return passText(opcode);
  if (opcode == 0x2C) return readFontName();
  if (opcode < 0x30) return skipCounted();  // among them line justification and glyph state
  if (opcode < 0x70) return drawRectangular(opcode);
  constexpr std::uint16_t sameShape = 8;  // without data; polygons and regions have none
  // Covers 0x78 to 0x7F and 0x88 to 0x8F. Rectangular shapes are dealt with earlier because their
  // forms with this bit do draw, using the last rectangle.
  if (opcode < 0x90 && opcode & sameShape) return;
  if (opcode < 0x80) return drawPolygon(opcode);
  if (opcode < 0x90) return drawRegion(opcode);
  switch (opcode) {
    case 0x90:
    case 0x91:
    case 0x98:
    case 0x99:
    case 0x9A:
    case 0x9B:
      return drawBits(opcode >= 0x9A, opcode & 1);
    case 0xA0:
    case 0xA1:
      return passComment(opcode & 1);
  }
  // From 0xE0 on the length has 32 bits.
  if (opcode >= 0xE0) return skipPictureData(readPicture<std::uint32_t>());
  // 0xB0 to 0xCF have no data at all; the rest that gets here has a 16-bit length.
  if (opcode < 0xB0 || opcode >= 0xD0) skipCounted();
}

void PicturePlayer::readVersion() {
  version_ = readPicture<std::uint8_t>();
  // A first byte of 1 is the whole version. Otherwise a second byte follows, so 0x02 and 0xFF give
  // 0x02FF, and readOpcode takes two-byte opcodes from then on.
  if (version_ != 1)
    version_ = static_cast<std::uint16_t>(version_ << 8 | readPicture<std::uint8_t>());
}

void PicturePlayer::setPortState(std::uint16_t opcode) {
  const auto mode = [this] {
    const auto stored = readPicture<std::uint16_t>();
    // A port without colour and without its own procedures gets a boolean mode. Procedures of the
    // port's own see the number as recorded.
    return port_.isColor() || port_.procedures ? stored : booleanMode(stored);
  };
  switch (opcode) {
    case 0x01:
      return setClip();
    case 0x02:
    case 0x09:
    case 0x0A: {
      const auto pattern = readPicture<BitPattern8>();
      const PatternField field = opcode == 0x02   ? PatternField::back
                                 : opcode == 0x09 ? PatternField::pen
                                                  : PatternField::fill;
      // A pattern that couldn't be read completely must not replace the present one.
      if (failed()) return;
      setPattern(field, nullptr);
      return setPatternField(port_, field, pattern);
    }
    case 0x03:
      return setFont();
    case 0x04:
      port_.face = readPicture<std::uint8_t>();
      return;
    case 0x05:
      port_.textMode = mode();
      return;
    case 0x06:
      port_.spaceExtra = readPicture<FixedPoint>();
      return;
    case 0x07:
      // The size is kept in the picture's units as well as scaled for the port.
      port_.penSize = scaled(penSize_ = readPicture<PointVH>());
      return;
    case 0x08:
      port_.penMode = mode();
      return;
    case 0x0B:
      // Scaled when it is read and kept for all round rectangles that follow.
      ovalSize_ = scaled(readPicture<PointVH>());
      return;
    case 0x0C:
      return moveOrigin();
    case 0x0D:
      port_.textSize = readPicture<std::uint16_t>();
      return;
    case 0x10:
      textNumerator_ = readPicture<PointVH>();
      textDenominator_ = readPicture<PointVH>();
      return;
    case 0x11:
      return readVersion();
    case 0x12:
      return readPixelPattern(PatternField::back);
    case 0x13:
      return readPixelPattern(PatternField::pen);
    case 0x14:
      return readPixelPattern(PatternField::fill);
    case 0x15:
      // Holds for the next text only, as passText resets it.
      penFraction_ = readPicture<std::uint16_t>();
      return;
    case 0x16: {
      // Read on every port, since the value has to be consumed even where it has no use.
      const auto extra = readPicture<std::int16_t>();
      if (port_.isColor()) port_.color.characterExtra = extra;
      return;
    }
    default:
      return setColor(opcode);
  }
}

void PicturePlayer::setColor(std::uint16_t opcode) {
  // Opcodes with no branch here have no data and change nothing.
  if (opcode == 0x0E || opcode == 0x0F) {
    const auto constant = readPicture<std::int32_t>();
    if (!failed())
      (opcode == 0x0E ? SetForeColorConstant.enter : SetBackColorConstant.enter)(constant);
  } else if (opcode == 0x1C) {
    globals().highlightModeFlags &= static_cast<std::uint8_t>(~highlightUsedUp);
  } else if (opcode == 0x1E) {
    if (port_.isColor()) (*extras_)->highlightColor = globals().highlightColor;
  } else if (opcode >= 0x1A) {
    // Only 0x1A, 0x1B, 0x1D and 0x1F get here. The colour is read before the port is asked for
    // colour support, so that the read position is right on every port.
    const auto color = readPicture<RGBTriple>();
    if (failed()) return;
    if (opcode == 0x1A) SetForegroundRGB(&color);
    if (opcode == 0x1B) SetBackgroundRGB(&color);
    if (opcode == 0x1D && port_.isColor()) (*extras_)->highlightColor = color;
    if (opcode == 0x1F && port_.isColor()) (*extras_)->operationColor = color;
  }
}

// ---- Clip and origin ---------------------------------------------------------------------------

void PicturePlayer::applyClip() {
  // Starts each time from the region as recorded, in picture coordinates. Mapping the previous
  // result again would add up rounding and use a frame that may have moved. The last step keeps
  // the picture within the clip region that the port had before playing.
  CopyRegion(recordedClip_, clip_);
  if (!failed()) MapRegionBetweenRects(clip_, &frame_, &destination_);
  if (!failed()) IntersectRegions(clip_, saved_.clipRegion, clip_);
}

void PicturePlayer::setClip() {
  ScanRegion** const region = readPictureRegion();
  if (!region) return;
  // The player takes over the new region and disposes of the one it replaces.
  DisposeRegionHandle(std::exchange(recordedClip_, region));
  applyClip();
}

void PicturePlayer::moveOrigin() {
  const auto dh = readPicture<std::int16_t>(), dv = readPicture<std::int16_t>();
  if (failed()) return;
  // The frame moves while the destination stays. After a dh of 10 a frame that began at 0 begins
  // at 10, and a point at 10 lands on the destination's left edge.
  frame_ = offset(frame_, dh, dv);
  // Patterns shift along with the coordinates; PlaybackScope restores the origin after the
  // picture.
  PointVH& origin = drawingState().patternOrigin;
  origin.h = static_cast<std::int16_t>(origin.h + dh);
  origin.v = static_cast<std::int16_t>(origin.v + dv);
  applyClip();
}

// ---- Lines and shapes --------------------------------------------------------------------------

void PicturePlayer::drawLine(std::uint16_t opcode) {
  // 0x20 has two points, 0x21 only the end, 0x22 a start and two signed byte distances, 0x23 only
  // the distances. Where the start is missing, the line goes on from the last end.
  const bool goesOn = opcode & 1, isShort = opcode & 2;
  const PointVH start = goesOn ? lineEnd_ : readPicture<PointVH>();
  if (isShort) {
    const auto dh = readPicture<std::int8_t>(), dv = readPicture<std::int8_t>();
    // The distances are stored horizontal first, but a point takes the vertical one first.
    lineEnd_ = {static_cast<std::int16_t>(start.v + dv), static_cast<std::int16_t>(start.h + dh)};
  } else {
    lineEnd_ = readPicture<PointVH>();
  }
  // The line procedure gets only the end; the start is where the pen stands. lineEnd_ itself stays
  // unmapped, since the next line may add to it.
  port_.penLocation = mapped(start);
  if (!failed()) callPort<&DrawingProcRecord::line>(mapped(lineEnd_));
}

void PicturePlayer::drawRectangular(std::uint16_t opcode) {
  constexpr std::uint16_t sameRectangle = 8;
  // All shapes share the last rectangle, so 0x30 with a rectangle followed by 0x59 draws an oval
  // in the same place. It is kept in picture coordinates because the origin may move in between.
  if (!(opcode & sameRectangle)) lastRect_ = readPicture<Rectangle>();
  const int shape = opcode >> 4;
  std::int16_t start = 0, arc = 0;
  // The angles follow even when the rectangle is the last one.
  if (shape == 6) {
    start = readPicture<std::int16_t>();
    arc = readPicture<std::int16_t>();
  }
  const auto verb = static_cast<std::uint8_t>(opcode & 7);
  // Tested after reading, so that an opcode with an undefined verb still consumes its data.
  if (failed() || verb > fillShape) return;
  const Rectangle rect = mapped(lastRect_);
  if (shape == 3) callPort<&DrawingProcRecord::rectangle>(verb, &rect);
  if (shape == 4)
    callPort<&DrawingProcRecord::roundRectangle>(verb, &rect, ovalSize_.h, ovalSize_.v);
  if (shape == 5) callPort<&DrawingProcRecord::oval>(verb, &rect);
  if (shape == 6) callPort<&DrawingProcRecord::arc>(verb, &rect, start, arc);
}

void PicturePlayer::drawPolygon(std::uint16_t opcode) {
  Polygon** const polygon = readPicturePolygon();
  if (!polygon) return;
  // Maps the polygon in place; it was read for this opcode alone and is destroyed below whether or
  // not it is drawn.
  MapPolygonBetweenRects(polygon, &frame_, &destination_);
  const auto verb = static_cast<std::uint8_t>(opcode & 7);
  if (verb <= fillShape) callPort<&DrawingProcRecord::polygon>(verb, polygon);
  DestroyHandle(asHandle(polygon));
}

void PicturePlayer::drawRegion(std::uint16_t opcode) {
  ScanRegion** const region = readPictureRegion();
  if (!region) return;
  MapRegionBetweenRects(region, &frame_, &destination_);
  const auto verb = static_cast<std::uint8_t>(opcode & 7);
  // Mapping a region can fail too, and then it isn't drawn but still destroyed.
  if (!failed() && verb <= fillShape) callPort<&DrawingProcRecord::region>(verb, region);
  DestroyHandle(asHandle(region));
}

// ---- Text: only the pen follows it -------------------------------------------------------------

void PicturePlayer::setFont() {
  const auto recorded = readPicture<std::uint16_t>();
  // Numbers that readFontName has paired with a local font are replaced, others are used as
  // recorded. A name therefore has to come before the font opcode that needs it.
  const auto known = std::ranges::find(fonts_, recorded, &decltype(fonts_)::value_type::first);
  port_.font = known == fonts_.end() ? recorded : known->second;
}

void PicturePlayer::readFontName() {
  // The whole counted block is read first, so the next opcode is found however long the name
  // inside claims to be.
  std::vector<std::uint8_t> data(readPicture<std::uint16_t>());
  readPictureData(data.data(), static_cast<std::int32_t>(data.size()));
  if (failed()) return;
  BigEndianReader in(data);
  const auto recorded = in.u16();
  const std::size_t length = in.u8();
  const auto name = in.take(std::min(length, in.remaining()));
  if (name.empty()) return;
  const auto local = static_cast<std::uint16_t>(
      findFontNumber({reinterpret_cast<const char*>(name.data()), name.size()}));
  // An entry is needed only for a number other than 0 that differs from the recorded one. If a
  // recorded number comes twice, setFont finds the first entry.
  if (local != 0 && local != recorded) fonts_.emplace_back(recorded, local);
}

/// A 16.16 coordinate in the destination.
static FixedPoint mapFixed(FixedPoint c, int from, int fromSize, int to, int toSize) {
  // An empty source gives no scale, so the coordinate stays as it is.
  if (fromSize <= 0) return c;
  const std::int64_t distance = std::int64_t{c} - from * std::int64_t{fixedOne};
  // The ratio is a 16.16 number too. For c = 10.5, a source from 0 of size 100 and a destination
  // from 20 of size 200, it is 2.0 and the result is 20 + 21 = 41.
  const std::int64_t ratio = toSize * std::int64_t{fixedOne} / fromSize;
  // Both have up to 32 bits.
  const std::uint64_t product =
      static_cast<std::uint64_t>(std::abs(distance)) * static_cast<std::uint64_t>(ratio);
  // Rounds to the nearest step. The sign is put back afterwards, so distances to either side of
  // the origin round alike.
  const auto scaled = static_cast<std::int64_t>((product + 0x8000) >> 16);
  return static_cast<FixedPoint>(to * std::int64_t{fixedOne} + (distance < 0 ? -scaled : scaled));
}

void PicturePlayer::passText(std::uint16_t opcode) {
  // Taken and reset in one step, so the text after this one starts in the pixel centre unless it
  // brings its own fraction.
  const std::uint16_t fraction = std::exchange(penFraction_, penInPixelCentre);
  PointVH& at = textLocation_;
  // 0x28 gives a full location. 0x29 moves the last one across, 0x2A down, and 0x2B across and
  // then down, by unsigned bytes of up to 255.
  if (opcode == 0x28) at = readPicture<PointVH>();
  const auto advance = [](std::int16_t& c) {
    c = static_cast<std::int16_t>(c + readPicture<std::uint8_t>());
  };
  if (opcode & 1) advance(at.h);
  if (opcode == 0x2A || opcode == 0x2B) advance(at.v);
  // As long as the length byte can ask for.
  char text[UINT8_MAX];
  const auto length = readPicture<std::uint8_t>();
  readPictureData(text, length);
  movePenToText(fraction);
  // Only the one port that keeps text gets the characters; for others they are read to move past
  // them.
  if (&port_ == portThatKeepsText && !failed())
    recordText({text, length}, textNumerator_, textDenominator_);
  globals().highlightModeFlags |= highlightUsedUp;  // as drawn text does
}

void PicturePlayer::movePenToText(std::uint16_t fraction) {
  const PointVH at = textLocation_;
  // These pens have whole coordinates only.
  if (version_ == 1 || !port_.isColor()) {
    port_.penLocation = mapped(at);
    return;
  }
  const FixedPoint v = mapFixed(at.v * fixedOne + penInPixelCentre, frame_.top, heightOf(frame_),
                                destination_.top, heightOf(destination_));
  const FixedPoint h = mapFixed(at.h * fixedOne + fraction, frame_.left, widthOf(frame_),
                                destination_.left, widthOf(destination_));
  // Splits the mapped position: an h of 41.25 puts the pen at 41 and leaves 0x4000 as its
  // fraction.
  port_.penLocation = {static_cast<std::int16_t>(v >> 16), static_cast<std::int16_t>(h >> 16)};
  port_.color.penFraction = static_cast<std::uint16_t>(h);
}

// ---- Comments and everything else --------------------------------------------------------------

void PicturePlayer::passComment(bool hasData) {
  const auto kind = readPicture<std::int16_t>();
  if (!hasData) {
    if (!failed()) callPort<&DrawingProcRecord::pictureComment>(kind, 0, nullptr);
    return;
  }
  const auto size = readPicture<std::uint16_t>();
  const Handle data = AllocateHandle(size);
  if (!data) {
    skipPictureData(size);
    return setDrawingError(memoryFullError);
  }
  {
    // Locked only while it is filled; the block ends the lock before the procedure gets the
    // handle.
    const LockedHandle locked(data);
    readPictureData(*data, size);
  }
  if (!failed())
    callPort<&DrawingProcRecord::pictureComment>(kind, static_cast<std::int16_t>(size), data);
  // The data belongs to the player, so a comment procedure has to copy what it wants to keep.
  DestroyHandle(data);
}

void PicturePlayer::passOpcode(std::uint16_t opcode) {
  // Only a colour port's procedures have the longer record with pictureOpcode, so the cast depends
  // on isColor().
  const auto* const own =
      port_.isColor() ? static_cast<const ColorDrawingProcRecord*>(port_.procedures) : nullptr;
  // A colour port that leaves the entry null gets the default procedure.
  const ColorDrawingProcRecord& record =
      own && own->pictureOpcode ? *own : drawingState().procedures;
  record.pictureOpcode(&frame_, &destination_, opcode, version_);
}

namespace {

void standardPictureOpcode(Rectangle*, const Rectangle*, std::uint16_t opcode, std::uint16_t) {
  constexpr std::uint16_t headerOpcode = 0x0C00;
  constexpr std::int16_t extendedHeader = -2;
  // The header has 2 + 10 + 8 + 4 = 24 bytes, as many as the rule for opcodes below 0x8000 gives
  // for 0x0C00. All are consumed, whatever the version.
  if (opcode == headerOpcode) {
    const auto version = readPicture<std::int16_t>();
    skipPictureData(10);
    const auto source = readPicture<Rectangle>();
    skipPictureData(4);
    // Only the extended version has a source rectangle here, which then replaces the frame for all
    // later mapping.
    if (drawingError() == noError && version == extendedHeader && current.player)
      current.player->setFrame(source);
  } else if (opcode < 0x8000) {
    // The high byte counts words of data: 0x0100 has 2 bytes and 0x7F00 has 254. Opcodes from
    // 0x8000 to 0x80FF have none.
    skipPictureData(opcode >> 8 << 1);
  } else if (opcode >= 0x8100) {
    skipPictureData(readPicture<std::uint32_t>());
  }
}

// ---- Operations --------------------------------------------------------------------------------

/// A client's own procedure may supply more than the handle holds; this one can't.
void standardGetPictureData(void* destination, std::int16_t count) {
  if (!current.picture || count <= 0) return;
  const auto picture = bytesOf(asHandle(current.picture));
  // Computed in 64 bits, so that adding the count can't overflow. A request that goes past the end
  // copies nothing, and the read position isn't moved here.
  const std::int64_t start = drawingState().pictureReadPosition;
  if (start < 0 || start + count > static_cast<std::int64_t>(picture.size()))
    return setDrawingError(endOfFileError);
  std::memcpy(destination, picture.data() + start, static_cast<std::size_t>(count));
}

void playPictureInRect(RecordedPicture** picture, const Rectangle* destination) {
  DrawingPort* const port = currentPort();
  const auto bytes = bytesOf(asHandle(picture));
  if (!port || bytes.size() < headerSize) return;
  const Rectangle frame = storedPictureFrame(bytes);
  // An empty frame couldn't be scaled to the destination, and an empty destination would show
  // nothing.
  if (isEmpty(*destination) || isEmpty(frame)) return;
  const ScreenAccessScope access;
  ErrorCode result;
  {
    const LockedHandle locked(asHandle(picture));
    PicturePlayer player(*port, frame, *destination);
    // Declared after the player because it points to it. On leaving, the outer playback is
    // restored first, then the port, and the picture is unlocked last.
    const PlaybackScope scope({picture, &player});
    result = player.play();
  }
  // Set after the player has put the port back, so that its cleaning up can't change the error
  // that the caller sees.
  setDrawingError(result);
}

constexpr Implementation operations[] = {
    implements<PlayPictureInRect, clearing<playPictureInRect>>(),
    implements<StandardGetPictureData, clearing<standardGetPictureData>>(),
};
const OperationList picturePlayingOperations{operations};

}  // namespace

// passOpcode calls the default record's pictureOpcode without a test for null, so a record that
// serves as the default needs these entries.
void installPictureProcedures(ColorDrawingProcRecord& procedures) {
  procedures.pictureComment = StandardPictureComment;
  procedures.getPictureData = StandardGetPictureData;
  procedures.putPictureData = StandardPutPictureData;
  procedures.pictureOpcode = standardPictureOpcode;
}

}  // namespace lumenfold
