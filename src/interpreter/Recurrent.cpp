#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numeric>
#include <stdexcept>
#include <vector>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Products.h"

/// Operators that remember what they have seen. Their memories are operands that they change in every run.
namespace tflite {
namespace {

/// A batch of sequences, as a tensor holds them.
struct Sequences {
  int times;
  int rows;  ///< Of the batch.
  int features;
  bool timeMajor;

  size_t place(int time, int row) const {
    return timeMajor ? static_cast<size_t>(time) * rows + row : static_cast<size_t>(row) * times + time;
  }
};

/// Changes a row of the last output and of the state by the row's sums.
using Update = std::function<void(float* sums, float* output, float* state)>;

/// What goes through the sequences in one direction.
struct Layer {
  int outputs;  ///< Of each row, as the next two.
  int states;
  int sums;
  Bind sumUp;  ///< Products of the input and the last output, side by side.
  Update update;
  int output;  ///< The value that remembers the last output.
  int state;   ///< The same of the state. A layer without one names its output again.
};

Sequences sequencesOf(const Node& node, size_t rank, bool timeMajor) {
  const Shape& shape = node.floats(0);
  if (shape.size() != rank)
    throw std::runtime_error("its input must have " + std::to_string(rank) + " dimensions");
  if (rank == 2) return {1, shape[0], shape[1], true};
  return {shape[timeMajor ? 0 : 1], shape[timeMajor ? 1 : 0], shape[2], timeMajor};
}

int memoryOf(const Node& node, size_t operand, size_t count) {
  if (!node.input(operand).remembered || elementCount(node.floats(operand)) != count)
    throw std::runtime_error("its operand " + std::to_string(operand) +
                             " must be a variable that fits the others");
  return node.inputIndex(operand);
}

/// How many rows the weights have.
int rowsOf(const Node& node, size_t operand) {
  const Shape& shape = node.floats(operand);
  if (shape.size() != 2 || shape[0] < 1 || shape[1] < 1)
    throw std::runtime_error("its weights are no matrix");
  return shape[0];
}

/// A copy for use while running. Empty when the operand is absent.
LargeVector<float> optionalFloats(const Node& node, size_t operand, size_t count) {
  if (!node.has(operand)) return {};
  const float* numbers = node.constantFloats(operand, count);
  return {numbers, numbers + count};
}

std::function<float(float)> function(file::Activation activation) {
  if (activation == file::Activation::Tanh) return [](float number) { return std::tanh(number); };
  return [limits = limits(activation)](float number) { return std::clamp(number, limits.low, limits.high); };
}

float logistic(float number) { return 1 / (1 + std::exp(-number)); }

void clip(float* numbers, int count, float limit) {
  if (limit > 0)
    for (int i = 0; i < count; ++i) numbers[i] = std::clamp(numbers[i], -limit, limit);
}

/// The weights of one product for input and last output, put together from those of the file.
class Weights {
 public:
  Weights(const Sequences& sequences, int outputs, int sums)
      : rows_(sequences.rows),
        inputs_(sequences.features),
        outputs_(outputs),
        width_(dimension(int64_t{inputs_} + outputs)),
        sums_(sums),
        weights_(elementCount({sums, width_})),
        biases_(sums) {}

  /// Gives `cells` sums, from `first` on, the rows of two operands.
  void set(const Node& node, int first, int cells, size_t ofInput, size_t ofOutput) {
    const float* inputs = node.constantFloats(ofInput, elementCount({cells, inputs_}));
    const float* outputs = node.constantFloats(ofOutput, elementCount({cells, outputs_}));
    for (size_t cell = 0; cell < static_cast<size_t>(cells); ++cell) {
      float* to = &weights_[(first + cell) * width_];
      std::copy_n(inputs + cell * inputs_, inputs_, to);
      std::copy_n(outputs + cell * outputs_, outputs_, to + inputs_);
    }
  }
  void setBiases(int first, const LargeVector<float>& biases) {
    std::copy(biases.begin(), biases.end(), biases_.begin() + first);
  }

  Bind bind() const {
    Convolution product = connection(rows_, width_, sums_, file::Activation::None);
    product.weights = weights_.data();
    product.bias = biases_.data();
    return bindConvolution(product);
  }

