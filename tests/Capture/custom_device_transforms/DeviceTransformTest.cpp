/*
 * Checks the 4x4 transforms that DeviceTransform keeps by serial number in
 * custom_device_transforms.json, and the built-in ones for pairs of headset and camera. The
 * fixture gives each test a user's folder of its own, so there is no file until a test writes or
 * saves one. A fresh DeviceTransform() knows only what the file holds, which is how the tests tell
 * saved values from those in an object's memory.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <Eigen/Geometry>
#include <fstream>
#include <iterator>
#include <thread>

#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"
#include "Capture/custom_device_transforms/DeviceTransform.h"
#include "resource_manager/ResourceManager.h"
#include "support/UserFolder.h"

namespace vesk {
namespace {

using Eigen::Matrix4f;

/// A user's folder with its file of transforms.
class DeviceTransformTest : public testing::Test {
 protected:
  void write(const std::string& text) const {
    std::ofstream(folder / "custom_device_transforms.json") << text;
  }

  const test::UserFolder folder;
};

TEST_F(DeviceTransformTest, KeepsWhatAUserHasSet) {
  // Small random numbers need all their digits, so the exact comparison after loading fails if the
  // file rounds them.
  const Matrix4f transform = Matrix4f::Random() / 1000;
  DeviceTransform camera;
  EXPECT_EQ(camera.find("A", "TQ880"), Matrix4f::Identity());
  EXPECT_FALSE(camera.is_known());
  camera.set("A", transform);
  camera.save("A");
  EXPECT_EQ(camera.find("A", "TQ880"), transform);
  EXPECT_TRUE(camera.is_known() && camera.is_custom());

  EXPECT_EQ(DeviceTransform().find("A", "TQ880"), transform);
  EXPECT_EQ(DeviceTransform().find("B", "TQ880"), Matrix4f::Identity());
  camera.unset("A", "TQ880");
  camera.save("A");
  EXPECT_FALSE(camera.is_known() || camera.is_custom());
  EXPECT_EQ(DeviceTransform().find("A", "TQ880"), Matrix4f::Identity());
}

TEST_F(DeviceTransformTest, PrefersACamerasOwnEntryToTheDefault) {
  // The sixteen numbers are read column by column, so 1 to 4 form the first column. The other two
  // entries aren't lists of sixteen numbers and count as absent, which leaves the default.
  write(R"({"default": [1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16], "short": [1,2], "text": "1"})");
  const Matrix4f common = Eigen::VectorXf::LinSpaced(16, 1, 16).reshaped(4, 4);
  for (const char* serial : {"A", "short", "text"}) EXPECT_EQ(DeviceTransform().find(serial, ""), common);

  DeviceTransform camera;
  camera.set("A", Matrix4f::Identity() * 2);
  camera.save("A");
  EXPECT_EQ(DeviceTransform().find("A", ""), Matrix4f::Identity() * 2);
  camera.unset("A", "");
  EXPECT_EQ(camera.find("A", ""), common);
  // The default is in the user's file too, so falling back to it still counts as custom.
  EXPECT_TRUE(camera.is_custom());
}

TEST_F(DeviceTransformTest, ADamagedFileStopsNoCamera) {
  // Empty, of the wrong kind, and cut off: each is treated as a file without entries, and the next
  // save replaces it with a sound one.
  for (const char* text : {"", "[]", "{\"A\": ["}) {
    write(text);
    DeviceTransform camera;
    EXPECT_EQ(camera.find("A", ""), Matrix4f::Identity()) << text;
    camera.set("A", Matrix4f::Zero());
    camera.save("A");
    EXPECT_EQ(DeviceTransform().find("A", ""), Matrix4f::Zero()) << text;
  }
}

TEST_F(DeviceTransformTest, HoldsWhenItCantBeSaved) {
  DeviceTransform camera;
  // A directory of that name can't be written as a file, so save() throws. The transform set
  // before must remain in use.
  std::filesystem::create_directory(folder / "custom_device_transforms.json");
  camera.set("A", Matrix4f::Zero());
  EXPECT_THROW(camera.save("A"), std::runtime_error);
  EXPECT_TRUE(camera.is_custom());
}

TEST_F(DeviceTransformTest, CamerasKeepEachOthersEntries) {
  // Four objects save into one file at the same time. A save that wrote back an outdated copy
  // would lose entries of the others.
  DeviceTransform cameras[4];
  std::vector<std::thread> users;
  for (int i = 0; i < 4; ++i) {
    users.emplace_back([&, i] {
      for (int n = 0; n <= 20; ++n) {
        cameras[i].set(std::to_string(i), Matrix4f::Identity() * n);
        cameras[i].save(std::to_string(i));
      }
    });
  }
  for (auto& user : users) user.join();
  for (int i = 0; i < 4; ++i)
    EXPECT_EQ(DeviceTransform().find(std::to_string(i), ""), Matrix4f::Identity() * 20);
}

TEST(DefaultDeviceTransform, TurnsAndScalesOnly) {
  int known = 0;
  for (const char* headset : {"Pico Neo 3", "VIVE Focus 3", "A8140", "A81E0", "A8E50", "VRX", "Quest 2",
                              "Quest 3", "quest 3", "N/A"}) {
    for (const char* camera : {"TQ880", "Vesk Sensor 2", "KVN"}) {
      const auto transform = qm::DefaultDeviceTransform(headset, camera);
      if (!transform) continue;
      ++known;
      // The built-in transforms scale by 1/1000, so this leaves a pure rotation. The positive
      // determinant rules out mirroring.
      const Eigen::Matrix3f rotation = 1000 * transform->topLeftCorner<3, 3>();
      EXPECT_TRUE(rotation.isUnitary(1e-5) && rotation.determinant() > 0) << headset << ", " << camera;
      EXPECT_EQ(transform->row(3), Eigen::RowVector4f(0, 0, 0, 1));
    }
  }
  // Of the 30 pairs, 13 have a transform; a misspelt name in the table would show here.
  EXPECT_EQ(known, 13);
}

}  // namespace
}  // namespace vesk
