#pragma once

/// For programs that must not wait for their own log. Not for libraries: the thread stays to the very end.
namespace zorvalith::log {

/// Lets a thread write all further lines, so that nobody who logs waits for the disk or the console.
void write_in_background();

/// Waits until all lines are written, but for a second at most; false when they aren't, since the disk or the
/// reader of the console doesn't answer. Before `write_in_background` there is nothing to wait for.
bool finish_writing();

}  // namespace zorvalith::log
