/*
 * Checks where local sockets live, who may take over a server's path, which client events a server
 * reports across starts, stops and release, and how the context behind them runs tasks and ends
 * waits.
 */
#include <gmock/gmock.h>

#include "Service.h"
#include "transport/LocalSocketPaths.h"

namespace ykt::net {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

TEST(LocalSocketPaths, StayInsideTheirDirectories) {
  setenv("XDG_RUNTIME_DIR", "/run/user/1000", 1);
  unsetenv("VESK_SOCKET_DIRECTORY");
  // Slashes in the name turn into backslashes, so "../a/b" stays a single file name.
  // VESK_SOCKET_DIRECTORY, when set, replaces both directories.
  EXPECT_THAT(localSocketPaths("../a/b"),
              testing::ElementsAre("/run/vesk/..\\a\\b", "/run/user/1000/vesk/..\\a\\b"));
  setenv("VESK_SOCKET_DIRECTORY", "/srv", 1);
  EXPECT_THAT(localSocketPaths("a"), testing::ElementsAre("/srv/a"));
  // "/srv/" and 103 characters make 108, one more than a Linux socket address holds beside its
  // final zero.
  for (const std::string& name : {std::string(), std::string("."), std::string(".."), std::string(103, 'x')})
    EXPECT_THROW(localSocketPaths(name), std::invalid_argument) << name;
}

TEST(LocalAsioServer, TakesOverWhatADeadServerLeftButNotALivingOne) {
  SocketDirectory directory;
  const fs::path socket = directory.path / "service";
  const auto context = startedContext();
  const auto make = [&] { return std::make_shared<LocalAsioServer>(context, "service", true); };
  const auto first = make();
  first->start();
  EXPECT_EQ(fs::status(directory.path).permissions(), fs::perms(0755));
  EXPECT_EQ(fs::status(socket).permissions(), fs::perms(0666));
  EXPECT_THROW(make()->start(), std::system_error);

  // stop() removes the socket file, so it is moved aside and put back: a file on which nobody
  // listens any more.
  fs::rename(socket, directory.path / "kept");
  first->stop();
  fs::rename(directory.path / "kept", socket);  // as after a crash
  const auto second = make();
  second->start();
  second->stop();
  EXPECT_FALSE(fs::exists(socket));

  fs::permissions(directory.path, fs::perms(0777));
  EXPECT_THROW(second->start(), std::system_error) << "anybody could replace the socket";
}

TEST(Server, HearsOfEveryClientThroughStartsAndStops) {
  Service service;
  const auto context = startedContext();
  std::size_t entries = 0;
  for (int round = 0; round < 50; ++round) {
    std::vector<std::shared_ptr<Connection>> clients;
    for (int i = 0; i < 4; ++i) clients.push_back(service.connect(context));
    service.diary.first(entries += 4);
    clients[0]->close();
    service.server->stop();
    // Four losses a round, one from the client's own close and three from the stop. The equal size
    // also rules out a loss told twice; 50 rounds end at 400 entries.
    EXPECT_EQ(service.diary.first(entries += 4).size(), entries);
    service.server->start();
  }
  EXPECT_FALSE(service.server->addListener(&service.diary));
  EXPECT_TRUE(service.server->removeListener(&service.diary));
}

TEST(Server, TellsOfItsClientsWhenItIsReleased) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  // Lets go of the server without stop(); the loss still has to be told.
  service.server.reset();
  EXPECT_THAT(service.diary.first(2), testing::ElementsAre("client", "lost"));
}

TEST(AsioContext, RunsTasksInEveryState) {
  AsioContext context;
  const auto thread = [&] { return context.run([] { return std::this_thread::get_id(); }); };
  for (int round = 0; round < 3; ++round) {
    // Without a running io thread, run() executes the task on the caller's; later rounds check
    // this again after a stop.
    EXPECT_EQ(thread(), std::this_thread::get_id());
    EXPECT_TRUE(context.start());
    EXPECT_FALSE(context.start());
    EXPECT_NE(thread(), std::this_thread::get_id());
    // An exception from a posted task has no caller to reach and must not end the thread; run()
    // passes its own on.
    context.post([] { throw std::runtime_error("lost"); });
    EXPECT_THROW(context.run([]() -> int { throw std::out_of_range("found"); }), std::out_of_range);
    bool ended = false;
    // stop() must also finish what a running task posts, so ended can be read right after it.
    context.post([&] {
      std::this_thread::sleep_for(10ms);  // the stop waits already
      asio::post(context.ioContext(), [&] { ended = true; });
    });
    EXPECT_TRUE(context.stop());
    EXPECT_TRUE(ended);
    EXPECT_FALSE(context.stop());
  }
}

TEST(AsioContext, WakesASenderWhenItStops) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  // With the server's io thread asleep, the client's sends fill the socket and wait up to 100 s;
  // stopping the client's context must end that wait long before.
  service.diary.react = [](const auto&) { std::this_thread::sleep_for(1s); };  // the server does not read
  std::thread stopper([&] {
    std::this_thread::sleep_for(200ms);
    context->stop();
  });
  const DataBuffer message(1 << 20);
  const auto start = std::chrono::steady_clock::now();
  while (client->sendTimed(1, message, 100s)) continue;
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
  stopper.join();
  client->close();
  context->start();  // lets go of what was pending
}

}  // namespace
}  // namespace ykt::net
