/*
 * Checks logging from the outside: the fixture points the settings and the log files at a
 * temporary folder through environment variables, the tests log through macros or logger
 * functions, and then read the files back. Variables that set a level, a size or a number of days
 * have to be in place before a test logs its first line. Two tests give the background writer an
 * output that is full, a named pipe and a terminal, and ask finish_writing whether it has caught
 * up. The last one loads a plugin and expects its line in the same file as the program's own.
 */
#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/chrono.h>
#include <gmock/gmock.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <thread>

#include "log/Background.h"
#include "log/Log.h"
#include "log/Setup.h"
#include "platform/FileDescriptor.h"
#include "support/TemporaryFolder.h"

namespace zorvalith::log {
namespace {

using testing::HasSubstr;

// The folder is a member, so it exists before the constructor's body hands its path to the
// environment.
class LogTest : public testing::Test {
 protected:
  LogTest() {
    setenv("OSTREL_CONFIG_DIR", folder.c_str(), 1);
    // The logs folder itself isn't created here. Tests that put something into it beforehand have
    // to create it.
    setenv("OSTREL_LOGDIR", (folder / "logs").c_str(), 1);
  }

  // A missing file reads as an empty string, which RemovesOldDaysOnly uses to see that a file is
  // gone.
  std::string read(const std::string& name) const {
    std::ifstream file(folder / "logs" / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const vesk::test::TemporaryFolder folder;
};

TEST_F(LogTest, TellsWhereALineComesFrom) {
  const std::string text(300, 'x');
  // Holds the number of the next line, and the expectation below counts on the second macro
  // standing two lines after that. Nothing may be inserted between here and the second macro, not
  // even a comment.
  const int line = __LINE__ + 1;
  VESK_LOG_INFO(console, "Opened {}", text);
  setenv("OSTREL_VERBOSE", "", 1);
  VESK_LOG(stats, error, "void vesk::Report::print(int)", "late");
  testing::internal::CaptureStdout();
  // Called without the macro, so the line carries no function or line number: the text follows
  // right after the level.
  stats_logger().warn("{} ms", 7);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "counters would fill the system's log";

  // Compilers name the namespace between these two differently.
  const std::string function = "::LogTest_TellsWhereALineComesFrom_Test::TestBody";
  EXPECT_THAT(read("tracker_log.txt"),
              AllOf(HasSubstr(" [console] [info] zorvalith::log::"),
                    HasSubstr(fmt::format("{}()#{}:  Opened {}\n", function, line, text)),
                    HasSubstr(fmt::format(" [stats] [error] LogTest.cpp::vesk::Report::print()#{}:  late\n",
                                          line + 2)),
                    HasSubstr(" [stats] [warning] 7 ms\n")));
}

// The return type, the arguments and what follows them are cut off. Blanks and parentheses inside
// template arguments must not end the search early, nor may the parentheses of an anonymous
// namespace pass for an argument list.
TEST_F(LogTest, NamesFunctions) {
  const std::pair<const char*, const char*> names[] = {
      {"int main()", "main"},
      {"vesk::C::~C()", "vesk::C::~C"},
      {"virtual std::map<int, std::function<void(int)> > vesk::C::f(std::vector<int>) const", "vesk::C::f"},
      {"vesk::C::f(std::vector<int>) const::<lambda(auto:1)> [with auto:1 = int]", "vesk::C::f"},
      {"void vesk::D<T>::h() [with T = std::function<void(int)>]", "vesk::D<T>::h"},
      {"(anonymous namespace)::T vesk::(anonymous namespace)::f(int)", "vesk::(anonymous namespace)::f"},
  };
  for (const auto& [description, name] : names) EXPECT_EQ(function_name(description), name);
  // Both kinds of slash separate folders, and the last one of either kind counts.
  EXPECT_EQ(source_basename("/src/a\\b.cpp"), "b.cpp");
  EXPECT_EQ(source_basename("b.cpp"), "b.cpp");
}

TEST_F(LogTest, CostsNothingBelowTheLevel) {
  setenv("OSTREL_LOG_LEVEL", "warn", 1);
  // Fails the test as soon as a macro evaluates its arguments for a line that isn't written.
  const auto unwanted = [] {
    ADD_FAILURE() << "evaluated";
    return 1;
  };
  VESK_LOG_INFO(console, "{}", unwanted());
  // Error ranks above warn, yet this must not be evaluated either: the level alone doesn't decide
  // for the performance category.
  VESK_LOG_ERROR(performance, "{}", unwanted());
  // Lines that aren't wanted must not even create the folder.
  EXPECT_FALSE(std::filesystem::exists(folder / "logs"));
  VESK_LOG_WARN(console, "wanted");
  EXPECT_THAT(read("tracker_log.txt"), HasSubstr("wanted"));
}

// Values from the environment win over those in the file, and a limit on files set there turns off
// the days that the file asks for. Unusable values fall back: a size of "many" leaves the file's 9
// in force. The file's 45 days become 30, while the environment's 45 stay.
TEST_F(LogTest, ReadsSettingsFromFileAndEnvironment) {
  const struct {
    const char* config;
    std::vector<std::pair<const char*, const char*>> environment;
    // In the order level, days, hour, size, files, rotation. Fields left out of a row take the
    // defaults of Settings.
    Settings expected;
  } cases[] = {
      {R"({"log_level": "loud"})", {{"OSTREL_LOG_LEVEL", "debug"}}, {Level::debug}},
      {"[]", {}, {}},
      {R"({"log_level": "debug", "max_log_size": "5", "max_log_files": 1, "rotate_on_open": true})",
       {},
       {Level::debug, 0, 2, 5, 1, true}},
      {R"({"log_level": 2, "log_days": 45, "log_days_rotation_hour": 24})", {}, {Level::off, 30}},
      {R"({"log_days": -1, "log_days_rotation_hour": 0})", {}, {Level::info, 30, 0}},
      {R"({"log_days": 7})", {{"OSTREL_MAX_LOG_FILES", "5"}}, {Level::info, 0, 2, 1 << 20, 5}},
      {"{}",
       {{"OSTREL_LOG_LEVEL", "Info"}, {"OSTREL_LOG_DAYS", " 45 days"}, {"OSTREL_MAX_LOG_FILES", "5"}},
       {Level::off, 45}},
      {"{}", {{"OSTREL_LOG_DAYS", "7"}, {"OSTREL_LOG_DAYS_ROTATION_HOUR", "-1"}}, {Level::info, 7}},
      {R"({"max_log_size": 9})",
       {{"OSTREL_MAX_LOG_SIZE", "many"}, {"OSTREL_ROTATE_LOGS_ON_OPEN", "true"}},
       {Level::info, 0, 2, 9}},
      {"{}", {{"OSTREL_ROTATE_LOGS_ON_OPEN", "TRUE"}}, {}},
  };
  testing::internal::CaptureStderr();
  for (const auto& [config, environment, expected] : cases) {
    SCOPED_TRACE(config);
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // it is read.
    std::ofstream(folder / "config.json") << config;
    for (const auto& [name, value] : environment) setenv(name, value, 1);
    const Settings settings = read_settings();
    // Unset at once, so that the next case starts without these variables.
    for (const auto& [name, value] : environment) unsetenv(name);
    EXPECT_EQ(settings.level, expected.level);
    EXPECT_EQ(settings.log_days, expected.log_days);
    EXPECT_EQ(settings.log_days_rotation_hour, expected.log_days_rotation_hour);
    EXPECT_EQ(settings.max_log_size, expected.max_log_size);
    EXPECT_EQ(settings.max_log_files, expected.max_log_files);
    EXPECT_EQ(settings.rotate_on_open, expected.rotate_on_open);
  }
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("there is no log level \"2\""));
}

// A thousand lines of at least 9 bytes make over 9000, more than twice the limit of 4096, so the
// file is rotated while both threads write to it.
TEST_F(LogTest, KeepsTheNewestLinesOfAllCategories) {
  setenv("OSTREL_MAX_LOG_SIZE", "4096", 1);
  const auto write = [](Logger& logger) {
    for (int line = 1; line <= 500; ++line) logger.log(Level::info, "{} of 500", line);
  };
  std::thread console(write, std::ref(console_logger()));
  std::thread stats(write, std::ref(stats_logger()));
  console.join();
  stats.join();
  // Written after both threads have ended, so these two are certainly the last lines.
  console_logger().log(Level::info, "newest");
  stats_logger().log(Level::info, "newest");

  // A rotation may fall between the two last lines, so the previous file is read as well.
  const std::string kept = read("tracker_log.1.txt") + read("tracker_log.txt");
  EXPECT_THAT(kept, HasSubstr("[console] [info] newest"));
  EXPECT_THAT(kept, HasSubstr("[stats] [info] newest"));
}

TEST_F(LogTest, RemovesOldDaysOnly) {
  std::filesystem::create_directory(folder / "logs");
  // The last date lies far in the future: with one day to keep, a dated file goes if it isn't
  // today's, not just if it is older.
  const std::vector<std::string> old{"tracker_log_2020-01-01.txt", "tracker_log_2020-01-02.txt",
                                     "tracker_log_9999-12-31.txt"};
  // These resemble log files but hold no complete date, so they must stay.
  const std::vector<std::string> others{"tracker_log_of_monday.txt", "tracker_log_2020-01-xx.txt"};
  // Each file contains its own name, which shows afterwards that it is still there and unchanged.
  for (const auto& names : {old, others})
    for (const std::string& name : names) std::ofstream(folder / "logs" / name) << name;
  setenv("OSTREL_LOG_DAYS", "1", 1);
  console_logger().info("today");
  for (const std::string& name : old) EXPECT_EQ(read(name), "");
  for (const std::string& name : others) EXPECT_EQ(read(name), name);
  EXPECT_THAT(read(fmt::format("tracker_log_{:%Y-%m-%d}.txt", fmt::localtime(std::time(nullptr)))),
              HasSubstr("today"));
}

/// The disk is a pipe that stays full until the test reads it.
TEST_F(LogTest, LetsNobodyWaitInTheBackground) {
  std::filesystem::create_directory(folder / "logs");
  const std::string disk = folder / "logs" / "tracker_log.txt";
  ASSERT_EQ(mkfifo(disk.c_str(), 0600), 0);
  // Opened for reading and writing, the pipe doesn't wait for a second party and always has a
  // reader. Without O_NONBLOCK, reading it while empty would block the test.
  const vesk::platform::FileDescriptor reader(open(disk.c_str(), O_RDWR | O_NONBLOCK));

  write_in_background();
  constexpr int kLines = 20'000;
  // Nobody reads the pipe yet, so this loop would never end if logging waited for the disk.
  for (int line = 1; line <= kLines; ++line) stats_logger().info("line {}.", line);
  EXPECT_FALSE(finish_writing());

  std::string text;
  // Takes up to 65536 bytes. An empty pipe gives -1, which is ignored, so this can be called at
  // any time.
  const auto read = [&] {
    std::vector<char> chunk(1 << 16);
    const ssize_t size = ::read(reader.get(), chunk.data(), chunk.size());
    if (size > 0) text.append(chunk.data(), size);
  };
  // Reads and asks in turn, since the writer needs the room that reading makes before it can
  // finish.
  for (read(); !finish_writing();) read();
  read();  // makes room for more
  stats_logger().info("the last one");
  EXPECT_TRUE(finish_writing());
  read();

  int written = 0, missing = 0;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (line.find("] line ") != std::string::npos) ++written;
    // The number of lost lines follows the last "] " of the entry: "[info] 120 lines are missing
    // here" adds 120.
    if (line.find("lines are missing here") != std::string::npos)
      missing += std::stoi(line.substr(line.rfind("] ") + 2));
  }
  // Proves that lines were in fact dropped; otherwise the sum below would say little.
  EXPECT_GT(missing, 0);
  // Every line has either arrived or been counted as missing.
  EXPECT_EQ(written + missing, kLines);
  EXPECT_THAT(text, HasSubstr("the last one"));
}

TEST_F(LogTest, LetsNobodyWaitForATerminalThatHangs) {
  // This is the controlling end of a pseudo terminal. As long as it isn't read, the other end
  // fills up and writing to it hangs.
  const vesk::platform::FileDescriptor reader(posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK));
  ASSERT_TRUE(grantpt(reader.get()) == 0 && unlockpt(reader.get()) == 0);
  const vesk::platform::FileDescriptor terminal(open(ptsname(reader.get()), O_RDWR | O_NOCTTY));
  // Keeps the real output, so that it can be put back at the end.
  const vesk::platform::FileDescriptor output(dup(STDOUT_FILENO));
  // Has to happen before the first line is logged, so that the lines go to the hanging terminal.
  dup2(terminal.get(), STDOUT_FILENO);

