#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <filesystem>
#include <fstream>

#include "platform/Directories.h"
#include "platform/Environment.h"
#include "platform/FileDescriptor.h"
#include "platform/LocalSocket.h"
#include "platform/Module.h"
#include "platform/ReplaceFile.h"
#include "support/TemporaryFolder.h"

namespace vesk::platform {
namespace {

TEST(Platform, FindsTheDirectories) {
  for (const char* name : {"programdata", "appdata", "XDG_DATA_HOME", "TMPDIR"}) unsetenv(name);
  setenv("HOME", "/home/ada", 1);
  EXPECT_EQ(ProgramDataDirectory(), "/var/lib");
  EXPECT_EQ(AppDataDirectory(), "/home/ada/.local/share");
  EXPECT_EQ(TempDirectory(), "/tmp/");

  setenv("programdata", "/machine", 1);
  setenv("XDG_DATA_HOME", "/data", 1);
  setenv("TMPDIR", "/scratch/", 1);
  EXPECT_EQ(ProgramDataDirectory(), "/machine");
  EXPECT_EQ(AppDataDirectory(), "/data");
  EXPECT_EQ(TempDirectory(), "/scratch/");
  setenv("appdata", "/user", 1);
  EXPECT_EQ(AppDataDirectory(), "/user");
}

TEST(Platform, KnowsTheProgramAndItsMode) {
  EXPECT_EQ(std::filesystem::path(ProcessImagePath()).filename(), "platform_test");
  EXPECT_EQ(ModuleFilePath(), ProcessImagePath());
  unsetenv("OSTREL_IS_SERVICE");
  EXPECT_FALSE(IsService());
  setenv("OSTREL_IS_SERVICE", "1", 1);
  EXPECT_TRUE(IsService());
  setenv("OSTREL_IS_SERVICE", "true", 1);
  EXPECT_FALSE(IsService());
}

TEST(Platform, ReplacesFilesAndKeepsTheirMode) {
  const vesk::test::TemporaryFolder folder;
  const auto file = folder / "settings";
  const auto mode = [&] { return std::filesystem::status(file).permissions(); };

  ReplaceFile(file, "old");
  EXPECT_EQ(mode(), std::filesystem::perms{0644});
  std::filesystem::permissions(file, std::filesystem::perms{0600});
  std::filesystem::create_symlink("settings", folder / "link");
  ReplaceFile(folder / "link", "new");
  EXPECT_EQ(mode(), std::filesystem::perms{0600});
  std::string content;
  std::ifstream(file) >> content;
  EXPECT_EQ(content, "new");
  std::filesystem::remove(file);
  ReplaceFile(folder / "link", "new");
  EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));
  EXPECT_TRUE(std::filesystem::is_regular_file(file));

  EXPECT_THROW(ReplaceFile(folder / "missing" / "file", ""), std::runtime_error);
  EXPECT_THROW(ReplaceFile(folder, ""), std::runtime_error);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

TEST(Platform, KnowsWhetherAServerListens) {
  const vesk::test::TemporaryFolder folder;
  sockaddr_un address{AF_UNIX, ""};
  (folder / "socket").native().copy(address.sun_path, sizeof address.sun_path - 1);
  EXPECT_FALSE(IsListening(folder / "socket"));

  const FileDescriptor server(socket(AF_UNIX, SOCK_STREAM, 0));
  ASSERT_EQ(bind(server.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  EXPECT_FALSE(IsListening(folder / "socket")) << "a server that is gone leaves its socket behind";
  ASSERT_EQ(listen(server.get(), 0), 0);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(IsListening(folder / "socket")) << "also when it is busy";
}

}  // namespace
}  // namespace vesk::platform
