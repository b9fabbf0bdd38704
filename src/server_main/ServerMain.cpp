/*
 * Puts the tracking service together, then starts and stops it in a fixed order. The constructor
 * makes the device, core, client and network layers, each from a reference to the one before, and
 * registers the handlers of the control channel. Start brings the layers up from the core outwards
 * and then makes the servers for clients; Stop takes them down from the outside in. The atomic
 * state_ leads through both, so that a call at the wrong moment changes nothing. Without a server
 * for clients the start is undone, while a control channel that fails is only logged.
 */
#include "server_main/ServerMain.h"

#include <exception>
#include <utility>

#include "Crash/CrashClient.h"
#include "DeviceLayer/DeviceLayer.h"
#include "Gen1Monitor/Gen1Monitor.h"
#include "Streaming/BroadcastServerHost.h"
#include "Streaming/Notify.h"
#include "SystemInfo/PrintSystemInfo.h"
#include "client_layer/ClientLayer.h"
#include "config/Config.h"
#include "core_layer/CoreLayer.h"
#include "handlers/BroadcastServerHandlers.h"
#include "handlers/CalibrationMessageHandlers.h"
#include "handlers/CaptureSettingsMessageHandler.h"
#include "handlers/ClassifierMessageHandlers.h"
#include "handlers/DeviceMessageHandlers.h"
#include "handlers/ModelMessageHandlers.h"
#include "handlers/RawCaptureSettingsMessageHandler.h"
#include "handlers/RecordingMessageHandler.h"
#include "handlers/ResourceMessageHandler.h"
#include "handlers/SettingsHandlers.h"
#include "handlers/TrackingMessageHandlers.h"
#include "log/Log.h"
#include "network_layer/NetworkLayer.h"
#include "platform/Environment.h"
#include "platform/ReplaceFile.h"
#include "recording/RecordingIndex.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {
namespace {

using platform::EnvironmentVariable;

// Runs while settings_ is being initialised, since that member is const and can't be changed
// later. The file is read over the caller's values, and the pipe name gets its default last, so
// that it fills in only when neither has set one.
ServerListeningSettings complete(ServerListeningSettings settings) {
  readServerConfig(ResourceManager::ExecutableDirectory() + "/ServerConfig.json", settings);
  if (settings.pipe_name.empty()) settings.pipe_name = "Vesk Tarsis";
  return settings;
}

// A directory that can't be made costs only what would be stored in it, so the service logs that
// and goes on. The constructor calls this before Start launches the thread that completes
// recordings.
void createDirectories() {
  if (!ResourceManager::CreateUserAccessibleDirectory())
    VESK_LOG_WARN(
        console,
        "Cannot create user accessible directory at: {}. Will not be able to save client configuration "
        "to disk",
        ResourceManager::UserAccessibleDirectory());
  if (!ResourceManager::CreateCrashDumpDirectory())
    VESK_LOG_WARN(console,
                  "Cannot create crash dump directory at: {}. Will not be able to save crash dumps to disk",
                  ResourceManager::CrashDumpDirectory());
  platform::RemoveUnfinishedFiles(ResourceManager::UserAccessibleDirectory());
}

std::vector<std::shared_ptr<CaptureDeviceManager>> furtherManagers(const ServerListeningSettings& settings) {
  // Without this check the list would hold one null manager instead of being empty.
  if (!settings.device_manager) return {};
  return {settings.device_manager};
}

void addDefaultPlaybackDevice(const DeviceLayer& devices) {
  // The manager can be null, and the variable is only tested here, its text isn't read. A device
  // that can't be created leaves the service without it, but doesn't make the constructor fail.
  const auto manager = devices.getFakeDeviceManager();
  if (!manager || !EnvironmentVariable("OSTREL_FORCE_DEFAULT_FAKE_CAPTURE_DEVICE")) return;
  try {
    manager->create_capture_device(makeDefaultFakeDeviceConfig());
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "There is no default playback device: {}", error.what());
  }
}

void warnUser(const char* text) {
  // The text goes in as an argument and not as the format, so that braces in it would stay plain
  // characters.
  VESK_LOG_WARN(console, "{}", text);
  Notify(text, true);
}

}  // namespace

