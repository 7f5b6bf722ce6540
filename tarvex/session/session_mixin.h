#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/core/lockable.h"
#include "tarvex/session/session_pool.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

// What sessions derive from. The concrete class supplies the lock, as LockableObjectImpl does; let
// it be the first base, so that its reference count stands beside what each request needs. The lock
// is never held while the pool or a session object is called; the pool may call the session with
// its own lock held.
class TARVEX_API SessionMixin : public virtual Session, public virtual System::LockableObject {
public:
   // The time-out is in microseconds, -1 for none. The pool may be null; one that is there hears of
   // all activity.
   SessionMixin(SessionPool* pool, const std::string& id, int64_t idleTimeout);
   // With a new random id, without time-out and pool.
   SessionMixin();
   // The copy shares the attached objects, which hear of the end of either session.
   SessionMixin(const SessionMixin& other);
   SessionMixin& operator=(const SessionMixin&) = delete;

   // What the two ends of a connection's stream are bound to. Either may be null.
   void AddBindingInfo(System::BindingInfo* first, System::BindingInfo* second);

   const std::string& GetId() const override { return _id; }
   void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                       Ref<System::BindingInfo>& second) override;
   int32_t GetAuthData(Ref<SessionAuthData>& data) override;
   int32_t SetAuthData(SessionAuthData* data) override;
   int32_t GetFirstLogin() override { return _firstLogin; }
   std::string GetUserAgent() override;
   void SetUserAgent(const std::string& userAgent) override;
   std::string GetOstrelClient() override;
   void SetOstrelClient(const std::string& client) override;
   std::string GetUserBinding() override;
   void SetUserBinding(const std::string& binding) override;
   void LookupObject(const std::string& key, Ref<SessionObject>& object) override;
   void SetObject(const std::string& key, SessionObject* object) override;
   void SetLocale(Object* locale) override;
   Object* GetLocale() override;
   bool HasExpired() override;
   int64_t GetExpirationDate() override;
   void UpdateLastActive() override;
   int64_t LastActiveTime() override;
   System::DateTime LastActiveTimeUtc() override;
   System::DateTime LastLoginTimeUtc() override { return _lastLoginUtc; }
   void AddLease() override;
   void RemoveLease() override;
   bool HasLease() override;
   void CloseSession() override;
   bool CloseIfExpired() override;
   bool IsClosed() override { return _isClosed; }
   bool IsAuthenticated() override;
   int64_t GetConfiguredIdleTimeout() const override { return _idleTimeout; }
   const std::string& GetSessionNonce() const override { return _id; }
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

protected:
   ~SessionMixin();

   // Tells the objects of a session that nobody closed. For the concrete class's FinalDecRef: there
   // they can still call the session.
   void NotifySessionClosed() TARVEX_UNCHECKED_LOCKS;

private:
   using ObjectMap = std::map<std::string, Ref<SessionObject>>;
   using BindingInfoPair = std::pair<Ref<System::BindingInfo>, Ref<System::BindingInfo>>;

   struct Values {
      Ref<SessionAuthData> authData;
      std::string userAgent;
      std::string client;
      std::string userBinding;
      ObjectMap objects;
      Ref<Object> locale;
      std::vector<BindingInfoPair> bindingInfos;
      int32_t authGeneration = 0;
      std::optional<std::string> lastUser;  // also after the logout
   };

   struct Attached {
      ObjectMap objects;
      Ref<SessionAuthData> authData;

      void NotifySessionClosed() const;
   };

   static int64_t GetUtcMicroseconds();
   Values Copy() const;
   std::string Get(std::string Values::*text) const;
   void Set(std::string Values::*text, std::string value);
   void ReportToPool();
   void MarkActive();
   bool IsExpired() const;
   Attached Detach() TARVEX_REQUIRES(this);
   // Closes the session if it is open and the condition, which is tested under the lock, holds.
   bool CloseIf(bool (SessionMixin::*condition)() const);
   bool IsUnused() const TARVEX_REQUIRES(this);

   const std::string _id;
   // What each request needs stands together and takes no lock: among many sessions, a request
   // waits for each piece of memory that it touches.
   const int64_t _idleTimeout;
   const Ref<SessionPool> _pool;
   std::atomic<int64_t> _lastActive{System::GetMonotonicTime()};
   std::atomic<int64_t> _lastActiveUtc{GetUtcMicroseconds()};
   std::atomic<int32_t> _leases{0};     // changed under the lock
   std::atomic<bool> _isClosed{false};  // set under the lock
   // Set under the lock together with the user: whoever has found him there can't miss it.
   std::atomic<int32_t> _firstLogin{0};
   const System::DateTime _lastLoginUtc;
   Values _values TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex
