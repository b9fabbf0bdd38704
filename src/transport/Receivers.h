#pragma once

#include <algorithm>
#include <vector>

namespace ykt::net {

/// Borrowed receivers of some news in the order they came, each once. Not safe for several threads at once.
template <class Receiver>
class Receivers {
 public:
  bool add(Receiver* receiver) {
    if (contains(receiver)) return false;
    all_.push_back(receiver);
    return true;
  }

  bool remove(Receiver* receiver) {
    const auto found = std::find(all_.begin(), all_.end(), receiver);
    if (found == all_.end()) return false;
    all_.erase(found);
    return true;
  }

  bool contains(Receiver* receiver) const {
    return std::find(all_.begin(), all_.end(), receiver) != all_.end();
  }

  /// Who is there now. Receivers come and go while they are told something: ask `contains` before each call.
  std::vector<Receiver*> all() const { return all_; }

 private:
  std::vector<Receiver*> all_;
};

}  // namespace ykt::net
