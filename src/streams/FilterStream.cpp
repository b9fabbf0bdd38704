#include "streams/FilterStream.h"

#include <algorithm>
#include <cstring>

namespace vesk {
namespace {

constexpr std::size_t kBufferSize = 1 << 16;

}  // namespace

InputFilterStreamBase::InputFilterStreamBase(std::unique_ptr<IInputStream> inner)
    : inner_(std::move(inner)), input_(kBufferSize), output_(kBufferSize) {}

std::int64_t InputFilterStreamBase::Read(void* buffer, std::size_t count) {
  if (failed_) return -1;

  auto* destination = static_cast<std::uint8_t*>(buffer);
  std::size_t total = 0;
  while (total < count) {
    if (output_begin_ == output_end_ && !Fill()) {
      if (failed_ && total == 0) return -1;
      eof_ = !failed_;
      return static_cast<std::int64_t>(total);
    }
    const std::size_t copied = std::min(count - total, output_end_ - output_begin_);
    std::memcpy(destination + total, output_.data() + output_begin_, copied);
    output_begin_ += copied;
    total += copied;
  }
  eof_ = false;
  return static_cast<std::int64_t>(total);
}

bool InputFilterStreamBase::Fill() {
  while (true) {
    const std::int64_t read = inner_->Read(input_.data() + pending_, input_.size() - pending_);
    if (read > 0) pending_ += static_cast<std::size_t>(read);

    // Also without new input: the filter may still hold output that did not fit the last time.
    std::size_t taken = pending_;
    std::size_t given = output_.size();
    failed_ = read < 0 || !Filter(input_.data(), taken, output_.data(), given);
    if (failed_) return false;

    std::copy(input_.begin() + taken, input_.begin() + pending_, input_.begin());
    pending_ -= taken;
    output_begin_ = 0;
    output_end_ = given;
    if (given > 0) return true;
    if (taken == 0) {
      failed_ = !IsComplete();
      return false;
    }
  }
}

OutputFilterStreamBase::OutputFilterStreamBase(std::unique_ptr<IOutputStream> inner)
    : inner_(std::move(inner)), output_(kBufferSize) {}

bool OutputFilterStreamBase::Write(const void* data, std::size_t length) {
  return Process(static_cast<const std::uint8_t*>(data), length, false);
}

void OutputFilterStreamBase::Flush() { Process(nullptr, 0, true); }

bool OutputFilterStreamBase::Process(const std::uint8_t* data, std::size_t length, bool finish) {
  if (failed_) throw std::runtime_error("Cannot write if compression stream is in a failed state");

  bool more = length > 0 || finish;
  while (more) {
    std::size_t taken = length;
    std::size_t given = output_.size();
    failed_ = !Filter(data, taken, output_.data(), given, finish) || !inner_->Write(output_.data(), given);
    if (failed_) return false;

    data += taken;
    length -= taken;
    more = length > 0 || (finish && given == output_.size());
  }
  return true;
}

}  // namespace vesk
