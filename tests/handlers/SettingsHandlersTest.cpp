/*
 * Checks the handlers for settings, tracking, metrics and versions against a client layer that
 * stands on a fake core and knows a single camera, with id 3. Most checks are tables of request
 * type, payload and expected answer that run from top to bottom on one handler, so a value set in
 * one row is read back in a later one. Wrong input is part of the tables, because clients see the
 * exact error texts. The plain-text variants are tested separately, as they read and write their
 * text differently.
 */
#include <gmock/gmock.h>

#include <chrono>

#include "DataStructures/Version.h"
#include "Metrics/StatsCounterSet.h"
#include "client_layer/ClientLayer.h"
#include "client_layer/FakeCoreLayer.h"
#include "handlers/BroadcastServerHandlers.h"
#include "handlers/SettingsHandlers.h"
#include "handlers/TrackingMessageHandlers.h"
#include "support/ErrorOf.h"
#include "support/UserFolder.h"
#include "support/WaitUntil.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using testing::HasSubstr;

/// The handlers over a client layer that knows one camera.
class SettingsHandlersTest : public testing::Test {
 protected:
  SettingsHandlersTest() {
    DeviceInfo device;
    device.device_id = 3;
    // The quote here and the slash in the firmware version are characters that the answers have to
    // treat specially when they write JSON.
    device.serial_number = "A\"1";
    device.device_hardware = "TQ880";
    device.device_firmware = "1.0/b";
    // A float can't hold this number exactly; the nearest one reads 0.0123456791 with nine
    // significant digits. AnswersSettings looks for just that text.
    device.device_transform(0, 3) = 0.0123456789F;
    core.report<CoreDeviceList>(std::vector{device});
    clients.start();
    // Tests rely on device 3 from their first request, so the constructor doesn't end before the
    // client layer has the camera.
    EXPECT_TRUE(test::waitUntil([this] { return !clients.get_devices().empty(); }));
  }

  struct Case {
    const char *type, *payload, *answer;  ///< the error or else the payload
  };
  // Runs the rows in order. An empty payload text sends a request without any payload, which is
  // not the same as "{}". If the handler doesn't know the type, value() throws, so a misspelt type
  // fails the test instead of passing unnoticed.
  static void expect(IMessageHandler& handler, const std::vector<Case>& cases) {
    for (const auto& [type, payload, expected] : cases) {
      JsonMessage request(type);
      if (*payload) request.setPayload(Value::parse(payload));
      const JsonMessage answer = handler.HandleMessage(request).value();
      EXPECT_EQ(answer.isError() ? answer.getError() : WriteJson(answer.getPayload()), expected)
          << type << " " << payload;
    }
  }

  const test::UserFolder folder;
  FakeCoreLayer core;
  Config store{""};
  // Declared after the core and the store that it refers to, and before the handler that refers to
  // it, so that construction and destruction run in the right order.
  ClientLayer clients{core, store};
  SettingsHandler settings{clients};
};

TEST_F(SettingsHandlersTest, TellsWhenAChangeCanNotBeSaved) {
  // The folder "missing" is never created, so writing the settings file has to fail.
  Config unwritable(folder / "missing" / "settings.json");
  ClientLayer layer(core, unwritable);
  SettingsHandler handler(layer);
  // The first element spells out std::pair so that the compiler can deduce the list's type; the
  // others convert to it.
  for (const auto& [name, value] : {std::pair("AllowImages", "false"),
                                    {"Pause", "true"},
                                    {"HandScaleFactor", R"({"scale_factor":2.000000})"},
                                    {"FrameSubtraction", R"({"frame_subtraction":true})"}}) {
    JsonMessage change(std::string("Set") + name);
    change.setPayload(Value::parse(value));
    EXPECT_THAT(test::errorOf([&] { handler.HandleMessage(change); }), HasSubstr("could not be saved"))
        << name;
    // The change applies to the running layer even though saving it has failed: reading gives the
    // new value. The case holds only a pointer, and the joined text behind it lives until the end
    // of this statement.
    expect(handler, {{(std::string("Get") + name).c_str(), "", value}});
  }
}

