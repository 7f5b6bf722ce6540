#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

namespace Tarvex::Http {

// Whether a path, read with either slash, has a component ".." or "...". Nothing that has one may
// reach the file system.
bool HasParentStep(std::string_view path);

// Whether a normalised path is the directory or lies below it. Links are not looked at: what the
// owner of a directory links into it belongs there.
bool IsWithin(std::string_view path, std::string_view directory);

// Which directory serves which paths. Prefixes are compared letter by letter with the path that is
// meant, and the longest one counts. They end where a name ends: "/docs" does not take "/docsx".
class DocumentRoots {
public:
   // From prefixes to directories.
   explicit DocumentRoots(const std::unordered_map<std::string, std::string>& directories);

   struct Match {
      std::string_view directory;  // empty when no root takes the path
      std::string rest;            // the path behind the prefix
   };
   // No root takes a path that lies in two of them, depending on what a backslash is.
   Match Find(std::string_view path) const;

private:
   Match FindLongest(const std::string& path) const;

   std::unordered_map<std::string, std::string> _directories;
};

}  // namespace Tarvex::Http
