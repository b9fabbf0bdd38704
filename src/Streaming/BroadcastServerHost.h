#pragma once

#include <memory>
#include <string>

#include "Streaming/MessageHandler.h"
#include "Streaming/Senders.h"
#include "platform/Thread.h"

namespace vesk {

class broadcast_server;

/// Owns the control server and the thread it runs on; the one place where the rest of the service reaches it.
///
/// The server assembly creates one, registers the handlers, starts and stops it, and destroys it after the
/// layers that push data have stopped. Producers find it through `Instance` from any thread. While the server
/// can't listen, every send reaches nobody.
class BroadcastServerHost {
 public:
  BroadcastServerHost();
  ~BroadcastServerHost();
  BroadcastServerHost(const BroadcastServerHost&) = delete;
  BroadcastServerHost& operator=(const BroadcastServerHost&) = delete;

  /// The process's host; null when there is none.
  static BroadcastServerHost* Instance();

  /// Happens once; does nothing while started.
  void Start(const std::string& address, const std::string& port);
  /// Waits a moment for the requests in hand, but doesn't insist.
  void Stop();
  /// Whether a handler is still at work. The host's destruction would wait for it.
  bool IsAnswering() const;

  void AddMessageHandler(std::shared_ptr<IMessageHandler> handler);
  void RemoveMessageHandler(const std::shared_ptr<IMessageHandler>& handler);
  void AddRawMessageHandler(std::shared_ptr<IRawMessageHandler> handler);
  void RemoveRawMessageHandler(const std::shared_ptr<IRawMessageHandler>& handler);

  // Each keeps the server alive; what is sent after `Stop` reaches nobody.
  std::shared_ptr<IImageStreaming> GetImageStreaming() const;
  std::shared_ptr<IPatchStreaming> GetPatchStreaming() const;
  std::shared_ptr<IHandPoseStreaming> GetHandPoseStreaming() const;
  std::shared_ptr<INotificationSender> GetNotificationSender() const;
  std::shared_ptr<IFrameMetricsSender> GetFrameMetricsSender() const;

  /// The factor by which the last tracking image was scaled down.
  float GetImageScaleFactor() const;
  void SetImageScalingEnabled(bool enabled);

 private:
  const std::shared_ptr<broadcast_server> server_;
  platform::Thread thread_;  ///< runs the server from `Start` to `Stop`
};

}  // namespace vesk
