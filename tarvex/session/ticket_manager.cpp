/*
 * Keeps the tickets of the process in an expiry map by id, beside a second map from a ticket's
 * address to that id. A check or a search looks the ticket up under the lock and redeems it
 * without the lock; when the ticket refuses, Use takes it out of both maps. A sweep, set for the
 * next due time, removes those whose deadline has passed.
 */
#include "tarvex/session/ticket_manager.h"

#include <algorithm>
#include <map>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/session/expiry_map.h"
#include "tarvex/session/expiry_timer.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

namespace {

using System::ReadHolder;
using System::WriteHolder;

// Knows its tickets by the ids under which they were added, since a ticket that was invalidated has
// none any more.
class TicketManagerImpl : public System::RWLockableObjectImpl, public virtual TicketManager {
public:
   bool CheckTicket(const std::string& owner, const std::string& id) override {
      // The reference keeps the ticket alive if another thread removes it meanwhile.
      const Ref<Ticket> ticket = Lookup(id);
      if (!ticket) {
         return false;
      }
      // Asked before: once it is invalid it belongs to nobody.
      const std::string ticketOwner = ticket->GetOwner();
      return Use(id, ticket) && ticketOwner == owner;
   }

   bool CheckTicket(Ticket* ticket) override {
      // Goes by what the ticket says of itself: a copy with the same id spends a use of the one
      // that was added.
      return ticket && CheckTicket(ticket->GetOwner(), ticket->GetID());
   }

   void FindTicket(const std::string& id, Ref<Ticket>& ticket) override {
      ticket.Reset();
      const Ref<Ticket> found = Lookup(id);
      if (found && Use(id, found)) {
         ticket = found;
      }
   }

   void AddTicket(Ticket* ticket) override {
      if (!ticket) {
         throw InvalidArgumentException("The ticket is null");
      }
      // Taken before the lock and released after it: a ticket that is refused and that nobody else
      // holds isn't destroyed under the lock.
      const Ref<Ticket> added(ticket);
      const std::string id = ticket->GetID();
      // A negative time is long past, not never.
      const int64_t due = std::max<int64_t>(0, ticket->GetExpirationDate());
      const WriteHolder lock(this);
      if (_tickets.Find(id)) {
         throw AlreadyExistsException();
      }
      _tickets.Put(id, added, due);
      _ids[ticket] = id;
      ScheduleSweep();
   }

   void RemoveTicket(Ticket* ticket) override {
      if (!ticket) {
         return;
      }
      // Read before Invalidate, which may clear it. It serves only when the address isn't known;
      // if the id isn't either, Take finds nothing.
      const std::string id = ticket->GetID();
      ticket->Invalidate();
      Ref<Ticket> removed;
      const WriteHolder lock(this);
      const auto known = _ids.find(ticket);
      removed = Take(known == _ids.end() ? id : known->second);
   }

private:
   using TicketMap = ExpiryMap<Ref<Ticket>>;

   Ref<Ticket> Lookup(const std::string& id) const {
      const ReadHolder lock(this);
      const TicketMap::Entry* const entry = _tickets.Find(id);
      return entry ? entry->value : nullptr;
   }

   Ref<Ticket> Take(const std::string& id) TARVEX_REQUIRES(this) {
      Ref<Ticket> ticket = _tickets.Take(id).value;
      // Does nothing for the null that an unknown id gives.
      _ids.erase(ticket.Get());
      return ticket;
   }

   // Consumes a use; removes the ticket when it has none.
   bool Use(const std::string& id, const Ref<Ticket>& ticket) {
      // The last use leaves the ticket in the map, and only the next attempt removes it: with 1
      // use left, the first call returns true and the second false. Other exceptions pass to the
      // caller and leave the ticket in place.
      try {
         ticket->UseTicket();
         return true;
      } catch (const TicketExpiredException&) {
      }
      ticket->Invalidate();
      const WriteHolder lock(this);
      // Its id may have been given to another ticket since.
      if (const TicketMap::Entry* const entry = _tickets.Find(id);
          entry && entry->value == ticket) {
         // The result is dropped under the lock, but the caller's reference keeps the ticket from
         // being destroyed here.
         Take(id);
      }
      return false;
   }

   void ScheduleSweep() TARVEX_REQUIRES(this) {
      _timer.SweepBy(_tickets.GetNextDue(),
                     [self = Ref<TicketManagerImpl>(this)](System::ScheduledItem* item) {
                        self->Sweep(item);
                     });
   }

   void Sweep(System::ScheduledItem* item) {
      std::vector<Ref<Ticket>> expired;
      {
         const WriteHolder lock(this);
         _timer.SweepBegins(item);
         const int64_t now = System::GetMonotonicTime();
         while (const std::string* id = _tickets.FindDue(now)) {
            expired.push_back(Take(*id));
         }
         ScheduleSweep();
      }
      // Runs without the lock, since a ticket may call the manager as it ends. One that throws
      // doesn't keep the others from being invalidated.
      for (const Ref<Ticket>& ticket : expired) {
         try {
            ticket->Invalidate();
         } catch (...) {
            LogCurrentException("The end of an expired ticket");
         }
      }
   }

   TicketMap _tickets TARVEX_GUARDED_BY(this);
   std::map<const Ticket*, std::string> _ids TARVEX_GUARDED_BY(this);
   ExpiryTimer _timer TARVEX_GUARDED_BY(this);
};

}  // namespace

void GetTicketManager(Ref<TicketManager>& manager) {
   // Never destroyed: threads may use tickets until the process ends.
   static const auto& kManager = *new Ref<TicketManager>(new TicketManagerImpl);
   manager = kManager;
}

}  // namespace Tarvex
