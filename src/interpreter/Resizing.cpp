#include <stdexcept>
#include <vector>

#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make an image larger or smaller.
namespace tflite {
void prepareResizeBilinear(Node& node) {
  const auto options = node.options<file::ResizeBilinearOptions>();
  const Shape& image = node.image(0);
  const std::vector<int> size = node.constantInts(1);
  if (size.size() != 2 || size[0] < 1 || size[1] < 1) throw std::runtime_error("it has no valid new size");
  if (options.align_corners && options.half_pixel_centers)
    throw std::runtime_error("it cannot align both corners and pixel centres");

  const uint32_t flags = options.align_corners        ? XNN_FLAG_ALIGN_CORNERS
                         : options.half_pixel_centers ? 0
                                                      : XNN_FLAG_TENSORFLOW_LEGACY_MODE;
  const auto op = createXnn(xnn_create_resize_bilinear2d_nhwc_f32, image[3], image[3], image[3], flags);
  node.compute({image[0], size[0], size[1], image[3]},
               bindXnn(op, [image, size](xnn_operator_t op, const Operands& at) {
                 return xnn_setup_resize_bilinear2d_nhwc_f32(op, image[0], image[1], image[2], size[0],
                                                             size[1], at.input<float>(0), at.result<float>(),
                                                             nullptr);
               }));
}

}  // namespace tflite
