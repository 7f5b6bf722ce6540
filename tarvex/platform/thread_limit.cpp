#include "tarvex/platform/thread_limit.h"

#include <sys/resource.h>

#include <algorithm>
#include <fstream>

namespace Tarvex::Platform {

namespace {

// "max", as the file has it where there is no limit, is no number.
int64_t ReadLimit(const std::string& folder) {
   std::ifstream file(folder + "/pids.max");
   int64_t limit = 0;
   return file >> limit ? limit : INT64_MAX;
}

// Of the group and all above it, where a container shows them. It may show its own group as the
// root, and yet tell the whole path.
int64_t ReadLimits(const std::string& hierarchy, std::string group) {
   int64_t limit = ReadLimit(hierarchy);
   for (; !group.empty(); group.resize(std::min(group.rfind('/'), group.size() - 1))) {
      limit = std::min(limit, ReadLimit(hierarchy + group));
   }
   return limit;
}

}  // namespace

int64_t GetGroupThreadLimit(const std::string& root) {
   const std::string groups = root + "sys/fs/cgroup";
   int64_t limit = INT64_MAX;
   std::ifstream list(root + "proc/self/cgroup");
   // A line is "number:controllers:/path". The hierarchy that has all controllers names none.
   for (std::string line; std::getline(list, line);) {
      const size_t first = line.find(':');
      const size_t second = line.find(':', std::min(first, line.size() - 1) + 1);
      if (second == std::string::npos) {
         continue;
      }
      const std::string controllers = "," + line.substr(first + 1, second - first - 1) + ",";
      const std::string path = line.substr(second + 1);
      if (controllers == ",,") {
         limit = std::min({limit, ReadLimits(groups, path), ReadLimits(groups + "/unified", path)});
      } else if (controllers.find(",pids,") != std::string::npos) {
         limit = std::min(limit, ReadLimits(groups + "/pids", path));
      }
   }
   return limit;
}

int64_t GetThreadLimit() {
   rlimit user{};
   const bool isLimited = getrlimit(RLIMIT_NPROC, &user) == 0 && user.rlim_cur < INT64_MAX;
   return std::min(isLimited ? static_cast<int64_t>(user.rlim_cur) : INT64_MAX,
                   GetGroupThreadLimit("/"));
}

}  // namespace Tarvex::Platform
