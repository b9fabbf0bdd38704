#include <string.h>

#include "network.h"

int32_t get_abi_version(void) { return 2; }

struct tensors get_input_description(void) {
  return (struct tensors){4, kInputs};
}
struct tensors get_output_description(void) {
  return (struct tensors){3, kOutputs};
}

void* init_model_state(int32_t threads) {
  struct network* network = calloc(1, sizeof *network);
  network->threads = threads;
  return network;
}

void set_float_input(struct network* network, uint64_t id, const float* data, uint64_t unused) {
  (void)unused;
  network->inputs[id] = data;
}

void set_uint8_input(struct network* network, uint64_t id, const uint8_t* data, uint64_t unused) {
  (void)unused;
  network->inputs[id] = data;
}

int32_t run_model(struct network* network) {
  run(network);
  return 1;
}

void get_float_output(struct network* network, uint64_t id, float* data) {
  if (id == 0) *data = network->runs;
  if (id == 1) memcpy(data, network->hand_data, sizeof network->hand_data);
}

void get_uint8_output(struct network* network, uint64_t id, uint8_t* data) {
  if (id == 2) memcpy(data, network->pixels, kPixels);
}

void delete_model_state(struct network* network) { free(network); }