// The order of these steps is that of the members, because each layer is built from a dereferenced
// pointer to an earlier one. If one of them throws, the destructor's body doesn't run; the members
// made so far are then destroyed in reverse order.
ServerMain::ServerMain(ServerListeningSettings settings) : settings_(complete(std::move(settings))) {
  if (!EnvironmentVariable("OSTREL_DISABLE_CRASH_REPORTING"))
    crash_client_ = std::make_unique<qm::CrashClient>();
  if (EnvironmentVariable("OSTREL_CONSOLE_DEBUG_REDIRECTION")) console_ = ConsoleRedirection::Create();
  createDirectories();
  control_server_ = std::make_unique<BroadcastServerHost>();
  device_layer_ = std::make_unique<DeviceLayer>(furtherManagers(settings_));
  addDefaultPlaybackDevice(*device_layer_);
  VESK_LOG_INFO(console, "Server Listening Settings: IP {} Base Port {} Range {} Pipe Name \"{}\"",
                settings_.ip_address, settings_.port, settings_.num_ports, settings_.pipe_name);

  core_layer_ = std::make_unique<CoreLayer>(Config::Get(), *device_layer_, settings_.observer);
  client_layer_ = std::make_unique<ClientLayer>(*core_layer_, Config::Get());
  network_layer_ = std::make_unique<NetworkLayer>(*client_layer_, settings_.observer);
  // Needs the device, core and client layers, which the handlers are given, and comes before Start
  // opens the control server, so that the first message already finds them all.
  addHandlers();
  // Only made here; Start sets it going once the network layer is up. The two callbacks capture
  // nothing, so they don't depend on this object.
  legacy_monitor_ = std::make_unique<qm::Gen1Monitor>(
      [] {
        warnUser(
            "Incompatible client detected. It was built for an older version of the Tracking Software that "
            "is "
            "not supported on this service.");
      },
      [] {
        warnUser(
            "Multiple Tracking Software installations detected. This will cause conflicts with camera "
            "access.");
      });
  // This thread runs from here on, even if Start is never called. Stop ends it, or else the
  // destruction of stats_.
  stats_ = std::make_unique<StatsThread>(StatsPeriod());
}

ServerMain::~ServerMain() {
  // Returns at once if the service was never started or has already stopped. The device layer is
  // stopped in either case, and after the layers that use it.
  Stop();
  device_layer_->Stop();  // whatever else is given up, no camera is left with half a firmware
  // A request may still be at work in the control server and use the layers its handlers were
  // given. Releasing these four pointers leaves the objects in memory for it, undestroyed. The
  // other members are destroyed as usual, among them the network layer, whose client layer then
  // still exists.
  if (!control_server_->IsAnswering()) return;
  (void)control_server_.release();
  (void)client_layer_.release();
  (void)core_layer_.release();
  (void)device_layer_.release();
}

/// The first handler that answers wins, so their order counts.
void ServerMain::addHandlers() {
  BroadcastServerHost& host = *control_server_;
  CoreLayer& core = *core_layer_;
  ClientLayer& clients = *client_layer_;
  host.AddMessageHandler(std::make_shared<BroadcastServerSettingsMessageHandler>(host));
  host.AddMessageHandler(std::make_shared<SettingsHandler>(clients));
  host.AddMessageHandler(std::make_shared<CalibrationSettingsMessageHandler>(core));
  host.AddMessageHandler(std::make_shared<ConfidenceValuesMessageHandler>());
  host.AddMessageHandler(std::make_shared<CaptureSettingsMessageHandler>(core));
  host.AddMessageHandler(std::make_shared<FrameRateHandler>(core, clients));
  host.AddMessageHandler(std::make_shared<HandTrackerMessageHandler>(clients));
  host.AddMessageHandler(std::make_shared<TrackingRunnerMessageHandler>());
  // The manager is passed on as it is and may be null, as addDefaultPlaybackDevice allows for.
  host.AddMessageHandler(
      std::make_shared<FakeDeviceMessageHandler>(device_layer_->getFakeDeviceManager(), core, clients));
  host.AddMessageHandler(std::make_shared<ResourceMessageHandler>());
  host.AddMessageHandler(std::make_shared<InitKillThresholdMessageHandler>());
  host.AddMessageHandler(std::make_shared<qm::MultiModelMessageHandler>(core));
  host.AddMessageHandler(std::make_shared<RecordingMessageHandler>(core, Config::Get()));
  host.AddMessageHandler(std::make_shared<ModelInfoMessageHandler>(core));
  host.AddMessageHandler(std::make_shared<HintsMessageHandler>(core));
  host.AddMessageHandler(std::make_shared<DeviceMessageHandler>(core));

  host.AddRawMessageHandler(std::make_shared<RawSettingsHandler>(clients));
  host.AddRawMessageHandler(std::make_shared<RawBroadcastServerSettingsMessageHandler>());
  host.AddRawMessageHandler(std::make_shared<RawCalibrationSettingsMessageHandler>(core));
  host.AddRawMessageHandler(std::make_shared<RawCaptureSettingsMessageHandler>(core));
}

