#include "tarvex/proxy/endpoint_table.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/lib/unicode/utf_codec.h"

namespace Tarvex::Http {

using Service::Logger;

namespace {

// Whether a ticket, and nothing else, is to be filled in.
bool IsTicketTemplate(std::string_view text) {
   const size_t percent = text.find('%');
   return percent != text.npos && percent == text.rfind('%') && text.substr(percent + 1, 1) == "1";
}

// What a back end that knows the namespace by another path calls it, without the last slash; empty
// for others.
std::string GetRemoteNamespace(const EndpointSpec* endpoint) {
   const auto* const remote = dynamic_cast<const RemoteServiceSpec*>(endpoint);
   if (!remote || !remote->_rewriteUri) {
      return "";
   }
   std::string path = NormalizeNamespace(remote->_remoteNamespace);
   path.pop_back();
   return path;
}

bool IsClosed(const EndpointSpec& endpoint) {
   return endpoint._action == EndpointSpec::Reject ||
          endpoint._action == EndpointSpec::RequestCertificate;
}

// In small letters, of whatever language. A byte that is no UTF-8 is the letter that servers take
// it for which know Latin-1.
std::string FoldCase(std::string_view name) {
   if (std::all_of(name.begin(), name.end(), [](char c) { return (c & 0x80) == 0; })) {
      return StringUtil::ToLower(std::string(name));
   }
   std::string folded;
   folded.reserve(name.size());
   for (const char *next = name.data(), *const end = next + name.size(); next < end;) {
      char32_t letter = static_cast<unsigned char>(*next);
      next += std::max(CodeSet_GetUtf8(next, end, &letter), 1u);
      AppendUtf8(letter < 0x10000 ? UnicodeSimpleCaseFold(static_cast<char16_t>(letter)) : letter,
                 folded);
   }
   return folded;
}

// The path as a server may compare it that takes more letters for the same than others do: those in
// upper and lower case, a plus sign and a blank, and whatever may part names.
std::string Loosen(std::string_view path) {
   std::string loose;
   loose.reserve(path.size() + 1);
   size_t name = 0;  // where the current one begins
   const auto endName = [&] {
      if (name < loose.size()) {
         loose.replace(name, loose.npos, FoldCase(std::string_view(loose).substr(name)));
      }
      if (!loose.ends_with('/')) {
         loose += '/';
      }
      name = loose.size();
   };
   while (!path.empty()) {
      const bool isSlash = path[0] == '/' || path[0] == '\\' || path.starts_with("%2F");
      if (isSlash) {
         endName();
      } else if (path[0] == '#') {
         loose += "%23";
      } else {
         loose += path[0] == '+' ? ' ' : path[0];
      }
      path.remove_prefix(isSlash && path[0] == '%' ? 3 : 1);
   }
   endName();
   return loose;
}

// What ReadPath gives, as a key. A "#" that is a letter for some goes on ending the name.
std::string MakeKey(std::string path) {
   path.resize(std::min(path.find('#'), path.size()));
   if (!path.ends_with('/')) {
      path += '/';
   }
   return path;
}

// The longest of the names in the table that the key begins with.
template <typename Table, typename GetName>
auto FindLongestIn(const Table& table, std::string_view key, const GetName& getName) {
   // Every name that the key begins with is also the beginning of the last one that sorts up to the
   // key. So what the two don't share can be cut off.
   while (true) {
      const auto next = table.upper_bound(key);
      if (next == table.begin()) {
         return table.end();
      }
      const auto last = std::prev(next);
      const std::string_view found = getName(*last);
      if (key.starts_with(found)) {
         return last;
      }
      key = key.substr(0, std::mismatch(key.begin(), key.end(), found.begin(), found.end()).first -
                                key.begin());
   }
}

}  // namespace

std::string NormalizeNamespace(const std::string& path) {
   return MakeKey(ReadPath(path, {.escapes = PathReading::Escapes::kBehind}));
}

size_t GetNamespaceLength(std::string_view target, const std::string& serverNamespace) {
   const std::string key = NormalizeNamespace(serverNamespace);
   const size_t end = std::min(target.find_first_of("?#"), target.size());
   size_t length = 0;
   for (auto slashes = std::count(key.begin(), key.end(), '/'); length < end; ++length) {
      if (target[length] == '/' && --slashes == 0) {
         break;
      }
   }
   return length;
}

void EndpointTable::Add(EndpointSpec* spec, bool hasTls) {
   if (!spec) {
      throw InvalidArgumentException();
   }
   const Ref<EndpointSpec> kept(spec);
   if (!hasTls && dynamic_cast<SSLRemoteServiceSpec*>(spec)) {
      LogTo(_logger.Get(), Logger::kError,
            "Addition of SSL Remote Service Spec with no SSL context for the wendmoor is not "
            "supported.");
      throw NotSupportedException("Can not add remote SSL spec without an SSL context");
   }
   const auto* const ticket = dynamic_cast<TicketTunnelSpec*>(spec);
   if (ticket && !IsTicketTemplate(ticket->_pipeNameTemplate)) {
      throw InvalidArgumentException("ticket substitution formatter error in pipe name: " +
                                     ticket->_pipeNameTemplate);
   }
   const std::string key = NormalizeNamespace(spec->_serverNamespace);
   if (!_endpoints.emplace(key, kept).second) {
      LogTo(_logger.Get(), Logger::kWarning, "Entry matching %1 already exists", key);
      throw AlreadyExistsException("EndPoint " + key + " already exists");
   }
   if (IsClosed(*spec)) {
      _closed.insert(Loosen(key));
   }
   if (!key.starts_with('/') && !dynamic_cast<TunnelSpec*>(spec)) {
      LogTo(_logger.Get(), Logger::kWarning,
            "No path leads to the endpoint \"%1\": its namespace does not begin with a slash",
            spec->_serverNamespace);
   }
}

void EndpointTable::Remove(const std::string& serverNamespace) {
   const auto found = _endpoints.find(NormalizeNamespace(serverNamespace));
   if (found == _endpoints.end()) {
      LogTo(_logger.Get(), Logger::kInfo, "No service matching namespace \"%1\" was found.",
            serverNamespace);
      throw NotFoundException("Object not found");
   }
   if (IsClosed(*found->second)) {
      _closed.erase(_closed.find(Loosen(found->first)));
   }
   _endpoints.erase(found);
}

void EndpointTable::Set(const std::vector<Ref<EndpointSpec>>& specs, bool hasTls) {
   EndpointTable next(_logger.Get());
   for (const auto& spec : specs) {
      try {
         next.Add(spec.Get(), hasTls);
      } catch (const AlreadyExistsException&) {
         // Logged, and the first one stays.
      }
   }
   _endpoints.swap(next._endpoints);
   _closed.swap(next._closed);
}

void EndpointTable::GetAll(std::vector<Ref<EndpointSpec>>& out) const {
   for (const auto& [key, spec] : _endpoints) {
      out.push_back(spec);
   }
}

void EndpointTable::Find(const std::string& path, bool exactOnly, Ref<EndpointSpec>& out) const {
   const std::string key = NormalizeNamespace(path);
   const auto found = exactOnly ? _endpoints.find(key) : FindLongest(key);
   out = found == _endpoints.end() ? nullptr : found->second;
}

bool EndpointTable::FindForTarget(const std::string& target, Ref<EndpointSpec>& out) const {
   const std::string key = NormalizeNamespace(target);
   const auto found = FindLongest(key);
   out = found == _endpoints.end() ? nullptr : found->second;
   if (IsClosedName(key, found)) {
      return false;
   }
   // What the namespace itself holds is meant so.
   const std::string own = out ? found->first.substr(0, found->first.size() - 1) : "";
   const std::string_view rest = std::string_view(target).substr(
         out ? GetNamespaceLength(target, out->_serverNamespace) : 0);
   const std::optional<std::vector<PathReading>> readings = GetOtherReadings(rest);
   if (!readings) {
      return false;
   }
   const std::string remote = GetRemoteNamespace(out.Get());
   return std::all_of(readings->begin(), readings->end(), [&](const PathReading& reading) {
      const std::string path = ReadPath(rest, reading, own);
      return FindLongest(MakeKey(path)) == found && !IsClosedName(path, found) &&
             (remote.empty() || MakeKey(ReadPath(rest, reading, remote)).starts_with(remote + "/"));
   });
}

bool EndpointTable::IsClosedName(std::string_view path, Endpoints::const_iterator found) const {
   if (_closed.empty()) {
      return false;
   }
   const auto closed =
         FindLongestIn(_closed, Loosen(path), [](std::string_view name) { return name; });
   return closed != _closed.end() &&
          (found == _endpoints.end() || closed->size() > Loosen(found->first).size());
}

EndpointTable::Endpoints::const_iterator EndpointTable::FindLongest(std::string_view key) const {
   return FindLongestIn(_endpoints, key,
                        [](const auto& endpoint) -> std::string_view { return endpoint.first; });
}

}  // namespace Tarvex::Http
