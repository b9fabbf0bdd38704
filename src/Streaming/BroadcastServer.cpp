/*
 * Answers websocket requests and pushes encoded data, with all connections handled on the thread
 * inside `run`. A client's text waits in its connection's queue, is answered on a request thread
 * by raw handlers, built-in subscriptions or JSON handlers, and comes back through `asio::post` to
 * be sent before the next one begins. Producers encode on their own threads and post the result to
 * that same thread, which sends it to the audience. Connection sets and request queues therefore
 * need no lock; the atomic counters in `Audience` let a producer see beforehand whether encoding
 * is worthwhile.
 */
#include "Streaming/BroadcastServer.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <exception>
#include <opencv2/imgproc.hpp>
#include <string_view>
#include <system_error>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>
#include <websocketpp/utf8_validator.hpp>

#include "DataStructures/TrackingResult.h"
#include "Metrics/StatsCounterSet.h"
#include "Streaming/StreamPayloadEncoder.h"
#include "log/Log.h"
#include "platform/CloseOnExec.h"
#include "platform/FileDescriptor.h"
#include "utility/Json.h"

namespace vesk {

namespace {

using AsioConfig = websocketpp::config::asio;

/// A client may ask for something and leave at once. The library would end its connection when an answer
/// can't be written, with all that hasn't been read yet. Here it waits on for that answer, and only the
/// reader ends the connection.
class Transport : public websocketpp::transport::asio::connection<AsioConfig::transport_config> {
 public:
  using connection::connection;

 protected:
  using connection::async_write;
  void async_write(const std::vector<websocketpp::transport::buffer>& frames,
                   websocketpp::transport::write_handler done) {
    // After a failed write `done` isn't called, so the library believes the write is still under
    // way. Later messages queue up behind it and count towards the buffered amount.
    connection::async_write(frames, [done = std::move(done)](const std::error_code& error) {
      if (!error) done(error);
    });
  }
};

struct ServerConfig : AsioConfig {
  // The library finds its connection type through this nested name, not through a virtual call.
  // Without it, `Transport::async_write` would never run.
  struct transport_type : AsioConfig::transport_type {
    using transport_con_type = Transport;
  };
  /// What each connection also has; touched on the server's thread only.
  struct connection_base {
    std::deque<std::string> requests{};  ///< that aren't answered yet, the first of them in hand
  };
};

}  // namespace

struct broadcast_server::Endpoint : websocketpp::server<ServerConfig> {
  /// Accepts one client after the other. Unlike the library's own loop, it rests after an error, and when
  /// descriptors run out.
  void acceptNext() {
    const connection_ptr client = get_connection();
    async_accept(client, [this, client](std::error_code error) {
      // Scarcity is checked once the socket is open and then takes the same path as a failed
      // accept: the client is dropped and the loop rests.
      if (!error && platform::DescriptorsAreScarce(client->get_raw_socket().native_handle()))
        error = std::make_error_code(std::errc::too_many_files_open);
      if (!error) {
        client->start();
        acceptNext();
      } else {
        client->terminate(error);
        // A lasting error would make the next accept fail at once, too; the pause of 100 ms keeps
        // this thread from spinning and leaves it time for the open connections.
        set_timer(100, [this](const std::error_code&) { acceptNext(); });
      }
    });
  }
};

namespace {

namespace opcode = websocketpp::frame::opcode;
using websocketpp::http::status_code::forbidden;

constexpr int kMostPending = 4;          ///< messages of a kind that may wait for the server's thread
constexpr size_t kMostUnsent = 4 << 20;  ///< bytes that a slow client may leave unread
// Beyond these 16 MiB the connection is ended, whereas beyond `kMostUnsent` a pushed message is
// merely skipped.
constexpr size_t kMostUnreadAnswers = 16 << 20;
constexpr size_t kLongRequest = 4 << 10;   ///< bytes
constexpr long kRetryDelay = 3000;         ///< milliseconds until a port that is taken is tried again
constexpr float kLargestScaledSize = 200;  ///< pixels

/// The channel shows camera images and needs no login, so a browser may use it only for pages of this
/// machine. Browsers name the page's origin; other programs send none.
bool isWelcome(std::string_view origin) {
  // Browsers send this word for pages whose origin they keep to themselves, such as sandboxed
  // frames, so it tells nothing about where the page came from.
  if (origin == "null") return false;
  const auto removePrefix = [&](std::string_view prefix) {
    if (origin.substr(0, prefix.size()) != prefix) return false;
    origin.remove_prefix(prefix.size());
    return true;
  };
  // A matching scheme is cut off, which leaves the host in front for the loop below. An empty
  // origin has neither prefix and passes here.
  if (!removePrefix("http://") && !removePrefix("https://")) return true;
  for (const std::string_view host : {"localhost", "127.0.0.1", "[::1]"}) {
    // The host must end where the name does: "localhost:8080" leaves ":8080" and is welcome,
    // "localhosting" leaves "ing" and is refused.
    if (removePrefix(host)) return origin.empty() || origin.front() == ':';
  }
  return false;
}

/// The text with what is not UTF-8 replaced: a websocket carries no other text.
std::string withValidUtf8(const std::string& text) {
  std::string valid;
  size_t start = 0;  // of the current character
  websocketpp::utf8_validator::validator validator;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!validator.consume(text[i])) {
      valid += "\uFFFD";
      // The loop's own step then leads to the new `start`. For the bytes 61 C3 28, the 28 fails
      // after C3: C3 is replaced, and 28 is read again as the start of a character and kept. As
      // `start` grows each time, the loop ends.
      i = start++;  // the bytes behind the first may begin another character
      validator.reset();
    } else if (validator.complete()) {
      valid.append(text, start, i + 1 - start);
      start = i + 1;
    }
  }
  // The text broke off within a character; the whole rest becomes one replacement, however many
  // bytes it has.
  if (start < text.size()) valid += "\uFFFD";
  return valid;
}

