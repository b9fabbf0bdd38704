#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Whole networks, compared with the reference layer by layer: what one layer rounds differently grows in
/// those after it, so that only equal operands tell whose fault a difference is.
namespace tflite::reference {

using Bytes = std::vector<uint8_t>;

/// The network with the outputs of all its layers as outputs, in floats.
Bytes withAllLayers(const Bytes& network);

struct Comparison {
  std::string difference;  ///< Empty when everything agrees.
  double drift = 0;        ///< How far the results end up from the reference's, by their largest number.
};

/// Runs each layer on what the reference got from the layers before it, and the whole network, which must
/// give what its layers give one by one. `answer` has all that came out of `withAllLayers`, one output after
/// the other.
Comparison compareLayers(const Bytes& network, const std::vector<Bytes>& inputs,
                         const std::vector<float>& answer);

}  // namespace tflite::reference
