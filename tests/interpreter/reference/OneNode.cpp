/*
 * Writes random TFLite models from a seed, runs them through the interpreter and compares the
 * results with a reference's answers. A model is written twice with the same seed: in floats
 * first, then in the wanted kind of numbers, with the results of the float run supplying output
 * shapes and scales. While a family's code picks operands, tensors and nodes go into one writer,
 * and the scales of operands and weights are remembered because biases and outputs depend on them.
 * Operands therefore come before weights, weights before biases, and all of these before the node.
 * Both passes have to draw the same random numbers, so choices that concern quantization alone use
 * a second generator.
 */
#include "OneNode.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>

#include "../Models.h"

namespace tflite::reference {
namespace {

using file::Type;

// Indexed by the value of `Numbers`, so the order has to follow that enum. These words are part of
// model names, which write(name) matches exactly.
constexpr const char* kNames[] = {"float", "int8",  "uint8",      "weights",
                                  "int32", "int64", "plain_int8", "plain_uint8"};

// The cast cuts off fractions, so callers round first for integer types. Numbers must already fit
// the type. Bytes keep the order of the machine.
template <typename Number>
std::vector<uint8_t> bytesOf(const std::vector<double>& numbers) {
  std::vector<uint8_t> bytes(numbers.size() * sizeof(Number));
  for (size_t i = 0; i < numbers.size(); ++i) {
    const auto number = static_cast<Number>(numbers[i]);
    std::memcpy(&bytes[i * sizeof(Number)], &number, sizeof(Number));
  }
  return bytes;
}

// Bool shares the one-byte form of UInt8. Half floats do not pass through here: layerWeights()
// hands their bits to the writer itself.
std::vector<uint8_t> bytesOf(Type type, const std::vector<double>& numbers) {
  switch (type) {
    case Type::Float32:
      return bytesOf<float>(numbers);
    case Type::Int32:
      return bytesOf<int32_t>(numbers);
    case Type::Int64:
      return bytesOf<int64_t>(numbers);
    case Type::Int8:
      return bytesOf<int8_t>(numbers);
    case Type::Int16:
      return bytesOf<int16_t>(numbers);
    case Type::UInt8:
    case Type::Bool:
      return bytesOf<uint8_t>(numbers);
    default:
      throw std::logic_error("no type for random numbers");
  }
}

template <typename Number>
std::vector<double> numbersOf(const void* data, size_t count) {
  const auto* numbers = static_cast<const Number*>(data);
  return {numbers, numbers + count};
}

std::vector<double> numbersOf(TfLiteType type, const void* data, size_t count) {
  if (type == kTfLiteFloat32) return numbersOf<float>(data, count);
  if (type == kTfLiteInt32) return numbersOf<int32_t>(data, count);
  if (type == kTfLiteUInt8) return numbersOf<uint8_t>(data, count);
  if (type == kTfLiteInt8) return numbersOf<int8_t>(data, count);
  throw std::logic_error("no type for the border of a network");
}

/// Keeps the last message.
class Reporter : public ErrorReporter {
 public:
  // Longer messages are cut to 999 characters, while the returned size is that of the whole text.
  // Each report replaces the one before, so an exception in run() carries the latest.
  int Report(const char* format, va_list arguments) override {
    char text[1000];
    const int size = std::vsnprintf(text, sizeof(text), format, arguments);
    message = text;
    return size;
  }
  std::string message;
};

/// Where only weights are 8-bit numbers, the reference rounds inputs to such as well, by up to 1.2 % of ours.
/// This is what that can change in a sum.
constexpr double kRoundedInputs = 0.2;

/// The reference takes only these at the border of a network.
bool isBorderType(Type type) { return type == Type::Float32 || type == Type::Int32 || type == Type::UInt8; }

}  // namespace

// The table follows the order of `Numbers`. Int8Weights gives Float32 because its inputs and
// outputs stay floats; weights() and layerWeights() choose the 8-bit type themselves.
Type OneNode::type() const {
  constexpr Type kTypes[] = {Type::Float32, Type::Int8,  Type::UInt8, Type::Float32,
                             Type::Int32,   Type::Int64, Type::Int8,  Type::UInt8};
  return kTypes[static_cast<int>(numbers_)];
}

// Both ends are included, so no dimension is 0.
Shape OneNode::shape(int rank, int largest) {
  Shape shape(rank);
  for (int& dim : shape) dim = any(1, largest);
  return shape;
}

// Drops some leading dimensions, possibly all of them, which leaves a scalar. Then each remaining
// one becomes 1 in about a third of the cases: {2, 3, 4} may turn into {3, 4} and then {1, 4}.
Shape OneNode::partOf(const Shape& result) {
  Shape part(result.begin() + any(0, static_cast<int>(result.size())), result.end());
  for (int& dim : part)
    if (any(0, 2) == 0) dim = 1;
  return part;
}

// Picks from 1025 evenly spaced values with both ends included: in {-3, 3}, a draw of 512 gives
// exactly 0. One draw is spent on each number whatever the type, which keeps the float and the
// quantized pass in step.
std::vector<double> OneNode::numbers(size_t count, Range range) {
  std::vector<double> numbers(count);
  for (double& number : numbers)
    number = range.low + (range.high - range.low) * static_cast<double>(random_() % 1025) / 1024;
  return numbers;
}

OneNode::Scale OneNode::scaleOf(Range range) const {
  // The range is widened to include 0 so that zero has an exact integer. The least width of 1e-3
  // avoids dividing by a zero scale when all numbers are 0. For {-1, 4.1} the scale is 5.1 / 255 =
  // 0.02 and zero lies at 50 for UInt8, or at -128 + 50 = -78 for Int8.
  range = {std::min(range.low, 0.0), std::max(range.high, 0.0)};
  const auto scale = static_cast<float>(std::max(range.high - range.low, 1e-3) / 255);
  const int lowest = numbers_ == Numbers::Int8 ? -128 : 0;
  return {scale, lowest + static_cast<int>(std::lround(-range.low / scale))};
}

// The width stays the same: {-3, 3} becomes {0, 6}. Without this shift, negative numbers would be
// cast to an unsigned type.
Range OneNode::plain(Range range) const {
  return numbers_ == Numbers::PlainUInt8 ? Range{0, range.high - range.low} : range;
}

// A quantized model still takes floats at its border, and a QUANTIZE node turns them into
// integers. So the same input numbers are drawn as in the float pass. The order of calls matters:
// the first scale stored in `operandScales_` is the one that bias() and keepScale() use.
int OneNode::input(const Shape& shape, Range range) {
  if (!isQuantized()) return input(type(), shape, plain(range));
  const int border = input(Type::Float32, shape, range);
  const Scale scale = scaleOf(range);
  const int quantized = writer_.addTensor("quantized", shape, type());
  writer_.quantize(quantized, {scale.scale}, {scale.zero});
  writer_.addNode(file::Operator::QUANTIZE, {border}, quantized);
  operandScales_.push_back(scale);
  scaleOfTensor_[quantized] = scale;
  return quantized;
}

int OneNode::constant(const Shape& shape, Range range) {
  if (!isQuantized()) return constant(type(), shape, plain(range));
  const Scale scale = scaleOf(range);
  const int lowest = numbers_ == Numbers::Int8 ? -128 : 0;
  std::vector<double> content = numbers(elementCount(shape), range);
  // With a scale of 0.02 and zero at -78, the number 1.0 is stored as 50 - 78 = -28. The clamp
  // catches ends of the range that rounding pushes past the 8 bits.
  for (double& number : content)
    number = std::clamp<double>(std::round(number / scale.scale) + scale.zero, lowest, lowest + 255);
  const int tensor = writer_.addConstant(shape, type(), bytesOf(type(), content));
  writer_.quantize(tensor, {scale.scale}, {scale.zero});
  operandScales_.push_back(scale);
  scaleOfTensor_[tensor] = scale;
  return tensor;
}

int OneNode::inputOrConstant(const Shape& shape, Range range) {
  return maybe() ? input(shape, range) : constant(shape, range);
}

// Goes through the pieces row by row and keeps about half. `indices` holds the column of each kept
// piece, and `segments` the count of kept pieces up to the end of each row, after a leading 0.
// With 2 rows of 3 pieces, of which numbers 0, 2 and 4 are kept, `indices` is {0, 2, 1} and
// `segments` is {0, 2, 3}.
int OneNode::sparse(int rows, int pieces, int pieceLength) {
  std::vector<double> content;
  file::Int32VectorT segments, indices;
  segments.values = {0};
  for (int i = 0; i < rows * pieces; ++i) {
    // Forces the last piece in when none was kept, so the constant has some content.
    const bool isLastChance = i == rows * pieces - 1 && content.empty();
    if (maybe() || isLastChance) {
      indices.values.push_back(i % pieces);
      for (const double number : numbers(pieceLength, {-3, 3})) content.push_back(number);
    }
    if ((i + 1) % pieces == 0) segments.values.push_back(static_cast<int>(indices.values.size()));
  }
  file::SparsityT sparsity;
  // Rows are the outermost level, then pieces, then the numbers in a piece. The block map says
  // that pieces divide dimension 1, the columns.
  sparsity.traversal_order = {0, 1, 2};
  sparsity.block_map = {1};
  for (const int size : {rows, 0, pieceLength}) {
    sparsity.dim_metadata.push_back(std::make_unique<file::DimensionMetadataT>());
    sparsity.dim_metadata.back()->dense_size = size;
  }
  // The middle level is the compressed one. It is described by its segments and indices, which is
  // why its dense size was left at 0.
  sparsity.dim_metadata[1]->format = file::DimensionFormat::SparseCSR;
  sparsity.dim_metadata[1]->array_segments.Set(std::move(segments));
  sparsity.dim_metadata[1]->array_indices.Set(std::move(indices));
  const int tensor =
      writer_.addConstant({rows, pieces * pieceLength}, Type::Float32, bytesOf(Type::Float32, content));
  writer_.setSparsity(tensor, std::move(sparsity));
  return tensor;
}

// The stored integers are the drawn numbers times 127, whatever scale a channel gets. Channels
// with another scale thus stand for other weights than in the float pass. Leaves `weightScales_`
// for the next bias().
int OneNode::weights(const Shape& shape, int channels) {
  std::vector<double> content = numbers(elementCount(shape), {-1, 1});
  if (numbers_ == Numbers::Floats)
    return writer_.addConstant(shape, Type::Float32, bytesOf(Type::Float32, content));
  weightScales_ = {1.0f / 127};
  // Converters write 0 for a channel whose weights all are. The reference takes that in 8-bit convolutions.
  const unsigned least = numbers_ == Numbers::Int8 ? 0 : 1;
  // About half of the Int8 models and all with Int8Weights get a scale for each channel if
  // `channels` is given. The first stays 1/127. The others are 0, 1 or 2 times 1/254 for Int8, so
  // no weight outgrows its float counterpart, and 1 to 3 times 1/254 for Int8Weights.
  if (channels >= 0 &&
      (numbers_ == Numbers::Int8Weights || (numbers_ == Numbers::Int8 && scales_() % 2 == 0)))
    for (int i = 1; i < shape[channels]; ++i)
      weightScales_.push_back(static_cast<float>(least + scales_() % 3) / 254);
  const Type type = numbers_ == Numbers::UInt8 ? Type::UInt8 : Type::Int8;
  const int zero = numbers_ == Numbers::UInt8 ? 128 : 0;
  for (double& number : content) number = std::round(number * 127) + zero;
  const int tensor = writer_.addConstant(shape, type, bytesOf(type, content));
  // -1 means one scale for the whole tensor, but the file still needs a valid dimension, hence 0.
  writer_.quantize(tensor, weightScales_, std::vector<int64_t>(weightScales_.size(), zero),
                   std::max(channels, 0));
  return tensor;
}

// Biases are added to sums of integer products, so their scale must be the weight scale times that
// of the first operand. With 1/127 and 0.02, a bias of 0.5 becomes 0.5 * 6350 = 3175. When
// quantized, this needs an earlier operand and weights, and `count` must equal the number of
// channels if each has its own scale.
int OneNode::bias(int count) {
  std::vector<double> content = numbers(count, {-1, 1});
  if (!isQuantized()) return writer_.addConstant({count}, Type::Float32, bytesOf(Type::Float32, content));
  std::vector<float> scales;
  for (const float weights : weightScales_) scales.push_back(weights * operandScales_.at(0).scale);
  for (int i = 0; i < count; ++i) {
    const float scale = scales[scales.size() == 1 ? 0 : i];
    // A channel of scale 0 gets a bias of 0, as dividing would give infinity or NaN.
    content[i] = scale == 0 ? 0 : std::round(content[i] / scale);
  }
  const int tensor = writer_.addConstant({count}, Type::Int32, bytesOf(Type::Int32, content));
  writer_.quantize(tensor, scales, std::vector<int64_t>(scales.size()));
  return tensor;
}

int OneNode::bias(int count, float scale) {
  // Divides by the operand's scale because bias(count) multiplies by it again, which leaves
  // `scale`. This replaces the scales of the last weights for later biases too.
  weightScales_ = {scale / (isQuantized() ? operandScales_.at(0).scale : 1)};
  return bias(count);
}

// The fine form looks at `range.high` alone and puts zero at 0, so ranges for it should be
// symmetric: {-1, 1} gives a step of 1/32768.
void OneNode::quantize(int tensor, Range range, bool fine) {
  const Scale scale = fine ? Scale{static_cast<float>(range.high) / 32768, 0} : scaleOf(range);
  writer_.quantize(tensor, {scale.scale}, {scale.zero});
}

int OneNode::memory(const Shape& shape, Range range, bool fine) {
  if (!isQuantized()) return writer_.addMemory(shape);
  const int tensor = writer_.addMemory(shape, fine ? Type::Int16 : type());
  quantize(tensor, range, fine);
  return tensor;
}

// Has to be called before node(), which attaches the collected tensors to the node it has just
// added. Models that are not quantized have none.
void OneNode::intermediate(Range range, bool fine) {
  if (!isQuantized()) return;
  intermediates_.push_back(writer_.addTensor("intermediate", {}, fine ? Type::Int16 : type()));
  quantize(intermediates_.back(), range, fine);
}

int OneNode::fineWeights(const Shape& shape) {
  if (!isQuantized()) return weights(shape, -1);
  std::vector<double> content = numbers(elementCount(shape), {-1, 1});
  // 1.0 would become 32768, one more than 16 bits with a sign can hold, so it is lowered to 32767.
  for (double& number : content) number = std::min(std::round(number * 32768), 32767.0);
  const int tensor = writer_.addConstant(shape, Type::Int16, bytesOf(Type::Int16, content));
  quantize(tensor, {-1, 1}, true);
  return tensor;
}

int OneNode::input(Type type, const Shape& shape, Range range) {
  // A complex input starts as a float image and goes through RFFT2D, whose lengths are the last
  // two dimensions. The shape therefore needs at least two.
  if (type == Type::Complex64) {
    const int border = input(Type::Float32, shape, range);
    const int spectrum = writer_.addTensor("spectrum", shape, type);
    writer_.addNode(file::Operator::RFFT2D, {border, list({*(shape.end() - 2), shape.back()})}, spectrum);
    return spectrum;
  }
  // Types that cannot cross the border travel as Int32 and are cast by a node inside the model.
  // The numbers are rounded beforehand, because bytesOf() would cut 1.9 to 1 rather than make it
  // 2.
  const Type border = isBorderType(type) ? type : Type::Int32;
  std::vector<double> content = numbers(elementCount(shape), range);
  if (border != Type::Float32)
    for (double& number : content) number = std::round(number);
  // Contents and tensors are added in pairs, since run() copies content i into input i.
  model_.inputs.push_back(bytesOf(border, content));
  borderInputs_.push_back(writer_.addTensor("input_" + std::to_string(borderInputs_.size()), shape, border));
  if (border == type) return borderInputs_.back();
  const int converted = writer_.addTensor("converted", shape, type);
  file::CastOptionsT options;
  options.in_data_type = border;
  options.out_data_type = type;
  writer_.addNode(file::Operator::CAST, {borderInputs_.back()}, converted, options);
  return converted;
}

int OneNode::constant(Type type, const Shape& shape, Range range) {
  std::vector<double> content = numbers(elementCount(shape), range);
  if (type != Type::Float32)
    for (double& number : content) number = std::round(number);
  return writer_.addConstant(shape, type, bytesOf(type, content));
}

// Float32 in `types` stands for the model's own kind of numbers; other types are taken as they
// are. Shapes are unknown in the float pass, so they stay empty there. Each output adds one entry
// to `results_` and one to `model_.steps`, and finish() relies on their equal order.
std::vector<int> OneNode::outputs(const std::vector<Type>& types) {
  std::vector<int> tensors;
  for (size_t i = 0; i < types.size(); ++i) {
    const Shape shape = i < expected_.size() ? expected_[i].shape : Shape();
    tensors.push_back(writer_.addTensor("result", shape, types[i] == Type::Float32 ? type() : types[i]));
    results_.emplace_back(tensors.back(), types[i] == Type::Float32 ? type() : types[i]);
    if (types[i] != Type::Float32 || !isQuantized()) {
      model_.steps.push_back(numbers_ == Numbers::Int8Weights ? kRoundedInputs : 0);
      continue;
    }
    Range range = fixedRange_;
    // Equal ends mean that fixScale() set no range. Then the smallest and largest result of the
    // float run decide, so that the output uses all of its 8 bits.
    if (range.high == range.low && i < expected_.size() && !expected_[i].numbers.empty()) {
      const auto [low, high] = std::minmax_element(expected_[i].numbers.begin(), expected_[i].numbers.end());
      range = {*low, *high};
    }
    // keepScale() wins over both ranges and needs at least one quantized operand.
    const Scale scale = keepsScale_ ? operandScales_.at(0) : scaleOf(range);
    writer_.quantize(tensors.back(), {scale.scale}, {scale.zero});
    model_.steps.push_back(scale.scale);
  }
  return tensors;
}

void OneNode::finish() {
  for (size_t i = 0; i < results_.size(); ++i) {
    const auto [tensor, type] = results_[i];
    // A step above 0 tells quantized 8-bit results from plain integers of the same type. The
    // former are turned into floats by DEQUANTIZE; plain Int8 has step 0 and is cast to Int32.
    const bool isQuantized = (type == Type::Int8 || type == Type::UInt8) && model_.steps[i] > 0;
    // With copyResults(), even a type that the border takes goes through a CAST, to the same type
    // if need be, so that the output is a tensor of its own.
    if (!isQuantized && isBorderType(type) && !copiesResults_) {
      borderOutputs_.push_back(tensor);
    } else {
      const Shape shape = i < expected_.size() ? expected_[i].shape : Shape();
      file::CastOptionsT options;
      options.in_data_type = type;
      options.out_data_type = isQuantized || type == Type::Float32 ? Type::Float32 : Type::Int32;
      borderOutputs_.push_back(writer_.addTensor("converted", shape, options.out_data_type));
      if (isQuantized)
        writer_.addNode(file::Operator::DEQUANTIZE, {tensor}, borderOutputs_.back());
      else
        writer_.addNode(file::Operator::CAST, {tensor}, borderOutputs_.back(), options);
    }
    writer_.rename(borderOutputs_.back(), "output_" + std::to_string(i));
  }
}

// The index counts layers in order of creation. finishNetwork() makes all of them outputs in the
// float pass, so result i there belongs to layer i here. Both passes must create the same layers
// in the same order, or shapes and scales go to the wrong ones.
int OneNode::hidden(int scaleFrom, Range range) {
  const size_t i = hidden_.size();
  const Shape shape = i < expected_.size() ? expected_[i].shape : Shape();
  const int tensor = writer_.addTensor("layer_" + std::to_string(i), shape, type());
  hidden_.push_back(tensor);
  if (!isQuantized()) return tensor;
  if (range.high == range.low && i < expected_.size() && !expected_[i].numbers.empty()) {
    const auto [low, high] = std::minmax_element(expected_[i].numbers.begin(), expected_[i].numbers.end());
    range = {*low, *high};
  }
  // `scaleFrom` must be a tensor whose scale was recorded, such as one from input(), constant() or
  // an earlier layer.
  const Scale scale = scaleFrom >= 0 ? scaleOfTensor_[scaleFrom] : scaleOf(range);
  writer_.quantize(tensor, {scale.scale}, {scale.zero});
  scaleOfTensor_[tensor] = scale;
  return tensor;
}

int OneNode::layerWeights(const Shape& shape, int channels, bool halves) {
  const double summands = static_cast<double>(elementCount(shape)) / shape[channels];
  // A sum of n products grows with the square root of n, so the limit shrinks by as much: 16
  // summands give 2^round(0.8 - 2) = 0.5, and 64 give 0.25. As a power of two it also keeps the
  // drawn numbers short in binary, which suits half floats.
  const double limit = std::exp2(std::round(0.8 - std::log2(summands) / 2));
  std::vector<double> content = numbers(elementCount(shape), {-limit, limit});
  if (numbers_ == Numbers::Floats && halves) {
    std::vector<uint16_t> stored;
    for (const double number : content) {
      int exponent = 0;
      const double mantissa = std::frexp(std::abs(number), &exponent);
      // Builds the bits of a half float. frexp() gives a mantissa from 0.5 up to 1, whereas the
      // format counts from 1 to 2, so the bias of 15 becomes 14, and 1024 is taken off for the
      // implied leading bit. 0.375 is 0.75 * 2^-1, hence 13 * 1024 + 1536 - 1024 = 13824. Zero has
      // no such form and is handled apart.
      const int bits = number == 0 ? 0 : (exponent + 14) * 1024 + static_cast<int>(mantissa * 2048) - 1024;
      stored.push_back(static_cast<uint16_t>(bits | (number < 0 ? 0x8000 : 0)));
    }
    const int weights = writer_.addTensor("weights", shape);
    writer_.addNode(file::Operator::DEQUANTIZE, {writer_.addConstant(shape, stored, Type::Float16)}, weights);
    return weights;
  }
  if (numbers_ == Numbers::Floats)
    return writer_.addConstant(shape, Type::Float32, bytesOf(Type::Float32, content));

  // The distance between neighbouring channels in the flat content. For shape {2, 3, 4} with
  // channels in dimension 1 it is 4, so element 17 belongs to channel 17 / 4 % 3 = 1. The last
  // remainder in `scale` sends all elements to entry 0 when there is a single scale.
  size_t inner = 1;
  for (size_t i = channels + 1; i < shape.size(); ++i) inner *= shape[i];
  const bool eachChannel =
      numbers_ == Numbers::Int8Weights || (numbers_ == Numbers::Int8 && scales_() % 4 != 0);
  // Starting a little above 0 keeps the scale usable for a channel whose weights are all 0.
  weightScales_.assign(eachChannel ? shape[channels] : 1, static_cast<float>(limit / 1e3));
  const auto scale = [&](size_t i) -> float& {
    return weightScales_[i / inner % shape[channels] % weightScales_.size()];
  };
  // The scales are final once all numbers were seen, so rounding needs a second loop. The largest
  // magnitude of a channel then becomes 127, unless the starting scale was larger.
  for (size_t i = 0; i < content.size(); ++i)
    scale(i) = std::max(scale(i), static_cast<float>(std::abs(content[i]) / 127));
  const Type type = numbers_ == Numbers::UInt8 ? Type::UInt8 : Type::Int8;
  const int zero = numbers_ == Numbers::UInt8 ? 128 : 0;
  for (size_t i = 0; i < content.size(); ++i) content[i] = std::round(content[i] / scale(i)) + zero;
  const int tensor = writer_.addConstant(shape, type, bytesOf(type, content));
  writer_.quantize(tensor, weightScales_, std::vector<int64_t>(weightScales_.size(), zero), channels);
  return tensor;
}

// In other modes the tensor comes back unchanged and no node is added. The extra tensor is not
// counted as a layer, so hidden() still finds the right float results.
int OneNode::rescale(int tensor, const Shape& shape, int like) {
  if (numbers_ != Numbers::Int8 || tensor == like) return tensor;
  const Scale scale = scaleOfTensor_[like];
  const int result = writer_.addTensor("rescaled", shape, type());
  writer_.quantize(result, {scale.scale}, {scale.zero});
  writer_.addNode(file::Operator::QUANTIZE, {tensor}, result);
  return result;
}

void OneNode::finishNetwork(const std::vector<int>& outputs) {
  // The first run, in floats, tells what all layers compute.
  borderOutputs_ = expected_.empty() ? hidden_ : outputs;
}

// Moves the model out, so this is the last call on an object.
Model OneNode::write() {
  model_.file = writer_.write(borderInputs_, borderOutputs_);
  return std::move(model_);
}

std::vector<Result> run(const std::vector<uint8_t>& file, const std::vector<std::vector<uint8_t>>& inputs) {
  constexpr size_t kLargestResult = 1 << 20;
  Reporter reporter;
  Network network(file, &reporter);
  if (!network.interpreter) throw std::runtime_error(reporter.message);
  if (network.allocate(kLargestResult) != kTfLiteOk) throw std::runtime_error(reporter.message);
  // Inputs are copied once, and both runs below read them.
  for (size_t i = 0; i < inputs.size(); ++i)
    std::memcpy(network.input(i).data(), inputs[i].data(), inputs[i].size());
  for (int i = 0; i < 2; ++i)
    if (network.interpreter->Invoke() != kTfLiteOk) throw std::runtime_error(reporter.message);

  std::vector<Result> results;
  for (size_t i = 0; i < network.interpreter->outputs().size(); ++i) {
    // Shapes are read after the runs, when outputs whose size depends on the data have their final
    // dimensions.
    const TfLiteTensor& tensor = *network.interpreter->tensor(network.interpreter->outputs()[i]);
    const Shape shape(tensor.dims->data, tensor.dims->data + tensor.dims->size);
    results.push_back(
        {tensor.type, shape, numbersOf(tensor.type, network.output(i).data(), elementCount(shape))});
  }
  return results;
}

// The float model is run even when floats are wanted, because its results give the second file its
// output shapes. `family.write` must make the same random choices in both passes.
Model write(const Family& family, Numbers numbers, unsigned seed) {
  OneNode floats(seed, Numbers::Floats, {});
  family.write(floats);
  const Model first = floats.write();
  OneNode node(seed, numbers, run(first.file, first.inputs));
  family.write(node);
  return node.write();
}

std::string nameOf(const Family& family, Numbers numbers, unsigned seed) {
  return family.name + "." + kNames[static_cast<int>(numbers)] + "." + std::to_string(seed);
}

// The family stands before the first dot and the seed after the last. The rest is checked by
// building each candidate's name anew, so "ADD.int8.03" is refused: its seed 3 gives "ADD.int8.3".
// A last part that is no number makes std::stoul throw.
Model write(const std::string& name) {
  const size_t dot = name.find('.');
  const unsigned seed = static_cast<unsigned>(std::stoul(name.substr(name.rfind('.') + 1)));
  for (const Family& family : families())
    if (family.name == name.substr(0, dot))
      for (const Numbers numbers : family.numbers)
        if (nameOf(family, numbers, seed) == name) return write(family, numbers, seed);
  throw std::runtime_error("There is no model " + name);
}

// Starts with one output, so an empty line means a single output without numbers. "1 2 | 3" gives
// {1, 2} and {3}. Bars need spaces around them to be words of their own.
Answer readAnswer(const std::string& line) {
  Answer answer(1);
  std::istringstream words(line);
  for (std::string word; words >> word;)
    if (word == "|")
      answer.emplace_back();
    else
      answer.back().push_back(std::stod(word));
  return answer;
}

// Infinity is left out because compare() would otherwise get an infinite tolerance. Without finite
// numbers the result is 0.
double largest(const std::vector<double>& numbers) {
  double largest = 0;
  for (const double number : numbers)
    if (std::isfinite(number)) largest = std::max(largest, std::abs(number));
  return largest;
}

// Stops at the first difference and describes it. `steps` needs an entry for each result.
std::string compare(const std::vector<Result>& results, const Answer& expected,
                    const std::vector<double>& steps) {
  if (results.size() != expected.size()) return "another number of outputs";
  for (size_t i = 0; i < results.size(); ++i) {
    const std::vector<double>& ours = results[i].numbers;
    const std::vector<double>& theirs = expected[i];
    if (ours.size() != theirs.size())
      return std::to_string(ours.size()) + " numbers, not " + std::to_string(theirs.size());
    // Quantized results may be one step off, with 1% to spare: 0.0202 for a step of 0.02. Floats
    // may differ by 1e-4 of the largest expected magnitude in that output, so 0.005 if that is 50.
    // Integers must be equal.
    const double tolerance = steps[i] > 0                        ? 1.01 * steps[i]
                             : results[i].type == kTfLiteFloat32 ? 1e-4 * largest(theirs) + 1e-30
                                                                 : 0;
    for (size_t k = 0; k < ours.size(); ++k) {
      // Equality is tested first since the difference of two equal infinities is NaN, which fails
      // the tolerance. Two NaNs count as the same.
      const bool same = ours[k] == theirs[k] || (std::isnan(ours[k]) && std::isnan(theirs[k])) ||
                        std::abs(ours[k] - theirs[k]) <= tolerance;
      if (!same)
        return "output " + std::to_string(i) + "[" + std::to_string(k) + "] is " + std::to_string(ours[k]) +
               ", not " + std::to_string(theirs[k]);
    }
  }
  return "";
}

}  // namespace tflite::reference
