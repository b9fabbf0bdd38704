/*
 * Drives the comparison with the reference from the command line. Models are rebuilt from family,
 * kind of numbers and seed, and the files of one model share the title made from these three.
 * Writing leaves models and inputs in a folder; comparing and recording pick up the answers put
 * beside them as `.out`. As comparing builds each model afresh instead of reading it back, the
 * generators must not change between writing and comparing.
 */
#include <cstdint>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <random>
#include <set>

#include "Layers.h"
#include "OneNode.h"

/// The program behind compare.mjs.
///
///   reference write FOLDER OPERATOR FIRST COUNT   writes random models and their inputs
///   reference compare FOLDER                      runs them and compares with what the reference left beside
///   them
///   reference damage - OPERATOR FIRST COUNT       runs random models after damaging them, for a sanitizer
///   reference expose NETWORK FILE                 writes a network with all its layers as outputs
///   reference layers NETWORK FILE                 compares it with the reference, layer by layer
namespace tflite::reference {
namespace {

namespace fs = std::filesystem;

void writeBytes(const fs::path& path, const std::vector<uint8_t>& bytes) {
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// A file that cannot be opened gives an empty vector, not an exception, so absence has to be asked
// of `fs::exists` beforehand.
std::vector<uint8_t> readBytes(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Searching backwards from position 0 can match only at the start, so this tests the prefix. It
// decides how a model is written and compared and keeps it out of the recorded answers, so the
// family of a network has to bear it.
bool isNetwork(const Family& family) { return family.name.rfind("NETWORK_", 0) == 0; }

bool isNamed(const Family& family, const std::string& name) {
  return name == "all" || family.name == name || (name == "networks" && isNetwork(family));
}

// Seeds run from `first` up to but not including `first + count`: 10 and 3 give 10, 11 and 12. A
// name that fits no family runs nothing and counts as no failure.
template <typename Action>
void forEachCase(const std::string& name, unsigned first, unsigned count, const Action& action) {
  for (const Family& family : families())
    if (isNamed(family, name))
      for (const Numbers numbers : family.numbers)
        for (unsigned seed = first; seed < first + count; ++seed) action(family, numbers, seed);
}

int writeAll(const fs::path& folder, const std::string& name, unsigned first, unsigned count) {
  int failed = 0;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    const std::string title = nameOf(family, numbers, seed);
    try {
      const Model model = write(family, numbers, seed);
      // The reference has to give the result of each layer, while `compareAll` hands the plain
      // network to `compareLayers`.
      writeBytes(folder / (title + ".tflite"), isNetwork(family) ? withAllLayers(model.file) : model.file);
      for (size_t i = 0; i < model.inputs.size(); ++i)
        writeBytes(folder / (title + ".in" + std::to_string(i)), model.inputs[i]);
    } catch (const std::exception& error) {
      std::cout << title << " cannot be written: " << error.what() << '\n';
      ++failed;
    }
  });
  return failed;
}

std::vector<float> layersOf(const fs::path& answer) {
  const std::vector<uint8_t> bytes = readBytes(answer);
  // Rounds down, so trailing bytes that fill no float are dropped: 10 bytes give 2 numbers.
  std::vector<float> numbers(bytes.size() / sizeof(float));
  std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(float));
  return numbers;
}

/// Empty when there is none.
std::string answerTo(const fs::path& folder, const std::string& title) {
  std::string line;
  std::getline(std::ifstream(folder / (title + ".out")), line);
  return line;
}

int compareAll(const fs::path& folder, const std::string& name, unsigned first, unsigned count) {
  int failed = 0, compared = 0;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    const std::string title = nameOf(family, numbers, seed);
    const fs::path answer = folder / (title + ".out");
    // Models without an answer stay out of both counts, so the total can be smaller than what was
    // asked for.
    if (!fs::exists(answer)) return;
    std::string difference;
    try {
      const Model model = write(family, numbers, seed);
      difference = isNetwork(family) ? compareLayers(model.file, model.inputs, layersOf(answer)).difference
                                     : compare(run(model.file, model.inputs),
                                               readAnswer(answerTo(folder, title)), model.steps);
    } catch (const std::exception& error) {
      // An exception while building, running or comparing counts as a difference of this model,
      // and the others still run.
      difference = error.what();
    }
    ++compared;
    if (difference.empty()) return;
    ++failed;
    std::cout << title << ": " << difference << '\n';
  });
  std::cout << compared - failed << " of " << compared << " models agree\n";
  return failed;
}

