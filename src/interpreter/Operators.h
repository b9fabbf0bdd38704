#pragma once

/// One function for each operator of the format, which prepares a node of it. BuiltinOpResolver.cpp says
/// which function serves which operator.
namespace tflite {

class Node;

// Products.cpp
void prepareConv2D(Node& node);
void prepareDepthwiseConv2D(Node& node);
void prepareFullyConnected(Node& node);

// Pooling.cpp
void prepareAveragePool2D(Node& node);
void prepareMaxPool2D(Node& node);

// Reductions.cpp
void prepareMean(Node& node);

// Resizing.cpp
void prepareResizeBilinear(Node& node);

// Combining.cpp
void prepareAdd(Node& node);
void prepareSub(Node& node);
void prepareMul(Node& node);
void prepareDiv(Node& node);
void prepareMaximum(Node& node);
void prepareMinimum(Node& node);

// Elementwise.cpp
void prepareRelu(Node& node);
void prepareRelu6(Node& node);
void preparePrelu(Node& node);
void prepareLogistic(Node& node);
void prepareTanh(Node& node);
void prepareHardSwish(Node& node);
void prepareSoftmax(Node& node);

// Conversions.cpp
void prepareCast(Node& node);

// Quantized.cpp
void prepareDequantize(Node& node);
void prepareQuantize(Node& node);

// Arrangement.cpp
void prepareReshape(Node& node);
void prepareSqueeze(Node& node);
void prepareConcatenation(Node& node);
void preparePad(Node& node);
void prepareTranspose(Node& node);
void prepareStridedSlice(Node& node);

}  // namespace tflite
