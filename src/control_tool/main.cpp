/*
 * Describes the control utility's command line to CLI11 and runs the command that the user names.
 * A trial connection comes first and leads to no more than a warning. Run then registers the
 * subcommands, which write their values into one shared Options object and have callbacks that
 * read it. The callbacks run inside app.parse, so an exception from a command leaves through that
 * call. Run turns parse errors into exit codes, and main turns the remaining standard exceptions
 * into exit code 1.
 */
#include <CLI/CLI.hpp>
#include <exception>
#include <iostream>
#include <limits>
#include <string>

#include "ControlClient/ControlClient.h"
#include "control_tool/Commands.h"
#include "platform/Process.h"

namespace vesk {
namespace {

constexpr char kVersion[] = "1.0.0";

// Collects the parsed values of the subcommands. The registered options and callbacks hold
// references into it, so the object must stay alive in Run until app.parse has returned.
struct Options {
  ConfigOptions config;
  RecordOptions record;
  PlayOptions play;
  Thresholds thresholds;
};

void AddDevice(CLI::App& command, ConfigOptions& options) {
  // Registered on config itself and on the subcommands that concern a single device, with the same
  // target field. That lets --device stand before or after a name such as orientation.
  command.add_option("--device", options.device,
                     "Specify the serial number of a device to set a config value for,\n"
                     "in the case where multiple devices are connected to the service.\n"
                     "Case sensitive.");
}

/// A command below `config`; `config` runs it when the whole command line is read.
CLI::App& AddConfigAction(CLI::App& config, ConfigOptions& options, ConfigAction action, const char* name,
                          const char* description) {
  CLI::App* command = config.add_subcommand(name, description);
  // The action is captured by value because the parameter is gone by the time this runs. CLI11
  // calls a nested subcommand's callback before its parent's, so config finds the action already
  // chosen: "config tracking pause" first sets ConfigAction::Tracking and then reaches
  // RunConfigCommand.
  command->callback([&options, action] { options.action = action; });
  return *command;
}

void AddOrientation(CLI::App& config, ConfigOptions& options) {
  CLI::App& command = AddConfigAction(config, options, ConfigAction::Orientation, "orientation",
                                      "Specifies whether the camera is mounted as 'normal' or 'inverted' \n"
                                      "(rotated 180 degrees).");
  AddDevice(command, options);
  // A name without dashes makes a positional value in CLI11. "config orientation inverted" stores
  // "inverted", while "config orientation" leaves the field untouched, which stands for a listing.
  command.add_option("orientation", options.orientation,
                     "Passing no value lists camera orientations for all connected devices.\n"
                     "Possible settable values are: [normal, inverted].\n"
                     "If multiple devices are connected, you should specify which device to change using "
                     "--device");
}

void AddImagesStreaming(CLI::App& config, ConfigOptions& options) {
  // AddDevice is left out here because the setting belongs to the whole service; the returned
  // command is needed just to attach the positional value.
  AddConfigAction(config, options, ConfigAction::ImagesStreaming, "images-streaming",
                  "Specifies whether images will be streamed to VeskC clients \n"
                  "irrespective of whether the client.\n"
                  "This is a service specific setting, passing --device will have no effect.")
      .add_option("images-streaming", options.images_streaming, "Possible values are: [on, off]");
}

void AddTracking(CLI::App& config, ConfigOptions& options) {
  AddConfigAction(config, options, ConfigAction::Tracking, "tracking",
                  "Pause or resume the tracking service. \n"
                  "This is a service specific setting, passing --device will have no effect.")
      .add_option("tracking", options.tracking, "Possible values are: [pause, resume]");
}

void AddImageMasking(CLI::App& config, ConfigOptions& options) {
  CLI::App& command = AddConfigAction(config, options, ConfigAction::ImageMasking, "image-masking",
                                      "Mask out sections of the input images to the tracking service, \n"
                                      "helpful to get rid of problematic areas that may cause issues with \n"
                                      "tracking quality.");
  AddDevice(command, options);
  // The bounds at the end cover an empty list, which asks for the current masks, four fractions
  // alone, and four fractions with a colour. In "0.1 0.1 0.0 0.0 100" the fifth value is the
  // colour; a sixth value is a parse error.
  command
      .add_option("image-masking", options.mask,
                  "Passing no value lists masking for all connected devices.\n"
                  "Values must be given as a space separated list for lower upper left right fractional "
                  "values, followed optionally by the mask colour (0-255).\n"
                  "Example input: 0.1 0.1 0.0 0.0 100\n"
                  "Results in a 0.1 mask on lower and upper but no mask for left and right.\n"
                  "If multiple devices are connected, you should specify which device to change using "
                  "--device")
      ->expected(0, 5);
}

void AddConfig(CLI::App& app, ConfigOptions& options) {
  CLI::App* config =
      app.add_subcommand("config",
                         "Get/Set specific config options.\n"
                         "Passing no value gets the current value used by the tracking service.");
  // Runs after the callback of the nested subcommand. The action is still None when no subcommand
  // was named, as in a bare "config", and then the help is shown instead of sending a request.
  config->callback([&options, config] {
    if (options.action == ConfigAction::None)
      std::cout << config->help();
    else
      RunConfigCommand(options);
  });
  // The minimum of 0 lets a bare "config" parse, so that the callback above can print the help.
  config->require_subcommand(0, 1);
  AddDevice(*config, options);
  AddOrientation(*config, options);
  AddImagesStreaming(*config, options);
  AddTracking(*config, options);
  AddImageMasking(*config, options);
}

void AddRecord(CLI::App& app, RecordOptions& options) {
  CLI::App* record = app.add_subcommand("record",
                                        "Create recordings from Zorvalith cameras\n"
                                        "Note: a client such as the Zorvalith Control Panel needs to be\n"
                                        "connected to the server for images to be recorded.");
  // The order decides when flags are combined: --save-settings wins over --stop, and a recording
  // starts only when neither is given.
  record->callback([&options] {
    if (options.save_settings) return RunSaveRecordingSettings(options);
    if (options.stop) return RunStopRecording(options);
    RunRecordCommand(options);
  });
  record->ignore_case();
  // Defaults are copied into an option when it is added, so this has to come before the add_option
  // and add_flag calls. The line before concerns the word "record" itself, this one the option
  // names.
  record->option_defaults()->ignore_case();
  record->add_option("--device", options.device, "Device id of device as reported by 'devices' subcommand")
      ->required();
  record->add_option("--name", options.name,
                     "Name of new recording\nUse a '.bin' extension for bin recording or '.bin2' for bin2");
  // Rejects 0 while parsing, before any request is sent; 1 to 4294967295 pass. The last argument
  // is the name that the help shows for the range.
  record->add_option("--num_frames", options.num_frames, "The number of frames to record")
      ->check(CLI::Range(uint32_t{1}, std::numeric_limits<uint32_t>::max(), "POSITIVE"));
  record->add_flag("--pause-tracking", options.pause_tracking,
                   "Pause tracking while recording\nReduces system load on resource constrained systems");
  record->add_flag("--stop", options.stop, "Stop recording");
  record->add_flag("--repeat", options.repeat,
                   "Record to consecutive files each containing the number of frames provided");
  record->add_flag(
      "--save-settings", options.save_settings,
      "Instead of starting a recording, set recording config options that will be recalled when a "
      "`StartRecording` message is sent without required arguments");
}

void AddPlay(CLI::App& app, PlayOptions& options) {
  CLI::App* play = app.add_subcommand("play",
                                      "Play an Zorvalith camera recording\n"
                                      "The recording will play back through the server via 'virtual camera'\n"
                                      "Note: a client such as the Zorvalith Control Panel needs to be\n"
                                      "connected to the server for recording to be viewed.");
  play->callback([&options] { RunPlayCommand(options); });
  // Must precede the options below, which take it over as they are added. Only their names ignore
  // case; the word "play" has to be written in lower case.
  play->option_defaults()->ignore_case();
  play->add_option("--filepath", options.filepath, "Absolute filepath to file input location");
  play->add_option("--name", options.name, "Name of recording")->required();
  play->add_option("--calibration", options.calibration,
                   "Name of calibration for .bin recordings\n"
                   "Note: this file should be in the same directory as the recording");
  play->add_option("--camera_type", options.camera_type,
                   "Recorded camera type for .bin recordings\nPossible values are: [KVN, TQ880, KVN2]");
  play->add_option("--fps", options.fps, "Framerate of recording (if different from the default)");
  play->add_flag("--once", options.once, "Video should only play once");
}

void AddThreshold(CLI::App& app, Thresholds& thresholds) {
  CLI::App* threshold = app.add_subcommand(
      "threshold", "Tune the acquire confidence and release confidence thresholds for the loaded model");
  threshold->callback([&thresholds] { RunThresholdCommand(thresholds); });
  // The option takes both values at once, and the check applies to each of them with the limits
  // included. "--set 0.8 0.3" gives an acquire confidence of 0.8 and a release confidence of 0.3;
  // "--set 0.8 1.3" is a parse error.
  threshold
      ->add_option("--set", thresholds,
                   "Set the acquire confidence/release confidence threshold pair. The first value is acquire "
                   "confidence and the second is release confidence")
      ->required()
      ->check(CLI::Range(0.0, 1.0));
}

// Connects just to see whether that works and drops the client at once. Whatever the constructor
// throws ends here, so help and parse errors still work without the service.
void WarnWithoutService() {
  try {
    const ControlClient client;
  } catch (...) {
    std::cout
        << "Warning: Unable to connect to Zorvalith Tracking Service, some features have been disabled.\n";
  }
}

/// The commands run as soon as the command line is read.
int Run(int argc, char** argv) {
  CLI::App app(std::string("Zorvalith tracking control utility, version ") + kVersion);
  // Allows one command per call at most. Zero is allowed so that a call without arguments gets the
  // help below instead of a parse error.
  app.require_subcommand(0, 1);
  Options options;
  app.add_subcommand("devices", "Query camera information for diagnostic purposes.")
      ->callback(RunDevicesCommand);
  AddConfig(app, options.config);
  AddRecord(app, options.record);
  AddPlay(app, options.play);
  AddThreshold(app, options.thresholds);
  try {
    app.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    // A request for help also arrives as a ParseError. For that, exit prints the help to the
    // standard output and returns 0; for real mistakes it prints to the error stream and returns a
    // nonzero code.
    return app.exit(error, std::cout, std::cerr);
  }
  // After parsing, this lists the subcommands that were actually named, not all that are
  // registered.
  if (app.get_subcommands().empty()) std::cout << app.help() << '\n';
  return 0;
}

}  // namespace
}  // namespace vesk

int main(int argc, char** argv) {
  vesk::platform::SurviveFailedWrites();  // what a command has started is ended also when nobody reads on
  vesk::WarnWithoutService();
  try {
    return vesk::Run(argc, argv);
  } catch (const vesk::ReportedFailure&) {
    // The command has already told the user what went wrong, so only the exit code is left to set.
    return 1;
  } catch (const std::exception& error) {
    std::cout << "Error occurred: " << error.what() << "\nExiting.\n";
    return 1;
  }
}
