#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Execution/ExecutionEngine.h"
#include "Execution/aot/AOTLoader.h"
#include "Execution/aot/AOTMetadata.h"

namespace vesk::aot {

/// One tensor as a library describes it, in memory of the library.
struct TensorDescription {
  uint64_t id;
  const char* class_;
  const char* format;
  uint64_t rank;
  const uint64_t* dims;  ///< Outermost first.
  uint32_t element_kind;
};
static_assert(sizeof(TensorDescription) == 48 && offsetof(TensorDescription, element_kind) == 40);

struct TensorDescriptionList {
  const TensorDescription* begin() const { return items; }
  const TensorDescription* end() const { return items + count; }

  uint64_t count;
  const TensorDescription* items;
};
static_assert(sizeof(TensorDescriptionList) == 16);

/// What the engines of both library generations share: the stage's tensors, its images and the course of a
/// run. The engines add how to call the library.
///
/// The library reads its inputs from their tensors, or from the caller's images, and copies its outputs to
/// theirs. Shapes are fixed.
class LibraryEngine : public ExecutionEngine {
 public:
  LibraryEngine(AOTLoader loader, TensorMap& tensors) : loader_(std::move(loader)), tensors_(tensors) {}

  /// True when the tensor has these dims already.
  bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& dims,
                      TensorMap& tensors) override;
  bool run() override;
  void set_image_pointers(std::vector<const uint8_t*> images) override;
  uint8_t image_pointer_count() const override { return static_cast<uint8_t>(imageInputs_.size()); }

  std::shared_ptr<AOTMetadata> get_metadata() const { return metadata_; }

 protected:
  /// The user's setting, else the model's, else 1.
  static int32_t threadsToUse(std::optional<int32_t> ofModel);

  /// Finds or makes the stage's tensors and has the library read its inputs there. False for a tensor of a
  /// type that engines don't know. Throws when a tensor of an earlier stage has another size, and when the
  /// image inputs aren't numbered properly.
  bool bind_tensors(const TensorDescriptionList& inputs, const TensorDescriptionList& outputs,
                    const ParameterMap& parameters);

  // The library keeps the pointer of an input and reads it in every run.
  virtual void set_uint8_input(uint64_t id, const uint8_t* data) = 0;
  virtual void set_float_input(uint64_t id, const float* data) = 0;
  virtual bool run_model() = 0;
  virtual void get_uint8_output(uint64_t id, uint8_t* data) = 0;
  virtual void get_float_output(uint64_t id, float* data) = 0;

  const AOTLoader loader_;

 private:
  struct Binding {
    uint64_t id;
    uint64_t bytes;                        ///< What the library reads or writes.
    std::shared_ptr<OwningTensor> tensor;  ///< Null when the library reads something else.
    const void* data = nullptr;            ///< Where the library reads.
  };

  Binding register_tensor(const TensorDescription& description, TensorDirection direction);
  bool bind_input(Binding& input);
  bool follow_moved_tensors();
  bool fetch_output(const Binding& output);

  TensorMap& tensors_;
  std::shared_ptr<AOTMetadata> metadata_;
  std::vector<Binding> inputs_;  ///< In the library's order, as are the outputs.
  std::vector<Binding> outputs_;
  std::map<int32_t, size_t> imageInputs_;  ///< Image number to index in `inputs_`.
};

}  // namespace vesk::aot