void ServerMain::Start() {
  qm::PrintSystemInfo();
  VESK_LOG_INFO(server, "Starting Zorvalith Tracking Server");
  // Only a stopped service goes on from here. A call while it is starting, running or stopping
  // leaves nothing but the two outputs above.
  if (state_ != ServerState::Stopped) return;
  state_ = ServerState::Starting;
  if (settings_.observer) settings_.observer->onServerStarting();

  // Works beside the rest of the start, which doesn't wait for it. Stop doesn't touch this thread;
  // as the last member it is the first to be destroyed.
  completion_ = platform::Thread("complete files", qm::CompleteRecordings);
  // The core and client layers run before the network layer gets its servers, so a client that
  // connects finds them started.
  core_layer_->Start();
  client_layer_->start();
  const auto local_server = createLocalServer(settings_.pipe_name);
  const auto tcp_servers = createTcpServers(settings_);
  // One kind of server is enough: the local one may be null or the list of TCP servers empty, but
  // not both. Stop works from here because the state is Starting, and it also tells the observer.
  if (!local_server && tcp_servers.empty()) {
    VESK_LOG_ERROR(server, "No candidate servers! Cannot start.");
    return Stop();
  }
  if (!network_layer_->start(tcp_servers, local_server)) {
    VESK_LOG_ERROR(server, "Network layer failed to start! Shutting down..");
    return Stop();
  }
  startControlServer();
  legacy_monitor_->start();
  // Set last, so IsRunning stays false until each step above is done.
  state_ = ServerState::Running;
}

/// Clients of the control channel need no login, so by default only this machine reaches it.
void ServerMain::startControlServer() {
  // The control channel is optional: an exception from reading its address or from opening it ends
  // here, and Start still reaches Running.
  try {
    const Config& config = Config::Get();
    control_server_->Start(config.get(settings::kBroadcastServerIp),
                           config.get(settings::kBroadcastServerPort));
  } catch (const std::exception& error) {
    VESK_LOG_WARN(server, "Failed to start broadcast server: {}", error.what());
  }
}

void ServerMain::Stop() {
  // Lets only Starting and Running through. So the destructor can call this after an explicit Stop
  // or a failed Start without telling the observer twice.
  if (state_ == ServerState::Stopping || state_ == ServerState::Stopped) return;
  VESK_LOG_INFO(server, "Stopping Zorvalith Tracking Server");
  state_ = ServerState::Stopping;
  if (settings_.observer) settings_.observer->onServerStopping();

  // The reverse of the start: first the ways in are closed, then the layers that serve them, so
  // none loses a layer it relies on while it still runs.
  control_server_->Stop();
  network_layer_->stop();
  client_layer_->stop();
  core_layer_->Stop();
  state_ = ServerState::Stopped;
  stats_->stop();
}

// Tells something once the server is destroyed: its destructor has either destroyed the control
// server or let go of it, and one that was let go is what this finds.
bool ServerMain::HasLeftWork() { return BroadcastServerHost::Instance() != nullptr; }

// The state is checked first, so the layers are asked only while the service runs. The control
// server has no say in this.
bool ServerMain::IsRunning() const {
  return state_ == ServerState::Running && !core_layer_->hasFailed() && !client_layer_->hasFailed() &&
         !network_layer_->hasFailed();
}

}  // namespace vesk
