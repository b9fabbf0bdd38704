/*
 * Sends control-channel requests for gain, exposure, pulse width, frame rate, device transform and
 * calibration to their handlers and compares the answer texts. The fixture starts a core layer
 * with one recordable camera as device 1; the camera writes what reaches it into a diary, so a
 * test can check the effect as well as the answer. JSON handlers and plain-text handlers go
 * through the same ask and expectAnswers helpers, where a leading "!" marks an exception. Requests
 * in one list share a handler and a core, so later entries can depend on earlier ones.
 */
#include <Eigen/Geometry>

#include "HandlersTest.h"
#include "client_layer/ClientLayer.h"
#include "handlers/CalibrationMessageHandlers.h"
#include "handlers/CaptureSettingsMessageHandler.h"
#include "handlers/RawCaptureSettingsMessageHandler.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

class CameraHandlersTest : public CoreLayerTest {
 protected:
  CameraHandlersTest() {
    start({{1, std::make_shared<RecordableCamera>(diary)}});
    // Each test body begins with device 1 as its only camera. A test that needs none replaces the
    // set with devices.set and calls nextDevices again before it asks anything.
    nextDevices();
  }
};

TEST_F(CameraHandlersTest, ChangeTheSettingsOfACamera) {
  // Type names are case-sensitive: "getgain" is left unanswered. A missing payload throws, while
  // an empty one gets an ordinary error answer with status 1. A device_id sent as the text "1"
  // comes back as the number 1. GetMountCorrection expects the tilt of 3 that the request before
  // it has sent, so those two must keep their order.
  expectAnswers(
      CaptureSettingsMessageHandler(*core),
      {{R"({"type":"getgain"})", "none"},
       {R"({"type":"GetGain"})", "!Requested payload for 'GetGain' but payload was not set"},
       {R"({"type":"GetGain","payload":{}})",
        R"({"error":"Could not get gain.","payload":{},"status":1,"type":"GetGain"})"},
       {R"({"type":"GetGain","payload":{"device_id":"1"}})",
        R"({"payload":{"device_id":1,"gain":0.000000},"status":0,"type":"GetGain"})"},
       {R"({"type":"GetPulseWidth","payload":{"device_id":1}})",
        R"({"payload":0,"status":0,"type":"GetPulseWidth"})"},
       {R"({"type":"SetExposure","payload":{"device_id":1,"exposure":5000,"force":true}})",
        R"({"payload":{"device_id":1,"exposure":5000,"force":true},"status":0,"type":"SetExposure"})"},
       {R"({"type":"SetImmersed","payload":{"device_id":1}})",
        R"({"error":"Immersed \/ Passthrough switch not supported for this device",)"
        R"("payload":{"device_id":1},"status":1,"type":"SetImmersed"})"},
       {R"({"type":"SetImmersed","payload":{}})", "!Device ID is invalid"},
       {R"({"type":"SetTiltHMDMountCorrection","payload":{"enabled":true,"tilt":3}})",
        R"({"payload":{"enabled":true,"tilt":3},"status":0,"type":"SetTiltHMDMountCorrection"})"},
       {R"({"type":"GetMountCorrection"})",
        R"({"payload":{"enabled":false,"tilt":3.000000},"status":0,"type":"GetMountCorrection"})"},
       {R"({"type":"GetTiltHMDMountCorrection"})",
        R"({"payload":{"tilt_correction":false},"status":0,"type":"GetTiltHMDMountCorrection"})"}});
  // The answer merely echoes the payload, so only the diary proves that the exposure and the force
  // flag arrived at the camera.
  EXPECT_TRUE(diary.has("forced exposure 5000"));
}