TEST_F(SettingsHandlersTest, AnswersSettings) {
  // Rows build on each other: the scale factor of 1.5 survives the refused 0 and the refused 2 and
  // is read back afterwards. 4294967296 is one more than 32 bits can hold and gets its own
  // message. Booleans may come as the texts "false" or "0", but the number 1 is refused. A set
  // request echoes its payload as sent, while the get request shows the stored value, such as
  // false after "0". Mask edges that were not sent stay 0.
  expect(
      settings,
      {
          {"GetDevices", "",
           R"([{"clients":0,"device_firmware":"1.0\/b","device_id":3,"serial_number":"A\"1","streaming":false,"type":"TQ880"}])"},
          {"GetDeviceInfo", "{}", "Could not convert None to numeric value."},
          {"GetDeviceInfo", R"({"device_id":"x"})", "Could not convert x to numeric value."},
          {"GetDeviceInfo", R"({"device_id":4294967296})",
           "Could not convert 4294967296 to numeric value, request ID is too high."},
          {"GetDeviceInfo", R"({"device_id":7})", "No active device at ID: 7"},
          {"SetAllowImages", R"("false")", R"("false")"},
          {"GetAllowImages", "", "false"},
          {"SetAllowImages", "1", "Could not convert 1 to boolean value."},
          {"GetCameraOrientation", R"({"device_id":3})",
           R"({"camera_orientation":"fixed-normal","device_id":3})"},
          {"GetCameraOrientation", R"({"device_id":4})", "No active device at ID: 4"},
          {"SetCameraOrientation", R"({"device_id":3})", "No orientation specified"},
          {"SetCameraOrientation", R"({"device_id":3,"camera_orientation":"up"})",
           "Failed to deserialise Could not create Camera Orientation from: up into a CameraOrientation "
           "enumeration:"},
          {"SetCameraOrientation", R"({"device_id":"x","camera_orientation":"normal"})",
           "Could not convert x to numeric value."},
          {"SetCameraOrientation", R"({"device_id":3,"camera_orientation":"automatic"})",
           "Failed to set device orientation"},
          {"SetCameraOrientation", R"({"device_id":3,"camera_orientation":"inverted"})",
           R"({"camera_orientation":"inverted","device_id":3})"},
          {"SetHandScaleFactor", R"({"scale_factor":1.5})", R"({"scale_factor":1.500000})"},
          {"SetHandScaleFactor", R"({"scale_factor":0})", "The scale factor must be a number above 0."},
          {"SetHandScaleFactor", "2", R"(Expected "scale_factor" field.)"},
          {"GetHandScaleFactor", "", R"({"scale_factor":1.500000})"},
          {"SetPause", "true", "true"},
          {"GetPause", "", "true"},
          {"SetImageMask", R"({"device_id":3,"lower":0.25,"grey_level":9})",
           R"({"device_id":3,"grey_level":9,"lower":0.250000})"},
          {"GetImageMask", R"({"device_id":3})",
           R"({"device_id":3,"grey_level":9,"left":0.000000,"lower":0.250000,"right":0.000000,"upper":0.000000})"},
          {"GetImageMask", "{}",
           R"({"device_id":-1,"grey_level":0,"left":0.000000,"lower":0.000000,"right":0.000000,"upper":0.000000})"},
          {"SetImageMask", R"({"device_id":4})", "device_id was not found"},
          {"SetImageMask", "{}", "device_id was not found"},
          {"GetAnalyticsUUID", "", "analytics is no longer supported"},
          {"GetFrameSubtraction", "",
           "Could not get Frame Subtration setting - may not exist in hand_tracker_config file"},
          {"SetFrameSubtraction", R"({"frame_subtraction":"0"})", R"({"frame_subtraction":"0"})"},
          {"GetFrameSubtraction", "", R"({"frame_subtraction":false})"},
          {"SetISPEnabled", "{}", R"(Expected "isp_enabled" field.)"},
          {"SetISPEnabled", R"({"isp_enabled":false})", R"({"isp_enabled":false})"},
          {"GetISPEnabled", "", "false"},
      });

  JsonMessage request("GetDeviceInfo");
  // Ids given as text are read from the start: the space is skipped and the letters behind the 3
  // are ignored. The "x" in the table has no number to begin with and is refused.
  request.setPayload(Value::Hash{{"device_id", " 3rd"}});
  const std::string answer = settings.HandleMessage(request).value().toString();
  EXPECT_THAT(answer, HasSubstr(",0.0123456791,"));  // exactly, so that the transform can be set again
  EXPECT_THAT(answer, HasSubstr(R"("device_firmware":"1.0\/b","device_hardware":"TQ880","device_id":3)"));
  // Type names are case-sensitive, and an unknown one gives an empty result instead of an error,
  // as ask shows with "none".
  EXPECT_FALSE(settings.HandleMessage(JsonMessage("getdevices")));
}

