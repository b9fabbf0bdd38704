// A natively compiled network with frame subtraction, written by hand. The left joints show the first pixel
// of each image, then the init threshold, or -1 when nobody sets one, then 1 / the first exposure it ever
// got. The images are six inputs or, with COMBINED, a single one.
#include <stdlib.h>
#include <string.h>

#include "support/native_tensors.h"

// kFirstImage is the id of the first image input, and kPixels the number of bytes of one image of
// 2 x 2 pixels.
enum { kFloat, kBytes, kImages = 6, kPixels = 4, kFirstImage = 4, kHandData = 184 };

static const uint64_t kOne[] = {1};
static const uint64_t kSettings[] = {3 * kImages};
static const uint64_t kAllImages[] = {kImages, kPixels};
static const uint64_t kHands[] = {kHandData};

// The id that leads each entry is also its index in network.inputs. Separate images skip the first
// dimension of kAllImages and have the shape {4}; the combined input has {6, 4}.
static const struct tensor kInputs[] = {
    {0, "calibration", "any", 1, kSettings, kFloat},
    {1, "init_threshold", "classifier_threshold", 1, kOne, kFloat},
    {2, "kill_threshold", "classifier_threshold", 1, kOne, kFloat},
    {3, "exposure_gain_alpha", "any", 1, kSettings, kFloat},
#ifdef COMBINED
    {4, "input_image", "nhwc", 2, kAllImages, kBytes},
#else
    {4, "input_image_0", "nhwc", 1, kAllImages + 1, kBytes},
    {5, "input_image_1", "nhwc", 1, kAllImages + 1, kBytes},
    {6, "input_image_2", "nhwc", 1, kAllImages + 1, kBytes},
    {7, "input_image_3", "nhwc", 1, kAllImages + 1, kBytes},
    {8, "input_image_4", "nhwc", 1, kAllImages + 1, kBytes},
    {9, "input_image_5", "nhwc", 1, kAllImages + 1, kBytes},
#endif
};
static const struct tensor kOutputs[] = {{0, "hand_data", "hands184", 1, kHands, kFloat}};

// The inputs are borrowed pointers, so the caller's data must stay alive and in place until
// run_model has read it.
struct network {
  int32_t threads;
  const void* inputs[kFirstImage + kImages];
  float hands[kHandData];
  float first_exposure;
};

int32_t get_abi_version(void) { return 2; }
struct tensors get_input_description(void) {
  return (struct tensors){sizeof kInputs / sizeof *kInputs, kInputs};
}
struct tensors get_output_description(void) {
  return (struct tensors){1, kOutputs};
}

void* init_model_state(int32_t threads) {
  // Zeroed memory matters: a null threshold means that nobody has set one, and an exposure of 0
  // that there was no run yet.
  struct network* network = calloc(1, sizeof *network);
  network->threads = threads;
  return network;
}
void delete_model_state(struct network* network) { free(network); }

void set_float_input(struct network* network, uint64_t id, const float* data, uint64_t unused) {
  (void)unused;
  network->inputs[id] = data;
}
void set_uint8_input(struct network* network, uint64_t id, const uint8_t* data, uint64_t unused) {
  (void)unused;
  // Bytes and floats share one array; run_model casts each pointer back according to its id.
  network->inputs[id] = data;
}

int32_t run_model(struct network* network) {
  float* joints = network->hands + 10;
  const float* threshold = network->inputs[1];
  for (int i = 0; i < kImages; ++i) {
#ifdef COMBINED
    // The images lie one behind the other, so image 2 starts at byte 8.
    const uint8_t* image = (const uint8_t*)network->inputs[kFirstImage] + i * kPixels;
#else
    const uint8_t* image = network->inputs[kFirstImage + i];
#endif
    joints[i] = image[0];
  }
  joints[kImages] = threshold ? *threshold : -1;
  // Kept from the first run on. A first run with an exposure of 0 would leave infinity here for
  // good, so a later, proper exposure couldn't hide it.
  if (network->first_exposure == 0) network->first_exposure = 1 / *(const float*)network->inputs[3];
  joints[kImages + 1] = network->first_exposure;
  return 1;
}

void get_float_output(struct network* network, uint64_t id, float* data) {
  (void)id;
  // There is just one output, so the id doesn't matter, and `data` must have room for 184 floats.
  memcpy(data, network->hands, sizeof network->hands);
}
void get_uint8_output(struct network* network, uint64_t id, uint8_t* data) {
  (void)network, (void)id, (void)data;
}
