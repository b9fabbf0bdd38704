#include "Crash/CrashClient.h"

#include <execinfo.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <system_error>

#include "log/Background.h"
#include "log/Log.h"
#include "platform/FileFinder.h"
#include "platform/Thread.h"
#include "resource_manager/ResourceManager.h"

namespace qm {
namespace {

constexpr std::array kSignals{SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL};

/// A pipe that goes with the object.
struct Pipe {
  Pipe() {
    if (::pipe2(ends.data(), O_CLOEXEC) != 0) throw std::system_error(errno, std::generic_category(), "pipe");
  }
  ~Pipe() {
    for (const int end : ends) ::close(end);
  }
  int reader() const { return ends[0]; }
  int writer() const { return ends[1]; }

  std::array<int, 2> ends{};
};

// From here to `writeReport`, only what a signal handler may do: no memory, no locks, no formatting.

bool write(int file, const char* text, size_t size) {
  while (size > 0) {
    const ssize_t written = ::write(file, text, size);
    if (written <= 0) return false;
    text += written;
    size -= static_cast<size_t>(written);
  }
  return true;
}

bool write(int file, const char* text) { return write(file, text, std::strlen(text)); }

/// Appends to a text that has room for it.
void append(char* text, const char* more) { std::strcpy(text + std::strlen(text), more); }

void append(char* text, uint64_t number) {
  char digits[21];
  char* first = digits + sizeof digits - 1;
  *first = 0;
  do *--first = static_cast<char>('0' + number % 10);
  while (number /= 10);
  append(text, first);
}

bool copy(int file, const char* source) {
  const int input = ::open(source, O_RDONLY | O_CLOEXEC);
  if (input < 0) return false;
  char chunk[4096];
  ssize_t size = 0;
  while ((size = ::read(input, chunk, sizeof chunk)) > 0 && write(file, chunk, static_cast<size_t>(size)))
    ;
  ::close(input);
  return size == 0;
}

/// False when the disk had no room for all of it.
bool writeReport(const char* path, int signal) {
  const int file = ::open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file < 0) return false;
  char heading[64] = "Signal ";
  append(heading, static_cast<uint64_t>(signal));
  append(heading, "\n\nCall stack:\n");
  write(file, heading);
  void* stack[128];
  ::backtrace_symbols_fd(stack, ::backtrace(stack, 128), file);
  const bool complete = write(file, "\nMemory:\n") && copy(file, "/proc/self/maps");
  ::close(file);
  return complete;
}

/// All but the newest. Reports from the future, when the clock was ahead, count as the oldest.
void removeOldReports(const std::string& directory) {
  constexpr size_t kKept = 10;
  std::vector<std::string> names;  // which begin with the time
  vesk::platform::FileFinder finder;
  finder.Open(directory + "/crash-*.txt");
  for (std::string name; finder.Next(name);) names.push_back(name);
  const std::string now = "crash-" + std::to_string(std::time(nullptr)) + "~";
  std::rotate(names.begin(), std::upper_bound(names.begin(), names.end(), now), names.end());
  std::error_code ignored;
  for (size_t i = 0; i + kKept < names.size(); ++i)
    std::filesystem::remove(directory + "/" + names[i], ignored);
}

}  // namespace

/// The signal handler and the thread that logs for it: the crashed thread may hold the log's lock.
class CrashClient::Handler {
 public:
  explicit Handler(std::string directory) : directory_(std::move(directory)), path_(directory_ + "/crash-") {
    path_.resize(path_.size() + 64);  // room for time and process
    void* unused[1];
    ::backtrace(unused, 1);  // loads what it needs, for which a crashed process may have no memory

    current_ = this;
    logger_ = vesk::platform::Thread("crash log", [this] { log(); });
    struct sigaction action {};
    action.sa_handler = &Handler::onSignal;
    action.sa_flags = SA_ONSTACK;
    for (size_t i = 0; i < kSignals.size(); ++i) ::sigaction(kSignals[i], &action, &previous_[i]);
  }

  ~Handler() {
    for (size_t i = 0; i < kSignals.size(); ++i) ::sigaction(kSignals[i], &previous_[i], nullptr);
    current_ = nullptr;
    write(requests_.writer(), "q");
    logger_.join();
  }

 private:
  static void onSignal(int signal) {
    static std::atomic_flag reporting = ATOMIC_FLAG_INIT;
    if (reporting.test_and_set()) {
      ::sleep(2);  // threads often crash together, and the first one's report takes a moment
    } else if (current_) {
      current_->report(signal);
    }
    for (const int each : kSignals) ::signal(each, SIG_DFL);
    ::raise(signal);  // arrives when this returns, and ends the process as if nobody had looked
  }

  void report(int signal) {
    append(path_.data(), static_cast<uint64_t>(::time(nullptr)));
    append(path_.data(), "-");
    append(path_.data(), static_cast<uint64_t>(::getpid()));
    append(path_.data(), ".txt");
    write(requests_.writer(), writeReport(path_.c_str(), signal) ? "w" : "f");
    pollfd logged{answers_.reader(), POLLIN, 0};
    ::poll(&logged, 1, 1000);
  }

  void log() const {
    char request = 0;
    if (::read(requests_.reader(), &request, 1) != 1 || request == 'q') return;
    VESK_LOG_INFO(console, "Crash dump {} to: {}", request == 'w' ? "written" : "failed writing", directory_);
    zorvalith::log::finish_writing();
    write(answers_.writer(), "d");
  }

  static inline Handler* current_ = nullptr;

  const std::string directory_;
  std::string path_;
  const Pipe requests_, answers_;
  const vesk::platform::SignalStack stack_;  // for the thread that starts the service
  std::array<struct sigaction, kSignals.size()> previous_{};
  vesk::platform::Thread logger_;
};

CrashClient::CrashClient() {
  try {
    const std::string directory = vesk::ResourceManager::CrashDumpDirectory();
    removeOldReports(directory);
    handler_ = std::make_unique<Handler>(directory);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to start recording crashes: '{}'", error.what());
  }
}

CrashClient::~CrashClient() = default;

}  // namespace qm
