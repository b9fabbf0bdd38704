#include "VeskSvc/ServiceInterface.h"

#include <CLI/CLI.hpp>
#include <cerrno>
#include <cstdio>
#include <exception>
#include <iostream>
#include <opencv2/core/utility.hpp>
#include <string>
#include <system_error>

#include "DataStructures/Version.h"
#include "VeskSvc/Installation.h"
#include "VeskSvc/ProcessSettings.h"
#include "log/Background.h"
#include "log/Log.h"
#include "platform/Environment.h"
#include "platform/FileDescriptor.h"
#include "platform/Process.h"
#include "platform/ServiceManager.h"

namespace vesk {
namespace {

enum class RunMode { Console, Install, Remove, Service };

struct Options {
  RunMode mode = RunMode::Console;
  bool version = false;
  std::string config;
};

void declare(CLI::App& app, Options& options) {
  app.add_flag_callback(
      "--install", [&] { options.mode = RunMode::Install; }, "Installs the service at its current path");
  app.add_flag_callback(
      "--remove", [&] { options.mode = RunMode::Remove; }, "Uninstalls the service, if installed");
  app.add_flag_callback(
      "--bg", [&] { options.mode = RunMode::Service; }, "Run the service in background mode");
  app.add_flag("--version", options.version, "Print the current version string");
  app.add_option("--config", options.config, "The config file to use")->check(CLI::ExistingFile);
}

}  // namespace

int ServiceInterface::Main(int argc, char** argv) {
  CLI::App app("Vesk Server Service");
  Options options;
  declare(app, options);
  try {
    app.parse(argc, argv);
    platform::SurviveFailedWrites();
    program_ = argv[0];
    if (!options.config.empty()) settings_ = ReadProcessSettings(options.config);
    if (options.version) {
      std::cout << kLibraryVersion << std::flush;
      return 1;
    }
    switch (options.mode) {
      case RunMode::Install:
        return InstallService() ? 0 : 1;
      case RunMode::Remove:
        return RemoveService() ? 0 : 1;
      case RunMode::Service:
        return Run() ? 0 : 1;
      case RunMode::Console:
        return Serve(false) ? 0 : 1;
    }
  } catch (const CLI::CallForHelp&) {
    std::cout << app.help();
    return 0;
  } catch (const CLI::ParseError& error) {
    std::cerr << "ParseError: " << error.what() << std::endl;
  } catch (const std::exception& error) {
    std::cerr << error.what() << std::endl;
  }
  return -1;
}

bool ServiceInterface::Run() {
  if (!platform::HasServiceManager()) {
    std::printf("Service failed to run w/err 0x%08x\n", static_cast<unsigned>(ENOTCONN));
    return false;
  }
  platform::BecomeService();
  platform::WriteSystemLog(false, "Service in OnStart");
  try {
    return Serve(true);
  } catch (const std::system_error& error) {
    platform::WriteSystemLog(true,
                             "Service Start failed with error " + std::to_string(error.code().value()) + ".");
    throw;
  } catch (const std::exception&) {
    platform::WriteSystemLog(true, "Service failed to start.");
    throw;
  }
}

bool ServiceInterface::Serve(bool background) {
  VESK_LOG_INFO(console, "Starting {} Version: {}.{} - {}", program_, kLibraryVersion, 0, BuildRevision());
  platform::RaiseDescriptorLimit();
  cv::setNumThreads(0);  // its threads would only get in the way of the cameras'
  Apply(settings_);
  const platform::TerminationRequest termination;
  zorvalith::log::write_in_background();
  BeginProcessing();
  if (background && server_->IsRunning()) platform::NotifyServiceManager("READY=1");
  const bool requested = WaitForServer(termination, background);
  if (background) {
    platform::NotifyServiceManager("STOPPING=1");
    platform::WriteSystemLog(false, "Service in OnStop");
  }
  EndProcessing();
  return requested;
}

void ServiceInterface::BeginProcessing() {
  VESK_LOG_INFO(console, "Constructing Server");
  server_ = std::make_unique<ServerMain>();
  VESK_LOG_INFO(console, "Starting Server");
  server_->Start();
  if (server_->IsRunning()) VESK_LOG_INFO(console, "Server Started");
}

bool ServiceInterface::WaitForServer(const platform::TerminationRequest& termination, bool background) const {
  const auto asleep = platform::TimeAsleep();
  while (!termination.wait(std::chrono::milliseconds(server_->IsRunning() ? 500 : 0))) {
    if (!server_->IsRunning()) return false;
    if (background && platform::TimeAsleep() > asleep + std::chrono::seconds(1)) {
      VESK_LOG_INFO(console, "Power Management - System Resumed (restarting service)");
      return false;
    }
  }
  return true;
}

void ServiceInterface::EndProcessing() {
  VESK_LOG_INFO(console, "Stopping Server");
  server_->Stop();
  VESK_LOG_INFO(console, "Server Stopped");
  server_.reset();
  VESK_LOG_INFO(console, "Server Destructed");
}

}  // namespace vesk
