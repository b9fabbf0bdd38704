/*
 * Checks which ports a configuration leads to, and how a connection behaves when the service is
 * absent, is somebody else, restarts, or when descriptors run out. The connection tests open a
 * client, let it retry by itself and read each outcome as a short text from Poll, such as "none",
 * "lost" or "connection 5". Several of them poll, ask, close and reopen from different threads,
 * where the order of stopping and joining matters.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "Client.h"
#include "VeskC/session/ServerEndpointConfig.h"
#include "VeskC/session/VeskConnection.h"

namespace vesk {
namespace {

using namespace test;
using namespace std::chrono_literals;

TEST(ServerEndpointConfig, ListsTheAddressesOfTheService) {
  // The settings win over the file: port 80 there and 90.5 here give 90, cut to a whole number. A
  // range ends at the highest port, so 65535 with two billion ports is just 65535. A port that is
  // no number becomes 1 alone, and a count of 0 leaves no address at all.
  constexpr int kLocal = ServerEndpointConfig::kLocalSocket;
  const struct {
    const char* file;
    const char* settings;
    std::vector<int> ports;
    std::vector<int> later;  // once the first ones have been tried in vain
  } cases[] = {
      {"", "", {kLocal}, {kLocal, 12345, 12346, 12347, 12348, 12349, 12350, 12351, 12352, 12353, 12354}},
      {R"({"tracking_server_pipe_name": "x"})", "", {kLocal}, {kLocal}},
      {"",
       R"({"tracking_server_ip": "h"})",
       {kLocal},
       {kLocal, 12345, 12346, 12347, 12348, 12349, 12350, 12351, 12352, 12353, 12354}},
      {R"({"tracking_server_ip": "h", "tracking_server_port": "80", "tracking_server_num_ports": 2})",
       "",
       {80, 81},
       {80, 81}},
      {R"({"tracking_server_ip": "h", "tracking_server_port": 80})",
       R"({"tracking_server_port": 90.5, "tracking_server_num_ports": 2})",
       {90},
       {90}},
      {R"({"tracking_server_ip": "h", "tracking_server_port": 65535, "tracking_server_num_ports": 2000000000})",
       "",
       {65535},
       {65535}},
      {R"({"tracking_server_ip": "h", "tracking_server_port": "none", "tracking_server_num_ports": 2})",
       "",
       {1},
       {1}},
      {R"({"tracking_server_ip": "h", "tracking_server_port": 80, "tracking_server_num_ports": 0})",
       "",
       {},
       {}},
  };
  for (const auto& [file, settings, ports, later] : cases) {
    ServerEndpointConfig config(Value::parse(file), Value::parse(settings));
    EXPECT_EQ(config.Ports(), ports) << file << settings;
    // The default ports 12345 to 12354 join the list only in the cases that name neither a port
    // nor a pipe. Whoever configured one of these gets no other address.
    config.AddDefaultPorts();
    EXPECT_EQ(config.Ports(), later) << file << settings;
  }
}

TEST(VeskConnection, TriesTheOtherAddressesWhenOneCannotBe) {
  Client client(0, R"({"tracking_server_ip": "no such host", "tracking_server_port": 1})");
  client.connection->OpenConnection();
  const auto start = std::chrono::steady_clock::now();
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(client.Poll(1), "none");
  client.connection->CloseConnection();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s) << "nobody waits for the name server";
  Client other(0, R"({"tracking_server_pipe_name": "not/a/name"})");
  other.connection->OpenConnection();
  EXPECT_EQ(other.Poll(1), "none");
}

TEST(VeskConnection, LeavesStrangersInPeace) {
  // Takes each client and hangs up at once, without answering its login. The counter is atomic
  // because the server calls from its own thread while the test reads it.
  struct Stranger : ykt::net::ServerListener {
    void onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                           const std::shared_ptr<ykt::net::Connection>& client) override {
      ++clients;
      client->close();
    }
    std::atomic<int> clients = 0;
  } stranger;
  const TemporaryFolder folder;
  setenv("VESK_SOCKET_DIRECTORY", folder.c_str(), 1);
  const auto context = std::make_shared<ykt::net::AsioContext>();
  context->start();
  const auto server = std::make_shared<ykt::net::LocalAsioServer>(context, "service", false);
  server->addListener(&stranger);
  server->start();

  Client client;
  client.connection->OpenConnection();
  // Five polls of 60 ms give the client about 300 ms. In that time it has to try again at least
  // once, but with pauses: more than 10 connections would mean that it hammers the stranger.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(client.Poll(60), "none");
  EXPECT_GE(stranger.clients, 2) << "it may be the service some day";
  EXPECT_LE(stranger.clients, 10);
  client.connection->CloseConnection();
  server->stop();
}

TEST(VeskConnection, LetsOneThreadPoll) {
  Service service;
  service.Start();
  Client client;
  client.connection->OpenConnection();
  EXPECT_EQ(client.Poll(), "connection 5");
  // The loop above the stop of the service ends when this thread is seen inside Poll. Until then
  // the main thread may hold the turn itself, so "ConcurrentPoll" here just means another try.
  std::thread polling([&] {
    std::string event;
    do event = client.Poll();
    while (event == "ConcurrentPoll");  // the other one was faster
    EXPECT_EQ(event, "lost");
  });
  while (client.Poll(0) != "ConcurrentPoll") std::this_thread::yield();
  service.Stop();
  polling.join();
}

TEST(VeskConnection, ClosesBesideAThreadThatPolls) {
  Service service;
  Client client;
  client.connection->OpenConnection();
  std::atomic<bool> stop = false;
  std::thread polling([&] {
    while (!stop) client.Poll(60000);
  });
  // The first round closes while there is nobody to connect to, the later ones while the client
  // connects or is connected. A close has to end the poll of the other thread, as that one would
  // last up to 60 s and the limit is 10 s.
  for (int round = 0; round < 3; ++round) {
    std::this_thread::sleep_for(50ms);
    const auto start = std::chrono::steady_clock::now();
    client.connection->CloseConnection();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(client.connection->GetConnectionStatus(), eVeskConnectionStatus_NotConnected);
    if (round == 0) service.Start();  // from now on there is somebody to connect to
    client.connection->OpenConnection();
  }
  stop = true;
  client.connection->CloseConnection();
  polling.join();
}

TEST(VeskConnection, ComesBackAfterALackOfDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizers need descriptors themselves";
#endif
  Service service;
  service.Start();
  Client client;
  client.connection->OpenConnection();
  EXPECT_EQ(client.Poll(), "connection 5");
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = 100;
  setrlimit(RLIMIT_NOFILE, &limit);
  // Copies descriptor 0 until the process has none left. The low limit of 100 keeps this short.
  const auto take_all = [] {
    std::vector<int> taken;
    for (int copy = dup(0); copy >= 0; copy = dup(0)) taken.push_back(copy);
    return taken;
  };
  std::vector<int> taken = take_all();
  service.Stop();
  // Stopping the service and losing the connection each free descriptors, so the rest is taken
  // again after both. Otherwise the client could use a freed one to connect.
  for (const int more : take_all()) taken.push_back(more);
  EXPECT_EQ(client.Poll(), "lost");
  for (const int more : take_all()) taken.push_back(more);
  EXPECT_EQ(client.Poll(20), "none");
  for (const int descriptor : taken) close(descriptor);
  service.Start();
  EXPECT_EQ(client.Poll(), "connection 5");
}

/// Applications poll, ask and close as they like while the service comes and goes.
TEST(VeskConnection, SurvivesRestartsOfTheService) {
  Service service;
  std::atomic<bool> running = true;
  const auto poll = [&](int timeout) {
    // The timeout is also the seed, so each client has its own course of closing and opening, the
    // same in each run.
    std::mt19937 random(timeout);
    Client client;
    client.connection->OpenConnection();
    std::thread asking([&] {
      while (running) {
        float rate = 0;
        // Requests fail while the service is away. FailureOf catches that, since an exception that
        // left the thread would end the process.
        FailureOf([&] { client.connection->GetDeviceFrameRate(nullptr, &rate); });
        FailureOf([&] { client.connection->SetPolicyFlags(nullptr, 2, 0, true); });
        client.connection->GetConnectionStatus();
        std::this_thread::sleep_for(1ms);
      }
    });
    while (running) {
      client.Poll(timeout);
      if (random() % 50 != 0) continue;
      if (random() % 2) client.connection->CloseConnection();
      client.connection->OpenConnection();
    }
    // The asking thread uses the client of this function and must be gone before the client is.
    asking.join();
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (client.connection->GetConnectionStatus() != eVeskConnectionStatus_Connected &&
           std::chrono::steady_clock::now() < end)
      client.Poll(timeout);
    EXPECT_EQ(client.connection->GetConnectionStatus(), eVeskConnectionStatus_Connected) << timeout;
  };
  std::vector<std::thread> clients;
  for (const int timeout : {0, 1, 3, 100}) clients.emplace_back(poll, timeout);
  for (int round = 0; round < 20; ++round) {
    service.Start();
    // The service stays up for 0 to 19 ms, so that its stop meets the clients at different stages
    // of connecting. The last start comes before running ends, because each client then waits up
    // to 20 s for a connection.
    std::this_thread::sleep_for(std::chrono::milliseconds(round));
    service.Stop();
  }
  service.Start();
  running = false;
  for (std::thread& client : clients) client.join();
}

}  // namespace
}  // namespace vesk
