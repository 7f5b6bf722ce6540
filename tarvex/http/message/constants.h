#pragma once

#include <cstdint>
#include <string_view>

namespace Tarvex::Http {

inline constexpr std::string_view kHttpScheme = "http";
inline constexpr std::string_view kHttpsScheme = "https";
// What URIs carry unescaped beside letters and digits.
inline constexpr std::string_view kUnreservedMarks = "-._~";
inline constexpr std::string_view kCsrfTokenHeader = "Ostrel-CSRF-Token";

// The most bytes of a forwarded client address.
inline constexpr int32_t MAX_XFF_SIZE = 64;
// Room that the proxy keeps in front of a request for the headers it adds: the forwarding headers,
// and with them the line of the request.
inline constexpr int32_t kForwardHeaderOffset = MAX_XFF_SIZE + 26;
inline constexpr int32_t kRequestLineOffset = kForwardHeaderOffset + 512;

namespace MediaType {

inline constexpr std::string_view kXml = "text/xml";
inline constexpr std::string_view kHtml = "text/html";
inline constexpr std::string_view kPlain = "text/plain";
inline constexpr std::string_view kJpeg = "image/jpeg";
inline constexpr std::string_view kGif = "image/gif";
inline constexpr std::string_view kSvg = "image/svg+xml";
inline constexpr std::string_view kFontSfnt = "application/font-sfnt";
inline constexpr std::string_view kFontWoff = "application/font-woff";
inline constexpr std::string_view kOctetStream = "application/octet-stream";
inline constexpr std::string_view kPdf = "application/pdf";
inline constexpr std::string_view kCss = "text/css";
inline constexpr std::string_view kPng = "image/png";
inline constexpr std::string_view kWord = "application/msword";
inline constexpr std::string_view kIcon = "image/x-icon";
inline constexpr std::string_view kJavaScript = "application/javascript";
inline constexpr std::string_view kZip = "application/zip";

}  // namespace MediaType

}  // namespace Tarvex::Http
