/*
 * Tracks the devices of a session by id and by serial number, with their calibrations,
 * temperatures, subscriptions and the primary device. Update takes a complete list from the
 * service, reports what was attached, changed or lost, and chooses the primary again. A lost
 * device stays in the table, unlisted, until Remove is called for it. Ids are handed out from
 * context_.wishes, beyond this table. UpdateDevice, DropUnlisted, ChoosePrimary and FindListed
 * don't lock and rely on their callers to hold mutex_.
 */
#include "VeskC/session/DeviceTable.h"

#include <cmath>
#include <utility>

#include "VeskC/session/DeviceRecord.h"
#include "VeskC/shared/api_exception.h"
#include "VeskProtocol/Calibrations.h"

namespace vesk {
namespace {

/// All that a calibration is built from, so that another one is noticed and a repeated one isn't.
std::vector<uint8_t> SourceOf(uint32_t width, uint32_t height, const Message::Calibration& message) {
  std::vector<uint8_t> source(message.data().begin(), message.data().end());
  // Four bytes for each number, lowest first: a width of 640 becomes 128, 2, 0, 0. The same data
  // with another image size or type thus counts as another calibration.
  for (const uint32_t number : {width, height, static_cast<uint32_t>(message.type())})
    for (int shift = 0; shift < 32; shift += 8) source.push_back(static_cast<uint8_t>(number >> shift));
  return source;
}

}  // namespace

std::vector<DeviceTable::Change> DeviceTable::Update(const std::vector<const Message::Device*>& list) {
  // All records are checked before anything changes, so a bad one throws and leaves the table as
  // it was.
  for (const Message::Device* record : list) CheckDevice(*record);

  std::vector<Change> changes;
  {
    const std::lock_guard lock(mutex_);
    // UpdateDevice marks again what the list contains. DropUnlisted relies on these marks, and
    // ChoosePrimary must come after it to replace a primary that was lost.
    for (auto& [id, entry] : devices_) entry.listed = false;
    for (const Message::Device* record : list) UpdateDevice(*record, &changes);
    DropUnlisted(&changes);
    ChoosePrimary();
  }
  // Done after the lock is released, because FindId and SetCalibration take it themselves, and
  // after the update, because the calibration needs the new image size.
  for (const Message::Device* record : list)
    if (record->has_calibration()) SetCalibration(FindId(record->serial_number()), record->calibration());
  return changes;
}

void DeviceTable::UpdateDevice(const Message::Device& record, std::vector<Change>* changes) {
  const std::string& serial = record.serial_number();
  KnownDevice& device = context_.wishes.devices[serial];
  // A device that is leaving has no id any more.
  const auto known = ids_.find(serial);
  // New to this table, or lost and now back. A device that had id 3 and was lost returns under a
  // new id, such as 4, while entry 3 may still wait for its removal.
  if (known == ids_.end() || device.id == 0) {
    // An id that is still set for a serial this table doesn't know is used again.
    if (device.id == 0) device.id = ++context_.wishes.last_device;
    const uint32_t id = device.id;
    ids_[serial] = id;
    Entry& entry = devices_[id];
    entry.serial = serial;
    entry.device = Reference<VeskDevice>::Adopt(new VeskDevice(id, NewDeviceState(record)));
    changes->push_back({Change::Attached, entry.device});
    return;
  }

  Entry& entry = devices_[known->second];
  entry.listed = true;
  // Both answers are worked out inside one Update call, so that they describe the same state.
  const auto [moved, status_changed] = entry.device->Update([&](VeskDevice::State& state) {
    const bool moved = UpdateDeviceState(record, &state);
    return std::pair(moved, state.status() != state.last_status);
  });
  if (status_changed) changes->push_back({Change::Status, entry.device});
  if (moved) changes->push_back({Change::Transform, entry.device});
}

void DeviceTable::DropUnlisted(std::vector<Change>* changes) {
  for (auto& [id, entry] : devices_) {
    KnownDevice& device = context_.wishes.devices[entry.serial];
    // An entry lost earlier no longer matches: the id of its serial is 0 or a newer one. Without
    // this test its loss would be reported again with each list.
    if (entry.listed || device.id != id) continue;  // or known to leave
    device.id = 0;
    // The subscription and the choice go with the device, so its return doesn't restore them.
    subscribed_.erase(entry.serial);
    if (primary_ == id) primary_ = 0;
    if (chosen_ == entry.serial) chosen_.reset();
    changes->push_back({Change::Lost, entry.device});
  }
}

void DeviceTable::ChoosePrimary() {
  const uint32_t chosen = chosen_ ? FindListed(*chosen_) : 0;
  // For a client that tells devices apart, the primary is the chosen device or none. For others,
  // an unlisted choice leaves the current primary in place.
  if (chosen != 0 || context_.multi_device()) primary_ = chosen;
  if (primary_ != 0 || context_.multi_device()) return;
  // Only a client that doesn't tell devices apart gets here. It takes the first listed device and
  // is subscribed to it without asking.
  for (const auto& [id, entry] : devices_) {
    if (!entry.listed) continue;
    primary_ = id;
    subscribed_.insert(entry.serial);
    return;
  }
}

uint32_t DeviceTable::FindListed(const std::string& serial) const {
  const auto known = ids_.find(serial);
  // at() finds an entry for each id in ids_, since the two are filled together and Remove never
  // leaves a serial pointing to an erased entry.
  return known != ids_.end() && devices_.at(known->second).listed ? known->second : 0;
}

void DeviceTable::Remove(uint32_t id) {
  const std::lock_guard lock(mutex_);
  const auto entry = devices_.find(id);
  if (entry == devices_.end()) return;
  // The serial may stand for a newer device by now.
  const auto newest = ids_.find(entry->second.serial);
  // With ids 3 and 4 for one serial, removing 3 leaves the serial with 4.
  if (newest != ids_.end() && newest->second == id) ids_.erase(newest);
  devices_.erase(entry);
}

void DeviceTable::FrameArrived(uint32_t id, const Message::Frame& frame) {
  const auto set_rate = [this](uint32_t device, float rate) {
    // NaN means that the frame tells no rate, and the last known one stays.
    if (std::isnan(rate)) return;
    devices_.at(device).device->Update([rate](VeskDevice::State& state) { state.frame_rate = rate; });
  };

  // The id must belong to a device in the table, as at() throws for others. Further devices named
  // in the frame are skipped when their serial is unknown.
  const std::lock_guard lock(mutex_);
  set_rate(id, frame.device_frame_rate());
  for (const Message::Device& other : frame.devices()) {
    const auto known = ids_.find(other.serial_number());
    if (known != ids_.end()) set_rate(known->second, other.frame_rate());
  }

  // Remembered even when the primary stays another device; used() depends on it.
  source_ = id;
  // The service decides whose frames a client gets that doesn't tell devices apart.
  const bool has_chosen = context_.multi_device() || (chosen_ && FindListed(*chosen_) != 0);
  if (!has_chosen && devices_.at(id).listed) primary_ = id;
}

void DeviceTable::SetCalibration(uint32_t id, const Message::Calibration& message) {
  const auto device = Find(id);
  // Also reached with id 0, which FindId gives for an unknown serial.
  if (!device) throw api_exception(eVeskRS_CannotOpenDevice);
  const VeskDevice::State state = device->state();
  std::vector<uint8_t> source = SourceOf(state.image_width, state.image_height, message);
  const auto current = GetCalibrationInfo(id);
  // A repeated calibration keeps its record and id, and isn't converted again.
  if (current && current->sourceBytes == source) return;
  SetCalibration(id, VeskCProtobuf::CalibEvent_FromPB(state.image_width, state.image_height, message),
                 std::move(source));
}

void DeviceTable::SetCalibration(uint32_t id, std::shared_ptr<const Calibration> calibration,
                                 std::vector<uint8_t> source) {
  // Without a result the previous calibration stays, and no ids are used up.
  if (!calibration) return;
  const auto info = std::make_shared<CalibrationInfo>();
  info->calibrationId = context_.next_calibration;
  info->sourceBytes = std::move(source);
  info->calibration = std::move(calibration);
  // The first calibration has id 1 and its cameras 0 to 3 carry 1 to 4, so the next one starts at
  // 5.
  context_.next_calibration += 4;  // each camera of a device has its own

  const std::lock_guard lock(mutex_);
  // Looked up anew, since the device may have been removed in the meantime; its calibration is
  // then discarded.
  const auto entry = devices_.find(id);
  if (entry != devices_.end()) entry->second.calibration = info;
}

void DeviceTable::SetTemperatures(uint32_t id, std::vector<float> temperatures) {
  const std::lock_guard lock(mutex_);
  const auto entry = devices_.find(id);
  if (entry != devices_.end()) entry->second.temperatures = std::move(temperatures);
}

uint32_t DeviceTable::FindId(const std::string& serial) const {
  const std::lock_guard lock(mutex_);
  // A lost device is found too until it is removed, unlike with FindListed. 0 means none.
  const auto known = ids_.find(serial);
  return known == ids_.end() ? 0 : known->second;
}

Reference<VeskDevice> DeviceTable::Find(uint32_t id) const {
  const std::lock_guard lock(mutex_);
  const auto entry = devices_.find(id);
  return entry == devices_.end() ? Reference<VeskDevice>() : entry->second.device;
}

std::vector<uint32_t> DeviceTable::ids() const {
  const std::lock_guard lock(mutex_);
  std::vector<uint32_t> ids;
  for (const auto& [id, entry] : devices_) {
    // Leaves out an entry whose serial has moved on to a newer id. A lost device without a
    // successor is still included.
    const auto newest = ids_.find(entry.serial);
    if (newest != ids_.end() && newest->second == id) ids.push_back(id);
  }
  return ids;
}

std::shared_ptr<const CalibrationInfo> DeviceTable::GetCalibrationInfo(uint32_t id) const {
  const std::lock_guard lock(mutex_);
  const auto entry = devices_.find(id);
  return entry == devices_.end() ? nullptr : entry->second.calibration;
}

std::optional<std::vector<float>> DeviceTable::GetTemperatures(uint32_t id) const {
  const std::lock_guard lock(mutex_);
  const auto entry = devices_.find(id);
  // Empty both for an unknown id and for a device whose temperatures haven't arrived.
  return entry == devices_.end() ? std::nullopt : entry->second.temperatures;
}

void DeviceTable::SetPrimary(const std::string& serial) {
  // The serial only has to be known, not listed now. The choice is kept, and a later Update
  // applies it once the device is listed.
  if (context_.wishes.devices.count(serial) == 0) throw api_exception(eVeskRS_CannotOpenDevice);
  const std::lock_guard lock(mutex_);
  chosen_ = serial;
  ChoosePrimary();
}

std::optional<std::string> DeviceTable::chosen() const {
  const std::lock_guard lock(mutex_);
  return chosen_;
}

void DeviceTable::Subscribe(const std::string& serial, bool unsubscribe_others) {
  const std::lock_guard lock(mutex_);
  if (unsubscribe_others) subscribed_.clear();
  // A serial that was never seen is ignored without an error.
  if (context_.wishes.devices.count(serial) != 0) subscribed_.insert(serial);
}

void DeviceTable::Unsubscribe(const std::string& serial) {
  const std::lock_guard lock(mutex_);
  subscribed_.erase(serial);
}

std::set<std::string> DeviceTable::subscriptions() const {
  const std::lock_guard lock(mutex_);
  return subscribed_;
}

// For a client that tells devices apart these are the listed devices it subscribed to. For others
// it is the one that sent the latest frame, so the set is empty until a frame arrives or once that
// device is no longer listed.
std::set<std::string> DeviceTable::used() const {
  const std::lock_guard lock(mutex_);
  std::set<std::string> used;
  for (const auto& [id, entry] : devices_)
    if (entry.listed && (context_.multi_device() ? subscribed_.count(entry.serial) != 0 : id == source_))
      used.insert(entry.serial);
  return used;
}

}  // namespace vesk
