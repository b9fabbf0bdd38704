#pragma once

#include <atomic>
#include <cstdint>

namespace vesk {

/// An object that applications hold by counted plain pointers. Whoever makes it has the first reference; the
/// one who gives up the last destroys it. Any thread may do either.
class RefCounter {
 public:
  RefCounter() = default;
  RefCounter(const RefCounter&) = delete;
  RefCounter& operator=(const RefCounter&) = delete;

  void AddReference() { ++count_; }
  void Release() {
    if (--count_ == 0) delete this;
  }

 protected:
  virtual ~RefCounter() = default;

 private:
  std::atomic<int64_t> count_ = 1;
};

/// Holds one reference.
template <typename T>
class Reference {
 public:
  Reference() = default;
  /// Takes over a reference that the caller has, such as that of a new object.
  static Reference Adopt(T* object) {
    Reference reference;
    reference.object_ = object;
    return reference;
  }
  Reference(const Reference& other) : object_(other.object_) {
    if (object_) object_->AddReference();
  }
  Reference(Reference&& other) noexcept : object_(other.object_) { other.object_ = nullptr; }
  Reference& operator=(Reference other) noexcept {
    T* const mine = object_;
    object_ = other.object_;
    other.object_ = mine;
    return *this;
  }
  ~Reference() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  /// Gives the reference to the caller.
  T* Detach() {
    T* const object = object_;
    object_ = nullptr;
    return object;
  }

 private:
  T* object_ = nullptr;
};

}  // namespace vesk
