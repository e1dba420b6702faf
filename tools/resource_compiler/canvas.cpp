/*
 * Reads images that a source paints in rows of shades, and keeps the named ones as pieces for
 * later images. readCanvas follows the words in the braces with a brush, and paint puts each row
 * on the canvas, which grows as needed. A piece is painted by the same path, row by row, and must
 * have been read before it is named. Cells that nothing has painted stay marked as such, so what
 * lies below a piece shows through them.
 */
#include "canvas.h"

#include <optional>

namespace lumenfold::resource_compiler {
namespace {

// Limits each number that is read, not the canvas: a row that begins at 1000 still makes it wider.
constexpr int largestSide = 1000;

struct Brush {
  int x = 0, y = 0;
  std::optional<int> ink;
};

void paint(Canvas& canvas, const Brush& brush, int y, const std::vector<int>& row) {
  canvas.growTo(brush.x + static_cast<int>(row.size()), y + 1);
  // Taken only after growing, which can move the rows in memory.
  int* pixel = canvas.rows[y].data() + brush.x;
  for (const int shade : row) {
    int& target = *pixel++;
    if (shade == Canvas::unpainted) continue;
    const int below = std::max(target, 0), all = Canvas::darkest;
    // With ink, the shade says how much of the ink covers what is below, rounded to the nearest:
    // ink 10 at shade 8 over 4 gives (4 * 7 + 10 * 8 + 7) / 15 = 7. Without ink, the shade
    // replaces it.
    target = brush.ink ? (below * (all - shade) + *brush.ink * shade + all / 2) / all : shade;
  }
}

std::vector<int> readRow(SourceReader& in) {
  const int line = in.peek().line;
  std::vector<int> row;
  for (const char digit : in.text()) {
    // The dot comes first, so that taking away 1 makes it -1, which is unpainted, and makes 0 to f
    // the shades 0 to 15.
    const std::size_t place = std::string_view(".0123456789abcdef").find(digit);
    if (place == std::string_view::npos) in.fail("a row has only 0 to 9, a to f and dots", line);
    row.push_back(static_cast<int>(place) - 1);
  }
  return row;
}

const Canvas& readPieceName(SourceReader& in, const Pieces& pieces) {
  const int line = in.peek().line;
  const std::string name = in.word();
  const auto piece = pieces.find(name);
  if (piece == pieces.end()) in.fail("there is no piece called " + name, line);
  return piece->second;
}

}  // namespace

// Never shrinks. Each row is brought to the full width, so all rows stay equally long.
void Canvas::growTo(int newWidth, int newHeight) {
  width = std::max(width, newWidth);
  rows.resize(std::max(height(), newHeight));
  for (std::vector<int>& row : rows) row.resize(width, unpainted);
}

Canvas readCanvas(SourceReader& in, const Pieces& pieces) {
  const auto length = [&in] { return static_cast<int>(in.number(0, largestSide)); };
  Canvas canvas;
  Brush brush;
  in.open();
  while (!in.skip(Token::Kind::close)) {
    if (in.skip("at")) {
      // Braces fix the order, x before y. This also makes a new brush without ink, so ink must be
      // set after the place.
      brush = {length(), length()};
    } else if (in.skip("ink")) {
      brush.ink = static_cast<int>(in.number(0, Canvas::darkest));
    } else if (in.skip("size")) {
      // Read on its own, because the order in which arguments are evaluated is not fixed.
      const int width = length();
      canvas.growTo(width, length());
    } else if (in.skip("depth")) {
      const int line = in.peek().line;
      canvas.depth = length();
      if (canvas.depth != 1 && canvas.depth != 4) in.fail("the depth is 1 or 4", line);
    } else if (const bool repeats = in.skip("times"); repeats || in.sees(Token::Kind::text)) {
      // The row is read even if the count is 0. Each repetition moves the brush down by one row.
      int count = repeats ? length() : 1;
      for (const std::vector<int> row = readRow(in); count > 0; --count)
        paint(canvas, brush, brush.y++, row);
    } else {
      // A copy, so a piece leaves the brush where it was, and several can be laid over each other.
      int y = brush.y;
      for (const std::vector<int>& row : readPieceName(in, pieces).rows)
        paint(canvas, brush, y++, row);
    }
  }
  return canvas;
}

void readPiece(SourceReader& in, Pieces& pieces) {
  const int line = in.peek().line;
  const std::string name = in.word();
  // The canvas is read before the name is entered, so a piece can't contain itself.
  if (!pieces.emplace(name, readCanvas(in, pieces)).second)
    in.fail("there is a piece called " + name + " already", line);
}

}  // namespace lumenfold::resource_compiler
