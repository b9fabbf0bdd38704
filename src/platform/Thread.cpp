/*
 * Gives threads a name and a separate stack for signal handlers. `SignalStack` remembers the stack
 * that the thread had before and restores it in its destructor, before its own memory is freed.
 */
#include "platform/Thread.h"

#include <pthread.h>
#include <signal.h>

namespace vesk::platform {
namespace {

constexpr size_t kStackSize = 64 * 1024;

void UseSignalStack(void* memory, size_t size) {
  stack_t stack{};
  stack.ss_sp = memory;
  stack.ss_size = size;
  stack.ss_flags = memory ? 0 : SS_DISABLE;
  ::sigaltstack(&stack, nullptr);
}

}  // namespace

SignalStack::SignalStack() : memory_(new std::byte[kStackSize]) {  // costs memory only where it is touched
  stack_t previous{};
  ::sigaltstack(nullptr, &previous);
  // Without an earlier stack `previous_` stays null, and the destructor then switches the signal
  // stack off.
  if (!(previous.ss_flags & SS_DISABLE)) {
    previous_ = previous.ss_sp;
    previous_size_ = previous.ss_size;
  }
  UseSignalStack(memory_.get(), kStackSize);
}

SignalStack::~SignalStack() { UseSignalStack(previous_, previous_size_); }

void Thread::join() {
  if (thread_.joinable()) thread_.join();
}

void Thread::SetName(const std::string& name) {
  // The system's limit is 16 bytes with the closing zero.
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());  // a longer name is refused whole
}

}  // namespace vesk::platform
