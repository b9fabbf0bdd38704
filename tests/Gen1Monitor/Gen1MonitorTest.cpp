#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <future>

#include "Gen1Monitor/Gen1Monitor.h"
#include "platform/FileDescriptor.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"

namespace qm {
namespace {

using namespace std::chrono_literals;
using vesk::platform::FileDescriptor;

class Gen1MonitorTest : public testing::Test {
 protected:
  Gen1MonitorTest() { ::setenv("VESK_SOCKET_DIRECTORY", folder_.c_str(), true); }

  bool waitFor(const char* file) const {
    return vesk::test::waitUntil([&] { return exists(folder_ / file); });
  }
  /// Connects as a client does, and waits until it is sent away.
  void visit() const {
    sockaddr_un address{AF_UNIX, {}};
    (folder_ / "Vesk Service").native().copy(address.sun_path, sizeof address.sun_path - 1);
    const FileDescriptor client(::socket(AF_UNIX, SOCK_STREAM, 0));
    const auto connects = [&] {
      return ::connect(client.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    };
    ASSERT_TRUE(vesk::test::waitUntil(connects)) << "the file is there before anybody listens";
    pollfd closed{client.get(), POLLIN, 0};
    char byte;
    EXPECT_EQ(::poll(&closed, 1, 10'000), 1);
    EXPECT_EQ(::recv(client.get(), &byte, 1, MSG_DONTWAIT), 0);
  }

  const vesk::test::TemporaryFolder folder_;
  std::atomic<int> clients_ = 0, services_ = 0;
};

TEST_F(Gen1MonitorTest, ReportsClientsOnceInAWhileAndSendsThemAway) {
  {
    Gen1Monitor monitor([&] { ++clients_; }, [&] { ++services_; }, {0ms, 1s, 10ms, 1h});
    monitor.start();
    ASSERT_TRUE(waitFor("Vesk Service"));
    visit();
    visit();
  }
  EXPECT_EQ(clients_, 1);
  EXPECT_EQ(services_, 0);
  EXPECT_FALSE(exists(folder_ / "evt-Vesk Service"));
}

TEST_F(Gen1MonitorTest, ReportsAnotherServiceThatHoldsTheLock) {
  const FileDescriptor lock(::open((folder_ / "lk-Vesk Service").c_str(), O_CREAT | O_RDWR, 0644));
  ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);
  std::promise<void> reported;
  Gen1Monitor monitor({}, [&] { reported.set_value(); }, {0ms, 100ms, 0ms, 0ms});
  monitor.start();
  EXPECT_EQ(reported.get_future().wait_for(10s), std::future_status::ready);
}

TEST_F(Gen1MonitorTest, EndsWhileItWaits) {
  const auto start = std::chrono::steady_clock::now();
  Gen1Monitor([] {}, [] {}).start();
  std::future<void> visitor;
  {
    Gen1Monitor monitor([&] { ++clients_; }, [] {}, {0ms, 1s, 1h, 0ms});
    monitor.start();
    ASSERT_TRUE(waitFor("Vesk Service"));
    visitor = std::async(std::launch::async, [&] { visit(); });
    EXPECT_TRUE(vesk::test::waitUntil([this] { return clients_ > 0; }));
  }
  visitor.get();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

}  // namespace
}  // namespace qm
