#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "DataStructures/SelectionAttributes.h"
#include "Evaluator/IEvaluator.h"
#include "Model/ModelInfo.h"
#include "TrackingRunner/RunnerState.h"
#include "platform/Thread.h"

namespace vesk::tracking_runner {

/// Chooses the model for a runner's device and puts it to work, while frames go on with the one before.
///
/// Belongs to the tracking thread. `startSwitch` works on a thread of its own; until that ends, the message
/// queue holds what would change hints and mode under it.
class ModelSelector {
 public:
  explicit ModelSelector(RunnerState& state) : state_(state) {}
  ~ModelSelector() { finishSwitch(); }

  /// Whether a model is in place for the mode and the requested hints. If not, the one before stays. One that
  /// runs already is loaded again only to `renew` it.
  bool select(TrackingMode mode, bool renew = false);

  /// Whether there is a model that fits the device in the present mode. Not during a switch,
  /// which chooses one itself.
  bool canSelect();

  void startSwitch(TrackingMode mode, const ReloadMessage& wishes);
  /// Its end wakes the tracking thread.
  bool isSwitching() const { return is_switching_; }
  void finishSwitch() { thread_.join(); }

 private:
  /// The one that a user has chosen, if any: then it has a name.
  struct Archive {
    std::string name;
    TrackingMode mode{};  ///< that it was chosen in
  };
  struct Choice {
    ModelInfo model;
    std::vector<std::string> hints;  ///< those that were accepted
    SelectionAttributes attributes;
  };

  /// Those of the chosen archive in the mode that it was chosen in and in those that it serves, else all.
  std::vector<ModelInfo> findCandidates(TrackingMode mode) const;
  std::unique_ptr<IModelManager> openArchive() const;
  std::optional<Choice> choose(const std::vector<ModelInfo>& candidates);
  bool use(const Choice& choice, TrackingMode mode, bool renew);
  bool isRunning(const ModelInfo& model) const;
  /// Sets up the device for the model. False when it refuses.
  bool applyAttributes(const Choice& choice) const;
  void install(std::unique_ptr<IEvaluator> evaluator, const Choice& choice, TrackingMode mode,
               bool has_thresholds);
  /// Each mode has its own auto exposure. One that has none begins with the camera's usual exposure. Call it
  /// with the evaluator lock held.
  void useMode(TrackingMode mode);
  void switchModel(TrackingMode mode, const ReloadMessage& wishes);

  RunnerState& state_;
  std::optional<double> own_frame_rate_;  ///< of the device, without hints
  Archive archive_;
  std::atomic<bool> is_switching_ = false;
  platform::Thread thread_;
};

/// Loads a model that is to run beside others. Throws when it doesn't exist or can't run on the device.
std::unique_ptr<IEvaluator> loadForMultiModel(const RunnerState& state, const MultiModelEntry& entry);

}  // namespace vesk::tracking_runner
