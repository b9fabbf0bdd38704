/*
 * Turns a device's wire record into the state that applications see. CheckDevice has to come
 * first, because the conversion narrows the camera count without looking again. NewDeviceState
 * fills the fields that stay fixed and then calls UpdateDeviceState, which also serves each later
 * list, so both paths treat the changing fields alike.
 */
#include "VeskC/session/DeviceRecord.h"

#include <cmath>
#include <limits>

#include "VeskC/shared/api_exception.h"
#include "VeskCProtobuf/vesk_message.pb.h"
#include "log/Log.h"

namespace vesk {
namespace {

/// A length in thousandths, cut off. Nothing sensible is that long that it doesn't fit.
uint32_t Thousandths(float value) {
  // For example 0.0405 becomes 40.5 and is returned as 40.
  const float scaled = 1000 * value;
  constexpr auto kTooMuch = static_cast<float>(std::numeric_limits<int64_t>::max());
  // NaN fails the comparison and gives 0. The step over int64_t keeps negative lengths defined, as
  // a negative float must not be cast to an unsigned type directly.
  return std::abs(scaled) < kTooMuch ? static_cast<uint32_t>(static_cast<int64_t>(scaled)) : 0;
}

/// The basis vectors of the rotation become the first three columns.
VeskDevice::Matrix TransformFromWire(const Message::MatrixD& rotation, const Message::Vector& translation) {
  VeskDevice::Matrix matrix{};
  float* column = matrix.data();
  for (const Message::VectorD* axis : {&rotation.x_basis(), &rotation.y_basis(), &rotation.z_basis()}) {
    column[0] = static_cast<float>(axis->x());
    column[1] = static_cast<float>(axis->y());
    column[2] = static_cast<float>(axis->z());
    // Each column takes four floats, of which the last stays 0. The axes fill 0 to 2, 4 to 6 and 8
    // to 10, the translation 12 to 14, and the final 1 is at 15.
    column += 4;
  }
  column[0] = translation.x();
  column[1] = translation.y();
  column[2] = translation.z();
  column[3] = 1;
  return matrix;
}

std::vector<VeskDevice::Matrix> ExtrinsicsFromWire(const Message::Extrinsics& extrinsics) {
  std::vector<VeskDevice::Matrix> matrices;
  for (const Message::Extrinsic& camera : extrinsics.extrinsics())
    matrices.push_back(TransformFromWire(camera.rotation(), camera.translation()));
  return matrices;
}

}  // namespace

void CheckDevice(const Message::Device& record) {
  // 255 cameras still pass; 256 would become 0 in the eight bits of the state.
  if (record.camera_count() > std::numeric_limits<uint8_t>::max()) throw api_exception(eVeskRS_ProtocolError);
  // The image size is taken over only together with a calibration, which is then built with it.
  if (record.has_calibration() && !(record.has_image_width() && record.has_image_height())) {
    VESK_LOG_ERROR(console, "Device resolution must be specified");
    throw api_exception(eVeskRS_ProtocolError);
  }
}

VeskDevice::State NewDeviceState(const Message::Device& record) {
  VeskDevice::State state;
  state.serial = record.serial_number();
  state.device_text = record.aux_text();
  state.pid = record.product_id();
  state.scaled_a = Thousandths(record.baseline());
  state.value_a = record.info_value_a();
  state.value_b = record.info_value_b();
  state.scaled_b = Thousandths(record.info_value_c());
  UpdateDeviceState(record, &state);
  return state;
}

bool UpdateDeviceState(const Message::Device& record, VeskDevice::State* state) {
  // NaN stands for no news about the rate, so the previous one is kept.
  if (!std::isnan(record.frame_rate())) state->frame_rate = record.frame_rate();
  // A record without a count is taken to have two cameras.
  state->camera_count = record.has_camera_count() ? static_cast<uint8_t>(record.camera_count()) : 2;
  if (record.has_calibration()) {
    state->image_width = record.image_width();
    state->image_height = record.image_height();
  }
  // Missing extrinsics keep the old ones, whereas a list that is present but empty removes them.
  if (record.has_extrinsics()) state->extrinsics = ExtrinsicsFromWire(record.extrinsics());
  state->streaming = record.streaming();
  state->smudged = record.smudged();
  state->robust = record.robust_mode();
  state->low_resource = record.low_resource();

  state->has_rotation = record.has_transform_rotation();
  state->has_translation = record.has_transform_translation();
  state->transform_available = record.transform_available();
  const auto transform = TransformFromWire(record.transform_rotation(), record.transform_translation());
  // Compared before the old transform is overwritten. The comparison is exact, so the smallest
  // difference counts as a move.
  const bool moved = transform != state->transform;
  state->transform = transform;
  return moved;
}

}  // namespace vesk
