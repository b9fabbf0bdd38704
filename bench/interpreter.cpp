#include "interpreter/Interpreter.h"

#include <benchmark/benchmark.h>
#include <xnnpack.h>

#include <cstdlib>
#include <limits>
#include <memory>
#include <vector>

#include "interpreter/ModelWriter.h"

/// What the interpreter adds to XNNPACK: a convolutional network on a stereo image of 384 x 384 pixels, run
/// by `Invoke`, beside the same operators run one after the other with nothing around them.
namespace tflite {
namespace {

constexpr int kSize = 384;
constexpr int kChannels = 2;
constexpr float kInfinity = std::numeric_limits<float>::infinity();

struct Layer {
  int kernel;
  int stride;
  int outputs;  ///< 0: each channel by itself.
};

std::vector<Layer> layers() {
  std::vector<Layer> layers{{3, 2, 16}};
  for (const int channels : {24, 48, 96, 192}) {
    layers.insert(layers.end(), {{5, 2, 0}, {1, 1, channels}, {5, 1, 0}, {1, 1, channels}});
  }
  return layers;
}

std::vector<float> weights(size_t count) { return std::vector<float>(count, 0.01f); }

struct Free {
  void operator()(float* memory) const { std::free(memory); }
};
using Buffer = std::unique_ptr<float, Free>;

Buffer buffer(size_t elements) {
  Buffer buffer(static_cast<float*>(std::aligned_alloc(64, (elements * sizeof(float) / 64 + 2) * 64)));
  std::fill_n(buffer.get(), elements, 1.0f);
  return buffer;
}

/// Calls `add(layer, size, inputs, outputs)` for each layer with the shape of its input.
template <typename Add>
void forEachLayer(Add add) {
  int size = kSize;
  int channels = kChannels;
  for (const Layer& layer : layers()) {
    const int outputs = layer.outputs ? layer.outputs : channels;
    add(layer, size, channels, outputs);
    size = (size + layer.stride - 1) / layer.stride;
    channels = outputs;
  }
}

template <typename Options>
void addConvolution(ModelWriter& writer, file::Operator code, const Layer& layer,
                    const std::vector<int>& filter, int input, int output) {
  Options options;
  options.stride_w = options.stride_h = layer.stride;
  size_t count = 1;
  for (const int dim : filter) count *= dim;
  writer.addNode(code, {input, writer.addConstant(filter, weights(count)), -1}, output, options);
}

void invoke(benchmark::State& state) {
  ModelWriter writer;
  const int input = writer.addTensor("input", {1, kSize, kSize, kChannels});
  int last = input;
  forEachLayer([&](const Layer& layer, int size, int inputs, int outputs) {
    const int side = (size + layer.stride - 1) / layer.stride;
    const int next = writer.addTensor("layer", {1, side, side, outputs});
    if (layer.outputs)
      addConvolution<file::Conv2DOptionsT>(writer, file::Operator::CONV_2D, layer,
                                           {outputs, layer.kernel, layer.kernel, inputs}, last, next);
    else
      addConvolution<file::DepthwiseConv2DOptionsT>(writer, file::Operator::DEPTHWISE_CONV_2D, layer,
                                                    {1, layer.kernel, layer.kernel, inputs}, last, next);
    last = next;
  });
  const std::vector<uint8_t> bytes = writer.write({input}, {last});

  const ops::builtin::BuiltinOpResolver resolver;
  const auto model =
      FlatBufferModel::BuildFromBuffer(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  std::unique_ptr<Interpreter> interpreter;
  InterpreterBuilder(*model, resolver)(&interpreter);
  std::vector<Buffer> buffers;
  for (const int index : {input, last}) {
    const size_t size = interpreter->tensor(index)->bytes;
    buffers.push_back(buffer(size / sizeof(float)));
    interpreter->SetCustomAllocationForTensor(index, {buffers.back().get(), size});
  }
  if (interpreter->AllocateTensors() != kTfLiteOk) return state.SkipWithError("no tensors");
  for (auto _ : state) interpreter->Invoke();
}
BENCHMARK(invoke)->Unit(benchmark::kMillisecond);

void bareOperators(benchmark::State& state) {
  xnn_initialize(nullptr);
  std::vector<xnn_operator_t> operators;
  std::vector<Buffer> buffers;
  buffers.push_back(buffer(kSize * kSize * kChannels));
  forEachLayer([&](const Layer& layer, int size, int inputs, int outputs) {
    const int groups = layer.outputs ? 1 : inputs;
    const int kernel = layer.kernel;
    const int side = (size + layer.stride - 1) / layer.stride;
    const std::vector<float> filter = weights(kernel * kernel * outputs * inputs / groups);
    xnn_operator_t op = nullptr;
    xnn_create_convolution2d_nhwc_f32(
        0, 0, 0, 0, kernel, kernel, layer.stride, layer.stride, 1, 1, groups, inputs / groups,
        outputs / groups, inputs, outputs, filter.data(), nullptr, -kInfinity, kInfinity,
        XNN_FLAG_TENSORFLOW_SAME_PADDING | (layer.outputs ? 0 : XNN_FLAG_DEPTHWISE_CONVOLUTION), &op);
    const float* from = buffers.back().get();
    buffers.push_back(buffer(side * side * outputs));
    xnn_setup_convolution2d_nhwc_f32(op, 1, size, size, from, buffers.back().get(), nullptr);
    operators.push_back(op);
  });
  for (auto _ : state)
    for (const xnn_operator_t op : operators) xnn_run_operator(op, nullptr);
  for (const xnn_operator_t op : operators) xnn_delete_operator(op);
}
BENCHMARK(bareOperators)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tflite
