/*
 * Reads folders entry by entry, for plain listings and for searches by name. Everything goes
 * through Walk, which hands entries to a callback until it declines or the folder ends. Find
 * compiles its patterns first, then takes folders from a queue and adds the subfolders it meets to
 * the end, so outer folders are finished before deeper ones. Limits count down to exactly zero,
 * which is why a negative limit means none and zero is checked before walking.
 */
#include <algorithm>
#include <boost/regex.hpp>
#include <optional>

#include "tarvex/core/logger.h"
#include "tarvex/core/string_util.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/file_impl.h"

// Listing a folder, and searching below it.
namespace Tarvex::System {

namespace {

// The last error after Next has returned false tells a folder that ended, with this value, from
// one that could not be read further.
constexpr int32_t kNoMoreFiles = 18;

// Calls back with each entry until it answers false. Returns how many were accepted, -1 on failure.
template <typename Callback>
int32_t Walk(const std::string& path, Callback callback) {
   Platform::DirectoryReader reader;
   if (!reader.Open(path)) {
      return -1;
   }
   int32_t count = 0;
   Platform::DirectoryEntry entry;
   while (reader.Next(entry)) {
      if (!callback(entry)) {
         // The entry that was declined is not counted. Callers that keep it have to count for
         // themselves.
         return count;
      }
      ++count;
   }
   // Has to come straight after the failed Next, before another call can replace the last error.
   return Platform::GetLastError() == kNoMoreFiles ? count : -1;
}

// A glob, compiled when it is more than stars, question marks and text. Those are matched without
// going back over the name: names come from anywhere, and some make a regular expression slow.
class NamePattern {
public:
   NamePattern(const std::string& glob, bool caseSensitive)
         : _glob(glob), _caseSensitive(caseSensitive) {
      if (glob.empty()) {
         throw InvalidArgumentException();
      }
      // The length of 7 takes in the zero byte, which would otherwise end the set. A glob that
      // contains one needs the regular expression, because the simple matchers take C strings and
      // would stop there.
      if (glob.find_first_of("[]{}\\/\0", 0, 7) == glob.npos) {
         return;
      }
      try {
         _regex.emplace(
               StringUtil::RegexFromGlob(glob),
               caseSensitive ? boost::regex::normal : boost::regex::normal | boost::regex::icase);
      } catch (const boost::regex_error&) {
         // Reached for globs such as [a that do not make a valid expression.
         throw InvalidArgumentException();
      }
   }

