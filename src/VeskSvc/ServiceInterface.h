#pragma once

#include <memory>
#include <string>

#include "VeskSvc/ProcessSettings.h"
#include "platform/Termination.h"
#include "server_main/ServerMain.h"

namespace vesk {

/// The service as a program: reads the command line, then runs the server until it is told to end. Only a
/// server that runs logs: whoever asks for the version or installs the service is left without a log file.
///
/// One thread makes, watches and destroys the server. A signal is obeyed as soon as that thread is free, so
/// nothing is destroyed while it still starts.
class ServiceInterface {
 public:
  /// The exit code of the program.
  int Main(int argc, char** argv);

 private:
  /// In the background, started by the service manager; false when there is none or the server has failed.
  bool Run();
  /// False when the server has ended by itself.
  bool Serve(bool background);

  void BeginProcessing();
  /// True when the process was asked to end.
  bool WaitForServer(const platform::TerminationRequest& termination, bool background) const;
  void EndProcessing();

  std::string program_;  ///< as it was called
  ProcessSettings settings_;
  std::unique_ptr<ServerMain> server_;
};

}  // namespace vesk
