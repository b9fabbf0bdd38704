#include "handlers/ClassifierMessageHandlers.h"

namespace vesk {
namespace {

void refuse(JsonMessage& answer) { answer.setError("Not implemented in production builds."); }

}  // namespace

ConfidenceValuesMessageHandler::ConfidenceValuesMessageHandler()
    : RequestHandler("Settings handler", {{"GetConfidenceValues", refuse}}) {}

InitKillThresholdMessageHandler::InitKillThresholdMessageHandler()
    : RequestHandler("Settings handler", {{"SetClassifierThresholds", refuse}}) {}

}  // namespace vesk
