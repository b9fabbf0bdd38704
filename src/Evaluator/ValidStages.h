#pragma once

#include "Model/ModelInfo.h"

namespace vesk {

/// Whether the metadata files of a model's stages describe one that takes camera images, gives hands and has
/// no gap between its stages. The log tells what is wrong. Native models describe themselves once they
/// are loaded: they pass.
bool ValidStages(const ModelInfo& model);

}  // namespace vesk
