#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/http/message/target_path.h"
#include "tarvex/proxy/endpoint_spec.h"

namespace Tarvex::Http {

// By what paths are compared, however clients and hosts write them: without query and fragment,
// each name decoded once, "/" at the end. /a and /a/ are one namespace, /a?x lies in it, and so
// does
// /%61. What would part a name or end the path stays escaped: "%2F", "%3F", "%23" and "%25".
std::string NormalizeNamespace(const std::string& path);

// How much of a target the namespace takes that it lies in: up to the "/" behind it, or the path's
// end.
size_t GetNamespaceLength(std::string_view target, const std::string& serverNamespace);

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
   // Or when it is a closed one for servers that don't mind upper and lower case, as /ADMIN. Such a
   // request gets a 400.
   bool FindForTarget(const std::string& target, Ref<EndpointSpec>& out) const;

private:
   using Endpoints = std::map<std::string, Ref<EndpointSpec>, std::less<>>;
   using ClosedNames = std::multiset<std::string, std::less<>>;

   // The endpoint with the longest namespace that the key begins with. The key ends in "/".
   Endpoints::const_iterator FindLongest(std::string_view key) const;
   // Whether a server that takes more letters for the same finds a closed namespace in this path,
   // beyond the one of the endpoint found.
   bool IsClosedName(std::string_view path, Endpoints::const_iterator found) const;

   const Ref<Service::Logger> _logger;
   Endpoints _endpoints;  // by normalized namespace
   ClosedNames _closed;   // those that not everybody may use, in the form of IsClosedName
};

}  // namespace Tarvex::Http
