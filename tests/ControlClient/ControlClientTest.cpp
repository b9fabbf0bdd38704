/*
 * Runs a control client and a socket client against real servers on one port of this machine.
 * Handler plays the service: it echoes each request, so a test can tell by the payload which
 * request an answer belongs to. The control client finds the port through a settings file, which
 * has to be written before the client is built. The socket tests start and stop servers around
 * their clients, which connect by trying again.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "ControlClient/ControlClient.h"
#include "Streaming/BroadcastServerHost.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;

const int kPort = 20000 + getpid() % 10000;  // every test has a process of its own

/// Sends every request back, "Fail" as an error and "Late" after a while.
struct Handler : IMessageHandler {
  std::optional<JsonMessage> HandleMessage(const JsonMessage& request) override {
    JsonMessage answer = request;
    if (request.getType() == "Fail") answer.setError("no camera");
    if (request.getType() == "Late") std::this_thread::sleep_for(200ms);
    return answer;
  }
};

TEST(ControlClient, AsksTheServiceThatTheSettingsName) {
  const test::TemporaryFolder folder;
  std::filesystem::create_directories(folder / "Zorvalith/HandTracker");
  std::ofstream(folder / "Zorvalith/HandTracker/hand_tracker_config.json")
      << "{\"broadcast_server_port\": " << std::to_string(kPort) << "}";
  setenv("programdata", folder.c_str(), 1);
  auto host = std::make_unique<BroadcastServerHost>();
  host->AddMessageHandler(std::make_shared<Handler>());
  host->Start("127.0.0.1", std::to_string(kPort));

  ControlClient client;
  // The settings are gone before the first request, so the client must have read them while it was
  // built.
  std::filesystem::remove_all(folder);
  const auto payloadOf = [](const std::optional<JsonMessage>& reply) {
    return reply ? reply->getPayload().as<int>() : -1;
  };
  JsonMessage request("Late");
  request.setPayload(1);
  // With no time to wait nothing comes back, but the service still gets this request. Its answer,
  // with payload 1, is left over for the next "Late" request below.
  EXPECT_FALSE(client.Request(request, 0s));
  // The answer to the earlier "Late" may arrive first and must not be taken for this one.
  const auto error = client.Request(JsonMessage("Fail"), 20s);
  ASSERT_TRUE(error);
  EXPECT_EQ(error->getError(), "no camera");
  request.setPayload(2);
  // Simply added to the clock's present time, the longest duration would overflow.
  EXPECT_EQ(payloadOf(client.Request(request, std::chrono::milliseconds::max())), 1);  // the late one
  request.setPayload(3);
  EXPECT_EQ(payloadOf(client.Request(request, 20s)), 2);

  // The server goes after 50 ms, while its handler still sleeps and the client would wait for an
  // hour.
  std::thread end([&] {
    std::this_thread::sleep_for(50ms);
    host.reset();
  });
  EXPECT_FALSE(client.Request(JsonMessage("Late"), 1h)) << "the service has gone";
  end.join();
  EXPECT_FALSE(client.Request(JsonMessage("Fail"), 0s));
}

TEST(SocketClient, ConnectsWhenTheServiceComesAndComesBack) {
  const auto client = CreateSocketClient("127.0.0.1", std::to_string(kPort));
  client->SetConnectRetryInterval(2ms);
  client->SetConnectedPollInterval(2ms);
  client->Start();
  std::this_thread::sleep_for(50ms);
  EXPECT_FALSE(client->IsConnected());
  EXPECT_FALSE(client->Send("nobody listens"));

  const auto waitFor = [&](bool connected) {
    return test::waitUntil([&] { return client->IsConnected() == connected; });
  };
  // The second round shows that the same client connects again after it has lost a server.
  for (int i = 0; i < 2; ++i) {
    {
      BroadcastServerHost service;
      service.Start("127.0.0.1", std::to_string(kPort));
      ASSERT_TRUE(waitFor(true));
      EXPECT_TRUE(client->Send("hello"));
    }
    EXPECT_TRUE(waitFor(false));
  }
}

TEST(SocketClient, FindsTheServiceAtAnyKindOfAddress) {
  for (const char* address : {"127.0.0.1", "::1", "localhost", ""}) {
    BroadcastServerHost service;
    service.Start(address, std::to_string(kPort));
    const auto client = CreateSocketClient(address, std::to_string(kPort));
    client->SetConnectRetryInterval(2ms);
    client->Start();
    EXPECT_TRUE(test::waitUntil([&] { return client->IsConnected(); })) << address;
  }
}

}  // namespace
}  // namespace vesk