TEST_F(CoreLayerTest, RunsAtTheFrameRateThatTheControlChannelAsksFor) {
  start({{1, std::make_shared<RecordableCamera>(diary)}});
  Config store{""};
  ClientLayer clients(*core, store);
  clients.start();
  // The client layer learns of the camera some time after its start. Without this wait the first
  // request could meet a layer that knows no device yet.
  ASSERT_TRUE(waitUntil([&] { return !clients.get_devices().empty(); }));
  // Two refusals are kept apart: "fast" fails as a value that is no number, 1000 is a number that
  // can't be set. Both come back as error answers and not as exceptions.
  expectAnswers(
      FrameRateHandler(*core, clients),
      {{R"({"type":"SetFPS","payload":{"device_id":1,"fps":"fast"}})",
        R"({"error":"Could not set FPS - value requested may be zero \/ value requested may not be a number",)"
        R"("payload":{"device_id":1,"fps":"fast"},"status":1,"type":"SetFPS"})"},
       {R"({"type":"SetFPS","payload":{"device_id":1,"fps":1000}})",
        R"({"error":"Could not set FPS - may have failed \/ may not be available for this device.",)"
        R"("payload":{"device_id":1,"fps":1000},"status":1,"type":"SetFPS"})"},
       {R"({"type":"SetFPS","payload":{"device_id":1,"fps":60}})",
        R"({"payload":{"device_id":1,"fps":60},"status":0,"type":"SetFPS"})"}});
  EXPECT_TRUE(diary.has("fps 60"));
}

TEST_F(CameraHandlersTest, TakeOnlyTransformsFromMillimetresToMetres) {
  CaptureSettingsMessageHandler handler(*core);
  // Eigen stores matrices by column, so the 16 numbers go out column after column: the translation
  // stands at indices 12 to 14 and the bottom row at 3, 7, 11 and 15.
  const auto place = [&](const Eigen::Matrix4f& transform) {
    JsonMessage message("SetDeviceTransform");
    message.setPayload(Value::Hash{
        {"device_id", 1},
        {"device_transform", Value::Array(transform.data(), transform.data() + transform.size())}});
    // Rotation entries are at most 0.001 here. Text with six decimals, as other answers have it,
    // would keep three digits of them at best: 0.00057735 would become 0.000577.
    message.setExact();
    return ask(handler, message.toString());
  };
  const Eigen::Matrix3f turn = Eigen::AngleAxisf(1, Eigen::Vector3f(1, 2, 3).normalized()).matrix();
  // Builds a transform that should be accepted: the rotation shrunk by 0.001 for millimetres to
  // metres, a translation in the right column, and the bottom row {0, 0, 0, 1} left over from the
  // identity.
  const auto scaled = [](const Eigen::Matrix3f& rotation) {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
    transform.topLeftCorner<3, 3>() = rotation * 0.001f;
    transform.topRightCorner<3, 1>() = Eigen::Vector3f(0.1f, -2, 30);
    return transform;
  };

  // Rounding in float makes no rotation matrix perfectly orthogonal. Many random ones show that
  // the handler's tolerance is wide enough for real rotations; the first refusal ends the test and
  // prints its answer.
  for (int i = 0; i < 1000; ++i) {
    const std::string answer = place(scaled(Eigen::Quaternionf::UnitRandom().matrix()));
    ASSERT_NE(answer.find(R"("status":0)"), std::string::npos) << answer;
  }

  Eigen::Matrix3f shear = turn;
  // Adding 1% of the second row keeps the determinant at 1 and stretches the first row only to
  // about 1.00005, but the two rows now have a dot product of 0.01. So this is refused for its
  // angles and not for its scale.
  shear.row(0) += 0.01f * shear.row(1);
  EXPECT_EQ(place(scaled(shear)), "!Supplied transform did not have a valid rotation matrix component");
  // Negating a 3x3 rotation turns its determinant from 1 to -1. The mirrored matrix still has rows
  // of the right length, yet it is reported as a wrong scale.
  EXPECT_EQ(place(scaled(-turn)), "!Supplied transform does not scale from millimetres to metres");
  EXPECT_EQ(place(Eigen::Matrix4f::Identity()),
            "!Supplied transform does not scale from millimetres to metres");
  // Transposing moves the translation into the bottom row, which becomes {0.1, -2, 30, 1}. A
  // client that sends its matrix row by row would produce the same.
  EXPECT_EQ(place(scaled(turn).transpose()),
            "!Supplied transform did not have {0, 0, 0, 1} in the bottom row");
  expectAnswers(handler, {{R"({"type":"SetDeviceTransform","payload":{"device_transform":[1]}})",
                           "!Supplied transform did not contain 16 elements"},
                          {R"({"type":"SetDeviceTransform","payload":{"transform_origin":2}})",
                           R"({"error":"Falied to set device transform: tracking origin out of range",)"
                           R"("payload":{"transform_origin":2},"status":1,"type":"SetDeviceTransform"})"}});
}