 private:
  int rows_;
  int inputs_;
  int outputs_;
  int width_;
  int sums_;
  LargeVector<float> weights_;
  LargeVector<float> biases_;
};

/// Where a layer leaves its outputs: those of neighbours lie `stride` numbers apart.
struct Target {
  float* to;
  int stride;
};

Task bindLayer(const Layer& layer, const Sequences& sequences, bool backward, const float* from,
               float* output, float* state, const Target& target) {
  struct Scratch {
    LargeVector<float> seen;
    LargeVector<float> sums;
  };
  const auto scratch = std::make_shared<Scratch>();
  const size_t width = static_cast<size_t>(sequences.features) + layer.outputs;
  scratch->seen.resize(sequences.rows * width);
  scratch->sums.resize(static_cast<size_t>(sequences.rows) * layer.sums);
  const Task sumUp = layer.sumUp({{scratch->seen.data()}, {scratch->sums.data()}});
  return [=] {
    for (int i = 0; i < sequences.times; ++i) {
      const int time = backward ? sequences.times - 1 - i : i;
      for (size_t row = 0; row < static_cast<size_t>(sequences.rows); ++row) {
        float* seen = &scratch->seen[row * width];
        seen = std::copy_n(from + sequences.place(time, row) * sequences.features, sequences.features, seen);
        std::copy_n(output + row * layer.outputs, layer.outputs, seen);
      }
      sumUp();
      for (size_t row = 0; row < static_cast<size_t>(sequences.rows); ++row) {
        float* last = output + row * layer.outputs;
        layer.update(&scratch->sums[row * layer.sums], last, state + row * layer.states);
        std::copy_n(last, layer.outputs, target.to + sequences.place(time, row) * target.stride);
      }
    }
  };
}

/// Adds a step with one layer, or one forward and one backward. `merged` are their outputs side by side.
void addLayers(Node& node, const Sequences& sequences, const std::vector<Layer>& layers, bool merged) {
  std::vector<int> operands{node.inputIndex(0)};
  int64_t sum = 0;
  for (const Layer& layer : layers) {
    operands.insert(operands.end(), {layer.output, layer.state});
    sum += layer.outputs;
  }
  const int width = dimension(sum);
  std::vector<Graph::Result> results;
  for (size_t i = 0; i < (merged ? 1 : layers.size()); ++i) {
    Shape shape = node.floats(0);
    shape.back() = merged ? width : layers[i].outputs;
    node.output(i);  // throws when it is missing
    results.push_back({node.outputIndex(i), kTfLiteFloat32, shape});
  }
  node.graph().addStep(operands, results, [=](const Operands& at) -> Task {
    std::vector<Task> tasks;
    for (size_t i = 0; i < layers.size(); ++i) {
      const Target target = merged ? Target{at.result<float>() + i * layers[0].outputs, width}
                                   : Target{at.result<float>(i), layers[i].outputs};
      tasks.push_back(bindLayer(layers[i], sequences, i == 1, at.input<float>(0), at.memory<float>(1 + 2 * i),
                                at.memory<float>(2 + 2 * i), target));
    }
    return [tasks] {
      for (const Task& task : tasks) task();
    };
  });
}

/// output = activation(W input + U output + b). The operands are W, U, b and the memory, from `first` on.
Layer simpleLayer(const Node& node, const Sequences& sequences, file::Activation activation, size_t first) {
  const int cells = rowsOf(node, first);
  Weights weights(sequences, cells, cells);
  weights.set(node, 0, cells, first, first + 1);
  weights.setBiases(0, optionalFloats(node, first + 2, cells));
  const int memory = memoryOf(node, first + 3, elementCount({sequences.rows, cells}));
  const auto update = [cells, activate = function(activation)](const float* sums, float* output, float*) {
    std::transform(sums, sums + cells, output, activate);
  };
  return {cells, cells, cells, weights.bind(), update, memory, memory};
}

void rnn(Node& node) {
  const Sequences sequences = sequencesOf(node, 2, true);
  addLayers(node, sequences, {simpleLayer(node, sequences, node.options<file::RNNOptions>().activation, 1)},
            false);
}

void sequenceRnn(Node& node) {
  const auto options = node.options<file::SequenceRNNOptions>();
  const Sequences sequences = sequencesOf(node, 3, options.time_major);
  addLayers(node, sequences, {simpleLayer(node, sequences, options.activation, 1)}, false);
}

/// The input of a second network beside this one, which converters no longer write.
void refuseSecondInput(const Node& node, size_t operand) {
  if (node.has(operand)) throw std::runtime_error("it does not support a second input");
}

void bidirectionalRnn(Node& node) {
  const auto options = node.options<file::BidirectionalSequenceRNNOptions>();
  refuseSecondInput(node, 9);
  const Sequences sequences = sequencesOf(node, 3, options.time_major);
  addLayers(node, sequences,
            {simpleLayer(node, sequences, options.activation, 1),
             simpleLayer(node, sequences, options.activation, 5)},
            options.merge_outputs);
}

/// The gates of a long short-term memory, as the file orders them: what of the candidate is let in, what of
/// the state is kept, the candidate itself, and what of the state is shown.
enum Gate { kAdmit, kKeep, kCandidate, kShow, kGates };

/// state = keep * state + admit * activation(candidate), output = P (show * activation(state)) + p
///
/// Each gate is W input + U output + V state + b, and those other than the candidate go through the logistic
/// function. With normalization, they are normalized over all cells and scaled before b is added.
struct LongShortTerm {
  int cells;
  int outputs;
  bool admitsWhatIsNotKept;
  float stateLimit;
  float outputLimit;
  std::function<float(float)> activate;
  LargeVector<float> peepholes[kGates];  ///< V, which is diagonal. The candidate has none.
  LargeVector<float> scales[kGates];     ///< Empty without normalization.
  LargeVector<float> biases[kGates];     ///< Only with normalization: else they are in the sums.
  LargeVector<float> projection;         ///< P, or empty for none.
  LargeVector<float> projectionBiases;

