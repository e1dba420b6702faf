// The screen's pixels where only the window system reaches them. Drawing works on them row by row,
// through a bitmap of one row; plain copies are the window system's own.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumenfold {

struct PixelMapDescriptor;
struct Rectangle;
struct TransferRequest;

/// Canonical words of a row, counted from its beginning; rows from the screen's top. What lies
/// outside the screen reads as 0 and isn't written.
void readWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                     std::uint32_t* words);
void writeWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                      const std::uint32_t* words);
void fillWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                     std::uint32_t value);
/// The same with a rectangle in the map's coordinates, at once.
void fillWindowRectangle(const PixelMapDescriptor& map, const Rectangle& rect, std::uint32_t word);
void invertWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                       std::uint32_t bits);
/// Changes the bits of the mask.
void writeWindowWord(const PixelMapDescriptor& map, int row, int word, std::uint32_t value,
                     std::uint32_t mask);

/// Answers whether the window system has done the whole copy.
bool transferThroughWindowSystem(const TransferRequest& request);

void closeWindowPixels();

}  // namespace lumenfold
