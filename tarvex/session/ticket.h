#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/lockable.h"

namespace Tarvex {

// A token that its owner hands out and that can be redeemed a number of times before a deadline.
class TARVEX_API Ticket : public virtual Object {
public:
   virtual std::string GetOwner() = 0;
   virtual std::string GetID() = 0;
   // Monotonic microseconds.
   virtual int64_t GetExpirationDate() = 0;
   // Consumes one use. TicketExpiredException when none is left or the deadline has passed.
   virtual void UseTicket() = 0;
   // Makes the ticket useless for good and forgets whose it was.
   virtual void Invalidate() = 0;
};

// What hosts derive their tickets from. The concrete class supplies the lock, as
// RWLockableObjectImpl does.
class TARVEX_API TicketMixin : public virtual Ticket, public virtual System::RWLockableObject {
public:
   // `expiration` is in monotonic microseconds.
   TicketMixin(const std::string& owner, const std::string& id, int32_t uses, int64_t expiration);
   // With a new random id.
   TicketMixin(const std::string& owner, int32_t uses, int64_t expiration);
   TicketMixin(const TicketMixin& other);
   TicketMixin& operator=(const TicketMixin& other);

   std::string GetOwner() override;
   std::string GetID() override;
   int64_t GetExpirationDate() override;
   void UseTicket() override;
   void Invalidate() override;

protected:
   ~TicketMixin() = default;

   bool IsExpired() const TARVEX_REQUIRES_SHARED(this);

private:
   struct Values {
      std::string owner;
      std::string id;
      int64_t expiration = 0;
      int32_t uses = 0;
   };

   Values Copy() const;

   Values _values TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex
