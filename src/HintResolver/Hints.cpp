/*
 * Maps each hint word to a handler that changes the working state of a ModelFilter. Handlers
 * either fix an attribute to one of its options or require a tag. With the exception of userInput,
 * they don't check whether a model is left; they return whether the hint could be applied, and the
 * caller commits or rolls back.
 */
#include "HintResolver/Hints.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <vector>

#include "log/Log.h"

namespace qm::Hints {
namespace {

using vesk::trySet;

constexpr std::string_view kModelId = "model_id:";
constexpr std::string_view kModelTag = "model_tag:";

bool startsWith(std::string_view text, std::string_view start) {
  // A text shorter than the start gives a shorter piece, which compares unequal.
  return text.substr(0, start.size()) == start;
}

/// Fixes the frame rate to one of its options.
bool setFrameRate(const std::string& hint, vesk::SelectionAttribute<double>& framerate,
                  std::vector<double>::const_iterator rate) {
  // Without options the search for the lowest or highest rate returns the end, which must not be
  // dereferenced.
  if (rate != framerate.options.end() && trySet(framerate, *rate)) return true;
  VESK_LOG_DEBUG(console, "Unable to set hint {}", hint);
  return false;
}

bool lowResourceUsage(const std::string& hint, ModelFilter& filter) {
  auto& framerate = filter.attributes().framerate;
  return setFrameRate(hint, framerate, std::min_element(framerate.options.begin(), framerate.options.end()));
}

bool fastHandMotion(const std::string& hint, ModelFilter& filter) {
  auto& framerate = filter.attributes().framerate;
  return setFrameRate(hint, framerate, std::max_element(framerate.options.begin(), framerate.options.end()));
}

bool setFlag(const std::string& hint, vesk::SelectionAttribute<bool>& attribute, bool value) {
  if (trySet(attribute, value)) return true;
  VESK_LOG_DEBUG(console, "Unable to set hint {}: value of {} is not valid", hint, value);
  return false;
}

bool highBackgroundIllumination(const std::string& hint, ModelFilter& filter) {
  return setFlag(hint, filter.attributes().frameSubtraction, true);
}

bool appImmersiveOrPassthough(const std::string& hint, ModelFilter& filter) {
  // One handler serves both words: app_immersive sets true, app_passthrough sets false.
  return setFlag(hint, filter.attributes().appImmersive, hint == "app_immersive");
}

bool modelIdWildcard(const std::string& hint, ModelFilter& filter) {
  // The whole hint is the tag, prefix included: "model_id:x" matches only a model that carries
  // "model_id:x" itself.
  filter.requireTag(hint);
  VESK_LOG_DEBUG(console, "Hint {} is model id", hint);
  return true;
}

bool modelTagWildcard(const std::string& hint, ModelFilter& filter) {
  // Here the prefix goes: "model_tag:x" requires the tag "x". As no vocabulary is consulted, a
  // client can ask for any tag or feature.
  const std::string tag = hint.substr(kModelTag.size());
  filter.requireTag(tag);
  VESK_LOG_DEBUG(console, "Hint {} is model tag: {}", hint, tag);
  return true;
}

bool handOnObject(const std::string&, ModelFilter& filter) {
  filter.requireTag("hand-on-object");
  return true;
}

bool ultraPerformanceMode(const std::string&, ModelFilter& filter) {
  filter.requireTag("ultra_performance_mode");
  return true;
}

bool requireHintTag(const std::string& hint, ModelFilter& filter) {
  filter.requireTag(hint);
  return true;
}

/// A processor that another hint has chosen stays.
bool pointIndexFinger(const std::string&, ModelFilter& filter) {
  const std::string name = "point_index_finger";
  auto& processor = filter.attributes().processor;
  // The result is ignored on purpose of the rule above: the hint counts as applied whenever the
  // processor is among the options, even if another one stays chosen.
  trySet(processor, name);
  return std::count(processor.options.begin(), processor.options.end(), name) > 0;
}

/// Prefers a model that is made for it.
bool userInput(const std::string& hint, ModelFilter& filter) {
  filter.requireTag("ui_mode");
  if (!filter.getMatchingModels().empty()) return true;
  // Takes the ui_mode demand back, or no model could match after the fallback either. Only this
  // hint's change is lost, because earlier ones are already committed or rolled back.
  filter.rollback();
  return pointIndexFinger(hint, filter);
}

}  // namespace

Handler findHandler(const std::string& hint) {
  // A handler that serves several words gets the word itself as its argument. For those with
  // requireHintTag, the word is also the tag that a model must carry.
  static const std::map<std::string, Handler> kVocabulary = {
      {"hand_on_object", handOnObject},
      {"low_resource_usage", lowResourceUsage},
      {"fast_hand_motion", fastHandMotion},
      {"high_background_illumination", highBackgroundIllumination},
      {"straight_index_fingers", pointIndexFinger},
      {"app_immersive", appImmersiveOrPassthough},
      {"app_passthrough", appImmersiveOrPassthough},
      {"microgestures", requireHintTag},
      {"user_input", userInput},
      {"high_hand_fidelity", ultraPerformanceMode},
      {"ultra_performance_mode", ultraPerformanceMode},
      {"ambient", requireHintTag},
  };
  // The prefixes are tried first, since what follows them is open and can't be listed in the
  // vocabulary.
  if (startsWith(hint, kModelId)) return modelIdWildcard;
  if (startsWith(hint, kModelTag)) return modelTagWildcard;
  const auto handler = kVocabulary.find(hint);
  return handler == kVocabulary.end() ? nullptr : handler->second;
}

bool setsFrameRate(const std::string& hint) {
  const Handler handler = findHandler(hint);
  // Compares handlers, not words, so a new word for either of these is covered, but a new frame
  // rate handler has to be added here. An unknown word gives null and therefore false.
  return handler == lowResourceUsage || handler == fastHandMotion;
}

}  // namespace qm::Hints
