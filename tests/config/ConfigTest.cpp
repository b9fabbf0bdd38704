/*
 * Checks how settings get from a Config into its file and back, also when others write to the same
 * file. The tests set values, commit, and read the file as text or parse it again. They cover
 * merging with other writers, odd numbers and characters, unreadable files and failed saves. The
 * last one kills a process with three writers again and again and compares the file with the
 * numbers they had reported as saved.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <map>
#include <thread>

#include "config/Config.h"
#include "config/SettingsFile.h"
#include "support/TemporaryFolder.h"
#include "utility/Json.h"

namespace vesk {
namespace {

class ConfigTest : public testing::Test {
 protected:
  ConfigTest() {
    path = folder / "settings.json";
    setenv("OSTREL_LOGDIR", folder.c_str(), 1);
  }

  void write(const std::string& text) const { std::ofstream(path) << text; }
  std::string read() const {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const vesk::test::TemporaryFolder folder;
  std::filesystem::path path;
};

TEST_F(ConfigTest, WritesOnlyWhatWasCommitted) {
  Config config(path);
  // Asking with a default must not create the setting, or the commit below would write a file.
  EXPECT_EQ(config.get("low_power", 5), 5);
  config.commit();
  EXPECT_FALSE(std::filesystem::exists(path));

  config.set("folder", "a/b");
  config.set("low_power", 1);
  EXPECT_TRUE(config.isDirty());
  EXPECT_FALSE(std::filesystem::exists(path));
  config.commit();
  EXPECT_FALSE(config.isDirty());
  // The text is compared exactly: sorted keys, two spaces of indentation, an escaped slash and no
  // line break at the end.
  EXPECT_EQ(read(), "{\n  \"folder\": \"a\\/b\",\n  \"low_power\": 1\n}");
  EXPECT_EQ(config.getOptional<std::string>("low_power"), "1");
}

TEST_F(ConfigTest, LeavesTheSettingsOfOtherWriters) {
  write(R"({"old": true, "obsolete": 1})");
  // Both read the file before either writes, so each has a picture that is out of date when it
  // commits.
  Config first(path);
  Config second(path);
  first.set("first", 1);
  second.set("second", 2);
  first.commit();
  UpdateSettingsFile(path, [](Value::Hash& settings) { settings.erase("obsolete"); });
  // The second one still remembers "obsolete" from its start. It must write only its own change
  // and not bring the erased setting back.
  second.commit();
  EXPECT_EQ(Value::parse(read()).ToString(), "{first:1,old:true,second:2}");
  // The commit has also taken in what the first one wrote; the 1 reads as true.
  EXPECT_TRUE(second.get("first", false));
}

TEST_F(ConfigTest, FollowsTheFileExceptForItsOwnSettings) {
  write(R"({"own": 1, "edited": 1, "removed": 1})");
  Config config(path);
  // From here on the value in the file no longer counts for "own", while the two others follow the
  // file.
  config.claim("own", 1);
  write(R"({"own": 2, "edited": 2})");
  config.load();
  EXPECT_EQ(config.get("own", 0), 1);
  EXPECT_EQ(config.get("edited", 0), 2);
  EXPECT_EQ(config.get("removed", 0), 0);
  EXPECT_FALSE(config.isDirty());

  // A file caught in the middle of an edit must not wipe out the settings that are known already.
  write("{half edited");
  config.load();
  EXPECT_EQ(config.get("edited", 0), 2);
}

TEST_F(ConfigTest, IgnoresWhatIsNoObjectOrList) {
  write(R"({"auto_exposure_config": 5, "default_hints": {}, "cameras": {"a": 1}})");
  const Config config(path);
  EXPECT_FALSE(config.get(settings::kAutoExposureConfig));
  EXPECT_FALSE(config.get(settings::kDefaultHints));
  EXPECT_TRUE(config.get(settings::kCameras));
}

TEST_F(ConfigTest, DamagesNothingThatItDoesntKnow) {
  // Has the limits of the number types: 5e-324 is the smallest positive double, followed by the
  // largest unsigned and the lowest signed integer of 64 bits. The string contains a zero byte and
  // other control characters.
  const std::string text = R"({"text": "a\u0000\u0001\n\u007fä/", "tiny": 0.0000004, "numbers":
    [0.1, 123456789.123456789, -1e300, 5e-324, 18446744073709551615, -9223372036854775808, 1, 1.0, true, null]})";
  write(text);
  Config config(path);
  config.set("new", 1);
  config.commit();

  constexpr JsonFormat kLossless{true, false, false, true};
  Value expected = Value::parse(text);
  // The length of 8 is needed because of the zero byte, at which the string would end otherwise.
  // The "ä" counts as two bytes.
  EXPECT_EQ(expected["text"].ToString(), std::string("a\0\1\n\x7fä/", 8));
  EXPECT_EQ(expected["tiny"].as<double>(), 4e-7);
  expected.set("new", 1);
  EXPECT_EQ(WriteJson(Value::parse(read()), kLossless), WriteJson(expected, kLossless));
  EXPECT_EQ(Value::parse(read())["text"].ToString(), expected["text"].ToString());
  EXPECT_EQ(Value::parse(read())["numbers"][3].as<double>(), 5e-324);
}

TEST_F(ConfigTest, KeepsACopyOfAFileItCantRead) {
  write("[precious");
  Config config(path);
  config.set("new", 1);
  config.commit();
  EXPECT_EQ(Value::parse(read()).ToString(), "{new:1}");
  // Appends to the file name, so that read() now fetches settings.json.invalid.
  path += ".invalid";
  EXPECT_EQ(read(), "[precious");
}

TEST_F(ConfigTest, KeepsTheChangesOfAFailedSave) {
  const auto missing = folder / "missing";
  Config config(missing / "settings.json");
  config.set("key", 1);
  // The folder doesn't exist yet, so the save fails. "key" isn't set again below, hence the second
  // commit has to write what the first one kept.
  EXPECT_THAT([&] { config.commit(); },
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("No such file or directory")));
  std::filesystem::create_directory(missing);
  config.commit();
  EXPECT_EQ(Config(missing / "settings.json").get("key", 0), 1);
}

/// Three writers count in keys of their own and report each number once it is saved.
[[noreturn]] void CountUntilKilled(const std::filesystem::path& path, int report) {
  // Starts one above the number in the file, so the numbers go on rising over the rounds and an
  // old value can't pass for a new one.
  const auto count = [&](char key, const auto& save) {
    for (int number = Config(path).get(std::string(1, key), 0) + 1;; ++number) {
      save(std::string(1, key), number);
      // Two integers go out in a single write. A pipe doesn't mix writes this small, so the three
      // threads can share it without a lock.
      const int line[] = {key, number};
      // Comes after the save, so a number that has been read from the pipe must be in the file.
      if (::write(report, line, sizeof line) != sizeof line) abort();
    }
  };
  const auto useStore = [&](char key) {
    Config config(path);
    count(key, [&](const std::string& name, int number) {
      config.set(name, number);
      config.commit();
    });
  };
  std::thread first(useStore, 'a');
  std::thread second(useStore, 'b');
  // The third writer bypasses Config, so both ways of saving compete for the file.
  count('c', [&](const std::string& name, int number) {
    UpdateSettingsFile(path, [&](Value::Hash& settings) { settings[name] = number; });
  });
  abort();
}

TEST_F(ConfigTest, LosesNothingWhenTheProcessIsKilled) {
  // Kept over all rounds, as a later round must not lose what an earlier one saved either.
  std::map<char, int> saved;
  for (int round = 0; round < 10; ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t writers = fork();
    if (writers == 0) CountUntilKilled(path, ends[1]);
    // While this end stays open here, read() would never see the end of the pipe after the kill.
    close(ends[1]);

    int line[2];
    for (int lines = 0; ::read(ends[0], line, sizeof line) == sizeof line; ++lines) {
      saved[static_cast<char>(line[0])] = line[1];
      // Strikes a report later in each round, from the 31st to the 40th. The loop then goes on
      // until the pipe is empty, since numbers reported before the kill count too.
      if (lines == 30 + round) kill(writers, SIGKILL);
    }
    close(ends[0]);
    waitpid(writers, nullptr, 0);

    const Value settings = Value::parse(read());
    ASSERT_TRUE(settings.is<Value::Hash>()) << read();
    // The file may be ahead, when a writer was killed between saving and reporting, but never
    // behind.
    for (const auto& [key, number] : saved) EXPECT_GE(settings.getOr(std::string(1, key), 0), number) << key;
  }
}

}  // namespace
}  // namespace vesk
