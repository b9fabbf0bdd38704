/*
 * Writes device descriptions as JSON from fixed templates, in which doubled braces stand for
 * single ones and text goes through `Quoted` for its quotes and escapes.
 */
#include "client_layer/events/IClientLayer.h"

#include <fmt/format.h>

#include "utility/Json.h"

namespace vesk {
namespace {

std::string Quoted(const std::string& text) { return WriteJson(text, {/*escapeSlash=*/false}); }

}  // namespace

std::string DeviceSummary::to_json() const {
  // Numbers go in bare, and `streaming` is printed as true or false, which JSON takes as it is.
  return fmt::format(
      R"({{"id":{},"type":{},"clients":{},"streaming":{},"serial_number":{}, "device_firmware":{}}})", id,
      Quoted(type), clients, streaming, Quoted(serial_number), Quoted(device_firmware));
}

std::string DeviceDetails::to_json() const {
  return fmt::format(R"({{"device_hardware":{},"device_serial":{},"device_firmware":{},"device_id":{}}})",
                     Quoted(device_hardware), Quoted(device_serial), Quoted(device_firmware), device_id);
}

}  // namespace vesk
