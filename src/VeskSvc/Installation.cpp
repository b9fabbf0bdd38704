#include "VeskSvc/Installation.h"

#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "platform/Module.h"
#include "platform/Process.h"
#include "platform/ReplaceFile.h"

namespace vesk {
namespace {

using platform::RunProgram;
using std::filesystem::path;

const path kUnitFile = "/etc/systemd/system/ZorvalithTracking.service";
constexpr char kUnitName[] = "ZorvalithTracking.service";

constexpr char kHowToInstall[] =
    "Put the service where everybody can read it, and install it there:\n"
    "  cmake --install build --prefix /usr/local\n"
    "  /usr/local/lib/vesk/VeskSvc --install\n";

/// Whether a user without any rights can run the program.
bool everybodyReaches(const path& program) {
  using std::filesystem::perms;
  std::error_code error;
  for (path at = program; at.has_relative_path(); at = at.parent_path())
    if ((status(at, error).permissions() & perms::others_exec) == perms::none) return false;
  return true;
}

/// Shows that a command takes its time.
void printDot() {
  std::printf(".");
  std::fflush(stdout);
}

bool fail(const std::string& reason) {
  std::printf("%s\n", reason.c_str());
  return false;
}

}  // namespace

std::string ServiceUnit(const std::string& program) {
  if (program.find_first_of("\"'\\\n") != std::string::npos)
    throw std::runtime_error("systemd can't start a program whose path has quotes or backslashes: " +
                             program);
  std::string escaped;
  for (const char character : program) escaped.append(character == '%' ? 2 : 1, character);

  return R"([Unit]
Description=Zorvalith Tracking Service
[Service]
Type=notify
ExecStart=")" +
         escaped + R"(" --bg
User=vesk
SupplementaryGroups=video
RuntimeDirectory=vesk
StateDirectory=Zorvalith
Environment=VESK_SIMULATED_CAMERAS=/var/lib/Zorvalith/HandTracker/simulated_cameras.json
# Recordings that the users in the group "vesk" may take away.
ExecStartPre=-mkdir -p -m 770 /var/lib/Zorvalith/Recordings
LimitNICE=-15
Restart=on-failure
RestartSec=3
TimeoutStopSec=5min
# It needs the cameras, and every folder that lets it write recordings, but nothing else of the machine.
CapabilityBoundingSet=
LockPersonality=yes
MemoryDenyWriteExecute=yes
NoNewPrivileges=yes
ProtectControlGroups=yes
ProtectHostname=yes
ProtectKernelLogs=yes
ProtectKernelModules=yes
ProtectKernelTunables=yes
ProtectSystem=full
RestrictAddressFamilies=AF_UNIX AF_INET AF_INET6 AF_NETLINK
RestrictNamespaces=yes
RestrictRealtime=yes
RestrictSUIDSGID=yes
SystemCallArchitectures=native
SystemCallErrorNumber=EPERM
SystemCallFilter=@system-service
[Install]
WantedBy=multi-user.target
)";
}

bool InstallService() {
  const std::string program = platform::ProcessImagePath();
  try {
    const std::string unit = ServiceUnit(program);
    if (!everybodyReaches(program))
      return fail("The service's user can't run " + program + ".\n" + kHowToInstall);
    if (RunProgram({"systemd-sysusers", "--inline", "u vesk - \"Zorvalith Tracking Service\""}) != 0)
      return fail("The user \"vesk\" could not be created.");
    platform::ReplaceFile(kUnitFile, unit);
  } catch (const std::exception& error) {
    return fail(error.what());
  }
  if (RunProgram({"systemctl", "enable", kUnitName}) != 0)
    return fail("systemctl could not enable the service.");
  std::printf("%s is installed.\n", kServiceName);
  RunProgram({"sync"}, printDot);  // or a power cut in the next minute would leave empty files
  // After an upgrade, the program that runs is still the old one.
  if (RunProgram({"systemctl", "try-restart", kUnitName}, printDot) != 0)
    return fail("It failed to restart. See why: journalctl -u " + std::string(kUnitName));
  return true;
}

bool RemoveService() {
  constexpr int kActive = 0, kNotActive = 3;
  const int state = RunProgram({"systemctl", "is-active", "--quiet", kUnitName});
  if (state == kActive) {
    std::printf("Stopping %s.", kServiceName);
    std::fflush(stdout);
    const int stopped = RunProgram({"systemctl", "stop", kUnitName}, printDot);
    std::printf(stopped == 0 ? "\n%s is stopped.\n" : "\n%s failed to stop.\n", kServiceName);
  }
  if (!std::filesystem::exists(kUnitFile)) return fail(std::string(kServiceName) + " is not installed.");
  // After a failure it may be waiting for its next start, which would come again and again.
  if (state == kNotActive) RunProgram({"systemctl", "stop", kUnitName});
  const bool disabled = RunProgram({"systemctl", "disable", kUnitName}) == 0;
  std::error_code error;
  std::filesystem::remove(kUnitFile, error);
  if (!disabled || error)
    return fail(std::string(kServiceName) + " could not be removed. " + error.message());
  std::printf("%s is removed.\n", kServiceName);
  return true;
}

}  // namespace vesk