   bool Matches(const std::string& name) const {
      if (!_regex) {
         return _caseSensitive ? StringUtil::MatchesGlob(_glob.c_str(), name.c_str())
                               : StringUtil::MatchesGlobIgnoringCase(_glob.c_str(), name.c_str());
      }
      try {
         return boost::regex_match(name, *_regex);
      } catch (const std::runtime_error&) {
         // The pattern takes too long on this name.
         throw InvalidArgumentException();
      }
   }

private:
   std::string _glob;
   bool _caseSensitive;
   // Empty for simple globs. Matches chooses its method by this.
   std::optional<boost::regex> _regex;
};

}  // namespace

int32_t File::ListDirectory(const std::string& path,
                            const std::function<ListDirectoryAction(const char*)>& callback) {
   return Walk(path, [&](const Platform::DirectoryEntry& entry) {
      return callback(entry.name.c_str()) != ListDirectoryAction::kStop;
   });
}

int32_t File::ListDirectory(const std::string& path, int64_t maxCount,
                            std::vector<std::string>& names) {
   // The count below is at least 1 when compared, so a limit of 0 would never be hit and the whole
   // folder would be listed.
   if (maxCount == 0) {
      return 0;
   }
   // Counted here because Walk leaves out the entry that reaches the limit: with a limit of 1, one
   // name is added and Walk returns 0.
   int32_t appended = 0;
   const int32_t count = Walk(path, [&](const Platform::DirectoryEntry& entry) {
      names.push_back(entry.name);
      return ++appended != maxCount;
   });
   return count < 0 ? -1 : appended;
}

int32_t File::ListDirectory(const std::string& path, std::vector<std::string>& names) {
   return ListDirectory(path, -1, names);
}

void FileImpl::ListDirectory(int64_t maxEntries, std::deque<Ref<File>>& out,
                             std::unique_ptr<Exception>& error) {
   // Something that is not a folder gives no entries and no error; error is set only when reading
   // a folder fails.
   if (maxEntries == 0 || !IsDirectory()) {
      return;
   }
   const int32_t count = Walk(_fullPath, [&](const Platform::DirectoryEntry& entry) {
      out.emplace_back(new FileImpl(Platform::JoinPath(_fullPath, entry.name)));
      return --maxEntries != 0;
   });
   // Entries read before the failure stay in out.
   if (count < 0) {
      error = std::make_unique<SystemException>();
   }
}

void FileImpl::Find(const std::vector<std::string>& patterns, int32_t flags, int64_t maxCount,
                    std::vector<Ref<File>>& results) {
   if (!IsDirectory() || patterns.empty()) {
      throw InvalidArgumentException();
   }
   // Compiled before any folder is read, so a bad pattern throws with results untouched.
   std::vector<NamePattern> compiled;
   for (const std::string& pattern : patterns) {
      compiled.emplace_back(pattern, flags & FindCaseSensitive);
   }
   std::unique_ptr<Exception> failure;
   const size_t before = results.size();
   std::deque<std::string> folders = {_fullPath};
   while (!folders.empty() && maxCount != 0) {
      // Moved out and not referenced, since pop_front destroys the element and the callback adds
      // to the queue.
      const std::string folder = std::move(folders.front());
      folders.pop_front();
      const int32_t count = Walk(folder, [&](const Platform::DirectoryEntry& entry) {
         const std::string path = Platform::JoinPath(folder, entry.name);
         // Only into real folders: a link may lead anywhere, back to here included.
         if ((flags & FindRecursive) && entry.type == Platform::FileType::kDirectory) {
            // Queued before the name is matched: a folder that matches no pattern may still hold
            // files that do.
            folders.push_back(path);
         }
         if (std::none_of(compiled.begin(), compiled.end(), [&](const NamePattern& pattern) {
                return pattern.Matches(entry.name);
             })) {
            return true;
         }
         const Ref<File> file(new FileImpl(path));
         // IsDirectory follows links, so a link to a folder is reported here although it is not
         // entered above.
         if ((flags & FindOnlyFolders) && !file->IsDirectory()) {
            return true;
         }
         results.push_back(file);
         // At zero this ends both the walk and the loop over folders.
         return --maxCount != 0;
      });
      if (count >= 0) {
         continue;
      }
      // Fetched before logging, which could change it.
      const int32_t error = Platform::GetLastError();
      const bool isGone =
            error == Platform::kErrorFileNotFound || error == Platform::kErrorPathNotFound;
      // A subfolder may be deleted between being queued and being read, which is no failure. The
      // starting folder gets no such allowance.
      if (folder != _fullPath && isGone) {
         continue;
      }
      if (folder != _fullPath && error != Platform::kErrorAccessDenied) {
         Service::LogDefault(Service::Logger::kWarning, "Ignoring bad search path '%1' : %2 (%3)",
                             folder, Platform::ErrorText(error), error);
      }
      // The first failure is kept and the search goes on with the other folders.
      if (!failure) {
         failure = std::make_unique<SystemException>(error);
      }
   }
   // Thrown only when this call found nothing. Otherwise the caller gets what could be read.
   if (failure && results.size() == before) {
      failure->Throw();
   }
   if (flags & FindSortFolders) {
      // Runs after the limit was applied, so fewer than maxCount may remain. Links to nothing go
      // here, and the partition keeps the found order within folders and within the rest.
      std::erase_if(results, [](const Ref<File>& file) { return !file->Exists(); });
      std::stable_partition(results.begin(), results.end(),
                            [](const Ref<File>& file) { return file->IsDirectory(); });
   }
}

}  // namespace Tarvex::System
