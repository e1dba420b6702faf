// The player of pictures: what it keeps between opcodes, and how each kind of opcode is carried
// out.
#pragma once

#include <lumenfold/shapes.h>

#include <optional>
#include <utility>
#include <vector>

#include "drawing/geometry/mapping.h"
#include "drawing/pictures/picture_reader.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

/// Plays a picture into a port, which is as it was when the player has gone.
class PicturePlayer {
 public:
  PicturePlayer(DrawingPort& port, const Rectangle& frame, const Rectangle& destination)
      : port_(port), frame_(frame), destination_(destination) {}
  ~PicturePlayer();
  PicturePlayer(const PicturePlayer&) = delete;

  ErrorCode play();
  void setFrame(const Rectangle& frame) {
    frame_ = frame;
    port_.penSize = scaled(penSize_);
  }

  // For the procedures of further opcodes
  std::uint16_t readOpcode();
  /// The next readOpcode answers it again.
  void giveBack(std::uint16_t opcode) { givenBack_ = opcode; }
  /// The play goes on, and ends with this error unless another comes.
  void failAtEnd(ErrorCode error) { errorAtEnd_ = error; }

 private:
  static bool failed() { return drawingError() != noError; }
  bool preparePort();
  void run(std::uint16_t opcode);
  void setPortState(std::uint16_t opcode);
  void setColor(std::uint16_t opcode);
  void setClip();
  void applyClip();
  void moveOrigin();
  void setPattern(PatternField field, PixelPattern** pattern);
  void readPixelPattern(PatternField field);
  void setFont();
  void readFontName();
  void readVersion();

  void drawLine(std::uint16_t opcode);
  void drawRectangular(std::uint16_t opcode);
  void drawPolygon(std::uint16_t opcode);
  void drawRegion(std::uint16_t opcode);
  void passText(std::uint16_t opcode);
  void movePenToText(std::uint16_t fraction);
  void drawBits(bool hasPlaceholder, bool hasMask);
  void passComment(bool hasData);
  void passOpcode(std::uint16_t opcode);

  Rectangle mapped(const Rectangle& r) const { return mapRectangle(r, frame_, destination_); }
  PointVH mapped(PointVH p) const { return mapPoint(p, frame_, destination_); }
  PointVH scaled(PointVH size) const {
    ScalePoint(&size, &frame_, &destination_);
    return size;
  }
  template <auto Procedure, typename... Arguments>
  void callPort(Arguments... arguments) const {
    procedureOf<Procedure>(port_)(arguments...);
  }

  DrawingPort& port_;
  const DrawingPort saved_ = port_;
  Rectangle frame_;
  const Rectangle destination_;
  ScanRegion** recordedClip_ = nullptr;  // the last clip region, in the picture's coordinates
  ScanRegion** clip_ = nullptr;
  ColorPortExtras** extras_ = nullptr;
  bool prepared_ = false;

  std::uint16_t version_ = 1;
  std::optional<std::uint16_t> givenBack_;
  ErrorCode errorAtEnd_ = noError;
  Rectangle lastRect_{};
  PointVH penSize_{1, 1};  // as recorded
  PointVH textNumerator_{1, 1}, textDenominator_{1, 1};
  PointVH lineEnd_{}, textLocation_{}, ovalSize_{};
  std::uint16_t penFraction_ = penInPixelCentre;
  std::vector<std::pair<std::uint16_t, std::uint16_t>> fonts_;  // recorded number, number here
};

/// Of the picture that is being played, or null.
PicturePlayer* currentPlayer();

/// No player draws text. The one that plays into this port hands it to the port's open picture.
inline const DrawingPort* portThatKeepsText = nullptr;

}  // namespace lumenfold
