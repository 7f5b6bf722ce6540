#pragma once

namespace Tarvex::System {

// Stands around a caller's callback. Takes the thread back from an impersonation that the callback
// has begun and not ended, as when it throws: what the thread does next is for others. A thread
// that impersonates already when the scope begins stays as it is.
class ImpersonationEnd {
public:
   ImpersonationEnd();
   ImpersonationEnd(const ImpersonationEnd&) = delete;
   ImpersonationEnd& operator=(const ImpersonationEnd&) = delete;
   ~ImpersonationEnd();

private:
   const bool _isOuter;
};

}  // namespace Tarvex::System
