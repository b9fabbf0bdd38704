/*
 * Starts and stops recordings through the handler and checks the answers, the files in the user
 * folder and the recording state of the core. Which camera is meant comes from the request, from
 * the file name or from the stored settings, and the tests work through these choices. Several
 * tests take cameras away in the middle of a recording and check that its end is still reported,
 * once and for the right file. Frames arrive on their own time, so the tests wait for files and
 * states before they ask on.
 */
#include <array>

#include "HandlersTest.h"
#include "handlers/RecordingMessageHandler.h"
#include "recording/Recordings.h"
#include "support/UserFolder.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

class RecordingHandlerTest : public CoreLayerTest {
 protected:
  /// Recordings take their names with the first frame.
  bool appears(const std::string& recording) const {
    return waitUntil([&] { return exists(user / recording); });
  }

  const UserFolder user;
};

TEST_F(RecordingHandlerTest, RecordsTheCameraThatIsAskedFor) {
  start({});
  nextDevices();
  RecordingMessageHandler handler(*core, config);
  expectAnswers(handler, {{R"({"type":"StartRecording"})",
                           R"({"error":"No devices available to record with","status":1,)"
                           R"("type":"StartRecording"})"}});

  devices.set(
      {{1, std::make_shared<RecordableCamera>(diary)}, {2, std::make_shared<RecordableCamera>(diary)}});
  nextDevices();
  // Only camera 2 is tracked. Camera 1 stays idle, so that its recording at the end of the test
  // gets no frames.
  push<StartTracking>(2);
  ASSERT_TRUE(sendsHands(2));
  // The order matters: starting fails for want of a format until SetRecordingSettings has stored
  // one. The next start names only the device and takes the format and the file name from the
  // store. IsRecording without a device_id answers false even though camera 2 is recording.
  expectAnswers(
      handler, {{R"({"type":"StartRecording","payload":5})", "!Value is not a hash"},
                {R"({"type":"StartRecording"})",
                 R"({"error":"A format (bin|bin2) must be specified","status":1,"type":"StartRecording"})"},
                {R"({"type":"SetRecordingSettings","payload":{"format":"bin","recording_filename":"a.bin"}})",
                 R"({"payload":{"format":"bin","recording_filename":"a.bin"},"status":0,)"
                 R"("type":"SetRecordingSettings"})"},
                {R"({"type":"StartRecording","payload":{"device_id":"2"}})",
                 R"({"payload":{"device_id":"2"},"status":0,"type":"StartRecording"})"},
                {R"({"type":"IsRecording","payload":{"device_id":2}})",
                 R"({"payload":{"device_id":2,"recording":true},"status":0,"type":"IsRecording"})"},
                {R"({"type":"IsRecording","payload":{}})",
                 R"({"payload":{"recording":false},"status":0,"type":"IsRecording"})"}});
  ASSERT_TRUE(appears("a.bin"));

  // Without a payload it is the stored device, and the answer still names the files.
  config.set("recording_settings", Value::Hash{{"device_id", 2}});
  const auto answer = handler.HandleMessage(JsonMessage("StopRecording"));
  ASSERT_FALSE(answer->isError()) << answer->getError();
  const Value recording = answer->getPayload().get("recordings")[0];
  EXPECT_TRUE(exists(user / "a.bin"));
  EXPECT_EQ(recording.get("recording_path").ToString(), user / "a.bin");
  // The stop before this one has already ended the recording and told of it, so nothing is left to
  // report.
  EXPECT_EQ(ask(handler, R"({"type":"StopRecording"})"), "!TrackingRunner is not recording");

  // Nobody uses the other camera.
  ask(handler, R"({"type":"StartRecording","payload":{"device_id":1,"format":"bin"}})");
  const auto nothing =
      handler.HandleMessage(JsonMessage::parse(R"({"type":"StopRecording","payload":{"device_id":1}})"));
  // Starting on an idle camera is possible, but no frame ever comes, and the failure shows only
  // when the recording is stopped.
  EXPECT_THAT(nothing->getError(), testing::StartsWith("No recordings were made"));
}

