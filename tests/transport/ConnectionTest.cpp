/*
 * Runs connections over real sockets and checks what arrives, in which order, and how a connection
 * ends. Many tests start a Service, wait until its diary notes the client, and then fetch the
 * server's side of the connection with client(index). The diary's first(n) waits up to 20 seconds
 * and returns everything noted so far, so an exact match also fails on surplus entries. RawClient
 * goes around the library's own client, to send odd frames or to stop reading.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <asio/read.hpp>
#include <asio/write.hpp>
#include <numeric>
#include <thread>

#include "Service.h"
#include "VeskCProtobuf/vesk_message.pb.h"
#include "support/WaitUntil.h"
#include "transport/Envelope.h"
#include "transport/TCPAsioConnection.h"
#include "transport/server/TCPAsioServer.h"

namespace ykt::net {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// A header is 8 bytes: version, type with its low byte first, request id, and payload size with
// its low byte first. frame(1, "one") gives 1, 1, 0, 0, 3, 0, 0, 0 and then the text.
std::string frame(std::uint16_t type, const std::string& payload, std::uint8_t version = 1,
                  std::uint8_t request = 0) {
  const auto size = static_cast<std::uint32_t>(payload.size());
  std::string bytes{char(version), char(type), char(type >> 8), char(request)};
  for (int shift = 0; shift < 32; shift += 8) bytes += char(size >> shift);
  return bytes + payload;
}

/// A peer that writes what it likes.
struct RawClient {
  explicit RawClient(const Service& service) {
    socket.connect((service.directory.path / "service").string());
  }
  void write(const std::string& bytes) { asio::write(socket, asio::buffer(bytes)); }
  std::string read(std::size_t size) {
    std::string bytes(size, '\0');
    asio::error_code end;
    // At the end of the stream the error is swallowed and the result is cut to what came, so an
    // empty string means that the server closed without sending.
    bytes.resize(asio::read(socket, asio::buffer(bytes), end));
    return bytes;
  }

  asio::io_context io;
  asio::local::stream_protocol::socket socket{io};
};

TEST(Connection, AssemblesFramesHoweverTheyArrive) {
  Service service;
  RawClient client(service);
  // The frames of version 2 and of type 9 must vanish without harming the ones behind them; the
  // diary listens to types 1, 2 and 4.
  const std::string stream = frame(1, "one") + frame(2, "") + frame(1, "skipped", 2) + frame(9, "unknown") +
                             frame(4, std::string(20000, 'x'));
  const std::vector<std::string> received{"1:one", "2:", "4:" + std::string(20000, 'x')};

  std::vector<std::string> expected{"client"};
  // The frames start at bytes 0, 11, 19, 34 and 49, so cuts up to 40 split the first three at
  // every place and reach into the fourth header.
  for (std::size_t cut = 0; cut <= 40; ++cut) {
    client.write(stream.substr(0, cut));
    std::this_thread::sleep_for(1ms);
    client.write(stream.substr(cut));
    expected.insert(expected.end(), received.begin(), received.end());
  }
  EXPECT_EQ(service.diary.first(expected.size()), expected);
}

TEST(Connection, EndsWhenAPeerAnnouncesTooMuchOrAReceiverFails) {
  Service service;
  service.diary.react = [](const auto&) { throw std::runtime_error("a receiver's fault"); };
  RawClient greedy(service);
  // A header alone, announcing 4294967295 bytes that never follow. The explicit length 8 keeps the
  // zero bytes in the string.
  greedy.write(std::string("\1\1\0\0\xff\xff\xff\xff", 8));
  EXPECT_EQ(greedy.read(1), "");
  RawClient unlucky(service);
  unlucky.write(frame(1, "a"));
  EXPECT_EQ(unlucky.read(1), "");
  EXPECT_THAT(service.diary.first(5), ElementsAre("client", "lost", "client", "1:a", "lost"));
}

TEST(Connection, AnswersRequests) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  service.diary.client(0)->setRequestHandler(7, &service.diary);

  // The id shares its byte with the 0x80 that marks an answer, so there are at most 128 ids and
  // 300 requests must use some of them again.
  for (int i = 0; i < 300; ++i)  // the ids come round
    ASSERT_EQ(client->requestTimed(7, std::string("ping"), 20s), (DataBuffer{'p', 'i', 'n', 'g', '!'}));
  EXPECT_TRUE(client->requestTimed(8, std::string("nobody handles this"), 20s).empty());

  RawClient raw(service);
  // Type 8 has no handler, yet the peer must hear of it: request 5 comes back as 0x85, which is
  // 0x80 + 5, with type 0xFFFF and no payload.
  raw.write(frame(8, "?", 1, 5));
  EXPECT_EQ(raw.read(8), frame(0xFFFF, "", 1, 0x85));

  // A peer that never answers: the request ends with its time, or with the connection.
  service.diary.first(2);
  const auto server = service.diary.client(1);
  EXPECT_TRUE(server->requestTimed(7, {}, 10ms).empty());
  // Closing has to complete the future with an empty buffer; otherwise get() would wait on for an
  // answer that never comes.
  auto pending = server->request(7, {});
  server->close();
  EXPECT_TRUE(pending.get().empty());
  client->close();
  EXPECT_TRUE(client->request(7, {}).get().empty());
}

TEST(Connection, LetsReceiversComeAndGoInsideTheirCalls) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  Diary second;
  // While "a" is being delivered the diary replaces itself by the second observer, which must hear
  // "b" but not "a" as well.
  service.diary.react = [&](const auto& connection) {
    connection->removeMessageObserver(1, &service.diary);
    connection->addMessageObserver(1, &second);
  };
  second.react = [](const auto& connection) { connection->close(); };

  client->send(1, std::string("a"));
  client->send(1, std::string("b"));
  EXPECT_THAT(second.first(1), ElementsAre("1:b"));
  EXPECT_THAT(service.diary.first(3), ElementsAre("client", "1:a", "lost"));
}

TEST(Connection, MovesTypesToWorkers) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  const auto server = service.diary.client(0);
  std::thread::id worker;
  service.diary.react = [&](const auto&) { worker = std::this_thread::get_id(); };
  server->setDispatchedObserver(1, &service.diary);
  server->setDispatchedRequestHandler(7, &service.diary, &service.diary);

  client->send(1, std::string("a"));
  EXPECT_EQ(client->requestTimed(7, std::string("b"), 20s), (DataBuffer{'b', '!'}));
  server->removeDispatchedObserver(1);
  server->removeMessageType(7);
  EXPECT_EQ(service.diary.first(2).at(1), "1:a");
  // run() executes on the service's io thread, so a different id shows that the message was
  // handled elsewhere.
  EXPECT_NE(worker, service.context->run([] { return std::this_thread::get_id(); }));
}

TEST(Connection, KeepsFramesWholeWhateverTheWayTheyAreSent) {
  // Every message is a run of one byte, led by its length.
  struct Checker : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>&, std::uint16_t, ByteView payload) override {
      std::uint32_t size = 0;
      if (payload.size() >= sizeof size) std::memcpy(&size, payload.data(), sizeof size);
      // For size 512, four bytes of length are followed by 508 bytes of 512 % 251 = 10, so a piece
      // from a frame of another size shows up.
      const bool whole =
          payload.size() == size && std::all_of(payload.begin() + 4, payload.end(),
                                                [&](std::uint8_t byte) { return byte == size % 251; });
      whole ? ++intact : ++broken;
    }
    std::atomic<int> intact{0}, broken{0};
  } checker;

  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  service.diary.client(0)->removeMessageType(1);
  service.diary.client(0)->addMessageObserver(1, &checker);

  constexpr int kThreads = 8, kMessages = 24;
  std::vector<std::thread> senders;
  for (int thread = 0; thread < kThreads; ++thread)
    senders.emplace_back([&, thread] {
      for (int i = 0; i < kMessages; ++i) {
        // Shifts of 0 to 17 give sizes from 8 bytes to 1 MiB, and the offset by thread makes short
        // and long frames compete.
        const std::uint32_t size = 8u << ((thread + i) % 18);
        DataBuffer payload(size, size % 251);
        std::memcpy(payload.data(), &size, sizeof size);
        const bool sent = i % 3 == 0   ? client->send(1, payload)
                          : i % 3 == 1 ? client->sendSync(1, payload)
                                       : client->sendTimed(1, payload, 20s);
        EXPECT_TRUE(sent);
        if (i % 8 == 0) client->requestTimed(7, payload, 20s);
      }
    });
  for (auto& sender : senders) sender.join();
  // send() may return before delivery. Frames keep their order, so once this request is answered
  // the checker has seen every message.
  client->requestTimed(7, {}, 20s);  // behind all the others
  EXPECT_EQ(checker.intact, kThreads * kMessages);
  EXPECT_EQ(checker.broken, 0);
}

TEST(Connection, CarriesALongEnvelopeInOneMessage) {
  struct Parser : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>&, std::uint16_t, ByteView payload) override {
      vesk::Message::LogMessage envelope;
      const bool whole = envelope.ParseFromArray(payload.data(), static_cast<int>(payload.size()));
      // A promise can be set only once, so the envelope must arrive as one message; a failed parse
      // gives 0 rather than leaving the test waiting.
      length.set_value(whole ? envelope.text().size() : 0);
    }
    std::promise<std::size_t> length;
  } parser;

  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  service.diary.client(0)->addMessageObserver(1, &parser);
  service.diary.client(0)->removeMessageObserver(1, &service.diary);
  vesk::Message::LogMessage envelope;
  envelope.set_text(std::string(100000, 'x'));
  EXPECT_TRUE(vesk::SendEnvelope(*client, envelope));
  EXPECT_EQ(parser.length.get_future().get(), 100000u);
}

TEST(Connection, GivesUpOnAPeerThatDoesNotRead) {
  Service service;
  RawClient deaf(service);
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(2);
  const DataBuffer image(400000);

  const auto start = std::chrono::steady_clock::now();
  while (service.diary.client(0)->sendTimed(1, image, 300ms)) continue;
  // The loop ends with the first send that the full socket holds up for its whole 300 ms. That
  // failure also closes the connection.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
  EXPECT_EQ(service.diary.first(3).at(2), "lost");
  EXPECT_FALSE(service.diary.client(0)->isConnected());
  EXPECT_TRUE(service.diary.client(1)->sendTimed(1, image, 20s));

  // Without a deadline, the heap of unsent frames has an end, whatever it is made of.
  std::size_t clients = 2, entries = 3;
  // Once with large payloads and once with bare headers of 8 bytes, since a limit on payload alone
  // would never stop the latter.
  for (const ByteView payload : {ByteView(image), {}}) {
    RawClient lazy(service);
    service.diary.first(++entries);
    const auto connection = service.diary.client(clients++);
    std::size_t sent = 0;
    while (connection->send(1, payload)) sent += sizeof(FrameHeader) + payload.size();
    // Between 6 and 12 MiB must be accepted; at 400008 bytes a frame that means 16 to 31 frames.
    EXPECT_GT(sent, 6 << 20);
    EXPECT_LT(sent, 12 << 20);
    EXPECT_EQ(service.diary.first(++entries).back(), "lost");
  }
}

TEST(Connection, DeliversWhatAPeerHasAskedForBeforeTheEnd) {
  for (const bool server_stops : {false, true}) {
    Service service;
    const auto client = std::make_unique<RawClient>(service);
    service.diary.first(1);
    std::vector<std::string> expected{"client"};
    std::string requests;
    // More than the connection works on at once, so messages are still waiting when the first one
    // brings about the end.
    for (int i = 0; i < 3 * Connection::kMostWork; ++i) {
      requests += frame(1, std::to_string(i));
      expected.push_back("1:" + std::to_string(i));
    }
    expected.push_back("lost");
    std::thread stopper;
    // In one round the client closes its socket, in the other a thread stops the server;
    // joinable() keeps later messages from starting a second stop.
    service.diary.react = [&](const std::shared_ptr<Connection>& connection) {
      if (!server_stops) client->socket.close();
      if (server_stops && !stopper.joinable()) {
        stopper = std::thread([&] { service.server->stop(); });
        std::this_thread::sleep_for(20ms);  // the stop is next
      }
      connection->answer(1, std::string("too late"));
    };
    client->write(requests);
    EXPECT_EQ(service.diary.first(expected.size()), expected);
    // A std::thread destroyed while joinable ends the program, and this one still uses the
    // service.
    if (stopper.joinable()) stopper.join();
  }
}

TEST(Connection, EndsRatherThanSendHalfAFrameWhenMemoryIsShort) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "The sanitizers need memory themselves";
#endif
  Service service;
  RawClient client(service);
  service.diary.first(1);
  const DataBuffer image(4000000);
  rlimit unlimited{};
  getrlimit(RLIMIT_AS, &unlimited);
  // A soft limit of one byte makes new mappings fail while existing memory stays usable; keeping
  // the hard limit allows raising the soft one again.
  const rlimit nothing_more{1, unlimited.rlim_max};
  setrlimit(RLIMIT_AS, &nothing_more);
  const bool sent = service.diary.client(0)->send(1, image);
  setrlimit(RLIMIT_AS, &unlimited);
  EXPECT_FALSE(sent);
  service.diary.client(0)->send(1, image);
  // Part of the frame may have gone out before memory ran short. Whatever followed would be taken
  // for its payload, so the connection ends and the client gets less than one image.
  EXPECT_LT(client.read(2 * image.size()).size(), image.size());
  EXPECT_EQ(service.diary.first(2).back(), "lost");
}

TEST(Connection, TakesLittleMemoryForManyShortFrames) {
  Service service;
  RawClient client(service);
  service.diary.first(1);
  const auto connection = service.diary.client(0);
  std::string frames;
  for (int i = 0; i < 100000; ++i) {
    connection->send(8, {});
    frames += frame(8, "");
  }
  // 100000 frames of 8 bytes are 800000, so the backlog must stay below 16 bytes a frame, which
  // leaves no room for an allocation each.
  EXPECT_LT(connection->backlog().memory, 2 * frames.size());
  EXPECT_TRUE(client.read(frames.size()) == frames);
  EXPECT_TRUE(vesk::test::waitUntil([&] { return connection->backlog().memory == 0; }));
}

TEST(Connection, ReadsNoMoreWhileThereIsMuchWork) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  const auto server = service.diary.client(0);
  std::atomic<int> received{0};
  service.diary.react = [&](const auto& connection) {
    // Marks the message as unfinished until the test calls endWork(1); the connection must stop
    // reading while too many are.
    connection->beginWork(1);
    ++received;
  };

  constexpr int kMessages = 1000, kOneRead = 64;
  for (int i = 0; i < kMessages; ++i) client->send(1, {});
  for (int done = 0; done < kMessages; ++done) {
    ASSERT_TRUE(vesk::test::waitUntil([&] { return received > done; }));
    if (done % 500 == 0) std::this_thread::sleep_for(20ms);
    EXPECT_LE(received - done, Connection::kMostWork + kOneRead);
    server->endWork(1);
  }
}

TEST(Connection, KeepsAClientThatAsksFasterThanItReads) {
  const std::string answer(20000, 'x');  // may still be read when the client has it all
  Service service;
  RawClient client(service);
  service.diary.first(1);
  service.diary.react = [&](const auto& connection) { connection->answer(1, answer); };

  // 1000 answers of 20008 bytes are about 20 MB, more than the 12 MiB before which plain sends are
  // cut off above. Asking too fast must not cost the client its connection.
  constexpr int kRequests = 1000;
  std::string requests;
  for (int i = 0; i < kRequests; ++i) requests += frame(1, "?");
  client.write(requests);
  std::this_thread::sleep_for(100ms);
  for (int i = 0; i < kRequests; ++i) ASSERT_TRUE(client.read(8 + answer.size()) == frame(1, answer)) << i;
}

TEST(Connection, TellsWhatItsPeerHasNotRead) {
  Service service;
  RawClient client(service);
  service.diary.first(1);
  const auto connection = service.diary.client(0);
  EXPECT_TRUE(connection->send(1, std::string("short")));
  EXPECT_EQ(connection->backlog().age, 0ns);

  const DataBuffer image(4000000);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(connection->send(1, image));
  std::this_thread::sleep_for(200ms);
  EXPECT_TRUE(connection->send(1, image));
  const Backlog backlog = connection->backlog();
  // The age is that of the oldest unsent message, here the first image, sent at least 200 ms ago.
  EXPECT_GE(backlog.age, 200ms);
  ASSERT_TRUE(backlog.taken);
  std::this_thread::sleep_for(10ms);
  EXPECT_EQ(connection->backlog().taken, backlog.taken) << "the peer reads nothing";
  client.read(100000);
  EXPECT_NE(connection->backlog().taken, backlog.taken);

  // Brings the total to 4001000 bytes, past the 13 of the short frame and the 4000008 of the first
  // image. The second image, sent at least 200 ms after start, then sets the age.
  client.read(image.size() - 99000);
  const auto sinceStart = [&] { return std::chrono::steady_clock::now() - start; };
  EXPECT_TRUE(vesk::test::waitUntil([&] { return connection->backlog().age <= sinceStart() - 100ms; }))
      << "the second is younger";
  // At 8000000 of 8000029 bytes read, the last 29 fit into the socket, so nothing is left waiting.
  client.read(image.size() - 1000);
  EXPECT_TRUE(vesk::test::waitUntil([&] { return connection->backlog().age == 0ns; }));
}

TEST(Connection, SendsSeveralMessagesWithoutAnyBetween) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  service.diary.first(1);
  std::thread other([&] {
    for (int i = 0; i < 300; ++i) client->send(2, std::string("x"));
  });
  const std::string half(150000, 'a');  // more than the socket takes at once
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(client->sendTogether({{1, half}, {4, half}}));
  other.join();
  const auto entries = service.diary.first(1 + 300 + 40);
  for (std::size_t i = 0; i < entries.size(); ++i)
    if (entries[i][0] == '1') {
      EXPECT_EQ(entries.at(i + 1)[0], '4');
    }
}

TEST(Connection, LetsNobodyWaitForAPeerThatHasLeft) {
  Service service;
  RawClient client(service);
  service.diary.first(1);
  // The receiver blocks in sendSync, which throws on the io thread, so it has to run on a worker.
  service.diary.client(0)->setDispatchedObserver(1, &service.diary);
  service.diary.react = [](const auto& connection) {
    while (connection->sendSync(1, DataBuffer(4000000))) continue;
  };
  client.write(frame(1, "go"));
  service.diary.first(2);
  std::this_thread::sleep_for(100ms);  // until the worker waits
  // Ends the client's sending side while its socket stays open. The server must take that for
  // leaving and wake the worker, whose sendSync then returns false.
  client.socket.shutdown(asio::socket_base::shutdown_send);
  EXPECT_THAT(service.diary.first(3), ElementsAre("client", "1:go", "lost"));
}

TEST(Connection, RefusesToWaitOnTheIoThread) {
  Service service;
  const auto context = startedContext();
  const auto client = service.connect(context);
  // The io thread does the sending, so waiting for it there would never end; both calls throw
  // instead. After close() there is nothing to wait for and the result is false.
  context->run([&] {
    EXPECT_THAT(
        [&] { client->sendTimed(1, {}, 1s); },
        testing::ThrowsMessage<std::runtime_error>("implSendTimed cannot be called from ASIO thread"));
    EXPECT_THAT([&] { client->sendSync(1, {}); },
                testing::ThrowsMessage<std::runtime_error>("implSendSync cannot be called from ASIO thread"));
    client->close();
    EXPECT_FALSE(client->sendTimed(1, {}, 1s));
  });
}

TEST(Connection, ConnectsWhileTheCallerWaits) {
  const auto context = startedContext();
  const auto address =
      *resolveTcpEndpoint(context, "127.0.0.1", static_cast<std::uint16_t>(20000 + getpid() % 10000));
  Diary diary, clientDiary;
  const auto client = std::make_shared<TCPAsioConnection>(context);
  client->addConnectStatusListener(&clientDiary);
  EXPECT_FALSE(client->connectBlocking(address));

  const auto server = std::make_shared<TCPAsioServer>(context, address);
  server->addListener(&diary);
  server->start();
  EXPECT_TRUE(client->connectBlocking(address));
  EXPECT_FALSE(client->connectBlocking(address)) << "connected already";
  EXPECT_TRUE(client->sendSync(1, std::string("hello")));
  EXPECT_THAT(diary.first(2), ElementsAre("client", "1:hello"));
  EXPECT_THAT(clientDiary.first(2), ElementsAre("failed", "connected"));
  client->close();
  server->stop();
}

TEST(Connection, ConnectsAgainWithItsRegistrations) {
  const auto context = startedContext();
  const auto address =
      *resolveTcpEndpoint(context, "127.0.0.1", static_cast<std::uint16_t>(20000 + getpid() % 10000));
  Diary diary, clientDiary;
  const auto client = std::make_shared<TCPAsioConnection>(context);
  client->addConnectStatusListener(&clientDiary);
  client->addMessageObserver(1, &clientDiary);
  EXPECT_EQ(client->describe(), "tcp:unconnected");

  // True means that the attempt has begun; its failure reaches the listener later.
  EXPECT_TRUE(client->connect(address));
  EXPECT_THAT(clientDiary.first(1), ElementsAre("failed"));
  EXPECT_FALSE(client->isConnected());

  const auto server = std::make_shared<TCPAsioServer>(context, address);
  server->addListener(&diary);
  for (std::size_t round = 0; round < 3; ++round) {
    server->start();
    EXPECT_TRUE(client->connect(address));
    EXPECT_FALSE(client->connect(address));
    // Each round adds two entries here, client and lost, and three to the client's diary after its
    // initial failed: in round 1 the waits are for 3, 6 and 7.
    diary.first(2 * round + 1);
    EXPECT_TRUE(diary.client(round)->sendSync(1, std::string("hello")));
    clientDiary.first(3 * round + 3);
    EXPECT_EQ(client->describe(),
              "tcp:" + address.address().to_string() + ":" + std::to_string(address.port()));
    server->stop();
    EXPECT_THAT(diary.first(0), testing::SizeIs(2 * round + 2)) << "the loss is told before stop returns";
    clientDiary.first(3 * round + 4);
  }
  EXPECT_THAT(clientDiary.first(10),
              ElementsAre("failed", "connected", "1:hello", "disconnected", "connected", "1:hello",
                          "disconnected", "connected", "1:hello", "disconnected"));
}

TEST(Connection, LeavesNothingOfAStreamToTheNext) {
  SocketDirectory directory;
  std::filesystem::create_directories(directory.path);
  asio::io_context io;
  asio::local::stream_protocol::acceptor service(io, (directory.path / "service").string());
  const auto context = startedContext();
  const auto client = std::make_shared<LocalAsioConnection>(context);
  Diary diary;
  client->addMessageObserver(1, &diary);
  diary.react = [&, first = true](const auto&) mutable {
    if (!std::exchange(first, false)) return;
    context->post([&] {  // between two parts of the message that is arriving
      client->close();
      client->connect("service");
    });
  };

  client->connect("service");
  auto before = service.accept();
  asio::write(before, asio::buffer(frame(1, "a") + frame(1, std::string(100000, 'x')).substr(0, 2000)));
  auto after = service.accept();
  // The first stream broke off after 2000 of a frame's 100008 bytes. If that frame were kept, "b"
  // would be swallowed as part of the missing 98008.
  asio::write(after, asio::buffer(frame(1, "b")));
  diary.first(2);
  asio::write(after, asio::buffer(frame(1, "c")));
  EXPECT_THAT(diary.first(3), ElementsAre("1:a", "1:b", "1:c"));
  client->close();
}

}  // namespace
}  // namespace ykt::net
