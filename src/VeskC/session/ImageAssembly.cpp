/*
 * Collects the parts of a frame in memory from the caller's allocator and builds an event whose
 * pointers lead straight into it. The first part is also read as a layout, which lets later parts
 * share one allocation per group. The description ends the frame: it sets `finished_`, and the
 * next part or `ReleaseFinished` then clears parts, groups and flags together. Too many parts or a
 * refused allocation set `passed_over_`; further parts are then read from the queue but dropped
 * until the description has come.
 */
#include "VeskC/session/ImageAssembly.h"

#include <algorithm>
#include <new>
#include <opencv2/core.hpp>

#include "VeskC/shared/api_exception.h"
#include "VeskProtocol/FlatbufferConversions.h"
#include "VeskProtocol/ImageMessage_generated.h"

namespace vesk {
namespace {

constexpr int16_t kImageFrameEvent = 419;
constexpr size_t kMaxParts = 256;    // descriptions count them in a byte
constexpr uint32_t kFirstTable = 3;  // the part with the distortion table of camera 0
// With floats of 4 bytes this makes 32,768 bytes, the least that a table part must hold; a longer
// one passes too.
constexpr uint32_t kTableSize = 64 * 64 * 2 * sizeof(float);

[[noreturn]] void ThrowProtocolError() { throw api_exception(eVeskRS_ProtocolError); }

void* AllocateOrNull(const VESK_ALLOCATOR& allocator, uint32_t size, uint32_t type) {
  try {
    return allocator.allocate(size, static_cast<eVeskAllocatorType>(type), allocator.state);
  } catch (const std::bad_alloc&) {  // the callback may be C++
    return nullptr;
  }
}

eVeskImageFormat ReadFormat(int16_t format) {
  switch (format) {
    case 0:
      return eVeskImageFormat_Infrared;
    case 4:
      return eVeskImageFormat_RGBIRBayer;
    default:
      return eVeskImageFormat_Unknown;
  }
}

VESK_IMAGE_PROPERTIES ReadImageProperties(const FlatBuffers::Image& image) {
  VESK_IMAGE_PROPERTIES properties{};
  properties.type = 1;
  properties.format = ReadFormat(image.format());
  properties.bytes_per_pixel = 1;
  // Without this record width and height stay 0. Such an image fits into any part, and
  // `RotateImage` leaves it alone.
  if (const auto* const size = image.properties()) {
    properties.bytes_per_pixel = static_cast<uint32_t>(size->bytes_per_pixel());
    properties.width = static_cast<uint32_t>(size->width());
    properties.height = static_cast<uint32_t>(size->height());
  }
  properties.x_scale = image.scale_x();
  properties.y_scale = image.scale_y();
  properties.x_offset = image.offset_x();
  properties.y_offset = image.offset_y();
  return properties;
}

// The pixel count is checked by itself first, which bounds the product after it and still limits
// the image when `bytes_per_pixel` is 0. An image of 640 by 480 with one byte per pixel needs
// 307,200 bytes.
bool FitsInto(uint64_t size, const VESK_IMAGE_PROPERTIES& image) {
  const uint64_t pixels = uint64_t{image.width} * image.height;
  return pixels <= size && pixels * image.bytes_per_pixel <= size;  // `size` has 32 bits: no overflow
}

/// Turns the image of a camera that is mounted sideways, in place: `rotation` 1 is a quarter clockwise, 2 a
/// quarter back. An image that isn't square stays as it is, since its record keeps its width and height.
void RotateImage(const VESK_IMAGE& image, int rotation) {
  const int size = static_cast<int>(image.properties.width);
  if ((rotation != 1 && rotation != 2) || image.properties.height != image.properties.width ||
      image.properties.bytes_per_pixel != 1 || size == 0)
    return;
  cv::Mat pixels(size, size, CV_8U, static_cast<uint8_t*>(image.data) + image.offset);
  cv::Mat turned;
  cv::rotate(pixels, turned, rotation == 1 ? cv::ROTATE_90_CLOCKWISE : cv::ROTATE_90_COUNTERCLOCKWISE);
  // `pixels` only wraps the received memory. It has the size and type of `turned`, so the copy
  // lands in that memory instead of a new allocation.
  turned.copyTo(pixels);
}

}  // namespace

// Copies the callback and the state pointer, so that the memory can be given back when the
// allocator record itself is gone.
ImageAssembly::Memory::Memory(const VESK_ALLOCATOR& allocator, uint32_t size, uint32_t type)
    : data(static_cast<uint8_t*>(AllocateOrNull(allocator, size, type))),
      deallocate_(allocator.deallocate),
      state_(allocator.state) {}

ImageAssembly::Memory::~Memory() {
  if (data) deallocate_(data, state_);
}

void ImageAssembly::ReleaseFinished() {
  if (finished_) ReleaseAll();
}

// Parts and groups both hold references to the same memory, so it goes back only when both are
// cleared. `damaged_calibrations_` stays, as it belongs to devices and not to a frame.
void ImageAssembly::ReleaseAll() {
  parts_.clear();
  groups_.clear();
  layout_ = {};
  finished_ = passed_over_ = false;
}

// ---- Parts ----

void ImageAssembly::ReceivePart(glue::IPCEndPoint& endpoint, uint64_t size, const VESK_ALLOCATOR& allocator) {
  ReleaseFinished();  // a frame that made no event may still be here
  const auto part_size = static_cast<uint32_t>(size);
  const bool too_many = parts_.size() >= kMaxParts;
  const Part part = passed_over_ || too_many ? Part{} : Place(part_size, allocator);

  // The message leaves the queue in any case, or the next one would never be reached.
  endpoint.ReadMessage(part.bytes(), part.memory ? part_size : 0);
  // Has to come before the checks below: a dropped part has no memory, and would throw again for
  // each further part of the same frame.
  if (passed_over_) return;
  if (too_many) PassOver(eVeskRS_ProtocolError);
  if (!part.memory && size > 0) PassOver(eVeskRS_InsufficientBuffer);

  parts_.push_back(part);
  if (parts_.size() == 1) ReadLayout();
}

/// Gives up the frame that is being received.
void ImageAssembly::PassOver(eVeskRS reason) {
  ReleaseAll();
  // Set after `ReleaseAll`, which resets it.
  passed_over_ = true;
  throw api_exception(reason);
}

/// Where a part goes: to its place in the layout, or else into memory of its own.
ImageAssembly::Part ImageAssembly::Place(uint32_t size, const VESK_ALLOCATOR& allocator) {
  // The layout is part 0, so entry 0 describes part 1. With 3 entries, parts 1 to 3 have a place
  // and part 4 gets memory of its own.
  if (!parts_.empty() && parts_.size() <= layout_.entries.size()) {
    const ImageLayout::Entry& entry = layout_.entries[parts_.size() - 1];
    if (entry.size == size) {
      const ImageLayout::Group& group = layout_.groups[entry.group];
      std::shared_ptr<Memory>& memory = groups_[entry.group];
      // The first part of a group allocates for the whole group; later ones differ only in their
      // offset. If that is refused, the part still tries for memory of just its own size below.
      if (!memory) memory = Allocate(group.size, group.allocator_type, allocator);
      if (memory) return {memory, entry.offset, size};
    } else {
      // One wrong size drops all entries, so the rest of the frame goes into separate memory.
      // Parts already placed keep their group alive.
      layout_ = {};  // it belongs to other images
    }
  }
  return {size > 0 ? Allocate(size, eVeskAllocatorType_Image, allocator) : nullptr, 0, size};
}

/// Null when the application refuses.
std::shared_ptr<ImageAssembly::Memory> ImageAssembly::Allocate(uint32_t size, uint32_t type,
                                                               const VESK_ALLOCATOR& allocator) {
  auto memory = std::make_shared<Memory>(allocator, size, type);
  return memory->data ? memory : nullptr;
}

void ImageAssembly::ReadLayout() {
  const Part& part = parts_.front();
  // If the part can't be read as a layout, `layout_` stays empty and each later part gets its own
  // memory.
  if (const auto layout = ReadImageLayout(part.bytes(), part.size)) layout_ = *layout;
  groups_.assign(layout_.groups.size(), nullptr);
}

// ---- The description ----

std::optional<ImageAssembly::Images> ImageAssembly::ReceiveDescription(glue::IPCEndPoint& endpoint) {
  description_.clear();
  endpoint.ReadMessageToVector(description_);
  // Set ahead of the early returns: whatever the description holds, the frame is over, and the
  // next part must start afresh even after one that was passed over.
  finished_ = true;
  if (passed_over_) return {};

  constexpr flatbuffers::uoffset_t kMaxDepth = 64;
  constexpr flatbuffers::uoffset_t kMaxTables = 1'000'000;
  // Verification comes before any access, because the generated getters follow offsets without
  // checking bounds.
  flatbuffers::Verifier verifier(description_.data(), description_.size(), kMaxDepth, kMaxTables);
  if (!FlatBuffers::VerifyMessageBuffer(verifier)) return {};  // also the empty one that ends each message

  const FlatBuffers::Message* const message = FlatBuffers::GetMessage(description_.data());
  const FlatBuffers::Event* const event = message->event();
  if (!event) ThrowProtocolError();
  if (event->type() != kImageFrameEvent) return {};
  if (!event->image_frame()) ThrowProtocolError();
  return Images{message->serial() ? message->serial()->str() : "", event->image_frame()};
}

std::optional<ImageAssembly::ImageCalibration> ImageAssembly::NewCalibration(uint32_t device_id,
                                                                             const Images& images,
                                                                             const CalibrationInfo* current) {
  std::array<const FlatBuffers::CalibrationGen2*, 2> calibrations{};
  if (const auto* const list = images.frame->images()) {
    for (flatbuffers::uoffset_t i = 0; i < std::min<size_t>(list->size(), calibrations.size()); ++i)
      calibrations[i] = list->Get(i)->calibration();
  }
  if (!calibrations[0] || !calibrations[0]->data()) return {};

  std::vector<uint8_t> source(calibrations[0]->data()->begin(), calibrations[0]->data()->end());
  std::vector<uint8_t>& damaged = damaged_calibrations_[device_id];
  // Comparing the raw bytes avoids parsing the same calibration with each frame. A new entry in
  // `damaged_calibrations_` is empty, so a calibration without bytes ends here too.
  if ((current && current->sourceBytes == source) || damaged == source) return {};
  if (auto calibration = calib_from_fb(calibrations)) return ImageCalibration{calibration, std::move(source)};
  // Only the latest unreadable bytes are kept for a device; different ones are tried again.
  damaged = std::move(source);
  return {};
}

// ---- The event ----

VESK_IMAGE_EVENT ImageAssembly::MakeEvent(const Images& images, const CalibrationInfo* calibration,
                                          const qm::TimestampCorrection& correction) const {
  const auto* const list = images.frame->images();
  if (!list || list->size() < 2 || images.frame->status() != 0) ThrowProtocolError();

  VESK_IMAGE_EVENT event{};
  event.info.frame_id = images.frame->frame_id();
  event.info.timestamp = correction.Apply(list->Get(0)->timestamp());
  for (uint32_t camera = 0; camera < 2; ++camera) {
    VESK_IMAGE& image = event.image[camera];
    image = ReadImage(*list->Get(camera), camera);
    // With calibration id 6 the cameras get 6 and 7; without a calibration, 0 and 1.
    image.matrix_version = (calibration ? calibration->calibrationId : 0) + camera;
  }
  // Turns the received pixels in place, so a second call for the same frame would turn them again.
  if (calibration) {
    for (int camera = 0; camera < 2; ++camera)
      RotateImage(event.image[camera], calibration->calibration->get_camera_rotation(camera));
  }
  return event;
}

/// Applications trust what the record says about sizes, so it has to be true.
VESK_IMAGE ImageAssembly::ReadImage(const FlatBuffers::Image& image, uint32_t camera) const {
  // Cameras 0 and 1 take their tables from parts 3 and 4, so a frame needs at least five parts.
  if (image.buffer_index() >= parts_.size() || kFirstTable + camera >= parts_.size()) ThrowProtocolError();
  const Part& pixels = parts_[image.buffer_index()];
  const Part& table = parts_[kFirstTable + camera];

  VESK_IMAGE record{};
  record.properties = ReadImageProperties(image);
  if (!FitsInto(pixels.size, record.properties) || table.size < kTableSize) ThrowProtocolError();
  record.distortion_matrix = table.bytes();
  // `data` is the start of memory that may be shared, and `offset` leads to the pixels;
  // `distortion_matrix` already includes its offset.
  record.data = pixels.memory ? pixels.memory->data : nullptr;
  record.offset = pixels.offset;
  return record;
}

}  // namespace vesk
