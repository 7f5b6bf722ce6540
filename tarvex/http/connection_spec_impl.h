#pragma once

#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/http/connection_spec.h"

namespace Tarvex::Http {

class ConnectionSpecImpl : public WeakLinkableImpl<ObjectImpl>, public virtual ConnectionSpec {
public:
   bool GetFlag() override { return _flag; }

protected:
   explicit ConnectionSpecImpl(bool flag) : _flag(flag) {}

private:
   const bool _flag;
};

class LayeredConnectionSpecImpl : public ConnectionSpecImpl, public virtual LayeredConnectionSpec {
public:
   std::string ToString() const override { return _base->ToString(); }
   std::string GetHostName() override { return _base->GetHostName(); }
   std::string GetHostHeader() override { return _base->GetHostHeader(); }
   void GetBase(Ref<ConnectionSpec>& out) override { out = _base; }

protected:
   explicit LayeredConnectionSpecImpl(ConnectionSpec* base)
         : ConnectionSpecImpl(Checked(base)->GetFlag()), _base(base) {}

private:
   static ConnectionSpec* Checked(ConnectionSpec* base) {
      if (!base) {
         throw InvalidArgumentException();
      }
      return base;
   }

   const Ref<ConnectionSpec> _base;
};

}  // namespace Tarvex::Http
