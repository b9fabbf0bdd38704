#include "recording/GrayJpeg.h"

#include <jpeglib.h>

#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <memory>
#include <stdexcept>

namespace qm {
namespace {

constexpr int kQuality = 50;

/// By default libjpeg ends the process when something is wrong. Here it jumps back instead, so what runs
/// between `setjmp` and the jump must not own anything.
struct Errors : jpeg_error_mgr {
  Errors() {
    jpeg_std_error(this);
    error_exit = [](j_common_ptr info) {
      auto& errors = *static_cast<Errors*>(info->err);
      errors.format_message(info, errors.message);
      std::longjmp(errors.failed, 1);
    };
    // Damaged data is only a warning, below 0, to libjpeg, which goes on with grey.
    emit_message = [](j_common_ptr info, int level) {
      if (level < 0) info->err->error_exit(info);
    };
  }

  std::jmp_buf failed;
  char message[JMSG_LENGTH_MAX] = {};
};

/// More than a picture ever takes: two bytes for each pixel of its 8 x 8 blocks, and the tables.
size_t LargestSize(size_t width, size_t height) { return (width + 8) * (height + 8) * 2 + 2048; }

struct Compressor {
  Compressor(uint32_t width, uint32_t height)
      : width(width),
        height(height),
        size(LargestSize(width, height)),
        memory(new unsigned char[size]),
        buffer(memory.get()) {
    info.err = &errors;
  }
  ~Compressor() { jpeg_destroy_compress(&info); }

  bool run(const uint8_t* pixels) {
    if (setjmp(errors.failed)) return false;
    jpeg_create_compress(&info);
    jpeg_mem_dest(&info, &buffer, &size);
    info.image_width = width;
    info.image_height = height;
    info.input_components = 1;
    info.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, kQuality, TRUE);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < height) {
      JSAMPROW row = const_cast<uint8_t*>(pixels) + size_t{info.next_scanline} * width;
      jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    return true;
  }

  const uint32_t width;
  const uint32_t height;
  unsigned long size;
  const std::unique_ptr<unsigned char[]> memory;
  unsigned char* buffer;
  Errors errors;
  jpeg_compress_struct info{};
};

struct Decompressor {
  Decompressor() { info.err = &errors; }
  ~Decompressor() { jpeg_destroy_decompress(&info); }

  bool run(const cv::Mat& jpeg, cv::Mat& image) {
    if (setjmp(errors.failed)) return false;
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, jpeg.data, jpeg.total());
    jpeg_read_header(&info, TRUE);
    if (static_cast<int64_t>(info.image_width) != image.cols ||
        static_cast<int64_t>(info.image_height) != image.rows)
      return false;
    info.out_color_space = JCS_GRAYSCALE;
    jpeg_start_decompress(&info);
    while (info.output_scanline < info.output_height) {
      JSAMPROW row = image.data + info.output_scanline * image.step[0];
      jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    return true;
  }

  Errors errors;
  jpeg_decompress_struct info{};
};

}  // namespace

std::vector<uint8_t> CompressGrayJpeg(const uint8_t* pixels, uint32_t width, uint32_t height) {
  Compressor compressor(width, height);
  if (!compressor.run(pixels)) throw std::runtime_error(compressor.errors.message);
  return {compressor.buffer, compressor.buffer + compressor.size};
}

bool DecompressGrayJpeg(const cv::Mat& jpeg, cv::Mat& image) { return Decompressor().run(jpeg, image); }

}  // namespace qm
