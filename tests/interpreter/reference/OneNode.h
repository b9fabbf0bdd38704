#pragma once

#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "interpreter/Graph.h"
#include "interpreter/ModelWriter.h"

/// Random models of one node, and networks, to be computed by us and by the reference.
namespace tflite::reference {

/// How a model holds its numbers: real ones in the first four, of which the last has 8-bit weights and all
/// else in floats. Plain integers stand for nothing else.
enum class Numbers { Floats, Int8, UInt8, Int8Weights, Int32, Int64, PlainInt8, PlainUInt8 };

/// What came out of a run.
struct Result {
  TfLiteType type;
  Shape shape;
  std::vector<double> numbers;
};

struct Model {
  std::vector<uint8_t> file;
  std::vector<std::vector<uint8_t>> inputs;  ///< The content of each.
  std::vector<double> steps;                 ///< By how much each output may differ: 0 for rounding only.
};

struct Range {
  double low;
  double high;
};

/// Writes a model of one node while its operands are chosen, all by one seed. The same code makes the model
/// in floats and quantized. Types that the reference does not take at the border of a network are converted
/// there.
class OneNode {
 public:
  /// `expected` is what the same model gave in floats: a file names the shapes and scales of its outputs.
  OneNode(unsigned seed, Numbers numbers, std::vector<Result> expected)
      : random_(seed), scales_(seed), numbers_(numbers), expected_(std::move(expected)) {}

  int any(int from, int to) { return static_cast<int>(random_() % (to - from + 1u)) + from; }
  bool maybe() { return any(0, 1) == 1; }
  template <typename Choice>
  Choice oneOf(const std::vector<Choice>& choices) {
    return choices[any(0, static_cast<int>(choices.size()) - 1)];
  }
  Shape shape(int rank, int largest = 5);
  /// A shape that can be repeated to fill `result`.
  Shape partOf(const Shape& result);

  /// Numbers as `numbers` says.
  int input(const Shape& shape, Range range = {-3, 3});
  int constant(const Shape& shape, Range range = {-3, 3});
  int inputOrConstant(const Shape& shape, Range range = {-3, 3});
  /// A constant with many zeros, of which the file keeps only the others: in pieces of rows.
  int sparse(int rows, int pieces, int pieceLength);
  /// The factors of a product, with one scale for each index of `channels` (-1 for one in all) when they are
  /// quantized, and what is added to it.
  int weights(const Shape& shape, int channels);
  int bias(int count);
  int bias(int count, float scale);  ///< The scale when quantized, if not that of the last weights.

  /// What a recurrent operator remembers, and what it computes on its way. When the model is quantized, these
  /// and some of its weights are `fine`: 16 bits, around zero.
  int memory(const Shape& shape, Range range, bool fine = false);
  void intermediate(Range range, bool fine);
  int fineWeights(const Shape& shape);
  int normalization(int count) {
    return isQuantized() ? fineWeights({count}) : constant(file::Type::Float32, {count}, {-1, 1});
  }

  /// Numbers of a fixed type. Complex ones are the spectrum of an image of that shape.
  int input(file::Type type, const Shape& shape, Range range);
  int constant(file::Type type, const Shape& shape, Range range);
  int list(const std::vector<int>& integers) { return writer_.addConstant(integers); }
  /// Two numbers in each row.
  int table(const std::vector<int>& integers) {
    return writer_.addConstant({static_cast<int>(integers.size()) / 2, 2}, integers, file::Type::Int32);
  }

  /// The node itself. `types` are those of its outputs, where floats stand for `numbers`.
  template <typename Options = file::OptionsUnion>
  void node(file::Operator code, const std::vector<int>& operands, Options options = {},
            const std::vector<file::Type>& types = {file::Type::Float32}) {
    writer_.addNode(code, operands, outputs(types), std::move(options));
    writer_.setIntermediates(intermediates_);
    finish();
  }

  /// Outputs have the scale of the first operand, as the format asks of some operators, or that of `range`.
  void keepScale() { keepsScale_ = true; }
  void fixScale(Range range) { fixedRange_ = range; }

  /// For results that the reference computes early, or whose size it learns late: it loses them at the
  /// border.
  void copyResults() { copiesResults_ = true; }