TEST_F(SettingsHandlersTest, AnswersPlainText) {
  RawSettingsHandler handler(clients);
  // The request is repeated inside the answer with its quote escaped, but the slash in the
  // firmware version stays bare, unlike in the JSON handler. One space behind "GetDevices" is
  // enough for the command not to be recognised, which shows as an empty text. A mask is echoed
  // with unknown fields such as "own". Id 9 gets a mask of zeros and no error, although setting a
  // mask for an unknown device is refused.
  for (
      const auto& [request, answer] : std::vector<std::pair<std::string, std::string>>{
          {"GetDevices:\"",
           R"({"status":0,"value":[{"id":3,"type":"TQ880","clients":0,"streaming":false,"serial_number":"A\"1", "device_firmware":"1.0/b"}],"request":"GetDevices:\""})"},
          {"GetDevices ", ""},
          {R"(SetImageMask:{"device_id":"3","lower":0.1,"own":[1]})",
           R"({"device_id":"3","lower":0.100000,"own":[1]})"},
          {"SetImageMask:{", "device_id was not found"},
          {R"(SetImageMask:{"device_id":4})", "device_id was not found"},
          {"GetImageMask: 3.",
           R"({"device_id":3,"grey_level":0,"left":0.000000,"lower":0.100000,"right":0.000000,"upper":0.000000})"},
          {"GetImageMask:9",
           R"({"device_id":9,"grey_level":0,"left":0.000000,"lower":0.000000,"right":0.000000,"upper":0.000000})"},
      })
    EXPECT_EQ(handler.HandleMessage(request).value_or(""), answer) << request;
  // These requests end in exceptions: without a colon there is no position to read from, and
  // behind a bare colon there is no number. The lambda captures request by an extra name because
  // C++17 doesn't let it capture a structured binding directly.
  for (const auto& [request, error] : std::vector<std::pair<std::string, std::string>>{
           {"GetImageMask", "invalid string position"},
           {"GetImageMask:", "invalid stoul argument"},
           {"SetImageMask:3", "invalid string position"},
       })
    EXPECT_EQ(test::errorOf([&, &request = request] { handler.HandleMessage(request); }), error) << request;
}

