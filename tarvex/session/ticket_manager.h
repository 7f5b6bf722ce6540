#pragma once

#include <string>

#include "tarvex/session/ticket.h"

namespace Tarvex {

// Holds tickets by id until they are used up, removed or expired. Any thread may call it; it holds
// no lock while it uses or invalidates a ticket.
class TARVEX_API TicketManager : public virtual Object {
public:
   // Whether a ticket with that id can be redeemed and belongs to the owner. Consumes a use, also
   // of a ticket that belongs to somebody else.
   virtual bool CheckTicket(const std::string& owner, const std::string& id) = 0;
   virtual bool CheckTicket(Ticket* ticket) = 0;
   // Also invalidates the ticket.
   virtual void RemoveTicket(Ticket* ticket) = 0;
   // AlreadyExistsException when the id is taken.
   virtual void AddTicket(Ticket* ticket) = 0;
   // Consumes a use. Null when there is no such ticket or it has expired.
   virtual void FindTicket(const std::string& id, Ref<Ticket>& ticket) = 0;
};

// The manager of the process.
TARVEX_API void GetTicketManager(Ref<TicketManager>& manager);

}  // namespace Tarvex