TEST_F(RecordingHandlerTest, RecordsTheSavedCameraOrNone) {
  // Saved settings recognise a camera by its serial number, so the two cameras need different
  // ones.
  struct NamedCamera : RecordableCamera {
    NamedCamera(Diary& diary, std::string name) : RecordableCamera(diary), name(std::move(name)) {}
    std::string get_serial_number() override { return name; }
    const std::string name;
  };
  const auto a = std::make_shared<NamedCamera>(diary, "A"), b = std::make_shared<NamedCamera>(diary, "B");
  start({{1, a}, {2, b}});
  nextDevices();
  RecordingMessageHandler handler(*core, config);
  // The request names id 2, which is camera B at this moment. It is B that has to be remembered,
  // not the number.
  ask(handler, R"({"type":"SetRecordingSettings","payload":{"device_id":2,"format":"bin"}})");
  EXPECT_EQ(ask(handler, R"({"type":"SetRecordingSettings","payload":{"device_id":3}})"),
            "!Could not find tracking runner with id: 3");

  // The next start gives other ids.
  core.reset();
  // Camera A now has id 2, the number under which B was saved. Going by the id would record the
  // wrong camera without a word; the handler must refuse instead and name B.
  start({{2, a}});
  nextDevices();
  RecordingMessageHandler next_handler(*core, config);
  for (const char* type : {"StartRecording", "StopRecording"})
    EXPECT_EQ(next_handler.HandleMessage(JsonMessage(type))->getError(),
              "The recording settings were saved for a camera that isn't connected: B");
  // B is back under id 1 while A keeps id 2. The recording has to start on 1, although the request
  // that saved the camera said 2.
  devices.set({{1, b}, {2, a}});
  nextDevices();
  EXPECT_FALSE(next_handler.HandleMessage(JsonMessage("StartRecording"))->isError());
  EXPECT_TRUE(core->IsRecording(1));
  EXPECT_FALSE(core->IsRecording(2));
  next_handler.HandleMessage(JsonMessage("StopRecording"));
  EXPECT_FALSE(core->IsRecording(1));

  // Or the one that is named.
  ask(next_handler,
      R"({"type":"StartRecording","payload":{"device_id":2,"format":"bin","recording_filename":"a.bin"}})");
  // No device is named and the saved camera is B, so the file name alone must lead to the
  // recording on camera 2.
  ask(next_handler, R"({"type":"StopRecording","payload":{"recording_filename":"a.bin"}})");
  EXPECT_FALSE(core->IsRecording(2));
}

TEST_F(RecordingHandlerTest, TellsFirstOfTheRecordingThatHasEndedEarly) {
  const auto staying = std::make_shared<RecordableCamera>(diary);
  start({{1, std::make_shared<RecordableCamera>(diary)}, {2, staying}});
  nextDevices();
  push<StartTracking>(1);
  push<StartTracking>(2);
  RecordingMessageHandler handler(*core, config);
  ask(handler, R"({"type":"StartRecording","payload":{"format":"bin","recording_filename":"a.bin"}})");
  ask(handler, R"({"type":"StartRecording","payload":)"
               R"({"device_id":2,"format":"bin","recording_filename":"b.bin","num_frames":3}})");
  ASSERT_TRUE(appears("a.bin"));
  // With num_frames set to 3, the recording of camera 2 completes by itself. It is over before
  // camera 1 disappears, which leaves two ended recordings to choose from.
  ASSERT_TRUE(waitUntil([&] { return !core->IsRecording(2); }));
  devices.set({{2, staying}});
  ASSERT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.size() == 1; }));
  // The interrupted a.bin is reported before the complete b.bin. After that the next stop finds
  // nothing, so b.bin isn't reported later either.
  EXPECT_THAT(handler.HandleMessage(JsonMessage("StopRecording"))->getError(),
              testing::HasSubstr("The camera has gone"));
  EXPECT_EQ(ask(handler, R"({"type":"StopRecording"})"), "!TrackingRunner is not recording");
}