  write_in_background();
  for (int line = 1; line <= 1000; ++line) console_logger().info("line {}.", line);
  EXPECT_FALSE(finish_writing());
  // Using a category for the first time must not wait for the terminal either.
  server_logger().info("the first line of its category");

  char chunk[4096];
  // Empties the terminal until the writer reports that it is done. The short sleep lets it write
  // more before the next read.
  while (!finish_writing())
    while (::read(reader.get(), chunk, sizeof chunk) > 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  dup2(output.get(), STDOUT_FILENO);
}

// The file gets both lines, the application's output just the warning, and that without the time.
TEST_F(LogTest, TellsApplicationsOnlyOfTrouble) {
  testing::internal::CaptureStdout();
  veskc_logger().info("Connected");
  veskc_logger().warn("Lost");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "[VeskC] [warning] Lost\n");
  // The whole file has to match, so there are exactly two lines; the dot after each text stands
  // for the line break.
  EXPECT_THAT(read("veskc_log.txt"),
              testing::MatchesRegex(
                  R"(\[[0-9:]+\] \[VeskC\] \[info\] Connected.\[[0-9:]+\] \[VeskC\] \[warning\] Lost.)"));
}

TEST_F(LogTest, LivesBesideTheLoggersOfTheApplication) {
  // spdlog refuses a second registered logger of the same name, so this would clash if the log
  // registered its own "console" there.
  const auto application = spdlog::stdout_logger_mt("console");
  // The library is loaded by a relative path, and the current folder changes before it is first
  // called. It must still find its own folder, which a path resolved too late would miss.
  const std::string plugin = std::filesystem::relative(LOG_PLUGIN);
  void* library = dlopen(("./" + plugin).c_str(), RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  std::filesystem::current_path("/");
  const auto logFromPlugin = reinterpret_cast<const char* (*)()>(dlsym(library, "LogFromPlugin"));
  EXPECT_EQ(logFromPlugin(), std::filesystem::path(LOG_PLUGIN).parent_path());
  EXPECT_THAT(read("tracker_log.txt"), HasSubstr("from the library"));
}

}  // namespace
}  // namespace zorvalith::log
