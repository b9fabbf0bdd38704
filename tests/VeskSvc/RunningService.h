#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/FileDescriptor.h"
#include "support/TemporaryFolder.h"

namespace vesk::test {

/// The built service in a folder of its own, so that tests can run side by side. Clients in this process find
/// it there. Its output goes to the file "output".
class RunningService {
 public:
  /// Keeps clients from looking for other services, which this machine may run.
  static constexpr char kClientSettings[] = R"({"tracking_server_pipe_name": "Vesk Tarsis"})";

  RunningService() {
    namespace fs = std::filesystem;
    for (const char* name : {"firmware", "test_assets", "demonstration.qdat", "demonstration-headset.qdat",
                             "dravik-fdg-cal-R2A.json"})
      fs::create_symlink(fs::path(VESK_SERVICE_FOLDER) / name, folder / name);
    // The program looks beside the file that was started, which a symbolic link isn't.
    fs::copy_file(fs::path(VESK_SERVICE_FOLDER) / "VeskSvc", folder / "VeskSvc");
    write("ServerConfig.json", R"({"vesk_server_config": {"num_ports": 0}})");
    write("hand_tracker_config.json", R"({"broadcast_server_port": 0})");
    write("cameras.json", R"({"cameras": [{"model": "TQ880"}]})");
    ::setenv("VESK_SOCKET_DIRECTORY", folder.c_str(), true);
    ::setenv("VESK_SIMULATED_CAMERAS", (folder / "cameras.json").c_str(), true);
    ::setenv("OSTREL_LOGDIR", folder.c_str(), true);
    ::unsetenv("NOTIFY_SOCKET");  // the tests' own service manager isn't the service's
  }
  ~RunningService() {
    if (process_ > 0) stop(SIGKILL);
  }

  void start(std::vector<std::string> arguments = {}) {
    arguments.insert(arguments.begin(), folder / "VeskSvc");
    std::vector<char*> list;
    for (std::string& argument : arguments) list.push_back(argument.data());
    list.push_back(nullptr);
    posix_spawn_file_actions_t output;
    ::posix_spawn_file_actions_init(&output);
    ::posix_spawn_file_actions_addopen(&output, 1, (folder / "output").c_str(), O_CREAT | O_TRUNC | O_WRONLY,
                                       0600);
    ::posix_spawn_file_actions_adddup2(&output, 1, 2);
    if (::posix_spawn(&process_, list[0], &output, nullptr, list.data(), environ) != 0) process_ = -1;
    ::posix_spawn_file_actions_destroy(&output);
  }

  /// What `waitpid` says about its end.
  int wait() {
    int status = -1;
    ::waitpid(process_, &status, 0);
    process_ = -1;
    return status;
  }
  int stop(int signal) {
    ::kill(process_, signal);
    return wait();
  }

  pid_t process() const { return process_; }

  void write(const char* name, const std::string& text) const { std::ofstream(folder / name) << text; }
  std::string output() const {
    std::ostringstream text;
    text << std::ifstream(folder / "output").rdbuf();
    return text.str();
  }

  const TemporaryFolder folder;

 private:
  pid_t process_ = -1;
};

/// Hears what a service tells the program that started it.
class ServiceManager {
 public:
  explicit ServiceManager(const std::filesystem::path& path)
      : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{AF_UNIX, {}};
    path.native().copy(address.sun_path, sizeof address.sun_path - 1);
    ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
    const timeval patience{60, 0};
    ::setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    ::setenv("NOTIFY_SOCKET", path.c_str(), true);
  }
  ~ServiceManager() { ::unsetenv("NOTIFY_SOCKET"); }

  /// The next message; empty when there is none.
  std::string hear(int flags = 0) const {
    char text[256];
    const ssize_t size = ::recv(socket_.get(), text, sizeof text, flags);
    return size > 0 ? std::string(text, static_cast<size_t>(size)) : "";
  }

 private:
  const platform::FileDescriptor socket_;
};

}  // namespace vesk::test
