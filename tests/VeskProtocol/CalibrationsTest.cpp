/*
 * Sends every camera model on the two ways a calibration can travel: as protobuf in a device list,
 * and as a blob in the flatbuffers of two images. What arrives is compared with what was sent, and
 * damaged or senseless data has to give a null pointer. Both ways draw on the same list of models,
 * but a distortion grid survives only the first, and there as another model.
 */
#include <gtest/gtest.h>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "VeskProtocol/Calibrations.h"
#include "VeskProtocol/FlatbufferConversions.h"

namespace vesk::VeskCProtobuf {
namespace {

constexpr int kWidth = 640;
constexpr int kHeight = 480;

// The second field is the type after the device list, which differs from the sent one for the
// grid: it arrives as KbRad4.
struct Case {
  std::shared_ptr<Calibration> sent;
  CalibrationType received;
};

std::vector<Case> everyModel() {
  LegacyCamera legacy;
  legacy.f = legacy.extrinsicF = 250;
  const FisheyeCamera fisheye{400, 410, 320, 240, {0.1F, -0.02F, 0.003F, 0}, {0.01F, 0.02F, 0.03F}};
  qm::KbRad4Camera radial{{412.5F, 410.25F, 318.5F, 241.75F, 0, {0.21F, -0.13F, 0.042F, -0.0061F}}};
  qm::KbRad4Camera right = radial;
  // Sets the two cameras apart; without it, swapping them would go unnoticed in the comparison of
  // values.
  right.translation = {-0.064F, 0, 0};
  qm::GridCamera grid;
  grid.intrinsics.fx = grid.intrinsics.fy = 400;

  return {
      {std::make_shared<VeskCalibration>(kWidth, kHeight, 64.5F, 0, legacy, legacy,
                                         ImageOffsets{-320, -240, -320, -240}, std::array{1.0F, 1.0F}, true),
       CalibrationType::Legacy},
      {std::make_shared<FisheyeCalibration>(kWidth, kHeight, FisheyeCalibrationData{64, fisheye, fisheye}),
       CalibrationType::Fisheye},
      {std::make_shared<FlatCalibration>(std::vector{1.5F, -2.0F}, "kbrad4"), CalibrationType::Flat},
      {std::make_shared<qm::KbRad4>(std::vector{radial, right}), CalibrationType::KbRad4},
      {std::make_shared<qm::ForwardDistortionGrid>(std::vector{grid, grid}), CalibrationType::KbRad4},
  };
}

TEST(Calibrations, ArriveInOneDeviceList) {
  const std::vector<Case> cases = everyModel();
  constexpr int kDevices = 10;  // more than a few kilobytes in all
  Message::Message envelope;
  envelope.set_kind(Message::Message::Event);
  envelope.mutable_event()->set_type(Message::Event::Device);
  // Ten devices go through the five models twice, so devices 0 and 5 are both legacy.
  for (int i = 0; i < kDevices; ++i)
    Calibration_ToPB(envelope.mutable_event()->mutable_devices()->add_devices()->mutable_calibration(),
                     *cases[i % cases.size()].sent);

  Message::Message received;
  ASSERT_TRUE(received.ParseFromString(envelope.SerializeAsString()));
  const auto& devices = received.event().devices().devices();
  ASSERT_EQ(devices.size(), kDevices);
  for (int i = 0; i < kDevices; ++i) {
    const auto calibration = CalibEvent_FromPB(kWidth, kHeight, devices[i].calibration());
    ASSERT_TRUE(calibration) << i;
    EXPECT_EQ(calibration->get_type(), cases[i % cases.size()].received);

    // Writing the received calibration again must give the same data. For the grid this means that
    // it was sent as just what a KbRad4 writes.
    Message::Calibration again;
    Calibration_ToPB(&again, *calibration);
    EXPECT_EQ(again.data(), devices[i].calibration().data());
  }
}

TEST(Calibrations, ThatMakeNoSenseAreLeftOut) {
  // Seven type numbers meet four strings: nothing, an object without fields, an array, and text
  // that doesn't parse. All 28 must give null and not throw.
  for (int type = -1; type <= 5; ++type) {
    for (const char* data : {"", "{}", "[1]", "no JSON"}) {
      Message::Calibration message;
      message.set_type(type);
      message.set_data(data);
      EXPECT_EQ(CalibEvent_FromPB(kWidth, kHeight, message), nullptr) << type << " " << data;
    }
  }
}

/// What a client builds from the calibration of an image message, whose data may have been cut on the way.
std::shared_ptr<Calibration> throughImages(CalibrationBlob blob, std::size_t lost = 0) {
  // The blob is a copy, so the caller's stays whole. No more is cut than is there, because the
  // unsigned size would wrap around otherwise.
  for (auto* data : {&blob.data, &blob.camera_data[0], &blob.camera_data[1]})
    data->resize(data->size() - std::min(lost, data->size()));

  // The images point into the buffers of these builders, which therefore have to live until
  // calib_from_fb is done.
  std::array<flatbuffers::FlatBufferBuilder, 2> builders;
  std::array<const FlatBuffers::CalibrationGen2*, 2> images;
  for (int camera = 0; camera < 2; ++camera) {
    builders[camera].Finish(calib_to_fb(builders[camera], blob, camera, kWidth, kHeight));
    images[camera] = flatbuffers::GetRoot<FlatBuffers::CalibrationGen2>(builders[camera].GetBufferPointer());
  }
  return calib_from_fb(images);
}

TEST(Calibrations, TravelWithImages) {
  for (const auto& [sent, _] : everyModel()) {
    const CalibrationBlob blob = sent->to_blob();
    const auto received = throughImages(blob);
    // Images don't replace the grid with a KbRad4 as the device list does, so nothing usable
    // arrives.
    if (sent->get_type() == CalibrationType::ForwardDistortionGrid) {
      EXPECT_EQ(received, nullptr) << "clients can't read it";
      continue;
    }
    ASSERT_TRUE(received) << sent->get_type_name();
    EXPECT_EQ(received->get_type(), sent->get_type());
    EXPECT_EQ(received->as_vector(), sent->as_vector());
    // Losing 10 elements cuts off the end, and losing 1000 empties whatever is shorter than that;
    // neither may pass for a calibration.
    for (const std::size_t lost : {10, 1000})
      EXPECT_EQ(throughImages(blob, lost), nullptr) << sent->get_type_name() << " without " << lost;
  }
  // Without any image there is nothing to read, and the pointers must not be followed.
  EXPECT_EQ(calib_from_fb({nullptr, nullptr}), nullptr);
}

}  // namespace
}  // namespace vesk::VeskCProtobuf
