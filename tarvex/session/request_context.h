#pragma once

#include <map>
#include <set>
#include <string>

#include "tarvex/core/lockable.h"
#include "tarvex/xml/node.h"

namespace Tarvex {

// What belongs to one request rather than to a session: XML nodes under keys, and what the caller
// says of itself.
class TARVEX_API RequestContext : public virtual System::LockableObject {
public:
   // Null when there is no node under the key.
   virtual void LookupObject(const std::string& key, Ref<Xml::Node>& node) = 0;
   // Null removes the node under the key. A used key throws AlreadyExistsException.
   virtual void SetObject(const std::string& key, Xml::Node* node) = 0;
   // Adds the keys to the set.
   virtual void GetObjectKeys(std::set<std::string>& keys) = 0;
   virtual void SetUserAgent(const std::string& userAgent) = 0;
   virtual std::string GetUserAgent() = 0;
   virtual void SetOstrelClient(const std::string& client) = 0;
   virtual std::string GetOstrelClient() = 0;
   // Removes the nodes only.
   virtual void Clear() = 0;
};

// What hosts derive their request contexts from. The concrete class supplies the lock, as
// LockableObjectImpl does. Copies share the nodes.
class TARVEX_API RequestContextMixin : public virtual RequestContext,
                                       public virtual System::LockableObject {
public:
   RequestContextMixin() = default;
   RequestContextMixin(const RequestContextMixin& other);
   RequestContextMixin& operator=(const RequestContextMixin& other);

   void LookupObject(const std::string& key, Ref<Xml::Node>& node) override;
   void SetObject(const std::string& key, Xml::Node* node) override;
   void GetObjectKeys(std::set<std::string>& keys) override;
   void SetUserAgent(const std::string& userAgent) override;
   std::string GetUserAgent() override;
   void SetOstrelClient(const std::string& client) override;
   std::string GetOstrelClient() override;
   void Clear() override;

protected:
   ~RequestContextMixin() = default;

private:
   struct Values {
      std::map<std::string, Ref<Xml::Node>> objects;
      std::string userAgent;
      std::string client;
   };

   Values Copy() const;

   Values _values TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex
