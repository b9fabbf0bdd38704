/*
 * Sends image messages from a service in the test process to a client connection and checks the
 * image events that Poll returns. The fixture hands the connection an allocator that remembers the
 * blocks it has given, so that tests can count them and notice one that goes back to the wrong
 * place. An event's memory lasts until the next poll or the close, so pixels are read before
 * polling again. Later tests spoil messages, refuse memory, or poll at random while another thread
 * sends.
 */
#include <gmock/gmock.h>

#include <new>
#include <random>
#include <set>

#include "Client.h"
#include "ImageMessage.h"
#include "VeskC/session/ImageAssembly.h"

namespace vesk {
namespace {

using namespace test;
using testing::Each;
using testing::ElementsAre;

/// An allocator of the application that knows what it has given.
struct Allocator {
  VESK_ALLOCATOR callbacks() {
    return {[](uint32_t size, eVeskAllocatorType, void* state) {
              return static_cast<Allocator*>(state)->Allocate(size);
            },
            [](void* memory, void* state) {
              EXPECT_EQ(static_cast<Allocator*>(state)->given.erase(memory), 1u)
                  << "not from here, or freed twice";
              operator delete(memory);
            },
            this};
  }
  void* Allocate(uint32_t size) {
    // The count goes down first and its parity picks the way to fail: with refusals = 2 the first
    // request throws (1 left) and the second returns null (0 left), so both kinds of refusal are
    // covered.
    if (refusals > 0) {
      if (--refusals % 2 == 0) return nullptr;
      throw std::bad_alloc();
    }
    return *given.insert(operator new(size)).first;
  }

  std::set<void*> given;
  int refusals = 0;  // of the next requests
};

class Images : public testing::Test {
 protected:
  // The allocator is set before the connection opens, so that it is in place for the first image.
  // The check of the login keeps later polls free of the connection event.
  Images() {
    service.Start();
    client.connection->SetAllocator(&callbacks);
    client.connection->OpenConnection();
    EXPECT_EQ(client.Poll(), "connection 5");
  }

  /// The next event, which must be one.
  VESK_IMAGE_EVENT Poll() {
    VESK_CONNECTION_MESSAGE message{};
    EXPECT_EQ(FailureOf([&] { client.connection->Poll(10000, &message); }), "");
    // The unary plus makes a plain value of the field, so the macro's reference doesn't bind to
    // the field itself.
    EXPECT_EQ(+message.type, eVeskEventType_Image);
    return message.type == eVeskEventType_Image ? *static_cast<const VESK_IMAGE_EVENT*>(message.event)
                                                : VESK_IMAGE_EVENT{};
  }
  // The bytes become ints, so that matchers compare and print numbers rather than characters. The
  // image begins at data + offset, as both images of a frame may share one block.
  static std::vector<int> Pixels(const VESK_IMAGE& image) {
    const auto* const first = static_cast<const uint8_t*>(image.data) + image.offset;
    return {first, first + ImageMessage::kPixels};
  }

