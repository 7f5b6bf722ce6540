/*
 * Holds the sessions in a map, each with the date at which it has to be looked at. Sessions report
 * activity through RegisterSession, which enters, moves or removes an entry when IsUpToDate finds
 * that it can't stay as it is. A timer set by ScheduleReaper runs Reap, which closes what has
 * expired and registers the collected sessions anew. Tickets are kept by SessionTickets; a session
 * has to be found here before one is issued.
 */
#include "tarvex/session/session_pool_impl.h"

#include <algorithm>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/session/session_log_id.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

using Service::Logger;
using Service::LogTo;
using System::ReadHolder;
using System::WriteHolder;

namespace {

// In microseconds. It can be changed while the application runs.
int64_t GetTicketTimeout() {
   const auto seconds = Service::ReadSetting<int32_t>(Service::GetAppSettings().Get(),
                                                      "tarvex/sessionTicketTimeoutSeconds", 120);
   // A setting of 0 or less counts as one second. The product is made in 64 bits, as from 2148
   // seconds on it would overflow an int32_t.
   return int64_t{std::max(seconds, 1)} * 1'000'000;
}

}  // namespace

void SessionPoolImpl::RegisterSession(Session* session) {
   if (!session) {
      throw InvalidArgumentException("The session is null");
   }
   LogTo(_logger.Get(), Logger::kTrivia, "[RegisterSession] RegisterSession called");
   const std::string& id = session->GetId();
   bool isUpToDate;
   {
      const ReadHolder lock(this);
      isUpToDate = IsUpToDate(session);
   }
   if (isUpToDate) {
      LogTo(_logger.Get(), Logger::kTrivia, "[RegisterSession] found session %1", SessionLogId(id));
      return;
   }
   LogTo(_logger.Get(), Logger::kTrivia, "[RegisterSession] updating session %1", SessionLogId(id));
   // Declared before the lock and so destroyed after the unlocking: it may hold the last reference
   // to a session, which mustn't be released under the lock.
   SessionMap::Entry replaced;
   const WriteHolder lock(this);
   // Tested again, since another thread may have changed the entry between the shared lock and
   // this one.
   if (IsUpToDate(session)) {
      return;
   }
   if (session->IsClosed()) {
      replaced = _sessions.Take(id);
      return;
   }
   replaced = _sessions.Put(id, session, session->GetExpirationDate());
   ScheduleReaper();
}

// An entry may be due too early, but not too late. If it is due at 100 and use has moved the
// expiration to 160, it stays: Reap looks at 100, finds the session alive and registers it for
// 160. Due at 160 with an expiration at 100, it has to be replaced. Another session under the same
// id counts as not held.
bool SessionPoolImpl::IsUpToDate(Session* session) const {
   const SessionMap::Entry* const entry = _sessions.Find(session->GetId());
   const bool isHeld = entry && entry->value == session;
   if (!isHeld || session->IsClosed()) {
      return !isHeld && session->IsClosed();
   }
   const int64_t expiration = session->GetExpirationDate();
   return expiration == SessionMap::kNever ||
          (entry->due != SessionMap::kNever && entry->due <= expiration);
}

bool SessionPoolImpl::UnregisterSession(const std::string& id) {
   const SessionLogId logId(id);
   LogTo(_logger.Get(), Logger::kTrivia,
         "[UnregisterSession] UnregisterSession called for session id=%1", logId);
   SessionMap::Entry removed;
   {
      const WriteHolder lock(this);
      // Of two threads that unregister the same id, one gets the entry and the other an empty one,
      // so just one closes the session.
      removed = _sessions.Take(id);
   }
   if (!removed.value) {
      LogTo(_logger.Get(), Logger::kTrivia, "[UnregisterSession] session %1 not found", logId);
      return false;
   }
   removed.value->CloseSession();
   return true;
}

bool SessionPoolImpl::LookupSession(const std::string& id, Ref<Session>& out) {
   Ref<Session> found;
   {
      const ReadHolder lock(this);
      if (const SessionMap::Entry* const entry = _sessions.Find(id)) {
         found = entry->value;
      }
   }
   // One that closes now is about to leave.
   if (!found || found->IsClosed()) {
      return false;
   }
   out = found;
   return true;
}

