#include <algorithm>
#include <numeric>

#include "Cameras.h"
#include "Capture/uvc/Pause.h"

namespace vesk::uvc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = std::vector<uint8_t>;

int pauses = 0;

class OV580Firmware : public WithCameras {
 protected:
  OV580Firmware() {
    pauses = 0;
    ReplacePause([](std::chrono::milliseconds) { ++pauses; });
    std::iota(image.begin() + 4, image.end(), uint8_t{100});
    camera = plug(Model::Tq880);
    EXPECT_TRUE(camera->open());
    written();
  }

  /// The error of an update, or nothing.
  std::string update(const Bytes& with) {
    try {
      camera->update_firmware(with, SemVersion("3.9.1"));
      return "";
    } catch (const std::runtime_error& error) {
      return error.what();
    }
  }

  Bytes image = [] {
    Bytes bytes(70);
    std::copy_n("OVTI", 4, bytes.begin());
    return bytes;
  }();
  std::shared_ptr<OV580CaptureDevice> camera;
};

TEST_F(OV580Firmware, IsWrittenReadBackAndStarted) {
  // Two read-backs arrive damaged.
  int damaged = 0;
  simulated->intercept([&](Access& access) {
    if (access.target == Access::OvtUnit && !access.write && access.data[2] == 56)
      access.data[8] ^= ++damaged <= 2;
    return true;
  });
  EXPECT_EQ(update(image), "");
  EXPECT_EQ(pauses, 2);
  const std::vector<std::string> commands = written();
  const auto sent = [&](const std::string& command) {
    return std::count_if(commands.begin(), commands.end(),
                         [&](const std::string& line) { return line.rfind(command, 0) == 0; });
  };
  EXPECT_EQ(commands.front(), "vesk 26: 91 03");
  EXPECT_EQ(sent("ovt 2: 09 80"), 3);
  EXPECT_EQ(sent("ovt 2: 09 82 20"), 6);
  EXPECT_EQ(sent("ovt 2: 09 82 06"), 3);
  EXPECT_EQ(commands.back(), "ovt 2: 02 00 22 18 80 da");
  const Bytes flash = simulated->flash();
  EXPECT_TRUE(std::equal(image.begin(), image.end(), flash.begin()));
  EXPECT_FALSE(camera->is_open());
  EXPECT_EQ(simulated->firmware(), "3.9.1");
}

TEST_F(OV580Firmware, StopsAtTheFirstRefusal) {
  const struct {
    const char* command;
    const char* error;
  } cases[] = {
      {"\x09\x80", "Firmware update failed, erasing memory"},
      {"\x09\x81", "Firmware update failed, setting flash write address"},
      {"\x09\x82", "Firmware update failed, writing flash update"},
      {"\x09\x83", "Firmware update failed, testing memory read set_xu"},
  };
  for (const auto& [command, error] : cases) {
    simulated->intercept([command = command](Access& access) {
      return access.target != Access::OvtUnit ||
             !std::equal(command, command + 2, access.data.begin(),
                         [](char a, uint8_t b) { return uint8_t(a) == b; });
    });
    EXPECT_EQ(update(image), error);
  }
  simulated->intercept({});
  written();
  EXPECT_EQ(update(Bytes(70)), "Firmware payload has incorrect magic header value");
  EXPECT_THAT(written(), IsEmpty());
  image.resize(96 * 1024);
  EXPECT_EQ(update(image), "The supplied firmware is too big to fit on the device");
  EXPECT_THAT(written(), ElementsAre("vesk 26: 91 03"));
  EXPECT_EQ(pauses, 0);

  simulated->intercept([](Access& access) {
    if (access.target == Access::OvtUnit && !access.write) access.data[8] ^= 1;
    return true;
  });
  image.resize(70);
  EXPECT_EQ(update(image), "Firmware update abandoned, retries failed");
  EXPECT_EQ(pauses, 10);
  EXPECT_TRUE(camera->is_open());
}

}  // namespace
}  // namespace vesk::uvc