  Allocator allocator;  // outlives the connection
  Allocator other;
  VESK_ALLOCATOR callbacks = allocator.callbacks();
  Service service;
  Client client{eVeskClientCapability_MultiDeviceAware};
};

TEST_F(Images, LieInTheMemoryOfTheApplication) {
  ImageMessage(7).Send(service);
  const VESK_IMAGE_EVENT event = Poll();
  EXPECT_EQ(+event.info.frame_id, 7);
  EXPECT_EQ(+event.info.timestamp, 1000);
  EXPECT_EQ(+event.image[0].properties.format, eVeskImageFormat_Infrared);
  EXPECT_EQ(+event.image[1].properties.format, eVeskImageFormat_RGBIRBayer);
  EXPECT_EQ(+event.image[0].properties.width, 4u);
  EXPECT_EQ(+event.image[0].properties.x_scale, 0.125f);
  EXPECT_EQ(+event.image[0].properties.y_offset, 0.5f);
  EXPECT_THAT(Pixels(event.image[0]), Each(14));
  EXPECT_THAT(Pixels(event.image[1]), Each(15));
  // The last byte of each table is checked, so a copy that stopped early would show.
  EXPECT_EQ(static_cast<const char*>(event.image[0].distortion_matrix)[ImageMessage::kTable - 1], 'l');
  EXPECT_EQ(static_cast<const char*>(event.image[1].distortion_matrix)[ImageMessage::kTable - 1], 'r');
  EXPECT_EQ(+event.image[0].data, +event.image[1].data) << "the layout asks for one block";
  EXPECT_EQ(allocator.given.size(), 3u) << "with the layout and the second table";

  // A poll that brings nothing still gives back the memory of the event before it.
  EXPECT_EQ(client.Poll(0), "none");
  EXPECT_TRUE(allocator.given.empty());

  ImageMessage other(8);
  // The layout now promises 15 bytes where 16 come. The frame must still arrive, but no longer in
  // one block: 5 allocations fit the layout and four parts by themselves, against 3 before.
  other.layout.entries[0].size = 15;  // not what comes
  other.Send(service);
  EXPECT_THAT(Pixels(Poll().image[1]), Each(17));
  EXPECT_EQ(allocator.given.size(), 5u);
  client.connection->CloseConnection();
  EXPECT_TRUE(allocator.given.empty());
}

TEST_F(Images, AreTurnedForCamerasBuiltInTurned) {
  service.Say(
      R"(kind: Event event { type: Device devices { devices { serial_number: "A" image_width: 4 image_height: 4
         calibration { type: 3 data: "{\"cameras\": [{}, {\"calibration\": {\"extrinsics\": "
                                     "{\"rotation\": {\"r11\": -1, \"r22\": -1, \"r33\": 1}}}}]}" } } } })");
  EXPECT_EQ(client.Poll(), "device 1 status 0 @1");

  ImageMessage message;
  // Each pixel gets its own index as its value, since the usual single shade would look the same
  // after any turn.
  for (int camera = 0; camera < 2; ++camera) {
    for (int i = 0; i < 16; ++i) message.parts[camera][i] = static_cast<char>(i);
  }
  message.Send(service);
  const VESK_IMAGE_EVENT event = Poll();
  // With pixel = 4 * row + column, the first row 3, 7, 11, 15 is the last column read downwards, a
  // quarter turn counterclockwise. The second image starts with the first column read upwards, 12,
  // 8, 4, 0, which is half a turn away from the first, as its rotation with -1, -1, 1 asks.
  EXPECT_THAT(Pixels(event.image[0]), ElementsAre(3, 7, 11, 15, 2, 6, 10, 14, 1, 5, 9, 13, 0, 4, 8, 12));
  EXPECT_THAT(Pixels(event.image[1]), ElementsAre(12, 8, 4, 0, 13, 9, 5, 1, 14, 10, 6, 2, 15, 11, 7, 3));
  EXPECT_EQ(+event.image[1].matrix_version, event.image[0].matrix_version + 1);
}

