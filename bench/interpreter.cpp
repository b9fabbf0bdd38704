/*
 * Times a small convolutional network in the interpreter and its bare convolutions, and compares
 * both with the peak of the processor. layers() describes the network once, and forEachLayer()
 * walks it with the shape of each input; counting, model and bare tasks build on that walk, so
 * they stand for the same work. invoke() writes a model and runs an interpreter on it, while
 * convolutions() binds each layer to a kernel and chains the buffers itself. Both end in
 * measure(), which takes the best of the runs.
 */
#include "interpreter/Interpreter.h"

#include <benchmark/benchmark.h>
#include <immintrin.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <memory>
#include <vector>

#include "interpreter/Convolution.h"
#include "interpreter/ModelWriter.h"

/// A convolutional network on a stereo image of 384 x 384 pixels: run by `Invoke`, and as its convolutions
/// one after the other with nothing around them, by XNNPACK and by our own kernels.
///
/// "of_peak" is the share of the multiplications and additions that the processor can do in vectors of 256
/// bits, which is measured beside each run. Vectors of 512 bits can take it above 1.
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

// One full convolution, then four blocks of two pairs: a filter for each channel by itself, then a
// 1 x 1 convolution that mixes them. The first filter of a block has stride 2. That makes 17
// layers, in which the side shrinks from 384 over 192, 96, 48 and 24 to 12.
std::vector<Layer> layers() {
  std::vector<Layer> layers{{3, 2, 16}};
  for (const int channels : {24, 48, 96, 192}) {
    layers.insert(layers.end(), {{3, 2, 0}, {1, 1, channels}, {3, 1, 0}, {1, 1, channels}});
  }
  return layers;
}

std::vector<float> weights(size_t count) { return std::vector<float>(count, 0.01f); }

// Takes a number of floats, not of bytes. Filling the buffer also touches its memory before the
// clock runs.
Buffer buffer(size_t elements) {
  Buffer buffer = allocateBuffer(elements * sizeof(float));
  std::fill_n(reinterpret_cast<float*>(buffer.get()), elements, 1.0f);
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
    // Rounds up, as a padded convolution does: 384 with stride 2 gives (384 + 1) / 2 = 192, and
    // stride 1 keeps the size.
    size = (size + layer.stride - 1) / layer.stride;
    channels = outputs;
  }
}

/// How many pairs of numbers the network multiplies and adds.
double products() {
  double products = 0;
  forEachLayer([&](const Layer& layer, int size, int inputs, int outputs) {
    const double side = (size + layer.stride - 1) / layer.stride;
    // The first layer has 192 * 192 places, 3 * 3 weights, 16 outputs and 2 inputs, which is
    // 10616832 products. A filter for each channel by itself sees one input, hence the factor 1.
    products += side * side * layer.kernel * layer.kernel * outputs * (layer.outputs ? inputs : 1);
  });
  return products;
}

