#include "tarvex/proxy/audit_event.h"

namespace Tarvex::Http {

void AuditEvent(Service::Logger* logger, const char* name, bool succeeded,
                std::initializer_list<std::pair<const char*, std::string>> values) {
   std::string text;
   for (const auto& [key, value] : values) {
      if (!value.empty()) {
         text += ASPrint(", %1: %2", key, value);
      }
   }
   LogTo(logger, Service::Logger::kInfo, "Audit: %1 %2%3", name, succeeded ? "succeeded" : "failed",
         text);
}

}  // namespace Tarvex::Http
