/*
 * Runs the rare ends of an object's life, the first reference and the last, and describes the
 * object as text.
 */
#include "tarvex/core/object.h"

#include <typeinfo>

#include "tarvex/core/print_formatter.h"
#include "tarvex/core/type_name.h"

namespace Tarvex {

void ObjectImpl::OnFirstIncRef() const {
   auto* self = const_cast<ObjectImpl*>(this);
   try {
      self->FirstIncRef();
   } catch (...) {
      _refCount.Write(kDying);
      delete self;
      throw;
   }
}

void ObjectImpl::Destroy() const {
   auto* self = const_cast<ObjectImpl*>(this);
   _refCount.Write(kDying);
   self->FinalDecRef();
   delete self;
}

int32_t ObjectImpl::GetRefCount() const {
   const int32_t count = _refCount.Read();
   // Takes the offset of a dying object off again: kDying + 1 is reported as 1.
   return count < 0 ? count - kDying : count;
}

std::string ObjectImpl::ToString() const {
   return ASPrint("[%1:0x%2]", GetTypeName(typeid(*this)), static_cast<const void*>(this));
}

}  // namespace Tarvex