TEST_F(Images, ThatAreDamagedHarmNoOthers) {
  // Replaces the first match only, so "width: 4" spoils the first image and leaves the second as
  // it was. If the text isn't found, replace throws, and a case that no longer fits the
  // description can't pass unnoticed.
  const auto edit = [](std::string ImageMessage::*text, const char* from, const char* to) {
    return [=](ImageMessage& message) {
      std::string& edited = message.*text;
      edited.replace(edited.find(from), strlen(from), to);
    };
  };
  const auto description = &ImageMessage::description;
  const std::pair<std::function<void(ImageMessage&)>, const char*> cases[] = {
      {edit(description, "type: 419", "type: 418"), "event 265"},  // only the next one
      {[](auto& message) { message.description = "{}"; }, "ProtocolError"},
      {[](auto& message) { message.description = "{ event: { type: 419 } }"; }, "ProtocolError"},
      {[](auto& message) { message.description = "{ event: { type: 419, image_frame: { images: [{}] } } }"; },
       "ProtocolError"},
      {edit(description, "frame_id: 1", "status: 1"), "ProtocolError"},
      {edit(description, "buffer_index: 2", "buffer_index: 5"), "ProtocolError"},
      {edit(description, "width: 4", "width: 5"), "ProtocolError"},
      {edit(description, "height: 4", "height: -4"), "ProtocolError"},
      {edit(description, "height: 4", "height: 4, bytes_per_pixel: 2"), "ProtocolError"},
      {[](auto& message) { message.parts[3].pop_back(); }, "ProtocolError"},
      {[](auto& message) { message.parts.pop_back(); }, "ProtocolError"},
      {[](auto& message) { message.parts.assign(300, "x"); }, "ProtocolError"},
      {[](auto& message) { message.parts[0].clear(); }, "ProtocolError"},
  };
  // An intact frame 9 follows each spoilt one. Its shade 18 right after the failure, and nothing
  // after that, shows that the damage ends with its own message. In the "event 265" case the first
  // poll has already taken the intact frame.
  for (const auto& [spoil, outcome] : cases) {
    ImageMessage message;
    spoil(message);
    message.Send(service);
    ImageMessage(9).Send(service);
    EXPECT_EQ(client.Poll(), outcome) << message.description;
    if (outcome != std::string("event 265")) {
      EXPECT_THAT(Pixels(Poll().image[0]), Each(18)) << message.description;
    }
    EXPECT_EQ(client.Poll(10), "none") << message.description;
  }
  // One message is lost for each refusal: the null alone for 1, the exception and then the null
  // for 2. The count is back at 0 when frame 9 comes, so that one gets its memory.
  for (const int refusals : {1, 2}) {
    allocator.refusals = refusals;
    ImageMessage().Send(service);
    if (refusals == 2) ImageMessage().Send(service);
    ImageMessage(9).Send(service);
    for (int i = 0; i < refusals; ++i) EXPECT_EQ(client.Poll(), "InsufficientBuffer");
    EXPECT_THAT(Pixels(Poll().image[0]), Each(18));
  }
}

TEST_F(Images, StayWholeHoweverTheApplicationPolls) {
  constexpr int kFrames = 500;
  std::atomic<bool> sending = true;
  std::thread camera([&] {
    for (int i = 1; i <= kFrames; ++i) {
      ImageMessage(i).Send(service);
      if (i % 7 == 0)
        service.Say(R"(kind: Response device_serial: "B" response { type: Policy result: 0 policy: 0 })");
      if (i % 5 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    sending = false;
  });

  std::mt19937 random(1);
  const VESK_ALLOCATOR allocators[] = {callbacks, other.callbacks()};
  int images = 0;
  for (bool quiet = false; sending || !quiet;) {
    // The allocator changes between polls while older blocks are still out. Each block must go
    // back to the one that gave it, which the free callback checks by looking in its own set.
    client.connection->SetAllocator(&allocators[random() % 2]);
    if (random() % 50 == 0) allocator.refusals = 2;
    VESK_CONNECTION_MESSAGE message{};
    const std::string failure = FailureOf([&] { client.connection->Poll(random() % 6, &message); });
    EXPECT_THAT(failure, testing::AnyOf("", "InsufficientBuffer"));
    quiet = failure.empty() && message.type == eVeskEventType_None;
    if (message.type != eVeskEventType_Image) continue;

    const auto& event = *static_cast<const VESK_IMAGE_EVENT*>(message.event);
    // Shades are stored in one byte and wrap around: frame 200 has 2 * 200 = 400, which reads as
    // 144.
    const int shade = static_cast<int>(2 * event.info.frame_id);
    ASSERT_THAT(Pixels(event.image[0]), Each(shade % 256));
    ASSERT_THAT(Pixels(event.image[1]), Each((shade + 1) % 256));
    ++images;
  }
  camera.join();
  client.connection->CloseConnection();
  EXPECT_GT(images, 5) << "the others were skipped";
  EXPECT_TRUE(allocator.given.empty());
  EXPECT_TRUE(other.given.empty());
}

}  // namespace
}  // namespace vesk
