/*
 * Tries the platform helpers on the real system: its environment, files, sockets, priorities and
 * signals. Changes to the environment stay after a test, so the tests that read variables first
 * set or unset them. What would end or limit the whole process, such as a file size limit or a
 * full stack, happens in a child process of EXPECT_EXIT, which answers with its exit code.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/Directories.h"
#include "platform/Environment.h"
#include "platform/FileDescriptor.h"
#include "platform/LocalSocket.h"
#include "platform/Module.h"
#include "platform/Process.h"
#include "platform/ReplaceFile.h"
#include "platform/Thread.h"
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
  // XDG_DATA_HOME is still set, so this shows which of the two wins.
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
  // The variable still says "true", which does not count, so the change comes from this call.
  BecomeService();
  EXPECT_TRUE(IsService());
  setenv("OSTREL_IS_SERVICE", "0", 1);
  EXPECT_FALSE(IsService());
}

TEST(Platform, ReplacesFilesAndKeepsTheirMode) {
  const vesk::test::TemporaryFolder folder;
  const auto file = folder / "settings";
  const auto mode = [&] { return std::filesystem::status(file).permissions(); };

  ReplaceFile(file, "old");
  EXPECT_EQ(mode(), std::filesystem::perms{0644});
  std::filesystem::permissions(file, std::filesystem::perms{0600});
  // The target is relative to the link's own folder. Writing through the link has to reach the
  // file and keep its 0600, not fall back to the 0644 of a new file.
  std::filesystem::create_symlink("settings", folder / "link");
  ReplaceFile(folder / "link", "new");
  EXPECT_EQ(mode(), std::filesystem::perms{0600});
  std::string content;
  std::ifstream(file) >> content;
  EXPECT_EQ(content, "new");
  // The link now leads nowhere; replacing has to create its target and leave the link itself.
  std::filesystem::remove(file);
  ReplaceFile(folder / "link", "new");
  EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));
  EXPECT_TRUE(std::filesystem::is_regular_file(file));

  EXPECT_THROW(ReplaceFile(folder / "missing" / "file", ""), std::runtime_error);
  EXPECT_THROW(ReplaceFile(folder, ""), std::runtime_error);
  // Only the file and the link are there, so the failed attempts left nothing behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);

  std::ofstream(folder / ".tmp-a1b2c3") << "from a process that was killed";
  std::ofstream(folder / ".tmp-of-a-user");
  RemoveUnfinishedFiles(folder);
  EXPECT_FALSE(std::filesystem::exists(folder / ".tmp-a1b2c3"));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 3);
}

TEST(Platform, TakesPriorityAlsoAmongSessions) {
  const auto group = [] {
    std::ifstream file("/proc/self/autogroup");
    std::string text;
    std::getline(file, text);
    // A line ends like "nice 0", which is what remains. If there is no such file, find gives npos,
    // adding 1 makes it 0, and the result is empty.
    return text.substr(text.find(' ') + 1);
  };
  if (group().empty()) GTEST_SKIP() << "this kernel has no groups";
  const std::string others = group();
  ASSERT_TRUE(SetNiceness(3));
  EXPECT_EQ(group(), others) << "the group is the session's, which others lead";
  const auto leader = [&] {
    // The child then leads a session of its own, whose group it may change.
    setsid();
    SetNiceness(7);
    std::fputs(group().c_str(), stderr);
    std::_Exit(0);
  };
  EXPECT_EXIT(leader(), testing::ExitedWithCode(0), "nice 7");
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
  // Nobody accepts, so the earlier attempts fill the short queue.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(IsListening(folder / "socket")) << "also when it is busy";
}

TEST(Platform, SurvivesTheLimitOnFileSizes) {
  const auto write = [] {
    SurviveFailedWrites();
    // The first 100 bytes fit. Going on raises SIGXFSZ, which would end the process by default,
    // before it could see EFBIG.
    const rlimit limit{100, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
    const FileDescriptor file(open("/tmp", O_TMPFILE | O_WRONLY, 0600));
    std::_Exit(!WriteAll(file, std::string(200, 'x')) && errno == EFBIG ? 0 : 1);
  };
  EXPECT_EXIT(write(), testing::ExitedWithCode(0), "");
}

// The addition after the call and the volatile depth keep this from becoming a loop, so it really
// uses up the stack.
int Overflow(volatile int depth) { return depth < 0 ? depth : Overflow(depth + 1) + depth; }

TEST(Platform, RunsSignalHandlersOfThreadsWithFullStacks) {
  const auto overflow = [] {
    struct sigaction action {};
    action.sa_handler = [](int) {
      char name[16] = "";
      pthread_getname_np(pthread_self(), name, sizeof name);
      // Linux keeps 15 characters of a thread's name, and these are the first 15 of the one below.
      _exit(name == std::string("deep thoughts a") ? 7 : 1);
    };
    // The full stack has no room for the handler, so it needs the thread's alternate one.
    action.sa_flags = SA_ONSTACK;
    sigaction(SIGSEGV, &action, nullptr);
    Thread("deep thoughts and more", [] { Overflow(0); }).join();
  };
  EXPECT_EXIT(overflow(), testing::ExitedWithCode(7), "");
}

}  // namespace
}  // namespace vesk::platform
