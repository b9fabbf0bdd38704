/*
 * These tests cover the client side of the message transport, first the queue of one endpoint and
 * then whole clients against real servers. The endpoint tests push messages in through onMessage,
 * as a connection would, and take them out with WaitForMessage, which only looks, and the Read
 * methods, which remove. The client tests run once over a local socket and once over TCP, and poll
 * until a greeting arrives, through several starts and stops of the server. The replaced
 * getaddrinfo applies to the whole program and makes the TCP client try more than one address.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <thread>

#include "IPCClient/LocalIPCClient.h"
#include "IPCClient/NetIPCClient.h"
#include "support/TemporaryFolder.h"
#include "transport/server/LocalAsioServer.h"
#include "transport/server/TCPAsioServer.h"

/// "localhost" has two addresses, as on many machines, of which the service listens on the second.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
  // RTLD_NEXT finds the library's own function behind this one. Calling getaddrinfo by name here
  // would recurse without end.
  static const auto look = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  // The null test has to come first, since a null host is allowed here but must not be compared
  // with a string.
  if (host == nullptr || host != std::string("localhost")) return look(host, service, hints, found);
  addrinfo all = hints != nullptr ? *hints : addrinfo{};
  // With this flag the lookup could leave out ::1 on a machine that has no other IPv6 address.
  all.ai_flags &= ~AI_ADDRCONFIG;
  if (const int error = look("::1", service, &all, found)) return error;
  // The IPv4 result is hung on the end of the IPv6 list, so the caller gets one chain with ::1
  // first and frees it as usual.
  addrinfo* last = *found;
  while (last->ai_next != nullptr) last = last->ai_next;
  return look("127.0.0.1", service, &all, &last->ai_next);
}

namespace vesk::glue {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using ykt::net::Connection;
using Clock = std::chrono::steady_clock;

/// Stands in for the transport: counts what is sent and delivers what it is told to.
struct FakeConnection : Connection {
  bool isConnected() const override { return connected; }
  void close() override { connected = false; }
  void finish() override { close(); }
  std::string describe() const override { return "fake"; }
  const char* typeName() const override { return "fake"; }
  // The result of a send depends on the flag alone. The frame is not looked at and the completion
  // is not called.
  bool implSendAsync(const Frame*, std::size_t, Completion) override { return connected; }
  bool implSendSync(const Frame&) override { return connected; }
  bool implSendTimed(const Frame&, std::chrono::milliseconds) override { return connected; }
  void implSendRequest(const Frame&) override {}

  bool connected = true;
};

TEST(IPCEndPoint, QueuesMessagesUntilTheyAreRead) {
  const auto connection = std::make_shared<FakeConnection>();
  IPCEndPointImpl endpoint({}, connection);
  // An empty time point is the clock's epoch and long past, so this looks at the queue without
  // waiting.
  EXPECT_EQ(endpoint.WaitForMessage({}).kind, MessageInfo::None);
  EXPECT_EQ(endpoint.WaitForMessage(Clock::now() + 20ms).kind, MessageInfo::None);

  // The first number is the transport type: 1 is an envelope, 2 a part of an image and 4 its last
  // part.
  endpoint.onMessage(connection, 1, std::string("envelope"));
  endpoint.onMessage(connection, 2, std::string("part"));
  endpoint.onMessage(connection, 4, {});
  // Delivers while the test may already be waiting without a limit further down. The message is
  // queued behind the other three whatever the timing, so the order of the checks holds.
  std::thread late([&] {
    std::this_thread::sleep_for(10ms);
    endpoint.onMessage(connection, 1, std::string("late"));
  });

  // Waiting does not consume: both rounds see the same 8 bytes of "envelope".
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(endpoint.WaitForMessage({}).size, 8u);
  std::uint8_t buffer[8];
  EXPECT_EQ(endpoint.ReadMessage(buffer, 7), 0u) << "does not fit and is gone";
  EXPECT_EQ(endpoint.WaitForMessage({}).kind, MessageInfo::Part);
  EXPECT_EQ(endpoint.ReadMessage(buffer, 8), 4u);
  EXPECT_TRUE(endpoint.WaitForMessage({}).last);
  // The last part is empty, so a null buffer of size 0 is enough to take it off the queue.
  EXPECT_EQ(endpoint.ReadMessage(nullptr, 0), 0u);
  EXPECT_EQ(endpoint.WaitForMessage(Clock::time_point::max()).size, 4u);
  // Starts with a byte in it to show that reading replaces the content and does not append to it.
  std::vector<std::uint8_t> message{'x'};
  endpoint.ReadMessageToVector(message);
  EXPECT_THAT(message, ElementsAre('l', 'a', 't', 'e'));
  endpoint.ReadMessageToVector(message);
  EXPECT_EQ(message.size(), 4u) << "nothing to read";
  late.join();

  EXPECT_TRUE(endpoint.Send(std::string("x")));
  connection->close();
  EXPECT_FALSE(endpoint.Send(std::string("x")));
  EXPECT_TRUE(endpoint.IsClosed());
  // The endpoint was made with an empty client as its first argument, and disconnecting goes
  // through that client.
  EXPECT_FALSE(endpoint.Disconnect()) << "its client is gone";
}

TEST(IPCEndPoint, SkipsWholeImagesOfABacklog) {
  // Transport types of the queue, and how many messages are left of it.
  const std::pair<std::vector<std::uint16_t>, std::size_t> cases[] = {
      {{2, 2, 4, 1}, 1}, {{2, 4, 2}, 3}, {{4, 1}, 2}, {{1, 2, 4}, 3}, {{2, 4, 2, 4}, 0},
  };
  for (const auto& [types, left] : cases) {
    IPCEndPointImpl endpoint({}, std::make_shared<FakeConnection>());
    for (const auto type : types) endpoint.onMessage(nullptr, type, {});
    endpoint.DropStaleMessages();  // no envelope is that old
    std::size_t count = 0;
    // The messages are empty, so reading into a null buffer just removes them and the loop counts
    // what was left.
    for (; endpoint.WaitForMessage({}).kind != MessageInfo::None; ++count) endpoint.ReadMessage(nullptr, 0);
    EXPECT_EQ(count, left) << testing::PrintToString(types);
  }
}

TEST(IPCEndPoint, KeepsTheNewestImagesAndAllAnswersOfAnIdleApplication) {
  const std::string frame("\x08\x66\x22\x03\x08\x90\x03", 7), answer("\x08\x65", 2);  // by the wire schema
  // One MiB for each image, so the loop below queues 100 MiB that nobody reads.
  const std::vector<std::uint8_t> pixels(1 << 20);
  IPCEndPointImpl endpoint({}, std::make_shared<FakeConnection>());
  endpoint.onMessage(nullptr, 2, pixels);
  endpoint.ReadMessage(nullptr, 0);  // the reader has begun with the first image
  // This closes the image whose first part has been read. It must survive, or the reader would
  // wait for the end of an image it has begun.
  endpoint.onMessage(nullptr, 4, {});
  for (int i = 0; i < 100; ++i) {
    endpoint.onMessage(nullptr, 1, answer);
    endpoint.onMessage(nullptr, 1, frame);
    endpoint.onMessage(nullptr, 2, pixels);
    endpoint.onMessage(nullptr, 4, {});
  }

  EXPECT_TRUE(endpoint.WaitForMessage({}).last) << "of the first image";
  std::string order;
  std::vector<std::uint8_t> message;
  for (MessageInfo info; (info = endpoint.WaitForMessage({})).kind != MessageInfo::None;) {
    endpoint.ReadMessageToVector(message);
    // A closing part is recognised before the kind is asked, so it gives L and not P. Envelopes
    // are told apart by length: an answer has 2 bytes, a frame 7.
    order += info.last ? 'L' : info.kind == MessageInfo::Part ? 'P' : message.size() == 2 ? 'a' : 'f';
  }
  const auto count = [&](char kind) { return std::count(order.begin(), order.end(), kind); };
  EXPECT_EQ(count('a'), 100);
  EXPECT_GT(count('P'), 10);
  EXPECT_LT(count('P'), 40);
  // One more than the parts, because the first image's opening part was read before the flood.
  EXPECT_EQ(count('L'), count('P') + 1);
  EXPECT_THAT(order, testing::EndsWith("afPLafPL"));
  // Where old images and their frame envelopes were dropped, the answers in between now stand side
  // by side.
  EXPECT_THAT(order, testing::StartsWith("Laaa"));
}

// Nine images of 64 MiB make 576 MiB in total, but each is read before the next comes, so one at
// most is waiting. Nothing is compared: the test passes if no call throws.
TEST(IPCEndPoint, TakesAnyAmountWhileSomebodyReads) {
  IPCEndPointImpl endpoint({}, std::make_shared<FakeConnection>());
  const std::vector<std::uint8_t> image(64 << 20);
  for (int i = 0; i < 9; ++i) {
    endpoint.onMessage(nullptr, 4, image);
    endpoint.ReadMessage(nullptr, 0);
  }
}

/// Greets every client with one message.
struct Greeter : ykt::net::ServerListener {
  void onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                         const std::shared_ptr<Connection>& connection) override {
    // Counted before the greeting is sent, so a test that has received the greeting also sees the
    // count.
    ++clients;
    connection->send(1, std::string("welcome"));
  }
  std::atomic<int> clients{0};
};

/// The clients of both kinds, each with the server it looks for.
class IPCClients : public testing::TestWithParam<const char*> {
 protected:
  IPCClients() {
    setenv("VESK_SOCKET_DIRECTORY", directory.c_str(), 1);
    context->start();
    if (GetParam() == std::string("local")) {
      client = std::make_shared<LocalIPCClient>("service");
      server = std::make_shared<ykt::net::LocalAsioServer>(context, "service", true);
    } else {
      // Derived from the process id so that test processes running side by side seldom meet:
      // process 12345 gets port 22345. The range 20000 to 29999 fits the 16 bits.
      const auto port = static_cast<std::uint16_t>(20000 + getpid() % 10000);
      client = std::make_shared<NetIPCClient>(std::make_shared<HostLookup>("localhost"), port);
      // Listens on the IPv4 loopback only, while the lookup of "localhost" gives ::1 first. The
      // client has to go on to the second address.
      server = std::make_shared<ykt::net::TCPAsioServer>(
          context, asio::ip::tcp::endpoint(asio::ip::address_v4::loopback(), port));
    }
    server->addListener(&greeter);
    client->SetConnectCallback([this](const auto& connected) {
      std::lock_guard lock(mutex);
      endpoint = connected;
      ++connects;
    });
  }
  // The server holds a plain pointer to the greeter, which is destroyed before it, so it must be
  // stopped while all members still exist.
  ~IPCClients() override { server->stop(); }

  /// Polls as the client library does, until a message comes or the time is up.
  std::string poll(std::chrono::milliseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    while (std::chrono::steady_clock::now() < end) {
      // Called without the lock, because the connect callback takes the same mutex.
      if (!client->IsConnected()) client->Connect();
      std::this_thread::sleep_for(2ms);
      std::lock_guard lock(mutex);
      // The look at the queue does not wait, so the lock is held only briefly and the connect
      // callback can get in between rounds.
      if (!endpoint || endpoint->WaitForMessage({}).kind == MessageInfo::None) continue;
      std::vector<std::uint8_t> message;
      endpoint->ReadMessageToVector(message);
      return {message.begin(), message.end()};
    }
    return "";
  }

  const vesk::test::TemporaryFolder directory;
  std::shared_ptr<ykt::net::AsioContext> context = std::make_shared<ykt::net::AsioContext>();
  std::shared_ptr<ykt::net::Server> server;
  Greeter greeter;
  std::mutex mutex;  // guards the next two
  std::shared_ptr<IPCEndPoint> endpoint;
  int connects = 0;
  // Declared last and so destroyed first, because its callback uses the mutex, the endpoint and
  // the counter above.
  std::shared_ptr<IPCClient> client;
};

INSTANTIATE_TEST_SUITE_P(, IPCClients, testing::Values("local", "tcp"));

// The client exists before the service does and must find it on each start. The greeter's count
// equals the round, so each run of the server sees exactly one connection.
TEST_P(IPCClients, FindTheServiceWheneverItRuns) {
  EXPECT_FALSE(client->Disconnect()) << "never connected";
  EXPECT_EQ(poll(100ms), "");
  for (int round = 1; round <= 3; ++round) {
    server->start();
    EXPECT_EQ(poll(20s), "welcome");
    EXPECT_EQ(poll(20ms), "") << "every message comes once";
    EXPECT_EQ(greeter.clients, round);
    server->stop();
  }

  server->start();
  EXPECT_EQ(poll(20s), "welcome");
  // Three rounds and this last start make four connects. The failed attempts in between must not
  // have called the callback.
  EXPECT_EQ(connects, 4);
  // Kept alive on purpose: were the old endpoint freed, the new one could get the same address and
  // the last comparison would mean nothing.
  const auto old = endpoint;
  EXPECT_TRUE(old->Disconnect());
  EXPECT_TRUE(old->IsClosed());
  EXPECT_EQ(poll(20s), "welcome");
  EXPECT_NE(endpoint, old);
}

}  // namespace
}  // namespace vesk::glue
