/*
 * Looks up the mount of a camera in a table keyed by headset and camera name, which is built on
 * the first call and only read afterwards. The matrices carry the factor 0.001 from millimetres to
 * metres in their rotation part, so their translations are already in metres.
 */
#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"

#include <map>
#include <utility>

namespace qm {
namespace {

// y and z place the camera in the headset, in metres.

Eigen::Matrix4f Straight(float y) {
  // A point 100 mm along the camera's z axis, (0, 0, 100), lands at (0, y - 0.1, -0.075).
  Eigen::Matrix4f transform;
  transform << -0.001f, 0, 0, 0,  //
      0, 0, -0.001f, y,           //
      0, -0.001f, 0, -0.075f,     //
      0, 0, 0, 1;
  return transform;
}

/// Turned by an angle that is given by a thousandth of its cosine and sine.
Eigen::Matrix4f Tilted(float cosine, float sine, float y, float z) {
  // The camera's z axis runs along the headset's x here: (0, 0, 132) gives x = 0.132 - 0.032 =
  // 0.1.
  Eigen::Matrix4f transform;
  transform << 0, 0, 0.001f, -0.032f,  //
      -cosine, -sine, 0, y,            //
      sine, -cosine, 0, z,             //
      0, 0, 0, 1;
  return transform;
}

Eigen::Matrix4f TiltedBy15Degrees(float y, float z) { return Tilted(0.00096592598f, 0.00025881900f, y, z); }

using Table = std::map<std::pair<std::string, std::string>, Eigen::Matrix4f>;

Table MakeTable() {
  Table table;
  for (const char* headset : {"Pico Neo 3", "VIVE Focus 3"}) {
    table[{headset, "TQ880"}] = Straight(0);
    table[{headset, "Vesk Sensor 2"}] = TiltedBy15Degrees(0, -0.082f);
  }
  for (const char* headset : {"A8140", "A81E0", "A8E50"}) {
    table[{headset, "TQ880"}] = Straight(0.03f);
    table[{headset, "Vesk Sensor 2"}] = TiltedBy15Degrees(0.03f, -0.082f);
  }
  table[{"VRX", "Vesk Sensor 2"}] = TiltedBy15Degrees(0.05f, -0.072f);
  table[{"Quest 2", "Vesk Sensor 2"}] = TiltedBy15Degrees(0, -0.08f);
  // These are the cosine and sine of 20 degrees.
  table[{"Quest 3", "Vesk Sensor 2"}] = Tilted(0.00093969260f, 0.00034202015f, 0.01f, -0.07f);
  return table;
}

}  // namespace

// Both names must match exactly; "Quest 3" with "TQ880" finds nothing.
std::optional<Eigen::Matrix4f> DefaultDeviceTransform(const std::string& headset, const std::string& camera) {
  static const Table table = MakeTable();
  const auto entry = table.find({headset, camera});
  return entry == table.end() ? std::nullopt : std::optional(entry->second);
}

}  // namespace qm
