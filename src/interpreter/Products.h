#pragma once

#include <functional>

#include "interpreter/Graph.h"

/// Steps that multiply a value with weights.
namespace tflite {

/// Makes the step once the weights and biases are known, which it takes in. The biases are null without any.
using BindWeights = std::function<Bind(const float* weights, const float* biases)>;

/// The values that a product reads.
struct Factors {
  int input;
  int weights;
  int biases;  ///< -1 for none.
};

/// Adds a step that computes `result`, all in floats. Weights that are no constants are taken in anew in
/// every run.
void addProduct(Graph& graph, const Factors& factors, const Graph::Result& result, const BindWeights& bind);

}  // namespace tflite
