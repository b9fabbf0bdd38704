/*
 * Checks how a client tracks the devices its service reports, and what it answers about them. Most
 * tests let the service say text-format protobuf messages, collect the resulting events with News
 * and then query the connection. News also makes sure that the messages have been handled, so it
 * belongs between Say and a query that depends on them. The last three tests call the calibration
 * code and DeviceTable directly, without a service.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "Calibration/KbRad4.h"
#include "Client.h"
#include "VeskC/session/CalibrationQueries.h"
#include "VeskC/session/DeviceTable.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

// A list is complete: a device that it leaves out counts as gone, and an empty one removes them
// all.
std::string List(const std::string& devices) {
  return "kind: Event event { type: Device devices { " + devices + " } }";
}
// The serial sits beside the event and tells which device the frame comes from, while the extra
// text goes inside the frame.
std::string Frame(const std::string& serial, const std::string& more = "") {
  return "kind: Event device_serial: \"" + serial + "\" event { type: Frame frame { frame_id: 1 " + more +
         " } }";
}

constexpr char kA[] = R"(devices { serial_number: "A" streaming: true } )";
constexpr char kB[] = R"(devices { serial_number: "B" streaming: true } )";

class Devices : public testing::Test {
 protected:
  // Waits for the connection event, so a test body starts with a client that is connected and an
  // event queue without that first event in it.
  explicit Devices(uint32_t flags = 0) : client(flags) {
    service.Start();
    client.connection->OpenConnection();
    EXPECT_EQ(client.Poll(), "connection 5");
  }

  /// The events of everything that the service has said.
  std::vector<std::string> News() {
    // The log line works as an end marker: what the service said before it is polled before it.
    // Failures that Poll throws are collected like events. When the marker doesn't come, "none"
    // ends the loop after the timeout and the test can go on to fail.
    service.Say(R"(kind: Event event { type: LogMessage log_message { text: "end" } })");
    std::vector<std::string> events;
    for (std::string event = client.Poll(); event != "log 0 end" && event != "none"; event = client.Poll())
      events.push_back(std::move(event));
    return events;
  }
  /// The camera that a null device stands for, by its frame rate.
  float PrimaryRate() const {
    // The result is not looked at. The rate stays 0 when there is no primary device to ask, which
    // the multi-device test relies on.
    float rate = 0;
    client.connection->GetDeviceFrameRate(nullptr, &rate);
    return rate;
  }
  std::vector<uint32_t> Ids() const {
    VESK_DEVICE_REF references[8];
    // Goes in as the room in the array and comes back as the number of devices.
    uint32_t count = 8;
    EXPECT_EQ(client.connection->GetDeviceList(references, &count), eVeskRS_Success);
    std::vector<uint32_t> ids;
    for (uint32_t i = 0; i < count; ++i) ids.push_back(references[i].id);
    return ids;
  }

  // Members are destroyed in reverse order, so the client goes away before the service it is
  // connected to.
  Service service;
  Client client;
};

struct MultiDevice : Devices {
  // Same fixture, but the client declares that it can handle several devices, which changes what a
  // null device stands for.
  MultiDevice() : Devices(eVeskClientCapability_MultiDeviceAware) {}
};

TEST_F(Devices, ComeChangeAndGo) {
  service.Say(List(std::string(kA) + kB));
  EXPECT_THAT(News(), ElementsAre("device 1 status 1 @1", "device 2 status 1 @2"));
  service.Say(List(std::string(kA) + kB));
  EXPECT_THAT(News(), ElementsAre()) << "nothing new";
  // One list causes three events: A's status goes from 1 to 5, A's transform is new, and B is gone
  // because the list leaves it out.
  service.Say(List(R"(devices { serial_number: "A" streaming: true robust_mode: true
                                transform_translation { x: 1 y: 2 } })"));
  EXPECT_THAT(News(), ElementsAre("status 1 to 5 @1", "transform @1", "device 2 gone @2"));
  EXPECT_THAT(Ids(), ElementsAre(1));

  // One that can't be read changes nothing.
  service.Say(List(std::string(kB) + R"(devices { serial_number: "C" camera_count: 256 })"));
  service.Say(List(R"(devices { serial_number: "C" calibration { } })"));
  EXPECT_THAT(News(), ElementsAre("ProtocolError", "ProtocolError"));
  // B stood in front of the unreadable C in the first list and still wasn't attached, and A wasn't
  // removed: a bad list is dropped as a whole.
  EXPECT_THAT(Ids(), ElementsAre(1));
}

TEST_F(Devices, SurviveBeingReplugged) {
  const std::string both = List(std::string(kA) + kB);
  service.Say(both);
  News();
  // All three lists arrive before the first poll. The second empty one must not report the same
  // losses again, and devices that return while their removal still waits get the new ids 3 and 4.
  for (const std::string& list : {List(""), List(""), both}) service.Say(list);
  EXPECT_THAT(News(), testing::UnorderedElementsAre("device 1 gone @1", "device 2 gone @2",
                                                    "device 3 status 1 @3", "device 4 status 1 @4"));
  EXPECT_THAT(Ids(), ElementsAre(3, 4));
  // The old id must not lead to the device that came back with the same serial.
  EXPECT_EQ(FailureOf([&] { client.connection->FindDevice(1); }), "CannotOpenDevice");
}

TEST_F(Devices, KeepTheirIdsWhenTheServiceRestarts) {
  service.Say(List(std::string(kA) + kB));
  News();
  // FindDevice hands out a counted reference, which the caller gives back with Release.
  VeskDevice* const a = client.connection->FindDevice(1);
  service.Stop();
  EXPECT_EQ(client.Poll(), "lost");
  service.Start();
  EXPECT_EQ(client.Poll(), "connection 5");
  // After a restart, a known serial keeps its id whatever its place in the list: B is still 2 and
  // A still 1, while C, which is first, gets 3. No device is reported as gone, and the pointer
  // taken before the restart shows A's new rate.
  service.Say(List(R"(devices { serial_number: "C" } devices { serial_number: "B" }
                      devices { serial_number: "A" frame_rate: 30 })"));
  EXPECT_THAT(News(), ElementsAre("device 3 status 0 @3", "device 2 status 0 @2", "device 1 status 0 @1"));
  float rate = 0;
  client.connection->GetDeviceFrameRate(a, &rate);
  EXPECT_EQ(rate, 30);
  a->Release();
}

TEST_F(Devices, FollowTheServiceUntilTheApplicationChooses) {
  service.Say(
      List(R"(devices { serial_number: "A" frame_rate: 1 } devices { serial_number: "B" frame_rate: 2 })"));
  News();
  EXPECT_EQ(PrimaryRate(), 1) << "the first one, before there is a frame";
  // A frame from B makes B the primary, but a rate that isn't a number is ignored, so B still has
  // the 2 from the list.
  service.Say(Frame("B", "device_frame_rate: nan"));
  News();
  EXPECT_EQ(PrimaryRate(), 2);
  client.connection->SetPrimaryDevice("A", false);
  // Once the application has chosen A, a frame from B no longer moves the choice. The frame also
  // carries news of A, whose rate becomes 10.
  service.Say(Frame("B", R"(device_frame_rate: 20 devices { serial_number: "A" frame_rate: 10 })"));
  News();
  EXPECT_EQ(PrimaryRate(), 10);
  // The chosen device is gone, so the null device falls back to B, the only one left.
  service.Say(List(R"(devices { serial_number: "B" frame_rate: 3 })"));
  News();
  EXPECT_EQ(PrimaryRate(), 3);
}

TEST_F(MultiDevice, HaveNoPrimaryUnlessTheApplicationChooses) {
  service.Say(List(R"(devices { serial_number: "A" frame_rate: 1 })"));
  service.Say(Frame("A", "device_frame_rate: 10"));
  // The device event and the frame. The frame's rate of 10 is stored for A at once, though a null
  // device has no rate until the application chooses.
  EXPECT_EQ(News().size(), 2u);
  EXPECT_EQ(PrimaryRate(), 0);
  client.connection->SetPrimaryDevice("A", false);
  EXPECT_EQ(PrimaryRate(), 10);
}

TEST_F(Devices, KeepTemperaturesApart) {
  service.Say(List(std::string(kA) + kB));
  // The ids are the service's own, which count only where no serial tells the device.
  service.Say(R"(kind: Response device_serial: "A" response { type: DeviceTemperature result: 0
                 device_temperature { device_id: 2 temperatures: [41, 42] } })");
  service.Say(R"(kind: Response response { type: DeviceTemperature result: 0
                 device_temperature { device_id: 2 temperatures: 50 } })");
  News();
  // Both answers are fetched before either is compared, so the second query must not overwrite the
  // first one's memory. They are also read after b is released, so they can't depend on the
  // caller's reference.
  const float* temperatures = nullptr;
  int32_t count = 0;
  EXPECT_TRUE(client.connection->GetDeviceTemperatures(nullptr, &temperatures, &count));
  const float* others = nullptr;
  int32_t other_count = 0;
  VeskDevice* const b = client.connection->FindDevice(2);
  EXPECT_TRUE(client.connection->GetDeviceTemperatures(b, &others, &other_count));
  b->Release();
  EXPECT_THAT(std::vector<float>(temperatures, temperatures + count), ElementsAre(41, 42));
  EXPECT_THAT(std::vector<float>(others, others + other_count), ElementsAre(50));
}

TEST_F(Devices, AnswerFromTheirCalibration) {
  const std::string calibration =
      R"(calibration { type: 3 data: '{"cameras":[{"calibration":{"name":"QM_kb_rad4","intrinsics":{"affine":)"
      R"({"fx":200,"fy":210,"cx":320,"cy":240,"skew":0},"distortion":{"radial":{"k1":0,"k2":0,"k3":0,"k4":0}}},)"
      R"("extrinsics":{"rotation":{"r11":1,"r12":0,"r13":0,"r21":0,"r22":1,"r23":0,"r31":0,"r32":0,"r33":1},)"
      R"("translation":{"tx":0.01,"ty":0,"tz":0}}}}]}' } image_width: 640 image_height: 480)";
  service.Say(List(R"(devices { serial_number: "A" )" + calibration + " }"));
  News();
  VeskConnection& connection = *client.connection;
  // Shared by the queries below, which fill different amounts: 9 values for a camera matrix, 8 for
  // distortion and 16 for extrinsics.
  float matrix[16];
  connection.CameraMatrix(nullptr, 0, matrix);
  // Row by row: fx 200, skew 0, cx 320, then 0, fy 210, cy 240, then 0, 0, 1.
  EXPECT_THAT(std::vector<float>(matrix, matrix + 9), ElementsAre(200, 0, 320, 0, 210, 240, 0, 0, 1));
  // The pixel at (cx, cy) lies on the optical axis, so it maps to 0, 0. The 9 passed as z has no
  // influence, as z comes back as 1.
  const VESK_VECTOR centre = connection.PixelToRectilinear(nullptr, 0, {320, 240, 9});
  EXPECT_THAT((std::vector<float>{centre.x, centre.y, centre.z}), ElementsAre(0, 0, 1));
  const char* json = nullptr;
  EXPECT_TRUE(connection.GetRawCalibration(nullptr, &json));
  EXPECT_THAT(json, HasSubstr("QM_kb_rad4"));

  // The service's own extrinsics go first.
  service.Say(List(R"(devices { serial_number: "A" extrinsics { extrinsics { translation { x: 10 y: 20 z: 30 }
    rotation { x_basis { x: 1 y: 2 z: 3 } y_basis { x: 4 y: 5 z: 6 } z_basis { x: 7 y: 8 z: 9 } } } } })"));
  News();
  connection.ExtrinsicCameraMatrix(nullptr, 0, matrix);
  // The basis vectors fill the first three groups of four, each followed by a 0, and the
  // translation lands in elements 12 to 14. Camera 1 is out of range because the message holds
  // extrinsics for one camera.
  EXPECT_THAT(matrix, ElementsAre(1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0, 10, 20, 30, 1));
  EXPECT_THROW(connection.ExtrinsicCameraMatrix(nullptr, 1, matrix), std::out_of_range);

  // B replaces A, so a null device now means one without calibration. The queries differ in how
  // they say so: matrix and pixel give NaN, distortion gives zeros, the raw calibration returns
  // false and the extrinsics throw.
  service.Say(List(kB));
  News();
  connection.CameraMatrix(nullptr, 0, matrix);
  EXPECT_TRUE(std::isnan(matrix[0]) && std::isnan(matrix[8])) << "B has no calibration";
  connection.DistortionCoeffs(nullptr, 0, matrix);
  EXPECT_THAT(std::vector<float>(matrix, matrix + 8), testing::Each(0));
  EXPECT_TRUE(std::isnan(connection.RectilinearToPixel(nullptr, 0, {0, 0, 1}).x));
  EXPECT_FALSE(connection.GetRawCalibration(nullptr, &json));
  EXPECT_THROW(connection.ExtrinsicCameraMatrix(nullptr, 0, matrix), std::runtime_error);
  // The distortion query left a 0 here, so the 1 shows that the output was filled before the
  // exception left the function.
  EXPECT_EQ(matrix[0], 1);
  EXPECT_EQ(matrix[1], 0);
}

/// A service that sends no extrinsics leaves them to the client, which must find each camera where it is.
TEST(CalibrationQueries, FindCamerasFromEveryOrigin) {
  qm::KbRad4Camera second;
  second.translation = {-0.064F, 0, 0.01F};
  const qm::KbRad4 calibration({qm::KbRad4Camera(), second});
  // The fourth component is 1, so that the translations in the matrices take effect.
  const Eigen::Vector4f point(30, 400, -60, 1);  // as camera 0 sees it
  for (const CoordinateFrame origin : {CoordinateFrame::VeskLegacy, CoordinateFrame::CamZero}) {
    for (const int camera : {0, 1}) {
      Matrix4 from_origin;
      // The empty first argument stands for a service that sent no extrinsics, so the matrix has
      // to come from the calibration.
      GetExtrinsicMatrix({}, &calibration, origin, static_cast<uint8_t>(camera), from_origin.data());
      // The point is first expressed relative to the origin. Going from there into the camera must
      // give the same as the calibration's own matrix applied to the point seen by camera 0.
      const Eigen::Vector4f told = calibration.get_transform_to(origin).value() * point;
      EXPECT_LT((from_origin * told - calibration.get_extrinsic_matrix(camera) * point).norm(), 1e-3);
    }
  }
}

TEST(DeviceTable, GivesEachCalibrationAnIdOnce) {
  ConnectionContext context(nullptr, 0, CoordinateFrame::VeskLegacy);
  DeviceTable table(context);
  Message::Device device;
  device.set_serial_number("A");
  device.set_image_width(640);
  device.set_image_height(480);
  device.mutable_calibration()->set_type(2);
  // Updates the table with the same device again, changing only its calibration text and image
  // width, and returns the id of its calibration, or 0 if it has none.
  const auto id_after = [&](const char* text, uint32_t width) {
    device.mutable_calibration()->set_data(text);
    device.set_image_width(width);
    table.Update({&device});
    const auto info = table.GetCalibrationInfo(1);
    return info ? info->calibrationId : 0;
  };
  const char kFlat[] = R"({"name": "flat", "data": []})";
  EXPECT_EQ(id_after(kFlat, 640), 1u);
  EXPECT_EQ(id_after(kFlat, 640), 1u);
  // The same text with another width counts as a new calibration, and the next id after 1 is 5.
  // Repeating both, as in the line above, keeps the id.
  EXPECT_EQ(id_after(kFlat, 320), 5u);
  EXPECT_EQ(id_after("damaged", 320), 5u) << "the one that is there stays";
}

/// Random lists, while removals wait for their poll: the table ends up as the last list says.
TEST(DeviceTable, AgreesWithTheLastList) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    ConnectionContext context(nullptr, 0, CoordinateFrame::VeskLegacy);
    DeviceTable table(context);
    // Ids that the table has reported as lost but not yet been told to remove, oldest first, as
    // they would wait in an application's event queue.
    std::vector<uint32_t> removals;
    // These references keep devices alive after the table has dropped them, so their serials can
    // still be read at the end.
    std::vector<Reference<VeskDevice>> attached;
    std::set<std::string> last;
    for (int step = 0; step < 20; ++step) {
      std::vector<Message::Device> devices;
      std::vector<const Message::Device*> list;
      last.clear();
      for (const char* serial : {"A", "B", "C"})
        if (random() % 2) {
          devices.emplace_back().set_serial_number(serial);
          last.insert(serial);
        }
      // The pointers are taken only once the vector is complete, because growing it could move its
      // elements.
      for (const Message::Device& device : devices) list.push_back(&device);
      for (const auto& change : table.Update(list)) {
        if (change.kind == DeviceTable::Change::Lost) removals.push_back(change.device->id);
        if (change.kind == DeviceTable::Change::Attached) attached.push_back(change.device);
      }
      // Carries out up to three waiting removals, so a serial often comes back while its old id is
      // still in the queue. Removing that old id must leave the new device alone.
      for (size_t polls = random() % 4; polls > 0 && !removals.empty(); --polls) {
        table.Remove(removals.front());
        removals.erase(removals.begin());
      }
    }
    // Removals that are still waiting are finished first. Only then must the table equal the last
    // list.
    for (const uint32_t id : removals) table.Remove(id);

    std::set<std::string> present;
    for (const uint32_t id : table.ids()) present.insert(table.Find(id)->state().serial);
    EXPECT_EQ(present, last);
    // For each device ever attached, its id can be found exactly when its serial leads to that id.
    // A replaced device fails both ways.
    for (const auto& device : attached)
      EXPECT_EQ(static_cast<bool>(table.Find(device->id)),
                table.FindId(device->state().serial) == device->id);
    // There must be a primary as long as a device is left, and none when the last list was empty.
    const auto primary = table.Find(table.primary());
    EXPECT_EQ(static_cast<bool>(primary), !last.empty());
  }
}

}  // namespace
}  // namespace vesk
