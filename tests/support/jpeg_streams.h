// JPEG streams made and read by libjpeg, the yardstick for that standard.
#pragma once

#include <lumenfold/memory.h>
#include <lumenfold/sample_descriptions.h>

#include <cstdio>
#include <cstdlib>
#include <functional>

#include "support/test_images.h"

// It needs <cstdio> before it.
#include <jpeglib.h>

namespace lumenfold {

struct JpegOptions {
  int quality = 85;
  // 0x22 is 2 across and 2 down. There may be no more entries than the stream has components.
  std::vector<int> sampling{0x22, 0x11, 0x11};  // of each component, across and down; one is grey
  bool progressive = false;
  int restartInterval = 0;
  std::function<void(jpeg_compress_struct&)> adjust;
};

inline std::vector<std::uint8_t> jpegOf(const TestImage& image, const JpegOptions& options = {}) {
  jpeg_compress_struct writer;
  jpeg_error_mgr errors;
  // The error handler has to be set before the compressor is created, as creation can already
  // report errors. The standard one ends the program on a fatal error.
  writer.err = jpeg_std_error(&errors);
  jpeg_create_compress(&writer);
  // Null and zero make libjpeg allocate the buffer itself and enlarge it as needed; it is then
  // ours to free.
  unsigned char* memory = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&writer, &memory, &size);
  writer.image_width = image.width;
  writer.image_height = image.height;
  writer.input_components = 4;
  // A pixel 0x00RRGGBB lies in little-endian memory as blue, green, red and an unused byte. The
  // defaults below depend on this colour space, so it is set before them.
  writer.in_color_space = JCS_EXT_BGRX;
  jpeg_set_defaults(&writer);
  // This resets the components and their sampling factors, so it must come before the loop that
  // sets those.
  if (options.sampling.size() == 1) jpeg_set_colorspace(&writer, JCS_GRAYSCALE);
  jpeg_set_quality(&writer, options.quality, TRUE);
  for (std::size_t i = 0; i < options.sampling.size(); ++i) {
    writer.comp_info[i].h_samp_factor = options.sampling[i] >> 4;
    writer.comp_info[i].v_samp_factor = options.sampling[i] & 15;
  }
  if (options.progressive) jpeg_simple_progression(&writer);
  writer.restart_interval = options.restartInterval;
  // Called last before the start, so it can override each setting made above.
  if (options.adjust) options.adjust(writer);
  jpeg_start_compress(&writer, TRUE);
  for (int y = 0; y < image.height; ++y) {
    // libjpeg's row type isn't const, but the compressor only reads the row.
    auto row =
        reinterpret_cast<JSAMPROW>(const_cast<std::uint32_t*>(&image.pixels[y * image.width]));
    jpeg_write_scanlines(&writer, &row, 1);
  }
  jpeg_finish_compress(&writer);
  jpeg_destroy_compress(&writer);
  // libjpeg sets `memory` and `size` to their final values when it finishes, so the copy is made
  // after that and before the buffer is freed.
  std::vector<std::uint8_t> stream(memory, memory + size);
  std::free(memory);
  return stream;
}

/// A stream whose header has been read.
struct JpegReader : jpeg_decompress_struct {
  explicit JpegReader(const std::vector<std::uint8_t>& stream) {
    err = jpeg_std_error(&errors);
    jpeg_create_decompress(this);
    // The bytes are not copied: the vector must outlive the reader, so don't pass a temporary.
    jpeg_mem_src(this, stream.data(), stream.size());
    jpeg_read_header(this, TRUE);
  }
  ~JpegReader() { jpeg_destroy_decompress(this); }

  /// With the exact transform and repeated chroma. The unused byte of a pixel is all ones.
  void readInto(TestImage& image) {
    // Reading the header chose defaults for these settings; they are replaced before decompression
    // starts, when they take effect.
    out_color_space = JCS_EXT_BGRX;
    dct_method = JDCT_ISLOW;
    do_fancy_upsampling = FALSE;
    jpeg_start_decompress(this);
    std::vector<JSAMPROW> rows;
    // The image needs the stream's width and at least its height, since each output line is
    // written through one of these pointers.
    for (int y = 0; y < image.height; ++y)
      rows.push_back(reinterpret_cast<JSAMPROW>(&image.at(0, y)));
    // One call may give fewer lines than were asked for, so this goes on from `output_scanline`
    // until all are there, as finishing requires.
    while (output_scanline < output_height)
      jpeg_read_scanlines(this, &rows[output_scanline], output_height - output_scanline);
    jpeg_finish_decompress(this);
  }
  TestImage image() {
    TestImage all(image_width, image_height);
    readInto(all);
    // Clears the unused byte, so that pixels compare as plain 0xRRGGBB.
    for (std::uint32_t& pixel : all.pixels) pixel &= 0xFFFFFF;
    return all;
  }

  jpeg_error_mgr errors;
};

inline constexpr FourCharacterCode jpegType = "jpeg"_4cc;

/// The caller's.
inline ImageDescription** describeJpeg(int width, int height, std::size_t size,
                                       FourCharacterCode type = jpegType, int depth = 24) {
  // Fields not named below become zero. Width and height must fit in 16 signed bits. Depth 40
  // names colour table 40, and other depths get -1.
  auto** const description =
      reinterpret_cast<ImageDescription**>(AllocateClearedHandle(sizeof(ImageDescription)));
  **description = {.size = sizeof(ImageDescription),
                   .codecType = type,
                   .spatialQuality = 512,
                   .width = static_cast<std::int16_t>(width),
                   .height = static_cast<std::int16_t>(height),
                   .horizontalResolution = 72 * fixedOne,
                   .verticalResolution = 72 * fixedOne,
                   .dataSize = static_cast<std::int32_t>(size),
                   .frameCount = 1,
                   .depth = static_cast<std::int16_t>(depth),
                   .colorTableId = static_cast<std::int16_t>(depth == 40 ? 40 : -1)};
  return description;
}

}  // namespace lumenfold
