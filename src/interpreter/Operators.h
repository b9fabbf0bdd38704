#pragma once

/// One function for each operator of the format, which prepares a node of it. They are grouped by what they
/// need: windows over an image, element by element, or only a new order of elements.
namespace tflite {

class Node;

// Windows.cpp
void prepareConv2D(Node& node);
void prepareDepthwiseConv2D(Node& node);
void prepareFullyConnected(Node& node);
void prepareAveragePool2D(Node& node);
void prepareMaxPool2D(Node& node);
void prepareMean(Node& node);
void prepareResizeBilinear(Node& node);

// Elementwise.cpp
void prepareAdd(Node& node);
void prepareSub(Node& node);
void prepareMul(Node& node);
void prepareDiv(Node& node);
void prepareMaximum(Node& node);
void prepareMinimum(Node& node);
void prepareRelu(Node& node);
void prepareRelu6(Node& node);
void preparePrelu(Node& node);
void prepareLogistic(Node& node);
void prepareTanh(Node& node);
void prepareHardSwish(Node& node);
void prepareSoftmax(Node& node);
void prepareCast(Node& node);
void prepareDequantize(Node& node);

// Arrangement.cpp
void prepareReshape(Node& node);
void prepareSqueeze(Node& node);
void prepareConcatenation(Node& node);
void preparePad(Node& node);
void prepareTranspose(Node& node);
void prepareStridedSlice(Node& node);

}  // namespace tflite
