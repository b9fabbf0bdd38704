/*
 * Asks the handlers for hints, model information and model choice while one camera is being
 * tracked. Hints and tracking are requested first, and the test waits for hands so that a model is
 * active when the questions come. The lists that follow run in order against the same core.
 */
#include "HandlersTest.h"
#include "handlers/ModelMessageHandlers.h"

namespace vesk::test {
namespace {

TEST_F(CoreLayerTest, TellsAndChoosesModels) {
  start({{1, camera()}});
  push<AggregateHintsUpdate>(1, std::vector<std::string>{"quick"});
  push<StartTracking>(1);
  ASSERT_TRUE(sendsHands(1));

  // The hint shows up as requested but not as active. Without a device_id this handler answers
  // with an error, whereas GetModelInfo below takes the id as 0 and returns an empty list.
  expectAnswers(HintsMessageHandler(*core),
                {{R"({"type":"GetHints","payload":{"device_id":"1"}})",
                  R"({"payload":{"active_hints":[],"device_id":1,"requested_hints":["quick"]},"status":0,)"
                  R"("type":"GetHints"})"},
                 {R"({"type":"GetHints","payload":{}})",
                  R"({"error":"Could not get hints - device ID does not exist","payload":{},"status":1,)"
                  R"("type":"GetHints"})"}});
  expectAnswers(
      ModelInfoMessageHandler(*core),
      {{R"({"type":"GetModelInfo","payload":{"device_id":1}})",
        R"({"payload":{"active_models":[{"archive_name":"archive","model_id":1,"model_name":"first",)"
        R"("tags":["8x8","camera_count:2","cpu","calibration:","model_id:1","model_name:first"]}],)"
        R"("device_id":1},"status":0,"type":"GetModelInfo"})"},
       {R"({"type":"GetModelInfo","payload":{}})",
        R"({"payload":{"active_models":[],"device_id":0},"status":0,"type":"GetModelInfo"})"}});
  // The same model may be listed twice with different options, since the serial number is built
  // from both: "own" and "own|bone_length_correction". A malformed models list throws, but a
  // missing device_id or model name gives an error answer. The first stop ends the mode that the
  // start before it began, so the second one finds nothing active.
  expectAnswers(
      qm::MultiModelMessageHandler(*core),
      {{R"({"type":"SetModel","payload":{}})",
        R"({"error":"Expected \"device_id\" field.","payload":{},"status":1,"type":"SetModel"})"},
       {R"({"type":"SetModel","payload":{"device_id":1}})",
        R"({"error":"Exception caught: Model name is empty","payload":{"device_id":1},"status":1,)"
        R"("type":"SetModel"})"},
       {R"({"type":"GetCandidateModelsInfo","payload":{"device_id":7}})",
        R"({"error":"No such device: 7","payload":{"device_id":7},"status":1,)"
        R"("type":"GetCandidateModelsInfo"})"},
       {R"({"type":"GetCandidateModelsInfo","payload":{"device_id":1,"tracking_mode":"Desktop"}})",
        R"({"payload":{"candidate_models":[],"device_id":1},"status":0,"type":"GetCandidateModelsInfo"})"},
       {R"({"type":"StartMultiModelMode","payload":{"models":["own"]}})", "!Value is not a hash"},
       {R"({"type":"StartMultiModelMode","payload":{"models":[{}]}})", "!Key: 'model_name' not present"},
       {R"({"type":"StartMultiModelMode","payload":{"device_id":1,"models":[{"model_name":"own"},)"
        R"({"bone_length_correction":true,"model_name":"own"}]}})",
        R"({"payload":{"device_id":1,"models":[{"model_name":"own","serial_number":"own"},)"
        R"({"bone_length_correction":true,"model_name":"own","serial_number":"own|bone_length_correction"}]},)"
        R"("status":0,"type":"StartMultiModelMode"})"},
       {R"({"type":"StopMultiModelMode"})", R"({"status":0,"type":"StopMultiModelMode"})"},
       {R"({"type":"StopMultiModelMode"})", "!Multi-model model is not active"}});
}

}  // namespace
}  // namespace vesk::test
