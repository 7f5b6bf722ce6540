#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "tarvex/core/logger.h"

namespace Tarvex::Http {

// Records who came and went over TLS, for those who have to account for it ("proxy/auditLogging").
// Values that are empty are left out.
void AuditEvent(Service::Logger* logger, const char* name, bool succeeded,
                std::initializer_list<std::pair<const char*, std::string>> values);

}  // namespace Tarvex::Http
