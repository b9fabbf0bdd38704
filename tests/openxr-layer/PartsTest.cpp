/*
 * Checks the layer's building blocks one by one, without loading the layer as a library: names of
 * enum values, configuration, connection metadata, action paths, hand poses, filters and rotation
 * arithmetic. Most tests feed literal values and compare with results worked out by hand. The hand
 * pose tests share a synthetic hand from OpenHand, and ActionPath gets a LayerInstance on top of
 * the scripted runtime. The configuration test alters the process's environment and the shared
 * Config, and has to put both back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openxr/openxr_reflection.h>

#include <fstream>

#include "common/Config.h"
#include "common/LayerInstance.h"
#include "common/Names.h"
#include "common/PlatformContext.h"
#include "hand-tracking/ActionPath.h"
#include "hand-tracking/ConnectionMetadata.h"
#include "hand-tracking/HandDataFrame.h"
#include "hand-tracking/HandPoseFilters.h"
#include "harness/ScriptedRuntime.h"
#include "support/ErrorOf.h"
#include "support/TemporaryFolder.h"

namespace Zorvalith::OpenXR {
namespace {

TEST(Names, AgreeWithTheHeaders) {
  const bool mayLackNames = XR_CURRENT_API_VERSION > XR_MAKE_VERSION(1, 0, 34);  // the release of our tables
// The reflection header calls this once for each enum value it knows. With headers no newer than
// 1.0.34 both alternatives demand the exact name; with newer ones a value may also come out as
// "..._UNKNOWN".
#define CHECK(name, value)             \
  EXPECT_THAT(fmt::format("{}", name), \
              testing::AnyOf(#name, testing::EndsWith(mayLackNames ? "_UNKNOWN" : #name)));
  XR_LIST_ENUM_XrResult(CHECK);
  XR_LIST_ENUM_XrStructureType(CHECK);
#undef CHECK
  EXPECT_EQ(fmt::format("{}", XR_HAND_JOINT_SET_DEFAULT_EXT), "XR_HAND_JOINT_SET_DEFAULT_EXT");
  EXPECT_EQ(Name(static_cast<XrResult>(-1000429001)), "XR_ERROR_PLANE_DETECTION_PERMISSION_DENIED_EXT");
  EXPECT_EQ(Name(XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH), "XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH");
  // OpenXR gives no result the value 2: it lies in the gap between XR_TIMEOUT_EXPIRED, 1, and
  // XR_SESSION_LOSS_PENDING, 3.
  EXPECT_EQ(Name(static_cast<XrResult>(2)), "XrResult_UNKNOWN");
}

TEST(LayerConfig, TakesTheFileAndThenTheEnvironment) {
  const vesk::test::TemporaryFolder folder;
  // Applies the two sources in the order that matters: the environment comes last and so wins over
  // the file. Each call overwrites the file and starts from a new Config, so nothing carries over
  // between cases.
  const auto load = [&](const std::string& json) {
    std::ofstream(folder / "config.json") << json;
    Config config;
    config.LoadFromJsonFile(folder / "config.json");
    config.LoadFromEnvironment();
    return config;
  };
  EXPECT_EQ(load(R"({"hand_filter_1euro_beta": 50, "right_hand_dominant": false})").hand_filter_1euro_beta,
            50);
  // A window size written as 5.0 is not taken for a whole number, so the value stays at 3.
  EXPECT_EQ(load(R"({"hand_filter_moving_average_window_size": 5.0})").hand_filter_moving_average_window_size,
            3);
  EXPECT_EQ(load(R"({"pos": [1, 2]})").pos.z, -0.08f);
  // One bad element spoils "pos" alone; the key after it is still read.
  EXPECT_EQ(load(R"({"pos": [1, "2", 3], "tilt_angle": 4})").tilt_angle, 4);
  EXPECT_EQ(load(R"({"tilt_angle": 4, "pos": [1, 2, 3})").tilt_angle, 0) << "a damaged file says nothing";
  EXPECT_EQ(load("[1]").tilt_angle, 0);

  // A number may have a space and a plus sign before it and other text after it. "steep" below
  // holds no number, so the file's 4 remains.
  setenv("ZORVALITH_OPENXR_POS_X", " +5.5 metres", 1);
  setenv("ZORVALITH_OPENXR_FEATURE_HAND_INTERACTION", "Off", 1);
  setenv("ZORVALITH_OPENXR_TILT_ANGLE", "steep", 1);
  const Config config = load(R"({"pos": [1, 2, 3], "tilt_angle": 4})");
  EXPECT_EQ(config.pos.x, 5.5f);
  EXPECT_EQ(config.pos.z, -0.08f) << "the rest is the default's, not the file's";
  EXPECT_FALSE(config.feature_hand_interaction);
  EXPECT_EQ(config.tilt_angle, 4);

  // A window has to hold at least one sample, so 0 is raised to 1.
  setenv("ZORVALITH_OPENXR_HEAD_FILTER_MOVING_AVERAGE_WINDOW_SIZE", "0", 1);
  Config::Reload();
  EXPECT_EQ(Config::Current()->head_filter_moving_average_window_size, 1);
  for (const char* name :
       {"POS_X", "FEATURE_HAND_INTERACTION", "TILT_ANGLE", "HEAD_FILTER_MOVING_AVERAGE_WINDOW_SIZE"})
    unsetenv(Config::EnvironmentName(name).c_str());
  // Reads the settings again without the variables, or later tests in this process would run with
  // the values from above.
  Config::Reload();
}

TEST(ConnectionMetadata, DescribesTheApplication) {
  const XrVersion api = XR_MAKE_VERSION(1, 0, 34);
  // An empty engine name leaves out the engine's entries altogether.
  EXPECT_EQ(BuildConnectionMetadata({"Demo", 3, "", 0, api}),
            R"({"telemetry":{"app_title":"Demo","oxr_api_layer_version":"1.7.1+eabe9d3c.CI1374926",)"
            R"("oxr_api_version":"1.0.34","oxr_app_version":3}})");
  // Each engine packs its version differently. Unity: 3 in the top byte stands for 2022, then come
  // 3, 10, the letter's number 4 for "f", and 1. Unreal: the high half is the minor version, 3,
  // the low half the patch, 2, while the major comes from a name that ends in "5.3"; with "5.3.2"
  // it falls back to 0. Godot: pairs of decimal digits, so 40201 is 4.2.1.
  const struct {
    const char* engine;
    uint32_t version;
    const char* text;
  } cases[] = {{"Unity", 3u << 24 | 3 << 20 | 10 << 12 | 4 << 8 | 1, "2022.3.10f1"},
               {"Unity", 141u << 24, "6000.0.0x0"},
               {"UnrealEngine5.3", 3 << 16 | 2, "5.3.2"},
               {"UnrealEngine5.3.2", 3 << 16 | 2, "0.3.2"},
               {"UnrealEngine", 1, "0.0.1"},
               {"Godot Game Engine", 40201, "4.2.1"}};
  for (const auto& [engine, version, text] : cases) {
    // The title is not valid UTF-8, and the metadata still has to be built.
    XrApplicationInfo application{"\xff", 1, "", version, api};
    std::strcpy(application.engineName, engine);
    EXPECT_THAT(BuildConnectionMetadata(application),
                testing::HasSubstr(std::string("\"engine_version\":\"") + text + "\""));
  }
}

TEST(PlatformContext, LooksWhereTheHeadLooks) {
  // Both results fit an origin 8 cm ahead of the head, with the tracker's Y axis pointing ahead
  // (-Z) and its X axis to the left.
  const Pose tracker = PlatformContext::GetDefaultTrackerPose();
  EXPECT_LT((tracker * Eigen::Vector3f::UnitY() - Eigen::Vector3f(0, 0, -1.08f)).norm(), 1e-6f);
  EXPECT_LT((tracker * Eigen::Vector3f::UnitX() - Eigen::Vector3f(-1, 0, -0.08f)).norm(), 1e-6f);
}

TEST(ActionPath, SplitsHandAndComponent) {
  const LayerInstance instance(XR_NULL_HANDLE, {}, &ScriptedRuntime::GetInstanceProcAddr,
                               {"XR_EXT_hand_interaction"});
  // The top level is what precedes "/input/" or "/output/". When nothing follows "/input", the
  // whole text is the top level. An empty component means that the path has none.
  const struct {
    const char* text;
    const char* topLevel;
    const char* component;
  } cases[] = {{"/user/hand/left/input/pinch_ext/value", "/user/hand/left", "Pinch"},
               {"/user/hand/left/input/pinch_ext/ready_ext", "/user/hand/left", "Pinch Ready"},
               {"/user/hand/right/input/grip", "/user/hand/right", "Grip"},
               {"/user/hand/right/input/palm_ext/pose", "/user/hand/right", ""},
               {"/user/hand/left/output/haptic", "/user/hand/left", ""},
               {"/user/hand/left/input", "/user/hand/left/input", ""},
               {"/user/head/input/grip/pose", "/user/head", ""},
               {"/input/grip/pose", "", ""}};
  for (const auto& [text, topLevel, component] : cases) {
    const ActionPath path(instance, 1, text);
    EXPECT_EQ(instance.PathToString(path.topLevel), topLevel);
    EXPECT_EQ(path.component ? path.component->name : "", component) << text;
  }
  // These begin with neither "/user" nor "/input".
  for (const char* text : {"", "/head/input/volume_up", "/interaction_profiles/ext/hand_interaction_ext"})
    EXPECT_THROW(ActionPath(instance, 1, text), std::runtime_error) << text;
}

/// An open hand that lies before the body, palm down. The left one's thumb is on the right.
HandDataFrame OpenHand(XrHandEXT hand) {
  const float toThumb = hand == XR_HAND_LEFT_EXT ? 1.f : -1.f;
  // Gives x for the left hand and mirrors it for the right. The flags 0xF mark position and
  // orientation as both valid and tracked.
  const auto at = [&](float x, float y, float z) -> Location {
    return {0xF, {Eigen::Quaternionf::Identity(), {x * toThumb, y, z}}};
  };
  HandDataFrame frame{hand, {}, at(0, 0, 0), at(-0.1f, -0.1f, 0)};
  // Follows OpenXR's joint order: palm, wrist, four joints of the thumb, then five for each
  // finger. Joint 10, the index tip, gets finger 1 and 0.03 * 4 = 0.12 ahead, so on the left hand
  // it lies at (-0.18, -0.3, -0.42).
  for (size_t i = 0; i < kJointCount; ++i) {
    const int finger = i < 6 ? 0 : (static_cast<int>(i) - 6) / 5 + 1;
    const float ahead = i < 2 ? 0.04f : 0.03f * static_cast<float>(i < 6 ? i - 2 : (i - 6) % 5);
    frame.located.joints[i] = {at(-0.2f + 0.02f * static_cast<float>(2 - finger), -0.3f, -0.3f - ahead),
                               0.01f};
  }
  return frame;
}

TEST(HandDataFrame, DerivesThePosesThatOpenXrDefines) {
  for (const XrHandEXT hand : {XR_HAND_LEFT_EXT, XR_HAND_RIGHT_EXT}) {
    const float toThumb = hand == XR_HAND_LEFT_EXT ? 1.f : -1.f;
    const HandDataFrame frame = OpenHand(hand);
    const auto axis = [&](HandPoseDataType type, const Eigen::Vector3f& direction) -> Eigen::Vector3f {
      return frame.GetPose(type).pose.orientation * direction;
    };
    const auto x = Eigen::Vector3f::UnitX();
    const auto ahead = -Eigen::Vector3f::UnitZ();

    // Out of the left palm and into the right one; along a stick in the hand, towards the thumb.
    EXPECT_LT((axis(HandPoseDataType::Palm, x) - Eigen::Vector3f(0, -toThumb, 0)).norm(), 1e-3f);
    EXPECT_LT((axis(HandPoseDataType::Grip, x) - Eigen::Vector3f(0, -toThumb, 0)).norm(), 1e-3f);
    EXPECT_GT(axis(HandPoseDataType::Grip, ahead).x() * toThumb, 0.9f);

    const auto& tip = frame.located.joints[XR_HAND_JOINT_INDEX_TIP_EXT].pose.position;
    // The poke pose lies one joint radius, 0.01, ahead of the index tip.
    EXPECT_LT((frame.GetPose(HandPoseDataType::Poke).pose.position - tip - 0.01f * ahead).norm(), 1e-6f);
    const Location aim = frame.GetPose(HandPoseDataType::Aim);
    const Eigen::Vector3f fromShoulder = (aim.pose.position - frame.shoulder.pose.position).normalized();
    // The aim ray starts at the pinch point and continues the line from the shoulder, to within
    // about 2.6 degrees.
    EXPECT_GT(axis(HandPoseDataType::Aim, ahead).dot(fromShoulder), 0.999f);
    EXPECT_EQ(aim.pose.position, frame.GetPose(HandPoseDataType::Pinch).pose.position);
  }
  const Eigen::Vector3f left = OpenHand(XR_HAND_LEFT_EXT).GetPose(HandPoseDataType::Pinch).pose.position;
  const Eigen::Vector3f right = OpenHand(XR_HAND_RIGHT_EXT).GetPose(HandPoseDataType::Pinch).pose.position;
  EXPECT_LT((left - Eigen::Vector3f(-right.x(), right.y(), right.z())).norm(), 1e-6f) << "a mirror image";

  HandDataFrame hidden = OpenHand(XR_HAND_LEFT_EXT);
  // Poses that depend on the lost index tip have to report no flags, while the grip stays valid
  // without it.
  hidden.located.joints[XR_HAND_JOINT_INDEX_TIP_EXT].flags = 0;
  EXPECT_EQ(hidden.GetPose(HandPoseDataType::Poke).flags, 0u);
  EXPECT_EQ(hidden.GetPose(HandPoseDataType::Aim).flags, 0u);
  EXPECT_TRUE(hidden.GetPose(HandPoseDataType::Grip).IsValid());
}

TEST(HandPoseFilters, AverageAndCalm) {
  // With a window of 3, values pass unchanged until three are there: 1, then 2. After that come (1
  // + 2 + 3) / 3 = 2 and (2 + 3 + 4) / 3 = 3. A repeated time returns the last result and ignores
  // the new value; an earlier time starts afresh.
  MovingAverageChain chain(1, 3);
  const auto filter = [&](float x, XrTime time) { return chain.Filter(Eigen::Vector3f(x, 0, 0), time).x(); };
  EXPECT_EQ(filter(1, 1), 1);
  EXPECT_EQ(filter(2, 2), 2);
  EXPECT_EQ(filter(3, 3), 2);
  EXPECT_EQ(filter(4, 4), 3);
  EXPECT_EQ(filter(9, 4), 3) << "the same time again";
  EXPECT_EQ(filter(9, 2), 9) << "an earlier one";

  // A rotation whose quaternion changes its sign stands still.
  MovingAverageChain poses(2, 2);
  // q and -q are the same rotation, but their plain sum is zero, so the filter has to align the
  // signs before it averages.
  const Eigen::Quaternionf turn(0.6f, 0, 0.8f, 0), same(-0.6f, 0, -0.8f, 0);
  Pose pose;
  for (XrTime time = 1; time < 9; ++time)
    pose = poses.Filter(Pose{time % 2 ? turn : same, Eigen::Vector3f::Zero()}, time);
  EXPECT_LT(pose.orientation.angularDistance(turn), 1e-3f);
  EXPECT_LT(AngularVelocity(turn, same, 0.01f).norm(), 1e-3f);

  OneEuroFilter filtered(1, 0);
  EXPECT_EQ(filtered.Filter(1), 1);
  // NaN is handed back but not remembered: the next result is 1 + 0.065 * (2 - 1), as if it had
  // never come.
  EXPECT_TRUE(std::isnan(filtered.Filter(NAN)));
  EXPECT_NEAR(filtered.Filter(2), 1.065f, 0.001f);
}

TEST(PoseMath, TurnsAsSeenFromOutside) {
  const Eigen::Quaternionf start(Eigen::AngleAxisf(1, Eigen::Vector3f::UnitX()));
  const Eigen::Vector3f speed(0, 0.5f, -0.25f);  // for a tenth of a second
  // Multiplied from the left below, so the axis is that of the outer frame. As the start is itself
  // turned by one radian, a velocity in the body's own frame would come out differently.
  const Eigen::Quaternionf turn(Eigen::AngleAxisf(speed.norm() * 0.1f, speed.normalized()));
  EXPECT_LT((AngularVelocity(start, turn * start, 0.1f) - speed).norm(), 1e-3f);

  const Eigen::Quaternionf look = LookRotation({1, 0, 0}, {0, 1, 0});
  EXPECT_LT((look * Eigen::Vector3f::UnitZ() - Eigen::Vector3f::UnitX()).norm(), 1e-6f);
  EXPECT_LT((look * Eigen::Vector3f::UnitY() - Eigen::Vector3f::UnitY()).norm(), 1e-6f);
}

}  // namespace
}  // namespace Zorvalith::OpenXR
