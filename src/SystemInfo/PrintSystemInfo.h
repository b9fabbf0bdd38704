#pragma once

namespace qm {

/// Describes the machine in the log: system, processor, and the folders that the environment names.
void PrintSystemInfo();

}  // namespace qm