TEST_F(RecordingHandlerTest, TellsOfARecordingWhoseCameraHasGone) {
  start({});
  RecordingMessageHandler handler(*core, config);
  // Records from a fresh camera with id 1 and returns once the file exists. An old file of that
  // name is removed first, since otherwise the wait would end at once in a later round. The
  // default of a million frames keeps a recording from completing by itself. A failed ASSERT
  // leaves only this lambda, not the test.
  const auto record = [&](const std::string& name, int frames = 1'000'000) {
    std::filesystem::remove(user / name);
    devices.set({{1, std::make_shared<RecordableCamera>(diary)}});
    ASSERT_TRUE(next<CoreDeviceList>([](const auto& list) { return !list.devices.empty(); }));
    push<StartTracking>(1);
    ASSERT_TRUE(sendsHands(1));
    ask(handler, R"({"type":"StartRecording","payload":{"format":"bin","recording_filename":")" + name +
                     R"(","num_frames":)" + std::to_string(frames) + "}}");
    ASSERT_TRUE(appears(name));
  };
  const auto stop = [&](const char* payload) {
    return handler.HandleMessage(
        JsonMessage::parse(R"({"type":"StopRecording","payload":)" + std::string(payload) + "}"));
  };

  // In the first round the camera stays away; in the second a new camera with the same id is
  // already recording b.bin when a.bin is asked for.
  for (const bool is_recorded_anew : {false, true}) {
    record("a.bin");
    // A wrong file name must throw and leave a.bin running, as the rest of the round still needs
    // it.
    EXPECT_EQ(errorOf([&] { stop(R"({"device_id":1,"recording_filename":"b.bin"})"); }),
              "TrackingRunner is not recording b.bin");
    devices.set({});
    nextDevices();
    if (is_recorded_anew) record("b.bin");

    // Names a.bin, so even in the second round the answer is about the interrupted file and not
    // about b.bin, which goes on. The pattern demands at least one saved frame.
    const auto answer = stop(R"({"device_id":"1","recording_filename":"a.bin"})");
    EXPECT_THAT(answer->getError(),
                testing::MatchesRegex("The recording has ended early: The camera has gone. [1-9][0-9]* "
                                      "frames were saved to " +
                                      (user / "a.bin").string()));
    EXPECT_EQ(answer->getPayload().get("recordings")[0].get("recording_path").ToString(), user / "a.bin");
    // The report on a.bin has been given by now. A stop without a name therefore ends b.bin, or
    // finds no camera at all in the first round.
    if (is_recorded_anew)
      EXPECT_FALSE(stop(R"({"device_id":1})")->isError());
    else
      EXPECT_EQ(stop(R"({"device_id":1})")->getError(), "No devices available to record with");
  }

  // Who doesn't name it hears of it after the newer one, but ends no recording of another camera.
  const struct {
    // Whether d.bin is still being recorded when the stop requests come. If not, d.bin and e.bin
    // have both completed after one frame.
    bool goes_on;
    const char* saved_camera;
    // Parts of the answers to two stop requests in a row. With d.bin running, the first ends it
    // and the second tells of c.bin. With another camera saved, c.bin comes first and the second
    // request is refused.
    std::array<const char*, 2> answers;
  } cases[] = {{false, nullptr, {"c.bin", "is not recording"}},
               {true, nullptr, {"\"status\":0", "c.bin"}},
               {true, "another", {"c.bin", "a camera that isn't connected: another"}}};
  for (const auto& each : cases) {
    config.set("recording_settings", Value::Hash());
    record("c.bin");
    devices.set({});
    nextDevices();
    record("d.bin", each.goes_on ? 1'000'000 : 1);
    ASSERT_TRUE(waitUntil([&] { return core->IsRecording(1) == each.goes_on; }));
    if (!each.goes_on)  // another complete one
      ask(handler, R"({"type":"StartRecording","payload":)"
                   R"({"format":"bin","recording_filename":"e.bin","num_frames":1}})");
    ASSERT_TRUE(waitUntil([&] { return core->IsRecording(1) == each.goes_on; }));
    if (each.saved_camera)
      config.set("recording_settings", Value::Hash{{"serial_number", each.saved_camera}});
    for (const char* const answer : each.answers)
      EXPECT_THAT(ask(handler, R"({"type":"StopRecording"})"), testing::HasSubstr(answer));
    // Only the case with another saved camera may leave d.bin running. In the second case the
    // first stop has ended it.
    EXPECT_EQ(core->IsRecording(1), each.saved_camera != nullptr);
    // Ends what the last case leaves running on camera 1, so that nothing of it is carried on
    // beyond this round.
    Recordings::Get().stop(1);
    devices.set({});
    nextDevices();
  }
}

}  // namespace
}  // namespace vesk::test
