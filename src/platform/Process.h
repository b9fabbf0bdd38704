#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// This process among the others, and programs that it starts.
namespace vesk::platform {

/// Another one in each fork.
int ProcessId();

// Threads inherit both of these from the one that starts them, so set them before there are others. False,
// with the reason in `errno`, when the system refuses.

/// From -20, which gets the processor first, to 19. Among the programs of other sessions, too, when this
/// process leads its session.
bool SetNiceness(int niceness);
/// One bit for each processor; -1 stands for all.
bool SetAffinity(int32_t mask);

/// Writing is an error then, instead of the end of the process, when the peer of a connection has gone or a
/// file has reached the limit that the system sets for this process.
void SurviveFailedWrites();

/// Runs a program and waits for its end; returns its exit code, -1 when it can't be run or is killed.
/// `waiting` is called every second meanwhile. No shell takes part.
int RunProgram(const std::vector<std::string>& command, const std::function<void()>& waiting = {});

/// How long the machine has slept since it was started.
std::chrono::nanoseconds TimeAsleep();

}  // namespace vesk::platform