TEST_F(SettingsHandlersTest, AnswersAboutTracking) {
  HandTrackerMessageHandler tracker(clients);
  // Auto exposure is kept by tracking mode: after it is set for HMD, screentop still reads false.
  // A bare true without a mode reaches Screentop as well. Modes are accepted as "screentop" and
  // "Screentop", and "LEFT" passes as a chirality, so that its error is about the missing thumb
  // instead.
  expect(tracker,
         {
             {"GetEvaluatorDurationStages", "", "[0,[],0]"},
             {"SetAutoExposureEnabled", R"({"tracking_mode":"HMD","value":true})",
              R"({"tracking_mode":"HMD","value":true})"},
             {"GetAutoExposureEnabled", "", "true"},
             {"GetAutoExposureEnabled", R"({"tracking_mode":"screentop"})",
              R"({"tracking_mode":"screentop","value":false})"},
             {"SetAutoExposureEnabled", R"({"value":false})", R"({"value":false})"},
             {"GetAutoExposureEnabled", R"({"tracking_mode":"desktop"})",
              R"({"tracking_mode":"desktop","value":false})"},
             {"SetAutoExposureEnabled", "true", "true"},
             {"GetAutoExposureEnabled", R"({"tracking_mode":"Screentop"})",
              R"({"tracking_mode":"Screentop","value":true})"},
             {"SetAutoExposureEnabled", R"({"tracking_mode":"hmd"})", R"(Expected "value" field.)"},
             {"SetAutoExposureEnabled", R"({"tracking_mode":"tv","value":true})",
              "Unable to construct tracking mode from: tv"},
             {"GetAutoExposureEnabled", R"({"tracking_mode":"tv"})",
              "Unable to construct tracking mode from: tv"},
             {"SetModelEvaluationPaused", "1", "payload is not a boolean."},
             {"SetModelEvaluationPaused", "true", "true"},
             {"SetGroundTruth", R"({"chirality":"Up"})",
              "Invalid parameter: Chirality: 'up', valid inputs are 'left' or 'right'"},
             {"SetGroundTruth", R"({"chirality":"LEFT"})", "Invalid parameters: Missing or malformed thumb"},
         });

  // The joints that all five fingers share. The text ends with a comma so that the tip can follow
  // it directly.
  const std::string bones =
      R"("meta":{"x":0,"y":1,"z":2},"pip":{"x":0,"y":1,"z":2},"dip":{"x":0,"y":1,"z":2},)";
  // The thumb is written without the "carp" joint that the other four fingers get in the loop, and
  // the pose is still accepted.
  std::string pose = R"({"chirality":"right","thumb":{)" + bones + R"("tip":{"x":0,"y":1,"z":2}})";
  for (const std::string finger : {"index", "middle", "ring", "pinky"})
    pose += ",\"" + finger + R"(":{"carp":{"x":0,"y":1,"z":2},)" + bones + R"("tip":{"x":0,"y":1,"z":2}})";
  pose += "}";
  JsonMessage request("SetGroundTruth");
  request.setPayload(Value::parse(pose));
  EXPECT_FALSE(tracker.HandleMessage(request)->isError());
  // The last "z" in the text belongs to the tip of the pinky, which comes last. Renaming it spoils
  // only that joint, so the error must name exactly this one, and everything before it must have
  // been read without complaint.
  pose.replace(pose.rfind("\"z\""), 3, "\"w\"");
  request.setPayload(pose);  // as text
  EXPECT_EQ(tracker.HandleMessage(request)->getError(), "Invalid parameters: Missing or malformed pinky tip");

  // The counters belong to the whole process and not to this fixture, so the test sets the values
  // that it expects. The latency of 5 has to appear in both answers below.
  StatsCounterSet::instance().counter("tracking::latency") = 5;
  StatsCounterSet::instance().counter("tracking::processed_frame") = 0;  // the tests before may have tracked
  TrackingRunnerMessageHandler runner;
  expect(
      runner,
      {
          {"GetTrackingLatency", "", "5"},
          {"GetFrameMetrics", "",
           R"({"evaluator_duration":0,"tracking_dropped_frame":0,"tracking_frame_id":0,"tracking_frame_timestamp":0,"tracking_framerate":0,"tracking_input_latency":0,"tracking_latency":5,"tracking_processed_frame":0})"},
      });
}

TEST_F(SettingsHandlersTest, TellsVersions) {
  // The revision is taken from the build itself, so the expected text stays right from one build
  // to the next.
  expect(settings, {{"GetServerInfo", "",
                     (R"({"server_version":"v6.2.0-)" + std::string(BuildRevision()) + "\"}").c_str()}});
  // The host is only constructed here, and the handler already answers about version and image
  // scaling.
  BroadcastServerHost host;
  BroadcastServerSettingsMessageHandler handler(host);
  expect(handler, {
                      {"GetVersion", "", R"("3.0.0")"},
                      {"SetImageScalingEnabled", "true", "true"},
                      {"GetImageScaleFactor", "", "1.000000"},
                  });
  RawBroadcastServerSettingsMessageHandler raw;
  // Text behind the colon is ignored, but the command must be complete: "GetVersio" gets no
  // answer.
  EXPECT_EQ(raw.HandleMessage("GetVersion:x"), "Version=3.0.0");
  EXPECT_FALSE(raw.HandleMessage("GetVersio"));
}

}  // namespace
}  // namespace vesk
