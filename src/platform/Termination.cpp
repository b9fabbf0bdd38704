/*
 * Turns signals into a byte in a pipe, so that ordinary code can wait for them with `poll`. The
 * constructor makes the pipe before it installs the handlers that write to it, and the destructor
 * puts the former handlers back before it closes the pipe. The pipe and the former handlers are
 * shared by the whole process, which is why there can be only one object at a time.
 */
#include "platform/Termination.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>

namespace vesk::platform {
namespace {

// What the signal handler uses. A byte in the pipe is the request; it is never taken out.
std::array<int, 2> request{-1, -1};
std::array<struct sigaction, 3> previous;
// SIGHUP must stay last, because the constructor finds its former action with `previous.back()`.
constexpr std::array kSignals{SIGINT, SIGTERM, SIGHUP};

void remember(int) {
  // The handler may interrupt code that is about to look at `errno`, and `write` can change it.
  const int error = errno;
  [[maybe_unused]] const ssize_t written = ::write(request[1], "", 1);
  errno = error;
}

}  // namespace

TerminationRequest::TerminationRequest() {
  if (::pipe2(request.data(), O_CLOEXEC | O_NONBLOCK) != 0)
    throw std::system_error(errno, std::generic_category(), "pipe");
  struct sigaction action {};
  action.sa_handler = remember;
  // The first flag restores the default action once a signal has been handled, which lets the
  // second one end the process.
  action.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
  for (size_t i = 0; i < kSignals.size(); ++i) ::sigaction(kSignals[i], &action, &previous[i]);
  if (previous.back().sa_handler == SIG_IGN) ::sigaction(SIGHUP, &previous.back(), nullptr);  // by "nohup"
}

TerminationRequest::~TerminationRequest() {
  for (size_t i = 0; i < kSignals.size(); ++i) ::sigaction(kSignals[i], &previous[i], nullptr);
  for (const int end : request) ::close(end);
}

bool TerminationRequest::wait(std::chrono::milliseconds timeout) const {
  pollfd reader{request[0], POLLIN, 0};
  return ::poll(&reader, 1, static_cast<int>(timeout.count())) > 0;
}

bool TerminationRequest::waitForLine(std::chrono::milliseconds timeout) const {
  pollfd sources[] = {{request[0], POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  // Reads byte by byte, so that input after the line stays for the next reader. The timeout starts
  // anew with each byte.
  for (char letter = 0; letter != '\n';) {
    if (::poll(sources, 2, static_cast<int>(timeout.count())) <= 0) return false;
    if (sources[0].revents != 0 || ::read(STDIN_FILENO, &letter, 1) <= 0) return true;
  }
  return true;
}

}  // namespace vesk::platform
