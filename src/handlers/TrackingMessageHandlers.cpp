/*
 * Answers JSON messages about tracking: it reports performance counters, forwards auto exposure
 * and model pause settings to the client layer, and checks the form of hand poses. The two
 * constructors at the end give RequestHandler a table from message names to functions. Such a
 * function finds its request in the JsonMessage and writes the new payload or an error into that
 * same object. Counters come from the one StatsCounterSet instance through count(), while the
 * settings are kept behind IClientLayer, so nothing is stored here.
 */
#include "handlers/TrackingMessageHandlers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "Metrics/StatsCounterSet.h"

namespace vesk {
namespace {

uint64_t count(const std::string& counter) { return StatsCounterSet::instance().counter(counter); }

void getEvaluatorDuration(IClientLayer&, JsonMessage& answer) {
  answer.setPayload(count("evaluator::duration"));
}

// Stages are numbered from 0, and the length of the list so far is the next number to ask for. The
// first counter that reads 0 ends the list. With 5 and 7 for stages 0 and 1 and 0 for stage 2, the
// answer is [setup, [5, 7], cleanup].
void getEvaluatorDurationStages(IClientLayer&, JsonMessage& answer) {
  Value::Array stages;
  while (const uint64_t duration = count(fmt::format("evaluator::duration::stages::{}", stages.size())))
    stages.push_back(duration);
  answer.setPayload(
      Value::Array{count("evaluator::duration::setup"), stages, count("evaluator::duration::cleanup")});
}

// ---- Auto exposure ----

/// The mode that the payload names, by default the headset's. Sets an error for an unknown one.
std::optional<TrackingMode> readMode(JsonMessage& answer) {
  const auto text = answer.getPayload().getOr<std::string>("tracking_mode", "hmd");
  const auto mode = TrackingModeFromString(text);
  if (!mode) answer.setError("Unable to construct tracking mode from: " + text);
  return mode;
}

/// {"tracking_mode": "hmd", "value": true}; without a mode, or with a bare boolean, for all modes.
void setAutoExposureEnabled(IClientLayer& clients, JsonMessage& answer) {
  const Value& payload = answer.getPayload();
  // An object must carry the boolean in "value"; any other payload is taken as the value itself.
  const Value* value = payload.is<Value::Hash>() ? payload.find("value") : &payload;
  if (!value) return answer.setError("Expected \"value\" field.");
  const bool enabled = value->as<bool>();

  // An unknown mode changes nothing, because readMode() has then already put the error into the
  // answer.
  if (!payload.contains("tracking_mode")) {
    for (const TrackingMode mode : {TrackingMode::Desktop, TrackingMode::Screentop, TrackingMode::Hmd})
      clients.set_autoexposure_enabled(mode, enabled);
  } else if (const auto mode = readMode(answer)) {
    clients.set_autoexposure_enabled(*mode, enabled);
  }
}

void getAutoExposureEnabled(IClientLayer& clients, JsonMessage& answer) {
  // A request without payload gets a bare boolean for the headset. Otherwise the request's own
  // fields come back with "value" added, which is why the payload is copied before it is changed.
  if (!answer.hasPayload()) return answer.setPayload(clients.autoexposure_enabled(TrackingMode::Hmd));
  const auto mode = readMode(answer);
  if (!mode) return;
  Value payload = answer.getPayload();
  payload.set("value", clients.autoexposure_enabled(*mode));
  answer.setPayload(std::move(payload));
}

void setModelEvaluationPaused(IClientLayer& clients, JsonMessage& answer) {
  // A missing payload and one of another type give the same error, and the client layer is not
  // called.
  const auto& payload = answer.getOptionalPayload();
  if (!payload || !payload->is<bool>()) return answer.setError("payload is not a boolean.");
  clients.set_model_evaluation_paused(payload->as<bool>());
}

// ---- Hand poses ----

/// What is wrong with a pose; empty when nothing is.
std::string findFault(const Value& pose) {
  // Upper and lower case are equal here, so "Left" passes. A pose without the field becomes "none"
  // and fails the test below.
  std::string chirality = pose.getOr<std::string>("chirality", "none");
  std::transform(chirality.begin(), chirality.end(), chirality.begin(),
                 [](unsigned char letter) { return std::tolower(letter); });
  if (chirality != "left" && chirality != "right")
    return "Invalid parameter: Chirality: '" + chirality + "', valid inputs are 'left' or 'right'";

  const auto missing = [](const std::string& what) {
    return "Invalid parameters: Missing or malformed " + what;
  };
  // The names are std::string so that the comparisons below compare text, not pointers. The first
  // gap found ends the search.
  for (const std::string finger_name : {"thumb", "index", "middle", "ring", "pinky"}) {
    const Value* finger = pose.find(finger_name);
    if (!finger) return missing(finger_name);
    for (const std::string bone_name : {"carp", "meta", "pip", "dip", "tip"}) {
      // The thumb is the one finger that needs no "carp", so a full pose has 4 + 4 * 5 = 24 bones.
      if (finger_name == "thumb" && bone_name == "carp") continue;
      const Value bone = finger->get(bone_name);
      for (const char* axis : {"x", "y", "z"})
        if (!bone.contains(axis)) return missing(finger_name + " " + bone_name);
    }
  }
  return "";
}

/// Only examines the pose, which may also come as its JSON text.
void setGroundTruth(IClientLayer&, JsonMessage& answer) {
  const Value& payload = answer.getPayload();
  const std::string fault = findFault(payload.is<std::string>() ? Value::parse(payload.ToString()) : payload);
  if (!fault.empty()) answer.setError(fault);
}

// ---- Frames ----

auto answerCount(const char* counter) {
  // The lambda keeps only the pointer, so the name must live as long as the handler, as string
  // literals do.
  return [counter](JsonMessage& answer) { answer.setPayload(count(counter)); };
}

// Gathers in one answer what the single messages of TrackingRunnerMessageHandler report, plus the
// frame id and the evaluator's duration.
void getFrameMetrics(JsonMessage& answer) {
  answer.setPayload(Value::Hash{{"tracking_frame_id", count("tracking::frame_id")},
                                {"tracking_processed_frame", count("tracking::processed_frame")},
                                {"tracking_dropped_frame", count("tracking::dropped_frame")},
                                {"tracking_latency", count("tracking::latency")},
                                {"tracking_input_latency", count("tracking::input_latency")},
                                {"tracking_frame_timestamp", count("tracking::frame_timestamp")},
                                {"tracking_framerate", count("tracking::framerate")},
                                {"evaluator_duration", count("evaluator::duration")}});
}

}  // namespace

// The functions in this table share one signature, so those that only read counters or examine a
// pose take the client layer too and ignore it.
HandTrackerMessageHandler::HandTrackerMessageHandler(IClientLayer& clients)
    : RequestHandler("HandTrackerMessageHandler", clients,
                     {{"GetEvaluatorDuration", getEvaluatorDuration},
                      {"GetEvaluatorDurationStages", getEvaluatorDurationStages},
                      {"SetGroundTruth", setGroundTruth},
                      {"SetAutoExposureEnabled", setAutoExposureEnabled},
                      {"GetAutoExposureEnabled", getAutoExposureEnabled},
                      {"SetModelEvaluationPaused", setModelEvaluationPaused}}) {}

TrackingRunnerMessageHandler::TrackingRunnerMessageHandler()
    : RequestHandler("TrackingRunnerMessageHandler",
                     {{"GetFrameMetrics", getFrameMetrics},
                      {"GetFramesProcessed", answerCount("tracking::processed_frame")},
                      {"GetFramesDropped", answerCount("tracking::dropped_frame")},
                      {"GetTrackingLatency", answerCount("tracking::latency")},
                      {"GetInputLatency", answerCount("tracking::input_latency")},
                      {"GetFrameTimestamp", answerCount("tracking::frame_timestamp")},
                      {"GetTrackingFramerate", answerCount("tracking::framerate")}}) {}

}  // namespace vesk
