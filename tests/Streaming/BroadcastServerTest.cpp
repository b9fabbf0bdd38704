/*
 * Runs a BroadcastServerHost on a loopback port and checks what real socket clients receive from
 * it. Client queues incoming messages on its socket's thread and hands them out in order through
 * next(); ask() sends a request and takes the next message. Handler answers, declines or throws
 * depending on the request, and two tests bring handlers that block until a promise is fulfilled,
 * which fixes the order of events between threads. Two tests write to a plain socket instead, to
 * control the handshake and the moment of leaving.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <asio/connect.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/read_until.hpp>
#include <asio/streambuf.hpp>
#include <asio/write.hpp>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "ControlClient/SocketClient.h"
#include "DataStructures/TrackingResult.h"
#include "Metrics/StatsCounterSet.h"
#include "Streaming/BroadcastServerHost.h"
#include "Streaming/StreamPayloadEncoder.h"
#include "support/NoThreads.h"
#include "support/WaitUntil.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

/// Every test has a process and so a port of its own.
const std::string kPort = std::to_string(20000 + getpid() % 10000);

/// A client that keeps what it receives until it is asked for it.
class Client {
 public:
  // Returns once the connection stands, so a test may send at once. The handlers are set before
  // Start so that no message can come in without one. EXPECT is used because a fatal assertion
  // can't stand in a constructor.
  Client() {
    const auto note = [this](const std::string& message) {
      // Taken before mutex_, so a test that holds `reads` stops the incoming messages here while
      // next() can still get at the queue.
      const std::lock_guard reading(reads);
      const std::lock_guard lock(mutex_);
      received_.push_back(message);
      arrived_.notify_all();
      return true;
    };
    socket_->SetMessageHandler(note);
    socket_->SetBinaryMessageHandler(note);
    // Short, so that a client that tries before the server listens gets through soon after.
    socket_->SetConnectRetryInterval(2ms);
    socket_->Start();
    EXPECT_TRUE(test::waitUntil([this] { return socket_->IsConnected(); }));
  }

  // A message that fails to come turns into a text after 20 seconds, so the comparison fails and
  // shows it instead of hanging.
  std::string next() {
    std::unique_lock lock(mutex_);
    if (!arrived_.wait_for(lock, 20s, [this] { return !received_.empty(); })) return "nothing arrived";
    std::string message = std::move(received_.front());
    received_.pop_front();
    return message;
  }
  void send(const std::string& request) { socket_->Send(request); }
  // Takes the oldest message in the queue, which is the answer only if nothing else was left there
  // or pushed in between.
  std::string ask(const std::string& request) {
    send(request);
    return next();
  }

  std::mutex reads;  ///< whoever holds it keeps the client from reading

 private:
  std::mutex mutex_;  // guards what was received
  std::condition_variable arrived_;
  std::deque<std::string> received_;
  // Declared last and so destroyed first: its callback uses the mutexes and the queue above.
  const std::unique_ptr<SocketClient> socket_ = CreateSocketClient("127.0.0.1", kPort);
};

struct RunningHost : BroadcastServerHost {
  RunningHost() { Start("127.0.0.1", kPort); }
};

struct Handler : IMessageHandler, IRawMessageHandler {
  std::optional<JsonMessage> HandleMessage(const JsonMessage& request) override {
    // The bytes e2 82 begin a UTF-8 character of three bytes that is cut short, and ff never
    // occurs in UTF-8. The answer has to be valid text nonetheless, with one U+FFFD for each of
    // the three bytes.
    if (request.getType() == "Throw") throw std::runtime_error("no camera \xe2\x82named \xff");
    if (request.getType() == "ThrowPlain") throw std::exception();
    if (request.getType() == "ThrowNumber") throw 5;
    // An empty result tells the host that this handler doesn't know the request; with no other
    // taker the client gets "Unexpected request".
    if (request.getType() != "GetVersion") return std::nullopt;
    JsonMessage answer = request;
    answer.setPayload("6.2.0");
    return answer;
  }
  std::optional<std::string> HandleMessage(const std::string& text) override {
    if (text == "throw") throw std::runtime_error("no camera");
    if (text == "throw a number") throw 5;
    return text == "version" ? std::optional("6.2.0"s) : std::nullopt;
  }
};

TEST(BroadcastServer, AnswersRequests) {
  RunningHost host;
  const auto handler = std::make_shared<Handler>();
  host.AddMessageHandler(handler);
  host.AddRawMessageHandler(handler);
  Client client;

  // JSON requests reach the first HandleMessage, even after a leading space, and plain text the
  // second. A request that nobody takes is sent back with status 1; an error text that it brought
  // along stays, as "mine" does, but its status 7 is replaced.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"type":"GetVersion"})", R"({"payload":"6.2.0","status":0,"type":"GetVersion"})"},
      {R"( {"type":"GetVersion"})", R"({"payload":"6.2.0","status":0,"type":"GetVersion"})"},
      {"version", "6.2.0"},
      {"throw", "Exception occurred during v2 message handling: no camera"},
      {"throw a number", "Unknown Error"},
      {"hello",
       R"({"error":"Failed to parse request: Malformed request, invalid JSON: 'hello'","status":1,"type":"missing"})"},
      {R"({"type":"Other","payload":1})",
       R"({"error":"Unexpected request","payload":1,"status":1,"type":"Other"})"},
      {R"({"type":"Other","status":7,"error":"mine"})", R"({"error":"mine","status":1,"type":"Other"})"},
      {R"({"type":"Throw"})",
       "{\"error\":\"Exception occurred during message handling: no camera \uFFFD\uFFFDnamed "
       "\uFFFD\",\"status\":1,"
       "\"type\":\"Throw\"}"},
      {R"({"type":"ThrowPlain"})",
       R"({"error":"Exception occurred during message handling: Unknown exception","status":1,"type":"ThrowPlain"})"},
      {R"({"type":"ThrowNumber"})", R"({"error":"Unknown Error","status":1,"type":"ThrowNumber"})"},
      {R"({"type":"SubscribePatchData"})",
       R"({"error":"Cannot subscribe to patches because patch streaming is disabled","status":1,"type":"SubscribePatchData"})"},
  };
  for (const auto& [request, answer] : cases) EXPECT_EQ(client.ask(request), answer);

  // The same request that was answered above is now one that nobody takes.
  host.RemoveMessageHandler(handler);
  EXPECT_EQ(client.ask(R"({"type":"GetVersion"})"),
            R"({"error":"Unexpected request","status":1,"type":"GetVersion"})");
}

TEST(BroadcastServer, LetsNobodyWaitForTheRequestsOfOthers) {
  struct : IRawMessageHandler {
    std::optional<std::string> HandleMessage(const std::string& text) override {
      if (text == "wait") {
        // Set before the wait, so a test that sees it knows that a request is being held.
        isWaiting = true;
        resume.wait();
      }
      return text;
    }
    std::atomic<bool> isWaiting{false};
    std::promise<void> signal;
    std::shared_future<void> resume = signal.get_future().share();
  } handler;
  RunningHost host;
  // A shared_ptr without an owner: it points to the local handler but never deletes it. The
  // handler is declared before the host and so outlives it.
  host.AddRawMessageHandler(std::shared_ptr<IRawMessageHandler>(std::shared_ptr<void>(), &handler));
  Client patient, quick;
  // Together with `patient` they hold up 21 requests at once, more than a small pool of shared
  // threads could bear while still answering `quick`.
  std::array<Client, 20> others;
  for (Client& other : others) other.send("wait");
  patient.send("wait");
  patient.send("second");
  ASSERT_TRUE(test::waitUntil([&] { return handler.isWaiting.load(); }));
  EXPECT_EQ(quick.ask("first"), "first");
  EXPECT_EQ(quick.ask("again"), "again");
  EXPECT_TRUE(host.IsAnswering());
  handler.signal.set_value();
  EXPECT_EQ(patient.next(), "wait");
  // Sent while "wait" was still held, it comes after it: requests of one client are answered in
  // their order.
  EXPECT_EQ(patient.next(), "second");
  EXPECT_EQ(patient.ask("third"), "third");
  for (Client& other : others) EXPECT_EQ(other.next(), "wait");

  handler.isWaiting = false;
  // A promise can be fulfilled only once and its future stays ready, so holding another request
  // takes a new pair. All 21 held requests have been answered by now, so no thread is still
  // looking at the old one.
  handler.signal = {};
  handler.resume = handler.signal.get_future().share();
  patient.send("wait");
  ASSERT_TRUE(test::waitUntil([&] { return handler.isWaiting.load(); }));
  // Stop returns although a request is still held, and the host goes on reporting that it is
  // answering.
  host.Stop();
  EXPECT_TRUE(host.IsAnswering());
  // Lets the held request go on while the handler that it runs in still exists.
  handler.signal.set_value();
}

// Ends after a header and not with the blank line that closes a request, so that a test can append
// more headers, such as Origin.
const std::string kUpgrade =
    "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n";

TEST(BroadcastServer, DoesWhatAClientHasAskedForBeforeItLeft) {
  struct : IRawMessageHandler {
    std::optional<std::string> HandleMessage(const std::string& text) override {
      {
        // Released before the wait below; otherwise all() would block while "a" is held.
        const std::lock_guard lock(mutex);
        requests += text;
      }
      if (text == "a") mayGoOn.wait();
      return text;
    }
    std::string all() {
      const std::lock_guard lock(mutex);
      return requests;
    }
    std::mutex mutex;
    std::string requests;  // guarded by mutex
    std::promise<void> signal;
    std::shared_future<void> mayGoOn = signal.get_future().share();
  } handler;
  RunningHost host;
  host.AddRawMessageHandler(std::shared_ptr<IRawMessageHandler>(std::shared_ptr<void>(), &handler));
  // The plain socket below connects once and doesn't retry; this client's constructor returns only
  // when the server is listening.
  Client waitsForTheServer;
  {
    asio::io_context context;
    asio::ip::tcp::socket socket(context);
    socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(std::stoi(kPort))});
    socket.set_option(asio::ip::tcp::no_delay(true));  // or what waits here would be lost with it
    // A final text frame, masked as clients have to send it, with a payload of one byte. The s
    // suffix keeps the zero bytes, at which a plain literal would end.
    const auto frame = [](char text) { return "\x81\x81\0\0\0\0"s + text; };
    // The first frame goes out with the handshake, without waiting for the reply to it.
    asio::write(socket,
                asio::buffer("GET / HTTP/1.1\r\nHost: localhost\r\n" + kUpgrade + "\r\n" + frame('a')));
    // Makes sure that "a" is held, so that b, c and d come in behind a request in progress.
    ASSERT_TRUE(test::waitUntil([&] { return handler.all() == "a"; }));
    for (const char text : {'b', 'c', 'd'}) asio::write(socket, asio::buffer(frame(text)));
  }  // without a look at the answers
  // Only now, with the socket closed, may "a" finish; the three after it must still be handled, in
  // order.
  handler.signal.set_value();
  EXPECT_TRUE(test::waitUntil([&] { return handler.all() == "abcd"; })) << handler.all();
}

/// Asks for a websocket, or for a page when `upgrade` is empty, and returns the status.
int statusOf(const std::string& upgrade) {
  asio::io_context context;
  asio::ip::tcp::socket socket(context);
  socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(std::stoi(kPort))});
  asio::write(socket, asio::buffer("GET / HTTP/1.1\r\nHost: localhost\r\n" + upgrade + "\r\n"));
  asio::streambuf answer;
  asio::read_until(socket, answer, "\r\n");
  std::string protocol;
  int status = 0;
  // From a first line like "HTTP/1.1 403 Forbidden" the first word goes to `protocol` and 403 to
  // `status`. If no number follows, the result is 0.
  std::istream(&answer) >> protocol >> status;
  return status;
}

TEST(BroadcastServer, RefusesWebPagesFromElsewhere) {
  RunningHost host;
  Client waitsForTheServer;
  EXPECT_EQ(statusOf(""), 403);

  // Without an Origin header, as from a program that is no browser, the connection is accepted.
  EXPECT_EQ(statusOf(kUpgrade), 101);
  // Scheme and port don't matter, but the host must be a loopback name as a whole: one that merely
  // begins like it is refused. So is 2130706433, which is 127 * 2^24 + 1, the loopback address
  // written as one number.
  const std::pair<const char*, int> origins[] = {
      {"http://localhost", 101},        {"https://127.0.0.1:8443", 101},
      {"http://[::1]:80", 101},         {"null", 403},
      {"https://example.com", 403},     {"http://localhost.example.com", 403},
      {"http://127.0.0.1.nip.io", 403}, {"http://2130706433", 403},
  };
  for (const auto& [origin, status] : origins) {
    EXPECT_EQ(statusOf(kUpgrade + "Origin: " + origin + "\r\n"), status) << origin;
  }
}

TEST(BroadcastServer, PushesWhatClientsSubscribedTo) {
  RunningHost host;
  Client viewer, monitor;
  EXPECT_FALSE(host.GetImageStreaming()->HasImageSubscribers());
  EXPECT_EQ(viewer.ask(R"({"type":"SubscribeImageStreaming"})"),
            R"({"status":0,"type":"SubscribeImageStreaming"})");
  EXPECT_TRUE(host.GetImageStreaming()->HasImageSubscribers());
  EXPECT_EQ(monitor.ask(R"({"type":"SubscribeFrameMetrics"})"),
            R"({"status":0,"type":"SubscribeFrameMetrics"})");

  const uint8_t pixels[] = {1, 2, 3, 4, 5, 6};
  host.GetImageStreaming()->SendTrackingImage(3, 2, pixels);
  // One byte for the kind, 1, then the width 3 and the height 2 in four bytes each, highest byte
  // first, then the pixels row by row.
  EXPECT_EQ(viewer.next(), "\1\0\0\0\3\0\0\0\2\1\2\3\4\5\6"s);

  host.SetImageScalingEnabled(true);
  // The factors are powers of two: 640 is halved once to 320, 12800 five times to 400, which makes
  // 1/32 = 0.03125, and 400 stays. Floats hold such values exactly, so they can be compared with
  // ==.
  const std::tuple<cv::Size, cv::Size, float> scales[] = {
      {{640, 240}, {320, 120}, 0.5f}, {{400, 100}, {400, 100}, 1}, {{12800, 3200}, {400, 100}, 0.03125f}};
  for (const auto& [size, scaled, factor] : scales) {
    host.GetImageStreaming()->SendTrackingImage(cv::Mat(size, CV_8U, cv::Scalar(7)));
    EXPECT_EQ(viewer.next(), StreamPayloadEncoder::image(cv::Mat(scaled, CV_8U, cv::Scalar(7))));
    EXPECT_EQ(host.GetImageScaleFactor(), factor);
  }
  host.SetImageScalingEnabled(false);
  // The factor is 1 again as soon as scaling is off, without another image being sent.
  EXPECT_EQ(host.GetImageScaleFactor(), 1);

  // These counters belong to the process and not to the host. The sender reads them by name: 11
  // turns up as tracking_latency and 12 as tracking_model_duration.
  StatsCounterSet::instance().counter("tracking::latency") = 11;
  StatsCounterSet::instance().counter("evaluator::duration") = 12;
  TrackingResult result;
  result.event().tracking_frame_id = -3;
  result.event().frame_rate = 89.5;
  host.GetFrameMetricsSender()->SendFrameMetrics(result);
  // `monitor` did not subscribe to images, so none of those sent above lies before this message.
  EXPECT_EQ(monitor.next(),
            R"({"status":0,"type":"FrameMetrics","value":{"tracking_dropped_frame":0,"tracking_frame_id":-3,)"
            R"("tracking_frame_timestamp":0,"tracking_framerate":89.500000,"tracking_input_latency":0,)"
            R"("tracking_latency":11,"tracking_model_duration":12,"tracking_processed_frame":0}})");

  // Poses and notifications reach both clients, though neither has subscribed to them.
  const float pose[] = {1, -2};
  host.GetHandPoseStreaming()->SendHandPoseData(pose, 2);
  host.GetNotificationSender()->SendNotification("Updating a/b", false);
  host.GetNotificationSender()->SendNotification("Failed", true);
  for (Client* client : {&viewer, &monitor}) {
    // Kind 3, the count 2 in four bytes, then the floats with the highest byte first: 1 is
    // 3f800000 and -2 is c0000000.
    EXPECT_EQ(client->next(), "\3\0\0\0\2\x3f\x80\0\0\xc0\0\0\0"s);
    EXPECT_EQ(client->next(), R"({"payload":"Updating a\/b","status":0,"type":"Notification"})");
    EXPECT_EQ(client->next(), R"({"error":"Failed","payload":"Failed","status":1,"type":"Notification"})");
  }
}

TEST(BroadcastServer, SkipsClientsThatDoNotRead) {
  RunningHost host;
  Client slow, fast;
  for (Client* client : {&slow, &fast}) client->ask(R"({"type":"SubscribeImageStreaming"})");

  // Keeps the slow client's callback from returning, so it takes nothing in while the images are
  // sent.
  std::unique_lock pause(slow.reads);
  // A million pixels of one byte each, so the hundred frames come to about 100 MB.
  cv::Mat image(1000, 1000, CV_8U, cv::Scalar(0));
  for (int frame = 0; frame < 100; ++frame) {
    image.at<uint8_t>(0, 0) = frame;
    host.GetImageStreaming()->SendTrackingImage(image);
    // The pixels begin after a header of 9 bytes. Waiting for each frame before sending the next
    // lets the fast client keep up, and it must not miss one.
    ASSERT_EQ(fast.next().substr(9, 1)[0], frame);
  }
  host.GetNotificationSender()->SendNotification("end", false);
  pause.unlock();

  // Counts up to the notification, which begins with a brace and not with the byte 1. The loop
  // also ends if nothing comes, since "nothing arrived" doesn't begin with 1 either.
  int images = 0;
  while (slow.next()[0] == 1) ++images;
  EXPECT_LT(images, 50);
}

TEST(BroadcastServer, EncodesImagesAndPatches) {
  const cv::Mat wide = (cv::Mat_<uint8_t>(2, 3) << 1, 2, 3, 4, 5, 6);
  // A view of two columns in rows of three: its rows aren't adjacent in memory, so the encoder has
  // to go row by row and leave out 1 and 4.
  EXPECT_EQ(StreamPayloadEncoder::image(wide.colRange(1, 3)), "\1\0\0\0\2\0\0\0\2\2\3\5\6"s);

  const float values[] = {0, 60, 20, 80, 40, 100, 255, 10, 5, 15, 25, 35};  // two rows of three pairs
  // The smallest value is 0 and the largest 255, and the numbers come out unchanged. The first
  // halves of the pairs, 0 20 40 255 5 25, go ahead of the second halves; in each group positions
  // 0, 2, 4 come before 1, 3, 5, hence 0 40 5 20 255 25.
  EXPECT_EQ(StreamPayloadEncoder::patch(2, 3, 2, values, 9),
            "\2\x09\0\0\0\2\0\0\0\3\0\0\0\2\x00\x28\x05\x14\xff\x19\x3c\x64\x0f\x50\x0a\x23"s);
  // There is no range between smallest and largest here, and the 5 comes out as 0.
  const float equal[] = {5};
  EXPECT_EQ(StreamPayloadEncoder::patch(1, 1, 1, equal, 1), "\2\1\0\0\0\1\0\0\0\1\0\0\0\1\0"s);
}

TEST(BroadcastServerHost, IsFoundWhileItLivesAndSurvivesABusyPort) {
  EXPECT_EQ(BroadcastServerHost::Instance(), nullptr);
  std::shared_ptr<INotificationSender> sender;
  {
    RunningHost first;
    EXPECT_EQ(BroadcastServerHost::Instance(), &first);
    first.Start("127.0.0.1", "1");  // too late
    // Connects to kPort, which shows that the second Start didn't move the server.
    Client client;
    first.Stop();
    first.Stop();
    // Kept beyond the life of the host; using it afterwards must do no harm.
    sender = first.GetNotificationSender();
  }
  EXPECT_EQ(BroadcastServerHost::Instance(), nullptr);
  sender->SendNotification("to nobody", false);

  RunningHost second;  // on the same port, though the first server is still there
  Client client;
  BroadcastServerHost third;
  third.Start("127.0.0.1", kPort);
  third.GetNotificationSender()->SendNotification("to nobody", false);
  std::this_thread::sleep_for(100ms);  // until it has tried
  // Frees the port, so the client below can only be answered by `third`.
  second.Stop();
  EXPECT_EQ(Client().ask(R"({"type":"SubscribeFrameMetrics"})"),
            R"({"status":0,"type":"SubscribeFrameMetrics"})")
      << "it goes on trying";
}

TEST(BroadcastServerHost, FailsWhenThreadsAreMissing) {
  // Lets three threads start and makes the next attempt fail, in the middle of the host's
  // constructor.
  threads_left = 3;
  EXPECT_THROW(BroadcastServerHost(), std::system_error);  // and doesn't wait for those three
  threads_left = 1000000;
}

TEST(BroadcastServer, ServesThreadsThatComeAndGo) {
  auto host = std::make_unique<RunningHost>();
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    // The lambda holds the senders and not the host, so that the threads can go on sending after
    // the host is gone.
    threads.emplace_back([images = host->GetImageStreaming(), poses = host->GetHandPoseStreaming(),
                          metrics = host->GetFrameMetricsSender(),
                          notifications = host->GetNotificationSender()] {
      const cv::Mat image(240, 640, CV_8U, cv::Scalar(1));
      const float pose = 1;
      for (int frame = 0; frame < 300; ++frame) {
        images->SendTrackingImage(image);
        poses->SendHandPoseData(&pose, 1);
        metrics->SendFrameMetrics({});
        notifications->SendNotification("frame", false);
        std::this_thread::sleep_for(100us);
      }
    });
  }
  for (int i = 0; i < 3; ++i) {
    Client client;
    // The answers aren't compared, because poses and notifications from the threads may come
    // before them.
    client.ask(R"({"type":"SubscribeImageStreaming"})");
    client.ask(R"({"type":"SubscribeFrameMetrics"})");
    const auto handler = std::make_shared<Handler>();
    host->AddMessageHandler(handler);
    host->SetImageScalingEnabled(i % 2);
    host->RemoveMessageHandler(handler);
  }
  // With 300 rounds of at least 100 microseconds each, the threads may well be sending still; they
  // are joined only afterwards.
  host.reset();
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace vesk
