#include <string.h>

#include "network.h"

struct api_version {
  uint32_t version;
  uint32_t unused[2];
};

struct option {
  int32_t key;
  uint16_t number;
  const char* text;
};

struct parameters {
  void (*log)(int32_t level, const char* format, const void* unused, ...);
  int32_t version;
  uint64_t unused;
  const struct option* const* options;
  uint64_t option_count;
};

struct interface {
  void* unused0;
  int32_t (*initialize_model_state)(const struct parameters*, struct network**);
  int32_t (*set_fp32_input)(struct network*, uint64_t id, const float* data, uint64_t unused);
  int32_t (*set_u8_input)(struct network*, uint64_t id, const uint8_t* data, uint64_t unused);
  int32_t (*run_model)(struct network*);
  int32_t (*get_fp32_output)(struct network*, uint64_t id, float* data);
  int32_t (*get_u8_output)(struct network*, uint64_t id, uint8_t* data);
  void* unused56;
  int32_t (*delete_model_state)(struct network*);
  struct tensors (*get_input_descriptions)(void);
  struct tensors (*get_output_descriptions)(void);
  uint32_t (*get_option_flags)(void);
};

static struct tensors inputs(void) { return (struct tensors){4, kInputs}; }
static struct tensors outputs(void) { return (struct tensors){3, kOutputs}; }

// The options that it wants: a text and the number of threads.
static uint32_t option_flags(void) { return 1 << 2 | 1 << 0; }

static int32_t initialize(const struct parameters* parameters, struct network** network) {
  const struct option* const* options = parameters->options;
  if (parameters->version != 3 || parameters->option_count != 2) return 1;
  if (options[0]->key != 4 || *options[0]->text || options[1]->key != 1) return 2;

  *network = calloc(1, sizeof **network);
  (*network)->threads = options[1]->number;
  parameters->log(2, "{%d} threads%*s", NULL, options[1]->number, 300, ".");
  parameters->log(9, "unknown level", NULL);
  return 0;
}

static int32_t set_float(struct network* network, uint64_t id, const float* data, uint64_t unused) {
  (void)unused;
  network->inputs[id] = data;
  return 0;
}

static int32_t set_bytes(struct network* network, uint64_t id, const uint8_t* data, uint64_t unused) {
  (void)unused;
  network->inputs[id] = data;
  return 0;
}

static int32_t run_model(struct network* network) {
  run(network);
  return 0;
}

static int32_t get_float(struct network* network, uint64_t id, float* data) {
  if (id > 1) return 3;
  if (id == 0) *data = network->runs;
  if (id == 1) memcpy(data, network->hand_data, sizeof network->hand_data);
  return 0;
}

static int32_t get_bytes(struct network* network, uint64_t id, uint8_t* data) {
  if (id != 2) return 3;
  memcpy(data, network->pixels, kPixels);
  return 0;
}

static int32_t delete_state(struct network* network) {
  free(network);
  return 0;
}

struct api_version GetAOTAPIVersion(void) {
  return (struct api_version){3, {0, 0}};
}

int32_t GetAOTInterface(struct interface* interface) {
  *interface = (struct interface){NULL,      initialize, set_float,    set_bytes, run_model, get_float,
                                  get_bytes, NULL,       delete_state, inputs,    outputs,   option_flags};
  return 0;
}
