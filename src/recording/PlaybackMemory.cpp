/*
 * Gives playback one block of pages for a whole recording and hands it out frame by frame.
 * `promised` is shared by all recordings that are being loaded: it holds the bytes set aside but
 * not yet handed out by `next`, so that another recording doesn't count on the same free memory.
 */
#include "recording/PlaybackMemory.h"

#include <algorithm>
#include <atomic>
#include <memory_resource>
#include <stdexcept>

#include "platform/Memory.h"

namespace qm {
namespace {

std::atomic<uint64_t> promised = 0;

/// The bytes, unless that is too much.
uint64_t check(uint64_t frames, uint64_t bytes) {
  constexpr uint64_t kBytesBesidePixels = 1024;  // of a frame; tiny images take little else
  const uint64_t free = vesk::platform::AvailableMemory();
  // With 8 GB free and 2 GB promised, this is 3 GB; with more promised than free, 0 instead of a
  // wrap below zero.
  const uint64_t budget = (free - std::min<uint64_t>(free, promised)) / 2;
  // The division comes first, so that the product can't overflow.
  if (frames > budget / kBytesBesidePixels || bytes > budget - frames * kBytesBesidePixels)
    throw std::runtime_error("The recording is too large to be held in memory");
  return bytes;
}

std::shared_ptr<uint8_t> allocate(size_t size) {
  // Has to come before the deleter copies it, which must pass the size that was allocated.
  size = std::max<size_t>(size, 1);
  const auto free = [size](uint8_t* pixels) { vesk::platform::SystemPages().deallocate(pixels, size); };
  return {static_cast<uint8_t*>(vesk::platform::SystemPages().allocate(size)), free};
}

}  // namespace

void CheckImageSize(uint64_t rows, uint64_t columns) {
  constexpr uint64_t kLongestSide = 65535;  // as in a JPEG picture
  if (rows == 0 || rows > kLongestSide || columns == 0 || columns > kLongestSide)
    throw std::runtime_error("The recording states an impossible image size");
}

PlaybackMemory::Promise::Promise(uint64_t bytes) : bytes_(bytes) { promised += bytes; }

void PlaybackMemory::Promise::take(uint64_t bytes) {
  bytes_ -= bytes;
  promised -= bytes;
}

// The promise is made first, so it is given back if the allocation throws.
PlaybackMemory::PlaybackMemory(uint64_t frames, uint64_t bytes)
    : promise_(check(frames, bytes)), pixels_(allocate(bytes)), next_(pixels_.get()) {}

cv::Mat PlaybackMemory::next(uint64_t rows, uint64_t columns) {
  const cv::Mat frame(static_cast<int>(rows), static_cast<int>(columns), CV_8UC1, next_);
  next_ += frame.total();
  promise_.take(frame.total());
  return frame;
}

}  // namespace qm
