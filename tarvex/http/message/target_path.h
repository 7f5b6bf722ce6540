#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Which path a target stands for. Whoever decides by a path who serves it, or whether anybody may,
// has to compare this one and not the text that came.
namespace Tarvex::Http {

// What servers disagree on. The default is what RFC 3986 has, with nothing decoded.
struct PathReading {
   enum class Escapes : uint8_t {
      kLetters,  // nobody decodes them, or somebody has
      kBehind,   // decoded once "." and ".." are resolved; an escaped slash stays within its name
      kInNames,  // decoded before that
      kAll,      // an escaped slash parts names, too
   };
   enum class Parameters : uint8_t {
      kKept,
      kCut,       // /a;x/b is /a/b
      kCutFirst,  // before anything else is looked at
      kCutTwice,  // before and after the escapes are decoded
   };

   Escapes escapes = Escapes::kLetters;
   Parameters parameters = Parameters::kKept;
   bool isHashLetter = false;
   std::string_view escapedEnds = "";  // "?#": /a%3fb is /a, as our own server finds its handlers
   bool isBackslashSlash = false;
   bool hasEmptyNames = false;  // "/a//.." is /a/ and not /
   bool hasHost = false;        // "//a/b" is /b
};

// The path of a target without its query, and without ".", ".." and empty names. It goes on from
// `begun`, whose text is taken as it is.
//
// Who decodes gets each letter in one form: what would part names, end the path or begin an escape
// for the next reader is "%2F", "%3F", "%23" or "%25". A "#" that is a letter stays one. So such a
// path must not be read again.
std::string ReadPath(std::string_view target, const PathReading& reading = {},
                     std::string begun = "");

// The ways in which some server may read another path in this target, whose path is without "."
// and ".." as it stands; none for most targets. Nothing when it could be anywhere, or when finding
// out takes too long.
std::optional<std::vector<PathReading>> GetOtherReadings(std::string_view target);

// For our own server, which compares decoded targets with what hosts have registered: the path as
// its files are found, followed by the query as it is. To some folders a backslash is a slash.
std::string GetComparedPath(std::string_view decodedTarget);
std::string GetComparedTarget(std::string_view decodedTarget);

}  // namespace Tarvex::Http
