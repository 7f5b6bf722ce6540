/*
 * Hands out tickets that lead back to a session once. AddTicket enters the text in two places
 * under one lock: the expiry map, and the set in the SessionTicketData attached to the session.
 * UseTicket, the sweep and SessionClosed take it out of both again. An entry refers to the session
 * and the session to its data, so leaving the map is what lets them go. Log lines name a session
 * by its SessionLogId and never show a ticket.
 */
#include "tarvex/session/session_tickets.h"

#include <typeinfo>
#include <utility>
#include <vector>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/session/session_log_id.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

using Service::Logger;
using Service::LogTo;
using System::Synchronized;

bool SessionTickets::AddTicket(Session* session, int64_t timeout, std::string& ticket) {
   const std::string text = StringUtil::GenerateUuid();
   {
      // A session that closes now tells its data once the ticket is there.
      const Synchronized lock(this);
      const Ref<SessionTicketData> data = GetData(session);
      if (!data) {
         return false;
      }
      data->_outstanding.insert(text);
      _tickets.Put(text, {session, data, session->GetFirstLogin()},
                   System::GetMonotonicTime() + timeout);
      // The new ticket may be due before all others.
      ScheduleSweep();
   }
   ticket = text;
   return true;
}

// Null when the session is closed.
Ref<SessionTicketData> SessionTickets::GetData(Session* session) {
   Ref<SessionObject> object;
   session->LookupObject(kSessionTicketDataKey, object);
   if (object) {
      auto* const data = dynamic_cast<SessionTicketData*>(object.Get());
      if (!data) {
         ThrowTypeMismatchException(typeid(SessionTicketData), typeid(*object));
      }
      return data;
   }
   const auto data = MakeRef<SessionTicketData>(this);
   try {
      // A closed session refuses the object, also when it closed only after the lookup.
      session->SetObject(kSessionTicketDataKey, data.Get());
   } catch (const InvalidStateException&) {
      LogTo(_logger.Get(), Logger::kError, "failed to add session ticket data to session %1",
            SessionLogId(session->GetId()));
      return nullptr;
   }
   return data;
}

Ref<Session> SessionTickets::UseTicket(const std::string& ticket) {
   // Outlives the lock: it may hold the last reference to the session, whose end calls
   // SessionClosed, and that takes the lock itself.
   Entry entry;
   {
      const Synchronized lock(this);
      entry = RemoveTicket(ticket);
   }
   const Ref<Session>& session = entry.value.session;
   // An unknown ticket gives an entry without a session. A known one is used up by now, even if it
   // is refused here or below.
   if (!session || entry.due < System::GetMonotonicTime()) {
      LogTo(_logger.Get(), Logger::kTrivia, "attempt to use invalid ticket");
      return nullptr;
   }
   // A ticket made when the first login was 6 is refused once another user has raised it to 8. A
   // new login of the same user leaves it at 6.
   if (session->IsClosed() || entry.value.firstLogin < session->GetFirstLogin()) {
      LogTo(_logger.Get(), Logger::kTrivia, "session %1 invalidated while using ticket",
            SessionLogId(session->GetId()));
      return nullptr;
   }
   LogTo(_logger.Get(), Logger::kTrivia, "used ticket for session %1",
         SessionLogId(session->GetId()));
   return session;
}

SessionTickets::Entry SessionTickets::RemoveTicket(const std::string& ticket) {
   Entry entry = _tickets.Take(ticket);
   if (entry.value.data) {
      entry.value.data->_outstanding.erase(ticket);
   }
   return entry;
}

void SessionTickets::ScheduleSweep() {
   // The function holds a reference, so the tickets live on until a sweep that is still to come.
   _timer.SweepBy(_tickets.GetNextDue(), [self = Ref<SessionTickets>(this)](
                                               System::ScheduledItem* item) { self->Sweep(item); });
}

void SessionTickets::Sweep(System::ScheduledItem* item) {
   std::vector<Entry> expired;
   {
      const Synchronized lock(this);
      _timer.SweepBegins(item);
      const int64_t now = System::GetMonotonicTime();
      while (const std::string* ticket = _tickets.FindDue(now)) {
         // FindDue points into the map, and RemoveTicket needs the text even after it has taken
         // the entry out, hence the copy.
         expired.push_back(RemoveTicket(std::string(*ticket)));
      }
      ScheduleSweep();
   }
   for (size_t i = 0; i < expired.size(); ++i) {
      LogTo(_logger.Get(), Logger::kTrivia, "session ticket expired");
   }
}

void SessionTicketData::SessionClosed() {
   // Declared before the lock and so destroyed after its release, since the entries hold
   // references to the session.
   std::vector<SessionTickets::Entry> removed;
   const Synchronized lock(_tickets);
   for (const std::string& ticket : std::exchange(_outstanding, {})) {
      removed.push_back(_tickets->_tickets.Take(ticket));
   }
}

void SessionTicketData::GetStats(PerfCounter::LwStatsBuilder& builder) {
   size_t count;
   {
      const Synchronized lock(_tickets);
      count = _outstanding.size();
   }
   builder.Insert("SessionTicket/OutstandingTickets", static_cast<int64_t>(count));
}

}  // namespace Tarvex
