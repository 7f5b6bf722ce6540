#include "tarvex/proxy/connections_per_endpoint.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>
#include <vector>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/proxy/connections_per_endpoint_impl.h"
#include "tarvex/stream/peer_warning.h"

namespace Tarvex::Http {

using Service::Logger;

namespace {

constexpr int32_t kDefaultPercentage = 80;

}  // namespace

class ConnectionsPerEndpointImpl::DecrementImpl : public virtual Decrement, public ObjectImpl {
public:
   DecrementImpl(ConnectionsPerEndpointImpl* owner, std::string name)
         : _owner(owner), _name(std::move(name)) {}

protected:
   ~DecrementImpl() override { _owner->DecrementConnectionsPerEndpoint(_name); }

private:
   const Ref<ConnectionsPerEndpointImpl> _owner;
   const std::string _name;
};

ConnectionsPerEndpointImpl::ConnectionsPerEndpointImpl(Service::Config::View* http,
                                                       Service::Config::View* proxy)
      : _logger(Service::CreateLogger("ConnectionsPerEndpoint")),
        _defaultLimit(ReadDefaultLimit(http, proxy)) {
   LogTo(_logger.Get(), Logger::kInfo, "Default connections limit per endpoint is set to %1",
         _defaultLimit);
   ReadEndpoints(Service::ReadSetting(proxy, "maxConnectionsPerEndpoint", ""));
}

uint32_t ConnectionsPerEndpointImpl::ReadDefaultLimit(Service::Config::View* http,
                                                      Service::Config::View* proxy) const {
   const auto given = Service::FindSetting<int32_t>(http, "maxConnections");
   int32_t total = given.value_or(0);
   if (total < 0) {
      LogTo(_logger.Get(), Logger::kWarning, "maxConnections is below 0 (%1): unlimited", total);
      total = 0;
   }
   const auto limitOfAll = static_cast<uint32_t>(total);

   const auto configured = Service::FindSetting<int32_t>(proxy, "defaultMaxConnectionsPerEndpoint");
   if (configured) {
      const auto limit = static_cast<uint32_t>(*configured);
      if (!given || limitOfAll == 0 || (limit != 0 && limit <= limitOfAll)) {
         return limit;
      }
      LogTo(_logger.Get(), Logger::kError,
            "Invalid value, defaultMaxConnectionsPerEndpoint (%1) is greater than maxConnections "
            "(%2). Limiting defaultMaxConnectionsPerEndpoint to maxConnections.",
            limit == 0 ? "unlimited" : std::to_string(limit), limitOfAll);
      return limitOfAll;
   }
   if (limitOfAll == 0) {
      return 0;
   }
   int32_t percentage =
         Service::ReadSetting(proxy, "connectionsPerEndpointPercentage", kDefaultPercentage);
   if (percentage < 0 || percentage > 100) {
      LogTo(_logger.Get(), Logger::kError,
            "Invalid value for connectionsPerEndpointPercentage: %1. Using the deafult value "
            "instead.",
            percentage);
      percentage = kDefaultPercentage;
   }
   LogTo(_logger.Get(), Logger::kInfo,
         "Default connections limit per endpoint will be %1%% from %2", percentage, limitOfAll);
   // In this order: hosts count on 28 for 29 percent of 100.
   return std::max(1u, static_cast<uint32_t>(limitOfAll * (percentage / 100.0)));
}

void ConnectionsPerEndpointImpl::ReadEndpoints(const std::string& list) {
   std::string text(list);
   std::erase_if(text, [](char c) {
      return std::string_view(" \t\n\v\f\r").find(c) != std::string_view::npos;
   });
   std::vector<std::string> items;
   StringUtil::Tokenize(text, items, ",");
   for (const std::string& item : items) {
      const size_t nameEnd = std::min(item.find('='), item.size());
      const std::string value = item.substr(std::min(nameEnd + 1, item.size()));
      // What is no number is 0: unlimited.
      const unsigned long limit =
            value.empty() || value[0] == '=' ? _defaultLimit : strtoul(value.c_str(), nullptr, 10);
      AddEndpoint(item.substr(0, nameEnd), static_cast<uint32_t>(std::min<unsigned long>(
                                                 limit, std::numeric_limits<uint32_t>::max())));
   }
}

void ConnectionsPerEndpointImpl::AddEndpoint(const std::string& name, uint32_t limit) {
   LogTo(_logger.Get(), Logger::kInfo, "Adding endpoint \"%1\" with %2 connections", name,
         limit == 0 ? "unlimited" : "limit of max " + std::to_string(limit));
   const System::Synchronized lock(this);
   _endpoints.try_emplace(name, Entry{0, limit});
}

bool ConnectionsPerEndpointImpl::IncrementConnectionsPerEndpoint(const std::string& name,
                                                                 Ref<Decrement>& out) {
   Entry entry{0, _defaultLimit};
   bool isKnown = true;
   bool isAdmitted = true;
   {
      const System::Synchronized lock(this);
      auto found = _endpoints.find(name);
      isKnown = found != _endpoints.end();
      if (!isKnown && _defaultLimit != 0) {
         found = _endpoints.emplace(name, entry).first;
      }
      if (found != _endpoints.end()) {
         Entry& counted = found->second;
         isAdmitted = counted.limit == 0 || counted.connections < counted.limit;
         if (isAdmitted && counted.limit != 0) {
            out = new DecrementImpl(this, name);
            ++counted.connections;
         }
         entry = counted;
      }
   }
   if (!isKnown) {
      LogTo(_logger.Get(), Logger::kTrivia,
            "IncrementConnectionsPerEndpoint: endpoint \"%1\" not found", name);
   }
   if (!isAdmitted) {
      LogTo(_logger.Get(), System::GetPeerWarningLevel("limit", name),
            "IncrementConnectionsPerEndpoint: Max connections limit (%1) for endpoint \"%2\" is "
            "reached!",
            entry.limit, name);
   } else if (entry.limit == 0) {
      LogTo(_logger.Get(), Logger::kTrivia,
            "IncrementConnectionsPerEndpoint: endpoint \"%1\" is with unlimited connections", name);
   } else {
      LogTo(_logger.Get(), Logger::kTrivia,
            "IncrementConnectionsPerEndpoint: endpoint \"%1\" is with %2 connections out of %3",
            name, entry.connections, entry.limit);
   }
   return isAdmitted;
}

void ConnectionsPerEndpointImpl::DecrementConnectionsPerEndpoint(const std::string& name) {
   Entry entry;
   {
      const System::Synchronized lock(this);
      Entry& counted = _endpoints.find(name)->second;
      --counted.connections;
      entry = counted;
   }
   LogTo(_logger.Get(), Logger::kTrivia,
         "DecrementConnectionsPerEndpoint: endpoint %1 is with %2 connections out of %3", name,
         entry.connections, entry.limit);
}

Ref<ConnectionsPerEndpoint> MakeConnectionsPerEndpoint() {
   return MakeRef<ConnectionsPerEndpointImpl>(Service::GetAppSettings("tarvex/http").Get(),
                                              Service::GetAppSettings("proxy").Get());
}

}  // namespace Tarvex::Http
