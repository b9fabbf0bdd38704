/*
 * Registers two ways of resizing images whose dims are batch, height, width and channels. Both
 * read the new size from a constant operand through newSize. The bilinear one leaves the work to
 * XNNPACK, while the nearest-neighbour one computes beforehand which row and column each place
 * takes and then copies whole pixels as bytes.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Sweep.h"

/// Operators that make an image larger or smaller.
namespace tflite {
namespace {

/// Height and width of the result.
Size newSize(const Node& node) {
  const std::vector<int> size = node.constantInts(1);
  if (size.size() != 2 || size[0] < 1 || size[1] < 1) throw std::runtime_error("it has no valid new size");
  return {size[0], size[1]};
}

void resizeBilinear(Node& node) {
  const auto options = node.options<file::ResizeBilinearOptions>();
  const Shape& image = node.image(0);
  const Size size = newSize(node);
  if (options.align_corners && options.half_pixel_centers)
    throw std::runtime_error("it cannot align both corners and pixel centres");

  // The two options and the lack of both are three ways to map places: 0 selects XNNPACK's default
  // of half pixel centres, so the older mapping without an offset needs its own flag.
  const uint32_t flags = options.align_corners        ? XNN_FLAG_ALIGN_CORNERS
                         : options.half_pixel_centers ? 0
                                                      : XNN_FLAG_TENSORFLOW_LEGACY_MODE;
  const auto op = createXnn(xnn_create_resize_bilinear2d_nhwc_f32, image[3], image[3], image[3], flags);
  node.compute({image[0], size.height, size.width, image[3]},
               bindXnn(op, [image, size](xnn_operator_t op, const Operands& at) {
                 return xnn_setup_resize_bilinear2d_nhwc_f32(op, image[0], image[1], image[2], size.height,
                                                             size.width, at.input<float>(0),
                                                             at.result<float>(), nullptr);
               }));
}

/// The place in the image whose pixel each place of the result takes, along one side.
LargeVector<int> nearest(int image, int result, const file::ResizeNearestNeighborOptionsT& options) {
  // With aligned corners the last places coincide: from 4 to 7 pixels the scale is 3 / 6 = 0.5,
  // and place 6 takes pixel 3. A result of one pixel would divide by zero and uses the plain
  // ratio.
  const float scale = options.align_corners && result > 1
                          ? static_cast<float>(image - 1) / static_cast<float>(result - 1)
                          : static_cast<float>(image) / static_cast<float>(result);
  const float offset = options.half_pixel_centers ? 0.5f : 0;
  LargeVector<int> places(result);
  for (int i = 0; i < result; ++i) {
    const float place = (static_cast<float>(i) + offset) * scale;
    // Places are not negative, so the conversion rounds down. From 4 to 2 pixels with half pixel
    // centres, 0.5 * 2 and 1.5 * 2 take pixels 1 and 3. The minimum is needed when both options
    // are set: from 4 to 4 pixels the last place is 3.5, which would round to 4.
    places[i] = std::min(static_cast<int>(options.align_corners ? std::round(place) : place), image - 1);
  }
  return places;
}

void resizeNearestNeighbor(Node& node) {
  const auto options = node.options<file::ResizeNearestNeighborOptions>();
  const Shape& image = node.anyImage(0);
  const Size size = newSize(node);
  const Shape result{image[0], size.height, size.width, image[3]};
  // In bytes, so that the copy below does not depend on the type of the elements.
  const size_t pixel = image[3] * elementSize(node.input(0).type);
  elementCount(result);  // before anything grows with it
  node.compute({0}, node.input(0).type, result,
               [=, rows = nearest(image[1], size.height, options),
                columns = nearest(image[2], size.width, options)](const Operands& at) -> Task {
                 return [=, images = at.input<uint8_t>(0), to = at.result<uint8_t>()] {
                   uint8_t* next = to;
                   for (size_t i = 0; i < static_cast<size_t>(image[0]); ++i)
                     for (const int row : rows)
                       for (const int column : columns) {
                         // The pixel's number across all images of the batch. In images of 2 by 2,
                         // row 1 and column 0 of image 1 is (1 * 2 + 1) * 2 + 0 = 6.
                         const size_t from = (i * image[1] + row) * image[2] + column;
                         std::memcpy(next, images + from * pixel, pixel);
                         next += pixel;
                       }
                 };
               });
}

}  // namespace

Family resizing() {
  using file::Operator;
  // Nearest neighbour carries the mark for moved values because it copies elements without
  // computing with them; bilinear resizing mixes them.
  return {
      {Operator::RESIZE_BILINEAR, resizeBilinear},
      {Operator::RESIZE_NEAREST_NEIGHBOR, resizeNearestNeighbor, Quantized::Moved},
  };
}

}  // namespace tflite