/// The type of a request, or the name of a plain-text command. To read long ones takes long, so they are a
/// kind of their own.
std::string kindOf(const std::string& request) {
  // This runs on the server's thread, so the limit also bounds the parsing done there: 4096 bytes
  // are still parsed, 4097 are not.
  if (request.size() > kLongRequest) return "long";
  try {
    return JsonMessage::parse(request).getType();
  } catch (const std::exception&) {
    // Without a colon, `find` gives `npos` and the whole text is the kind.
    return request.substr(0, request.find(':'));
  }
}

std::string describe(const std::exception& error) {
  const std::string text = error.what();
  // Some standard libraries give this text for an exception without a message of its own.
  return text == "std::exception" ? "Unknown exception" : text;
}

std::string describe(const std::error_code& error) {
  // Gives category and number, not the message: a client cut off for unread answers appears as
  // "generic:105" on Linux.
  return fmt::format("{}:{}", error.category().name(), error.value());
}

// Acceptors and client sockets share no base class but both have `io_control`, hence the template.
// A failure is returned, not thrown.
template <typename Socket>
std::error_code closeOnExec(Socket& socket) {
  platform::CloseOnExec command;
  std::error_code error;
  return socket.io_control(command, error);
}

/// By how much to shrink an image of two cameras side by side: to half, a quarter and so on.
float scaleFactorOf(const cv::Mat& image) {
  // For 1280x480, one camera's half is 640 wide, so the ratio is 200 / 640 = 0.3125. The factors 1
  // and 0.5 are too large, 0.25 fits, and the image becomes 320x120.
  const float ratio = kLargestScaledSize / std::max(image.cols / 2, image.rows);
  for (const float factor : {1.0f, 0.5f, 0.25f, 0.125f, 0.0625f}) {
    if (factor <= ratio) return factor;
  }
  // Reached when the longer side exceeds 3200 pixels; the exact ratio then takes the place of a
  // power of two.
  return ratio;
}

}  // namespace

// `size` mirrors the set for the producers, who may not touch the set itself. Connections compare
// by owner, so one that subscribes twice is held once and can still be found when it has expired.
void broadcast_server::Audience::add(const Connection& connection) {
  connections.insert(connection);
  size = connections.size();
}

void broadcast_server::Audience::remove(const Connection& connection) {
  connections.erase(connection);
  size = connections.size();
}

// This is a check, not a reservation: two producers that both see 3 pending may bring it to 5.
bool broadcast_server::Audience::isWaiting() const { return size != 0 && pending < kMostPending; }

