#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "Streaming/HandlerList.h"
#include "Streaming/MessageHandler.h"
#include "Streaming/RequestThreads.h"
#include "Streaming/Senders.h"

namespace vesk {

/// The control channel's websocket server: answers each client's requests with the help of the registered
/// handlers, and pushes images, metrics and notifications to those who want them.
///
/// One thread, the one inside `run`, holds the connections and sends. The handlers work on threads beside it:
/// on one request of each client at a time, in the client's order. Everything else may be called from any
/// thread: a sender builds its message and leaves the rest to the server's thread. Where clients or that
/// thread fall behind, pushed data is dropped; answers and notifications never are.
class broadcast_server : public IImageStreaming,
                         public IPatchStreaming,
                         public IHandPoseStreaming,
                         public INotificationSender,
                         public IFrameMetricsSender {
 public:
  broadcast_server();
  /// Waits for the handlers.
  ~broadcast_server() override;

  /// Serves the clients that connect to the address until `stop`. While it can't listen there, it tries again
  /// every few seconds. Happens once.
  void run(const std::string& address, const std::string& port);
  void stop();
  /// Begins no further request, and gives the handlers some time to end those in hand.
  void stopRequests(std::chrono::milliseconds patience) { requestThreads_.stop(patience); }
  bool isAnswering() const { return requestThreads_.areBusy(); }

  // A change takes effect with the next message.
  void AddMessageHandler(std::shared_ptr<IMessageHandler> handler) { handlers_.add(std::move(handler)); }
  void RemoveMessageHandler(const std::shared_ptr<IMessageHandler>& handler) { handlers_.remove(handler); }
  void AddRawMessageHandler(std::shared_ptr<IRawMessageHandler> handler) {
    rawHandlers_.add(std::move(handler));
  }
  void RemoveRawMessageHandler(const std::shared_ptr<IRawMessageHandler>& handler) {
    rawHandlers_.remove(handler);
  }

  bool HasImageSubscribers() const override { return images_.size != 0; }
  void SendTrackingImage(const cv::Mat& image) override;
  void SendTrackingImage(uint32_t width, uint32_t height, const uint8_t* pixels) override;
  bool HasPatchSubscribers() const override { return patches_.size != 0; }
  void SendPatchImage(uint32_t a, uint32_t b, uint32_t c, const float* values, size_t count,
                      uint8_t tag) override;
  void SendHandPoseData(const float* values, size_t count) override;
  void SendNotification(const std::string& text, bool error) override;
  void SendFrameMetrics(const TrackingResult& result) override;

  float GetImageScaleFactor() const;
  void SetImageScalingEnabled(bool enabled);

 private:
  struct Endpoint;  // keeps the websocket library out of this header
  using Connection = std::weak_ptr<void>;

  /// The receivers of one kind of pushed data.
  struct Audience {
    void add(const Connection& connection);
    void remove(const Connection& connection);
    /// Whether there is any use in building another message now.
    bool isWaiting() const;

    const char* const sender;                                         ///< the function that logs tell of
    std::set<Connection, std::owner_less<Connection>> connections{};  ///< the server's thread only
    std::atomic<size_t> size{0};
    std::atomic<int> pending{0};  ///< messages on their way to the server's thread
  };

  struct Answer {
    std::string text{};
    Audience* subscription = nullptr;  ///< what the client has subscribed to, if anything
  };

  void listen(const std::string& address, const std::string& port, const std::string& lastProblem);
  void on_message(const Connection& client, const std::string& text);
  void beginRequest(const Connection& client);
  void endRequest(const Connection& client, const Answer& answer);

  // On the request threads.
  Answer answer(const std::string& text);
  std::optional<std::string> answerCommand(const std::string& text);
  JsonMessage answerRequest(const std::string& text, Audience*& subscription);

  void send_message(const Connection& client, const std::string& text);

  void push(Audience& audience, bool isText, std::string payload);

  const std::unique_ptr<Endpoint> endpoint_;

  HandlerList<IMessageHandler> handlers_;
  HandlerList<IRawMessageHandler> rawHandlers_;

  Audience images_{"vesk::broadcast_server::SendTrackingImage"};
  Audience patches_{"vesk::broadcast_server::SendPatchImage"};          // always empty: nobody may subscribe
  Audience handPoses_{"vesk::broadcast_server::SendHandPoseData"};      // every client
  Audience notifications_{"vesk::broadcast_server::SendNotification"};  // every client
  Audience frameMetrics_{"vesk::broadcast_server::SendFrameMetrics"};

  std::atomic<float> imageScaleFactor_{1};
  std::atomic<bool> scalesImages_{false};

  RequestThreads requestThreads_;  // last, for they use all the others
};

}  // namespace vesk
