#include "tarvex/proxy/endpoint_table.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/exception.h"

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

}  // namespace

std::string NormalizeNamespace(const std::string& path) {
   std::string key = path.substr(0, path.find_first_of("?#"));
   if (!key.ends_with('/')) {
      key += '/';
   }
   return key;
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
}

void EndpointTable::Remove(const std::string& serverNamespace) {
   if (_endpoints.erase(NormalizeNamespace(serverNamespace)) == 0) {
      LogTo(_logger.Get(), Logger::kInfo, "No service matching namespace \"%1\" was found.",
            serverNamespace);
      throw NotFoundException("Object not found");
   }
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
   const auto found = FindLongest(NormalizeNamespace(target));
   out = found == _endpoints.end() ? nullptr : found->second;
   // What the namespace itself holds is meant so.
   const std::string own = out ? found->first.substr(0, found->first.size() - 1) : "";
   const std::string_view rest = std::string_view(target).substr(own.size());
   const std::vector<PathReading> readings = GetOtherReadings(rest);
   const bool hasSpellings = std::any_of(_endpoints.begin(), _endpoints.end(), HasEscape);
   const std::string remote = GetRemoteNamespace(out.Get());
   return std::all_of(readings.begin(), readings.end(), [&](const PathReading& reading) {
      return FindLongest(NormalizeNamespace(ReadPath(rest, reading, own))) == found &&
             (remote.empty() ||
              NormalizeNamespace(ReadPath(rest, reading, remote)).starts_with(remote + "/")) &&
             !(hasSpellings && IsOtherSpelling(target, reading, found));
   });
}

bool EndpointTable::HasEscape(const Endpoints::value_type& endpoint) {
   return endpoint.first.find('%') != std::string::npos;
}

bool EndpointTable::IsOtherSpelling(const std::string& target, const PathReading& reading,
                                    Endpoints::const_iterator found) const {
   const auto read = [&](const std::string& path) {
      return NormalizeNamespace(ReadPath(path, reading));
   };
   const std::string path = read(target);
   const size_t length = found == _endpoints.end() ? 0 : read(found->first).size();
   return std::any_of(_endpoints.begin(), _endpoints.end(), [&](const auto& endpoint) {
      const std::string other = HasEscape(endpoint) ? read(endpoint.first) : "";
      return other.size() > length && path.starts_with(other);
   });
}

EndpointTable::Endpoints::const_iterator EndpointTable::FindLongest(std::string_view key) const {
   // Every namespace that the key begins with is also the beginning of the last one that sorts up
   // to the key. So what the two don't share can be cut off.
   while (true) {
      const auto next = _endpoints.upper_bound(key);
      if (next == _endpoints.begin()) {
         return _endpoints.end();
      }
      const auto last = std::prev(next);
      const std::string_view found = last->first;
      if (key.starts_with(found)) {
         return last;
      }
      key = key.substr(0, std::mismatch(key.begin(), key.end(), found.begin(), found.end()).first -
                                key.begin());
   }
}

}  // namespace Tarvex::Http
