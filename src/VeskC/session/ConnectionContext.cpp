/*
 * Holds the settings and server versions that several threads share. Each method here locks the
 * one mutex for its whole body, and getters return copies, so nothing refers to guarded state
 * after the lock is released. Open fixes the metadata for good and empties both versions, which
 * SetServerVersions later fills together.
 */
#include "VeskC/session/ConnectionContext.h"

#include <new>
#include <utility>

namespace vesk {

void ConnectionContext::Open() {
  const std::lock_guard lock(mutex_);
  opened_ = true;
  server_version_.reset();
  server_protocol_version_.reset();
}

bool ConnectionContext::SetMetadata(std::string metadata) {
  const std::lock_guard lock(mutex_);
  if (!opened_) metadata_ = std::move(metadata);
  return !opened_;
}

std::string ConnectionContext::metadata() const {
  const std::lock_guard lock(mutex_);
  return metadata_;
}

VESK_ALLOCATOR ConnectionContext::allocator() const {
  const std::lock_guard lock(mutex_);
  if (allocator_) return *allocator_;
  // The nothrow form returns null when memory runs out, so no exception passes through the
  // callback. Its partner has to be the array form of delete.
  return {[](uint32_t size, eVeskAllocatorType, void*) { return operator new[](size, std::nothrow); },
          [](void* memory, void*) { operator delete[](memory); }, nullptr};
}

void ConnectionContext::SetAllocator(const VESK_ALLOCATOR* allocator) {
  const std::lock_guard lock(mutex_);
  // Null, or an allocator that lacks a callback, brings the default back.
  allocator_.reset();
  if (allocator && allocator->allocate && allocator->deallocate) allocator_ = *allocator;
}

std::optional<VESK_VERSION> ConnectionContext::server_version() const {
  const std::lock_guard lock(mutex_);
  return server_version_;
}

std::optional<VESK_VERSION> ConnectionContext::server_protocol_version() const {
  const std::lock_guard lock(mutex_);
  return server_protocol_version_;
}

void ConnectionContext::SetServerVersions(VESK_VERSION software, VESK_VERSION protocol) {
  const std::lock_guard lock(mutex_);
  server_version_ = software;
  server_protocol_version_ = protocol;
}

bool ConnectionContext::IsNews(const std::string& failure) {
  const std::lock_guard lock(mutex_);
  // The new failure replaces the old one in any case: A, A, B, A gives true, false, true, true.
  return std::exchange(last_failure_, failure) != failure;
}

}  // namespace vesk