template <typename Action>
double secondsOf(Action action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

constexpr int kSums = 12;  // enough for the processor to always have one that is ready
constexpr int kRounds = 20000;

// Compiled for AVX2 and FMA whatever the rest of the file is built for, so it may be called only
// after a check of the processor. Each sum depends on its own last value and not on the others, so
// they can overlap.
[[gnu::target("avx2,fma")]] void multiplyAndAdd() {
  const __m256 factor = _mm256_set1_ps(0.5f);
  __m256 sums[kSums];
#pragma GCC unroll 12
  for (int i = 0; i < kSums; ++i) sums[i] = _mm256_set1_ps(static_cast<float>(i));
  for (int round = 0; round < kRounds; ++round) {
#pragma GCC unroll 12
    // Halving and adding a half brings each sum towards 1: 11 becomes 6, then 3.5, then 2.25. The
    // values stay ordinary numbers however many rounds there are.
    for (int i = 0; i < kSums; ++i) sums[i] = _mm256_fmadd_ps(sums[i], factor, factor);
  }
#pragma GCC unroll 12
  for (int i = 0; i < kSums; ++i) benchmark::DoNotOptimize(sums[i]);
}

/// Times `run` and compares its best time with the processor's: others use the machine as well.
template <typename Run>
void measure(benchmark::State& state, Run run) {
  double fastest = kInfinity;
  double peak = kInfinity;
  for (auto _ : state) {
    const double seconds = secondsOf(run);
    // Only the run itself is reported; the measurement of the peak that follows is left out.
    state.SetIterationTime(seconds);
    fastest = std::min(fastest, seconds);
    if (__builtin_cpu_supports("fma")) peak = std::min(peak, secondsOf(multiplyAndAdd));
  }
  // The peak is 8 floats * 12 sums * 20000 rounds = 1920000 products in its best time. Without FMA
  // it stays infinite and there is no counter.
  if (peak < kInfinity) state.counters["of_peak"] = products() / fastest / (8.0 * kSums * kRounds / peak);
}

template <typename Options>
void addConvolution(ModelWriter& writer, file::Operator code, const Layer& layer,
                    const std::vector<int>& filter, int input, int output) {
  Options options;
  options.stride_w = options.stride_h = layer.stride;
  size_t count = 1;
  for (const int dim : filter) count *= dim;
  // The -1 in the place of the third input says that there is no bias.
  writer.addNode(code, {input, writer.addConstant(filter, weights(count)), -1}, output, options);
}

void invoke(benchmark::State& state) {
  ModelWriter writer;
  const int input = writer.addTensor("input", {1, kSize, kSize, kChannels});
  int last = input;
  forEachLayer([&](const Layer& layer, int size, int inputs, int outputs) {
    const int side = (size + layer.stride - 1) / layer.stride;
    const int next = writer.addTensor("layer", {1, side, side, outputs});
    // A full convolution has a filter of all inputs for each output. The other kind has one filter
    // for each channel, with the channels in the last dimension.
    if (layer.outputs)
      addConvolution<file::Conv2DOptionsT>(writer, file::Operator::CONV_2D, layer,
                                           {outputs, layer.kernel, layer.kernel, inputs}, last, next);
    else
      addConvolution<file::DepthwiseConv2DOptionsT>(writer, file::Operator::DEPTHWISE_CONV_2D, layer,
                                                    {1, layer.kernel, layer.kernel, inputs}, last, next);
    last = next;
  });
  // The model is built on these bytes through a pointer, so they stay in scope until the
  // measurement is over.
  const std::vector<uint8_t> bytes = writer.write({input}, {last});

  const ops::builtin::BuiltinOpResolver resolver;
  const auto model =
      FlatBufferModel::BuildFromBuffer(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  std::unique_ptr<Interpreter> interpreter;
  InterpreterBuilder(*model, resolver)(&interpreter);
  std::vector<Buffer> buffers;
  // Input and output get memory of our own, before AllocateTensors() plans the rest. The vector
  // keeps both buffers alive during the runs.
  for (const int index : {input, last}) {
    const size_t size = interpreter->tensor(index)->bytes;
    buffers.push_back(buffer(size / sizeof(float)));
    interpreter->SetCustomAllocationForTensor(index, {buffers.back().get(), size});
  }
  if (interpreter->AllocateTensors() != kTfLiteOk) return state.SkipWithError("no tensors");
  measure(state, [&] { interpreter->Invoke(); });
}
BENCHMARK(invoke)->UseManualTime()->Unit(benchmark::kMillisecond);

void convolutions(benchmark::State& state, Bind (*bind)(const Convolution&)) {
  // The kernels need AVX2 and FMA, so the check comes before anything is bound.
  if (bind == bindAvx2Convolution && !__builtin_cpu_supports("fma")) return state.SkipWithError("no AVX2");
  initializeXnnpack();
  std::vector<Task> tasks;
  std::vector<Buffer> buffers;
  buffers.push_back(buffer(kSize * kSize * kChannels));
  forEachLayer([&](const Layer& layer, int size, int inputs, int outputs) {
    const bool depthwise = layer.outputs == 0;
    // For 16 channels by themselves this gives 16 groups with one input and one output, and 3 * 3
    // * 16 * 16 / 16 = 144 weights. The first layer is one group with 3 * 3 * 16 * 2 = 288.
    const size_t groups = depthwise ? inputs : 1;
    const Size window{layer.kernel, layer.kernel};
    const Size stride{layer.stride, layer.stride};
    const Sweep sweep{window, stride, {1, 1}, file::Padding::Same};
    const Shape image{1, size, size, inputs};
    const Shape result = sweep.over(image, outputs);
    // Lives until the end of this call, while the tasks run later, so a bound step can't rely on
    // this memory then.
    const std::vector<float> filter = weights(layer.kernel * layer.kernel * outputs * inputs / groups);
    const Groups split{groups, inputs / groups, outputs / groups};
    const Limits limits{-kInfinity, kInfinity};
    const Bind step = bind({image, result, sweep, split, limits, filter.data(), nullptr, depthwise});
    // The last buffer is the output of the layer before, or the image for the first one. It has to
    // be taken before the next buffer is added.
    const void* from = buffers.back().get();
    buffers.push_back(buffer(elementCount(result)));
    tasks.push_back(step({{from}, {buffers.back().get()}}));
  });
  measure(state, [&] {
    for (const Task& task : tasks) task();
  });
}
BENCHMARK_CAPTURE(convolutions, xnnpack, bindXnnConvolution)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(convolutions, avx2, bindAvx2Convolution)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tflite