/// Replaces the recorded answers of these operators.
int record(const fs::path& folder, const std::string& name, unsigned first, unsigned count) {
  constexpr size_t kLongest = 150;
  // A set, so that the file comes out sorted and without repeated lines, whatever the order of the
  // cases.
  std::set<std::string> lines;
  std::ifstream before(VESK_RECORDED_ANSWERS);
  // Keeps the lines of other operators, told by what stands before the first dot. With `all`, none
  // are kept.
  for (std::string line; std::getline(before, line);)
    if (name != "all" && line.substr(0, line.find('.')) != name) lines.insert(line);

  std::map<std::string, size_t> recorded;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    if (isNetwork(family)) return;
    const std::string title = nameOf(family, numbers, seed);
    const std::string answer = answerTo(folder, title);
    // Answers passed over here are not counted below, so they take no place from a shorter one.
    if (answer.find(' ') == std::string::npos || answer.size() > kLongest) return;
    const size_t enough = numbers == Numbers::Floats ? 3 : 1;
    // The key is the title up to its last dot. Each such group keeps its first three answers in
    // floats, or its first one otherwise.
    if (++recorded[title.substr(0, title.rfind('.'))] <= enough) lines.insert(title + ": " + answer);
  });
  // Opening empties the file, so this has to come after the old lines were read.
  std::ofstream after(VESK_RECORDED_ANSWERS);
  for (const std::string& line : lines) after << line << '\n';
  return 0;
}

/// Changes a few words or bits.
std::vector<uint8_t> damaged(std::vector<uint8_t> file, std::mt19937& random) {
  constexpr int32_t kWords[] = {0, 1, -1, 2, 3, 255, 1 << 16, 1 << 30, INT32_MAX, INT32_MIN};
  for (int i = 1 + static_cast<int>(random() % 3); i > 0; --i) {
    if (random() % 2 == 0) {
      // `%` binds tighter than `<<`, so this flips one of the bits 0 to 7 of one byte.
      file[random() % file.size()] ^= static_cast<uint8_t>(1 << random() % 8);
    } else {
      const int32_t word = kWords[random() % std::size(kWords)];
      // Words go to multiples of four where a whole one fits: 10 bytes allow offsets 0 and 4. With
      // fewer than four bytes the modulus would be zero.
      std::memcpy(&file[random() % (file.size() / 4) * 4], &word, sizeof(word));
    }
  }
  return file;
}

