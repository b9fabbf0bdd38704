#pragma once

namespace vesk {

/// The version of service, client library and tools, which are released together.
constexpr char kLibraryVersion[] = "6.2.0";
/// The version of the messages between service and clients.
constexpr char kProtocolVersion[] = "3.1.0";

/// The commit that the program was built from: eight hexadecimal digits, or zeros when that isn't known.
const char* BuildRevision();

}  // namespace vesk