broadcast_server::broadcast_server() : endpoint_(std::make_unique<Endpoint>()) {
  Endpoint& endpoint = *endpoint_;
  endpoint.clear_access_channels(websocketpp::log::alevel::all);
  endpoint.set_access_channels(websocketpp::log::alevel::fail);
  endpoint.clear_error_channels(websocketpp::log::elevel::all);
  endpoint.set_error_channels(websocketpp::log::elevel::warn);
  // Creates the queue that timers and `asio::post` use. What is pushed before `run` waits in it
  // and counts as pending.
  endpoint.init_asio();
  endpoint.set_reuse_addr(true);
  // An error returned from here makes `listen` fail, and the attempt is then repeated like any
  // other.
  endpoint.set_tcp_pre_bind_handler([](const auto& acceptor) { return closeOnExec(*acceptor); });
  endpoint.set_tcp_pre_init_handler([this](const Connection& client) {
    auto& socket = endpoint_->get_con_from_hdl(client)->get_raw_socket();
    closeOnExec(socket);
    std::error_code ignored;                                    // it may have gone already
    socket.set_option(asio::ip::tcp::no_delay(true), ignored);  // an answer doesn't wait for what went before
  });

  // Runs before the handshake is answered; on false the library refuses the client with the status
  // set here.
  endpoint.set_validate_handler([this](const Connection& client) {
    const auto connection = endpoint_->get_con_from_hdl(client);
    const bool welcome = isWelcome(connection->get_origin());
    if (!welcome) connection->set_status(forbidden);
    return welcome;
  });
  endpoint.set_http_handler(
      [this](const Connection& client) { endpoint_->get_con_from_hdl(client)->set_status(forbidden); });
  endpoint.set_open_handler([this](const Connection& client) {
    handPoses_.add(client);
    notifications_.add(client);
  });
  // Covers all audiences, since erasing an absent client does no harm. One left out would keep a
  // dead connection in its `size`, and producers would go on encoding for nobody.
  endpoint.set_close_handler([this](const Connection& client) {
    for (Audience* audience : {&images_, &patches_, &handPoses_, &notifications_, &frameMetrics_}) {
      audience->remove(client);
    }
  });
  endpoint.set_message_handler([this](const Connection& client, const Endpoint::message_ptr& message) {
    on_message(client, message->get_payload());
  });
}

// Defaulted here because `unique_ptr` needs the complete `Endpoint` to delete it.
broadcast_server::~broadcast_server() = default;

void broadcast_server::run(const std::string& address, const std::string& port) {
  // The empty last problem lets the first failure be logged. A failed attempt leaves a timer
  // behind, which keeps `run` from returning for lack of work.
  listen(address, port, {});
  endpoint_->run();
  std::error_code ignored;
  endpoint_->stop_listening(ignored);  // producers may hold this object for longer than another server waits
}

void broadcast_server::listen(const std::string& address, const std::string& port,
                              const std::string& lastProblem) {
  std::string problem;
  try {
    endpoint_->listen(address, port);
    return endpoint_->acceptNext();
  } catch (const std::exception& error) {
    problem = error.what();
  }
  // The same problem is logged once, not every three seconds; a different one is logged anew.
  if (problem != lastProblem)
    VESK_LOG_ERROR(console, "The telemetry server can't listen on {}:{} and goes on trying: {}", address,
                   port, problem);
  // Captures copies, for the references are gone when the timer fires. The current problem goes
  // along as the next attempt's last one.
  endpoint_->set_timer(kRetryDelay, [=](const std::error_code& stopped) {
    if (!stopped) listen(address, port, problem);
  });
}

// Ends the loop without closing handshakes. Called before `run` has begun, it still counts: `run`
// then returns at once.
void broadcast_server::stop() { endpoint_->stop(); }

void broadcast_server::on_message(const Connection& client, const std::string& text) {
  VESK_LOG_DEBUG(console, "Message received from client: {}", text);
  const auto connection = endpoint_->get_con_from_hdl(client);
  connection->requests.push_back(text);
  // One read can bring several messages, so more may arrive after the pause. They wait here until
  // `endRequest` reaches them.
  if (connection->requests.size() > 1) return;
  connection->handle_pause_reading();  // at once, unlike `pause_reading`: no further read begins
  beginRequest(client);
}

/// While nothing is read from a connection, only its request holds it.
void broadcast_server::beginRequest(const Connection& client) {
  const auto connection = endpoint_->get_con_from_hdl(client);
  const std::string& next = connection->requests.front();
  // The text is copied because the queue belongs to the server's thread while the handler works on
  // another.
  requestThreads_.post(kindOf(next), [this, connection, text = next]() mutable {
    // The captures are evaluated before the post, so `answer(text)` runs on the request thread and
    // `endRequest` on the server's. Moving the connection leaves the request thread no hold on it.
    asio::post(endpoint_->get_io_service(), [this, connection = std::move(connection),
                                             answer = answer(text)] { endRequest(connection, answer); });
  });
}

