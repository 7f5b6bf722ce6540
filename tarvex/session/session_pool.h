#pragma once

#include <string>
#include <vector>

#include "tarvex/session/session.h"

namespace Tarvex {

// The live sessions of the application. It closes those that expire, and hands out tickets: random
// texts with which a client can reach a session once, within a short time. Any thread may call it.
//
// Where it answers false there is nobody: a session that stays null would stand for the server
// itself, which may do everything.
class TARVEX_API SessionPool : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   // Takes in a session, or what has changed of one; sessions call it when they are used. A session
   // that has been closed leaves the pool.
   virtual void RegisterSession(Session* session) = 0;
   // Removes and closes the session. False when there is none with that id.
   virtual bool UnregisterSession(const std::string& id) = 0;
   // False, with `out` unchanged, when there is none.
   [[nodiscard]] virtual bool LookupSession(const std::string& id, Ref<Session>& out) = 0;
   // Both append to `out`.
   virtual void LookupSessionsByUser(const std::string& userName,
                                     std::vector<Ref<Session>>& out) = 0;
   virtual void GetAllSessions(std::vector<Ref<Session>>& out) = 0;
   // False when there is no such session or it is closing.
   virtual bool AcquireSessionTicket(const std::string& sessionId, std::string& ticket) = 0;
   // Consumes the ticket. False, with `out` unchanged, when it was used before, has expired, or
   // belongs to a session that is gone.
   [[nodiscard]] virtual bool UseSessionTicket(const std::string& ticket, Ref<Session>& out) = 0;
};

TARVEX_API void CreateSessionPool(Ref<SessionPool>& out);

}  // namespace Tarvex