  /// For networks of several nodes: adds one and gives its output. It has the scale of the operand
  /// `scaleFrom`, that of `range`, or one for the numbers that came out in floats.
  template <typename Options = file::OptionsUnion>
  int layer(file::Operator code, const std::vector<int>& operands, Options options = {}, int scaleFrom = -1,
            Range range = {0, 0}) {
    const int result = hidden(scaleFrom, range);
    writer_.addNode(code, operands, {result}, std::move(options));
    return result;
  }
  /// A layer of several outputs, all with the scale of `scaleFrom`.
  template <typename Options>
  std::vector<int> layers(file::Operator code, const std::vector<int>& operands, int count, Options options,
                          int scaleFrom) {
    std::vector<int> results;
    for (int i = 0; i < count; ++i) results.push_back(hidden(scaleFrom, {0, 0}));
    writer_.addNode(code, operands, results, std::move(options));
    return results;
  }
  /// A node for lists of integers, as converters write them for shapes.
  template <typename Options = file::OptionsUnion>
  int integers(file::Operator code, const std::vector<int>& operands, const Shape& shape,
               Options options = {}) {
    const int result = writer_.addTensor("integers", shape, file::Type::Int32);
    writer_.addNode(code, operands, {result}, std::move(options));
    return result;
  }
  /// The next weights and biases are for this operand.
  void multiply(int operand) { operandScales_ = {scaleOfTensor_[operand]}; }
  /// Weights that keep the size of the numbers from layer to layer. In floats, the file may store `halves`.
  int layerWeights(const Shape& shape, int channels, bool halves);
  /// The same numbers with the scale of another tensor, where the operators for int8 want one scale.
  int rescale(int tensor, const Shape& shape, int like);
  void finishNetwork(const std::vector<int>& outputs);
  Numbers numbers() const { return numbers_; }

  Model write();

 private:
  int hidden(int scaleFrom, Range range);

  struct Scale {
    float scale;
    int zero;
  };

  std::vector<double> numbers(size_t count, Range range);
  std::vector<int> outputs(const std::vector<file::Type>& types);
  void quantize(int tensor, Range range, bool fine);
  void finish();
  bool isQuantized() const { return numbers_ == Numbers::Int8 || numbers_ == Numbers::UInt8; }
  file::Type type() const;
  Scale scaleOf(Range range) const;
  /// Integers without a sign are not negative.
  Range plain(Range range) const;

  std::mt19937 random_;
  std::mt19937 scales_;  // apart, so that all else is the same in floats
  Numbers numbers_;
  std::vector<Result> expected_;
  ModelWriter writer_;
  Model model_;
  std::vector<int> borderInputs_;
  std::vector<int> borderOutputs_;
  std::vector<std::pair<int, file::Type>> results_;
  std::vector<Scale> operandScales_;
  std::vector<float> weightScales_;
  bool keepsScale_ = false;
  bool copiesResults_ = false;
  Range fixedRange_{0, 0};
  std::vector<int> hidden_;
  std::vector<int> intermediates_;
  std::map<int, Scale> scaleOfTensor_;
};

/// An operator's random models.
struct Family {
  std::string name;
  void (*write)(OneNode& model);
  std::vector<Numbers> numbers = {Numbers::Floats};
};
const std::vector<Family>& operators();
/// The same and whole networks.
const std::vector<Family>& families();

/// An answer of the reference: the numbers of each output, with a bar between two outputs.
using Answer = std::vector<std::vector<double>>;
Answer readAnswer(const std::string& line);

/// The largest magnitude of a number that is finite.
double largest(const std::vector<double>& numbers);

/// The results of the second run: recurrent operators go on from the first. Throws what the interpreter
/// reports.
std::vector<Result> run(const std::vector<uint8_t>& file, const std::vector<std::vector<uint8_t>>& inputs);
Model write(const Family& family, Numbers numbers, unsigned seed);

/// "ADD.int8.3": how a random model is known. Throws for what is none.
std::string nameOf(const Family& family, Numbers numbers, unsigned seed);
Model write(const std::string& name);

/// Empty when the results agree.
std::string compare(const std::vector<Result>& results, const Answer& expected,
                    const std::vector<double>& steps);

}  // namespace tflite::reference
