#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "IPCClient/IPCClient.h"
#include "VeskC/VeskC.h"
#include "VeskC/session/CalibrationInfo.h"
#include "VeskC/shared/TimestampCorrection.h"
#include "VeskProtocol/ImageLayout.h"

namespace vesk {

namespace FlatBuffers {
struct Image;
struct ImageFrame;
}  // namespace FlatBuffers

/// Puts the images of a session together.
///
/// The images of a frame arrive in parts, which are copied once: from the receive queue to where the
/// application's allocator wants them. Their description follows and makes an event of them. The session
/// calls this for each of the messages that the end point announces:
///
///   assembly.ReleaseFinished();                                        // when a poll begins
///   assembly.ReceivePart(endpoint, info.size, allocator);              // a part that isn't the last
///   if (const auto images = assembly.ReceiveDescription(endpoint)) {   // the last one
///     auto calibration = ...;  // of the device that has images->serial
///     if (const auto news = assembly.NewCalibration(device_id, *images, calibration.get())) ...  // store it
///     event = assembly.MakeEvent(*images, calibration.get(), correction);
///   }
///
/// Lives in its session; one thread at a time uses it.
class ImageAssembly {
 public:
  /// The described images of one frame. Valid until the next message is received.
  struct Images {
    std::string serial;  ///< of their device, or empty
    const FlatBuffers::ImageFrame* frame;
  };
  struct ImageCalibration {
    std::shared_ptr<Calibration> calibration;
    std::vector<uint8_t> source;
  };

  /// Gives the memory of a finished frame back, whether or not it became an event.
  void ReleaseFinished();
  /// Gives all memory back, when the connection lets go of the session.
  void ReleaseAll();

  /// Takes the part of `size` bytes at the head of the queue. Both callbacks of `allocator` must be set; its
  /// memory goes back to the same allocator. Throws `eVeskRS_InsufficientBuffer` when the allocator refuses;
  /// the rest of that frame is then passed over.
  void ReceivePart(glue::IPCEndPoint& endpoint, uint64_t size, const VESK_ALLOCATOR& allocator);

  /// Takes the description at the head of the queue. Empty when there are no images to deliver. Throws
  /// `eVeskRS_ProtocolError`.
  std::optional<Images> ReceiveDescription(glue::IPCEndPoint& endpoint);

  /// The calibration that came with the images, when it isn't the device's `current` one (which may be null).
  std::optional<ImageCalibration> NewCalibration(uint32_t device_id, const Images& images,
                                                 const CalibrationInfo* current);

  /// The event, with the images turned as the calibration says (which may be null). Its pixels stay until
  /// `ReleaseFinished`. Throws `eVeskRS_ProtocolError`.
  VESK_IMAGE_EVENT MakeEvent(const Images& images, const CalibrationInfo* calibration,
                             const qm::TimestampCorrection& correction) const;

 private:
  /// Memory of the application.
  class Memory {
   public:
    Memory(const VESK_ALLOCATOR& allocator, uint32_t size, uint32_t type);
    ~Memory();
    Memory(const Memory&) = delete;
    Memory& operator=(const Memory&) = delete;

    uint8_t* const data;

   private:
    void (*const deallocate_)(void*, void*);
    void* const state_;
  };
  /// A received part. Without memory it is empty.
  struct Part {
    uint8_t* bytes() const { return memory ? memory->data + offset : nullptr; }

    std::shared_ptr<Memory> memory;  // several parts may share it
    uint32_t offset = 0;
    uint32_t size = 0;
  };

  static std::shared_ptr<Memory> Allocate(uint32_t size, uint32_t type, const VESK_ALLOCATOR& allocator);
  Part Place(uint32_t size, const VESK_ALLOCATOR& allocator);
  void ReadLayout();
  [[noreturn]] void PassOver(eVeskRS reason);
  VESK_IMAGE ReadImage(const FlatBuffers::Image& image, uint32_t camera) const;

  std::vector<Part> parts_;  // of the current frame, as they came; the first is the layout
  ImageLayout layout_;       // where the others belong, if it told
  std::vector<std::shared_ptr<Memory>> groups_;  // of the layout, once a part needed them
  bool finished_ = false;                        // described: the next part begins a new frame
  bool passed_over_ = false;                     // given up: its other parts are dropped
  std::vector<uint8_t> description_;
  std::unordered_map<uint32_t, std::vector<uint8_t>> damaged_calibrations_;  // by device; told once
};

}  // namespace vesk
