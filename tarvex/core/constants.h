#pragma once

#include <cstdint>
#include <string_view>

// Names and texts that several subsystems share. Constant expressions, so they exist before any
// code of the process runs.
namespace Tarvex {

inline constexpr std::string_view kGzipExtension = ".gz";
inline constexpr std::string_view kIdAttribute = "id";
inline constexpr std::string_view kTrue = "true";
inline constexpr std::string_view kFalse = "false";
// The item of the log context that follows an operation from thread to thread.
inline constexpr char kOpId[] = "opId";
// The session object that holds a session's outstanding tickets.
inline constexpr char kSessionTicketDataKey[] = "SESSION_TICKET_DATA_KEY";

namespace Xml {

inline constexpr std::string_view kNamespaceAttribute = "xmlns";
inline constexpr std::string_view kCDataBegin = "<![CDATA[";
inline constexpr std::string_view kCDataEnd = "]]>";

}  // namespace Xml

namespace System {

inline constexpr std::string_view kCurrentFolder = ".";
inline constexpr std::string_view kNotAvailable = "n/a";

}  // namespace System

}  // namespace Tarvex
