/*
 * Wraps system calls about this process and its children: a cached process id, scheduling
 * settings, signals to ignore, a program runner and a clock difference. The id is stored during
 * static initialisation and again in each child of `fork`, so `ProcessId` only reads an atomic.
 * The rest keeps no state between calls.
 */
#include "platform/Process.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <thread>

namespace vesk::platform {
namespace {

std::chrono::nanoseconds read(clockid_t clock) {
  timespec time{};
  ::clock_gettime(clock, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Asked with every poll of an application, so the system isn't.
std::atomic<int> process_id;
void NoteProcessId() { process_id = ::getpid(); }
// The comma expression stores the id first and then registers the same function for the child's
// side of a fork; without that a child would go on reporting its parent's id.
[[maybe_unused]] const int noted = (NoteProcessId(), ::pthread_atfork(nullptr, nullptr, NoteProcessId));

}  // namespace

int ProcessId() { return process_id; }

bool SetNiceness(int niceness) {
  if (::setpriority(PRIO_PROCESS, 0, niceness) != 0) return false;
  // The kernel may share out the processors among sessions first, and a session has a niceness of its own.
  if (::getsid(0) == ::getpid()) std::ofstream("/proc/self/autogroup") << niceness;
  return true;
}

bool SetAffinity(int32_t mask) {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  // A mask of 5 picks processors 0 and 2. Shifting by more than 31 isn't defined for 32 bits, so
  // processor 40 looks at bit 31 again, which is set in -1.
  for (int processor = 0; processor < CPU_SETSIZE; ++processor)
    if (mask >> std::min(processor, 31) & 1)  // the sign stands for all further processors
      CPU_SET(processor, &processors);
  return ::sched_setaffinity(0, sizeof processors, &processors) == 0;
}

void SurviveFailedWrites() {
  ::signal(SIGPIPE, SIG_IGN);
  ::signal(SIGXFSZ, SIG_IGN);
}

int RunProgram(const std::vector<std::string>& command, const std::function<void()>& waiting) {
  std::vector<char*> arguments;
  // The pointers borrow the text of `command`, which outlives the call; the cast only suits the
  // signature, as the spawned program gets copies.
  for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);
  pid_t child = 0;
  if (::posix_spawnp(&child, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0) return -1;

  int status = 0;
  // Looking without blocking leaves room for `waiting`: 20 looks, 50 ms apart, make its second. It
  // runs on the calling thread, so a slow one delays noticing the program's end.
  for (int looks = 1; ::waitpid(child, &status, WNOHANG) == 0; ++looks) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    if (looks % 20 == 0 && waiting) waiting();
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// The first clock goes on while the machine is suspended, the second stands still: 100 s against
// 70 s means 30 s asleep.
std::chrono::nanoseconds TimeAsleep() { return read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC); }

}  // namespace vesk::platform
