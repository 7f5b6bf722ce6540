#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/http/message/target_path.h"
#include "tarvex/proxy/endpoint_spec.h"

namespace Tarvex::Http {

// The path without query and fragment, ending in "/": /a and /a/ are one namespace, /a?x lies in
// it.
std::string NormalizeNamespace(const std::string& path);

// The endpoints of a proxy by their namespaces. /a serves /a, /a?x and /a/b, never /ax; the longest
// namespace wins. Has no lock: the proxy's own guards it, so that a find never sees a half-replaced
// table. Messages go to the logger given.
class EndpointTable {
public:
   explicit EndpointTable(Service::Logger* logger) : _logger(logger) {}

   // `hasTls` tells whether the proxy can reach a back end over TLS. Throws NotSupportedException
   // for such a spec without it, InvalidArgumentException for a ticket template without exactly one
   // "%1" and for no spec at all, AlreadyExistsException for a namespace that is taken. The table
   // is unchanged then.
   void Add(EndpointSpec* spec, bool hasTls);
   // Throws NotFoundException.
   void Remove(const std::string& serverNamespace);
   // Replaces all. Skips a spec whose namespace an earlier one has taken; when Add throws anything
   // else, the table is unchanged.
   void Set(const std::vector<Ref<EndpointSpec>>& specs, bool hasTls);
   // Appends all in the order of their namespaces.
   void GetAll(std::vector<Ref<EndpointSpec>>& out) const;

   // `out` is empty when no endpoint serves the path. With `exactOnly` only the path's own
   // namespace counts.
   void Find(const std::string& path, bool exactOnly, Ref<EndpointSpec>& out) const;

   // For requests, with the target as ProxiedHead::GetTarget gives it. False when some server reads
   // a path in it that belongs to another endpoint: /pub/%2e%2e/admin is found as /pub, but most
   // back ends serve /admin. Or when it leads out of the namespace that the back end shows there.
   // Such a request gets a 400.
   bool FindForTarget(const std::string& target, Ref<EndpointSpec>& out) const;

private:
   using Endpoints = std::map<std::string, Ref<EndpointSpec>, std::less<>>;

   // The endpoint with the longest namespace that the key begins with. The key ends in "/".
   Endpoints::const_iterator FindLongest(std::string_view key) const;
   static bool HasEscape(const Endpoints::value_type& endpoint);
   // Whether a server with this reading takes the target for one of a namespace that holds escapes,
   // and that is longer than the one found: /my%20file%73 for /my%20files.
   bool IsOtherSpelling(const std::string& target, const PathReading& reading,
                        Endpoints::const_iterator found) const;

   const Ref<Service::Logger> _logger;
   Endpoints _endpoints;  // by normalized namespace
};

}  // namespace Tarvex::Http
