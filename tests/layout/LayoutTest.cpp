// Keeps the folders in order: each depends only on those above it in docs/architecture.md, and its
// CMakeLists.txt names every module whose headers it includes. Keeps the pages complete.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

namespace fs = std::filesystem;

// Modules keep their folder relative to this path, as in "src/Model", because include paths and
// the rows of the page are compared in that form.
const fs::path kSource = VESK_SOURCE;

struct Module {
  std::string folder;             ///< "src/Model"
  bool ours = false;              ///< made by `vesk_module`, which says all
  std::set<std::string> depends;  ///< modules that its users see, too
  // Named after PRIVATE: the module's own files may include them, but addWithDepends doesn't hand
  // them on to its users.
  std::set<std::string> hidden;
};

// A file that can't be opened reads as an empty string, so a wrong path shows up later as
// something that isn't found.
std::string read(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// The results point into the text, which has to outlive them, so callers pass a named string. The
// pattern is needed during the call only.
std::vector<std::smatch> matches(const std::string& text, const std::regex& pattern) {
  return {std::sregex_iterator(text.begin(), text.end(), pattern), {}};
}

// Sorts the words of the calls it finds in the CMake files under src: from "Foo a.cpp DEPENDS A
// PRIVATE B", module Foo gets A in depends and B in hidden. Plain libraries are kept too, with
// ours false, so that a dependency on one leads to its folder.
std::map<std::string, Module> readModules() {
  std::map<std::string, Module> modules;
  for (const auto& entry : fs::recursive_directory_iterator(kSource / "src")) {
    if (entry.path().filename() != "CMakeLists.txt") continue;
    const std::string folder = entry.path().parent_path().lexically_relative(kSource);
    const std::string text = read(entry);

    static const std::regex kModule(R"((vesk_module|add_library)\(\s*([^)]*)\))");
    for (const std::smatch& call : matches(text, kModule)) {
      std::istringstream words(call[2]);
      std::string name, word;
      words >> name;
      Module& module = modules[name];
      module.folder = folder;
      module.ours = call[1] == "vesk_module";
      // Null until the first keyword, so that source files listed before it are passed over.
      std::set<std::string>* list = nullptr;
      while (words >> word) {
        if (word == "DEPENDS")
          list = &module.depends;
        else if (word == "PRIVATE")
          list = &module.hidden;
        else if (list)
          list->insert(word);
      }
    }
  }
  return modules;
}

/// Adds the modules that come along with one.
void addWithDepends(const std::map<std::string, Module>& modules, const std::string& name,
                    std::set<std::string>& folders) {
  const auto found = modules.find(name);
  // Names without an entry are ignored. A folder that is in the set already ends the walk, which
  // also keeps a circle of dependencies from recursing forever.
  if (found == modules.end() || !folders.insert(found->second.folder).second) return;
  for (const std::string& further : found->second.depends) addWithDepends(modules, further, folders);
}

TEST(Layout, FoldersNameWhatTheyInclude) {
  const auto modules = readModules();
  // If the pattern no longer fitted the CMake files, the loop below would have nothing to check
  // and the test would pass.
  ASSERT_GT(modules.size(), 40U);
  // Takes what stands before the last slash, so "a/b/C.h" gives a/b. An include without a folder
  // doesn't match and isn't checked.
  static const std::regex kInclude(R"re(#include "([\w/]+)/[\w.]+")re");

  for (const auto& [name, module] : modules) {
    if (!module.ours) continue;
    std::set<std::string> folders{module.folder};
    for (const std::string& other : module.depends) addWithDepends(modules, other, folders);
    for (const std::string& other : module.hidden) addWithDepends(modules, other, folders);

    for (const auto& file : fs::directory_iterator(kSource / module.folder)) {
      const std::string text = file.is_regular_file() ? read(file) : "";
      for (const std::smatch& include : matches(text, kInclude))
        EXPECT_TRUE(folders.count("src/" + include[1].str()))
            << file.path() << " includes " << include[0] << ", which " << name << " doesn't depend on";
    }
  }
}

TEST(Layout, FoldersDependOnThoseAbove) {
  const std::string page = read(kSource / "docs/architecture.md");
  std::map<std::string, int> places;
  // The place is the size before the insertion, so the first row gets 0, the next one 1, and so on
  // down the page.
  for (const std::smatch& row : matches(page, std::regex("\n\\| `([^`]+)` \\|")))
    places.emplace(row[1], static_cast<int>(places.size()));

  const auto modules = readModules();
  for (const auto& [name, module] : modules) {
    if (!module.ours) continue;
    std::set<std::string> all = module.depends;
    all.insert(module.hidden.begin(), module.hidden.end());
    for (const std::string& other : all) {
      const auto found = modules.find(other);
      if (found == modules.end() || found->second.folder == module.folder) continue;
      // A folder without a row fails the test in here; the 0 merely lets the comparison go on.
      const auto place = [&](const std::string& folder) {
        const auto row = places.find(folder);
        EXPECT_NE(row, places.end()) << folder << " has no row in docs/architecture.md";
        return row == places.end() ? 0 : row->second;
      };
      EXPECT_GT(place(module.folder), place(found->second.folder)) << name << " depends on " << other;
    }
  }
}

TEST(Layout, PagesAreComplete) {
  const struct {
    const char* page;
    const char* folder;
    const char* name;
  } cases[] = {
      {"docs/settings.md", "src/config", R"re(Setting<[^;]*\{\s*"(\w+)")re"},
      {"docs/settings.md", "src", R"re("((?:OSTREL|VESK)_[A-Z_]+)")re"},
      {"docs/architecture.md", "src", R"re(platform::Thread\(\s*"([^"]+)")re"},
      {"docs/control-channel.md", "src/handlers", R"re(\{"([A-Z]\w+)", )re"},
      {"docs/control-channel.md", "src/Streaming", R"re(getType\(\) == "(\w+)")re"},
  };
  // For example, {"Pause", in a file of src/handlers yields Pause, which docs/control-channel.md
  // must then contain.
  for (const auto& [page, folder, name] : cases) {
    const std::string text = read(kSource / page);
    std::set<std::string> names;
    for (const auto& file : fs::recursive_directory_iterator(kSource / folder)) {
      const std::string code = file.is_regular_file() ? read(file) : "";
      for (const std::smatch& match : matches(code, std::regex(name))) names.insert(match[1]);
    }
    // A pattern that finds nothing has fallen out of step with the code and would otherwise let
    // the page pass unchecked.
    EXPECT_FALSE(names.empty()) << name;
    for (const std::string& each : names)
      EXPECT_NE(text.find(each), std::string::npos) << page << " doesn't tell of " << each;
  }
}

}  // namespace