void SessionPoolImpl::GetAllSessions(std::vector<Ref<Session>>& out) {
   const size_t begin = out.size();
   {
      const ReadHolder lock(this);
      out.reserve(begin + _sessions.GetEntries().size());
      for (const auto& [id, entry] : _sessions.GetEntries()) {
         out.push_back(entry.value);
      }
   }
   // Only the appended part is sorted; what the caller already had in `out` keeps its place.
   std::sort(out.begin() + begin, out.end(), [](const auto& first, const auto& second) {
      return first->GetId() < second->GetId();
   });
}

void SessionPoolImpl::LookupSessionsByUser(const std::string& userName,
                                           std::vector<Ref<Session>>& out) {
   std::vector<Ref<Session>> sessions;
   GetAllSessions(sessions);
   for (const Ref<Session>& session : sessions) {
      Ref<SessionAuthData> data;
      session->GetAuthData(data);
      if (data && data->GetUserName() == userName) {
         out.push_back(session);
      }
   }
}

void SessionPoolImpl::ScheduleReaper() {
   _reaper.SweepBy(
         _sessions.GetNextDue(),
         [self = Ref<SessionPoolImpl>(this)](System::ScheduledItem* item) { self->Reap(item); });
}

void SessionPoolImpl::Reap(System::ScheduledItem* item) {
   std::vector<Ref<Session>> due;
   {
      const WriteHolder lock(this);
      _reaper.SweepBegins(item);
      const int64_t now = System::GetMonotonicTime();
      while (const std::string* id = _sessions.FindDue(now)) {
         due.push_back(_sessions.Find(*id)->value);
         // Without a due date the session isn't found due again, which ends the loop, yet lookups
         // still reach it. The id is copied because it may point into the map that Put changes.
         _sessions.Put(std::string(*id), due.back(), SessionMap::kNever);
      }
      ScheduleReaper();
   }
   for (const Ref<Session>& session : due) {
      // Time has passed since the session was collected, so it decides afresh: one that was used
      // or leased meanwhile stays open.
      if (session->CloseIfExpired()) {
         LogTo(_logger.Get(), Logger::kTrivia, "[ReapSessions] Reaping session %1",
               SessionLogId(session->GetId()));
      }
      // It leaves now, or is due again later.
      RegisterSession(session.Get());
   }
}

bool SessionPoolImpl::AcquireSessionTicket(const std::string& sessionId, std::string& ticket) {
   const int64_t timeout = GetTicketTimeout();
   Ref<Session> session;
   return LookupSession(sessionId, session) && _tickets->AddTicket(session.Get(), timeout, ticket);
}

bool SessionPoolImpl::UseSessionTicket(const std::string& ticket, Ref<Session>& out) {
   const Ref<Session> session = _tickets->UseTicket(ticket);
   if (session) {
      out = session;
   }
   return session != nullptr;
}

void SessionPoolImpl::GetStats(PerfCounter::LwStatsBuilder& builder) {
   std::vector<Ref<Session>> sessions;
   GetAllSessions(sessions);
   builder.Push("SessionPool");
   builder.Insert("NumSessions", static_cast<int64_t>(sessions.size()));
   builder.Push("Session");
   for (const Ref<Session>& session : sessions) {
      Ref<SessionAuthData> data;
      session->GetAuthData(data);
      // These three levels enclose what the session itself reports; the loop below pops them again
      // before the next session.
      builder.Push("Id", SessionLogId(session->GetId()).ToString());
      builder.Push("Username", data ? data->GetUserName() : "");
      builder.Push("ClientIP", session->GetUserBinding());
      session->GetStats(builder);
      for (int i = 0; i < 3; ++i) {
         builder.Pop();
      }
   }
   builder.Pop();
   builder.Pop();
}

void CreateSessionPool(Ref<SessionPool>& out) {
   out = new SessionPoolImpl;
}

}  // namespace Tarvex
