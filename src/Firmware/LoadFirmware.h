#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Loading of camera firmware. Nothing here keeps state; any thread may call it.
namespace vesk::firmware {

/// Appends the image of a firmware bundle to `out`. The bundle must hold one resource of type "firmware", of
/// the expected version if there is one. Logs why and answers false otherwise; throws when the bundle is
/// damaged or its key is missing. `out` then stays as it was.
bool load_qdat(const std::string& path, std::vector<uint8_t>& out,
               std::optional<std::string> expected_version);

/// Replaces `out` by the content of a file. Logs and answers false when it can't be read.
bool load_binary_file(const std::string& path, std::vector<uint8_t>& out);

/// Throws unless this is an image for a camera on the OV580 bridge.
void check_ov580_magic(const std::vector<uint8_t>& payload);

}  // namespace vesk::firmware
