/*
 * Builds the several buffers that make up one image message for two cameras. The layout comes
 * first, then pixels and distortion tables, and last a FlatBuffers description that refers to the
 * pixels by their position. Pixels and tables are views into the event, so the result must not be
 * used after the event is gone.
 */
#include "network_layer/FlatBuffersMessage.h"

#include "VeskProtocol/FlatbufferConversions.h"
#include "VeskProtocol/ImageLayout.h"
#include "VeskProtocol/ImageMessage_generated.h"

namespace vesk {
namespace {

constexpr int16_t kEventKind = 102;  // as in the other messages
constexpr int16_t kImageFrameEventType = 419;
// The layout is part 0 of buffers(), so camera 0 has its pixels in part 1 and camera 1 in part 2.
// This must change along with the order there.
constexpr uint8_t kFirstPixelPart = 1;

/// Lets the receiver put both cameras' pixels and the first table into one block of memory.
ImageLayout layoutFor(uint32_t image_size, uint32_t table_size) {
  // The block holds the pixels of camera 0, those of camera 1 and then one table. With images of
  // 640 by 240 the three start at 0, 153600 and 307200.
  return {{{eVeskAllocatorType_Image, 2 * image_size + table_size}},
          {{0, 0, image_size}, {0, image_size, image_size}, {0, 2 * image_size, table_size}}};
}

flatbuffers::Offset<FlatBuffers::Image> describeImage(flatbuffers::FlatBufferBuilder& builder, int camera,
                                                      int width, int height, int64_t timestamp,
                                                      const std::optional<CalibrationBlob>& calibration) {
  flatbuffers::Offset<FlatBuffers::CalibrationGen2> calibration_table;
  // Nested tables have to be finished before ImageBuilder starts, as FlatBuffers can't build one
  // table inside another. The same goes for the properties.
  if (calibration) calibration_table = calib_to_fb(builder, *calibration, camera, width, height);
  const auto properties = FlatBuffers::CreateImageProperties(builder, 0, width, height);

  FlatBuffers::ImageBuilder image(builder);
  image.add_index(camera);
  image.add_properties(properties);
  image.add_offset_x(0.5F);
  image.add_offset_y(0.5F);
  image.add_scale_x(0.125F);
  image.add_scale_y(0.125F);
  image.add_timestamp(timestamp);
  image.add_buffer_index(static_cast<uint8_t>(kFirstPixelPart + camera));
  // Left out entirely when there is none, so the receiver finds no calibration table rather than
  // an empty one.
  if (calibration) image.add_calibration(calibration_table);
  return image.Finish();
}

flatbuffers::DetachedBuffer describe(const ImageEvent& event, int width, int height,
                                     const std::string& serial,
                                     const std::optional<CalibrationBlob>& calibration) {
  flatbuffers::FlatBufferBuilder builder;
  std::vector<flatbuffers::Offset<FlatBuffers::Image>> images;
  std::vector<flatbuffers::Offset<FlatBuffers::DistortionInfo>> distortions;
  for (int camera = 0; camera < 2; ++camera) {
    images.push_back(describeImage(builder, camera, width, height, event.info.timestamp, calibration));
    distortions.push_back(
        FlatBuffers::CreateDistortionInfo(builder, camera, 0, static_cast<uint8_t>(camera)));
  }

  const auto frame_id = static_cast<uint32_t>(event.info.frame_index);
  const auto frame = FlatBuffers::CreateImageFrameDirect(builder, frame_id, &images, nullptr, &distortions);
  FlatBuffers::EventBuilder event_table(builder);
  event_table.add_type(kImageFrameEventType);
  event_table.add_image_frame(frame);
  const auto image_event = event_table.Finish();
  // The root comes last, after everything it refers to.
  builder.Finish(FlatBuffers::CreateMessageDirect(builder, kEventKind, 0, 0, image_event, serial.c_str()));
  // Hands the finished memory over to the caller, so it outlives the local builder.
  return builder.Release();
}

}  // namespace

std::array<ykt::net::ByteView, 6> FlatBuffersMessage::buffers() const {
  // The order is part of the protocol: description points to the pixels by their index in it.
  return {layout, pixels[0], pixels[1], distortions[0], distortions[1], description};
}

FlatBuffersMessage buildImageFlatbuffer(const ImageEvent& event, const std::string& serial,
                                        const std::optional<CalibrationBlob>& calibration) {
  const int width = event.image.cols;
  // Both cameras' images lie one above the other in a single picture: 480 rows make 240 for each.
  const int height = event.image.rows / 2;
  const size_t image_size = static_cast<size_t>(width) * static_cast<size_t>(height);
  const size_t table_size = sizeof(UndistortionGrid);

  FlatBuffersMessage message;
  message.layout =
      WriteImageLayout(layoutFor(static_cast<uint32_t>(image_size), static_cast<uint32_t>(table_size)));
  for (size_t camera = 0; camera < 2; ++camera) {
    // Camera 1 starts right behind the last row of camera 0. This takes one byte for each pixel
    // and rows without gaps.
    message.pixels[camera] = {event.image.data + camera * image_size, image_size};
    message.distortions[camera] = {event.undistortion->at(camera).data(), table_size};
  }
  message.description = describe(event, width, height, serial, calibration);
  return message;
}

}  // namespace vesk
