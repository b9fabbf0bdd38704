// A network of two cameras, written by hand. It answers the brightness of both images, each above the
// threshold, and the threads that it was given; it counts its runs in a state, and hands out the pixels of
// camera 0.
#include <stdlib.h>

#include "support/native_tensors.h"

enum { kFloat, kBytes, kPixels = 4 };

static const uint64_t kImageDims[] = {2, 2};
static const uint64_t kThree[] = {3};

static const struct tensor kInputs[] = {
    {0, "input_image_1", "nhwc", 2, kImageDims, kBytes},
    {1, "input_image_0", "nhwc", 2, kImageDims, kBytes},
    {2, "runs", "state_variable", 0, NULL, kFloat},
    {3, "init_threshold", "classifier_threshold", 0, NULL, kFloat},
};
static const struct tensor kOutputs[] = {
    {0, "runs", "state_variable_update", 0, NULL, kFloat},
    {1, "hand_data", "opaque", 1, kThree, kFloat},
    {2, "pixels", "opaque", 2, kImageDims, kBytes},
};

struct network {
  int32_t threads;
  const void* inputs[4];
  float runs;
  float hand_data[3];
  uint8_t pixels[kPixels];
};

static float brightness(const uint8_t* image) {
  float sum = 0;
  for (int i = 0; i < kPixels; ++i) sum += image[i];
  return sum / kPixels;
}

static void run(struct network* network) {
  const uint8_t* camera0 = network->inputs[1];
  const uint8_t* camera1 = network->inputs[0];
  const float* runs = network->inputs[2];
  const float* threshold = network->inputs[3];
  const float limit = threshold ? *threshold : 10;  // its own when nobody sets another

  network->runs = *runs + 1;
  network->hand_data[0] = brightness(camera0) - limit;
  network->hand_data[1] = brightness(camera1) - limit;
  network->hand_data[2] = (float)network->threads;
  for (int i = 0; i < kPixels; ++i) network->pixels[i] = camera0[i];
}
