/*
 * Asks a broadcast server in the test process for its version and devices through the status
 * manager. The handler answers with JSON that the test changes between calls, first unusable and
 * then good. The server's port reaches the manager through a configuration file below a temporary
 * folder, which the environment variable names, so both are in place before the first question.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <locale>
#include <mutex>
#include <string>

#include "Streaming/BroadcastServerHost.h"
#include "VeskC/session/VeskServerStatus.h"
#include "support/ErrorOf.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

/// Answers with what the test wants, or not at all.
struct Handler : IMessageHandler {
  std::optional<JsonMessage> HandleMessage(const JsonMessage& request) override {
    const std::string& text = request.getType() == "GetDevices" ? devices : info;
    // The answer starts as a copy of the request. With an empty text it keeps the request's own
    // payload, which is how the test gets an answer without devices.
    JsonMessage answer = request;
    if (!text.empty()) answer.setPayload(Value::parse(text));
    return answer;
  }
  std::string info = R"({"server_version": 42})";
  std::string devices;
};

/// As in many countries: "1.024,5".
struct OtherNumbers : std::numpunct<char> {
  char do_decimal_point() const override { return ','; }
  char do_thousands_sep() const override { return '.'; }
  std::string do_grouping() const override { return "\3"; }
};

TEST(VeskServerStatus, TellsVersionAndDevices) {
  // The locale applies to streams made from here on, so a number written without care would break
  // the exchange: 24567 would become "24.567". The port is kept as a string for that reason. The
  // locale owns the facet and deletes it.
  std::locale::global(std::locale(std::locale::classic(), new OtherNumbers));
  const test::TemporaryFolder folder;
  const std::string port = std::to_string(20000 + getpid() % 10000);
  std::filesystem::create_directories(folder / "Zorvalith/HandTracker");
  std::ofstream(folder / "Zorvalith/HandTracker/hand_tracker_config.json")
      << R"({"broadcast_server_port": )" << port << "}";
  setenv("programdata", folder.c_str(), 1);
  const auto handler = std::make_shared<Handler>();
  BroadcastServerHost service;
  service.AddMessageHandler(handler);
  service.Start("127.0.0.1", port);

  VeskServerStatusManager& manager = VeskServerStatusManager::Instance();
  VESK_SERVER_STATUS* status = nullptr;
  EXPECT_EQ(manager.GetVeskServerStatus(999, nullptr), eVeskRS_InvalidArgument);
  EXPECT_NE(test::errorOf([&] { manager.GetVeskServerStatus(999, &status); }), "")
      << "no devices in the answer";
  // None of these is a list of complete devices: an object, a number in the list, and a second
  // device without a serial number. One bad device spoils the whole answer.
  for (const char* const devices : {"{}", "[5]", R"([{"serial_number": "A", "type": "T"}, {"type": "T"}])"}) {
    handler->devices = devices;
    EXPECT_EQ(manager.GetVeskServerStatus(999, &status), eVeskRS_UnknownError) << devices;
  }
  EXPECT_EQ(status, nullptr);

  handler->devices =
      R"([{"serial_number": "B", "type": "Sorrel"}, {"serial_number": "A", "type": "T", "more": 1}])";
  VESK_SERVER_STATUS* other = nullptr;
  EXPECT_EQ(manager.GetVeskServerStatus(999, &status), eVeskRS_Success);
  EXPECT_EQ(manager.GetVeskServerStatus(999, &other), eVeskRS_Success);
  // Both statuses are alive at once, and releasing one leaves the other readable. A second release
  // of the same pointer is recognised and refused.
  EXPECT_EQ(manager.Release(other), eVeskRS_Success);
  EXPECT_EQ(manager.Release(other), eVeskRS_InvalidArgument);
  EXPECT_STREQ(status->version, "42");
  ASSERT_EQ(+status->device_count, 2u);
  EXPECT_STREQ(status->devices[0].serial, "B");
  EXPECT_STREQ(status->devices[1].type, "T");
  EXPECT_EQ(manager.Release(status), eVeskRS_Success);
}

}  // namespace
}  // namespace vesk
