#pragma once

#include <string>

#include "tarvex/core/print_formatter.h"

namespace Tarvex {

// Writes a session's id into log lines and statistics as a short digest. Whoever knows the id can
// take the session over; the digest only shows which lines belong to one session.
class SessionLogId : public PrintFormatter {
public:
   // Refers to the id without copying it.
   explicit SessionLogId(const std::string& id);
};

}  // namespace Tarvex
