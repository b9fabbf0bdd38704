#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>

#include "OneNode.h"

/// The program behind compare.mjs.
///
///   reference write FOLDER OPERATOR FIRST COUNT   writes random models and their inputs
///   reference compare FOLDER                      runs them and compares with what the reference left beside
///   them
namespace tflite::reference {
namespace {

namespace fs = std::filesystem;

void writeBytes(const fs::path& path, const std::vector<uint8_t>& bytes) {
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

template <typename Action>
void forEachCase(const std::string& name, unsigned first, unsigned count, const Action& action) {
  for (const Family& family : families())
    if (name == "all" || family.name == name)
      for (const Numbers numbers : family.numbers)
        for (unsigned seed = first; seed < first + count; ++seed) action(family, numbers, seed);
}

int writeAll(const fs::path& folder, const std::string& name, unsigned first, unsigned count) {
  int failed = 0;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    const std::string title = nameOf(family, numbers, seed);
    try {
      const Model model = write(family, numbers, seed);
      writeBytes(folder / (title + ".tflite"), model.file);
      for (size_t i = 0; i < model.inputs.size(); ++i)
        writeBytes(folder / (title + ".in" + std::to_string(i)), model.inputs[i]);
    } catch (const std::exception& error) {
      std::cout << title << " cannot be written: " << error.what() << '\n';
      ++failed;
    }
  });
  return failed;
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
    const std::string answer = answerTo(folder, title);
    if (answer.empty()) return;
    std::string difference;
    try {
      const Model model = write(family, numbers, seed);
      difference = compare(run(model.file, model.inputs), readAnswer(answer), model.steps);
    } catch (const std::exception& error) {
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
  std::set<std::string> lines;
  std::ifstream before(VESK_RECORDED_ANSWERS);
  for (std::string line; std::getline(before, line);)
    if (name != "all" && line.substr(0, line.find('.')) != name) lines.insert(line);

  std::map<std::string, size_t> recorded;
  forEachCase(name, first, count, [&](const Family& family, Numbers numbers, unsigned seed) {
    const std::string title = nameOf(family, numbers, seed);
    const std::string answer = answerTo(folder, title);
    if (answer.find(' ') == std::string::npos || answer.size() > kLongest) return;
    const size_t enough = numbers == Numbers::Floats ? 3 : 1;
    if (++recorded[title.substr(0, title.rfind('.'))] <= enough) lines.insert(title + ": " + answer);
  });
  std::ofstream after(VESK_RECORDED_ANSWERS);
  for (const std::string& line : lines) after << line << '\n';
  return 0;
}

}  // namespace
}  // namespace tflite::reference

int main(int count, char** arguments) {
  using namespace tflite::reference;
  if (count != 6) return std::cerr << "See compare.mjs\n", 2;
  const std::string command = arguments[1];
  const auto first = static_cast<unsigned>(std::stoul(arguments[4]));
  const auto models = static_cast<unsigned>(std::stoul(arguments[5]));
  const auto run = command == "write" ? writeAll : command == "record" ? record : compareAll;
  const int failed = run(arguments[2], arguments[3], first, models);
  return failed == 0 ? 0 : 1;
}
