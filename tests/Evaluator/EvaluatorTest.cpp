/*
 * Runs whole evaluators on small networks, from camera frames and calibrations to poses, gestures,
 * patches, dumps and broadcasts. Some of the networks derive a hand's presence from the brightness
 * of its image, others copy their inputs into the left joints, so that the pose reveals what the
 * evaluator fed them. Evaluator::create gives an empty pointer for a model it can't use, while an
 * unsuitable set of frames makes getOutput throw. An evaluator carries state from run to run, so
 * the number and order of getOutput calls matter.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <opencv2/imgproc.hpp>
#include <thread>

#include "Calibration/FlatCalibration.h"
#include "ControlClient/SocketClient.h"
#include "Evaluator/Evaluator.h"
#include "Evaluator/TensorDumper.h"
#include "HandTracker/hand_model/CapsuleHand.h"
#include "Models.h"
#include "Streaming/BroadcastServerHost.h"
#include "Streaming/StreamPayloadEncoder.h"
#include "support/UserFolder.h"
#include "support/WaitUntil.h"

namespace vesk {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using testing::Pointwise;

using Frames = std::vector<std::shared_ptr<ImageFrame>>;

std::shared_ptr<Calibration> calibrationOf(std::vector<float> values) {
  return std::make_shared<FlatCalibration>(std::move(values), "flat");
}

// Builds the joints of a capsule hand as the test model should report them. The right hand is the
// left one mirrored by negating the first basis vector; update() must follow, as the positions are
// read from the hand afterwards. The map writes x, y and z of one joint after the other, in metres
// instead of millimetres.
TestModelJoints joints(bool left) {
  CapsuleHand hand;
  if (!left) hand.basis.col(0) = -hand.basis.col(0);
  hand.update();
  const HandJoints inMillimetres = hand.getJointPositions();
  TestModelJoints joints;
  Eigen::Map<Eigen::Matrix<float, 3, HandJoints::kCount>>(joints.data()) = inMillimetres.points / 1000;
  return joints;
}

TEST(Evaluator, FindsHandsInPicturesOfEverySize) {
  TestModelOptions options;
  options.leftJoints = joints(true);
  options.rightJoints = joints(false);
  options.patchesAndGestures = true;
  // One value differs from zero, so the 42 that comes out as the left scalar below can only stem
  // from this place.
  std::vector<float> numbers(71);
  numbers[12] = 42;

  for (const cv::Size size : {cv::Size(384, 384), cv::Size(640, 240)}) {
    SCOPED_TRACE(size.width);
    // Flips on each pass, so one size runs with byte images and the other with the other input
    // type.
    options.takesBytes = !options.takesBytes;
    const TestModel network = writeTestModel(options);
    const auto model = modelOf({network}, "\"image_resolution\": [" + std::to_string(size.width) + "," +
                                              std::to_string(size.height) + "]");
    const auto evaluator = Evaluator::create(calibrationOf(numbers), model, {}, false);
    ASSERT_TRUE(evaluator);
    EXPECT_FLOAT_EQ(evaluator->getInitThreshold(), 0.05f);
    EXPECT_FLOAT_EQ(evaluator->getKillThreshold(), 0.5f);

    // A round light in the middle of the right camera's picture.
    cv::Mat pixels(2 * size.height, size.width, CV_8U, cv::Scalar(0));
    // Both images lie in one matrix, the left above the right, so 3/2 of the height is the middle
    // of the lower one. For 640 x 240 that is the point (320, 360) with a radius of 60.
    cv::circle(pixels, {size.width / 2, size.height * 3 / 2}, size.height / 4, 200, cv::FILLED);
    const cv::Mat right = pixels.rowRange(size.height, 2 * size.height);
    const auto frame = std::make_shared<ImageFrame>(pixels);

    // Two runs on the same evaluator: the right scalar counts them, which works only if the state
    // that one run puts out goes into the next.
    for (int run = 1; run <= 2; ++run) {
      const EvaluatorOutput output = evaluator->getOutput({frame}, nullptr);
      EXPECT_EQ(output.pose.leftPresence(), 0);
      // Presence is the mean brightness less the init threshold. For 640 x 240 the disc covers
      // about 0.074 of the image, which gives 0.074 * 200 / 255 - 0.05, or about 0.008. The dark
      // left image would end below zero, but 0 is reported.
      EXPECT_NEAR(output.pose.rightPresence(), cv::mean(right)[0] / 255 - 0.05, 1e-4);
      EXPECT_THAT(output.pose.leftJoints(), Pointwise(FloatEq(), options.leftJoints));
      EXPECT_THAT(output.pose.rightJoints(), Pointwise(testing::FloatNear(1e-3f), options.rightJoints));
      EXPECT_EQ(output.pose.rightVariance(), -3);
      EXPECT_EQ(output.pose.leftScalarA(), 42) << "from the calibration";
      EXPECT_EQ(output.pose.rightScalarA(), run) << "from the state";
      EXPECT_EQ(output.gestures, std::make_pair(1, 2));
      ASSERT_EQ(output.patches.size(), 1u);
      EXPECT_THAT(output.patches[0].dims, ElementsAre(1, 16, 16, 2));
    }

    // Far above the brightness of the disc, so the right hand must vanish and its patch with it.
    evaluator->setInitThreshold(0.9f);
    // This result is dropped and only the next one is checked, so the test leaves open whether a
    // new threshold already counts in the first run after it was set.
    evaluator->getOutput({frame}, nullptr);
    const EvaluatorOutput output = evaluator->getOutput({frame}, nullptr);
    EXPECT_EQ(output.pose.rightPresence(), 0);
    EXPECT_TRUE(output.patches.empty());
    EXPECT_FLOAT_EQ(evaluator->getInitThreshold(), 0.9f);
  }
}

/// A lamp in the corner is no hand: the dark frames show it, too.
TEST(Evaluator, FindsHandsBetweenDarkFrames) {
  TestModelOptions options;
  options.leftJoints = joints(true);
  options.rightJoints = joints(false);
  // Three frames of two images each.
  options.imageCount = 6;
  const auto evaluator = Evaluator::create(
      calibrationOf({1}),
      modelOf({writeTestModel(options)}, "\"image_resolution\": [64, 64], \"frame_subtraction\": true"), {},
      false);
  ASSERT_TRUE(evaluator);
  cv::Mat dark(128, 64, CV_8U, cv::Scalar(0));
  // The lamp lies in the left image only and doesn't touch the bright square added below.
  dark(cv::Rect(0, 0, 16, 16)).setTo(100);
  // A plain copy of a cv::Mat shares its pixels, so without clone() the squares would appear in
  // the dark frames as well.
  cv::Mat lit = dark.clone();
  // The same square in both images, whose top rows are 0 and 64.
  for (const int top : {0, 64}) lit(cv::Rect(16, top + 16, 32, 32)).setTo(200);
  const auto frame = [](const cv::Mat& image) {
    return std::make_shared<ImageFrame>(image, 0, 0, 0, 0, false, 2, std::vector<uint32_t>(2, 1),
                                        std::vector<uint32_t>(2, 1), std::vector<uint32_t>(2));
  };
  const PoseData pose = evaluator->getOutput({frame(dark), frame(lit), frame(dark)}, nullptr).pose;
  // The square fills 32 * 32 of 64 * 64 pixels, a quarter, which gives 200 / 255 / 4 - 0.05, about
  // 0.146. A lamp that wasn't subtracted would add 100 / 255 / 16, about 0.025, far more than the
  // tolerance.
  EXPECT_NEAR(pose.leftPresence(), 200 / 255.0 / 4 - 0.05, 1e-4);
  EXPECT_THAT(pose.leftJoints(), Pointwise(testing::FloatNear(1e-3f), options.leftJoints));
  EXPECT_THAT(pose.rightJoints(), Pointwise(testing::FloatNear(1e-3f), options.rightJoints));
}

// One thread moves the threshold while another evaluates. The results during the race are ignored,
// as they depend on timing; what counts is that the last value set holds once the thread has been
// joined.
TEST(Evaluator, TakesThresholdsFromAnyThread) {
  const auto evaluator = Evaluator::create(
      calibrationOf({1}), modelOf({writeTestModel({})}, "\"image_resolution\": [8, 8]"), {}, false);
  ASSERT_TRUE(evaluator);
  const auto frame = std::make_shared<ImageFrame>(cv::Mat(16, 8, CV_8U, cv::Scalar(255)));
  std::thread client([&] {
    // Ends at 0.005 * 100 = 0.5. The images are all white, with a brightness of 1, so the final
    // presence is 1 - 0.5.
    for (int i = 0; i <= 100; ++i) evaluator->setInitThreshold(0.005f * static_cast<float>(i));
  });
  for (int i = 0; i < 100; ++i) evaluator->getOutput({frame}, nullptr);
  client.join();
  // As above, one run passes before the new threshold is checked.
  evaluator->getOutput({frame}, nullptr);
  EXPECT_NEAR(evaluator->getOutput({frame}, nullptr).pose.leftPresence(), 0.5f, 1e-5f);
}

/// A set of frames with two images of 2 x 1 pixels each, which count from 1.
Frames threeFrames() {
  Frames frames;
  for (uint32_t i = 0; i < 3; ++i) {
    // A new matrix for each frame, since frames made from a single one could share its pixels. Row
    // 0 is the first image and row 1 the second: frame 1 holds 5, 6 and 7, 8.
    cv::Mat pixels(2, 2, CV_8U);
    for (uint32_t pixel = 0; pixel < 4; ++pixel) pixels.data[pixel] = static_cast<uint8_t>(4 * i + pixel + 1);
    // Each list of settings has one number per image, and all of them differ between images and
    // lists, so a mix-up of the order would show in the result.
    frames.push_back(std::make_shared<ImageFrame>(pixels, 0, 0, 0, 0, i != 1, 2, std::vector{i, i + 10},
                                                  std::vector{i + 20, i + 30}, std::vector{i + 40, i + 50}));
  }
  return frames;
}

// Feeds known numbers into each kind of input and compares them with what the echo model repeats
// in the left joints. The order of `expected` must be the order in which the inputs are given to
// echoModel.
TEST(Evaluator, GivesTheModelAllThatItAsksFor) {
  using tflite::file::Type;
  // The first pixel of all six images, then the second of all six. The planar layout has image
  // after image instead.
  const std::vector<float> interleaved{1, 3, 5, 7, 9, 11, 2, 4, 6, 8, 10, 12};
  const std::vector<float> planar{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
  const struct {
    std::string format;
    std::vector<int> shape;
    Type type;
    std::vector<float> pixels;
  } cases[] = {{"stereo_nhwc_var", {1, 1, 2, 6}, Type::Float32, interleaved},
               {"stereo_nhwc_var", {1, 1, 2, 6}, Type::UInt8, interleaved},
               {"stereo_nchw_var", {1, 6, 1, 2}, Type::Float32, planar},
               {"stereo_nchw_var", {1, 6, 1, 2}, Type::UInt8, planar}};
  for (const auto& [format, shape, type, pixels] : cases) {
    SCOPED_TRACE(format + " " + std::to_string(static_cast<int>(type)));
    const auto model = modelOf({echoModel({{"input_image", format, shape, type},
                                           {"exposure_gain_alpha", "any", {1, 20}},
                                           {"image_input_shape", "any", {4}, Type::Int32},
                                           {"calibration", "any", {1, 4}},
                                           {"init_threshold", "classifier_threshold", {1}},
                                           {"kill_threshold", "classifier_threshold", {1}},
                                           {"filter_palm_vel", "filter_parameter", {1}}})},
                               R"("image_resolution": [2, 1], "frame_subtraction": true)");
    const auto evaluator =
        Evaluator::create(calibrationOf({1, 2, 3, 4}), model, {{"kill_threshold", 0.6f}}, false);
    ASSERT_TRUE(evaluator);
    EXPECT_TRUE(evaluator->usesFrameSubtraction());
    // Replaces the four values given to create. The two new ones fill the front of the input and
    // zeros the rest, hence 5, 6, 0, 0 below.
    evaluator->setCameraCalibration(calibrationOf({5, 6}));

    std::vector<float> expected = pixels;
    // Three lists of six numbers, each ordered by frame and then by image, make 18. The input has
    // 20 places, and the last two hold 1.
    const std::vector<float> settings{0,  10, 1,  11, 2,  12, 20, 30, 21, 31,
                                      22, 32, 40, 50, 41, 51, 42, 52, 1,  1};
    // Calibration, init threshold, kill threshold and filter parameter. 0.7 comes from the model's
    // arg_dict, 0.6 from the map given to create, which wins over the model's 0.5, and 0.3 applies
    // although the arg_dict doesn't name that parameter.
    const std::vector<float> rest{5, 6, 0, 0, 0.7f, 0.6f, 0.3f};
    expected.insert(expected.end(), settings.begin(), settings.end());
    expected.insert(expected.end(), shape.begin(), shape.end());
    expected.insert(expected.end(), rest.begin(), rest.end());
    // The inputs make 12 + 20 + 4 + 7 = 43 numbers; the echo model pads the remaining left joints
    // with zeros.
    expected.resize(84);
    EXPECT_THAT(evaluator->getOutput(threeFrames(), nullptr).pose.leftJoints(),
                Pointwise(FloatEq(), expected));

    Frames frames = threeFrames();
    // Three more than the two it had: 18 + 3 = 21 settings no longer fit into 20 places.
    frames[0]->alphas.resize(5);
    EXPECT_THROW(evaluator->getOutput(frames, nullptr), std::runtime_error) << "too many settings";
    frames = threeFrames();
    frames.pop_back();
    EXPECT_THROW(evaluator->getOutput(frames, nullptr), std::runtime_error) << "an image too few";
    // Brings the set back to three frames, but with rows of 3 pixels instead of 2.
    frames.push_back(std::make_shared<ImageFrame>(cv::Mat(2, 3, CV_8U, cv::Scalar(0))));
    EXPECT_THROW(evaluator->getOutput(frames, nullptr), std::runtime_error) << "another size";
    EXPECT_THROW(evaluator->getOutput({}, nullptr), std::out_of_range);
  }
}

// The same description with a Float32 image is accepted in RefusesModelsThatItCannotUse, so the
// Int8 type alone makes the difference. It is turned down on creation, before there is a frame.
TEST(Evaluator, RefusesModelsThatCouldNeverTakeAnImage) {
  using tflite::file::Type;
  const auto model = modelOf({echoModel({{"input_image", "stereo_nhwc_var", {1, 1, 2, 2}, Type::Int8},
                                         {"calibration", "any", {1, 4}},
                                         {"init_threshold", "classifier_threshold", {1}},
                                         {"kill_threshold", "classifier_threshold", {1}}})},
                             R"("image_resolution": [2, 1])");
  EXPECT_FALSE(Evaluator::create(calibrationOf({1}), model, {}, false));
}

// Loads native_model.c in both its builds, one with an input per image and one with a single input
// for all, and expects the same results from them.
TEST(Evaluator, LetsNativeModelsReadTheCamerasImages) {
  for (const char* library : {NATIVE_MODEL, NATIVE_MODEL_COMBINED}) {
    SCOPED_TRACE(library);
    std::ifstream file(library, std::ios::binary);
    const std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    const auto model =
        modelOf({{bytes, ""}}, R"("image_resolution": [2, 2], "frame_subtraction": true)", "aot");
    // Of a camera that tells nothing but pixels.
    Frames frames;
    for (uint8_t i = 0; i < 3; ++i) {
      frames.push_back(std::make_shared<ImageFrame>(cv::Mat(4, 2, CV_8U, cv::Scalar(i))));
      // Row 2 is the top of the second image, so the first pixels of the six images are 0, 10, 1,
      // 11, 2 and 12.
      frames.back()->matrix.at<uint8_t>(2, 0) = static_cast<uint8_t>(i + 10);
    }
    // Runs a new evaluator once and returns the eight numbers that the library writes: six pixels,
    // the init threshold and the reciprocal of the first exposure.
    const auto shown = [&](const ThresholdMap& thresholds) {
      const auto evaluator = Evaluator::create(calibrationOf({1}), model, thresholds, false);
      EXPECT_TRUE(evaluator);
      if (thresholds.empty()) {
        // Without a threshold at creation this model has none to change, and it shows -1 for it.
        EXPECT_THROW(evaluator->setInitThreshold(0.5f), std::runtime_error);
      }
      const PoseData pose = evaluator->getOutput(frames, nullptr).pose;
      return std::vector<float>(pose.leftJoints().begin(), pose.leftJoints().begin() + 8);
    };
    // The final 1 means an exposure of 1 in the very first run, although the camera reported no
    // settings.
    EXPECT_THAT(shown({}), ElementsAre(0, 10, 1, 11, 2, 12, -1, 1));
    EXPECT_THAT(shown({{"init_threshold", 0.25f}}), ElementsAre(0, 10, 1, 11, 2, 12, 0.25f, 1));
  }
}

TEST(Evaluator, RunsStagesInOrderOrNotAtAll) {
  // The second stage writes the hands of the first anew, but only for images of 64 x 64 pixels.
  TestModel first = writeTestModel({});
  const std::string outputs = "\"outputs\": [";
  const std::string image = R"({"name": "input_image", "class": "input_image", "format": "stereo_nhwc_var"})";
  // Lists the image among the outputs of the first stage, in its description only, so that the
  // second stage can find an input of that name.
  first.metadata.replace(first.metadata.find(outputs), outputs.size(), outputs + image + ",");

  using tflite::file::Operator;
  tflite::ModelWriter writer;
  const int input = writer.addTensor("input_image", {1, 64, 64, 2});
  const int flat = writer.addTensor("flat", {64 * 64 * 2});
  const int mean = writer.addTensor("mean", {1});
  const int hands = writer.addTensor("hands", {1, 184});
  tflite::file::ReducerOptionsT keep;
  keep.keep_dims = true;
  // The constant shape fits 64 * 64 * 2 = 8192 values only. Images of 32 x 32 have 2048, which is
  // why creation fails for them below.
  writer.addNode(Operator::RESHAPE, {input, writer.addConstant({64 * 64 * 2})}, flat);
  writer.addNode(Operator::MEAN, {flat, writer.addConstant({0})}, mean, keep);
  // Adding the mean to 184 zeros spreads it over the whole hand data.
  writer.addNode(Operator::ADD, {writer.addConstant({1, 184}, std::vector<float>(184)), mean}, hands,
                 tflite::file::AddOptionsT());
  const TestModel second{writer.write({input}, {hands}),
                         "{\"inputs\": [" + image + "], " + outputs +
                             R"({"name": "hands", "class": "hand_data", "format": "hands184"}]})"};

  const auto create = [&](const std::string& resolution) {
    return Evaluator::create(calibrationOf({1}),
                             modelOf({first, second}, "\"image_resolution\": " + resolution), {}, {});
  };
  EXPECT_FALSE(create("[32, 32]"));
  const auto evaluator = create("[64, 64]");
  ASSERT_TRUE(evaluator);
  const auto frame = std::make_shared<ImageFrame>(cv::Mat(128, 64, CV_8U, cv::Scalar(100)));
  // 100 is the plain mean of the pixels, which only the second stage writes. The first stage, run
  // alone in the tests above, reports a share of full brightness less the threshold, which is
  // below 1.
  EXPECT_EQ(evaluator->getOutput({frame}, nullptr).pose.leftPresence(), 100);
}

// Starts from a model that works and spoils one thing at a time. The accepted case comes first, as
// the refusals would prove nothing if the baseline failed as well.
TEST(Evaluator, RefusesModelsThatItCannotUse) {
  const TestModel good = echoModel({{"input_image", "stereo_nhwc_var", {1, 1, 2, 2}},
                                    {"calibration", "any", {1, 4}},
                                    {"init_threshold", "classifier_threshold", {1}},
                                    {"kill_threshold", "classifier_threshold", {1}}});
  const std::string members = "\"image_resolution\": [2, 1]";
  const auto create = [&](const std::vector<TestModel>& stages, const std::string& members,
                          const std::string& engine, bool correctBones) {
    return Evaluator::create(calibrationOf({1}), modelOf(stages, members, engine), {}, correctBones);
  };
  EXPECT_TRUE(create({good}, members, "tflite", false));
  EXPECT_FALSE(create({good}, members, "tflite", true)) << "no last pose";
  EXPECT_FALSE(create({good}, members, "aot", false)) << "no library";
  EXPECT_FALSE(create({good}, members, "snpe", false)) << "no such engine";
  EXPECT_FALSE(create({good}, "\"frame_subtraction\": true," + members, "tflite", false)) << "no settings";
  EXPECT_FALSE(create({good}, "\"camera_count\": 2", "tflite", false)) << "no size";
  EXPECT_FALSE(create({good, good}, members, "tflite", false)) << "no connection";
  EXPECT_FALSE(create({{{1, 2, 3}, good.metadata}}, members, "tflite", false)) << "no network";
  EXPECT_FALSE(Evaluator::create(nullptr, modelOf({good}, members), {}, false)) << "no calibration";

  TestModel swapped = writeTestModel({});
  EXPECT_TRUE(create({swapped}, members, "tflite", false));
  const std::string name = "\"name\": \"hand_data\"";
  // Only the name changes. The class and format of the entry stay, so the refusal shows that they
  // don't suffice when the name belongs to something else.
  swapped.metadata.replace(swapped.metadata.find(name), name.size(), "\"name\": \"frame_state_out\"");
  EXPECT_FALSE(create({swapped}, members, "tflite", false)) << "another output for the hands";

  for (const char* needed :
       {"stereo_nhwc_var", "hands184", "\"calibration\"", "\"kill_threshold\"", "arg_dict"}) {
    TestModel model = good;
    // Overwrites the second character of each match. The length stays the same, so the JSON
    // remains well-formed, and the changed text no longer matches, so the search moves on and
    // ends.
    for (size_t at = 0; (at = model.metadata.find(needed, at)) != std::string::npos;)
      model.metadata[at + 1] = 'X';
    EXPECT_FALSE(create({model}, members, "tflite", false)) << needed;
  }
}

// The caller gets a pose with corrected bones, while dumps and broadcasts carry the model's own
// numbers. A socket client connected to a real server receives the broadcast.
TEST(Evaluator, CorrectsBonesButShowsWhatTheModelSaid) {
  const test::UserFolder folder;
  // Both files must be in place before the evaluator is created, as its last argument is left
  // empty there and the correction is switched on here.
  std::ofstream(folder / "hand_tracker_config.json") << R"({"bone_length_correction": true})";
  std::ofstream(folder / "user_bone_lengths.json")
      << R"({"thumb_lengths": [1, 1, 1], "index_lengths": [1, 1, 1, 1], "middle_lengths": [1, 1, 1, 1],
             "ring_lengths": [1, 1, 1, 1], "pinky_lengths": [1, 1, 1, 1]})";

  BroadcastServerHost host;
  // Between 10000 and 19999, by process, so that test processes running side by side rarely meet
  // on the same port.
  const std::string port = std::to_string(10000 + getpid() % 10000);
  host.Start("127.0.0.1", port);
  std::promise<std::string> received;
  const auto client = CreateSocketClient("127.0.0.1", port);
  client->SetBinaryMessageHandler([&](const std::string& message) {
    // A promise takes one value only; a second binary message would make set_value throw.
    received.set_value(message);
    return true;
  });
  std::promise<void> answered;
  client->SetMessageHandler([&](const std::string&) {
    answered.set_value();
    return true;
  });
  client->SetConnectRetryInterval(std::chrono::milliseconds(2));
  client->Start();
  ASSERT_TRUE(test::waitUntil([&] { return client->IsConnected(); }));
  // Being connected on the client's side isn't enough: a broadcast sent before the server has
  // registered the client would be lost, and the last line would wait forever.
  client->Send(R"({"type": "GetVersion"})");
  answered.get_future().get();  // by then the server knows this client, too

  TestModelOptions options;
  options.leftJoints = joints(true);
  const auto evaluator = Evaluator::create(
      calibrationOf({1}), modelOf({writeTestModel(options)}, "\"image_resolution\": [8, 8]"), {}, {});
  ASSERT_TRUE(evaluator);
  const auto frame = std::make_shared<ImageFrame>(cv::Mat(16, 8, CV_8U, cv::Scalar(255)));
  const PoseData pose = evaluator->getOutput({frame}, nullptr).pose;
  // Bone 0 has the length 1 from the user's file and not that of the capsule hand.
  EXPECT_NEAR(boneLengthsFromJoints(pose.leftJoints().data())[0], 1, 1e-5);

  std::array<float, PoseData::kSize> raw[2];
  {
    TensorDumper dumper(folder / "run");
    // Dumping twice without a run in between must append the same numbers twice.
    for (int i = 0; i < 2; ++i) dynamic_cast<const Evaluator&>(*evaluator).dumpOutputTensors(dumper);
    float value = 1;
    dumper.dump_tensor({&value, {1}, TensorType::Float32}, {"", "../a", "b/c", TensorDirection::Output});
  }
  // Slashes in the class and the format become underscores, so the dump stays in the folder
  // instead of following the path.
  EXPECT_TRUE(std::filesystem::exists(folder / "run-.._a-b_c.dat"));
  std::ifstream dump(folder / "run-hand_data-hands184.dat", std::ios::binary);
  // The dumper is gone by now, so its output is complete. The file holds bare floats, exactly two
  // sets without a header, as the check for its end confirms.
  ASSERT_TRUE(dump.read(reinterpret_cast<char*>(raw), sizeof raw));
  EXPECT_EQ(dump.peek(), EOF);
  EXPECT_EQ(raw[0], raw[1]);
  EXPECT_THAT(PoseData(raw[0].data()).leftJoints(), Pointwise(testing::FloatNear(1e-5f), options.leftJoints));
  // The client got the same uncorrected numbers as the dump.
  EXPECT_EQ(received.get_future().get(), StreamPayloadEncoder::handPose(raw[0].data(), raw[0].size()));
}

}  // namespace
}  // namespace vesk
