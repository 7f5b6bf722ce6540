/*
 * Keeps a ticket's owner, id, deadline and remaining uses in one struct under the object's lock.
 * UseTicket takes one use at a time as long as IsExpired allows it, and Invalidate resets the
 * whole struct. A copy takes over the values, not the lock, and from then on counts its own uses.
 */
#include "tarvex/session/ticket.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

using System::ReadHolder;
using System::WriteHolder;

namespace {

std::string CreateId() {
   const std::unique_ptr<char, decltype(&std::free)> id(UUID_CreateRandom(), &std::free);
   return id.get();
}

}  // namespace

TicketMixin::TicketMixin(const std::string& owner, const std::string& id, int32_t uses,
                         int64_t expiration)
      : _values{owner, id, expiration, uses} {}

TicketMixin::TicketMixin(const std::string& owner, int32_t uses, int64_t expiration)
      : TicketMixin(owner, CreateId(), uses, expiration) {}

TicketMixin::TicketMixin(const TicketMixin& other) : _values(other.Copy()) {}

TicketMixin& TicketMixin::operator=(const TicketMixin& other) {
   // Never both locks at once: two tickets may be assigned to each other.
   Values values = other.Copy();
   const WriteHolder lock(this);
   std::swap(_values, values);
   return *this;
}

TicketMixin::Values TicketMixin::Copy() const {
   const ReadHolder lock(this);
   return _values;
}

std::string TicketMixin::GetOwner() {
   const ReadHolder lock(this);
   return _values.owner;
}

std::string TicketMixin::GetID() {
   const ReadHolder lock(this);
   return _values.id;
}

int64_t TicketMixin::GetExpirationDate() {
   const ReadHolder lock(this);
   return _values.expiration;
}

bool TicketMixin::IsExpired() const {
   // The deadline itself is still in time. Without a use left, the deadline doesn't matter.
   return _values.uses < 1 || _values.expiration < System::GetMonotonicTime();
}

void TicketMixin::UseTicket() {
   const WriteHolder lock(this);
   // Checked and counted down under one write lock, so of two threads only one gets the last use.
   if (IsExpired()) {
      throw TicketExpiredException();
   }
   --_values.uses;
}

void TicketMixin::Invalidate() {
   const WriteHolder lock(this);
   // The default of 0 uses is what makes IsExpired true from now on.
   _values = {};
}

}  // namespace Tarvex
