#include <algorithm>
#include <vector>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make each element of one element of each operand.
namespace tflite {
namespace {

template <typename Setup>
void combine(Node& node, const XnnOperator& op, Setup setup) {
  const Shape result = broadcast(node.floats(0), node.floats(1));
  const std::vector<size_t> a(node.floats(0).begin(), node.floats(0).end());
  const std::vector<size_t> b(node.floats(1).begin(), node.floats(1).end());
  node.compute({0, 1}, kTfLiteFloat32, result,
               bindXnn(op, [a, b, setup](xnn_operator_t op, const Operands& at) {
                 return setup(op, a.size(), a.data(), b.size(), b.data(), at.input<float>(0),
                              at.input<float>(1), at.result<float>(), nullptr);
               }));
}

template <typename Options, typename Create, typename Setup>
void combineWithin(Node& node, Create create, Setup setup) {
  const auto [low, high] = limits(node.options<Options>().activation);
  combine(node, createXnn(create, low, high, 0), setup);
}

}  // namespace

void prepareAdd(Node& node) {
  combineWithin<file::AddOptions>(node, xnn_create_add_nd_f32, xnn_setup_add_nd_f32);
}

void prepareSub(Node& node) {
  combineWithin<file::SubOptions>(node, xnn_create_subtract_nd_f32, xnn_setup_subtract_nd_f32);
}

void prepareMul(Node& node) {
  combineWithin<file::MulOptions>(node, xnn_create_multiply_nd_f32, xnn_setup_multiply_nd_f32);
}

void prepareDiv(Node& node) {
  combineWithin<file::DivOptions>(node, xnn_create_divide_nd_f32, xnn_setup_divide_nd_f32);
}

void prepareMaximum(Node& node) {
  combine(node, createXnn(xnn_create_maximum_nd_f32, 0), xnn_setup_maximum_nd_f32);
}

void prepareMinimum(Node& node) {
  combine(node, createXnn(xnn_create_minimum_nd_f32, 0), xnn_setup_minimum_nd_f32);
}

}  // namespace tflite
