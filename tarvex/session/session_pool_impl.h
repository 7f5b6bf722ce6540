#pragma once

#include <string>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/session/expiry_map.h"
#include "tarvex/session/expiry_timer.h"
#include "tarvex/session/session_pool.h"
#include "tarvex/session/session_tickets.h"

namespace Tarvex {

// Looks at each session when it may have expired: sessions that are used in the meantime only have
// to be looked at later, so that most activity changes nothing here. The lock is taken before a
// session's; sessions are closed and released without it.
class SessionPoolImpl : public System::RWLockableObjectImpl, public virtual SessionPool {
public:
   void RegisterSession(Session* session) override;
   bool UnregisterSession(const std::string& id) override;
   bool LookupSession(const std::string& id, Ref<Session>& out) override;
   void LookupSessionsByUser(const std::string& userName, std::vector<Ref<Session>>& out) override;
   void GetAllSessions(std::vector<Ref<Session>>& out) override;
   bool AcquireSessionTicket(const std::string& sessionId, std::string& ticket) override;
   bool UseSessionTicket(const std::string& ticket, Ref<Session>& out) override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

private:
   using SessionMap = ExpiryMap<Ref<Session>>;

   bool IsUpToDate(Session* session) const TARVEX_REQUIRES_SHARED(this);
   void ScheduleReaper() TARVEX_REQUIRES(this);
   void Reap(System::ScheduledItem* item);

   const Ref<Service::Logger> _logger = Service::CreateLogger("session pool");
   const Ref<SessionTickets> _tickets{new SessionTickets(_logger)};
   SessionMap _sessions TARVEX_GUARDED_BY(this);  // each due when it expires or before
   ExpiryTimer _reaper TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex
