#pragma once

#include <cstdint>
#include <string>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/stats.h"
#include "tarvex/system/date_time.h"

namespace Tarvex {

// What another subsystem attaches to a session. Its callbacks run on the thread that changes the
// session, with no lock held, so they may call the session. An exception of theirs is logged.
// GetStats adds to the session's statistics.
class TARVEX_API SessionObject : public virtual Object,
                                 public virtual PerfCounter::LwStatsProvider {
public:
   // Called once, when the session is closed or destroyed.
   virtual void SessionClosed() = 0;
   // Called after the session's authentication data was replaced.
   virtual void AuthDataChanged(bool /*authenticated*/) {}
   // The same, with the number of the login or logout and what GetFirstLogin was then. Of two at
   // once the later one may come first.
   virtual void LoginChanged(int32_t /*login*/, int32_t /*firstLogin*/, bool authenticated) {
      AuthDataChanged(authenticated);
   }
};

// Says who a session belongs to; a session that has one is authenticated.
class TARVEX_API SessionAuthData : public virtual SessionObject {
public:
   virtual std::string GetUserName() = 0;
};

// What is kept for one client across its requests. Any thread may call it. Times are monotonic
// microseconds.
//
// A session that is idle for longer than its time-out has expired, but for as long as somebody
// holds a lease. Once it is closed it has no objects and no authentication data, and never gets any
// again.
class TARVEX_API Session : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual const std::string& GetId() const = 0;
   // The first pair whose two members are of the kind asked for, which is the type of
   // TCPBindingInfo, NamedPipeBindingInfo or SSLBindingInfo; nulls when there is none.
   virtual void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                               Ref<System::BindingInfo>& second) = 0;
   // Both return how often SetAuthData has been called. A closed session takes no data, and nobody
   // is told: IsClosed says so afterwards.
   virtual int32_t GetAuthData(Ref<SessionAuthData>& data) = 0;
   virtual int32_t SetAuthData(SessionAuthData* data) = 0;
   // The number of the last login that brought another user than the one before; 0 for none.
   // Whatever is given out for the session keeps the number of its time, and is good while that is
   // not below this one, which whoever has seen the new user finds changed.
   virtual int32_t GetFirstLogin() { return 0; }
   virtual std::string GetUserAgent() = 0;
   virtual void SetUserAgent(const std::string& userAgent) = 0;
   virtual std::string GetOstrelClient() = 0;
   virtual void SetOstrelClient(const std::string& client) = 0;
   // The client's address as text.
   virtual std::string GetUserBinding() = 0;
   virtual void SetUserBinding(const std::string& binding) = 0;
   // Null when nothing is attached under the key.
   virtual void LookupObject(const std::string& key, Ref<SessionObject>& object) = 0;
   // Attaches an object; null detaches the one under the key, which is not told. A used key throws
   // AlreadyExistsException, a closed session InvalidStateException.
   virtual void SetObject(const std::string& key, SessionObject* object) = 0;
   virtual void SetLocale(Object* locale) = 0;
   // No reference is added: valid until the next SetLocale.
   virtual Object* GetLocale() = 0;
   virtual bool HasExpired() = 0;
   // -1 for never.
   virtual int64_t GetExpirationDate() = 0;
   virtual void UpdateLastActive() = 0;
   virtual int64_t LastActiveTime() = 0;
   virtual System::DateTime LastActiveTimeUtc() = 0;
   virtual System::DateTime LastLoginTimeUtc() = 0;
   virtual void AddLease() = 0;
   // The end of the last lease closes a session that nobody has authenticated.
   virtual void RemoveLease() = 0;
   virtual bool HasLease() = 0;
   virtual void CloseSession() = 0;
   virtual bool IsClosed() = 0;
   virtual bool IsAuthenticated() = 0;
   // -1 for none.
   virtual int64_t GetConfiguredIdleTimeout() const = 0;
   virtual const std::string& GetSessionNonce() const = 0;
   // Closes the session if it is open and has expired, and returns whether it did. A lease that was
   // taken before keeps it open.
   virtual bool CloseIfExpired() = 0;
};

// Make a session that reports to the application's session pool, if there is one; its first
// activity registers it there. The time-out is in microseconds, -1 for none. Both return the id.
TARVEX_API const std::string& CreateSession(int64_t idleTimeout, Ref<Session>& session);
TARVEX_API const std::string& CreateNamedSession(const std::string& id, int64_t idleTimeout,
                                                 Ref<Session>& session);

}  // namespace Tarvex
