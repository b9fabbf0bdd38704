/*
 * `trackNext` takes one frame through all steps, from reading it to showing it to viewers; a
 * missing frame or one that is only recorded ends the turn early. `track` fills an `Output` from a
 * single frame or from a dark, lit, dark triple under the evaluator lock, and counting and
 * listener calls follow after its release. Between frames, `moved_` holds a new calibration until
 * an evaluation takes it, and `triples_` holds frames until three belong together. `noteStart` and
 * `noteTurn` drop what must not outlast a break.
 */
#include "TrackingRunner/FrameTracker.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "Metrics/StatsCounterSet.h"
#include "Streaming/BroadcastServerHost.h"
#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

StatsCounterSet::Counter& counter(const char* name) { return StatsCounterSet::instance().counter(name); }

/// Shared by the runners of all devices.
struct Counters {
  StatsCounterSet::Counter& frame_id = counter("tracking::frame_id");
  StatsCounterSet::Counter& processed = counter("tracking::processed_frame");
  StatsCounterSet::Counter& dropped = counter("tracking::dropped_frame");
  StatsCounterSet::Counter& latency = counter("tracking::latency");  // ns
  StatsCounterSet::Counter& frame_rate = counter("tracking::framerate");
  StatsCounterSet::Counter& failures = counter("tracking::tracking_process_failure");
  StatsCounterSet::Counter& broken_device = counter("tracking::broken_device_frame");
};

// The counters are looked up at the first call and the references kept. C++ runs this
// initialization once even when several runners arrive together.
const Counters& counters() {
  static const Counters all;
  return all;
}

void count(const std::vector<TrackingResult>& results) {
  if (results.empty()) {
    ++counters().failures;
    counters().frame_rate = 0;
    return;
  }
  const VESK_TRACKING_EVENT& first = results.front().event();
  const float frame_rate = first.frame_rate;
  counters().frame_id = static_cast<uint64_t>(first.tracking_frame_id);
  ++counters().processed;
  // A NaN or negative rate fails the test and becomes 0, and an infinite one is capped at a
  // million; converting them directly would be undefined.
  counters().frame_rate = frame_rate > 0 ? static_cast<uint64_t>(std::min(frame_rate, 1e6f)) : 0;
}

/// Frames for markers come in full size, twice as wide and high as models take them.
std::optional<cv::Size> modelSize(const TrackingRunner::Device& device, const Config& config) {
  if (!config.get(settings::kFullResFiducials)) return {};
  return cv::Size(static_cast<int>(device.image_size.width), static_cast<int>(2 * device.image_size.height));
}

}  // namespace

FrameTracker::FrameTracker(RunnerState& state, const Config& config, MarkerTracking& markers)
    : state_(state),
      markers_(markers),
      no_video_timeout_(config.get(settings::kNoVideoDeviceRebootTimeout)),
      model_size_(modelSize(state.runner.device(), config)),
      low_power_(config) {}

bool FrameTracker::trackNext() {
  const Clock::time_point start = Clock::now();
  // Taken before the read, so a failed read uses up an index as well; `noteFrame` finds the gap
  // and counts it as dropped frames.
  const int64_t index = next_index_++;
  const Frame frame = state_.device->read();
  if (!frame) {
    noteMissingFrame(Clock::now());
    return false;
  }
  noteFrame(index, Clock::now());
  followCalibration();
  const auto timestamp = static_cast<int64_t>(state_.device->get_last_frame_time());
  // Must come before the resize, which overwrites the frame's own matrix: markers are sought in
  // full size, while the recording and the models get the smaller image.
  markers_.process(*frame, timestamp);
  if (model_size_) cv::resize(frame->matrix, frame->matrix, *model_size_);
  if (state_.recording.record(*frame)) return true;

  const Output output = track(frame, {index, timestamp, frame->dark});
  count(output.results);
  report(output);
  // Covers the wait for the frame and the listener calls, but not the sending to viewers.
  counters().latency = static_cast<uint64_t>(std::chrono::nanoseconds(Clock::now() - start).count());
  showViewers(output);
  return true;
}

void FrameTracker::noteStart() {
  // Time that passed before the start must not count as missing video.
  last_frame_ = Clock::now();
  triples_.reset();
}

void FrameTracker::noteTurn() {
  undistortion_.reset();
  triples_.reset();
}

void FrameTracker::noteMissingFrame(Clock::time_point now) {
  const auto missing = std::chrono::duration_cast<std::chrono::milliseconds>(now - last_frame_).count();
  // Evaluated from left to right: the timeout is read only if there is one, and the claim is made
  // only when it has been exceeded.
  if (no_video_timeout_ && static_cast<uint64_t>(missing) > *no_video_timeout_ &&
      state_.claimBrokenDeviceReport()) {
    VESK_LOG_ERROR(console, "Broken device detected, missing frame data");
    ++counters().broken_device;
    state_.listener.onBrokenDeviceDetected(state_.deviceIds().front());
  }
  // What follows happens once for each interruption, as `receiving_` stays false until a frame
  // arrives. A closed device causes no stream error.
  if (!receiving_ || !state_.device->is_open()) return;

  receiving_ = false;
  VESK_LOG_WARN(console, "run_device_tracker error receiving video frames");
  // Frames from before and after the gap must not end up in one triple.
  triples_.reset();
  for (const uint32_t id : state_.deviceIds()) state_.listener.onVideoStreamError(id);
}

void FrameTracker::noteFrame(int64_t index, Clock::time_point now) {
  last_frame_ = now;
  // Index 10 after index 7 means that the reads 8 and 9 failed, so 2 is added. A negative previous
  // index means there is nothing to compare with yet.
  if (previous_index_ >= 0) counters().dropped += static_cast<uint64_t>(index - previous_index_ - 1);
  previous_index_ = index;
  if (receiving_) return;

  receiving_ = true;
  VESK_LOG_WARN(console, "run_device_tracker receiving video frames");
  for (const uint32_t id : state_.deviceIds()) state_.listener.onVideoStreamResumed(id);
}

/// The cameras of some recordings move from frame to frame.
void FrameTracker::followCalibration() {
  const std::shared_ptr<const Calibration> calibration = state_.device->get_calibration();
  // Kept until the next evaluation, which may be some frames away while a triple is being
  // collected or low power skips frames.
  if (state_.setCalibration(calibration)) moved_ = calibration;
}

FrameTracker::Output FrameTracker::track(const Frame& frame, const FrameInfo& info) {
  Output output;
  output.info = info;
  // Held over preprocessing, the state query and the evaluation, so that no other holder of the
  // lock comes between them.
  const std::lock_guard lock(state_.evaluator_lock);
  state_.hand_tracker->preprocess(*frame);

  const FrameSubtractionState subtraction = state_.hand_tracker->frame_subtraction_state();
  if (subtraction == FrameSubtractionState::Off) {
    triples_.reset();
    // This output has neither image nor results, so `report` and `showViewers` send nothing for
    // it.
    if (low_power_.skips(Clock::now())) return output;
  } else {
    trackTriple(frame, output);
  }
  // In a state other than `Off` and `On`, lit frames are tracked singly and dark ones complete
  // triples. A lit frame never completes a triple, so one call doesn't do both.
  if (subtraction != FrameSubtractionState::On && !frame->dark) trackSingle(frame, output);
  return output;
}

void FrameTracker::trackTriple(const Frame& frame, Output& output) {
  triples_.push(frame, output.info.timestamp);
  if (!triples_.isComplete()) return;

  const HandTracker::Frames frames = triples_.frames();
  // With dark frames at even indices, the frames 0, 1, 2 become triple 0 and the frames 2, 3, 4
  // become triple 1.
  output.info = {output.info.frame_index / 2 - 1, triples_.timestamp(), false};
  output.image = frames[1]->image();
  // `frames` has its own pointers, so the buffer can move on first. If the evaluation throws, the
  // same triple isn't evaluated again with the next frame.
  triples_.advance();
  output.results = process(output.info, frames);
}

void FrameTracker::trackSingle(const Frame& frame, Output& output) {
  output.image = frame->image();
  // Each run replaces the results of the one before, so only the last ones are reported.
  for (int run = low_power_.runsPerFrame(); run > 0; --run) output.results = process(output.info, {frame});
}

std::vector<TrackingResult> FrameTracker::process(const FrameInfo& info, const HandTracker::Frames& frames) {
  // Emptying `moved_` here gives a calibration change to one evaluation only, even when a frame is
  // run several times.
  auto results = state_.hand_tracker->process(info, frames, std::exchange(moved_, nullptr));
  low_power_.noteEvaluation(Clock::now());
  return results;
}

void FrameTracker::report(const Output& output) {
  if (output.results.empty()) return;
  low_power_.noteResult(output.results.front(), Clock::now());

  const std::vector<uint32_t> ids = state_.deviceIds();
  // Ids and results may differ in number; the smaller count keeps both accesses in range.
  const size_t count = std::min(ids.size(), output.results.size());
  const TrackingRunner::Source source = state_.source();
  const auto device_frame_rate = static_cast<float>(state_.settings.frame_rate);
  const cv::Mat image = state_.currentStatus().images_on ? pairOf(output) : cv::Mat();
  // In turns: the client library drops an image that follows another without hands between them.
  for (size_t i = 0; i < count; ++i) {
    state_.listener.onTrackingEvent(ids[i], output.results[i], device_frame_rate, source);
    if (!image.empty())
      state_.listener.onImageEvent(ids[i], output.info, image, undistortion(source), source.calibration);
  }
}

// Takes the pairs in turn, one for each frame index. With four cameras and 960 rows, a pair has
// 480 rows, and index 5 gives 5 % 2 = 1, the rows 480 to 959. The result shares its pixels with
// the output's image; it is empty when the cameras don't form pairs.
cv::Mat FrameTracker::pairOf(const Output& output) const {
  const int cameras = state_.runner.device().camera_count;
  if (cameras == 0 || cameras % 2 != 0) return {};
  const int pairs = cameras / 2;
  const int rows = output.image.rows / pairs;
  const int first_row = static_cast<int>(output.info.frame_index % pairs) * rows;
  return output.image.rowRange(first_row, first_row + rows);
}

const std::shared_ptr<const UndistortionTable>& FrameTracker::undistortion(
    const TrackingRunner::Source& source) {
  // Generated for the first image that needs it and then reused until `noteTurn` drops it.
  if (!undistortion_)
    undistortion_ = GenerateUndistortionTable(source.calibration, state_.runner.device().camera_count == 2);
  return undistortion_;
}

void FrameTracker::showViewers(const Output& output) const {
  const BroadcastServerHost* const host = BroadcastServerHost::Instance();
  if (!host) return;
  if (!output.image.empty() && host->GetImageStreaming()->HasImageSubscribers())
    host->GetImageStreaming()->SendTrackingImage(output.image);
  // Metrics need a result, while the image above is sent even when the evaluation gave none.
  if (!output.results.empty()) host->GetFrameMetricsSender()->SendFrameMetrics(output.results.front());
}

}  // namespace vesk::tracking_runner
