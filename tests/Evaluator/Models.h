/*
 * Builds models in memory for the evaluator tests. modelOf packs networks and their descriptions
 * into a resource bundle, has the regular loader and archive classes read it and returns the first
 * model found. echoModel makes a network for it whose hand data repeats its inputs, so that a test
 * can read from the pose what the evaluator wrote into them.
 */
#pragma once

#include <list>
#include <memory>
#include <string>
#include <vector>

#include "../Model/Archives.h"
#include "Model/ModelArchive.h"
#include "Model/ModelInfo.h"
#include "interpreter/ModelWriter.h"
#include "resource_bundle/VeskResourceLoader.h"
#include "test_model/TestModel.h"

namespace vesk {

/// A model of an archive. `members` are those of its description beside the stages.
inline ModelInfo modelOf(const std::vector<TestModel>& stages, const std::string& members,
                         const std::string& engine = "tflite") {
  std::string list;
  std::vector<VeskResource> files;
  for (const TestModel& stage : stages) {
    // The length of the list so far serves as a unique name: 0 for the first stage and a larger
    // number for each later one, as the list only grows.
    const std::string name = std::to_string(list.size());
    files.push_back(makeResource("models", name + ".net", {stage.network.begin(), stage.network.end()}));
    files.push_back(makeResource("models", name + ".json", stage.metadata));
    list += (list.empty() ? "" : ",") + (R"({"id": ")" + name) + R"(", "engine": {"name": ")" + engine +
            R"("}, "os": {"name": "linux"}, "arch": {"name": "ALL"}, "model_path": "models/)" + name +
            R"(.net", "metadata_path": "models/)" + name + R"(.json"})";
  }
  static std::list<std::string> bundles;  // read as long as there are models
  // A std::list leaves its elements in place when it grows, so the memory handed to the loader
  // stays valid for earlier models too; a vector could move the strings.
  const std::string& bundle =
      bundles.emplace_back(makeBundle(manifestOf("m", "\"stages\": [" + list + "], " + members), files));
  const auto loader = std::make_shared<VeskResourceLoader>(std::make_shared<ResourceFinder>());
  loader->AddMemory(bundle.data(), bundle.size());
  // at() throws if the archive yields no model, so a broken description doesn't go unnoticed.
  return ModelArchive::create(loader, "a-1.qdat", false).getModels().at(0);
}

struct EchoInput {
  std::string name;  ///< also the class
  std::string format;
  std::vector<int> shape;
  tflite::file::Type type = tflite::file::Type::Float32;
};

/// A network that shows what its inputs hold: the left joints repeat them, one after the other.
inline TestModel echoModel(const std::vector<EchoInput>& inputs) {
  using tflite::file::Operator;
  tflite::ModelWriter writer;
  std::vector<int> tensors, parts;
  std::string entries;
  const auto addPart = [&](int size) {
    parts.push_back(writer.addConstant({1, size}, std::vector<float>(size)));
    return size;
  };
  // The left joints start at index 10 of the hand data, so ten zeros go before the inputs.
  int size = addPart(10);
  for (const auto& [name, format, shape, type] : inputs) {
    int count = 1;
    for (const int dim : shape) count *= dim;
    tensors.push_back(writer.addTensor(name, shape, type));
    int floats = tensors.back();
    // CONCATENATION needs parts of one type, so inputs of other types are cast to float first.
    if (type != tflite::file::Type::Float32) {
      floats = writer.addTensor("floats", shape);
      writer.addNode(Operator::CAST, {tensors.back()}, floats);
    }
    parts.push_back(writer.addTensor("flat", {1, count}));
    writer.addNode(Operator::RESHAPE, {floats, writer.addConstant({1, count})}, parts.back());
    size += count;
    entries += (entries.empty() ? "" : ",") + (R"({"name": ")" + name) + R"(", "class": ")" + name +
               R"(", "format": ")" + format + "\"}";
  }
  // Zeros fill the hand data up to 184 numbers. The inputs must therefore hold fewer than 174
  // values together: 43 of them give 10 + 43 and a padding of 131.
  addPart(184 - size);
  const int hands = writer.addTensor("hands", {1, 184});
  tflite::file::ConcatenationOptionsT options;
  options.axis = 1;
  writer.addNode(Operator::CONCATENATION, parts, hands, options);
  return {writer.write(tensors, {hands}),
          "{\"inputs\": [" + entries +
              R"(], "outputs": [{"name": "hands", "class": "hand_data", "format": "hands184"}],
                 "arg_dict": {"init_threshold": 0.7, "kill_threshold": 0.5}})"};
}

}  // namespace vesk
