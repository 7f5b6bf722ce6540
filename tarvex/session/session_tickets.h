#pragma once

#include <set>
#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/session/expiry_map.h"
#include "tarvex/session/expiry_timer.h"
#include "tarvex/session/session.h"

namespace Tarvex {

class SessionTicketData;

// The tickets that a session pool has handed out. Each keeps its session alive until it is used,
// expires or the session is closed. Its lock is taken before a session's.
class SessionTickets : public System::LockableObjectImpl {
public:
   explicit SessionTickets(const Ref<Service::Logger>& logger) : _logger(logger) {}

   // A new ticket that is good for a time in microseconds. False when the session is closed.
   bool AddTicket(Session* session, int64_t timeout, std::string& ticket);
   // Each ticket is answered once; null for all others and when the session has been closed
   // or another user has logged in there.
   Ref<Session> UseTicket(const std::string& ticket);

private:
   friend class SessionTicketData;

   struct Ticket {
      Ref<Session> session;
      Ref<SessionTicketData> data;
      int32_t firstLogin = 0;  // of the session, when the ticket was made
   };
   using Entry = ExpiryMap<Ticket>::Entry;

   Ref<SessionTicketData> GetData(Session* session) TARVEX_REQUIRES(this);
   Entry RemoveTicket(const std::string& ticket) TARVEX_REQUIRES(this);
   void ScheduleSweep() TARVEX_REQUIRES(this);
   void Sweep(System::ScheduledItem* item);

   const Ref<Service::Logger> _logger;
   ExpiryMap<Ticket> _tickets TARVEX_GUARDED_BY(this);
   ExpiryTimer _timer TARVEX_GUARDED_BY(this);
};

// Attached to a session that has tickets, to end them with it.
class SessionTicketData : public ObjectImpl, public virtual SessionObject {
public:
   explicit SessionTicketData(SessionTickets* tickets) : _tickets(tickets) {}

   void SessionClosed() override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

private:
   friend class SessionTickets;

   const Ref<SessionTickets> _tickets;
   std::set<std::string> _outstanding;  // guarded by the lock of the tickets
};

}  // namespace Tarvex
