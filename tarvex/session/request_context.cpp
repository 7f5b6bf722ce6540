#include "tarvex/session/request_context.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"

namespace Tarvex {

using System::Synchronized;

RequestContextMixin::RequestContextMixin(const RequestContextMixin& other)
      : _values(other.Copy()) {}

RequestContextMixin& RequestContextMixin::operator=(const RequestContextMixin& other) {
   // Never both locks at once: two contexts may be assigned to each other.
   Values values = other.Copy();
   const Synchronized lock(this);
   std::swap(_values, values);
   return *this;
}

RequestContextMixin::Values RequestContextMixin::Copy() const {
   const Synchronized lock(this);
   return _values;
}

void RequestContextMixin::LookupObject(const std::string& key, Ref<Xml::Node>& node) {
   Ref<Xml::Node> found;
   {
      const Synchronized lock(this);
      if (const auto entry = _values.objects.find(key); entry != _values.objects.end()) {
         found = entry->second;
      }
   }
   node = found;
}

void RequestContextMixin::SetObject(const std::string& key, Xml::Node* node) {
   Ref<Xml::Node> removed;
   const Synchronized lock(this);
   if (!node) {
      if (const auto entry = _values.objects.find(key); entry != _values.objects.end()) {
         removed = entry->second;
         _values.objects.erase(entry);
      }
   } else if (!_values.objects.emplace(key, node).second) {
      throw AlreadyExistsException();
   }
}

void RequestContextMixin::GetObjectKeys(std::set<std::string>& keys) {
   const Synchronized lock(this);
   for (const auto& [key, node] : _values.objects) {
      keys.insert(key);
   }
}

void RequestContextMixin::SetUserAgent(const std::string& userAgent) {
   const Synchronized lock(this);
   _values.userAgent = userAgent;
}

std::string RequestContextMixin::GetUserAgent() {
   const Synchronized lock(this);
   return _values.userAgent;
}

void RequestContextMixin::SetOstrelClient(const std::string& client) {
   const Synchronized lock(this);
   _values.client = client;
}

std::string RequestContextMixin::GetOstrelClient() {
   const Synchronized lock(this);
   return _values.client;
}

void RequestContextMixin::Clear() {
   std::map<std::string, Ref<Xml::Node>> removed;
   const Synchronized lock(this);
   removed.swap(_values.objects);
}

}  // namespace Tarvex
