#include "tarvex/session/session_mixin.h"

#include <chrono>
#include <limits>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/session/session_log_id.h"

namespace Tarvex {

using Service::LogDefault;
using Service::Logger;
using System::BindingInfo;
using System::Synchronized;

namespace {

constexpr int64_t kNever = -1;

template <typename Kind>
bool Is(const Ref<BindingInfo>& info) {
   return dynamic_cast<Kind*>(info.Get()) != nullptr;
}

// Tells whether a binding is of the kind.
bool (*GetKindTest(const std::type_info& kind))(const Ref<BindingInfo>&) {
   if (kind == typeid(System::TCPBindingInfo)) {
      return &Is<System::TCPBindingInfo>;
   }
   if (kind == typeid(System::NamedPipeBindingInfo)) {
      return &Is<System::NamedPipeBindingInfo>;
   }
   if (kind == typeid(System::SSLBindingInfo)) {
      return &Is<System::SSLBindingInfo>;
   }
   NOT_IMPLEMENTED();
}

}  // namespace

SessionMixin::SessionMixin(SessionPool* pool, const std::string& id, int64_t idleTimeout)
      : _id(id), _idleTimeout(idleTimeout), _pool(pool), _lastLoginUtc(System::GetUtcDateTime()) {}

SessionMixin::SessionMixin() : SessionMixin(nullptr, StringUtil::GenerateUuid(), kNever) {}

SessionMixin::SessionMixin(const SessionMixin& other)
      : _id(other._id),
        _idleTimeout(other._idleTimeout),
        _pool(other._pool),
        _lastActive(other._lastActive.load()),
        _lastActiveUtc(other._lastActiveUtc.load()),
        _leases(other._leases.load()),
        _isClosed(other._isClosed.load()),
        _firstLogin(other._firstLogin.load()),
        _lastLoginUtc(other._lastLoginUtc),
        _values(other.Copy()) {}

SessionMixin::~SessionMixin() {
   NotifySessionClosed();
}

SessionMixin::Values SessionMixin::Copy() const {
   const Synchronized lock(this);
   return _values;
}

std::string SessionMixin::Get(std::string Values::*text) const {
   const Synchronized lock(this);
   return _values.*text;
}

void SessionMixin::Set(std::string Values::*text, std::string value) {
   const Synchronized lock(this);
   std::swap(_values.*text, value);
}

std::string SessionMixin::GetUserAgent() {
   return Get(&Values::userAgent);
}

void SessionMixin::SetUserAgent(const std::string& userAgent) {
   Set(&Values::userAgent, userAgent);
}

std::string SessionMixin::GetOstrelClient() {
   return Get(&Values::client);
}

void SessionMixin::SetOstrelClient(const std::string& client) {
   Set(&Values::client, client);
}

std::string SessionMixin::GetUserBinding() {
   return Get(&Values::userBinding);
}

void SessionMixin::SetUserBinding(const std::string& binding) {
   Set(&Values::userBinding, binding);
}

void SessionMixin::AddBindingInfo(BindingInfo* first, BindingInfo* second) {
   const Synchronized lock(this);
   _values.bindingInfos.emplace_back(first, second);
}

void SessionMixin::GetBindingInfo(const std::type_info& kind, Ref<BindingInfo>& first,
                                  Ref<BindingInfo>& second) {
   const auto isOfKind = GetKindTest(kind);
   BindingInfoPair found;
   {
      const Synchronized lock(this);
      for (const BindingInfoPair& pair : _values.bindingInfos) {
         if (isOfKind(pair.first) && isOfKind(pair.second)) {
            found = pair;
            break;
         }
      }
   }
   std::tie(first, second) = found;
}

void SessionMixin::SetLocale(Object* locale) {
   Ref<Object> other(locale);
   const Synchronized lock(this);
   _values.locale.Swap(other);
}

Object* SessionMixin::GetLocale() {
   const Synchronized lock(this);
   return _values.locale.Get();
}

// --- Authentication and objects ---

int32_t SessionMixin::GetAuthData(Ref<SessionAuthData>& data) {
   Ref<SessionAuthData> found;
   int32_t generation;
   {
      const Synchronized lock(this);
      found = _values.authData;
      generation = _values.authGeneration;
   }
   data = std::move(found);
   return generation;
}

int32_t SessionMixin::SetAuthData(SessionAuthData* data) {
   Ref<SessionAuthData> other(data);
   std::optional<std::string> user;
   if (data) {
      user = data->GetUserName();
   }
   ObjectMap told;
   int32_t generation, firstLogin;
   {
      const Synchronized lock(this);
      generation = ++_values.authGeneration;
      if (_isClosed) {
         return generation;
      }
      if (data) {
         _values.lastUser.swap(user);
         if (user && user != _values.lastUser) {
            _firstLogin = generation;
         }
      }
      firstLogin = _firstLogin;
      if (data || _values.authData) {
         told = _values.objects;
      }
      _values.authData.Swap(other);
   }
   other.Reset();
   for (const auto& [key, object] : told) {
      try {
         object->LoginChanged(generation, firstLogin, data != nullptr);
      } catch (...) {
         LogCurrentException("A session object that was told of new authentication data");
      }
   }
   return generation;
}

bool SessionMixin::IsAuthenticated() {
   const Synchronized lock(this);
   return _values.authData != nullptr;
}

void SessionMixin::LookupObject(const std::string& key, Ref<SessionObject>& object) {
   Ref<SessionObject> found;
   {
      const Synchronized lock(this);
      if (const auto entry = _values.objects.find(key); entry != _values.objects.end()) {
         found = entry->second;
      }
   }
   object = found;
}

void SessionMixin::SetObject(const std::string& key, SessionObject* object) {
   // Both are released after the lock, since that may destroy an object.
   const Ref<SessionObject> added(object);
   ObjectMap::node_type removed;
   const Synchronized lock(this);
   if (_isClosed) {
      throw InvalidStateException();
   }
   if (!added) {
      removed = _values.objects.extract(key);
   } else if (!_values.objects.emplace(key, added).second) {
      throw AlreadyExistsException();
   }
}

void SessionMixin::GetStats(PerfCounter::LwStatsBuilder& builder) {
   ObjectMap objects;
   {
      const Synchronized lock(this);
      objects = _values.objects;
   }
   for (const auto& [key, object] : objects) {
      object->GetStats(builder);
   }
}

// --- Activity ---

void SessionMixin::ReportToPool() {
   if (_pool && !_isClosed) {
      _pool->RegisterSession(this);
   }
}

// A calendar date would cost more than all else that a request does here.
int64_t SessionMixin::GetUtcMicroseconds() {
   using namespace std::chrono;
   return duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
}

void SessionMixin::MarkActive() {
   _lastActive.store(System::GetMonotonicTime(), std::memory_order_relaxed);
   _lastActiveUtc.store(GetUtcMicroseconds(), std::memory_order_relaxed);
}

void SessionMixin::UpdateLastActive() {
   MarkActive();
   ReportToPool();
}

int64_t SessionMixin::LastActiveTime() {
   return _lastActive;
}

System::DateTime SessionMixin::LastActiveTimeUtc() {
   return System::DateTimeFromUtc(_lastActiveUtc, false);
}

void SessionMixin::AddLease() {
   {
      const Synchronized lock(this);
      MarkActive();
      if (++_leases > 1) {
         return;
      }
   }
   ReportToPool();
}

void SessionMixin::RemoveLease() {
   {
      const Synchronized lock(this);
      MarkActive();  // first: whoever sees no lease must see this
      // One removed too often must not cancel a lease that is taken later.
      if (_leases == 0 || --_leases > 0) {
         return;
      }
   }
   if (!CloseIf(&SessionMixin::IsUnused)) {
      ReportToPool();
   }
}

bool SessionMixin::HasLease() {
   return _leases > 0;
}

bool SessionMixin::IsUnused() const {
   return _pool && _leases == 0 && !_values.authData;
}

bool SessionMixin::IsExpired() const {
   return _idleTimeout != kNever && _leases == 0 &&
          System::GetMonotonicTime() - _lastActive >= _idleTimeout;
}

bool SessionMixin::HasExpired() {
   return IsExpired();
}

int64_t SessionMixin::GetExpirationDate() {
   if (_idleTimeout == kNever || _leases > 0) {
      return kNever;
   }
   constexpr int64_t kLast = std::numeric_limits<int64_t>::max();
   const int64_t lastActive = _lastActive;
   return _idleTimeout > kLast - lastActive ? kLast : lastActive + _idleTimeout;
}

// --- The end ---

SessionMixin::Attached SessionMixin::Detach() {
   _isClosed = true;
   return {std::exchange(_values.objects, {}), std::exchange(_values.authData, {})};
}

bool SessionMixin::CloseIf(bool (SessionMixin::*condition)() const) {
   Attached attached;
   {
      const Synchronized lock(this);
      if (_isClosed || (condition && !(this->*condition)())) {
         return false;
      }
      attached = Detach();
   }
   LogDefault(Logger::kVerbose, "CloseSession called for session id=%1", SessionLogId(_id));
   if (_pool) {
      _pool->RegisterSession(this);
   }
   attached.NotifySessionClosed();
   return true;
}

void SessionMixin::CloseSession() {
   CloseIf(nullptr);
}

bool SessionMixin::CloseIfExpired() {
   return CloseIf(&SessionMixin::IsExpired);
}

// Nobody else refers to the session now, so it needs no lock.
void SessionMixin::NotifySessionClosed() {
   if (!_isClosed) {
      Detach().NotifySessionClosed();
   }
}

void SessionMixin::Attached::NotifySessionClosed() const {
   const auto notify = [](SessionObject* object) {
      try {
         object->SessionClosed();
      } catch (...) {
         LogCurrentException("A session object that was told of the session's end");
      }
   };
   for (const auto& [key, object] : objects) {
      notify(object.Get());
   }
   if (authData) {
      notify(authData.Get());
   }
}

}  // namespace Tarvex
