#pragma once

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>

/// Whether the system is out of threads. One file of a test program includes this.
static std::atomic<bool> no_threads = false;
/// How many it grants until then.
static std::atomic<int> threads_left = 1000000;

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
  static const auto real = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  return no_threads || threads_left-- <= 0 ? EAGAIN : real(thread, attributes, run, argument);
}