  /// The gate's sums become its values.
  float* finish(Gate gate, float* sums, const float* state) const {
    float* numbers = sums + static_cast<size_t>(gate) * cells;
    if (!peepholes[gate].empty())
      for (int i = 0; i < cells; ++i) numbers[i] += peepholes[gate][i] * state[i];
    if (!scales[gate].empty()) normalize(gate, numbers);
    if (gate == kCandidate)
      std::transform(numbers, numbers + cells, numbers, activate);
    else
      std::transform(numbers, numbers + cells, numbers, logistic);
    return numbers;
  }

  void normalize(Gate gate, float* numbers) const {
    constexpr float kLeastVariance = 1e-8f;
    const float mean = std::accumulate(numbers, numbers + cells, 0.0f) / static_cast<float>(cells);
    float variance = kLeastVariance;
    for (int i = 0; i < cells; ++i)
      variance += (numbers[i] - mean) * (numbers[i] - mean) / static_cast<float>(cells);
    for (int i = 0; i < cells; ++i)
      numbers[i] = (numbers[i] - mean) / std::sqrt(variance) * scales[gate][i] + biases[gate][i];
  }

  void update(float* sums, float* output, float* state) const {
    const float* keep = finish(kKeep, sums, state);
    const float* admit = admitsWhatIsNotKept ? nullptr : finish(kAdmit, sums, state);
    const float* candidate = finish(kCandidate, sums, state);
    for (int i = 0; i < cells; ++i)
      state[i] = keep[i] * state[i] + (admit ? admit[i] : 1 - keep[i]) * candidate[i];
    clip(state, cells, stateLimit);

    float* shown = finish(kShow, sums, state);
    for (int i = 0; i < cells; ++i) shown[i] *= activate(state[i]);
    if (projection.empty()) {
      std::copy_n(shown, cells, output);
      return;
    }
    for (int i = 0; i < outputs; ++i)
      output[i] = std::inner_product(shown, shown + cells, &projection[static_cast<size_t>(i) * cells],
                                     projectionBiases.empty() ? 0.0f : projectionBiases[i]);
    clip(output, outputs, outputLimit);
  }
};

/// The first operands of a layer's weights, of its two memories and of the scales that normalize its gates.
struct Places {
  size_t weights = 1;
  size_t memories = 18;
  size_t scales = 20;
};

template <typename Options>
Layer longShortTermLayer(const Node& node, const Sequences& sequences, const Options& options,
                         const Places& places = {}) {
  const size_t ofInput = places.weights, ofOutput = ofInput + 4, peepholes = ofInput + 8;
  const size_t biases = ofInput + 11, projection = ofInput + 15;
  const auto memory = std::make_shared<LongShortTerm>();
  const int cells = memory->cells = rowsOf(node, ofInput + kKeep);
  const int outputs = memory->outputs = node.has(projection) ? rowsOf(node, projection) : cells;
  memory->admitsWhatIsNotKept = !node.has(ofInput + kAdmit);
  memory->stateLimit = options.cell_clip;
  memory->outputLimit = options.proj_clip;
  memory->activate = function(options.activation);
  memory->projection = optionalFloats(node, projection, elementCount({outputs, cells}));
  memory->projectionBiases = optionalFloats(node, projection + 1, outputs);
  memory->peepholes[kAdmit] = optionalFloats(node, peepholes, cells);
  memory->peepholes[kKeep] = optionalFloats(node, peepholes + 1, cells);
  memory->peepholes[kShow] = optionalFloats(node, peepholes + 2, cells);

  Weights weights(sequences, outputs, dimension(int64_t{kGates} * cells));
  for (int gate = memory->admitsWhatIsNotKept ? kKeep : kAdmit; gate < kGates; ++gate) {
    weights.set(node, gate * cells, cells, ofInput + gate, ofOutput + gate);
    const float* bias = node.constantFloats(biases + gate, cells);
    memory->scales[gate] = optionalFloats(node, places.scales + gate, cells);
    if (memory->scales[gate].empty())
      weights.setBiases(gate * cells, {bias, bias + cells});
    else
      memory->biases[gate] = {bias, bias + cells};
  }
  const auto update = [memory](float* sums, float* output, float* state) {
    memory->update(sums, output, state);
  };
  return {outputs,
          cells,
          kGates * cells,
          weights.bind(),
          update,
          memoryOf(node, places.memories, elementCount({sequences.rows, outputs})),
          memoryOf(node, places.memories + 1, elementCount({sequences.rows, cells}))};
}

void lstm(Node& node) {
  const auto options = node.options<file::LSTMOptions>();
  if (options.kernel_type != file::LSTMKernel::Full)
    throw std::runtime_error("it does not support the kind without memories");
  const Sequences sequences = sequencesOf(node, 2, true);
  addLayers(node, sequences, {longShortTermLayer(node, sequences, options)}, false);
}

void sequenceLstm(Node& node) {
  const auto options = node.options<file::UnidirectionalSequenceLSTMOptions>();
  const Sequences sequences = sequencesOf(node, 3, options.time_major);
  addLayers(node, sequences, {longShortTermLayer(node, sequences, options)}, false);
}

void bidirectionalLstm(Node& node) {
  constexpr size_t kNoScales = 48;  // behind the last operand
  const auto options = node.options<file::BidirectionalSequenceLSTMOptions>();
  refuseSecondInput(node, 39);
  const Sequences sequences = sequencesOf(node, 3, options.time_major);
  addLayers(node, sequences,
            {longShortTermLayer(node, sequences, options, {1, 35, kNoScales}),
             longShortTermLayer(node, sequences, options, {18, 37, kNoScales})},
            options.merge_outputs);
}

/// Each filter makes one number of the input and remembers the latest ones. An output is the sum of those of
/// `rank` filters, each weighted by its age.
void svdf(Node& node) {
  const auto options = node.options<file::SVDFOptions>();
  const Sequences batch = sequencesOf(node, 2, true);
  const size_t rows = batch.rows, filters = rowsOf(node, 1), rank = options.rank;
  const size_t ages = rowsOf(node, 2) > 0 ? node.floats(2)[1] : 0;
  if (options.rank < 1 || filters % rank != 0) throw std::runtime_error("its rank does not fit the filters");
  const int outputs = static_cast<int>(filters / rank);
  Convolution product =
      connection(batch.rows, batch.features, static_cast<int>(filters), file::Activation::None);
  product.weights = node.constantFloats(1, filters * batch.features);
  memoryOf(node, 4, rows * filters * ages);
  const auto weights = std::make_shared<const LargeVector<float>>(optionalFloats(node, 2, filters * ages));
  const auto biases = std::make_shared<const LargeVector<float>>(optionalFloats(node, 3, outputs));
  const auto activate = function(options.activation);
  const Bind bind = bindConvolution(product);

  node.compute({0, 4}, kTfLiteFloat32, {batch.rows, outputs}, [=](const Operands& at) -> Task {
    const auto latest = std::make_shared<LargeVector<float>>(rows * filters);
    const Task filter = bind({{at.input<float>(0)}, {latest->data()}});
    return [=, seen = at.memory<float>(1), to = at.result<float>()] {
      filter();
      for (size_t i = 0; i < rows * filters; ++i) {
        float* oldest = seen + i * ages;
        std::copy(oldest + 1, oldest + ages, oldest);
        oldest[ages - 1] = (*latest)[i];
      }
      for (size_t i = 0; i < rows * outputs; ++i) {
        float sum = biases->empty() ? 0 : (*biases)[i % outputs];
        for (size_t k = i * rank; k < (i + 1) * rank; ++k)
          sum = std::inner_product(seen + k * ages, seen + (k + 1) * ages, &(*weights)[k % filters * ages],
                                   sum);
        to[i] = activate(sum);
      }
    };
  });
}

}  // namespace

Family recurrent() {
  using file::Operator;
  return {
      {Operator::BIDIRECTIONAL_SEQUENCE_LSTM, bidirectionalLstm},
      {Operator::BIDIRECTIONAL_SEQUENCE_RNN, bidirectionalRnn},
      {Operator::LSTM, lstm},
      {Operator::RNN, rnn},
      {Operator::SVDF, svdf},
      {Operator::UNIDIRECTIONAL_SEQUENCE_LSTM, sequenceLstm},
      {Operator::UNIDIRECTIONAL_SEQUENCE_RNN, sequenceRnn},
  };
}

}  // namespace tflite
