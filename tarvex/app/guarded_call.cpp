/*
 * Runs a functor and turns whatever it throws into one error line, trying Throwable first, then
 * std::exception, then anything else, so that the caller goes on.
 */
#include "tarvex/app/guarded_call.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"

namespace Tarvex {

void CallGuarded(const char* what, const Functor<void>& function) {
   const auto log = [what](const PrintFormatter& error) {
      Service::LogDefault(Service::Logger::kError, "%1 failed: %2", what, error);
   };
   try {
      function();
   } catch (const Throwable& error) {
      log(&error);
   } catch (const std::exception& error) {
      log(&error);
   } catch (...) {
      log("unknown exception");
   }
}

}  // namespace Tarvex
