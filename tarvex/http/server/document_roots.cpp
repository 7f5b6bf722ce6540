/*
 * Decides which directory a request path belongs to, and checks paths for steps to a parent and
 * for lying within a directory. The constructor brings the prefixes into the form that ReadPath
 * gives, and Find reads a request path the same way, so that the two can be compared letter by
 * letter.
 */
#include "tarvex/http/server/document_roots.h"

#include <algorithm>

#include "tarvex/http/message/target_path.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Http {

bool HasParentStep(std::string_view path) {
   while (!path.empty()) {
      const std::string_view name = path.substr(0, path.find_first_of("/\\"));
      if (name == ".." || name == "...") {
         return true;
      }
      // The last name has no separator behind it, hence the minimum.
      path.remove_prefix(std::min(name.size() + 1, path.size()));
   }
   return false;
}

bool IsWithin(std::string_view path, std::string_view directory) {
   const std::string_view root = Platform::StripPathSeparators(directory);
   if (!path.starts_with(root)) {
      return false;
   }
   const Platform::PathForm form = Platform::GetPathForm(root);
   // Equal sizes are tested first, which keeps `path[root.size()]` in range. "/srv/docs" takes
   // "/srv/docs/a" but not "/srv/docsx".
   return path.size() == root.size() || Platform::IsPathSeparator(form, path[root.size()]) ||
          Platform::IsPathSeparator(form, root.back());
}

DocumentRoots::DocumentRoots(const std::unordered_map<std::string, std::string>& directories) {
   for (const auto& [prefix, directory] : directories) {
      _directories[ReadPath(prefix)] = Platform::AbsolutePath(directory);
   }
}

DocumentRoots::Match DocumentRoots::Find(std::string_view path) const {
   // The directory in the result is a view into `_directories` and lives no longer than this
   // object.
   Match match = FindLongest(ReadPath(path));
   const bool isSafe = path.find('\\') == path.npos ||
                       FindLongest(GetComparedPath(path)).directory == match.directory;
   return isSafe ? match : Match();
}

DocumentRoots::Match DocumentRoots::FindLongest(const std::string& path) const {
   Match match;
   size_t longest = 0;
   for (const auto& [prefix, directory] : _directories) {
      // For "/docs/a.txt", the prefix "/docs" leaves "/a.txt", but "/" leaves "docs/a.txt" without
      // a slash. An empty prefix never matches, as its size does not exceed 0.
      if (prefix.size() > longest && path.starts_with(prefix) &&
          (path.size() == prefix.size() || prefix.ends_with('/') || path[prefix.size()] == '/')) {
         longest = prefix.size();
         match = {directory, path.substr(longest)};
      }
   }
   return match;
}

}  // namespace Tarvex::Http
