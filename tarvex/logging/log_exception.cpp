/*
 * Finds out the type of the exception being handled by throwing it again, then passes it on in
 * printable form.
 */
#include "tarvex/logging/log_exception.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"

namespace Tarvex {

void WithCurrentException(const std::function<void(const PrintFormatter& error)>& log) {
   try {
      // Needs an exception in flight; outside a catch block this would end the process.
      throw;
   } catch (const Throwable& error) {
      log(&error);
   } catch (const std::exception& error) {
      log(&error);
   } catch (...) {
      log("unknown exception");
   }
}

void LogCurrentException(const std::string& what) {
   WithCurrentException([&](const PrintFormatter& error) {
      Service::LogDefault(Service::Logger::kError, "%1 failed: %2", what, error);
   });
}

}  // namespace Tarvex