/// An intact file of a network that makes less sense: with tensors, nodes and borders mixed up.
std::vector<uint8_t> rewired(const std::vector<uint8_t>& file, std::mt19937& random) {
  // Unpacking to objects and packing them again writes all offsets anew, so the file stays well
  // formed while its contents stop fitting together.
  file::ModelT model;
  file::GetModel(file.data())->UnPackTo(&model);
  const auto oneOf = [&](auto& list) -> auto& { return list[random() % list.size()]; };
  for (int i = 1 + static_cast<int>(random() % 4); i > 0; --i) {
    // Looked up in every round, since the last case can put another graph first.
    file::SubgraphT& graph = *model.subgraphs[0];
    const int tensor = static_cast<int>(random() % graph.tensors.size());
    auto& border = random() % 2 == 0 ? graph.inputs : graph.outputs;
    switch (random() % 9) {
      case 0:
        border.push_back(tensor);
        break;
      case 1:
        if (!border.empty()) border.erase(border.begin() + random() % border.size());
        break;
      case 2:
        graph.nodes.erase(graph.nodes.begin(), graph.nodes.begin() + random() % (graph.nodes.size() + 1));
        break;
      case 3:
        // Each `oneOf` draws anew, so the node checked here need not be the one changed, whose
        // inputs are therefore checked again.
        if (!graph.nodes.empty() && !oneOf(graph.nodes)->inputs.empty()) {
          auto& inputs = oneOf(graph.nodes)->inputs;
          if (!inputs.empty()) oneOf(inputs) = tensor;
        }
        break;
      case 4:
        if (!graph.nodes.empty()) std::swap(oneOf(graph.nodes), oneOf(graph.nodes));
        break;
      case 5:
        graph.tensors[tensor]->buffer = oneOf(graph.tensors)->buffer;
        break;
      case 6:
        graph.tensors[tensor]->type = oneOf(graph.tensors)->type;
        break;
      case 7:
        graph.tensors[tensor]->shape = oneOf(graph.tensors)->shape;
        break;
      default:
        // The copy goes to the end, then a random graph trades places with the first. If that is
        // the first itself, the order stays.
        model.subgraphs.push_back(std::make_unique<file::SubgraphT>(graph));
        oneOf(model.subgraphs).swap(model.subgraphs[0]);
    }
  }
  flatbuffers::FlatBufferBuilder builder;
  file::FinishModelBuffer(builder, file::Model::Pack(builder, &model));
  return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

bool isIntact(const std::vector<uint8_t>& file) {
  flatbuffers::Verifier verifier(file.data(), file.size());
  return file::VerifyModelBuffer(verifier);
}

/// Whatever the bytes are, the interpreter refuses them or runs.
int damageAll(const fs::path&, const std::string& name, unsigned first, unsigned count) {
  int ran = 0, refused = 0;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    const Model model = write(family, numbers, seed);
    const std::string title = nameOf(family, numbers, seed);
    // Seeded by the title, so that a case is damaged the same way in every run and a failure can
    // be repeated.
    std::seed_seq damage(title.begin(), title.end());
    std::mt19937 random(damage);
    std::vector<uint8_t> file = random() % 2 == 0 ? rewired(model.file, random) : damaged(model.file, random);
    while (!isIntact(file)) file = damaged(model.file, random);  // those are refused at once
    try {
      // The results do not matter: running through and throwing both pass. What would count is a
      // crash or a sanitizer's report.
      run(file, model.inputs);
      ++ran;
    } catch (const std::exception&) {
      ++refused;
    }
  });
  std::cout << ran << " damaged models ran, " << refused << " were refused\n";
  return 0;
}

int compareNetwork(const fs::path& network, const std::string& file) {
  std::vector<std::vector<uint8_t>> inputs;
  // Inputs are numbered from 0 and end at the first number missing.
  while (fs::exists(file + ".in" + std::to_string(inputs.size())))
    inputs.push_back(readBytes(file + ".in" + std::to_string(inputs.size())));
  const auto [difference, drift] = compareLayers(readBytes(network), inputs, layersOf(file + ".out"));
  if (!difference.empty()) return std::cout << difference << '\n', 1;
  std::cout << "agrees; from end to end, results differ by up to " << drift << " of the largest\n";
  return 0;
}

}  // namespace
}  // namespace tflite::reference

// Exits with 0 when nothing failed, 1 after differences or an exception, and 2 for a wrong number
// of arguments.
int main(int count, char** arguments) try {
  using namespace tflite::reference;
  const std::string command = count > 1 ? arguments[1] : "";
  if (count == 4 && command == "expose")
    return writeBytes(arguments[3] + std::string(".tflite"), withAllLayers(readBytes(arguments[2]))), 0;
  if (count == 4 && command == "layers") return compareNetwork(arguments[2], arguments[3]);
  if (count != 6) return std::cerr << "See compare.mjs\n", 2;
  const auto first = static_cast<unsigned>(std::stoul(arguments[4]));
  const auto models = static_cast<unsigned>(std::stoul(arguments[5]));
  // The four share one signature, so one pointer can hold each of them. A command not named here
  // ends up as `compareAll`.
  const auto run = command == "write"    ? writeAll
                   : command == "record" ? record
                   : command == "damage" ? damageAll
                                         : compareAll;
  const int failed = run(arguments[2], arguments[3], first, models);
  return failed == 0 ? 0 : 1;
} catch (const std::exception& error) {
  std::cout << error.what() << '\n';
  return 1;
}