/// What a client has asked for before it left is done all the same.
void broadcast_server::endRequest(const Connection& client, const Answer& answer) {
  const auto connection = endpoint_->get_con_from_hdl(client);
  // The close handler has already run for a client that is gone; subscribing it now would leave an
  // entry that nothing removes.
  const bool isOpen = connection->get_state() == websocketpp::session::state::open;
  if (isOpen) {
    if (answer.subscription != nullptr) answer.subscription->add(client);
    send_message(client, answer.text);
  }
  // The request stays at the front until now, which is how `on_message` knows that one is in hand.
  // Reading resumes once the queue is empty, so a client can't pile up requests without end.
  connection->requests.pop_front();
  if (!connection->requests.empty()) return beginRequest(client);
  if (isOpen) connection->handle_resume_reading();
}

broadcast_server::Answer broadcast_server::answer(const std::string& text) {
  // Text that begins with a brace skips the raw handlers. Other text that none of them answers is
  // still tried as a JSON request.
  if (text.empty() || text.front() != '{') {
    if (auto answer = answerCommand(text)) return {*std::move(answer)};
  }
  Answer answer;
  answer.text = answerRequest(text, answer.subscription).toString();
  return answer;
}

std::optional<std::string> broadcast_server::answerCommand(const std::string& text) {
  // An exception that escaped would keep `endRequest` from being posted, and the client would
  // never be read again. So it becomes the answer.
  try {
    for (const auto& handler : rawHandlers_.copy()) {
      if (auto answer = handler->HandleMessage(text)) return answer;
    }
  } catch (const std::exception& error) {
    return "Exception occurred during v2 message handling: " + describe(error);
  } catch (...) {
    return "Unknown Error";
  }
  return std::nullopt;
}

JsonMessage broadcast_server::answerRequest(const std::string& text, Audience*& subscription) {
  // This type stands in the reply when parsing fails, as `request` is assigned only on success.
  // Otherwise the request itself, with or without an error, serves as the default reply.
  JsonMessage request("missing");
  try {
    request = JsonMessage::parse(text);
  } catch (const std::exception& error) {
    request.setError("Failed to parse request: " + describe(error));
    return request;
  }

  if (request.getType() == "SubscribeImageStreaming") {
    VESK_LOG_DEBUG(console, "Client subscribing to image streaming");
    // Merely names the audience; `endRequest` does the joining on the server's thread, which owns
    // the set.
    subscription = &images_;
    return request;
  }
  if (request.getType() == "SubscribeFrameMetrics") {
    VESK_LOG_DEBUG(console, "Client subscribing to frame metrics");
    subscription = &frameMetrics_;
    return request;
  }
  if (request.getType() == "SubscribePatchData") {
    VESK_LOG_DEBUG(console, "Client cannot subscribe to patches because patch streaming is disabled");
    request.setError("Cannot subscribe to patches because patch streaming is disabled");
    return request;
  }

  try {
    for (const auto& handler : handlers_.copy()) {
      if (auto answer = handler->HandleMessage(request)) return *std::move(answer);
    }
    request.setError("Unexpected request");
  } catch (const std::exception& error) {
    request.setError("Exception occurred during message handling: " + describe(error));
  } catch (...) {
    request.setError("Unknown Error");
  }
  return request;
}

void broadcast_server::send_message(const Connection& client, const std::string& text) {
  VESK_LOG_DEBUG(console, "Sending response to client {}", text);
  std::error_code error;
  // This overload reports a vanished client through `error` instead of throwing.
  const auto connection = endpoint_->get_con_from_hdl(client, error);
  if (!error && connection->get_buffered_amount() > kMostUnreadAnswers) {
    error = std::make_error_code(std::errc::no_buffer_space);
    connection->terminate(error);  // it asks on and on, but never reads
  } else if (!error) {
    error = connection->send(withValidUtf8(text), opcode::text);
  }
  if (error) VESK_LOG_WARN(console, "Error returned when sending data: {}", describe(error));
}

void broadcast_server::push(Audience& audience, bool isText, std::string payload) {
  // Once the loop has stopped, nothing would run the posted work or lower `pending` again.
  if (endpoint_->stopped()) return;
  const auto message = std::make_shared<websocketpp::config::asio::message_type>(
      nullptr, isText ? opcode::text : opcode::binary, 0);
  message->get_raw_payload() = std::move(payload);

  // Counted before the post, or the server's thread could lower it first.
  ++audience.pending;
  // `audience` is held by reference, so it has to be a member of this object, not a temporary.
  asio::post(endpoint_->get_io_service(), [this, &audience, message] {
    --audience.pending;
    for (const Connection& client : audience.connections) {
      std::error_code error;
      const auto connection = endpoint_->get_con_from_hdl(client, error);
      if (!error) {
        const bool isClosing = connection->get_state() != websocketpp::session::state::open;
        if (isClosing) continue;  // that may take seconds
        // Notifications go out however much is unread; for other data, a client with more than 4
        // MiB waiting misses this message while the rest receive it.
        const bool mayDrop = &audience != &notifications_;
        if (mayDrop && connection->get_buffered_amount() > kMostUnsent) continue;
        error = connection->send(message);
      }
      if (error) {
        using namespace zorvalith::log;
        console_logger().log_from(Place(__FILE__, audience.sender, __LINE__), Level::warning,
                                  "Error returned when sending data: {}", describe(error));
      }
    }
  });
}

