#include "platform/Thread.h"

#include <pthread.h>

namespace vesk::platform {

void SetThreadName(const std::string& name) {
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());  // a longer name is refused whole
}

}  // namespace vesk::platform