TEST_F(CameraHandlersTest, UnderstandPlainText) {
  RawCaptureSettingsMessageHandler handler(*core);
  // The id may be left out, and "-1" wraps to the largest 32-bit id, which no camera has. Nothing
  // behind the colon throws for GetGain, whereas SetExposure puts the parser's message into its
  // answer. Exposure and pulse width are confirmed in ns.
  expectAnswers(
      handler,
      {{"GetGain", "Gain=0"},
       {"GetGain:1", "Gain=0"},
       {"GetGain:-1", "Could not get gain."},
       {"GetGain:", "!invalid stoul argument"},
       {"SetGain 7.5", "Gain set to 7.5"},
       {R"(SetGain:{"device_id":1,"gain":16})", "Gain set to 16"},
       {"SetGain:{}", "Failed to set gain"},
       {"SetGain:{", "!The text ends early"},
       {"SetExposure:5000", "Exposure set to 5000 ns"},
       {"SetExposure:long", "Failed to set exposure: invalid stoull argument"},
       {"SetExposure:{}SetExposure:{}", "none"},
       {R"(SetPulseWidth:{"device_id":1,"width":9})", "LED Pulse width set to 9 ns"},
       {"SetPulseWidth", "none"},
       {"GetPulseWidth:2",
        "Could not get LED pulse width - - may have failed / may not be available for this device."}});

  devices.set({});
  nextDevices();
  // "SetExposure:long" now fails without the parser's message that it gave above, because the
  // missing camera decides the answer before the number does.
  expectAnswers(handler, {{"GetPulseWidth", "Failed to get Pulse Width."},
                          {"SetExposure:long", "Failed to set exposure"},
                          {"SetPulseWidth:",
                           "Could not set LED pulse width - may have failed / may not be available for this "
                           "device."}});
}

TEST_F(CameraHandlersTest, GiveOutTheCalibration) {
  RawCalibrationSettingsMessageHandler raw(*core);
  const std::string text = ask(raw, "GetCalibration, please");
  // Searching backwards from position 0 can match only at the start, so this is a test for the
  // prefix. The quotes inside the type must arrive escaped, and the words after the command are
  // ignored.
  EXPECT_EQ(text.rfind(R"({"type":"a \"flat\" one","data":[0.000000,0.000000,)", 0), 0u) << text;

  CalibrationSettingsMessageHandler handler(*core);
  const auto answer =
      handler.HandleMessage(JsonMessage::parse(R"({"type":"GetCalibration","payload":{"device_id":1}})"));
  EXPECT_EQ(answer->getPayload().get("data").size(), 71u);
  expectAnswers(handler,
                {{R"({"type":"GetCalibration","payload":{"device_id":1,"format":"JSON"}})",
                  R"({"error":"Invalid 'format' parameter","payload":{"device_id":1,"format":"JSON"},)"
                  R"("status":1,"type":"GetCalibration"})"},
                 {R"({"type":"GetCalibration","payload":{}})",
                  R"({"error":"Failed to get device calibration","payload":{},"status":1,)"
                  R"("type":"GetCalibration"})"}});

  devices.set({});
  nextDevices();
  EXPECT_EQ(ask(raw, "GetCalibration"), "No devices available");
}

}  // namespace
}  // namespace vesk::test