void broadcast_server::SendTrackingImage(const cv::Mat& image) {
  if (!images_.isWaiting()) return;
  // Shares the pixels without copying them. Encoding ends before this method returns, so the
  // caller's buffer need not live longer.
  cv::Mat scaled = image;
  if (scalesImages_) {
    const float factor = scaleFactorOf(image);
    imageScaleFactor_ = factor;
    // Keeps a very flat image from losing a dimension: 8000x10 gets the factor 0.05, and its 10
    // rows would come to 0.
    const cv::Size size(std::max(1, static_cast<int>(image.cols * factor)),
                        std::max(1, static_cast<int>(image.rows * factor)));
    if (factor != 1) cv::resize(image, scaled, size, 0, 0, cv::INTER_LINEAR);
  }
  push(images_, false, StreamPayloadEncoder::image(scaled));
}

void broadcast_server::SendTrackingImage(uint32_t width, uint32_t height, const uint8_t* pixels) {
  if (!images_.isWaiting()) return;
  // Wraps the caller's pixels, taken as rows without padding, and only reads them; the cast is
  // there because `cv::Mat` has no constructor for const data.
  const cv::Mat image(height, width, CV_8U, const_cast<uint8_t*>(pixels));
  push(images_, false, StreamPayloadEncoder::image(image));
}

void broadcast_server::SendPatchImage(uint32_t a, uint32_t b, uint32_t c, const float* values, size_t count,
                                      uint8_t tag) {
  // The encoder isn't told `count`, so too short an array must stop here. The product is formed in
  // `size_t`, since 65536 * 65536 would wrap to 0 in 32 bits.
  if (!patches_.isWaiting() || count < size_t{a} * b * c) return;
  push(patches_, false, StreamPayloadEncoder::patch(a, b, c, values, tag));
}

void broadcast_server::SendHandPoseData(const float* values, size_t count) {
  if (handPoses_.isWaiting()) push(handPoses_, false, StreamPayloadEncoder::handPose(values, count));
}

void broadcast_server::SendNotification(const std::string& text, bool error) {
  // Asks for `size` and not `isWaiting`, so a backlog doesn't suppress notifications.
  if (notifications_.size == 0) return;
  JsonMessage message("Notification");
  message.setPayload(text);
  if (error) message.setError(text);
  push(notifications_, true, withValidUtf8(message.toString()));
}

void broadcast_server::SendFrameMetrics(const TrackingResult& result) {
  if (!frameMetrics_.isWaiting()) return;
  const auto counter = [](const char* name) { return StatsCounterSet::instance().counter(name).load(); };
  const VESK_TRACKING_EVENT& event = result.event();
  Value::Hash metrics{
      {"tracking_frame_id", int64_t{event.tracking_frame_id}},
      {"tracking_processed_frame", counter("tracking::processed_frame")},
      {"tracking_dropped_frame", counter("tracking::dropped_frame")},
      {"tracking_latency", counter("tracking::latency")},
      {"tracking_input_latency", counter("tracking::input_latency")},
      {"tracking_frame_timestamp", counter("tracking::frame_timestamp")},
      {"tracking_framerate", double{event.frame_rate}},
      {"tracking_model_duration", counter("evaluator::duration")},
  };
  push(frameMetrics_, true,
       WriteJson(Value::Hash{{"status", 0}, {"type", "FrameMetrics"}, {"value", std::move(metrics)}}));
}

// Looks at the switch as well, because a send under way may store its factor just after
// `SetImageScalingEnabled` has reset it.
float broadcast_server::GetImageScaleFactor() const { return scalesImages_ ? imageScaleFactor_.load() : 1; }

void broadcast_server::SetImageScalingEnabled(bool enabled) {
  scalesImages_ = enabled;
  if (!enabled) imageScaleFactor_ = 1;
}

}  // namespace vesk
