/*
 * Rethrows the exception that is being handled to learn its type, and logs as much as that type
 * can tell.
 */
#include "tarvex/system/unhandled_exception.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/type_name.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

void LogUnhandledException(Logger* logger, const char* where) {
   try {
      // With no exception being handled this would end the process through std::terminate, so call
      // the function only from within a catch clause.
      throw;
   } catch (const Throwable& exception) {
      LogTo(logger, Logger::kPanic, "%1: Unhandled exception: %2", where, &exception);
      exception.Dump();
   } catch (const std::exception& exception) {
      LogTo(logger, Logger::kPanic, "%1: Unhandled exception:\n%2, %3", where,
            GetTypeName(typeid(exception)), exception.what());
   } catch (...) {
      LogTo(logger, Logger::kPanic, "%1: Unhandled exception of unknown type", where);
   }
}

}  // namespace Tarvex::System
